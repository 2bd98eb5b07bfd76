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

# The vector-math tests share a harness, which is compiled once: the sources beside them that aren't tests.
file(GLOB harness CONFIGURE_DEPENDS tests/vector_math/*.cpp)
list(FILTER harness EXCLUDE REGEX "_test[.]cpp$")
file(GLOB function_test CONFIGURE_DEPENDS tests/vector_math/function_test.cpp)
if(harness OR function_test)
  add_library(vector_math_harness STATIC ${harness} ${function_test})
  add_dependencies(vector_math_harness tables)
  target_link_libraries(vector_math_harness PUBLIC test_settings)
endif()

# Every *_test.cpp is a program of its own, so that it can replace routines of the core library.
find_sources(tests tests/*_test.cpp)
list(REMOVE_ITEM tests tests/vector_math/function_test.cpp)
foreach(source ${tests})
  get_filename_component(name ${source} NAME_WE)
  add_executable(${name} ${source})
  target_link_libraries(${name} PRIVATE test_settings)
  if(source MATCHES "^tests/vector_math/" AND TARGET vector_math_harness)
    target_link_libraries(${name} PRIVATE vector_math_harness)
  endif()
  add_test(NAME ${name} COMMAND ${name} --gtest_brief=1)
  set_tests_properties(${name} PROPERTIES TIMEOUT 300)
endforeach()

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
