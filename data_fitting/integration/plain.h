// Integrators without callbacks: the integrals of one function over a block of pairs. Limits beyond the breakpoints
// take the outermost pieces.
#pragma once
#include "data_fitting/integration/pieces.h"

namespace integration {

// Sums the pieces from a limit to a higher one in another piece.
template <class T, PiecesOf<T> Pieces> T sum_pieces(const Pieces& pieces, Limit<T> from, Limit<T> to, Run run) {
  const T first = pieces.first(from.piece, from.at, run);
  return pieces.add_last(pieces.add_whole(first, from.piece + 1, to.piece, run), to.piece, to.at);
}

// Pieces begin .. end - 1, whose integral is known.
template <class T> struct Span {
  i64 begin, end;
  T integral;

  bool is_covered(Limit<T> from, Limit<T> to) const { return from.piece < begin && to.piece >= end; }

  // A span is worth taking if the pair covers it. Otherwise the pieces that lie in only one of the two are added or
  // subtracted, in place of those in the pair. That pays if they are fewer, or on a uniform grid, where they can take
  // half the time, fewer than twice as many. And they may not be more than the span has. For the span 10 .. 19:
  //   pieces of the limits   12, 18        8, 14   5, 14
  //   in only one                 4            8      11
  //   in the pair                 6            6       9
  //   worth taking              yes   if uniform      no
  bool is_worth_taking(Limit<T> from, Limit<T> to, bool uniform) const {
    const i64 in_only_one = std::abs(from.piece - begin) + std::abs(to.piece - end);
    const i64 too_many = (uniform ? 2 : 1) * (to.piece - from.piece);
    return is_covered(from, to) || (in_only_one < too_many && in_only_one <= end - begin);
  }
};

// Sums a pair by way of a span: (from the lower limit to the span) + the span + (from there to the upper limit). If
// what was subtracted is no number, or dwarfs the result, whose digits are lost then, sum_pieces() does it after all.
template <class T, PiecesOf<T> Pieces>
[[gnu::noinline]] T sum_by_span(const Pieces& pieces, const Span<T>& span, Limit<T> from, Limit<T> to) {
  T sum, left_out = 0, largest = 0;  // `largest` of the numbers in a subtraction
  if (from.piece < span.begin) {
    sum = pieces.first(from.piece, from.at, Run::beside_span);
    sum = pieces.add_whole(sum, from.piece + 1, span.begin, Run::beside_span);
  } else {
    left_out = pieces.add_whole(pieces.start_to(from.piece, from.at), span.begin, from.piece, Run::left_of_pair);
    largest = std::abs(left_out);
    sum = -left_out;
  }
  sum += span.integral;
  if (to.piece >= span.end) {
    sum = pieces.add_last(pieces.add_whole(sum, span.end, to.piece, Run::beside_span), to.piece, to.at);
  } else {
    const T beyond = pieces.add_whole(T(0), to.piece + 1, span.end, Run::right_of_pair);
    left_out += beyond;
    largest = std::max(largest, std::abs(sum));
    sum = pieces.subtract_rest(sum, beyond, to.piece, to.at);
  }

  constexpr T tolerable = 4;
  const bool keeps_digits = std::isfinite(sum) && largest <= tolerable * std::abs(sum);
  // Every smooth spline through a NaN consists of NaNs, so the first piece often tells.
  const auto starts_with_nan = [&] { return std::isnan(pieces.first(from.piece, from.at, Run::between)); };
  const bool has_own_nan = std::isnan(sum) && (std::isfinite(left_out) || starts_with_nan());
  if (span.is_covered(from, to) || keeps_digits || has_own_nan) return sum;
  return sum_pieces(pieces, from, to, Run::between);
}

template <class T, PiecesOf<T> Pieces> i32 integrate(const Block<T>& b) {
  const Spline<T> spline(b, Pieces::takes_spans && b.span_on);
  Pieces pieces(spline);
  if (!pieces.has_memory()) return ZQ_ERR_NO_MEMORY;
  if (b.n <= 0) return ZQ_OK;
  pieces.select(b.fn);

  Span<T> inner{}, outer{};
  if (spline.spans_known) {
    const auto [inner_sum, outer_sum] = b.span_table[b.fn];
    const auto piece_inside = [&](i64 cell) { return pieces.piece(cell, T(NAN)); };
    inner = {piece_inside(b.span_cell_b), piece_inside(b.span_cell_c), inner_sum};
    outer = {piece_inside(b.span_cell_a), piece_inside(b.span_cell_d), outer_sum};
  }

  // Pairs are turned round if their limits descend; on a non-uniform grid without known spans if their pieces do, so
  // that there the limits of a pair within one piece stay as they are.
  const bool by_limits = spline.grid.uniform || spline.spans_known;
  const auto sum = [&](Limit<T> from, Limit<T> to, bool descends) {
    if constexpr (Pieces::takes_spans) {
      if (spline.spans_known) {
        const Span<T>& span = outer.is_covered(from, to) ? outer : inner;
        if (span.is_worth_taking(from, to, spline.grid.uniform)) return sum_by_span(pieces, span, from, to);
      }
    }
    return sum_pieces(pieces, from, to, descends && !by_limits ? Run::between_descending : Run::between);
  };
  for (i64 i = 0; i < b.n; ++i) {
    Limit<T> from = {b.llim[i], pieces.piece(b.lcell[i], b.llim[i])};
    Limit<T> to = {b.rlim[i], pieces.piece(b.rcell[i], b.rlim[i])};
    const bool descends = by_limits ? !(from.at <= to.at) : from.piece > to.piece;
    if (descends) std::swap(from, to);
    const T r = in_one_piece(from, to) ? pieces.within(to.piece, from.at, to.at) : sum(from, to, descends);
    b.r[i] = descends ? -r : r;
  }
  return ZQ_OK;
}

}  // namespace integration
