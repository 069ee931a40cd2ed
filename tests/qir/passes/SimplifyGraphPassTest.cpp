#include "qir/LayerQueries.h"
#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

class SimplifyGraphPassTest : public test::GraphTest {
 protected:
  // Runs the pass over a graph with this result, and removes layers that have no reader any more.
  // Returns the kinds of layers that are left, or "" if there are none, and clears the graph.
  std::string Simplify(Tensor* result, SupportQuery isSupported = {}) {
    AddOutput(result);
    SimplifyGraphPass(std::move(isSupported)).Run(graph);
    DeadCodeEliminationPass().Run(graph);
    std::string kinds = Kinds();
    graph.Clear();
    graph.outputs.clear();
    return kinds;
  }
  // Axis i of the result is the axis `order[i]` of `x`.
  Tensor* Transpose(Tensor* x, std::vector<int32_t> order) {
    Dimensions dims = x->shape;
    for (size_t i = 0; i < order.size(); ++i) dims[i] = x->shape[order[i]];
    return Add<TransposeLayer>({x->shape.type, dims}, {x, MakeInts(order)});
  }
  Tensor* Reshape(Tensor* x, const Dimensions& dims) {
    return Add<ReshapeLayer>({x->shape.type, dims, x->shape.quant}, {x});
  }
  // Adds a pooling, by default over single pixels.
  template <typename Pool>
  Tensor* AddPool(Tensor* x, NNPadding padding = {}, NNSize window = {1, 1},
                  NNSize stride = {1, 1}) {
    return Add<Pool>({x}, NNSize{window}, NNSize{stride}, padding);
  }
  // Adds a slice whose result is declared with the same shape as `x`.
  Tensor* StridedSlice(Tensor* x, std::vector<int32_t> strides) {
    return Add<StridedSliceLayer>({x, MakeInts({0, 0, 0, 0}), MakeInts(std::move(strides))});
  }
  Tensor* Resize(Tensor* x) {
    return Add<ResizeLayer>({x}, ResizeMode::kNearest, /*alignCorners=*/false,
                            /*halfPixelCenters=*/false);
  }

  Tensor* x = AddInput({1, 4, 2, 8});
  Tensor* dynamicInput = AddInput({1, kDynamic, kDynamic, 8});
};

// Each check has the layers of a graph, and what the pass leaves of them: "" if it removes all.
TEST_F(SimplifyGraphPassTest, RemovesLayersThatChangeNothing) {
  const Shape float16(DataType::Float16, x->shape);
  EXPECT_EQ(Simplify(Add<IdentityLayer>({x})), "");
  EXPECT_EQ(Simplify(Add<CastLayer>({x})), "");
  EXPECT_EQ(Simplify(Add<CastLayer>(float16, {x})), "CastLayer");  // another type
  EXPECT_EQ(Simplify(Add<ConcatLayer>({x}, /*axis=*/3u)), "");
  EXPECT_EQ(Simplify(Add<SplitLayer>({x}, /*axis=*/3u, /*equalSize=*/true)), "");
  EXPECT_EQ(Simplify(Transpose(x, {0, 1, 2, 3})), "");
  EXPECT_EQ(Simplify(Add<PadLayer>({x, MakeInts({0, 0, 0, 0, 0, 0, 0, 0})})), "");
  EXPECT_EQ(Simplify(AddPool<MaxPool2DLayer>(x)), "");
  EXPECT_EQ(Simplify(AddPool<MaxPool2DLayer>(dynamicInput)), "");
  EXPECT_EQ(Simplify(AddPool<L2Pool2DLayer>(x)), "L2Pool2DLayer");  // absolute values

  // The first of two reshapes isn't needed, if a target supports the second one alone.
  EXPECT_EQ(Simplify(Reshape(Reshape(x, {8, 8}), {64})), "ReshapeLayer");
  const auto refuses = [](auto&&...) { return false; };
  EXPECT_EQ(Simplify(Reshape(Reshape(x, {8, 8}), {64}), refuses), "ReshapeLayer ReshapeLayer");
}

// A layer may change a dynamic extent, although the shapes of operand and result look the same.
TEST_F(SimplifyGraphPassTest, KeepsLayersThatMayChangeADynamicExtent) {
  EXPECT_EQ(Simplify(Resize(x)), "");
  EXPECT_EQ(Simplify(Resize(dynamicInput)), "ResizeLayer");

  // A negative stride reverses an axis, which changes nothing only if the extent is 1.
  EXPECT_EQ(Simplify(StridedSlice(x, {1, 1, 1, 1})), "");
  EXPECT_EQ(Simplify(StridedSlice(x, {-1, 1, 1, 1})), "");
  EXPECT_EQ(Simplify(StridedSlice(x, {1, -1, 1, 1})), "StridedSliceLayer");
  EXPECT_EQ(Simplify(StridedSlice(AddInput({2, 1, 1, 1}), {-1, 1, 1, 1})), "StridedSliceLayer");

  // Strides, padding, and windows of several pixels can change height and width.
  EXPECT_EQ(Simplify(StridedSlice(dynamicInput, {1, 2, 2, 1})), "StridedSliceLayer");
  EXPECT_EQ(Simplify(AddPool<AvgPool2DLayer>(dynamicInput, /*padding=*/{1, 1, 1, 1})),
            "AvgPool2DLayer");
  EXPECT_EQ(Simplify(AddPool<AvgPool2DLayer>(dynamicInput, {}, /*window=*/{3, 3})),
            "AvgPool2DLayer");
  EXPECT_EQ(Simplify(AddPool<AvgPool2DLayer>(dynamicInput, {}, {1, 1}, /*stride=*/{2, 2})),
            "AvgPool2DLayer");
  EXPECT_EQ(Simplify(Add<PadLayer>({dynamicInput, MakePairs({0, 0, 1, 1, 1, 1, 0, 0})})),
            "PadLayer");
}

