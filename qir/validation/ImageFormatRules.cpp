#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// The rules for layers that convert images to and from a compressed format (AFBC), or the raw data
// of a camera's sensor (Bayer). The rules for both directions are the same, with input and output
// exchanged.

namespace quiren::qir::validation {
namespace {

constexpr auto H = Dimensions::H, W = Dimensions::W, C = Dimensions::C;

// Return true if the pitch has room for the image at the offset.
bool IsWideEnough(const Pitch& pitch, const Dimensions& image, NNSize offset) {
  return pitch.w >= uint64_t{image[W]} + offset.width;
}
bool IsHighEnough(const Pitch& pitch, const Dimensions& image, NNSize offset) {
  return pitch.h >= uint64_t{image[H]} + offset.height;
}

// Checks an AfbcCompressLayer or an AfbcDecompressLayer. They convert an image to a compressed
// format, or back. `image` is the one that isn't compressed: the input of the first layer, and the
// output of the second one. `pitch` and `offset` tell where it lies in memory.
template <typename T>
bool CheckAfbc(const T& layer) {
  using Mode = decltype(layer.mode);
  constexpr bool kCompress = std::is_same_v<T, AfbcCompressLayer>;
  constexpr const char* kSide = kCompress ? "input" : "output";
  constexpr const char* kCapitalSide = kCompress ? "Input" : "Output";
  const Dimensions& image = kCompress ? InputShape(layer) : OutputShape(layer);
  const Pitch& pitch = layer.pitch;
  if (!Require(image.GetRank() == 4, kCompress ? kInputRank : kOutputRank)) return false;

  // The memory must have room for the image, also behind the offset.
  const auto room = Dimensions{pitch.w, pitch.h, pitch.c}.GetNumElements64();
  const auto needed = image.GetNumElements64();
  if (!room || !needed || *room < *needed) return Fail("The {} ROI size out of range.", kSide);
  if (!IsWideEnough(pitch, image, layer.offset)) {
    return Fail("{} width offset out of range.", kCapitalSide);
  }
  if (!IsHighEnough(pitch, image, layer.offset)) {
    return Fail("{} height offset out of range.", kCapitalSide);
  }

  // Two of the modes tell how many channels the image has.
  if (layer.mode != Mode::kRGB && layer.mode != Mode::kRGBA) return true;
  const uint32_t channels = layer.mode == Mode::kRGB ? 3 : 4;
  return image[C] == channels ||
         Fail("The {} channel of {} must be {}", kSide, layer.mode, channels);
}

// Checks a BayerToRGBLayer or an RGBToBayerLayer, which does the opposite. `bayer` is the raw data
// of the sensor, and `rgb` the image: one is the layer's input, and the other one its output.
template <typename T>
bool CheckBayer(const T& layer) {
  constexpr bool kFromBayer = std::is_same_v<T, BayerToRGBLayer>;

  // A pixel has four channels, since the sensor has two green samples for each red and blue one.
  constexpr uint32_t kInputChannels = kFromBayer ? 1 : 4, kOutputChannels = kFromBayer ? 4 : 1;
  const Shape &input = InputShape(layer), &out = OutputShape(layer);
  const Shape &bayer = kFromBayer ? input : out, &rgb = kFromBayer ? out : input;
  const Pitch& rgbPitch = kFromBayer ? layer.outputPitch : layer.inputPitch;

  // From here on, `kFromBayer` only decides what the warnings say.
  if (!Require(BaseType(bayer.type) == DataType::Raw, kFromBayer ? kInputType : kOutputType) ||
      !CheckRanks(layer, /*inputRank=*/4, /*outputRank=*/4)) {
    return false;
  }
  if (input.IsDynamic() || out.IsDynamic()) return true;

  if (!CheckPitch("input", layer.inputPitch, input) ||
      !CheckPitch("output", layer.outputPitch, out)) {
    return false;
  }
  if (!IsWideEnough(rgbPitch, rgb, layer.offset) || !IsHighEnough(rgbPitch, rgb, layer.offset)) {
    return Fail("Invalid offset: {}", layer.offset);
  }

  // The samples of the sensor follow each other without a gap, but each row must fill whole bytes.
  const uint64_t bitsPerSample = layer.mode == decltype(layer.mode)::kBayer10 ? 10 : 12;
  const uint64_t bitsPerRow = bayer[W] * bitsPerSample;
  if (bitsPerRow % 8 != 0) {
    return Fail("{} width must be byte align", kFromBayer ? "Input" : "Output");
  }

  if (input[C] != kInputChannels) return Fail("Input channel must be {}", kInputChannels);
  if (out[C] != kOutputChannels) return Fail("Output channel must be {}", kOutputChannels);
  return true;
}

}  // namespace

bool Check(const AfbcCompressLayer& layer) { return CheckAfbc(layer); }
bool Check(const AfbcDecompressLayer& layer) { return CheckAfbc(layer); }
bool Check(const BayerToRGBLayer& layer) { return CheckBayer(layer); }
bool Check(const RGBToBayerLayer& layer) { return CheckBayer(layer); }

}  // namespace quiren::qir::validation
