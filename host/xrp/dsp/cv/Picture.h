#pragma once

#include "host/xrp/dsp/Operation.h"

namespace quiren::host::xrp {

// One channel, whose rows lie `pitch` elements apart.
template <class T>
struct Picture {
  T* pixels;
  int64_t width, height, pitch;

  T* Row(int64_t y) const { return pixels + y * pitch; }
};

// How many elements such a picture takes. The last row ends with its last pixel.
inline uint64_t CountPixels(int64_t width, int64_t height, int64_t pitch) {
  Require(width > 0 && height > 0 && pitch >= width, "a picture has no extent, or overlaps itself");
  return pitch * (height - 1) + width;
}

template <class T>
Picture<const T> InPicture(const Call& call, size_t slot, int32_t width, int32_t height,
                           int32_t pitch) {
  return {call.In<T>(slot, CountPixels(width, height, pitch)), width, height, pitch};
}

template <class T>
Picture<T> OutPicture(const Call& call, size_t slot, int32_t width, int32_t height, int32_t pitch) {
  return {call.Out<T>(slot, CountPixels(width, height, pitch)), width, height, pitch};
}

}  // namespace quiren::host::xrp
