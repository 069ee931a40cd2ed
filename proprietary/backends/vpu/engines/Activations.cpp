#include <cmath>

#include "proprietary/backends/vpu/Tiles.h"
#include "proprietary/backends/vpu/engines/Engine.h"

// The layers that compute each number by itself. ReLUs only cut numbers off: their operand is
// quantised as the result.

namespace quiren::vpu {

using namespace qir;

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

// Logistic and tanh work with input * 2^27: beyond 15 nothing changes any more. Beside its tiles
// the DSP keeps a table of all 256 results.
template <typename Params>
Failure PlanLookup(const Job& job, CommandRecord& record, OpType type, const char* name,
                   bool triesWhole) {
  const Shape input = job.GetInput();
  const auto& bank = job.memory.GetSmaller();

  Params params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = job.GetOutput().GetZeroPoint();
  params.input_zero_point = input.GetZeroPoint();
  const auto factor = QuantizeMultiplierGreaterThanOne(double{input.GetScale()} * (1 << 27));
  if (!factor) return std::string(name) + ": QuantizeMultiplierGreaterThanOne on input fail.";
  params.input_multiplier = factor->multiplier;
  params.input_left_shift = factor->shift;
  params.input_range_radius =
      static_cast<int32_t>(std::floor(std::ldexp(15.0, 27 - factor->shift)));

  const auto tiles = PlanInPlaceTiles(params.input, params.batch, bank.size, 256, triesWhole);
  if (!tiles) return std::string(name) + ": TileSetup failed.";
  params.tile = tiles->tile;
  params.memTileSize = tiles->memTileSize;
  params.bankInd = bank.index;
  SetOperation(record, type, params);
  return {};
}

// Hard-swish has 16 bits for a multiplier.
int16_t RoundTo16Bits(int32_t multiplier) {
  return static_cast<int16_t>(std::min<int64_t>((int64_t{multiplier} + 0x8000) >> 16, 0x7FFF));
}

}  // namespace

Failure PlanLogistic(const Job& job, CommandRecord& record) {
  return PlanLookup<LogisticParams>(job, record, OpType::LOGISTIC, "Logistic", true);
}

Failure PlanTanh(const Job& job, CommandRecord& record) {
  return PlanLookup<TanhParams>(job, record, OpType::TANH, "Tanh", job.GetInput()[0] == 1);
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
  const double scale = input.GetScale();
  const auto toOutput = QuantizeMultiplier(scale / (double{output.GetScale()} * 128));
  const auto reluish = QuantizeMultiplier(scale * 32768 / 384);
  if (!toOutput || !reluish) return "HardSwish: re-quantization setup failed";
  params.outMultiplier = RoundTo16Bits(toOutput->multiplier);
  params.outShift = toOutput->shift;
  params.reluishMultiplier = RoundTo16Bits(reluish->multiplier);
  params.reluishShift = reluish->shift;

  const auto tiles = PlanPairedTiles(params.output, params.batchIn, 1, job.memory);
  if (!tiles) return "HardSwish: TileSetup fails.";
  params.outpTile = tiles->tile;
  params.memTileSize = tiles->memTileSize;
  params.bankInd = job.memory.GetSmaller().index;
  SetOperation(record, OpType::HARDSWISH, params);
  return {};
}

Failure PlanPRelu(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput(), output = job.GetOutput();
  const Shape& alpha = job.layer.GetInput(1)->shape;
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
  // The shift goes to the left; without a multiplier the factor is 1.
  std::optional<FixedPoint> positive = FixedPoint();
  if (ratio != 1) positive = QuantizeMultiplier(ratio);
  if (!negative || !positive) return "PRelu: ParamSetup fails.";
  FieldCheck fit;
  params.negOutMultiplier = negative->multiplier;
  params.negOutShift = fit(negative->shift);
  params.posOutMultiplier = positive->multiplier;
  params.posOutShift = fit(positive->shift);

  const auto getSlopes = [](uint32_t channels) { return uint32_t(AlignBuffer(channels)); };
  const auto tiles = PlanInPlaceTiles(params.input, params.batch, bank.size, getSlopes(input[3]),
                                      /*triesWhole=*/params.batch == 1);
  if (!fit.ok || !tiles) return "PRelu: TileSetup fails.";
  params.tile = tiles->tile;
  params.memTileSize = tiles->memTileSize - getSlopes(input[3]) + getSlopes(tiles->tile.d);
  params.bankInd = bank.index;
  SetOperation(record, OpType::PRELU, params);
  return {};
}

}  // namespace quiren::vpu
