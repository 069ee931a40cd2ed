#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "bench/MobileNetGraph.h"
#include "proprietary/backends/zuna/v3/dialect/Dialect.h"
#include "proprietary/backends/zuna/v3/passes/CheckLayer.h"
#include "qir/mlir/Dialect.h"
#include "tests/support/ZunaGraph.h"

namespace quiren::zuna::V3_0 {
namespace {

using qir::DataType;
using testing::ElementsAre;

// Returns the layers of a MobileNet that CheckLayer refuses, each with the number of channels of
// its result and the reason: "SoftMaxLayer of 1001: cannot ...". Layers with the same text count
// once.
std::set<std::string> GetRefusals(const std::vector<bench::Layer>& layers, DataType type) {
  const auto context = qir::MakeContext();
  mlir::zuna::V3_0::LoadZunaDialects(*context);
  bench::MobileNetGraph network(layers, type);
  std::set<std::string> refusals;
  for (const qir::Layer& layer : network.graph) {
    const std::string_view reason = CheckLayer(*context, layer);
    if (reason.empty()) continue;
    refusals.insert(fmt::format("{} of {}: {}", qir::GetLayerKindName(layer.GetKind()),
                                layer.GetOutput()->shape.Back(), reason));
  }
  return refusals;
}

// There are no operations for a softmax: the compiler normally replaces it by simpler layers, but
// CheckLayer looks at each layer as it is. In floating point, the depthwise convolution with the
// most channels doesn't fit on the chip.
TEST(CheckLayer, TakesMobileNetsButForSoftmaxAndWideFloatLayers) {
  const std::string softmax = "SoftMaxLayer of 1001: cannot convert to legal operation";
  for (auto* layers : {bench::MobileNetV1, bench::MobileNetV2}) {
    EXPECT_THAT(GetRefusals(layers(), DataType::UInt8Asymmetric), ElementsAre(softmax));
  }
  EXPECT_THAT(GetRefusals(bench::MobileNetV1(), DataType::Float32),
              ElementsAre("DepthwiseConv2DLayer of 1024: cannot fit on internal buffers", softmax));
  EXPECT_THAT(GetRefusals(bench::MobileNetV2(), DataType::Float32),
              ElementsAre("DepthwiseConv2DLayer of 960: cannot fit on internal buffers", softmax));
}

// The engine normally computes several pixels at once if a convolution has at most 4 output
// channels. With so many input channels, there is no room for that on the chip. The search for
// tiles must then try again without this mode.
TEST(CheckLayer, TakesConvolutionsFromManyChannelsToFew) {
  const auto context = qir::MakeContext();
  mlir::zuna::V3_0::LoadZunaDialects(*context);
  test::ZunaGraph graph(DataType::Int8Symmetric, compiler::TargetId::ZUNA_3_0);
  const qir::Tensor* result = graph.Convolve<qir::Conv2DLayer>(
      graph.AddInput({1, 14, 14, 2048}), /*channels=*/4, {.height = 1, .width = 1});
  EXPECT_EQ(CheckLayer(*context, *result->GetProducer()), "");  // no reason to refuse it
}

// All axes before the last three count as images. When the store engine copies a tensor, it can
// write up to 65535 images. A view has no such limit, because it moves no elements.
TEST(CheckLayer, TakesReshapesThatCopyUpTo65535Images) {
  const auto context = qir::MakeContext();
  mlir::zuna::V3_0::LoadZunaDialects(*context);
  test::ZunaGraph graph(DataType::Int16Symmetric, compiler::TargetId::ZUNA_3_0);
  const auto reshape = [&](const qir::Dimensions& from, const qir::Dimensions& to) {
    const qir::Tensor* result =
        graph.Add<qir::ReshapeLayer>(graph.Type(to), {graph.AddInput(from)});
    return CheckLayer(*context, *result->GetProducer());
  };
  const std::string refusal = "cannot convert to legal operation";
  EXPECT_EQ(reshape({1, 255, 257, 4}, {255, 257, 1, 1, 4}), "");       // 65535 images
  EXPECT_EQ(reshape({1, 256, 256, 4}, {256, 256, 1, 1, 4}), refusal);  // 65536 images
  EXPECT_EQ(reshape({3, 10, 10000, 1}, {100, 1000, 1, 1, 3}), refusal);
  EXPECT_EQ(reshape({1, 256, 256, 16}, {256, 256, 1, 1, 16}), "");  // a view alone
  EXPECT_EQ(reshape({2, 1, 25000, 8}, {250, 400, 1, 1, 4}), "");    // copies 2 images, then a view
}

}  // namespace
}  // namespace quiren::zuna::V3_0
