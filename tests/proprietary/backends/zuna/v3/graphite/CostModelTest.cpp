#include <gtest/gtest.h>

#include "proprietary/backends/zuna/v3/graphite/CostModelV3.h"
#include "tests/support/TiledLatency.h"

namespace quiren::zuna::V3_0 {
namespace {

using compiler::TargetId;

// At level 2 the convolution hands its result on to the ReLU on the chip. At level 0 it is stored
// and loaded again.
TEST(CostModelV3Test, LayersOfAGroupCostNoMemoryTrafficInBetween) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_3_0);
  qir::Tensor* x = network.Convolve<qir::Conv2DLayer>(network.AddInput({1, 8, 8, 16}), 16, {1, 1});
  network.AddOutput(network.Add<qir::ReLULayer>({x}));
  const auto getLatency = [&](uint8_t level) {
    network.options.optimizationLevel = level;
    CostModel model(network.options);
    return test::GetLatency(network, model, {1, 1, 1, 1});
  };
  // 10 GiB/s for 1024 bytes of each tensor, 256 of the filter and 64 of the bias.
  EXPECT_EQ(getLatency(2), 125u + 95u);
  EXPECT_EQ(getLatency(0), 220u + 190u);
}

// The layers of a group are computed together. The chain has seven layers, and its sum also reads
// the result of an earlier one.
TEST(CostModelV3Test, GroupsGetLongerWithTheOptimisationLevel) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_3_0);
  qir::Tensor* first = network.Convolve<qir::Conv2DLayer>(network.AddInput({1, 8, 8, 16}), 16, {});
  qir::Tensor* x = network.Add<qir::ReLULayer>({first});
  x = network.Convolve<qir::Conv2DLayer>(x, 16, {1, 1});
  qir::Tensor* skipped = network.Add<qir::ReLULayer>({x});
  x = network.Convolve<qir::Conv2DLayer>(skipped, 16, {1, 1});
  x = network.Add<qir::ElementWiseAddLayer>({skipped, x});
  network.AddOutput(network.Add<qir::ReLULayer>({x}));
  const uint32_t kLengths[] = {1, 2, 4, 6};
  for (uint8_t level = 0; level < 4; ++level) {
    network.options.optimizationLevel = level;
    const CostModel model(network.options);
    EXPECT_EQ(model.GetFusionLength(*first->GetProducer()), kLengths[level]);
  }
}

}  // namespace
}  // namespace quiren::zuna::V3_0
