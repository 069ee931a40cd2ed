#include <algorithm>

#include "qir/derivation/Rules.h"

// Layers that move blocks of a picture to another axis, the batch or the channels, and layers that
// place pictures in memory.

namespace quiren::qir::derivation {
namespace {

constexpr uint32_t N = 0, H = 1, W = 2, C = 3;  // the axes of these tensors

}  // namespace

Results Derive(const BatchToSpaceLayer& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  const auto block = GetInt32Values(layer, kBlockSize), crops = GetInt32Values(layer, kCrops);
  if (!CheckRank(layer, input, 4) || !CheckNotDynamicAt(layer, "input shape", input, N, C) ||
      !CheckHasValues(layer, "block size", block, 2) || !CheckHasValues(layer, "crops", crops, 4) ||
      !CheckGreater(layer, "blockSize", block[0], 0) ||
      !CheckGreater(layer, "blockSize", block[1], 0)) {
    return std::nullopt;
  }

  // The pixels of `blockArea` pictures are interleaved to one larger picture. `crops` says how many
  // of its rows are cut off at the top and bottom, and how many columns on the left and right.
  Extents out = ToExtents(input);
  const int64_t cropH = int64_t{crops[0]} + crops[1], cropW = int64_t{crops[2]} + crops[3];
  const int64_t blockArea = int64_t{block[0]} * block[1];
  out[H] = Multiply(out[H], block[0]);
  out[W] = Multiply(out[W], block[1]);
  const bool fits = CheckMultiple(layer, "input dimensions[0] % (blockSize[0] * blockSize[1])",
                                  out[N], blockArea) &&
                    CheckGreater(layer, "dimensions[1]", out[H], cropH, "crops[0] + crops[1]") &&
                    CheckGreater(layer, "dimensions[2]", out[W], cropW, "crops[2] + crops[3]");
  if (!fits) return std::nullopt;
  return MakeResults({{out[N] / blockArea, out[H] - cropH, out[W] - cropW, out[C]}});
}

Results Derive(const SpaceToBatchLayer& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  const auto block = GetInt32Values(layer, kBlockSize),
             paddings = GetInt32Values(layer, kBlockPaddings);
  const bool fits =
      CheckHasValues(layer, "block size", block, 2) && CheckRank(layer, input, 4) &&
      CheckNotDynamicAt(layer, "input dimensions", input, N, W) &&
      CheckHasValues(layer, "paddings", paddings, 4) &&
      llvm::all_of(paddings, [&](int32_t p) { return AtLeast(layer, "number of pad", p, 0); }) &&
      llvm::all_of(block, [&](int32_t b) { return CheckGreater(layer, "blockSize", b, 0); });
  if (!fits) return std::nullopt;

  Extents out = ToExtents(input);
  out[H] += int64_t{paddings[0]} + paddings[1];
  out[W] += int64_t{paddings[2]} + paddings[3];
  if (!CheckMultiple(layer, "dimensions[1] % blockSize[0]", out[H], block[0]) ||
      !CheckMultiple(layer, "dimensions[2] % blockSize[1]", out[W], block[1])) {
    return std::nullopt;
  }
  return MakeResults({{Multiply(out[N], int64_t{block[0]} * block[1]), out[H] / block[0],
                       out[W] / block[1], out[C]}});
}

Results Derive(const DepthToSpaceLayer& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  const int64_t block = layer.blockSize;
  const bool fits = CheckRank(layer, input, 4) &&
                    CheckNotDynamicAt(layer, "input shape", input, H, C) &&
                    CheckGreater(layer, "blockSize", block, 0) &&
                    CheckMultiple(layer, "input dimensions[3] % (blockSize * blockSize)", input[C],
                                  block * block);
  if (!fits) return std::nullopt;
  const Extents extents = ToExtents(input);
  return MakeResults({{extents[N], Multiply(extents[H], block), Multiply(extents[W], block),
                       extents[C] / (block * block)}});
}

Results Derive(const SpaceToDepthLayer& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  const int64_t block = layer.blockSize;
  const bool fits = CheckRank(layer, input, 4) &&
                    CheckNotDynamicAt(layer, "input dimensions", input, H, C) &&
                    CheckGreater(layer, "blockSize", block, 0) &&
                    CheckMultiple(layer, "input dimensions[1] % blockSize", input[H], block) &&
                    CheckMultiple(layer, "input dimensions[2] % blockSize", input[W], block);
  if (!fits) return std::nullopt;
  const Extents extents = ToExtents(input);
  return MakeResults(
      {{extents[N], extents[H] / block, extents[W] / block, Multiply(extents[C], block * block)}});
}

// Two by two samples of the sensor make a pixel with four channels.
Results Derive(const BayerToRGBLayer& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  const bool fits = CheckRank(layer, input, 4) &&
                    CheckNotDynamicAt(layer, "input dimensions", input, H, C) &&
                    CheckMultiple(layer, "input dimensions[1] % 2", input[H], 2) &&
                    CheckMultiple(layer, "input dimensions[2] % 2", input[W], 2);
  if (!fits) return std::nullopt;
  const Extents extents = ToExtents(input);
  return MakeResults({{extents[N], extents[H] / 2, extents[W] / 2, 4 * extents[C]}});
}

Results Derive(const RGBToBayerLayer& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  const bool fits = CheckRank(layer, input, 4) &&
                    CheckNotDynamicAt(layer, "input shape", input, H, C) &&
                    CheckMultiple(layer, "input dimensions[3] % (2 * 2)", input[C], 4);
  if (!fits) return std::nullopt;
  const Extents extents = ToExtents(input);
  return MakeResults({{extents[N], 2 * extents[H], 2 * extents[W], extents[C] / 4}});
}

// A LoadLayer can copy a part of its input. So only the first extent of the result follows from it;
// the others stay as they were compiled.
Results Derive(const LoadLayer& layer, Inputs inputs) {
  Extents out = ToExtents(layer.GetOutput()->shape);
  if (!CheckGreater(layer, "input rank", inputs[0].GetRank(), 0) ||
      !CheckRank(layer, layer.GetOutput()->shape, 4, "output rank")) {
    return std::nullopt;
  }
  LogWarning("{}: derive only the first dim.", layer.GetKindName());
  out[N] = inputs[0][0];
  return MakeResults({out});
}

// The layer writes all inputs into one tensor. The result has to be large enough for the last
// element of each.
Results Derive(const StoreLayer& layer, Inputs inputs) {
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
    // Returns where the last part begins if each lies `factor` parts after the one before it. See
    // NNMultiplier for which factor belongs to which axis.
    const auto getLast = [](int64_t extent, int32_t factor) {
      return Multiply(extent - 1, static_cast<uint32_t>(factor));
    };
    const int64_t needed[] = {getLast(extents[N], multiplier.height) + offset.n + 1,
                              getLast(extents[H], multiplier.width) + offset.h + 1,
                              getLast(extents[W], multiplier.channel) + offset.w + 1,
                              extents[C] + offset.c};
    for (size_t axis = 0; axis < 4; ++axis) out[axis] = std::max(out[axis], needed[axis]);
  }
  return MakeResults({out});
}

Results Derive(const RelayoutLayer& layer, Inputs inputs) {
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
