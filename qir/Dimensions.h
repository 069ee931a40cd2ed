#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/SmallVector.h>

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <optional>
#include <ostream>

#include "common/StreamFormatter.h"

namespace quiren::qir {

// An extent that is known only when the network runs.
inline constexpr uint32_t kDynamic = 0xFFFFFFFF;

// The extents of a tensor, outermost first.
//
// `dims[2]` is the third extent. `dims[Dimensions::W]` and `dims.Get(2)` read the NHWC view: of
// five extents (N, D, H, W, C) they skip D, so that code for pictures works on volumes as well.
class Dimensions {
 public:
  enum Index : uint32_t { N = 0, H = 1, W = 2, C = 3 };

  Dimensions() = default;
  Dimensions(std::initializer_list<uint32_t> extents) : extents_(extents) {}
  explicit Dimensions(llvm::ArrayRef<uint32_t> extents)
      : extents_(extents.begin(), extents.end()) {}

  uint32_t GetRank() const { return extents_.size(); }
  bool empty() const { return extents_.empty(); }
  size_t size() const { return extents_.size(); }
  auto begin() const { return extents_.begin(); }
  auto end() const { return extents_.end(); }
  auto begin() { return extents_.begin(); }
  auto end() { return extents_.end(); }
  const uint32_t* data() const { return extents_.data(); }
  llvm::ArrayRef<uint32_t> extents() const { return extents_; }

  uint32_t operator[](size_t i) const { return extents_[i]; }
  uint32_t& operator[](size_t i) { return extents_[i]; }
  uint32_t operator[](Index i) const { return Get(i); }
  uint32_t& operator[](Index i) { return extents_[Position(i)]; }
  uint32_t Get(uint32_t i) const { return extents_[Position(i)]; }

  uint32_t Back() const { return empty() ? 1 : extents_.back(); }

  void push_back(uint32_t extent) { extents_.push_back(extent); }

  // Wraps at 32 bits, and multiplies an unknown extent as it is stored: ask IsDynamic first.
  uint32_t GetNumElements() const;
  // The exact count; nothing for an unknown extent or a count beyond 64 bits.
  std::optional<uint64_t> GetNumElements64() const;
  bool IsDynamic() const;

  // Replaces the extents by what `function` makes of them, unless there are four already.
  void TransformIfNot4D(const std::function<Dimensions(const Dimensions&)>& function);

  friend bool operator==(const Dimensions& a, const Dimensions& b) {
    return a.extents_ == b.extents_;
  }

 private:
  uint32_t Position(uint32_t i) const {
    return i >= H && i <= C && extents_.size() == 5 ? i + 1 : i;
  }

  llvm::SmallVector<uint32_t, 5> extents_;
};

// "<1 x 56 x 56 x 64>", with "?" for an unknown extent
std::ostream& PrintShape(std::ostream& os, const Dimensions& dims);
inline std::ostream& operator<<(std::ostream& os, const Dimensions& dims) {
  return PrintShape(os, dims);
}

// The NHWC view of any extents: they move to the inner end, what is left of N, H, W, C is 1, and
// beyond rank 4 the outer ones multiply into N. An unknown first extent is a batch and stays N.
//
// The forms that answer a Dimensions are for shapes that were checked before: they end the process
// on a rank or an unknown extent that has no such view. Use the Try forms on a caller's shapes.
Dimensions NormalizeTo4D(const Dimensions& dims);
Dimensions NormalizeTo4DDynamicBatch(const Dimensions& dims);
std::optional<Dimensions> TryNormalizeTo4D(const Dimensions& dims);
std::optional<Dimensions> TryNormalizeTo4DDynamicBatch(const Dimensions& dims);

// How often `source`, aligned at the innermost axis, repeats along each axis of `target`; nothing
// when it doesn't broadcast to it.
std::optional<Dimensions> GetBroadcastMultiples(const Dimensions& target, const Dimensions& source);

// The memory offset of the element with this linear index, the first axis varying fastest. Strides
// end at the first zero, or after eight.
uint32_t ComputeStridedOffset(llvm::ArrayRef<uint32_t> extents, uint32_t index,
                              llvm::ArrayRef<uint32_t> strides);

// True for a scalar and for extents that are all 1.
inline bool HasSingleElement(const Dimensions& dims) { return dims.GetNumElements64() == 1; }

}  // namespace quiren::qir

template <>
struct fmt::formatter<quiren::qir::Dimensions>
    : quiren::util::StreamFormatter<quiren::qir::Dimensions> {};
