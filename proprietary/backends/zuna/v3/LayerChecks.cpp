#include "proprietary/backends/zuna/v3/LayerChecks.h"

#include <cmath>

#include "common/Arithmetic.h"

namespace quiren::zuna::V3_0 {
namespace {

using qir::DataType;
using qir::Dimensions;

// Whether the second operand is the smaller one, with the same rows and columns, and has a single
// element along this axis where the first has others.
bool IsBroadcast(const Dimensions& first, const Dimensions& second, Dimensions::Index axis) {
  const auto a = TryNormalizeTo4D(first), b = TryNormalizeTo4D(second);
  if (!a || !b || a->IsDynamic() || b->IsDynamic()) return false;
  return a->GetNumElements64() > b->GetNumElements64() && (*a)[1] == (*b)[1] &&
         (*a)[2] == (*b)[2] && (*a)[axis] != (*b)[axis] && (*b)[axis] == 1;
}

}  // namespace

bool IsHybridFloatConv(DataType input, DataType filter) {
  return GetDataClass(input) == DataClass::kHalf &&
         GetDataClass(filter) == DataClass::kSymmetric8Bit;
}

bool IsPoolWindowUnsupported(NNSize window, NNSize stride) {
  const auto canMove = [](uint32_t extent, uint32_t step) {
    return extent <= 8 && step >= 1 && step <= extent;
  };
  return !canMove(window.width, stride.width) || !canMove(window.height, stride.height);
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
