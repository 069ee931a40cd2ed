#include <algorithm>

#include "qir/derivation/Rules.h"

// The extents of the results of layers that move blocks of pixels to another axis, the batch or the
// channels, and of layers that place images in memory.

namespace quiren::qir::derivation {
namespace {

constexpr uint32_t N = 0, H = 1, W = 2, C = 3;  // the axes of these tensors

struct ImageSize {
  int64_t height, width;
};

// Checks that the input is a batch of images, and that their height, width and number of channels
// are known. `name` is what the error calls the extents of the input.
bool CheckImagesAreKnown(const Layer& layer, std::string_view name, const Dimensions& input) {
  return CheckRank(layer, input, 4) &&
         CheckNotDynamicAt(layer, name, input, /*first=*/H, /*last=*/C);
}

// Checks that the input is a batch of images, and that its extents, the size of a block and the
// crops are all known.
bool CheckOperandsAreKnown(const BatchToSpaceLayer& layer, const Dimensions& input,
                           llvm::ArrayRef<int32_t> block, llvm::ArrayRef<int32_t> crops) {
  return CheckRank(layer, input, 4) &&
         CheckNotDynamicAt(layer, "input shape", input, /*first=*/N, /*last=*/C) &&
         CheckHasValues(layer, "block size", block, 2) && CheckHasValues(layer, "crops", crops, 4);
}

// Checks that the batch can be divided into groups of `imagesPerResult` images.
bool CheckBatchHasWholeGroups(const BatchToSpaceLayer& layer, int64_t batch,
                              int64_t imagesPerResult) {
  return CheckMultiple(layer, "input dimensions[0] % (blockSize[0] * blockSize[1])", batch,
                       imagesPerResult);
}

// Checks that an image has more rows and columns than are cut off.
bool CheckIsLargerThanCrops(const BatchToSpaceLayer& layer, ImageSize image, ImageSize crops) {
  return CheckGreater(layer, "dimensions[1]", image.height, crops.height, "crops[0] + crops[1]") &&
         CheckGreater(layer, "dimensions[2]", image.width, crops.width, "crops[2] + crops[3]");
}

// Checks that the input is a batch of images, and that its extents, the size of a block and the
// paddings are known. Only the number of channels may be dynamic.
bool CheckOperandsAreKnown(const SpaceToBatchLayer& layer, const Dimensions& input,
                           llvm::ArrayRef<int32_t> block, llvm::ArrayRef<int32_t> paddings) {
  return CheckHasValues(layer, "block size", block, 2) && CheckRank(layer, input, 4) &&
         CheckNotDynamicAt(layer, "input dimensions", input, /*first=*/N, /*last=*/W) &&
         CheckHasValues(layer, "paddings", paddings, 4);
}

// Checks that the image can be cut into whole blocks.
bool CheckImageHasWholeBlocks(const SpaceToBatchLayer& layer, ImageSize image, ImageSize block) {
  return CheckMultiple(layer, "dimensions[1] % blockSize[0]", image.height, block.height) &&
         CheckMultiple(layer, "dimensions[2] % blockSize[1]", image.width, block.width);
}

// Checks that the channels of a pixel can be spread evenly over a block of `block` times `block`
// pixels.
bool CheckChannelsFillBlock(const DepthToSpaceLayer& layer, uint32_t channels, int64_t block) {
  return CheckGreater(layer, "blockSize", block, 0) &&
         CheckMultiple(layer, "input dimensions[3] % (blockSize * blockSize)", channels,
                       block * block);
}

// Checks that the image can be cut into whole blocks of `block` times `block` pixels.
bool CheckImageHasWholeBlocks(const SpaceToDepthLayer& layer, const Dimensions& image,
                              int64_t block) {
  return CheckGreater(layer, "blockSize", block, 0) &&
         CheckMultiple(layer, "input dimensions[1] % blockSize", image[H], block) &&
         CheckMultiple(layer, "input dimensions[2] % blockSize", image[W], block);
}

bool CheckHeightAndWidthAreEven(const BayerToRGBLayer& layer, const Dimensions& image) {
  return CheckMultiple(layer, "input dimensions[1] % 2", image[H], 2) &&
         CheckMultiple(layer, "input dimensions[2] % 2", image[W], 2);
}

// Checks that the layer has an offset and a multiplier for each of its inputs.
bool CheckHasParametersForInputs(const StoreLayer& layer, size_t numInputs) {
  return CheckEqual(layer, "number of inputs", numInputs, layer.offsets.size(),
                    "number of offsets") &&
         CheckEqual(layer, "number of inputs", numInputs, layer.pitchMultipliers.size(),
                    "number of pitchMultipliers");
}

// Checks that the inputs are batches of images, and that all of their extents are known.
bool CheckInputsAreKnown(const StoreLayer& layer, InputExtents inputs) {
  return llvm::all_of(inputs, [&](const Dimensions& input) {
    return CheckRank(layer, input, 4) && CheckNotDynamic(layer, "input shape", input);
  });
}

// Returns how long an axis must be for `count` elements that lie `step` apart, from `offset` on.
// Five elements with the step 2 from element 3 on, for example, end at element 11, and need 12.
int64_t GetNeededExtent(int64_t count, int64_t offset, int64_t step) {
  const int64_t lastElement = offset + Multiply(count - 1, step);
  return lastElement + 1;
}

// Returns how large a tensor must be so that a StoreLayer can write `input` into it, from `offset`
// on. `multiplier` holds the steps in which the layer writes images, rows and pixels. If the step
// for rows is 2, for example, the layer writes only every second row of the tensor.
Extents GetNeededExtents(const Dimensions& input, const NNTesseract& offset,
                         const NNMultiplier& multiplier) {
  // The names in NNMultiplier are misleading: `height` is the step from image to image, `width` the
  // step from row to row, and `channel` the step from pixel to pixel.
  const uint32_t imageStep = multiplier.height;
  const uint32_t rowStep = multiplier.width;
  const uint32_t pixelStep = multiplier.channel;
  return {GetNeededExtent(input[N], offset.n, imageStep),
          GetNeededExtent(input[H], offset.h, rowStep),
          GetNeededExtent(input[W], offset.w, pixelStep),
          GetNeededExtent(input[C], offset.c, /*step=*/1)};
}

// Checks that the input is a batch of images. Only their number may be dynamic.
bool CheckImageIsKnown(const RelayoutLayer& layer, const Dimensions& input) {
  return CheckRank(layer, input, 4) && CheckNotDynamicAt(layer, "input height", input, H) &&
         CheckNotDynamicAt(layer, "input width", input, W) &&
         CheckNotDynamicAt(layer, "input channel", input, C);
}

// Checks that both memory layouts of a RelayoutLayer have room for the image.
bool CheckPitchesCoverImage(const RelayoutLayer& layer, const Dimensions& image) {
  return Require(validation::PitchCovers(layer.inputPitch, image) &&
                     validation::PitchCovers(layer.outputPitch, image),
                 "Dimensions should be less than or equal to pitches");
}

}  // namespace

// Returns the extents of the result: the pixels of `block[0] * block[1]` images of the batch are
// interleaved to one larger image, and its edges are cropped.
ResultExtents DeriveExtents(const BatchToSpaceLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const auto block = GetInt32Values(layer, kBlockSize);
  const auto crops = GetInt32Values(layer, kCrops);  // at the top, bottom, left and right
  if (!CheckOperandsAreKnown(layer, input, block, crops) ||
      !CheckAllPositive(layer, "blockSize", {block[0], block[1]})) {
    return std::nullopt;
  }

  const int64_t imagesPerResult = int64_t{block[0]} * block[1];
  const ImageSize image{.height = Multiply(input[H], block[0]),
                        .width = Multiply(input[W], block[1])};
  const ImageSize cropped{.height = int64_t{crops[0]} + crops[1],
                          .width = int64_t{crops[2]} + crops[3]};
  if (!CheckBatchHasWholeGroups(layer, input[N], imagesPerResult) ||
      !CheckIsLargerThanCrops(layer, image, cropped)) {
    return std::nullopt;
  }
  return MakeResults({{input[N] / imagesPerResult, image.height - cropped.height,
                       image.width - cropped.width, input[C]}});
}

// Returns the extents of the result: the image is padded and cut into blocks of `block[0]` times
// `block[1]` pixels. The pixels at the same place in all blocks make a smaller image of the batch.
ResultExtents DeriveExtents(const SpaceToBatchLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const auto block = GetInt32Values(layer, kBlockSize);
  const auto paddings = GetInt32Values(layer, kBlockPaddings);  // at the top, bottom, left, right
  if (!CheckOperandsAreKnown(layer, input, block, paddings) ||
      !CheckNoneNegative(layer, "number of pad", paddings) ||
      !CheckAllPositive(layer, "blockSize", block)) {
    return std::nullopt;
  }

  const ImageSize padded{.height = int64_t{input[H]} + paddings[0] + paddings[1],
                         .width = int64_t{input[W]} + paddings[2] + paddings[3]};
  if (!CheckImageHasWholeBlocks(layer, padded, {.height = block[0], .width = block[1]})) {
    return std::nullopt;
  }
  const int64_t pixelsPerBlock = int64_t{block[0]} * block[1];
  return MakeResults({{Multiply(input[N], pixelsPerBlock), padded.height / block[0],
                       padded.width / block[1], input[C]}});
}

// Returns the extents of the result: the channels of each pixel are spread over a block of `block`
// times `block` pixels.
ResultExtents DeriveExtents(const DepthToSpaceLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const int64_t block = layer.blockSize;
  if (!CheckImagesAreKnown(layer, "input shape", input) ||
      !CheckChannelsFillBlock(layer, input[C], block)) {
    return std::nullopt;
  }
  return MakeResults({{input[N], Multiply(input[H], block), Multiply(input[W], block),
                       input[C] / (block * block)}});
}

// Returns the extents of the result: each block of `block` times `block` pixels becomes a single
// pixel, which has the channels of all of them.
ResultExtents DeriveExtents(const SpaceToDepthLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const int64_t block = layer.blockSize;
  if (!CheckImagesAreKnown(layer, "input dimensions", input) ||
      !CheckImageHasWholeBlocks(layer, input, block)) {
    return std::nullopt;
  }
  return MakeResults(
      {{input[N], input[H] / block, input[W] / block, Multiply(input[C], block * block)}});
}

// Returns the extents of the result, which is made from the raw data of a camera's sensor: a block
// of two by two samples becomes a pixel with four channels.
ResultExtents DeriveExtents(const BayerToRGBLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  if (!CheckImagesAreKnown(layer, "input dimensions", input) ||
      !CheckHeightAndWidthAreEven(layer, input)) {
    return std::nullopt;
  }
  return MakeResults({{input[N], input[H] / 2, input[W] / 2, 4 * int64_t{input[C]}}});
}

// Returns the extents of the result, which is like the raw data of a camera's sensor: the four
// channels of a pixel become a block of two by two samples.
ResultExtents DeriveExtents(const RGBToBayerLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  if (!CheckImagesAreKnown(layer, "input shape", input) ||
      !CheckMultiple(layer, "input dimensions[3] % (2 * 2)", input[C], 4)) {
    return std::nullopt;
  }
  return MakeResults({{input[N], 2 * int64_t{input[H]}, 2 * int64_t{input[W]}, input[C] / 4}});
}

// Returns the extents of the result of a LoadLayer, which can copy a part of its input. How large
// this part is was fixed when the network was compiled, so the result keeps its height, width and
// channels. Only the batch is that of the input.
ResultExtents DeriveExtents(const LoadLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const Dimensions& compiledResult = layer.GetOutput()->shape;
  if (!CheckGreater(layer, "input rank", input.GetRank(), 0) ||
      !CheckRank(layer, compiledResult, 4, "output rank")) {
    return std::nullopt;
  }
  LogWarning("{}: derive only the first dim.", layer.GetKindName());
  return MakeResults({{input[N], compiledResult[H], compiledResult[W], compiledResult[C]}});
}

// Returns the extents of the tensor into which a StoreLayer writes all of its inputs, each at an
// offset of its own. The tensor must be large enough for all of them. With a pitch multiplier of 2,
// an input needs more room: it then fills only every second row, for example.
ResultExtents DeriveExtents(const StoreLayer& layer, InputExtents inputs) {
  if (!CheckHasParametersForInputs(layer, inputs.size()) || !CheckInputsAreKnown(layer, inputs)) {
    return std::nullopt;
  }

  Extents out(4, 0);
  for (size_t i = 0; i < inputs.size(); ++i) {
    const Extents needed = GetNeededExtents(inputs[i], layer.offsets[i], layer.pitchMultipliers[i]);
    for (uint32_t axis = N; axis <= C; ++axis) out[axis] = std::max(out[axis], needed[axis]);
  }
  return MakeResults({out});
}

// Returns the extents of the result, which are those of the input: a RelayoutLayer changes how far
// rows and pixels lie apart in memory, but not their number.
ResultExtents DeriveExtents(const RelayoutLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  if (!CheckImageIsKnown(layer, input) || !CheckPitchesCoverImage(layer, input)) {
    return std::nullopt;
  }
  return MakeResults({ToExtents(input)});
}

}  // namespace quiren::qir::derivation
