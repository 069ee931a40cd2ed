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

  const auto tiles = PlanInPlaceTiles(params.input, CountBuffers(params.batch), bank.size);
  if (!tiles) return "ReluBase: TileSetup fails.";
  params.tile = tiles->tile;
  params.memTileSize = tiles->memTileSize;
  params.bankInd = bank.index;
  SetOperation(record, OpType::RELU, params);
  return {};
}

namespace {

// The number of bits behind the point in the DSP's fixed-point numbers for the operand of a sigmoid
// or a tanh.
constexpr int kFractionBits = 27;

// Returns the largest distance from the zero point for which the DSP computes a sigmoid or a tanh.
// Elements that are farther away get the largest or the smallest possible result. The DSP shifts
// the distance of an element to the left by `leftShift` bits. After that, it may be at most 15, as
// a fixed-point number with kFractionBits bits behind the point.
int32_t GetInputRadius(int32_t leftShift) {
  constexpr double kLargestInput = 15;
  return static_cast<int32_t>(std::floor(std::ldexp(kLargestInput, kFractionBits - leftShift)));
}

// Writes into the record of a sigmoid or a tanh how the DSP makes its table: it converts each of
// the 256 possible elements to a fixed-point number, and computes the result for that. Returns
// false if the factor of this conversion isn't a finite number above 1.
template <typename Params>
bool SetTableFields(const Shape& input, Params& params) {
  const auto factor =
      QuantizeMultiplierGreaterThanOne(double{input.GetScale()} * (1 << kFractionBits));
  if (!factor) return false;
  params.input_multiplier = factor->multiplier;
  params.input_left_shift = factor->shift;

  // All elements that are farther from the zero point than the radius have the largest or the
  // smallest result.
  params.input_range_radius = GetInputRadius(factor->shift);
  params.input_zero_point = input.GetZeroPoint();  // the same as in `zeroPtInput`
  return true;
}

// The size of the table in which the DSP looks up the results of a sigmoid or a tanh. It has one
// byte for each of the 256 possible elements.
constexpr uint32_t kLookupTableSize = 256;

// Writes the command for a sigmoid or a tanh into `record`. The DSP looks up the result of each
// 8-bit element in a table. `tiles` is std::nullopt if the DSP's memory is too small for the table
// and a tile. `name` begins the messages about failures.
template <typename Params>
Failure PlanLookup(const Job& job, const std::optional<TilePlan>& tiles, OpType type,
                   const char* name, CommandRecord& record) {
  const Shape input = job.GetInput();
  Params params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = job.GetOutput().GetZeroPoint();
  if (!SetTableFields(input, params)) {
    return std::string(name) + ": QuantizeMultiplierGreaterThanOne on input fail.";
  }

  if (!tiles) return std::string(name) + ": TileSetup failed.";
  params.tile = tiles->tile;
  params.memTileSize = tiles->memTileSize;
  params.bankInd = job.memory.GetSmallerBank().index;
  SetOperation(record, type, params);
  return {};
}

// Converts a multiplier of 32 bits to the 16 bits that the record of hard-swish has for it.
int16_t RoundTo16Bits(int32_t multiplier) {
  return static_cast<int16_t>(std::min<int64_t>((int64_t{multiplier} + 0x8000) >> 16, 0x7FFF));
}

// Writes into the record the two factors with which the DSP computes a hard-swish. Returns false if
// one of them can't be stored.
//
// Hard-swish is x * r, where r = relu6(x + 3) / 6. The DSP starts from n = 128 * (element - zero
// point), so x = n * inputScale / 128. It computes
//
//   result = (n * outputFactor) * r
//   r      = (n * reluishFactor + 1) / 2, limited to the range from 0 to 1
//
// So `outputFactor` converts n to x in the scale of the result. `reluishFactor` converts n to x/3,
// as a fixed-point number with 15 bits behind the point. Then r is (x/3 + 1) / 2 = (x + 3) / 6.
bool SetHardSwishFactors(double inputScale, double outputScale, HardSwishParams& params) {
  constexpr int kInputFactor = 128, kOne = 1 << 15;
  const auto outputFactor = QuantizeMultiplier(inputScale / (outputScale * kInputFactor));
  const auto reluishFactor = QuantizeMultiplier(inputScale * kOne / (3 * kInputFactor));
  if (!outputFactor || !reluishFactor) return false;
  params.outMultiplier = RoundTo16Bits(outputFactor->multiplier);
  params.outShift = outputFactor->shift;
  params.reluishMultiplier = RoundTo16Bits(reluishFactor->multiplier);
  params.reluishShift = reluishFactor->shift;
  return true;
}

// Writes into the record the factors that convert the results of a PReLU to the scale of `output`.
// Negative elements are multiplied by a slope, so their factor also contains the scale of the
// slopes. Returns false if a factor isn't finite, or if that for negative elements isn't below 1.
// `narrow` tells whether the shifts fit.
bool SetPReluFactors(const Shape& input, const Shape& alpha, const Shape& output,
                     CheckedNarrowing& narrow, PReluParams& params) {
  const double ratio = double{input.GetScale()} / output.GetScale();
  const auto negative = QuantizeMultiplierSmallerThanOne(ratio * alpha.GetScale());

  // If positive elements needn't be converted, both their multiplier and their shift are 0.
  const auto positive = ratio == 1 ? FixedPoint() : QuantizeMultiplier(ratio);
  if (!negative || !positive) return false;
  params.negOutMultiplier = negative->multiplier;
  params.negOutShift = narrow(negative->shift);
  params.posOutMultiplier = positive->multiplier;
  params.posOutShift = narrow(positive->shift);
  return true;
}

// Plans the tiles of a tanh or a PReLU. A table of `tableBytes` bytes lies beside them in the bank.
// Returns std::nullopt if no tile fits.
std::optional<TilePlan> PlanTilesBesideTable(const Dims3& image, uint32_t batch, uint32_t bankSize,
                                             uint32_t tableBytes) {
  // A single image is one tile if it fits. Otherwise it is cut.
  if (batch == 1) return PlanInPlaceTiles(image, /*buffersForImage=*/1, bankSize, tableBytes);

  // Several images always have several tiles, at least one for each image. CutInPlaceTiles()
  // chooses tiles of which two fit into the bank, so that the DSP can load one while it computes
  // another.
  return CutInPlaceTiles(image, bankSize, tableBytes);
}

// Returns the size of the buffer for the slopes of a PReLU: a byte for each channel, rounded up to
// a multiple of 64.
uint32_t GetSlopesSize(uint32_t channels) { return static_cast<uint32_t>(AlignBuffer(channels)); }

// Cuts the operand of a PReLU into tiles, and writes these into the record. The bank must also have
// room for the slopes, by which the activation multiplies negative elements. Returns false if no
// tile fits.
bool PlanPReluTiles(uint32_t bankSize, PReluParams& params) {
  const Dims3 image = params.input;
  const uint32_t allSlopesSize = GetSlopesSize(image.d);
  const auto tiles = PlanTilesBesideTable(image, params.batch, bankSize, allSlopesSize);
  if (!tiles) return false;
  params.tile = tiles->tile;

  // `tiles->memTileSize` includes the slopes of all channels. The record only counts those of the
  // tile's channels.
  params.memTileSize = tiles->memTileSize - allSlopesSize + GetSlopesSize(tiles->tile.d);
  return true;
}

}  // namespace

Failure PlanLogistic(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput();
  const auto tiles = PlanInPlaceTiles(GetDims3(input), CountBuffers(input[0]),
                                      job.memory.GetSmallerBank().size, kLookupTableSize);
  return PlanLookup<LogisticParams>(job, tiles, OpType::LOGISTIC, "Logistic", record);
}

Failure PlanTanh(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput();
  const auto tiles = PlanTilesBesideTable(GetDims3(input), input[0],
                                          job.memory.GetSmallerBank().size, kLookupTableSize);
  return PlanLookup<TanhParams>(job, tiles, OpType::TANH, "Tanh", record);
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

  if (!SetHardSwishFactors(input.GetScale(), output.GetScale(), params)) {
    return "HardSwish: re-quantization setup failed";
  }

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

  CheckedNarrowing narrow;
  if (!SetPReluFactors(input, alpha, output, narrow, params)) return "PRelu: ParamSetup fails.";
  if (!narrow.allFit || !PlanPReluTiles(bank.size, params)) return "PRelu: TileSetup fails.";
  params.bankInd = bank.index;
  SetOperation(record, OpType::PRELU, params);
  return {};
}

}  // namespace quiren::vpu
