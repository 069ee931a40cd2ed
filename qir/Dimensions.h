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

// Stands for a dynamic extent, that is one which is known only when the network runs.
inline constexpr uint32_t kDynamic = 0xFFFFFFFF;

// The extents of a tensor along its axes, outermost first. Their number is the tensor's rank.
//
// `dims[2]` is always the third extent. `dims[Dimensions::W]` is the third extent of a tensor with
// the axes N, H, W and C, but the fourth one of a tensor with N, D, H, W and C. So code for images
// works on volumes as well. `dims.Get(2)` does the same as `dims[Dimensions::W]`.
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

  // Returns the last extent, which is the number of channels in most tensors, or 1 for a scalar.
  uint32_t Back() const { return empty() ? 1 : extents_.back(); }

  void push_back(uint32_t extent) { extents_.push_back(extent); }

  // Returns the number of elements modulo 2^32. It makes no sense if an extent is dynamic.
  uint32_t GetNumElements() const;
  // Returns the number of elements, or std::nullopt if an extent is dynamic or the number doesn't
  // fit into 64 bits.
  std::optional<uint64_t> GetNumElements64() const;
  // Returns true if any extent is dynamic.
  bool IsDynamic() const;

  // Replaces the extents by the result of `function`, unless there are four already.
  void TransformIfNot4D(const std::function<Dimensions(const Dimensions&)>& function);

  friend bool operator==(const Dimensions& a, const Dimensions& b) {
    return a.extents_ == b.extents_;
  }

 private:
  // Returns the position in `extents_` of the axis `i`, which is N, H, W or C. If there are five
  // extents, the second one is the depth D, so H, W and C come one position later.
  uint32_t Position(uint32_t i) const {
    return i >= H && i <= C && extents_.size() == 5 ? i + 1 : i;
  }

  llvm::SmallVector<uint32_t, 5> extents_;
};

// Prints "<1 x 56 x 56 x 64>", with "?" for a dynamic extent.
std::ostream& PrintShape(std::ostream& os, const Dimensions& dims);
inline std::ostream& operator<<(std::ostream& os, const Dimensions& dims) {
  return PrintShape(os, dims);
}

// Returns the NHWC view of a tensor: its extents as the four N, H, W and C that most backends
// compute with. The last extent becomes C, the one before W, and so on. Axes that are missing have
// the extent 1, and from rank 5 on the outer extents are multiplied into N:
//
//   <7 x 8> becomes <1 x 1 x 7 x 8>, and <2 x 3 x 5 x 7 x 8> becomes <6 x 5 x 7 x 8>.
//
// If the first extent is dynamic, it is the batch. NormalizeTo4D then does the same as
// NormalizeTo4DDynamicBatch, which always makes the first extent N: <? x 8> becomes
// <? x 1 x 1 x 8>.
//
// NormalizeTo4D can't convert more than four extents if one is dynamic. NormalizeTo4DDynamicBatch
// can't convert more than four at all, nor a scalar. Both end the process then. The `Try` functions
// return std::nullopt instead: use them for shapes that nobody has checked yet.
Dimensions NormalizeTo4D(const Dimensions& dims);
Dimensions NormalizeTo4DDynamicBatch(const Dimensions& dims);
std::optional<Dimensions> TryNormalizeTo4D(const Dimensions& dims);
std::optional<Dimensions> TryNormalizeTo4DDynamicBatch(const Dimensions& dims);

// Returns how often `source` must be repeated along each axis of `target` to have its extents, or
// std::nullopt if `source` can't be broadcast to `target`. The last axes of both correspond: the
// multiples for <2 x 3 x 4> and <3 x 1> are <2 x 1 x 4>.
//
// Where an extent of `target` is dynamic, the extent of `source` must be dynamic too, or `source`
// must lack the axis. The multiple is 1 in both cases. If `source` lacks the axis, this 1 is only a
// placeholder: the actual multiple is known only when the network runs.
std::optional<Dimensions> GetBroadcastMultiples(const Dimensions& target, const Dimensions& source);

// Returns how many elements lie in memory between the first element of a tensor and the one with
// the number `index`. Elements are numbered along the first axis first, then along the second one,
// and so on. `strides` holds the distance between neighbours along each axis. A stride of 0 ends
// the list: that axis and the ones behind it are ignored, and so are all axes after the eighth.
uint32_t ComputeStridedOffset(llvm::ArrayRef<uint32_t> extents, uint32_t index,
                              llvm::ArrayRef<uint32_t> strides);

// Returns true for a scalar, and if all extents are 1.
inline bool HasSingleElement(const Dimensions& dims) { return dims.GetNumElements64() == 1; }

}  // namespace quiren::qir

template <>
struct fmt::formatter<quiren::qir::Dimensions>
    : quiren::util::StreamFormatter<quiren::qir::Dimensions> {};
