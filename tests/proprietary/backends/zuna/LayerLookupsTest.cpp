#include <gmock/gmock.h>

#include "proprietary/backends/zuna/InputMapper.h"
#include "proprietary/backends/zuna/LayerTraits.h"
#include "proprietary/backends/zuna/OperandLimits.h"
#include "proprietary/backends/zuna/Transpose.h"
#include "tests/support/LayerText.h"

namespace quiren::zuna {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

// Questions that the backend asks about a single layer.
class LayerLookupsTest : public testing::Test {
 protected:
  // Makes a layer from text, which LayerText.h explains.
  template <typename T>
  T& Make(const std::string& text) {
    return *test::MakeLayer<T>(builder, text);
  }

  qir::Context context;
  qir::GraphBuilder builder{*context.GetModule().AddGraph()};
};

// The accelerator transposes by up to three exchanges of neighbouring axes. Their code must lead to
// the permutation for which it was asked.
TEST_F(LayerLookupsTest, PermutationCodesListExchangesOfNeighbouringAxes) {
  std::vector<int32_t> permutation{0, 1, 2, 3};
  do {
    const uint8_t code = GetPermutationCode(permutation).value();
    std::vector<int32_t> axes{0, 1, 2, 3};
    if (code & kSwapsRowsFirst) std::swap(axes[1], axes[2]);
    if (code & kSwapsChannels) std::swap(axes[2], axes[3]);
    if (code & kSwapsRowsLast) std::swap(axes[1], axes[2]);
    EXPECT_THAT(axes, ElementsAreArray(permutation));
  } while (std::next_permutation(permutation.begin() + 1, permutation.end()));

  // Fewer than four axes are the last ones of N, H, W and C.
  EXPECT_EQ(GetPermutationCode({2, 0, 1}), GetPermutationCode({0, 3, 1, 2}));
  EXPECT_EQ(GetPermutationCode({1, 0}), kSwapsChannels);
  EXPECT_EQ(GetPermutationCode({1, 0, 2, 3}), std::nullopt);  // the batch can't move
}

// Operands such as feature maps count as data. Most parameters, such as constant weights, don't.
TEST_F(LayerLookupsTest, InputMapperFindsTheOperandsThatAreData) {
  // Returns the positions of the layer's operands that are data.
  const auto find = [](const qir::Layer& layer) {
    std::vector<int> positions;
    const auto operands = layer.GetInputTensors();
    for (const qir::Tensor* input : InputMapper::GetInputs(layer)) {
      positions.push_back(llvm::find(operands, input) - operands.begin());
    }
    return positions;
  };

  // The weights and the bias of this layer are constants, which have their numbers in braces.
  EXPECT_THAT(find(Make<qir::FullyConnectedLayer>("f16[1,2] f16[1,2]{1,1} f16{0} -> f16[1,1]")),
              ElementsAre(0));
  // Weights that the network computes are data, too.
  EXPECT_THAT(find(Make<qir::FullyConnectedLayer>("f16[1,2] f16[1,2] f16[1] -> f16[1,1]")),
              ElementsAre(0, 1));
  EXPECT_THAT(find(Make<qir::ResizeLayer>("f16[1,2,2,1] -> f16[1,4,4,1]")), ElementsAre(0));
  EXPECT_THAT(find(Make<qir::ConcatLayer>("f16[2] f16[2] f16[2] -> f16[6]")), ElementsAre(0, 1, 2));

  // A subtraction can store its operands in reverse order. This one subtracts operand 0 from
  // operand 1, so operand 1 comes first.
  auto& difference = Make<qir::ElementWiseSubLayer>("f16[2] f16[2] -> f16[2]");
  std::swap(difference.firstOperand, difference.secondOperand);
  EXPECT_THAT(find(difference), ElementsAre(1, 0));
  EXPECT_THAT(find(*builder.Create<qir::NopLayer>({}, {})), ElementsAre());

  // A composite has the data operands of its first member. Here, that is a PReLU, whose second
  // operand has its slopes, which are parameters.
  auto* composite = builder.Create<qir::CompositeLayer>({}, {});
  EXPECT_THAT(find(*composite), ElementsAre());
  composite->layers.PushBack(context.CreateLayer<qir::PReluLayer>(difference.GetOutput()->shape,
                                                                  difference.GetInputTensors()));
  EXPECT_THAT(find(*composite), ElementsAre(0));
}

// A command computes its tiles in one of four orders. In orders 0 and 1, the tiles along the
// channels are the outer loop, in orders 2 and 3 the inner one. The estimates say how much each
// loop reads. If both read the same, orders 0 and 1 come first.
TEST_F(LayerLookupsTest, TileOrdersBeginWithTheOneThatReadsTheLeast) {
  const WalkTransferSizes bothReadTheSame{
      .outerInput = 1, .outerWeight = 1, .innerInput = 2, .innerWeight = 0};
  const WalkTransferSizes innerReadsLess{
      .outerInput = 1, .outerWeight = 1, .innerInput = 1, .innerWeight = 0};
  const auto& add = Make<qir::ElementWiseAddLayer>("f16[1,8,8,4] f16[1,8,8,4] -> f16[1,8,8,4]");
  EXPECT_THAT(BuildIndexSequenceForLayer(GetLayerTraits(add), bothReadTheSame),
              ElementsAre(0, 1, 2, 3));
  EXPECT_THAT(BuildIndexSequenceForLayer(GetLayerTraits(add), innerReadsLess),
              ElementsAre(2, 3, 0, 1));

  // A pool only allows the orders 1 and 3, which go down one column of tiles after the other. A
  // window of 9 x 9 pixels is too large to be moved. Such a pool computes a single pixel, in
  // order 1.
  auto& pool = Make<qir::MaxPool2DLayer>("f16[1,9,9,4] -> f16[1,1,1,4]");
  pool.stride = {1, 1};
  pool.filterShape = {3, 3};
  EXPECT_THAT(BuildIndexSequenceForLayer(GetLayerTraits(pool), innerReadsLess), ElementsAre(3, 1));
  pool.filterShape = {9, 9};
  EXPECT_THAT(BuildIndexSequenceForLayer(GetLayerTraits(pool), innerReadsLess), ElementsAre(1));
}

// An extent has at most 16 bits, and so have batch and rows together, unless the batch stays as it
// is and isn't above the limit of 255.
TEST_F(LayerLookupsTest, ReshapesAreRefusedWhenTheirExtentsAreTooLarge) {
  const struct {
    const char* text;
    bool isSupported;
  } cases[] = {
      {"f16[255,300,1,1] -> f16[255,1,300,1]", true},   // the batch stays, and is small enough
      {"f16[256,300,1,1] -> f16[256,1,300,1]", false},  // 256 * 300 rows are more than 65,535
      {"f16[256,255,1,1] -> f16[256,1,255,1]", true},   // 256 * 255 rows aren't
      {"f16[2,35000] -> f16[70000]", false},            // an extent above 65,535
      {"f16[8,8192,1,1] -> f16[1,8192,8,1]", false},    // the batch changes: 8 * 8192 is 65,536
  };
  for (const auto& c : cases) {
    EXPECT_EQ(IsReshapeDimensionSupported(Make<qir::ReshapeLayer>(c.text), /*batchLimit=*/255),
              c.isSupported)
        << c.text;
  }
}

// The accelerator multiplies by the reciprocals of a constant divisor, in the divisor's own type.
TEST_F(LayerLookupsTest, DivisorsNeedReciprocalsInTheRangeOfTheirType) {
  // Returns whether the accelerator can divide by a constant of this type. `values` are its numbers
  // as they are stored: each stands for (value - zeroPoint) * scale.
  const auto check = [&]<typename T>(qir::DataType type, float scale, int32_t zeroPoint,
                                     std::vector<T> values) {
    const qir::Shape shape(type, {static_cast<uint32_t>(values.size())}, scale, zeroPoint);
    return IsDivisorSupported(*builder.Create<qir::ElementWiseDivLayer>(
        shape, {context.CreateTensor(shape), context.CreateConstant<T>(shape, values)}));
  };
  using Bytes = std::vector<uint8_t>;
  using enum qir::DataType;

  // The divisor 148 stands for 1, and 255 for 6.35. Their reciprocals are 20 and 3 steps of 0.05,
  // and the type reaches from -128 to 127 steps.
  EXPECT_TRUE(check(UInt8Asymmetric, 0.05f, 128, Bytes{148, 255}));
  EXPECT_FALSE(check(UInt8Asymmetric, 0.05f, 128, Bytes{148, 128}));     // 128 stands for 0
  EXPECT_FALSE(check(UInt8Asymmetric, 0.05f, 128, Bytes{129, 255}));     // 1 / 0.05 is 400 steps
  EXPECT_FALSE(check(UInt8Asymmetric, 0.05f, 128, Bytes{127, 255}));     // 1 / -0.05 is -400 steps
  EXPECT_FALSE(check(Int16Symmetric, 0, 0, std::vector<int16_t>{100}));  // scale 0: all are 0

  // Floats have no scale. For Float32, only 0 is refused.
  EXPECT_TRUE(check(Float32, 1, 0, std::vector<float>{1e-30f}));
  EXPECT_FALSE(check(Float32, 1, 0, std::vector<float>{1, 0}));
  EXPECT_FALSE(check(Float16, 1, 0, std::vector<uint16_t>{0x3C00, 0x8000}));  // 1, -0
  // -1 / 65536 has an infinite reciprocal, the next number hasn't.
  EXPECT_FALSE(check(Float16, 1, 0, std::vector<uint16_t>{0x8100}));
  EXPECT_TRUE(check(Float16, 1, 0, std::vector<uint16_t>{0x8101}));
}

}  // namespace
}  // namespace quiren::zuna
