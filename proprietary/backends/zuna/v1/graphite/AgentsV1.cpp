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

// Returns by how many pixels GetTileSizes increases the size of tiles. That is `step`, or 8 or 9
// for steps of up to 3 pixels, so that the search tries fewer sizes.
uint32_t GetSizeDifference(uint32_t step) {
  constexpr uint32_t kLeastDifference = 8;
  return step <= 3 ? AlignTo(kLeastDifference, step) : step;
}

// Returns the heights or widths of tiles that the search for the best tiles tries: some multiples
// of `step` from about 16 to 192, and the whole extent.
std::vector<uint32_t> GetTileSizes(uint32_t extent, uint32_t step) {
  constexpr uint32_t kSmallest = 16, kLargest = 192;
  const uint32_t end = std::min<uint32_t>(extent, AlignTo(kLargest, step));
  std::vector<uint32_t> sizes;
  for (uint32_t size = AlignTo(kSmallest, step); size < end; size += GetSizeDifference(step)) {
    sizes.push_back(size);
  }
  sizes.push_back(extent);
  return sizes;
}

// Returns the extents of the tiles that the search for the best tiles tries, for the result of this
// layer. They are cut along the rows and columns, but not along the batch and the channels.
std::vector<Grid> GetTilesToTry(const Layer& layer) {
  const Dimensions& dims = layer.GetOutput()->shape;
  const auto getSizes = [&](Axis axis) {
    return GetTileSizes(dims[axis], Tiler::GetTileStep(layer, axis));
  };
  const std::vector<uint32_t> widths = getSizes(Dimensions::W);
  std::vector<Grid> tiles;
  for (const uint32_t height : getSizes(Dimensions::H)) {
    for (const uint32_t width : widths) {
      tiles.push_back({dims[Dimensions::N], height, width, dims[Dimensions::C]});
    }
  }
  return tiles;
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

// Returns whether tiles of the layer's result can begin at any row and column. If a resize makes an
// image 3 times as large, for example, they should only begin at every third one.
static bool CanBeCutAtAnyPixel(const Layer& layer) {
  return Tiler::GetTileStep(layer, Dimensions::H) == 1 &&
         Tiler::GetTileStep(layer, Dimensions::W) == 1;
}

// Returns whether the layer's result can be cut into tiles along both its rows and its columns.
static bool CanCutRowsAndColumns(const graphite::Tiler& tiler, const Layer& layer) {
  return tiler.CanTile(layer, Dimensions::H) && tiler.CanTile(layer, Dimensions::W);
}

// Returns whether an image has more than 16 rows or columns. Smaller ones aren't worth cutting.
static bool IsWorthCutting(const Dimensions& image) {
  constexpr uint32_t kSmall = 16;
  return std::max(image[Dimensions::H], image[Dimensions::W]) > kSmall;
}

// An agent chooses layers to compute together, tile by tile. The constructor notes for each layer
// whether it is worth cutting its result into tiles, and whether these can begin at any row and
// column.
AgentV1::AgentV1(const Surroundings& surroundings)
    : Agent(surroundings), nodeGraph(surroundings.graph) {
  for (const TNode& node : nodeGraph.nodes) {
    const Layer* layer = node.layer;  // nullptr if the node is an input of the graph
    const bool canBeCut = layer && CanCutRowsAndColumns(surroundings.tiler, *layer);
    isWorthCutting_.push_back(canBeCut && IsWorthCutting(node.result->shape));
    // If a resize makes an image 3 times as large, for example, tiles of the large image should
    // only begin at every third row and column.
    canBeCutAtAnyPixel_.push_back(canBeCut && CanBeCutAtAnyPixel(*layer));
  }
}

// The extents of tiles, and how much time they save compared with uncut layers. For example, `gain`
// is 0.25 if the layers take 30 ms in tiles, and 40 ms without.
struct BestTile {
  Grid tile;
  float gain;
};
// Finds the tiles with which the layers up to `lastLayer` take the least time. The tiles are parts
// of its result. `getLatency` returns how long the layers take with tiles of these extents.
static BestTile FindBestTile(const Layer& lastLayer,
                             llvm::function_ref<uint64_t(const Grid&)> getLatency) {
  const Dimensions& dims = lastLayer.GetOutput()->shape;
  const Grid whole = {dims[Dimensions::N], dims[Dimensions::H], dims[Dimensions::W],
                      dims[Dimensions::C]};
  const uint64_t wholeLatency = getLatency(whole);
  Grid best = whole;
  uint64_t bestLatency = wholeLatency;
  for (const Grid& tile : GetTilesToTry(lastLayer)) {
    const uint64_t latency = getLatency(tile);
    if (latency >= bestLatency) continue;
    bestLatency = latency;
    best = tile;
  }
  return {best, best == whole ? 0 : float(wholeLatency - bestLatency) / wholeLatency};
}

// Estimates how long layers take if they are computed together, in tiles of these extents. Returns
// kInfeasible, the longest time of all, if that is impossible.
static uint64_t EstimateLatency(graphite::CostSurvey& survey, graphite::CostModel& model,
                                const Grid& tile) {
  // Find out what each layer has to do for such tiles.
  const std::optional<std::vector<LayerWork>> workOfLayers = survey.Describe(tile);
  return workOfLayers ? model.GetLatency(*workOfLayers) : graphite::kInfeasible;
}

// Finds the best tiles for the layers from node `first` to node `last`, which read the result of
// node `head`. The field `gain` of the returned Candidate is the part of the time that these tiles
// save. Returns std::nullopt if these layers can't form a supernode.
std::optional<AgentV1::Candidate> AgentV1::EvaluateTiles(uint32_t head, uint32_t first,
                                                         uint32_t last) {
  std::optional<SuperNode> layers = nodeGraph.MakeSuperNode(head, first, last);
  if (!layers) return std::nullopt;

  graphite::CostSurvey survey(tiler, *model, *layers, CutToSize);
  const Layer& lastLayer = *layers->members.back().layer;
  const BestTile best = FindBestTile(
      lastLayer, [&](const Grid& tile) { return EstimateLatency(survey, *model, tile); });
  return Candidate{.node = std::move(*layers), .tile = best.tile, .gain = best.gain};
}

bool AgentV1::Plan(Candidate candidate) {
  return Agent::Plan(std::move(candidate.node), [&](const Layer& layer, Axis axis) {
    return CutToSize(layer.GetOutput()->shape[axis], candidate.tile[axis]);
  });
}

bool AgentV1::AreWorthCutting(uint32_t first, uint32_t last) const {
  return AreAllSet(isWorthCutting_, first, last);
}

bool AgentV1::AreCuttableAtAnyPixel(uint32_t first, uint32_t last) const {
  return AreAllSet(canBeCutAtAnyPixel_, first, last);
}

// Returns why a network can't be computed for one element of the batch after the other, or an empty
// text if no reason is found. `nodes` are the network's inputs and layers.
static std::string GetObstacleToCuttingBatch(const qir::Graph& graph, llvm::ArrayRef<TNode> nodes,
                                             const graphite::Tiler& tiler) {
  if (graph.inputs.size() != 1 || graph.outputs.size() != 1) {
    return "BMP only supports single-input and single-output graph.";
  }
  const bool beginsWithInput = !nodes.empty() && !nodes.front().layer;
  if (!beginsWithInput) return "The first layer should be InputLayer when using BMP.";
  const Layer* lastLayer = nodes.back().layer;
  if (!lastLayer || !lastLayer->Is<qir::OutputLayer>()) {
    return "The last layer should be OutputLayer when using BMP.";
  }

  for (const TNode& node : nodes) {
    const bool isInputOrOutput = !node.layer || node.layer->Is<qir::OutputLayer>();
    if (isInputOrOutput || tiler.CanTile(*node.layer, Dimensions::N)) continue;
    return fmt::format("BMP failed: {} is not batch-tileable.", node.layer->GetKindName());
  }

  const Dimensions& input = graph.inputs[0]->shape;
  const bool hasBatch = !input.empty() && input[0] > 1;
  return hasBatch ? "" : "BMP aborted: Input shape in batch dimension should be greater than 1.";
}

// Cuts the batch into single elements, and leaves the other axes of a result whole.
static Ranges CutBatch(const Layer& layer, Axis axis) {
  const uint32_t extent = layer.GetOutput()->shape[axis];
  return CutToSize(extent, axis == Dimensions::N ? 1 : extent);
}

// Plans to compute the whole network for one element of the batch after the other. If that is
// impossible, warns and plans nothing. In the warnings, "BMP" stands for this way to run a network.
void BMPAgentV1::Run() {
  const std::string obstacle = GetObstacleToCuttingBatch(graph, nodeGraph.nodes, tiler);
  if (!obstacle.empty()) return LogWarning("{}", obstacle);

  // A supernode is a run of layers that are computed together, tile by tile. Make one of all layers
  // between the first node, which is the network's input, and the last one, which is its output.
  const uint32_t output = nodeGraph.nodes.size() - 1;
  auto allLayers = nodeGraph.MakeSuperNode(/*head=*/0, /*first=*/1, /*last=*/output - 1);
  if (!allLayers || !Agent::Plan(std::move(*allLayers), CutBatch)) {
    LogWarning("BMP failed: The given graph cannot be built as a single SuperNode.");
  }
}

// Returns the index of the last layer that runs in one command with layer `first`. That is `first`
// itself for a group of branches, and for an input of the graph.
size_t NDFAgentV1::FindCommandEnd(llvm::ArrayRef<TLayer> layers, size_t first) const {
  const Layer* layer = nodeGraph.nodes[layers[first].first].layer;
  if (layers[first].IsComposite() || !layer) return first;
  const uint32_t length = model->GetFusionLength(*layer);
  return length > 1 && first + length - 1 < layers.size() ? first + length - 1 : first;
}

// Looks for runs: successive layers that take less time if they are computed together, tile by
// tile. An element of `layers` is a single layer, or a group of branches that begin at the layer
// before the group and meet at the layer behind the group.
void NDFAgentV1::PlanLayers(llvm::ArrayRef<TLayer> layers) {
  for (size_t i = 0; i < layers.size();) {
    if (layers[i].IsComposite()) {
      PlanLayers(layers[i].children);  // no run begins with branches, but they can contain runs
      ++i;
    } else {
      i = PlanRun(layers, /*first=*/i);
    }
  }
}

// Plans to compute some layers from `first` on together, tile by tile, if that saves time. Returns
// the index of the layer with which to go on.
size_t NDFAgentV1::PlanRun(llvm::ArrayRef<TLayer> layers, size_t first) {
  constexpr size_t kMaxLayers = 100;  // keeps the search from taking too long

  // Begin with the layers of two commands.
  const size_t commandEnd = FindCommandEnd(layers, first);
  const bool hasSecondCommand = commandEnd + 1 < layers.size();
  size_t last = hasSecondCommand ? FindCommandEnd(layers, commandEnd + 1) : commandEnd;
  auto best = EvaluateRun(layers[first], layers[last]);
  if (!best || best->gain <= 0) return commandEnd + 1;

  // Add the layers of further commands, one command at a time, as long as the gain grows.
  while (last + 1 < layers.size() && last - first < kMaxLayers) {
    const size_t longerLast = FindCommandEnd(layers, last + 1);
    auto longer = EvaluateRun(layers[first], layers[longerLast]);
    if (!longer || longer->gain <= best->gain) break;
    best = std::move(longer);
    last = longerLast;
  }
  Plan(std::move(*best));
  return last + 1;
}

// Returns the best tiles for the layers from `first` to `last`, or std::nullopt if these can't be
// computed together in tiles, or have results that are too small to gain from it.
std::optional<AgentV1::Candidate> NDFAgentV1::EvaluateRun(const TLayer& first, const TLayer& last) {
  const TNode& end = nodeGraph.nodes[last.first];
  if (last.IsComposite() || !end.layer || end.dominator == TNode::kNone ||
      !HasSingleInput(*end.layer) || !AreWorthCutting(first.first, last.last) ||
      (first.first != last.first && !AreCuttableAtAnyPixel(first.first, last.first - 1))) {
    return std::nullopt;
  }
  return EvaluateTiles(/*head=*/nodeGraph.nodes[first.first].dominator, first.first, last.last);
}

// Plans tiles for chains, in which each layer only reads the result of the one before, and for
// branches. An element of `layers` is a single layer, or a group of branches that begin at the
// layer before the group and meet at the layer behind it.
void LSAgentV1::PlanLayers(llvm::ArrayRef<TLayer> layers) {
  for (size_t i = 0; i < layers.size();) {
    if (layers[i].IsComposite()) {
      // The branches read the result of the layer before them.
      if (i != 0) PlanBranches(/*head=*/layers[i - 1].last, layers[i]);
      ++i;
    } else {
      i = PlanChainBehind(layers, /*source=*/i);
    }
  }
}

// Plans tiles for the chain of two or more layers that reads the result of layer `source`, if
// there is one and tiles make it faster. Returns the index of the layer with which to go on.
size_t LSAgentV1::PlanChainBehind(llvm::ArrayRef<TLayer> layers, size_t source) {
  const size_t chainEnd = FindChainEnd(layers, source);  // `source` itself if there is no chain
  const size_t chainLength = chainEnd - source;
  if (chainLength > 1) {
    const TLayer &firstOfChain = layers[source + 1], &lastOfChain = layers[chainEnd];
    PlanIfFaster(/*head=*/layers[source].last, firstOfChain.first, lastOfChain.last);
  }
  return chainEnd + 1;
}

// In a chain, each layer reads the result of the layer before it, and no other result. Returns the
// index of the last layer of the chain that begins behind layer `source`, or `source` itself if no
// chain begins there.
size_t LSAgentV1::FindChainEnd(llvm::ArrayRef<TLayer> layers, size_t source) const {
  constexpr size_t kMaxLayers = 15;
  size_t last = source;
  while (last + 1 < layers.size() && last - source < kMaxLayers &&
         IsNextInChain(layers[last + 1], layers[last])) {
    ++last;
    // End the chain with layer `last` if its tiles should only begin at certain rows or columns,
    // for example at every third row. GetTilesToTry only chooses such tiles for the last layer of a
    // chain.
    if (!AreCuttableAtAnyPixel(layers[last].first, layers[last].last)) break;
  }
  return last;
}

// Plans to compute the nodes from `first` to `last` together, tile by tile, if that saves time.
// They read the result of the earlier node `head`.
void LSAgentV1::PlanIfFaster(uint32_t head, uint32_t first, uint32_t last) {
  auto candidate = EvaluateTiles(head, first, last);
  if (candidate && candidate->gain > 0) Plan(std::move(*candidate));
}

bool LSAgentV1::IsNextInChain(const TLayer& layer, const TLayer& previous) const {
  return !layer.IsComposite() && nodeGraph.nodes[previous.last].postDominator == layer.first &&
         nodeGraph.nodes[layer.first].dominator == previous.last &&
         AreWorthCutting(layer.first, layer.last);
}

// Returns whether these layers suit the same tiles. Doesn't check how they are connected.
bool LSAgentV1::CanShareTiles(llvm::ArrayRef<TLayer> layers) const {
  for (const TLayer& layer : layers) {
    if (layer.IsComposite() || !AreWorthCutting(layer.first, layer.last)) return false;
    // GetTilesToTry only chooses tiles that suit the last layer. So tiles of all other layers must
    // be able to begin at any row and column.
    const bool isLast = &layer == &layers.back();
    if (!isLast && !AreCuttableAtAnyPixel(layer.first, layer.last)) return false;
  }
  return true;
}

// Plans tiles for `branches`, which begin at the node `head`, if that saves time. If the same tiles
// suit all layers of the branches, tries to compute all of them together. Otherwise, looks for
// chains and inner branches among all of these layers but the last.
void LSAgentV1::PlanBranches(uint32_t head, const TLayer& branches) {
  const llvm::ArrayRef<TLayer> layers(branches.children);
  if (CanShareTiles(layers)) {
    PlanIfFaster(head, branches.first, branches.last);
  } else {
    PlanLayers(layers.drop_back());
  }
}

// Returns whether a plan can begin with this node. It must be a layer with a result. All data that
// a plan reads comes from a single earlier node, so the layer must have such a node, its dominator.
static bool CanBeginPlan(const TNode& node) {
  const bool hasResult = node.layer && node.layer->GetNumOutputs() != 0;
  return hasResult && node.dominator != TNode::kNone;
}

// Gives each core of the accelerator something to do: plans a tile for each core, for one command
// after the other.
void SMPAgentV1::Run() {
  if (GetNumCores() == 1) return;
  const uint32_t numNodes = nodeGraph.nodes.size();
  for (uint32_t first = 0; first < numNodes;) {
    const TNode& node = nodeGraph.nodes[first];
    if (!CanBeginPlan(node)) {
      ++first;
      continue;
    }

    // A command can compute several layers in a row.
    const uint32_t commandLength = std::max(model->GetFusionLength(*node.layer), 1u);
    const uint32_t last = std::min(first + commandLength, numNodes) - 1;
    PlanCommand(first, last);
    first = last + 1;
  }
}

// Cuts the result of a command into tiles, at most one for each core.
static Ranges CutForCores(const SuperNode& command, Axis axis, uint32_t cores) {
  const Layer &first = *command.members.front().layer, &last = *command.members.back().layer;
  // Tiles of a resize or of a transposed convolution may only begin at every n-th row. Only the
  // first layer of a command can be one of these.
  constexpr uint32_t kChannelGranule = 16;
  const uint32_t granule =
      axis == Dimensions::C ? kChannelGranule : Tiler::GetTileStep(first, axis);
  const uint32_t extent = last.GetOutput()->shape[axis];
  return graphite::MakeRanges(graphite::SplitWithGranule(extent, granule, cores));
}

// Plans a tile for each core, for the layers from node `first` to node `last`, which one command
// computes. Cuts their result along the channels or, if that is impossible, along the rows.
void SMPAgentV1::PlanCommand(uint32_t first, uint32_t last) {
  // A supernode consists of layers that are cut together. Apart from constants, these layers may
  // only read each other's results and the result of a single earlier node. The first layer can
  // only read this earlier node, which is therefore its dominator.
  const uint32_t source = nodeGraph.nodes[first].dominator;
  std::optional<SuperNode> layers = nodeGraph.MakeSuperNode(/*head=*/source, first, last);
  if (!layers) return;

  for (const Axis cutAxis : {Dimensions::C, Dimensions::H}) {
    if (!CanSplit(*layers, cutAxis)) continue;
    const Ranges tiles = CutForCores(*layers, cutAxis, GetNumCores());
    if (tiles.size() == 1) continue;  // too small for several cores

    // Returns how to cut the result of the last layer along `axis`. Along `cutAxis`, it is cut into
    // `tiles`. Along all other axes, it stays whole.
    const auto cutResult = [&](const Layer& layer, Axis axis) {
      const Ranges whole = {{0, layer.GetOutput()->shape[axis]}};
      return axis == cutAxis ? tiles : whole;
    };
    Agent::Plan(std::move(*layers), cutResult);
    return;
  }
}

// Returns whether all layers of `node` can be cut along the axis, and are large enough to be worth
// it. Always returns false if one of them reads several tensors that aren't constant.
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
