// Cuts random graphs into random tiles. The graph of tiles must compute the same numbers as the
// graph before, to the last bit.
//
// An agent is a part of the compiler that plans which layers to compute together, and in which
// tiles. GNOPass lets an agent make plans, and changes the graph accordingly. An order is what a
// caller wants an agent to do, such as the sizes of the tiles.

#include <cstring>
#include <random>

#include "compiler/graphite/Agent.h"
#include "compiler/graphite/GNOPass.h"
#include "qir/passes/LayerOrder.h"
#include "tests/support/DerivedExtents.h"
#include "tests/support/GraphTest.h"
#include "tests/support/RandomPlans.h"
#include "tests/support/TestTarget.h"

namespace quiren::compiler::graphite {
namespace {

using namespace qir;  // NOLINT: all kinds of layers
using test::GraphRunner;

// A random graph of all kinds of layers that can be cut into tiles.
class RandomGraph : public test::GraphTest {
 public:
  explicit RandomGraph(uint32_t seed) : random(seed) {
    for (uint32_t i = Draw(1, 2); i != 0; --i) {
      tensors_.push_back(AddInput({Flip(3) ? 2u : 1u, Draw(1, 12), Draw(1, 12), Draw(1, 6)}));
    }
    tensors_.push_back(Add<ReLULayer>({tensors_[0]}));

    // Add up to nine random layers. Results that no layer reads become outputs, and so do a few
    // others.
    for (uint32_t i = Draw(1, 9); i != 0; --i) {
      Tensor* result = AddLayer(Pick());
      if (result) tensors_.push_back(result);
    }
    for (Tensor* tensor : tensors_) {
      if (tensor->GetProducer() && (tensor->uses.empty() || Flip(8))) AddOutput(tensor);
    }
    if (Flip()) {
      EXPECT_TRUE(ReorderLayers(graph));  // outputs come to stand in the middle
    }
    EXPECT_TRUE(graph.Verify()) << Print();
  }
  void TestBody() override {}

  using GraphTest::graph;
  using GraphTest::Print;

  std::mt19937 random;

 private:
  // Returns a random number from `low` to `high`, including both.
  uint32_t Draw(uint32_t low, uint32_t high) { return low + random() % (high - low + 1); }
  // Returns true once in `oneIn` calls.
  bool Flip(uint32_t oneIn = 2) { return Draw(1, oneIn) == 1; }
  // Returns a tensor for the next layer to read. It is often the last one, as in networks, where
  // most layers have one reader.
  Tensor* Pick() { return Flip(4) ? tensors_[Draw(0, tensors_.size() - 1)] : tensors_.back(); }

  // Adds a layer of class T whose result is a tensor of floats with the dimensions `dims`.
  template <typename T, typename... Parameters>
  Tensor* Make(const Dimensions& dims, llvm::ArrayRef<Tensor*> inputs, Parameters&&... parameters) {
    return Add<T>({DataType::Float32, dims}, inputs, std::forward<Parameters>(parameters)...);
  }

  // Adds a layer that reads `x`, and returns its result, or nullptr if `x` is too large or doesn't
  // suit the layer. Kinds with two cases are drawn more often.
  Tensor* AddLayer(Tensor* x) {
    constexpr uint32_t kMaxElements = 4000;
    const Dimensions dims = x->shape;
    if (dims.GetNumElements() > kMaxElements) return nullptr;
    switch (Draw(0, 19)) {
      case 0:
        return Add<ReLULayer>({x});
      case 1:
        return Flip() ? Add<AbsLayer>({x}) : Add<NegLayer>({x});
      case 2:
        return Combine(x);
      case 3:
        return Combine(x);
      case 4:
        return Convolve(x);
      case 5:
        return Convolve(x);
      case 6:
        return ConvolveEachChannel(x);
      case 7:
        return ConvolveTransposed(x);
      case 8:
        return Pool(x);
      case 9:
        return Resize(x);
      case 10:
        return Resize(x);
      case 11:
        return ScaleChannels(x);
      case 12:
        return Join(x);
      case 13:
        return Slice(x);
      case 14:
        return SliceWithSteps(x);
      case 15:
        return Average(x);
      case 16:
        return MoveBlocks(x);
      case 17:
        return Transpose(x);
      case 18:
        return Make<ReshapeLayer>({dims[0], dims[2], dims[1], dims[3]}, {x});
      default:
        return Add<PowLayer>({Add<AbsLayer>({x}), FindSingleNumber()});
    }
  }

