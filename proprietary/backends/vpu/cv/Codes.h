#pragma once

#include <cstdint>

#include "qir/DataType.h"

// Parameters of operations on images, such as types and borders, are numbers. Callers and the DSP
// can have different numbers for the same thing. Each function Convert...() takes the caller's
// number and returns that of the DSP. For a number that it doesn't know, the function logs an error
// and returns -1.

namespace quiren::vpu {

// The caller's numbers for a "depth", that is, the type of a pixel's channels.
enum CvDepth : int32_t { kU8 = 0, kS8 = 1, kU16 = 2, kS16 = 3, kS32 = 4 };

// The caller's numbers for the types of borders. The type says which values a filter reads where
// its window reaches beyond the edges of an image.
enum CvBorder : int32_t {
  kConstantBorder = 0,  // one value
  kReplicated = 1,      // the pixel at the edge
  kReflected = 4,       // the image, mirrored at the pixel at the edge
};

enum CvInterpolation : int32_t { kNearest = 0, kLinear = 1, kCubic = 2 };

// Returns DataType::Invalid for a number that isn't a CvDepth.
qir::DataType GetCvDataType(int64_t depth);

int32_t ConvertCvDepth(int64_t depth);
int32_t ConvertKernelSize(int64_t width, int64_t height);
inline int32_t ConvertKernelSize(int64_t size) { return ConvertKernelSize(size, size); }
// `value` is what the DSP reads beyond the edges of the image if the border is a kConstantBorder.
// The DSP has one number for such a border of zeros, and another one for all other values.
int32_t ConvertBorderType(int64_t border, float value = 0);
int32_t ConvertInterpolation(int64_t mode);
int32_t ConvertConnectivity(int64_t connectivity);
int32_t ConvertThresholdType(int64_t type);
// Returns the DSP's number for the colour standard that a conversion follows. `mode` is the
// parameter `cvtMode`, which stands for a conversion and a standard.
int32_t ConvertCvtColorMode(int64_t mode);

// Returns the number of channels of a "type", which is an integer that stands for a depth from 0 to
// 6 and a number of channels. Logs an error and returns -1 if there is no such type.
int32_t GetCvTypeChannels(int64_t type);

}  // namespace quiren::vpu
