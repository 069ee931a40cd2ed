#pragma once

#include <memory>
#include <string>

#include "api/Executor.h"
#include "api/debug/DebugConfig.h"
#include "api/debug/DebugReport.h"
#include "compiler/Interpreter.h"
#include "qir/Context.h"

namespace quiren {

// An execution that shows what every layer computes: it runs the model layer by layer, each on the
// target that the configuration names, and writes a report of each run. The configuration can also
// let the compiled network run as ever; so it does where inputs or outputs aren't converted, since
// only the compiled network knows their form.
class DebugExecutor : public QuirenExecution {
 public:
  // The module of the context is the model. The options are those of the compilation.
  DebugExecutor(Runtime& runtime, const ModelBuilder& model, QoSHints& hints, HmpTimeInfo& times,
                std::unique_ptr<qir::Context> context, CompilerOptions options,
                std::string reportDirectory);

  QuirenResultCode Compute() override;

 private:
  bool CanRunFenced() const override;

  QuirenResultCode RunLayers(DebugReport& report);
  bool BindInputs();
  // On the target of the configuration, or on any other where that can't run it.
  compiler::CompileStatus RunLayer(const qir::Layer& layer, size_t position, std::ostream& plan,
                                   bool& isUnsupported);
  void ReportLayer(const qir::Layer& layer, size_t position, const std::string& plan,
                   bool isUnsupported, DebugReport& report);
  QuirenResultCode CopyOutputs();
  void ReportOutputs(DebugReport& report);

  const std::unique_ptr<qir::Context> context_;
  const qir::Graph& graph_;
  const std::string reportDirectory_;
  compiler::Interpreter interpreter_;
  const DebugConfig config_;
  const bool runsNormally_;
};

}  // namespace quiren
