#include "tests/support/ZunaRun.h"

// Networks of a few layers that are easily compiled wrongly. They run on the simulated accelerator.

namespace quiren::zuna::V3_0 {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using namespace qir;             // NOLINT
using test::ZunaGraph;

constexpr DataType kInt8 = DataType::Int8Symmetric, kUInt8 = DataType::UInt8Asymmetric,
                   kInt16 = DataType::Int16Symmetric, kHalf = DataType::Float16;

// Returns the part of `x` that begins at this element and has these extents.
Tensor* Slice(ZunaGraph& g, Tensor* x, std::vector<int32_t> begin, const Dimensions& dims) {
  return g.Add<SliceLayer>({x->shape.type, dims, x->shape.quant},
                           {x, g.MakeInts(std::move(begin)),
                            g.MakeInts(std::vector<int32_t>(dims.begin(), dims.end()))});
}

// Returns `x` with its rows as channels.
Tensor* MoveRowsToChannels(ZunaGraph& g, Tensor* x) {
  const Shape& s = x->shape;
  return g.Add<TransposeLayer>({s.type, {s[0], s[2], s[3], s[1]}, s.quant},
                               {x, g.MakeInts({0, 2, 3, 1})});
}

// Convolves `x` with another tensor of the network as the filter.
Tensor* ConvolveBy(ZunaGraph& g, Tensor* x, Tensor* filter) {
  return g.Convolve<Conv2DLayer>(x, filter, g.MakeBias(x, filter, filter->shape[0]),
                                 {filter->shape[1], filter->shape[2]}, 4);
}

// Returns a 3-D convolution of `x` with 2 x 2 x 2 taps, whose result has the extents `to`.
Tensor* Convolve3D(ZunaGraph& g, Tensor* x, const Dimensions& to) {
  Tensor* filter = g.MakeConstant({to.Back(), 2, 2, 2, x->shape.Back()});
  return g.Add<Conv3DLayer>(g.Type(to, 9), {x, filter, g.MakeBias(x, filter, to.Back())},
                            NNSize3D{1, 1, 1}, NNPadding3D{}, NNSize3D{1, 1, 1});
}

const struct {
  const char* name;
  DataType type;
  Tensor* (*build)(ZunaGraph&);
  float steps = 1;  // by which results may be off
  const char* argument = "--relax-fp32";
} kNetworks[] = {
    {"a dilated convolution to few channels", kUInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.Convolve<Conv2DLayer>(g.AddInput({1, 4, 10, 5}), 2,
                                           {3, 3, {1, 1}, {2, 2, 2, 2}, {1, 2}});
       return g.Add<ReLULayer>({x});
     }},
    {"a batch, convolved by a filter that is dilated along one axis", kUInt8,
     [](ZunaGraph& g) {
       return g.Convolve<Conv2DLayer>(g.AddInput({2, 1, 10, 4}), 5, {1, 3, {1, 1}, {}, {2, 1}});
     }},
    {"an 8-bit result from half precision and a filter with a scale for each output", kHalf,
     [](ZunaGraph& g) {
       static constexpr float kScales[] = {0.005f, 0.01f, 0.002f, 0.006f};
       const Shape type(kInt8, {4, 1, 1, 16}, QuantInfo(kScales, {}));
       Tensor* filter = g.MakeConstant(
           type, [](size_t i) { return 100 * kScales[i / 16] * std::sin(i * 1.7f); });
       Tensor* bias = g.MakeConstant({kHalf, {4}}, [](size_t i) { return 0.1f * i; });
       Tensor* x = g.Convolve<Conv2DLayer>(g.AddInput({1, 4, 4, 16}), filter, bias, {1, 1});
       return g.Add<QuantizeLayer>({kUInt8, x->shape, 0.02f, 128}, {x});
     }},
    {"a part of an image with another scale", kUInt8,
     [](ZunaGraph& g) {
       Tensor* part = Slice(g, g.AddInput({1, 4, 9, 16}), {0, 2, 3, 0}, {1, 2, 5, 16});
       part->shape.quant = g.Type({1}, 2).quant;
       return part;
     }},
    {"the mean over batch and rows, with a smaller scale", kInt8,
     [](ZunaGraph& g) {
       return g.Add<MeanLayer>(g.Type({1, 1, 4, 16}, 0.5f),
                               {g.AddInput({4, 3, 4, 16}), g.MakeInts({0, 1})}, true);
     }},
    {"a filter that is computed, and consists of some channels of a pixel", kUInt8,
     [](ZunaGraph& g) {
       Tensor* x = Slice(g, g.AddInput({1, 4, 9, 16}), {0, 2, 8, 1}, {1, 1, 1, 3});
       g.AddOutput(x);
       return ConvolveBy(g, x, x);
     }},
    {"the same with an image of one pixel", kUInt8,
     [](ZunaGraph& g) {
       Tensor* x = Slice(g, g.AddInput({1, 1, 1, 16}), {0, 0, 0, 1}, {1, 1, 1, 3});
       g.AddOutput(x);
       return ConvolveBy(g, x, x);
     }},
    {"a computed filter of one channel", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({1, 2, 2, 1});
       return ConvolveBy(g, x, x);
     }},
    {"a transposed convolution whose rows become channels", kInt16,
     [](ZunaGraph& g) {
       Tensor *x = g.AddInput({1, 8, 2, 20}), *filter = g.MakeConstant({2, 2, 2, 20});
       x = g.Add<TransposeConv2DLayer>(g.Type({1, 16, 4, 2}, 9),
                                       {x, filter, g.MakeBias(x, filter, 2)}, NNSize{2, 2},
                                       NNPadding{}, NNSize{1, 1});
       g.AddOutput(g.Add<ReLULayer>({x}));
       return MoveRowsToChannels(g, x);
     }},
    {"channels that become pixels, as two outputs", kUInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.Add<DepthToSpaceLayer>(g.Type({1, 4, 2, 1}), {g.AddInput({1, 2, 1, 4})}, 2u);
       g.AddOutput(x);
       return x;
     }},
    {"a part of an output that another layer reads", kInt16,
     [](ZunaGraph& g) {
       Tensor *a = g.AddInput({1, 2, 6, 4}), *b = g.AddInput({1, 2, 6, 4});
       Tensor* product = g.Add<ElementWiseMulLayer>({a, b});
       g.AddOutput(g.Add<ConcatLayer>(g.Type({1, 2, 6, 8}), {product, a}, 3u));
       return g.Add<ElementWiseAddLayer>(g.Type({1, 2, 6, 4}, 2), {b, product});
     }},
    {"the mean of a single pixel", kUInt8,
     [](ZunaGraph& g) {
       return g.Add<MeanLayer>(g.Type({1, 1, 1, 16}),
                               {g.AddInput({1, 1, 1, 16}), g.MakeInts({1, 2})}, true);
     }},
    {"a pool of one pixel that takes every second one", kInt8,
     [](ZunaGraph& g) {
       return g.Pool<AvgPool2DLayer>(g.AddInput({1, 7, 8, 16}), {1, 1, {2, 2}});
     }},
    {"a softmax in DLFloat16", kUInt8,
     [](ZunaGraph& g) {
       return g.Add<SoftMaxLayer>(g.Type({3, 10}), {g.AddInput({3, 10})}, 1.0f, 1u);
     },
     1, "--use-dlf16"},
    {"phases of a dilated convolution, in a batch whose images fill no whole lines", kHalf,
     [](ZunaGraph& g) {
       return g.Convolve<Conv2DLayer>(g.AddInput({3, 5, 5, 16}), 100, {1, 1, {1, 1}, {}, {4, 4}});
     }},
    {"a product with one channel of another image", kUInt8,
     [](ZunaGraph& g) {
       Tensor* x = Slice(g, g.AddInput({1, 3, 5, 3}), {0, 0, 0, 2}, {1, 3, 5, 1});
       return g.Add<ElementWiseMulLayer>({g.AddInput({1, 3, 5, 16}), x});
     }},
    {"two 3-D convolutions, the first of which is also an output", kHalf,
     [](ZunaGraph& g) {
       Tensor* x = Convolve3D(g, g.AddInput({1, 4, 6, 6, 8}), {1, 3, 5, 5, 8});
       g.AddOutput(x);
       return Convolve3D(g, x, {1, 2, 4, 4, 8});
     },
     8},
    {"a 3-D convolution with an activation", kInt8,
     [](ZunaGraph& g) {
       return g.Add<ReLULayer>({Convolve3D(g, g.AddInput({1, 4, 6, 6, 8}), {1, 3, 5, 5, 8})});
     }},
    {"a 3-D convolution whose filter is loaded in parts", kInt8,
     [](ZunaGraph& g) { return Convolve3D(g, g.AddInput({1, 2, 3, 3, 256}), {1, 1, 2, 2, 256}); }},
    {"80,000 channels as two outputs", kUInt8,
     [](ZunaGraph& g) {
       Tensor *x = g.AddInput({1, 1, 1, 40000}), *y = g.AddInput({1, 1, 1, 40000});
       x = g.Add<ConcatLayer>(g.Type({1, 1, 1, 80000}), {x, y}, 3u);
       g.AddOutput(x);
       return x;
     }},
    {"an image that becomes 76,800 channels", kUInt8,
     [](ZunaGraph& g) {
       return g.Add<ReshapeLayer>(g.Type({1, 76800}), {g.AddInput({1, 160, 160, 3})});
     }},
    {"two convolutions with the same filter but different strides", kInt8,
     [](ZunaGraph& g) {
       Tensor *x = g.AddInput({1, 8, 8, 20}), *filter = g.MakeConstant({1, 3, 3, 20});
       Tensor* bias = g.MakeBias(x, filter, 20);
       g.AddOutput(g.Convolve<DepthwiseConv2DLayer>(x, filter, bias, {}, 4));
       return g.Convolve<DepthwiseConv2DLayer>(x, filter, bias, {3, 3, {2, 2}}, 4);
     }},
    {"a filter that is also added to each channel", kUInt8,
     [](ZunaGraph& g) {
       Tensor *x = g.AddInput({1, 4, 4, 1}), *filter = g.MakeConstant({1, 2, 2, 1});
       g.AddOutput(g.Add<ElementWiseAddLayer>({g.AddInput({1, 2, 2, 16}), filter}));
       return g.Convolve<Conv2DLayer>(x, filter, g.MakeBias(x, filter, 1), {2, 2}, 4);
     }},
    {"a constant of 32 bits", kUInt8,
     [](ZunaGraph& g) {
       Tensor* constant = g.MakeConstant({DataType::Int32Symmetric, {2, 5}, 0.01f},
                                         [](size_t i) { return 0.1f * i; });
       Tensor* bytes = g.Add<RequantizeLayer>(g.Type({2, 5}), {constant});
       return g.Add<ElementWiseAddLayer>({g.AddInput({2, 5}), bytes});
     }},
    {"products far beyond the range of the result", kInt8,
     [](ZunaGraph& g) {
       Tensor* small = g.AddInput(g.Type({1, 8, 8, 16}, 0.05f));
       return g.Add<ElementWiseMulLayer>(g.Type({1, 8, 8, 16}, 4e-4f),
                                         {g.AddInput({1, 8, 8, 16}), small});
     }},
    {"products with 0 and 1, in the scale of the other operand", kInt8,
     [](ZunaGraph& g) {
       Tensor* mask = g.MakeConstant({kInt8, {1, 4, 4, 16}, 1, 0}, [](size_t i) { return i % 2; });
       Tensor* x = g.Add<ElementWiseMulLayer>({g.AddInput({1, 4, 4, 16}), mask});
       return g.Add<ElementWiseMulLayer>({x, mask});
     }},
    {"a hard swish of numbers below -3", kUInt8,
     [](ZunaGraph& g) {
       Tensor* factor = g.MakeConstant(g.Type({16}, 5), [](size_t) { return 5; });
       Tensor* x = g.Add<ChannelWiseMulLayer>(g.Type({1, 4, 4, 16}, 5),
                                              {g.AddInput({1, 4, 4, 16}), factor});
       return g.Add<HardSwishLayer>({x});
     },
     2},
    {"a convolution of some channels from the middle", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = Slice(g, g.AddInput({1, 8, 8, 32}), {0, 0, 0, 3}, {1, 8, 8, 12});
       return g.Convolve<Conv2DLayer>(x, 16, {});
     }},
    {"a depthwise convolution of some channels, which nearly fill the buffer", kHalf,
     [](ZunaGraph& g) {
       Tensor* x = Slice(g, g.AddInput({1, 6, 6, 1049}), {0, 0, 0, 25}, {1, 6, 6, 1024});
       return g.Convolve<DepthwiseConv2DLayer>(x, 1024, {3, 3, {2, 2}});
     }},
    {"a transpose of batch and rows, 65,536 together", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({256, 256, 1, 2});
       return g.Add<TransposeLayer>(x->shape, {x, g.MakeInts({1, 0, 2, 3})});
     }},
    {"two reshapes that would have too many rows as one", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.Add<ReshapeLayer>(g.Type({257, 1, 300, 2}), {g.AddInput({257, 300, 1, 2})});
       return g.Add<ReshapeLayer>(g.Type({1, 100, 771, 2}), {x});
     }},
    {"two reshapes to a single pixel, of images with 80,000 rows in all", kHalf,
     [](ZunaGraph& g) {
       Tensor* x = g.Add<ReshapeLayer>(g.Type({2, 200, 200, 2}), {g.AddInput({2, 40000, 1, 2})});
       return g.Add<ReshapeLayer>(g.Type({1, 160000}), {x});
     }},
    {"columns of padding before a convolution that leaves out a row", kUInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.Add<PadLayer>(
           g.Type({1, 6, 7, 8}), {g.AddInput({1, 6, 5, 8}), g.MakePairs({0, 0, 0, 0, 1, 1, 0, 0})});
       return g.Convolve<Conv2DLayer>(x, 16, {3, 3, {2, 2}});
     }},
    {"a dilated window that fits the buffer only without its gaps", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({1, 20, 20, 1024});
       Tensor* filter = g.MakeConstant(g.Type({4, 3, 3, 1024}),
                                       [](size_t i) { return 0.25f * std::sin(i * 1.7f); });
       return g.Convolve<Conv2DLayer>(x, filter, g.MakeBias(x, filter, 4),
                                      {3, 3, {1, 1}, {}, {8, 8}}, 30);
     }},
    {"a convolution of an activation that is concatenated with itself", kUInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.Add<ReLULayer>({g.AddInput({1, 8, 8, 16})});
       x = g.Add<ConcatLayer>(g.Type({1, 8, 8, 32}), {x, x}, 3u);
       return g.Convolve<Conv2DLayer>(x, 16, {3, 3, {1, 1}, {1, 1, 1, 1}});
     }},
    {"a convolution of another one that is concatenated with an input, in tiles", kHalf,
     [](ZunaGraph& g) {
       const ZunaGraph::Window window{3, 3, {1, 1}, {1, 1, 1, 1}};
       Tensor* x = g.Convolve<Conv2DLayer>(g.AddInput({1, 32, 32, 16}), 64, window);
       x = g.Add<ConcatLayer>(g.Type({1, 32, 32, 128}), {x, g.AddInput({1, 32, 32, 64})}, 3u);
       return g.Convolve<Conv2DLayer>(x, 16, window);
     },
     8},
};

class SmallNetworksTest : public ZunaPhoneTest {};

TEST_P(SmallNetworksTest, GiveTheResultsOfPlainKernels) {
  for (const auto& [name, type, build, steps, argument] : kNetworks) {
    for (const char* level : {"--opt=0", "--opt=1", "--opt=2", "--opt=3"}) {
      SCOPED_TRACE(fmt::format("{} with {}", name, level));
      ZunaGraph graph(type, target);
      graph.AddOutput(build(graph));
      EXPECT_TRUE(IsTaken(graph));
      EXPECT_LE(RunAndCompare(graph, {"test", level, argument}), 1.01f * steps);
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Generation, SmallNetworksTest,
                         testing::Values(std::pair(TargetId::ZUNA_3_0, 3000000)));

}  // namespace
}  // namespace quiren::zuna::V3_0
