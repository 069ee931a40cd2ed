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

}  // namespace

Layer* LayerCopier::Copy(const Layer& layer, Graph& graph,
                         llvm::function_ref<Tensor*(const Tensor&)> mapOperand) {
  if (layer.Is<qir::CompositeLayer, qir::UnknownLayer, qir::OutputLayer>()) return nullptr;
  qir::Context& context = module_.context;
  qir::LayerPtr<> copy = Clone(context, layer);

  // The copy still reads tensors of the other module.
  for (qir::InputLink& input : copy->GetInputs()) {
    Tensor* operand = input.Get();
    if (!operand) continue;
    if (const qir::Constant* constant = qir::AsConstant(operand)) {
      operand = context.CreateConstant(constant->shape, constant->data);
    } else {
      operand = operand->IsInvalid() ? context.CreateInvalidTensor() : mapOperand(*operand);
    }
    input.Set(operand);
    if (!operand) return nullptr;
  }

  if (auto* controlFlow = copy->As<qir::ControlFlowBase>()) {
    for (qir::GraphLink* link : {&controlFlow->subgraphs.first, &controlFlow->subgraphs.second}) {
      link->Set(CopyGraph(*link->Get()));
      if (!link->Get()) return nullptr;
    }
  }
  return graph.PushBack(std::move(copy));
}

Graph* LayerCopier::CopyGraph(const Graph& graph) {
  const auto [known, isNew] = graphs_.try_emplace(&graph, nullptr);
  if (!isNew) return known->second;

  Graph* copy = module_.AddGraph();
  std::unordered_map<const Tensor*, Tensor*> tensors;  // the copy of each original
  for (const qir::Input* input : graph.inputs) {
    tensors[input] = copy->AddInput(input->shape, input->link);
  }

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

  for (const qir::OutputLayer* output : graph.outputs) {
    const Tensor* source = output->GetInput(0);
    const qir::Constant* constant = qir::AsConstant(source);
    Tensor* tensor = constant ? module_.context.CreateConstant(constant->shape, constant->data)
                              : findCopy(*source);
    if (!tensor) return nullptr;
    copy->AddOutput(tensor, output->link);
  }
  return graphs_[&graph] = copy;
}

}  // namespace quiren::compiler
