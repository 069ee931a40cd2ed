#include "compiler/graphite/SuperNode.h"

#include <llvm/ADT/DenseMap.h>

namespace quiren::compiler::graphite {

using qir::Dimensions;
using qir::Layer;

namespace {

// Tiles can overlap, since a layer may have to compute more than is wanted of it. Returns the part
// of each tile that is kept: up to where the next tile begins, so that together they make up an
// axis of `extent` positions. That part is empty for a tile that begins where the next one does.
// Returns std::nullopt if tiles leave gaps, or if they overlap along N or C: only H and W allow
// that.
std::optional<Ranges> KeepUntilNext(const Ranges& tiles, Axis axis, uint32_t extent) {
  const bool mayOverlap = axis == Dimensions::H || axis == Dimensions::W;
  if (!tiles.empty() && tiles.front().begin != 0) return std::nullopt;  // a gap at the beginning

  Ranges kept = tiles;
  for (size_t i = 0; i < tiles.size(); ++i) {
    const Range& tile = tiles[i];
    const bool isLast = i + 1 == tiles.size();
    const uint32_t nextBegin = isLast ? extent : tiles[i + 1].begin;

    const bool isInOrder = tile.begin <= nextBegin;
    const bool leavesGap = tile.GetEnd() < nextBegin;
    const bool overlapsNext = tile.GetEnd() > nextBegin;
    if (!isInOrder || leavesGap) return std::nullopt;
    if (overlapsNext && !mayOverlap) return std::nullopt;
    kept[i].size = nextBegin - tile.begin;
  }
  return kept;
}

bool CanTileAlongAnyAxis(const Tiler& tiler, const Layer& layer) {
  return llvm::any_of(kAxes, [&](Axis axis) { return tiler.CanTile(layer, axis); });
}

// Returns whether some output is to be cut along the axis, or only a part of it is wanted.
bool IsCut(const SuperNode& node, Axis axis, WantedRanges wanted) {
  return llvm::any_of(node.members, [&](const SuperNode::Member& member) {
    const Range whole{0, member.layer->GetOutput()->shape[axis]};
    return member.isOutput && wanted(*member.layer, axis) != Ranges{whole};
  });
}

// Extends `ranges`, which a layer computes of its result for each tile, by what one of its readers
// needs. `readerTiles` has the ranges that the reader computes for the same tiles.
void AddNeededRanges(const Tiler& tiler, const Layer& layer, const Layer& reader, Axis axis,
                     const Ranges& readerTiles, Ranges& ranges) {
  for (size_t tile = 0; tile < readerTiles.size(); ++tile) {
    const Range needed = tiler.GetReading(reader, *layer.GetOutput(), axis, readerTiles[tile]);
    if (tile < ranges.size()) {
      ranges[tile] = Unite(ranges[tile], needed);
    } else {
      ranges.push_back(needed);
    }
  }
}

}  // namespace

// A supernode is a run of layers that are computed together, tile by tile. Finds out for each layer
// which other members read its result, and whether layers outside the supernode do.
SuperNode::SuperNode(llvm::ArrayRef<Layer*> layers) {
  llvm::DenseMap<const Layer*, uint32_t> positions;
  for (Layer* layer : layers) {
    if (layer->Is<qir::OutputLayer>()) continue;
    positions[layer] = members.size();
    members.push_back({layer});
  }

  // Find the readers of each result. If one isn't a member, the result is an output of the
  // supernode.
  for (Member& member : members) {
    for (const qir::OpResult& result : member.layer->GetOutputs()) {
      for (const qir::InputLink& use : result.uses) {
        const auto reader = positions.find(use.user);
        if (reader == positions.end()) {
          member.isOutput = true;
        } else {
          const auto operand = uint32_t(&use - use.user->GetInputs().data());
          member.readers.push_back({reader->second, operand});
        }
      }
    }
  }
}

std::vector<Layer*> GetLayersBetween(Layer& first, Layer& last) {
  std::vector<Layer*> layers;
  qir::LayerList& graph = *first.GetOwner();
  for (auto layer = PositionOf(&first); layer != graph.end(); ++layer) {
    layers.push_back(&*layer);
    if (&*layer == &last) return layers;
  }
  return {};
}

// Returns which range of its result each member of a supernode must compute for each tile, along
// one axis. `wanted` tells it for the outputs, whose results are read outside. For the other
// members, it follows from what their readers need. Returns std::nullopt if the outputs don't have
// the same number of tiles, or have none.
std::optional<AxisTiles> TileAxis(const Tiler& tiler, const SuperNode& node, Axis axis,
                                  WantedRanges wanted) {
  AxisTiles tiles(node.members.size());
  size_t count = 0;  // tiles along the axis; 0 until an output is found
  // Go backwards, because what a member computes depends on the members that read its result.
  for (size_t i = node.members.size(); i-- > 0;) {
    const SuperNode::Member& member = node.members[i];
    const Layer& layer = *member.layer;
    Ranges& ranges = tiles[i];
    if (member.isOutput) {
      ranges = wanted(layer, axis);
      if (count == 0) count = ranges.size();
      if (ranges.empty() || ranges.size() != count) return std::nullopt;
    }

    // A tile must have everything that the readers need for the same tile.
    for (const auto& [reader, operand] : member.readers) {
      AddNeededRanges(tiler, layer, *node.members[reader].layer, axis, tiles[reader], ranges);
    }

    // Some layers compute more than is asked for, such as whole blocks of pixels.
    for (Range& range : ranges) range = tiler.GetComputed(layer, axis, range);
  }
  return tiles;
}

Grid TiledSuperNode::GetGrid() const {
  Grid grid = {};
  for (const Axis axis : kAxes) {
    for (const Ranges& ranges : computed[axis])
      grid[axis] = std::max<uint32_t>(grid[axis], ranges.size());
  }
  return grid;
}

namespace {

// Returns for each member which part of each tile is kept for layers outside the supernode: none
// for members that aren't outputs. The parts make up the whole result, unless `isPart` is true:
// then only what `wanted` returns is kept. Returns std::nullopt if a tile doesn't lie inside its
// result, or if tiles don't fit together.
std::optional<AxisTiles> ChooseKeptParts(const SuperNode& node, const AxisTiles& tiles, Axis axis,
                                         WantedRanges wanted, bool isPart) {
  AxisTiles kept(node.members.size());
  for (size_t i = 0; i < node.members.size(); ++i) {
    const Layer& layer = *node.members[i].layer;
    const uint32_t extent = layer.GetOutput()->shape[axis];
    const auto isInside = [&](Range range) {
      return range.size != 0 && range.begin < extent && range.size <= extent - range.begin;
    };
    if (!llvm::all_of(tiles[i], isInside)) return std::nullopt;

    if (!node.members[i].isOutput) continue;  // nothing is kept
    if (isPart) {
      kept[i] = wanted(layer, axis);
      continue;
    }
    // Tiles can overlap, so keep each one only up to where the next one begins.
    const std::optional<Ranges> ranges = KeepUntilNext(tiles[i], axis, extent);
    if (!ranges) return std::nullopt;
    kept[i] = *ranges;
  }
  return kept;
}

}  // namespace

// Plans how to compute a supernode, a run of layers, in tiles. `wanted` tells how its outputs are
// cut. Normally the tiles must make up whole results. If `isPart` is true, only a part of each
// output is computed. Returns std::nullopt if the layers can't be computed like this.
std::optional<TiledSuperNode> MakeTiles(const Tiler& tiler, SuperNode node, WantedRanges wanted,
                                        bool isPart) {
  for (const SuperNode::Member& member : node.members) {
    if (!CanTileAlongAnyAxis(tiler, *member.layer)) return std::nullopt;
  }
  TiledSuperNode tiled;
  for (const Axis axis : kAxes) {
    // All members must allow cuts along this axis, unless it stays whole.
    const auto canTile = [&](const SuperNode::Member& member) {
      return tiler.CanTile(*member.layer, axis);
    };
    if (IsCut(node, axis, wanted) && !llvm::all_of(node.members, canTile)) return std::nullopt;

    // Find out what each member computes for each tile, and which part of that is kept for layers
    // outside the supernode: tiles can overlap.
    auto tiles = TileAxis(tiler, node, axis, wanted);
    if (!tiles) return std::nullopt;
    auto kept = ChooseKeptParts(node, *tiles, axis, wanted, isPart);
    if (!kept) return std::nullopt;
    tiled.computed[axis] = std::move(*tiles);
    tiled.kept[axis] = std::move(*kept);
  }
  tiled.node = std::move(node);
  return tiled;
}

bool HasSingleGroup(const SuperNode& node) {
  const auto getGroup = [](const SuperNode::Member& member) {
    const qir::AnnotationValue* group = member.layer->annotations.Find("groupId");
    return group ? std::optional(group->integer) : std::nullopt;
  };
  return llvm::all_of(node.members, [&](const SuperNode::Member& member) {
    return getGroup(member) == getGroup(node.members.front());
  });
}

}  // namespace quiren::compiler::graphite
