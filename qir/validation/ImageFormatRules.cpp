#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// The rules for layers that convert images to and from a compressed format (AFBC), or the raw data
// of a camera's sensor (Bayer). The rules for both directions are the same, with input and output
// exchanged.

namespace quiren::qir::validation {
namespace {

constexpr auto H = Dimensions::H, W = Dimensions::W, C = Dimensions::C;

// Return true if an image lies within a larger one, along the width or the height. It begins at
// `position` there, and `larger` has the extents of the larger image.
bool FitsInWidth(const Dimensions& image, NNSize position, const Pitch& larger) {
  return uint64_t{image[W]} + position.width <= larger.w;
}
bool FitsInHeight(const Dimensions& image, NNSize position, const Pitch& larger) {
  return uint64_t{image[H]} + position.height <= larger.h;
}

// The image that an AfbcCompressLayer reads, or that an AfbcDecompressLayer writes.
struct UncompressedImage {
  const char* name;             // "input" or "output", for the warnings
  const char* capitalisedName;  // "Input" or "Output"
  const Dimensions& extents;
};

// Checks that the uncompressed image lies within its frame, where it begins at `position`. The
// frame is what is stored in compressed form. It can be larger than the image.
bool CheckFitsInFrame(const UncompressedImage& image, NNSize position, const Pitch& frame) {
  const auto frameSize = Dimensions{frame.w, frame.h, frame.c}.GetNumElements64();
  const auto imageSize = image.extents.GetNumElements64();
  if (!frameSize || !imageSize || *frameSize < *imageSize) {
    return Fail("The {} ROI size out of range.", image.name);
  }
  if (!FitsInWidth(image.extents, position, frame)) {
    return Fail("{} width offset out of range.", image.capitalisedName);
  }
  if (!FitsInHeight(image.extents, position, frame)) {
    return Fail("{} height offset out of range.", image.capitalisedName);
  }
  return true;
}

// Checks that the image has as many channels as the mode says: three for RGB, and four for RGBA.
template <typename Mode>
bool CheckModeChannels(const UncompressedImage& image, Mode mode) {
  const uint32_t channels = image.extents[C];
  if (mode == Mode::kRGB && channels != 3) {
    return Fail("The {} channel of {} must be 3", image.name, mode);
  }
  if (mode == Mode::kRGBA && channels != 4) {
    return Fail("The {} channel of {} must be 4", image.name, mode);
  }
  return true;
}

// An image that is made of sensor data has four channels, since the sensor has two green samples
// for each red and blue one.
constexpr uint32_t kBayerChannels = 1, kRGBChannels = 4;

// Checks how many channels an image has. `side` is "Input" or "Output", for the warning.
bool CheckChannels(const char* side, const Dimensions& image, uint32_t channels) {
  return image[C] == channels || Fail("{} channel must be {}", side, channels);
}

// Checks that each row of sensor data fills whole bytes. Its samples follow each other without a
// gap, and have 10 or 12 bits. `side` is "Input" or "Output", for the warning.
bool CheckRowFillsBytes(const char* side, const Dimensions& bayer, uint64_t bitsPerSample) {
  const uint64_t bitsPerRow = bayer[W] * bitsPerSample;
  return bitsPerRow % 8 == 0 || Fail("{} width must be byte align", side);
}

// Checks that a part of an image, which begins at `position`, lies within the whole image.
bool CheckPartIsInside(const Dimensions& part, NNSize position, const Pitch& whole) {
  return (FitsInWidth(part, position, whole) && FitsInHeight(part, position, whole)) ||
         Fail("Invalid offset: {}", position);
}

}  // namespace

// Checks a layer that compresses an image into a frame. The frame has the extents `layer.pitch`,
// and can be larger than the image, which begins at `layer.offset` in it.
bool Check(const AfbcCompressLayer& layer) {
  const UncompressedImage image{"input", "Input", InputShape(layer)};
  return Require(image.extents.GetRank() == 4, kInputRank) &&
         CheckFitsInFrame(image, layer.offset, layer.pitch) && CheckModeChannels(image, layer.mode);
}

// Checks a layer that decompresses an image from a frame. The frame has the extents `layer.pitch`,
// and can be larger than the image, which begins at `layer.offset` in it.
bool Check(const AfbcDecompressLayer& layer) {
  const UncompressedImage image{"output", "Output", OutputShape(layer)};
  return Require(image.extents.GetRank() == 4, kOutputRank) &&
         CheckFitsInFrame(image, layer.offset, layer.pitch) && CheckModeChannels(image, layer.mode);
}

// Checks a layer that converts the raw data of a camera's sensor, `bayer`, to pixels. It can
// convert a part of an image: `pixels` has the extents of the part, `layer.offset` is where the
// part begins in the whole image, and `layer.outputPitch` has the extents of the whole image.
bool Check(const BayerToRGBLayer& layer) {
  const Shape &bayer = InputShape(layer), &pixels = OutputShape(layer);
  if (!Require(BaseType(bayer.type) == DataType::Raw, kInputType) ||
      !CheckRanks(layer, /*inputRank=*/4, /*outputRank=*/4)) {
    return false;
  }
  if (bayer.IsDynamic() || pixels.IsDynamic()) return true;  // the extents can't be checked

  const uint64_t bitsPerSample = layer.mode == BayerToRGBMode::kBayer10 ? 10 : 12;
  return CheckPitch("input", layer.inputPitch, bayer) &&
         CheckPitch("output", layer.outputPitch, pixels) &&
         CheckPartIsInside(pixels, layer.offset, layer.outputPitch) &&
         CheckRowFillsBytes("Input", bayer, bitsPerSample) &&
         CheckChannels("Input", bayer, kBayerChannels) &&
         CheckChannels("Output", pixels, kRGBChannels);
}

// Checks a layer that converts pixels to the raw data of a camera's sensor, `bayer`. It can convert
// a part of an image: `pixels` has the extents of the part, `layer.offset` is where the part begins
// in the whole image, and `layer.inputPitch` has the extents of the whole image.
bool Check(const RGBToBayerLayer& layer) {
  const Shape &pixels = InputShape(layer), &bayer = OutputShape(layer);
  if (!Require(BaseType(bayer.type) == DataType::Raw, kOutputType) ||
      !CheckRanks(layer, /*inputRank=*/4, /*outputRank=*/4)) {
    return false;
  }
  if (pixels.IsDynamic() || bayer.IsDynamic()) return true;  // the extents can't be checked

  const uint64_t bitsPerSample = layer.mode == RGBToBayerMode::kBayer10 ? 10 : 12;
  return CheckPitch("input", layer.inputPitch, pixels) &&
         CheckPitch("output", layer.outputPitch, bayer) &&
         CheckPartIsInside(pixels, layer.offset, layer.inputPitch) &&
         CheckRowFillsBytes("Output", bayer, bitsPerSample) &&
         CheckChannels("Input", pixels, kRGBChannels) &&
         CheckChannels("Output", bayer, kBayerChannels);
}

}  // namespace quiren::qir::validation
