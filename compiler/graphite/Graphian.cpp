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
  SetNote(context, layer, "TileIndex", context.CreateAnnotation(elements));
}

// Copies the annotations of a layer and of its result.
void CopyAnnotations(const Layer& source, Layer& destination) {
  CopyLayerAnnotations(source, destination);
  CopyTensorAnnotations(*source.GetOutput(), *destination.GetOutput());
}

// For a layer that trims tiles or puts them together: all its tensors have left their branches.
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

// Makes the layers that can replace a supernode, outside the graph.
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
    std::vector<std::vector<Tensor*>> results(plan_.node.members.size());  // by member, then tile
    for (size_t tile = 0; tile < places_.size(); ++tile) {
      builder_.BeginTile(places_[tile]);
      for (size_t i = 0; i < results.size(); ++i) {
        const Layer* built = BuildMember(i, places_[tile], firstBranch + tile);
        results[i].push_back(built ? built->GetOutput() : nullptr);
      }
    }
    for (size_t i = 0; i < results.size(); ++i) {
      if (plan_.node.members[i].isOutput) outputs.emplace_back(i, Join(i, results[i]));
    }
  }

  size_t GetNumTiles() const { return places_.size(); }

  qir::Graph layers;
  std::vector<std::pair<size_t, Tensor*>> outputs;  // positions of members, and their new results

 private:
  // Makes the layers that compute a member for one tile, and annotates them. Returns the one that
  // stands for the member, or nullptr if nobody reads its result.
  const Layer* BuildMember(size_t member, const Grid& place, int64_t branch) {
    const Layer& old = *plan_.node.members[member].layer;
    const Layer* previous = layers.empty() ? nullptr : &layers.back();
    const Layer* built = builder_.Build(member);

    // Annotate the new layers, which are those behind `previous`.
    for (auto position = layers.end();
         position != layers.begin() && &*std::prev(position) != previous;) {
      Layer& layer = *--position;
      CopyLayerAnnotations(old, layer);

      // A layer that cuts an operand passes on the operand's annotations.
      const Tensor& source = *layer.GetInput(0);
      CopyTensorAnnotations(&layer == built ? *old.GetOutput() : source, *layer.GetOutput());

      const bool isFromOutside =
          !source.GetProducer() || source.GetProducer()->GetOwner() != &layers;
      if (!source.IsConstant() && isFromOutside) {
        SetNote(context_, layer, "IsBranchStartLayer", context_.CreateBoolAnnotation());
      }

      SetNote(context_, layer, "BranchId",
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

    // Cut off what a tile has in common with the next one.
    std::vector<Tensor*> parts;
    for (size_t tile = 0; tile < results.size(); ++tile) {
      Tensor* part = builder_.Trim(member, places_[tile], results[tile]);
      if (!part) continue;
      parts.push_back(part);
      if (part == results[tile]) continue;
      Layer& trimming = *part->GetProducer();
      CopyAnnotations(*results[0]->GetProducer(), trimming);
      SetNote(context_, trimming, "BranchId",
              results[tile]->GetProducer()->annotations.Find("BranchId"));
      SetTileIndex(context_, trimming, places_[tile]);
      SetBorderPreferences(context_, trimming);
    }

    // Join neighbours along C, then the results along W, and so on. `parts` is in the order of
    // GetPlaces, so those to join always follow each other.
    for (const size_t axis : {Dimensions::C, Dimensions::W, Dimensions::H, Dimensions::N}) {
      const size_t count =
          llvm::count_if(plan_.kept[axis][member], [](Range range) { return range.size != 0; });
      if (count == 1) continue;
      std::vector<Tensor*> joined;
      for (size_t i = 0; i < parts.size(); i += count) {
        joined.push_back(Concatenate(old, llvm::ArrayRef(parts).slice(i, count), axis));
      }
      parts = std::move(joined);
    }
    return parts.front();
  }

  Tensor* Concatenate(const Layer& old, llvm::ArrayRef<Tensor*> parts, size_t axis) {
    qir::Shape shape = parts[0]->shape;
    shape[axis] = 0;
    for (const Tensor* part : parts) shape[axis] += part->shape[axis];
    qir::GraphBuilder builder(context_, layers, old.origin);
    Layer& layer = *builder.Create<qir::ConcatLayer>(shape, parts, uint32_t(axis));
    CopyAnnotations(old, layer);
    SetNote(context_, layer, "IsBranchJointLayer", context_.CreateBoolAnnotation());
    SetBorderPreferences(context_, layer);
    return layer.GetOutput();
  }

  Context& context_;
  const TiledSuperNode& plan_;
  TileBuilder builder_;
  const std::vector<Grid> places_;
};

}  // namespace

void Graphian::Run(llvm::ArrayRef<TiledSuperNode> plans) {
  Context& context = graph_.GetContext();
  std::vector<const qir::AnnotationValue*> intervals;
  for (const TiledSuperNode& plan : plans) {
    const auto [first, last] = Rebuild(plan);
    if (!first) continue;

    // Note the serial numbers of the first and the last new layer.
    std::array<const qir::AnnotationValue*, 2> ends;
    llvm::transform(std::array{first, last}, ends.begin(), [&](const Layer* layer) {
      return context.CreateAnnotation(AnnotationKind::Int32, layer->GetSerial());
    });
    intervals.push_back(context.CreateAnnotation(ends));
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

std::pair<Layer*, Layer*> Graphian::Rebuild(const TiledSuperNode& plan) {
  Context& context = graph_.GetContext();
  const std::vector<SuperNode::Member>& members = plan.node.members;
  Replacement replacement(graph_.module, tiler_, plan, cutter_);
  replacement.Build(nextBranch_);
  qir::Graph& layers = replacement.layers;
  if (layers.empty()) return {};

  llvm::SmallVector<const Layer*> replaced;
  for (const SuperNode::Member& member : members) replaced.push_back(member.layer);
  if (isSupported_ && !isSupported_(replaced, layers)) return {};
  nextBranch_ += replacement.GetNumTiles();

  // Mark the tensors that enter the branches from outside.
  for (Layer& layer : layers) {
    for (Tensor* input : layer.GetInputTensors()) {
      const Layer* producer = input->GetProducer();
      if (!producer || producer->GetOwner() != &layers) {
        SetMemoryPreference(context, *input, kAtBorder);
      }
    }
  }

  for (const auto& [member, result] : replacement.outputs) {
    members[member].layer->GetOutput()->ReplaceAllUsesWith(result);
  }

  // OutputLayers that stand between the members move behind the new layers, whose results they
  // read.
  Layer& last = *members.back().layer;
  const auto behind = std::next(PositionOf(&last));
  for (auto layer = PositionOf(members.front().layer); &*layer != &last;) {
    Layer& moved = *layer++;
    if (moved.Is<qir::OutputLayer>()) graph_.MoveBefore(behind, graph_, &moved);
  }

  const std::pair interval(&layers.front(), &layers.back());
  graph_.SpliceAll(std::next(PositionOf(&last)), layers);
  for (const SuperNode::Member& member : llvm::reverse(members)) graph_.Erase(member.layer);
  return interval;
}

}  // namespace quiren::compiler::graphite
