#include "compiler/graphite/SuperNode.h"

#include <llvm/ADT/DenseMap.h>

namespace quiren::compiler::graphite {

using qir::Dimensions;
using qir::Layer;

namespace {

// Lets each tile end where the next one begins, so that they make up an axis of `extent` positions
// without overlap. A tile that begins where the next one does gets the size 0. Returns std::nullopt
// if tiles leave gaps, and if they overlap along N or C: only H and W allow that.
std::optional<Ranges> KeepUntilNext(const Ranges& tiles, Axis axis, uint32_t extent) {
  const bool mayOverlap = axis == Dimensions::H || axis == Dimensions::W;
  Ranges kept = tiles;
  for (size_t i = 0; i < tiles.size(); ++i) {
    const Range& tile = tiles[i];
    const bool isLast = i + 1 == tiles.size();
    const uint32_t end = isLast ? extent : tiles[i + 1].begin;
    const bool leavesGap = (i == 0 && tile.begin != 0) || tile.GetEnd() < end;
    const bool overlapsNext = tile.GetEnd() > end;
    if (leavesGap || end < tile.begin || (overlapsNext && !mayOverlap)) return std::nullopt;
    kept[i].size = end - tile.begin;
  }
  return kept;
}

bool CanTileAlongAnyAxis(const Tiler& tiler, const Layer& layer) {
  return llvm::any_of(kAxes, [&](Axis axis) { return tiler.CanTile(layer, axis); });
}

// Returns whether anything but whole results is wanted of the outputs.
bool IsCut(const SuperNode& node, Axis axis, WantedRanges wanted) {
  return llvm::any_of(node.members, [&](const SuperNode::Member& member) {
    const Range whole{0, member.layer->GetOutput()->shape[axis]};
    return member.isOutput && wanted(*member.layer, axis) != Ranges{whole};
  });
}

}  // namespace

SuperNode::SuperNode(llvm::ArrayRef<Layer*> layers) {
  llvm::DenseMap<const Layer*, uint32_t> positions;
  for (Layer* layer : layers) {
    if (layer->Is<qir::OutputLayer>()) continue;
    positions[layer] = members.size();
    members.push_back({layer});
  }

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

std::optional<AxisTiles> TileAxis(const Tiler& tiler, const SuperNode& node, Axis axis,
                                  WantedRanges wanted) {
  AxisTiles tiles(node.members.size());
  size_t count = 0;  // tiles along the axis; 0 until an output is found
  // Backwards: what a member computes depends on the members that read its result.
  for (size_t i = node.members.size(); i-- > 0;) {
    const SuperNode::Member& member = node.members[i];
    const Layer& layer = *member.layer;
    Ranges& ranges = tiles[i];
    if (member.isOutput) {
      ranges = wanted(layer, axis);
      if (count == 0) count = ranges.size();
      if (ranges.empty() || ranges.size() != count) return std::nullopt;
    }
    for (const auto& [reader, operand] : member.readers) {
      const Ranges& results = tiles[reader];  // of the reader
      const bool isFirst = ranges.empty();
      if (isFirst) ranges.resize(results.size());
      for (size_t tile = 0; tile < results.size(); ++tile) {
        const Range range =
            tiler.GetReading(*node.members[reader].layer, *layer.GetOutput(), axis, results[tile]);
        ranges[tile] = isFirst ? range : Unite(ranges[tile], range);
      }
    }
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

std::optional<TiledSuperNode> MakeTiles(const Tiler& tiler, SuperNode node, WantedRanges wanted,
                                        bool isPart) {
  for (const SuperNode::Member& member : node.members) {
    if (!CanTileAlongAnyAxis(tiler, *member.layer)) return std::nullopt;
  }
  TiledSuperNode tiled;
  for (const Axis axis : kAxes) {
    // Members needn't allow cuts along an axis that stays whole.
    const auto canTile = [&](const SuperNode::Member& member) {
      return tiler.CanTile(*member.layer, axis);
    };
    if (IsCut(node, axis, wanted) && !llvm::all_of(node.members, canTile)) return std::nullopt;
    auto tiles = TileAxis(tiler, node, axis, wanted);
    if (!tiles) return std::nullopt;

    AxisTiles kept(node.members.size());
    for (size_t i = 0; i < node.members.size(); ++i) {
      const Layer& layer = *node.members[i].layer;
      const uint32_t extent = layer.GetOutput()->shape[axis];
      const auto isInside = [&](Range range) {
        return range.size != 0 && range.begin < extent && range.size <= extent - range.begin;
      };
      if (!llvm::all_of((*tiles)[i], isInside)) return std::nullopt;
      if (!node.members[i].isOutput) continue;
      const auto ranges = isPart ? wanted(layer, axis) : KeepUntilNext((*tiles)[i], axis, extent);
      if (!ranges) return std::nullopt;
      kept[i] = *ranges;
    }
    tiled.computed[axis] = std::move(*tiles);
    tiled.kept[axis] = std::move(kept);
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
