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

// EDMA, the copy engine, has two execution groups: one brings tiles to ZUNA, and the other takes
// ZUNA's results away.
constexpr uint32_t kEdmaGroups = 2;

// The highest number of cores that ReadCoreNum accepts. Each core is an execution group, and groups
// have the numbers 1 to 255. But with more than five cores, ISPPass fails later, since
// InsertHSESMPPass has too few semaphores.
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

// Returns the ids of the execution groups of ZUNA 3.0 and of EDMA 3.0, the copy engine. For
// instance, two cores of ZUNA are the groups 1 and 2, and EDMA has the groups 3 and 4. Leaves out a
// target that the compilation may not use.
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

// compiler/graphite/ can cut several parts of a graph into tiles. It lists the first and the last
// layer of each part in the annotation "SupernodeIntervals". Only the part that computes the
// graph's output exchanges tiles with the image processor. Returns the first layer of this part, or
// nullptr if the annotation doesn't list such a part.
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
// for it. EDMA has one group that brings tiles to ZUNA, and one that takes ZUNA's results away.
uint8_t ChooseEdmaGroup(const DirectCouple& couple, const Layer& layer) {
  const std::vector<uint8_t>& groups = couple.groups.at(TargetId::EDMA_3_0);
  const uint8_t inGroup = groups[0], outGroup = groups[1];

  // Layers that convert raw sensor data run in the group that brings tiles to ZUNA.
  if (layer.Is<qir::BayerToRGBLayer>()) return inGroup;

  // If the layer reads a result of ZUNA, it runs in `outGroup`, the execution group that takes
  // ZUNA's results away. Otherwise, if it reads a result of another EDMA layer, it runs in the same
  // group as that layer.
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

// ISPPass rejects a graph if an earlier pass has already chosen a target for a layer in `couple`.
// This function gives each such layer a hint with its target and the execution group 0, which
// stands for no group. Later hints don't replace this one, and ValidateHints fails for the group 0.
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

// Assigns to `target` the layers that it can run and that have no other target yet. `isSupported`
// tells for each layer of the graph whether `target` can run it. Returns false and logs an error if
// there is no execution group for a layer.
bool AssignSupportedLayers(DirectCouple& couple, TargetId::Kind target,
                           const std::vector<bool>& isSupported) {
  size_t position = GetLocation(*couple.begin);  // of the layer in the graph
  for (const Layer& layer : couple.GetInterval()) {
    const bool canRun = isSupported[position++];
    if (!canRun || layer.Is<qir::OutputLayer>()) continue;  // AssignOutputs handles outputs
    const TargetId::Kind currentTarget = couple.hints.GetHintTarget(layer);
    const bool hasTarget = currentTarget != TargetId::UnknownTarget;
    if (hasTarget && currentTarget != target) continue;

    // There must be a group even for a layer that an earlier pass has assigned to `target`.
    const uint8_t group = ChooseGroup(couple, target, layer);
    if (group == 0) return Fail("groupId should be larger than zero.");
    if (!hasTarget) couple.hints.AddHint(layer, {target, group});
  }
  return true;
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
// not, logs the first layer that lacks one of them, and returns false.
bool ValidateHints(const DirectCouple& couple) {
  const auto complain = [](const char* problem, const Layer& layer) {
    std::ostringstream text;
    qir::PrintLayerAttributes(text, layer);
    LogError("{}", problem);
    LogError("{}", text.str());
    return Fail("ValidateExecutionHints failed.");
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

// Sets the number of ZUNA's cores and the execution groups, as the options say. Returns false and
// logs an error if the options give no valid number of cores, or allow neither ZUNA 3.0 nor
// EDMA 3.0.
bool ReadCoresAndGroups(const CompilerOptions& options, DirectCouple& couple) {
  const std::optional<uint32_t> coreNum = ReadCoreNum(options);
  if (!coreNum) return Fail("InitDirectCouplePreference failed");
  couple.coreNum = *coreNum;
  couple.groups = MakeGroups(options, *coreNum);
  if (couple.groups.empty()) return Fail("InitSupportedTargetListOfDirectCouple failed");
  return true;
}

// Finds the layers that take part in direct couple. They reach to the end of the graph. Returns
// false and logs an error if there are none.
bool FindCoupledLayers(DirectCouple& couple) {
  Layer* first = FindIntervalBegin(couple.graph);
  if (!first) {
    LogError("Direct Couple layer interval set failed");
    return Fail("InitializeDirectCoupleInterval failed");
  }
  couple.begin = PositionOf(first);
  return true;
}

}  // namespace

// Prepares the graph for direct couple, in which it exchanges tiles with the image processor (ISP).
bool ISPPass::Run(qir::Graph& graph) {
  DirectCouple couple(graph);
  if (!ReadCoresAndGroups(options_, couple)) return false;
  if (graph.outputs.size() != 1) {
    return Fail("ISPPass supports single output while graph has {} outputs", graph.outputs.size());
  }
  if (std::exchange(hasRun_, true)) {
    LogError("DirectCouple graph was already created");
    return Fail("CreateDirectCoupleGraph failed");
  }

  if (!FindCoupledLayers(couple)) return false;

  // Give each tile an output of its own.
  if (!RewriteOutputPass(couple).Run()) return Fail("RewriteOutputPass failed");

  // Choose a target for each layer, and an execution group, such as a core of ZUNA.
  if (!AssignTargets(couple) || !ValidateHints(couple)) {
    return Fail("AnnotateExecutionHintsPass failed");
  }

  // Let the groups, which run at the same time, wait for each other by hardware semaphores (HSE).
  if (!InsertHSESMPPass(couple).Run()) return Fail("InsertHSESMPPass failed");

  // Annotate each layer with its target and its group.
  WriteHints(couple);
  return true;
}

// Chooses a target for each layer that takes part in direct couple, and one of the target's
// execution groups, such as a core of ZUNA. Stores the choice in `couple.hints`. Returns false and
// logs an error if there is no execution group for a layer.
bool ISPPass::AssignTargets(DirectCouple& couple) const {
  // If an earlier pass has already chosen a target for a layer, the layer keeps it, but gets the
  // execution group 0. ValidateHints will then reject the graph.
  KeepChosenTargets(couple);

  // ZUNA gets all layers that it can run. EDMA, the copy engine, gets those of the rest that it can
  // run.
  NumberLayers(couple.graph);  // AssignSupportedLayers needs the positions
  for (const TargetId::Kind target : {TargetId::ZUNA_3_0, TargetId::EDMA_3_0}) {
    const bool isAvailable = couple.groups.contains(target);
    if (!isAvailable) continue;
    const std::vector<bool> isSupported =
        QuerySupportedLayers(CreateTargetsForKinds({&target, 1}, options_), couple.graph);
    if (!AssignSupportedLayers(couple, target, isSupported)) {
      return Fail("UpdateExecutionHints failed.");
    }
  }

  // Give each output the target and the execution group of the layer that computes it.
  AssignOutputs(couple);
  return true;
}

}  // namespace quiren::compiler
