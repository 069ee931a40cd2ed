#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <cstdint>
#include <optional>
#include <vector>

namespace quiren {

// The inputs of QUIREN_STRIDED_SLICE, which takes every n-th element of a tensor between two
// positions of each dimension.
struct StridedSliceArguments {
  // Each list has a number for every dimension of the tensor. A position below 0 counts from the
  // end.
  llvm::ArrayRef<int32_t> begin, end, strides;
  // Masks with a bit for each dimension; the lowest bit is for the first one. A bit of beginMask or
  // endMask says that `begin` or `end` doesn't count there: the slice then reaches to that end of
  // the dimension. A bit of shrinkMask says that the dimension, which must have one element left,
  // is dropped.
  uint32_t beginMask, endMask, shrinkMask;
};

struct StridedSliceShape {
  std::vector<uint32_t> dimensions;  // of the slice
  std::vector<int32_t> begin;        // for every dimension of the tensor, counted from its front
};

// Returns the shape of a slice of a tensor with these dimensions. An empty slice has a dimension of
// 0. Returns std::nullopt, and logs an error, if the shape can't be computed, for instance because
// a stride is 0, or a dimension of the tensor is dynamic (0).
std::optional<StridedSliceShape> ComputeStridedSliceShape(llvm::ArrayRef<uint32_t> dimensions,
                                                          const StridedSliceArguments& arguments);

}  // namespace quiren
