#include <random>

#include "tests/support/VpuNetwork.h"

// Cells of quantised LSTMs, with and without all that they may leave out.

namespace quiren::vpu {
namespace {

using namespace qir;
using test::VpuLayer;

// Random numbers up to `limit` steps from zero.
template <typename T>
Constant* MakeWeights(Context& context, DataType type, const Dimensions& dims, float scale,
                      int32_t limit, int32_t zeroPoint = 0) {
  static std::mt19937 random(3);
  const Shape shape(type, dims, scale, zeroPoint);
  std::vector<T> values(shape.GetNumElements());
  std::uniform_int_distribution<int32_t> distribution(-limit, limit);
  for (T& value : values) value = static_cast<T>(zeroPoint + distribution(random));
  return context.CreateConstant<T>(shape, values);
}

VpuLayer MakeLstm(uint32_t batch, uint32_t inputs, uint32_t cells) {
  const auto make = [=](GraphBuilder& builder) -> Layer* {
    Context& context = builder.context;
    constexpr float kScale = 0.01f, kStep = 1.0f / 128;
    const Shape state(DataType::Int16Symmetric, {batch, cells}, 0x1p-11f);
    const Shape output(DataType::UInt8Asymmetric, {batch, cells}, kStep, 128);
    std::vector<Tensor*> operands{
        context.CreateTensor({DataType::UInt8Asymmetric, {batch, inputs}, kStep, 128})};
    for (const uint32_t columns : {inputs, cells}) {
      for (uint32_t gate = 0; gate < 4; ++gate) {
        operands.push_back(MakeWeights<uint8_t>(context, DataType::UInt8Asymmetric,
                                                {cells, columns}, kScale, 100, 120));
      }
    }
    for (uint32_t gate = 0; gate < 4; ++gate) {
      operands.push_back(
          MakeWeights<int32_t>(context, DataType::Int32Symmetric, {cells}, kScale * kStep, 20000));
    }
    operands.push_back(context.CreateTensor(state));
    operands.push_back(context.CreateTensor(output));
    return builder.Create<QLSTMLayer>({state, output}, operands);
  };
  return {fmt::format("{} x {} to {}", batch, inputs, cells), make};
}

TEST(VpuRecurrentTest, OneFactor) {
  for (const VpuLayer& layer : {MakeLstm(1, 5, 7), MakeLstm(3, 16, 9), MakeLstm(2, 200, 300)}) {
    SCOPED_TRACE(layer.name);
    test::VpuNetwork network(compiler::TargetId::VPU);
    network.Add(layer, /*asInt8=*/false);  // there is none for Int8
    EXPECT_EQ(network.GetReasons(), "");
    const auto steps = network.RunAndCompare();
    ASSERT_TRUE(steps);
    EXPECT_LE(*steps, 1);
  }
}

}  // namespace
}  // namespace quiren::vpu
