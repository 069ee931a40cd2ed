#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

using testing::HasSubstr;

class MergePadIntoUsersPassTest : public test::GraphTest {
 protected:
  // Pads an image by one pixel on each side, with zeros or with `value`. `dims` are the extents of
  // the result.
  Tensor* Pad(Tensor* x, const Dimensions& dims, Tensor* value = nullptr) {
    return Add<PadLayer>({x->shape.type, dims, x->shape.quant},
                         {x, MakeInts({0, 0, 1, 1, 1, 1, 0, 0}), value});
  }
  // Adds a convolution of 3 x 3 taps without padding of its own.
  template <typename T = Conv2DLayer>
  Tensor* Convolve(Tensor* x, const Dimensions& result, uint32_t stride = 1) {
    return Add<T>({DataType::Float32, result}, {x, MakeFloats({4, 3, 3, 4}), MakeFloats({4})},
                  NNSize{stride, stride}, NNPadding{}, NNSize{1, 1});
  }
  // Adds a pool with a window of `window` x `window` pixels, without padding of its own.
  template <typename T>
  Tensor* Pool(Tensor* x, uint32_t window, const Dimensions& result) {
    return Add<T>({x->shape.type, result, x->shape.quant}, {x}, NNSize{window, window},
                  NNSize{1, 1}, NNPadding{});
  }

  Tensor* x = AddInput({1, 6, 5, 4});
};

// The first two passes leave the PadLayer as it is.
TEST_F(MergePadIntoUsersPassTest, AConvolutionTakesOverThePadding) {
  AddOutput(Convolve(Pad(x, {1, 8, 7, 4}), {1, 6, 5, 4}));
  RunAndCompare(SimplifyGraphPass());
  RunAndCompare(DeadCodeEliminationPass());
  RunAndCompare(MergePadIntoUsersPass());
  EXPECT_EQ(Kinds(), "Conv2DLayer");
  EXPECT_THAT(Print(), HasSubstr("Float32<1 x 6 x 5 x 4>\n\n  stride: (W:1, H:1)\n"
                                 "  padding: (T:1, R:1, B:1, L:1)\n"));
}

// Accelerators pad by no more than 15 pixels, and by fewer than the window of the convolution
// covers along an axis, which is `dilation * (window - 1) + 1`.
TEST_F(MergePadIntoUsersPassTest, KeepsAPaddingThatIsTooLargeOnOneSide) {
  // Pads one side by `padding` and the others by one less, for a convolution of `window` taps in
  // each direction, `dilation` pixels apart. Runs the pass, and expects that the layers `expected`
  // are left. Does so for each of the four sides.
  const auto convolve = [&](int32_t padding, uint32_t window, uint32_t dilation,
                            std::string_view expected) {
    for (const size_t side : {2, 3, 4, 5}) {
      std::vector<int32_t> paddings(8);
      std::fill_n(paddings.begin() + 2, 4, padding - 1);
      paddings[side] = padding;
      const uint32_t height = 6 + paddings[2] + paddings[3], width = 5 + paddings[4] + paddings[5];
      Tensor* padded =
          Add<PadLayer>({DataType::Float32, {1, height, width, 4}}, {x, MakePairs(paddings)});
      const uint32_t reach = dilation * (window - 1);
      const uint32_t channels = 2;
      AddOutput(Add<Conv2DLayer>(
          {DataType::Float32, {1, height - reach, width - reach, channels}},
          {padded, MakeFloats({channels, window, window, 4}), MakeFloats({channels})}, NNSize{1, 1},
          NNPadding{}, NNSize{dilation, dilation}));
      RunAndCompare(MergePadIntoUsersPass());
      EXPECT_EQ(Kinds(), expected) << padding << " on side " << side;
      graph.Clear();
      graph.outputs.clear();
    }
  };
  // The numbers are the padding, the window and the dilation.
  convolve(2, 3, 1, "Conv2DLayer");            // covers 3 pixels
  convolve(3, 3, 1, "PadLayer Conv2DLayer");   // covers 3 pixels
  convolve(4, 3, 2, "Conv2DLayer");            // covers 5 pixels
  convolve(1, 1, 2, "PadLayer Conv2DLayer");   // covers 1 pixel
  convolve(15, 3, 8, "Conv2DLayer");           // covers 17 pixels
  convolve(16, 3, 8, "PadLayer Conv2DLayer");  // covers 17 pixels, but 16 is more than 15
}

// The padded image has 8 rows and 7 columns. With a stride of 2, windows of 3 x 3 pixels begin at
// 0, 2 and 4 along each axis, so they cover the first 7 rows and columns. That is all of the
// padding but the lowest row.
TEST_F(MergePadIntoUsersPassTest, ALayerPadsOnlyAsFarAsItsLastWindowReaches) {
  Tensor* result = Convolve(Pad(x, {1, 8, 7, 4}), {1, 3, 3, 4}, /*stride=*/2);
  Tensor* highest = Add<MaxPool2DLayer>({DataType::Float32, {1, 3, 3, 4}},
                                        {Pad(Add<ReLULayer>({x}), {1, 8, 7, 4})}, NNSize{3, 3},
                                        NNSize{2, 2}, NNPadding{});
  AddOutput(result);
  AddOutput(highest);
  RunAndCompare(MergePadIntoUsersPass());
  const NNPadding expected{.top = 1, .right = 1, .bottom = 0, .left = 1};
  EXPECT_EQ(result->GetProducer()->As<Conv2DLayer>()->padding, expected);
  EXPECT_EQ(highest->GetProducer()->As<MaxPool2DLayer>()->padding, expected);
}

