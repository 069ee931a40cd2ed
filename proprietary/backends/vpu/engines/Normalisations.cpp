#include <fmt/format.h>

#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that normalise groups of elements. An L2NormLayer divides each element by the square root
// of the sum of all squares in its group. An InstanceNormLayer and a LayerNormLayer use the mean
// and the variance of the group.

namespace quiren::vpu {

using namespace qir;

namespace {

// Returns whether tiles of these extents cut `image` along the axis that an L2NormLayer normalises.
// `axis` counts from 0 (the batch) to 3 (the channels), or from -4 to -1 for the same axes.
bool IsAxisCut(int32_t axis, const Dims3& tile, const Dims3& image) {
  switch (axis) {
    case 0:
    case -4:
      return true;  // the batch: a tile is a part of a single image
    case 1:
    case -3:
      return tile.h != image.h;
    case 2:
    case -2:
      return tile.w != image.w;
    default:
      return false;  // the channels: a tile always has all of them
  }
}

// Cuts the operand of an L2NormLayer into tiles that fit into the memory bank of `bankSize` bytes,
// and writes these into the record. Returns false if that would cut the axis that is normalised, or
// if no tile fits.
bool PlanL2NormTiles(uint32_t bankSize, L2NormParams& params) {
  // Use a single tile if there is only one image, and if it fits into the bank.
  const Dims3 image = params.input;
  const uint64_t imageSize = AlignBuffer(CountElements(image));
  if (params.batch == 1 && imageSize <= bankSize) {
    params.tile = image;
    params.memTileSize = static_cast<uint32_t>(imageSize);
    return true;
  }

  // Otherwise, the bank has two buffers, for a tile each. Such a tile has as many rows as fit, or a
  // part of a row, but always all channels.
  const uint64_t bufferSize = GetMaxSizeOfTwoBuffers(bankSize);
  const uint64_t pixelSize = image.d, rowSize = pixelSize * image.w;
  const Dims3 tile = LimitTile(image, /*maxRows=*/bufferSize / rowSize,
                               /*maxColumns=*/bufferSize / pixelSize, /*maxChannels=*/image.d);
  const uint64_t sizeOfBoth = 2 * AlignBuffer(CountElements(tile));
  if (sizeOfBoth > bankSize) return false;

  // The DSP normalises each tile by itself, so it needs the whole axis in one tile.
  if (IsAxisCut(params.axis, tile, image)) return false;
  params.tile = tile;
  params.memTileSize = static_cast<uint32_t>(sizeOfBoth);
  return true;
}

}  // namespace

// Writes the command for an L2NormLayer into `record`. The layer divides all elements along an axis
// by the square root of the sum of their squares. Returns a message if this fails, for example
// because the tiles would cut this axis.
Failure PlanL2Norm(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kAxes };
  constexpr char kNoTiles[] = "L2Norm: TileSetup fails.";
  const Shape input = job.GetInput();
  const int32_t rank = job.layer.GetInput(kInput)->shape.GetRank();
  const auto axes = GetConstantValues<int32_t>(job.layer.GetInput(kAxes));
  if (axes.size() != 1 || axes[0] < -rank || axes[0] >= rank || rank > 4) return kNoTiles;

  L2NormParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.zeroPtInput = input.GetZeroPoint();

  // For the DSP, the operand always has four axes: the missing ones are added in front. So axis 0
  // of a matrix becomes axis 2. A negative axis counts from the end, and stays the same.
  const int32_t axis = axes[0], addedAxes = 4 - rank;
  params.axis = static_cast<int8_t>(axis < 0 ? axis : axis + addedAxes);

  const auto& bank = job.memory.GetSmallerBank();
  params.bankInd = bank.index;
  if (!PlanL2NormTiles(bank.size, params)) return kNoTiles;
  SetOperation(record, OpType::L2NORM, params);
  return {};
}

