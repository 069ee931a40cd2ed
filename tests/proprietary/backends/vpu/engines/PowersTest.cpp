#include <gmock/gmock.h>

#include <cfloat>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::PlanVpuCommand;

TEST(VpuPowersTest, SquaresAreElementWiseProducts) {
  const auto bytes = PlanVpuCommand<SquareLayer>("u8a[1,8,8,16]*0.1+3 -> u8a[1,8,8,16]*0.05+7");
  EXPECT_EQ(bytes.failure, "");
  EXPECT_EQ(bytes.record.opType, OpType::ELEWISE);
  const auto params = bytes.Get<ElementwiseParams>();
  EXPECT_EQ(params.type, 9);
  EXPECT_EQ(params.zeroPtInputA, -3);
  EXPECT_EQ(params.zeroPtOutput, 7);
  EXPECT_NEAR(std::ldexp(params.multiplierOut, -31 - params.shiftOut), 0.2, 1e-7);
  EXPECT_EQ(params.maxVal, 255);

  const auto halves = PlanVpuCommand<PowLayer>("f16[4] f16{16384} -> f16[4]");  // 2
  EXPECT_EQ(halves.record.opType, OpType::ELEWISE);
  EXPECT_EQ(halves.Get<ElementwiseParams>().type, 10);
  EXPECT_EQ(float{halves.Get<ElementwiseParams>().maxFloatVal}, FLT_MAX);

  EXPECT_EQ(PlanVpuCommand<SquareLayer>("u8a[4]*0.5 -> u8a[4]*0.25").failure,
            " kernelSetup : SQUARE, failed output parameter initialization ");
  EXPECT_EQ(PlanVpuCommand<PowLayer>("i32[4] f16{16384} -> i32[4]").failure,
            "PowAsSquare: Unsupported data type!");
}

TEST(VpuPowersTest, RootsHaveFactorsAndTiles) {
  const auto bytes = PlanVpuCommand<SqrtLayer>("u8a[4]*0.25 -> u8a[4]*0.125");
  EXPECT_EQ(bytes.record.opType, OpType::XFL_SQRT_QUANT);
  EXPECT_EQ(bytes.Get<TensorArithmeticQuantParams>().type, 3);
  EXPECT_EQ(bytes.Get<TensorArithmeticQuantParams>().outMultiplier, 1 << 30);
  EXPECT_EQ(bytes.Get<TensorArithmeticQuantParams>().outShift, 3);
  const auto reciprocal = PlanVpuCommand<RSqrtLayer>("i8a[4]*0.25 -> i8a[4]*0.125");
  EXPECT_EQ(reciprocal.record.opType, OpType::XFL_RSQRT_QUANT);
  EXPECT_EQ(reciprocal.Get<TensorArithmeticQuantParams>().type, 4);
  EXPECT_EQ(reciprocal.Get<TensorArithmeticQuantParams>().outShift, 5);

  // One tile has a bank for its result alone; a batch has tiles in both halves of it.
  const LocalMemory memory(4096, 2048 + 128, false);
  const auto plan = [&](const std::string& extents) {
    const std::string type = "f16[" + extents + "]";
    const auto command = PlanVpuCommand<PowLayer>(type + " f16{14336} -> " + type, {}, memory);
    EXPECT_EQ(command.record.opType, OpType::SQRT);
    return command.Get<TensorArithmeticParams>();
  };
  EXPECT_EQ(plan("1,8,8,16").outpTile, (Dims3{16, 8, 8}));
  EXPECT_EQ(plan("1,8,8,16").memTileSize, 2048u);
  EXPECT_EQ(plan("2,8,8,16").outpTile, (Dims3{16, 8, 4}));
  EXPECT_EQ(plan("2,8,8,16").memTileSize, 2048u);
  EXPECT_EQ(plan("2,8,8,16").type, 1);

  EXPECT_EQ(PlanVpuCommand<PowLayer>("u8a[4] u8a{1}*0.5 -> u8a[4]").failure,
            "unsupported operation");
}

}  // namespace
}  // namespace quiren::vpu
