#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// Compressed pictures and raw sensor data. The two directions of a conversion have the same rules,
// with input and output exchanged.

namespace quiren::qir::validation {
namespace {

constexpr auto H = Dimensions::H, W = Dimensions::W, C = Dimensions::C;

bool IsWideEnough(const Pitch& pitch, const Dimensions& picture, NNSize offset) {
  return pitch.w >= uint64_t{picture[W]} + offset.width;
}
bool IsHighEnough(const Pitch& pitch, const Dimensions& picture, NNSize offset) {
  return pitch.h >= uint64_t{picture[H]} + offset.height;
}

template <typename T>
bool CheckAfbc(const T& layer) {
  using Mode = decltype(layer.mode);
  constexpr bool kCompress = std::is_same_v<T, AfbcCompressLayer>;
  constexpr const char* kSide = kCompress ? "input" : "output";
  constexpr const char* kCapitalSide = kCompress ? "Input" : "Output";
  const Dimensions& picture = kCompress ? In(layer) : Out(layer);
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
  constexpr uint32_t kInputChannels = kFromBayer ? 1 : 4, kOutputChannels = kFromBayer ? 4 : 1;
  const Shape &input = In(layer), &out = Out(layer);
  const Shape &bayer = kFromBayer ? input : out, &rgb = kFromBayer ? out : input;
  const Pitch& rgbPitch = kFromBayer ? layer.outputPitch : layer.inputPitch;
  if (!Require(BaseType(bayer.type) == DataType::Raw, kFromBayer ? kInputType : kOutputType) ||
      !CheckRanks(layer, 4, 4)) {
    return false;
  }
  if (input.IsDynamic() || out.IsDynamic()) return true;

  // Samples are packed, but a row begins with a byte.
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
