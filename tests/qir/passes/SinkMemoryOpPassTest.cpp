#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

class SinkMemoryOpPassTest : public test::GraphTest {
 protected:
  Tensor* Reshape(Tensor* tensor, const Dimensions& dims) {
    return Add<ReshapeLayer>({tensor->shape.type, dims}, {tensor});
  }

  Tensor* x = AddInput({2, 3, 4});
  Tensor* one = MakeFloats({1});
};

// The reshape stops before the soft-max, which doesn't compute each element by itself.
TEST_F(SinkMemoryOpPassTest, MovesAReshapeBehindElementWiseLayers) {
  const Shape quantized(DataType::UInt8Asymmetric, {4, 6}, /*scale=*/0.01f, /*zeroPoint=*/128);
  Tensor* y = Add<ReLULayer>({Reshape(x, {4, 6})});
  y = Add<ElementWiseSubLayer>(y->shape, {one, y});
  y = Add<QuantizeLayer>(quantized, {y});
  AddOutput(Add<SoftMaxLayer>(quantized, {y}, /*beta=*/1.0f, /*axis=*/1u));
  RunAndCompare(SinkMemoryOpPass());
  EXPECT_EQ(Kinds(), "ReLULayer ElementWiseSubLayer QuantizeLayer ReshapeLayer SoftMaxLayer");

  // The reshape now has the type of the quantised data, and still the same extents.
  const Layer& reshape = *graph.back().GetInput(0)->GetProducer()->GetInput(0)->GetProducer();
  EXPECT_EQ(reshape.GetOutput()->shape, quantized);
  EXPECT_EQ(reshape.GetInput(0)->shape, Shape(quantized.type, {2, 3, 4}, quantized.quant));
}

// The pass moves none of these reshapes, for different reasons.
TEST_F(SinkMemoryOpPassTest, KeepsAReshapeBeforeOtherLayers) {
  const float scales[] = {0.1f, 0.2f, 0.3f, 0.4f};
  const int32_t zeroPoint[] = {0};

  // Each column has a summand or a scale of its own.
  Tensor* y = Reshape(x, {6, 4});
  AddOutput(Add<ElementWiseAddLayer>({y, MakeFloats({4})}));
  AddOutput(Add<QuantizeLayer>({DataType::Int8Symmetric, {6, 4}, QuantInfo(scales, zeroPoint)},
                               {Reshape(x, {6, 4})}));
  // The layer reads the reshaped tensor twice. The pass only moves a reshape that is read once.
  Tensor* factor = Reshape(x, {24});
  AddOutput(Add<ElementWiseMulLayer>({factor, factor}));
  // The slope, not the data, is what was reshaped.
  AddOutput(Add<PReluLayer>({x, Reshape(AddInput({1}), {1, 1})}));
  // The scalar has two axes, and so gives the result a second one.
  AddOutput(Add<ElementWiseAddLayer>({DataType::Float32, {1, 24}},
                                     {Reshape(x, {24}), MakeFloats({1, 1})}));
  // If the reshape came later, the scalar would give the sum of 24 elements a second axis.
  AddOutput(Add<ElementWiseAddLayer>({Reshape(AddInput({24}), {4, 6}), MakeFloats({1, 1})}));
  const std::string kinds = Kinds();
  RunAndCompare(SinkMemoryOpPass());
  EXPECT_EQ(Kinds(), kinds);
}

// Accelerators support no more than four axes.
TEST_F(SinkMemoryOpPassTest, GivesNoLayerMoreThanFourAxes) {
  Tensor* volume = AddInput({1, 2, 3, 4, 5});
  // The first reshape stays, since the ReLU would get five axes. The second one moves, since the
  // ReLU has five axes already.
  AddOutput(Add<ReLULayer>({Reshape(volume, {6, 20})}));
  AddOutput(Add<ReLULayer>({Reshape(volume, {1, 1, 1, 6, 20})}));
  RunAndCompare(SinkMemoryOpPass());
  EXPECT_EQ(Kinds(), "ReshapeLayer ReLULayer ReLULayer ReshapeLayer");
}

// No target can reshape 8-bit data, so the reshape stays before the QuantizeLayer.
TEST_F(SinkMemoryOpPassTest, GivesAReshapeNoTypeThatNoTargetSupports) {
  const Shape quantized(DataType::UInt8Asymmetric, {4, 6}, 0.01f, 128);
  AddOutput(Add<QuantizeLayer>(quantized, {Add<ReLULayer>({Reshape(x, {4, 6})})}));
  RunAndCompare(SinkMemoryOpPass([](auto, const Graph& candidate) {
    return candidate.back().GetOutput()->shape.type != DataType::UInt8Asymmetric;
  }));
  EXPECT_EQ(Kinds(), "ReLULayer ReshapeLayer QuantizeLayer");
}

// No target supports a ReLULayer whose first extent isn't 1, as it would have before the reshape.
TEST_F(SinkMemoryOpPassTest, GivesALayerNoShapeThatNoTargetSupports) {
  AddOutput(Add<ReLULayer>({Reshape(x, {1, 24})}));
  RunAndCompare(SinkMemoryOpPass([](auto, const Graph& candidate) {
    return candidate.front().GetOutput()->shape.dims()[0] == 1;
  }));
  EXPECT_EQ(Kinds(), "ReshapeLayer ReLULayer");
}

// The pass asks about every pair of layers that could change places, with a small graph for each.
// These graphs mustn't take up memory in the network's own context.
TEST_F(SinkMemoryOpPassTest, FreesTheGraphsForItsQuestions) {
  Tensor* y = x;
  for (uint32_t i = 0; i < 40; ++i) {
    y = Add<ReLULayer>({Reshape(y, i % 2 == 0 ? Dimensions{4, 6} : Dimensions{2, 3, 4})});
  }
  AddOutput(y);
  const size_t before = context.GetArenaState().bytes;
  SinkMemoryOpPass([](auto, const Graph&) { return true; }).Run(graph);
  EXPECT_EQ(context.GetArenaState().bytes, before);
}

// Behind the DequantizeLayer, the reshape has a Float32 result, without the scale of the 8-bit
// data.
TEST_F(SinkMemoryOpPassTest, AReshapeTakesOverTheTypeBehindAConversion) {
  Tensor* bytes = AddInput({DataType::UInt8Asymmetric, {2, 12}, 0.1f, 128});
  Tensor* reshaped = Add<ReshapeLayer>({bytes->shape.type, {4, 6}, bytes->shape.quant}, {bytes});
  Add<DequantizeLayer>({DataType::Float32, {4, 6}}, {reshaped});
  SinkMemoryOpPass().Run(graph);
  EXPECT_EQ(reshaped->shape, Shape(DataType::Float32, {4, 6}));
}

// The reader's other operand is computed behind the reshape, so the reader can't move before that.
TEST_F(SinkMemoryOpPassTest, MovesTheReshapeAndNotItsReader) {
  Tensor* y = Reshape(x, {4, 6});
  Tensor* scalar = Add<AbsLayer>({AddInput({1})});
  AddOutput(Add<ElementWiseMulLayer>({y, scalar}));
  RunAndCompare(SinkMemoryOpPass());
  EXPECT_EQ(Kinds(), "AbsLayer ElementWiseMulLayer ReshapeLayer");
}

}  // namespace
}  // namespace quiren::qir
