#include <fmt/format.h>

#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that normalise groups of elements: an L2NormLayer by the length of each group as a vector,
// the others by its mean and variance.

namespace quiren::vpu {

using namespace qir;

// Writes the command for an L2NormLayer into `record`. The layer divides all elements along an axis
// by the square root of the sum of their squares. Returns a message if the layer names no single
// axis, or if the DSP can't have the whole axis in a tile.
Failure PlanL2Norm(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kAxes };
  constexpr char kNoTiles[] = "L2Norm: TileSetup fails.";
  const Shape input = job.GetInput();
  const auto axes = GetConstantValues<int32_t>(job.layer.GetInput(kAxes));
  const int64_t rank = job.layer.GetInput(0)->shape.GetRank();
  if (axes.size() != 1 || axes[0] < -rank || axes[0] >= rank || rank > 4) return kNoTiles;

  L2NormParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.zeroPtInput = input.GetZeroPoint();

  // The record has the axis as its index in N, H, W, C, or as a negative number that counts from
  // the end: the channels are 3 or -1.
  params.axis = static_cast<int8_t>(axes[0] < 0 ? axes[0] : axes[0] + 4 - rank);

  const auto& bank = job.memory.GetSmallerBank();
  params.bankInd = bank.index;
  const uint64_t wholeSize = AlignBuffer(CountElements(Dims3(params.input)));
  if (params.batch == 1 && wholeSize <= bank.size) {
    params.tile = params.input;
    params.memTileSize = static_cast<uint32_t>(wholeSize);
  } else {
    // Cuts rows and columns, so that two tiles fit into the bank.
    constexpr uint32_t kChannels = 1 << 0;
    const uint64_t available = SubtractOrZero(bank.size, 2 * kAlignmentReserve) / 2;
    const Dims4 tile = CutTile({params.input.d, params.input.w, params.input.h, 1},
                               /*keptAxes=*/kChannels, available);
    const uint64_t size = 2 * AlignBuffer(CountElements(tile));

    // The DSP normalises each tile by itself, so a tile needs the whole axis.
    enum Axis : uint32_t { kN, kH, kW, kC };
    const uint32_t axis = params.axis & 3;  // also turns -4 to -1 into 0 to 3
    const bool isAxisCut = axis == kN || (axis == kH && tile.h != params.input.h) ||
                           (axis == kW && tile.w != params.input.w);
    if (isAxisCut || size > bank.size) return kNoTiles;
    params.tile = {tile.d, tile.w, tile.h};
    params.memTileSize = static_cast<uint32_t>(size);
  }
  SetOperation(record, OpType::L2NORM, params);
  return {};
}

namespace {

// Cuts the operand of an InstanceNormLayer into tiles, and writes these into the record. `bankSize`
// is the memory for them, in bytes. Returns false if no tile fits.
bool PlanInstanceNormTiles(uint64_t bankSize, InstanceNormParams& params) {
  constexpr uint32_t kLanes = 32;        // larger tiles have a multiple of so many channels
  constexpr uint64_t kElementBytes = 2;  // half precision
  const Dims3 whole = params.input;
  const auto setTile = [&](const Dims3& tile) {
    params.tile = tile;
    params.tileSize = static_cast<uint32_t>(CountElements(tile));
  };

  // The whole image is one tile if it fits. Beside its tiles, the DSP needs 2 bytes for each
  // channel.
  if (2 * AlignBuffer(whole.d) + AlignBuffer(CountElements(whole)) < bankSize) {
    setTile(whole);
    return true;
  }

  // Otherwise, a tile has all rows and columns of as many channels as fit. `besideSums` is the
  // memory that the 2 bytes for each channel leave. `available` is less, because buffers are
  // rounded up to multiples of 64 bytes.
  const uint64_t besideSums = SubtractOrZero(bankSize, 2 * uint64_t{whole.d});
  const uint64_t available = SubtractOrZero(besideSums, 3 * kAlignmentReserve);
  const uint64_t channelBytes = kElementBytes * whole.w * whole.h;
  Dims3 tile = whole;
  tile.d = std::min<uint64_t>(whole.d, available / channelBytes);
  if (tile.d >= kLanes) tile.d = tile.d / kLanes * kLanes;
  params.doubleBuf = 1;

  // If not even a single channel fits, cuts the rows, too, and then the columns. The DSP then adds
  // up the sums of several tiles.
  if (tile.d == 0) {
    tile.d = whole.d >= kLanes ? kLanes : 1;
    const uint64_t columnBytes = kElementBytes * tile.d, rowBytes = columnBytes * whole.w;
    params.partialSum = 1;
    tile.h = std::max<uint64_t>(1, available / rowBytes);
    if (rowBytes > available) tile.w = available / columnBytes;
  }
  setTile(tile);
  return CountElements(tile) != 0 && CountElements(tile) <= besideSums;
}

}  // namespace

