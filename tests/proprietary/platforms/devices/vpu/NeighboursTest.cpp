#include "runtime/Device.h"
#include "tests/support/ZunaRun.h"

// Runs networks in which ZUNA and the VPU, a DSP for images, take turns. Kolvex, the driver system
// for accelerators, runs all their parts with one command. Each accelerator reads its inputs in the
// memory of the other.

namespace quiren::test {
namespace {

using compiler::TargetId;

// The versions of Kolvex and the VPU that the simulated machine has.
struct Generations {
  uint32_t kolvex, vpu;
};

class VPUNeighboursTest : public testing::TestWithParam<Generations> {
 protected:
  VPUNeighboursTest() { RegisterAll(); }

 private:
  const Machine machine_{fmt::format(
      R"({{"global": {{"kolvex_present": true, "kolvex_version": {}}},
           "devices": {{"ZUNA": {{"version": 2000000}},
                        "VPU": {{"version": {}, "attributes": {{"microp-support": true}}}}}}}})",
      GetParam().kolvex * 1000000, GetParam().vpu * 1000000)};
};

INSTANTIATE_TEST_SUITE_P(Generations, VPUNeighboursTest,
                         testing::Values(Generations{1, 2}, Generations{2, 2}, Generations{2, 3}),
                         [](const auto& info) {
                           return fmt::format("Kolvex{}Vpu{}", info.param.kolvex, info.param.vpu);
                         });

// The network has four layers, which ZUNA and the VPU compute in turn.
TEST_P(VPUNeighboursTest, PassTensorsToEachOther) {
  ZunaGraph graph(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
  qir::Tensor* x = graph.AddInput({1, 4, 4, 16});
  // The results of a softmax lie between 0 and 1, so an 8-bit type has steps of 1/256.
  const qir::Shape shares(x->shape.type, x->shape, /*scale=*/1 / 256.0f);
  for (int i = 0; i < 2; ++i) {
    // Only ZUNA supports the first layer, and only the VPU supports a softmax along this axis.
    x = graph.Add<qir::AbsLayer>({x});
    x = graph.Add<qir::SoftMaxLayer>(shares, {x}, /*beta=*/5.0f, /*axis=*/1u);
  }
  graph.AddOutput(x);

  const NetworkExample example(graph.graph);
  const auto runtime =
      zuna_run::Compile(graph, {"test"}, /*stored=*/nullptr, {TargetId::ZUNA_2_0, TargetId::VPU})
          .runtime;
  ASSERT_TRUE(runtime);

  // All four parts are in one compiled result, which Kolvex runs.
  const auto& results = runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults;
  ASSERT_EQ(results.size(), 1u);
  EXPECT_THAT(runtime->GetDevice(results[0]->GetTargetKind()).GetSubCommandKinds(*results[0]),
              testing::Optional(testing::ElementsAre(TargetId::ZUNA_2_0, TargetId::VPU,
                                                     TargetId::ZUNA_2_0, TargetId::VPU)));

  // The numbers may differ from those of the plain kernels by one step of the output's type.
  const auto computed = example.InferAgain(*runtime);
  ASSERT_TRUE(computed);
  EXPECT_LE(zuna_run::Compare({{}, example.outputShapes, example.outputs, *computed}), 1.01f);
}

}  // namespace
}  // namespace quiren::test
