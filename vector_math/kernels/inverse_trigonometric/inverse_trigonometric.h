// Registers of either precision, for functions whose formulas serve both.
#pragma once
#include <type_traits>

#include "vector_math/kernel.h"

inline namespace inverse_trigonometric {

template <class V> using MaskOf = decltype(V{} < V{});
template <class V> using Element = std::remove_reference_t<decltype(V{}[0])>;

// y in the lanes that are on, 0 in the others.
template <class V> V only(MaskOf<V> on, V y) { return V(MaskOf<V>(y) & on); }

// y, but -y where x is negative.
template <class V> V signed_by(V y, V x) { return V(MaskOf<V>(y) ^ (MaskOf<V>(x) & MaskOf<V>(-V{}))); }

}  // namespace inverse_trigonometric
