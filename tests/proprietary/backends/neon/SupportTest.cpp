#include "compiler/CompilerOptions.h"
#include "proprietary/backends/neon/NEONSupportChecker.h"
#include "tests/support/GraphTest.h"

namespace quiren::neon {
namespace {

using namespace qir;
using testing::IsEmpty;

TEST(DriverLibrary, LoadsOnlyIfItHasAllFunctions) {
  EXPECT_TRUE(GetNeonDriverLibrary());
  EXPECT_FALSE(NeonDriverLibrary::Load("libqir_neon_driver_of_nobody.so"));
  // This library exists, but lacks the functions.
  EXPECT_FALSE(NeonDriverLibrary::Load("libvelnorautils_v2.vyk.so"));
}

class SupportTest : public test::GraphTest {
 protected:
  // Returns the reasons against the layer that computes `result`, each in a line. The text is empty
  // if the layer is supported. Sets `wasAsked` to whether the checker has asked the driver library,
  // whose answer only depends on the data types.
  std::string Check(const Tensor* result) {
    static int queries;
    queries = 0;
    NeonDriverLibrary library = *GetNeonDriverLibrary();
    library.IsSupport = [](auto... arguments) {
      ++queries;
      return GetNeonDriverLibrary()->IsSupport(arguments...);
    };
    const CompilerOptions options;
    NEONSupportChecker checker(options, graph, library);
    checker.Visit(*result->GetProducer());
    wasAsked = queries != 0;
    std::string text = checker.GetMessages().at(0);
    EXPECT_EQ(checker.GetVerdicts().at(0), text.empty());
    const std::string prefix = " ├ NEON: ";  // of each line, left out here
    for (size_t i; (i = text.find(prefix)) != std::string::npos;) text.erase(i, prefix.size());
    return text;
  }

  // Adds a convolution with a padding of 1 on each side. `in` and `out` are the extents of its
  // input and its output, and `type` is the type of the output.
  Tensor* Convolve(DataType type, const Dimensions& in, const Dimensions& filter,
                   const Dimensions& out, NNSize stride, NNSize dilation = {1, 1}) {
    Tensor* x = AddInput({DataType::Float32, in});
    return Add<Conv2DLayer>({type, out}, {x, MakeFloats(filter), MakeFloats({filter[0]})}, stride,
                            NNPadding{1, 1, 1, 1}, dilation);
  }

  // Checks that a convolution with four input and four output channels is refused if its output has
  // the wrong height. The filter must have 3 x 3 elements. Without padding, it makes 5 x 5 pixels
  // of 7 x 7.
  template <typename T>
  void ExpectToNeedItsSize(const Dimensions& filter) {
    const auto convolve = [&](uint32_t height) {
      return Check(Add<T>({DataType::Float32, {1, height, 5, 4}},
                          {AddInput({1, 7, 7, 4}), MakeFloats(filter), MakeFloats({4})},
                          /*stride=*/NNSize{1, 1}, NNPadding(), /*dilation=*/NNSize{1, 1}));
    };
    EXPECT_EQ(convolve(6), "Output Shape height is not matched\n");
    EXPECT_EQ(convolve(5), "");
    EXPECT_TRUE(wasAsked);
  }