  // Returns a tensor with a single element: the result of a layer if there is one, else a constant.
  Tensor* FindSingleNumber() {
    for (Tensor* tensor : tensors_) {
      if (tensor->GetProducer() && HasSingleElement(tensor->shape)) return tensor;
    }
    return MakeFloats(Flip() ? Dimensions{1, 1, 1, 1} : Dimensions{});
  }

  // Adds an element-wise layer that also reads another tensor or a constant, which may have an
  // extent of 1 where `x` has more.
  Tensor* Combine(Tensor* x) {
    Tensor* y = FindSingleNumber();
    for (Tensor* tensor : tensors_) {
      if (GetBroadcastMultiples(x->shape, tensor->shape) && Flip()) y = tensor;
    }
    if (Flip(3)) {
      Dimensions dims = x->shape;
      for (uint32_t& extent : dims) extent = Flip() ? extent : 1;
      y = MakeFloats(dims);
    }
    const Shape shape = x->shape;
    if (Flip()) std::swap(x, y);
    switch (Draw(0, 3)) {
      case 0:
        return Add<ElementWiseAddLayer>(shape, {x, y});
      case 1:
        return Add<ElementWiseSubLayer>(shape, {x, y});
      case 2:
        return Add<ElementWiseRSubLayer>(shape, {x, y});
      default:
        return Add<ElementWiseMaxLayer>(shape, {x, y});
    }
  }

  // How the window of a convolution or pooling moves along one axis.
  struct Window {
    uint32_t size, stride, dilation, before, after;
    // Returns the number of places that the window has along an axis of this extent.
    uint32_t CountPlaces(uint32_t extent) const {
      const uint32_t reach = (size - 1) * dilation + 1, padded = extent + before + after;
      return padded < reach ? 0 : (padded - reach) / stride + 1;
    }
  };
  // Returns a random window. If `dilates` is true, there can be gaps between its taps.
  Window DrawWindow(bool dilates) {
    const uint32_t size = Draw(1, 4);
    return {size, Draw(1, 3), dilates && Flip(3) ? 2u : 1u, Draw(0, size - 1), Draw(0, size - 1)};
  }
  static NNPadding GetPadding(const Window& h, const Window& w) {
    return {h.before, w.after, h.after, w.before};
  }

  // Returns random 8-bit weights with a scale for each channel.
  Tensor* Make8BitWeights(const Dimensions& dims, uint32_t channels) {
    std::vector<float> scales;
    for (uint32_t i = 0; i < channels; ++i) scales.push_back(Draw(1, 9) * 0x1p-9f);
    std::vector<int8_t> values(dims.GetNumElements());
    for (int8_t& value : values) value = random();
    const QuantInfo quant(context.CopyArray<float>(scales), 0);
    return context.CreateConstant<int8_t>({DataType::Int8Symmetric, dims, quant}, values);
  }

