#include "compiler/ConstantFoldingPass.h"

#include <deque>
#include <unordered_set>

#include "common/Log.h"
#include "compiler/Interpreter.h"
#include "compiler/TargetRegistry.h"

namespace quiren::compiler {

using qir::Layer;

namespace {

// Returns the options for computing constants: they allow no accelerators, only the CPU.
CompilerOptions MakeInterpreterOptions() {
  CompilerOptions options;
  // The interpreter compiles each layer. That mustn't run ConstantFoldingPass, which would compile
  // the same layer again without end.
  options.optimizationLevel = 1;
  for (const TargetId::Kind kind : {TargetId::TFLITE_CPU, TargetId::NEON}) {
    if (TargetRegistry::Get().IsRegistered(kind)) options.AddTarget(kind);
  }
  return options;
}

// Returns the layers that the QVM or a CPU backend in `options` supports. ConstantFoldingPass only
// lets the interpreter run these layers, since it would take time to try and compile the others.
std::unordered_set<const Layer*> FindSupported(const qir::Graph& graph,
                                               const CompilerOptions& options) {
  std::unordered_set<const Layer*> layers;
  const std::vector<bool> supported = QuerySupportedLayers(CreateTargets(options), graph);
  size_t i = 0;
  for (const Layer& layer : graph) {
    if (supported[i++]) layers.insert(&layer);
  }
  return layers;
}

// Returns whether the layer's results can be computed now, since all its operands are constant.
// Some layers run with the network nevertheless: If and While layers, InitOnceLayers, whose result
// in the first inference differs from later ones, and layers that have no results or dynamic ones.
bool HasConstantResults(const Layer& layer) {
  if (layer.Is<qir::ControlFlowBase, qir::InitOnceLayer>()) return false;
  if (layer.GetNumOutputs() == 0 || layer.HasDynamicOutput()) return false;
  return llvm::all_of(layer.GetInputs(), [](const qir::InputLink& input) {
    const qir::Constant* constant = qir::AsConstant(input.Get());
    return constant && constant->data;
  });
}

// Makes constants of the results that the interpreter has computed for the layer. Returns an empty
// list if that isn't possible, for instance because a result has no value.
std::vector<qir::Constant*> MakeConstants(qir::Context& context, const Interpreter& interpreter,
                                          const Layer& layer) {
  std::vector<qir::Constant*> constants;
  for (const qir::OpResult& result : layer.GetOutputs()) {
    const Interpreter::Value* value = interpreter.GetValue(result);
    if (!value) return {};
    constants.push_back(context.CreateConstant(result.shape, llvm::ArrayRef(value->bytes)));
    if (!constants.back()) return {};
  }
  return constants;
}

}  // namespace

// Replaces layers whose operands are all constant by the constants that they compute, if the CPU
// can compute these now.
bool ConstantFoldingPass::Run(qir::Graph& graph) {
  std::deque<Layer*> worklist;              // layers whose results may be computed now
  std::unordered_set<const Layer*> queued;  // all that were ever in `worklist`, to add none twice
  for (Layer& layer : graph) {
    if (!HasConstantResults(layer)) continue;
    worklist.push_back(&layer);
    queued.insert(&layer);
  }
  if (worklist.empty()) return true;

  // Compute the results of the layers in `worklist`, and let the layers that read them read
  // constants instead. A layer that the CPU can't run stays as it is.
  Interpreter interpreter(MakeInterpreterOptions());
  const auto supported = FindSupported(graph, interpreter.options);
  NullStream nowhere;
  std::vector<Layer*> folded;
  while (!worklist.empty()) {
    Layer* layer = worklist.front();
    worklist.pop_front();
    if (!supported.contains(layer)) continue;
    if (interpreter.Exec(*layer, nowhere) != CompileStatus::kSuccess) continue;
    const auto constants = MakeConstants(graph.GetContext(), interpreter, *layer);
    if (constants.empty()) continue;

    // A layer that reads the results may have only constant operands now, and can be computed, too.
    folded.push_back(layer);
    for (uint32_t i = 0; i < constants.size(); ++i) {
      layer->GetOutput(i)->ReplaceAllUsesWith(constants[i]);
      for (const qir::InputLink& use : constants[i]->uses) {
        if (HasConstantResults(*use.user) && queued.insert(use.user).second) {
          worklist.push_back(use.user);
        }
      }
    }
  }
  for (Layer* layer : folded) graph.Erase(layer);
  return true;
}

}  // namespace quiren::compiler
