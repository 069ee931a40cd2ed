#pragma once

#include <cstdint>

#include "qir/DataType.h"

// Callers number depths, borders and the like in one way, the DSP in another. What the DSP doesn't
// know is logged and becomes -1.

namespace quiren::vpu {

enum CvDepth : int32_t { kU8 = 0, kS8 = 1, kU16 = 2, kS16 = 3, kS32 = 4 };
enum CvBorder : int32_t { kConstantBorder = 0, kReplicated = 1, kReflected = 4 };

// Invalid for one that isn't listed above.
qir::DataType GetCvDataType(int64_t depth);

int32_t ConvertCvDepth(int64_t depth);
int32_t ConvertKernelSize(int64_t width, int64_t height);
inline int32_t ConvertKernelSize(int64_t size) { return ConvertKernelSize(size, size); }
int32_t ConvertBorderType(int64_t border, float value = 0);
int32_t ConvertInterpolation(int64_t mode);
int32_t ConvertConnectivity(int64_t connectivity);
int32_t ConvertThresholdType(int64_t type);
// Of a type that is a depth and a number of channels.
int32_t GetCvTypeChannels(int64_t type);
// Which standard a conversion of colours follows.
int32_t ConvertCvtColorMode(int64_t mode);

}  // namespace quiren::vpu
