#pragma once

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/v1/legalization/Legalize.h"
#include "proprietary/backends/zuna/v3/legalization/Legalize.h"
#include "qir/Validation.h"
#include "tests/support/GraphTest.h"

namespace quiren::test {

// Returns random numbers from `low` to `high`, which are the same in every run.
struct Picker {
  uint32_t operator()(uint32_t low, uint32_t high) { return low + random() % (high - low + 1); }
  std::mt19937 random{1};
};

// A graph for tests of ZUNA. All tensors have the same element type, unless the test chooses
// another. Tests legalize the graph: that replaces each layer by those that this generation of ZUNA
// can run.
//
//   ZunaGraph graph(qir::DataType::UInt8Asymmetric, compiler::TargetId::ZUNA_2_0);
//   qir::Tensor* x = graph.AddInput(graph.Type({1, 8, 8, 16}));
//   graph.AddOutput(graph.Add<qir::SquareLayer>({x}));
//   graph.LegalizeAndCompare();
//   EXPECT_EQ(graph.Kinds(), "SquareLayer");
class ZunaGraph : public GraphTest {
 public:
  ZunaGraph(qir::DataType elementType, compiler::TargetId::Kind generation)
      : type(elementType), target(generation) {}
  void TestBody() override {}

  using GraphTest::Add;
  using GraphTest::AddOutput;
  using GraphTest::context;
  using GraphTest::graph;
  using GraphTest::Kinds;
  using GraphTest::MakeInts;
  using GraphTest::MakePairs;
  using GraphTest::Print;

  using GraphTest::AddInput;
  qir::Tensor* AddInput(const qir::Dimensions& dims) { return AddInput(Type(dims)); }

  // Returns a type for numbers between -range and range. In an 8-bit type, they take 120 steps on
  // both sides of the zero point, so that all of them fit: in UInt8, for example, from 5 to 245.
  qir::Shape Type(const qir::Dimensions& dims, float range = 1) const {
    switch (BaseType(type)) {
      case qir::DataType::UInt8:
        return {type, dims, range / 120, 125};
      case qir::DataType::Int8:
        return {type, dims, range / 120, IsAsymmetric(type) ? -3 : 0};
      case qir::DataType::Int16:
        return {type, dims, range / 32767};
      default:
        return {type, dims};
    }
  }

  // Returns a type that fits 0 and the numbers from `low` to `high` as well as possible.
  qir::Shape Type(const qir::Dimensions& dims, float low, float high) const {
    return IsQuantized(type) && (low < 0 || high > 0) ? FitType(type, dims, low, high) : Type(dims);
  }

  // Makes a constant with numbers between -range and range, which don't repeat soon.
  qir::Constant* MakeConstant(const qir::Dimensions& dims, float range = 1) {
    return MakeConstant(Type(dims, range),
                        [range](size_t i) { return range * std::sin(i * 1.7f + 1); });
  }
  // Makes the bias for a layer with these weights. Its type is Int32 if the input is quantised.
  qir::Constant* MakeBias(const qir::Tensor* input, const qir::Tensor* weights, uint32_t channels,
                          float range = 1) {
    const auto value = [range](size_t i) { return range * std::cos(i * 2.3f); };
    const qir::Shape result(type, {channels});
    return MakeConstant(qir::MakeBiasTensor(context, result, input, weights, nullptr)->shape,
                        value);
  }
  // Makes a constant. `getValue(i)` returns the real number of element `i`.
  template <typename F>
  qir::Constant* MakeConstant(const qir::Shape& shape, F getValue) {
    const size_t count = shape.GetNumElements(), size = GetDataTypeSize(shape.type);
    auto bytes = context.AllocateArray<char>(count * size);
    for (size_t i = 0; i < count; ++i) {
      const float real = getValue(i);
      const auto [scale, zeroPoint] = GraphRunner::GetQuantisation(shape, i);
      const int32_t stored = shape.IsQuantized()     ? std::lround(real / scale) + zeroPoint
                             : size == sizeof(float) ? std::bit_cast<int32_t>(real)
                                                     : Float16::FromFloat(real);
      std::memcpy(bytes.data() + i * size, &stored, size);
    }
    return context.CreateConstant(shape, bytes.data());
  }

  // The window of a convolution or pool. Tests write it as {height, width, stride, padding,
  // dilation}, and leave out what has the usual value: {3, 3, {2, 2}} has a stride of 2.
  struct Window {
    uint32_t height = 3, width = 3;
    NNSize stride = {1, 1};
    NNPadding padding = {};
    NNSize dilation = {1, 1};
  };

  // Returns how often a window fits along an axis. `padding` is the sum of both sides.
  static uint32_t CountSteps(uint32_t extent, uint32_t padding, uint32_t taps, uint32_t stride,
                             uint32_t dilation) {
    const uint32_t windowExtent = (taps - 1) * dilation + 1;
    return extent + padding < windowExtent ? 0 : (extent + padding - windowExtent) / stride + 1;
  }
  // Returns the extents of the result if a window slides over an image.
  static qir::Dimensions Slide(const qir::Dimensions& image, const Window& w, uint32_t channels) {
    return {image[0],
            CountSteps(image[1], w.padding.top + w.padding.bottom, w.height, w.stride.height,
                       w.dilation.height),
            CountSteps(image[2], w.padding.left + w.padding.right, w.width, w.stride.width,
                       w.dilation.width),
            channels};
  }

