#include "proprietary/backends/zuna/v1/ci/TensorModes.h"
#include "qir/Rewrite.h"
#include "tests/support/GraphTest.h"
#include "tests/support/LayerText.h"

namespace quiren::zuna::V1_X {
namespace {

using compiler::TargetId;

// A mode says for how many channels a pixel has room in memory: 16, 4 or 1. Layers answer with the
// sum of the modes that they can read or write, so that 20 stands for 16 and 4.
class TensorModesTest : public test::GraphTest {
 protected:
  // Of the input and of the output.
  using Modes = std::pair<uint32_t, uint32_t>;
  static Modes Ask(const qir::Layer& layer, TargetId::Kind target = TargetId::ZUNA_2_0) {
    return {QueryInputTensorModes(target, layer), QueryOutputTensorModes(target, layer)};
  }
  template <typename T, typename F = void (*)(T&)>
  const T& Make(const std::string& text, F configure = [](T&) {}) {
    T* layer = test::MakeLayer<T>(builder, text);
    configure(*layer);
    return *layer;
  }
  const qir::Conv2DLayer& Convolve(const std::string& text, uint32_t stride,
                                   uint32_t dilation = 1) {
    return Make<qir::Conv2DLayer>(text, [&](auto& layer) {
      layer.stride = {stride, stride};
      layer.dilationRate = {dilation, dilation};
    });
  }
};

TEST_F(TensorModesTest, TheModeForFourChannelsNeedsTensorsWithUpToFour) {
  EXPECT_EQ(Ask(Make<qir::ReLULayer>("f16[1,4,4,1] -> f16[1,4,4,1]")), Modes(20, 20));
  EXPECT_EQ(Ask(Make<qir::ReLULayer>("f16[1,4,4,3] -> f16[1,4,4,3]")), Modes(20, 20));
  EXPECT_EQ(Ask(Make<qir::ReLULayer>("f16[1,4,4,5] -> f16[1,4,4,5]")), Modes(16, 16));
  EXPECT_EQ(Ask(Make<qir::MaxPool2DLayer>("f16[1,4,4,1] -> f16[1,2,2,1]")), Modes(16, 16));
}

// The stride has to be 1, 2 or 4, and the window can have up to 64 pixels.
TEST_F(TensorModesTest, ConvolutionsWriteFewChannelsWithSmallWindowsAndSomeStrides) {
  const struct {
    std::string filter, result;
    uint32_t stride, dilation;
    Modes modes;
  } cases[] = {
      {"f16[1,3,3,3]", "f16[1,4,4,1]", 1, 1, {20, 20}},
      {"f16[1,3,3,3]", "f16[1,4,4,1]", 4, 1, {20, 20}},
      {"f16[1,3,3,3]", "f16[1,4,4,1]", 3, 1, {20, 16}},
      {"f16[1,3,3,3]", "f16[1,4,4,1]", 1, 2, {20, 20}},
      {"f16[1,8,8,3]", "f16[1,4,4,1]", 1, 1, {20, 20}},
      {"f16[1,9,8,3]", "f16[1,4,4,1]", 1, 1, {20, 16}},
      {"u8a[1,3,3,3]", "u8a[1,4,4,1]", 1, 1, {20, 20}},
      {"f16[5,3,3,3]", "f16[1,4,4,5]", 1, 1, {20, 16}},
  };
  for (const auto& c : cases) {
    const auto& layer =
        Convolve("f16[1,9,9,3] " + c.filter + " _ -> " + c.result, c.stride, c.dilation);
    EXPECT_EQ(Ask(layer), c.modes) << c.filter << " -> " << c.result << " by " << c.stride;
  }
}

TEST_F(TensorModesTest, LayersThatMoveDataHaveModesOfTheirOwn) {
  const auto& concat = Make<qir::ConcatLayer>("f16[1,4,4,1] f16[1,4,4,3] -> f16[1,4,4,4]",
                                              [](auto& layer) { layer.axis = 3; });
  EXPECT_EQ(Ask(concat), Modes(20, 20));
  const auto& concatOfColumns = Make<qir::ConcatLayer>("f16[1,4,4,1] f16[1,4,4,1] -> f16[1,4,8,1]",
                                                       [](auto& layer) { layer.axis = 2; });
  EXPECT_EQ(Ask(concatOfColumns), Modes(20, 20));
  EXPECT_EQ(Ask(Make<qir::LoadLayer>("f16[1,4,4,8] -> f16[1,4,4,1]")), Modes(16, 16));
  EXPECT_EQ(Ask(Make<qir::LoadLayer>("f16[1,4,4,1] -> f16[1,2,4,1]")), Modes(20, 20));
  EXPECT_EQ(Ask(Make<qir::DepthToSpaceLayer>("f16[1,4,4,16] -> f16[1,8,8,4]")), Modes(16, 4));
  EXPECT_EQ(Ask(Make<qir::DepthToSpaceLayer>("f16[1,4,4,4] -> f16[1,8,8,1]")), Modes(4, 1));
  EXPECT_EQ(Ask(Make<qir::SpaceToDepthLayer>("f16[1,8,8,4] -> f16[1,4,4,16]")), Modes(4, 16));

  const auto& reshape = Make<qir::ReshapeLayer>("f16[1,4,4,3] -> f16[1,4,12,1]");
  EXPECT_EQ(Ask(reshape), Modes(20, 20));
  EXPECT_EQ(Ask(reshape, TargetId::ZUNA_1_7), Modes(4, 1));
  const auto& resize = Make<qir::ResizeLayer>("f16[1,4,4,3] -> f16[1,8,8,3]");
  EXPECT_EQ(Ask(resize, TargetId::ZUNA_1_7), Modes(20, 20));
  EXPECT_EQ(Ask(resize, TargetId::ZUNA_1_5), Modes(16, 16));
}

TEST_F(TensorModesTest, CompositesHaveTheModesThatAllTheirMembersHave) {
  const qir::Shape shape(qir::DataType::Float16, {1, 4, 4, 1});
  qir::Tensor* x = AddInput(shape);
  qir::Tensor* padded = Add<qir::PadLayer>({x, MakePairs({0, 0, 0, 0, 0, 0, 0, 0})});
  const auto compose = [&](qir::Tensor* first, uint32_t count) -> const qir::Layer& {
    auto* composite = builder.Create<qir::CompositeLayer>({}, {});
    qir::SpliceLayers(*composite, *first->GetProducer(), count);
    return *composite;
  };
  qir::Tensor* relu = Add<qir::ReLULayer>({x});
  Add<qir::ElementWiseAddLayer>({relu, padded});
  EXPECT_EQ(Ask(compose(relu, 2)), Modes(20, 20));

  qir::Tensor* convolved = Add<qir::DepthwiseConv2DLayer>({x, MakeFloats({1, 1, 1, 1}), x});
  Add<qir::ElementWiseAddLayer>({convolved, x});
  const qir::Layer& composite = compose(convolved, 2);
  EXPECT_EQ(Ask(composite), Modes(16, 16));
  EXPECT_EQ(QueryInputTensorModes(TargetId::ZUNA_2_0, composite, /*isSecondInput=*/true), 20u);
}

}  // namespace
}  // namespace quiren::zuna::V1_X
