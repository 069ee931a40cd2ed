#include <fmt/format.h>

#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that normalise groups of elements: an L2NormLayer by the length of each group as a vector,
// the others by its mean and variance.

namespace quiren::vpu {

using namespace qir;

namespace {

// The axes of an L2NormLayer's operand.
enum Axis : int32_t { kN, kH, kW, kC };

// Cuts the operand of an L2NormLayer into tiles, and writes these into the record. `axis` is the
// axis along which the layer normalises. Returns false if no tile fits into the bank.
bool PlanL2NormTiles(uint32_t bankSize, int32_t axis, L2NormParams& params) {
  const Dims3 image = params.input;
  const uint64_t wholeSize = AlignBuffer(CountElements(image));
  if (params.batch == 1 && wholeSize <= bankSize) {
    params.tile = image;
    params.memTileSize = static_cast<uint32_t>(wholeSize);
    return true;
  }

  // Cuts rows and columns, so that two tiles fit into the bank.
  constexpr uint32_t kChannels = 1;  // as a set of axes, in which bit 0 stands for the channels
  const uint64_t available = SubtractOrZero(bankSize, 2 * kAlignmentReserve) / 2;
  const Dims4 tile =
      CutTile({image.d, image.w, image.h, /*n=*/1}, /*keptAxes=*/kChannels, available);
  const uint64_t size = 2 * AlignBuffer(CountElements(tile));
  if (size > bankSize) return false;

  // The DSP normalises each tile by itself, so a tile needs the whole axis. The batch counts as
  // cut, since a tile is a part of a single image.
  if (axis == kN) return false;
  if (axis == kH && tile.h != image.h) return false;
  if (axis == kW && tile.w != image.w) return false;
  params.tile = {tile.d, tile.w, tile.h};
  params.memTileSize = static_cast<uint32_t>(size);
  return true;
}

}  // namespace

// Writes the command for an L2NormLayer into `record`. The layer divides all elements along an axis
// by the square root of the sum of their squares. Returns a message if the layer names no single
// axis, or if the DSP can't have the whole axis in a tile.
Failure PlanL2Norm(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kAxes };
  constexpr char kNoTiles[] = "L2Norm: TileSetup fails.";
  const Shape input = job.GetInput();
  const auto axes = GetConstantValues<int32_t>(job.layer.GetInput(kAxes));
  const int32_t rank = job.layer.GetInput(0)->shape.GetRank();
  if (axes.size() != 1 || axes[0] < -rank || axes[0] >= rank || rank > 4) return kNoTiles;

  // The layer counts the axes of its own operand, which can have fewer than four. The first ones
  // are missing then: axis 0 of a matrix, for example, is axis 2 of N, H, W, C. Negative axes count
  // from the end, where none is missing: -1 always stands for the channels.
  const int32_t missingAxes = 4 - rank;
  const int32_t recordAxis = axes[0] < 0 ? axes[0] : axes[0] + missingAxes;

  L2NormParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.zeroPtInput = input.GetZeroPoint();
  params.axis = static_cast<int8_t>(recordAxis);  // the DSP takes negative axes, too
  const auto& bank = job.memory.GetSmallerBank();
  params.bankInd = bank.index;
  const int32_t axis = recordAxis < 0 ? recordAxis + 4 : recordAxis;
  if (!PlanL2NormTiles(bank.size, axis, params)) return kNoTiles;
  SetOperation(record, OpType::L2NORM, params);
  return {};
}

namespace {

// Cuts the operand of an InstanceNormLayer into tiles that fit into `available` bytes, and returns
// their extents. One of them is 0 if nothing fits.
Dims3 CutInstanceNorm(const Dims3& whole, uint64_t available) {
  constexpr uint32_t kLanes = 32;        // larger tiles have a multiple of so many channels
  constexpr uint64_t kElementBytes = 2;  // half precision

  // A tile has all rows and columns of as many channels as fit.
  const uint64_t channelBytes = kElementBytes * whole.w * whole.h;
  const auto channels =
      static_cast<uint32_t>(std::min<uint64_t>(whole.d, available / channelBytes));
  if (channels >= kLanes) return {channels / kLanes * kLanes, whole.w, whole.h};
  if (channels >= 1) return {channels, whole.w, whole.h};

  // If not even a single channel fits, a tile has some rows or, if not even one row fits, some
  // columns of a row.
  const uint32_t channelsOfPart = whole.d >= kLanes ? kLanes : 1;
  const uint64_t columnBytes = kElementBytes * channelsOfPart, rowBytes = columnBytes * whole.w;
  if (rowBytes <= available) {
    return {channelsOfPart, whole.w, static_cast<uint32_t>(available / rowBytes)};
  }
  return {channelsOfPart, static_cast<uint32_t>(available / columnBytes), 1};
}

// Cuts the operand of an InstanceNormLayer into tiles, and writes these into the record. `bankSize`
// is the memory for them, in bytes. Returns false if no tile fits.
bool PlanInstanceNormTiles(uint64_t bankSize, InstanceNormParams& params) {
  const Dims3 whole = params.input;

  // The whole image is one tile if it passes this test. The test counts only one byte for each
  // element, although elements in half precision have two. It also counts two buffers with a byte
  // for each channel.
  Dims3 tile = whole;
  const bool isOneTile = 2 * AlignBuffer(whole.d) + AlignBuffer(CountElements(whole)) < bankSize;
  if (!isOneTile) {
    // Both buffers for the channels, and a reserve for the alignment of three buffers, aren't
    // available for tiles.
    const uint64_t reserve = 2 * uint64_t{whole.d} + 3 * kAlignmentReserve;
    tile = CutInstanceNorm(whole, SubtractOrZero(bankSize, reserve));
    params.doubleBuf = 1;
  }

  // If a tile has only a part of its channels' pixels, the DSP adds up the sums of several tiles.
  params.partialSum = tile.w != whole.w || tile.h != whole.h;
  params.tile = tile;
  params.tileSize = static_cast<uint32_t>(CountElements(tile));  // in elements
  return CountElements(tile) != 0;
}

}  // namespace

