#include "tests/support/ZunaRun.h"

// Layers whose numbers reach the limits of a type: of an operand, of the result, or of half
// precision, in which some functions of integers are computed. Half precision ends at 65,504 and
// has 11 significant bits.

namespace quiren::zuna {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using namespace qir;             // NOLINT
using test::ZunaGraph;

constexpr DataType kUInt8 = DataType::UInt8Asymmetric, kInt16 = DataType::Int16Symmetric,
                   kHalf = DataType::Float16;
const Dimensions kImage{1, 4, 4, 16};

// Returns the sum of a new input of type `from` along `axes`, which keep an extent of 1.
Tensor* Sum(ZunaGraph& g, const Shape& from, const Shape& to, std::vector<int32_t> axes) {
  return g.Add<SumLayer>(to, {g.AddInput(from), g.MakeInts(std::move(axes))}, /*keepDims=*/true);
}

// Returns the quadratic means of windows of 2 x 2 pixels: the root of the mean of their squares.
// The input reaches from -200 to 55.
Tensor* AddQuadraticMean(ZunaGraph& g, const Shape& to) {
  return g.Add<L2Pool2DLayer>(to, {g.AddInput({kUInt8, {1, 8, 8, 16}, 1, 200})},
                              /*filterShape=*/NNSize{2, 2}, /*stride=*/NNSize{2, 2}, NNPadding{});
}

// The layers that the first test computes. For example, third powers of numbers up to 63 reach
// 250,047, which half precision can't hold.
//
// A type such as {kUInt8, kImage, 4, 128} has a scale of 4 and a zero point of 128.
const struct {
  const char* name;
  Tensor* (*build)(ZunaGraph&);  // adds the layer with its inputs, and returns its result
  float range;  // inputs lie between -range and range, as far as their type reaches
  TargetId::Kind onlyFrom = TargetId::UnknownTarget;  // older generations don't take the layer
} kLayers[] = {
    {"the sum of 1,024 pixels",
     [](ZunaGraph& g) {
       return Sum(g, {kUInt8, {1, 32, 32, 16}, 1}, {kUInt8, {1, 1, 1, 16}, 1024}, {1, 2});
     },
     255},
    {"the sum of 90,000 pixels",
     [](ZunaGraph& g) {
       return Sum(g, {kUInt8, {1, 300, 300, 8}, 1}, {kUInt8, {1, 1, 1, 8}, 65536}, {1, 2});
     },
     255},
    {"the sum over the images of a batch and their rows",
     [](ZunaGraph& g) {
       return Sum(g, {kUInt8, {4, 32, 3, 600}, 16}, {kUInt8, {1, 1, 3, 600}, 2048}, {0, 1});
     },
     4080},
    {"third powers",
     [](ZunaGraph& g) {
       Tensor* three = g.MakeConstant(Shape(kUInt8, {1}), [](size_t) { return 3; });
       return g.Add<PowLayer>({kUInt8, kImage, 1024}, {g.AddInput({kUInt8, kImage, 0.25f}), three});
     },
     63},
    {"squared differences",
     [](ZunaGraph& g) {
       const Shape type(kUInt8, kImage, 4);
       Tensor *x = g.AddInput(type), *y = g.AddInput(type);
       return g.Add<SquaredDifferenceLayer>({kUInt8, kImage, 4096}, {x, y});
     },
     1020},
    {"half-precision products as 16-bit integers",
     [](ZunaGraph& g) {
       Tensor *x = g.AddInput({kHalf, kImage}), *y = g.AddInput({kHalf, kImage});
       return g.Add<ElementWiseMulLayer>({kInt16, kImage, 3072}, {x, y});
     },
     3000},
    {"half-precision numbers times a factor for each channel, as 16-bit integers",
     [](ZunaGraph& g) {
       Tensor* factors = g.MakeConstant(Shape(kHalf, {16}), [](size_t i) { return 3000 - i; });
       return g.Add<ChannelWiseMulLayer>({kInt16, kImage, 8192},
                                         {g.AddInput({kHalf, kImage}), factors});
     },
     3000},
    {"half-precision numbers plus an addend for each channel, as 16-bit integers",
     [](ZunaGraph& g) {
       Tensor* addends = g.MakeConstant(Shape(kHalf, {16}), [](size_t i) { return i * 3000; });
       return g.Add<ChannelWiseAddLayer>({kInt16, kImage, 3072},
                                         {g.AddInput({kHalf, kImage}), addends});
     },
     60'000},
    {"half-precision results from 16-bit integers",
     [](ZunaGraph& g) {
       Tensor *x = g.AddInput({kInt16, kImage, 1e-5f}), *y = g.AddInput({kInt16, kImage, 1e-4f});
       g.AddOutput(g.Add<SigmoidLayer>({kHalf, kImage}, {x}));
       return g.Add<ElementWiseSubLayer>({kHalf, kImage}, {x, y});
     },
     3},
    {"half-precision results from 8-bit integers",
     [](ZunaGraph& g) {
       Tensor *x = g.AddInput({kUInt8, kImage, 0.01f, 128}),
              *y = g.AddInput({kUInt8, kImage, 0.1f, 128});
       g.AddOutput(g.Add<ElementWiseMaxLayer>({kHalf, kImage}, {x, y}));
       return g.Add<ElementWiseSubLayer>({kHalf, kImage}, {x, y});
     },
     10, TargetId::ZUNA_3_0},
    {"quadratic means of an input that reaches further below 0 than above",
     [](ZunaGraph& g) { return AddQuadraticMean(g, {kUInt8, {1, 4, 4, 16}, 1}); }, 200},
    {"quadratic means in finer steps than the input",
     [](ZunaGraph& g) { return AddQuadraticMean(g, {kUInt8, {1, 4, 4, 16}, 0.7f}); }, 200},
    {"squared differences in far finer steps than the inputs",
     [](ZunaGraph& g) {
       Tensor *x = g.AddInput({kUInt8, kImage, 0.01f}), *y = g.AddInput({kUInt8, kImage, 0.011f});
       return g.Add<SquaredDifferenceLayer>({kUInt8, kImage, 1e-5f}, {x, y});
     },
     2.5f},
    {"squared differences of 16-bit integers",
     [](ZunaGraph& g) {
       Tensor *x = g.AddInput({kInt16, kImage, 1e-4f}), *y = g.AddInput({kInt16, kImage, 1e-4f});
       return g.Add<SquaredDifferenceLayer>({kInt16, kImage, 3e-4f}, {x, y});
     },
     3},
    {"a resize of large positive and negative numbers in finer steps",
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({kUInt8, {1, 16, 16, 16}, 0.7f, 128});
       return g.Add<ResizeLayer>({kUInt8, {1, 31, 31, 16}, 0.01f, 128}, {x}, ResizeMode::kBilinear,
                                 /*alignCorners=*/true, /*halfPixelCenters=*/false);
     },
     80},
    {"means of a padded volume in finer steps",
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({kUInt8, {1, 5, 6, 6, 16}, 1, 128});
       return g.Add<AvgPool3DLayer>({kUInt8, {1, 5, 6, 6, 16}, 0.25f, 128}, {x}, NNSize3D{3, 3, 3},
                                    NNSize3D{1, 1, 1}, NNPadding3D{1, 1, 1, 1, 1, 1});
     },
     127},
    {"means in finer steps, with a stride of 5",
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({kUInt8, {1, 10, 10, 16}, 1, 128});
       return g.Add<AvgPool2DLayer>({kUInt8, {1, 2, 2, 16}, 0.25f, 128}, {x}, NNSize{5, 5},
                                    NNSize{5, 5}, NNPadding{});
     },
     127},
    {"means of 16-bit integers in finer steps",
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({kInt16, {1, 16, 16, 16}, 1});
       return g.Add<AvgPool2DLayer>({kInt16, {1, 2, 2, 16}, 0x1p-7f}, {x}, NNSize{8, 8},
                                    NNSize{8, 8}, NNPadding{});
     },
     600},
    {"quadratic means of a volume that reaches further below 0 than above",
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({kUInt8, {1, 5, 6, 6, 16}, 1, 200});
       return g.Add<L2Pool3DLayer>({kUInt8, {1, 4, 5, 5, 16}, 1}, {x}, NNSize3D{2, 2, 2},
                                   NNSize3D{1, 1, 1}, NNPadding3D{});
     },
     200},
    {"normalised numbers whose variance is smaller than the epsilon that is added to it",
     [](ZunaGraph& g) {
       const Shape one(kHalf, {1, 4, 4, 1});
       Tensor *x = g.AddInput({kHalf, kImage}), *axis = g.MakeInts({3});
       x = g.Add<ElementWiseSubLayer>({x, g.Add<MeanLayer>(one, {x, axis}, true)});
       Tensor* variance = g.Add<MeanLayer>(one, {g.Add<SquareLayer>({x}), axis}, true);
       Tensor* epsilon = g.MakeConstant({kHalf, {1}}, [](size_t) { return 5e-4f; });
       variance = g.Add<ElementWiseAddLayer>(one, {variance, epsilon});
       return g.Add<ElementWiseMulLayer>({x, g.Add<RSqrtLayer>({variance})});
     },
     0.03f, TargetId::ZUNA_2_0},
    {"quotients in finer steps than the dividends",
     [](ZunaGraph& g) {
       Tensor* divisors =
           g.MakeConstant({kUInt8, {16}, 0.05f}, [](size_t i) { return i * 0.7f + 0.1f; });
       return g.Add<ElementWiseDivLayer>({kUInt8, kImage, 0.05f},
                                         {g.AddInput({kUInt8, kImage, 1}), divisors});
     },
     255},
    {"reciprocals of 16-bit integers, in a small part of the range of their type",
     [](ZunaGraph& g) {
       const Shape half(kHalf, kImage), type(kInt16, kImage, 0x1p-12f);
       Tensor *x = g.Add<SigmoidLayer>(type, {g.AddInput(half)}),
              *exponent = g.MakeConstant({kInt16, {1}, 0.5f}, [](size_t) { return -1; });
       return g.Add<PowLayer>({kInt16, kImage, 0x1p-4f}, {x, exponent});
     },
     2, TargetId::ZUNA_2_0},
};

