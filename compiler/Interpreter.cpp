#include "compiler/Interpreter.h"

#include <llvm/ADT/ScopeExit.h>

#include "common/Log.h"
#include "compiler/Compiler.h"
#include "compiler/LayerCopier.h"
#include "qir/Dump.h"
#include "qir/ShapeDerivation.h"
#include "runtime/Runtime.h"

namespace quiren::compiler {

using qir::Layer;
using qir::Tensor;

namespace {

// Derives dynamic shapes of the results from the shapes of the operands, which are all known.
// Returns false if that isn't possible, for instance because a shape depends on the values of the
// operands.
bool FixResultShapes(Layer& layer) {
  const auto isDynamic = [](const qir::OpResult& result) { return result.shape.IsDynamic(); };
  if (llvm::none_of(layer.GetOutputs(), isDynamic)) return true;
  const auto results = qir::DeriveOutputShapes(layer);
  if (!results || results->size() != layer.GetNumOutputs()) return false;
  for (uint32_t i = 0; i < results->size(); ++i) {
    layer.GetOutput(i)->shape.SetDimensions((*results)[i]);
  }
  return llvm::none_of(layer.GetOutputs(), isDynamic);
}

// Copies a layer into an empty graph. Its operands become inputs of the graph, except for
// constants, and `inputs` gets their values. Returns nullptr if the layer can't be copied, or if an
// operand has no value.
//
// If `readsConstants` is true, an operand also becomes a constant if it was computed from constants
// alone. Some layers need that, such as a convolution whose filter is stored in half precision, and
// converted by a CastLayer. When the whole network is compiled, ConstantFoldingPass takes care of
// it.
Layer* CopyIntoGraph(const Interpreter& interpreter, const Layer& layer, bool readsConstants,
                     qir::Graph& graph, std::vector<const Interpreter::Value*>& inputs) {
  // Adds an input to `graph` for an operand of `layer`. Returns the input, or nullptr if the
  // operand has no value. LayerCopier calls this for each operand that isn't constant, and lets the
  // copied layer read the input instead.
  const auto addInput = [&](const Tensor& operand) -> Tensor* {
    const Interpreter::Value* value = interpreter.GetValue(operand);
    if (!value) return nullptr;
    qir::Shape shape = operand.shape;
    shape.SetDimensions(value->dims);
    if (value->isConstant && readsConstants) {
      return graph.GetContext().CreateConstant(shape, value->bytes.data());
    }
    const auto index = static_cast<uint32_t>(inputs.size());
    inputs.push_back(value);
    return graph.AddInput(shape, {index, /*linkId=*/0, /*frontend=*/true});
  };
  return LayerCopier(graph.module).Copy(layer, graph, addInput);
}

// Returns the indexes of the results whose values are kept: all results, but for an If or While
// layer only those that something reads. The others can have another scale than in the graphs that
// the layer runs. That is only valid as long as nothing reads them, not even an output.
std::vector<uint32_t> ListKeptResults(const Layer& layer) {
  std::vector<uint32_t> kept;
  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    const bool isRead = !layer.GetOutput(i)->uses.empty();
    if (isRead || !layer.Is<qir::ControlFlowBase>()) kept.push_back(i);
  }
  return kept;
}

// Makes the listed results of the layer outputs of the graph. Returns memory for their values.
std::vector<Interpreter::Value> AddOutputs(qir::Graph& graph, Layer& layer,
                                           llvm::ArrayRef<uint32_t> results) {
  std::vector<Interpreter::Value> values;
  for (const uint32_t result : results) {
    const qir::Shape& shape = layer.GetOutput(result)->shape;
    const auto index = static_cast<uint32_t>(values.size());
    values.push_back({shape.dims(), std::vector<uint8_t>(shape.GetByteSize())});
    graph.AddOutput(layer.GetOutput(result), {index, /*linkId=*/0, /*frontend=*/true});
  }
  return values;
}

// Runs a compiled layer on `inputs`. The results go to `outputs`, which must have their size
// already. Returns false after a failure. `status` then gets the bit of ExecutionStatus that tells
// why, if there is one for the reason.
bool RunInference(Runtime& runtime, llvm::ArrayRef<const Interpreter::Value*> inputs,
                  std::vector<Interpreter::Value>& outputs, uint32_t loopTimeoutMs,
                  uint32_t& status) {
  bool isBound = true;
  for (size_t i = 0; i < inputs.size(); ++i) {
    isBound &= runtime.SetInferenceInput(i, inputs[i]->bytes.data(), inputs[i]->bytes.size());
  }
  for (size_t i = 0; i < outputs.size(); ++i) {
    isBound &= runtime.SetInferenceOutput(i, outputs[i].bytes.data(), outputs[i].bytes.size());
  }
  if (isBound) return runtime.Inference(/*timeoutMs=*/0, loopTimeoutMs, &status);
  runtime.DiscardFrame();  // with the memory that has been bound
  return false;
}

}  // namespace

