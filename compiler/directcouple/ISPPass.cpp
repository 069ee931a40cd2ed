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

// Returns the numbers of the execution groups of each target that the compilation may use.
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

// Whether the layer computes an output of the graph, possibly before its conversion to raw sensor
// data.
bool ComputesOutput(const Layer& layer) {
  return layer.HasSingleOutput() &&
         llvm::any_of(layer.GetOutput()->uses, [](const qir::InputLink& use) {
           return use.user->Is<qir::RGBToBayerLayer, qir::OutputLayer>();
         });
}

// Returns the first layer of the part that is to be coupled. compiler/graphite/ can cut several
// parts of a graph into tiles, and notes the first and the last layer of each. The part with the
// graph's output is coupled. Returns nullptr if there is none.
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

// Returns the execution group that runs the layer on `target`, or 0 if there is none for it.
uint8_t ChooseGroup(const DirectCouple& couple, TargetId::Kind target, const Layer& layer) {
  const std::vector<uint8_t>& groups = couple.groups.at(target);
  const std::optional<TileIndex> tile = GetTileIndex(layer);
  if (!tile || tile->row < 0) return 0;
  if (target == TargetId::ZUNA_3_0) return groups[tile->row % couple.coreNum];

  // EDMA: what reads raw sensor data brings tiles in, what reads results of ZUNA takes them out,
  // and any other layer stays in the group of its producer.
  const uint8_t inGroup = groups[0], outGroup = groups[1];
  if (layer.Is<qir::BayerToRGBLayer>()) return inGroup;
  uint8_t group = 0;
  for (const qir::InputLink& input : layer.GetInputs()) {
    const Layer* producer = input.Get() ? input.Get()->GetProducer() : nullptr;
    if (!producer) continue;
    const TargetId::Kind source = couple.hints.GetHintTarget(*producer);
    if (source == TargetId::ZUNA_3_0) return outGroup;
    if (source == TargetId::EDMA_3_0) group = couple.hints.GetHintGroup(*producer);
  }
  return group;
}

// Checks that every layer of the interval has a target and an execution group.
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

// Notes the target and the execution group on each layer, for the planner and the backends.
void WriteHints(const DirectCouple& couple) {
  using enum qir::AnnotationKind;
  for (Layer& layer : couple.GetInterval()) {
    const auto note = [&](const char* name, qir::AnnotationKind kind, int64_t value) {
      SetNote(couple.context, layer, name, couple.context.CreateAnnotation(kind, value));
    };
    note("executionPlan", Target, couple.hints.GetHintTarget(layer));
    note("groupId", Int64, couple.hints.GetHintGroup(layer));
  }
}

}  // namespace

bool ISPPass::Run(qir::Graph& graph) {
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

  Layer* first = FindIntervalBegin(graph);
  if (!first) {
    LogError("Direct Couple layer interval set failed");
    return Fail("InitializeDirectCoupleInterval failed");
  }
  couple.begin = PositionOf(first);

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

bool ISPPass::AssignTargets(DirectCouple& couple) const {
  // Where earlier passes have noted a target, keep it.
  for (const Layer& layer : couple.GetInterval()) {
    const qir::LayerPlanInfo info = GetLayerPlanInfo(layer);
    if (info.target == TargetId::UnknownTarget) continue;
    if (info.group[0] > 0) {
      LogWarning("ISPPass overwrites groupId to zero during initialization");
    }
    couple.hints.AddHint(layer, {info.target, 0});
  }

  // ZUNA gets the layers that it can run, EDMA the rest.
  const std::vector<Layer*> layers = NumberLayers(couple.graph);
  for (const TargetId::Kind kind : {TargetId::ZUNA_3_0, TargetId::EDMA_3_0}) {
    if (!couple.groups.contains(kind)) continue;
    const std::vector<bool> supported =
        QuerySupportedLayers(CreateTargetsForKinds({&kind, 1}, options_), couple.graph);
    for (size_t i = GetLocation(*couple.begin); i < layers.size(); ++i) {
      const Layer& layer = *layers[i];
      const TargetId::Kind hinted = couple.hints.GetHintTarget(layer);
      if (layer.Is<qir::OutputLayer>() || !supported[i]) continue;
      if (hinted != TargetId::UnknownTarget && hinted != kind) continue;
      const uint8_t group = ChooseGroup(couple, kind, layer);
      if (group == 0) return Fail("groupId should be larger than zero.");
      couple.hints.AddHint(layer, {kind, group});
    }
  }

  // An output belongs to the layer that computes it.
  for (const qir::OutputLayer* output : couple.graph.outputs) {
    const Layer* producer = output->GetInput(0)->GetProducer();
    if (!producer) continue;
    couple.hints.AddHint(
        *output, {couple.hints.GetHintTarget(*producer), couple.hints.GetHintGroup(*producer)});
  }
  return true;
}

}  // namespace quiren::compiler
