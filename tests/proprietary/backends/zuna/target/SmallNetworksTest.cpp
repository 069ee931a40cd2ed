#include "tests/support/ZunaRun.h"

// A layer or a few, compiled as a whole and run on the accelerator's engine: each was wrong once.

namespace quiren::zuna::V1_X {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using namespace qir;             // NOLINT
using test::ZunaGraph;
using Window = ZunaGraph::Window;

constexpr DataType kInt8 = DataType::Int8Symmetric, kUInt8 = DataType::UInt8Asymmetric,
                   kInt16 = DataType::Int16Symmetric, kHalf = DataType::Float16;

Tensor* Crop(ZunaGraph& g, const Dimensions& from, const NNSize& to,
             const std::vector<float>& boxes, std::vector<int32_t> pictures = {0}) {
  const uint32_t count = pictures.size();
  const Dimensions dims{count, to.height, to.width, from[3]};
  Tensor* corners = g.context.CreateConstant<float>({DataType::Float32, {count, 4}}, boxes);
  return g.Add<CropAndResizeLayer>(g.Type(dims),
                                   {g.AddInput(from), corners, g.MakeInts(std::move(pictures))},
                                   0.0f, ResizeMode::kBilinear);
}

const struct {
  const char* name;
  DataType type;
  Tensor* (*build)(ZunaGraph&);
  float steps = 1;
  TargetId::Kind onlyFrom = TargetId::UnknownTarget;
  const char* argument = "--disable-gba";
} kNetworks[] = {
    {"the mean of numbers beyond the range of the result", kUInt8,
     [](ZunaGraph& g) {
       return g.Add<AvgPool2DLayer>(g.Type({1, 2, 2, 16}, 0.3f), {g.AddInput({1, 8, 8, 16})},
                                    NNSize{4, 4}, NNSize{4, 4}, NNPadding{});
     },
     3},
    {"a convolution, blocks of one pixel and a reshape", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.Convolve<Conv2DLayer>(g.AddInput({1, 8, 8, 16}), 16, {});
       x = g.Add<BatchToSpaceLayer>({x, g.MakeInts({1, 1}), g.MakePairs({0, 0, 0, 0})});
       return g.Add<ReshapeLayer>({x->shape.type, {1, 4, 9, 16}, x->shape.quant}, {x});
     }},
    {"a reshape between two concatenations", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({1, 8, 8, 32});
       x = g.Add<ReshapeLayer>(g.Type({2, 4, 16, 16}), {x});
       x = g.Add<ConcatLayer>(g.Type({2, 4, 20, 16}), {x, g.AddInput({2, 4, 4, 16})}, 2u);
       return g.Add<ConcatLayer>(g.Type({2, 6, 20, 16}), {x, g.AddInput({2, 2, 20, 16})}, 1u);
     }},
    {"a box that ends between pixels", kHalf,
     [](ZunaGraph& g) {
       return Crop(g, {1, 1, 17, 16}, {5, 1}, {0, 0, 1, 0.7f});
     },
     4, TargetId::ZUNA_1_7},
    {"boxes of a larger picture", kHalf,
     [](ZunaGraph& g) {
       return Crop(g, {2, 19, 23, 16}, {6, 7}, {0.5f, 0.4f, 1, 1, 0, 0.25f, 0.5f, 0.9f}, {1, 0});
     },
     4, TargetId::ZUNA_1_7},
    {"half of a long row", kHalf,
     [](ZunaGraph& g) {
       return Crop(g, {1, 1, 1025, 16}, {5, 1}, {0, 0.5f, 1, 1});
     },
     4, TargetId::ZUNA_1_7},
    {"some channels for several outputs each", kInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({1, 8, 8, 32});
       x = g.Add<SliceLayer>(g.Type({1, 8, 8, 4}),
                             {x, g.MakeInts({0, 0, 0, 3}), g.MakeInts({1, 8, 8, 4})});
       return g.Convolve<DepthwiseConv2DLayer>(x, 64, {});
     }},
    {"300 pictures in another scale", kUInt8,
     [](ZunaGraph& g) {
       Tensor* x = g.AddInput({300, 2, 2, 16});
       return g.Add<RequantizeLayer>({DataType::UInt8Asymmetric, x->shape.dims(), 0.01f, 100}, {x});
     }},
    {"a convolution with 65,536 products for its whole picture", kInt8,
     [](ZunaGraph& g) {
       return g.Convolve<Conv2DLayer>(g.AddInput({1, 4, 4, 4096}), 16, {4, 4});
     }},
};

class SmallNetworksTest : public ZunaPhoneTest {};

TEST_P(SmallNetworksTest, GiveTheNumbersOfTheirLayers) {
  for (const auto& [name, type, build, steps, onlyFrom, argument] : kNetworks) {
    if (target < onlyFrom) continue;
    SCOPED_TRACE(name);
    ZunaGraph graph(type, target);
    graph.AddOutput(build(graph));
    EXPECT_TRUE(IsTaken(graph));
    EXPECT_LE(RunAndCompare(graph, {"test", argument}), 1.01f * steps);
  }
}

INSTANTIATE_TEST_SUITE_P(Generations, SmallNetworksTest, kPhones);

}  // namespace
}  // namespace quiren::zuna::V1_X
