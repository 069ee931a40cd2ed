#include <cmath>

#include "proprietary/backends/vpu/Tiles.h"
#include "proprietary/backends/vpu/engines/Engine.h"

// Activations, which compute each element by itself.

namespace quiren::vpu {

using namespace qir;

// Writes the command for a ReLU, ReLU1 or ReLU6 into `record`. The DSP only limits the range of the
// elements, because the result has the scale and the zero point of the operand. Returns a message
// if no tile fits into the DSP's memory.
Failure PlanRelu(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput();
  const Shape output = job.GetOutput();
  const Activation activation = GetActivation(job.layer);
  const auto& bank = job.memory.GetSmallerBank();

  ReluParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.type = static_cast<uint8_t>(activation) + 1;  // the DSP counts from 1

  // The activation limits the result to this range of stored numbers.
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

// Writes the command for a sigmoid or a tanh into `record`. The DSP looks up the result of each
// 8-bit element in a table of 256 entries, which lies in its memory beside the tiles. It makes the
// table itself, from the scale of the operand. `name` begins the messages about failures.
template <typename Params>
Failure PlanLookup(const Job& job, CommandRecord& record, OpType type, const char* name,
                   bool triesWhole) {
  constexpr uint32_t kTableSize = 256;
  constexpr int kFractionBits = 27;     // the DSP's fixed-point numbers have these behind the point
  constexpr double kLargestInput = 15;  // beyond it, the result doesn't change any more
  const Shape input = job.GetInput();
  const auto& bank = job.memory.GetSmallerBank();

  Params params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = job.GetOutput().GetZeroPoint();
  params.input_zero_point = input.GetZeroPoint();

  // The factor that converts an element to a fixed-point number. `input_range_radius` is how far an
  // element can be from the zero point before the result stays the same.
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

// Writes the command for a hard-swish, x * relu6(x + 3) / 6, into `record`. Returns a message if a
// factor can't be stored or no tile fits into the DSP's memory.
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

  // The layer is x * r, where r is relu6(x + 3) / 6. The DSP first multiplies x by kInputFactor, so
  // both factors below include a division by it.
  constexpr int kInputFactor = 128, kOne = 1 << 15;
  const double scale = input.GetScale();

  // Converts x to the scale of the result.
  const auto toOutput = QuantizeMultiplier(scale / (double{output.GetScale()} * kInputFactor));

  // Converts x to x / 3, with 15 bits behind the point. From that, the DSP computes r: it is (x / 3
  // + 1) / 2, limited to the range from 0 to 1.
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
  params.bankInd = job.memory.GetSmallerBank().index;
  SetOperation(record, OpType::HARDSWISH, params);
  return {};
}

// Writes the command for a PReLU into `record`. This activation multiplies negative elements by a
// slope, "alpha", and leaves positive ones as they are. There is a slope for each channel, or one
// for all. Returns a message if a factor can't be stored or no tile fits into the DSP's memory.
Failure PlanPRelu(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kAlpha };
  const Shape input = job.GetInput(), output = job.GetOutput();
  const Shape& alpha = job.layer.GetInput(kAlpha)->shape;
  const auto& bank = job.memory.GetSmallerBank();

  PReluParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.min = 0;
  params.max = 255;
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();
  params.zeroPtAlpha = alpha.GetZeroPoint();
  params.elementCount = alpha.GetNumElements();

  // The factors that convert products of negative elements and slopes, and positive elements, to
  // the scale of the result. If the second one is 1, the DSP expects a multiplier of 0.
  const double ratio = double{input.GetScale()} / output.GetScale();
  const auto negative = QuantizeMultiplierSmallerThanOne(ratio * alpha.GetScale());
  std::optional<FixedPoint> positive = FixedPoint();
  if (ratio != 1) positive = QuantizeMultiplier(ratio);
  if (!negative || !positive) return "PRelu: ParamSetup fails.";
  CheckedNarrowing narrow;
  params.negOutMultiplier = negative->multiplier;
  params.negOutShift = narrow(negative->shift);
  params.posOutMultiplier = positive->multiplier;
  params.posOutShift = narrow(positive->shift);

  // The slopes lie in the same bank as the tiles. The tiles are planned as if the DSP needed all
  // slopes at once. But a tile needs only those of its own channels, so the record gets less memory
  // if the channels are cut.
  const uint32_t channels = input[3];
  const auto getSlopesSize = [](uint32_t count) { return uint32_t(AlignBuffer(count)); };
  const auto tiles = PlanInPlaceTiles(params.input, params.batch, bank.size,
                                      /*tableBytes=*/getSlopesSize(channels),
                                      /*triesWhole=*/params.batch == 1);
  if (!narrow.allFit || !tiles) return "PRelu: TileSetup fails.";
  params.tile = tiles->tile;
  const uint32_t sizeWithoutSlopes = tiles->memTileSize - getSlopesSize(channels);
  params.memTileSize = sizeWithoutSlopes + getSlopesSize(tiles->tile.d);
  params.bankInd = bank.index;
  SetOperation(record, OpType::PRELU, params);
  return {};
}

}  // namespace quiren::vpu
