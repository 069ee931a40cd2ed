#include "proprietary/backends/zuna/v1/support/ZunaSupportChecker.h"
#include "tests/support/CommandProof.h"
#include "tests/support/ZunaLayers.h"

// Networks of a few layers in which a pass over the commands could easily go wrong. After all
// passes (see CommandPasses.h), the commands must still compute the same numbers as the layers.

namespace quiren::zuna::V1_X::ci {
namespace {

using compiler::TargetId;
using qir::Tensor;
using Network = test::CommandNetwork;
using qir::DataType;

constexpr DataType kInt8 = DataType::Int8Symmetric, kUInt8 = DataType::UInt8Asymmetric,
                   kInt16 = DataType::Int16Symmetric;

// The functions below add a layer to the network, and return its result.

Tensor* Reshape(Network& n, Tensor* x, const qir::Dimensions& dims) {
  return n.Add<qir::ReshapeLayer>(n.Type(dims), {x});
}
// Copies the part of `x` that begins at `offset` and has the extents `dims`. If `isKept` is true,
// the pass LoadElimination leaves the copy alone.
Tensor* Load(Network& n, Tensor* x, const qir::Dimensions& dims, const NNTesseract& offset = {},
             bool isKept = false) {
  return n.Add<qir::LoadLayer>(n.Type(dims), {x}, NNTesseract{offset}, NNMultiplier{}, isKept);
}
// Concatenates the parts along `axis`: for images, 1 is rows, 2 is columns and 3 is channels.
Tensor* Join(Network& n, std::vector<Tensor*> parts, uint32_t axis) {
  qir::Dimensions dims = parts[0]->shape.dims();
  for (size_t i = 1; i < parts.size(); ++i) dims[axis] += parts[i]->shape[axis];
  return n.Add<qir::ConcatLayer>(n.Type(dims), parts, axis);
}
// Returns a tensor with the extents `dims` that holds `x` from the start and `y` from `offset` on.
Tensor* Store(Network& n, const qir::Dimensions& dims, Tensor* x, Tensor* y,
              const NNTesseract& offset, const NNMultiplier& steps = {}) {
  return n.Add<qir::StoreLayer>(n.Type(dims), {x, y}, std::vector<NNTesseract>{{}, offset},
                                std::vector<NNMultiplier>(2, steps));
}
// Returns a tensor whose rows are taken from `x` and `y` in turn.
Tensor* Interleave(Network& n, Tensor* x, Tensor* y) {
  qir::Dimensions dims = x->shape.dims();
  dims[1] *= 2;
  return Store(n, dims, x, y, {.h = 1}, {.width = 2});
}
// Adds a convolution with `channels` outputs, and a window of `window` x `window` pixels.
template <typename T = qir::Conv2DLayer>
Tensor* Convolve(Network& n, Tensor* x, uint32_t channels, uint32_t window = 1) {
  Tensor* result = n.Convolve<T>(x, channels, {window, window});
  result->shape.quant = n.Type({1}).quant;
  return result;
}
Tensor* FullyConnect(Network& n, Tensor* x, uint32_t outputs) {
  Tensor* filter = n.MakeConstant({outputs, x->shape[1]});
  return n.Add<qir::FullyConnectedLayer>(n.Type({x->shape[0], outputs}),
                                         {x, filter, n.MakeBias(x, filter, outputs)});
}
// Returns the average of each channel over the whole image.
Tensor* Average(Network& n, Tensor* x) {
  return n.Pool<qir::AvgPool2DLayer>(x, {x->shape[1], x->shape[2]});
}

const struct {
  const char* name;  // what is special about the network; a failure names it
  DataType type;     // of the inputs and results
  void (*build)(Network&);
  TargetId::Kind onlyFrom = TargetId::UnknownTarget;  // older generations are left out
} kNetworks[] = {
    {"both operands read a reshape", kInt8,
     [](Network& n) {
       Tensor* x = Reshape(n, n.AddInput({1, 4, 4, 32}), {1, 1, 16, 32});
       n.AddOutput(n.Add<qir::ElementWiseMulLayer>({x, x}));
     }},
    {"a reshape of pixels that have gaps between them", kInt16,
     [](Network& n) {
       Tensor* x = Reshape(n, Convolve(n, n.AddInput({1, 4, 4, 16}), 12), {1, 2, 3, 32});
       n.AddOutput(n.Add<qir::ReLULayer>({x}));
     }},
    {"a reshape writes the first part of a concatenation", kInt8,
     [](Network& n) {
       Tensor* x = Reshape(n, n.AddInput({1, 4, 4, 32}), {1, 16, 1, 32});
       n.AddOutput(n.Add<qir::ReLULayer>({Join(n, {x, n.AddInput({1, 16, 3, 32})}, 2)}));
     }},
    {"two reshapes in a row", kInt8,
     [](Network& n) {
       Tensor* x = n.Add<qir::SigmoidLayer>({n.AddInput({1, 4, 4, 32})});
       n.AddOutput(Reshape(n, Reshape(n, x, {1, 2, 8, 32}), {1, 8, 4, 16}));
     }},
    {"a copy reads a part of a reshape with few channels", kInt8,
     [](Network& n) {
       Tensor* x = Reshape(n, n.AddInput({1, 2, 5, 16}), {1, 2, 20, 4});
       n.AddOutput(Load(n, x, {1, 1, 20, 4}, /*offset=*/{}, /*isKept=*/true));
     }},
    {"fully connected layers write their rows into a wider tensor", kInt8,
     [](Network& n) {
       Tensor* x = n.AddInput({4, 32});
       n.AddOutput(Join(n, {FullyConnect(n, x, 32), FullyConnect(n, x, 32)}, 1));
     }},
    {"a reshape writes a part of a tensor that is itself a part", kInt16,
     [](Network& n) {
       Tensor* x = Reshape(n, n.AddInput({1, 8, 1, 8}), {1, 4, 2, 8});
       x = Join(n, {x, n.AddInput({1, 4, 2, 7})}, 3);
       x = Store(n, {1, 4, 2, 30}, x, n.AddInput({1, 4, 2, 15}), {.c = 15});
       n.AddOutput(n.Add<qir::ReLULayer>({x}));
     }},
    {"a fully connected layer writes a part of an image", kInt8,
     [](Network& n) {
       Tensor* x = Reshape(n, FullyConnect(n, n.AddInput({1, 32}), 48), {1, 3, 2, 8});
       n.AddOutput(Join(n, {n.AddInput({1, 3, 2, 9}), x}, 3));
     }},
    {"another layer reads an output of the network", kInt8,
     [](Network& n) {
       Tensor* x = Reshape(n, n.AddInput({1, 4, 4, 3}), {1, 2, 8, 3});
       n.AddOutput(x);
       n.AddOutput(n.Add<qir::SigmoidLayer>({x}));
     }},
    {"nothing but copies between input and output", kUInt8,
     [](Network& n) {
       n.bridgesEnds = true;
       n.AddOutput(Load(n, n.AddInput({1, 6, 8, 3}), {1, 6, 8, 3}));
     }},
    {"a convolution writes more channels than it has, beside others", kUInt8,
     [](Network& n) {
       Tensor* behind = n.Add<qir::ReLULayer>({n.AddInput({1, 4, 4, 6})});
       Tensor* x = Convolve<qir::DepthwiseConv2DLayer>(n, n.AddInput({1, 4, 4, 2}), 2);
       n.AddOutput(Join(n, {x, behind}, 3));
     }},
    {"a convolution writes more channels than it has, into an output without gaps", kUInt8,
     [](Network& n) {
       n.AddOutput(Convolve<qir::DepthwiseConv2DLayer>(n, n.AddInput({1, 4, 4, 2}), 2));
     }},
    {"a convolution reads only the last two channels", kInt8,
     [](Network& n) {
       Tensor* x = Load(n, n.AddInput({1, 4, 4, 16}), {1, 4, 4, 2}, {.c = 14});
       n.AddOutput(Convolve(n, x, 16));
     }},
    {"the next command reads only a part of the result", kInt8,
     [](Network& n) {
       Tensor* x = Load(n, Convolve(n, n.AddInput({1, 8, 8, 16}), 16), {1, 4, 4, 16});
       n.AddOutput(Convolve(n, x, 16, /*window=*/3));
     }},
    {"a computed filter is needed until the end of a group of two commands", kInt8,
     [](Network& n) {
       Tensor* x = n.AddInput({1, 8, 8, 16});
       Tensor* filter = Reshape(n, n.Add<qir::SigmoidLayer>({x}), {64, 1, 1, 16});
       Tensor* other = n.Add<qir::ReLULayer>({x});
       x = Convolve(n, x, 16);
       x = n.Add<qir::Conv2DLayer>(n.Type({1, 8, 8, 64}), {x, filter, n.MakeBias(x, filter, 64)},
                                   NNSize{1, 1}, NNPadding{}, NNSize{1, 1});
       n.AddOutput(x);
       n.AddOutput(n.Add<qir::ReLULayer>({other}));
     }},
    {"a tensor is scaled by what it was computed from", DataType::Float16,
     [](Network& n) {
       Tensor* x = Average(n, n.AddInput({1, 4, 4, 1}));
       x = n.Add<qir::ChannelWiseMulLayer>({Convolve(n, x, 1), x});
       n.AddOutput(Convolve(n, x, 14));
     }},
    {"the same channels are data and factors", kInt8,
     [](Network& n) {
       Tensor* x = Load(n, Average(n, n.AddInput({1, 4, 1, 36})), {1, 1, 1, 12}, {.c = 15});
       n.AddOutput(n.Add<qir::ChannelWiseMulLayer>({x, x}));
     }},
    {"factors that a command of the same group could compute", kUInt8,
     [](Network& n) {
       Tensor* x = n.AddInput({1, 4, 8, 16});
       n.AddOutput(n.Add<qir::ChannelWiseMulLayer>({x, Average(n, x)}));
     }},
    {"a sum could join the group of either operand", kInt8,
     [](Network& n) {
       Tensor* x = n.AddInput({1, 4, 4, 16});
       n.AddOutput(n.Add<qir::ElementWiseAddLayer>({Convolve(n, x, 16), Convolve(n, x, 16)}));
     }},
    {"rows of two tensors in turn, of which one is made in the same way", kInt8,
     [](Network& n) {
       Tensor *x = n.AddInput({1, 2, 4, 16}), *y = n.AddInput({1, 4, 4, 16});
       n.AddOutput(Interleave(n, y, Interleave(n, x, x)));
     }},
    {"DepthToSpace of a tensor that needs room behind its pixels", kInt16,
     [](Network& n) {
       Tensor* x = n.Pool<qir::MaxPool2DLayer>(n.AddInput({1, 5, 4, 4}), {2, 2});
       n.AddOutput(n.Add<qir::DepthToSpaceLayer>(n.Type({1, 8, 6, 1}), {x}, 2));
     },
     TargetId::ZUNA_2_0},
    {"SpaceToDepth and DepthToSpace of the same input", kInt8,
     [](Network& n) {
       Tensor* x = n.AddInput({1, 6, 6, 4});
       n.AddOutput(n.Add<qir::SpaceToDepthLayer>(n.Type({1, 3, 3, 16}), {x}, 2));
       n.AddOutput(n.Add<qir::DepthToSpaceLayer>(n.Type({1, 12, 12, 1}), {x}, 2));
     },
     TargetId::ZUNA_2_0},
    {"channels from the fifth one on become columns", kInt8,
     [](Network& n) {
       Tensor* x = Load(n, n.AddInput({1, 1, 100, 25}), {1, 1, 100, 21}, {.c = 4});
       n.AddOutput(
           n.Add<qir::TransposeLayer>(n.Type({1, 1, 21, 100}), {x, n.MakeInts({0, 1, 3, 2})}));
     },
     TargetId::ZUNA_2_0},
    {"some channels of more images than a command counts", kInt8,
     [](Network& n) {
       Tensor* x = Load(n, n.AddInput({300, 1, 1, 32}), {299, 1, 1, 16}, {.n = 1, .c = 16});
       n.AddOutput(
           n.Add<qir::TransposeLayer>(n.Type({299, 1, 16, 1}), {x, n.MakeInts({0, 1, 3, 2})}));
     }},
    {"a reshape with more rows than a command counts writes a part", kInt8,
     [](Network& n) {
       Tensor* x = Reshape(n, n.AddInput({1, 255, 258, 16}), {255, 258, 1, 16});
       n.AddOutput(Join(n, {x, n.AddInput({255, 258, 1, 16})}, 2));
     }},
    {"few channels, which some layers can't read with gaps between pixels", kInt8,
     [](Network& n) {
       Tensor* x = n.AddInput({2, 4, 6, 3});
       Tensor* y = Convolve(n, x, 3);
       n.AddOutput(n.Pool<qir::MaxPool2DLayer>(y, {2, 2}));
       n.AddOutput(Join(n, {y, x}, 1));
       n.AddOutput(Reshape(n, x, {1, 16, 3, 3}));
     }},
};

class SmallNetworksTest : public testing::TestWithParam<test::ZunaGeneration> {};

// Prove compiles a network, and compares the results of its commands with those of its layers. It
// returns false if it can't compare them, for example because ZUNA can't run a layer.
TEST_P(SmallNetworksTest, KeepTheirNumbersThroughAllPasses) {
  for (const auto& [name, type, build, onlyFrom] : kNetworks) {
    if (GetParam().target < onlyFrom) continue;
    SCOPED_TRACE(name);
    Network network(type, GetParam().target);
    build(network);
    EXPECT_TRUE(network.Prove());
  }
}

INSTANTIATE_TEST_SUITE_P(Zuna, SmallNetworksTest, testing::ValuesIn(test::kZunaGenerations),
                         [](const auto& info) { return "_" + std::to_string(info.param.target); });

}  // namespace
}  // namespace quiren::zuna::V1_X::ci
