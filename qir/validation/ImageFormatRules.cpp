#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// Layers that convert pictures to and from a compressed format (AFBC) or the raw data of a camera's
// sensor (Bayer). Both directions of a conversion have the same rules, but for input and output
// being exchanged.

namespace quiren::qir::validation {
namespace {

constexpr auto H = Dimensions::H, W = Dimensions::W, C = Dimensions::C;

// Return true if the pitch has room for the picture at the offset.
bool IsWideEnough(const Pitch& pitch, const Dimensions& picture, NNSize offset) {
  return pitch.w >= uint64_t{picture[W]} + offset.width;
}
bool IsHighEnough(const Pitch& pitch, const Dimensions& picture, NNSize offset) {
  return pitch.h >= uint64_t{picture[H]} + offset.height;
}

// `picture` is the side that isn't compressed.
template <typename T>
bool CheckAfbc(const T& layer) {
  using Mode = decltype(layer.mode);
  constexpr bool kCompress = std::is_same_v<T, AfbcCompressLayer>;
  constexpr const char* kSide = kCompress ? "input" : "output";
  constexpr const char* kCapitalSide = kCompress ? "Input" : "Output";
  const Dimensions& picture = kCompress ? InputShape(layer) : OutputShape(layer);
  const Pitch& pitch = layer.pitch;
  if (!Require(picture.GetRank() == 4, kCompress ? kInputRank : kOutputRank)) return false;

  const auto room = Dimensions{pitch.w, pitch.h, pitch.c}.GetNumElements64();
  const auto needed = picture.GetNumElements64();
  if (!room || !needed || *room < *needed) return Fail("The {} ROI size out of range.", kSide);
  if (!IsWideEnough(pitch, picture, layer.offset)) {
    return Fail("{} width offset out of range.", kCapitalSide);
  }
  if (!IsHighEnough(pitch, picture, layer.offset)) {
    return Fail("{} height offset out of range.", kCapitalSide);
  }
  if (layer.mode != Mode::kRGB && layer.mode != Mode::kRGBA) return true;
  const uint32_t channels = layer.mode == Mode::kRGB ? 3 : 4;
  return picture[C] == channels ||
         Fail("The {} channel of {} must be {}", kSide, layer.mode, channels);
}

template <typename T>
bool CheckBayer(const T& layer) {
  constexpr bool kFromBayer = std::is_same_v<T, BayerToRGBLayer>;
  // A pixel has four channels, since the sensor has two green samples for each red and blue one.
  constexpr uint32_t kInputChannels = kFromBayer ? 1 : 4, kOutputChannels = kFromBayer ? 4 : 1;
  const Shape &input = InputShape(layer), &out = OutputShape(layer);
  const Shape &bayer = kFromBayer ? input : out, &rgb = kFromBayer ? out : input;
  const Pitch& rgbPitch = kFromBayer ? layer.outputPitch : layer.inputPitch;
  if (!Require(BaseType(bayer.type) == DataType::Raw, kFromBayer ? kInputType : kOutputType) ||
      !CheckRanks(layer, /*inputRank=*/4, /*outputRank=*/4)) {
    return false;
  }
  if (input.IsDynamic() || out.IsDynamic()) return true;

  // Samples of 10 or 12 bits follow each other without a gap, but each row must fill whole bytes.
  const uint64_t bits = layer.mode == decltype(layer.mode)::kBayer10 ? 10 : 12;
  return CheckPitch("input", layer.inputPitch, input) &&
         CheckPitch("output", layer.outputPitch, out) &&
         ((IsWideEnough(rgbPitch, rgb, layer.offset) &&
           IsHighEnough(rgbPitch, rgb, layer.offset)) ||
          Fail("Invalid offset: {}", layer.offset)) &&
         (bayer[W] * bits % 8 == 0 ||
          Fail("{} width must be byte align", kFromBayer ? "Input" : "Output")) &&
         (input[C] == kInputChannels || Fail("Input channel must be {}", kInputChannels)) &&
         (out[C] == kOutputChannels || Fail("Output channel must be {}", kOutputChannels));
}

}  // namespace

bool Check(const AfbcCompressLayer& layer) { return CheckAfbc(layer); }
bool Check(const AfbcDecompressLayer& layer) { return CheckAfbc(layer); }
bool Check(const BayerToRGBLayer& layer) { return CheckBayer(layer); }
bool Check(const RGBToBayerLayer& layer) { return CheckBayer(layer); }

}  // namespace quiren::qir::validation
