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
  bool allowsSkipConnections, allowsResizes;
};
constexpr GroupLimits kGroupLimits[] = {
    {.layers = 1, .convolutions = 0, .allowsSkipConnections = false, .allowsResizes = false},
    {.layers = 32, .convolutions = 0, .allowsSkipConnections = false, .allowsResizes = false},
    {.layers = 32, .convolutions = 1, .allowsSkipConnections = false, .allowsResizes = false},
    {.layers = 100, .convolutions = 24, .allowsSkipConnections = true, .allowsResizes = true},
};

// Returns whether an annotation says that a group must begin with this layer. This cost model
// simplifies that: it treats such a layer as if it ran alone, without the layers behind it.
bool IsMarkedAsHead(const Layer& layer) {
  return llvm::any_of(layer.annotations, [](const auto& entry) {
    return *entry.key == "FusionHead" && entry.value->integer;
  });
}

bool IsConvolution(const Layer& layer) { return layer.Is<qir::ConvolutionBase>(); }

// Returns the operand of `layer` that must be the previous layer's result, so that `layer` can join
// the previous layer's group. Normally, this is the first operand. Returns nullptr if `layer` has
// no operands.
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

// Returns whether this layer can't follow another one in a group, whatever the optimization level.
bool BeginsGroup(const Layer& layer) {
  return layer.Is<qir::ReshapeLayer, qir::SliceFamilyBase, qir::TransposeLayer, qir::ConcatLayer,
                  qir::FullyConnectedLayer>();
}

// Returns whether `layer` can be computed together with `previous`, the layer before it. TryAdd
// checks further conditions, such as the number of convolutions.
bool CanFollow(const Layer& layer, const Layer& previous, const GroupLimits& limits) {
  const bool isRefusedResize = !limits.allowsResizes && layer.Is<qir::ResizeBase>();
  if (isRefusedResize || EndsGroup(previous) || BeginsGroup(layer)) return false;
  return GetInputFromPreviousLayer(layer) == previous.GetOutput();
}

// Returns whether the tensor is the result of a layer of the group, but not of the group's last
// layer.
bool IsSkipConnection(const Tensor& tensor, llvm::ArrayRef<const Layer*> group) {
  const Layer* producer = tensor.GetProducer();
  return producer && producer != group.back() && llvm::is_contained(group, producer);
}

// Returns how many skip connections `layer` has, that is, operands that come from a layer of
// `group` other than the last one. Returns std::nullopt if `layer` can't join the group because of
// its skip connections.
std::optional<uint32_t> CountSkipConnections(const Layer& layer, llvm::ArrayRef<const Layer*> group,
                                             const GroupLimits& limits) {
  uint32_t count = 0;
  for (const Tensor* input : layer.GetInputTensors()) {
    if (!IsSkipConnection(*input, group)) continue;
    if (!limits.allowsSkipConnections) return std::nullopt;
    // The cost model only allows a skip connection if its tensor has no more than two uses: one by
    // the layer right behind its producer, and one by `layer`.
    if (std::distance(input->uses.begin(), input->uses.end()) > 2) return std::nullopt;
    ++count;
  }
  return count;
}

// Layers that are computed together, so that results between them stay on the chip.
struct LayerGroup {
  // Adds the next layer to the group, or returns false if the layer can't join. Don't call TryAdd
  // again after it has returned false: `convolutions` may already include the refused layer.
  bool TryAdd(const Layer& layer, const GroupLimits& limits) {
    // No layer can join a group that has `limits.layers` layers, or exactly one skip connection.
    // But if a single layer has brought two skip connections at once, more layers can still join.
    const bool isComplete = layers.size() == limits.layers || skipConnections == 1;
    if (isComplete || !layer.HasSingleOutput() || IsMarkedAsHead(layer)) return false;
    if (!layers.empty()) {
      convolutions += IsConvolution(layer);
      if (convolutions > limits.convolutions) return false;
      if (!CanFollow(layer, *layers.back(), limits)) return false;
      const auto connections = CountSkipConnections(layer, layers, limits);
      if (!connections) return false;
      skipConnections += *connections;
    }
    layers.push_back(&layer);
    return true;
  }

  std::vector<const Layer*> layers;
  uint32_t convolutions = 0;  // behind the first layer
  uint32_t skipConnections = 0;
};

bool Has8BitData(const TileCosts& costs) {
  return costs.dataClass == DataClass::kSymmetric8Bit ||
         costs.dataClass == DataClass::kAsymmetric8Bit;
}

// Estimates how many bytes a convolution's filter takes. This model assumes that a weight takes as
// many bytes as an element of the result. If the result is 8-bit with zero points, the estimate
// includes another 4 bytes for each output channel.
uint64_t GetFilterBytes(const TileCosts& costs) {
  const uint64_t weights = costs.layer.GetInput(1)->shape.GetNumElements();
  const bool hasZeroPoints = costs.dataClass == DataClass::kAsymmetric8Bit;
  return AlignTo(weights * costs.elementSize, 16) + (hasZeroPoints ? 4 * costs.channels : 0);
}

