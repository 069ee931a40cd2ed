#include "compiler/LayerCopier.h"

namespace quiren::compiler {

using qir::Graph;
using qir::Layer;
using qir::Tensor;

namespace {

// Copies a layer like qir::Context::Clone, but also copies custom layers, which that function
// can't.
qir::LayerPtr<> Clone(qir::Context& context, const Layer& source) {
  return qir::Dispatch(source, [&]<typename T>(const T& layer) -> qir::LayerPtr<> {
    if constexpr (std::is_base_of_v<qir::CustomBase, T>) {
      qir::LayerPtr<T> copy =
          context.CreateLayer<T>(layer.GetOutputTypes(), layer.GetInputTensors());
      qir::GetParameters(*copy) = qir::GetParameters(layer);
      copy->origin = layer.origin;
      return copy;
    } else {
      return context.Clone(layer);
    }
  });
}

// Returns a copy of a constant for the module of `context`. Both use the same bytes.
Tensor* CopyConstant(qir::Context& context, const qir::Constant& constant) {
  return context.CreateConstant(constant.shape, constant.data);
}

}  // namespace

// Copies a layer into `graph`, which belongs to another module. The copy reads tensors of that
// module: copies of constants, and what `mapOperand` returns for other operands. Returns nullptr if
// the layer can't be copied, or if `mapOperand` returns nullptr.
Layer* LayerCopier::Copy(const Layer& layer, Graph& graph,
                         llvm::function_ref<Tensor*(const Tensor&)> mapOperand) {
  if (layer.Is<qir::CompositeLayer, qir::UnknownLayer, qir::OutputLayer>()) return nullptr;
  qir::Context& context = module_.context;
  qir::LayerPtr<> copy = Clone(context, layer);

  // The copy still reads the operands of the original, which belong to another module. Replace
  // them: constants by copies, and other tensors by what `mapOperand` returns.
  for (qir::InputLink& input : copy->GetInputs()) {
    Tensor* operand = input.Get();
    if (!operand) continue;
    if (const qir::Constant* constant = qir::AsConstant(operand)) {
      operand = CopyConstant(context, *constant);
    } else if (operand->IsInvalid()) {
      operand = context.CreateInvalidTensor();
    } else {
      operand = mapOperand(*operand);
    }
    input.Set(operand);
    if (!operand) return nullptr;
  }

  // The copy of an If or While layer still refers to the two graphs of the original layer. Let it
  // refer to copies of these graphs.
  if (auto* controlFlow = copy->As<qir::ControlFlowBase>()) {
    for (qir::GraphLink* link : {&controlFlow->subgraphs.first, &controlFlow->subgraphs.second}) {
      link->Set(CopyGraph(*link->Get()));
      if (!link->Get()) return nullptr;
    }
  }
  return graph.PushBack(std::move(copy));
}

// Returns the copy of a graph that an If or While layer runs. Several layers can share a graph, so
// it is copied only once. Returns nullptr if that fails, for instance because one of its layers
// can't be copied.
Graph* LayerCopier::CopyGraph(const Graph& graph) {
  const auto [known, isNew] = graphs_.try_emplace(&graph, nullptr);
  if (!isNew) return known->second;

  // Copy the inputs. `tensors` has the copies of inputs and results, for the layers that read them.
  Graph* copy = module_.AddGraph();
  std::unordered_map<const Tensor*, Tensor*> tensors;  // the copy of each original
  for (const qir::Input* input : graph.inputs) {
    tensors[input] = copy->AddInput(input->shape, input->link);
  }

  // Copy the layers. Where a layer reads an input of the graph or a result of an earlier layer, its
  // copy must read the copy of that tensor. findCopy looks it up in `tensors`.
  const auto findCopy = [&](const Tensor& tensor) {
    const auto found = tensors.find(&tensor);
    return found == tensors.end() ? nullptr : found->second;
  };
  for (const Layer& layer : graph) {
    if (layer.Is<qir::OutputLayer>()) continue;
    const Layer* copied = Copy(layer, *copy, findCopy);
    if (!copied) return nullptr;
    for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
      tensors[layer.GetOutput(i)] = copied->GetOutput(i);
    }
  }

  // Copy the outputs, which can also be constants.
  for (const qir::OutputLayer* output : graph.outputs) {
    const Tensor* source = output->GetInput(0);
    const qir::Constant* constant = qir::AsConstant(source);
    Tensor* tensor = constant ? CopyConstant(module_.context, *constant) : findCopy(*source);
    if (!tensor) return nullptr;
    copy->AddOutput(tensor, output->link);
  }
  return graphs_[&graph] = copy;
}

}  // namespace quiren::compiler
