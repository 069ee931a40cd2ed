#include <gtest/gtest.h>

#include "proprietary/backends/zuna/v1/graphite/CostModelV1.h"
#include "proprietary/backends/zuna/v3/graphite/CostModelV3.h"
#include "tests/support/TiledLatency.h"

// What layers cost on both kinds of ZUNA, whole or in tiles.

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using graphite::Grid;
using qir::DataType;
using test::ZunaGraph;

void AddConvolution(ZunaGraph& g) {
  g.AddOutput(
      g.Convolve<qir::Conv2DLayer>(g.AddInput({1, 48, 32, 64}), 64, {3, 3, {1, 1}, {1, 1, 1, 1}}));
}
// Of a pixel.
void AddDepthwise(ZunaGraph& g) {
  g.AddOutput(g.Convolve<qir::DepthwiseConv2DLayer>(g.AddInput({1, 3, 3, 4096}), 4096, {}));
}
void AddPool(ZunaGraph& g) {
  g.AddOutput(g.Pool<qir::MaxPool2DLayer>(g.AddInput({1, 64, 64, 16}), {8, 2}));
}
// The first result waits for the last layer, while two others are made.
void AddSkippedLayers(ZunaGraph& g) {
  qir::Tensor* x = g.Add<qir::AbsLayer>({g.AddInput({1, 32, 32, 16})});
  qir::Tensor* y = g.Add<qir::NegLayer>({g.Add<qir::AbsLayer>({x})});
  g.AddOutput(g.Add<qir::ElementWiseAddLayer>({y, x}));
}

// Products as fast as the engine makes them, or bytes as fast as memory gives them.
const struct {
  const char* name;
  TargetId::Kind target;
  DataType type;
  void (*add)(ZunaGraph&);
  Grid tiles;
  const char* argument;
  uint64_t nanoseconds;
} kCosts[] = {
    {"bytes",
     TargetId::ZUNA_2_0,
     DataType::UInt8Asymmetric,
     AddConvolution,
     {1, 1, 1, 1},
     "",
     62836},
    {"halves", TargetId::ZUNA_2_0, DataType::Float16, AddConvolution, {1, 1, 1, 1}, "", 251345},
    {"halves", TargetId::ZUNA_3_0, DataType::Float16, AddConvolution, {1, 1, 1, 1}, "", 115200},
    {"three tiles",
     TargetId::ZUNA_2_0,
     DataType::Float16,
     AddConvolution,
     {1, 3, 1, 1},
     "",
     251345},
    {"three tiles on two cores",
     TargetId::ZUNA_2_0,
     DataType::Float16,
     AddConvolution,
     {1, 3, 1, 1},
     "--num-zuna=2",
     167562},
    {"a filter for each channel",
     TargetId::ZUNA_2_0,
     DataType::UInt8Asymmetric,
     AddDepthwise,
     {1, 1, 1, 1},
     "",
     8815},
    {"windows of 2 x 8",
     TargetId::ZUNA_3_0,
     DataType::UInt8Asymmetric,
     AddPool,
     {1, 1, 1, 1},
     "",
     64000},
    {"room for two results of three",
     TargetId::ZUNA_2_0,
     DataType::UInt8Asymmetric,
     AddSkippedLayers,
     {1, 1, 1, 1},
     "--l1-size-kb=32",
     11447},
};

TEST(TileCosts, AreNanoseconds) {
  for (const auto& [name, target, type, add, tiles, argument, nanoseconds] : kCosts) {
    SCOPED_TRACE(fmt::format("{}, {}", name, argument));
    ZunaGraph network(type, target);
    add(network);
    std::vector<std::string> arguments = {"test"};
    if (*argument) arguments.push_back(argument);
    const CompilerOptions options(*GlobalOptions().Parse(arguments));
    V1_X::CostModel older(target, options, options.l1Bandwidth);
    V3_0::CostModel newer(options);
    graphite::CostModel& model =
        target == TargetId::ZUNA_3_0 ? static_cast<graphite::CostModel&>(newer) : older;
    EXPECT_EQ(test::GetLatency(network, model, tiles), nanoseconds);
  }
}

}  // namespace
}  // namespace quiren::zuna
