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

// How the results of a supernode's members are cut along one axis: each member has a range for each
// tile, or no ranges at all, for instance if no output depends on it.
using AxisTiles = std::vector<Ranges>;
// Returns how to cut the result of an output along an axis. An output is a member with `isOutput`.
using WantedRanges = llvm::function_ref<Ranges(const qir::Layer&, Axis)>;

// Returns which ranges of its result each member must compute along an axis, so that the outputs
// have at least the `wanted` ranges. The ranges of neighbouring tiles can overlap, for instance
// where the windows of a later layer do. Returns std::nullopt if outputs would have different
// numbers of tiles, or no tiles.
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

// Plans to compute the `wanted` ranges of each output, one in each tile. Together these must make
// up the whole result, unless `wantsOnlyPart` is true: then only a part of the result is computed.
// Returns std::nullopt if that isn't possible, for instance because tiles leave a gap.
std::optional<TiledSuperNode> MakeTiles(const Tiler& tiler, SuperNode node, WantedRanges wanted,
                                        bool wantsOnlyPart = false);

// Returns whether the annotation "groupId" has the same value for all members, or is missing on
// all. It names the group of layers that a layer must run with, see qir::LayerPlanInfo.
bool HasSingleGroup(const SuperNode& node);

}  // namespace quiren::compiler::graphite
