#include "tests/support/ZunaRun.h"

// Convolutions in all combinations of types for input, filter and result. Filters also have a scale
// for each output.

namespace quiren::zuna::V3_0 {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using namespace qir;             // NOLINT
using test::ZunaGraph;

constexpr uint32_t kOutputs = 20;

Shape MakeType(DataType type, const Dimensions& dims, float range = 1) {
  return ZunaGraph(type, TargetId::ZUNA_3_0).Type(dims, range);
}

// Makes a network of one convolution, depthwise convolution or fully connected layer.
class Convolution {
 public:
  // With `hasScales` the filter has a scale for each output.
  Convolution(DataType input, DataType filter, DataType result, bool hasScales)
      : graph_(std::make_unique<ZunaGraph>(input, TargetId::ZUNA_3_0)),
        filter_(filter),
        result_(result),
        hasScales_(hasScales) {}

  // Returns a network of one layer of kind T, or null if there can't be such a layer.
  template <typename T>
  std::unique_ptr<ZunaGraph> Make() {
    constexpr bool kIsImage = !std::is_same_v<T, FullyConnectedLayer>;
    constexpr bool kIsDepthwise = std::is_same_v<T, DepthwiseConv2DLayer>;
    ZunaGraph& g = *graph_;
    const uint32_t channels = kIsDepthwise ? kOutputs : 12;
    Tensor* x = g.AddInput(kIsImage ? Dimensions{1, 9, 8, channels} : Dimensions{4, channels});
    Dimensions dims{kOutputs, channels};
    if (kIsImage) dims = {kOutputs, 3, 3, channels};
    if (kIsDepthwise) dims = {1, 3, 3, kOutputs};
    Tensor *filter = MakeFilter(dims), *bias = MakeBias(*x, *filter);
    Tensor* y = nullptr;
    if constexpr (kIsImage) {
      y = g.Add<T>(MakeType(result_, {1, 9, 8, kOutputs}, 8), {x, filter, bias}, NNSize{1, 1},
                   NNPadding{1, 1, 1, 1}, NNSize{1, 1});
    } else {
      y = g.Add<T>(MakeType(result_, {4, kOutputs}, 6), {x, filter, bias});
    }
    if (y) g.AddOutput(y);
    return y && g.graph.Verify() ? std::move(graph_) : nullptr;
  }

 private:
  Tensor* MakeFilter(const Dimensions& dims) {
    // The output channels are the first axis, or the last one in depthwise convolutions.
    const bool isOutermost = dims[0] == kOutputs;
    Shape type = MakeType(filter_, dims);
    const float scale = type.GetScale();
    if (hasScales_) type.quant = MakeScales(scale);
    const size_t count = dims.GetNumElements(), size = GetDataTypeSize(filter_);
    auto bytes = graph_->context.AllocateArray<char>(count * size);
    for (size_t i = 0; i < count; ++i) {
      const size_t output = isOutermost ? i / (count / kOutputs) : i % kOutputs;
      // The first output can have a scale that is too small for `value`. It then gets a smaller
      // weight: as many steps as `value` has with the normal scale.
      const float value = std::sin(i * 1.7f + 1), step = std::max(scale, GetScale(type, output));
      const int32_t stored = type.IsQuantized() ? std::lround(value / step) + type.GetZeroPoint()
                                                : Float16::FromFloat(value);
      std::memcpy(bytes.data() + i * size, &stored, size);
    }
    return graph_->context.CreateConstant(type, bytes.data());
  }

  Tensor* MakeBias(const Tensor& input, const Tensor& filter) {
    const auto value = [](size_t i) { return std::cos(i * 2.3f); };
    if (!input.shape.IsQuantized()) {
      return graph_->MakeConstant({input.shape.type, {kOutputs}}, value);
    }
    const float scale = input.shape.GetScale() * filter.shape.quant.GetScales().back();
    Shape type(DataType::Int32Symmetric, {kOutputs}, scale);
    if (hasScales_) type.quant = MakeScales(scale);
    std::vector<int32_t> values(kOutputs);
    for (size_t i = 0; i < kOutputs; ++i) {
      values[i] = std::lround(value(i) / std::max(scale, GetScale(type, i)));
    }
    return graph_->context.CreateConstant<int32_t>(type, values);
  }

  // Returns a scale for each output: 1 to 2 times `scale`, except for the first one.
  QuantInfo MakeScales(float scale) {
    auto scales = graph_->context.AllocateArray<float>(kOutputs);
    for (uint32_t i = 0; i < kOutputs; ++i) scales[i] = scale * (1 + i % 5 * 0.25f);
    scales.front() = scale * 0x1p-6f;  // results of the first output are close to 0
    scales.back() = scale;
    return QuantInfo(llvm::ArrayRef<float>(scales), {});
  }
  static float GetScale(const Shape& type, size_t output) {
    const auto scales = type.quant.GetScales();
    return scales[scales.size() == 1 ? 0 : output];
  }

  std::unique_ptr<ZunaGraph> graph_;
  const DataType filter_, result_;
  const bool hasScales_;
};

class ConvolutionTypesTest : public ZunaPhoneTest {
 protected:
  // Runs layers of kind T in all combinations of types that the accelerator supports, and compares
  // their results with those of the plain kernels. Returns how many combinations there are.
  template <typename T>
  uint32_t RunAll() {
    using enum DataType;
    constexpr DataType kTypes[] = {Float16, UInt8Asymmetric, Int8Asymmetric, Int8Symmetric,
                                   Int16Symmetric};
    uint32_t count = 0;
    for (const DataType input : kTypes) {
      for (const DataType filter : kTypes) {
        for (const DataType result : kTypes) {
          for (const bool hasScales : {false, true}) {
            if (hasScales && !IsSymmetric(filter)) continue;
            SCOPED_TRACE(fmt::format("{}, {} -> {}{}", input, filter, result,
                                     hasScales ? ", with scales" : ""));
            const auto graph = Convolution(input, filter, result, hasScales).template Make<T>();
            if (!graph || !IsTaken(*graph)) continue;
            // Results may be one step off, and a little more, since Compare computes with floats.
            EXPECT_LE(RunAndCompare(*graph), 1.01f);
            ++count;
          }
        }
      }
    }
    return count;
  }
};

// RunAll compares the results. The numbers here are those of the supported combinations of types:
// if one changes, the compiler accepts more or fewer combinations than before.
TEST_P(ConvolutionTypesTest, GiveTheResultsOfPlainKernels) {
  // The accelerator can multiply 16 combinations of inputs and filters. (A filter with a scale for
  // each output counts as another one.) There are 5 types for the result. In 11 of these cases, a
  // command can't hold the factors that bring the sums to the scale of the result.
  constexpr uint32_t kSupported = 16 * 5 - 11;
  EXPECT_EQ(RunAll<Conv2DLayer>(), kSupported);
  // Here, the elements of the result must also have as many bits as those of the input.
  EXPECT_EQ(RunAll<DepthwiseConv2DLayer>(), 39u);
  EXPECT_EQ(RunAll<FullyConnectedLayer>(), kSupported);
}

INSTANTIATE_TEST_SUITE_P(Generation, ConvolutionTypesTest,
                         testing::Values(std::pair(TargetId::ZUNA_3_0, 3000000)));

}  // namespace
}  // namespace quiren::zuna::V3_0
