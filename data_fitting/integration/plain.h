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

// The same by way of a span whose integral is known, if the pair covers it or needs no more pieces beside it than it
// has. The span goes from the start of piece `start` to that of piece `end`; the outer one is taken if it is covered.
template <class T, PiecesOf<T> Pieces>
T sum_by_span(const Pieces& pieces, const Block<T>& b, Limit<T> from, Limit<T> to) {
  const auto piece = [&](i64 cell) { return pieces.piece(cell, T(NAN)); };
  const bool outer = from.piece < piece(b.span_cell_a) && to.piece >= piece(b.span_cell_d);
  const i64 start = piece(outer ? b.span_cell_a : b.span_cell_b), end = piece(outer ? b.span_cell_d : b.span_cell_c);
  const bool covered = from.piece < start && to.piece >= end;
  if (!covered && std::abs(from.piece - start) + std::abs(to.piece - end) > end - start) {
    return sum_pieces(pieces, from, to, Run::between);
  }

  // (from the lower limit to the start of the span) + the span + (from its end to the upper limit)
  T sum;
  if (from.piece < start) {
    sum = pieces.first(from.piece, from.at, Run::beside_span);
    sum = pieces.add_whole(sum, from.piece + 1, start, Run::beside_span);
  } else {
    sum = -pieces.add_whole(pieces.start_to(from.piece, from.at), start, from.piece, Run::left_of_pair);
  }
  sum += outer ? b.span_table[b.fn].outer : b.span_table[b.fn].inner;
  if (to.piece >= end) {
    return pieces.add_last(pieces.add_whole(sum, end, to.piece, Run::beside_span), to.piece, to.at);
  }
  return pieces.subtract_rest(sum, pieces.add_whole(T(0), to.piece + 1, end, Run::right_of_pair), to.piece, to.at);
}

template <class T, PiecesOf<T> Pieces> i32 integrate(const Block<T>& b) {
  const Spline<T> spline(b, Pieces::takes_spans && b.span_on);
  Pieces pieces(spline);
  if (!pieces.has_memory()) return ZQ_ERR_NO_MEMORY;
  if (b.n <= 0) return ZQ_OK;
  pieces.select(b.fn);

  // Pairs are turned round if their limits descend, or on non-uniform grids if their pieces do. There the limits of a
  // pair within one piece stay as they are.
  const bool by_limits = spline.grid.uniform || spline.spans_known;
  const auto sum = [&](Limit<T> from, Limit<T> to, bool descends) {
    if constexpr (Pieces::takes_spans) {
      if (spline.spans_known) return sum_by_span(pieces, b, from, to);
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