  // Adds a convolution of class T with new weights. Its result has `channels` channels.
  template <typename T>
  qir::Tensor* Convolve(qir::Tensor* x, uint32_t channels, const Window& window,
                        uint32_t groups = 1) {
    const uint32_t height = window.height, width = window.width;
    const bool isDepthwise = std::is_same_v<T, qir::DepthwiseConv2DLayer>;
    const uint32_t inputs = x->shape[3] / groups;
    qir::Tensor* filter =
        MakeConstant(isDepthwise ? qir::Dimensions{1, height, width, channels}
                                 : qir::Dimensions{channels, height, width, inputs});
    const float range = 1 + std::sqrt(float(height * width * (isDepthwise ? 1 : inputs)));
    return Convolve<T>(x, filter, MakeBias(x, filter, channels), window, range);
  }
  // Adds a convolution with the given weights, whose results lie between -range and range.
  template <typename T>
  qir::Tensor* Convolve(qir::Tensor* x, qir::Tensor* filter, qir::Tensor* bias,
                        const Window& window, float range = 1) {
    return Add<T>(Type(Slide(x->shape, window, bias->shape[0]), range), {x, filter, bias},
                  NNSize{window.stride}, NNPadding{window.padding}, NNSize{window.dilation});
  }

  // Adds a pool of class T.
  template <typename T>
  qir::Tensor* Pool(qir::Tensor* x, const Window& window) {
    return Add<T>(Type(Slide(x->shape, window, x->shape[3])), {x},
                  NNSize{window.width, window.height}, NNSize{window.stride},
                  NNPadding{window.padding});
  }

  // Replaces each layer by those that the accelerator runs in its place. Returns false if a layer
  // can't run.
  bool Legalize() {
    for (auto position = graph.begin(); position != graph.end();) {
      qir::Layer& layer = *position++;
      auto expansion = target == compiler::TargetId::ZUNA_3_0
                           ? zuna::V3_0::Legalize(context, layer, options, questions)
                           : zuna::V1_X::Legalize(context, layer, target, options, questions);
      if (!expansion) return false;
      if (ReplaceLayerWith(layer, expansion->layers, expansion->results, false)) {
        graph.Erase(&layer);
      }
    }
    EXPECT_TRUE(llvm::all_of(graph, qir::ValidateLayer)) << Print();
    return true;
  }

  // Legalizes the graph, and expects it to compute the same as before, but for rounding. Quantised
  // outputs may be off by `steps` steps, and others by `steps` / 512, or by that part of the
  // expected number if it is above 1. Quantised 16-bit outputs may be off by `steps` times 2^-10 of
  // their range if the graph has tensors in half precision.
  void LegalizeAndCompare(float steps = 1) {
    const std::string whole = Print();
    ASSERT_TRUE(graph.Verify()) << whole;
    const auto before = GraphRunner::Run(graph);
    ASSERT_TRUE(Legalize()) << whole;
    ExpectNumbers(before, steps);
    if (testing::Test::HasFatalFailure()) ADD_FAILURE() << whole << "became\n" << Print();
  }

  // Compares the outputs of the graph with those from `before`, as LegalizeAndCompare does.
  template <typename Results>
  void ExpectNumbers(const Results& before, float steps = 1) {
    const auto after = GraphRunner::Run(graph);
    const bool usesHalves = llvm::any_of(graph, [](const qir::Layer& layer) {
      return layer.GetNumOutputs() && layer.GetOutput()->shape.type == qir::DataType::Float16;
    });
    for (size_t i = 0; i < before.size(); ++i) {
      const qir::Shape& shape = graph.outputs[i]->GetInput(0)->shape;
      // 64 steps of a 16-bit type are 2^-10 of its range.
      const float scale =
          shape.GetScale() * (usesHalves && GetDataTypeSize(shape.type) == 2 ? 64 : 1);
      ASSERT_EQ(after[i].size(), before[i].size());
      for (size_t j = 0; j < before[i].size(); ++j) {
        const float unit =
            shape.IsQuantized() ? scale : 0x1p-9f * std::max(1.0f, std::abs(before[i][j]));
        ASSERT_NEAR(after[i][j], before[i][j], 1.01f * steps * unit) << "at " << j;
      }
    }
  }

  const qir::DataType type;
  const compiler::TargetId::Kind target;
  CompilerOptions options;
  zuna::BufferQuestions questions = MakeQuestions(target);

 private:
  // Returns answers for an accelerator whose buffers have room for every layer. Before ZUNA 3.0, it
  // has no command for a DepthToSpaceLayer.
  static zuna::BufferQuestions MakeQuestions(compiler::TargetId::Kind target) {
    if (target == compiler::TargetId::ZUNA_3_0) {
      static auto& answers = *new zuna::V3_0::FitCache;
      return zuna::V3_0::MakeBufferQuestions({[](const qir::Layer&) { return ""; }, answers});
    }
    return {[](const qir::Layer&) { return true; },
            [](const qir::DepthToSpaceLayer&) { return false; }};
  }
};

}  // namespace quiren::test
