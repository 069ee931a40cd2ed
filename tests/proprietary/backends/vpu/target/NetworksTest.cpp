#include "tests/support/RandomZunaNetwork.h"
#include "tests/support/VpuNetwork.h"

// Random networks of several layers. In these, activations and pads join their neighbours, tensors
// share memory, and conversions between Int8 and UInt8 stay at the ends.

namespace quiren::vpu {
namespace {

using namespace qir;
using compiler::TargetId;

// A network of random layers: most of them are made by RandomZunaNetwork, and the others by
// AddFurtherLayer().
class RandomNetwork : public test::RandomZunaNetwork {
 public:
  // Only adds layers that the target supports.
  RandomNetwork(uint32_t seed, TargetId::Kind target)
      : RandomZunaNetwork(Empty(), seed, TargetId::ZUNA_2_1, Purpose::kNumbers,
                          test::AskTarget(target)),
        hasFpu_(target == TargetId::VPU_FPU) {
    tensors_ = {RandomZunaNetwork::AddInput({1, draw_(4, 12), draw_(4, 12), DrawChannels()})};
    for (uint32_t i = draw_(1, 9); i != 0; --i) {
      Tensor* x = Pick();
      Note(draw_(0, 3) ? AddLayer(DrawKind(), x) : AddFurtherLayer(x));
    }
    AddOutputs();
  }

 private:
  // Adds a layer of a random kind that reads `x`, and returns its result. Returns nullptr if `x`
  // isn't suitable, for example because it doesn't have four axes.
  Tensor* AddFurtherLayer(Tensor* x) {
    if (x->shape.GetRank() != 4) return nullptr;
    Dimensions dims = x->shape.dims();
    const int32_t axis = draw_(1, 3);
    switch (draw_(0, 6)) {
      // The DSP can compute a sigmoid or a tanh only if the result has exactly these ranges.
      case 0:
        return Add<SigmoidLayer>(Type(dims, 0, 255 / 256.0f), {x});
      case 1:
        return Add<TanhLayer>(Type(dims, -1, 127 / 128.0f), {x});
      case 2:
        // Add `axis` rows, one of them at the bottom and the others at the top, and a column on the
        // left.
        dims[1] += axis, dims[2] += 1;
        return Move<PadLayer>(dims, {x, MakePairs({0, 0, axis - 1, 1, 1, 0, 0, 0})});
      case 3:
        dims[axis] = 1;
        return Move<SumLayer>(dims, {x, MakeInts({axis})}, /*keepDims=*/true);
      case 4:
        dims[axis] = 1;
        return Move<ReduceMaxLayer>(dims, {x, MakeInts({axis})}, /*keepDims=*/true);
      case 5:
        return Add<ElementWiseMulLayer>({x, x});
      default:
        return IsQuantized(type) ? Convert(x) : nullptr;
    }
  }

  // Converts a tensor to another type and back. The other type may not hold all numbers.
  Tensor* Convert(Tensor* x) {
    Tensor* other = hasFpu_ && draw_(0, 1)
                        ? Add<DequantizeLayer>(Shape(DataType::Float16, x->shape), {x})
                        : Add<RequantizeLayer>(Type(x->shape, -0.25f, 0.5f), {x});
    numbers_.Compute(*other->GetProducer());
    const bool hasHalves = !other->shape.IsQuantized();
    errors_[other] = GetTolerance(*x) + (hasHalves ? 0 : other->shape.GetScale());
    return hasHalves ? Add<QuantizeLayer>(x->shape, {other})
                     : Add<RequantizeLayer>(x->shape, {other});
  }

  const bool hasFpu_;
};

// Compiles random networks, runs them on the simulated DSP, and compares their outputs with those
// of the plain kernels. The environment variable QUIREN_RANDOM_NETWORKS says how many seeds are
// tried, and QUIREN_FIRST is the first seed. A failure names the seed of its network.
TEST(VpuNetworksTest, RandomNetworksGiveRightNumbers) {
  const char* wanted = std::getenv("QUIREN_RANDOM_NETWORKS");
  const uint32_t count = wanted ? std::atoi(wanted) : 200;
  const char* start = std::getenv("QUIREN_FIRST");
  const uint32_t first = start ? std::atoi(start) : 0;
  uint32_t supported = 0;  // how many networks the accelerators support
  for (uint32_t seed = first; seed < first + count; ++seed) {
    // RandomNetwork chooses the element type by seed % 4: Int8, UInt8, Float32 or Float16. Skip
    // Float32, in which the DSP doesn't compute.
    if (seed % 4 == 2) continue;
    const bool hasHalves = seed % 4 == 3;

    // The seed also determines the settings, so that they change from network to network. Half
    // precision needs an FPU.
    const bool hasFpu = hasHalves || seed / 8 % 2;
    test::VpuNetwork device(hasFpu ? TargetId::VPU_FPU : TargetId::VPU,
                            /*generation=*/2 + seed / 4 % 2);
    device.options.optimizationLevel = seed / 16 % 4;

    // Some networks are shared with the CPU, which runs the layers that the DSP doesn't support.
    const bool isShared = !hasHalves && seed / 64 % 4 == 0;
    if (isShared) device.options.targets.push_back(TargetId::NEON);
    RandomNetwork network(seed, isShared ? TargetId::NEON : device.target);
    if (!network.IsTaken()) continue;  // it is empty, or a layer isn't supported
    ++supported;
    SCOPED_TRACE(fmt::format("network {}\n{}", seed, test::command_proof::ToText(network.graph)));

    // Each output has its own tolerance, which depends on how the layers before it round.
    std::vector<float> tolerances;
    for (const OutputLayer* output : network.graph.outputs) {
      tolerances.push_back(1.01f * network.GetTolerance(*output->GetInput(0)));
    }

    // Compute the expected outputs first, since compiling changes the graph.
    const test::NetworkExample example(network.graph);
    const auto runtime = compiler::Compile(network.graph.module, device.options).runtime;
    ASSERT_TRUE(runtime && runtime->Prepare());
    const auto results = example.Infer(*runtime);
    ASSERT_TRUE(results);
    for (size_t i = 0; i < results->size(); ++i) {
      EXPECT_THAT((*results)[i],
                  testing::Pointwise(testing::FloatNear(tolerances[i]), example.outputs[i]));
    }
  }
  if (wanted) std::printf("%u of %u supported\n", supported, count);

  // More than half of the seeds must give a network that runs. A quarter of them, those for
  // Float32, are skipped above.
  EXPECT_GT(supported, count / 2);
}

}  // namespace
}  // namespace quiren::vpu
