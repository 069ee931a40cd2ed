#include <gtest/gtest.h>

#include "proprietary/backends/zuna/v3/graphite/CostModelV3.h"
#include "tests/support/TiledLatency.h"

namespace quiren::zuna::V3_0 {
namespace {

using compiler::TargetId;

// The cost model estimates how many nanoseconds a convolution and a ReLU take. At optimization
// level 2, the convolution passes its result to the ReLU on the chip. At level 0, this result is
// stored in memory and loaded again.
TEST(CostModelV3Test, LayersOfAGroupCostNoMemoryTrafficInBetween) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_3_0);
  qir::Tensor* x = network.Convolve<qir::Conv2DLayer>(network.AddInput({1, 8, 8, 16}), 16, {1, 1});
  network.AddOutput(network.Add<qir::ReLULayer>({x}));
  // Returns the time for both layers, each computed as a single tile.
  const auto getLatency = [&](uint8_t level) {
    network.options.optimizationLevel = level;
    CostModel model(network.options);
    return test::GetLatency(network, model, {1, 1, 1, 1});
  };
  // Both layers take as long as their transfers. Memory transfers 10 GiB/s, or 10.7 bytes in a
  // nanosecond. Each of the three tensors has 8 * 8 * 16 = 1024 bytes. The filter counts as 320
  // bytes: 16 * 16 weights, and 4 bytes for each of the 16 output channels.
  //
  // Convolution: loads 1024 + 320 bytes. ReLU: stores 1024 bytes.
  EXPECT_EQ(getLatency(2), 125u + 95u);
  // Convolution: also stores 1024 bytes. ReLU: also loads them.
  EXPECT_EQ(getLatency(0), 220u + 190u);
}

// The layers of a group are computed together. The chain has seven layers: convolution, ReLU,
// convolution, ReLU, convolution, sum, ReLU. The sum also reads the result of the second ReLU.
TEST(CostModelV3Test, GroupsGetLongerWithTheOptimisationLevel) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_3_0);
  qir::Tensor* first = network.Convolve<qir::Conv2DLayer>(network.AddInput({1, 8, 8, 16}), 16, {});
  qir::Tensor* x = network.Add<qir::ReLULayer>({first});
  x = network.Convolve<qir::Conv2DLayer>(x, 16, {1, 1});
  qir::Tensor* skipped = network.Add<qir::ReLULayer>({x});
  x = network.Convolve<qir::Conv2DLayer>(skipped, 16, {1, 1});
  x = network.Add<qir::ElementWiseAddLayer>({skipped, x});
  network.AddOutput(network.Add<qir::ReLULayer>({x}));

  // How many layers the group has that begins with the first convolution, by optimization level:
  //   0: each layer runs alone
  //   1: ends before the second convolution, since only the first layer can be one
  //   2: ends before the third convolution, since only one more is allowed
  //   3: ends with the sum, since it also reads an earlier result of the group
  const uint32_t kLengths[] = {1, 2, 4, 6};
  for (uint8_t level = 0; level < 4; ++level) {
    network.options.optimizationLevel = level;
    const CostModel model(network.options);
    EXPECT_EQ(model.GetFusionLength(*first->GetProducer()), kLengths[level]);
  }
}

}  // namespace
}  // namespace quiren::zuna::V3_0
