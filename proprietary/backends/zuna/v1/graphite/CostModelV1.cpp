#include "proprietary/backends/zuna/v1/graphite/CostModelV1.h"

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v1/FusionStages.h"

namespace quiren::zuna::V1_X {

using graphite::LayerWork;
using qir::Dimensions;

namespace {

// In the layout of the engine. It is read again for every tile.
uint64_t GetFilterBytes(const TileCosts& costs) {
  if (!costs.layer.Is<qir::Conv2DLayer, qir::DepthwiseConv2DLayer>()) return 0;
  const qir::Shape& filter = costs.layer.GetInput(1)->shape;
  const uint64_t taps = uint64_t{filter[Dimensions::H]} * filter[Dimensions::W];
  const uint32_t channels = filter[Dimensions::C];
  if (costs.layer.Is<qir::DepthwiseConv2DLayer>()) {
    return AlignTo(taps * 32 * DivideCeil(channels, 32 / costs.elementSize), 256);
  }
  return AlignTo(taps * 64 * DivideCeil(channels, 4 / costs.elementSize), 512) *
         DivideCeil(filter[Dimensions::N], 16);
}

// Bytes for each channel of what channel-wise layers add and multiply with.
uint32_t GetFactorSize(const TileCosts& costs) {
  const bool isHalf = costs.dataClass == DataClass::kHalf;
  if (costs.layer.Is<qir::ChannelWiseAddLayer>()) return isHalf ? 2 : 4;
  if (costs.layer.Is<qir::ChannelWiseMulLayer>()) {
    return costs.dataClass == DataClass::kSymmetric8Bit ? 1 : 2;
  }
  return isHalf || costs.dataClass == DataClass::k16Bit ? 2 : 1;
}

// What each tile brings along besides data: the command, tables, factors and filters.
uint64_t GetParameterBytes(const TileCosts& costs) {
  constexpr uint32_t kCommand = 448, kLookupTable = 1024;
  const qir::Layer& layer = costs.layer;
  uint64_t bytes = kCommand + GetFilterBytes(costs);
  if (layer.Is<qir::SigmoidLayer, qir::TanhLayer, qir::EluLayer>() &&
      layer.GetOutput()->shape.IsQuantized()) {
    bytes += kLookupTable;
  }
  if (layer.Is<qir::ChannelWiseBase>()) bytes += uint64_t{GetFactorSize(costs)} * costs.channels;
  if (layer.Is<qir::ConvolutionBase>() && costs.dataClass == DataClass::kAsymmetric8Bit) {
    bytes += 4 * costs.channels;
  }
  return bytes * costs.tiles;
}

// Multiplications in a microsecond.
uint32_t GetRate(DataClass dataClass) {
  constexpr uint32_t kBytes = 901'120;
  return dataClass == DataClass::kHalf    ? kBytes / 4
         : dataClass == DataClass::k16Bit ? kBytes / 2
                                          : kBytes;
}

}  // namespace

CostModel::CostModel(compiler::TargetId::Kind target, const CompilerOptions& options,
                     uint32_t chipBandwidth)
    : target_(target), options_(options), chipBandwidth_(chipBandwidth), memory_(options) {}

bool CostModel::Describe(const graphite::TiledLayer& tiled, LayerWork& work) const {
  const TileCosts costs(tiled);
  const qir::Layer& layer = tiled.layer;
  const auto* resize = layer.As<qir::ResizeLayer>();
  if (resize && resize->alignCorners &&
      std::min(tiled.result[1].smallest, tiled.result[2].smallest) < 2) {
    return false;
  }
  work.parameterBytes = GetParameterBytes(costs);
  work.resultBytes = costs.GetBytes(tiled.result, layer.GetOutput()->shape, true);
  work.largestTile = costs.GetLargestTile(true);
  uint64_t bytes = work.parameterBytes + work.resultBytes;
  for (uint32_t i = 0; i < tiled.operands.size(); ++i) {
    work.operands[i].bytes = costs.GetBytes(tiled.operands[i], layer.GetInput(i)->shape, true);
    bytes += work.operands[i].bytes;
  }
  if (layer.Is<qir::ConvolutionBase>()) {
    work.computing = ShareTime(costs.CountMultiplications() * 1000 / GetRate(costs.dataClass),
                               costs.tiles, options_.zunaCores);
  }
  work.alone = std::max(GetTransferTime(bytes, options_.zunaBandwidth), work.computing);
  return true;
}

uint64_t CostModel::GetLatency(std::span<const LayerWork> layers) {
  uint64_t total = 0;
  if (!memory_.hasRoom) {
    for (const LayerWork& work : layers) total += work.alone;
    return total;
  }
  memory_.Reset(layers.size());
  for (size_t i = 0; i < layers.size(); ++i) {
    const LayerWork& work = layers[i];
    uint64_t bytes = work.parameterBytes, chipBytes = 0;
    (memory_.Keep(i, work) ? chipBytes : bytes) += work.resultBytes;
    for (const LayerWork::Operand& operand : work.operands) {
      (memory_.Take(i, operand) ? chipBytes : bytes) += operand.bytes;
    }
    total += chipBytes == 0 ? work.alone
                            : std::max(GetTransferTime(bytes, options_.zunaBandwidth) +
                                           GetTransferTime(chipBytes, chipBandwidth_),
                                       work.computing);
  }
  return total;
}

uint32_t CostModel::GetFusionLength(const qir::Layer& first) const {
  const FusionPattern stages = GetStages(first);
  for (size_t length = 4; length > 1; --length) {
    for (const FusionPattern& pattern : GetFusionPatterns(target_)) {
      if (GetLength(pattern) == length &&
          std::equal(stages.begin(), stages.begin() + length, pattern.begin())) {
        return length;
      }
    }
  }
  return 1;
}

}  // namespace quiren::zuna::V1_X
