#include <algorithm>

#include "qir/derivation/Rules.h"

// Kinds that trade extents of an NHWC tensor against one another, or place it in memory.

namespace quiren::qir::derivation {

Results Derive(const BatchToSpaceLayer& layer, Inputs in) {
  const auto block = GetValues(layer, 1), crops = GetValues(layer, 2);
  if (!HasRank(layer, in[0], 4) || !FixedAt(layer, "input shape", in[0], 0, 3) ||
      !HasValues(layer, "block size", block, 2) || !HasValues(layer, "crops", crops, 4) ||
      !Greater(layer, "blockSize", block[0], 0) || !Greater(layer, "blockSize", block[1], 0)) {
    return std::nullopt;
  }
  Extents out = Wide(in[0]);
  const int64_t cropH = int64_t{crops[0]} + crops[1], cropW = int64_t{crops[2]} + crops[3];
  const int64_t blockArea = int64_t{block[0]} * block[1];
  out[1] = Multiply(out[1], block[0]);
  out[2] = Multiply(out[2], block[1]);
  const bool fits =
      Multiple(layer, "input dimensions[0] % (blockSize[0] * blockSize[1])", out[0], blockArea) &&
      Greater(layer, "dimensions[1]", out[1], cropH, "crops[0] + crops[1]") &&
      Greater(layer, "dimensions[2]", out[2], cropW, "crops[2] + crops[3]");
  if (!fits) return std::nullopt;
  return Answer({{out[0] / blockArea, out[1] - cropH, out[2] - cropW, out[3]}});
}

Results Derive(const SpaceToBatchLayer& layer, Inputs in) {
  const auto block = GetValues(layer, 1), paddings = GetValues(layer, 2);
  const bool known =
      HasValues(layer, "block size", block, 2) && HasRank(layer, in[0], 4) &&
      FixedAt(layer, "input dimensions", in[0], 0, 2) &&
      HasValues(layer, "paddings", paddings, 4) &&
      llvm::all_of(paddings, [&](int32_t p) { return AtLeast(layer, "number of pad", p, 0); }) &&
      llvm::all_of(block, [&](int32_t b) { return Greater(layer, "blockSize", b, 0); });
  if (!known) return std::nullopt;
  Extents out = Wide(in[0]);
  out[1] += int64_t{paddings[0]} + paddings[1];
  out[2] += int64_t{paddings[2]} + paddings[3];
  if (!Multiple(layer, "dimensions[1] % blockSize[0]", out[1], block[0]) ||
      !Multiple(layer, "dimensions[2] % blockSize[1]", out[2], block[1])) {
    return std::nullopt;
  }
  return Answer({{Multiply(out[0], int64_t{block[0]} * block[1]), out[1] / block[0],
                  out[2] / block[1], out[3]}});
}

Results Derive(const DepthToSpaceLayer& layer, Inputs in) {
  const int64_t block = layer.blockSize;
  const bool fits =
      HasRank(layer, in[0], 4) && FixedAt(layer, "input shape", in[0], 1, 3) &&
      Greater(layer, "blockSize", block, 0) &&
      Multiple(layer, "input dimensions[3] % (blockSize * blockSize)", in[0][3], block * block);
  if (!fits) return std::nullopt;
  const Extents x = Wide(in[0]);
  return Answer({{x[0], Multiply(x[1], block), Multiply(x[2], block), x[3] / (block * block)}});
}

Results Derive(const SpaceToDepthLayer& layer, Inputs in) {
  const int64_t block = layer.blockSize;
  const bool fits = HasRank(layer, in[0], 4) && FixedAt(layer, "input dimensions", in[0], 1, 3) &&
                    Greater(layer, "blockSize", block, 0) &&
                    Multiple(layer, "input dimensions[1] % blockSize", in[0][1], block) &&
                    Multiple(layer, "input dimensions[2] % blockSize", in[0][2], block);
  if (!fits) return std::nullopt;
  const Extents x = Wide(in[0]);
  return Answer({{x[0], x[1] / block, x[2] / block, Multiply(x[3], block * block)}});
}

// Two by two samples of the sensor make one pixel of four channels.
Results Derive(const BayerToRGBLayer& layer, Inputs in) {
  const bool fits = HasRank(layer, in[0], 4) && FixedAt(layer, "input dimensions", in[0], 1, 3) &&
                    Multiple(layer, "input dimensions[1] % 2", in[0][1], 2) &&
                    Multiple(layer, "input dimensions[2] % 2", in[0][2], 2);
  if (!fits) return std::nullopt;
  const Extents x = Wide(in[0]);
  return Answer({{x[0], x[1] / 2, x[2] / 2, 4 * x[3]}});
}

Results Derive(const RGBToBayerLayer& layer, Inputs in) {
  const bool fits = HasRank(layer, in[0], 4) && FixedAt(layer, "input shape", in[0], 1, 3) &&
                    Multiple(layer, "input dimensions[3] % (2 * 2)", in[0][3], 4);
  if (!fits) return std::nullopt;
  const Extents x = Wide(in[0]);
  return Answer({{x[0], 2 * x[1], 2 * x[2], x[3] / 4}});
}

Results Derive(const LoadLayer& layer, Inputs in) {
  Extents out = Wide(layer.GetOutput()->shape);
  if (!Greater(layer, "input rank", in[0].GetRank(), 0) ||
      !HasRank(layer, layer.GetOutput()->shape, 4, "output rank")) {
    return std::nullopt;
  }
  LogWarning("{}: derive only the first dim.", layer.GetKindName());
  out[0] = in[0][0];
  return Answer({out});
}

// As large as it takes to hold the last element of every input.
Results Derive(const StoreLayer& layer, Inputs in) {
  if (!Equal(layer, "number of inputs", in.size(), layer.offsets.size(), "number of offsets") ||
      !Equal(layer, "number of inputs", in.size(), layer.pitchMultipliers.size(),
             "number of pitchMultipliers")) {
    return std::nullopt;
  }
  Extents out(4, 0);
  for (size_t i = 0; i < in.size(); ++i) {
    if (!HasRank(layer, in[i], 4) || !Fixed(layer, "input shape", in[i])) return std::nullopt;
    const Extents x = Wide(in[i]);
    const NNTesseract& offset = layer.offsets[i];
    const NNMultiplier& step = layer.pitchMultipliers[i];
    // Each axis moves by the multiplier of the next inner one, as when the layer is validated.
    const auto last = [](int64_t extent, int32_t factor) {
      return Multiply(extent - 1, static_cast<uint32_t>(factor));
    };
    const int64_t needed[] = {last(x[0], step.height) + offset.n + 1,
                              last(x[1], step.width) + offset.h + 1,
                              last(x[2], step.channel) + offset.w + 1, x[3] + offset.c};
    for (size_t axis = 0; axis < 4; ++axis) out[axis] = std::max(out[axis], needed[axis]);
  }
  return Answer({out});
}

Results Derive(const RelayoutLayer& layer, Inputs in) {
  const bool fits = HasRank(layer, in[0], 4) && FixedAt(layer, "input height", in[0], 1) &&
                    FixedAt(layer, "input width", in[0], 2) &&
                    FixedAt(layer, "input channel", in[0], 3) &&
                    Require(validation::PitchCovers(layer.inputPitch, in[0]) &&
                                validation::PitchCovers(layer.outputPitch, in[0]),
                            "Dimensions should be less than or equal to pitches");
  if (!fits) return std::nullopt;
  return Answer({Wide(in[0])});
}

}  // namespace quiren::qir::derivation
