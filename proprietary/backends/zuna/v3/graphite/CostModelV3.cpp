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

// What a group of layers may contain. It depends on the compiler's optimization level.
struct GroupLimits {
  uint32_t layers;
  uint32_t convolutions;  // behind the first layer
  bool skipLinks, resizes;
};
constexpr GroupLimits kGroupLimits[] = {
    {.layers = 1, .convolutions = 0, .skipLinks = false, .resizes = false},
    {.layers = 32, .convolutions = 0, .skipLinks = false, .resizes = false},
    {.layers = 32, .convolutions = 1, .skipLinks = false, .resizes = false},
    {.layers = 100, .convolutions = 24, .skipLinks = true, .resizes = true},
};

// Returns whether the layer has an annotation by which a group must begin with it. This model
// counts such a layer as running alone.
bool IsMarkedAsHead(const Layer& layer) {
  return llvm::any_of(layer.annotations, [](const auto& entry) {
    return *entry.key == "FusionHead" && entry.value->integer;
  });
}

bool IsConvolution(const Layer& layer) { return layer.Is<qir::ConvolutionBase>(); }

// Returns the operand that a layer in a group takes from the layer before it, or nullptr.
const Tensor* GetLinkedInput(const Layer& layer) {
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

// A skip link is an operand that `layer` takes from an earlier layer of the group than the last
// one. Returns their number, or std::nullopt if the layer can't join the group because of them.
std::optional<uint32_t> CountSkipLinks(const Layer& layer, llvm::ArrayRef<const Layer*> group,
                                       const GroupLimits& limits) {
  uint32_t count = 0;
  for (const Tensor* input : layer.GetInputTensors()) {
    const Layer* producer = input->GetProducer();
    if (!producer || producer == group.back() || !llvm::is_contained(group, producer)) continue;
    constexpr int kMaxUses = 2;
    if (!limits.skipLinks || std::distance(input->uses.begin(), input->uses.end()) > kMaxUses) {
      return std::nullopt;
    }
    ++count;
  }
  return count;
}

bool Has8BitData(const TileCosts& costs) {
  return costs.dataClass == DataClass::kSymmetric8Bit ||
         costs.dataClass == DataClass::kAsymmetric8Bit;
}

// Returns how many bytes of parameters, such as weights and tables, all tiles load together.
uint64_t GetParameterBytes(const TileCosts& costs) {
  constexpr uint32_t kLookupTable = 1024;
  const Layer& layer = costs.layer;
  uint64_t bytes = 0;
  if (layer.Is<qir::SigmoidLayer, qir::TanhLayer, qir::EluLayer>() &&
      layer.GetOutput()->shape.IsQuantized()) {
    bytes += kLookupTable;
  }
  if (layer.Is<qir::ChannelWiseBase>())
    bytes += (Has8BitData(costs) ? 1 : 2) * uint64_t{costs.channels};
  if (IsConvolution(layer)) {
    bytes += AlignTo(uint64_t{layer.GetInput(1)->shape.GetNumElements()} * costs.elementSize, 16);
    if (costs.dataClass == DataClass::kAsymmetric8Bit) bytes += 4 * costs.channels;
  }
  return bytes * costs.tiles;
}

// Returns the nanoseconds that the engines compute. `frequency` is in MHz.
uint64_t GetComputingTime(const TileCosts& costs, uint64_t frequency) {
  constexpr uint32_t kFunctions = 16, kMultiplications = 2048;  // in each cycle
  const Layer& layer = costs.layer;
  if (IsConvolution(layer)) {
    const uint64_t rate = frequency * kMultiplications / (Has8BitData(costs) ? 1 : 4);
    return costs.CountMultiplications() * 1000 / rate;
  }
  const auto* pool = layer.As<qir::Pool2DBase>();
  if (!pool && !layer.Is<qir::ElementWiseBase>()) return 0;
  const uint64_t taps = pool ? uint64_t{pool->filterShape.width} * pool->filterShape.height : 1;
  return AlignTo(costs.channels, 16) * taps * costs.CountAlignedPositions() * 1000 /
         (frequency * kFunctions);
}

}  // namespace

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
  work.computing = ShareTime(GetComputingTime(costs, std::max(options_.zunaFrequency, 1u)),
                             costs.tiles, options_.zunaCores);
  return true;
}

uint64_t CostModel::GetLatency(std::span<const LayerWork> layers) {
  constexpr uint32_t kChipBandwidth = 204'800;  // of the memory on the chip, in MB/s
  FindGroups(layers);
  memory_.Reset(layers.size());
  uint64_t total = 0;
  for (size_t i = 0; i < layers.size(); ++i) {
    const LayerWork& work = layers[i];
    const Place& place = places_[i];
    uint64_t bytes = work.parameterBytes, chipBytes = 0;  // that memory and the chip transfer

    if (place.isLast || (!work.layer->GetOutput()->HasSingleUse() && IsReadElsewhere(i, work))) {
      (memory_.Keep(i, work) ? chipBytes : bytes) += work.resultBytes;
    }

    for (uint32_t j = 0; j < work.operands.size(); ++j) {
      const LayerWork::Operand& operand = work.operands[j];
      if (!place.isFirst) {
        // Constants are among the parameters. What only this layer reads, or a layer of the same
        // group makes, is still on the chip.
        const Tensor& input = *work.layer->GetInput(j);
        const bool isNear = operand.distance != 0 && operand.distance <= i;
        if (!input.GetProducer() || input.HasSingleUse() ||
            (isNear && places_[i - operand.distance].group == place.group)) {
          continue;
        }
      }
      (memory_.Take(i, operand) ? chipBytes : bytes) += operand.bytes;
    }

    // Data is transferred while the engines compute.
    total += std::max(
        GetTransferTime(bytes, options_.zunaBandwidth) + GetTransferTime(chipBytes, kChipBandwidth),
        work.computing);
  }
  return total;
}

void CostModel::FindGroups(std::span<const LayerWork> layers) {
  places_.resize(layers.size());
  uint32_t length = 0, position = 0;  // of the current group, and in it
  uint32_t count = 0;                 // of groups with several layers
  for (size_t i = 0; i < layers.size(); ++i, ++position) {
    if (position == length) {
      length = std::max(GetFusionLength(*layers[i].layer), 1u);
      position = 0;
      if (length > 1) ++count;
    }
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

uint32_t CostModel::FindFusionLength(const Layer& first) const {
  const GroupLimits& limits = kGroupLimits[std::min<uint32_t>(options_.optimizationLevel, 3)];
  std::vector<const Layer*> group;
  uint32_t convolutions = 0, skipLinks = 0;
  const qir::LayerList& list = *first.GetOwner();
  for (auto next = qir::LayerList::const_iterator(&first); next != list.end(); ++next) {
    const Layer& layer = *next;
    // A group has one skip link at most, and ends behind it.
    if (!layer.HasSingleOutput() || group.size() == limits.layers || skipLinks == 1 ||
        IsMarkedAsHead(layer)) {
      break;
    }
    if (!group.empty()) {
      convolutions += IsConvolution(layer);
      if (convolutions > limits.convolutions || EndsGroup(*group.back()) || BeginsGroup(layer) ||
          (!limits.resizes && layer.Is<qir::ResizeBase>()) ||
          GetLinkedInput(layer) != group.back()->GetOutput()) {
        break;
      }
    }
    if (group.size() > 1) {
      const auto links = CountSkipLinks(layer, group, limits);
      if (!links) break;
      skipLinks += *links;
    }
    group.push_back(&layer);
  }
  return group.size();
}

}  // namespace quiren::zuna::V3_0
