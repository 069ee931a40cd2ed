#include "compiler/ExecutionPlan.h"

#include "qir/Dump.h"

namespace quiren::compiler {
namespace {

// The name that is printed for each kind of tensor, in the order of qir::Tensor::Kind.
constexpr const char* kTensorKinds[] = {"Auxiliary", "Input",    "Invalid",
                                        "OpResult",  "Constant", "Variable"};

}  // namespace

// Prints the target of a step and a line for each of its layers.
std::ostream& operator<<(std::ostream& os, const ExecutionStep& step) {
  os << "ExecutionStep\n"
     << " ├ StepId: " << step.stepId << "\n"
     << " ├ Target: " << TargetId::KindName(step.target) << "\n"
     << " └ Subgraph:\n";
  for (const qir::Layer& layer : *step.subgraph) {
    if (const auto* output = layer.As<qir::OutputLayer>()) {
      os << "   └ Output: " << kTensorKinds[static_cast<int>(output->GetInput(0)->GetKind())]
         << (output->link.IsFrontend() ? " (external)\n" : " (internal)\n");
    } else {
      os << "   ├ " << qir::GetLayerLabel(layer) << "\n";
    }
  }
  return os;
}

std::ostream& operator<<(std::ostream& os, const ExecutionPlan& plan) {
  for (size_t graph = 0; graph < plan.steps.size(); ++graph) {
    const std::vector<ExecutionStep>& steps = plan.steps[graph];
    os << "===Graph[" << graph << "] has " << steps.size() << " Execution Step(s)===\n";
    for (size_t i = 0; i < steps.size(); ++i) {
      os << "Graph[" << graph << "] Step[" << i << "]\n" << steps[i] << "\n";
    }
    os << "===End of Graph[" << graph << "]===\n";
  }
  return os;
}

}  // namespace quiren::compiler
