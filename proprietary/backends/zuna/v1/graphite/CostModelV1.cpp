#include "proprietary/backends/zuna/v1/graphite/CostModelV1.h"

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v1/FusionStages.h"

namespace quiren::zuna::V1_X {

using graphite::LayerWork;
using qir::Dimensions;

namespace {

// Estimates how many bytes a depthwise filter takes in the layout in which the accelerator reads
// it. Channels form groups, which take 32 bytes for each tap, that is, for each pixel of the
// window.
uint64_t GetDepthwiseFilterBytes(const qir::Shape& filter, uint64_t elementSize) {
  constexpr uint32_t kGroupBytes = 32, kAlignment = 256;
  const uint64_t taps = uint64_t{filter[Dimensions::H]} * filter[Dimensions::W];
  const uint64_t groups = DivideCeil(filter[Dimensions::C], kGroupBytes / elementSize);
  return AlignTo(taps * groups * kGroupBytes, kAlignment);
}

// Estimates how many bytes the filter of a plain convolution takes in the layout in which the
// accelerator reads it. Input channels form groups, which take 4 bytes for each tap and output.
// The weights of 16 outputs lie side by side.
uint64_t GetPlainFilterBytes(const qir::Shape& filter, uint64_t elementSize) {
  constexpr uint32_t kGroupBytes = 4, kOutputs = 16, kAlignment = 512;
  const uint64_t taps = uint64_t{filter[Dimensions::H]} * filter[Dimensions::W];
  const uint64_t groups = DivideCeil(filter[Dimensions::C], kGroupBytes / elementSize);
  const uint64_t bytesOf16Outputs = AlignTo(taps * groups * kGroupBytes * kOutputs, kAlignment);
  return bytesOf16Outputs * DivideCeil(filter[Dimensions::N], kOutputs);
}

// Estimates how many bytes the filter of a plain or depthwise convolution takes in the layout in
// which the accelerator reads it. Returns 0 for other layers.
uint64_t GetFilterBytes(const TileCosts& costs) {
  constexpr uint32_t kFilter = 1;  // operand
  if (costs.layer.Is<qir::DepthwiseConv2DLayer>()) {
    return GetDepthwiseFilterBytes(costs.layer.GetInput(kFilter)->shape, costs.elementSize);
  }
  if (costs.layer.Is<qir::Conv2DLayer>()) {
    return GetPlainFilterBytes(costs.layer.GetInput(kFilter)->shape, costs.elementSize);
  }
  return 0;
}

// Returns the size of the constant that a channel-wise layer has for each channel, in bytes.
uint32_t GetBytesPerChannel(const TileCosts& costs) {
  const bool isHalf = costs.dataClass == DataClass::kHalf;
  if (costs.layer.Is<qir::ChannelWiseAddLayer>()) return isHalf ? 2 : 4;
  if (costs.layer.Is<qir::ChannelWiseMulLayer>()) {
    return costs.dataClass == DataClass::kSymmetric8Bit ? 1 : 2;
  }
  return isHalf || costs.dataClass == DataClass::k16Bit ? 2 : 1;
}

// Estimates how many bytes of constants a command reads besides its filter: a lookup table, the
// operand of a channel-wise layer, or biases. Many layers need none of these.
uint64_t GetOtherConstantBytes(const TileCosts& costs) {
  constexpr uint32_t kLookupTableBytes = 1024, kBiasBytes = 4;
  const qir::Layer& layer = costs.layer;

  if (layer.Is<qir::SigmoidLayer, qir::TanhLayer, qir::EluLayer>()) {
    const bool isLookedUp = layer.GetOutput()->shape.IsQuantized();  // floats are computed
    return isLookedUp ? kLookupTableBytes : 0;
  }
  if (layer.Is<qir::ChannelWiseBase>()) return uint64_t{GetBytesPerChannel(costs)} * costs.channels;
  if (layer.Is<qir::ConvolutionBase>()) {
    // Only the biases of asymmetric 8-bit data are counted. The estimate leaves out all others.
    const bool countsBiases = costs.dataClass == DataClass::kAsymmetric8Bit;
    return countsBiases ? kBiasBytes * costs.channels : 0;
  }
  return 0;
}

// Returns how many bytes of commands and constants the accelerator reads for a layer. Each tile has
// a command of its own, which reads the filter and the other constants again.
uint64_t GetParameterBytes(const TileCosts& costs) {
  constexpr uint32_t kCommandBytes = 448;
  return costs.tiles * (kCommandBytes + GetFilterBytes(costs) + GetOtherConstantBytes(costs));
}

// Returns how many multiplications a core of the accelerator does in a microsecond.
uint32_t GetMultiplicationsPerMicrosecond(DataClass dataClass) {
  constexpr uint32_t k8BitRate = 901'120;
  return dataClass == DataClass::kHalf    ? k8BitRate / 4
         : dataClass == DataClass::k16Bit ? k8BitRate / 2
                                          : k8BitRate;
}

// How many bytes the accelerator moves for a layer.
struct MovedBytes {
  uint64_t onChip = 0;   // from and to the fast memory on the chip
  uint64_t offChip = 0;  // from and to ordinary memory
};

// Returns how many bytes layer number `index` of a plan moves. `memory` keeps account of what lies
// in the memory on the chip, and is updated: the layer's result takes some room if it can stay
// there, and the room of an operand is free again once all layers that read it have done so.
MovedBytes MoveData(ChipMemory& memory, size_t index, const LayerWork& work) {
  MovedBytes moved;
  moved.offChip = work.parameterBytes;

  const bool staysOnChip = memory.TryKeepResult(index, work);
  (staysOnChip ? moved.onChip : moved.offChip) += work.resultBytes;

  for (const LayerWork::Operand& operand : work.operands) {
    const bool isOnChip = memory.TryReadOperand(index, operand);
    (isOnChip ? moved.onChip : moved.offChip) += operand.bytes;
  }
  return moved;
}

// Returns how many nanoseconds a single core needs for the multiplications of all tiles.
uint64_t GetMultiplicationNanoseconds(const TileCosts& costs) {
  constexpr uint32_t kNanosecondsPerMicrosecond = 1000;
  return costs.EstimateConvolutionWork() * kNanosecondsPerMicrosecond /
         GetMultiplicationsPerMicrosecond(costs.dataClass);
}

}  // namespace

CostModel::CostModel(compiler::TargetId::Kind target, const CompilerOptions& options,
                     uint32_t chipBandwidth)
    : target_(target), options_(options), chipBandwidth_(chipBandwidth), memory_(options) {}

// Returns false if the layer is a resize whose tiles are too small: it can only align corners if
// each tile has at least two rows and two columns.
static bool AreTilesLargeEnough(const graphite::TiledLayer& tiled) {
  const auto* resize = tiled.layer.As<qir::ResizeLayer>();
  if (!resize || !resize->alignCorners) return true;
  return tiled.result[Dimensions::H].smallest >= 2 && tiled.result[Dimensions::W].smallest >= 2;
}

// Sets in `work` how many bytes the layer reads and writes, for all of its tiles together, and how
// many bytes the largest tile of its result takes. `costs` calculates sizes for these tiles.
static void SetBytes(const graphite::TiledLayer& tiled, const TileCosts& costs, LayerWork& work) {
  // In memory, more than 4 channels are padded to a multiple of 16.
  constexpr bool kPadsChannels = true;
  const qir::Layer& layer = tiled.layer;
  work.parameterBytes = GetParameterBytes(costs);
  work.resultBytes = costs.GetBytes(tiled.result, layer.GetOutput()->shape, kPadsChannels);
  work.largestTile = costs.GetLargestTile(kPadsChannels);
  for (uint32_t i = 0; i < tiled.operands.size(); ++i) {
    const qir::Shape& operand = layer.GetInput(i)->shape;
    work.operands[i].bytes = costs.GetBytes(tiled.operands[i], operand, kPadsChannels);
  }
}

// Returns how many bytes the layer reads and writes.
static uint64_t SumBytes(const LayerWork& work) {
  uint64_t bytes = work.parameterBytes + work.resultBytes;
  for (const LayerWork::Operand& operand : work.operands) bytes += operand.bytes;
  return bytes;
}

// Estimates the work for a layer that is cut into these tiles: sets in `work` how many bytes the
// accelerator moves, and how long it takes. Returns false if the layer is a resize whose tiles are
// too small.
bool CostModel::Describe(const graphite::TiledLayer& tiled, LayerWork& work) const {
  if (!AreTilesLargeEnough(tiled)) return false;
  const TileCosts costs(tiled);
  SetBytes(tiled, costs, work);

  // Estimate how long the multiplications of a convolution take. For all other layers,
  // `computingNanoseconds` stays 0, so that only their transfers count.
  if (tiled.layer.Is<qir::ConvolutionBase>()) {
    const uint64_t timeOnOneCore = GetMultiplicationNanoseconds(costs);
    work.computingNanoseconds = ShareTime(timeOnOneCore, costs.tiles, options_.zunaCores);
  }

  // The time if the layer is computed by itself, so that all data comes from ordinary memory and
  // goes there. The accelerator moves data while it computes, so the slower of the two counts.
  const uint64_t transferTime = GetTransferTime(SumBytes(work), options_.zunaBandwidth);
  work.isolatedNanoseconds = std::max(transferTime, work.computingNanoseconds);
  return true;
}

// Returns how many nanoseconds these layers take, one after the other. Results that stay in the
// memory on the chip until they are read are moved faster than others.
uint64_t CostModel::GetLatency(std::span<const LayerWork> layers) {
  uint64_t total = 0;
  if (!memory_.hasRoom) {  // then all data goes through ordinary memory
    for (const LayerWork& work : layers) total += work.isolatedNanoseconds;
    return total;
  }

  memory_.Reset(layers.size());
  for (size_t i = 0; i < layers.size(); ++i) {
    const LayerWork& work = layers[i];
    const MovedBytes moved = MoveData(memory_, i, work);
    if (moved.onChip == 0) {
      total += work.isolatedNanoseconds;  // the time if all data goes through ordinary memory
      continue;
    }

    // The accelerator moves data while it computes, so the slower of the two counts.
    const uint64_t transferTime = GetTransferTime(moved.offChip, options_.zunaBandwidth) +
                                  GetTransferTime(moved.onChip, chipBandwidth_);
    total += std::max(transferTime, work.computingNanoseconds);
  }
  return total;
}

// A single command can compute several layers that follow one another, if their kinds match a
// pattern, such as a convolution, an activation and a pool. Returns how many layers, from `first`
// on, the longest matching pattern has, or 1 if none matches.
uint32_t CostModel::GetFusionLength(const qir::Layer& first) const {
  const FusionPattern kinds = GetChainStages(first);  // of `first` and the layers behind it
  size_t longest = 1;
  for (const FusionPattern& pattern : GetFusionPatterns(target_)) {
    const size_t length = CountStages(pattern);
    const bool matches = std::equal(pattern.begin(), pattern.begin() + length, kinds.begin());
    if (matches) longest = std::max(longest, length);
  }
  return longest;
}

}  // namespace quiren::zuna::V1_X
