#include "compiler/planner/GraphPartitioner.h"

#include <algorithm>

#include "compiler/Conversion.h"
#include "compiler/planner/PartitionBuilder.h"
#include "compiler/planner/TargetEvaluator.h"
#include "qir/LayerQueries.h"

namespace quiren::compiler {
namespace {

using qir::Graph;
using qir::Tensor;

// Moves the graph's layers, in order, into the subgraphs that are given for them. Each OutputLayer
// is an output of its new graph.
void MoveLayers(Graph& graph, llvm::ArrayRef<Graph*> subgraphOf) {
  for (Graph* subgraph : subgraphOf) subgraph->MoveBefore(subgraph->end(), graph, &graph.front());
  for (qir::OutputLayer* output : graph.outputs) {
    static_cast<Graph*>(output->GetOwner())->outputs.push_back(output);
  }
  graph.outputs.clear();
}

// Returns a new tensor that `graph` can read instead of `tensor`. The new tensor is a constant if
// `tensor` is constant. Otherwise it is a new input of `graph`.
Tensor* AddCopy(Graph& graph, const Tensor& tensor) {
  Tensor* copy;
  if (const qir::Constant* constant = AsConstant(&tensor)) {
    copy = graph.GetContext().CreateConstant(constant->shape, constant->data);
  } else if (tensor.IsInput()) {
    copy = graph.AddInput(tensor.shape, static_cast<const qir::Input&>(tensor).link);
  } else {
    // A layer of another graph computes `tensor`. The runtime passes its value from an output of
    // that graph to this input, because both have the same link.
    copy = graph.AddInput(tensor.shape, qir::IOLink::FromKey(MakeTransitLink(tensor.GetId())));
  }
  copy->annotations = tensor.annotations;
  return copy;
}

// Returns the links by which layers of `graph` read these tensors: results of layers in other
// graphs, inputs of the original graph, and constants with several uses. Other graphs may use the
// same tensors.
std::vector<qir::InputLink*> FindSharedOperands(Graph& graph) {
  std::vector<qir::InputLink*> links;
  for (qir::Layer& layer : graph) {
    for (qir::InputLink& link : layer.GetInputs()) {
      const Tensor* tensor = link.Get();
      if (!tensor) continue;
      const bool isFromOtherGraph =
          tensor->IsOpResult() && tensor->GetProducer()->GetOwner() != &graph;
      const bool isShared = tensor->IsConstant() && !tensor->HasSingleUse();
      if (isFromOtherGraph || isShared || tensor->IsInput()) links.push_back(&link);
    }
  }
  return links;
}

// Gives `graph` an input or a constant of its own for each tensor that FindSharedOperands() finds.
// A backend can then compile `graph` alone. If a layer of another graph computes the original
// tensor, the original tensor is added to `transits`.
void DetachInputs(Graph& graph, std::vector<Tensor*>& transits) {
  std::vector<qir::InputLink*> links = FindSharedOperands(graph);

  // Sort the operands by the id of their tensor, so that all uses of a tensor follow each other and
  // get the same copy. This also gives the new inputs of `graph` the same order in each compilation
  // of a network.
  std::ranges::stable_sort(links, {}, [](const auto* link) { return link->Get()->GetId(); });

  Tensor* original = nullptr;
  Tensor* copy = nullptr;
  for (qir::InputLink* link : links) {
    if (link->Get() != original) {
      original = link->Get();
      copy = AddCopy(graph, *original);
      if (original->IsOpResult()) transits.push_back(original);
    }
    link->Set(copy);
  }
}

// Makes each of the tensors an output of the graph that computes it. AddCopy has made the inputs
// through which other graphs read the tensor. The output gets the same `IOLink` as these inputs. By
// this identifier, the runtime knows which inputs get the output's value.
void AddTransitOutputs(std::vector<Tensor*> transits) {
  std::ranges::sort(transits, {}, &Tensor::GetId);
  transits.erase(std::unique(transits.begin(), transits.end()), transits.end());
  for (Tensor* tensor : transits) {
    auto* graph = static_cast<Graph*>(tensor->GetProducer()->GetOwner());
    graph->AddOutput(tensor, qir::IOLink::FromKey(MakeTransitLink(tensor->GetId())));
  }
}

// Returns the value of the annotation "deviceGroupId" of the layers that have it, or 0 if no layer
// has it, or if they don't agree on a number from 1 to 255.
uint8_t GetDeviceGroup(const Graph& graph) {
  const int64_t group =
      GetConsistentAnnotation(graph, "deviceGroupId", qir::AnnotationKind::Int64).value_or(0);
  return group > 0 && group <= UINT8_MAX ? static_cast<uint8_t>(group) : 0;
}

}  // namespace

// Cuts a graph into steps: chooses a target for each layer, groups layers that one target can run
// in one go, and moves each group into a graph of its own. Returns no steps if that isn't
// possible, for instance because there is a layer that no target can run.
std::vector<ExecutionStep> PartitionGraph(Graph& graph, llvm::ArrayRef<const Target*> targets,
                                          const qir::ExecutionHintMap& hints) {
  const PlannerGraphInfo info(graph, targets);
  const std::vector<const Target*> assignment = AssignTargets(info, hints);
  if (assignment.empty()) return {};
  const Partitioning partitioning = BuildPartitions(info, assignment, hints);

  // Make a graph for each partition.
  std::vector<ExecutionStep> steps;
  for (const Partition& partition : partitioning.partitions) {
    Graph* subgraph = graph.module.AddGraph();
    subgraph->annotations = graph.annotations;
    steps.push_back({partition.order, subgraph, partition.target->GetKind()});
  }

  // Move each layer to the graph of its partition. `partitionOf` has the partition of each layer,
  // in the order of the layers.
  std::vector<Graph*> subgraphByLayer;
  for (uint32_t partition : partitioning.partitionOf) {
    subgraphByLayer.push_back(steps[partition].subgraph);
  }
  MoveLayers(graph, subgraphByLayer);

  // A graph can read a tensor that another one computes. Make it an input of the graph that reads
  // it, and an output of the one that computes it.
  std::vector<Tensor*> transits;  // the tensors that pass from one graph to another
  for (const ExecutionStep& step : steps) DetachInputs(*step.subgraph, transits);
  AddTransitOutputs(std::move(transits));

  for (ExecutionStep& step : steps) step.deviceGroup = GetDeviceGroup(*step.subgraph);
  return steps;
}

}  // namespace quiren::compiler
