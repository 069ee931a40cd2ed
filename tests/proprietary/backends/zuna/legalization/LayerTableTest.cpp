// What every generation makes of every layer: LayerTable.txt shows it at a glance. The numbers must
// stay what they were.

#include "tests/support/ZunaLayers.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using qir::DataType;
using qir::Tensor;
using test::ZunaGraph;

// "4 Load, Concat", in the order in which kinds come first.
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

TEST(Legalize, LayerTable) {
  test::ExpectLayerTable(QUIREN_TEST_DATA "/LayerTable.txt",
                         [](const test::ZunaLayer& layer, DataType type,
                            TargetId::Kind target) -> std::optional<std::string> {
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

// Whatever a caller leaves open until the network runs is rewritten soundly, or refused.
TEST(Legalize, OpenExtentsAndComputedOperands) {
  for (const test::ZunaLayer& row : test::kLayers) {
    for (TargetId::Kind target : {TargetId::ZUNA_1_5, TargetId::ZUNA_2_0}) {
      // First the batch, then each operand that was a constant.
      for (uint32_t open = 0; open < 4; ++open) {
        ZunaGraph graph(DataType::UInt8Asymmetric, target);
        graph.AddOutput(row.add(graph));
        const auto openBatch = [](Tensor& tensor) { tensor.shape[0] = qir::kDynamic; };
        for (qir::Layer& layer : graph.graph) {
          if (open == 0) {
            for (qir::OpResult& result : layer.GetOutputs()) openBatch(result);
          } else if (open < layer.GetNumInputs() && layer.GetInput(open)->IsConstant()) {
            layer.SetInput(open, graph.AddInput(layer.GetInput(open)->shape));
          }
        }
        if (open == 0) openBatch(*graph.graph.inputs[0]);
        if (!llvm::all_of(graph.graph, qir::ValidateLayer)) continue;
        SCOPED_TRACE(graph.Print());
        graph.Legalize();
      }
    }
  }
}

}  // namespace
}  // namespace quiren::zuna
