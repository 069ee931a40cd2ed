#include "proprietary/backends/zuna/v1/graphite/AgentsV1.h"

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/v1/graphite/TilerV1.h"

namespace quiren::zuna::V1_X {

using graphite::Axis;
using graphite::Grid;
using graphite::LayerWork;
using graphite::Ranges;
using graphite::SuperNode;
using qir::Dimensions;
using qir::Layer;

namespace {

// Cuts an axis into tiles of this size. The last one can be smaller.
Ranges CutToSize(uint32_t extent, uint32_t size) {
  Ranges ranges;
  for (uint32_t begin = 0; begin < extent; begin += size) {
    ranges.push_back({begin, std::min(size, extent - begin)});
  }
  return ranges;
}

// Returns the heights or widths of tiles to try: multiples of `step`, and last the whole extent.
std::vector<uint32_t> GetTileSizes(uint32_t extent, uint32_t step) {
  constexpr uint32_t kSmallest = 16, kLargest = 192;
  // Small steps are enlarged, which leaves fewer sizes to try.
  constexpr uint32_t kSmallStep = 4, kCoarseStep = 8;
  const uint32_t increment = step < kSmallStep ? AlignTo(kCoarseStep, step) : step;
  const uint32_t end = std::min<uint32_t>(extent, AlignTo(kLargest, step));
  std::vector<uint32_t> sizes;
  for (uint32_t size = AlignTo(kSmallest, step); size < end; size += increment) {
    sizes.push_back(size);
  }
  sizes.push_back(extent);
  return sizes;
}

// Returns whether the tensor is no constant: an input of the network, or the result of a layer.
bool IsComputed(const qir::Tensor* tensor) {
  return tensor && (tensor->IsInput() || tensor->IsOpResult());
}
bool HasSingleInput(const Layer& layer) {
  return llvm::count_if(layer.GetInputTensors(), IsComputed) == 1;
}

// Returns whether all flags from `first` to `last` are set.
bool AreAllSet(const std::vector<bool>& flags, uint32_t first, uint32_t last) {
  const auto end = flags.begin() + last + 1;
  return std::find(flags.begin() + first, end, false) == end;
}

}  // namespace

std::unique_ptr<graphite::Agent> AgentV1::Create(std::string_view name,
                                                 const Surroundings& surroundings) {
  if (name == "LS") return std::make_unique<LSAgentV1>(surroundings);
  if (name == "NDF") return std::make_unique<NDFAgentV1>(surroundings);
  if (name == "SMP") return std::make_unique<SMPAgentV1>(surroundings);
  if (name == "BMP") return std::make_unique<BMPAgentV1>(surroundings);
  if (name == "Config") return std::make_unique<ConfigAgentV1>(surroundings);
  return nullptr;
}

AgentV1::AgentV1(const Surroundings& surroundings)
    : Agent(surroundings), nodes(surroundings.graph) {
  constexpr uint32_t kSmall = 16;
  for (const TNode& node : nodes.nodes) {
    const bool canBeCut = node.layer && tiler.CanTile(*node.layer, Dimensions::H) &&
                          tiler.CanTile(*node.layer, Dimensions::W);
    isWorthCutting_.push_back(canBeCut && std::max(node.result->shape[Dimensions::H],
                                                   node.result->shape[Dimensions::W]) > kSmall);
    canBeginAnywhere_.push_back(canBeCut && Tiler::GetTileStep(*node.layer, Dimensions::H) == 1 &&
                                Tiler::GetTileStep(*node.layer, Dimensions::W) == 1);
  }
}

std::optional<AgentV1::Candidate> AgentV1::EvaluateTiles(uint32_t head, uint32_t first,
                                                         uint32_t last) {
  auto node = nodes.MakeSuperNode(head, first, last);
  if (!node) return std::nullopt;
  const Layer& end = *node->members.back().layer;
  const Dimensions& dims = end.GetOutput()->shape;
  const auto getSizes = [&](Axis axis) {
    return GetTileSizes(dims[axis], Tiler::GetTileStep(end, axis));
  };
  graphite::CostSurvey survey(tiler, *model, *node, CutToSize);
  const auto getLatency = [&](const Grid& tile) {
    const auto works = survey.Describe(tile);
    return works ? model->GetLatency(*works) : graphite::kInfeasible;
  };

  // Try all tiles, and compare them with the whole result.
  const Grid whole = {dims[0], dims[1], dims[2], dims[3]};
  Grid best = whole;
  const uint64_t wholeLatency = getLatency(whole);
  uint64_t bestLatency = wholeLatency;
  for (const uint32_t height : getSizes(Dimensions::H)) {
    for (const uint32_t width : getSizes(Dimensions::W)) {
      const Grid tile = {dims[0], height, width, dims[3]};
      const uint64_t latency = tile == whole ? wholeLatency : getLatency(tile);
      if (latency >= bestLatency) continue;
      bestLatency = latency;
      best = tile;
    }
  }
  const float gain = best == whole ? 0 : float(wholeLatency - bestLatency) / wholeLatency;
  return Candidate{std::move(*node), best, gain};
}

bool AgentV1::Plan(Candidate candidate) {
  return Agent::Plan(std::move(candidate.node), [&](const Layer& layer, Axis axis) {
    return CutToSize(layer.GetOutput()->shape[axis], candidate.tile[axis]);
  });
}

bool AgentV1::AreWorthCutting(uint32_t first, uint32_t last) const {
  return AreAllSet(isWorthCutting_, first, last);
}

bool AgentV1::CanBeginAnywhere(uint32_t first, uint32_t last) const {
  return AreAllSet(canBeginAnywhere_, first, last);
}

void BMPAgentV1::Run() {
  // The whole network must be one supernode that can be cut along the batch.
  if (graph.inputs.size() != 1 || graph.outputs.size() != 1) {
    return LogWarning("BMP only supports single-input and single-output graph.");
  }
  const std::vector<TNode>& all = nodes.nodes;
  if (all.empty() || all.front().layer) {
    return LogWarning("The first layer should be InputLayer when using BMP.");
  }
  if (!all.back().layer || !all.back().layer->Is<qir::OutputLayer>()) {
    return LogWarning("The last layer should be OutputLayer when using BMP.");
  }
  for (const TNode& node : all) {
    if (!node.layer || node.layer->Is<qir::OutputLayer>() ||
        tiler.CanTile(*node.layer, Dimensions::N)) {
      continue;
    }
    return LogWarning("BMP failed: {} is not batch-tileable.", node.layer->GetKindName());
  }
  const Dimensions& input = graph.inputs[0]->shape;
  if (input.empty() || input[0] <= 1) {
    return LogWarning("BMP aborted: Input shape in batch dimension should be greater than 1.");
  }

  auto node = nodes.MakeSuperNode(/*head=*/0, /*first=*/1, /*last=*/all.size() - 2);
  const auto split = [](const Layer& layer, Axis axis) {
    const uint32_t extent = layer.GetOutput()->shape[axis];
    return CutToSize(extent, axis == Dimensions::N ? 1 : extent);
  };
  if (!node || !Agent::Plan(std::move(*node), split)) {
    LogWarning("BMP failed: The given graph cannot be built as a single SuperNode.");
  }
}

size_t NDFAgentV1::FindCommandEnd(llvm::ArrayRef<TLayer> layers, size_t first) const {
  const Layer* layer = nodes.nodes[layers[first].first].layer;
  if (layers[first].IsComposite() || !layer) return first;
  const uint32_t length = model->GetFusionLength(*layer);
  return length > 1 && first + length - 1 < layers.size() ? first + length - 1 : first;
}

void NDFAgentV1::PlanLayers(llvm::ArrayRef<TLayer> layers) {
  // Where tiles don't overlap, each further layer adds a little to the gain. A limit keeps the
  // search from taking too long.
  constexpr size_t kMaxLayers = 100;
  for (size_t i = 0; i < layers.size();) {
    // Begin with the layers of two commands.
    const size_t commandEnd = FindCommandEnd(layers, i);
    size_t end = !layers[i].IsComposite() && commandEnd + 1 < layers.size()
                     ? FindCommandEnd(layers, commandEnd + 1)
                     : commandEnd;
    auto best = EvaluateRun(layers[i], layers[end]);
    if (!best || best->gain <= 0) {
      PlanLayers(layers[i].children);
      i = commandEnd + 1;
      continue;
    }

    // Add the layers of further commands.
    while (end + 1 < layers.size() && end - i < kMaxLayers) {
      const size_t next = FindCommandEnd(layers, end + 1);
      auto longer = EvaluateRun(layers[i], layers[next]);
      if (!longer || longer->gain <= best->gain) break;
      best = std::move(longer);
      end = next;
    }
    Plan(std::move(*best));
    i = end + 1;
  }
}

std::optional<AgentV1::Candidate> NDFAgentV1::EvaluateRun(const TLayer& first, const TLayer& last) {
  const TNode& end = nodes.nodes[last.first];
  if (last.IsComposite() || !end.layer || end.dominator == TNode::kNone ||
      !HasSingleInput(*end.layer) || !AreWorthCutting(first.first, last.last) ||
      (first.first != last.first && !CanBeginAnywhere(first.first, last.first - 1))) {
    return std::nullopt;
  }
  return EvaluateTiles(/*head=*/nodes.nodes[first.first].dominator, first.first, last.last);
}

void LSAgentV1::PlanLayers(llvm::ArrayRef<TLayer> layers) {
  constexpr size_t kMaxLayers = 15;
  for (size_t i = 0; i < layers.size();) {
    if (layers[i].IsComposite()) {
      if (i != 0) PlanBranches(layers[i - 1].last, layers[i]);
      ++i;
      continue;
    }

    // Layer `i` only provides the input of the chain behind it.
    size_t last = i;
    while (last + 1 < layers.size() && last - i < kMaxLayers &&
           IsNextInChain(layers[last + 1], layers[last])) {
      ++last;
      if (!CanBeginAnywhere(layers[last].first, layers[last].last)) break;
    }
    if (last - i > 1) {
      auto candidate =
          EvaluateTiles(/*head=*/layers[i].first, layers[i + 1].first, layers[last].last);
      if (candidate && candidate->gain > 0) Plan(std::move(*candidate));
    }
    i = last + 1;
  }
}

bool LSAgentV1::IsNextInChain(const TLayer& layer, const TLayer& previous) const {
  return !layer.IsComposite() && nodes.nodes[previous.last].postDominator == layer.first &&
         nodes.nodes[layer.first].dominator == previous.last &&
         AreWorthCutting(layer.first, layer.last);
}

void LSAgentV1::PlanBranches(uint32_t head, const TLayer& branches) {
  const llvm::ArrayRef<TLayer> layers(branches.children);
  for (const TLayer& layer : layers) {
    const bool isEnd = &layer == &layers.back();
    if (layer.IsComposite() || !AreWorthCutting(layer.first, layer.last) ||
        (!isEnd && !CanBeginAnywhere(layer.first, layer.last))) {
      return PlanLayers(layers.drop_back());
    }
  }
  auto candidate = EvaluateTiles(head, branches.first, branches.last);
  if (candidate && candidate->gain > 0) Plan(std::move(*candidate));
}

void SMPAgentV1::Run() {
  if (GetNumCores() == 1) return;
  for (uint32_t i = 0; i < nodes.nodes.size();) {
    const Layer* layer = nodes.nodes[i].layer;
    uint32_t last = i;
    if (layer && layer->GetNumOutputs() != 0 && nodes.nodes[i].dominator != TNode::kNone) {
      const uint32_t length = std::max(model->GetFusionLength(*layer), 1u);
      if (i + length <= nodes.nodes.size()) last = i + length - 1;
      PlanCommand(i, last);
    }
    i = last + 1;
  }
}

// Makes a tile for each core, along the channels. If there are too few of them, or a layer can't be
// cut along them, makes the tiles along the rows.
void SMPAgentV1::PlanCommand(uint32_t first, uint32_t last) {
  constexpr uint32_t kChannelGranule = 16;
  auto node = nodes.MakeSuperNode(nodes.nodes[first].dominator, first, last);
  if (!node) return;
  const Dimensions& dims = node->members.back().layer->GetOutput()->shape;
  const uint32_t cores = GetNumCores();
  for (const Axis axis : {Dimensions::C, Dimensions::H}) {
    if (!CanSplit(*node, axis)) continue;
    const uint32_t granule = axis == Dimensions::C
                                 ? kChannelGranule
                                 : Tiler::GetTileStep(*nodes.nodes[first].layer, axis);
    const Ranges tiles =
        graphite::MakeRanges(graphite::SplitWithGranule(dims[axis], granule, cores));
    if (tiles.size() == 1) continue;
    Agent::Plan(std::move(*node), [&](const Layer& layer, Axis other) {
      return other == axis ? tiles : Ranges{{0, layer.GetOutput()->shape[other]}};
    });
    return;
  }
}

bool SMPAgentV1::CanSplit(const SuperNode& node, Axis axis) const {
  constexpr uint32_t kSmall = 64;
  return llvm::all_of(node.members, [&](const SuperNode::Member& member) {
    const Layer& layer = *member.layer;
    return HasSingleInput(layer) && tiler.CanTile(layer, axis) &&
           layer.GetOutput()->shape[axis] > kSmall &&
           !(layer.Is<qir::DepthwiseConv2DLayer>() && GetDepthMultiplier(layer) != 1);
  });
}

}  // namespace quiren::zuna::V1_X
