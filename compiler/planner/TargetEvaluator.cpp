#include "compiler/planner/TargetEvaluator.h"

#include <algorithm>

#include "qir/LayerVisitor.h"

namespace quiren::compiler {
namespace {

using Assignment = std::vector<const Target*>;

// Kinds of accelerators, from the most to the least preferred.
enum class DeviceFamily { kZuna, kKipu, kVpu, kEdma, kGpu, kNeon, kTfliteCpu, kImg, kKolvex, kQvm };

// Returns the kind of accelerator for which a target compiles. All versions of an accelerator, such
// as ZUNA 1.5 and ZUNA 3.0, are of the same kind.
DeviceFamily GetDeviceFamily(const Target* target) {
  switch (target->GetKind()) {
    case TargetId::ZUNA_1_0:
    case TargetId::ZUNA_1_5:
    case TargetId::ZUNA_1_7:
    case TargetId::ZUNA_2_0:
    case TargetId::ZUNA_2_1:
    case TargetId::ZUNA_3_0:
      return DeviceFamily::kZuna;
    case TargetId::KIPU:
      return DeviceFamily::kKipu;
    case TargetId::VPU:
    case TargetId::VPU_FPU:
      return DeviceFamily::kVpu;
    case TargetId::EDMA_2_0:
    case TargetId::EDMA_3_0:
      return DeviceFamily::kEdma;
    case TargetId::GPU:
      return DeviceFamily::kGpu;
    case TargetId::NEON:
      return DeviceFamily::kNeon;
    case TargetId::TFLITE_CPU:
      return DeviceFamily::kTfliteCpu;
    case TargetId::IMG:
      return DeviceFamily::kImg;
    case TargetId::KOLVEX_1_0:
    case TargetId::KOLVEX_2_0:
      return DeviceFamily::kKolvex;
    case TargetId::QVM:
    case TargetId::UnknownTarget:
      break;
  }
  return DeviceFamily::kQvm;
}

auto FindTarget(Candidates& candidates, TargetId::Kind kind) {
  return std::ranges::find(candidates, kind, &Target::GetKind);
}

// If there is a candidate of this kind, removes all others.
void Prefer(Candidates& candidates, TargetId::Kind kind) {
  const auto target = FindTarget(candidates, kind);
  if (target != candidates.end()) candidates = {*target};
}

// Chooses a target for each layer when there are no hints. Producers are visited before the layers
// that read from them. The candidates are the targets that can run a layer. Each visit sorts them
// or removes some, and then the first one is chosen.
class PriorityBasedTargetEvaluator : public qir::LayerVisitor {
 public:
  explicit PriorityBasedTargetEvaluator(const PlannerGraphInfo& graph)
      : graph_(graph), assignment_(graph.size()) {}

  Assignment Evaluate() {
    for (uint32_t layer : graph_.order) {
      position_ = layer;
      candidates_ = graph_.GetCandidates(layer);
      Visit(*graph_.layers[layer]);
      assignment_[layer] = candidates_.empty() ? nullptr : candidates_.front();
    }
    return std::move(assignment_);
  }

  void VisitLayer(const qir::Layer& layer) override {
    RankCandidates(layer);
    if (layer.HasSingleOutput()) ApplyProducerAffinity();
  }
  // A convolution or a fully connected layer goes to the best target, even if its operands must be
  // copied there. Most other layers stay where their operands are computed.
  void VisitConvolutionBase(const qir::ConvolutionBase& layer) override { RankCandidates(layer); }
  void VisitSliceFamilyBase(const qir::SliceFamilyBase& layer) override {
    RankCandidates(layer);
    if (!layer.GetOutput()->HasSingleUse()) ApplyProducerAffinity();
  }
  void VisitSpaceToDepthLayer(const qir::SpaceToDepthLayer& layer) override {
    if (layer.GetInput(0)->IsInput()) Prefer(candidates_, TargetId::EDMA_3_0);
    VisitLayer(layer);
  }
  // Prefers the CPU for a softmax whose result is an output of the graph and isn't read otherwise.
  void VisitSoftMaxLayer(const qir::SoftMaxLayer& layer) override {
    if (layer.GetOutput()->HasSingleUse()) {
      const auto* output = layer.GetOutput()->uses.begin()->user->As<qir::OutputLayer>();
      if (output && output->link.IsFrontend()) Prefer(candidates_, TargetId::NEON);
    }
    VisitLayer(layer);
  }

 private:
  void RankCandidates(const qir::Layer& layer) {
    std::ranges::stable_sort(candidates_, {}, GetDeviceFamily);

    // The CPU is preferred to the GPU for layers that don't compute floats.
    const auto isFloat = [](const qir::Tensor& result) { return qir::IsFloat(result.shape.type); };
    if (std::ranges::any_of(layer.GetOutputs(), isFloat)) return;
    const auto gpu = FindTarget(candidates_, TargetId::GPU);
    const auto neon = FindTarget(candidates_, TargetId::NEON);
    if (gpu != candidates_.end() && neon != candidates_.end()) std::swap(*gpu, *neon);
  }

  // Keeps the layer on the target of its producers, if all of them are on the same one, and this is
  // a candidate for the layer.
  void ApplyProducerAffinity() {
    const auto& producers = graph_.producers[position_];
    if (producers.empty()) return;
    const Target* target = assignment_[producers.front()];
    const auto isElsewhere = [&](uint32_t layer) { return assignment_[layer] != target; };
    if (std::ranges::any_of(producers, isElsewhere)) return;
    if (std::ranges::count(candidates_, target) != 0) candidates_ = {target};
  }

  const PlannerGraphInfo& graph_;
  Assignment assignment_;
  Candidates candidates_;  // for the layer that is visited
  uint32_t position_ = 0;  // of that layer
};

// Chooses the target of each layer's hint, or else its first candidate.
Assignment FollowHints(const PlannerGraphInfo& graph, const qir::ExecutionHintMap& hints) {
  Assignment assignment(graph.size());
  for (uint32_t layer : graph.order) {
    Candidates candidates = graph.GetCandidates(layer);
    Prefer(candidates, hints.GetHintTarget(*graph.layers[layer]));
    if (!candidates.empty()) assignment[layer] = candidates.front();
  }
  return assignment;
}

}  // namespace

bool IsPreferred(const Target& target, const Target& other) {
  return GetDeviceFamily(&target) < GetDeviceFamily(&other);
}

// Returns the target of each layer, or an empty list if there is a layer that no target can run, or
// an output that no layer computes. The targets follow from hints, which the caller or earlier
// passes may have given, or from a ranking if there are no hints at all.
Assignment AssignTargets(const PlannerGraphInfo& graph, const qir::ExecutionHintMap& hints) {
  Assignment assignment =
      hints.empty() ? PriorityBasedTargetEvaluator(graph).Evaluate() : FollowHints(graph, hints);
  for (uint32_t i = 0; i < graph.size(); ++i) {
    // An OutputLayer computes nothing, so it belongs to the layer whose result it reads. There must
    // be one: an input of the graph, or a constant, can't be an output as it is.
    if (graph.layers[i]->Is<qir::OutputLayer>()) {
      assignment[i] = graph.producers[i].empty() ? nullptr : assignment[graph.producers[i].front()];
    }
    if (!assignment[i]) return {};
  }
  return assignment;
}

}  // namespace quiren::compiler
