// Functions of one number, or of a few that lie beside each other, applied to whole tensors: many
// elements at once, however short the rows are in which an operand repeats itself.
#pragma once

#include "host/kernels/Box.h"
#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"

// Compiles a function once for each width of vector registers; the machine that runs it chooses. In
// the narrowest ones, eight-bit numbers take three times as long. The choice is made while the
// program is loaded, before ThreadSanitizer can bear it.
#if defined(__x86_64__) && !defined(__clang__) && !defined(__SANITIZE_THREAD__)
#define ANY_WIDTH target_clones("arch=x86-64-v4", "arch=x86-64-v3", "default"), flatten
#else
#define ANY_WIDTH flatten
#endif

namespace quiren::kernels {

// Sets `count` elements of y to what f makes of those of x.
//
// Takes copies, which the bytes that it writes can't be part of: that lets it compute many numbers
// at once.
template <class F, class Y, class... X>
__attribute__((ANY_WIDTH)) void Map(F f, int64_t count, Y y, X... x) {
  for (int64_t i = 0; i < count; ++i) y.Set(i, f(x[i]...));
}

// An operand that broadcasts, in blocks that are as dense as those of the result.
template <class T>
class Repeating {
 public:
  static constexpr int64_t kBlock = 8192 / sizeof(T);  // elements, at most

  explicit Repeating(const Tensor& tensor) : tensor_(tensor) {}

  // Rows that lie `rowStep` apart, of elements that lie `step` apart: written out where some
  // repeat.
  Tensor Block(int64_t begin, int64_t rows, int64_t rowStep, int64_t width, int64_t step) {
    if (width == 1) {  // a column is a row, too
      width = std::exchange(rows, 1);
      step = std::exchange(rowStep, 0);
    }
    T* const first = tensor_.As<T>() + begin;
    const bool isDense = step == 1 && (rows == 1 || rowStep == width);
    Tensor block = tensor_;
    block.data = isDense ? first : copies_;
    // What was written out last may do again: later blocks are no larger.
    if (isDense || (rowStep == 0 && first == first_)) return block;
    first_ = first;
    for (int64_t i = 0; i < rows; ++i) {
      const T* from = first + i * rowStep;
      T* to = copies_ + i * width;
      if (step == 1) {
        std::copy_n(from, width, to);
      } else {  // Pieces of one size are fast. The next row overwrites what is too much.
        for (int64_t k = 0; k < width; k += kPiece) std::fill_n(to + k, kPiece, *from);
      }
    }
    return block;
  }

 private:
  static constexpr int64_t kPiece = 16;

  const Tensor& tensor_;
  const T* first_ = nullptr;  // of what was written out last
  T copies_[kBlock + kPiece];
};

// The operand's strides as dimension i of the result runs: 0 where it repeats itself.
inline int64_t BroadcastStride(const Shape& operand, const Shape& result, size_t i) {
  const size_t missing = result.rank() - operand.rank();
  if (i < missing || operand[i - missing] == 1) return 0;
  return operand.Count(i - missing + 1, operand.rank());
}

// Sets the result to f of both operands, which broadcast. Numbers of type T make some of type R; a
// View, such as Elements, reads and writes them.
template <template <class> class View, class T, class R, class F>
void Broadcast(const Call& call, F f) {
  const Shape& shape = call.y().shape;
  const auto strides = Strides(shape);
  Box<3> box;
  for (size_t i = 0; i < shape.rank(); ++i) {
    box.Add(shape[i], {BroadcastStride(call.x().shape, shape, i),
                       BroadcastStride(call.inputs[1]->shape, shape, i), strides[i]});
  }
  const auto row = box.TakeRow(Repeating<T>::kBlock);
  const int64_t most = Repeating<T>::kBlock / row.extent;
  Repeating<T> a(call.x()), b(*call.inputs[1]);
  box.ForEachRow([&](auto begin, int64_t rows, const auto& rowStep) {
    for (int64_t left = rows; left > 0; left -= most) {
      const int64_t now = std::min(left, most);
      const auto block = [&](auto& operand, size_t i) {
        return View<T>(operand.Block(begin[i], now, rowStep[i], row.extent, row.strides[i]));
      };
      Tensor y = call.y();
      y.data = y.As<R>() + begin[2];
      Map(f, now * row.extent, View<R>(y), block(a, 0), block(b, 1));
      for (size_t i = 0; i < begin.size(); ++i) begin[i] += now * rowStep[i];
    }
  });
}

}  // namespace quiren::kernels

#undef ANY_WIDTH
