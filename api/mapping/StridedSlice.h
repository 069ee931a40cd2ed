#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <cstdint>
#include <optional>
#include <vector>

namespace quiren {

struct StridedSliceArguments {
  llvm::ArrayRef<int32_t> begin, end, strides;  // one of each for every dimension
  // Bits by dimension: take all from the beginning, take all up to the end, drop the dimension.
  uint32_t beginMask, endMask, shrinkMask;
};

struct StridedSliceShape {
  std::vector<uint32_t> dimensions;
  std::vector<int32_t> begin;  // counted from the front, one for every dimension of the input
};

// Nothing, with an ERROR line, when the arguments don't suit the dimensions.
std::optional<StridedSliceShape> ComputeStridedSliceShape(llvm::ArrayRef<uint32_t> dimensions,
                                                          const StridedSliceArguments& arguments);

}  // namespace quiren
