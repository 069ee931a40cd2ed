#include "compiler/directcouple/ISPPass.h"

#include <cstdlib>

#include "common/Log.h"
#include "common/Split.h"
#include "compiler/TargetRegistry.h"
#include "compiler/directcouple/InsertHSESMPPass.h"
#include "compiler/directcouple/RewriteOutputPass.h"
#include "qir/Dump.h"
#include "qir/LayerQueries.h"

namespace quiren::compiler {

using qir::Layer;

namespace {

// EDMA brings tiles in with its first execution group, and takes results out with its second.
constexpr uint32_t kEdmaGroups = 2;

// Every core is a group, and groups have the numbers 1 to 255.
constexpr long kMaxCores = 255 - kEdmaGroups;

// Returns the number of cores in the option "direct-couple", which is "isp:smp:2" for two. Returns
// std::nullopt and logs an error if the option has another form or the number isn't allowed.
std::optional<uint32_t> ReadCoreNum(const CompilerOptions& options) {
  const auto modes = ParseDirectCoupleModes(options);
  const auto isp = modes.find(DirectCoupleMode::kIsp);
  if (isp == modes.end()) {
    LogError("Isp direct couple user option was not specified.");
    return std::nullopt;
  }

  const std::vector<std::string> parts = util::Split(isp->second, ":");
  if (parts[0] != "smp") {
    LogError("Encounter undefined ISP Direct Couple preference");
    return std::nullopt;
  }
  if (parts.size() < 2) {
    LogError("Lack of SMPCore in SMP mode.");
    return std::nullopt;
  }

  const long cores = std::strtol(parts[1].c_str(), nullptr, 10);
  if (cores < 2) {
    LogError("SMP core number should be at least two.");
    return std::nullopt;
  }
  if (cores > kMaxCores) {
    LogError("SMP core number should be at most {}.", kMaxCores);
    return std::nullopt;
  }
  return cores;
}

// Returns the numbers of the execution groups of ZUNA 3.0 and of EDMA 3.0, the copy engine. Leaves
// out a target that the compilation may not use.
std::map<TargetId::Kind, std::vector<uint8_t>> MakeGroups(const CompilerOptions& options,
                                                          uint32_t coreNum) {
  std::map<TargetId::Kind, std::vector<uint8_t>> groups;
  uint8_t nextGroup = 1;
  for (const auto& [kind, count] :
       {std::pair(TargetId::ZUNA_3_0, coreNum), std::pair(TargetId::EDMA_3_0, kEdmaGroups)}) {
    if (!llvm::is_contained(options.targets, kind)) continue;
    for (uint32_t i = 0; i < count; ++i) groups[kind].push_back(nextGroup++);
  }
  return groups;
}

// Returns whether the layer computes an output of the graph. The output may still be converted to
// raw sensor data (Bayer) after the layer.
bool ComputesOutput(const Layer& layer) {
  return layer.HasSingleOutput() &&
         llvm::any_of(layer.GetOutput()->uses, [](const qir::InputLink& use) {
           return use.user->Is<qir::RGBToBayerLayer, qir::OutputLayer>();
         });
}

// Returns the first layer of the part that exchanges tiles with the image processor.
// compiler/graphite/ can cut several parts of a graph into tiles, and lists the first and the last
// layer of each in the annotation "SupernodeIntervals". The part that computes the graph's output
// is chosen. Returns nullptr if there is none.
Layer* FindIntervalBegin(qir::Graph& graph) {
  const auto* intervals = graph.annotations.Find("SupernodeIntervals");
  if (!intervals) return nullptr;
  for (const qir::AnnotationValue* interval : intervals->elements) {
    if (!interval || interval->elements.size() != 2) continue;
    const int64_t firstSerial = interval->elements[0]->integer;
    const int64_t lastSerial = interval->elements[1]->integer;
    const Layer* last = graph.FindLayer(lastSerial);
    if (last && ComputesOutput(*last)) return graph.FindLayer(firstSerial);
  }
  return nullptr;
}

// Returns the execution group of EDMA, the copy engine, that runs the layer, or 0 if there is none
// for it. EDMA has one group that brings tiles in, and one that takes them out.
uint8_t ChooseEdmaGroup(const DirectCouple& couple, const Layer& layer) {
  const std::vector<uint8_t>& groups = couple.groups.at(TargetId::EDMA_3_0);
  const uint8_t inGroup = groups[0], outGroup = groups[1];

  // Layers that read raw sensor data bring tiles in.
  if (layer.Is<qir::BayerToRGBLayer>()) return inGroup;

  // Layers that read results of ZUNA take tiles out. Any other layer stays in the group of its
  // producer.
  uint8_t producerGroup = 0;
  for (const qir::InputLink& input : layer.GetInputs()) {
    const Layer* producer = input.Get() ? input.Get()->GetProducer() : nullptr;
    if (!producer) continue;
    const TargetId::Kind source = couple.hints.GetHintTarget(*producer);
    if (source == TargetId::ZUNA_3_0) return outGroup;
    if (source == TargetId::EDMA_3_0) producerGroup = couple.hints.GetHintGroup(*producer);
  }
  return producerGroup;
}

// Returns the execution group that runs the layer on `target`, or 0 if there is none for it. A
// group is a core of ZUNA or a direction of EDMA, the copy engine. Groups run at the same time.
uint8_t ChooseGroup(const DirectCouple& couple, TargetId::Kind target, const Layer& layer) {
  const std::optional<TileIndex> tile = GetTileIndex(layer);
  if (!tile || tile->row < 0) return 0;
  if (target != TargetId::ZUNA_3_0) return ChooseEdmaGroup(couple, layer);

  // The cores of ZUNA take turns with the rows of tiles.
  return couple.groups.at(target)[tile->row % couple.coreNum];
}

// Gives each layer a hint with the target that earlier passes have chosen for it, if any. These
// layers get the group 0, which stands for none. If there are any, ValidateHints rejects the graph
// afterwards.
void KeepChosenTargets(DirectCouple& couple) {
  for (const Layer& layer : couple.GetInterval()) {
    const qir::LayerPlanInfo info = GetLayerPlanInfo(layer);
    if (info.target == TargetId::UnknownTarget) continue;
    if (info.groupId > 0) {
      LogWarning("ISPPass overwrites groupId to zero during initialization");
    }
    couple.hints.AddHint(layer, {info.target, 0});
  }
}

// Gives each output the target and the execution group of the layer that computes it.
void AssignOutputs(DirectCouple& couple) {
  for (const qir::OutputLayer* output : couple.graph.outputs) {
    const Layer* producer = output->GetInput(0)->GetProducer();
    if (!producer) continue;
    couple.hints.AddHint(
        *output, {couple.hints.GetHintTarget(*producer), couple.hints.GetHintGroup(*producer)});
  }
}

// Checks that every layer that takes part in direct couple has a target and an execution group. If
// not, logs the first layer that lacks one of them.
bool ValidateHints(const DirectCouple& couple) {
  const auto complain = [](const char* problem, const Layer& layer) {
    std::ostringstream text;
    qir::PrintLayerAttributes(text, layer);
    LogError("{}", problem);
    return Fail("{}", text.str());
  };
  for (const Layer& layer : couple.GetInterval()) {
    if (couple.hints.GetHintTarget(layer) == TargetId::UnknownTarget) {
      return complain("Encounter layer has UnknownTarget :", layer);
    }
    if (couple.hints.GetHintGroup(layer) == 0) {
      return complain("Encounter layer has group 0 : ", layer);
    }
  }
  return true;
}

// Annotates each layer with its target and its execution group, for the planner and the backends.
void WriteHints(const DirectCouple& couple) {
  using enum qir::AnnotationKind;
  for (Layer& layer : couple.GetInterval()) {
    const auto annotate = [&](const char* name, qir::AnnotationKind kind, int64_t value) {
      SetAnnotation(couple.context, layer, name, couple.context.CreateAnnotation(kind, value));
    };
    annotate("executionPlan", Target, couple.hints.GetHintTarget(layer));
    annotate("groupId", Int64, couple.hints.GetHintGroup(layer));
  }
}

}  // namespace

// Prepares the graph for direct couple, in which it exchanges tiles with the image processor (ISP).
// Most failures log several lines, from the innermost reason to the name of the failed part.
bool ISPPass::Run(qir::Graph& graph) {
  // Read the options, and check that the graph can be coupled.
  const std::optional<uint32_t> coreNum = ReadCoreNum(options_);
  if (!coreNum) return Fail("InitDirectCouplePreference failed");

  DirectCouple couple(graph);
  couple.coreNum = *coreNum;
  couple.groups = MakeGroups(options_, *coreNum);
  if (couple.groups.empty()) return Fail("InitSupportedTargetListOfDirectCouple failed");
  if (graph.outputs.size() != 1) {
    return Fail("ISPPass supports single output while graph has {} outputs", graph.outputs.size());
  }
  if (std::exchange(hasRun_, true)) {
    LogError("DirectCouple graph was already created");
    return Fail("CreateDirectCoupleGraph failed");
  }

  // Find the layers that take part. They reach to the end of the graph.
  Layer* first = FindIntervalBegin(graph);
  if (!first) {
    LogError("Direct Couple layer interval set failed");
    return Fail("InitializeDirectCoupleInterval failed");
  }
  couple.begin = PositionOf(first);

  // Give each tile an output of its own, then each layer a target and an execution group, and make
  // the groups wait for each other.
  if (!RewriteOutputPass(couple).Run()) return Fail("RewriteOutputPass failed");
  if (!AssignTargets(couple)) {
    LogError("UpdateExecutionHints failed.");
    return Fail("AnnotateExecutionHintsPass failed");
  }
  if (!ValidateHints(couple)) {
    LogError("ValidateExecutionHints failed.");
    return Fail("AnnotateExecutionHintsPass failed");
  }
  if (!InsertHSESMPPass(couple).Run()) return Fail("InsertHSESMPPass failed");
  WriteHints(couple);
  return true;
}

// Chooses a target and an execution group for each layer that takes part in direct couple. AddHint
// never changes a hint that a layer already has.
bool ISPPass::AssignTargets(DirectCouple& couple) const {
  KeepChosenTargets(couple);

  // ZUNA gets the layers that it can run, and EDMA those of the rest that it can run.
  const std::vector<Layer*> layers = NumberLayers(couple.graph);
  for (const TargetId::Kind kind : {TargetId::ZUNA_3_0, TargetId::EDMA_3_0}) {
    if (!couple.groups.contains(kind)) continue;
    const std::vector<bool> supported =
        QuerySupportedLayers(CreateTargetsForKinds({&kind, 1}, options_), couple.graph);
    for (size_t i = GetLocation(*couple.begin); i < layers.size(); ++i) {
      const Layer& layer = *layers[i];
      const TargetId::Kind hinted = couple.hints.GetHintTarget(layer);
      const bool hasOtherTarget = hinted != TargetId::UnknownTarget && hinted != kind;
      if (layer.Is<qir::OutputLayer>() || !supported[i] || hasOtherTarget) continue;
      const uint8_t group = ChooseGroup(couple, kind, layer);
      if (group == 0) return Fail("groupId should be larger than zero.");
      couple.hints.AddHint(layer, {kind, group});
    }
  }

  AssignOutputs(couple);
  return true;
}

}  // namespace quiren::compiler
