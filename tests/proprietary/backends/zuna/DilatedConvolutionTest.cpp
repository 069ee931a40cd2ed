#include <gmock/gmock.h>

#include "proprietary/backends/zuna/DilatedConvolution.h"
#include "qir/GraphBuilder.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;

// The parameters of a convolution. Each pair holds those of the height and of the width. With the
// defaults, plain convolutions can replace the dilated one.
struct Parameters {
  uint32_t input[2] = {32, 32}, filter[2] = {3, 3}, stride[2] = {1, 1}, dilation[2] = {2, 2};
  uint32_t padding[2] = {2, 2};  // on both sides of each axis
};

class DilatedConvolutionTest : public testing::Test {
 protected:
  const qir::Conv2DLayer& MakeConvolution(const Parameters& c) {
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

// A phase is a group of outputs that read the same grid of pixels. With dilation 2 and stride 1,
// for example, the even outputs are a phase, and the odd outputs another one.
TEST_F(DilatedConvolutionTest, IsSupportedWhereEachPhaseCanBeAPlainConvolution) {
  const struct {
    Parameters layer;
    bool isSupported;
  } cases[] = {
      {{}, true},
      {{.stride = {1, 2}}, false},                       // a stride as large as the dilation
      {{.stride = {2, 2}, .dilation = {3, 3}}, false},   // stride 2 doesn't divide dilation 3
      {{.padding = {5, 2}}, false},                      // the first window reads only padding
      {{.dilation = {2, 1}, .padding = {2, 1}}, false},  // the width has no dilation
      // The only window has its taps at the columns -6, -2, 2 and 6, but the input has only the
      // columns 0 and 1.
      {{.input = {4, 2}, .filter = {1, 4}, .stride = {1, 2}, .dilation = {6, 4}, .padding = {0, 6}},
       false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(IsSWDilatedConvSupported(MakeConvolution(c.layer), TargetId::ZUNA_2_0), c.isSupported)
        << "case " << &c - cases;
  }

  // ZUNA 1.0 doesn't even support the first case.
  EXPECT_FALSE(IsSWDilatedConvSupported(MakeConvolution(cases[0].layer), TargetId::ZUNA_1_0));
}

// A phase is a plain convolution that computes some of the outputs. Each of its taps must read the
// column that the dilated convolution reads there, or padding where that one reads padding. The
// test tries many combinations of parameters for the width. Those for the height stay the same.
TEST_F(DilatedConvolutionTest, PhasesReadWhatTheLayerReads) {
  int supported = 0;
  // Each number stands for one combination of the five values that `next` takes from it.
  for (uint32_t combination = 0; combination < 8 * 3 * 2 * 3 * 8; ++combination) {
    uint32_t rest = combination;
    const auto next = [&](uint32_t count) { return std::exchange(rest, rest / count) % count; };
    const uint32_t input = next(8) + 1, taps = next(3) + 1, stride = next(2) + 1;
    const uint32_t dilation = 2 * next(3) + 2, padding = next(8);

    // Skip layers whose window is larger than the padded input, and those that aren't supported.
    if (input + 2 * padding < (taps - 1) * dilation + 1) continue;
    const auto& layer = MakeConvolution({.input = {32, input},
                                         .filter = {3, taps},
                                         .stride = {1, stride},
                                         .dilation = {2, dilation},
                                         .padding = {2, padding}});
    if (!IsSWDilatedConvSupported(layer, TargetId::ZUNA_2_0)) continue;
    ++supported;

    // Compare the column that each tap of output i reads. Its phase is i % GetPhaseCount().
    const ConvolutionAxis axis(layer, qir::Dimensions::W);
    std::vector<uint32_t> outputs(axis.GetPhaseCount());  // of each phase, as far as counted
    for (uint32_t i = 0; i < axis.output; ++i) {
      const auto phase = axis.GetPhase(i % axis.GetPhaseCount());
      ASSERT_GT(phase.pixels, 0u);
      const uint32_t position = outputs[i % axis.GetPhaseCount()]++;
      for (uint32_t tap = 0; tap < taps; ++tap) {
        // Padding has no column: there both numbers are at least `input`. Before the first column
        // they have wrapped around below 0.
        const uint32_t expected = i * stride + tap * dilation - padding;
        const uint32_t index = position + tap - phase.before;
        const uint32_t pixel =
            index < phase.pixels ? phase.firstPixel + index * dilation : 0xFFFFFFFF;
        ASSERT_EQ(std::min(pixel, input), std::min(expected, input))
            << "input " << input << ", taps " << taps << ", stride " << stride << ", dilation "
            << dilation << ", padding " << padding;
      }
    }

    // Each phase must have as many outputs as were counted, and its padded input must be just long
    // enough for them.
    for (uint32_t i = 0; i < outputs.size(); ++i) {
      const auto phase = axis.GetPhase(i);
      ASSERT_EQ(phase.outputs, outputs[i]);
      ASSERT_EQ(phase.before + phase.pixels + phase.after, phase.outputs + taps - 1);
    }
  }
  EXPECT_GT(supported, 100);  // the loop hasn't skipped nearly everything
}

}  // namespace
}  // namespace quiren::zuna
