#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// Layers that move blocks of a picture to another axis, the batch or the channels, and layers that
// place pictures in memory.

namespace quiren::qir::validation {
namespace {

constexpr auto N = Dimensions::N, H = Dimensions::H, W = Dimensions::W, C = Dimensions::C;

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

// Returns the distance in elements from the beginning of a tensor to its end, if its parts lie as
// far apart in memory as `multiplier` says. It is computed in floating point, which can't overflow.
double GetSpan(const Dimensions& dims, const NNMultiplier& multiplier) {
  const double pixel = dims[C], row = pixel * dims[W], picture = row * dims[H];
  // Returns the distance from the first to the last part, as a multiple of the part's size.
  const auto getDistance = [](uint32_t numParts, int32_t factor) {
    return (numParts - 1.0) * static_cast<uint32_t>(factor);
  };
  return getDistance(dims[N], multiplier.height) * picture +
         getDistance(dims[H], multiplier.width) * row +
         getDistance(dims[W], multiplier.channel) * pixel + pixel;
}

// Returns true if a tensor with the extents `input` lies within `out` when it begins at `offset`.
bool IsInside(const Dimensions& input, const NNTesseract& offset, const Dimensions& out) {
  const auto fits = [&](Dimensions::Index axis, uint64_t begin) {
    return begin + input[axis] <= out[axis];
  };
  return fits(N, offset.n) && fits(H, offset.h) && fits(W, offset.w) && fits(C, offset.c);
}

}  // namespace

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
  return Require(
             height > 0 && width > 0 && (input.IsDynamic() || IsMultiple(input[N], height * width)),
             "Invalid block size") &&
         Require(crops.GetRank() == 2, "Crops is a 2-D tensor.") &&
         Require(crops.dims() == Dimensions{2, 2}, "Invalid crops") &&
         Require(crops.type == DataType::Int32, "Data type of crops should be Int32");
}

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
  if (!AsConstant(layer.GetInput(kBlockSize))) return true;
  if (!CheckHasValues(layer, kBlockSize, 2) || !CheckHasValues(layer, kBlockPaddings, 4)) {
    return false;
  }
  const auto blockSize = GetInt32Values(layer, kBlockSize);
  const int64_t height = blockSize[0], width = blockSize[1];
  const auto pad = GetInt32Values(layer, kBlockPaddings);  // top, bottom, left, right
  return Require(height >= 1 && width >= 1, "Block size should be greater than 0.") &&
         (layer.HasDynamicOutput() ||
          (Require(
               out[H] * height == int64_t{input[H]} + pad[0] + pad[1],
               "Output height multiplied by block height should be input height plus padding.") &&
           Require(out[W] * width == int64_t{input[W]} + pad[2] + pad[3],
                   "Output width multiplied by block width should be input width plus padding.") &&
           Require(IsMultiple(out[N], height * width) && out[N] / (height * width) == input[N],
                   "Invalid block size.")));
}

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

  // Each input has an offset and a multiplier. They are checked only if all extents are known.
  const auto isUnknown = [&](size_t i) {
    return InputShape(layer, i).IsDynamic() || out.IsDynamic();
  };
  for (size_t i = 0; i < layer.offsets.size(); ++i) {
    if (!Require(
            i < inputs && (isUnknown(i) || IsInside(InputShape(layer, i), layer.offsets[i], out)),
            "The input tensor should be a subset of output.")) {
      return false;
    }
  }
  if (!llvm::all_of(layer.pitchMultipliers, CheckMultiplier)) return false;
  const double size = out.GetNumElements64().value_or(0);
  for (size_t i = 0; i < layer.pitchMultipliers.size(); ++i) {
    if (!Require(i < inputs && (isUnknown(i) ||
                                GetSpan(InputShape(layer, i), layer.pitchMultipliers[i]) <= size),
                 "The last pixel must be in the output range.")) {
      return false;
    }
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
