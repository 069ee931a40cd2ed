#include "api/debug/DebugExecutor.h"

#include <fmt/ostream.h>
#include <llvm/ADT/ScopeExit.h>

#include <algorithm>
#include <sstream>

#include "api/InterfaceFrame.h"
#include "api/TargetSelection.h"
#include "qir/Dump.h"
#include "qir/passes/Passes.h"
#include "runtime/Runtime.h"

namespace quiren {
namespace {

using compiler::CompileStatus;
using qir::Layer;

// Returns the options for compiling single layers of the network, which was compiled with
// `options`.
CompilerOptions PrepareOptions(qir::Module& network, CompilerOptions options) {
  // If the tensors of the network have to stay Float32, those of a single layer must, too.
  qir::ModuleInfoPass info;
  info.Run(network);
  options.keepsFloat32 = info.ForbidsFloat16();

  SetTargets(options, /*debugTargets=*/{});
  options.showExecPlan = true;   // the report needs the plan, which says where each layer runs
  options.graphBridging = true;  // allows conversions between targets
  return options;
}

// Returns the name of the target that runs a layer: "NEON", if the layer comes from operation 3 and
// the compiler's text `plans` has
//
//   ├ Target: NEON
//   └ Subgraph:
//     ├ ReLULayer<3>{RELU}
std::string FindTargetName(std::string_view plans, const Layer& layer) {
  constexpr std::string_view kBeginOfPlan = "===Graph[0]", kBegin = "Target: ";
  // There can be several plans, for instance first one for half precision and then one for Float32.
  // The last one has been carried out.
  std::string_view plan = plans.substr(std::min(plans.rfind(kBeginOfPlan), plans.size()));

  // The plan can also list conversions and other layers, with targets of their own. So find the
  // number of the layer's operation, and then the last target that is listed before it. A layer
  // that only reads constants isn't listed: the compiler has computed it, and the last target
  // copies the result.
  const size_t layerNumber = plan.find(fmt::format("<{}>", layer.origin->operation));
  const size_t found = plan.rfind(kBegin, layerNumber);
  if (found == plan.npos) return {};
  plan.remove_prefix(found + kBegin.size());
  return std::string(plan.substr(0, plan.find('\n')));
}

// Returns whether a layer that can't be compiled by itself may still run together with a later
// layer, which reads one of its results. A result that the network returns doesn't count: it must
// be computed in the same form then, too.
bool MayRunLater(const Layer& layer, CompileStatus status) {
  const auto isOnlyReadByLayers = [](const qir::OpResult& result) {
    return !result.uses.empty() && !result.IsGraphOutput();
  };
  return status != CompileStatus::kInternal && llvm::any_of(layer.GetOutputs(), isOnlyReadByLayers);
}

// Returns the number of a layer as the report has it.
std::string GetLabel(size_t position) { return fmt::format("{:05}", position); }

}  // namespace

// Creates an execution that shows what every layer computes. A configuration file in the report
// directory can say where each layer should run.
DebugExecutor::DebugExecutor(Runtime& runtime, const ModelBuilder& model, QoSHints& hints,
                             HmpTimeInfo& times, std::unique_ptr<qir::Context> context,
                             CompilerOptions options, std::string reportDirectory)
    : QuirenExecution(runtime, model, hints, times),
      context_(std::move(context)),
      graph_(*context_->GetModule().GetMainGraph()),
      reportDirectory_(std::move(reportDirectory)),
      interpreter_(PrepareOptions(context_->GetModule(), std::move(options))),
      config_(DebugConfig::Load(reportDirectory_)),
      runsNormally_(config_.runsNormally || runtime.GetSettings().suppressInputConversion ||
                    runtime.GetSettings().suppressOutputConversion) {
  LogInfo("Create DebugExecutor");
  if (runsNormally_ && !config_.runsNormally) {
    LogWarning("Without conversion of inputs and outputs the network runs as a whole");
  }
  if (!IsDebugging(kDebugExecution)) return;
  LogInfo("DebugExecutor reserve {} layers", config_.layers.size());
  for (const auto& [position, layerName, target] : config_.layers) {
    LogInfo("From Config id: {}, layer: {}, target: {}", position, layerName, target);
  }
}

bool DebugExecutor::CanRunFenced() const {
  LogInfo("[DebugExecutor] Not support fence execution, fallback!");
  return false;
}

// Runs the network on the caller's buffers and writes a report. Unless `runsNormally_` is true,
// compiles and runs each layer by itself, and the report has the results of all layers. If it is
// true, the network runs as a whole, as it does without debugging, and the report only has its
// outputs.
QuirenResultCode DebugExecutor::Compute() {
  LogInfo("StartCompute()");
  const auto release = llvm::make_scope_exit([this] { ReleaseMemory(); });
  DebugReport report(reportDirectory_, config_);
  const QuirenResultCode result = runsNormally_ ? QuirenExecution::Compute() : RunLayers(report);
  if (result != QUIREN_NO_ERROR) {
    LogError("[DebugExecutor] StartCompute fail: {}", int{result});
    return result;
  }
  if (IsDebugging(kDebugExecution)) LogInfo("[DebugExecutor] Inference completed");
  ReportOutputs(report);
  // This text only means that there was no error. It doesn't say that `runsNormally_` is true.
  LogInfo("Completed run normally");
  return QUIREN_NO_ERROR;
}

// Compiles and runs the layers of the network one after another, and reports on each.
QuirenResultCode DebugExecutor::RunLayers(DebugReport& report) {
  const CpuAccess access = FlushDmaBuffers();
  if (!BindInputs()) return QUIREN_OP_FAILED;
  if (IsDebugging(kDebugExecution)) LogInfo("DebugExecutor run with {} layers", graph_.size());
  interpreter_.loopTimeoutMs = GetLoopTimeoutMs();

  // Run one layer after the other. `interpreter_` keeps their results for the layers that read
  // them.
  size_t position = 0;  // of the layer in the graph, without the OutputLayers
  for (const Layer& layer : graph_) {
    if (layer.Is<qir::OutputLayer>()) continue;

    // RunLayer can try several ways, and some layers only run together with a later one. So what
    // went wrong on the way is an error only if the layer has finally failed.
    HeldErrors errors;
    const LayerRun run = RunLayer(layer, position);
    const bool hasFailed = run.status != CompileStatus::kSuccess && !MayRunLater(layer, run.status);
    for (const std::string& text : errors.Release()) {
      hasFailed ? LogError("{}", text) : LogInfo("{}", text);
    }
    if (hasFailed) {
      const std::string reason = fmt::to_string(fmt::streamed(run.status));
      // `reason` is what `interpreter_.Exec` returned in RunLayer. The log text means this call.
      LogInfo("mInterpreter->Exec() with error code: {}", reason);
      LogError("Layer {} failed: {}", position, qir::GetLayerLabel(layer));
      const std::string reasons = interpreter_.ReportUnsupportedLayers().text;
      if (!reasons.empty()) LogError("{}", reasons);
      report.AddFailure(GetLabel(position), layer.GetKindName(), reason);
      return StatusToResultCode(interpreter_.executionStatus);
    }
    ReportLayer(layer, position, run, report);
    ++position;
  }
  return CopyOutputs();
}

// Copies the caller's inputs into the interpreter, which runs single layers and keeps their
// results.
bool DebugExecutor::BindInputs() {
  for (uint32_t i = 0; i < graph_.inputs.size(); ++i) {
    const std::optional<BoundMemory> memory = GetInputMemory(i);
    if (!memory) {
      LogError("Input {} was never set", i);
      return false;
    }

    // The caller can set an input to have no value. That is allowed if no layer reads it.
    const qir::Input& input = *graph_.inputs[i];
    const bool hasValue = memory->bytes.data() != nullptr;
    if (!hasValue) {
      if (input.uses.empty()) continue;
      LogError("Input {} has no value, and the network reads it", i);
      return false;
    }

    // The interpreter keeps values of its own, so copy the bytes. If there are fewer than the shape
    // needs, the rest stays 0.
    qir::BasicShape shape = input.shape;
    if (shape.IsDynamic()) shape.SetDimensions(memory->dims);
    compiler::Interpreter::Value value{shape.dims(), {}};
    value.bytes.resize(shape.GetByteSize64().value_or(0));
    const size_t copiedBytes = std::min(memory->bytes.size(), value.bytes.size());
    std::copy_n(memory->bytes.begin(), copiedBytes, value.bytes.begin());
    if (IsDebugging(kDebugExecution)) LogInfo("SetInput[{}]: {}", i, FormatBytes(value.bytes));
    interpreter_.BindValue(input, std::move(value));
  }
  return true;
}

// Runs one layer, if possible on the target that the configuration names for it.
DebugExecutor::LayerRun DebugExecutor::RunLayer(const Layer& layer, size_t position) {
  if (IsDebugging(kDebugExecution)) LogInfo("Idx:{} Name: {}", position, layer.GetKindName());

  // The interpreter keeps its targets from one layer to the next. So they stay as they are for a
  // layer that the configuration doesn't list.
  const bool isListed = position < config_.layers.size();
  if (isListed) {
    const std::string& target = config_.layers[position].target;
    if (IsDebugging(kDebugExecution)) {
      LogInfo("DebugExecutor run {} with {}", layer.GetKindName(), target);
    }
    SetTargets(interpreter_.options, target);
  }

  std::ostringstream plan;
  CompileStatus status = interpreter_.Exec(layer, plan);

  // If the interpreter's targets can't run the layer, replace them by the default targets. Later
  // layers also use these, until the configuration names a target again. But if the default targets
  // can't run the layer, either, they are no better for later layers.
  const bool isUnsupported = status == CompileStatus::kNoExecPlan;
  if (isUnsupported) {
    const auto targets = interpreter_.options.targets;
    LogWarning("User seleceted target is not supported, use default target.");
    SetTargets(interpreter_.options, "zuna,vpu,gpu,neon");
    status = interpreter_.Exec(layer, plan);
    if (status != CompileStatus::kSuccess) interpreter_.options.targets = targets;
  }
  return {.status = status, .plan = plan.str(), .usedFallback = isUnsupported};
}

// Adds a row to the report for a layer, and writes the layer's results to files. If the layer only
// runs together with later ones, it has no results, and the row says so.
void DebugExecutor::ReportLayer(const Layer& layer, size_t position, const LayerRun& run,
                                DebugReport& report) {
  if (IsDebugging(kDebugExecution)) LogInfo("{}", run.plan);
  const bool hasRun = run.status == CompileStatus::kSuccess;
  const DebugReport::Row row{.label = GetLabel(position),
                             .layerName = layer.GetKindName(),
                             .target = hasRun ? FindTargetName(run.plan, layer) : "",
                             .isFallbackTarget = hasRun && run.usedFallback};
  report.BeginRow(row);
  if (!hasRun) report.AddRemark("runs together with a later layer");

  // AddResult writes a result to a file of its own, and links to it from the row. The interpreter
  // can lack the value of a result that nothing reads.
  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    const auto* value = interpreter_.GetValue(*layer.GetOutput(i));
    if (value) report.AddResult(row, i, value->bytes);
  }

