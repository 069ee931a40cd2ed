#include "compiler/graphite/CostModel.h"

#include "common/Arithmetic.h"

namespace quiren::compiler::graphite {

AxisSums::AxisSums(const Ranges& tiles) : count(tiles.size()), smallest(~0u) {
  for (const Range& tile : tiles) {
    smallest = std::min(smallest, tile.size);
    largest = std::max(largest, tile.size);
    total += tile.size;
    total4 += AlignTo(tile.size, 4);
    total8 += AlignTo(tile.size, 8);
  }
}

std::optional<std::vector<LayerWork>> CostSurvey::Describe(const Grid& numbers) {
  std::array<const MemberSums*, 4> sums;
  for (const Axis axis : kAxes) {
    const auto& found = GetSums(axis, numbers[axis]);
    if (!found) return std::nullopt;
    sums[axis] = &*found;
  }

  std::vector<LayerWork> works(node_.members.size());
  for (size_t i = 0; i < works.size(); ++i) {
    works[i].layer = node_.members[i].layer;
    works[i].operands.resize(works[i].layer->GetNumInputs());
  }

  std::vector<TileSums> tiles;  // of the result, then of the operands
  for (uint32_t i = 0; i < works.size(); ++i) {
    const SuperNode::Member& member = node_.members[i];
    LayerWork& work = works[i];
    work.isOutput = member.isOutput;
    for (const auto& [reader, operand] : member.readers) {
      work.readers.push_back(reader - i);
      works[reader].operands[operand].distance = reader - i;
    }

    tiles.resize((*sums[0])[i].size());
    if (tiles.empty()) continue;  // nobody reads the result
    for (const Axis axis : kAxes) {
      for (size_t j = 0; j < tiles.size(); ++j) tiles[j][axis] = (*sums[axis])[i][j];
    }
    const std::span<const TileSums> operands(tiles);
    if (!model_.Describe({*member.layer, tiles[0], operands.subspan(1)}, work)) return std::nullopt;
  }
  return works;
}

const std::optional<CostSurvey::MemberSums>& CostSurvey::GetSums(Axis axis, uint32_t number) {
  auto [found, isNew] = sums_[axis].try_emplace(number);
  std::optional<MemberSums>& sums = found->second;
  if (!isNew) return sums;

  const auto tiles = TileAxis(tiler_, node_, axis, [&](const qir::Layer& layer, Axis) {
    return split_(layer.GetOutput()->shape[axis], number);
  });
  if (!tiles) return sums;

  sums.emplace(node_.members.size());
  for (size_t i = 0; i < tiles->size(); ++i) {
    const Ranges& results = (*tiles)[i];
    if (results.empty()) continue;
    const qir::Layer& layer = *node_.members[i].layer;
    auto& member = (*sums)[i];
    member.emplace_back(results);
    for (const qir::InputLink& input : layer.GetInputs()) {
      Ranges readings;
      if (!input.Get()->IsConstant()) {
        for (const Range& result : results) {
          readings.push_back(tiler_.GetReading(layer, *input.Get(), axis, result));
        }
      }
      member.emplace_back(readings);
    }
  }
  return sums;
}

}  // namespace quiren::compiler::graphite
