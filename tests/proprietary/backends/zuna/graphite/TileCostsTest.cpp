#include <gtest/gtest.h>

#include "proprietary/backends/zuna/v1/graphite/CostModelV1.h"
#include "proprietary/backends/zuna/v3/graphite/CostModelV3.h"
#include "tests/support/TiledLatency.h"

// How long layers take, as the planner estimates it: on ZUNA 2.0 and 3.0, whole or in tiles.

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using graphite::Grid;
using qir::DataType;
using test::ZunaGraph;

// These functions add the layers of one case and an output to the graph.

// Takes 48 * 32 * 64 * (3 * 3 * 64) = 56,623,104 multiplications.
void AddConvolution(ZunaGraph& g) {
  g.AddOutput(g.Convolve<qir::Conv2DLayer>(g.AddInput({1, 48, 32, 64}), /*channels=*/64,
                                           {3, 3, /*stride=*/{1, 1}, /*padding=*/{1, 1, 1, 1}}));
}
// Makes one pixel with 4,096 channels, by a window of 3 x 3 pixels.
void AddDepthwise(ZunaGraph& g) {
  g.AddOutput(g.Convolve<qir::DepthwiseConv2DLayer>(g.AddInput({1, 3, 3, 4096}), 4096, {}));
}
void AddPool(ZunaGraph& g) {
  g.AddOutput(g.Pool<qir::MaxPool2DLayer>(g.AddInput({1, 64, 64, 16}), {.height = 8, .width = 2}));
}
// The last layer reads the result of the first one, which has to be kept while two others are made.
void AddSkippedLayers(ZunaGraph& g) {
  qir::Tensor* x = g.Add<qir::AbsLayer>({g.AddInput({1, 32, 32, 16})});
  qir::Tensor* y = g.Add<qir::NegLayer>({g.Add<qir::AbsLayer>({x})});
  g.AddOutput(g.Add<qir::ElementWiseAddLayer>({y, x}));
}

// A layer takes as long as its computation, or as its transfers from and to memory, whichever takes
// longer. The comments say how the nanoseconds come about. Memory has a bandwidth of 10,240 MB/s,
// where 1 MB is 2^20 bytes.
const struct {
  const char* name;
  TargetId::Kind target;
  DataType type;
  void (*add)(ZunaGraph&);
  Grid tiles;            // how many there are along N, H, W and C
  const char* argument;  // of the compiler
  uint64_t nanoseconds;
} kCosts[] = {
    // 901,120 multiplications in a microsecond.
    {"8-bit convolution",
     TargetId::ZUNA_2_0,
     DataType::UInt8Asymmetric,
     AddConvolution,
     {1, 1, 1, 1},
     "",
     62836},
    // A quarter as many multiplications in a microsecond as with 8 bits.
    {"half-precision convolution",
     TargetId::ZUNA_2_0,
     DataType::Float16,
     AddConvolution,
     {1, 1, 1, 1},
     "",
     251345},
    // 512 multiplications in a cycle, at 960 MHz.
    {"half-precision convolution",
     TargetId::ZUNA_3_0,
     DataType::Float16,
     AddConvolution,
     {1, 1, 1, 1},
     "",
     115200},
    // A single core takes as long as without tiles.
    {"half-precision convolution in three tiles",
     TargetId::ZUNA_2_0,
     DataType::Float16,
     AddConvolution,
     {1, 3, 1, 1},
     "",
     251345},
    // One core computes two of the three tiles, which takes 2/3 of the time.
    {"half-precision convolution in three tiles on two cores",
     TargetId::ZUNA_2_0,
     DataType::Float16,
     AddConvolution,
     {1, 3, 1, 1},
     "--num-zuna=2",
     167562},
    // The transfers take longer than the computation. They have 94,656 bytes: 36,864 for the input,
    // as many for the filter, 16,384 for the biases, 4,096 for the result, and 448 for the command.
    {"depthwise convolution",
     TargetId::ZUNA_2_0,
     DataType::UInt8Asymmetric,
     AddDepthwise,
     {1, 1, 1, 1},
     "",
     8815},
    // 16 operations in a cycle, at 960 MHz. The result has 57 x 63 pixels, which count as 60 x 64.
    // Each of them takes 8 * 2 operations for each of the 16 channels.
    {"pool with windows of 8 rows and 2 columns",
     TargetId::ZUNA_3_0,
     DataType::UInt8Asymmetric,
     AddPool,
     {1, 1, 1, 1},
     "",
     64000},
    // Each tensor has 16 KB. The memory on the chip has 32 KB, but the estimate never fills it to
    // the last byte. So only the first result stays there. It is written once and read twice, with
    // 22,016 MB/s. All other transfers go to ordinary memory, with 448 bytes for each command.
    {"memory on the chip for only one of three results",
     TargetId::ZUNA_2_0,
     DataType::UInt8Asymmetric,
     AddSkippedLayers,
     {1, 1, 1, 1},
     "--l1-size-kb=32",
     11447},
};

TEST(TileCosts, HaveTheExpectedEstimates) {
  for (const auto& [name, target, type, add, tiles, argument, nanoseconds] : kCosts) {
    SCOPED_TRACE(fmt::format("{}, {}", name, argument));
    ZunaGraph network(type, target);
    add(network);
    std::vector<std::string> arguments = {"test"};
    if (*argument) arguments.push_back(argument);
    const CompilerOptions options(*GlobalOptions().Parse(arguments));

    V1_X::CostModel modelBefore30(target, options, options.l1Bandwidth);
    V3_0::CostModel model30(options);
    graphite::CostModel& model =
        target == TargetId::ZUNA_3_0 ? static_cast<graphite::CostModel&>(model30) : modelBefore30;
    EXPECT_EQ(test::GetLatency(network, model, tiles), nanoseconds);
  }
}

}  // namespace
}  // namespace quiren::zuna
