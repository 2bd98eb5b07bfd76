# Options that make some of the library's sources faster. None of them changes a result.

# Adds options to the library's sources whose path, less its ".cpp", ends as a regular expression says.
function(add_source_options options pattern)
  list(FILTER kernels INCLUDE REGEX "(${pattern})[.]cpp$")
  set_property(SOURCE ${kernels} APPEND PROPERTY COMPILE_OPTIONS ${options})
endfunction()

# At -O2 GCC doesn't vectorise loops of unknown length.
set(vectorise_loops -fvect-cost-model=dynamic)
add_source_options("${vectorise_loops}" "distributions/.*|natural/natural_cubic")

# Nor loops with a choice or with a rounding, as long as these may raise exceptions. The distributions that reject
# candidates region by region have such loops, and so has that of uniform integers.
set(vectorise_choices -fno-trapping-math -fno-signaling-nans)
add_source_options("${vectorise_choices}"
  "distributions/(binomial|hypergeometric|integer_uniform|negative_binomial|poisson)")

# Where long chains of dependent steps limit the speed, the compiler may mix the steps of the registers that a block has
# in flight. Short functions gain nothing by it.
set(interleave_chains -fschedule-insns -fsched-pressure)
add_source_options("${interleave_chains}"
  "trigonometric/([sd]sin_[sd]cos|ssincos|[sd]tan)|trigonometric_(degrees|pi)/.*|inverse_trigonometric/[sd]?atan.*")
add_source_options("${interleave_chains}" "square_root/hypot")
add_source_options("${interleave_chains}"
  "complex_elementary/(acos_asin|atanh_atan|cln|zln|cosh_sinh_tanh|log10_pow|sqrt)")

# The short loops that add up the pieces of a spline take up to a fifth longer at some addresses than at others, and any
# change in the code before them moves them. So each begins at a multiple of 32 bytes, and each function at one of 64.
set(align_loops -falign-functions=64 -falign-loops=32)
add_source_options("${align_loops}" "integration/integrators")

# The loops of these distributions, and those that evaluate splines, take up to a fifth longer at some addresses, too.
# Most are fast where each function begins a cache line and no loop is moved within it, whatever code comes before.
set(align_functions -falign-functions=64 -falign-loops=1)
add_source_options("${align_functions}"
  "distributions/(binomial|chi_square|poisson)|evaluation/evaluators|interpolation/interpolate")

# A mean of 300 floats can take a twelfth longer, by the length of all the code before its functions.
add_source_options(-falign-functions=64 "basic/power_sums")

# A function of one instruction takes up to 1.4 times as long where the jump of its loop crosses a cache line.
add_source_options(-falign-functions=64 "arithmetic/(rounding|add_sub_mul_sqr)")

# Unrolled, the short loops of these take up to a third less time: sorts of floats, wherever the code before the loops
# makes them begin, and medians of tables that don't fit into a cache.
add_source_options(-funroll-loops "primitives/radix_sort|order/quantiles")

# Pairs of registers, which complex numbers take, travel to the functions for rare lanes in memory. GCC would copy them
# by halves, and whoever then reads a whole register waits for both. From GCC 16 on, -mmove-max covers stores.
set(copy_whole_registers -mmove-max=256 $<$<VERSION_LESS:$<CXX_COMPILER_VERSION>,16>:-mstore-max=256>)
add_source_options("${copy_whole_registers}" "complex_(arithmetic|elementary)/.*")
