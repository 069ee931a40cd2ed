#include "compiler/graphite/SuperNode.h"

#include <llvm/ADT/DenseMap.h>

namespace quiren::compiler::graphite {

using qir::Dimensions;
using qir::Layer;

namespace {

// Shortens each tile to where the next one begins, so that together they make up an axis of
// `extent` positions without overlaps: [0, 6) and [4, 10) become [0, 4) and [4, 10). A tile that
// begins where the next one does becomes empty. Returns std::nullopt if tiles leave gaps or aren't
// in order, or if they overlap along N or C: only H and W allow that.
std::optional<Ranges> RemoveOverlaps(const Ranges& tiles, Axis axis, uint32_t extent) {
  const bool mayOverlap = axis == Dimensions::H || axis == Dimensions::W;
  if (!tiles.empty() && tiles.front().begin != 0) return std::nullopt;  // a gap at the beginning

  Ranges shortened = tiles;
  for (size_t i = 0; i < tiles.size(); ++i) {
    const Range& tile = tiles[i];
    const bool isLast = i + 1 == tiles.size();
    const uint32_t nextBegin = isLast ? extent : tiles[i + 1].begin;

    const bool isInOrder = tile.begin <= nextBegin;
    const bool leavesGap = tile.GetEnd() < nextBegin;
    const bool overlapsNext = tile.GetEnd() > nextBegin;
    if (!isInOrder || leavesGap) return std::nullopt;
    if (overlapsNext && !mayOverlap) return std::nullopt;
    shortened[i].size = nextBegin - tile.begin;
  }
  return shortened;
}

bool CanTileAlongAnyAxis(const Tiler& tiler, const Layer& layer) {
  return llvm::any_of(kAxes, [&](Axis axis) { return tiler.CanTile(layer, axis); });
}

// Returns whether some output is to be cut along the axis, or only a part of it is wanted.
bool IsAnyOutputCut(const SuperNode& node, Axis axis, WantedRanges wanted) {
  return llvm::any_of(node.members, [&](const SuperNode::Member& member) {
    const Range whole{0, member.layer->GetOutput()->shape[axis]};
    return member.isOutput && wanted(*member.layer, axis) != Ranges{whole};
  });
}

// Finds out which range of the result of `layer` is read by `reader` for each tile, and adds it to
// `ranges`. If the tile has a range there already, that range grows: [0, 4) becomes [0, 6) if the
// reader needs [2, 6). `readerTiles` has the ranges that the reader computes.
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

// Returns the position of an operand among those of the layer that reads it.
uint32_t GetOperandIndex(const qir::InputLink& operand) {
  const qir::InputLink* firstOperand = operand.user->GetInputs().data();
  return uint32_t(&operand - firstOperand);
}

// Notes which members of the supernode read a result of `member`, and whether other layers do.
// `positions` has the position of each member.
void FindReaders(const llvm::DenseMap<const Layer*, uint32_t>& positions,
                 SuperNode::Member& member) {
  for (const qir::OpResult& result : member.layer->GetOutputs()) {
    for (const qir::InputLink& use : result.uses) {
      const auto reader = positions.find(use.user);
      if (reader == positions.end()) {
        member.isOutput = true;
      } else {
        member.readers.push_back({.member = reader->second, .operand = GetOperandIndex(use)});
      }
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

  for (Member& member : members) FindReaders(positions, member);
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

// Returns, for each member of a supernode and each tile, which range of the member's result must be
// computed along one axis. A member must compute what other members read of its result. If layers
// outside the supernode read the result, the member is an output, and must also compute the ranges
// that `wanted` returns for it. Returns std::nullopt if `wanted` returns no ranges for an output,
// or different numbers of ranges for two outputs.
std::optional<AxisTiles> TileAxis(const Tiler& tiler, const SuperNode& node, Axis axis,
                                  WantedRanges wanted) {
  AxisTiles tiles(node.members.size());
  size_t count = 0;  // tiles along the axis; 0 until an output is found
  // Go backwards, because what a member computes depends on the members that read its result.
  for (size_t i = node.members.size(); i-- > 0;) {
    const SuperNode::Member& member = node.members[i];
    const Layer& layer = *member.layer;

    // Collect which range of the member's result is needed for each tile. If layers outside the
    // supernode read the result, begin with the ranges that `wanted` returns for it.
    Ranges needed;
    if (member.isOutput) {
      needed = wanted(layer, axis);
      if (count == 0) count = needed.size();
      if (needed.empty() || needed.size() != count) return std::nullopt;
    }

    // Then look at each member that reads this member's result. For each of its tiles, the reader
    // needs a range of the result: add that range to `needed`.
    for (const SuperNode::Reader& reader : member.readers) {
      const Layer& readingLayer = *node.members[reader.member].layer;
      AddNeededRanges(tiler, layer, readingLayer, axis, tiles[reader.member], needed);
    }

    // Some layers compute more than is needed, such as whole blocks of pixels.
    for (Range& range : needed) range = tiler.GetComputed(layer, axis, range);
    tiles[i] = std::move(needed);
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

// Returns whether no tile is empty, and each tile lies inside the result that it is a part of.
bool AreInsideResults(const SuperNode& node, const AxisTiles& tiles, Axis axis) {
  for (size_t i = 0; i < node.members.size(); ++i) {
    const uint32_t extent = node.members[i].layer->GetOutput()->shape[axis];
    const auto isInside = [&](Range range) {
      return range.size != 0 && range.begin < extent && range.size <= extent - range.begin;
    };
    if (!llvm::all_of(tiles[i], isInside)) return false;
  }
  return true;
}

// Returns the `wanted` ranges of each output, and none for the other members.
AxisTiles GetWantedParts(const SuperNode& node, Axis axis, WantedRanges wanted) {
  AxisTiles parts(node.members.size());
  for (size_t i = 0; i < node.members.size(); ++i) {
    const SuperNode::Member& member = node.members[i];
    if (member.isOutput) parts[i] = wanted(*member.layer, axis);
  }
  return parts;
}

// Returns the tiles of each output without overlaps, so that together they make up the output.
// `tiles` has the tiles of all members. Returns std::nullopt if RemoveOverlaps refuses the tiles of
// an output, for instance because they leave a gap.
std::optional<AxisTiles> RemoveOverlapsOfOutputs(const SuperNode& node, const AxisTiles& tiles,
                                                 Axis axis) {
  AxisTiles shortened(node.members.size());
  for (size_t i = 0; i < node.members.size(); ++i) {
    const SuperNode::Member& member = node.members[i];
    if (!member.isOutput) continue;
    const uint32_t extent = member.layer->GetOutput()->shape[axis];
    std::optional<Ranges> tilesOfOutput = RemoveOverlaps(tiles[i], axis, extent);
    if (!tilesOfOutput) return std::nullopt;
    shortened[i] = std::move(*tilesOfOutput);
  }
  return shortened;
}

// Returns which range of its result each member must compute for each tile, along one axis.
// `wanted` returns the ranges into which an output is cut. TileAxis finds the ranges, and this
// function also checks them: it returns std::nullopt if a member can't be computed in such tiles.
std::optional<AxisTiles> TileAxisWithChecks(const Tiler& tiler, const SuperNode& node, Axis axis,
                                            WantedRanges wanted) {
  // If an output is cut along this axis, all members must allow that.
  if (IsAnyOutputCut(node, axis, wanted)) {
    for (const SuperNode::Member& member : node.members) {
      if (!tiler.CanTile(*member.layer, axis)) return std::nullopt;
    }
  }

  std::optional<AxisTiles> tiles = TileAxis(tiler, node, axis, wanted);
  if (!tiles || !AreInsideResults(node, *tiles, axis)) return std::nullopt;
  return tiles;
}

}  // namespace

// Plans how to compute a supernode, a run of layers, in tiles. `wanted` returns the ranges into
// which an output should be cut along an axis. The tiles must make up the whole output, unless
// `wantsOnlyPart` is true, for instance to compute only the upper half of an image. Returns
// std::nullopt if the layers can't be computed like this.
std::optional<TiledSuperNode> MakeTiles(const Tiler& tiler, SuperNode node, WantedRanges wanted,
                                        bool wantsOnlyPart) {
  // A layer that can't be cut along any axis can't be in a supernode. Its result may not even have
  // the four axes that the following steps look at.
  for (const SuperNode::Member& member : node.members) {
    if (!CanTileAlongAnyAxis(tiler, *member.layer)) return std::nullopt;
  }

  TiledSuperNode tiled;
  for (const Axis axis : kAxes) {
    // Find out which range of its result each layer must compute for each tile.
    std::optional<AxisTiles> computed = TileAxisWithChecks(tiler, node, axis, wanted);
    if (!computed) return std::nullopt;

    // Layers can compute more than is wanted, and then tiles can overlap. So choose which part of
    // each tile is delivered to the layers outside the supernode.
    std::optional<AxisTiles> delivered;
    if (wantsOnlyPart) {
      delivered = GetWantedParts(node, axis, wanted);
    } else {
      delivered = RemoveOverlapsOfOutputs(node, *computed, axis);
    }
    if (!delivered) return std::nullopt;

    tiled.computed[axis] = std::move(*computed);
    tiled.delivered[axis] = std::move(*delivered);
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
