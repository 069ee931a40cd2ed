#include <cmath>

#include "proprietary/backends/vpu/Tiles.h"
#include "proprietary/backends/vpu/engines/Engine.h"

// Activations, which compute each element by itself.

namespace quiren::vpu {

using namespace qir;

// A ReLU only limits the range of its operand, which is quantised in the same way as the result.
Failure PlanRelu(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput();
  const Shape output = job.GetOutput();
  const Activation activation = GetActivation(job.layer);
  const auto& bank = job.memory.GetSmaller();

  ReluParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.type = static_cast<uint8_t>(activation) + 1;
  const ActivationRange range =
      ComputeActivationRange(output.GetScale(), activation, output.GetZeroPoint());
  params.reluMin = range.min;
  params.reluMax = range.max;
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();

  const auto tiles = PlanInPlaceTiles(params.input, params.batch, bank.size);
  if (!tiles) return "ReluBase: TileSetup fails.";
  params.tile = tiles->tile;
  params.memTileSize = tiles->memTileSize;
  params.bankInd = bank.index;
  SetOperation(record, OpType::RELU, params);
  return {};
}

namespace {

// Plans a sigmoid or tanh. Beside its tiles, the DSP keeps a table with the results for all 256
// values of an element.
template <typename Params>
Failure PlanLookup(const Job& job, CommandRecord& record, OpType type, const char* name,
                   bool triesWhole) {
  constexpr uint32_t kTableSize = 256;
  constexpr int kFractionBits = 27;     // the DSP's fixed-point numbers have these behind the point
  constexpr double kLargestInput = 15;  // beyond it, the result doesn't change any more
  const Shape input = job.GetInput();
  const auto& bank = job.memory.GetSmaller();

  Params params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = job.GetOutput().GetZeroPoint();
  params.input_zero_point = input.GetZeroPoint();
  const auto factor =
      QuantizeMultiplierGreaterThanOne(double{input.GetScale()} * (1 << kFractionBits));
  if (!factor) return std::string(name) + ": QuantizeMultiplierGreaterThanOne on input fail.";
  params.input_multiplier = factor->multiplier;
  params.input_left_shift = factor->shift;
  params.input_range_radius =
      static_cast<int32_t>(std::floor(std::ldexp(kLargestInput, kFractionBits - factor->shift)));

  const auto tiles =
      PlanInPlaceTiles(params.input, params.batch, bank.size, kTableSize, triesWhole);
  if (!tiles) return std::string(name) + ": TileSetup failed.";
  params.tile = tiles->tile;
  params.memTileSize = tiles->memTileSize;
  params.bankInd = bank.index;
  SetOperation(record, type, params);
  return {};
}

// Converts a multiplier of 32 bits to the 16 bits that the record of hard-swish has for it.
int16_t RoundTo16Bits(int32_t multiplier) {
  return static_cast<int16_t>(std::min<int64_t>((int64_t{multiplier} + 0x8000) >> 16, 0x7FFF));
}

}  // namespace

Failure PlanLogistic(const Job& job, CommandRecord& record) {
  return PlanLookup<LogisticParams>(job, record, OpType::LOGISTIC, "Logistic",
                                    /*triesWhole=*/true);
}

Failure PlanTanh(const Job& job, CommandRecord& record) {
  return PlanLookup<TanhParams>(job, record, OpType::TANH, "Tanh",
                                /*triesWhole=*/job.GetInput()[0] == 1);
}

Failure PlanHardSwish(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput();
  const Shape output = job.GetOutput();

  HardSwishParams params;
  params.input = GetDims3(input);
  params.output = GetDims3(output);
  params.batchIn = input[0];
  params.batchOut = output[0];
  params.min = 0;
  params.max = 255;
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();

  // The result is x * relu6(x + 3) / 6. The DSP computes with 128 * x. It gets the second factor
  // from x / 3, as a number with 15 bits behind the point.
  constexpr int kInputFactor = 128, kOne = 1 << 15;
  const double scale = input.GetScale();
  const auto toOutput = QuantizeMultiplier(scale / (double{output.GetScale()} * kInputFactor));
  const auto reluish = QuantizeMultiplier(scale * kOne / (3 * kInputFactor));
  if (!toOutput || !reluish) return "HardSwish: re-quantization setup failed";
  params.outMultiplier = RoundTo16Bits(toOutput->multiplier);
  params.outShift = toOutput->shift;
  params.reluishMultiplier = RoundTo16Bits(reluish->multiplier);
  params.reluishShift = reluish->shift;

  const auto tiles = PlanPairedTiles(params.output, params.batchIn, /*elementSize=*/1, job.memory);
  if (!tiles) return "HardSwish: TileSetup fails.";
  params.outpTile = tiles->tile;
  params.memTileSize = tiles->memTileSize;
  params.bankInd = job.memory.GetSmaller().index;
  SetOperation(record, OpType::HARDSWISH, params);
  return {};
}

// Negative elements are multiplied by a slope, "alpha": there is one for each channel, or one for
// all.
Failure PlanPRelu(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kAlpha };
  const Shape input = job.GetInput(), output = job.GetOutput();
  const Shape& alpha = job.layer.GetInput(kAlpha)->shape;
  const auto& bank = job.memory.GetSmaller();

  PReluParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.min = 0;
  params.max = 255;
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();
  params.zeroPtAlpha = alpha.GetZeroPoint();
  params.elementCount = alpha.GetNumElements();

  const double ratio = double{input.GetScale()} / output.GetScale();
  const auto negative = QuantizeMultiplierSmallerThanOne(ratio * alpha.GetScale());
  // If the factor for positive numbers is 1, the DSP expects a multiplier of 0.
  std::optional<FixedPoint> positive = FixedPoint();
  if (ratio != 1) positive = QuantizeMultiplier(ratio);
  if (!negative || !positive) return "PRelu: ParamSetup fails.";
  FieldCheck toField;
  params.negOutMultiplier = negative->multiplier;
  params.negOutShift = toField(negative->shift);
  params.posOutMultiplier = positive->multiplier;
  params.posOutShift = toField(positive->shift);

  const auto getSlopesSize = [](uint32_t channels) { return uint32_t(AlignBuffer(channels)); };
  const auto tiles = PlanInPlaceTiles(params.input, params.batch, bank.size,
                                      /*tables=*/getSlopesSize(input[3]),
                                      /*triesWhole=*/params.batch == 1);
  if (!toField.ok || !tiles) return "PRelu: TileSetup fails.";
  params.tile = tiles->tile;
  params.memTileSize = tiles->memTileSize - getSlopesSize(input[3]) + getSlopesSize(tiles->tile.d);
  params.bankInd = bank.index;
  SetOperation(record, OpType::PRELU, params);
  return {};
}

}  // namespace quiren::vpu
