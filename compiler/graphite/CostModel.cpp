#include "compiler/graphite/CostModel.h"

#include "common/Arithmetic.h"

namespace quiren::compiler::graphite {

AxisSums::AxisSums(const Ranges& tiles) : count(tiles.size()), smallest(~0u) {
  for (const Range& tile : tiles) {
    smallest = std::min(smallest, tile.size);
    largest = std::max(largest, tile.size);
    total += tile.size;
    totalAlignedTo4 += AlignTo(tile.size, 4);
    totalAlignedTo8 += AlignTo(tile.size, 8);
  }
}

namespace {

// Returns what the layer reads of an operand along an axis: a range for each of `results`, the
// tiles of its result. Returns no ranges for a constant, since constants aren't cut into tiles.
Ranges GetOperandTiles(const Tiler& tiler, const qir::Layer& layer, const qir::Tensor& operand,
                       Axis axis, const Ranges& results) {
  Ranges tiles;
  if (operand.IsConstant()) return tiles;
  for (const Range& result : results) {
    tiles.push_back(tiler.GetReading(layer, operand, axis, result));
  }
  return tiles;
}

// Returns the work for each member of the supernode, as far as it doesn't depend on how the
// supernode is cut: who reads the member's result, and how many layers later.
std::vector<LayerWork> ListReaders(const SuperNode& node) {
  std::vector<LayerWork> works(node.members.size());
  for (size_t i = 0; i < works.size(); ++i) {
    works[i].layer = node.members[i].layer;
    works[i].operands.resize(works[i].layer->GetNumInputs());
  }
  for (uint32_t i = 0; i < works.size(); ++i) {
    works[i].isOutput = node.members[i].isOutput;
    for (const auto& [reader, operand] : node.members[i].readers) {
      const uint32_t distance = reader - i;
      // `distance` is how many layers later the result is read. Record it for the result, and for
      // the operand of the layer that reads it.
      works[i].readers.push_back(distance);
      works[reader].operands[operand].distance = distance;
    }
  }
  return works;
}

}  // namespace

// Returns how much work each layer of the supernode has if the supernode is cut into tiles. For
// each axis, `numbers` tells how many tiles to make, or how large. Returns std::nullopt if the
// layers can't be computed like this.
std::optional<std::vector<LayerWork>> CostSurvey::Describe(const Grid& numbers) {
  // Add up the sizes of the tiles along each axis. (*sums[axis])[i] is a list for the member i: it
  // has the sums for its result, then those for each operand.
  std::array<const MemberSums*, 4> sums;
  for (const Axis axis : kAxes) {
    const auto& found = GetSums(axis, numbers[axis]);
    if (!found) return std::nullopt;
    sums[axis] = &*found;
  }

  std::vector<LayerWork> works = ListReaders(node_);
  std::vector<TileSums> tensors;  // sums for a member's result, then for each operand
  for (size_t i = 0; i < works.size(); ++i) {
    const size_t numTensors = (*sums[0])[i].size();  // the same for each axis
    if (numTensors == 0) continue;                   // no output depends on the member

    // Sort the sums by tensor instead of by axis, as the cost model wants them.
    tensors.resize(numTensors);
    for (const Axis axis : kAxes) {
      const llvm::SmallVector<AxisSums, 3>& memberSums = (*sums[axis])[i];
      for (size_t j = 0; j < numTensors; ++j) tensors[j][axis] = memberSums[j];
    }

    // Let the cost model derive bytes and times from the sums.
    const TileSums& result = tensors.front();
    const std::span<const TileSums> operands = std::span(tensors).subspan(1);
    if (!model_.Describe({*works[i].layer, result, operands}, works[i])) return std::nullopt;
  }
  return works;
}

// Cuts one axis into tiles. Returns for each member the sizes of the tiles, added up: first for its
// result, then for each operand. Returns std::nullopt if the axis can't be cut like this. `number`
// is passed on to `split_`, which takes it as the number of tiles or as their size.
const std::optional<CostSurvey::MemberSums>& CostSurvey::GetSums(Axis axis, uint32_t number) {
  // Keep the answer in `sums_`, since many grids cut an axis in the same way.
  auto [found, isNew] = sums_[axis].try_emplace(number);
  std::optional<MemberSums>& sums = found->second;
  if (!isNew) return sums;

  // Find out which ranges each member has to compute, so that the outputs are cut as wanted.
  const auto tiles = TileAxis(tiler_, node_, axis, [&](const qir::Layer& layer, Axis) {
    return split_(layer.GetOutput()->shape[axis], number);
  });
  if (!tiles) return sums;

  // Add up the sizes of these ranges, and of what the member reads of each operand for them.
  sums.emplace(node_.members.size());
  for (size_t i = 0; i < tiles->size(); ++i) {
    const Ranges& results = (*tiles)[i];
    if (results.empty()) continue;  // no output depends on the member
    const qir::Layer& layer = *node_.members[i].layer;
    llvm::SmallVector<AxisSums, 3>& memberSums = (*sums)[i];
    memberSums.push_back(AxisSums(results));
    for (const qir::InputLink& input : layer.GetInputs()) {
      memberSums.push_back(AxisSums(GetOperandTiles(tiler_, layer, *input.Get(), axis, results)));
    }
  }
  return sums;
}

}  // namespace quiren::compiler::graphite