  // Also list the layer in the report's config.json, by which a developer can repeat the run.
  report.AddLayerConfig(position, row.layerName, row.target);
}

// Copies the network's outputs from the interpreter into the caller's buffers.
QuirenResultCode DebugExecutor::CopyOutputs() {
  for (uint32_t i = 0; i < graph_.outputs.size(); ++i) {
    if (!IsOutputSet(i)) continue;  // the caller doesn't want it
    const std::optional<BoundMemory> memory = GetOutputMemory(i);
    if (!memory) return QUIREN_OP_FAILED;  // the CPU can't access the buffer
    const auto* value = interpreter_.GetValue(*graph_.outputs[i]->GetInput(0));
    if (!value) {
      LogError("Error: No value in output: {}", i);
      return QUIREN_OP_FAILED;
    }
    if (memory->bytes.size() < value->bytes.size()) {
      LogError("Output {} of {} bytes was given {}", i, value->bytes.size(), memory->bytes.size());
      return QUIREN_OUTPUT_INSUFFICIENT_SIZE;
    }
    std::ranges::copy(value->bytes, memory->bytes.begin());
    SetOutputDimensions(i, value->dims);
  }
  return QUIREN_NO_ERROR;
}

// Adds the network's outputs to the report, as if each were the result of one more layer.
void DebugExecutor::ReportOutputs(DebugReport& report) {
  for (uint32_t i = 0; i < graph_.outputs.size(); ++i) {
    const std::optional<BoundMemory> memory = GetOutputMemory(i);
    if (!memory) continue;
    // The outputs have numbers from 10000 on, so that they come after the layers.
    const DebugReport::Row row{fmt::format("1{:04}", i), "OutputLayer", /*target=*/"N/A"};
    report.BeginRow(row);
    report.AddResult(row, /*index=*/0, memory->bytes);
    report.AddLayerConfig(i, row.layerName, row.target);
    if (IsDebugging(kDebugExecution)) LogInfo("GetOutput[{}]: {}", i, FormatBytes(memory->bytes));
  }
}

}  // namespace quiren
