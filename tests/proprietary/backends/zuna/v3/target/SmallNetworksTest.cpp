#include "tests/support/ZunaRun.h"

// Networks of a few layers that are easily compiled wrongly. They run on the simulated accelerator.
//
// Inputs lie between -1 and 1, unless their type has a smaller range. `g.Type(dims, range)` is a
// type for numbers between -range and range. A window for a convolution or pool has the fields
// {height, width, stride, padding, dilation}, with the padding {top, right, bottom, left}.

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

// Returns `x` with its rows as channels, its columns as rows, and its channels as columns.
Tensor* MoveRowsToChannels(ZunaGraph& g, Tensor* x) {
  const Shape& s = x->shape;
  return g.Add<TransposeLayer>({s.type, {s[0], s[2], s[3], s[1]}, s.quant},
                               {x, g.MakeInts({0, 2, 3, 1})});
}

// Convolves `x` with another tensor of the network as the filter.
Tensor* ConvolveBy(ZunaGraph& g, Tensor* x, Tensor* filter) {
  return g.Convolve<Conv2DLayer>(x, filter, g.MakeBias(x, filter, filter->shape[0]),
                                 {filter->shape[1], filter->shape[2]}, /*range=*/4);
}

// Returns a 3-D convolution of `x` with 2 x 2 x 2 taps, whose result has the extents `to`.
Tensor* Convolve3D(ZunaGraph& g, Tensor* x, const Dimensions& to) {
  Tensor* filter = g.MakeConstant({to.Back(), 2, 2, 2, x->shape.Back()});
  return g.Add<Conv3DLayer>(g.Type(to, /*range=*/9), {x, filter, g.MakeBias(x, filter, to.Back())},
                            NNSize3D{1, 1, 1}, NNPadding3D{}, NNSize3D{1, 1, 1});
}

