#include "proprietary/backends/vpu/cv/Codes.h"

#include "common/Log.h"

namespace quiren::vpu {

qir::DataType GetCvDataType(int64_t depth) {
  using enum qir::DataType;
  constexpr qir::DataType kTypes[] = {UInt8, Int8, UInt16, Int16, Int32};
  return depth >= 0 && depth < int64_t{std::size(kTypes)} ? kTypes[depth] : Invalid;
}

int32_t ConvertCvDepth(int64_t depth) {
  if (depth == kU8) return 0;
  if (depth == kS16) return 1;
  LogError("Unknown opencv depth {}", depth);
  return -1;
}

int32_t ConvertKernelSize(int64_t width, int64_t height) {
  // Sizes of 3, 5 and 7 become 0, 1 and 2.
  const bool isKnown = width == 3 || width == 5 || width == 7;
  if (isKnown && width == height) return (width - 3) / 2;
  LogError("Unknown kernel size {}x{}", width, height);
  return -1;
}

int32_t ConvertBorderType(int64_t border, float value) {
  if (border == kConstantBorder) return value != 0;  // 0 for zeros, 1 for any other value
  if (border == kReplicated) return 2;
  if (border == kReflected) return 3;
  LogError("Unknown opencv border type {}", border);
  return -1;
}

int32_t ConvertInterpolation(int64_t mode) {
  if (mode >= kNearest && mode <= kCubic) return mode;  // the DSP has the same numbers
  LogError("Unknown interpolation mode {}", mode);
  return -1;
}

int32_t ConvertConnectivity(int64_t connectivity) {
  if (connectivity == 4) return 0;
  if (connectivity == 8) return 1;
  LogError("Notsupported connectivity : {}", connectivity);
  return -1;
}

int32_t ConvertThresholdType(int64_t type) {
  constexpr int64_t kToZero = 3;  // what isn't above the threshold becomes 0
  if (type == kToZero) return 2;
  LogError("Unknown thresholdType {}", type);
  return -1;
}

int32_t GetCvTypeChannels(int64_t type) {
  // A type is depth + 8 * (channels - 1), for up to four channels. There is no depth 7.
  if (type >= 0 && type < 32 && type % 8 != 7) return type / 8 + 1;
  LogError("Unknown opencv data type {}", type);
  return -1;
}

int32_t ConvertCvtColorMode(int64_t mode) {
  if (mode >= 0 && mode < 10) return 1 - mode % 2;  // modes come in pairs, one for each standard
  if (mode == 10 || mode == 11) return 255;         // images with four channels have only one
  LogError("Unknown cvtColor spec, qcv_cvtColor_Mode: {}", mode);
  return -1;
}

}  // namespace quiren::vpu
