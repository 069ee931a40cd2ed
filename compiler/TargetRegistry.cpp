#include "compiler/TargetRegistry.h"

#include <algorithm>

#include "common/Log.h"
#include "qir/Graph.h"

namespace quiren {

TargetRegistry& TargetRegistry::Get() {
  // Never destroyed, since other threads may still compile while the process ends.
  static TargetRegistry& registry = *new TargetRegistry;
  return registry;
}

std::unique_ptr<compiler::Target> TargetRegistry::CreateTarget(
    const CompilerOptions& options, compiler::TargetId::Kind kind) const {
  const auto factory = factories_.find(kind);
  return factory == factories_.end() ? nullptr : factory->second(kind, options);
}

namespace compiler {

// Makes one target of each kind, even if a kind is listed twice. A target that can't be made, for
// instance because its driver library is missing, is left out, so that the others can still be
// used.
TargetList CreateTargetsForKinds(std::span<const TargetId::Kind> kinds,
                                 const CompilerOptions& options) {
  TargetList targets;
  for (TargetId::Kind kind : kinds) {
    const auto isOfKind = [kind](const auto& target) { return target->GetKind() == kind; };
    if (std::ranges::any_of(targets, isOfKind)) continue;
    if (auto target = TargetRegistry::Get().CreateTarget(options, kind)) {
      targets.push_back(std::move(target));
    } else {
      LogError("Fail to create target: {}", TargetId::KindName(kind));
    }
  }
  return targets;
}

TargetList CreateTargets(const CompilerOptions& options) {
  std::vector<TargetId::Kind> kinds = {TargetId::QVM};
  kinds.insert(kinds.end(), options.targets.begin(), options.targets.end());
  return CreateTargetsForKinds(kinds, options);
}

std::vector<bool> QuerySupportedLayers(const TargetList& targets, const qir::Graph& graph) {
  std::vector<bool> supported(graph.size());
  for (const auto& target : targets) {
    const std::vector<bool> verdicts = target->GetSupportedOperations(graph);
    std::transform(verdicts.begin(), verdicts.end(), supported.begin(), supported.begin(),
                   std::logical_or<>());
  }
  return supported;
}

std::vector<std::string> QueryUnsupportedReasons(const TargetList& targets,
                                                 const qir::Graph& graph) {
  std::vector<std::string> reasons(graph.size());
  for (const auto& target : targets) {
    const std::vector<std::string> targetReasons = target->GetUnsupportedReasons(graph);
    for (size_t i = 0; i < std::min(reasons.size(), targetReasons.size()); ++i) {
      reasons[i] += targetReasons[i];
    }
  }
  return reasons;
}

}  // namespace compiler
}  // namespace quiren
