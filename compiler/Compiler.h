#pragma once

#include <memory>
#include <ostream>

#include "compiler/CompileStatus.h"
#include "compiler/CompilerOptions.h"
#include "qir/Graph.h"
#include "qir/passes/Pass.h"
#include "qir/passes/SupportQuery.h"

namespace quiren {
class Runtime;
}

namespace quiren::compiler {

// Returns the passes that normally prepare a network before targets are chosen for its layers. The
// options must outlive the pipeline.
qir::PassPipeline BuildQirPipeline(const CompilerOptions& options);

// Returns the function by which passes ask whether they may replace layers by new ones. Targets
// must be able to run the new layers. No work may move to a worse target, such as from an
// accelerator to the CPU, unless there is a replaced layer that no target can run. The options must
// outlive the function.
qir::SupportQuery MakeSupportQuery(const CompilerOptions& options);

struct QirPassResult {
  CompileStatus status;
  qir::PassList completed;  // the passes that provide a result
};
// Checks that the network is valid, and runs the passes.
QirPassResult RunQirPasses(qir::PassPipeline pipeline, qir::Module& module);

// Compiles a network: prepares it, decides which target runs which layers, lets each target compile
// its share, and gives the compiled network to `runtime`. The network that `runtime` had before is
// lost, even if the compilation fails. What the options ask to be shown, such as the execution
// plan, goes to `report`.
//
// Once the targets are chosen, the module can't be used any more, since its layers have moved into
// the graphs of the steps. After kNoExecPlan, the main graph normally still has its layers.
CompileStatus Compile(qir::Module& module, const CompilerOptions& options, Runtime& runtime,
                      std::ostream* report = nullptr);

// How a compilation ended, and the runtime that can run the network.
struct Compiled {
  CompileStatus status;
  std::unique_ptr<Runtime> runtime;  // nullptr unless `status` is kSuccess
};
// Creates a runtime, and compiles a network for it.
Compiled Compile(qir::Module& module, const CompilerOptions& options);
// Compiles a network, but prepares it with `pipeline` instead of the passes of BuildQirPipeline.
CompileStatus Compile(qir::PassPipeline pipeline, qir::Module& module,
                      const CompilerOptions& options, Runtime& runtime, std::ostream& report);

// Returns whether a compilation that ended with `status` should be repeated without `relaxFp32`.
// That option allows 16-bit floats but doesn't demand them, and some layers run only with 32-bit
// floats.
inline bool MayTryInFloat32(const CompilerOptions& options, CompileStatus status) {
  return options.RelaxFp32ViaBridging() &&
         (status == CompileStatus::kNoExecPlan || status == CompileStatus::kCreateAdapterGraphs);
}

}  // namespace quiren::compiler
