#include "qir/Dimensions.h"

#include <algorithm>
#include <numeric>

#include "common/Log.h"

namespace quiren::qir {

uint32_t Dimensions::GetNumElements() const {
  return std::accumulate(begin(), end(), uint32_t{1}, std::multiplies<>());
}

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

std::optional<Dimensions> TryNormalizeTo4D(const Dimensions& dims) {
  const uint32_t rank = dims.GetRank();
  if (rank == 4) return dims;
  if (rank != 0 && dims[0] == kDynamic) return TryNormalizeTo4DDynamicBatch(dims);
  if (rank > 4 && dims.IsDynamic()) return std::nullopt;

  Dimensions result{1, 1, 1, 1};
  for (uint32_t i = 0; i < rank; ++i) {
    const uint32_t fromEnd = rank - i;  // 1 for the last axis
    result[fromEnd < 4 ? 4 - fromEnd : 0] *= dims[i];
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

std::optional<Dimensions> GetBroadcastMultiples(const Dimensions& target,
                                                const Dimensions& source) {
  if (source.GetRank() > target.GetRank()) return std::nullopt;
  const uint32_t missingAxes = target.GetRank() - source.GetRank();
  Dimensions multiples;
  for (uint32_t i = 0; i < target.GetRank(); ++i) {
    const uint32_t targetExtent = target[i];
    // An axis that `source` doesn't have counts as one with the extent 1. How often it would repeat
    // along a dynamic axis isn't known, so the multiple is 1 there.
    const uint32_t sourceExtent =
        i < missingAxes ? (targetExtent == kDynamic ? targetExtent : 1) : source[i - missingAxes];
    if (targetExtent == sourceExtent) {
      multiples.push_back(1);
    } else if (sourceExtent == 1 && targetExtent != kDynamic) {
      multiples.push_back(targetExtent);
    } else {
      return std::nullopt;
    }
  }
  return multiples;
}

uint32_t ComputeStridedOffset(llvm::ArrayRef<uint32_t> extents, uint32_t index,
                              llvm::ArrayRef<uint32_t> strides) {
  constexpr size_t kMaxAxes = 8;
  uint32_t offset = 0;
  const size_t axes = std::min({extents.size(), strides.size(), kMaxAxes});
  for (size_t axis = 0; axis < axes && strides[axis] != 0 && index != 0; ++axis) {
    const uint32_t extent = std::max(extents[axis], 1u);
    offset += strides[axis] * (index % extent);
    index /= extent;
  }
  return offset;
}

}  // namespace quiren::qir
