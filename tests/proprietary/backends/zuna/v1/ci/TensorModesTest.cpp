#include "proprietary/backends/zuna/v1/ci/TensorModes.h"
#include "qir/Rewrite.h"
#include "tests/support/GraphTest.h"
#include "tests/support/LayerText.h"

namespace quiren::zuna::V1_X {
namespace {

using compiler::TargetId;

// A tensor can lie in memory in three modes. They differ in how much room a pixel takes: that of
// 1 channel, of 4 channels, or a multiple of 16 bytes. TensorModes.h calls them k1C, k4C and k16C.
// A set of modes is their sum.
constexpr uint32_t kOnly1C = 1, kOnly4C = 4, kOnly16C = 16, k4COr16C = 4 + 16;

class TensorModesTest : public test::GraphTest {
 protected:
  // The modes in which a layer can read its input, and those in which it can write its result.
  using Modes = std::pair<uint32_t, uint32_t>;
  static Modes GetModes(const qir::Layer& layer, TargetId::Kind target = TargetId::ZUNA_2_0) {
    return {QueryInputTensorModes(target, layer), QueryOutputTensorModes(target, layer)};
  }
  // Returns a new layer. `text` has its operands, "->", and its result; see LayerText.h.
  // `configure` can set the layer's parameters.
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

// A tensor can only have the mode k4C if it has up to 4 channels. Pools can't read or write that
// mode at all.
TEST_F(TensorModesTest, TheModeForFourChannelsNeedsTensorsWithUpToFour) {
  EXPECT_EQ(GetModes(Make<qir::ReLULayer>("f16[1,4,4,1] -> f16[1,4,4,1]")),
            Modes(k4COr16C, k4COr16C));
  EXPECT_EQ(GetModes(Make<qir::ReLULayer>("f16[1,4,4,3] -> f16[1,4,4,3]")),
            Modes(k4COr16C, k4COr16C));
  EXPECT_EQ(GetModes(Make<qir::ReLULayer>("f16[1,4,4,5] -> f16[1,4,4,5]")),
            Modes(kOnly16C, kOnly16C));
  EXPECT_EQ(GetModes(Make<qir::MaxPool2DLayer>("f16[1,4,4,1] -> f16[1,2,2,1]")),
            Modes(kOnly16C, kOnly16C));
}

// A convolution can write a result of up to 4 channels in the mode k4C if its stride is 1, 2 or 4,
// and its window has up to 64 pixels. The modes of its input don't depend on that.
TEST_F(TensorModesTest, ConvolutionsWriteFewChannelsWithSmallWindowsAndSomeStrides) {
  const struct {
    std::string filter, result;
    uint32_t stride, dilation;
    Modes modes;
  } cases[] = {
      {"f16[1,3,3,3]", "f16[1,4,4,1]", 1, 1, {k4COr16C, k4COr16C}},
      {"f16[1,3,3,3]", "f16[1,4,4,1]", 4, 1, {k4COr16C, k4COr16C}},
      {"f16[1,3,3,3]", "f16[1,4,4,1]", 3, 1, {k4COr16C, kOnly16C}},  // stride 3
      {"f16[1,3,3,3]", "f16[1,4,4,1]", 1, 2, {k4COr16C, k4COr16C}},
      {"f16[1,8,8,3]", "f16[1,4,4,1]", 1, 1, {k4COr16C, k4COr16C}},
      {"f16[1,9,8,3]", "f16[1,4,4,1]", 1, 1, {k4COr16C, kOnly16C}},  // a window of 72 pixels
      {"u8a[1,3,3,3]", "u8a[1,4,4,1]", 1, 1, {k4COr16C, k4COr16C}},
      {"f16[5,3,3,3]", "f16[1,4,4,5]", 1, 1, {k4COr16C, kOnly16C}},  // 5 channels
  };
  for (const auto& c : cases) {
    const auto& layer =
        Convolve("f16[1,9,9,3] " + c.filter + " _ -> " + c.result, c.stride, c.dilation);
    EXPECT_EQ(GetModes(layer), c.modes) << c.filter << " -> " << c.result << " by " << c.stride;
  }
}

TEST_F(TensorModesTest, LayersThatMoveDataHaveModesOfTheirOwn) {
  const auto& concat = Make<qir::ConcatLayer>("f16[1,4,4,1] f16[1,4,4,3] -> f16[1,4,4,4]",
                                              [](auto& layer) { layer.axis = 3; });
  EXPECT_EQ(GetModes(concat), Modes(k4COr16C, k4COr16C));
  const auto& concatOfColumns = Make<qir::ConcatLayer>("f16[1,4,4,1] f16[1,4,4,1] -> f16[1,4,8,1]",
                                                       [](auto& layer) { layer.axis = 2; });
  EXPECT_EQ(GetModes(concatOfColumns), Modes(k4COr16C, k4COr16C));

  // A load copies a part of a tensor. It can't write k4C if the whole tensor has over 4 channels.
  EXPECT_EQ(GetModes(Make<qir::LoadLayer>("f16[1,4,4,8] -> f16[1,4,4,1]")),
            Modes(kOnly16C, kOnly16C));
  EXPECT_EQ(GetModes(Make<qir::LoadLayer>("f16[1,4,4,1] -> f16[1,2,4,1]")),
            Modes(k4COr16C, k4COr16C));

  // Layers that move pixels into channels, or back, have a single mode for each side.
  EXPECT_EQ(GetModes(Make<qir::DepthToSpaceLayer>("f16[1,4,4,16] -> f16[1,8,8,4]")),
            Modes(kOnly16C, kOnly4C));
  EXPECT_EQ(GetModes(Make<qir::DepthToSpaceLayer>("f16[1,4,4,4] -> f16[1,8,8,1]")),
            Modes(kOnly4C, kOnly1C));
  EXPECT_EQ(GetModes(Make<qir::SpaceToDepthLayer>("f16[1,8,8,4] -> f16[1,4,4,16]")),
            Modes(kOnly4C, kOnly16C));

  // ZUNA 1.5 and 1.7 have fewer modes for some layers than ZUNA 2.0, the default of GetModes.
  const auto& reshape = Make<qir::ReshapeLayer>("f16[1,4,4,3] -> f16[1,4,12,1]");
  EXPECT_EQ(GetModes(reshape), Modes(k4COr16C, k4COr16C));
  EXPECT_EQ(GetModes(reshape, TargetId::ZUNA_1_7), Modes(kOnly4C, kOnly1C));
  const auto& resize = Make<qir::ResizeLayer>("f16[1,4,4,3] -> f16[1,8,8,3]");
  EXPECT_EQ(GetModes(resize, TargetId::ZUNA_1_7), Modes(k4COr16C, k4COr16C));
  EXPECT_EQ(GetModes(resize, TargetId::ZUNA_1_5), Modes(kOnly16C, kOnly16C));
}

// One command computes all layers of a composite. Without a convolution, it has the modes that all
// of these layers have.
TEST_F(TensorModesTest, CompositesHaveTheModesThatAllTheirMembersHave) {
  const qir::Shape shape(qir::DataType::Float16, {1, 4, 4, 1});
  qir::Tensor* x = AddInput(shape);
  qir::Tensor* padded = Add<qir::PadLayer>({x, MakePairs({0, 0, 0, 0, 0, 0, 0, 0})});
  // Moves `count` layers into a new composite, beginning with the one that computes `first`.
  const auto compose = [&](qir::Tensor* first, uint32_t count) -> const qir::Layer& {
    auto* composite = builder.Create<qir::CompositeLayer>({}, {});
    qir::SpliceLayers(*composite, *first->GetProducer(), count);
    return *composite;
  };

  // Both the ReLU and the addition can use k4C and k16C.
  qir::Tensor* relu = Add<qir::ReLULayer>({x});
  Add<qir::ElementWiseAddLayer>({relu, padded});
  EXPECT_EQ(GetModes(compose(relu, 2)), Modes(k4COr16C, k4COr16C));

  // A depthwise convolution only has k16C. But the second input of the composite is read by the
  // addition, which can also read k4C.
  qir::Tensor* convolved = Add<qir::DepthwiseConv2DLayer>({x, MakeFloats({1, 1, 1, 1}), x});
  Add<qir::ElementWiseAddLayer>({convolved, x});
  const qir::Layer& composite = compose(convolved, 2);
  EXPECT_EQ(GetModes(composite), Modes(kOnly16C, kOnly16C));
  EXPECT_EQ(QueryInputTensorModes(TargetId::ZUNA_2_0, composite, /*isSecondInput=*/true), k4COr16C);
}

}  // namespace
}  // namespace quiren::zuna::V1_X
