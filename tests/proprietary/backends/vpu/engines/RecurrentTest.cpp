#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;

test::VpuCommand PlanLstm(uint32_t batch, const std::string& biasScale,
                          const LocalMemory& memory = test::kVpuMemory) {
  const std::string output = fmt::format("u8a[{},16]*0.0078125+128", batch);
  const std::string state = fmt::format("i16s[{},16]*0.00048828125", batch);
  const std::string input = fmt::format("u8a[{},8]*0.0078125+128", batch);
  return test::PlanVpuCommand<QLSTMLayer>(input + " u8a[16,8]+9x4 u8a[16,16]x4 i32s[16]*" +
                                              biasScale + "x4 " + state + " " + output + " -> " +
                                              state + " " + output,
                                          {}, memory);
}

TEST(VpuLstmTest, Factor) {
  // 2^-14, 2^-12 and 2^-10: to the left, and negative for what is below 1.
  for (const auto& [scale, shift] :
       {std::pair("0.00006103515625", -1), std::pair("0.000244140625", 1),
        std::pair("0.0009765625", 3)}) {
    const auto command = PlanLstm(1, scale);
    EXPECT_EQ(command.failure, "");
    EXPECT_EQ(command.record.opType, OpType::QUANT16LSTM);
    const auto params = command.Get<LstmParams>();
    EXPECT_EQ(params.accMultiplier, 1u << 30);
    EXPECT_EQ(params.accShift, shift);
    EXPECT_EQ(params.zeroPtWeights, 9);
    EXPECT_EQ(params.input, (Dims4{8, 1, 1, 1}));
  }
}

TEST(VpuLstmTest, Tiles) {
  const auto plan = [](uint32_t batch, uint32_t bank) {
    return PlanLstm(batch, "1", LocalMemory(bank, 2 * bank, true)).Get<LstmParams>();
  };
  // 64 + 64 + 1536 + 256 + 64
  EXPECT_EQ(plan(1, 1984).tile, (Dims4{16, 1, 1, 1}));
  EXPECT_EQ(plan(1, 1984).memTileSize, 1984u);
  // Beside these, 128 + 64 + 64 + 64 with two buffers: a cell less saves 96 bytes of weights.
  EXPECT_EQ(plan(1, 1983).tile, (Dims4{12, 1, 1, 1}));
  EXPECT_EQ(plan(2, 4096).tile, (Dims4{16, 1, 1, 2}));
  EXPECT_EQ(PlanLstm(1, "1", LocalMemory(64, 64, true)).failure, "QLSTM: TileSetup fails.");
}

}  // namespace
}  // namespace quiren::vpu
