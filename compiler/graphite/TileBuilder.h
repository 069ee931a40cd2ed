#pragma once

#include <llvm/ADT/DenseMap.h>

#include "compiler/graphite/SuperNode.h"
#include "qir/GraphBuilder.h"

namespace quiren::compiler::graphite {

// A part of a tensor with four axes.
using Box = std::array<Range, 4>;

// The values from `first` on along one axis. Those that lie together aren't copied.
qir::Constant* CropConstant(qir::Context& context, const qir::Constant& constant, size_t axis,
                            Range range);

// Makes the layers that compute a supernode's tiles.
class TileBuilder {
 public:
  // Makes a layer that reads a part of a tensor.
  using Cutter = std::function<qir::Tensor*(qir::GraphBuilder&, qir::Tensor*, const Box&)>;
  static qir::Tensor* CutWithSlice(qir::GraphBuilder& builder, qir::Tensor* source,
                                   const Box& part);

  // Puts the layers at the end of `layers`.
  TileBuilder(const Tiler& tiler, const TiledSuperNode& plan, qir::Context& context,
              qir::LayerList& layers, Cutter cutter);

  // Starts a tile: its place in the grid.
  void BeginTile(const Grid& place);
  // What computes this member for the tile, the last of the layers that it takes. Members go in
  // order; one that nobody reads is left out: null.
  qir::Layer* Build(size_t member);

  // What others get of the member's result in the tile at this place. Null when that is nothing.
  qir::Tensor* Trim(size_t member, const Grid& place, qir::Tensor* result);

 private:
  qir::Tensor* GetPart(const qir::Layer& layer, qir::Tensor* operand, const Box& result);
  qir::Tensor* Cut(qir::Tensor* source, const Box& whole, const Box& part);
  qir::Tensor* CropParameter(const qir::Layer& layer, qir::Constant& constant, const Box& result);
  void AdjustParameters(const qir::Layer& whole, qir::Layer& part, const Box& result);

  const Tiler& tiler_;
  const TiledSuperNode& plan_;
  qir::GraphBuilder builder_;
  const Cutter cutter_;
  Grid place_ = {};
  llvm::DenseMap<const qir::Tensor*, size_t> members_;  // by their results
  std::vector<qir::Tensor*> results_;                   // of this tile, by member
};

}  // namespace quiren::compiler::graphite
