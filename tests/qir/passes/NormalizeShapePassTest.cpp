#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

using testing::ElementsAre;

class NormalizeShapePassTest : public test::GraphTest {
 protected:
  Tensor* Mean(Tensor* x, const Dimensions& result, int32_t axis) {
    return Add<MeanLayer>({DataType::Float32, result}, {x, MakeInts({axis})}, /*keepDims=*/true);
  }
  Tensor* Transpose(Tensor* x, const Dimensions& result, std::vector<int32_t> order) {
    return Add<TransposeLayer>({DataType::Float32, result}, {x, MakeInts(std::move(order))});
  }
  Tensor* Pad(Tensor* x, const Dimensions& result, std::vector<int32_t> paddings) {
    return Add<PadLayer>({DataType::Float32, result}, {x, MakePairs(std::move(paddings))});
  }
  // Returns the values of a constant operand of the layer that computes `result`.
  static llvm::ArrayRef<int32_t> GetInts(Tensor* result, uint32_t operand = 1) {
    return GetConstantValues<int32_t>(result->GetProducer()->GetInput(operand));
  }
};

// The pass gives tensors with two axes two new ones in front, with the extent 1. So the old axes 0
// and 1 get the numbers 2 and 3, and lists with values for each axis get values for the new ones,
// which change nothing there.
TEST_F(NormalizeShapePassTest, ParametersNameTheSameAxesAsBefore) {
  Tensor* x = AddInput({3, 4});
  Tensor* concat = Add<ConcatLayer>({DataType::Float32, {3, 8}}, {x, x}, /*axis=*/1u);
  Tensor* transpose = Transpose(x, {4, 3}, {1, 0});
  Tensor* softMax = Add<SoftMaxLayer>({x}, /*beta=*/1.0f, /*axis=*/0u);
  Tensor* mean = Mean(x, {3, 1}, -1);
  Tensor* pad = Pad(x, {4, 6}, {0, 1, 2, 0});
  Tensor* begin = MakeInts({1, 2});
  Tensor* slice = Add<SliceLayer>({DataType::Float32, {2, 1}}, {x, begin, MakeInts({2, 1})});
  // One constant holds both the first positions and the strides. For the new axes these must
  // differ: the first positions are 0, and the strides 1.
  Tensor* strided = Add<StridedSliceLayer>({DataType::Float32, {2, 1}}, {x, begin, begin});
  Tensor* tile = Add<TileLayer>({DataType::Float32, {6, 12}}, {x, MakeInts({2, 3})});
  for (Tensor* result : {concat, transpose, softMax, mean, pad, slice, strided, tile}) {
    AddOutput(result);
  }
  ASSERT_TRUE(graph.Verify());
  RunAndCompare(NormalizeShapePass());
  EXPECT_TRUE(graph.Verify());

  EXPECT_EQ(x->shape.dims(), (Dimensions{1, 1, 3, 4}));
  EXPECT_EQ(concat->shape.dims(), (Dimensions{1, 1, 3, 8}));
  EXPECT_EQ(concat->GetProducer()->As<ConcatLayer>()->axis, 3u);
  EXPECT_EQ(softMax->GetProducer()->As<SoftMaxLayer>()->axis, 2u);
  EXPECT_THAT(GetInts(transpose), ElementsAre(0, 1, 3, 2));
  EXPECT_THAT(GetInts(mean), ElementsAre(3));
  // Two paddings for each axis.
  EXPECT_THAT(GetInts(pad), ElementsAre(0, 0, 0, 0, 0, 1, 2, 0));
  // Operand 1 of a slice has the first positions, operand 2 the sizes or strides.
  EXPECT_THAT(GetInts(slice, 1), ElementsAre(0, 0, 1, 2));
  EXPECT_THAT(GetInts(slice, 2), ElementsAre(1, 1, 2, 1));
  EXPECT_THAT(GetInts(strided, 1), ElementsAre(0, 0, 1, 2));
  EXPECT_THAT(GetInts(strided, 2), ElementsAre(1, 1, 1, 2));
  EXPECT_THAT(GetInts(tile), ElementsAre(1, 1, 2, 3));
}

// Weights must keep their two axes, but the operand of an addition gets four. So the addition gets
// a copy of the constant.
TEST_F(NormalizeShapePassTest, WeightsThatAreAlsoAddedStayValidForBothLayers) {
  Tensor* weights = MakeFloats({4, 3});
  AddOutput(Add<FullyConnectedLayer>({DataType::Float32, {1, 4}},
                                     {AddInput({1, 3}), weights, MakeFloats({4})}));
  AddOutput(Add<ElementWiseAddLayer>({AddInput({4, 3}), weights}));
  RunAndCompare(NormalizeShapePass());
  EXPECT_TRUE(graph.Verify());
}

