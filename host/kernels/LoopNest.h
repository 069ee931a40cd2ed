#pragma once

#include <array>
#include <cstdint>

#include "host/kernels/Tensor.h"

namespace quiren::kernels {

// Nested loops that visit elements of N tensors together, for example those that a copy reads and
// writes. For each tensor, a loop has a stride: the distance from the element that one iteration
// visits to that of the next. It is 0 if all iterations visit the same element, and negative if the
// loop goes backwards. Offsets and strides count elements, not bytes.
//
//   LoopNest<2> loops;         // transposes a matrix of 3 rows and 4 columns
//   loops.AddLoop(3, {4, 1});  // next row: 4 elements farther in the input, 1 in the output
//   loops.AddLoop(4, {1, 3});  // next column: 1 element farther in the input, 3 in the output
template <size_t N>
class LoopNest {
 public:
  using Offsets = std::array<int64_t, N>;  // one for each tensor

  // `begin` has the offsets of the elements that are visited first.
  explicit LoopNest(const Offsets& begin = {}) : begin_(begin) {}

  // Adds a loop with `extent` iterations inside the loops that were added before. If possible,
  // makes one loop of the new loop and the one around it: the loops over 3 rows and 4 columns of a
  // matrix can become one loop over its 12 elements.
  void AddLoop(int64_t extent, const Offsets& strides) {
    if (extent == 1) return;
    if (rank_ > 0) {
      // If this loop always ends where the next iteration of the loop around it begins, make one
      // loop of both: fewer and longer rows are faster.
      Loop& outer = loops_[rank_ - 1];
      bool continues = true;
      for (size_t i = 0; i < N; ++i) continues &= outer.strides[i] == extent * strides[i];
      if (continues) {
        outer = {outer.extent * extent, strides};
        return;
      }
    }
    loops_[rank_++] = {extent, strides};
  }

  // Runs all loops but the innermost one, which is left to the caller: each time it would begin,
  // calls f(offsets of the first elements, number of iterations, strides).
  template <class F>
  void ForEachRow(F&& f) const {
    if (rank_ == 0) return f(begin_, int64_t{1}, Offsets{});
    for (size_t i = 0; i < rank_; ++i) {
      if (loops_[i].extent <= 0) return;
    }

    const Loop& row = loops_[rank_ - 1];
    Offsets offsets = begin_;
    std::array<int64_t, kMaxLoops> position = {};
    for (size_t i = rank_; i > 0;) {
      f(offsets, row.extent, row.strides);
      // Go to the next row. The loops around it work like the digits of a counter: from 199 to 200,
      // the last two digits start again, and the first one goes up by 1. If all loops start again,
      // `i` becomes 0 and the function ends, because all rows are done.
      for (i = rank_ - 1; i > 0; --i) {
        const auto& [extent, strides] = loops_[i - 1];
        const bool startsAgain = ++position[i - 1] == extent;
        for (size_t k = 0; k < N; ++k)
          offsets[k] += startsAgain ? -strides[k] * (extent - 1) : strides[k];
        if (!startsAgain) break;
        position[i - 1] = 0;
      }
    }
  }

 private:
  // Operations need at most two loops for each dimension of a tensor, as kTile does.
  static constexpr size_t kMaxLoops = 2 * kMaxRank;

  struct Loop {
    int64_t extent;
    Offsets strides;
  };

  Offsets begin_;
  std::array<Loop, kMaxLoops> loops_;  // the outermost one first
  size_t rank_ = 0;                    // how many of them there are
};

// Returns the distance, in elements, between neighbours along each dimension of a tensor whose
// elements lie in memory without gaps.
inline std::array<int64_t, kMaxRank> Strides(const Shape& shape) {
  std::array<int64_t, kMaxRank> strides = {};
  for (size_t i = 0; i < shape.rank(); ++i) strides[i] = shape.Count(i + 1, shape.rank());
  return strides;
}

}  // namespace quiren::kernels
