// Payne and Hanek's reduction of angles of any size.
//
// The digits of x/(2 pi) before the point only count whole turns. So x's significand m, an integer, is multiplied by
// just the three words of 1/(2 pi) that reach the first digits after the point; a table holds them for each exponent.
// A word has the size of an element, and one algorithm serves both precisions.
#pragma once
#include "trigonometric_tables.h"
#include "vector_math/kernels/trigonometric/trigonometric.h"
#include "vector_math/scalar.h"
#include "vector_math/two_part.h"

inline namespace trigonometric {

template <class V> class PayneHanek {
  using T = ElementOf<V>;
  using Word = typename Format<T>::Pattern;
  using Words = Patterns<T>;
  static constexpr int word_bits = 8 * sizeof(T), digit_bits = word_bits / 2, fraction_bits = Format<T>::fraction_bits;

 public:
  static constexpr int steps_per_turn = sizeof(T) == 4 ? 256 : 512;

  static Angle<V> reduce(V x) {
    // x/(2 pi) = whole turns + first + second + third, of which `first` lies in [1, 2) and all have x's sign.
    auto [first, second, third] = as_numbers(fraction_of_turn(x), x);

    // The nearest step, and what remains of the turn. first - step is exact.
    constexpr T to_steps = integer_shifter<T> / steps_per_turn;
    V steps = first + to_steps;
    auto [turns, lost] = fast_two_sum(first - (steps - to_steps), second);
    V turns_rest = third + lost;

    // Radians: (turns + turns_rest) 2 pi.
    auto [head, rest] = two_product(turns, all(2 * pi<T>));
    return {steps, head, fma(all(2 * pi<T>), turns_rest, fma(all(2 * pi_rest<T>), turns, rest))};
  }

 private:
  // A number from 0 to 1, in fixed point.
  struct Fraction {
    Words upper, lower;
  };

  // Long multiplication goes by digits of half a word, whose products fit in a word.
  static Words last_bits(Words w, int count) { return w & ((Word(1) << count) - 1); }
  static Words low(Words w) { return last_bits(w, digit_bits); }
  static Words high(Words w) { return w >> digit_bits; }
  static U8 times(U8 a, U8 b) { return a * b; }
  static U4 times(U4 a, U4 b) { return U4(_mm256_mul_epu32(__m256i(a), __m256i(b))); }

  // |x|/(2 pi) modulo 1. With B = 2^digit_bits, that is (m1 B + m0)(w5 B^5 + ... + w0)/B^6 modulo 1.
  static Fraction fraction_of_turn(V x) {
    Words m = last_bits(Words(x), fraction_bits) | Word(1) << fraction_bits, m1 = high(m), m0 = low(m);
    auto table = reinterpret_cast<const T(*)[4]>(_VAPI_COMMON_DATA_NAME<Word>);  // rows() only moves the bits
    auto [top, middle, bottom, padding] = rows(table, MaskOf<V>(Words(x) << 1 >> (fraction_bits + 1)));
    Words w5 = high(Words(top)), w4 = low(Words(top));
    Words w3 = high(Words(middle)), w2 = low(Words(middle));
    Words w1 = high(Words(bottom)), w0 = low(Words(bottom));

    // The columns of B^2 to B^5, each with the carry from the one before. m1 is short, so its products need no
    // splitting. Of the columns below, only the largest carries count; the sum may be short by 2.
    Words w2_m0 = times(w2, m0), w3_m0 = times(w3, m0);
    Words column2 = times(w1, m1) + low(w2_m0) + high(times(w1, m0)) + high(times(w0, m1));
    Words column3 = times(w2, m1) + high(w2_m0) + low(w3_m0) + high(column2);
    Words column4 = times(w3, m1) + high(w3_m0) + times(w4, m0) + high(column3);
    Words column5 = times(w4, m1) + times(w5, m0);
    return {column4 + (column5 << digit_bits), column3 << digit_bits | low(column2)};
  }

  // The fraction's bits fill one significand after another: those of 1, epsilon and epsilon^2, with x's sign. The
  // leading 1 of the first may stay, as a whole turn.
  struct Numbers {
    V first, second, third;
  };
  static Numbers as_numbers(Fraction fraction, V x) {
    constexpr int upper_in_second = word_bits - fraction_bits, lower_in_second = fraction_bits - upper_in_second;
    constexpr int lower_in_third = word_bits - lower_in_second;
    Words first = fraction.upper >> upper_in_second;
    Words second = last_bits(fraction.upper, upper_in_second) << lower_in_second | fraction.lower >> lower_in_third;
    Words third = last_bits(fraction.lower, lower_in_third) << (fraction_bits - lower_in_third);

    constexpr T epsilon = std::numeric_limits<T>::epsilon();
    auto number = [x](T leading, Words bits) { return V(Words(with_sign(all(leading), x)) | bits); };
    return {number(1, first), number(epsilon, second) - number(epsilon, Words{}),
            number(epsilon * epsilon, third) - number(epsilon * epsilon, Words{})};
  }
};

// Any finite x, in steps of pi/128 for floats and pi/256 for doubles.
template <class V> Angle<V> reduce_large(V x) { return PayneHanek<V>::reduce(x); }

}  // namespace trigonometric
