#include "tests/support/VpuNetwork.h"
#include "tests/support/ZunaLayers.h"

// Networks of one layer, which the vision DSP must support. Its results must be those of the plain
// kernels, but for rounding: they may be off by `steps` steps of their type, or by one if a row has
// no `steps`.
//
// There is a table for each family of layers. If you add an engine, add its layers, with odd
// extents and quantisations.

namespace quiren::vpu {
namespace {

using namespace qir;
using test::ExpectVpuRuns;
using test::MakeVpuLayer;

TEST(VpuLayersTest, ActivationsGiveRightNumbers) {
  ExpectVpuRuns({
      MakeVpuLayer<ReLULayer>("u8a[2,5,7,3]*0.1+100 -> u8a[2,5,7,3]*0.1+100", /*steps=*/0),
      MakeVpuLayer<ReLU1Layer>("u8a[13]*0.1+128 -> u8a[13]*0.1+128", /*steps=*/0),
      MakeVpuLayer<ReLU6Layer>("u8a[1,97,301,5]*0.07+3 -> u8a[1,97,301,5]*0.07+3", /*steps=*/0),
  });
}

TEST(VpuLayersTest, PowersAndRootsGiveRightNumbers) {
  ExpectVpuRuns({
      MakeVpuLayer<SquareLayer>("u8a[2,5,7,3]*0.1+100 -> u8a[2,5,7,3]*0.7+3"),
      MakeVpuLayer<SquareLayer>("u8a[2,3,5,97,101]*0.1+100 -> u8a[2,3,5,97,101]*0.7+3"),
      // The exponent is 4 * 0.5 = 2. The DSP needs a larger scale for this result, so the passes
      // add a conversion behind the layer. Each of the two may be off by a step.
      MakeVpuLayer<PowLayer>("u8a[9,7]*0.1+77 u8a{4}*0.5 -> u8a[9,7]*0.01+3", /*steps=*/2),
      MakeVpuLayer<SqrtLayer>("u8a[2,5,7,3]*0.1 -> u8a[2,5,7,3]*0.02+9"),
      MakeVpuLayer<SqrtLayer>("u8a[1,97,301,5]*0.1 -> u8a[1,97,301,5]*0.02"),
      MakeVpuLayer<RSqrtLayer>("u8a[13]*0.1 -> u8a[13]*0.01+100"),
  });
}

// The inputs lie between -8 and 8, so each of these constants is smaller or larger than all of
// them.
TEST(VpuLayersTest, ComparisonsOfInt32GiveRightNumbers) {
  ExpectVpuRuns({
      MakeVpuLayer<LessLayer>("i32[2,5,7,4] i32{-9,9,-1000,70000} -> bool[2,5,7,4]", /*steps=*/0),
      MakeVpuLayer<NotEqualLayer>("i32[1,211,301,4] i32{9} -> bool[1,211,301,4]", /*steps=*/0),
  });
}

// Compares random inputs, some of which are 1, with the constant 1. The number 1 is stored as 127
// in the inputs, but as 255 in the constant.
TEST(VpuLayersTest, EqualNumbersWithDifferentScalesAreEqual) {
  ExpectVpuRuns({
      MakeVpuLayer<EqualLayer>(
          "u8a[1,97,101,4]*0.00787401572 u8a{255}*0.00392156886 -> bool[1,97,101,4]",
          /*steps=*/0),
  });
}

// `kLayers` has examples of layers for another accelerator, ZUNA. Those that the DSP supports must
// run there, too, and give the same numbers as the plain kernels.
TEST(VpuLayersTest, SupportedLayersGiveRightNumbersInEachType) {
  uint32_t count = 0;
  for (const auto target : {compiler::TargetId::VPU, compiler::TargetId::VPU_FPU}) {
    const test::VpuNetwork network(target);
    for (const test::ZunaLayer& layer : test::kLayers) {
      for (const auto type : {DataType::Float16, DataType::UInt8Asymmetric,
                              DataType::Int8Asymmetric, DataType::Int8Symmetric}) {
        SCOPED_TRACE(fmt::format("{}, {}", layer.name, type));
        test::ZunaGraph graph(type, compiler::TargetId::ZUNA_2_1);
        Tensor* result = layer.add(graph);
        if (!result) continue;  // the layer can't have this type
        graph.AddOutput(result);
        if (!network.GetReasons(graph.graph).empty()) continue;  // the DSP doesn't support it

        ++count;
        const auto steps = network.RunAndCompare(graph.graph);
        EXPECT_TRUE(steps);
        EXPECT_LE(steps.value_or(0), std::max(layer.steps, 1.0f));
      }
    }
  }
  EXPECT_GT(count, 50u);  // else the test has hardly checked anything
}

}  // namespace
}  // namespace quiren::vpu
