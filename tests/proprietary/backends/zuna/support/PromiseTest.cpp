// The support checker promises the compiler that ZUNA runs a layer. Each layer that it accepts must
// be rewritten to layers that the accelerator has, and keep its numbers. On ZUNA 1.5 to 2.1 there
// must be commands for them that can be encoded, on ZUNA 3.0 flows.

#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "proprietary/backends/zuna/v1/encoding/CommandEncoder.h"
#include "proprietary/backends/zuna/v1/tiling/TilingApi.h"
#include "tests/support/LayerChanger.h"
#include "tests/support/PlannedCommands.h"
#include "tests/support/ZunaConversion.h"
#include "tests/support/ZunaSupport.h"

namespace quiren::zuna::V1_X {
namespace {

using compiler::TargetId;
using qir::DataType;

// Returns whether all layers become commands of ZUNA 1.5 to 2.1. Reshapes and DepthToSpace layers
// may have no tiles here: they can need a layout of their tensors that only a pass chooses.
bool CanEncode(test::ZunaGraph& graph) {
  ci::CommandInfoList commands(graph.target);
  for (qir::Layer& layer : graph.graph) {
    if (!ci::LowerLayer(layer, commands)) return false;
  }
  if (const auto* commandWithoutTiles = test::PlanCommands(commands, graph.options)) {
    return commandWithoutTiles->layer->Is<qir::ReshapeLayer, qir::DepthToSpaceLayer>();
  }
  PackedFilters filters;
  std::vector<zuna1::CommandRecord> records(commands.size());
  return filters.Pack(graph.context, commands) && EncodeCommands(commands, filters, records);
}

class PromiseTest : public testing::TestWithParam<test::ZunaGeneration> {};

// Changes something at random about each layer of `kLayers`, such as an extent. If the support
// checker accepts the result, the compiler must be able to run it, and compute the same numbers.
// The environment variable QUIREN_RANDOM_LAYERS says how many variants of each layer to test.
TEST_P(PromiseTest, AcceptedLayersRunAndKeepTheirNumbers) {
  const TargetId::Kind target = GetParam().target;
  const char* given = std::getenv("QUIREN_RANDOM_LAYERS");
  const uint32_t layersOfKind = given ? std::atoi(given) : 2;
  uint32_t valid = 0, accepted = 0;
  for (uint32_t i = 0; i < layersOfKind * std::size(test::kLayers); ++i) {
    const test::ZunaLayer& row = test::kLayers[i % std::size(test::kLayers)];
    test::LayerChanger changer(/*seed=*/i);

    // Make a graph of one layer, and change it.
    constexpr DataType kTypes[] = {DataType::Float16, DataType::UInt8Asymmetric,
                                   DataType::Int8Asymmetric, DataType::Int16Symmetric};
    test::ZunaGraph graph(kTypes[changer.Pick(4)], target);
    const bool isZuna30 = target == TargetId::ZUNA_3_0;
    if (!isZuna30) graph.questions = MakeBufferQuestions(target, graph.options);
    qir::Tensor* result = row.add(graph);
    if (!result) continue;
    graph.AddOutput(result);
    changer.Change(graph);
    if (!graph.graph.Verify()) continue;
    ++valid;

    // Skip layers that the checker refuses, and those that the test can't compute.
    if (llvm::is_contained(test::CheckZunaSupport(graph)->GetVerdicts(), false)) continue;
    ++accepted;
    if (llvm::any_of(graph.graph, test::IsTooLarge)) continue;

    SCOPED_TRACE(fmt::format("{}: {}\n{}", i, row.name, graph.Print()));
    try {
      // Sums of hundreds of half-precision numbers may be off by so much.
      graph.LegalizeAndCompare(/*steps=*/16);
    } catch (const std::exception& error) {
      ADD_FAILURE() << error.what();
    }
    if (HasFailure()) return;
    ASSERT_TRUE(isZuna30 ? llvm::all_of(graph.graph, test::HasZunaFlows) : CanEncode(graph))
        << graph.Print();
  }
  if (given) std::printf("%u of %u accepted\n", accepted, valid);
  EXPECT_GT(accepted, valid / 4);  // otherwise, the test would check too few layers
}

// The engines of ZUNA 1.5 to 2.1 count up to 255 images. So the support checker must refuse a layer
// with 256 images, unless the compiler can split the batch. This test gives layers of every kind a
// batch of 256, and compiles those that the checker accepts.
TEST_P(PromiseTest, AcceptedLayersRunWithABatchOf256) {
  using test::zuna_layers::Make;
  // Further layers, besides those of `kLayers`. Make gets the extents of the input and the result.
  std::vector<test::ZunaLayer> layers(std::begin(test::kLayers), std::end(test::kLayers));
  layers.push_back({"Concat", [](auto& g) {
                      return Make<qir::ConcatLayer>(g, {1, 4, 4, 8}, {1, 8, 4, 8},
                                                    {g.AddInput({1, 4, 4, 8})}, /*axis=*/1u);
                    }});
  layers.push_back(
      {"Tanh", [](auto& g) { return Make<qir::TanhLayer>(g, {1, 4, 4, 8}, {1, 4, 4, 8}); }});
  layers.push_back({"Tile of rows", [](auto& g) {
                      return Make<qir::TileLayer>(g, {1, 3, 4, 8}, {1, 15, 4, 8},
                                                  {g.MakeInts({1, 5, 1, 1})});
                    }});

  const TargetId::Kind target = GetParam().target;
  for (const test::ZunaLayer& row : layers) {
    test::ZunaGraph graph(DataType::Float16, target);
    const bool isZuna30 = target == TargetId::ZUNA_3_0;
    if (!isZuna30) graph.questions = MakeBufferQuestions(target, graph.options);
    qir::Tensor* result = row.add(graph);
    if (!result) continue;
    graph.AddOutput(result);

    // Set the batch of the inputs, and derive the extents of all results from that.
    for (qir::Tensor* input : graph.graph.inputs) input->shape[0] = 256;
    result->shape[0] = 256;  // the loop below can't derive the shape of every kind
    for (qir::Layer& layer : graph.graph) {
      const auto results = qir::DeriveOutputShapes(layer);
      for (uint32_t i = 0; results && i < results->size(); ++i) {
        layer.GetOutput(i)->shape.SetDimensions((*results)[i]);
      }
    }

    // Skip layers that are invalid now, and those that the checker refuses.
    if (!graph.graph.Verify() ||
        llvm::is_contained(test::CheckZunaSupport(graph)->GetVerdicts(), false)) {
      continue;
    }
    SCOPED_TRACE(row.name);
    EXPECT_TRUE(graph.Legalize());
    EXPECT_TRUE(isZuna30 ? llvm::all_of(graph.graph, test::HasZunaFlows) : CanEncode(graph));
  }
}

INSTANTIATE_TEST_SUITE_P(Zuna, PromiseTest, testing::ValuesIn(test::AllZunaGenerations()),
                         [](const auto& info) { return "_" + std::to_string(info.param.target); });

}  // namespace
}  // namespace quiren::zuna::V1_X