  bool wasAsked = false;
};

TEST_F(SupportTest, DoesNotAskTheDriverAboutDynamicShapesOrTooManyDimensions) {
  EXPECT_EQ(Check(Add<ReLULayer>({AddInput({kDynamic, 2})})), "Dynamic shape not supported.\n");
  EXPECT_FALSE(wasAsked);
  EXPECT_EQ(Check(Add<ReLULayer>({AddInput({1, 1, 1, 1, 1, 2})})),
            "NEON Kernal only support at most rank 5\n");
  EXPECT_FALSE(wasAsked);
  EXPECT_EQ(Check(Add<ReLULayer>({AddInput({1, 1, 1, 1, 2})})), "");
  EXPECT_TRUE(wasAsked);
}

TEST_F(SupportTest, TellsWhyALayerIsRefused) {
  Tensor* x = AddInput({1, 4, 4, 2});
  const auto shape = [](const Dimensions& dims) { return Shape(DataType::Float32, dims); };

  // The driver library has no operations for these layers.
  EXPECT_EQ(Check(Add<ElementWiseRSubLayer>({x, x})), "Unsupported element-wise op\n");
  EXPECT_EQ(Check(Add<ExpLayer>({x})), "unsupported operation\n");
  EXPECT_EQ(Check(Add<MinPool2DLayer>({x}, /*window=*/NNSize{1, 1}, /*stride=*/NNSize{1, 1},
                                      NNPadding())),
            "unsupported operation\n");

  // The result of a comparison must be boolean.
  EXPECT_EQ(Check(Add<LessLayer>(Shape(DataType::Boolean, x->shape), {x, x})), "");
  EXPECT_EQ(Check(Add<LessLayer>({x, x})),
            "unsupported data type: Float32\nNEON Kernal not support\n");

  // A scale must be positive, and a zero point of UInt8 at most 255.
  for (const auto& [scale, zeroPoint] : {std::pair(0.0f, 0), {-1.0f, 0}, {1.0f, 256}}) {
    const Shape impossible(DataType::UInt8Asymmetric, {4}, scale, zeroPoint);
    EXPECT_EQ(Check(Add<ReLULayer>({AddInput(impossible)})), "Scale or zero point is impossible\n");
  }

  // Operands are repeated along dimensions that they lack, or where they have the extent 1. The
  // output can't have fewer dimensions than an operand.
  Tensor* row = AddInput({4, 1});
  EXPECT_EQ(Check(Add<ElementWiseAddLayer>(shape({1, 4, 4, 2}), {row, x})), "");
  EXPECT_EQ(Check(Add<ElementWiseAddLayer>(shape({4, 1}), {row, row})), "");
  EXPECT_EQ(Check(Add<ElementWiseAddLayer>(shape({4}), {row, row})),
            "Input dimensions cannot broadcast to output dimensions\n");

  EXPECT_EQ(Check(Add<ArgMaxLayer>(Shape(DataType::Int32, {1, 4, 2}), {x}, /*axis=*/2u)), "");

  // With a column of padding on both sides, the image has 4 x 6 pixels. Blocks of 2 x 3 pixels
  // become a batch of 6 images with 2 x 2 pixels.
  EXPECT_EQ(Check(Add<SpaceToBatchLayer>(shape({6, 2, 2, 2}),
                                         {x, MakeInts({2, 3}), MakePairs({0, 0, 1, 1})})),
            "");

  // The axes of `x` are 0 to 3.
  EXPECT_EQ(Check(Add<ConcatLayer>({x, x}, /*axis=*/4u)), "Axis is greater than input dimension\n");
  EXPECT_EQ(Check(Add<ConcatLayer>(shape({1, 8, 4, 2}), {x, x}, /*axis=*/1u)), "");

  // The axes -1 and 3 are both the last one, so the mean removes only one dimension.
  EXPECT_EQ(Check(Add<MeanLayer>(shape({1, 4, 4}), {x, MakeInts({-1, 3})}, /*keepDims=*/false)),
            "");
  EXPECT_EQ(Check(Add<MeanLayer>(shape({1, 4}), {x, MakeInts({-1, 3})}, /*keepDims=*/false)),
            "Output dimension is not expected\n");
  EXPECT_THAT(Check(Add<MeanLayer>(shape({1, 4, 4}), {x, MakeFloats({1})}, /*keepDims=*/false)),
              testing::StartsWith("Axis DataType should be INT32\n"));
  Tensor* scalar = AddInput(Dimensions());
  EXPECT_EQ(Check(Add<MeanLayer>({scalar, MakeInts({0})}, /*keepDims=*/true)),
            "Axis 0 is no input dimension\n");

  EXPECT_EQ(Check(Add<SpaceToDepthLayer>({x}, /*blockSize=*/0)),
            "Block size must be at least 1 in all dimension\n");
  // `x` has 2 channels, too few for blocks of 2 x 2 pixels.
  EXPECT_EQ(Check(Add<DepthToSpaceLayer>(shape({1, 8, 8, 1}), {x}, /*blockSize=*/2)),
            "Input channel size should be divisible by blocksize * blocksize\n"
            "Output Shape channel is not matched\n");

  // There is no dimension 9.
  EXPECT_EQ(Check(Add<TransposeLayer>({x, MakeInts({0, 1, 2, 9})})),
            "Src dimension 9(=0) must match Dst dimension 3(=2\n");
  // The operands are the first element and the stride along each dimension.
  EXPECT_EQ(Check(Add<StridedSliceLayer>({x, MakeInts({0, 0, 0, 0}), MakeInts({1, 0, 1, 1})})),
            "Stride must be non-zero value\n");
}

TEST_F(SupportTest, TheOutputMustHaveTheSizeThatFollowsFromTheWindow) {
  // An image of 7 x 7 pixels has 9 x 9 with its padding. A filter of 3 x 3 elements makes 4 x 4
  // pixels of it with a stride of 2, and 5 x 5 with a dilation of 2.
  const auto convolve = [&](const Dimensions& out, NNSize stride, NNSize dilation) {
    return Check(Convolve(DataType::Float32, {1, 7, 7, 2}, {4, 3, 3, 2}, out, stride, dilation));
  };
  EXPECT_EQ(convolve({1, 4, 4, 4}, {2, 2}, {1, 1}), "");
  EXPECT_EQ(convolve({1, 3, 4, 4}, {2, 2}, {1, 1}), "Output Shape height is not matched\n");
  EXPECT_EQ(convolve({1, 5, 5, 4}, {1, 1}, {2, 2}), "");
  EXPECT_EQ(convolve({1, 4, 4, 4}, {0, 2}, {1, 1}), "Stride parameter should be greater than 0\n");
  // The first number of a dilation is for the width. With 0, the filter is only one column wide, so
  // an output of 9 columns has the right width.
  EXPECT_EQ(convolve({1, 9, 9, 4}, {1, 1}, {0, 1}),
            "Output Shape height is not matched\nDilation parameter should be greater than 0\n");

  ExpectToNeedItsSize<DepthwiseConv2DLayer>({1, 3, 3, 4});
  ExpectToNeedItsSize<GroupConv2DLayer>({4, 3, 3, 2});

  // A window of 2 x 2 pixels moves over 5 x 5 pixels. `size` is the height and width of the output.
  const auto pool = [&](uint32_t size, NNSize stride) {
    return Check(Add<AvgPool2DLayer>({DataType::Float32, {1, size, size, 2}},
                                     {AddInput({1, 5, 5, 2})}, /*window=*/NNSize{2, 2}, stride,
                                     NNPadding()));
  };
  EXPECT_EQ(pool(2, {2, 2}), "");
  EXPECT_EQ(pool(1, {0, 0}), "");  // a global pool: one window covers the whole image
  EXPECT_EQ(pool(1, {0, 1}), "Stride can only be zero when performing global pooling\n");
  EXPECT_FALSE(wasAsked);

  // A transposed convolution with a stride of 2 makes 3 * 2 + `filter` rows and columns of 4 x 4
  // pixels. With an even filter, the output may have one more row and column.
  const auto transpose = [&](uint32_t filter, uint32_t out) {
    Tensor* x = AddInput({1, 4, 4, 2});
    return Check(Add<TransposeConv2DLayer>({DataType::Float32, {1, out, out, 3}},
                                           {x, MakeFloats({3, filter, filter, 2}), MakeFloats({3})},
                                           /*stride=*/NNSize{2, 2}, NNPadding(),
                                           /*dilation=*/NNSize{1, 1}));
  };
  EXPECT_EQ(transpose(3, 9), "");
  EXPECT_NE(transpose(3, 10), "");
  EXPECT_EQ(transpose(4, 10), "");
  EXPECT_EQ(transpose(4, 11), "");
  EXPECT_NE(transpose(4, 12), "");
}

// A convolution that computes a segmentation mask has a single output channel, and so its filter
// has one scale.
TEST_F(SupportTest, AcceptsAnInt8FilterWithASingleScale) {
  const Shape image(DataType::UInt8Asymmetric, {1, 2, 2, 1}, 0.5f, 3);
  Constant* bias = context.CreateConstant<int32_t>({Symmetric(DataType::Int32), {1}}, {0});
  Constant* filter =
      context.CreateConstant<int8_t>({DataType::Int8Symmetric, {1, 1, 1, 1}, 0.1f}, {1});
  Tensor* x = AddInput(image);
  EXPECT_EQ(Check(Add<Conv2DLayer>({x, filter, bias}, NNSize{1, 1}, NNPadding(), NNSize{1, 1})),
            "");

  // A bias that the caller only gives for an inference is refused.
  EXPECT_EQ(Check(Add<Conv2DLayer>({x, filter, AddInput(bias->shape)}, NNSize{1, 1}, NNPadding(),
                                   NNSize{1, 1})),
            "bias should be constant\n");
  EXPECT_TRUE(wasAsked);
}

// The driver library takes one scale for the data of a cell and one for its state, so what the cell
// passes on to its next run must have the same scale as the input that takes it.
TEST_F(SupportTest, TheStatesOfAQuantisedLstmMustKeepTheirScales) {
  const Shape data(DataType::UInt8Asymmetric, {4, 4}, 1 / 128.0f, 128);
  const Shape cell(DataType::Int16Symmetric, {4, 4}, 1 / 2048.0f);
  const Shape otherData(data.type, data, 1 / 64.0f, 128), otherCell(cell.type, cell, 1 / 1024.0f);
  // Checks a cell with these shapes of its previous cell state, its previous output and its new
  // output. The input has the shape `data`, and the new cell state the shape `cell`.
  const auto check = [&](const Shape& cellIn, const Shape& dataIn, const Shape& dataOut) {
    // The operands are the input, 8 weights, 4 biases, and the cell state and the output of the
    // previous run.
    std::vector<Tensor*> operands(9, context.CreateFilledConstant(data, 3));
    operands.resize(13, context.CreateFilledConstant({Symmetric(DataType::Int32), {4}}, 0));
    operands.insert(operands.end(), {AddInput(cellIn), AddInput(dataIn)});
    return Check(builder.Create<QLSTMLayer>({cell, dataOut}, operands)->GetOutput());
  };
  EXPECT_EQ(check(cell, data, data), "");
  const std::string reason = "Input and Output QuantInfo should be the same\n";
  EXPECT_EQ(check(otherCell, data, data), reason);
  EXPECT_EQ(check(cell, otherData, data), reason);
  EXPECT_EQ(check(cell, data, otherData), reason);
  // The new output can't have more rows than the input.
  EXPECT_EQ(check(cell, data, {data.type, {5, 4}, data.quant}),
            "Extents of the operands don't fit together\n");
}

// Each operand by itself has a type that the layer may have, but no kernel takes them together.
TEST_F(SupportTest, NamesTheTypesThatHaveNoKernelTogether) {
  // Weights of Int8 with data of UInt8.
  Constant* weights = context.CreateConstant<int8_t>({DataType::Int8Asymmetric, {1, 2}, 1}, {1, 2});
  Constant* bias = context.CreateConstant<int32_t>({Symmetric(DataType::Int32), {1}}, {0});
  Tensor* row = AddInput({DataType::UInt8Asymmetric, {1, 2}, 1});
  EXPECT_EQ(
      Check(Add<FullyConnectedLayer>({DataType::UInt8Asymmetric, {1, 1}, 1}, {row, weights, bias})),
      "no kernel takes UInt8-Asymmetric, Int8-Asymmetric, Int32-Symmetric and gives "
      "UInt8-Asymmetric\nNEON Kernal not support\n");

  // A filter of Int8, with a scale for each channel, and data of floats.
  static constexpr float kScales[] = {1, 2};
  Constant* filter = context.CreateConstant<int8_t>(
      {DataType::Int8Symmetric, {2, 1, 1, 1}, QuantInfo(kScales, 0)}, {1, 2});
  EXPECT_EQ(Check(Add<Conv2DLayer>({DataType::Float32, {1, 2, 2, 2}},
                                   {AddInput({1, 2, 2, 1}), filter, MakeFloats({2})}, NNSize{1, 1},
                                   NNPadding(), NNSize{1, 1})),
            "no kernel takes Float32, Int8-Symmetric, Float32 and gives Float32\n"
            "NEON Kernal not support\n");
}

}  // namespace
}  // namespace quiren::neon
