#pragma once

#include <optional>

#include "compiler/graphite/Tiler.h"

namespace quiren::compiler::graphite {

// Layers that are computed together, tile by tile: a tile goes through all of them before the next
// one begins.
struct SuperNode {
  struct Reader {
    uint32_t member, operand;
  };
  struct Member {
    qir::Layer* layer;
    llvm::SmallVector<Reader, 2> readers = {};  // members that need its result
    bool isOutput = false;                      // others do, too
  };

  SuperNode() = default;
  // In the order of their graph. Its output layers are left out.
  explicit SuperNode(llvm::ArrayRef<qir::Layer*> layers);

  std::vector<Member> members;
};

// The layers from one to another. None when they don't follow each other in a graph.
std::vector<qir::Layer*> GetLayersBetween(qir::Layer& first, qir::Layer& last);

// The tiles along one axis of what each member computes. All have as many; a member that nobody
// reads has none.
using AxisTiles = std::vector<Ranges>;
// What others are to get of the result of a member.
using WantedRanges = llvm::function_ref<Ranges(const qir::Layer&, Axis)>;

// What all members from `first` on must compute for that. It only depends on members behind them.
// Nothing when results would have different numbers of tiles.
std::optional<AxisTiles> TileAxis(const Tiler& tiler, const SuperNode& node, Axis axis,
                                  WantedRanges wanted, size_t first = 0);

// A plan for a supernode.
struct TiledSuperNode {
  SuperNode node;
  std::array<AxisTiles, 4> computed;  // by axis, then by member
  std::array<AxisTiles, 4> kept;      // likewise: what others get of each tile of an output

  Grid GetGrid() const;
};

// Nothing when members can't be cut like this, or their tiles don't make up what is wanted: that
// must be all of a result, unless `isPart`.
std::optional<TiledSuperNode> MakeTiles(const Tiler& tiler, SuperNode node, WantedRanges wanted,
                                        bool isPart = false);

// Whether all layers belong to the same group of the caller's.
bool HasSingleGroup(const SuperNode& node);

}  // namespace quiren::compiler::graphite