  // Adds a convolution of class T. `filter` has the dimensions of its weights.
  template <typename T>
  Tensor* Convolve(Tensor* x, uint32_t channels, const Dimensions& filter, const Window& h,
                   const Window& w) {
    const Dimensions dims{x->shape[0], h.CountPlaces(x->shape[1]), w.CountPlaces(x->shape[2]),
                          channels};
    if (dims.GetNumElements() == 0) return nullptr;
    Tensor* weights = Flip(3) ? Make8BitWeights(filter, channels) : MakeFloats(filter);
    Tensor* bias = MakeFloats({channels});
    // Sometimes the bias is the result of a layer. Then the convolution can't be cut.
    if (Flip(8)) bias = Make<ReshapeLayer>({channels}, {MakeFloats({channels, 1})});
    return Make<T>(dims, {x, weights, bias}, NNSize{w.stride, h.stride}, GetPadding(h, w),
                   NNSize{w.dilation, h.dilation});
  }
  Tensor* Convolve(Tensor* x) {
    const Window h = DrawWindow(/*dilates=*/true), w = DrawWindow(/*dilates=*/true);
    const uint32_t channels = Draw(1, 8);
    return Convolve<Conv2DLayer>(x, channels, {channels, h.size, w.size, x->shape[3]}, h, w);
  }
  // Adds a depthwise convolution, which makes one or two channels of each channel.
  Tensor* ConvolveEachChannel(Tensor* x) {
    const Window h = DrawWindow(/*dilates=*/true), w = DrawWindow(/*dilates=*/true);
    const uint32_t channels = x->shape[3] * Draw(1, 2);
    return Convolve<DepthwiseConv2DLayer>(x, channels, {1, h.size, w.size, channels}, h, w);
  }
  Tensor* ConvolveTransposed(Tensor* x) {
    const Window h = DrawWindow(/*dilates=*/false), w = DrawWindow(/*dilates=*/false);
    const uint32_t channels = Draw(1, 8);
    const auto getResultExtent = [](const Window& window, uint32_t extent) {
      const uint32_t whole = (extent - 1) * window.stride + window.size;
      return whole - std::min(whole, window.before + window.after);
    };
    const Dimensions dims{x->shape[0], getResultExtent(h, x->shape[1]),
                          getResultExtent(w, x->shape[2]), channels};
    if (dims.GetNumElements() == 0) return nullptr;
    return Make<TransposeConv2DLayer>(
        dims, {x, MakeFloats({channels, h.size, w.size, x->shape[3]}), MakeFloats({channels})},
        NNSize{w.stride, h.stride}, GetPadding(h, w), NNSize{1, 1});
  }

  Tensor* Pool(Tensor* x) {
    const Window h = DrawWindow(/*dilates=*/false), w = DrawWindow(/*dilates=*/false);
    const Dimensions dims{x->shape[0], h.CountPlaces(x->shape[1]), w.CountPlaces(x->shape[2]),
                          x->shape[3]};
    if (dims.GetNumElements() == 0) return nullptr;
    const NNSize window{w.size, h.size}, stride{w.stride, h.stride};
    return Flip() ? Make<MaxPool2DLayer>(dims, {x}, window, stride, GetPadding(h, w))
                  : Make<AvgPool2DLayer>(dims, {x}, window, stride, GetPadding(h, w));
  }

  Tensor* Resize(Tensor* x) {
    Dimensions dims = x->shape;
    for (const size_t axis : {1, 2}) dims[axis] = Flip(4) ? dims[axis] : Draw(1, 3 * dims[axis]);
    const auto mode = Flip() ? ResizeMode::kBilinear : ResizeMode::kNearest;
    const bool alignsCorners = Flip(3);
    return Make<ResizeLayer>(dims, {x}, mode, alignsCorners, !alignsCorners && Flip());
  }

  // Adds a layer that has a parameter for each channel, or a single one for all. A PReluLayer can
  // also have one for each row.
  Tensor* ScaleChannels(Tensor* x) {
    const uint32_t channels = x->shape[3];
    const auto makeFactors = [&]() -> Tensor* {
      for (Tensor* tensor : tensors_) {
        if (IsChannelwise(x->shape, tensor->shape) && Flip(4)) return tensor;
      }
      const Dimensions shapes[] = {{channels}, {1, 1, 1, channels}, {1}};
      return MakeFloats(shapes[Draw(0, 2)]);
    };
    switch (Draw(0, 3)) {
      case 0:
        return Add<PReluLayer>({x, Flip(3) ? MakeFloats({x->shape[1], 1, 1}) : makeFactors()});
      case 1:
        return Add<ChannelWiseAddLayer>({x, makeFactors()});
      default:
        return Add<ChannelWiseMulLayer>({x, makeFactors()});
    }
  }

