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

// Returns the heights or widths of tiles that the search for the best tiles tries: some multiples
// of `multiple` from about 16 to 192, and the whole extent.
std::vector<uint32_t> GetTileSizes(uint32_t extent, uint32_t multiple) {
  constexpr uint32_t kSmallest = 16, kLargest = 192;
  // If `multiple` is less than 4, the sizes differ by 8 or 9 instead, so that fewer are tried.
  constexpr uint32_t kFewPixels = 4, kUsualDifference = 8;
  const uint32_t difference =
      multiple < kFewPixels ? AlignTo(kUsualDifference, multiple) : multiple;

  const uint32_t end = std::min<uint32_t>(extent, AlignTo(kLargest, multiple));
  std::vector<uint32_t> sizes;
  for (uint32_t size = AlignTo(kSmallest, multiple); size < end; size += difference) {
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

// Returns the agent of this name, a strategy that chooses layers and tiles, or nullptr if there is
// none.
std::unique_ptr<graphite::Agent> AgentV1::Create(std::string_view name,
                                                 const Surroundings& surroundings) {
  if (name == "LS") return std::make_unique<LSAgentV1>(surroundings);
  if (name == "NDF") return std::make_unique<NDFAgentV1>(surroundings);
  if (name == "SMP") return std::make_unique<SMPAgentV1>(surroundings);
  if (name == "BMP") return std::make_unique<BMPAgentV1>(surroundings);
  if (name == "Config") return std::make_unique<ConfigAgentV1>(surroundings);
  return nullptr;
}

// Finds out for each node of the graph, that is, for each layer and input, whether it can be
// computed in tiles, and whether that can be worth it.
AgentV1::AgentV1(const Surroundings& surroundings)
    : Agent(surroundings), nodes(surroundings.graph) {
  constexpr uint32_t kSmall = 16;  // rows and columns that aren't worth cutting
  for (const TNode& node : nodes.nodes) {
    const bool canBeCut = node.layer && tiler.CanTile(*node.layer, Dimensions::H) &&
                          tiler.CanTile(*node.layer, Dimensions::W);
    isWorthCutting_.push_back(canBeCut && std::max(node.result->shape[Dimensions::H],
                                                   node.result->shape[Dimensions::W]) > kSmall);

    // The tiles of some layers, such as a resize, can only begin at every n-th row or column.
    canBeginAnywhere_.push_back(canBeCut && Tiler::GetTileStep(*node.layer, Dimensions::H) == 1 &&
                                Tiler::GetTileStep(*node.layer, Dimensions::W) == 1);
  }
}

// Finds the best tiles for the layers from `first` to `last`, if each tile goes through all of them
// before the next one begins. Layers are given by the numbers of their nodes. The first layer reads
// the result of node `head`. Returns std::nullopt if the layers can't be computed like that.
std::optional<AgentV1::Candidate> AgentV1::EvaluateTiles(uint32_t head, uint32_t first,
                                                         uint32_t last) {
  auto node = nodes.MakeSuperNode(head, first, last);
  if (!node) return std::nullopt;

  // The tiles are those of the last layer's result. What earlier layers must compute follows from
  // them.
  const Layer& lastLayer = *node->members.back().layer;
  const Dimensions& dims = lastLayer.GetOutput()->shape;
  const auto getSizes = [&](Axis axis) {
    return GetTileSizes(dims[axis], Tiler::GetTileStep(lastLayer, axis));
  };

  // Returns how long the layers take with tiles of these extents, as the cost model estimates.
  graphite::CostSurvey survey(tiler, *model, *node, CutToSize);
  const auto getLatency = [&](const Grid& tile) {
    const auto works = survey.Describe(tile);
    return works ? model->GetLatency(*works) : graphite::kInfeasible;
  };

  // Try all tiles, and compare them with the whole result.
  const Grid whole = {dims[Dimensions::N], dims[Dimensions::H], dims[Dimensions::W],
                      dims[Dimensions::C]};
  Grid best = whole;
  const uint64_t wholeLatency = getLatency(whole);
  uint64_t bestLatency = wholeLatency;
  for (const uint32_t height : getSizes(Dimensions::H)) {
    for (const uint32_t width : getSizes(Dimensions::W)) {
      const Grid tile = {dims[Dimensions::N], height, width, dims[Dimensions::C]};
      const uint64_t latency = tile == whole ? wholeLatency : getLatency(tile);
      if (latency >= bestLatency) continue;
      bestLatency = latency;
      best = tile;
    }
  }

  // The part of the time that the best tiles save.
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

// Plans to compute the whole network for one element of the batch after the other, so that each of
// these is a tile. Warns if that is impossible, and plans nothing.
void BMPAgentV1::Run() {
  // There must be a single input, a single output, and between them only layers that can be cut
  // along the batch.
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

  // Node 0 is the input, and the last one the output.
  auto node = nodes.MakeSuperNode(/*head=*/0, /*first=*/1, /*last=*/all.size() - 2);
  // Cuts the batch into single elements, and the other axes not at all.
  const auto split = [](const Layer& layer, Axis axis) {
    const uint32_t extent = layer.GetOutput()->shape[axis];
    return CutToSize(extent, axis == Dimensions::N ? 1 : extent);
  };
  if (!node || !Agent::Plan(std::move(*node), split)) {
    LogWarning("BMP failed: The given graph cannot be built as a single SuperNode.");
  }
}

// Returns the index of the last layer that runs in one command with layer `first`. That is `first`
// itself for a group of branches, and for an input of the graph.
size_t NDFAgentV1::FindCommandEnd(llvm::ArrayRef<TLayer> layers, size_t first) const {
  const Layer* layer = nodes.nodes[layers[first].first].layer;
  if (layers[first].IsComposite() || !layer) return first;
  const uint32_t length = model->GetFusionLength(*layer);
  return length > 1 && first + length - 1 < layers.size() ? first + length - 1 : first;
}

// Looks for runs of layers to compute together, so that each tile goes through the whole run.
// Begins a run with the layers of two commands, and adds those of further commands as long as that
// saves more time. An element of `layers` is a layer, or a group of branches that meet again behind
// it.
void NDFAgentV1::PlanLayers(llvm::ArrayRef<TLayer> layers) {
  // This limit keeps the search from taking too long.
  constexpr size_t kMaxLayers = 100;
  for (size_t i = 0; i < layers.size();) {
    // Begin with the layers of two commands.
    const size_t commandEnd = FindCommandEnd(layers, i);
    const bool hasSecondCommand = !layers[i].IsComposite() && commandEnd + 1 < layers.size();
    size_t end = hasSecondCommand ? FindCommandEnd(layers, commandEnd + 1) : commandEnd;
    auto best = EvaluateRun(layers[i], layers[end]);
    if (!best || best->gain <= 0) {
      PlanLayers(layers[i].children);  // a group of branches may have runs inside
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

// Returns the best tiles for the layers from `first` to `last`, or std::nullopt if these can't be
// computed together in tiles, or have results that are too small to gain from it.
std::optional<AgentV1::Candidate> NDFAgentV1::EvaluateRun(const TLayer& first, const TLayer& last) {
  const TNode& end = nodes.nodes[last.first];
  if (last.IsComposite() || !end.layer || end.dominator == TNode::kNone ||
      !HasSingleInput(*end.layer) || !AreWorthCutting(first.first, last.last) ||
      (first.first != last.first && !CanBeginAnywhere(first.first, last.first - 1))) {
    return std::nullopt;
  }
  return EvaluateTiles(/*head=*/nodes.nodes[first.first].dominator, first.first, last.last);
}

// Looks for long chains, in which each layer only reads the result of the one before. Plans to
// compute the chain in tiles, each of which goes through all of its layers, if that saves time. An
// element of `layers` is a layer, or a group of branches that meet again behind it.
void LSAgentV1::PlanLayers(llvm::ArrayRef<TLayer> layers) {
  constexpr size_t kMaxLayers = 15;
  for (size_t i = 0; i < layers.size();) {
    if (layers[i].IsComposite()) {
      // The branches read the result of the layer before them.
      if (i != 0) PlanBranches(layers[i - 1].last, layers[i]);
      ++i;
      continue;
    }

    // The chain reads the result of layer `i`, and begins with the layer behind it. It ends at the
    // latest with a layer whose tiles can't begin at every row and column.
    size_t last = i;
    while (last + 1 < layers.size() && last - i < kMaxLayers &&
           IsNextInChain(layers[last + 1], layers[last])) {
      ++last;
      if (!CanBeginAnywhere(layers[last].first, layers[last].last)) break;
    }

    const size_t chainLength = last - i;
    if (chainLength > 1) {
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

// Plans to compute a group of branches in the same tiles, if that saves time. The branches read the
// result of node `head`, and meet again behind the group. If they can't be cut together, looks for
// chains in them instead.
void LSAgentV1::PlanBranches(uint32_t head, const TLayer& branches) {
  const llvm::ArrayRef<TLayer> layers(branches.children);
  for (const TLayer& layer : layers) {
    const bool isLast = &layer == &layers.back();
    const bool canBeCutWithOthers = !layer.IsComposite() &&
                                    AreWorthCutting(layer.first, layer.last) &&
                                    (isLast || CanBeginAnywhere(layer.first, layer.last));
    if (!canBeCutWithOthers) return PlanLayers(layers.drop_back());
  }

  auto candidate = EvaluateTiles(head, branches.first, branches.last);
  if (candidate && candidate->gain > 0) Plan(std::move(*candidate));
}

// Gives each core of the accelerator something to do: plans a tile for each core, for one command
// after the other.
void SMPAgentV1::Run() {
  if (GetNumCores() == 1) return;
  for (uint32_t i = 0; i < nodes.nodes.size();) {
    // Find the last layer that the command computes.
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

// Plans a tile for each core, for the layers from `first` to `last` that one command computes. Cuts
// them along the channels. If there are too few channels, or a layer can't be cut along them, cuts
// the layers along the rows.
void SMPAgentV1::PlanCommand(uint32_t first, uint32_t last) {
  constexpr uint32_t kChannelGranule = 16;  // a tile has a multiple of so many channels
  auto node = nodes.MakeSuperNode(nodes.nodes[first].dominator, first, last);
  if (!node) return;

  const Dimensions& dims = node->members.back().layer->GetOutput()->shape;
  const uint32_t cores = GetNumCores();
  for (const Axis axis : {Dimensions::C, Dimensions::H}) {
    if (!CanSplit(*node, axis)) continue;
    // The extent of each tile must be a multiple of this number, except for the last tile.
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

// Returns whether all layers of a run can be cut along the axis, and are large enough to be worth
// it.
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
