#include "tests/support/VpuNetwork.h"
#include "tests/support/ZunaGraph.h"

// Layers behind and beside one another: activations and pads join their neighbours, memory is
// shared, and conversions between signed and unsigned bytes stay at the ends.

namespace quiren::vpu {
namespace {

using namespace qir;
using compiler::TargetId;

class RandomNetwork {
 public:
  RandomNetwork(uint32_t seed, DataType type) : graph(type, TargetId::ZUNA_2_1) {
    pick_.random.seed(seed);
    tensors_ = {graph.AddInput({1, pick_(4, 9), pick_(4, 9), pick_(0, 1) ? 3u : 16u})};
    for (uint32_t i = pick_(2, 9); i > 0; --i) {
      // Most of the time, the latest: chains are what is fused.
      Tensor* x = pick_(0, 2) ? tensors_.back() : tensors_[pick_(0, tensors_.size() - 1)];
      if (x->shape[1] < 4 || x->shape[2] < 4) continue;
      tensors_.push_back(AddLayer(x));
    }
    for (Tensor* tensor : tensors_) {
      if (tensor->GetProducer() && (tensor->uses.empty() || pick_(0, 5) == 0)) {
        graph.AddOutput(tensor);
      }
    }
  }

  test::ZunaGraph graph;

 private:
  // Coarse enough for both: otherwise, small differences in operands would become large ones.
  Shape MakeType(const Dimensions& dims, const Tensor* a, const Tensor* b, float range = 1) const {
    Shape type = graph.Type(dims, range);
    const float scale = std::max({type.GetScale(), a->shape.GetScale(), b->shape.GetScale()});
    type.quant = QuantInfo(scale, type.GetZeroPoint());
    return type;
  }
  Shape WithScale(const Shape& like, float scale, int32_t zeroPoint) const {
    const int32_t offset = IsSignedInteger(like.type) ? -128 : 0;
    return {like.type, like, scale, zeroPoint + offset};
  }

  Tensor* AddLayer(Tensor* x) {
    const uint32_t height = x->shape[1], width = x->shape[2], channels = x->shape[3];
    const auto isAlike = [&](const Tensor* other) {
      return other != x && other->shape.dims() == x->shape.dims();
    };
    const auto neighbour = llvm::find_if(tensors_, isAlike);
    Tensor* other = neighbour == tensors_.end() ? x : *neighbour;
    switch (pick_(0, 14)) {
      case 0:
      case 1:
        return graph.Add<ReLULayer>({x});
      case 2:
        return graph.Add<ReLU1Layer>({x});
      case 3:
        return graph.Add<SigmoidLayer>(WithScale(x->shape, 1.0f / 256, 0), {x});
      case 4:
        return graph.Add<ElementWiseMulLayer>(MakeType(x->shape, x, other), {x, other});
      case 5:
        return graph.Add<ElementWiseAddLayer>(MakeType(x->shape, x, other, 2), {other, x});
      case 6:
        return graph.Add<ElementWiseMaxLayer>(MakeType(x->shape, x, other), {x, other});
      case 7:
        return graph.Convolve<DepthwiseConv2DLayer>(x, channels, {3, 3, {1, 1}, {1, 1, 1, 1}});
      case 8:
        return graph.Pool<MaxPool2DLayer>(x, {2, 2});
      case 9:
        return graph.Pool<AvgPool2DLayer>(x, {2, 2, {2, 2}});
      case 10: {
        Shape padded = x->shape;
        padded[1] += 3, padded[2] += 1;
        return graph.Add<PadLayer>(padded, {x, graph.MakePairs({0, 0, 1, 2, 1, 0, 0, 0})});
      }
      case 11:
        return graph.Add<ConcatLayer>(MakeType({1, height, width, 2 * channels}, x, other),
                                      {x, other}, 3u);
      case 12:
        return graph.Add<SumLayer>(MakeType({1, height, 1, channels}, x, x, width),
                                   {x, graph.MakeInts({2})}, true);
      default:
        return graph.Convolve<Conv2DLayer>(x, pick_(1, 33), {3, 3, {1, 1}, {1, 0, 0, 1}});
    }
  }

  test::Picker pick_;
  std::vector<Tensor*> tensors_;
};

TEST(VpuNetworksTest, RandomOnes) {
  const test::VpuNetwork network(TargetId::VPU);
  const char* wanted = std::getenv("QUIREN_RANDOM_NETWORKS");
  const int count = wanted ? std::atoi(wanted) : 100;
  int taken = 0;
  for (int seed = 1; seed <= count; ++seed) {
    RandomNetwork random(seed, seed % 2 ? DataType::UInt8Asymmetric : DataType::Int8Asymmetric);
    if (!network.GetReasons(random.graph.graph).empty()) continue;
    ++taken;
    SCOPED_TRACE(fmt::format("seed {}: {}", seed, random.graph.Kinds()));
    // A convolution makes several steps of one. What is wrong is off by many more.
    EXPECT_LE(network.RunAndCompare(random.graph.graph).value_or(INFINITY), 30);
  }
  EXPECT_GT(taken, count / 2);
}

}  // namespace
}  // namespace quiren::vpu
