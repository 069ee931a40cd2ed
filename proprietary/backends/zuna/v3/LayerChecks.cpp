#include "proprietary/backends/zuna/v3/LayerChecks.h"

#include <cmath>

#include "common/Arithmetic.h"

namespace quiren::zuna::V3_0 {
namespace {

using qir::DataType;
using qir::Dimensions;

// Returns whether `second` is the smaller operand, has the height and the width of `first`, and has
// one element along `axis` where `first` has several.
bool IsBroadcast(const Dimensions& first, const Dimensions& second, Dimensions::Index axis) {
  const auto large = TryNormalizeTo4D(first), small = TryNormalizeTo4D(second);
  if (!large || !small || large->IsDynamic() || small->IsDynamic()) return false;
  return large->GetNumElements64() > small->GetNumElements64() &&
         (*large)[Dimensions::H] == (*small)[Dimensions::H] &&
         (*large)[Dimensions::W] == (*small)[Dimensions::W] && (*large)[axis] != (*small)[axis] &&
         (*small)[axis] == 1;
}

}  // namespace

bool IsHybridFloatConv(DataType input, DataType filter) {
  return GetDataClass(input) == DataClass::kHalf &&
         GetDataClass(filter) == DataClass::kSymmetric8Bit;
}

bool IsPoolWindowUnsupported(NNSize window, NNSize stride) {
  constexpr uint32_t kMaxExtent = 8;
  const auto canSlide = [](uint32_t extent, uint32_t step) {
    return extent <= kMaxExtent && step >= 1 && step <= extent;
  };
  return !canSlide(window.width, stride.width) || !canSlide(window.height, stride.height);
}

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