const struct {
  const char* name;
  DataType type;                 // of all tensors, unless `build` chooses another
  Tensor* (*build)(ZunaGraph&);  // adds the layers, and returns the last output
  // By how many steps results may be off. A step is the scale of a quantised output. For half
  // precision, it is 1/512, or 1/512 of the expected number if that is above 1.
  float steps = 1;
  const char* argument = "--relax-fp32";  // for the compiler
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
       part->shape.quant = g.Type({1}, /*range=*/2).quant;
       return part;
     }},
    {"the mean over batch and rows, with a smaller scale", kInt8,
     [](ZunaGraph& g) {
       return g.Add<MeanLayer>(g.Type({1, 1, 4, 16}, /*range=*/0.5f),
                               {g.AddInput({4, 3, 4, 16}), g.MakeInts({0, 1})},
                               /*keepDims=*/true);
     }},
    {"a filter that is computed, and consists of some channels of a pixel", kUInt8,
     [](ZunaGraph& g) {
       Tensor* x = Slice(g, g.AddInput({1, 4, 9, 16}), {0, 2, 8, 1}, {1, 1, 1, 3});
       g.AddOutput(x);
       return ConvolveBy(g, x, x);
     }},
    {"a filter that is computed, and consists of some channels of an image of one pixel", kUInt8,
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
       x = g.Add<TransposeConv2DLayer>(g.Type({1, 16, 4, 2}, /*range=*/9),
                                       {x, filter, g.MakeBias(x, filter, 2)}, NNSize{2, 2},
                                       NNPadding{}, NNSize{1, 1});
       g.AddOutput(g.Add<ReLULayer>({x}));
       return MoveRowsToChannels(g, x);
     }},
    {"channels that become pixels, as two outputs", kUInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.Add<DepthToSpaceLayer>(g.Type({1, 4, 2, 1}), {g.AddInput({1, 2, 1, 4})},
                                            /*blockSize=*/2u);
       g.AddOutput(x);
       return x;
     }},
    {"a part of an output that another layer reads", kInt16,
     [](ZunaGraph& g) {
       Tensor *a = g.AddInput({1, 2, 6, 4}), *b = g.AddInput({1, 2, 6, 4});
       Tensor* product = g.Add<ElementWiseMulLayer>({a, b});
       g.AddOutput(g.Add<ConcatLayer>(g.Type({1, 2, 6, 8}), {product, a}, /*axis=*/3u));
       return g.Add<ElementWiseAddLayer>(g.Type({1, 2, 6, 4}, /*range=*/2), {b, product});
     }},
    {"the mean of a single pixel", kUInt8,
     [](ZunaGraph& g) {
       return g.Add<MeanLayer>(g.Type({1, 1, 1, 16}),
                               {g.AddInput({1, 1, 1, 16}), g.MakeInts({1, 2})},
                               /*keepDims=*/true);
     }},
    {"a pool of one pixel that takes every second one", kInt8,
     [](ZunaGraph& g) {
       return g.Pool<AvgPool2DLayer>(g.AddInput({1, 7, 8, 16}), {1, 1, {2, 2}});
     }},
    {"a softmax in DLFloat16", kUInt8,
     [](ZunaGraph& g) {
       return g.Add<SoftMaxLayer>(g.Type({3, 10}), {g.AddInput({3, 10})}, /*beta=*/1.0f,
                                  /*axis=*/1u);
     },
     1, "--use-dlf16"},
    // The compiler replaces the convolution by plain ones. Each of them computes a phase: the
    // outputs that lie 4 rows and 4 columns apart. An image of the result has 5 * 5 * 100 * 2
    // bytes, which isn't a multiple of the 16 bytes that a line of memory has.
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
    // The filter has 256 * 2 * 2 * 2 * 256 bytes. That is 512 KB, the size of the whole convolution
    // buffer, which also needs room for the input.
    {"a 3-D convolution whose filter is loaded in parts", kInt8,
     [](ZunaGraph& g) { return Convolve3D(g, g.AddInput({1, 2, 3, 3, 256}), {1, 1, 2, 2, 256}); }},
    // Commands have 16 bits for the number of channels. So they can't copy a pixel with more than
    // 65,535 channels as a whole, neither in this network nor in the next one.
    {"80,000 channels as two outputs", kUInt8,
     [](ZunaGraph& g) {
       Tensor *x = g.AddInput({1, 1, 1, 40000}), *y = g.AddInput({1, 1, 1, 40000});
       x = g.Add<ConcatLayer>(g.Type({1, 1, 1, 80000}), {x, y}, /*axis=*/3u);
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
       g.AddOutput(g.Convolve<DepthwiseConv2DLayer>(x, filter, bias, {}, /*range=*/4));
       return g.Convolve<DepthwiseConv2DLayer>(x, filter, bias, {3, 3, {2, 2}}, /*range=*/4);
     }},
    // The convolution needs the constant in the layout of a filter, and the sum in that of an
    // image.
    {"a filter that is also added to each channel", kUInt8,
     [](ZunaGraph& g) {
       Tensor *x = g.AddInput({1, 4, 4, 1}), *filter = g.MakeConstant({1, 2, 2, 1});
       g.AddOutput(g.Add<ElementWiseAddLayer>({g.AddInput({1, 2, 2, 16}), filter}));
       return g.Convolve<Conv2DLayer>(x, filter, g.MakeBias(x, filter, 1), {2, 2}, /*range=*/4);
     }},
    // The compiler itself must convert this constant to 8 bits, since no command does that.
    {"a constant of 32 bits", kUInt8,
     [](ZunaGraph& g) {
       Tensor* constant = g.MakeConstant({DataType::Int32Symmetric, {2, 5}, 0.01f},
                                         [](size_t i) { return 0.1f * i; });
       Tensor* bytes = g.Add<RequantizeLayer>(g.Type({2, 5}), {constant});
       return g.Add<ElementWiseAddLayer>({g.AddInput({2, 5}), bytes});
     }},
    // Products reach 0.05, and must be cut off near 0.0004.
    {"products far beyond the range of the result", kInt8,
     [](ZunaGraph& g) {
       Tensor* small = g.AddInput(g.Type({1, 8, 8, 16}, /*range=*/0.05f));
       return g.Add<ElementWiseMulLayer>(g.Type({1, 8, 8, 16}, /*range=*/4e-4f),
                                         {g.AddInput({1, 8, 8, 16}), small});
     }},
    // To convert these products to the scale of the result, they would be multiplied by 1. The
    // engine can't do that, so the compiler must use the next smaller factor.
    {"products with 0 and 1, in the scale of the other operand", kInt8,
     [](ZunaGraph& g) {
       Tensor* mask = g.MakeConstant({kInt8, {1, 4, 4, 16}, 1, 0}, [](size_t i) { return i % 2; });
       Tensor* x = g.Add<ElementWiseMulLayer>({g.AddInput({1, 4, 4, 16}), mask});
       return g.Add<ElementWiseMulLayer>({x, mask});
     }},
    {"a hard swish of numbers below -3", kUInt8,
     [](ZunaGraph& g) {
       // Multiply the input by 5, so that its numbers lie between -5 and 5.
       Tensor* factor = g.MakeConstant(g.Type({16}, /*range=*/5), [](size_t) { return 5; });
       Tensor* x = g.Add<ChannelWiseMulLayer>(g.Type({1, 4, 4, 16}, /*range=*/5),
                                              {g.AddInput({1, 4, 4, 16}), factor});
       return g.Add<HardSwishLayer>({x});
     },
     2},
    {"a convolution of some channels from the middle", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = Slice(g, g.AddInput({1, 8, 8, 32}), {0, 0, 0, 3}, {1, 8, 8, 12});
       return g.Convolve<Conv2DLayer>(x, 16, {});
     }},
    // The compiler splits this convolution into groups of channels that only just fit into the
    // buffer. Memory is read in pieces of 8 channels here, so channel 24 is normally loaded with
    // channel 25, the first one. There is no room for it, so the compiler must try without it.
    {"a depthwise convolution of some channels, which nearly fill the buffer", kHalf,
     [](ZunaGraph& g) {
       Tensor* x = Slice(g, g.AddInput({1, 6, 6, 1049}), {0, 0, 0, 25}, {1, 6, 6, 1024});
       return g.Convolve<DepthwiseConv2DLayer>(x, 1024, {3, 3, {2, 2}});
     }},
    // Commands have 16 bits for the rows of an image. So the compiler can't treat this batch as a
    // single image, which would have 256 * 256 rows.
    {"a transpose of batch and rows, 65,536 together", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({256, 256, 1, 2});
       return g.Add<TransposeLayer>(x->shape, {x, g.MakeInts({1, 0, 2, 3})});
     }},
    // The compiler must not merge these two reshapes. A single one would have to join 257 images of
    // 300 rows to an image of 77,100 rows, and commands have 16 bits for the rows of an image.
    {"two reshapes that would have too many rows as one", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.Add<ReshapeLayer>(g.Type({257, 1, 300, 2}), {g.AddInput({257, 300, 1, 2})});
       return g.Add<ReshapeLayer>(g.Type({1, 100, 771, 2}), {x});
     }},
    // These two must stay apart for the same reason: a single one would join 2 images of 40,000
    // rows.
    {"two reshapes to a single pixel, of images with 80,000 rows in all", kHalf,
     [](ZunaGraph& g) {
       Tensor* x = g.Add<ReshapeLayer>(g.Type({2, 200, 200, 2}), {g.AddInput({2, 40000, 1, 2})});
       return g.Add<ReshapeLayer>(g.Type({1, 160000}), {x});
     }},
    // The conversion to the scale of the result can't follow the concatenation, since a command for
    // it has 16 bits for the channels.
    {"a concatenation to 80,000 channels, with another scale", kInt8,
     [](ZunaGraph& g) {
       return g.Add<ConcatLayer>(g.Type({1, 1, 1, 80000}, /*range=*/2),
                                 {g.AddInput({1, 1, 1, 40000}), g.AddInput({1, 1, 1, 40000})},
                                 /*axis=*/3u);
     }},
    // Windows of 3 rows with a stride of 2 only reach five of the six rows.
    {"columns of padding before a convolution that leaves out a row", kUInt8,
     [](ZunaGraph& g) {
       // The pairs are the padding before and after each axis.
       Tensor* x = g.Add<PadLayer>(
           g.Type({1, 6, 7, 8}), {g.AddInput({1, 6, 5, 8}), g.MakePairs({0, 0, 0, 0, 1, 1, 0, 0})});
       return g.Convolve<Conv2DLayer>(x, 16, {3, 3, {2, 2}});
     }},
    // With a dilation of 8, the window spans 17 x 17 pixels, but only reads 3 x 3 of them.
    {"a dilated window that fits the buffer only without its gaps", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({1, 20, 20, 1024});
       Tensor* filter = g.MakeConstant(g.Type({4, 3, 3, 1024}),
                                       [](size_t i) { return 0.25f * std::sin(i * 1.7f); });
       return g.Convolve<Conv2DLayer>(x, filter, g.MakeBias(x, filter, 4),
                                      {3, 3, {1, 1}, {}, {8, 8}}, /*range=*/30);
     }},
    {"a convolution of an activation that is concatenated with itself", kUInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.Add<ReLULayer>({g.AddInput({1, 8, 8, 16})});
       x = g.Add<ConcatLayer>(g.Type({1, 8, 8, 32}), {x, x}, /*axis=*/3u);
       return g.Convolve<Conv2DLayer>(x, 16, {3, 3, {1, 1}, {1, 1, 1, 1}});
     }},
    // With --opt=3, the second convolution can read one half of its channels from the chip, and the
    // other half from memory.
    {"a convolution of another one that is concatenated with an input, in tiles", kHalf,
     [](ZunaGraph& g) {
       const ZunaGraph::Window window{3, 3, {1, 1}, {1, 1, 1, 1}};
       Tensor* x = g.Convolve<Conv2DLayer>(g.AddInput({1, 32, 32, 16}), 64, window);
       x = g.Add<ConcatLayer>(g.Type({1, 32, 32, 128}), {x, g.AddInput({1, 32, 32, 64})},
                              /*axis=*/3u);
       return g.Convolve<Conv2DLayer>(x, 16, window);
     },
     8},
};

class SmallNetworksTest : public ZunaPhoneTest {};

// Compiles each network at each optimisation level, and runs it on the simulated accelerator. The
// results must be those of the plain kernels, which are simple loops for each layer, except for
// rounding.
TEST_P(SmallNetworksTest, GiveTheResultsOfPlainKernels) {
  for (const auto& [name, type, build, steps, argument] : kNetworks) {
    for (const char* level : {"--opt=0", "--opt=1", "--opt=2", "--opt=3"}) {
      SCOPED_TRACE(fmt::format("{} with {}", name, level));
      ZunaGraph graph(type, target);
      graph.AddOutput(build(graph));
      EXPECT_TRUE(IsTaken(graph)) << "ZUNA doesn't support all layers";
      // The difference is computed in floats, so allow slightly more than whole steps.
      EXPECT_LE(RunAndCompare(graph, {"test", level, argument}), 1.01f * steps);
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Generation, SmallNetworksTest,
                         testing::Values(std::pair(TargetId::ZUNA_3_0, /*version=*/3000000)));

}  // namespace
}  // namespace quiren::zuna::V3_0
