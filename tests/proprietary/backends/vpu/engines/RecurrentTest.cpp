#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;

// Returns the command for an 8-bit LSTM with 8 inputs and 16 cells. For each of its four gates, the
// operands have weights for the inputs, weights for the previous outputs, and biases, whose scale
// is `biasScale`.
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
  // The sums have the scale of the biases: 2^-14, 2^-12 or 2^-10 here. The factor converts them to
  // fixed-point numbers with 12 bits behind the point, so it is 2^-2, 1 or 2^2. The record has it
  // as a multiplier of 2^30, which stands for 0.5, and a shift to the left.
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
    return PlanLstm(batch, "1", LocalMemory(bank, 2 * bank, /*isContiguous=*/true))
        .Get<LstmParams>();
  };
  // A single tile has buffers for the inputs (64 bytes), the previous outputs (64), the weights
  // (4 * 16 * (8 + 16) = 1536), the biases (256) and the cell states (64): 1984 bytes.
  EXPECT_EQ(plan(1, 1984).tile, (Dims4{16, 1, 1, 1}));
  EXPECT_EQ(plan(1, 1984).memTileSize, 1984u);

  // If there are several tiles, the results can't share memory with the operands, and the cell
  // states need a second buffer. That takes 128 + 64 + 64 + 64 bytes more. Each cell less saves 96
  // bytes of weights, so 12 cells fit.
  EXPECT_EQ(plan(1, 1983).tile, (Dims4{12, 1, 1, 1}));
  EXPECT_EQ(plan(2, 4096).tile, (Dims4{16, 1, 1, 2}));  // both samples of the batch fit

  // Not even one cell fits.
  EXPECT_EQ(PlanLstm(1, "1", LocalMemory(64, 64, /*isContiguous=*/true)).failure,
            "QLSTM: TileSetup fails.");
}

constexpr char kCellScale[] = "0.00048828125";  // 2^-11

// Returns the command for an LSTM with a batch of 2, 5 inputs, 32 cells and 3 outputs. It has a
// projection, but no peepholes. Only its input gate and its forget gate are normalised. If
// `isCoupled`, the input gate has no weights and no bias.
test::VpuCommand PlanFullLstm(const std::function<void(QLSTMV2Layer&)>& set = {},
                              const std::string& cellScale = kCellScale,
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
  EXPECT_EQ(params.cellShift, -11);  // the scale of the cell state is 2^-11

  // The factors convert products to the scale of a gate (2^-12), of the hidden state (2^-7) or of
  // the output (0.5). The record has a factor of 2^9, for example, as 0.5 and a shift to the left
  // by 10.
  EXPECT_EQ(params.inputToInputShift, 10);       // 0.25 * 0.5 / 2^-12 = 2^9
  EXPECT_EQ(params.recurrentToOutputShift, 11);  // 0.5 * 0.5 / 2^-12 = 2^10
  EXPECT_EQ(params.hiddenStateShift, -22);       // 2^-30 / 2^-7 = 2^-23
  EXPECT_EQ(params.projectionShift, -8);         // 0.125 * 2^-7 / 0.5 = 2^-9

  // The limits are divided by the scale of what they limit. 100 / 2^-11 is too large for 16 bits.
  EXPECT_EQ(params.quantizedCellClip, 32767);
  EXPECT_EQ(params.quantizedProjectionClip, 6);  // 3 / 0.5

  // The input gate (bit 0) and the forget gate (bit 1) are normalised. The limit of the variance is
  // 1 only if the norm weights have a scale of at least 0.0001, as those of the forget gate.
  EXPECT_EQ(params.useLayerNorm, 0b11);
  EXPECT_EQ(params.usePeephole, 0);
  EXPECT_EQ(params.inputVarianceLimit, 0);
  EXPECT_EQ(params.forgetVarianceLimit, 1);

  // The scale of the cell state must be a power of two, and no factor may be infinite.
  EXPECT_EQ(PlanFullLstm({}, "0.0003").failure, "QuantFullLSTM: Check log2 failed.");
  EXPECT_EQ(PlanFullLstm([](QLSTMV2Layer& layer) { layer.scaleCellGate = 0; }).failure,
            "QuantFullLSTM: Quantize for inputToCell scale failed.");
}

// If the input gate has no weights, the DSP derives it from the forget gate (CIFG). The gate can
// still be normalised.
TEST(VpuFullLstmTest, CoupledGatesNeedNoInputWeights) {
  const auto params =
      PlanFullLstm({}, kCellScale, test::kVpuMemory, /*isCoupled=*/true).Get<QuantLstmParams>();
  EXPECT_EQ(params.useCifg, 1);
  EXPECT_EQ(params.inputToInputMultiplier, 0);
  EXPECT_EQ(params.recurrentToInputMultiplier, 0);
  EXPECT_NE(params.inputLayerNormMultiplier, 0);
}

// The DSP computes the layer in several stages, and each has its own tiles.
TEST(VpuFullLstmTest, StagesFitTheMemory) {
  const auto plan = [](uint32_t bank) {
    return PlanFullLstm({}, kCellScale, LocalMemory(bank, bank, /*isContiguous=*/true));
  };
  // In a large bank, each stage has a single tile, with all 32 cells, 2 samples and 3 outputs.
  const auto whole = plan(8192).Get<QuantLstmParams>();
  EXPECT_EQ(whole.computeBiasnumUnits, 32u);
  EXPECT_EQ(whole.computeGatenumUnits, 32u);
  EXPECT_EQ(whole.computeGateBatch, 2u);
  EXPECT_EQ(whole.computeStateBatch, 2u);
  EXPECT_EQ(whole.computeProjectionOutput, 3u);

  // The weights and biases of all 32 cells would need 1152 bytes, 36 for each cell. Tiles of some
  // cells leave 512 of the 1100 bytes free.
  const auto cut = plan(1100).Get<QuantLstmParams>();
  EXPECT_EQ(cut.computeBiasnumUnits, 16u);  // (1100 - 512) / 36
  // The stage that computes the gates also needs 160 bytes for the data of a sample.
  EXPECT_EQ(cut.computeGatenumUnits, 11u);  // (1100 - 512 - 160) / 36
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

  // Beside the 512 free bytes, there is no room for the 36 bytes of a cell.
  EXPECT_EQ(plan(540).failure,
            "QuantFullLSTM: Tile setup fail at the first part. QuantFullLSTM: TileSetup failed.");
}

}  // namespace
}  // namespace quiren::vpu
