#include "proprietary/backends/zuna/v3/graphite/CostModelV3.h"

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/v3/legalization/Legalize.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V3_0 {

using graphite::LayerWork;
using qir::Dimensions;
using qir::Layer;
using qir::Tensor;

namespace {

// What a group of layers may contain. The index in kGroupLimits is the compiler's optimization
// level.
struct GroupLimits {
  uint32_t layers;
  uint32_t convolutions;  // behind the first layer
  bool skipConnections, resizes;
};
constexpr GroupLimits kGroupLimits[] = {
    {.layers = 1, .convolutions = 0, .skipConnections = false, .resizes = false},
    {.layers = 32, .convolutions = 0, .skipConnections = false, .resizes = false},
    {.layers = 32, .convolutions = 1, .skipConnections = false, .resizes = false},
    {.layers = 100, .convolutions = 24, .skipConnections = true, .resizes = true},
};

// Returns whether an annotation says that a group must begin with this layer. This model treats
// such a layer as if it ran alone.
bool IsMarkedAsHead(const Layer& layer) {
  return llvm::any_of(layer.annotations, [](const auto& entry) {
    return *entry.key == "FusionHead" && entry.value->integer;
  });
}

bool IsConvolution(const Layer& layer) { return layer.Is<qir::ConvolutionBase>(); }

// Returns the operand that must be the result of the previous layer if both shall run as a group.
// Returns nullptr if the layer has no operands.
const Tensor* GetInputFromPreviousLayer(const Layer& layer) {
  const auto* function = layer.As<qir::ElementWiseBase>();
  if (!function) return layer.GetNumInputs() == 0 ? nullptr : layer.GetInput(0);
  return IsSecondOperandFromLaterConv(*function) ? function->GetSecondInput()
                                                 : function->GetFirstInput();
}

// Returns whether no layer can follow this one in its group.
bool EndsGroup(const Layer& layer) {
  if (const auto* pool = layer.As<qir::Pool2DBase>()) {
    return IsSupportedPool2DWindow(*pool, PoolWindowLimits) ||
           IsSupportedGlobalPool2D(*pool, PoolWindowLimits);
  }
  return layer
      .Is<qir::ReshapeLayer, qir::ResizeBase, qir::TransposeLayer, qir::TransposeConv2DLayer,
          qir::TransposeConv2DVariant, qir::FullyConnectedLayer>();
}

// Returns whether this layer can't follow another one in a group.
bool BeginsGroup(const Layer& layer) {
  return layer.Is<qir::ReshapeLayer, qir::SliceFamilyBase, qir::TransposeLayer, qir::ConcatLayer,
                  qir::FullyConnectedLayer>();
}

// Returns how many operands `layer` takes from layers of the group before its last one, which are
// called skip connections. A group consists of layers that are computed together, tile by tile.
// Returns std::nullopt if the layer can't join the group because of them.
std::optional<uint32_t> CountSkipConnections(const Layer& layer, llvm::ArrayRef<const Layer*> group,
                                             const GroupLimits& limits) {
  uint32_t count = 0;
  for (const Tensor* input : layer.GetInputTensors()) {
    const Layer* producer = input->GetProducer();

    // The result of the last layer doesn't count, because each layer of a group reads that of the
    // one before it.
    if (!producer || producer == group.back() || !llvm::is_contained(group, producer)) continue;

    constexpr int kMaxUses = 2;
    const bool hasManyUses = std::distance(input->uses.begin(), input->uses.end()) > kMaxUses;
    if (!limits.skipConnections || hasManyUses) return std::nullopt;
    ++count;
  }
  return count;
}

bool Has8BitData(const TileCosts& costs) {
  return costs.dataClass == DataClass::kSymmetric8Bit ||
         costs.dataClass == DataClass::kAsymmetric8Bit;
}

// Returns how many bytes of parameters, such as weights and tables, all tiles of a layer together
// load. This estimate assumes that each tile loads all parameters again.
uint64_t GetParameterBytes(const TileCosts& costs) {
  constexpr uint32_t kLookupTable = 1024;
  const Layer& layer = costs.layer;
  uint64_t bytes = 0;
  const bool isLookedUp = layer.Is<qir::SigmoidLayer, qir::TanhLayer, qir::EluLayer>() &&
                          layer.GetOutput()->shape.IsQuantized();
  if (isLookedUp) bytes += kLookupTable;

  // An operation with one value for each channel loads these values, which have one or two bytes.
  if (layer.Is<qir::ChannelWiseBase>())
    bytes += (Has8BitData(costs) ? 1 : 2) * uint64_t{costs.channels};

  // A convolution loads its filter. With zero points, it also loads 4 bytes for each output
  // channel.
  if (IsConvolution(layer)) {
    bytes += AlignTo(uint64_t{layer.GetInput(1)->shape.GetNumElements()} * costs.elementSize, 16);
    if (costs.dataClass == DataClass::kAsymmetric8Bit) bytes += 4 * costs.channels;
  }

  return bytes * costs.tiles;
}

// Returns for how many nanoseconds the engines compute the layer. `frequency` is in MHz. Only
// convolutions, 2-D pools and element-wise operations on two tensors count. Returns 0 for all
// others.
uint64_t GetComputingTime(const TileCosts& costs, uint64_t frequency) {
  constexpr uint32_t kFunctions = 16, kMultiplications = 2048;  // in each cycle
  const Layer& layer = costs.layer;

  // A frequency in MHz is the number of cycles in a microsecond, and the factor 1000 leads to
  // nanoseconds. Other types than 8-bit ones take four times as long.
  if (IsConvolution(layer)) {
    const uint64_t rate = frequency * kMultiplications / (Has8BitData(costs) ? 1 : 4);
    return costs.CountMultiplications() * 1000 / rate;
  }

  // Pools count an operation for each element of their window, and element-wise layers a single
  // one.
  const auto* pool = layer.As<qir::Pool2DBase>();
  if (!pool && !layer.Is<qir::ElementWiseBase>()) return 0;
  const uint64_t taps = pool ? uint64_t{pool->filterShape.width} * pool->filterShape.height : 1;
  return AlignTo(costs.channels, 16) * taps * costs.CountAlignedPositions() * 1000 /
         (frequency * kFunctions);
}

}  // namespace

// Sets `work` to the bytes that the tiles of a layer read and write, and to the time that they take
// to compute. The planner compares ways to cut a network into tiles by these numbers. Returns true,
// since this model refuses no tiles.
bool CostModel::Describe(const graphite::TiledLayer& tiled, LayerWork& work) const {
  const TileCosts costs(tiled);
  const Layer& layer = tiled.layer;
  const bool inUnits = IsConvolution(layer);  // tensors take multiples of 16 channels
  work.parameterBytes = GetParameterBytes(costs);
  work.resultBytes = costs.GetBytes(tiled.result, layer.GetOutput()->shape, inUnits);
  work.largestTile = costs.GetLargestTile(inUnits);
  for (uint32_t i = 0; i < tiled.operands.size(); ++i) {
    work.operands[i].bytes = costs.GetBytes(tiled.operands[i], layer.GetInput(i)->shape, inUnits);
  }

  // The cores of the accelerator share the tiles, so this takes less time with several cores.
  work.computingNanoseconds =
      ShareTime(GetComputingTime(costs, std::max(options_.zunaFrequency, 1u)), costs.tiles,
                options_.zunaCores);
  return true;
}

// Returns for how many nanoseconds all these layers run together. A layer takes as long as its
// transfers or its computation, whichever takes longer, because both happen at the same time.
uint64_t CostModel::GetLatency(std::span<const LayerWork> layers) {
  constexpr uint32_t kChipBandwidth = 204'800;  // of the memory on the chip, in MB/s
  FindGroups(layers);
  memory_.Reset(layers.size());
  uint64_t total = 0;
  for (size_t i = 0; i < layers.size(); ++i) {
    const LayerWork& work = layers[i];
    const Place& place = places_[i];
    uint64_t bytes = work.parameterBytes;  // that are transferred to or from memory
    uint64_t chipBytes = 0;                // that are transferred to or from memory on the chip
    const auto addTransfer = [&](uint64_t size, bool isOnChip) {
      (isOnChip ? chipBytes : bytes) += size;
    };

    // The last layer of a group stores its result. So does another one if its result is also an
    // output, or read by a layer outside of its group. TryKeepResult returns whether the result can
    // stay on the chip.
    const bool isStored =
        place.isLast || (!work.layer->GetOutput()->HasSingleUse() && IsReadElsewhere(i, work));
    if (isStored) addTransfer(work.resultBytes, memory_.TryKeepResult(i, work));

    // Returns whether a layer behind the first one of its group gets an operand without a transfer.
    // This is assumed of constants, which are among the parameters, of tensors that no other layer
    // reads, and of those that a layer of the same group computes.
    const auto isFree = [&](const Tensor& input, const LayerWork::Operand& operand) {
      const bool isNear = operand.distance != 0 && operand.distance <= i;
      return !input.GetProducer() || input.HasSingleUse() ||
             (isNear && places_[i - operand.distance].group == place.group);
    };

    for (uint32_t j = 0; j < work.operands.size(); ++j) {
      const LayerWork::Operand& operand = work.operands[j];
      if (!place.isFirst && isFree(*work.layer->GetInput(j), operand)) continue;
      addTransfer(operand.bytes, memory_.TryReadOperand(i, operand));
    }

    // Data is transferred while the engines compute.
    total += std::max(
        GetTransferTime(bytes, options_.zunaBandwidth) + GetTransferTime(chipBytes, kChipBandwidth),
        work.computingNanoseconds);
  }
  return total;
}

// Divides the layers into groups that are computed together, so that the results within a group
// stay on the chip.
void CostModel::FindGroups(std::span<const LayerWork> layers) {
  places_.resize(layers.size());
  uint32_t length = 0;    // of the current group
  uint32_t position = 0;  // in the current group
  uint32_t count = 0;     // of groups with several layers
  for (size_t i = 0; i < layers.size(); ++i, ++position) {
    if (position == length) {
      // The last group is complete. Begin the next one with this layer.
      length = std::max(GetFusionLength(*layers[i].layer), 1u);
      position = 0;
      if (length > 1) ++count;
    }

    // Groups of several layers are numbered from 1 on. The number 0 stands for a layer that runs
    // alone.
    places_[i] = {length > 1 ? count : 0, position == 0, position + 1 == length};
  }
}

bool CostModel::IsReadElsewhere(size_t layer, const LayerWork& work) const {
  return work.isOutput || llvm::any_of(work.readers, [&](uint32_t distance) {
           return places_[layer + distance].group != places_[layer].group;
         });
}

uint32_t CostModel::GetFusionLength(const Layer& first) const {
  const auto [length, isNew] = lengths_.try_emplace(&first);
  if (isNew) length->second = FindFusionLength(first);
  return length->second;
}

// Returns how many layers, from `first` on, can be computed together as one group. Adds one layer
// after another until one of them breaks a rule.
uint32_t CostModel::FindFusionLength(const Layer& first) const {
  const GroupLimits& limits = kGroupLimits[std::min<uint32_t>(options_.optimizationLevel, 3)];
  std::vector<const Layer*> group;
  uint32_t convolutions = 0, skipConnections = 0;
  const qir::LayerList& list = *first.GetOwner();
  for (auto next = qir::LayerList::const_iterator(&first); next != list.end(); ++next) {
    const Layer& layer = *next;
    // A layer that adds the group's only skip connection is the last one. If a layer adds two skip
    // connections at once, more layers can follow.
    const bool isComplete = group.size() == limits.layers || skipConnections == 1;
    if (isComplete || !layer.HasSingleOutput() || IsMarkedAsHead(layer)) break;

    // All layers but the first one must suit the layer before them.
    if (!group.empty()) {
      convolutions += IsConvolution(layer);
      const bool isRefusedResize = !limits.resizes && layer.Is<qir::ResizeBase>();
      const bool readsPreviousResult =
          GetInputFromPreviousLayer(layer) == group.back()->GetOutput();
      if (convolutions > limits.convolutions || isRefusedResize || !readsPreviousResult ||
          EndsGroup(*group.back()) || BeginsGroup(layer)) {
        break;
      }
    }

    // A group of one layer has no earlier layers from which a skip connection could come.
    if (group.size() > 1) {
      const auto connections = CountSkipConnections(layer, group, limits);
      if (!connections) break;
      skipConnections += *connections;
    }
    group.push_back(&layer);
  }
  return group.size();
}

}  // namespace quiren::zuna::V3_0