namespace {

// Cuts the operand of an InstanceNormLayer into tiles that fit into `available` bytes, and returns
// their extents. One of them is 0 if nothing fits.
Dims3 CutInstanceNorm(const Dims3& whole, uint64_t available) {
  constexpr uint32_t kChannelStep = 32;
  constexpr uint64_t kElementBytes = 2;  // half precision

  // A tile has all pixels of as many channels as fit. From 32 channels on, it has a multiple of 32.
  const uint64_t channelBytes = kElementBytes * whole.w * whole.h;
  const auto channels =
      static_cast<uint32_t>(std::min<uint64_t>(whole.d, available / channelBytes));
  if (channels >= kChannelStep) return {channels / kChannelStep * kChannelStep, whole.w, whole.h};
  if (channels >= 1) return {channels, whole.w, whole.h};

  // Not even one channel fits with all its pixels. So a tile has only some rows, as many as fit, or
  // a part of a row. Such a tile has 32 channels, or a single one if the image has fewer than 32.
  const uint32_t tileChannels = whole.d >= kChannelStep ? kChannelStep : 1;
  const uint64_t pixelBytes = kElementBytes * tileChannels, rowBytes = pixelBytes * whole.w;
  if (rowBytes <= available) {
    return {tileChannels, whole.w, static_cast<uint32_t>(available / rowBytes)};
  }
  return {tileChannels, static_cast<uint32_t>(available / pixelBytes), 1};
}

// Cuts the operand of an InstanceNormLayer into tiles for a memory bank of `bankSize` bytes, and
// writes these into the record. Returns false if no tile fits.
bool PlanInstanceNormTiles(uint64_t bankSize, InstanceNormParams& params) {
  // Beside its tiles, the bank has two buffers with a byte for each channel.
  const Dims3 image = params.input;
  const uint64_t channelBuffersSize = 2 * AlignBuffer(image.d);

  // A small image is a single tile. This test counts one byte for each element, although half
  // precision takes two.
  Dims3 tile = image;
  const bool isSmall = AlignBuffer(CountElements(image)) + channelBuffersSize < bankSize;
  if (!isSmall) {
    // Otherwise, cut the image. Keep memory free for the buffers with a byte for each channel, and
    // for rounding up the sizes of all three buffers.
    const uint64_t reserve = 2 * uint64_t{image.d} + 3 * kAlignmentReserve;
    tile = CutInstanceNorm(image, SubtractOrZero(bankSize, reserve));
    params.doubleBuf = 1;
  }

  // If a tile has only some pixels of its channels, the DSP adds up the sums of several tiles.
  params.partialSum = tile.w != image.w || tile.h != image.h;
  params.tile = tile;
  params.tileSize = static_cast<uint32_t>(CountElements(tile));  // in elements, not in bytes
  return CountElements(tile) != 0;  // CutInstanceNorm() returns an empty tile if none fits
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

// Which elements a LayerNormLayer normalises together: those of a pixel, of a row or of an image.
// These are the values of `beginNormAxis` that the DSP supports. The DSP supports the same values
// for `beginParamsAxis`, which tells whether there is a factor for each element of a pixel, of a
// row or of an image.
enum LayerNormAxis : int32_t { kPixels = -1, kRows = -2, kImages = -3 };

constexpr uint64_t kFloat16Size = 2;  // bytes

// Returns how many factors a LayerNormLayer has, or std::nullopt if `beginParamsAxis` isn't one of
// the values above.
std::optional<uint64_t> CountFactors(const Dims3& image, int32_t beginParamsAxis) {
  switch (beginParamsAxis) {
    case kPixels:
      return image.d;
    case kRows:
      return uint64_t{image.d} * image.w;
    case kImages:
      return CountElements(image);
    default:
      return std::nullopt;
  }
}

// Cuts an image that is too large for a single tile, for a LayerNormLayer that normalises each row
// or each pixel by itself. Returns the extents of the tiles, or std::nullopt if none fits into
// `available` bytes.
std::optional<Dims3> CutLayerNorm(const Dims3& image, int32_t beginNormAxis, uint64_t available) {
  const uint64_t pixelSize = kFloat16Size * image.d, rowSize = pixelSize * image.w;

  // A tile has as many rows as fit.
  if (rowSize <= available) {
    const uint64_t rows = std::min<uint64_t>(image.h, available / rowSize);
    return Dims3{image.d, image.w, static_cast<uint32_t>(rows)};
  }

  // If not even one row fits, a tile is a part of a row. But a row that is normalised as a whole
  // can't be cut.
  if (beginNormAxis == kPixels && pixelSize <= available) {
    return Dims3{image.d, static_cast<uint32_t>(available / pixelSize), 1};
  }
  return std::nullopt;
}

// Cuts the operand of a LayerNormLayer into tiles, and writes these into the record. The DSP keeps
// the layer's factors, which take `factorsSize` bytes, beside its tiles in the memory bank of
// `bankSize` bytes. Returns a message if no tile fits.
Failure PlanLayerNormTiles(const LayerNormLayer& layer, uint64_t factorsSize, uint64_t bankSize,
                           LayerNormParams& params) {
  Dims3 tile = params.input;
  const uint64_t imageSize = kFloat16Size * CountElements(tile);
  const bool isOneTile = AlignBuffer(imageSize) + AlignBuffer(factorsSize) < bankSize;
  if (!isOneTile) {
    // The DSP needs all elements that are normalised together in one tile, so it can only cut an
    // image whose rows or pixels are normalised by themselves.
    if (layer.beginNormAxis != kRows && layer.beginNormAxis != kPixels) {
      return fmt::format("Input size too large! Currently VPU does NOT support partial sum. {}",
                         kNoLayerNormTiles);
    }

    // The size of a tile isn't known yet, so keep a reserve for the alignment of three buffers.
    const uint64_t available = SubtractOrZero(bankSize, factorsSize + 3 * kAlignmentReserve);
    const auto part = CutLayerNorm(params.input, layer.beginNormAxis, available);
    if (!part) return kNoLayerNormTiles;
    tile = *part;
    params.doubleBuf = 1;
  }
  params.tile = tile;
  params.tileSize = static_cast<uint32_t>(kFloat16Size * CountElements(tile));
  return {};
}

}  // namespace

// Writes the command for a LayerNormLayer into `record`. The layer normalises each pixel, row or
// image by itself, as `beginNormAxis` tells. Then it multiplies each element by a factor and adds a
// summand. `beginParamsAxis` tells whether all pixels, all rows or all images use the same list of
// factors and summands. Returns a message if this fails, for example because no tile fits into the
// DSP's memory.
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

  // The factors need memory beside the tiles.
  const auto factorCount = CountFactors(whole, layer.beginParamsAxis);
  if (!factorCount) {
    return fmt::format("Layer norm has invalid parameter, beginParamsAxis = {}. {}",
                       layer.beginParamsAxis, kNoLayerNormTiles);
  }
  const uint64_t factorsSize = kFloat16Size * *factorCount;
  const uint64_t bankSize = job.memory.GetSmallerBank().size;
  if (Failure failure = PlanLayerNormTiles(layer, factorsSize, bankSize, params);
      !failure.empty()) {
    return failure;
  }
  SetOperation(record, OpType::LAYERNORM, params);
  return {};
}

}  // namespace quiren::vpu
