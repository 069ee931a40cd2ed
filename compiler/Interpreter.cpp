#include "compiler/Interpreter.h"

#include <llvm/ADT/ScopeExit.h>

#include <algorithm>
#include <unordered_set>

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

// Copies layers into an empty graph, in the given order. Operands that none of these layers
// computes become inputs of the graph, except for constants, and `inputs` gets their values.
// Returns the copies. The list is empty if a layer can't be copied, or if an operand has no value.
//
// An operand also becomes a constant if it was computed from constants alone. Some layers need
// that, such as a convolution whose filter is stored in half precision, and converted by a
// CastLayer. When the whole network is compiled, ConstantFoldingPass takes care of it.
std::vector<Layer*> CopyIntoGraph(const Interpreter& interpreter,
                                  llvm::ArrayRef<const Layer*> layers, qir::Graph& graph,
                                  std::vector<const Interpreter::Value*>& inputs) {
  const auto addInput = [&](const Tensor& operand) -> Tensor* {
    const Interpreter::Value* value = interpreter.GetValue(operand);
    if (!value) return nullptr;
    qir::Shape shape = operand.shape;
    shape.SetDimensions(value->dims);
    if (value->isConstant) return graph.GetContext().CreateConstant(shape, value->bytes.data());
    const auto index = static_cast<uint32_t>(inputs.size());
    inputs.push_back(value);
    return graph.AddInput(shape, {index, /*linkId=*/0, /*frontend=*/true});
  };

  // LayerCopier calls findOperand for each operand that isn't constant, and lets the copied layer
  // read the returned tensor instead.
  std::unordered_map<const Tensor*, Tensor*> tensors;  // what copied layers read for each operand
  const auto findOperand = [&](const Tensor& operand) {
    const auto [found, isNew] = tensors.try_emplace(&operand, nullptr);
    if (isNew) found->second = addInput(operand);
    return found->second;
  };
  LayerCopier copier(graph.module);
  std::vector<Layer*> copies;
  for (const Layer* layer : layers) {
    Layer* copy = copier.Copy(*layer, graph, findOperand);
    if (!copy || !FixResultShapes(*copy)) return {};
    copies.push_back(copy);
    for (uint32_t i = 0; i < layer->GetNumOutputs(); ++i) {
      tensors[layer->GetOutput(i)] = copy->GetOutput(i);
    }
  }
  return copies;
}

// Returns all layers of a graph that compute something.
std::vector<const Layer*> ListLayers(const qir::LayerList& graph) {
  std::vector<const Layer*> layers;
  for (const Layer& layer : graph) {
    if (!layer.Is<qir::OutputLayer>()) layers.push_back(&layer);
  }
  return layers;
}

// Makes a tensor an output of the graph. Appends memory for its value to those of earlier outputs.
void AddOutput(qir::Graph& graph, Tensor* tensor, std::vector<Interpreter::Value>& values) {
  const auto index = static_cast<uint32_t>(values.size());
  values.push_back({tensor->shape.dims(), std::vector<uint8_t>(tensor->shape.GetByteSize())});
  graph.AddOutput(tensor, {index, /*linkId=*/0, /*frontend=*/true});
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
  refusals_.clear();
  if (layer.Is<qir::OutputLayer>()) return CompileStatus::kSuccess;
  // Forget the results of an earlier run, in case that this one fails.
  for (const qir::OpResult& result : layer.GetOutputs()) values_.erase(result.GetId());

  // After kInternal, the layers couldn't be copied, or failed while they ran. More layers don't
  // help then.
  const auto isFinal = [](CompileStatus status) {
    return status == CompileStatus::kSuccess || status == CompileStatus::kInternal;
  };

  // Run the layer by itself, or with those that couldn't run before it.
  const CompileStatus status = Run(ListNeededLayers(layer, /*usesValues=*/true), layer,
                                   /*onlyReadResults=*/false, report);
  if (isFinal(status)) return status;

  // The layer can't be compiled like that. Compile it as a part of the network, in which results
  // that nothing reads don't matter. For instance, such a result of an If layer can have another
  // scale than in the graphs that the layer runs.
  CompileStatus statusInNetwork = Run(ListNeededLayers(layer, /*usesValues=*/false), layer,
                                      /*onlyReadResults=*/true, report);

  // Layers that aren't needed can matter, too. For instance, passes merge two reshapes only if no
  // other layer reads the tensor between them, and a target may need that tensor. So finally run
  // the whole network for a layer that can't run with later ones, since it computes an output.
  const bool computesOutput = llvm::any_of(
      layer.GetOutputs(), [](const qir::OpResult& result) { return result.IsGraphOutput(); });
  if (!isFinal(statusInNetwork) && computesOutput) {
    statusInNetwork = Run(ListLayers(*layer.GetOwner()), layer, /*onlyReadResults=*/true, report);
  }
  return statusInNetwork == CompileStatus::kSuccess ? statusInNetwork : status;
}

