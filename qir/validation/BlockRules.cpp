#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// The rules for layers that move blocks of an image to another axis, the batch or the channels, and
// for layers that place images in memory.

namespace quiren::qir::validation {
namespace {

constexpr auto N = Dimensions::N, H = Dimensions::H, W = Dimensions::W, C = Dimensions::C;

// Checks what all layers that move blocks have in common.
bool CheckBlockTensors(const Layer& layer) {
  return CheckOutputTypeMatchesInput(layer) &&
         CheckRanks(layer, /*inputRank=*/4, /*outputRank=*/4) &&
         CheckSameQuantization(InputShape(layer), OutputShape(layer));
}

bool CheckMultiplier(const NNMultiplier& multiplier) {
  return Require(multiplier.height != 0, "Multiplier of height dimension should not be zero.") &&
         Require(multiplier.width != 0, "Multiplier of width dimension should not be zero.") &&
         Require(multiplier.channel != 0, "Multiplier of channel dimension should not be zero.");
}

// Returns how many elements lie between the beginning of a tensor and its end if it is written with
// gaps: the multiplier 2 leaves out every second image, row or pixel. The number is computed in
// floating point, so that it can't overflow.
double GetSpan(const Dimensions& dims, const NNMultiplier& multiplier) {
  const double pixelSize = dims[C], rowSize = pixelSize * dims[W], imageSize = rowSize * dims[H];

  // Returns how far the last of `count` images, rows or pixels lies behind the first one, in units
  // of their size. Only a LoadLayer can have negative factors: here they are read as unsigned
  // numbers, which are too large for any result.
  const auto getDistanceOfLast = [](uint32_t count, int32_t factor) {
    return (count - 1.0) * static_cast<uint32_t>(factor);
  };

  // The multipliers have the names of the distances that they multiply: `height` is for that
  // between images, `width` for that between rows, and `channel` for that between pixels.
  return getDistanceOfLast(dims[N], multiplier.height) * imageSize +
         getDistanceOfLast(dims[H], multiplier.width) * rowSize +
         getDistanceOfLast(dims[W], multiplier.channel) * pixelSize + pixelSize;
}

// Returns true if a tensor with the extents `input` lies within `out` when it begins at `offset`.
bool IsInside(const Dimensions& input, const NNTesseract& offset, const Dimensions& out) {
  const auto fits = [&](Dimensions::Index axis, uint64_t begin) {
    return begin + input[axis] <= out[axis];
  };
  return fits(N, offset.n) && fits(H, offset.h) && fits(W, offset.w) && fits(C, offset.c);
}

}  // namespace

// Checks a layer that interleaves the pixels of several images to one larger image. Each image of
// the result is made of `height * width` images of the batch.
bool Check(const BatchToSpaceLayer& layer) {
  const Shape &input = InputShape(layer), &crops = InputShape(layer, kCrops);
  if (!CheckBlockTensors(layer) ||
      !CheckInt32Vector(InputShape(layer, kBlockSize), 2, "BlockSize sould be a 1-D tensor.",
                        "Type of blockSize should be int32.", "BlockSize has two elements.") ||
      !CheckHasValues(layer, kBlockSize, 2)) {
    return false;
  }

  const auto blockSize = GetInt32Values(layer, kBlockSize);
  const int64_t height = blockSize[0], width = blockSize[1];
  const bool isBlockValid =
      height > 0 && width > 0 && (input.IsDynamic() || IsMultiple(input[N], height * width));

  // `crops` holds how many rows are removed at the top and at the bottom, and how many columns on
  // the left and on the right.
  return Require(isBlockValid, "Invalid block size") &&
         Require(crops.GetRank() == 2, "Crops is a 2-D tensor.") &&
         Require(crops.dims() == Dimensions{2, 2}, "Invalid crops") &&
         Require(crops.type == DataType::Int32, "Data type of crops should be Int32");
}

// Checks a layer that pads an image, cuts it into blocks of `height` times `width` pixels, and
// makes a smaller image of the pixels at each place in the blocks.
bool Check(const SpaceToBatchLayer& layer) {
  const Shape &input = InputShape(layer), &out = OutputShape(layer),
              &paddings = InputShape(layer, kBlockPaddings);
  if (!CheckBlockTensors(layer) ||
      !CheckInt32Vector(InputShape(layer, kBlockSize), 2, "Block size should be a 1-D tensor.",
                        "The data type of block size should be Int32.",
                        "The size of block size should be 2.") ||
      !Require(paddings.type == DataType::Int32, "The data type of padding should be Int32.") ||
      !Require(paddings.GetRank() == 2, "Padding should be a 2-D tensor.") ||
      !Require(paddings.dims() == Dimensions{2, 2}, "Each dimension of padding has 2 elements.")) {
    return false;
  }

  // The extents can only be checked if the size of the blocks is known.
  if (!AsConstant(layer.GetInput(kBlockSize))) return true;
  if (!CheckHasValues(layer, kBlockSize, 2) || !CheckHasValues(layer, kBlockPaddings, 4)) {
    return false;
  }
  const auto blockSize = GetInt32Values(layer, kBlockSize);
  const int64_t height = blockSize[0], width = blockSize[1];
  const auto pad = GetInt32Values(layer, kBlockPaddings);  // top, bottom, left, right
  if (!Require(height >= 1 && width >= 1, "Block size should be greater than 0.")) return false;
  if (layer.HasDynamicOutput()) return true;

  const int64_t paddedHeight = int64_t{input[H]} + pad[0] + pad[1];
  const int64_t paddedWidth = int64_t{input[W]} + pad[2] + pad[3];
  const int64_t imagesPerInput = height * width;  // one for each place in a block
  return Require(out[H] * height == paddedHeight,
                 "Output height multiplied by block height should be input height plus padding.") &&
         Require(out[W] * width == paddedWidth,
                 "Output width multiplied by block width should be input width plus padding.") &&
         Require(IsMultiple(out[N], imagesPerInput) && out[N] / imagesPerInput == input[N],
                 "Invalid block size.");
}

// Checks a layer that spreads the channels of each pixel over a block of `block` times `block`
// pixels.
bool Check(const DepthToSpaceLayer& layer) {
  const Dimensions &input = InputShape(layer), &out = OutputShape(layer);
  const int64_t block = layer.blockSize;
  return CheckBlockTensors(layer) &&
         Require(block >= 1, "Block size should be greater than or equal to 1.") &&
         Require(input.IsDynamic() || IsMultiple(input[C], block * block), "Invalid block size.") &&
         Require(input.IsDynamic() || layer.HasDynamicOutput() ||
                     (block * input[H] == out[H] && block * input[W] == out[W]),
                 "Invalid block size.");
}

// Checks a layer that turns each block of `block` times `block` pixels into a single pixel, which
// has the channels of all of them.
bool Check(const SpaceToDepthLayer& layer) {
  const Dimensions &input = InputShape(layer), &out = OutputShape(layer);
  const int64_t block = layer.blockSize;
  return CheckBlockTensors(layer) &&
         Require(layer.HasDynamicOutput() || input.IsDynamic() ||
                     (block >= 1 && IsMultiple(out[C], block * block) &&
                      out[C] / (block * block) == input[C] && IsMultiple(input[H], block) &&
                      IsMultiple(input[W], block)),
                 "Invalid block size.");
}

bool Check(const LoadLayer& layer) {
  const Shape &input = InputShape(layer), &out = OutputShape(layer);
  return CheckOutputTypeMatchesInput(layer) &&
         Require(input.IsDynamic() || layer.HasDynamicOutput() ||
                     input.Back() >= uint64_t{out.Back()} + layer.offset.c,
                 "Invalid input offset.") &&
         CheckMultiplier(layer.pitchMultiplier);
}

// Checks a layer that writes all of its inputs into one result, each at an offset of its own, and
// possibly with gaps between its rows or pixels.
bool Check(const StoreLayer& layer) {
  const Shape& out = OutputShape(layer);
  const size_t inputs = layer.GetNumInputs();
  for (const InputLink& link : layer.GetInputs()) {
    if (!Require(IsTypeCompatible(link.Get()->shape, out), kOutputTypeDiffers) ||
        !CheckSameQuantization(link.Get()->shape, out) ||
        !Require(link.Get()->shape.GetRank() >= 4, kInputRank)) {
      return false;
    }
  }
  if (!Require(out.GetRank() >= 4, kOutputRank)) return false;

  // Each input must lie within the result at its offset. That can be checked only if all extents
  // are known.
  const auto isDynamic = [&](size_t i) {
    return InputShape(layer, i).IsDynamic() || out.IsDynamic();
  };
  for (size_t i = 0; i < layer.offsets.size(); ++i) {
    const bool fits =
        i < inputs && (isDynamic(i) || IsInside(InputShape(layer, i), layer.offsets[i], out));
    if (!Require(fits, "The input tensor should be a subset of output.")) return false;
  }

  // An input can be written with gaps: if `width` of its multiplier is 2, it fills only every
  // second row. From its first to its last element, gaps included, it mustn't be longer than the
  // result.
  if (!llvm::all_of(layer.pitchMultipliers, CheckMultiplier)) return false;
  const double resultSize = out.GetNumElements64().value_or(0);
  for (size_t i = 0; i < layer.pitchMultipliers.size(); ++i) {
    const bool fits =
        i < inputs &&
        (isDynamic(i) || GetSpan(InputShape(layer, i), layer.pitchMultipliers[i]) <= resultSize);
    if (!Require(fits, "The last pixel must be in the output range.")) return false;
  }
  return true;
}

bool Check(const RelayoutLayer& layer) {
  return Require(OutputShape(layer).GetRank() == 4, kOutputRank) &&
         CheckOutputShapeMatchesInput(layer) &&
         CheckPitch("input", layer.inputPitch, InputShape(layer)) &&
         CheckPitch("output", layer.outputPitch, OutputShape(layer));
}

}  // namespace quiren::qir::validation
