#pragma once

#include <llvm/ADT/DenseMap.h>

#include "compiler/graphite/SuperNode.h"
#include "qir/GraphBuilder.h"

namespace quiren::compiler::graphite {

// A part of a tensor with four axes: a range of each.
using Box = std::array<Range, 4>;

// Returns the part of a constant that lies in `range` along an axis. Its values are only copied if
// they don't all lie next to each other in memory.
qir::Constant* CropConstant(qir::Context& context, const qir::Constant& constant, size_t axis,
                            Range range);

// Makes the layers that compute a supernode in tiles. For each tile, call BeginTile, then Build for
// each member in order. For the outputs of the supernode, Trim then returns the part of a tile that
// layers outside the supernode get. For instance, if two tiles of an output overlap by a row, Trim
// cuts that row off the first tile.
class TileBuilder {
 public:
  // A function that makes a layer which copies a part of a tensor, and returns the layer's result.
  using Cutter = std::function<qir::Tensor*(qir::GraphBuilder&, qir::Tensor*, const Box&)>;
  // The Cutter that Graphian uses by default. It makes a SliceLayer, which copies `part` of
  // `source`.
  static qir::Tensor* CutWithSlice(qir::GraphBuilder& builder, qir::Tensor* source,
                                   const Box& part);

  // New layers go to the end of `layers`.
  TileBuilder(const Tiler& tiler, const TiledSuperNode& plan, qir::Context& context,
              qir::LayerList& layers, Cutter cutter);

  // Begins a tile. `place` tells which one it is along each axis.
  void BeginTile(const Grid& place);
  // Makes the layers that compute the current tile of a member's result. `member` is the member's
  // position in the supernode. First come layers that cut the operands, then a copy of the member's
  // layer, which is returned. Returns nullptr and makes no layer if no output of the supernode
  // depends on the member.
  qir::Layer* Build(size_t member);

  // Returns the part of `result` that layers outside the supernode get, or nullptr if they get
  // nothing of this tile. `member` must be an output of the supernode, and `result` what it has
  // computed for the tile at `place`.
  qir::Tensor* Trim(size_t member, const Grid& place, qir::Tensor* result);

 private:
  // In the following functions, `result` is the part of a layer's result that belongs to the
  // current tile.

  // Cuts the operands of the layer `part` to what this layer reads to compute `result`, for
  // instance to some rows of an image. `part` is a copy of the layer `whole`.
  void CutOperands(const qir::Layer& whole, qir::Layer& part, const Box& result);
  // Returns the part of a data operand that `layer` reads for `result`.
  qir::Tensor* GetPart(const qir::Layer& layer, qir::Tensor* operand, const Box& result);
  // Returns the part `needed` of a tensor. `source` has only the part `available` of that tensor,
  // which contains `needed`.
  qir::Tensor* Cut(qir::Tensor* source, const Box& available, const Box& needed);
  // Returns the part of a constant that belongs to these channels of the layer's result.
  qir::Tensor* CropToChannels(const qir::Layer& layer, qir::Constant& constant, Range channels);
  // Adjusts the parameters of `part` that depend on the position of its tile, such as the padding
  // of a convolution. `part` is a copy of the layer `whole`, but computes only the tile `result`.
  void AdjustToPosition(const qir::Layer& whole, qir::Layer& part, const Box& result);

  const Tiler& tiler_;
  const TiledSuperNode& plan_;
  qir::GraphBuilder builder_;
  const Cutter cutter_;
  Grid place_ = {};                                     // of the current tile
  llvm::DenseMap<const qir::Tensor*, size_t> members_;  // which member computes a tensor
  std::vector<qir::Tensor*> results_;                   // by member: its part of the current tile
};

}  // namespace quiren::compiler::graphite
