#include "compiler/Interpreter.h"

#include <llvm/ADT/ScopeExit.h>

#include "common/Log.h"
#include "compiler/Compiler.h"
#include "compiler/LayerCopier.h"
#include "qir/Dump.h"
#include "qir/ShapeDerivation.h"
#include "qir/passes/Passes.h"
#include "runtime/Runtime.h"

namespace quiren::compiler {

using qir::Layer;
using qir::Tensor;

namespace {

// Returns the passes that prepare the network of a single layer. ConstantFoldingPass isn't among
// them, since it uses the interpreter itself.
qir::PassPipeline BuildInterpreterPipeline(const CompilerOptions& options) {
  qir::PassPipeline pipeline{.name = "Interpreter QIR Passes", .passes = {}};
  pipeline.Add<qir::ModuleInfoPass>();
  pipeline.Add<qir::ExtractPlanInfoPass>();
  pipeline.Add<qir::LinearizeGraphPass>();
  if (options.RelaxFp32ViaBridging()) pipeline.Add<qir::ConvertFloat32ToFloat16Pass>();
  if (options.int8ToUInt8) pipeline.Add<qir::ConvertAsymInt8ToAsymUInt8Pass>();
  if (options.optimizationLevel > 0) {
    if (options.deadCodeElimination) pipeline.Add<qir::DeadCodeEliminationPass>();
    pipeline.Add<qir::SimplifyGraphPass>();
    pipeline.Add<qir::MergePadIntoUsersPass>();
    pipeline.Add<qir::LegalizeGraphPass<qir::IdentityLayer>>();
  }
  pipeline.Add<qir::RephraseLayersPass>(MakeSupportQuery(options));
  return pipeline;
}

// Derives the shapes of the results from those of the operands, which are all known. Returns false
// if that isn't possible, for instance because a shape depends on the values of the operands.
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

// Makes each result of the layer an output of the graph. Returns memory for the values of the
// outputs.
std::vector<Interpreter::Value> AddOutputs(qir::Graph& graph, Layer& layer) {
  std::vector<Interpreter::Value> values;
  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    const qir::Shape& shape = layer.GetOutput(i)->shape;
    values.push_back({shape.dims(), std::vector<uint8_t>(shape.GetByteSize())});
    graph.AddOutput(layer.GetOutput(i), {i, /*linkId=*/0, /*frontend=*/true});
  }
  return values;
}

// Runs a compiled layer on `inputs`. The results go to `outputs`, which must have their size
// already. Returns false after a failure. `status` gets the bits of ExecutionStatus for what went
// wrong while the layer ran.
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
  const CompileStatus status = Run(layer, report);
  if (!MayTryInFloat32(options, status)) return status;

  options.relaxFp32 = false;
  const auto restore = llvm::make_scope_exit([this] { options.relaxFp32 = true; });
  return Run(layer, report);
}

// Compiles the layer as a network of its own and runs it, on the values that its operands have got
// from BindValue or from earlier calls. Keeps the values of its results for the next layers.
CompileStatus Interpreter::Run(const Layer& layer, std::ostream& report) {
  // Make a network of the layer alone, whose inputs are the operands that aren't constant.
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  std::vector<const Value*> inputs;

  // Adds an input for an operand, and returns nullptr if the operand has no value. LayerCopier
  // calls this function for each operand that isn't constant, and fails if it returns nullptr.
  const auto addInput = [&](const Tensor& operand) -> Tensor* {
    const Value* value = GetValue(operand);
    if (!value) return nullptr;
    inputs.push_back(value);
    qir::Shape shape = operand.shape;
    shape.SetDimensions(value->dims);
    const auto index = static_cast<uint32_t>(inputs.size() - 1);
    return graph.AddInput(shape, {index, /*linkId=*/0, /*frontend=*/true});
  };
  Layer* copy = LayerCopier(context.GetModule()).Copy(layer, graph, addInput);
  if (!copy || !FixResultShapes(*copy)) {
    LogError("{} can't run by itself", qir::GetLayerLabel(layer));
    return CompileStatus::kInternal;
  }

  std::vector<Value> outputs = AddOutputs(graph, *copy);

  // Compile and run the network. This runtime must not print the profile at its end, since the
  // profile also covers the compilation or the debug run that calls this function and still goes
  // on.
  const auto runtime = Runtime::CreateDefault();
  runtime->GetSettings().printsReports = false;
  const CompileStatus status =
      Compile(BuildInterpreterPipeline(options), context.GetModule(), options, *runtime, report);
  if (status != CompileStatus::kSuccess) return status;
  if (!runtime->Prepare() ||
      !RunInference(*runtime, inputs, outputs, loopTimeoutMs, executionStatus)) {
    return CompileStatus::kInternal;
  }
  for (uint32_t i = 0; i < outputs.size(); ++i) {
    BindValue(*layer.GetOutput(i), std::move(outputs[i]));
  }
  return CompileStatus::kSuccess;
}

}  // namespace quiren::compiler
