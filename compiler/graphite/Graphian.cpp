#include "compiler/graphite/Graphian.h"

#include "compiler/directcouple/DirectCouple.h"
#include "qir/Rewrite.h"

namespace quiren::compiler::graphite {

using qir::AnnotationKind;
using qir::Context;
using qir::Dimensions;
using qir::Layer;
using qir::Tensor;

namespace {

// Values of the annotation "MemoryPreference".
constexpr uint8_t kInBranch = 1;  // a result that a branch computes
constexpr uint8_t kAtBorder = 3;  // a tensor where branches begin or end

void SetMemoryPreference(Context& context, Tensor& tensor, uint8_t preference) {
  if (tensor.IsConstant()) return;
  tensor.annotations.Set(context.InternString("MemoryPreference"),
                         context.CreateAnnotation(AnnotationKind::UInt8, preference));
}

void SetTileIndex(Context& context, Layer& layer, const Grid& place) {
  std::array<const qir::AnnotationValue*, 4> elements;
  llvm::transform(place, elements.begin(), [&](uint32_t position) {
    return context.CreateAnnotation(AnnotationKind::UInt32, position);
  });
  SetAnnotation(context, layer, "TileIndex", context.CreateAnnotation(elements));
}

// Copies the annotations of a layer and of its result, but replaces none that are there already.
void CopyAnnotations(const Layer& source, Layer& destination) {
  CopyLayerAnnotations(source, destination);
  CopyTensorAnnotations(*source.GetOutput(), *destination.GetOutput());
}

// Sets the "MemoryPreference" of a layer's operands and of its result to kAtBorder. The layer trims
// tiles or joins them, so these tensors are where branches end. A branch consists of the layers
// that compute one tile.
void SetBorderPreferences(Context& context, const Layer& layer) {
  for (Tensor* input : layer.GetInputTensors()) SetMemoryPreference(context, *input, kAtBorder);
  SetMemoryPreference(context, *layer.GetOutput(), kAtBorder);
}

// Returns the place of every tile in a grid. Tiles that only differ in C follow each other, then
// those that also differ in W, and so on.
std::vector<Grid> GetPlaces(const Grid& grid) {
  std::vector<Grid> places;
  for (uint32_t n = 0; n < grid[0]; ++n) {
    for (uint32_t h = 0; h < grid[1]; ++h) {
      for (uint32_t w = 0; w < grid[2]; ++w) {
        for (uint32_t c = 0; c < grid[3]; ++c) places.push_back({n, h, w, c});
      }
    }
  }
  return places;
}

// Makes the layers that can replace a supernode. They aren't part of its graph yet.
class Replacement {
 public:
  Replacement(qir::Module& module, const Tiler& tiler, const TiledSuperNode& plan,
              const TileBuilder::Cutter& cutter)
      : layers(module),
        context_(module.context),
        plan_(plan),
        builder_(tiler, plan, context_, layers, cutter),
        places_(GetPlaces(plan.GetGrid())) {}

  // Fills `layers` and `outputs`. Branches are numbered from `firstBranch` on.
  void Build(int64_t firstBranch) {
    // Make the new layers for one tile after the other. For each tile, go through the members of
    // the supernode, which are its old layers.
    std::vector<std::vector<Tensor*>> results(plan_.node.members.size());  // by member, then tile
    for (size_t tile = 0; tile < places_.size(); ++tile) {
      builder_.BeginTile(places_[tile]);
      for (size_t i = 0; i < results.size(); ++i) {
        const Layer* built = BuildMember(i, places_[tile], firstBranch + tile);
        results[i].push_back(built ? built->GetOutput() : nullptr);
      }
    }

    // Join the tiles of the results that layers outside the supernode read.
    for (size_t i = 0; i < results.size(); ++i) {
      if (plan_.node.members[i].isOutput) outputs.emplace_back(i, Join(i, results[i]));
    }
  }

  size_t GetNumTiles() const { return places_.size(); }

  qir::Graph layers;
  std::vector<std::pair<size_t, Tensor*>> outputs;  // positions of members, and their new results

