#include <cmath>
#include <optional>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// A ResizeLayer resizes an image, and a RoiAlignLayer regions of it.

namespace quiren::vpu {

using namespace qir;

namespace {

// If the result has another scale or zero point than the operand, writes into the record how the
// DSP converts the elements. Returns false if the factor for that can't be stored.
template <typename Params>
bool SetRequantisation(const Job& job, Params& params) {
  const Shape input = job.GetInput(), output = job.GetOutput();
  if (HasSameQuantization(input, output)) return true;
  const auto factor = QuantizeRescaling(input.GetScale(), output.GetScale());
  if (!factor) return false;
  params.doRequant = 1;
  params.outMultiplier = factor->multiplier;
  params.outShift = factor->shift;
  params.requantMin = 0;
  params.requantMax = 255;
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();

  // This field is `left_shift` in FirstResizeParams, but `leftShift` in NearestParams and
  // BilinearParams.
  if constexpr (requires { params.leftShift; }) {
    params.leftShift = kRescaleShift;
  } else {
    params.left_shift = kRescaleShift;
  }
  return true;
}

// Writes fields such as the extents of both images and the ratios between them into the record.
// `Params` is NearestParams or BilinearParams, which have these fields in common.
template <typename Params>
void SetResizing(const Job& job, Params& params) {
  const auto& layer = static_cast<const ResizeLayer&>(job.layer);
  params.input = GetDims4(job.GetInput());
  params.output = GetDims4(job.GetOutput());
  params.alignCorners = layer.alignCorners;
  params.halfPixelCenters = layer.halfPixelCenters;
  params.bankIdx = job.memory.GetSmallerBank().index;

  // Returns the distance between neighbouring pixels of the result, in pixels of the operand.
  const auto getScale = [&](uint32_t in, uint32_t out) {
    // With aligned corners, the first and the last pixels of both images lie on each other. For
    // example, 5 pixels become 3 with a distance of 4 / 2.
    if (layer.alignCorners && out > 1) {
      return static_cast<float>(in - 1) / static_cast<float>(out - 1);
    }
    return static_cast<float>(in) / static_cast<float>(out);
  };
  params.fscaleW = getScale(params.input.w, params.output.w);
  params.fscaleH = getScale(params.input.h, params.output.h);
}

// A tile of a resizing.
struct ResizeTile {
  Dims3 result;
  Dims3 operand;  // the part of the operand that the tile of the result needs
};

// Writes the extents and the number of the tiles into the record. Returns a message that begins
// with `name` if a number doesn't fit into its field.
template <typename Params>
Failure SetTiles(const ResizeTile& tile, const char* name, Params& params) {
  const auto& [out, in] = tile;
  const Dims4 output = params.output;
  const Dims3 counts = {static_cast<uint32_t>(DivideCeil(output.d, out.d)),
                        static_cast<uint32_t>(DivideCeil(output.w, out.w)),
                        static_cast<uint32_t>(DivideCeil(output.h, out.h))};
  CheckedNarrowing narrow;
  params.tileIn = in;
  params.tileOut = out;
  params.tileNo = counts;
  params.maxInTileSize = narrow(CountElements(in));
  params.maxOutTileSize = narrow(CountElements(out));
  params.totTiles = narrow(CountElements(counts));
  params.doubleBuf = params.totTiles > 1 || params.input.n > 1;
  return narrow.allFit ? Failure() : std::string(name) + ": TileSetup fails.";
}

// Which of two images limits the size of a tile: the operand of a resizing, or its result.
struct TileLimit {
  bool isOperand;
  uint64_t tileSize;  // how many bytes a tile of this image can have
};

// Returns how many bytes a tile of an image can have: those of the whole image, but at most half of
// `bankSize`.
uint64_t LimitTileSize(uint64_t imageSize, uint32_t bankSize) {
  const uint32_t half = bankSize / 2;
  return half < imageSize ? AlignDown(half) : imageSize;
}

// Returns whether the operand of a resizing fills a larger part of its memory bank than the result.
// The larger of both images lies in the larger bank, and the other one in the smaller bank.
bool DoesOperandFillMore(uint64_t operandSize, uint64_t resultSize, const LocalMemory& memory) {
  const float ratioOfImages = static_cast<float>(std::max(operandSize, resultSize)) /
                              static_cast<float>(std::min(operandSize, resultSize));
  const float ratioOfBanks = static_cast<float>(memory.GetLargerBank().size) /
                             static_cast<float>(memory.GetSmallerBank().size);

  // If, for example, one image is 3 times as large as the other, but its bank is only twice as
  // large, the larger image fills more of its bank. Return whether the larger image is the operand.
  if (ratioOfImages > ratioOfBanks) return operandSize > resultSize;

  // Otherwise, the smaller image fills more of its bank, or both images fill the same part. For
  // example, one image is twice as large as the other, but its bank is 3 times as large. Return
  // whether the smaller image is the operand. If both images have the same size, return true.
  return operandSize <= resultSize;
}

// Returns which image limits the size of the tiles, the operand or the result, and how large a tile
// of this image can be. This is for a resizing that takes the nearest pixels.
TileLimit FindTileLimit(const NearestParams& params, const LocalMemory& memory) {
  const auto getImageSize = [](const Dims4& dims) {
    return AlignBuffer(uint64_t{dims.d} * dims.w * dims.h);
  };
  const uint64_t operandSize = getImageSize(params.input);
  const uint64_t resultSize = getImageSize(params.output);

  // Operand and result lie in different memory banks. If the operand fills, for example, 80 % of
  // one bank, and the result 60 % of the other, the operand limits the size of the tiles. The
  // extents of its tiles are later divided by the scales, so the scales must not be 0.
  const bool canDivide = params.fscaleW != 0 && params.fscaleH != 0;
  if (canDivide && DoesOperandFillMore(operandSize, resultSize, memory)) {
    // The larger image lies in the larger bank.
    const bool isOperandLarger = operandSize > resultSize;
    const auto& bank = isOperandLarger ? memory.GetLargerBank() : memory.GetSmallerBank();
    return {/*isOperand=*/true, LimitTileSize(operandSize, bank.size)};
  }

  // In all other cases, the result limits the size of the tiles. A tile of the result can take up
  // to half of the smaller bank, even if the result lies in the larger bank.
  return {/*isOperand=*/false, LimitTileSize(resultSize, memory.GetSmallerBank().size)};
}

// Returns how many pixels of the result a tile has along an axis if it has `operandPixels` pixels
// of the operand. `scale` is the number of operand pixels for each pixel of the result. `extent` is
// the extent of the whole result along this axis.
uint32_t GetResultPixels(uint32_t operandPixels, float scale, uint32_t extent) {
  float count = operandPixels / scale;
  // When an image is enlarged, its pixels are repeated: ABCDE becomes AABBCCDDEE, for example. If
  // there are several tiles, one can begin with the second A. The 4 pixels A to D then give this
  // tile only 7 pixels of the result, not 8. So all tiles are limited to 7.
  if (count < extent) count = std::min(count, (operandPixels - 1) / scale + 1);
  return static_cast<uint32_t>(std::clamp<float>(count, 1, extent));
}

// Returns how many pixels of the operand the DSP needs along an axis for a tile with `resultPixels`
// pixels of the result. `scale` is the number of operand pixels for each pixel of the result.
// `extent` is the extent of the whole operand along this axis.
uint32_t GetOperandPixels(uint32_t resultPixels, float scale, uint32_t extent) {
  const float last = std::max(scale * resultPixels, std::ceil(scale * (resultPixels - 1)));
  return std::min(extent, static_cast<uint32_t>(last + 1));
}

// Returns the extents of a part of `image` that has the given number of channels and at most
// `maxPixels` pixels. The part has as many columns as possible, and then as many rows as possible.
Dims3 CutImage(const Dims4& image, uint32_t channels, uint64_t maxPixels) {
  const auto columns = static_cast<uint32_t>(std::min<uint64_t>(image.w, maxPixels));
  const auto rows = static_cast<uint32_t>(std::min<uint64_t>(image.h, maxPixels / columns));
  return {channels, columns, rows};
}

// Returns the tile of the result that the DSP computes from a tile of the operand.
Dims3 GetResultTile(const Dims3& operandTile, const NearestParams& params) {
  const Dims4 result = params.output;
  return {operandTile.d, GetResultPixels(operandTile.w, params.fscaleW, result.w),
          GetResultPixels(operandTile.h, params.fscaleH, result.h)};
}

// Returns the tile of the operand that the DSP needs for a tile of the result.
Dims3 GetOperandTile(const Dims3& resultTile, const NearestParams& params) {
  const Dims4 operand = params.input;
  return {resultTile.d, GetOperandPixels(resultTile.w, params.fscaleW, operand.w),
          GetOperandPixels(resultTile.h, params.fscaleH, operand.h)};
}

// Returns how many pixels of the operand the DSP reads along an axis for `resultPixels` pixels of
// the result. `scale` is the number of operand pixels for each pixel of the result. `extent` is the
// extent of the whole operand along this axis.
uint32_t GetInterpolatedPixels(uint32_t resultPixels, float scale, uint32_t extent) {
  constexpr uint32_t kMargin = 2;  // pixels that the DSP reads in addition to `covered`
  const auto covered = static_cast<uint32_t>(scale * resultPixels + 1);  // + 1 for a fraction
  return std::min(extent, covered + kMargin);
}

// Returns the part of the operand that RESZBILINRV2 needs for a tile of the result.
Dims3 GetOperandTile(const Dims3& resultTile, const BilinearParams& params) {
  const Dims4 operand = params.input;
  return {resultTile.d, GetInterpolatedPixels(resultTile.w, params.fscaleW, operand.w),
          GetInterpolatedPixels(resultTile.h, params.fscaleH, operand.h)};
}

constexpr uint32_t kChannelBlock = 64;

// Returns whether the DSP has memory for such tiles. It needs `buffers` buffers for tiles of the
// operand, and as many for tiles of the result. The larger buffers lie in the larger bank, and the
// smaller ones in the smaller bank.
bool DoesFit(const ResizeTile& tile, const LocalMemory& memory, uint32_t buffers = 2) {
  const auto [smaller, larger] = std::minmax(
      {AlignBuffer(CountElements(tile.operand)), AlignBuffer(CountElements(tile.result))});
  return buffers * smaller <= memory.GetSmallerBank().size &&
         buffers * larger <= memory.GetLargerBank().size;
}

// Returns the largest tile with the given number of channels: whole rows of the result or, if not
// even one row fits, a part of a row. Returns std::nullopt if not even a single pixel fits.
template <typename Params>
std::optional<ResizeTile> FindTileWithChannels(const Params& params, const LocalMemory& memory,
                                               uint32_t channels) {
  const auto makeTile = [&](uint32_t w, uint32_t h) {
    const Dims3 result = {channels, w, h};
    return ResizeTile{.result = result, .operand = GetOperandTile(result, params)};
  };
  const ResizeTile pixel = makeTile(1, 1);
  if (!DoesFit(pixel, memory)) return std::nullopt;

  const Dims4 output = params.output;
  for (uint32_t h = output.h; h > 1; --h) {
    const ResizeTile rows = makeTile(output.w, h);
    if (DoesFit(rows, memory)) return rows;
  }
  for (uint32_t w = output.w; w > 1; --w) {
    const ResizeTile partOfRow = makeTile(w, 1);
    if (DoesFit(partOfRow, memory)) return partOfRow;
  }
  return pixel;
}

// Returns a tile for RESZNEARV2 or RESZBILINRV2, or std::nullopt if not even the smallest one fits
// into the DSP's memory. Prefers tiles with many channels, then with many rows, then with many
// columns.
template <typename Params>
std::optional<ResizeTile> FindTile(const Params& params, const LocalMemory& memory) {
  // First tries all channels, and then fewer by 64 at a time.
  const uint32_t allChannels = Dims4(params.output).d;
  for (int64_t channels = allChannels; channels >= 1; channels -= kChannelBlock) {
    const auto tile = FindTileWithChannels(params, memory, static_cast<uint32_t>(channels));
    if (tile) return tile;
  }
  // If none of these tiles fits, tries every number of channels up to 64, the largest number first.
  for (uint32_t channels = std::min(allChannels, kChannelBlock); channels >= 1; --channels) {
    const auto tile = FindTileWithChannels(params, memory, channels);
    if (tile) return tile;
  }
  return std::nullopt;
}

// Returns the largest tile that the limit allows. It has as many channels as fit, and then as many
// pixels.
ResizeTile CutNearestTile(const NearestParams& params, const TileLimit& limit) {
  const Dims4 operand = params.input, result = params.output;
  const auto channels = static_cast<uint32_t>(std::min<uint64_t>(operand.d, limit.tileSize));
  const uint64_t maxPixels = limit.tileSize / channels;

  // If the operand limits the tiles, cut the operand, and compute the tile of the result from the
  // tile of the operand. If the result limits the tiles, do it the other way round.
  if (limit.isOperand) {
    const Dims3 operandTile = CutImage(operand, channels, maxPixels);
    return {.result = GetResultTile(operandTile, params), .operand = operandTile};
  }
  const Dims3 resultTile = CutImage(result, channels, maxPixels);
  return {.result = resultTile, .operand = GetOperandTile(resultTile, params)};
}

// Writes a command into `record` that resizes an image. Each pixel of the result comes from the
// nearest pixel of the operand. Returns a message if this fails, for example because a factor can't
// be stored.
Failure PlanNearest(const Job& job, CommandRecord& record) {
  constexpr char kName[] = "ResizeNearest";
  NearestParams params;
  SetResizing(job, params);
  if (!SetRequantisation(job, params)) {
    return "ResizeNearest: QuantizeMultiplierSmallerThanOne on output's multiplier fails.";
  }

  // Find out which image limits the size of the tiles: the operand or the result.
  const TileLimit limit = FindTileLimit(params, job.memory);
  if (limit.tileSize == 0) return "ResizeNearest: TileSetup fails.";
  const ResizeTile tile = CutNearestTile(params, limit);
  if (Failure failure = SetTiles(tile, kName, params); !failure.empty()) return failure;

  // The tiles of the other image can be too large for the DSP's memory, for example if the image
  // gets narrower and higher. Then take smaller ones.
  const uint32_t buffers = params.doubleBuf ? 2 : 1;
  if (!DoesFit(tile, job.memory, buffers)) {
    const auto smallerTile = FindTile(params, job.memory);
    if (!smallerTile) return "ResizeNearest: TileSetup fails.";
    if (Failure failure = SetTiles(*smallerTile, kName, params); !failure.empty()) return failure;
  }
  SetOperation(record, OpType::RESZNEARV2, params);
  return {};
}

// Writes the command for a bilinear resizing with tiles of whole rows into `record`. The DSP's
// operation for this can't have aligned corners or half-pixel centres. PlanBilinearV2() is for all
// other cases.
Failure PlanBilinear(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput(), output = job.GetOutput();
  FirstResizeParams params;
  params.inputN = input[0];
  params.inputH = input[1];
  params.inputW = input[2];
  params.inputC = input[3];
  params.outputH = output[1];
  params.outputW = output[2];
  if (!SetRequantisation(job, params)) {
    return "ResizeBilinear kernelSetup: failed output parameter initialization";
  }

  if (!PlanTiles(params, job.memory.GetSmallerBank().size))
    return "ResizeBilinear: TileSetup fails.";
  SetOperation(record, OpType::RESZBILINR, params);
  return {};
}

// Writes the command for a bilinear resizing into `record`, with the DSP's operation that supports
// aligned corners and half-pixel centres. Returns a message if this fails, for example because no
// tile fits into the DSP's memory.
Failure PlanBilinearV2(const Job& job, CommandRecord& record) {
  BilinearParams params;
  SetResizing(job, params);
  params.scalePrecision = 12;  // bits behind the point
  const DataType type = BaseType(job.GetOutput().type);
  if (type != DataType::UInt8 && type != DataType::Int8) {
    return "ResizeBilinearV2: Unsupported data type.";
  }
  params.dataType = type == DataType::UInt8 ? kDataUInt8 : kDataInt8;
  if (!SetRequantisation(job, params)) {
    return "ResizeBilinearV2: QuantizeMultiplierSmallerThanOne on output's multiplier fails";
  }

  const auto tile = FindTile(params, job.memory);
  if (!tile) return "No allow tiling for resizeBilinear";
  if (Failure failure = SetTiles(*tile, "ResizeBilinearV2", params); !failure.empty()) {
    return failure;
  }
  SetOperation(record, OpType::RESZBILINRV2, params);
  return {};
}

// Writes into the record how the DSP computes a RoiAlignLayer for 8-bit images, with fixed-point
// numbers. Returns a message if a factor can't be stored.
Failure SetFixedPointFields(const RoiAlignLayer& layer, const Shape& input, const Shape& output,
                            RoiAlignParams& params) {
  params.zeroPointIn = input.GetZeroPoint();
  params.zeroPointOut = output.GetZeroPoint();

  // 1 / extent, with 31 bits behind the point. For an extent of 1, it is a little less.
  const auto getReciprocal = [](uint32_t extent) {
    return static_cast<uint32_t>(std::min(std::round(0x1p31 / extent), 0x1p31 - 1));
  };
  params.oneByPooledWidthScale = getReciprocal(output[2]);
  params.oneByPooledHeightScale = getReciprocal(output[1]);

  // Interpolated elements have 8 bits behind the point.
  const auto factor = QuantizeMultiplier(double{input.GetScale()} / 256 / output.GetScale());
  if (!factor) return "RoiAlignV2: failed quantize multiplier for (input / output)";
  params.multiplierScale = factor->multiplier;
  params.multiplierShift = factor->shift;

  // The factors that convert positions in the original image to positions in the operand.
  const auto width = QuantizeMultiplier(1 / double{layer.widthRatio});
  if (!width) return "RoiAlignV2: failed quantize multiplier for (1 / widthStride)";
  params.widthScale = width->multiplier;
  params.widthScaleShift = width->shift;
  const auto height = QuantizeMultiplier(1 / double{layer.heightRatio});
  if (!height) return "RoiAlignV2: failed quantize multiplier for (1 / heightStride)";
  params.heightScale = height->multiplier;
  params.heightScaleShift = height->shift;
  return {};
}

}  // namespace

// Writes the command for a ResizeLayer into `record`. The DSP has one operation that takes the
// nearest pixel, RESZNEARV2, and two that interpolate: RESZBILINR and RESZBILINRV2. Returns a
// message if the chosen one can't compute the layer. `record.opType` then names it for the log.
Failure PlanResize(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const ResizeLayer&>(job.layer);
  if (layer.mode == ResizeMode::kNearest) {
    record.opType = OpType::RESZNEARV2;
    return PlanNearest(job, record);
  }

  // RESZBILINR is used under two conditions. The layer has neither aligned corners nor half-pixel
  // centres. And the smaller bank has room for a row of the result and two rows of the operand,
  // with up to 64 channels. Otherwise, RESZBILINRV2 is used.
  const uint64_t channels = std::min(job.GetInput()[3], kChannelBlock);
  const uint64_t inputWidth = job.GetInput()[2], outputWidth = job.GetOutput()[2];
  const uint64_t rowsSize =
      AlignBuffer(channels * outputWidth) + AlignBuffer(2 * channels * inputWidth);
  const bool doRowsFit = rowsSize <= job.memory.GetSmallerBank().size;
  if (layer.alignCorners || layer.halfPixelCenters || !doRowsFit) {
    record.opType = OpType::RESZBILINRV2;
    return PlanBilinearV2(job, record);
  }
  record.opType = OpType::RESZBILINR;
  return PlanBilinear(job, record);
}

// Writes the command for a RoiAlignLayer into `record`. The layer interpolates a feature map of
// fixed size from each box of an image. Returns a message if this fails, for example because no
// tile fits into the DSP's memory.
Failure PlanRoiAlign(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kImage, kBoxes, kImageOfBox };
  const auto& layer = static_cast<const RoiAlignLayer&>(job.layer);
  const Shape input = job.GetInput(kImage), output = job.GetOutput();

