#include "proprietary/backends/zuna/v3/LayerChecks.h"

#include <cmath>

#include "common/Arithmetic.h"

namespace quiren::zuna::V3_0 {
namespace {

using qir::DataType;
using qir::Dimensions;

// Returns whether `second` must be repeated along `axis` to match `first`. Returns true only if
// `second` has one element along this axis, `first` has several, and both have the same height and
// width.
bool IsBroadcast(const Dimensions& first, const Dimensions& second, Dimensions::Index axis) {
  const auto large = TryNormalizeTo4D(first), small = TryNormalizeTo4D(second);
  if (!large || !small || large->IsDynamic() || small->IsDynamic()) return false;
  const bool haveSameImageSize = (*large)[Dimensions::H] == (*small)[Dimensions::H] &&
                                 (*large)[Dimensions::W] == (*small)[Dimensions::W];
  return large->GetNumElements64() > small->GetNumElements64() && haveSameImageSize &&
         (*large)[axis] != (*small)[axis] && (*small)[axis] == 1;
}

}  // namespace

bool IsHybridFloatConv(DataType input, DataType filter) {
  return GetDataClass(input) == DataClass::kHalf &&
         GetDataClass(filter) == DataClass::kSymmetric8Bit;
}

// Returns whether the pooling engine can't move a window of this size by `stride` over an image. It
// can't if the window is too large, or smaller than the stride.
bool IsPoolWindowUnsupported(NNSize window, NNSize stride) {
  constexpr uint32_t kMaxExtent = 8;  // of a window along each axis
  const auto canMove = [](uint32_t windowExtent, uint32_t step) {
    return windowExtent <= kMaxExtent && step >= 1 && step <= windowExtent;
  };
  return !canMove(window.width, stride.width) || !canMove(window.height, stride.height);
}

// Returns `value` in units of 2^-23, rounded away from 0. Despite the name, this is for the scales
// and starts of resizes.
FixedPoint23 EncodePoolRecip(double value) {
  const double scaled = value * (1 << 23);
  const auto bits = static_cast<uint64_t>(
      SaturatingCast<int64_t>(scaled < 0 ? std::floor(scaled) : std::ceil(scaled)));
  return {static_cast<uint32_t>(bits), static_cast<uint8_t>(bits >> 32 & 0x1F)};
}

bool IsChannelBroadcast(const Dimensions& first, const Dimensions& second) {
  return IsBroadcast(first, second, Dimensions::C);
}

bool IsBatchBroadcast(const Dimensions& first, const Dimensions& second) {
  return IsBroadcast(first, second, Dimensions::N);
}

}  // namespace quiren::zuna::V3_0