TargetReport Interpreter::ReportUnsupportedLayers() const {
  TargetReport shortest;
  for (const auto& [context, refusedOptions] : refusals_) {
    shortest = ChooseShorterReport(std::move(shortest), compiler::ReportUnsupportedLayers(
                                                            context->GetModule(), refusedOptions));
  }
  return shortest;
}

// Returns the layers that compute the results of `layer`, in the order of their graph. `layer` is
// the last one. Before it come those that compute its operands, unless `usesValues` is true and the
// operands have values already.
std::vector<const Layer*> Interpreter::ListNeededLayers(const Layer& layer, bool usesValues) const {
  std::vector<const Layer*> needed = {&layer};
  std::unordered_set<const Layer*> producers;  // needed layers that aren't in `needed` yet
  const auto addProducers = [&](const Layer& reader) {
    for (const qir::InputLink& input : reader.GetInputs()) {
      const Layer* producer = input.Get() ? input.Get()->GetProducer() : nullptr;
      const bool isNeeded = producer && !(usesValues && GetValue(*input.Get()));
      if (isNeeded) producers.insert(producer);
    }
  };

  // Go back through the graph, in which each layer comes after those whose results it reads.
  addProducers(layer);
  qir::LayerList::iterator position(&layer);
  while (!producers.empty() && position != layer.GetOwner()->begin()) {
    const Layer& earlier = *--position;
    if (producers.erase(&earlier) == 0) continue;
    needed.push_back(&earlier);
    addProducers(earlier);
  }
  std::ranges::reverse(needed);
  return needed;
}

// Runs layers as one network. Keeps the results of `wanted`, which is one of them, and those of
// other layers that the original network returns. If half precision is allowed but fails, tries
// Float32.
CompileStatus Interpreter::Run(llvm::ArrayRef<const Layer*> layers, const Layer& wanted,
                               bool onlyReadResults, std::ostream& report) {
  const CompileStatus status = RunOnce(layers, wanted, onlyReadResults, report);
  if (!MayTryInFloat32(options, status)) return status;

  options.relaxFp32 = false;
  const auto restore = llvm::make_scope_exit([this] { options.relaxFp32 = true; });
  return RunOnce(layers, wanted, onlyReadResults, report);
}

// Compiles layers as one network and runs it, on the values that the operands have got from
// BindValue or from earlier calls. Keeps the same results as Run.
CompileStatus Interpreter::RunOnce(llvm::ArrayRef<const Layer*> layers, const Layer& wanted,
                                   bool onlyReadResults, std::ostream& report) {
  // Make a network of the layers. If their results have dynamic shapes, these follow from the
  // shapes of the operands, which are known now.
  auto context = std::make_unique<qir::Context>();
  qir::Graph& graph = *context->GetModule().AddGraph();
  std::vector<const Value*> inputs;
  const std::vector<Layer*> copies = CopyIntoGraph(*this, layers, graph, inputs);
  if (copies.empty()) {
    LogError("{} can't run by itself", qir::GetLayerLabel(wanted));
    return CompileStatus::kInternal;
  }
  // Keep the results of `wanted`, and the outputs of the original network. If these weren't
  // outputs here, too, passes could put other layers in place of those that compute them, which no
  // target may be able to run.
  std::vector<const Tensor*> results;
  std::vector<Value> outputs;
  for (size_t i = 0; i < layers.size(); ++i) {
    for (uint32_t j = 0; j < layers[i]->GetNumOutputs(); ++j) {
      const qir::OpResult& result = *layers[i]->GetOutput(j);
      const bool isWanted = layers[i] == &wanted && (!onlyReadResults || !result.uses.empty());
      if (!isWanted && !result.IsGraphOutput()) continue;
      results.push_back(&result);
      AddOutput(graph, copies[i]->GetOutput(j), outputs);
    }
  }

  // Compile the network like any other: without some pass, a target may be unable to run a layer,
  // or compute other numbers. Only the profile lists these passes separately. The runtime mustn't
  // print the profile of the process when it is destroyed, since the process still has more to do.
  qir::PassPipeline pipeline = BuildQirPipeline(this->options);
  pipeline.name = "Interpreter QIR Passes";
  const auto runtime = Runtime::CreateDefault();
  runtime->GetSettings().printsReports = false;
  const CompileStatus status =
      Compile(std::move(pipeline), context->GetModule(), this->options, *runtime, report);
  if (status == CompileStatus::kNoExecPlan) refusals_.push_back({std::move(context), options});
  if (status != CompileStatus::kSuccess) return status;

  // Run the compiled network, and keep the values of its outputs.
  if (!runtime->Prepare()) return CompileStatus::kInternal;
  const bool hasRun =
      RunInference(*runtime, inputs, outputs, this->loopTimeoutMs, this->executionStatus);
  if (!hasRun) return CompileStatus::kInternal;
  for (size_t i = 0; i < results.size(); ++i) {
    outputs[i].isConstant = inputs.empty();
    // The result of another layer keeps its value if it has one: layers may have read it.
    values_.try_emplace(results[i]->GetId(), std::move(outputs[i]));
  }
  return CompileStatus::kSuccess;
}

}  // namespace quiren::compiler
