#include <random>

#include "proprietary/backends/zuna/legalization/InputChannels.h"
#include "tests/support/ZunaGraph.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using qir::DataType;
using qir::Dimensions;
using qir::Tensor;
using test::ZunaGraph;

constexpr DataType kTypes[] = {DataType::Float16, DataType::UInt8Asymmetric,
                               DataType::Int8Asymmetric, DataType::Int16Symmetric};

TEST(ConvolutionLegalization, RandomWindows) {
  std::mt19937 random(1);
  const auto pick = [&](uint32_t low, uint32_t high) -> uint32_t {
    return low + random() % (high - low + 1);
  };
  int made = 0;
  for (int i = 0; i < 400; ++i) {
    ZunaGraph graph(kTypes[i % 4], i % 8 < 4 ? TargetId::ZUNA_1_5 : TargetId::ZUNA_2_0);
    graph.options.softwareDilatedConv = pick(0, 1);
    Tensor* x = graph.AddInput({pick(1, 2), pick(1, 9), pick(1, 9), 4 * pick(1, 2)});
    ZunaGraph::Window window{pick(1, 3), pick(1, 3), {pick(1, 4), pick(1, 4)}};
    window.padding = {pick(0, 2), pick(0, 2), pick(0, 2), pick(0, 2)};
    if (pick(0, 1)) window.dilation = {pick(1, 4), pick(1, 4)};
    const Dimensions picture = ZunaGraph::Slide(x->shape, window, 1);
    if (picture[1] == 0 || picture[2] == 0) continue;
    Tensor* y = nullptr;
    switch (pick(0, 3)) {
      case 0:
        y = graph.Convolve<qir::DepthwiseConv2DLayer>(x, x->shape[3], window);
        break;
      case 1:
        y = graph.Convolve<qir::GroupConv2DLayer>(x, 8, window, 4);
        break;
      default:
        y = graph.Convolve<qir::Conv2DLayer>(x, 6, window);
    }
    ++made;
    graph.AddOutput(y);
    SCOPED_TRACE(i);
    ASSERT_NO_FATAL_FAILURE(graph.LegalizeAndCompare());
  }
  EXPECT_GT(made, 200);
}

}  // namespace
}  // namespace quiren::zuna
