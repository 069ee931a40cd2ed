#pragma once

#include <array>
#include <cstdint>

#include "host/kernels/Tensor.h"

namespace quiren::kernels {

// A box of elements that lies in N tensors at once. In each it begins at an offset, and neighbours
// along a dimension are a stride apart: 0 where a tensor repeats itself, negative where it runs
// backwards.
template <size_t N>
class Box {
 public:
  using Offsets = std::array<int64_t, N>;

  explicit Box(const Offsets& begin = {}) : begin_(begin) {}

  // Dimensions are added from the outermost one inwards.
  void Add(int64_t extent, const Offsets& strides) {
    if (extent == 1) return;
    if (rank_ > 0) {  // Two dimensions that follow one another in every tensor are one.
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
      // On to the next row: the innermost dimension that has one left steps on, those below it
      // start again.
      for (i = rank_ - 1; i > 0; --i) {
        const auto& [extent, strides] = dimensions_[i - 1];
        const bool again = ++position[i - 1] == extent;
        for (size_t k = 0; k < N; ++k)
          offsets[k] += again ? -strides[k] * (extent - 1) : strides[k];
        if (!again) break;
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

// The distance between neighbours along each dimension of a dense tensor.
inline std::array<int64_t, kMaxRank> Strides(const Shape& shape) {
  std::array<int64_t, kMaxRank> strides = {};
  for (size_t i = 0; i < shape.rank(); ++i) strides[i] = shape.Count(i + 1, shape.rank());
  return strides;
}

}  // namespace quiren::kernels
