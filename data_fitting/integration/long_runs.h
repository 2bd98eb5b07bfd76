// Long runs of floats. Added one after another they drift, since each piece is small beside the sum: 1 over a million
// pieces by almost a hundredth.
#pragma once
#include "data_fitting/integration/pieces.h"

namespace integration {

// A longer run is cut into parts, which are added as doubles.
inline constexpr i64 longest_float_run = 4096, pieces_per_part = 512;

// Any kind of pieces, with its long runs cut.
template <class Pieces> class InParts : public Pieces {
  // Adds pieces begin .. end - 1 by add(sum, begin, end). It isn't inlined, so that short runs take no longer for it.
  template <class Add> [[gnu::noinline]] static float add_parts(double sum, i64 begin, i64 end, const Add& add) {
    for (; begin < end; begin += pieces_per_part) sum += add(0, begin, std::min(begin + pieces_per_part, end));
    return float(sum);
  }
  const Pieces* uncut() const { return this; }

 public:
  using Pieces::Pieces;

  float add_whole(float sum, i64 begin, i64 end, Run run) const {
    if (end - begin <= longest_float_run) return Pieces::add_whole(sum, begin, end, run);
    return add_parts(sum, begin, end, [pieces = uncut(), run](float sum, i64 begin, i64 end) {
      return pieces->add_whole(sum, begin, end, run);
    });
  }
  float accumulate_whole(float sum, i64 begin, i64 end) const {
    if (end - begin <= longest_float_run) return Pieces::accumulate_whole(sum, begin, end);
    return add_parts(sum, begin, end, [pieces = uncut()](float sum, i64 begin, i64 end) {
      return pieces->accumulate_whole(sum, begin, end);
    });
  }
};

}  // namespace integration