Interpreter::Interpreter(CompilerOptions compilerOptions) : options(std::move(compilerOptions)) {}

const Interpreter::Value* Interpreter::GetValue(const Tensor& tensor) const {
  const auto found = values_.find(tensor.GetId());
  return found == values_.end() ? nullptr : &found->second;
}

CompileStatus Interpreter::Exec(const Layer& layer, std::ostream& report) {
  executionStatus = 0;
  if (layer.Is<qir::OutputLayer>()) return CompileStatus::kSuccess;
  const CompileStatus status = RunInAnyPrecision(layer, /*readsConstants=*/true, report);

  // Some layers can't run if an operand is constant, such as a TopKLayer on the VPU.
  const auto isComputedConstant = [&](const Tensor* operand) {
    const Value* value = operand ? GetValue(*operand) : nullptr;
    return value && value->isConstant;
  };
  const bool mayReadInputs = llvm::any_of(layer.GetInputTensors(), isComputedConstant);
  if (status != CompileStatus::kNoExecPlan || !mayReadInputs) return status;
  return RunInAnyPrecision(layer, /*readsConstants=*/false, report);
}

CompileStatus Interpreter::RunInAnyPrecision(const Layer& layer, bool readsConstants,
                                             std::ostream& report) {
  const CompileStatus status = Run(layer, readsConstants, report);
  if (!MayTryInFloat32(options, status)) return status;

  options.relaxFp32 = false;
  const auto restore = llvm::make_scope_exit([this] { options.relaxFp32 = true; });
  return Run(layer, readsConstants, report);
}

// Compiles the layer as a network of its own and runs it, on the values that its operands have got
// from BindValue or from earlier calls. Keeps the values of its results for the next layers.
CompileStatus Interpreter::Run(const Layer& layer, bool readsConstants, std::ostream& report) {
  // Make a network of the layer alone. If its results have dynamic shapes, these follow from the
  // shapes of the operands, which are known now.
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  std::vector<const Value*> inputs;
  Layer* copy = CopyIntoGraph(*this, layer, readsConstants, graph, inputs);
  if (!copy || !FixResultShapes(*copy)) {
    LogError("{} can't run by itself", qir::GetLayerLabel(layer));
    return CompileStatus::kInternal;
  }
  const std::vector<uint32_t> keptResults = ListKeptResults(layer);
  std::vector<Value> outputs = AddOutputs(graph, *copy, keptResults);

  // Compile the network like any other: without some pass, a target may be unable to run a layer,
  // or compute other numbers. Only the profile lists these passes separately. The runtime mustn't
  // print the profile of the process when it is destroyed, since the process still has more to do.
  qir::PassPipeline pipeline = BuildQirPipeline(this->options);
  pipeline.name = "Interpreter QIR Passes";
  const auto runtime = Runtime::CreateDefault();
  runtime->GetSettings().printsReports = false;
  const CompileStatus status =
      Compile(std::move(pipeline), context.GetModule(), this->options, *runtime, report);
  if (status != CompileStatus::kSuccess) return status;

  // Run the compiled network, and keep the values of its outputs.
  if (!runtime->Prepare()) return CompileStatus::kInternal;
  const bool hasRun =
      RunInference(*runtime, inputs, outputs, this->loopTimeoutMs, this->executionStatus);
  if (!hasRun) return CompileStatus::kInternal;
  const bool isConstant =
      llvm::all_of(inputs, [](const Value* input) { return input->isConstant; });
  for (uint32_t i = 0; i < outputs.size(); ++i) {
    outputs[i].isConstant = isConstant;
    BindValue(*layer.GetOutput(keptResults[i]), std::move(outputs[i]));
  }
  return CompileStatus::kSuccess;
}

}  // namespace quiren::compiler
