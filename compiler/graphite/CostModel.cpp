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
// tiles of its result. Returns no ranges for a constant.
Ranges GetOperandTiles(const Tiler& tiler, const qir::Layer& layer, const qir::Tensor& operand,
                       Axis axis, const Ranges& results) {
  Ranges tiles;
  if (operand.IsConstant()) return tiles;
  for (const Range& result : results) {
    tiles.push_back(tiler.GetReading(layer, operand, axis, result));
  }
  return tiles;
}

// Returns a LayerWork for each member of the supernode, still without bytes and times. The cost
// model adds these later, since they depend on the tiles.
std::vector<LayerWork> MakeLayerWorks(const SuperNode& node) {
  std::vector<LayerWork> works(node.members.size());
  for (size_t i = 0; i < works.size(); ++i) {
    works[i].layer = node.members[i].layer;
    works[i].isOutput = node.members[i].isOutput;
    works[i].operands.resize(works[i].layer->GetNumInputs());
  }

  // Where one member reads the result of another, note for both members how many positions later
  // the reader comes.
  for (uint32_t producer = 0; producer < works.size(); ++producer) {
    for (const SuperNode::Reader& reader : node.members[producer].readers) {
      const uint32_t distance = reader.member - producer;  // 1 if the reader is the next member
      works[producer].readers.push_back(distance);
      works[reader.member].operands[reader.operand].distance = distance;
    }
  }
  return works;
}

// Returns the sums over all tiles of a layer along one axis: first for its result, then for each
// operand. `results` has the range of the result that belongs to each tile. For instance, if a
// convolution computes 100 rows in two tiles, and reads 51 rows for each, the total is 100 for its
// result and 102 for its operand.
llvm::SmallVector<AxisSums, 3> SumUpTiles(const Tiler& tiler, const qir::Layer& layer, Axis axis,
                                          const Ranges& results) {
  llvm::SmallVector<AxisSums, 3> sums = {AxisSums(results)};
  for (const qir::InputLink& input : layer.GetInputs()) {
    sums.push_back(AxisSums(GetOperandTiles(tiler, layer, *input.Get(), axis, results)));
  }
  return sums;
}

}  // namespace

// Returns how much work each layer of the supernode, a run of layers, has if it is computed in
// tiles. `countsOrSizes` has a number for each axis, which is passed on to `split_`, the function
// that cuts the axis: some such functions expect the number of tiles, others the size of a tile.
// Returns std::nullopt if, for instance, the cost model refuses the tiles.
std::optional<std::vector<LayerWork>> CostSurvey::Describe(const Grid& countsOrSizes) {
  // Cut each axis by itself, and sum up the sizes of the tiles for each layer.
  std::array<const SumsByLayer*, 4> sumsByAxis;
  for (const Axis axis : kAxes) {
    const std::optional<SumsByLayer>& sums = GetSums(axis, countsOrSizes[axis]);
    if (!sums) return std::nullopt;
    sumsByAxis[axis] = &*sums;
  }

  // Let the cost model find out how much work each layer has. For each tensor of the layer, it gets
  // the summed sizes of the tiles, not the single tiles.
  std::vector<LayerWork> works = MakeLayerWorks(node_);
  for (size_t i = 0; i < works.size(); ++i) {
    // The first element of `tensorSums` is for the layer's result, the others are for its operands.
    const llvm::SmallVector<TileSums, 4> tensorSums = GetSumsOfLayer(i, sumsByAxis);
    if (tensorSums.empty()) continue;  // no output of the supernode depends on the layer

    const TiledLayer layer = {.layer = *works[i].layer,
                              .result = tensorSums.front(),
                              .operands = std::span(tensorSums).subspan(1)};
    const bool isPossible = model_.Describe(layer, works[i]);
    if (!isPossible) return std::nullopt;
  }
  return works;
}

// Returns the summed sizes of the tiles for each tensor of a layer: first for the layer's result,
// then for each operand. Each tensor has four separate sums, one for each axis: for instance, the
// rows of all tiles. `sumsByAxis` has the sums for all layers.
llvm::SmallVector<TileSums, 4> CostSurvey::GetSumsOfLayer(
    size_t layer, const std::array<const SumsByLayer*, 4>& sumsByAxis) {
  llvm::SmallVector<TileSums, 4> tensorSums;
  for (const Axis axis : kAxes) {
    const llvm::ArrayRef<AxisSums> sums = (*sumsByAxis[axis])[layer];
    tensorSums.resize(sums.size());  // the same for each axis
    for (size_t i = 0; i < sums.size(); ++i) tensorSums[i][axis] = sums[i];
  }
  return tensorSums;
}

// Cuts all layers along one axis, and returns the summed sizes of the tiles for each layer.
// `countOrSize` is the number of tiles or the size of a tile, whichever `split_` expects. The sums
// are computed only once for each axis and `countOrSize`, since many grids cut an axis in the same
// way.
const std::optional<CostSurvey::SumsByLayer>& CostSurvey::GetSums(Axis axis, uint32_t countOrSize) {
  auto [entry, isNew] = sums_[axis].try_emplace(countOrSize);
  if (isNew) {
    const auto cutOutput = [&](const qir::Layer& output, Axis) {
      const uint32_t extent = output.GetOutput()->shape[axis];
      return split_(extent, countOrSize);
    };
    entry->second = ComputeSums(axis, cutOutput);
  }
  return entry->second;
}

// Cuts all layers of the supernode into tiles along one axis, and sums up the sizes of the tiles
// for each layer. Returns std::nullopt if the outputs get different numbers of tiles, or none.
std::optional<CostSurvey::SumsByLayer> CostSurvey::ComputeSums(Axis axis,
                                                               WantedRanges cutOutput) const {
  // An output is a layer whose result is read outside the supernode. TileAxis calls `cutOutput` to
  // get the tiles of each output. From these tiles, it finds out which tiles the other layers must
  // compute.
  const std::optional<AxisTiles> tilesByLayer = TileAxis(tiler_, node_, axis, cutOutput);
  if (!tilesByLayer) return std::nullopt;

  SumsByLayer sums(node_.members.size());
  for (size_t i = 0; i < sums.size(); ++i) {
    const Ranges& tiles = (*tilesByLayer)[i];
    if (tiles.empty()) continue;  // no output depends on the layer
    sums[i] = SumUpTiles(tiler_, *node_.members[i].layer, axis, tiles);
  }
  return sums;
}

}  // namespace quiren::compiler::graphite
