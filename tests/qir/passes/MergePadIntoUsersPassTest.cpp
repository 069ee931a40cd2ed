#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

using testing::HasSubstr;

class MergePadIntoUsersPassTest : public test::GraphTest {
 protected:
  // A frame of one pixel around a picture.
  Tensor* Pad(Tensor* x, const Dimensions& dims, Tensor* value = nullptr) {
    return Add<PadLayer>({x->shape.type, dims, x->shape.quant},
                         {x, MakeInts({0, 0, 1, 1, 1, 1, 0, 0}), value});
  }
  template <typename T = Conv2DLayer>
  Tensor* Convolve(Tensor* x, const Dimensions& result, uint32_t stride = 1) {
    return Add<T>({DataType::Float32, result}, {x, MakeFloats({4, 3, 3, 4}), MakeFloats({4})},
                  NNSize{stride, stride}, NNPadding{}, NNSize{1, 1});
  }
  template <typename T>
  Tensor* Pool(Tensor* x, uint32_t window, const Dimensions& result) {
    return Add<T>({x->shape.type, result, x->shape.quant}, {x}, NNSize{window, window},
                  NNSize{1, 1}, NNPadding{});
  }

  Tensor* x = AddInput({1, 6, 5, 4});
};

TEST_F(MergePadIntoUsersPassTest, ConvolutionsPadThemselves) {
  AddOutput(Convolve(Pad(x, {1, 8, 7, 4}), {1, 6, 5, 4}));
  RunAndCompare(SimplifyGraphPass());
  RunAndCompare(DeadCodeEliminationPass());
  RunAndCompare(MergePadIntoUsersPass());
  EXPECT_EQ(Kinds(), "Conv2DLayer");
  EXPECT_THAT(Print(), HasSubstr("Float32<1 x 6 x 5 x 4>\n\n  stride: (W:1, H:1)\n"
                                 "  padding: (T:1, R:1, B:1, L:1)\n"));
}

// Accelerators pad by no more than 15, and by less than their window.
TEST_F(MergePadIntoUsersPassTest, LargeFramesStay) {
  const auto convolve = [&](uint32_t frame, uint32_t window, uint32_t dilation) {
    const uint32_t height = 6 + 2 * frame, width = 5 + 2 * frame;
    const auto side = static_cast<int32_t>(frame);
    Tensor* padded = Add<PadLayer>({DataType::Float32, {1, height, width, 4}},
                                   {x, MakePairs({0, 0, side, side, side, side, 0, 0})});
    const uint32_t reach = dilation * (window - 1);
    const uint32_t channels = 2;
    AddOutput(Add<Conv2DLayer>(
        {DataType::Float32, {1, height - reach, width - reach, channels}},
        {padded, MakeFloats({channels, window, window, 4}), MakeFloats({channels})}, NNSize{1, 1},
        NNPadding{}, NNSize{dilation, dilation}));
    RunAndCompare(MergePadIntoUsersPass());
    const std::string kinds = Kinds();
    graph.Clear();
    graph.outputs.clear();
    return kinds == "Conv2DLayer";
  };
  EXPECT_TRUE(convolve(2, 3, 1));
  EXPECT_FALSE(convolve(3, 3, 1));
  EXPECT_TRUE(convolve(4, 3, 2));
  EXPECT_FALSE(convolve(1, 1, 2));
  EXPECT_TRUE(convolve(15, 3, 8));
  EXPECT_FALSE(convolve(16, 3, 8));
}

TEST_F(MergePadIntoUsersPassTest, PadsOnlyAsFarAsTheLastWindowReaches) {
  Tensor* result = Convolve(Pad(x, {1, 8, 7, 4}), {1, 3, 3, 4}, 2);
  AddOutput(result);
  RunAndCompare(MergePadIntoUsersPass());
  EXPECT_EQ(result->GetProducer()->As<Conv2DLayer>()->padding,
            (NNPadding{.top = 1, .right = 1, .bottom = 0, .left = 1}));
}

TEST_F(MergePadIntoUsersPassTest, TakesTheWholeFrameForUnknownExtents) {
  Tensor* unknown = AddInput({1, kDynamic, 5, 4});
  Tensor* result = Convolve(Pad(unknown, {1, kDynamic, 7, 4}), {1, kDynamic, 3, 4}, 2);
  MergePadIntoUsersPass().Run(graph);
  EXPECT_EQ(result->GetProducer()->As<Conv2DLayer>()->padding, (NNPadding{1, 1, 1, 1}));
}

TEST_F(MergePadIntoUsersPassTest, KeepsTheFrameForThoseWhoSeeTheDifference) {
  Tensor* padded = Pad(x, {1, 8, 7, 4});
  AddOutput(Pool<AvgPool2DLayer>(padded, 3, {1, 6, 5, 4}));
  AddOutput(Pool<MaxPool2DLayer>(padded, 3, {1, 6, 5, 4}));  // x may be below the zeros
  AddOutput(Convolve<TransposeConv2DLayer>(padded, {1, 10, 9, 4}));
  Tensor* frame = MakeFloats({1});
  AddOutput(Convolve(Pad(x, {1, 8, 7, 4}, frame), {1, 6, 5, 4}));
  AddOutput(Convolve(Pad(x, {1, 8, 7, 4}, AddInput({1})), {1, 6, 5, 4}));
  for (const size_t side : {0, 1, 6, 7}) {  // more pictures or channels
    std::vector<int32_t> paddings(8);
    paddings[side] = 1;
    Dimensions dims{1, 6, 5, 4};
    ++dims[side / 2];
    AddOutput(Convolve(Add<PadLayer>({DataType::Float32, dims}, {x, MakeInts(paddings)}),
                       {dims[0], 4, 3, 4}));
  }
  Tensor* widened = Convolve(padded, {1, 8, 7, 4});
  widened->GetProducer()->As<Conv2DLayer>()->padding = {1, 1, 1, 1};
  AddOutput(widened);
  // The zeros of these bytes lie in the middle of their range.
  Tensor* bytes = AddInput({DataType::UInt8Asymmetric, {1, 6, 5, 4}, 0.1f, 128});
  AddOutput(Pool<MaxPool2DLayer>(Pad(bytes, {1, 8, 7, 4}), 3, {1, 6, 5, 4}));
  const std::string before = Print();
  MergePadIntoUsersPass().Run(graph);
  EXPECT_EQ(Print(), before);
}

TEST_F(MergePadIntoUsersPassTest, MaximaOfPositiveNumbersPadThemselves) {
  Tensor* padded = Pad(Add<ReLULayer>({x}), {1, 8, 7, 4});
  AddOutput(Pool<MaxPool2DLayer>(padded, 3, {1, 6, 5, 4}));
  AddOutput(Pool<MaxPool2DLayer>(padded, 1, {1, 8, 7, 4}));  // the corners hold zeros alone
  Tensor* bytes = AddInput({DataType::UInt8Asymmetric, {1, 6, 5, 4}, 0.1f, 0});
  AddOutput(Pool<MaxPool2DLayer>(Pad(bytes, {1, 8, 7, 4}), 3, {1, 6, 5, 4}));
  RunAndCompare(MergePadIntoUsersPass());
  EXPECT_EQ(Kinds(), "ReLULayer PadLayer MaxPool2DLayer MaxPool2DLayer MaxPool2DLayer");
}

TEST_F(MergePadIntoUsersPassTest, OtherReadersKeepThePaddedPicture) {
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
