#pragma once

#include "compiler/graphite/Tiler.h"

namespace quiren::zuna {

namespace graphite = compiler::graphite;

namespace V1_X {

// Tells which layers ZUNA 1.5 to 2.0 can compute in tiles, and what a tile reads. Their backend
// calculates the scale of a resize from the extents of its input and its result. So a tile must
// have the same scale as the whole layer.
class Tiler : public graphite::Tiler {
 public:
  using Axis = graphite::Axis;
  using Range = graphite::Range;
  using graphite::Tiler::Tiler;

  // Returns the distance between the positions in the layer's result where a tile should begin. At
  // other positions, an enlarging resize or a transposed convolution would have to compute more
  // than the tile needs.
  static uint32_t GetTileStep(const qir::Layer& layer, Axis axis);

  Range GetComputed(const qir::Layer& layer, Axis axis, Range result) const override;
  void SetResizeParameter(const qir::ResizeLayer&, qir::Layer&,
                          const std::array<Range, 4>&) const override {}

 protected:
  bool CanCutKind(const qir::Layer& layer, Axis axis) const override;
  Range ReadResize(const qir::ResizeLayer& layer, Axis axis, Range result) const override;
};

}  // namespace V1_X
}  // namespace quiren::zuna
