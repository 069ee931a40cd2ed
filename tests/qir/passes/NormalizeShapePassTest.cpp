#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

using testing::ElementsAre;

class NormalizeShapePassTest : public test::GraphTest {
 protected:
  Tensor* Mean(Tensor* x, const Dimensions& result, int32_t axis) {
    return Add<MeanLayer>({DataType::Float32, result}, {x, MakeInts({axis})}, true);
  }
  Tensor* Transpose(Tensor* x, const Dimensions& result, std::vector<int32_t> order) {
    return Add<TransposeLayer>({DataType::Float32, result}, {x, MakeInts(std::move(order))});
  }
  Tensor* Pad(Tensor* x, const Dimensions& result, std::vector<int32_t> paddings) {
    return Add<PadLayer>({DataType::Float32, result}, {x, MakePairs(std::move(paddings))});
  }
  static llvm::ArrayRef<int32_t> GetInts(Tensor* result, uint32_t operand = 1) {
    return GetConstantValues<int32_t>(result->GetProducer()->GetInput(operand));
  }
};

// A tensor with two axes gets two new ones in front, so numbers of axes grow by two, and lists for
// all axes get two more elements.
TEST_F(NormalizeShapePassTest, ParametersNameTheSameAxesAsBefore) {
  Tensor* x = AddInput({3, 4});
  Tensor* concat = Add<ConcatLayer>({DataType::Float32, {3, 8}}, {x, x}, 1u);
  Tensor* transpose = Transpose(x, {4, 3}, {1, 0});
  Tensor* softMax = Add<SoftMaxLayer>({x}, 1.0f, 0u);
  Tensor* mean = Mean(x, {3, 1}, -1);
  Tensor* pad = Pad(x, {4, 6}, {0, 1, 2, 0});
  Tensor* begin = MakeInts({1, 2});
  Tensor* slice = Add<SliceLayer>({DataType::Float32, {2, 1}}, {x, begin, MakeInts({2, 1})});
  // One constant holds both the first positions and the strides.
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
  EXPECT_THAT(GetInts(pad), ElementsAre(0, 0, 0, 0, 0, 1, 2, 0));
  EXPECT_THAT(GetInts(slice, 1), ElementsAre(0, 0, 1, 2));
  EXPECT_THAT(GetInts(slice, 2), ElementsAre(1, 1, 2, 1));
  EXPECT_THAT(GetInts(strided, 1), ElementsAre(0, 0, 1, 2));
  EXPECT_THAT(GetInts(strided, 2), ElementsAre(1, 1, 1, 2));
  EXPECT_THAT(GetInts(tile), ElementsAre(1, 1, 2, 3));
}

TEST_F(NormalizeShapePassTest, WeightsThatAreAlsoAddedStayValidForBothLayers) {
  Tensor* weights = MakeFloats({4, 3});
  AddOutput(Add<FullyConnectedLayer>({DataType::Float32, {1, 4}},
                                     {AddInput({1, 3}), weights, MakeFloats({4})}));
  AddOutput(Add<ElementWiseAddLayer>({AddInput({4, 3}), weights}));
  RunAndCompare(NormalizeShapePass());
  EXPECT_TRUE(graph.Verify());
}

// The tensor gets its fourth axis behind the batch, and not in front of it as usual.
TEST_F(NormalizeShapePassTest, ADynamicBatchStaysTheFirstAxis) {
  Tensor* x = AddInput({kDynamic, 5, 6});
  const Layer& softMax = *Add<SoftMaxLayer>({x}, 1.0f, 0u)->GetProducer();
  const Layer& last = *Add<SoftMaxLayer>({x}, 1.0f, 2u)->GetProducer();
  Tensor* transpose = Transpose(x, {kDynamic, 6, 5}, {0, 2, 1});
  NormalizeShapePass().Run(graph);
  EXPECT_EQ(x->shape.dims(), (Dimensions{kDynamic, 1, 5, 6}));
  EXPECT_EQ(softMax.As<SoftMaxLayer>()->axis, 0u);
  EXPECT_EQ(last.As<SoftMaxLayer>()->axis, 3u);
  EXPECT_THAT(GetInts(transpose), ElementsAre(0, 1, 3, 2));
}

// Tensors with five axes get four by merging the first two.
TEST_F(NormalizeShapePassTest, MergesTheFirstAxesOfFive) {
  Tensor* x = AddInput({2, 3, 2, 2, 4});
  Tensor* singleBatch = AddInput({1, 3, 2, 2, 4});
  AddOutput(Add<ElementWiseAddLayer>({x, MakeFloats({2, 4})}));
  AddOutput(Mean(x, {2, 3, 2, 2, 1}, 4));
  AddOutput(Transpose(singleBatch, {1, 2, 3, 2, 4}, {0, 2, 1, 3, 4}));
  AddOutput(Pad(singleBatch, {1, 4, 2, 2, 4}, {0, 0, 1, 0, 0, 0, 0, 0, 0, 0}));
  Tensor* image = AddInput({1, 2, 2, 4});
  Tensor* pack = Add<PackLayer>({DataType::Float32, {1, 2, 2, 2, 4}}, {image, image}, 1u);
  AddOutput(pack);
  RunAndCompare(NormalizeShapePass(), 1e-6f);
  EXPECT_EQ(Kinds(), "ElementWiseAddLayer MeanLayer TransposeLayer PadLayer PackLayer");
  EXPECT_EQ(pack->GetProducer()->As<PackLayer>()->axis, 0u);
  EXPECT_EQ(x->shape.dims(), (Dimensions{6, 2, 2, 4}));
}

// These layers treat the first two axes differently. They keep five axes, between two reshapes.
TEST_F(NormalizeShapePassTest, LayersThatNeedFiveAxesKeepThem) {
  Tensor* x = AddInput({2, 3, 2, 2, 4});
  AddOutput(Add<ReLULayer>({Mean(x, {2, 1, 2, 2, 4}, 1)}));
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

  Tensor* dynamicInput = AddInput({2, kDynamic, 2, 2, 4});
  const Tensor* relu = Add<ReLULayer>({dynamicInput});
  NormalizeShapePass().Run(graph);
  EXPECT_EQ(relu->shape.GetRank(), 5u);
}

}  // namespace
}  // namespace quiren::qir
