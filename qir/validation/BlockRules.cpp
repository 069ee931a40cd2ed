#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// The rules for layers that move the pixels of a block to the batch or to the channels, or back,
// such as SpaceToDepthLayer. Also the rules for LoadLayer, StoreLayer and RelayoutLayer, which copy
// tensors or parts of them.

namespace quiren::qir::validation {
namespace {

constexpr auto N = Dimensions::N, H = Dimensions::H, W = Dimensions::W, C = Dimensions::C;

// Checks that input and result have the same type and quantisation, and four axes each.
bool CheckTypesAndRanks(const Layer& layer) {
  return CheckOutputTypeMatchesInput(layer) &&
         CheckRanks(layer, /*inputRank=*/4, /*outputRank=*/4) &&
         CheckSameQuantization(InputShape(layer), OutputShape(layer));
}

bool CheckMultiplier(const NNMultiplier& multiplier) {
  return Require(multiplier.height != 0, "Multiplier of height dimension should not be zero.") &&
         Require(multiplier.width != 0, "Multiplier of width dimension should not be zero.") &&
         Require(multiplier.channel != 0, "Multiplier of channel dimension should not be zero.");
}

// The steps in which a StoreLayer writes an input into its result. A step of 2 leaves out every
// second image, row or pixel of the result.
struct Steps {
  uint32_t image, row, pixel;
};

// Returns the steps that a StoreLayer's multipliers stand for. `height` is the step from image to
// image, because it multiplies the height pitch: the distance in memory between two images. In the
// same way, `width` is the step from row to row, and `channel` the step from pixel to pixel.
Steps GetSteps(const NNMultiplier& multiplier) {
  // Negative multipliers are only for a LoadLayer. If a StoreLayer has one, it becomes a very large
  // step, such as 4294967295 for -1, with which the input normally doesn't fit into the result.
  return {.image = static_cast<uint32_t>(multiplier.height),
          .row = static_cast<uint32_t>(multiplier.width),
          .pixel = static_cast<uint32_t>(multiplier.channel)};
}

// Returns how many elements an input with the extents `dims` takes when a StoreLayer writes it with
// gaps. For example, two rows of 6 elements take 18 elements if the row step is 2: a row, a gap
// that is as long as a row, and the other row. The number is computed in floating point, so that it
// can't overflow.
double GetSpan(const Dimensions& dims, Steps steps) {
  const double pixelSize = dims[C];
  const double rowSize = pixelSize * dims[W];
  const double imageSize = rowSize * dims[H];

  // The input ends behind the last pixel in the last row of its last image.
  const double toLastImage = (dims[N] - 1.0) * steps.image * imageSize;
  const double toLastRow = (dims[H] - 1.0) * steps.row * rowSize;
  const double toLastPixel = (dims[W] - 1.0) * steps.pixel * pixelSize;
  return toLastImage + toLastRow + toLastPixel + pixelSize;
}

// Returns true if a tensor with the extents `input` lies within `out` when it begins at `offset`.
bool IsInside(const Dimensions& input, const NNTesseract& offset, const Dimensions& out) {
  const auto fits = [&](Dimensions::Index axis, uint64_t begin) {
    return begin + input[axis] <= out[axis];
  };
  return fits(N, offset.n) && fits(H, offset.h) && fits(W, offset.w) && fits(C, offset.c);
}

// Returns true if each input that has an offset lies within the result at that offset. An input is
// checked only if all of its extents and those of the result are known.
bool AreInputsInside(const StoreLayer& layer) {
  const Shape& out = OutputShape(layer);
  if (layer.offsets.size() > layer.GetNumInputs()) return false;
  if (out.IsDynamic()) return true;
  for (size_t i = 0; i < layer.offsets.size(); ++i) {
    const Shape& input = InputShape(layer, i);
    if (!input.IsDynamic() && !IsInside(input, layer.offsets[i], out)) return false;
  }
  return true;
}

// Returns true if the result has room for each input with the gaps that its pitch multiplier makes.
// For example, two rows with a gap of one row between them need as much room as three rows. Checks
// only inputs that have a pitch multiplier, and only if all extents of the input and of the result
// are known.
bool DoInputsFitWithGaps(const StoreLayer& layer) {
  const Shape& out = OutputShape(layer);
  if (layer.pitchMultipliers.size() > layer.GetNumInputs()) return false;
  if (out.IsDynamic()) return true;
  const double resultSize = out.GetNumElements64().value_or(0);
  for (size_t i = 0; i < layer.pitchMultipliers.size(); ++i) {
    const Shape& input = InputShape(layer, i);
    if (input.IsDynamic()) continue;

    // A pitch multiplier is the step in which images, rows or pixels are written. With 2 for the
    // rows, for example, there is a gap behind each row.
    const Steps steps = GetSteps(layer.pitchMultipliers[i]);
    const double sizeWithGaps = GetSpan(input, steps);  // can be too large for an integer
    if (sizeWithGaps > resultSize) return false;
  }
  return true;
}

// Checks that an input of a StoreLayer has the type and the quantisation of the result, and at
// least four axes.
bool CheckStoredInput(const Shape& input, const Shape& out) {
  return Require(IsTypeCompatible(input, out), kOutputTypeDiffers) &&
         CheckSameQuantization(input, out) && Require(input.GetRank() >= 4, kInputRank);
}

// Checks the block size of a BatchToSpaceLayer. With blocks of `height` times `width` pixels, the
// layer makes an image of the result from `height * width` images of the batch.
bool CheckBlockSize(const BatchToSpaceLayer& layer) {
  if (!CheckInt32Vector(InputShape(layer, kBlockSize), 2, "BlockSize sould be a 1-D tensor.",
                        "Type of blockSize should be int32.", "BlockSize has two elements.") ||
      !CheckHasValues(layer, kBlockSize, 2)) {
    return false;
  }
  const auto blockSize = GetInt32Values(layer, kBlockSize);
  const int64_t height = blockSize[0], width = blockSize[1];
  if (!Require(height > 0 && width > 0, "Invalid block size")) return false;

  const Shape& input = InputShape(layer);
  return input.IsDynamic() || Require(IsMultiple(input[N], height * width), "Invalid block size");
}

// Checks an operand that tells how many rows to remove at the top and at the bottom of an image,
// and how many columns on the left and on the right.
bool CheckCrops(const Shape& crops) {
  return Require(crops.GetRank() == 2, "Crops is a 2-D tensor.") &&
         Require(crops.dims() == Dimensions{2, 2}, "Invalid crops") &&
         Require(crops.type == DataType::Int32, "Data type of crops should be Int32");
}

// Checks an operand that tells how many rows to add at the top and at the bottom of an image, and
// how many columns on the left and on the right.
bool CheckPaddings(const Shape& paddings) {
  return Require(paddings.type == DataType::Int32, "The data type of padding should be Int32.") &&
         Require(paddings.GetRank() == 2, "Padding should be a 2-D tensor.") &&
         Require(paddings.dims() == Dimensions{2, 2}, "Each dimension of padding has 2 elements.");
}

// Checks the extents of a SpaceToBatchLayer's result, for blocks of `height` times `width` pixels.
bool CheckResultExtents(const SpaceToBatchLayer& layer, int64_t height, int64_t width) {
  const Dimensions &input = InputShape(layer), &out = OutputShape(layer);
  const auto pad = GetInt32Values(layer, kBlockPaddings);  // top, bottom, left, right
  const int64_t paddedHeight = int64_t{input[H]} + pad[0] + pad[1];
  const int64_t paddedWidth = int64_t{input[W]} + pad[2] + pad[3];

  // The padded image consists of whole blocks, and an image of the result has a pixel for each
  // block. There are as many such images as a block has pixels.
  const int64_t imagesPerInput = height * width;
  return Require(out[H] * height == paddedHeight,
                 "Output height multiplied by block height should be input height plus padding.") &&
         Require(out[W] * width == paddedWidth,
                 "Output width multiplied by block width should be input width plus padding.") &&
         Require(IsMultiple(out[N], imagesPerInput) && out[N] / imagesPerInput == input[N],
                 "Invalid block size.");
}

}  // namespace

// Checks a layer that makes larger images from the images of a batch, and crops them. With a block
// size of 2x2, for example, each block of 2x2 pixels has one pixel of each of four images.
bool Check(const BatchToSpaceLayer& layer) {
  return CheckTypesAndRanks(layer) && CheckBlockSize(layer) &&
         CheckCrops(InputShape(layer, kCrops));
}

// Checks a layer that pads each image, and then makes several smaller images from it. With a block
// size of 2x2, for example, there are four, and each has one pixel of every block of 2x2 pixels.
bool Check(const SpaceToBatchLayer& layer) {
  if (!CheckTypesAndRanks(layer) ||
      !CheckInt32Vector(InputShape(layer, kBlockSize), 2, "Block size should be a 1-D tensor.",
                        "The data type of block size should be Int32.",
                        "The size of block size should be 2.") ||
      !CheckPaddings(InputShape(layer, kBlockPaddings))) {
    return false;
  }

  // If the block size isn't a constant, neither it nor the extents can be checked.
  if (!AsConstant(layer.GetInput(kBlockSize))) return true;
  if (!CheckHasValues(layer, kBlockSize, 2) || !CheckHasValues(layer, kBlockPaddings, 4)) {
    return false;
  }
  const auto blockSize = GetInt32Values(layer, kBlockSize);
  const int64_t height = blockSize[0], width = blockSize[1];
  if (!Require(height >= 1 && width >= 1, "Block size should be greater than 0.")) return false;

  return layer.HasDynamicOutput() || CheckResultExtents(layer, height, width);
}

// Checks a layer that spreads the channels of each pixel over a block of `block` times `block`
// pixels.
bool Check(const DepthToSpaceLayer& layer) {
  const Dimensions &input = InputShape(layer), &out = OutputShape(layer);
  const int64_t block = layer.blockSize;
  if (!CheckTypesAndRanks(layer) ||
      !Require(block >= 1, "Block size should be greater than or equal to 1.")) {
    return false;
  }

  // Only extents that are known can be checked.
  if (input.IsDynamic()) return true;
  if (!Require(IsMultiple(input[C], block * block), "Invalid block size.")) return false;
  if (layer.HasDynamicOutput()) return true;
  return Require(out[H] == block * input[H] && out[W] == block * input[W], "Invalid block size.");
}

// Checks a layer that turns each block of `block` times `block` pixels into a single pixel, which
// has the channels of all of them.
bool Check(const SpaceToDepthLayer& layer) {
  const Dimensions &input = InputShape(layer), &out = OutputShape(layer);
  if (!CheckTypesAndRanks(layer)) return false;
  if (input.IsDynamic() || layer.HasDynamicOutput()) return true;  // the extents can't be checked

  const int64_t block = layer.blockSize;
  const int64_t pixelsPerBlock = block * block;
  const bool hasWholeBlocks =
      block >= 1 && IsMultiple(input[H], block) && IsMultiple(input[W], block);
  const bool hasAllChannels =
      IsMultiple(out[C], pixelsPerBlock) && out[C] / pixelsPerBlock == input[C];
  return Require(hasWholeBlocks && hasAllChannels, "Invalid block size.");
}

// Checks a layer that reads a part of a tensor. The part begins at `layer.offset`, and the
// multiplier tells in which steps it is read, for example only every second row.
bool Check(const LoadLayer& layer) {
  const Shape &input = InputShape(layer), &out = OutputShape(layer);
  if (!CheckOutputTypeMatchesInput(layer)) return false;

  // If the extents are known, the channels of the part must lie within those of the input.
  const bool areExtentsKnown = !input.IsDynamic() && !layer.HasDynamicOutput();
  const uint64_t endChannel = uint64_t{out.Back()} + layer.offset.c;
  if (areExtentsKnown && !Require(endChannel <= input.Back(), "Invalid input offset.")) {
    return false;
  }
  return CheckMultiplier(layer.pitchMultiplier);
}

// Checks a layer that writes all of its inputs into one result. `layer.offsets` tells where in the
// result an input begins. `layer.pitchMultipliers` can leave gaps between its rows or pixels.
bool Check(const StoreLayer& layer) {
  const Shape& out = OutputShape(layer);
  for (const InputLink& link : layer.GetInputs()) {
    if (!CheckStoredInput(link.Get()->shape, out)) return false;
  }
  return Require(out.GetRank() >= 4, kOutputRank) &&
         Require(AreInputsInside(layer), "The input tensor should be a subset of output.") &&
         llvm::all_of(layer.pitchMultipliers, CheckMultiplier) &&
         Require(DoInputsFitWithGaps(layer), "The last pixel must be in the output range.");
}

// Checks a layer that copies an image to memory with another pitch. A pitch tells how much room the
// image has there: its width, height and channels, with padding.
bool Check(const RelayoutLayer& layer) {
  return Require(OutputShape(layer).GetRank() == 4, kOutputRank) &&
         CheckOutputShapeMatchesInput(layer) &&
         CheckPitch("input", layer.inputPitch, InputShape(layer)) &&
         CheckPitch("output", layer.outputPitch, OutputShape(layer));
}

}  // namespace quiren::qir::validation
