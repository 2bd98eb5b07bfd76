// Arguments on which functions are tried.
#pragma once
#include <random>
#include <vector>

#include "vector_math/elements.h"

template <class T, int Args> class Sampler {
 public:
  using Point = std::array<T, Args>;  // the arguments of one element; each part of each is a coordinate
  using Points = std::vector<Point>;

  explicit Sampler(std::vector<std::array<Range, Args>> ranges) : ranges_(std::move(ranges)) {}

  // Half of them evenly spread, half in every order of magnitude.
  Points in_ranges(int n) {
    Points points(n);
    for (int i = 0; i < n; ++i)
      for (int c = 0; c < coordinates; ++c)
        coordinate(points[i], c) = in_range(ranges_[i % ranges_.size()][c / parts<T>], i / ranges_.size() % 2);
    return points;
  }

  // Each coordinate in each binade, subnormal ones too, with either sign, beside companions of all kinds.
  Points in_every_binade() {
    Points points;
    for (int c = 0; c < coordinates; ++c)
      for (int exponent = least_exponent; exponent <= top_exponent; ++exponent)
        for (int k = 0; k < samples_in(exponent); ++k) {
          Point point;
          for (int other = 0; other < coordinates; ++other) coordinate(point, other) = companion(other, exponent);
          coordinate(point, c) = std::copysign(in_binade(exponent), k % 2 ? P(-1) : P(1));
          points.push_back(point);
        }
    return points;
  }

  // Where formulas cancel: the first argument at every distance from a size of 1, which for a complex one is the unit
  // circle, often next to an axis.
  Points near_unit_size(int n) {
    Points points = in_ranges(n);
    for (Point& point : points) {
      double size = near(1), angle = below(2) ? uniform(-M_PI, M_PI) : M_PI_2 * below(4) + near(1) - 1;
      point[0] = is_complex<T> ? of_parts<T>(size * std::cos(angle), size * std::sin(angle))
                               : of_parts<T>(either_sign(size), 0);
    }
    return points;
  }

  // In one case of four a coordinate first loses some last bits: the pieces of polynomials and the intervals of tables
  // end at short numbers.
  Point next_to(Point point) {
    for (int c = 0; c < coordinates; ++c) {
      P& x = coordinate(point, c);
      const unsigned lost = below(4 * Limits::digits);
      if (lost < Limits::digits) x = std::bit_cast<P>(pattern(x) >> lost << lost);
      x = P(near(x));
    }
    return point;
  }

  // The range has so many cells. A coordinate's share of the number are the last bits of its exponent and the first of
  // its fraction.
  static constexpr int cells = 256;
  static int cell(Point point) {
    constexpr int bits = 8 / coordinates;
    int cell = 0;
    for (int c = 0; c < coordinates; ++c) {
      auto share = pattern(coordinate(point, c)) >> (Format<P>::fraction_bits - bits / 2);
      cell = cell << bits | int(share & ((1 << bits) - 1));
    }
    return cell;
  }

  // Zeros, infinities, NaNs with payloads and the ends of the range: in all combinations, or many of them.
  Points special() {
    const P sizes[] = {0, 1, 2, Limits::denorm_min(), Limits::min(), Limits::max(), Limits::infinity()};
    Points points(std::min(40 << 4 * (coordinates - 1), 4000));
    for (Point& point : points)
      for (int c = 0; c < coordinates; ++c) {
        unsigned kind = below(std::size(sizes) + 2);
        auto nan = pattern(Limits::infinity()) | (random_() & Format<P>::fraction_mask) | 1;
        P size = kind < std::size(sizes) ? sizes[kind] : std::bit_cast<P>(typename Format<P>::Pattern(nan));
        coordinate(point, c) = below(2) ? size : -size;
      }
    return points;
  }

  void shuffle(Points& points) { std::ranges::shuffle(points, random_); }
  unsigned below(unsigned n) { return random_() % n; }

 private:
  using P = PartOf<T>;
  using Limits = std::numeric_limits<P>;
  static constexpr int coordinates = Args * parts<T>, top_exponent = Format<P>::max_exponent;
  static constexpr int least_exponent = Format<P>::min_exponent - Format<P>::fraction_bits;

  static P& coordinate(Point& point, int c) { return part(point[c / parts<T>], c % parts<T>); }

  // More of them where intermediate results overflow or underflow: at the ends of the range, and at their roots.
  static int samples_in(int exponent) {
    int to_end = std::abs(std::abs(exponent) - top_exponent), to_root = std::abs(std::abs(exponent) - top_exponent / 2);
    return (sizeof(P) == 4 ? 8 : 2) * (std::min(to_end, to_root) <= 6 ? 8 : 1);
  }

  double uniform(double from, double to) { return std::lerp(from, to, std::uniform_real_distribution<>()(random_)); }
  double either_sign(double x) { return below(2) ? x : -x; }
  double near(double x) { return x * (1 + either_sign(std::exp2(uniform(-Limits::digits, -1)))); }

  P in_binade(int exponent) {
    P significand = std::min(P(uniform(1, 2)), 2 - Limits::epsilon());
    return P(either_sign(std::ldexp(significand, std::clamp(exponent, least_exponent, top_exponent))));
  }

  P in_range(Range range, bool any_magnitude) {
    int top = std::ilogb(std::max(std::abs(range.from), std::abs(range.to)));
    for (int tries = 0; any_magnitude && tries < 50; ++tries)
      if (P x = in_binade(top - int(below(std::min(top - least_exponent, 200) + 1))); range.holds(x)) return x;
    return P(uniform(range.from, range.to));
  }

  // Coordinate c, beside one with this exponent.
  P companion(int c, int exponent) {
    auto within = [&](int binades) { return in_binade(exponent - binades + int(below(2 * binades + 1))); };
    switch (below(is_complex<T> ? 6 : 4)) {
      case 0:
        return within(1);
      case 1:
        return within(Limits::digits + 8);
      case 2:
        return in_binade(least_exponent + int(below(top_exponent - least_exponent + 1)));
      case 3:
        return in_range(ranges_[below(ranges_.size())][c / parts<T>], false);
      case 4:
        return P(either_sign(0));  // on an axis
      default:
        return P(either_sign(1));
    }
  }

  std::vector<std::array<Range, Args>> ranges_;
  std::mt19937_64 random_;
};