  // Joins one to three tensors along a random axis: `x`, or others that only differ from it there.
  Tensor* Join(Tensor* x) {
    const uint32_t axis = Draw(0, 3);
    std::vector<Tensor*> parts;
    Dimensions dims = x->shape;
    dims[axis] = 0;
    for (uint32_t i = Draw(1, 3); i != 0; --i) {
      parts.push_back(x);
      for (Tensor* tensor : tensors_) {
        Dimensions other = tensor->shape;
        other[axis] = x->shape[axis];
        if (other == x->shape.dims() && Flip(3)) parts.back() = tensor;
      }
      dims[axis] += parts.back()->shape[axis];
    }
    return Make<ConcatLayer>(dims, parts, axis);
  }

  Tensor* Slice(Tensor* x) {
    std::vector<int32_t> begin(4), size;
    Dimensions dims = x->shape;
    for (size_t i = 0; i < 4; ++i) {
      if (Flip()) begin[i] = Draw(0, dims[i] - 1);
      dims[i] -= begin[i];
      if (Flip()) dims[i] = Draw(1, dims[i]);
      size.push_back(dims[i]);
    }
    return Make<SliceLayer>(dims, {x, MakeInts(begin), MakeInts(size)});
  }
  Tensor* SliceWithSteps(Tensor* x) {
    std::vector<int32_t> begin, steps;
    Dimensions dims = x->shape;
    for (uint32_t& extent : dims) {
      begin.push_back(Flip() ? Draw(0, extent - 1) : 0);
      steps.push_back(Draw(1, 3));
      extent = (extent - begin.back() - 1) / steps.back() + 1;
    }
    return Make<StridedSliceLayer>(dims, {x, MakeInts(begin), MakeInts(steps)});
  }

  // Adds a layer that averages over at least one axis. Negative axes count from the end.
  Tensor* Average(Tensor* x) {
    Dimensions dims = x->shape;
    std::vector<int32_t> axes;
    for (int32_t axis = 0; axis < 4; ++axis) {
      if (Flip() && (axis != 3 || !axes.empty())) continue;
      axes.push_back(Flip() ? axis : axis - 4);
      dims[axis] = 1;
    }
    return Make<MeanLayer>(dims, {x, MakeInts(axes)}, /*keepDims=*/true);
  }

  // Turns each pixel into 2 x 2 pixels with a quarter of the channels, or the other way round.
  Tensor* MoveBlocks(Tensor* x) {
    const Dimensions dims = x->shape;
    if (dims[3] % 4 == 0) {
      return Make<DepthToSpaceLayer>({dims[0], dims[1] * 2, dims[2] * 2, dims[3] / 4}, {x},
                                     /*blockSize=*/2);
    }
    if (dims[1] % 2 || dims[2] % 2) return nullptr;
    return Make<SpaceToDepthLayer>({dims[0], dims[1] / 2, dims[2] / 2, dims[3] * 4}, {x},
                                   /*blockSize=*/2);
  }

  Tensor* Transpose(Tensor* x) {
    std::vector<int32_t> order{0, 1, 2, 3};
    std::shuffle(order.begin() + Draw(0, 1), order.end(), random);  // the batch often stays first
    Dimensions dims;
    for (const int32_t axis : order) dims.push_back(x->shape[axis]);
    return Make<TransposeLayer>(dims, {x, MakeInts(order)});
  }