class EdgesOfTypes : public ZunaPhoneTest {};

// A result may be off by one step of its type. If it had been cut off on the way, it would be off
// by far more. The limit is 1.01, since the comparison itself can round.
TEST_P(EdgesOfTypes, CutOffNothing) {
  for (const auto& [name, build, range, onlyFrom] : kLayers) {
    if (target < onlyFrom) continue;
    SCOPED_TRACE(name);
    ZunaGraph graph(kUInt8, target);
    graph.AddOutput(build(graph));
    EXPECT_TRUE(IsTaken(graph));
    EXPECT_LE(RunAndCompare(graph, {"test"}, range), 1.01f);
  }
}

// Layers that are computed once with tiny operands, and once with operands that are too large for
// half precision. `unit` is the scale of 8-bit operands. The scale of the result depends on it if
// the result does.
const struct {
  const char* name;
  Tensor* (*build)(ZunaGraph&, float unit);
  TargetId::Kind onlyFrom = TargetId::UnknownTarget;
} kScaledLayers[] = {
    {"a sum",
     [](ZunaGraph& g, float unit) {
       return Sum(g, {kUInt8, {1, 32, 32, 16}, unit}, {kUInt8, {1, 1, 1, 16}, 1024 * unit}, {1, 2});
     }},
    {"a sum of 16-bit integers",
     [](ZunaGraph& g, float unit) {
       const float step = unit / 256;
       return Sum(g, {kInt16, {2, 4, 5, 8}, step}, {kInt16, {2, 1, 1, 8}, 20 * step}, {1, 2});
     }},
    {"quotients",
     [](ZunaGraph& g, float unit) {
       Tensor *x = g.AddInput({kUInt8, kImage, unit}), *y = g.AddInput({kUInt8, {1}, unit});
       return g.Add<ElementWiseDivLayer>({kUInt8, kImage, 0.02f}, {x, y});
     },
     TargetId::ZUNA_2_0},
    {"the reciprocals of square roots",
     [](ZunaGraph& g, float unit) {
       // The smallest operand but 0 is `unit`. Its result, the largest, has 128 steps.
       const float step = 1 / std::sqrt(unit) / 128;
       return g.Add<RSqrtLayer>({kUInt8, kImage, step}, {g.AddInput({kUInt8, kImage, unit})});
     },
     TargetId::ZUNA_2_0},
    {"normalised rows",
     [](ZunaGraph& g, float unit) {
       Tensor *x = g.AddInput({kUInt8, {2, 5, 16}, unit, 128}), *factors = g.MakeConstant({16});
       return g.Add<LayerNormLayer>(g.Type(x->shape, 4), {x, factors, factors},
                                    /*beginNormAxis=*/-1, /*beginParamsAxis=*/-1);
     },
     TargetId::ZUNA_2_0},
};

TEST_P(EdgesOfTypes, KeepThePrecisionOfTinyAndLargeNumbers) {
  for (const auto& [name, build, onlyFrom] : kScaledLayers) {
    // 8-bit operands can be up to 255 times as large: about 0.00006 or 1,000,000.
    for (const float unit : {0x1p-22f, 0x1p12f}) {
      if (target < onlyFrom) continue;
      SCOPED_TRACE(fmt::format("{} in steps of {}", name, unit));
      ZunaGraph graph(kUInt8, target);
      graph.AddOutput(build(graph, unit));
      EXPECT_TRUE(IsTaken(graph));
      EXPECT_LE(RunAndCompare(graph, {"test"}, 256 * unit), 1.01f);
    }
  }
}

// Generations of ZUNA, each with its version in the configuration of the simulated phone.
INSTANTIATE_TEST_SUITE_P(Generations, EdgesOfTypes,
                         testing::Values(std::pair(TargetId::ZUNA_1_5, 1005000),
                                         std::pair(TargetId::ZUNA_2_0, 2000000),
                                         std::pair(TargetId::ZUNA_2_1, 2001000),
                                         std::pair(TargetId::ZUNA_3_0, 3000000)));

}  // namespace
}  // namespace quiren::zuna
