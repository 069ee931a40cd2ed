#include "qir/passes/Pass.h"

#include "common/Log.h"
#include "common/Profiler.h"
#include "qir/Graph.h"

namespace quiren::qir {
namespace {

// Runs the passes of a pipeline one after another, by calling `run` for each, and stops at the
// first one that fails. A pass is normally destroyed once it has succeeded. But if later passes may
// read its result, its ProvidesResult() returns true, and the pass is kept in `result.completed`.
template <typename F>
PassRunResult RunPipeline(PassPipeline& pipeline, F&& run) {
  PassRunResult result;
  if (pipeline.verbose) LogInfo("------ {} ------", pipeline.name);
  for (std::unique_ptr<Pass>& pass : pipeline.passes) {
    const std::string_view name = pass->name;
    if (pipeline.verbose) LogInfo("{}", name);
    const util::ScopedTimer timer = util::Profiler::StartTimer({name, name, pipeline.name});

    // The pass can read what earlier ones have found out, but only while it runs.
    pass->completedPasses = result.completed;
    result.ok = run(*pass);
    pass->completedPasses = {};

    if (!result.ok) {
      LogError("Fail to run {}", name);
      break;
    }
    if (pass->ProvidesResult()) result.completed.push_back(std::move(pass));
    pass.reset();
  }
  return result;
}

}  // namespace

bool Pass::RunOnModule(Module& module) {
  for (const auto& graph : module.graphs) {
    if (!Run(*graph)) return false;
  }
  return true;
}

bool ModulePass::Run(Graph&) {
  LogFatal("Using ModulePass in Graph pipeline is invalid: {}", name);
}

void PassPipeline::Add(std::unique_ptr<Pass> pass, std::string_view passName) {
  pass->name = passName;
  passes.push_back(std::move(pass));
}

PassRunResult PassManager::Run(PassPipeline& pipeline, Graph& graph) {
  return RunPipeline(pipeline, [&](Pass& pass) { return pass.Run(graph); });
}

PassRunResult PassManager::Run(PassPipeline& pipeline, Module& module) {
  return RunPipeline(pipeline, [&](Pass& pass) { return pass.RunOnModule(module); });
}

}  // namespace quiren::qir