  std::vector<Tensor*> tensors_;
};

// A cost model with random answers, so that agents make plans of all kinds.
struct RandomCosts : CostModel {
  bool Describe(const TiledLayer&, LayerWork&) const override { return true; }
  uint64_t GetLatency(std::span<const LayerWork>) override { return random(); }
  uint32_t GetFusionLength(const Layer&) const override { return 4; }
  std::minstd_rand random;
};
struct RandomCostTarget : test::TestTarget {
  using TestTarget::TestTarget;
  std::unique_ptr<CostModel> MakeCostModel() const override {
    return std::make_unique<RandomCosts>();
  }
};

// Lets the agent `name` cut the graph, and checks that it still computes the same numbers. Returns
// whether the graph has changed. It stays as it is if the agent makes no plan, for instance because
// a layer can't be cut as `orders` say.
bool RunAgent(RandomGraph& network, const std::string& name, Orders orders) {
  const auto run = [&] {
    return GraphRunner::Run(network.graph, /*low=*/-1, /*high=*/1, GraphRunner::Functions::kExact,
                            GraphRunner::Pixels::kInSteps);
  };
  const std::string text = network.Print();
  const auto before = run();

  // Cut the graph.
  const std::vector<std::string> arguments = {"test", "--gno=" + name, "--num-zuna=3"};
  CompilerOptions options(*GlobalOptions().Parse(arguments));
  options.targets = {TargetId::ZUNA_2_0};
  EXPECT_TRUE(GNOPass(options, {}, std::move(orders)).Run(network.graph));
  EXPECT_TRUE(network.graph.Verify());
  EXPECT_TRUE(CheckLayerOrder(network.graph));
  test::ExpectDerivedExtents(network.graph);

  // Compare the outputs bit by bit.
  const auto after = run();
  bool isSame = after.size() == before.size();
  for (size_t i = 0; isSame && i < after.size(); ++i) {
    isSame = after[i].size() == before[i].size() &&
             std::memcmp(after[i].data(), before[i].data(), sizeof(float) * after[i].size()) == 0;
  }
  EXPECT_TRUE(isSame) << name << ": " << text << "became\n" << network.Print();
  return text != network.Print();
}

// Calls `function` with each random graph, and with a function that runs an agent on it. The
// variable QUIREN_RANDOM_PLANS says how many graphs there are, QUIREN_FIRST with which one to
// begin.
template <typename F>
void ForEachGraph(F function) {
  constexpr uint32_t kGraphsByDefault = 500;
  const auto read = [](const char* name, uint32_t otherwise) {
    const char* given = std::getenv(name);
    return given ? std::atoi(given) : otherwise;
  };
  test::TestTargets targets;
  targets.Add<RandomCostTarget>(TargetId::ZUNA_2_0);
  const uint32_t first = read("QUIREN_FIRST", 0),
                 count = read("QUIREN_RANDOM_PLANS", kGraphsByDefault);
  uint32_t runs = 0, plans = 0;  // how often agents ran, and how often they changed the graph
  for (uint32_t i = first; i < first + count && !testing::Test::HasFailure(); ++i) {
    SCOPED_TRACE(fmt::format("graph {}", i));
    RandomGraph network(i);
    function(network, [&](const char* agent, Orders orders) {
      ++runs;
      plans += RunAgent(network, agent, std::move(orders));
    });
  }
  if (count > kGraphsByDefault) std::printf("%u plans in %u runs\n", plans, runs);
  EXPECT_GT(plans, runs / 8) << "agents hardly ever cut a graph, so this test checks too little";
}

// The agent Config cuts layers as an order says. Each graph gets three random orders, one after the
// other, so that tiles can be cut again.
TEST(RandomPlansTest, RandomTilesComputeTheSame) {
  ForEachGraph([](RandomGraph& network, auto run) {
    for (int i = 0; i < 3; ++i)
      run("Config", {.config = test::DrawPlan(network.graph, network.random)});
  });
}

// Each agent cuts the graph that the agent before has left. Only Split needs an order: into how
// many tiles to cut the outputs along N, H, W and C. The others ignore it, and find their own
// plans.
TEST(RandomPlansTest, TilesOfAllAgentsComputeTheSame) {
  ForEachGraph([](RandomGraph& network, auto run) {
    std::vector<const char*> agents = {"NDF", "SMP", "BMP", "Split"};
    std::shuffle(agents.begin(), agents.end(), network.random);
    const auto draw = [&] { return uint32_t(1 + network.random() % 3); };
    for (const char* agent : agents) {
      run(agent, {.split = SplitOrder{Grid{1, draw(), draw(), 1}, {}}});
    }
  });
}

}  // namespace
}  // namespace quiren::compiler::graphite
