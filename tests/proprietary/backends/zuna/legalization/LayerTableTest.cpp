// What every generation of ZUNA makes of every kind of layer: LayerTable.txt shows it at a glance.

#include "tests/support/ZunaLayers.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using qir::DataType;
using qir::Tensor;
using test::ZunaGraph;

// Returns the kinds of the graph's layers with their number, such as "4 Load, Concat", in the order
// in which they first appear.
std::string Summarise(const qir::Graph& graph) {
  std::vector<std::pair<std::string, int>> kinds;
  for (const qir::Layer& layer : graph) {
    if (layer.Is<qir::OutputLayer>()) continue;
    std::string kind = layer.GetKindName();
    kind = kind.substr(0, kind.find("Layer"));
    auto known = llvm::find_if(kinds, [&](const auto& entry) { return entry.first == kind; });
    if (known == kinds.end()) known = kinds.insert(known, {kind, 0});
    ++known->second;
  }
  std::string text;
  for (const auto& [kind, count] : kinds) {
    text += (text.empty() ? "" : ", ") + (count > 1 ? std::to_string(count) + " " : "") + kind;
  }
  return text;
}

// Replaces each example of a layer by layers that ZUNA can run. These must be the ones that
// LayerTable.txt lists, and compute the same numbers.
TEST(Legalize, GivesTheLayersOfTheTable) {
  test::ExpectLayerTable(QUIREN_TEST_DATA "/LayerTable.txt",
                         [](const test::ZunaLayer& layer, DataType type,
                            TargetId::Kind target) -> std::optional<std::string> {
                           // Two graphs with the same layer: `trial` shows whether it is refused.
                           // If not, `graph` is computed before and after the rewrite.
                           ZunaGraph trial(type, target), graph(type, target);
                           Tensor* result = layer.add(graph);
                           if (!result) return std::nullopt;
                           graph.AddOutput(result);
                           trial.AddOutput(layer.add(trial));
                           if (!trial.Legalize()) return "refused";
                           graph.LegalizeAndCompare(layer.steps);
                           return Summarise(graph.graph);
                         });
}

// A caller can leave the batch dynamic until the network runs, and can compute operands that are
// constants in most networks. Such layers are rewritten to valid ones, or refused.
TEST(Legalize, DynamicBatchesAndComputedOperandsGiveValidLayers) {
  for (const test::ZunaLayer& row : test::kLayers) {
    for (TargetId::Kind target : {TargetId::ZUNA_1_5, TargetId::ZUNA_2_0}) {
      // The change 0 makes the batch dynamic. The changes 1 to 3 replace the operand at this
      // position by an input of the graph, if it is a constant.
      for (uint32_t change = 0; change < 4; ++change) {
        ZunaGraph graph(DataType::UInt8Asymmetric, target);
        graph.AddOutput(row.add(graph));
        const auto makeBatchDynamic = [](Tensor& tensor) { tensor.shape[0] = qir::kDynamic; };
        for (qir::Layer& layer : graph.graph) {
          if (change == 0) {
            for (qir::OpResult& result : layer.GetOutputs()) makeBatchDynamic(result);
          } else if (change < layer.GetNumInputs() && layer.GetInput(change)->IsConstant()) {
            layer.SetInput(change, graph.AddInput(layer.GetInput(change)->shape));
          }
        }
        if (change == 0) makeBatchDynamic(*graph.graph.inputs[0]);
        // Some kinds of layers don't allow the change.
        if (!llvm::all_of(graph.graph, qir::ValidateLayer)) continue;

        // Legalize itself expects the new layers to be valid. It may return false: the layer is
        // then refused.
        SCOPED_TRACE(graph.Print());
        graph.Legalize();
      }
    }
  }
}

}  // namespace
}  // namespace quiren::zuna
