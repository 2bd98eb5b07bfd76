// What integrators ask of a kind of spline. Its pieces are numbered from 0, and the outermost ones go on for ever.
//
// Which operations are fused and in which order terms are added is part of the results, and differs between the ways
// to an integral. So there are three groups of operations, with much the same mathematics.
#pragma once
#include "data_fitting/integration/block.h"

namespace integration {

// Without callbacks, the integral over several pieces is first(), then add_whole(), then add_last().
template <class P, class T>
concept IntegratesPlainly = requires(const P p, i64 k, i64 begin, i64 end, T sum, T from, T to, Run run) {
  p.within(k, from, to);              // between two limits in piece k
  p.first(k, from, run);              // from a limit to the end of its piece
  p.add_whole(sum, begin, end, run);  // pieces begin .. end - 1
  p.add_last(sum, k, to);             // from the start of its piece to a limit
};

// A known span may reach further than the pair, and then something must be subtracted.
template <class P, class T>
concept CorrectsSpans = requires(const P p, i64 k, T sum, T beyond, T from, T to) {
  p.start_to(k, to);                      // from the start of its piece to a limit
  p.subtract_rest(sum, beyond, k, from);  // sum - (from a limit to the end of its piece) - beyond
};

// Beside callbacks, every term is added to the sum of the parts before it.
template <class P, class T>
concept Accumulates = requires(const P p, i64 k, i64 begin, i64 end, T sum, T from, T to, bool left) {
  p.accumulate_outside(sum, k, from, to, left);  // left or right of the breakpoints
  p.accumulate_within(sum, k, from, to);         // these four as in the plain form
  p.accumulate_first(sum, k, from);
  p.accumulate_whole(sum, begin, end);
  p.accumulate_last(sum, k, to);
  P::sums_inner_part_apart;  // is what lies between the breakpoints summed first, and then added?

  p.right_piece();      // the piece that goes on right of the breakpoints
  p.inner_piece(k);     // the one that serves between them, for a limit in piece k
  p.start(k);           // the breakpoint that bounds a limit in piece k from below,
  p.end(k);             // and from above
  p.breakpoint(k);      // where breakpoint k lies for the spline,
  p.callback_limit(k);  // and for a callback
};

// Pieces are made from a Spline, for one block of pairs.
template <class P, class T>
concept FindsPieces = requires(P p, const Spline<T> spline, i64 function, i64 cell, T limit) {
  P(spline);
  p.has_memory();        // false if that ran out of memory
  p.select(function);    // for all that follows
  p.piece(cell, limit);  // the piece of a limit
};

template <class P, class T>
concept PiecesOf = FindsPieces<P, T> && IntegratesPlainly<P, T> && Accumulates<P, T> &&
    (!P::takes_spans || CorrectsSpans<P, T>);

}  // namespace integration
