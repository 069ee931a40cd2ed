#pragma once

#include <memory>
#include <string>

#include "api/Executor.h"
#include "api/debug/DebugConfig.h"
#include "api/debug/DebugReport.h"
#include "compiler/Interpreter.h"
#include "qir/Context.h"

namespace quiren {

// An execution that shows what every layer computes. It runs the model layer by layer, if possible
// each on the target that the DebugConfig names, and writes a DebugReport of each run.
//
// If DebugConfig::runsNormally is true, the compiled network runs as a whole instead. It also does
// if the caller has suppressed the conversion of inputs or outputs: these then have a layout that
// only the compiled network knows.
class DebugExecutor : public QuirenExecution {
 public:
  // `context` has the model's graphs. The model was compiled with `options`, but their targets
  // aren't used. For `reportDirectory` see DebugReport, and for the other arguments Executor.
  DebugExecutor(Runtime& runtime, const ModelBuilder& model, QoSHints& hints, HmpTimeInfo& times,
                std::unique_ptr<qir::Context> context, CompilerOptions options,
                std::string reportDirectory);

  QuirenResultCode Compute() override;

 private:
  bool CanRunFenced() const override;

  QuirenResultCode RunLayers(DebugReport& report);
  // Gives the caller's inputs to the interpreter.
  bool BindInputs();

  // How a layer was run.
  struct LayerRun {
    compiler::CompileStatus status;
    std::string plan;   // the compiler's text that says which target has run the layer
    bool usedFallback;  // whether the layer's targets couldn't run it, so others were tried
  };
  // Runs a layer, if possible on the target that the configuration names for it.
  LayerRun RunLayer(const qir::Layer& layer, size_t position);
  void ReportLayer(const qir::Layer& layer, size_t position, const LayerRun& run,
                   DebugReport& report);

  // Copies the outputs from the interpreter into the caller's buffers.
  QuirenResultCode CopyOutputs();
  void ReportOutputs(DebugReport& report);

  const std::unique_ptr<qir::Context> context_;
  const qir::Graph& graph_;
  const std::string reportDirectory_;
  compiler::Interpreter interpreter_;  // runs single layers and keeps their results
  const DebugConfig config_;
  const bool runsNormally_;
};

}  // namespace quiren