 private:
  // Makes the layers that compute one tile of a member's result: a copy of the member's layer, and
  // before it layers that cut its operands. Annotates all of them. Returns the copy, or nullptr if
  // no output of the supernode depends on the member.
  const Layer* BuildMember(size_t member, const Grid& place, int64_t branch) {
    const Layer& old = *plan_.node.members[member].layer;
    const Layer* previous = layers.empty() ? nullptr : &layers.back();
    const Layer* built = builder_.Build(member);

    // Annotate the new layers, which are those behind `previous`.
    for (Layer& layer : llvm::reverse(layers)) {
      if (&layer == previous) break;
      CopyLayerAnnotations(old, layer);

      // `built` computes a tile of what `old` computes, so its result gets the annotations of the
      // result of `old`. Every other new layer cuts a part out of `source`, so its result gets the
      // annotations of `source`.
      const Tensor& source = *layer.GetInput(0);
      CopyTensorAnnotations(&layer == built ? *old.GetOutput() : source, *layer.GetOutput());

      const bool isFromOutside =
          !source.GetProducer() || source.GetProducer()->GetOwner() != &layers;
      if (!source.IsConstant() && isFromOutside) {
        SetAnnotation(context_, layer, "IsBranchStartLayer", context_.CreateBoolAnnotation());
      }

      SetAnnotation(context_, layer, "BranchId",
                    context_.CreateAnnotation(AnnotationKind::Int64, branch));
      SetTileIndex(context_, layer, place);
      SetMemoryPreference(context_, *layer.GetOutput(), kInBranch);
    }
    return built;
  }

  // Puts the tiles of a member's result together again. Returns the whole result, or the part that
  // was planned.
  Tensor* Join(size_t member, const std::vector<Tensor*>& results) {
    const Layer& old = *plan_.node.members[member].layer;

    // Take from each tile only the part that belongs into the joined result. For instance, if two
    // tiles overlap by a row, the first one loses that row.
    std::vector<Tensor*> parts;
    for (size_t tile = 0; tile < results.size(); ++tile) {
      Tensor* part = builder_.Trim(member, places_[tile], results[tile]);
      if (!part) continue;  // the joined result needs nothing of this tile
      parts.push_back(part);
      if (part == results[tile]) continue;  // nothing was cut off
      Layer& trimming = *part->GetProducer();
      CopyAnnotations(*results[0]->GetProducer(), trimming);
      SetAnnotation(context_, trimming, "BranchId",
                    results[tile]->GetProducer()->annotations.Find("BranchId"));
      SetTileIndex(context_, trimming, places_[tile]);
      SetBorderPreferences(context_, trimming);
    }

    // Join the tiles along C, then along W, H and N. For instance, 2 x 2 tiles along H and W become
    // an upper and a lower half, and then the whole result. `parts` is sorted by N, then by H, W
    // and C, so the next `count` parts always belong together.
    for (const size_t axis : {Dimensions::C, Dimensions::W, Dimensions::H, Dimensions::N}) {
      const size_t count = llvm::count_if(plan_.delivered[axis][member],
                                          [](Range range) { return range.size != 0; });
      if (count == 1) continue;
      std::vector<Tensor*> joined;
      for (size_t i = 0; i < parts.size(); i += count) {
        joined.push_back(Concatenate(old, llvm::ArrayRef(parts).slice(i, count), axis));
      }
      parts = std::move(joined);
    }
    return parts.front();
  }

  // Adds a layer that joins `parts` along `axis`. They are parts of the result of `old`, the layer
  // that is being replaced.
  Tensor* Concatenate(const Layer& old, llvm::ArrayRef<Tensor*> parts, size_t axis) {
    qir::Shape shape = parts[0]->shape;
    shape[axis] = 0;
    for (const Tensor* part : parts) shape[axis] += part->shape[axis];
    qir::GraphBuilder builder(context_, layers, old.origin);
    Layer& layer = *builder.Create<qir::ConcatLayer>(shape, parts, uint32_t(axis));
    CopyAnnotations(old, layer);
    SetAnnotation(context_, layer, "IsBranchJointLayer", context_.CreateBoolAnnotation());
    SetBorderPreferences(context_, layer);
    return layer.GetOutput();
  }

