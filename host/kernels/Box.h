#pragma once

#include <array>
#include <cstdint>

#include "host/kernels/Tensor.h"

namespace quiren::kernels {

// Walks through a box of elements in N tensors at once, for example in the input and in the output
// of a copy. In each tensor the box has its own first element, and its own strides: the distances
// between neighbours along each dimension. A stride is 0 where the same element is used again and
// again, and negative where elements are taken backwards. Offsets and strides count elements.
template <size_t N>
class Box {
 public:
  using Offsets = std::array<int64_t, N>;  // one for each tensor

  explicit Box(const Offsets& begin = {}) : begin_(begin) {}

  // Adds a dimension. The outermost one is added first.
  void Add(int64_t extent, const Offsets& strides) {
    if (extent == 1) return;
    if (rank_ > 0) {
      // If the rows of this dimension follow one another without a gap in every tensor, it becomes
      // one with the dimension outside it: fewer and longer rows are faster.
      Dimension& outer = dimensions_[rank_ - 1];
      bool continues = true;
      for (size_t i = 0; i < N; ++i) continues &= outer.strides[i] == extent * strides[i];
      if (continues) {
        outer = {outer.extent * extent, strides};
        return;
      }
    }
    dimensions_[rank_++] = {extent, strides};
  }

  // Calls f(offsets of the first element, number of elements, strides) for every innermost row.
  template <class F>
  void ForEachRow(F&& f) const {
    if (rank_ == 0) return f(begin_, int64_t{1}, Offsets{});
    for (size_t i = 0; i < rank_; ++i) {
      if (dimensions_[i].extent <= 0) return;
    }

    const Dimension& row = dimensions_[rank_ - 1];
    Offsets offsets = begin_;
    std::array<int64_t, kMaxRank> position = {};
    for (size_t i = rank_; i > 0;) {
      f(offsets, row.extent, row.strides);
      // Go to the next row as a counter does: the innermost dimension outside the row steps on. If
      // it is at its end, it starts again, and the dimension outside it steps on. When all of them
      // start again, `i` is 0, and that was the last row.
      for (i = rank_ - 1; i > 0; --i) {
        const auto& [extent, strides] = dimensions_[i - 1];
        const bool startsAgain = ++position[i - 1] == extent;
        for (size_t k = 0; k < N; ++k)
          offsets[k] += startsAgain ? -strides[k] * (extent - 1) : strides[k];
        if (!startsAgain) break;
        position[i - 1] = 0;
      }
    }
  }

 private:
  struct Dimension {
    int64_t extent;
    Offsets strides;
  };

  Offsets begin_;
  std::array<Dimension, kMaxRank> dimensions_;
  size_t rank_ = 0;
};

// Returns the distance between neighbours along each dimension of a tensor without gaps.
inline std::array<int64_t, kMaxRank> Strides(const Shape& shape) {
  std::array<int64_t, kMaxRank> strides = {};
  for (size_t i = 0; i < shape.rank(); ++i) strides[i] = shape.Count(i + 1, shape.rank());
  return strides;
}

}  // namespace quiren::kernels
