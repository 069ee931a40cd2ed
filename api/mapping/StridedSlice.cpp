#include "api/mapping/StridedSlice.h"

#include <algorithm>
#include <limits>

#include "common/Log.h"

namespace quiren {
namespace {

bool HasBit(uint32_t mask, size_t i) { return i < 32 && (mask >> i & 1); }

// Returns the position, counted from the first element, where a slice of a dimension of `size`
// elements begins or ends. A negative `index` counts from the end. If `index` lies outside of the
// dimension, returns the nearest possible position. For a backward slice, that can be -1, before
// the first element.
int64_t ClampSliceIndex(int64_t index, int64_t size, bool isForward) {
  if (isForward) {
    if (index >= size) return size;
    index = std::max(index, -size);
  } else {
    if (index < -size) return -1;
    index = std::min(index, size - 1);
  }
  return index < 0 ? index + size : index;
}

}  // namespace

// Returns the shape of a slice of a tensor, which takes every n-th element between two positions of
// each dimension. Returns std::nullopt if the shape can't be computed, for instance because a
// stride is 0.
std::optional<StridedSliceShape> ComputeStridedSliceShape(llvm::ArrayRef<uint32_t> dimensions,
                                                          const StridedSliceArguments& arguments) {
  StridedSliceShape result;
  for (size_t i = 0; i < dimensions.size(); ++i) {
    const int64_t size = dimensions[i];
    const int64_t stride = arguments.strides[i];
    if (size == 0 || size > std::numeric_limits<int32_t>::max() || stride == 0) {
      LogError("dimension {} of a strided slice has size {} and stride {}", i, size, stride);
      return std::nullopt;
    }

    // Find where the slice begins and ends. If the bit in beginMask is set, a forward slice begins
    // at the first element, and a backward one, with a negative stride, at the last. If the bit in
    // endMask is set, they end behind the last element, or before the first one.
    const bool isForward = stride > 0;
    int64_t begin = isForward ? 0 : size - 1;
    int64_t end = isForward ? size : -1;
    if (!HasBit(arguments.beginMask, i)) {
      begin = ClampSliceIndex(arguments.begin[i], size, isForward);
    }
    if (!HasBit(arguments.endMask, i)) end = ClampSliceIndex(arguments.end[i], size, isForward);

    // Count the elements, rounding up.
    const int64_t length = isForward ? end - begin : begin - end;
    const int64_t step = std::abs(stride);
    const int64_t count = std::max<int64_t>((length + step - 1) / step, 0);
    result.begin.push_back(static_cast<int32_t>(begin));

    // Keep the dimension unless the caller wants it dropped. For that, it must have a single
    // element left.
    if (!HasBit(arguments.shrinkMask, i)) {
      result.dimensions.push_back(static_cast<uint32_t>(count));
      continue;
    }
    if (!isForward) {
      LogError("stride {} is {}, expected postive", i, stride);
      return std::nullopt;
    }
    if (count != 1) {
      LogError("Outdim {} is {}, expected 1", i, count);
      return std::nullopt;
    }
  }
  // If all dimensions are dropped, one with a single element remains.
  if (result.dimensions.empty()) result.dimensions.push_back(1);
  return result;
}

}  // namespace quiren
