#include "proprietary/backends/zuna/v1/graphite/CostModelV1.h"

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v1/FusionStages.h"

namespace quiren::zuna::V1_X {

using graphite::LayerWork;
using qir::Dimensions;

namespace {

// Returns the size of the filter in the layout of the convolution engine.
uint64_t GetFilterBytes(const TileCosts& costs) {
  if (!costs.layer.Is<qir::Conv2DLayer, qir::DepthwiseConv2DLayer>()) return 0;
  const qir::Shape& filter = costs.layer.GetInput(1)->shape;
  const uint64_t taps = uint64_t{filter[Dimensions::H]} * filter[Dimensions::W];
  const uint32_t channels = filter[Dimensions::C];
  // The engine reads 32 bytes of channels for each tap of a depthwise filter. Of other filters it
  // reads 4 bytes of channels for each tap, for 16 results at once.
  if (costs.layer.Is<qir::DepthwiseConv2DLayer>()) {
    return AlignTo(taps * 32 * DivideCeil(channels, 32 / costs.elementSize), 256);
  }
  return AlignTo(taps * 64 * DivideCeil(channels, 4 / costs.elementSize), 512) *
         DivideCeil(filter[Dimensions::N], 16);
}

// Returns the size of the constant that a channel-wise layer has for each channel.
uint32_t GetFactorSize(const TileCosts& costs) {
  const bool isHalf = costs.dataClass == DataClass::kHalf;
  if (costs.layer.Is<qir::ChannelWiseAddLayer>()) return isHalf ? 2 : 4;
  if (costs.layer.Is<qir::ChannelWiseMulLayer>()) {
    return costs.dataClass == DataClass::kSymmetric8Bit ? 1 : 2;
  }
  return isHalf || costs.dataClass == DataClass::k16Bit ? 2 : 1;
}

// Returns the bytes that all tiles together need besides data. Each tile has a command, with tables
// and constants, and reads the filter again.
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
    constexpr uint32_t kBiasBytes = 4;
    bytes += kBiasBytes * costs.channels;
  }
  return bytes * costs.tiles;
}

// Returns how many multiplications the accelerator does in a microsecond.
uint32_t GetMultiplicationRate(DataClass dataClass) {
  constexpr uint32_t k8BitRate = 901'120;
  return dataClass == DataClass::kHalf    ? k8BitRate / 4
         : dataClass == DataClass::k16Bit ? k8BitRate / 2
                                          : k8BitRate;
}

}  // namespace

CostModel::CostModel(compiler::TargetId::Kind target, const CompilerOptions& options,
                     uint32_t chipBandwidth)
    : target_(target), options_(options), chipBandwidth_(chipBandwidth), memory_(options) {}

bool CostModel::Describe(const graphite::TiledLayer& tiled, LayerWork& work) const {
  const TileCosts costs(tiled);
  const qir::Layer& layer = tiled.layer;
  // A resize can only align corners if each tile has at least two rows and two columns.
  const auto* resize = layer.As<qir::ResizeLayer>();
  if (resize && resize->alignCorners &&
      std::min(tiled.result[1].smallest, tiled.result[2].smallest) < 2) {
    return false;
  }

  work.parameterBytes = GetParameterBytes(costs);
  work.resultBytes = costs.GetBytes(tiled.result, layer.GetOutput()->shape, /*inUnits=*/true);
  work.largestTile = costs.GetLargestTile(/*inUnits=*/true);
  uint64_t bytes = work.parameterBytes + work.resultBytes;
  for (uint32_t i = 0; i < tiled.operands.size(); ++i) {
    work.operands[i].bytes =
        costs.GetBytes(tiled.operands[i], layer.GetInput(i)->shape, /*inUnits=*/true);
    bytes += work.operands[i].bytes;
  }

  if (layer.Is<qir::ConvolutionBase>()) {
    const uint64_t nanoseconds =
        costs.CountMultiplications() * 1000 / GetMultiplicationRate(costs.dataClass);
    work.computing = ShareTime(nanoseconds, costs.tiles, options_.zunaCores);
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

  // Results that stay on the chip move faster.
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
  // Find the longest pattern with which the layers begin.
  const FusionPattern stages = GetStages(first);
  for (size_t length = std::tuple_size_v<FusionPattern>; length > 1; --length) {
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
