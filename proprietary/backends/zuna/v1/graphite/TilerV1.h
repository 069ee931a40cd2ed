#pragma once

#include "compiler/graphite/Tiler.h"

namespace quiren::zuna {

namespace graphite = compiler::graphite;

namespace V1_X {

// What ZUNA 1.5 to 2.0 can compute in tiles. They resize by the extents of what they are given, so
// a tile must have the proportions of the whole.
class Tiler : public graphite::Tiler {
 public:
  using Axis = graphite::Axis;
  using Range = graphite::Range;
  using graphite::Tiler::Tiler;

  // Tiles of the layer's result begin at multiples of this when they don't read too much.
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