// Returns how many bytes of parameters this cost model counts for a layer: for example, the weights
// of a convolution, or the lookup table of a quantized sigmoid.
uint64_t GetParameterBytes(const TileCosts& costs) {
  const Layer& layer = costs.layer;
  if (IsConvolution(layer)) return GetFilterBytes(costs);
  if (layer.Is<qir::ChannelWiseBase>()) {  // for instance, adds a number to each channel
    const uint32_t bytesPerChannel = Has8BitData(costs) ? 1 : 2;
    return uint64_t{costs.channels} * bytesPerChannel;
  }
  constexpr uint32_t kTableBytes = 1024;
  const bool usesTable = layer.Is<qir::SigmoidLayer, qir::TanhLayer, qir::EluLayer>() &&
                         layer.GetOutput()->shape.IsQuantized();
  return usesTable ? kTableBytes : 0;
}

uint64_t GetNanoseconds(uint64_t operations, uint64_t operationsPerCycle, uint64_t megahertz) {
  constexpr uint64_t kNanosecondsPerMicrosecond = 1000;
  const uint64_t operationsPerMicrosecond = megahertz * operationsPerCycle;
  return operations * kNanosecondsPerMicrosecond / operationsPerMicrosecond;
}

// Estimates how many operations a 2-D pool or an element-wise layer takes: one for each element of
// the result, times the size of the pool's window. This model treats each tile as a single image
// with all channels, even if the tile has several images or fewer channels. Returns 0 for all other
// kinds of layers.
uint64_t CountOperations(const TileCosts& costs) {
  const auto* pool = costs.layer.As<qir::Pool2DBase>();
  if (!pool && !costs.layer.Is<qir::ElementWiseBase>()) return 0;
  const uint64_t taps = pool ? uint64_t{pool->filterShape.width} * pool->filterShape.height : 1;
  // This model rounds each tile up to whole blocks of 4 rows, 8 columns and 16 channels.
  return AlignTo(costs.channels, 16) * taps * costs.CountAlignedPositions();
}

// Estimates how many nanoseconds a single core takes to compute the layer. Returns 0 for kinds
// whose time this model leaves out, such as activations.
uint64_t GetComputingTime(const TileCosts& costs, uint64_t megahertz) {
  if (IsConvolution(costs.layer)) {
    const uint64_t multiplicationsPerCycle = Has8BitData(costs) ? 2048 : 512;
    return GetNanoseconds(costs.EstimateConvolutionWork(), multiplicationsPerCycle, megahertz);
  }
  constexpr uint64_t kOperationsPerCycle = 16;
  return GetNanoseconds(CountOperations(costs), kOperationsPerCycle, megahertz);
}

}  // namespace

// Sets in `work` how many bytes a layer's tiles read and write, and how long they take to compute.
// The planner compares ways to cut a network into tiles by these numbers.
bool CostModel::Describe(const graphite::TiledLayer& tiled, LayerWork& work) const {
  const TileCosts costs(tiled);
  const Layer& layer = tiled.layer;
  // This model assumes that each tile loads all parameters again.
  work.parameterBytes = GetParameterBytes(costs) * costs.tiles;

  // For convolutions, this model rounds the number of channels up to a multiple of 16 if there are
  // more than 4.
  const bool roundsUpChannels = IsConvolution(layer);
  work.resultBytes = costs.GetBytes(tiled.result, layer.GetOutput()->shape, roundsUpChannels);
  work.largestTile = costs.GetLargestTile(roundsUpChannels);  // the result's room on the chip
  for (uint32_t i = 0; i < tiled.operands.size(); ++i) {
    work.operands[i].bytes =
        costs.GetBytes(tiled.operands[i], layer.GetInput(i)->shape, roundsUpChannels);
  }

  const uint32_t megahertz = std::max(options_.zunaFrequency, 1u);
  const uint64_t timeOnOneCore = GetComputingTime(costs, megahertz);
  work.computingNanoseconds = ShareTime(timeOnOneCore, costs.tiles, options_.zunaCores);
  return true;  // this model refuses no tiles
}

// Returns how many nanoseconds these layers take, one after the other. A layer takes as long as its
// transfers or its computation, whichever takes longer, because both happen at the same time.
uint64_t CostModel::GetLatency(std::span<const LayerWork> layers) {
  constexpr uint32_t kChipBandwidth = 204'800;  // of the memory on the chip, in MB/s
  // SimulateTransfers needs to know which layers run as a group, since they pass tensors to each
  // other without a transfer.
  FindGroups(layers);
  memory_.Reset(layers.size());  // the memory on the chip is empty at first
  uint64_t total = 0;
  for (size_t position = 0; position < layers.size(); ++position) {
    const LayerWork& work = layers[position];
    const Transfers transfers = SimulateTransfers(position, work);
    const uint64_t transferTime = GetTransferTime(transfers.bytes, options_.zunaBandwidth) +
                                  GetTransferTime(transfers.chipBytes, kChipBandwidth);
    total += std::max(transferTime, work.computingNanoseconds);
  }
  return total;
}