// Writes the command for an InstanceNormLayer into `record`. The layer normalises each channel of
// an image by its mean and its variance, in half precision. Returns a message if no tile fits into
// the DSP's memory.
Failure PlanInstanceNorm(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const InstanceNormLayer&>(job.layer);
  const Shape output = job.GetOutput();

  InstanceNormParams params;
  params.input = GetDims3(output);
  params.batch = output[0];
  params.elemSize = 2;
  params.perChannel = layer.perChannel;
  params.epsilon = layer.epsilon;
  if (!PlanInstanceNormTiles(job.memory.GetSmallerBank().size, params)) {
    return "Instance normalization: TileSetup fails.";
  }
  SetOperation(record, OpType::INSTANCENORM, params);
  return {};
}

namespace {

constexpr char kNoLayerNormTiles[] = "Layer normalization: TileSetup fails.";

// The values of `beginNormAxis`, which tells what a LayerNormLayer normalises by itself, and of
// `beginParamsAxis`, which tells whether it has factors for the elements of a pixel, row or image.
enum LayerNormAxis : int32_t { kPixels = -1, kRows = -2, kImages = -3 };

// Cuts the operand of a LayerNormLayer into tiles, and writes these into the record. The DSP keeps
// the layer's factors, which take `factorsSize` bytes, beside its tiles in the memory bank of
// `bankSize` bytes. Returns a message if no tile fits.
Failure PlanLayerNormTiles(const LayerNormLayer& layer, uint64_t factorsSize, uint64_t bankSize,
                           LayerNormParams& params) {
  constexpr uint64_t kElementBytes = 2;  // half precision
  const Dims3 whole = params.input;
  const uint64_t pixelSize = kElementBytes * whole.d, rowSize = pixelSize * whole.w;
  const uint64_t imageSize = rowSize * whole.h;

  Dims3 tile = whole;
  const bool fitsWhole = AlignBuffer(imageSize) + AlignBuffer(factorsSize) < bankSize;
  if (!fitsWhole) {
    const uint64_t besideFactors = SubtractOrZero(bankSize, factorsSize);
    const uint64_t available = SubtractOrZero(besideFactors, 3 * kAlignmentReserve);
    params.doubleBuf = 1;

    // A tile can have some rows of the image if each row or each pixel is normalised by itself, and
    // a part of a row only if each pixel is.
    const bool normalisesPixels = layer.beginNormAxis == kPixels;
    const bool normalisesRows = layer.beginNormAxis == kRows;
    if (!normalisesPixels && !normalisesRows) {
      return fmt::format("Input size too large! Currently VPU does NOT support partial sum. {}",
                         kNoLayerNormTiles);
    }

    tile.h = std::min<uint64_t>(whole.h, available / rowSize);
    if (normalisesPixels && tile.h == 0) {
      tile.h = 1;
      tile.w = available / pixelSize;
    }
    const uint64_t tileSize = kElementBytes * CountElements(tile);
    if (tileSize == 0 || tileSize > besideFactors) return kNoLayerNormTiles;
  }
  params.tile = tile;
  params.tileSize = static_cast<uint32_t>(kElementBytes * CountElements(tile));
  return {};
}

}  // namespace

// Writes the command for a LayerNormLayer into `record`. The layer normalises each pixel, each row
// or each image in half precision, by its mean and its variance. `beginNormAxis` tells which: -1,
// -2 or -3. Returns a message if this fails, for example because no tile fits into the DSP's
// memory.
Failure PlanLayerNorm(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const LayerNormLayer&>(job.layer);
  const Shape output = job.GetOutput();
  const Dims3 whole = GetDims3(output);

  LayerNormParams params;
  params.input = whole;
  params.batch = output[0];
  params.elemSize = 2;
  params.beginNormAxis = static_cast<int8_t>(layer.beginNormAxis);
  params.beginParamsAxis = static_cast<int8_t>(layer.beginParamsAxis);

  // The layer also multiplies by factors: one for each element of a pixel, of a row or of an image,
  // as `beginParamsAxis` tells.
  if (layer.beginParamsAxis < kImages || layer.beginParamsAxis > kPixels) {
    return fmt::format("Layer norm has invalid parameter, beginParamsAxis = {}. {}",
                       layer.beginParamsAxis, kNoLayerNormTiles);
  }
  uint64_t factorCount = whole.d;
  if (layer.beginParamsAxis <= kRows) factorCount *= whole.w;
  if (layer.beginParamsAxis <= kImages) factorCount *= whole.h;
  const uint64_t factorsSize = 2 * factorCount;  // bytes

  const uint64_t bankSize = job.memory.GetSmallerBank().size;
  if (Failure failure = PlanLayerNormTiles(layer, factorsSize, bankSize, params);
      !failure.empty()) {
    return failure;
  }
  SetOperation(record, OpType::LAYERNORM, params);
  return {};
}

}  // namespace quiren::vpu