// Writes the command for an InstanceNormLayer into `record`. The layer normalises each channel of
// an image by its mean and its variance, in half precision. Returns a message if no tile fits into
// the DSP's memory.
Failure PlanInstanceNorm(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const InstanceNormLayer&>(job.layer);
  const Shape output = job.GetOutput();

  InstanceNormParams params;
  params.input = GetDims3(output);  // the operand has the same extents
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

constexpr uint64_t kFloat16Size = 2;  // bytes

// Returns how many factors a LayerNormLayer has: one for each element of a pixel, of a row or of an
// image.
uint64_t CountFactors(const Dims3& image, int32_t beginParamsAxis) {
  const uint64_t elementsOfPixel = image.d;
  const uint64_t elementsOfRow = elementsOfPixel * image.w;
  if (beginParamsAxis == kPixels) return elementsOfPixel;
  if (beginParamsAxis == kRows) return elementsOfRow;
  return elementsOfRow * image.h;
}

// Cuts the operand of a LayerNormLayer into tiles, and writes these into the record. The DSP keeps
// the layer's factors, which take `factorsSize` bytes, beside its tiles in the memory bank of
// `bankSize` bytes. Returns a message if no tile fits.
Failure PlanLayerNormTiles(const LayerNormLayer& layer, uint64_t factorsSize, uint64_t bankSize,
                           LayerNormParams& params) {
  const Dims3 image = params.input;
  const uint64_t pixelSize = kFloat16Size * image.d, rowSize = pixelSize * image.w;
  const uint64_t imageSize = rowSize * image.h;

  Dims3 tile = image;
  const bool isOneTile = AlignBuffer(imageSize) + AlignBuffer(factorsSize) < bankSize;
  if (!isOneTile) {
    // The image has to be cut. But the DSP needs all elements that are normalised together in one
    // tile. So the layer must normalise each row or each pixel by itself.
    params.doubleBuf = 1;
    if (layer.beginNormAxis != kRows && layer.beginNormAxis != kPixels) {
      return fmt::format("Input size too large! Currently VPU does NOT support partial sum. {}",
                         kNoLayerNormTiles);
    }

    // A tile has as many rows as fit. If not even one fits, a row can be cut, too, but only between
    // pixels that are normalised by themselves.
    const uint64_t available = SubtractOrZero(bankSize, factorsSize + 3 * kAlignmentReserve);
    if (rowSize <= available) {
      tile.h = std::min<uint64_t>(image.h, available / rowSize);
    } else if (layer.beginNormAxis == kPixels && pixelSize <= available) {
      tile.h = 1;
      tile.w = available / pixelSize;
    } else {
      return kNoLayerNormTiles;
    }
  }
  params.tile = tile;
  params.tileSize = static_cast<uint32_t>(kFloat16Size * CountElements(tile));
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

  // The layer also multiplies the elements by factors, which need memory beside the tiles.
  if (layer.beginParamsAxis < kImages || layer.beginParamsAxis > kPixels) {
    return fmt::format("Layer norm has invalid parameter, beginParamsAxis = {}. {}",
                       layer.beginParamsAxis, kNoLayerNormTiles);
  }
  const uint64_t factorsSize = kFloat16Size * CountFactors(whole, layer.beginParamsAxis);

  const uint64_t bankSize = job.memory.GetSmallerBank().size;
  if (Failure failure = PlanLayerNormTiles(layer, factorsSize, bankSize, params);
      !failure.empty()) {
    return failure;
  }
  SetOperation(record, OpType::LAYERNORM, params);
  return {};
}

}  // namespace quiren::vpu
