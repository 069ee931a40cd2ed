#include <gmock/gmock.h>

#include <numeric>
#include <random>
#include <set>

#include "compiler/planner/PartitionBuilder.h"
#include "qir/GraphBuilder.h"
#include "tests/support/TestTarget.h"

namespace quiren::compiler {
namespace {

// Groups the layers of this test into partitions by the same rules as BuildPartitions, but without
// any tricks for speed: it computes the orders of all partitions anew for each layer. `assignment`
// has the target of each layer.
class PlainBuilder {
 public:
  PlainBuilder(const PlannerGraphInfo& graph, llvm::ArrayRef<const Target*> assignment)
      : graph_(graph), assignment_(assignment), partitionOf(graph.size(), kNone) {
    for (uint32_t layer : graph.order) {
      const std::set<size_t> predecessors = GetPredecessors(layer);
      // An OutputLayer belongs to the partition that computes the output.
      if (graph.layers[layer]->Is<qir::OutputLayer>()) {
        partitionOf[layer] = *predecessors.begin();
        continue;
      }
      // A partition that runs before one that the layer reads from is too early.
      const std::vector<int> orders = GetOrders();
      int lowestOrder = 0;
      for (size_t predecessor : predecessors) {
        lowestOrder = std::max(lowestOrder, orders[predecessor]);
      }

      // The partitions that the layer may join, or else a new one.
      std::vector<size_t> candidates;
      for (size_t i = 0; i < targets.size(); ++i) {
        if (targets[i] == assignment[layer] && orders[i] >= lowestOrder && !HasProposals(i)) {
          candidates.push_back(i);
        }
      }
      if (candidates.empty()) {
        candidates.push_back(targets.size());
        targets.push_back(assignment[layer]);
      }

      // The layer joins the first candidate if it reads from that, else the last candidate that it
      // reads from, else the first one. std::partition, which swaps from both ends, puts it in
      // front.
      std::partition(candidates.begin(), candidates.end(),
                     [&](size_t i) { return predecessors.contains(i); });
      partitionOf[layer] = candidates.front();
    }
  }

  // Returns the order of each partition: 0 if it waits for none, else one more than the highest
  // order of those that it waits for.
  std::vector<int> GetOrders() const {
    std::vector<int> orders(targets.size());
    for (bool changed = true; changed;) {
      changed = false;
      for (uint32_t layer : graph_.order) {
        if (partitionOf[layer] == kNone) continue;
        int& order = orders[partitionOf[layer]];
        for (size_t predecessor : GetPredecessors(layer)) {
          if (predecessor == partitionOf[layer] || order > orders[predecessor]) continue;
          order = orders[predecessor] + 1;
          changed = true;
        }
      }
    }
    return orders;
  }

 private:
  static constexpr size_t kNone = -1;

  // Returns the partitions that the layer reads from.
  std::set<size_t> GetPredecessors(uint32_t layer) const {
    std::set<size_t> predecessors;
    for (uint32_t producer : graph_.producers[layer]) predecessors.insert(partitionOf[producer]);
    return predecessors;
  }
  // Returns whether the partition has a BoxNmsLimitLayer. No layer may join it then, since the size
  // of that layer's results is known only after it has run.
  bool HasProposals(size_t partition) const {
    for (size_t i = 0; i < partitionOf.size(); ++i) {
      if (partitionOf[i] == partition && graph_.layers[i]->Is<qir::BoxNmsLimitLayer>()) return true;
    }
    return false;
  }

  const PlannerGraphInfo& graph_;
  llvm::ArrayRef<const Target*> assignment_;

 public:
  std::vector<const Target*> targets;  // of the partitions
  std::vector<size_t> partitionOf;     // for each layer
};

// A partition has layers that one target runs in one go. BuildPartitions must group the layers of
// random graphs exactly as PlainBuilder does.
TEST(PartitionBuilder, BuildsThePartitionsOfTheDefinitionForRandomGraphs) {
  const CompilerOptions options;
  const test::TestTarget gpu(TargetId::GPU, options);
  const test::TestTarget neon(TargetId::NEON, options);
  const test::TestTarget qvm(TargetId::QVM, options);
  const std::vector<const Target*> targets = {&gpu, &neon, &qvm};
  const qir::Shape shape(qir::DataType::Float32, {4});

  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    qir::Context context;
    qir::Graph& graph = *context.GetModule().AddGraph();
    qir::GraphBuilder builder(graph);
    std::vector<qir::Tensor*> tensors = {graph.AddInput(shape, {0, 0, true})};
    const size_t reach = 1 + random() % 12;  // how many tensors back a layer may read
    const auto pick = [&] {
      return tensors[tensors.size() - 1 - random() % std::min(reach, tensors.size())];
    };

    // Add 60 layers. About one in 20 is a BoxNmsLimitLayer: its partition takes no more layers.
    for (int i = 0; i < 60; ++i) {
      tensors.push_back(
          random() % 20 == 0
              ? builder
                    .Create<qir::BoxNmsLimitLayer>({shape, shape, shape, shape},
                                                   {pick(), pick(), pick()})
                    ->GetOutput()
              : builder.Create<qir::ElementWiseAddLayer>(shape, {pick(), pick()})->GetOutput());
    }
    graph.AddOutput(tensors.back(), {0, 0, true});

    // Each layer gets a random target.
    const PlannerGraphInfo info(graph, targets);
    std::vector<const Target*> assignment;
    for (size_t i = 0; i < info.size(); ++i) assignment.push_back(targets[random() % 3]);

    // Build the partitions in both ways. Every other round has a hint without a group, which
    // mustn't change the partitions.
    const PlainBuilder expected(info, assignment);
    const std::vector<int> orders = expected.GetOrders();
    qir::ExecutionHintMap hints;
    if (round % 2 == 1) hints.AddHint(*info.layers[0], {});
    const Partitioning partitioning = BuildPartitions(info, assignment, hints);
    ASSERT_EQ(partitioning.partitions.size(), orders.size()) << round;

    // BuildPartitions sorts the partitions by their order, so sort those of PlainBuilder, too.
    std::vector<size_t> sorted(orders.size());
    std::iota(sorted.begin(), sorted.end(), 0);
    std::ranges::stable_sort(sorted, {}, [&](size_t i) { return orders[i]; });
    for (size_t i = 0; i < sorted.size(); ++i) {
      ASSERT_EQ(partitioning.partitions[i].order, orders[sorted[i]]) << round;
      ASSERT_EQ(partitioning.partitions[i].target, expected.targets[sorted[i]]) << round;
    }
    for (size_t i = 0; i < info.size(); ++i) {
      ASSERT_EQ(sorted[partitioning.partitionOf[i]], expected.partitionOf[i]) << round;
    }
  }
}

}  // namespace
}  // namespace quiren::compiler
