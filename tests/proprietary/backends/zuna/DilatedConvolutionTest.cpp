#include <gmock/gmock.h>

#include "proprietary/backends/zuna/DilatedConvolution.h"
#include "qir/GraphBuilder.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;

// The second number of each pair belongs to the width.
struct Case {
  uint32_t input[2], filter[2], stride[2], dilation[2], padding[2];
};

class DilatedConvolutionTest : public testing::Test {
 protected:
  const qir::Conv2DLayer& Make(const Case& c) {
    uint32_t output[2];
    for (int i : {0, 1}) {
      const uint32_t window = (c.filter[i] - 1) * c.dilation[i] + 1;
      output[i] = (c.input[i] + 2 * c.padding[i] - window) / c.stride[i] + 1;
    }
    const qir::DataType type = qir::DataType::Float16;
    qir::Tensor* input = context.CreateTensor({type, {1, c.input[0], c.input[1], 16}});
    return *builder.Create<qir::Conv2DLayer>(
        qir::Shape(type, {1, output[0], output[1], 4}),
        {input, context.CreateFilledConstant({type, {4, c.filter[0], c.filter[1], 16}}, 1),
         context.CreateFilledConstant({type, {4}}, 0)},
        NNSize{c.stride[1], c.stride[0]},
        NNPadding{c.padding[0], c.padding[1], c.padding[0], c.padding[1]},
        NNSize{c.dilation[1], c.dilation[0]});
  }

  qir::Context context;
  qir::GraphBuilder builder{*context.GetModule().AddGraph()};
};

TEST_F(DilatedConvolutionTest, SomeCanBeSplit) {
  const struct {
    Case layer;
    bool isSupported;
  } cases[] = {
      {{{32, 32}, {3, 3}, {1, 1}, {2, 2}, {2, 2}}, true},
      {{{32, 32}, {3, 3}, {1, 2}, {2, 2}, {2, 2}}, false},  // the stride skips phases
      {{{32, 32}, {3, 3}, {2, 2}, {3, 3}, {2, 2}}, false},  // and doesn't divide the dilation
      {{{32, 32}, {3, 3}, {1, 1}, {2, 2}, {5, 2}}, false},  // windows of nothing but padding
      {{{32, 32}, {3, 3}, {1, 1}, {2, 1}, {2, 1}}, false},
      {{{4, 2}, {1, 4}, {1, 2}, {6, 4}, {0, 6}}, false},  // the window steps over both columns
  };
  for (const auto& c : cases) {
    EXPECT_EQ(IsSWDilatedConvSupported(Make(c.layer), TargetId::ZUNA_2_0), c.isSupported)
        << &c - cases;
  }
  EXPECT_FALSE(IsSWDilatedConvSupported(Make(cases[0].layer), TargetId::ZUNA_1_0));
}

// Each tap of each output finds the same pixel, or padding, in the phase's picture.
TEST_F(DilatedConvolutionTest, PhasesReadWhatTheLayerReads) {
  int splits = 0;
  for (uint32_t code = 0; code < 8 * 3 * 2 * 3 * 8; ++code) {
    uint32_t rest = code;
    const auto next = [&](uint32_t count) { return std::exchange(rest, rest / count) % count; };
    const uint32_t input = next(8) + 1, taps = next(3) + 1, stride = next(2) + 1;
    const uint32_t dilation = 2 * next(3) + 2, padding = next(8);
    if (input + 2 * padding < (taps - 1) * dilation + 1) continue;
    const auto& layer = Make({{32, input}, {3, taps}, {1, stride}, {2, dilation}, {2, padding}});
    if (!IsSWDilatedConvSupported(layer, TargetId::ZUNA_2_0)) continue;
    ++splits;
    const ConvolutionAxis axis(layer, qir::Dimensions::W);
    std::vector<uint32_t> outputs(axis.GetPhaseCount());
    for (uint32_t i = 0; i < axis.output; ++i) {
      const auto phase = axis.GetPhase(i % axis.GetPhaseCount());
      ASSERT_GT(phase.pixels, 0u);
      const uint32_t position = outputs[i % axis.GetPhaseCount()]++;
      for (uint32_t tap = 0; tap < taps; ++tap) {
        const uint32_t expected = i * stride + tap * dilation - padding;  // beyond: padding
        const uint32_t index = position + tap - phase.before;
        const uint32_t pixel =
            index < phase.pixels ? phase.firstPixel + index * dilation : 0xFFFFFFFF;
        ASSERT_EQ(std::min(pixel, input), std::min(expected, input))
            << input << " " << taps << " " << stride << " " << dilation << " " << padding;
      }
    }
    for (uint32_t i = 0; i < outputs.size(); ++i) {
      const auto phase = axis.GetPhase(i);
      ASSERT_EQ(phase.outputs, outputs[i]);
      ASSERT_EQ(phase.before + phase.pixels + phase.after, phase.outputs + taps - 1);
    }
  }
  EXPECT_GT(splits, 100);
}

}  // namespace
}  // namespace quiren::zuna