// With this annotation, a resize makes only a part of an image. That can have as many pixels as the
// operand.
TEST_F(SimplifyGraphPassTest, KeepsAResizeThatMakesAPartOfAnImage) {
  Tensor* piece = Resize(x);
  piece->GetProducer()->annotations.Set(context.InternString(kResizeParameter),
                                        context.CreateAnnotation(0.5));
  EXPECT_EQ(Simplify(piece), "ResizeLayer");
}

TEST_F(SimplifyGraphPassTest, ATransposeThatOnlyMovesExtentsOf1BecomesAReshape) {
  EXPECT_EQ(Simplify(Transpose(AddInput({1, 4, 1, 8}), {0, 2, 1, 3})), "ReshapeLayer");
  EXPECT_EQ(Simplify(Transpose(AddInput({1, 1, 1, 8}), {0, 2, 1, 3})), "ReshapeLayer");
  EXPECT_EQ(Simplify(Transpose(x, {0, 2, 1, 3})), "TransposeLayer");
  // Some targets support the transpose, but not the reshape.
  const auto refuses = [](auto&&...) { return false; };
  EXPECT_EQ(Simplify(Transpose(AddInput({1, 4, 1, 8}), {0, 2, 1, 3}), refuses), "TransposeLayer");
}

TEST_F(SimplifyGraphPassTest, MergesConversionsThatFollowEachOther) {
  const Shape quantized(DataType::UInt8Asymmetric, {8}, /*scale=*/0.5f, /*zeroPoint=*/3);
  const Shape other(DataType::UInt8Asymmetric, {8}, /*scale=*/0.25f, /*zeroPoint=*/3);
  Tensor* input = AddInput(quantized);

  // A conversion to floats and one from there become a single one, if that is supported.
  const auto requantize = [&] {
    Tensor* real = Add<DequantizeLayer>({DataType::Float32, {8}}, {input});
    return Add<QuantizeLayer>(other, {real});
  };
  EXPECT_EQ(Simplify(requantize()), "RequantizeLayer");
  EXPECT_EQ(Simplify(requantize(),
                     [](auto replaced, const Graph& layers) {
                       EXPECT_TRUE(replaced[0]->template Is<DequantizeLayer>());
                       EXPECT_TRUE(replaced[1]->template Is<QuantizeLayer>());
                       EXPECT_TRUE(layers.front().Is<RequantizeLayer>());
                       return false;
                     }),
            "DequantizeLayer QuantizeLayer");

  // If the numbers become booleans in between, the QuantizeLayer gets others.
  EXPECT_EQ(Simplify(Add<QuantizeLayer>(other,
                                        {Add<DequantizeLayer>({DataType::Boolean, {8}}, {input})})),
            "DequantizeLayer QuantizeLayer");

  // Another layer reads the floats, so they are still needed.
  Tensor* real = Add<DequantizeLayer>({DataType::Float32, {8}}, {input});
  AddOutput(Add<QuantizeLayer>(other, {real}));
  EXPECT_EQ(Simplify(Add<AbsLayer>({real})), "DequantizeLayer QuantizeLayer AbsLayer");

  // A conversion to another type and back is removed if that type cuts off nothing.
  const auto goThrough = [&](const Shape& between) {
    return Simplify(Add<RequantizeLayer>(quantized, {Add<RequantizeLayer>(between, {input})}));
  };
  const Shape wider(DataType::UInt8Asymmetric, {8}, /*scale=*/1, /*zeroPoint=*/3);
  const Shape withoutNegatives(DataType::UInt8Asymmetric, {8}, /*scale=*/1, /*zeroPoint=*/0);
  EXPECT_EQ(goThrough(wider), "");
  EXPECT_EQ(goThrough(withoutNegatives), "RequantizeLayer RequantizeLayer");
  EXPECT_EQ(goThrough(other), "RequantizeLayer RequantizeLayer");  // has half the range

  // The second conversion doesn't lead back to the first type.
  Tensor* converted = Add<RequantizeLayer>(wider, {input});
  EXPECT_EQ(Simplify(Add<RequantizeLayer>(other, {converted})), "RequantizeLayer RequantizeLayer");
}

// The SoftMaxLayer computes Int8, but the output of the graph is UInt8. So the conversion moves
// from the SoftMaxLayer's result to its operand.
TEST_F(SimplifyGraphPassTest, ASoftMaxLayerComputesInTheTypeOfTheOutput) {
  const Shape int8(DataType::Int8Asymmetric, {1, 8}, 1 / 256.f, -128);
  Tensor* input = AddInput({DataType::Int8Asymmetric, {1, 8}, 0.01f, 5});
  Tensor* softMax = Add<SoftMaxLayer>(int8, {input}, /*beta=*/1.0f, /*axis=*/1u);
  AddOutput(Add<RequantizeLayer>({DataType::UInt8Asymmetric, {1, 8}, 1 / 256.f, 0}, {softMax}));
  RunAndCompare(SimplifyGraphPass());
  DeadCodeEliminationPass().Run(graph);
  EXPECT_EQ(Kinds(), "RequantizeLayer SoftMaxLayer");
}

}  // namespace
}  // namespace quiren::qir
