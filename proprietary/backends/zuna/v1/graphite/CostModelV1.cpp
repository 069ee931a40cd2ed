#include "proprietary/backends/zuna/v1/graphite/CostModelV1.h"

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v1/FusionStages.h"

namespace quiren::zuna::V1_X {

using graphite::LayerWork;
using qir::Dimensions;

namespace {

// Returns how many bytes the filter of a plain or depthwise convolution takes in the layout in
// which the accelerator reads it, or 0 for other layers.
uint64_t GetFilterBytes(const TileCosts& costs) {
  if (!costs.layer.Is<qir::Conv2DLayer, qir::DepthwiseConv2DLayer>()) return 0;
  constexpr uint32_t kFilter = 1;  // operand
  const qir::Shape& filter = costs.layer.GetInput(kFilter)->shape;
  const uint64_t taps = uint64_t{filter[Dimensions::H]} * filter[Dimensions::W];
  const uint32_t channels = filter[Dimensions::C];

  // The accelerator reads 32 bytes of channels for each tap of a depthwise filter.
  if (costs.layer.Is<qir::DepthwiseConv2DLayer>()) {
    constexpr uint32_t kGroupBytes = 32;
    const uint64_t groups = DivideCeil(channels, kGroupBytes / costs.elementSize);
    return AlignTo(taps * groups * kGroupBytes, 256);
  }

  // Of other filters it reads 4 bytes of input channels for each tap, for 16 outputs at once.
  constexpr uint32_t kGroupBytes = 4, kOutputs = 16;
  const uint64_t groups = DivideCeil(channels, kGroupBytes / costs.elementSize);
  return AlignTo(taps * groups * kGroupBytes * kOutputs, 512) *
         DivideCeil(filter[Dimensions::N], kOutputs);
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

// Returns how many bytes the accelerator reads for a layer besides its operands, in all tiles
// together. Each tile has a command, with tables and constants, and reads the filter again.
uint64_t GetParameterBytes(const TileCosts& costs) {
  constexpr uint32_t kCommand = 448, kLookupTable = 1024;  // bytes
  const qir::Layer& layer = costs.layer;

  uint64_t bytes = kCommand + GetFilterBytes(costs);
  if (layer.Is<qir::SigmoidLayer, qir::TanhLayer, qir::EluLayer>() &&
      layer.GetOutput()->shape.IsQuantized()) {
    bytes += kLookupTable;
  }
  if (layer.Is<qir::ChannelWiseBase>()) bytes += uint64_t{GetFactorSize(costs)} * costs.channels;

  // Only convolutions of asymmetric 8-bit data count with a table of biases.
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

// Estimates what the accelerator has to do for a layer that is cut into these tiles: how many bytes
// it moves, and how long it takes. Writes that to `work`, by which plans are compared. Returns
// false if the accelerator can't compute the layer like that.
bool CostModel::Describe(const graphite::TiledLayer& tiled, LayerWork& work) const {
  const TileCosts costs(tiled);
  const qir::Layer& layer = tiled.layer;

  // A resize can only align corners if each tile has at least two rows and two columns.
  const auto* resize = layer.As<qir::ResizeLayer>();
  const uint32_t smallestExtent =
      std::min(tiled.result[Dimensions::H].smallest, tiled.result[Dimensions::W].smallest);
  if (resize && resize->alignCorners && smallestExtent < 2) return false;

  // Count the bytes. `inUnits` means that more than 4 channels are padded to a multiple of 16.
  work.parameterBytes = GetParameterBytes(costs);
  work.resultBytes = costs.GetBytes(tiled.result, layer.GetOutput()->shape, /*inUnits=*/true);
  work.largestTile = costs.GetLargestTile(/*inUnits=*/true);
  uint64_t bytes = work.parameterBytes + work.resultBytes;
  for (uint32_t i = 0; i < tiled.operands.size(); ++i) {
    work.operands[i].bytes =
        costs.GetBytes(tiled.operands[i], layer.GetInput(i)->shape, /*inUnits=*/true);
    bytes += work.operands[i].bytes;
  }

  // Only for convolutions, the time for computing counts. Other layers take as long as their
  // transfers.
  if (layer.Is<qir::ConvolutionBase>()) {
    const uint64_t nanoseconds =
        costs.CountMultiplications() * 1000 / GetMultiplicationRate(costs.dataClass);
    work.computingNanoseconds = ShareTime(nanoseconds, costs.tiles, options_.zunaCores);
  }

  // The accelerator moves data while it computes, so the slower of the two counts.
  work.isolatedNanoseconds =
      std::max(GetTransferTime(bytes, options_.zunaBandwidth), work.computingNanoseconds);
  return true;
}

// Returns how many nanoseconds these layers take, one after the other. The accelerator moves data
// while it computes, so a layer takes as long as the slower of the two.
uint64_t CostModel::GetLatency(std::span<const LayerWork> layers) {
  uint64_t total = 0;

  if (!memory_.hasRoom) {
    for (const LayerWork& work : layers) total += work.isolatedNanoseconds;
    return total;
  }

  // Results that stay in the memory on the chip move faster, so their bytes are counted separately.
  memory_.Reset(layers.size());
  for (size_t i = 0; i < layers.size(); ++i) {
    const LayerWork& work = layers[i];
    uint64_t bytes = work.parameterBytes, chipBytes = 0;
    const auto addBytes = [&](uint64_t added, bool isOnChip) {
      (isOnChip ? chipBytes : bytes) += added;
    };
    addBytes(work.resultBytes, memory_.TryKeepResult(i, work));
    for (const LayerWork::Operand& operand : work.operands) {
      addBytes(operand.bytes, memory_.TryReadOperand(i, operand));
    }

    if (chipBytes == 0) {
      total += work.isolatedNanoseconds;
      continue;
    }

    const uint64_t transferTime =
        GetTransferTime(bytes, options_.zunaBandwidth) + GetTransferTime(chipBytes, chipBandwidth_);
    total += std::max(transferTime, work.computingNanoseconds);
  }
  return total;
}

// A single command can compute several layers that follow one another, if their kinds match a
// pattern. Returns how many layers that are, from `first` on.
uint32_t CostModel::GetFusionLength(const qir::Layer& first) const {
  // Find the longest pattern with which the layers begin.
  const FusionPattern stages = GetChainStages(first);
  for (size_t length = std::tuple_size_v<FusionPattern>; length > 1; --length) {
    for (const FusionPattern& pattern : GetFusionPatterns(target_)) {
      if (CountStages(pattern) == length &&
          std::equal(stages.begin(), stages.begin() + length, pattern.begin())) {
        return length;
      }
    }
  }
  return 1;
}

}  // namespace quiren::zuna::V1_X