  // std::isnormal is false for infinity, NaN, 0, and numbers so small that 1 / ratio can overflow.
  const auto isPossibleRatio = [](float ratio) { return ratio > 0 && std::isnormal(ratio); };
  if (!isPossibleRatio(layer.widthRatio) || !isPossibleRatio(layer.heightRatio)) {
    return "RoiAlignV2: ratios of pictures and maps have to be normal numbers above 0";
  }

  RoiAlignParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.output = Dims4{output[3], output[2], output[1], layer.GetInput(kImageOfBox)->shape[0]};
  params.widthStride = layer.widthRatio;
  params.heightStride = layer.heightRatio;
  params.sampling_ratioX = layer.samplingWidth;
  params.sampling_ratioY = layer.samplingHeight;
  params.dataType = input.type == DataType::UInt8Asymmetric ? kDataUInt8 : kDataOther;
  params.elemSize = GetDataTypeSize(input.type);
  params.bankInd = job.memory.GetSmallerBank().index;

  if (input.IsQuantized()) {
    if (Failure failure = SetFixedPointFields(layer, input, output, params); !failure.empty()) {
      return failure;
    }
  }
  if (!PlanTiles(params, job.memory)) return "RoiAlignV2: TileSetup fails.";
  SetOperation(record, OpType::ROIALIGNV2, params);
  return {};
}

}  // namespace quiren::vpu
