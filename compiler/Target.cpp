#include "compiler/Target.h"

#include "common/Log.h"

namespace quiren::compiler {

qir::PassRunResult Target::RunQirPipeline(qir::Graph& graph) const {
  qir::PassPipeline pipeline = BuildQirPipeline();
  qir::PassRunResult result = qir::PassManager::Run(pipeline, graph);
  if (!result.ok) LogError("Fail to run QIR pipeline of {}", GetName());
  return result;
}

}  // namespace quiren::compiler
