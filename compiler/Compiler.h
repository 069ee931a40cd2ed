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

// "Compiler QIR Passes": what every network goes through before it is planned. The options must
// outlive the pipeline.
qir::PassPipeline BuildQirPipeline(const CompilerOptions& options);

// How its passes ask what the targets of these options take. The options must outlive the query.
qir::SupportQuery MakeSupportQuery(const CompilerOptions& options);

struct QirPassResult {
  CompileStatus status;
  qir::PassList completed;  // those that provide a result
};
// Checks the network and prepares it.
QirPassResult RunQirPasses(qir::PassPipeline pipeline, qir::Module& module);

// The road of every compilation: prepares the network, plans which target runs what, has each of
// them compile its share, and hands the whole to the runtime, which lends its devices meanwhile.
// What the runtime held before is gone. The report, if there is one, takes what the options ask to
// be shown.
//
// The module is used up: its layers move into graphs of their own.
CompileStatus Compile(qir::Module& module, const CompilerOptions& options, Runtime& runtime,
                      std::ostream* report = nullptr);
// The same for a runtime of its own, which is null when there is no network.
struct Compiled {
  CompileStatus status;
  std::unique_ptr<Runtime> runtime;
};
Compiled Compile(qir::Module& module, const CompilerOptions& options);
// The same, prepared by passes of the caller's.
CompileStatus Compile(qir::PassPipeline pipeline, qir::Module& module,
                      const CompilerOptions& options, Runtime& runtime, std::ostream& report);

// Half precision is no more than a wish: whether to compile once more without it.
inline bool MayTryInFloat32(const CompilerOptions& options, CompileStatus status) {
  return options.RelaxFp32ViaBridging() &&
         (status == CompileStatus::kNoExecPlan || status == CompileStatus::kCreateAdapterGraphs);
}

}  // namespace quiren::compiler