// The tensor has three axes. It gets the fourth one behind the batch, and not in front of it as
// usual. So the batch stays axis 0, and the old axes 1 and 2 become 2 and 3.
TEST_F(NormalizeShapePassTest, ADynamicBatchStaysTheFirstAxis) {
  Tensor* x = AddInput({kDynamic, 5, 6});
  const Layer& overBatch = *Add<SoftMaxLayer>({x}, /*beta=*/1.0f, /*axis=*/0u)->GetProducer();
  const Layer& overLastAxis = *Add<SoftMaxLayer>({x}, /*beta=*/1.0f, /*axis=*/2u)->GetProducer();
  Tensor* transpose = Transpose(x, {kDynamic, 6, 5}, {0, 2, 1});
  NormalizeShapePass().Run(graph);
  EXPECT_EQ(x->shape.dims(), (Dimensions{kDynamic, 1, 5, 6}));
  EXPECT_EQ(overBatch.As<SoftMaxLayer>()->axis, 0u);
  EXPECT_EQ(overLastAxis.As<SoftMaxLayer>()->axis, 3u);
  EXPECT_THAT(GetInts(transpose), ElementsAre(0, 1, 3, 2));
}

// Tensors with five axes get four by merging the first two. These layers compute the same then, so
// they need no reshapes around them.
TEST_F(NormalizeShapePassTest, MergesTheFirstAxesOfFive) {
  Tensor* x = AddInput({2, 3, 2, 2, 4});
  Tensor* singleBatch = AddInput({1, 3, 2, 2, 4});
  AddOutput(Add<ElementWiseAddLayer>({x, MakeFloats({2, 4})}));
  AddOutput(Mean(x, {2, 3, 2, 2, 1}, /*axis=*/4));

  // These two layers change axis 1. Merging it with axis 0 is possible since that has the extent 1.
  AddOutput(Transpose(singleBatch, {1, 2, 3, 2, 4}, {0, 2, 1, 3, 4}));
  AddOutput(Pad(singleBatch, {1, 4, 2, 2, 4}, {0, 0, 1, 0, 0, 0, 0, 0, 0, 0}));

  // Packs two images along a new axis 1, which becomes a part of axis 0.
  Tensor* image = AddInput({1, 2, 2, 4});
  Tensor* pack = Add<PackLayer>({DataType::Float32, {1, 2, 2, 2, 4}}, {image, image}, /*axis=*/1u);
  AddOutput(pack);

  RunAndCompare(NormalizeShapePass(), 1e-6f);
  EXPECT_EQ(Kinds(), "ElementWiseAddLayer MeanLayer TransposeLayer PadLayer PackLayer");
  EXPECT_EQ(pack->GetProducer()->As<PackLayer>()->axis, 0u);
  EXPECT_EQ(x->shape.dims(), (Dimensions{6, 2, 2, 4}));
}

// If a layer treats the first two of five axes differently, these can't be merged for it. The layer
// keeps its five axes, between two reshapes.
TEST_F(NormalizeShapePassTest, LayersThatNeedFiveAxesKeepThem) {
  Tensor* x = AddInput({2, 3, 2, 2, 4});
  AddOutput(Add<ReLULayer>({Mean(x, {2, 1, 2, 2, 4}, /*axis=*/1)}));
  Tensor* factors = MakeFloats({3, 2, 2, 4});  // repeat along the first axis only
  AddOutput(Add<ElementWiseMulLayer>({x, factors}));
  RunAndCompare(NormalizeShapePass(), 1e-6f);
  EXPECT_EQ(Kinds(),
            "ReshapeLayer MeanLayer ReshapeLayer ReLULayer ReshapeLayer ElementWiseMulLayer "
            "ReshapeLayer");
  EXPECT_EQ(x->shape.dims(), (Dimensions{6, 2, 2, 4}));
  for (const OutputLayer* output : graph.outputs) {
    EXPECT_EQ(output->GetInput(0)->shape.GetRank(), 4u);
  }

  // Tensors with five axes also keep them if an extent is dynamic.
  Tensor* dynamicInput = AddInput({2, kDynamic, 2, 2, 4});
  const Tensor* relu = Add<ReLULayer>({dynamicInput});
  NormalizeShapePass().Run(graph);
  EXPECT_EQ(relu->shape.GetRank(), 5u);
}

}  // namespace
}  // namespace quiren::qir
