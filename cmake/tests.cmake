# The tests and the benchmarks.
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)

# What both have: the private headers, and the libraries even where they find every function by its name alone.
add_library(qor_internals INTERFACE)
target_include_directories(qor_internals INTERFACE ${PROJECT_SOURCE_DIR} core ${generated})
target_compile_options(qor_internals INTERFACE ${avx2})
target_link_options(qor_internals INTERFACE LINKER:--no-as-needed)
target_link_libraries(qor_internals INTERFACE qor_pux_avx2 qor_core)

add_library(test_settings INTERFACE)
target_include_directories(test_settings INTERFACE tests)
target_compile_options(test_settings INTERFACE ${no_fusing})
target_link_libraries(test_settings INTERFACE qor_internals GTest::gtest_main mpfr gmp)

# The harness of the vector-math tests, compiled once.
add_library(verifier STATIC EXCLUDE_FROM_ALL tests/vector_math/verifier.cpp)
target_link_libraries(verifier PUBLIC test_settings)

# OpenBLAS chooses its kernels by the processor, unless OPENBLAS_CORETYPE names them. The tests of core/ and statistics/
# also run with those of other processors, but not under the sanitizers, which look at our code alone.
if(NOT CMAKE_CXX_FLAGS MATCHES "-fsanitize")
  set(other_kernels Haswell)
  file(STRINGS /proc/cpuinfo avx512 REGEX avx512vl LIMIT_COUNT 1)
  if(avx512)
    list(APPEND other_kernels SkylakeX)
  endif()
endif()

# Every *_test.cpp is a program of its own, so that it can replace routines of the core library.
find_sources(tests tests/*_test.cpp)
foreach(source ${tests})
  # Vector math borrows no threads, so its tests show the thread checker something only if they start their own.
  if(CMAKE_CXX_FLAGS MATCHES "-fsanitize=thread" AND source MATCHES "^tests/vector_math/")
    file(STRINGS ${source} starts_threads REGEX "^#include <(thread|future)>")
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${source})
    if(NOT starts_threads)
      continue()
    endif()
  endif()
  get_filename_component(name ${source} NAME_WE)
  add_executable(${name} ${source})
  target_link_libraries(${name} PRIVATE test_settings)
  if(source MATCHES "^tests/vector_math/")
    target_link_libraries(${name} PRIVATE verifier)
  endif()
  add_test(NAME ${name} COMMAND ${name} --gtest_brief=1)
  set_tests_properties(${name} PROPERTIES TIMEOUT 300)
  if(source MATCHES "^tests/(core|statistics)/")
    foreach(kernels ${other_kernels})
      add_test(NAME ${name}_${kernels} COMMAND ${name} --gtest_brief=1)
      set_tests_properties(${name}_${kernels} PROPERTIES TIMEOUT 300 ENVIRONMENT OPENBLAS_CORETYPE=${kernels})
    endforeach()
  endif()
endforeach()

# Neither a sanitized library nor a part of the library is one to install.
if(NOT CMAKE_CXX_FLAGS MATCHES "-fsanitize" AND QOR_ONLY STREQUAL ".")
  add_test(NAME install_test COMMAND
    ${PROJECT_SOURCE_DIR}/tests/install_test.sh ${PROJECT_BINARY_DIR} ${CMAKE_CXX_COMPILER} ${CMAKE_INSTALL_LIBDIR})
endif()

# Every *_bench.cpp times functions beside their public peers.
add_custom_target(benchmarks)
find_sources(benches bench/*_bench.cpp)
foreach(source ${benches})
  get_filename_component(name ${source} NAME_WE)
  add_executable(${name} EXCLUDE_FROM_ALL ${source})
  target_include_directories(${name} PRIVATE bench)
  target_link_libraries(${name} PRIVATE qor_internals benchmark::benchmark_main sleef gsl mvec m)
  add_dependencies(benchmarks ${name})
endforeach()
