// Mathematical constants, each rounded to the nearest T. Their multiples by powers of two are as exact: 64 * log2_e<T>
// is the nearest T to 64/ln 2.
#pragma once
#include <numbers>

template <class T> constexpr T pi = std::numbers::pi_v<T>;
template <class T> constexpr T inverse_pi = std::numbers::inv_pi_v<T>;
template <class T> constexpr T ln2 = std::numbers::ln2_v<T>;
template <class T> constexpr T ln10 = std::numbers::ln10_v<T>;
template <class T> constexpr T log2_e = std::numbers::log2e_v<T>;    // 1/ln 2
template <class T> constexpr T log10_e = std::numbers::log10e_v<T>;  // 1/ln 10

// What the rounding of some of them loses.
template <class T> constexpr T pi_rest = T(std::numbers::pi_v<__float128> - pi<T>);
template <class T> constexpr T inverse_pi_rest = T(std::numbers::inv_pi_v<__float128> - inverse_pi<T>);
template <class T> constexpr T ln2_rest = T(std::numbers::ln2_v<__float128> - ln2<T>);
template <class T> constexpr T log10_e_rest = T(std::numbers::log10e_v<__float128> - log10_e<T>);
