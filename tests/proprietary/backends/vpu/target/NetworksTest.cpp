#include "tests/support/RandomZunaNetwork.h"
#include "tests/support/VpuNetwork.h"

// Random networks of several layers. In these, activations and pads join their neighbours, tensors
// share memory, and conversions between Int8 and UInt8 stay at the ends.

namespace quiren::vpu {
namespace {

using namespace qir;
using compiler::TargetId;

// Random layers, as for ZUNA, and some that only the DSP has.
class RandomNetwork : public test::RandomZunaNetwork {
 public:
  // Only adds layers that run on the target.
  RandomNetwork(uint32_t seed, TargetId::Kind target)
      : RandomZunaNetwork(Empty(), seed, TargetId::ZUNA_2_1, Purpose::kNumbers,
                          test::AskTarget(target)),
        hasFpu_(target == TargetId::VPU_FPU) {
    tensors_ = {RandomZunaNetwork::AddInput({1, draw_(4, 12), draw_(4, 12), DrawChannels()})};
    for (uint32_t i = draw_(1, 9); i != 0; --i) {
      Tensor* x = Pick();
      Note(draw_(0, 3) ? AddLayer(DrawKind(), x) : AddOwnLayer(x));
    }
    AddOutputs();
  }

 private:
  Tensor* AddOwnLayer(Tensor* x) {
    if (x->shape.GetRank() != 4) return nullptr;
    Dimensions dims = x->shape.dims();
    const int32_t axis = draw_(1, 3);
    switch (draw_(0, 6)) {
      case 0:  // as quantised networks have them
        return Add<SigmoidLayer>(Type(dims, 0, 255 / 256.0f), {x});
      case 1:
        return Add<TanhLayer>(Type(dims, -1, 127 / 128.0f), {x});
      case 2:
        dims[1] += axis, dims[2] += 1;
        return Move<PadLayer>(dims, {x, MakePairs({0, 0, axis - 1, 1, 1, 0, 0, 0})});
      case 3:
        dims[axis] = 1;
        return Move<SumLayer>(dims, {x, MakeInts({axis})}, true);
      case 4:
        dims[axis] = 1;
        return Move<ReduceMaxLayer>(dims, {x, MakeInts({axis})}, true);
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

// Compares with the plain kernels. QUIREN_RANDOM_NETWORKS says how many networks are made, and
// QUIREN_FIRST the number of the first one.
TEST(VpuNetworksTest, RandomNetworksGiveRightNumbers) {
  const char* wanted = std::getenv("QUIREN_RANDOM_NETWORKS");
  const uint32_t count = wanted ? std::atoi(wanted) : 200;
  const char* start = std::getenv("QUIREN_FIRST");
  const uint32_t first = start ? std::atoi(start) : 0;
  uint32_t taken = 0;
  for (uint32_t seed = first; seed < first + count; ++seed) {
    if (seed % 4 == 2) continue;  // floats
    const bool hasHalves = seed % 4 == 3, isShared = !hasHalves && seed / 32 % 4 == 0;
    test::VpuNetwork device(hasHalves || seed / 8 % 2 ? TargetId::VPU_FPU : TargetId::VPU,
                            /*generation=*/2 + seed / 4 % 2);
    device.options.optimizationLevel = seed / 16 % 4;
    // The CPU runs the layers that the DSP doesn't support.
    if (isShared) device.options.targets.push_back(TargetId::NEON);
    RandomNetwork network(seed, isShared ? TargetId::NEON : device.target);
    if (!network.IsTaken()) continue;
    ++taken;
    SCOPED_TRACE(fmt::format("network {}\n{}", seed, test::command_proof::ToText(network.graph)));
    std::vector<float> tolerances;
    for (const OutputLayer* output : network.graph.outputs) {
      tolerances.push_back(1.01f * network.GetTolerance(*output->GetInput(0)));
    }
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
  if (wanted) std::printf("%u of %u taken\n", taken, count);
  EXPECT_GT(taken, count / 2);
}

}  // namespace
}  // namespace quiren::vpu