  Context& context_;
  const TiledSuperNode& plan_;
  TileBuilder builder_;
  const std::vector<Grid> places_;
};

// Finds the tensors that `newLayers` read, but don't compute. Gives these tensors the annotation
// "MemoryPreference" with the value kAtBorder, except for constants. Branches begin at these
// tensors. A branch consists of the layers that compute one tile.
void AnnotateInputsOfBranches(Context& context, qir::Graph& newLayers) {
  for (Layer& layer : newLayers) {
    for (Tensor* input : layer.GetInputTensors()) {
      const Layer* producer = input->GetProducer();
      const bool isFromOutside = !producer || producer->GetOwner() != &newLayers;
      if (isFromOutside) SetMemoryPreference(context, *input, kAtBorder);
    }
  }
}

// Finds the OutputLayers between the layers `first` and `last`, and moves them behind `last`.
void MoveOutputsBehind(qir::Graph& graph, Layer& first, Layer& last) {
  const auto behind = std::next(PositionOf(&last));
  for (auto layer = PositionOf(&first); &*layer != &last;) {
    Layer& moved = *layer++;
    if (moved.Is<qir::OutputLayer>()) graph.MoveBefore(behind, graph, &moved);
  }
}

// Replaces the layers of a supernode, its members, by the new layers of `replacement`.
void ReplaceMembers(qir::Graph& graph, llvm::ArrayRef<SuperNode::Member> members,
                    Replacement& replacement) {
  // Let the rest of the graph read the new results.
  for (const auto& [member, result] : replacement.outputs) {
    members[member].layer->GetOutput()->ReplaceAllUsesWith(result);
  }

  // An OutputLayer can stand between the members. If it has read the result of a member, it now
  // reads a new result, so it must stand behind the new layers.
  Layer& last = *members.back().layer;
  MoveOutputsBehind(graph, *members.front().layer, last);

  // Insert the new layers directly behind the last member, and so before the OutputLayers that
  // MoveOutputsBehind has moved.
  graph.SpliceAll(std::next(PositionOf(&last)), replacement.layers);
  for (const SuperNode::Member& member : llvm::reverse(members)) graph.Erase(member.layer);
}

}  // namespace

// Changes the graph so that it computes its supernodes tile by tile. A supernode is a run of
// layers, and each plan tells how to cut one into tiles. The annotation "SupernodeIntervals" of the
// graph then tells later passes which supernodes this call has replaced: it has the first and the
// last new layer of each.
void Graphian::Run(llvm::ArrayRef<TiledSuperNode> plans) {
  Context& context = graph_.GetContext();
  std::vector<const qir::AnnotationValue*> intervals;
  for (const TiledSuperNode& plan : plans) {
    // Replace the layers of the supernode by copies of them for each tile.
    const auto [first, last] = Rebuild(plan);
    if (!first) continue;  // the supernode stays as it is

    // Note the first and the last new layer, by their serial numbers.
    const auto* firstSerial = context.CreateAnnotation(AnnotationKind::Int32, first->GetSerial());
    const auto* lastSerial = context.CreateAnnotation(AnnotationKind::Int32, last->GetSerial());
    intervals.push_back(context.CreateAnnotation({firstSerial, lastSerial}));
  }
  if (intervals.empty()) return;
  graph_.annotations.Set(context.InternString("SupernodeIntervals"),
                         context.CreateAnnotation(intervals));
}

Graphian::Graphian(qir::Graph& graph, const Tiler& tiler, const qir::SupportQuery& isSupported,
                   int64_t& nextBranch, TileBuilder::Cutter cutter)
    : graph_(graph),
      tiler_(tiler),
      isSupported_(isSupported),
      nextBranch_(nextBranch),
      cutter_(std::move(cutter)) {}

// Replaces the layers of a supernode by new ones that compute it tile by tile. Returns the first
// and the last new layer, or two null pointers if the supernode stays as it is.
std::pair<Layer*, Layer*> Graphian::Rebuild(const TiledSuperNode& plan) {
  // Make the new layers. Those that compute the same tile are called a branch. Each branch has a
  // number, and the numbers go on from one supernode to the next.
  Replacement replacement(graph_.module, tiler_, plan, cutter_);
  replacement.Build(/*firstBranch=*/nextBranch_);
  qir::Graph& newLayers = replacement.layers;
  if (newLayers.empty()) return {};  // nothing outside the supernode reads its results

  // The supernode stays as it is if, for instance, the new layers would have to run on a worse
  // target.
  if (!MayReplace(plan.node, newLayers)) return {};
  nextBranch_ += replacement.GetNumTiles();

  // The new layers have annotations that tell later passes about the branches. The tensors from
  // outside that they read get one as well, since the branches begin there.
  AnnotateInputsOfBranches(graph_.GetContext(), newLayers);

  // Replace the old layers. ReplaceMembers moves the new ones from `newLayers` to `graph_`, so get
  // the first and the last one before.
  const std::pair firstAndLast(&newLayers.front(), &newLayers.back());
  ReplaceMembers(graph_, plan.node.members, replacement);
  return firstAndLast;
}

// Returns whether `newLayers` may replace the layers of the supernode. Without `isSupported_`, they
// always may.
bool Graphian::MayReplace(const SuperNode& node, const qir::Graph& newLayers) const {
  if (!isSupported_) return true;
  llvm::SmallVector<const Layer*> oldLayers;
  for (const SuperNode::Member& member : node.members) oldLayers.push_back(member.layer);
  return isSupported_(oldLayers, newLayers);
}

}  // namespace quiren::compiler::graphite
