#include "qir/Dimensions.h"

#include <algorithm>
#include <numeric>

#include "common/Log.h"

namespace quiren::qir {

uint32_t Dimensions::GetNumElements() const {
  return std::accumulate(begin(), end(), uint32_t{1}, std::multiplies<>());
}

// Returns the product of all extents, or std::nullopt if one of them is dynamic or if the product
// needs more than 64 bits.
std::optional<uint64_t> Dimensions::GetNumElements64() const {
  if (IsDynamic()) return std::nullopt;
  if (std::find(begin(), end(), 0u) != end()) return 0;
  uint64_t count = 1;
  for (uint32_t extent : *this) {
    if (__builtin_mul_overflow(count, uint64_t{extent}, &count)) return std::nullopt;
  }
  return count;
}

bool Dimensions::IsDynamic() const { return std::find(begin(), end(), kDynamic) != end(); }

void Dimensions::TransformIfNot4D(const std::function<Dimensions(const Dimensions&)>& function) {
  if (GetRank() != 4) *this = function(*this);
}

// Prints "<1 x 56 x 56 x 64>", with "?" for a dynamic extent.
std::ostream& PrintShape(std::ostream& os, const Dimensions& dims) {
  os << "<";
  const char* separator = "";
  for (uint32_t extent : dims) {
    os << separator;
    if (extent == kDynamic) {
      os << "?";
    } else {
      os << extent;
    }
    separator = " x ";
  }
  return os << ">";
}

// Returns the extents as N, H, W and C. The first extent is the batch, so it always becomes N. Of
// the others, the last one becomes C, and the one before it W: <2 x 8> becomes <2 x 1 x 1 x 8>, and
// <2 x 7 x 8> becomes <2 x 1 x 7 x 8>. Returns std::nullopt if there are no extents, or more than
// four.
std::optional<Dimensions> TryNormalizeTo4DDynamicBatch(const Dimensions& dims) {
  switch (dims.GetRank()) {
    case 1:
      return Dimensions{dims[0], 1, 1, 1};
    case 2:
      return Dimensions{dims[0], 1, 1, dims[1]};
    case 3:
      return Dimensions{dims[0], 1, dims[1], dims[2]};
    case 4:
      return dims;
    default:
      return std::nullopt;
  }
}

// Returns the extents as N, H, W and C, the axes that most backends compute with: <7 x 8> becomes
// <1 x 1 x 7 x 8>. Returns std::nullopt for more than four extents if one of them is dynamic.
std::optional<Dimensions> TryNormalizeTo4D(const Dimensions& dims) {
  const uint32_t rank = dims.GetRank();
  if (rank == 4) return dims;

  // A dynamic first extent is the batch, so it must become N.
  if (rank != 0 && dims[0] == kDynamic) return TryNormalizeTo4DDynamicBatch(dims);
  if (rank > 4 && dims.IsDynamic()) return std::nullopt;

  // The last three extents become H, W and C. Those before them are multiplied into N.
  Dimensions result{1, 1, 1, 1};
  for (uint32_t i = 0; i < rank; ++i) {
    const uint32_t fromEnd = rank - i;  // 1 for the last axis
    const uint32_t axis4D = fromEnd < 4 ? 4 - fromEnd : 0;
    result[axis4D] *= dims[i];
  }
  return result;
}

Dimensions NormalizeTo4DDynamicBatch(const Dimensions& dims) {
  if (auto result = TryNormalizeTo4DDynamicBatch(dims)) return *result;
  LogFatal("NormalizeTo4DDynamicBatch() supports only 1D~4D. Got : {}", dims.GetRank());
}

Dimensions NormalizeTo4D(const Dimensions& dims) {
  if (auto result = TryNormalizeTo4D(dims)) return *result;
  if (dims[0] == kDynamic) return NormalizeTo4DDynamicBatch(dims);
  LogFatal("NormalizeTo4D() supports only fixed shape if rank > 4");
}

// Returns how often an axis with the extent `source` must be repeated to have the extent `target`.
// Returns std::nullopt if that isn't possible: only a single element can be repeated, and not along
// a dynamic axis.
static std::optional<uint32_t> GetAxisMultiple(uint32_t target, uint32_t source) {
  if (source == target) return 1;  // also if both are dynamic
  if (source == 1 && target != kDynamic) return target;
  return std::nullopt;
}

// Returns how often `source` must be repeated along each axis of `target` to have its extents. The
// last axes of both correspond: the multiples for <2 x 3 x 4> and <3 x 1> are <2 x 1 x 4>. Returns
// std::nullopt if `source` can't be broadcast to `target`.
//
// Along a dynamic axis of `target`, `source` must have a dynamic extent too, or lack the axis.
std::optional<Dimensions> GetBroadcastMultiples(const Dimensions& target,
                                                const Dimensions& source) {
  if (source.GetRank() > target.GetRank()) return std::nullopt;
  const uint32_t missingAxes = target.GetRank() - source.GetRank();
  Dimensions multiples;

  // `source` can lack the first axes of `target`. Along such an axis, the whole `source` is
  // repeated `target[i]` times. If `target[i]` is dynamic, this number isn't known yet, and the
  // multiple is 1.
  for (uint32_t i = 0; i < missingAxes; ++i) {
    multiples.push_back(target[i] == kDynamic ? 1 : target[i]);
  }

  // Along the axes that `source` and `target` both have, GetAxisMultiple tells how often `source`
  // must be repeated, or that this isn't possible.
  for (uint32_t i = missingAxes; i < target.GetRank(); ++i) {
    const auto multiple = GetAxisMultiple(target[i], source[i - missingAxes]);
    if (!multiple) return std::nullopt;
    multiples.push_back(*multiple);
  }
  return multiples;
}

// Returns how many elements lie in memory between the first element of a tensor and the one with
// the number `index`. Elements are numbered along the first axis first. `strides` holds the
// distance between neighbours along each axis, and ends at its first 0.
uint32_t ComputeStridedOffset(llvm::ArrayRef<uint32_t> extents, uint32_t index,
                              llvm::ArrayRef<uint32_t> strides) {
  constexpr size_t kMaxAxes = 8;
  uint32_t offset = 0;
  const size_t axes = std::min({extents.size(), strides.size(), kMaxAxes});
  for (size_t axis = 0; axis < axes && strides[axis] != 0 && index != 0; ++axis) {
    const uint32_t extent = std::max(extents[axis], 1u);
    const uint32_t positionOnAxis = index % extent;
    offset += strides[axis] * positionOnAxis;
    index /= extent;
  }
  return offset;
}

}  // namespace quiren::qir
