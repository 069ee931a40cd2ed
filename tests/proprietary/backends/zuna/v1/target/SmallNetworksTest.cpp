#include "tests/support/ZunaRun.h"

// Networks of a few layers that are easily computed wrongly. Each is compiled, run on the simulated
// accelerator, and compared with the plain kernels.

namespace quiren::zuna::V1_X {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using namespace qir;             // NOLINT
using test::ZunaGraph;

constexpr DataType kInt8 = DataType::Int8Symmetric, kUInt8 = DataType::UInt8Asymmetric,
                   kInt16 = DataType::Int16Symmetric, kHalf = DataType::Float16;

// Returns a part of `from` for each box, resized to `to`, which is {width, height}. Each box has
// four numbers: its top, left, bottom and right edge. 0 is the first row or column, and 1 the last
// one. `images` says in which image of the batch each box lies.
Tensor* Crop(ZunaGraph& g, Tensor* from, const NNSize& to, const std::vector<float>& boxes,
             std::vector<int32_t> images = {0}) {
  const uint32_t count = images.size();
  const Dimensions dims{count, to.height, to.width, from->shape[3]};
  Tensor* corners = g.context.CreateConstant<float>({DataType::Float32, {count, 4}}, boxes);
  return g.Add<CropAndResizeLayer>(g.Type(dims), {from, corners, g.MakeInts(std::move(images))},
                                   0.0f, ResizeMode::kBilinear);
}

// Returns the part of `x` that begins at the element `begin`, and has the extents `dims`.
Tensor* Slice(ZunaGraph& g, Tensor* x, std::vector<int32_t> begin, const Dimensions& dims) {
  const std::vector<int32_t> size(dims.begin(), dims.end());
  return g.Add<SliceLayer>({x->shape.type, dims, x->shape.quant},
                           {x, g.MakeInts(std::move(begin)), g.MakeInts(size)});
}

// The networks. They are built with these functions, among others:
//   - g.Type(dims, range) returns a type for numbers from -range to range, or from -1 to 1.
//   - g.Convolve<T>(x, outputs, {height, width, stride}) adds a convolution with that window.
//     {} is a window of 3 x 3 pixels, with a stride of 1.
//
// Some networks convolve or add only some channels, which a slice cuts out. Normally, the command
// reads them from the whole tensor. It must begin to read at a multiple of 16 bytes, and skip the
// channels before those that it needs. If it can't, the compiler must have the slice copied.
const struct {
  const char* name;
  DataType type;
  Tensor* (*build)(ZunaGraph&);  // adds the layers, and returns the result
  // How far results may be off: in steps of a quantised type, or in units of 1/512 for floats.
  float steps = 1;
  // The oldest generation that supports the layers. UnknownTarget: all of them do.
  TargetId::Kind onlyFrom = TargetId::UnknownTarget;
  // An argument of the compiler. IsTaken doesn't get it, but reads `g.options`.
  const char* argument = nullptr;
} kNetworks[] = {
    // A pool would round the means to steps of the input, which are coarser than those of the
    // result.
    {"means of numbers that lie beyond the range of the result", kUInt8,
     [](ZunaGraph& g) {
       return g.Add<AvgPool2DLayer>(g.Type({1, 2, 2, 16}, 0.3f), {g.AddInput({1, 8, 8, 16})},
                                    NNSize{4, 4}, NNSize{4, 4}, NNPadding{});
     }},
    // ReshapeHeightAndWidthPass may only reshape the image for a pool of up to 4,080 channels.
    {"means of 4,096 channels", kUInt8,
     [](ZunaGraph& g) { return g.Pool<AvgPool2DLayer>(g.AddInput({1, 6, 6, 4096}), {6, 6}); }},
    // The quadratic mean of a single number is its absolute value. So negative inputs must lose
    // their sign before they are converted to the result's type, which would make them 0.
    {"a quadratic mean of single pixels, in a type without negative numbers", kUInt8,
     [](ZunaGraph& g) {
       return g.Add<L2Pool2DLayer>({DataType::UInt8Asymmetric, {1, 2, 2, 16}, 1 / 255.0f},
                                   {g.AddInput({1, 4, 4, 16})}, NNSize{1, 1}, NNSize{2, 2},
                                   NNPadding{});
     }},
    // A pool would round the means to steps of the input.
    {"quadratic means in finer steps than the input", kUInt8,
     [](ZunaGraph& g) {
       return g.Add<L2Pool2DLayer>({DataType::UInt8Asymmetric, {1, 2, 2, 16}, 1 / 255.0f},
                                   {g.AddInput({1, 8, 8, 16})}, NNSize{4, 4}, NNSize{4, 4},
                                   NNPadding{});
     }},
    {"ReLU1 with a result in finer steps than its input", kUInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({1, 4, 4, 16});
       // The steps of this sum are 2.01 / 120. The limit of 1 lies between two of them, and would
       // be rounded to 60 steps, which are 1.005.
       x = g.Add<ElementWiseAddLayer>(g.Type({1, 4, 4, 16}, 2.01f), {x, x});
       g.AddOutput(g.Add<ReLU1Layer>(g.Type({1, 4, 4, 16}, 0.94f), {x}));
       return g.Add<ReLU1Layer>(g.Type({1, 4, 4, 16}, 1.2f), {x});
     }},
    {"a convolution, a BatchToSpace with blocks of one pixel, and a reshape", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.Convolve<Conv2DLayer>(g.AddInput({1, 8, 8, 16}), 16, {});
       x = g.Add<BatchToSpaceLayer>({x, g.MakeInts({1, 1}), g.MakePairs({0, 0, 0, 0})});
       return g.Add<ReshapeLayer>({x->shape.type, {1, 4, 9, 16}, x->shape.quant}, {x});
     }},
    {"a transposed convolution with a stride of 1, and a reshape", kInt8,
     [](ZunaGraph& g) {
       Tensor *x = g.AddInput({1, 8, 8, 16}), *filter = g.MakeConstant({16, 3, 3, 16});
       x = g.Add<TransposeConv2DLayer>(g.Type({1, 8, 8, 16}, /*range=*/13),
                                       {x, filter, g.MakeBias(x, filter, 16)},
                                       /*stride=*/NNSize{1, 1}, NNPadding{1, 1, 1, 1},
                                       /*dilation=*/NNSize{1, 1});
       return g.Add<ReshapeLayer>({x->shape.type, {1, 4, 16, 16}, x->shape.quant}, {x});
     },
     /*steps=*/1, TargetId::UnknownTarget, "--use-sw-deconv"},
    // With --use-sw-deconv, several plain convolutions replace the transposed one. Each computes a
    // part of the result, and the accelerator's buffers have no room for so many input channels at
    // once.
    {"a transposed convolution of many channels, in which a plain one reads all pixels", kHalf,
     [](ZunaGraph& g) {
       g.options.softwareDeconv = true;
       Tensor *x = g.AddInput({1, 2, 2, 3072}), *filter = g.MakeConstant({16, 3, 3, 3072});
       return g.Add<TransposeConv2DLayer>(g.Type({1, 3, 3, 16}),
                                          {x, filter, g.MakeBias(x, filter, 16)},
                                          /*stride=*/NNSize{2, 2}, NNPadding{1, 1, 1, 1},
                                          /*dilation=*/NNSize{1, 1});
     },
     /*steps=*/4, TargetId::UnknownTarget, "--use-sw-deconv"},
    {"a transposed convolution in parts, with a scale hardly above that of its products", kUInt8,
     [](ZunaGraph& g) {
       g.options.softwareDeconv = true;
       Tensor* x = g.AddInput({1, 1, 1, 1100});
       // Few weights are 1/120, which is a single step, and all others 0. Input and filter have
       // steps of 1/120, so their products have steps of 1/120 * 1/120. Those of the result are 1.5
       // times as large.
       Tensor* filter = g.MakeConstant(g.Type({16, 5, 5, 1100}),
                                       [](size_t i) { return i % 1000 == 5 ? 1 / 120.0f : 0; });
       return g.Add<TransposeConv2DLayer>(g.Type({1, 5, 5, 16}, 1.5f / 120),
                                          {x, filter, g.MakeBias(x, filter, 16, 1e-3f)},
                                          /*stride=*/NNSize{1, 1}, NNPadding{},
                                          /*dilation=*/NNSize{1, 1});
     },
     /*steps=*/2, TargetId::UnknownTarget, "--use-sw-deconv"},
    {"a reshape between two concatenations", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({1, 8, 8, 32});
       x = g.Add<ReshapeLayer>(g.Type({2, 4, 16, 16}), {x});
       x = g.Add<ConcatLayer>(g.Type({2, 4, 20, 16}), {x, g.AddInput({2, 4, 4, 16})},
                              /*axis=*/2u);
       return g.Add<ConcatLayer>(g.Type({2, 6, 20, 16}), {x, g.AddInput({2, 2, 20, 16})},
                                 /*axis=*/1u);
     }},
    // The last of 17 columns is column 16, so the box ends at 0.7 * 16 = 11.2.
    {"a box that ends between pixels", kHalf,
     [](ZunaGraph& g) { return Crop(g, g.AddInput({1, 1, 17, 16}), {5, 1}, {0, 0, 1, 0.7f}); },
     /*steps=*/4, TargetId::ZUNA_1_7},
    {"boxes of two larger images", kHalf,
     [](ZunaGraph& g) {
       return Crop(g, g.AddInput({2, 19, 23, 16}), {6, 7}, {0.5f, 0.4f, 1, 1, 0, 0.25f, 0.5f, 0.9f},
                   {1, 0});
     },
     /*steps=*/4, TargetId::ZUNA_1_7},
    // The last of 56 columns is column 55. The box begins at 1/55 * 55, which floats can round to a
    // number just below 1. It must not begin at column 0 then.
    {"a box that begins at the second pixel, or just before it once its edge is rounded", kHalf,
     [](ZunaGraph& g) {
       return Crop(g, g.AddInput({1, 1, 56, 16}), {8, 1}, {0, 1 / 55.0f, 1, 15 / 55.0f});
     },
     /*steps=*/4, TargetId::ZUNA_1_7},
    {"a box of half a long row", kHalf,
     [](ZunaGraph& g) { return Crop(g, g.AddInput({1, 1, 1025, 16}), {5, 1}, {0, 0.5f, 1, 1}); },
     /*steps=*/4, TargetId::ZUNA_1_7},
    // With several outputs for each channel, the command can't skip channels. So they must be
    // copied.
    {"a depthwise convolution of some channels, with several outputs for each", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({1, 8, 8, 32});
       return g.Convolve<DepthwiseConv2DLayer>(Slice(g, x, {0, 0, 0, 3}, {1, 8, 8, 4}), 64, {});
     }},
    // A command can compute up to 255 images, so one command isn't enough.
    {"a requantisation of 300 images", kUInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({300, 2, 2, 16});
       return g.Add<RequantizeLayer>({DataType::UInt8Asymmetric, x->shape.dims(), 0.01f, 100}, {x});
     }},
    // Reshapes could replace these transposes, but a reshape can't have 300 images, nor 217 * 630
    // rows.
    {"transposes of many images and rows that leave all numbers in their order", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({300, 1, 1, 64});
       g.AddOutput(g.Add<TransposeLayer>(x->shape, {x, g.MakeInts({0, 2, 1, 3})}));
       return g.Add<TransposeLayer>(g.Type({217, 630, 1, 1}),
                                    {g.AddInput({1, 217, 1, 630}), g.MakeInts({1, 3, 0, 2})});
     },
     /*steps=*/1, TargetId::ZUNA_2_0},
    // Such a convolution can run as a fully connected layer, but on ZUNA 1.5 only with fewer
    // products.
    {"a convolution whose window covers the whole image, with 65,536 products", kInt8,
     [](ZunaGraph& g) { return g.Convolve<Conv2DLayer>(g.AddInput({1, 4, 4, 4096}), 16, {4, 4}); }},
    {"a 16-bit convolution with a scale for each channel", kInt16,
     [](ZunaGraph& g) {
       static const std::vector<float> scales = [] {
         std::vector<float> values(16);
         for (size_t i = 0; i < values.size(); ++i) values[i] = (i + 8) * 0x1p-19f;
         return values;
       }();
       Tensor* x = g.AddInput({1, 4, 4, 64});
       std::vector<int16_t> weights(16 * 64);
       for (size_t i = 0; i < weights.size(); ++i) weights[i] = 32000 * std::sin(i * 1.7f);
       Tensor* filter = g.context.CreateConstant<int16_t>(
           {kInt16, {16, 1, 1, 64}, QuantInfo(scales, {})}, weights);
       Tensor* bias = MakeBiasTensor(g.context, g.Type({1, 4, 4, 16}), x, filter, nullptr);
       return g.Convolve<Conv2DLayer>(x, filter, bias, {1, 1}, 16);
     }},
    // Quantisers give such scales to channels whose weights are all 0. Here these are the channels
    // 0 and 1. Their biases are multiplied by the scale, too, so both channels are about 0.
    {"a convolution with zero weights in some channels, whose scales are far smaller", kUInt8,
     [](ZunaGraph& g) {
       static constexpr float kScales[] = {0x1p-58f, 0x1p-40f, 0x1p-7f};
       Tensor* x = g.AddInput({1, 4, 4, 16});
       Tensor* filter = g.MakeConstant({kInt8, {3, 1, 1, 16}, QuantInfo(kScales, {})},
                                       [](size_t i) { return i < 32 ? 0 : std::sin(i * 1.7f); });
       const Shape sums = MakeBiasTensor(g.context, g.Type({3}), x, filter, nullptr)->shape;
       Tensor* bias = g.context.CreateConstant<int32_t>(sums, {INT32_MAX, INT32_MIN, 1000});
       return g.Convolve<Conv2DLayer>(x, filter, bias, {1, 1}, 16);
     }},
    {"small numbers minus large ones", kUInt8,
     [](ZunaGraph& g) {
       return g.Add<ElementWiseSubLayer>(
           g.Type({1, 4, 4, 16}, 2),
           {g.AddInput(g.Type({1, 4, 4, 16}, 0.25f)), g.AddInput({1, 4, 4, 16})});
     }},
    {"a 16-bit depthwise convolution with half-precision results beyond the input's range", kInt16,
     [](ZunaGraph& g) {
       Tensor* x = g.Convolve<DepthwiseConv2DLayer>(g.AddInput({1, 8, 8, 16}), 16, {});
       x->shape = {kHalf, x->shape};
       return x;
     },
     /*steps=*/4},
    {"an input minus a convolution", kUInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.Convolve<Conv2DLayer>(g.AddInput({1, 9, 9, 16}), 16, {});
       return g.Add<ElementWiseSubLayer>({g.AddInput(x->shape), x});
     },
     /*steps=*/2},
    {"an enlarged image in a larger range", kUInt8,
     [](ZunaGraph& g) {
       return g.Add<ResizeLayer>(g.Type({1, 8, 8, 16}, 3), {g.AddInput({1, 4, 4, 16})},
                                 ResizeMode::kBilinear, /*alignCorners=*/true,
                                 /*halfPixelCenters=*/false);
     }},
    // LoadFusionPass removes the first slice. The second one then begins at the sum of both
    // offsets.
    {"a slice of a slice", kUInt8,
     [](ZunaGraph& g) {
       Tensor* x = Slice(g, g.AddInput({1, 8, 12, 16}), {0, 1, 2, 0}, {1, 7, 10, 16});
       return g.Add<ReLULayer>({Slice(g, x, {0, 2, 3, 0}, {1, 4, 5, 16})});
     }},
    {"a convolution with a computed filter of 3 x 3", kHalf,
     [](ZunaGraph& g) {
       Tensor* filter = g.Add<ReLULayer>({g.AddInput({16, 3, 3, 32})});
       Tensor* x = g.AddInput({1, 6, 6, 32});
       return g.Convolve<Conv2DLayer>(x, filter, g.MakeBias(x, filter, 16), {}, 16);
     },
     /*steps=*/8, TargetId::ZUNA_2_0},
    // The compiler replaces the sum by a mean that is multiplied by the number of terms. Half
    // precision can't hold a factor above 65,504, so there must be two factors.
    {"the sum of 90,000 half-precision numbers", kHalf,
     [](ZunaGraph& g) {
       return g.Add<SumLayer>(g.Type({1, 1, 1, 8}),
                              {g.AddInput({1, 300, 300, 8}), g.MakeInts({1, 2})},
                              /*keepDims=*/true);
     },
     /*steps=*/16},
    // The accelerator has a command for 1 / x. But that alone isn't the result here: `x` has a
    // single pixel, and the result has 4 x 4.
    {"ones divided by numbers below 1", kHalf,
     [](ZunaGraph& g) {
       Tensor* x = g.Add<SigmoidLayer>({g.AddInput({1, 1, 1, 8})});
       Tensor* ones = g.MakeConstant(g.Type({1, 4, 4, 8}), [](size_t) { return 1; });
       return g.Add<ElementWiseDivLayer>(g.Type({1, 4, 4, 8}), {ones, x});
     },
     /*steps=*/4, TargetId::ZUNA_2_0},
    // A convolution can only skip an even number of 8-bit channels. So the slice must be copied.
    {"a convolution that reads from an odd channel on", kInt8,
     [](ZunaGraph& g) {
       return g.Convolve<Conv2DLayer>(
           Slice(g, g.AddInput({1, 4, 4, 48}), {0, 0, 0, 5}, {1, 4, 4, 32}), 16, {});
     }},
    // With up to 4 outputs, a convolution must read from the first channel on. So the slice must be
    // copied.
    {"a convolution of some channels, with four outputs", kInt16,
     [](ZunaGraph& g) {
       return g.Convolve<Conv2DLayer>(
           Slice(g, g.AddInput({1, 4, 4, 48}), {0, 0, 0, 6}, {1, 4, 4, 32}), 4, {1, 1});
     }},
    // A sum can only begin to read at every 16th channel, not at channel 8. So the slice must be
    // copied.
    {"a sum of some channels and an input", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = Slice(g, g.AddInput({1, 4, 4, 48}), {0, 0, 0, 8}, {1, 4, 4, 32});
       return g.Add<ElementWiseAddLayer>({x, g.AddInput({1, 4, 4, 32})});
     }},
    // The convolution and the sum can run as one command, which can't begin to read its second
    // operand at channel 8. So the slice must be copied.
    {"a sum of a convolution and some channels", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.Convolve<Conv2DLayer>(g.AddInput({1, 8, 8, 16}), 16, {1, 1});
       Tensor* y = Slice(g, g.AddInput({1, 8, 8, 48}), {0, 0, 0, 8}, {1, 8, 8, 16});
       return g.Add<ElementWiseAddLayer>(g.Type({1, 8, 8, 16}, 6), {x, y});
     },
     /*steps=*/2},
    // The accelerator's buffers have no room for the 5 channels before the slice. So it must be
    // copied.
    {"a depthwise convolution of 2,048 out of 2,064 channels", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = Slice(g, g.AddInput({1, 4, 4, 2064}), {0, 0, 0, 5}, {1, 4, 4, 2048});
       return g.Convolve<DepthwiseConv2DLayer>(x, 2048, {});
     }},
    // To skip channels, a depthwise convolution needs additional weights, which a computed filter
    // can't get. So the slice must be copied.
    {"a depthwise convolution of some channels, with a computed filter", kHalf,
     [](ZunaGraph& g) {
       Tensor* x = Slice(g, g.AddInput({1, 6, 6, 32}), {0, 0, 0, 5}, {1, 6, 6, 16});
       Tensor* filter = g.Add<ReLULayer>({g.AddInput({1, 3, 3, 16})});
       return g.Convolve<DepthwiseConv2DLayer>(x, filter, g.MakeBias(x, filter, 16), {}, 9);
     },
     /*steps=*/8, TargetId::ZUNA_2_0},
    {"a convolution with a stride of 2 that reads some of many channels", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = Slice(g, g.AddInput({1, 15, 15, 784}), {0, 0, 0, 8}, {1, 15, 15, 776});
       return g.Convolve<Conv2DLayer>(x, 8, {3, 3, {2, 2}});
     }},
    {"a depthwise convolution with a computed filter", kInt16,
     [](ZunaGraph& g) {
       Tensor *x = g.AddInput({1, 6, 6, 16}), *filter = g.AddInput({1, 3, 3, 16});
       return g.Convolve<DepthwiseConv2DLayer>(x, filter, g.MakeBias(x, filter, 16), {}, 9);
     },
     /*steps=*/64, TargetId::ZUNA_2_0},
    {"a box of a reshaped image", kHalf,
     [](ZunaGraph& g) {
       Tensor* x = g.Add<ReshapeLayer>(g.Type({2, 1, 4, 31}), {g.AddInput({2, 4, 31})});
       return Crop(g, x, {3, 1}, {0, 0, 1, 1}, {1});
     },
     /*steps=*/4, TargetId::ZUNA_1_7},
    {"a box of an image with few channels", kHalf,
     [](ZunaGraph& g) { return Crop(g, g.AddInput({1, 5, 9, 3}), {4, 7}, {0, 0.4f, 1, 1}); },
     /*steps=*/4, TargetId::ZUNA_1_7},
    // With gaps between its pixels, this resize would need more tiles than a command counts. The
    // pools only read and write pixels with gaps.
    {"an image of few channels and 1,600 columns, resized between two pools", kHalf,
     [](ZunaGraph& g) {
       Tensor* x = g.Pool<MaxPool2DLayer>(g.AddInput({1, 17, 1601, 1}), {2, 2});
       x = g.Add<ResizeLayer>(g.Type({1, 4, 1600, 1}), {x}, ResizeMode::kBilinear,
                              /*alignCorners=*/false, /*halfPixelCenters=*/false);
       return g.Pool<MaxPool2DLayer>(g.Add<ReLULayer>({x}), {2, 2});
     },
     /*steps=*/4, TargetId::ZUNA_1_7},
    {"a convolution of the first channels of another one", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.Convolve<Conv2DLayer>(g.AddInput({1, 8, 8, 16}), 32, {1, 1});
       return g.Convolve<Conv2DLayer>(Slice(g, x, {0, 0, 0, 0}, {1, 8, 8, 16}), 16, {1, 1});
     },
     /*steps=*/2},
    {"a convolution of the last channels of another one", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.Convolve<Conv2DLayer>(g.AddInput({1, 8, 8, 16}), 32, {1, 1});
       return g.Convolve<Conv2DLayer>(Slice(g, x, {0, 0, 0, 4}, {1, 8, 8, 28}), 16, {1, 1});
     },
     /*steps=*/2},
    {"a convolution that two others read", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.Convolve<Conv2DLayer>(g.AddInput({1, 8, 8, 16}), 16, {1, 1});
       g.AddOutput(g.Convolve<Conv2DLayer>(x, 16, {1, 1}));
       return g.Convolve<Conv2DLayer>(x, 16, {1, 1});
     },
     /*steps=*/2},
    // A slice can read any number of channels. But a command that converts scales has 16 bits for
    // the channels, so only the result of the slice can be converted.
    {"a slice of 80,000 channels, with another scale", kInt8,
     [](ZunaGraph& g) {
       Tensor* part = Slice(g, g.AddInput({1, 1, 1, 80000}), {0, 0, 0, 3}, {1, 1, 1, 30000});
       part->shape.quant = g.Type({1}, /*range=*/2).quant;
       return part;
     }},
    {"a slice of a reshaped image", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({1, 4, 6, 32});
       x = g.Add<ReshapeLayer>(g.Type({1, 8, 3, 32}), {x});
       return g.Add<SigmoidLayer>(g.Type({1, 3, 2, 32}),
                                  {Slice(g, x, {0, 5, 1, 0}, {1, 3, 2, 32})});
     }},
};

class SmallNetworksTest : public ZunaPhoneTest {};

// Each network of the table above must be supported, and compute the same as the plain kernels.
TEST_P(SmallNetworksTest, GiveTheNumbersOfTheirLayers) {
  for (const auto& [name, type, build, steps, onlyFrom, argument] : kNetworks) {
    if (target < onlyFrom) continue;
    SCOPED_TRACE(name);
    ZunaGraph graph(type, target);
    graph.AddOutput(build(graph));
    EXPECT_TRUE(IsTaken(graph));
    std::vector<std::string> arguments = {"test"};
    if (argument) arguments.push_back(argument);
    // The comparison rounds floats, so a difference of one step can come out slightly larger.
    EXPECT_LE(RunAndCompare(graph, arguments), 1.01f * steps);
  }
}

INSTANTIATE_TEST_SUITE_P(Generations, SmallNetworksTest, kPhones);

}  // namespace
}  // namespace quiren::zuna::V1_X
