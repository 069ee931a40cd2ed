#include <gmock/gmock.h>

#include <cfloat>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::PlanVpuCommand;

// Exponents in half precision, as the bits that stand for them.
constexpr char kTwo[] = "f16{16384}", kOneHalf[] = "f16{14336}";

TEST(VpuPowersTest, SquaresAreElementWiseProducts) {
  const auto quantised = PlanVpuCommand<SquareLayer>("u8a[1,8,8,16]*0.1+3 -> u8a[1,8,8,16]*0.05+7");
  EXPECT_EQ(quantised.failure, "");
  EXPECT_EQ(quantised.record.opType, OpType::ELEWISE);
  const auto params = quantised.Get<ElementwiseParams>();
  EXPECT_EQ(params.type, 9);           // a square of 8-bit numbers
  EXPECT_EQ(params.zeroPtInputA, -3);  // the DSP adds this field, so it is negated
  EXPECT_EQ(params.zeroPtOutput, 7);
  // The factor from the scale of the products to that of the result: 0.1 * 0.1 / 0.05.
  EXPECT_NEAR(std::ldexp(params.multiplierOut, -31 - params.shiftOut), 0.2, 1e-7);
  EXPECT_EQ(params.maxVal, 255);

  const auto halfPrecision = PlanVpuCommand<PowLayer>("f16[4] " + std::string(kTwo) + " -> f16[4]");
  EXPECT_EQ(halfPrecision.record.opType, OpType::ELEWISE);
  EXPECT_EQ(halfPrecision.Get<ElementwiseParams>().type, 10);  // a square in half precision
  EXPECT_EQ(float{halfPrecision.Get<ElementwiseParams>().maxFloatVal}, FLT_MAX);

  // The factor would be 0.5 * 0.5 / 0.25 = 1, but only factors below 1 can be stored.
  EXPECT_EQ(PlanVpuCommand<SquareLayer>("u8a[4]*0.5 -> u8a[4]*0.25").failure,
            " kernelSetup : SQUARE, failed output parameter initialization ");
  EXPECT_EQ(PlanVpuCommand<PowLayer>("i32[4] " + std::string(kTwo) + " -> i32[4]").failure,
            "PowAsSquare: Unsupported data type!");
}

TEST(VpuPowersTest, RootsHaveFactorsIn8BitAndTilesInHalfPrecision) {
  // 8-bit roots need a factor for the scale of the result. The record has it as a multiplier of
  // 2^30, which stands for 0.5, and a shift to the left.
  const auto root = PlanVpuCommand<SqrtLayer>("u8a[4]*0.25 -> u8a[4]*0.125");
  EXPECT_EQ(root.record.opType, OpType::XFL_SQRT_QUANT);
  EXPECT_EQ(root.Get<TensorArithmeticQuantParams>().type, 3);  // a root of UInt8 numbers
  EXPECT_EQ(root.Get<TensorArithmeticQuantParams>().outMultiplier, 1 << 30);
  EXPECT_EQ(root.Get<TensorArithmeticQuantParams>().outShift, 3);  // sqrt(0.25) / 0.125 = 0.5 * 2^3
  const auto reciprocal = PlanVpuCommand<RSqrtLayer>("i8a[4]*0.25 -> i8a[4]*0.125");
  EXPECT_EQ(reciprocal.record.opType, OpType::XFL_RSQRT_QUANT);
  EXPECT_EQ(reciprocal.Get<TensorArithmeticQuantParams>().type, 4);  // 1 / root of Int8 numbers
  // 1 / (sqrt(0.25) * 0.125) = 0.5 * 2^5
  EXPECT_EQ(reciprocal.Get<TensorArithmeticQuantParams>().outShift, 5);

  // A power of 0.5 is a square root, too. An image has 8 * 8 * 16 * 2 = 2048 bytes. A single image
  // is one tile, which lies in one bank, and its result in the other. The images of a batch are
  // cut, because each tile shares the smaller bank with its result, and 128 bytes stay free.
  const LocalMemory memory(4096, 2048 + 128, /*isContiguous=*/false);
  const auto plan = [&](const std::string& extents) {
    const std::string type = "f16[" + extents + "]";
    const auto command =
        PlanVpuCommand<PowLayer>(type + " " + kOneHalf + " -> " + type, {}, memory);
    EXPECT_EQ(command.record.opType, OpType::SQRT);
    return command.Get<TensorArithmeticParams>();
  };
  EXPECT_EQ(plan("1,8,8,16").outpTile, (Dims3{16, 8, 8}));
  EXPECT_EQ(plan("1,8,8,16").memTileSize, 2048u);
  EXPECT_EQ(plan("2,8,8,16").outpTile, (Dims3{16, 8, 4}));
  EXPECT_EQ(plan("2,8,8,16").memTileSize, 2048u);
  EXPECT_EQ(plan("2,8,8,16").type, 1);  // a root, not 1 / root

  // The exponent is 0.5 here as well, but a PowLayer can only be a root in half precision.
  EXPECT_EQ(PlanVpuCommand<PowLayer>("u8a[4] u8a{1}*0.5 -> u8a[4]").failure,
            "unsupported operation");
}

}  // namespace
}  // namespace quiren::vpu
