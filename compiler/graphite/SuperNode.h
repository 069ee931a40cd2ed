#pragma once

#include <optional>

#include "compiler/graphite/Tiler.h"

namespace quiren::compiler::graphite {

// A supernode is a run of layers that are computed together, tile by tile: each tile goes through
// all of them by itself. Several cores can compute tiles at the same time.
struct SuperNode {
  // A layer of the supernode that reads the result of another one.
  struct Reader {
    uint32_t member;   // position in `members`
    uint32_t operand;  // which operand of the reader the result is
  };
  struct Member {
    qir::Layer* layer;
    llvm::SmallVector<Reader, 2> readers = {};
    bool isOutput = false;  // layers outside the supernode read the result
  };

  SuperNode() = default;
  // `layers` must be in the order of their graph. Each becomes a member, except for OutputLayers,
  // which compute nothing.
  explicit SuperNode(llvm::ArrayRef<qir::Layer*> layers);

  std::vector<Member> members;
};

// Returns the layers of a graph from `first` to `last`, both included, or none if `last` comes
// before `first`.
std::vector<qir::Layer*> GetLayersBetween(qir::Layer& first, qir::Layer& last);

// How a supernode is cut along one axis: for each member, the range of its result that belongs to
// each tile. A member can have no ranges, for instance if no output depends on it.
using AxisTiles = std::vector<Ranges>;
// A function that returns into which ranges to cut a layer's result along an axis. It is only
// called for the outputs of a supernode: members whose results are read by layers outside of it.
using WantedRanges = llvm::function_ref<Ranges(const qir::Layer&, Axis)>;

// Returns, for each member and each tile, which range of the member's result must be computed along
// an axis. The outputs then have at least the `wanted` ranges. The ranges of neighbouring tiles can
// overlap, for instance if a later convolution has windows that overlap. Returns std::nullopt if
// outputs would have different numbers of tiles, or no tiles.
std::optional<AxisTiles> TileAxis(const Tiler& tiler, const SuperNode& node, Axis axis,
                                  WantedRanges wanted);

// A plan that says how to compute a supernode in tiles. Both arrays have an element for each axis.
struct TiledSuperNode {
  SuperNode node;
  std::array<AxisTiles, 4> computed;   // what each member computes for each tile
  std::array<AxisTiles, 4> delivered;  // the part of it that layers outside the supernode get

  // Returns how many tiles there are along each axis.
  Grid GetGrid() const;
};

// Plans how to compute a supernode in tiles. `wanted` returns the ranges into which an output is
// cut along an axis, one for each tile. The tiles of an output must make up its whole result,
// unless `wantsOnlyPart` is true: then only a part of the result is computed. Returns std::nullopt
// if the layers can't be computed like this, for instance because tiles leave a gap.
std::optional<TiledSuperNode> MakeTiles(const Tiler& tiler, SuperNode node, WantedRanges wanted,
                                        bool wantsOnlyPart = false);

// Returns whether the annotation "groupId" has the same value for all members, or is missing on
// all. It names the group of layers that a layer must run with, see qir::LayerPlanInfo.
bool HasSingleGroup(const SuperNode& node);

}  // namespace quiren::compiler::graphite