// Returns how many bytes the layer at `position` transfers to or from memory, on the chip and
// outside of it. Also keeps account, in `memory_`, of which tensors lie on the chip.
CostModel::Transfers CostModel::SimulateTransfers(size_t position, const LayerWork& work) {
  Transfers transfers;
  transfers.bytes += work.parameterBytes;  // never on the chip

  if (IsStored(position, work)) {
    // TryKeepResult reserves room on the chip for the result's largest tile, if possible.
    const bool staysOnChip = memory_.TryKeepResult(position, work);
    (staysOnChip ? transfers.chipBytes : transfers.bytes) += work.resultBytes;
  }

  for (uint32_t i = 0; i < work.operands.size(); ++i) {
    const LayerWork::Operand& operand = work.operands[i];
    // Skip operands whose transfer this model doesn't count, such as results of the same group.
    if (!CountsTransfer(position, *work.layer->GetInput(i), operand)) continue;
    // TryReadOperand also frees the operand's memory on the chip, once it has been called for every
    // reader. It is never called for readers that were skipped above. In that case, this model
    // treats the memory as occupied up to the last layer.
    const bool liesOnChip = memory_.TryReadOperand(position, operand);
    (liesOnChip ? transfers.chipBytes : transfers.bytes) += operand.bytes;
  }
  return transfers;
}

// Divides the layers into groups that are computed together. Notes the place of each layer in its
// group.
void CostModel::FindGroups(std::span<const LayerWork> layers) {
  places_.clear();
  uint32_t numGroups = 0;  // of several layers
  while (places_.size() < layers.size()) {
    const Layer& first = *layers[places_.size()].layer;
    const uint32_t length = std::max(GetFusionLength(first), 1u);
    const uint32_t group = length > 1 ? ++numGroups : 0;  // 0 stands for a layer that runs alone
    for (uint32_t i = 0; i < length; ++i) places_.push_back({group, i == 0, i + 1 == length});
  }
  places_.resize(layers.size());  // the last group can go on behind these layers
}

// Returns whether the result of a layer is stored in memory. Within a group, this is only necessary
// if the result is also needed elsewhere.
bool CostModel::IsStored(size_t position, const LayerWork& work) const {
  const Place& place = places_[position];
  if (place.isLast) return true;
  if (work.layer->GetOutput()->HasSingleUse()) return false;
  return work.isOutput || llvm::any_of(work.readers, [&](uint32_t distance) {
           return places_[position + distance].group != place.group;
         });
}

// Returns whether this model counts the time to transfer an operand to the layer at `position`.
// `tensor` is this operand, and `operand` tells which layer computes it.
bool CostModel::CountsTransfer(size_t position, const Tensor& tensor,
                               const LayerWork::Operand& operand) const {
  // Count the transfers of all operands of a group's first layer: no other layer of the group can
  // have computed them.
  if (places_[position].isFirst) return true;

  // For later layers of a group, only count operands that have several uses and are computed by a
  // layer outside of the group. This is a simplification: for example, it leaves out inputs of the
  // network.
  const bool isComputed = tensor.GetProducer() != nullptr;
  if (!isComputed || tensor.HasSingleUse()) return false;
  return !IsComputedByOwnGroup(position, operand);
}

// Returns whether the group of the layer at `position` also computes this operand of the layer. The
// layer must not be one that runs alone.
bool CostModel::IsComputedByOwnGroup(size_t position, const LayerWork::Operand& operand) const {
  // `distance` tells how many layers earlier the operand is computed, or is 0 if it comes from
  // elsewhere.
  const bool isComputedByLayers = operand.distance != 0 && operand.distance <= position;
  return isComputedByLayers &&
         places_[position - operand.distance].group == places_[position].group;
}

uint32_t CostModel::GetFusionLength(const Layer& first) const {
  const auto [length, isNew] = lengths_.try_emplace(&first);
  if (isNew) length->second = FindFusionLength(first);
  return length->second;
}

// Returns how many layers, from `first` on, can be computed together as one group. Returns 0 or 1
// if no group of several layers can begin with `first`.
uint32_t CostModel::FindFusionLength(const Layer& first) const {
  const GroupLimits& limits = kGroupLimits[std::min<uint32_t>(options_.optimizationLevel, 3)];
  const qir::LayerList& list = *first.GetOwner();
  LayerGroup group;
  auto next = qir::LayerList::const_iterator(&first);
  while (next != list.end() && group.TryAdd(*next, limits)) ++next;
  return group.layers.size();
}

}  // namespace quiren::zuna::V3_0
