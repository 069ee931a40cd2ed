#include "tests/support/LayerChanger.h"
#include "tests/support/ZunaLayers.h"
#include "tests/support/ZunaRun.h"

// Single layers, compiled as networks and run on the accelerator's engine.

namespace quiren::zuna::V3_0 {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using qir::DataType;
using test::ZunaGraph;

constexpr DataType kTypes[] = {DataType::Float16, DataType::UInt8Asymmetric,
                               DataType::Int8Asymmetric, DataType::Int8Symmetric,
                               DataType::Int16Symmetric};

class LayersTest : public ZunaPhoneTest {};

// At each level and on several cores by turns, which may change no byte.
TEST_P(LayersTest, GiveTheNumbersOfTheProcessor) {
  const std::vector<std::string> kSettings[] = {
      {"test", "--opt=0"},      {"test", "--opt=1"},  {"test", "--opt=3"},
      {"test", "--num-zuna=2"}, {"test", "--opt-bw"}, {"test", "--num-zuna=4", "--opt=3"}};
  uint32_t count = 0;
  for (const test::ZunaLayer& layer : test::kLayers) {
    for (const DataType type : kTypes) {
      SCOPED_TRACE(fmt::format("{}, {}", layer.name, type));
      const auto make = [&] {
        auto graph = std::make_unique<ZunaGraph>(type, target);
        qir::Tensor* result = layer.add(*graph);
        if (result) graph->AddOutput(result);
        return result ? std::move(graph) : nullptr;
      };
      const auto graph = make();
      if (!graph || !IsTaken(*graph)) continue;
      const Results results = CompileAndRun(*graph);
      // Some functions of 16-bit numbers go through halves.
      const float unit = type == DataType::Int16Symmetric ? 64 : 1.01f;
      EXPECT_LE(Compare(results), layer.steps * unit);
      const auto& setting = kSettings[count++ % std::size(kSettings)];
      EXPECT_EQ(CompileAndRun(*make(), setting).computed, results.computed) << setting.back();
    }
  }
  EXPECT_GT(count, 350u);
}

// Layers with something about them changed: whatever the compiler gives to the accelerator must run
// there. QUIREN_RANDOM_LAYERS says how many of each.
TEST_P(LayersTest, RunWhenTheyAreTaken) {
  const char* given = std::getenv("QUIREN_RANDOM_LAYERS");
  const uint32_t seeds = given ? std::atoi(given) : 4;
  uint32_t count = 0;
  for (uint32_t i = 0; i < seeds * std::size(test::kLayers); ++i) {
    const test::ZunaLayer& layer = test::kLayers[i % std::size(test::kLayers)];
    test::LayerChanger changer(i);
    ZunaGraph graph(kTypes[changer.Pick(std::size(kTypes))], target);
    qir::Tensor* result = layer.add(graph);
    if (!result) continue;
    graph.AddOutput(result);
    changer.Change(graph);
    if (!graph.graph.Verify() || !IsTaken(graph)) continue;
    ++count;
    if (llvm::any_of(graph.graph, test::IsTooLarge)) continue;
    SCOPED_TRACE(fmt::format("{}: {}\n{}", i, layer.name, graph.Print()));
    // Sums of hundreds of halves come here, too.
    const float unit = graph.type == DataType::Int16Symmetric ? 64 : 1.01f;
    EXPECT_LE(RunAndCompare(graph), 16 * unit);
  }
  EXPECT_GT(count, seeds * std::size(test::kLayers) / 4);
}

INSTANTIATE_TEST_SUITE_P(Generation, LayersTest,
                         testing::Values(std::pair(TargetId::ZUNA_3_0, 3000000)));

}  // namespace
}  // namespace quiren::zuna::V3_0
