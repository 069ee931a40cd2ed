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

TEST(VpuLstmTest, RecordsHaveTheFactorOfTheSums) {
  // The scales are 2^-14, 2^-12 and 2^-10. Shifts go to the left, so factors below 1 have negative
  // ones.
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

TEST(VpuLstmTest, TilesFitTheMemory) {
  const auto plan = [](uint32_t batch, uint32_t bank) {
    return PlanLstm(batch, "1", LocalMemory(bank, 2 * bank, true)).Get<LstmParams>();
  };
  // The buffers of a single tile have 64 + 64 + 1536 + 256 + 64 = 1984 bytes.
  EXPECT_EQ(plan(1, 1984).tile, (Dims4{16, 1, 1, 1}));
  EXPECT_EQ(plan(1, 1984).memTileSize, 1984u);
  // Several tiles need 128 + 64 + 64 + 64 bytes more for second buffers. Each cell less saves 96
  // bytes of weights.
  EXPECT_EQ(plan(1, 1983).tile, (Dims4{12, 1, 1, 1}));
  EXPECT_EQ(plan(2, 4096).tile, (Dims4{16, 1, 1, 2}));
  EXPECT_EQ(PlanLstm(1, "1", LocalMemory(64, 64, true)).failure, "QLSTM: TileSetup fails.");
}

// An LSTM with a batch of 2, 5 inputs, 32 cells and 3 outputs.
test::VpuCommand PlanFullLstm(const std::function<void(QLSTMV2Layer&)>& set = {},
                              const std::string& cellScale = "0.00048828125",
                              const LocalMemory& memory = test::kVpuMemory,
                              bool isCoupled = false) {
  const auto orNone = [&](const std::string& text) { return isCoupled ? " _" : " " + text; };
  const std::string state = "i8a[2,3]*0.5+7", cell = "i16s[2,32]*" + cellScale;
  return test::PlanVpuCommand<QLSTMV2Layer>(
      "i8a[2,5]*0.25+9" + orNone("i8s[32,5]*0.5") + " i8s[32,5]*0.5x3" + orNone("i8s[32,3]*0.5") +
          " i8s[32,3]*0.5x3 _x3" + orNone("i32s[32]") + " i32s[32]x3 i8s[3,32]*0.125 i32s[3] " +
          state + " " + cell + " i16s[32]*0.00009 i16s[32]*0.00011 _ _ -> " + state + " " + cell +
          " " + state,
      [&](QLSTMV2Layer& layer) {
        layer.scaleInputGate = layer.scaleForgetGate = layer.scaleCellGate = layer.scaleOutputGate =
            0x1p-12f;
        layer.scaleHiddenState = 0x1p-7f;
        if (set) set(layer);
      },
      memory);
}

TEST(VpuFullLstmTest, RecordsHaveAFactorForEachSum) {
  const auto command = PlanFullLstm([](QLSTMV2Layer& layer) {
    layer.cellClip = 100;
    layer.projectionClip = 3;
  });
  EXPECT_EQ(command.failure, "");
  EXPECT_EQ(command.record.opType, OpType::QUANTLSTM);
  const auto params = command.Get<QuantLstmParams>();
  EXPECT_EQ(params.cellShift, -11);
  EXPECT_EQ(params.inputToInputShift, 10);  // 2^9, as 2^30 * 2^-31 * 2^10
  EXPECT_EQ(params.recurrentToOutputShift, 11);
  EXPECT_EQ(params.hiddenStateShift, -22);
  EXPECT_EQ(params.projectionShift, -8);
  EXPECT_EQ(params.quantizedCellClip, 32767);
  EXPECT_EQ(params.quantizedProjectionClip, 6);  // in steps of the output
  EXPECT_EQ(params.useLayerNorm, 0b11);
  EXPECT_EQ(params.usePeephole, 0);
  EXPECT_EQ(params.inputVarianceLimit, 0);
  EXPECT_EQ(params.forgetVarianceLimit, 1);
  EXPECT_EQ(PlanFullLstm({}, "0.0003").failure, "QuantFullLSTM: Check log2 failed.");
  EXPECT_EQ(PlanFullLstm([](QLSTMV2Layer& layer) { layer.scaleCellGate = 0; }).failure,
            "QuantFullLSTM: Quantize for inputToCell scale failed.");
}

TEST(VpuFullLstmTest, CoupledGatesNeedNoInputWeights) {
  const auto params =
      PlanFullLstm({}, "0.00048828125", test::kVpuMemory, true).Get<QuantLstmParams>();
  EXPECT_EQ(params.useCifg, 1);
  EXPECT_EQ(params.inputToInputMultiplier, 0);
  EXPECT_EQ(params.recurrentToInputMultiplier, 0);
  EXPECT_NE(params.inputLayerNormMultiplier, 0);
}

TEST(VpuFullLstmTest, StagesFitTheMemory) {
  const auto plan = [](uint32_t bank) {
    return PlanFullLstm({}, "0.00048828125", LocalMemory(bank, bank, true));
  };
  const auto whole = plan(8192).Get<QuantLstmParams>();
  EXPECT_EQ(whole.computeBiasnumUnits, 32u);
  EXPECT_EQ(whole.computeGatenumUnits, 32u);
  EXPECT_EQ(whole.computeGateBatch, 2u);
  EXPECT_EQ(whole.computeStateBatch, 2u);
  EXPECT_EQ(whole.computeProjectionOutput, 3u);
  // All cells would need 1152 bytes.
  const auto cut = plan(1100).Get<QuantLstmParams>();
  EXPECT_EQ(cut.computeBiasnumUnits, 16u);
  EXPECT_EQ(cut.computeGatenumUnits, 11u);
  EXPECT_EQ(cut.computeGateBatch, 1u);
  // Whatever the size, there is a plan whose counts are sound, or none.
  for (uint32_t bank = 0; bank < 8192; bank += 17) {
    const auto command = plan(bank);
    if (!command.failure.empty()) continue;
    const auto params = command.Get<QuantLstmParams>();
    for (const auto& [count, most] : {std::pair<uint32_t, uint32_t>(params.computeBiasnumUnits, 32),
                                      {params.computeBiasOutTileSize, 3},
                                      {params.computeGatenumUnits, 32},
                                      {params.computeGateBatch, 2},
                                      {params.computeStateBatch, 2},
                                      {params.computeProjectionBatch, 2},
                                      {params.computeProjectionOutput, 3}}) {
      EXPECT_TRUE(count >= 1 && count <= most) << bank;
    }
  }
  EXPECT_EQ(plan(540).failure,
            "QuantFullLSTM: Tile setup fail at the first part. QuantFullLSTM: TileSetup failed.");
}

}  // namespace
}  // namespace quiren::vpu
