#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>

namespace quiren::kernels {

// The type of a tensor's elements. Stored networks hold these numbers.
enum class Type : uint8_t { kFloat32, kFloat16, kInt32, kInt16, kUInt8, kInt8, kBool };

// Returns the size of an element in bytes.
constexpr size_t SizeOf(Type type) {
  constexpr uint8_t kSizes[] = {4, 2, 4, 2, 1, 1, 1};  // in the order of Type
  return kSizes[static_cast<size_t>(type)];
}
constexpr bool IsFloat(Type type) { return type <= Type::kFloat16; }
constexpr bool IsEightBit(Type type) { return type == Type::kUInt8 || type == Type::kInt8; }
constexpr bool IsQuantised(Type type) { return IsEightBit(type) || type == Type::kInt16; }

// How many dimensions a tensor can have.
inline constexpr size_t kMaxRank = 6;

// The dimensions of an image, or of a batch of images.
inline constexpr size_t kBatch = 0, kHeight = 1, kWidth = 2, kChannel = 3;

// The extents of a tensor's dimensions, outermost first.
class Shape {
 public:
  constexpr Shape() = default;
  constexpr Shape(std::initializer_list<int32_t> extents) {
    for (int32_t extent : extents) Append(extent);
  }

  constexpr void Append(int32_t extent) { extents_[rank_++] = extent; }
  constexpr size_t rank() const { return rank_; }
  constexpr int32_t operator[](size_t i) const { return extents_[i]; }
  constexpr int32_t& operator[](size_t i) { return extents_[i]; }
  constexpr const int32_t* begin() const { return extents_.data(); }
  constexpr const int32_t* end() const { return extents_.data() + rank_; }
  constexpr bool operator==(const Shape&) const = default;

  // Returns the product of the extents of dimensions `first` to `last` - 1, or 1 if `first` is
  // `last`.
  constexpr int64_t Count(size_t first, size_t last) const {
    int64_t count = 1;
    for (size_t i = first; i < last; ++i) count *= extents_[i];
    return count;
  }
  // Returns the number of elements in the tensor.
  constexpr int64_t Count() const { return Count(0, rank_); }

 private:
  std::array<int32_t, kMaxRank> extents_ = {};
  uint32_t rank_ = 0;  // not size_t, since stored networks hold a copy of these bytes
};

// Describes memory that holds a tensor, but doesn't own it. A quantised element q stands for the
// number (q - zeroPoint) * scale.
struct Tensor {
  Type type = Type::kFloat32;
  Shape shape = {};
  void* data = nullptr;
  float scale = 1;
  int32_t zeroPoint = 0;
  // One scale for each output channel, used instead of `scale`. Only filters can have them.
  std::span<const float> scales = {};

  int64_t Count() const { return shape.Count(); }
  size_t Bytes() const { return static_cast<size_t>(Count()) * SizeOf(type); }
  template <class T>
  T* As() const {
    return static_cast<T*>(data);
  }
};

// Returns whether both tensors have the same `type`, `scale` and `zeroPoint`, so that a stored
// number stands for the same value in both. Doesn't compare `scales`, which only filters can have.
inline bool SameQuantisation(const Tensor& a, const Tensor& b) {
  return a.type == b.type && a.scale == b.scale && a.zeroPoint == b.zeroPoint;
}

}  // namespace quiren::kernels
