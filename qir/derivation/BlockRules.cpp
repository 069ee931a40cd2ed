#include <algorithm>

#include "qir/derivation/Rules.h"

// The extents of the results of layers that move blocks of pixels to another axis, the batch or the
// channels, and of layers that place images in memory.

namespace quiren::qir::derivation {
namespace {

constexpr uint32_t N = 0, H = 1, W = 2, C = 3;  // the axes of these tensors

}  // namespace

// Returns the extents of the result: the pixels of `block[0] * block[1]` images of the batch are
// interleaved to one larger image, and its edges are cropped.
ResultExtents DeriveExtents(const BatchToSpaceLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const auto block = GetInt32Values(layer, kBlockSize), crops = GetInt32Values(layer, kCrops);
  if (!CheckRank(layer, input, 4) ||
      !CheckNotDynamicAt(layer, "input shape", input, /*first=*/N, /*last=*/C) ||
      !CheckHasValues(layer, "block size", block, 2) || !CheckHasValues(layer, "crops", crops, 4) ||
      !CheckGreater(layer, "blockSize", block[0], 0) ||
      !CheckGreater(layer, "blockSize", block[1], 0)) {
    return std::nullopt;
  }

  // `crops` tells how many rows are cut off at the top and at the bottom, and how many columns on
  // the left and on the right.
  const int64_t croppedRows = int64_t{crops[0]} + crops[1];
  const int64_t croppedColumns = int64_t{crops[2]} + crops[3];
  const int64_t imagesPerResult = int64_t{block[0]} * block[1];
  const int64_t images = input[N];
  const int64_t height = Multiply(input[H], block[0]), width = Multiply(input[W], block[1]);
  const bool fits =
      CheckMultiple(layer, "input dimensions[0] % (blockSize[0] * blockSize[1])", images,
                    imagesPerResult) &&
      CheckGreater(layer, "dimensions[1]", height, croppedRows, "crops[0] + crops[1]") &&
      CheckGreater(layer, "dimensions[2]", width, croppedColumns, "crops[2] + crops[3]");
  if (!fits) return std::nullopt;
  return MakeResults(
      {{images / imagesPerResult, height - croppedRows, width - croppedColumns, input[C]}});
}

// Returns the extents of the result: the image is padded and cut into blocks of `block[0]` times
// `block[1]` pixels. The pixels at the same place in all blocks make a smaller image of the batch.
ResultExtents DeriveExtents(const SpaceToBatchLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const auto block = GetInt32Values(layer, kBlockSize),
             paddings = GetInt32Values(layer, kBlockPaddings);
  const bool fits =
      CheckHasValues(layer, "block size", block, 2) && CheckRank(layer, input, 4) &&
      CheckNotDynamicAt(layer, "input dimensions", input, /*first=*/N, /*last=*/W) &&
      CheckHasValues(layer, "paddings", paddings, 4) &&
      llvm::all_of(paddings, [&](int32_t p) { return AtLeast(layer, "number of pad", p, 0); }) &&
      llvm::all_of(block, [&](int32_t b) { return CheckGreater(layer, "blockSize", b, 0); });
  if (!fits) return std::nullopt;

  // `paddings` tells how many rows are added at the top and at the bottom, and how many columns on
  // the left and on the right.
  const int64_t paddedHeight = int64_t{input[H]} + paddings[0] + paddings[1];
  const int64_t paddedWidth = int64_t{input[W]} + paddings[2] + paddings[3];
  if (!CheckMultiple(layer, "dimensions[1] % blockSize[0]", paddedHeight, block[0]) ||
      !CheckMultiple(layer, "dimensions[2] % blockSize[1]", paddedWidth, block[1])) {
    return std::nullopt;
  }
  const int64_t blockArea = int64_t{block[0]} * block[1];
  return MakeResults(
      {{Multiply(input[N], blockArea), paddedHeight / block[0], paddedWidth / block[1], input[C]}});
}

// Returns the extents of the result: the channels of each pixel are spread over a block of `block`
// times `block` pixels.
ResultExtents DeriveExtents(const DepthToSpaceLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const int64_t block = layer.blockSize;
  const bool fits = CheckRank(layer, input, 4) &&
                    CheckNotDynamicAt(layer, "input shape", input, /*first=*/H, /*last=*/C) &&
                    CheckGreater(layer, "blockSize", block, 0) &&
                    CheckMultiple(layer, "input dimensions[3] % (blockSize * blockSize)", input[C],
                                  block * block);
  if (!fits) return std::nullopt;
  const Extents extents = ToExtents(input);
  return MakeResults({{extents[N], Multiply(extents[H], block), Multiply(extents[W], block),
                       extents[C] / (block * block)}});
}

// Returns the extents of the result: each block of `block` times `block` pixels becomes a single
// pixel, which has the channels of all of them.
ResultExtents DeriveExtents(const SpaceToDepthLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const int64_t block = layer.blockSize;
  const bool fits = CheckRank(layer, input, 4) &&
                    CheckNotDynamicAt(layer, "input dimensions", input, /*first=*/H, /*last=*/C) &&
                    CheckGreater(layer, "blockSize", block, 0) &&
                    CheckMultiple(layer, "input dimensions[1] % blockSize", input[H], block) &&
                    CheckMultiple(layer, "input dimensions[2] % blockSize", input[W], block);
  if (!fits) return std::nullopt;
  const Extents extents = ToExtents(input);
  return MakeResults(
      {{extents[N], extents[H] / block, extents[W] / block, Multiply(extents[C], block * block)}});
}

// Returns the extents of the result, which is made from the raw data of a camera's sensor: a block
// of two by two samples becomes a pixel with four channels.
ResultExtents DeriveExtents(const BayerToRGBLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const bool fits = CheckRank(layer, input, 4) &&
                    CheckNotDynamicAt(layer, "input dimensions", input, /*first=*/H, /*last=*/C) &&
                    CheckMultiple(layer, "input dimensions[1] % 2", input[H], 2) &&
                    CheckMultiple(layer, "input dimensions[2] % 2", input[W], 2);
  if (!fits) return std::nullopt;
  const Extents extents = ToExtents(input);
  return MakeResults({{extents[N], extents[H] / 2, extents[W] / 2, 4 * extents[C]}});
}

// Returns the extents of the result, which is like the raw data of a camera's sensor: the four
// channels of a pixel become a block of two by two samples.
ResultExtents DeriveExtents(const RGBToBayerLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const bool fits = CheckRank(layer, input, 4) &&
                    CheckNotDynamicAt(layer, "input shape", input, /*first=*/H, /*last=*/C) &&
                    CheckMultiple(layer, "input dimensions[3] % (2 * 2)", input[C], 4);
  if (!fits) return std::nullopt;
  const Extents extents = ToExtents(input);
  return MakeResults({{extents[N], 2 * extents[H], 2 * extents[W], extents[C] / 4}});
}

// Returns the extents of the result of a LoadLayer, which can copy a part of its input. How large
// this part is was fixed when the network was compiled, so the result keeps its height, width and
// channels. Only the batch is that of the input.
ResultExtents DeriveExtents(const LoadLayer& layer, InputExtents inputs) {
  Extents out = ToExtents(layer.GetOutput()->shape);
  if (!CheckGreater(layer, "input rank", inputs[0].GetRank(), 0) ||
      !CheckRank(layer, layer.GetOutput()->shape, 4, "output rank")) {
    return std::nullopt;
  }
  LogWarning("{}: derive only the first dim.", layer.GetKindName());
  out[N] = inputs[0][0];
  return MakeResults({out});
}

// Returns the extents of the tensor into which a StoreLayer writes all of its inputs, each at an
// offset of its own. It must be large enough for the last element of each input.
ResultExtents DeriveExtents(const StoreLayer& layer, InputExtents inputs) {
  if (!CheckEqual(layer, "number of inputs", inputs.size(), layer.offsets.size(),
                  "number of offsets") ||
      !CheckEqual(layer, "number of inputs", inputs.size(), layer.pitchMultipliers.size(),
                  "number of pitchMultipliers")) {
    return std::nullopt;
  }

  Extents out(4, 0);
  for (size_t i = 0; i < inputs.size(); ++i) {
    if (!CheckRank(layer, inputs[i], 4) || !CheckNotDynamic(layer, "input shape", inputs[i])) {
      return std::nullopt;
    }
    const Extents extents = ToExtents(inputs[i]);
    const NNTesseract& offset = layer.offsets[i];
    const NNMultiplier& multiplier = layer.pitchMultipliers[i];
    // An input needn't be written densely: the multiplier 2, for example, leaves out every second
    // row of the result. Returns the distance between the first and the last row, image or column.
    // Only a LoadLayer can have negative steps, so `step` is read as an unsigned number here.
    const auto getDistanceOfLast = [](int64_t extent, int32_t step) {
      return Multiply(extent - 1, static_cast<uint32_t>(step));
    };
    // For each axis, how large the result must be to hold the last element of this input. Five rows
    // with the multiplier 2 and the offset 3, for example, need 4 * 2 + 3 + 1 = 12 rows. The
    // multiplier `height` is for the images of the batch, `width` for rows, and `channel` for
    // columns: see NNMultiplier.
    const int64_t needed[] = {getDistanceOfLast(extents[N], multiplier.height) + offset.n + 1,
                              getDistanceOfLast(extents[H], multiplier.width) + offset.h + 1,
                              getDistanceOfLast(extents[W], multiplier.channel) + offset.w + 1,
                              extents[C] + offset.c};
    for (size_t axis = 0; axis < 4; ++axis) out[axis] = std::max(out[axis], needed[axis]);
  }
  return MakeResults({out});
}

// Returns the extents of the result, which are those of the input: a RelayoutLayer changes how far
// rows and pixels lie apart in memory, but not their number. Both layouts must have room for the
// image.
ResultExtents DeriveExtents(const RelayoutLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const bool fits = CheckRank(layer, input, 4) &&
                    CheckNotDynamicAt(layer, "input height", input, H) &&
                    CheckNotDynamicAt(layer, "input width", input, W) &&
                    CheckNotDynamicAt(layer, "input channel", input, C) &&
                    Require(validation::PitchCovers(layer.inputPitch, input) &&
                                validation::PitchCovers(layer.outputPitch, input),
                            "Dimensions should be less than or equal to pitches");
  if (!fits) return std::nullopt;
  return MakeResults({ToExtents(input)});
}

}  // namespace quiren::qir::derivation