// The height and width aren't known, and so neither is how far the last window reaches.
TEST_F(MergePadIntoUsersPassTest, ALayerTakesOverAllThePaddingOfADynamicImage) {
  const Dimensions dynamicDims{1, kDynamic, kDynamic, 4};
  // Pads by one row at the bottom and two columns on the right.
  Tensor* padded = Add<PadLayer>({DataType::Float32, dynamicDims},
                                 {AddInput(dynamicDims), MakePairs({0, 0, 0, 1, 0, 2, 0, 0})});
  Tensor* result = Convolve(padded, dynamicDims, /*stride=*/2);
  MergePadIntoUsersPass().Run(graph);
  EXPECT_EQ(result->GetProducer()->As<Conv2DLayer>()->padding,
            (NNPadding{.top = 0, .right = 2, .bottom = 1, .left = 0}));
}

TEST_F(MergePadIntoUsersPassTest, KeepsThePaddingIfNoTargetSupportsALayerWithIt) {
  AddOutput(Convolve(Pad(x, {1, 8, 7, 4}), {1, 6, 5, 4}));
  // `candidate` holds the changed convolution. Answer that no target supports it with padding.
  MergePadIntoUsersPass([](auto, const Graph& candidate) {
    return !candidate.front().As<Conv2DLayer>()->padding.IsNonZero();
  }).Run(graph);
  EXPECT_EQ(Kinds(), "PadLayer Conv2DLayer");
}

TEST_F(MergePadIntoUsersPassTest, KeepsThePaddingIfALayerWouldComputeSomethingElse) {
  Tensor* padded = Pad(x, {1, 8, 7, 4});
  // An average pool doesn't count its own padding as elements, but does count the zeros of a
  // PadLayer.
  AddOutput(Pool<AvgPool2DLayer>(padded, 3, {1, 6, 5, 4}));
  // A maximum ignores its own padding. Numbers in `x` may be negative, and less than the padded
  // zeros.
  AddOutput(Pool<MaxPool2DLayer>(padded, 3, {1, 6, 5, 4}));
  // Its own padding would make the result of a transposed convolution smaller.
  AddOutput(Convolve<TransposeConv2DLayer>(padded, {1, 10, 9, 4}));

  // Padding with another number than 0, known or not.
  Tensor* constant = MakeFloats({1});
  AddOutput(Convolve(Pad(x, {1, 8, 7, 4}, constant), {1, 6, 5, 4}));
  AddOutput(Convolve(Pad(x, {1, 8, 7, 4}, AddInput({1})), {1, 6, 5, 4}));

  // Padding along the batch or the channels.
  for (const size_t side : {0, 1, 6, 7}) {
    std::vector<int32_t> paddings(8);
    paddings[side] = 1;
    Dimensions dims{1, 6, 5, 4};
    ++dims[side / 2];
    AddOutput(Convolve(Add<PadLayer>({DataType::Float32, dims}, {x, MakeInts(paddings)}),
                       {dims[0], 4, 3, 4}));
  }

  // A convolution that already has padding of its own.
  Tensor* paddedTwice = Convolve(padded, {1, 8, 7, 4});
  paddedTwice->GetProducer()->As<Conv2DLayer>()->padding = {1, 1, 1, 1};
  AddOutput(paddedTwice);

  // The maximum of 8-bit numbers that can be negative.
  Tensor* uint8Input = AddInput({DataType::UInt8Asymmetric, {1, 6, 5, 4}, 0.1f, 128});
  AddOutput(Pool<MaxPool2DLayer>(Pad(uint8Input, {1, 8, 7, 4}), 3, {1, 6, 5, 4}));

  const std::string before = Print();
  MergePadIntoUsersPass().Run(graph);
  EXPECT_EQ(Print(), before);
}

// A maximum ignores its own padding. That gives the same result as padding with zeros if no number
// is negative and each window sees some of the image.
TEST_F(MergePadIntoUsersPassTest, AMaximumOfPositiveNumbersTakesOverThePadding) {
  Tensor* padded = Pad(Add<ReLULayer>({x}), {1, 8, 7, 4});
  AddOutput(Pool<MaxPool2DLayer>(padded, 3, {1, 6, 5, 4}));
  // With a window of one pixel, some windows see only padding. So the PadLayer stays for this pool.
  AddOutput(Pool<MaxPool2DLayer>(padded, 1, {1, 8, 7, 4}));
  // With the zero point 0, UInt8 has no negative numbers.
  Tensor* uint8Input = AddInput({DataType::UInt8Asymmetric, {1, 6, 5, 4}, 0.1f, 0});
  AddOutput(Pool<MaxPool2DLayer>(Pad(uint8Input, {1, 8, 7, 4}), 3, {1, 6, 5, 4}));
  RunAndCompare(MergePadIntoUsersPass());
  EXPECT_EQ(Kinds(), "ReLULayer PadLayer MaxPool2DLayer MaxPool2DLayer MaxPool2DLayer");
}

// The padded tensor is the filter of one convolution, the image of another one, and an output. Only
// the convolution that reads it as its image can add the padding itself.
TEST_F(MergePadIntoUsersPassTest, KeepsThePaddingForItsOtherReaders) {
  Tensor* filter = AddInput({4, 1, 1, 4});
  Tensor* padded = Pad(filter, {4, 3, 3, 4});
  AddOutput(Add<Conv2DLayer>({DataType::Float32, {1, 4, 3, 4}}, {x, padded, MakeFloats({4})},
                             NNSize{1, 1}, NNPadding{}, NNSize{1, 1}));
  AddOutput(Convolve(padded, {4, 1, 1, 4}));
  AddOutput(padded);
  RunAndCompare(MergePadIntoUsersPass());
  EXPECT_EQ(Kinds(), "PadLayer Conv2DLayer Conv2DLayer");
}

}  // namespace
}  // namespace quiren::qir
