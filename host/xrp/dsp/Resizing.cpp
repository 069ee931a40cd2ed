// Operations of the simulated vision DSP that resize images, or parts of them.

#include <vector>

#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Operations.h"
#include "host/xrp/dsp/Tiles.h"

namespace quiren::host::xrp {
namespace {

// Resizes `x` to the extents of `y`, and converts it to another scale and zero point if the record
// says so.
template <class Params>
void Resize(Op op, const Params& params, Tensor x, Tensor y, kernels::Attributes attributes) {
  if (params.doRequant) {
    Require(params.requantMin <= params.requantMax, "its bounds leave nothing");
    x.scale = static_cast<float>(GetRequantisingFactor(params.outMultiplier, params.outShift));
    x.zeroPoint = params.zeroPtInput;
    y.zeroPoint = params.zeroPtOutput;
    attributes.low = static_cast<float>(params.requantMin - params.zeroPtOutput);
    attributes.high = static_cast<float>(params.requantMax - params.zeroPtOutput);
  }
  Compute({op, attributes}, {&x}, y);
}

// Resizes images with the kernel `op`, which interpolates linearly or takes the nearest pixel. The
// record's scales tell how many pixels of the input one pixel of the result covers.
template <class Params>
void ResizeByScales(Op op, const Params& params, const Call& call) {
  Require(params.dataType == kDataUInt8 || params.dataType == kDataInt8,
          "there are no such elements");
  // Scales must be above 0, except along an axis where the input has only one pixel: there, the
  // scale can be 0 if corners are aligned.
  const bool hasScaleW = params.fscaleW > 0 || params.input.w == 1;
  const bool hasScaleH = params.fscaleH > 0 || params.input.h == 1;
  Require(hasScaleW && hasScaleH, "it has no scales");

  const Type type = params.dataType == kDataUInt8 ? Type::kUInt8 : Type::kInt8;
  const kernels::Sampling sampling = {.alignCorners = params.alignCorners != 0,
                                      .halfPixelCenters = params.halfPixelCenters != 0,
                                      .widthRatio = params.fscaleW,
                                      .heightRatio = params.fscaleH};
  Resize(op, params, GetInput(call, 0, params.input, type), GetOutput(call, 0, params.output, type),
         {.sampling = sampling});
}

}  // namespace

void ResizeFirst(const vpu::FirstResizeParams& params, const Call& call) {
  Resize(Op::kResizeBilinear, params,
         GetInput(call, 0, {params.inputC, params.inputW, params.inputH, params.inputN}),
         GetOutput(call, 0, {params.inputC, params.outputW, params.outputH, params.inputN}), {});
}

void ResizeBilinear(const vpu::BilinearParams& params, const Call& call) {
  ResizeByScales(Op::kResizeBilinear, params, call);
}

void ResizeNearest(const vpu::NearestParams& params, const Call& call) {
  ResizeByScales(Op::kResizeNearest, params, call);
}

namespace {

// Returns the left, top, right and bottom edge of each box. Their unit can be a fraction of a pixel
// of the image: see GetRoiAlignAttributes. The edges are stored in half precision, or as integers
// that count eighths of this unit.
std::vector<float> ReadCorners(const Call& call, size_t slot, uint32_t boxes, bool areIntegers) {
  const uint64_t count = Count(boxes, 4u);
  const uint16_t* stored = call.GetInput<uint16_t>(slot, count);
  std::vector<float> corners(count);
  for (size_t i = 0; i < count; ++i) {
    corners[i] = areIntegers ? static_cast<float>(stored[i]) / 8 : Float16::ToFloat(stored[i]);
  }
  return corners;
}

// Returns the input that tells for each box on which image it lies. Throws a Failure if a box lies
// on none of the `images` images.
Tensor GetImageNumbers(const Call& call, size_t slot, uint32_t boxes, int32_t images) {
  const Tensor numbers = GetInput(call, slot, {.d = 1, .w = 1, .h = 1, .n = boxes}, Type::kInt32);
  for (uint32_t i = 0; i < boxes; ++i) {
    const int32_t image = numbers.As<int32_t>()[i];
    Require(image >= 0 && image < images, "a box belongs to no picture");
  }
  return numbers;
}

// Returns the type of the images and of the result, Float16 or UInt8. Throws a Failure if the
// record has another one.
Type GetImageType(const vpu::RoiAlignParams& params) {
  if (params.elemSize == 2) return Type::kFloat16;
  Require(params.elemSize == 1 && params.dataType == kDataUInt8, "there are no such elements");
  return Type::kUInt8;
}

// Sets the scales and zero points of 8-bit images and of the result. The record doesn't hold the
// two scales, but only their quotient, images / result, divided by 256. The kernel needs no more
// than the quotient, so this function uses it as images.scale, and leaves result.scale at 1.
void SetQuantisation(const vpu::RoiAlignParams& params, Tensor& images, Tensor& result) {
  const double quotient = FactorFromLeftShift(params.multiplierScale, params.multiplierShift) * 256;
  images.scale = static_cast<float>(quotient);
  images.zeroPoint = params.zeroPointIn;
  result.zeroPoint = params.zeroPointOut;
}

// Returns the parameters with which the kernel kRoiAlign resizes boxes.
kernels::Attributes GetRoiAlignAttributes(const vpu::RoiAlignParams& params) {
  kernels::Attributes attributes;
  // Each pixel of the result is the mean of a grid of samples. These are the extents of the grid,
  // or 0 to take about one sample for each pixel of the image.
  attributes.window = {.width = params.sampling_ratioX, .height = params.sampling_ratioY};
  // The pixels in which boxes are measured can be smaller than those of the images. For example, if
  // these ratios are 16, a box from 0 to 32 covers 2 pixels of its image.
  attributes.sampling = {.widthRatio = params.widthStride, .heightRatio = params.heightStride};
  return attributes;
}

}  // namespace

// Cuts boxes out of images, and resizes all of them to the extents of the result.
void AlignRegions(const vpu::RoiAlignParams& params, const Call& call) {
  enum Input : size_t { kImages, kBoxes, kImageNumbers };
  const Type type = GetImageType(params);
  const bool isQuantised = type == Type::kUInt8;
  Tensor images = GetInput(call, kImages, WithBatch(params.input, params.batch), type);
  Tensor result = GetOutput(call, 0, params.output, type);
  if (isQuantised) SetQuantisation(params, images, result);

  // Read the boxes, and for each box the number of the image on which it lies.
  const uint32_t boxCount = params.output.n;  // the result has an image for each box
  const Tensor imageNumbers =
      GetImageNumbers(call, kImageNumbers, boxCount, images.shape[kernels::kBatch]);
  std::vector<float> corners = ReadCorners(call, kBoxes, boxCount, /*areIntegers=*/isQuantised);
  const Tensor boxes{Type::kFloat32, {static_cast<int32_t>(boxCount), 4}, corners.data()};

  Compute({Op::kRoiAlign, GetRoiAlignAttributes(params)}, {&images, &boxes, &imageNumbers}, result);
}

// ---- Checks of tiles: see Tiles.h ---------------------------------------------------------------

namespace {

// Returns how many rows of the input a resize reads for a tile of `tile` rows of the result, at
// most. Row `y` of the result reads row getFirst(y) of the input and the next `more` rows. Rows
// outside of the input count as the nearest row in it. For columns, all parameters count columns
// instead.
template <class F>
uint64_t CountReadRows(int64_t inputs, uint64_t outputs, uint64_t tile, F&& getFirst, int more) {
  Require(inputs > 0, "an extent is 0");
  const auto clamp = [&](int64_t row) { return std::clamp<int64_t>(row, 0, inputs - 1); };
  int64_t most = 0;
  ForEachTile(outputs, tile, [&](int64_t first, int64_t last) {
    const int64_t firstRead = clamp(getFirst(first)), lastRead = clamp(getFirst(last) + more);
    most = std::max(most, lastRead - firstRead + 1);
  });
  return most;
}

// Returns the extents of the part of the input that a tile of ResizeByScales reads, at most. Finds
// the pixels by the same arithmetic as the kernels, so that both round alike.
template <class Params>
Extents GetReadExtents(Op op, const Params& params) {
  const bool isNearest = op == Op::kResizeNearest;
  const float half = params.halfPixelCenters ? 0.5f : 0;
  const float shift = isNearest ? (params.alignCorners ? 0.5f : 0) : -half;
  const auto countRead = [&](uint32_t inputs, uint32_t outputs, uint32_t tile, float scale) {
    Require(scale >= 0 && scale <= float{kMaxImageExtent}, "it has no scales");
    const auto getFirst = [&](int64_t target) {
      const auto position = static_cast<float>((static_cast<double>(target) + half) * scale);
      return static_cast<int64_t>(std::floor(position + shift));
    };
    // A bilinear resize also reads the pixel behind the first one.
    return CountReadRows(inputs, outputs, tile, getFirst, /*more=*/isNearest ? 0 : 1);
  };
  return {params.tileOut.d,
          countRead(params.input.w, params.output.w, params.tileOut.w, params.fscaleW),
          countRead(params.input.h, params.output.h, params.tileOut.h, params.fscaleH), 1};
}

// Checks the tiles of ResizeByScales. The record tells the extents of a tile of the result,
// tileOut, and of the part of the input that the DSP loads for it, tileIn.
template <class Params>
void CheckTilesOfResize(Op op, const Params& params, const Call& call) {
  const Extents loaded = ToExtents(params.tileIn), tile = ToExtents(params.tileOut);
  ExpectTile("tileIn", ToExtents(params.input), loaded);
  Extents counts = CountTiles("tileOut", ToExtents(params.output), tile);
  counts[kImages] = 1;  // the record has the number of tiles of an image
  ExpectEqual("tileNo", ToExtents(params.tileNo), counts);
  ExpectEqual("totTiles", params.totTiles, GetVolume(counts));
  ExpectLoaded("tileIn", loaded, GetReadExtents(op, params));
  ExpectEqual("maxInTileSize", params.maxInTileSize, GetVolume(loaded));
  ExpectEqual("maxOutTileSize", params.maxOutTileSize, GetVolume(tile));

  // The larger of the two tiles lies in the larger bank.
  Buffer smaller = {"tileIn", GetVolume(loaded)}, larger = {"tileOut", GetVolume(tile)};
  if (larger.size < smaller.size) std::swap(smaller, larger);
  const uint64_t copies = params.doubleBuf ? 2 : 1;
  LocalMemory memory(call.bankSizes);
  const size_t smallerBank = memory.GetSmallerBank(), largerBank = 1 - smallerBank;
  memory.Place(smallerBank, smaller, copies);
  memory.Place(largerBank, larger, copies);
}

}  // namespace

void CheckTiles(const vpu::BilinearParams& params, const Call& call) {
  CheckTilesOfResize(Op::kResizeBilinear, params, call);
}

void CheckTiles(const vpu::NearestParams& params, const Call& call) {
  CheckTilesOfResize(Op::kResizeNearest, params, call);
}

// Checks the tiles of ResizeFirst, which consist of whole rows. Each bank has a buffer for a tile
// of the input, and behind it one for a tile of the result. The record tells where they begin.
void CheckTiles(const vpu::FirstResizeParams& params, const Call& call) {
  const uint64_t rows = params.outputTileHeight, channels = params.workChannels;
  const Extents output = {params.inputC, params.outputW, params.outputH, 1};
  ExpectTile("tile", output, {channels, params.outputW, rows, 1});

  // With aligned corners, the last row of the result lies on the last row of the input. So the
  // scale is the quotient of the numbers of rows, each reduced by 1.
  const int64_t fewer = params.alignCorners && params.outputH > 1;
  const auto getFirst = [&](int64_t row) {
    return row * (params.inputH - fewer) / (params.outputH - fewer);
  };
  const uint64_t readRows =
      CountReadRows(params.inputH, params.outputH, rows, getFirst, /*more=*/1);
  const uint64_t inputSize = params.inputBufferSize, outputSize = params.outputBufferSize;
  ExpectRoom("inputBufferSize", inputSize, Multiply(readRows, params.inputW, channels));
  ExpectRoom("outputBufferSize", outputSize, Multiply(rows, params.outputW, channels));

  // In each bank, the buffers mustn't overlap, and must lie in the memory that the record reserves.
  ExpectRoom("outputBufferOffset0", params.outputBufferOffset0,
             params.inputBufferOffset0 + inputSize);
  ExpectRoom("outputBufferOffset1", params.outputBufferOffset1,
             params.inputBufferOffset1 + inputSize);
  const uint64_t end0 = params.outputBufferOffset0 + outputSize;
  const uint64_t end1 = params.outputBufferOffset1 + outputSize;
  ExpectRoom("totalAllocatedSizeInBank0", params.totalAllocatedSizeInBank0, end0);
  ExpectRoom("totalAllocatedSizeInBank1", params.totalAllocatedSizeInBank1, end1);
  LocalMemory(call.bankSizes)
      .ExpectBankSizes("totalAllocatedSizeInBank0 and 1", params.totalAllocatedSizeInBank0,
                       params.totalAllocatedSizeInBank1);
}

// Checks the tiles of AlignRegions. They only cut the channels, since a region can lie anywhere in
// an image.
void CheckTiles(const vpu::RoiAlignParams& params, const Call& call) {
  const Extents input = ToExtents(params.input), output = ToExtents(params.output);
  const Extents tile = ToExtents(params.inTile), resultTile = ToExtents(params.outTile);
  ExpectTile("inTile", input, tile);
  ExpectEqual("inTile", tile, {resultTile[kChannels], input[kColumns], input[kRows], 1});
  ExpectEqual("outTile", resultTile,
              {tile[kChannels], output[kColumns], output[kRows], output[kImages]});

  // A pixel of the result is computed from several samples of the input. The record tells how many
  // of them lie side by side, and one below the other. If it doesn't, there can be up to 32. The
  // DSP can keep the positions of all samples in a table.
  const auto getSamples = [](int32_t samples) { return samples < 1 ? 32 : samples; };
  const uint64_t positions = Multiply(getSamples(params.sampling_ratioX), output[kColumns]) +
                             Multiply(getSamples(params.sampling_ratioY), output[kRows]);
  constexpr uint64_t kPositionSize = 8;

  const uint64_t boxes = output[kImages];
  const Buffer buffers[] = {
      {"image numbers", Multiply(boxes, sizeof(int32_t))},
      {"boxes", Multiply(boxes, 4 * sizeof(uint16_t))},
      {"inTile", Multiply(GetVolume(tile), params.elemSize)},
      {"outTile", Multiply(GetVolume(resultTile), params.elemSize)},
      {"sample positions", params.isTempallocated ? kPositionSize * positions : 0}};
  LocalMemory(call.bankSizes).PlaceAsRecorded(params.banksInfo, buffers);
}

}  // namespace quiren::host::xrp
