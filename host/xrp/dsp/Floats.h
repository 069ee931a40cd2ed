// Helpers for operations whose kernel only takes 32-bit floats. They convert the contents of the
// DSP's buffers to floats, and back.
#pragma once

#include <utility>
#include <vector>

#include "host/xrp/dsp/Compute.h"

namespace quiren::host::xrp {

// The inputs or the outputs of a kernel, as tensors of floats. Extents from a faulty record can be
// huge. Read notices that, because there aren't so many elements in the input's buffer. But Add
// allocates as much as it is asked for. So Read an input before you Add a tensor with the same
// extents.
class Floats {
 public:
  explicit Floats(size_t count) : tensors_(count), values_(count) {}

  // Creates the tensor number `index`, filled with zeros.
  Tensor& Add(size_t index, std::initializer_list<uint32_t> extents) {
    kernels::Shape shape;
    for (const uint32_t extent : extents) {
      Require(extent <= std::numeric_limits<int32_t>::max(), "an extent is too large");
      shape.Append(static_cast<int32_t>(extent));
    }
    values_[index].resize(shape.Count());
    return tensors_[index] = {Type::kFloat32, shape, values_[index].data()};
  }

  // Makes the tensor number `index` a copy of an operation's input, whose elements have the type T.
  // Each element becomes (element - zeroPoint) * factor.
  template <class T>
  const Tensor& Read(size_t index, const Call& call, size_t slot,
                     std::initializer_list<uint32_t> extents, int32_t zeroPoint = 0,
                     double factor = 1) {
    uint64_t count = 1;
    for (const uint32_t extent : extents) count = Count(count, extent);
    const T* numbers = call.GetInput<T>(slot, count);
    Tensor& tensor = Add(index, extents);
    std::transform(numbers, numbers + count, tensor.As<float>(), [&](T number) {
      return static_cast<float>((1.0 * static_cast<float>(number) - zeroPoint) * factor);
    });
    return tensor;
  }

  const Tensor& operator[](size_t index) const { return tensors_[index]; }

  // Returns pointers to the tensors, as kernels take them. For a tensor without data, the pointer
  // is nullptr.
  std::vector<const Tensor*> GetPointers() const {
    std::vector<const Tensor*> pointers;
    for (const Tensor& tensor : tensors_) pointers.push_back(tensor.data ? &tensor : nullptr);
    return pointers;
  }

 private:
  std::vector<Tensor> tensors_;
  std::vector<std::vector<float>> values_;
};

// Writes number * factor + zeroPoint to an operation's output for each of the `numbers`, rounded to
// the type T. For half precision, the factor and the zero point are ignored.
template <class T>
void Write(const Call& call, size_t slot, const Tensor& numbers, int32_t zeroPoint = 0,
           double factor = 1) {
  if constexpr (std::is_integral_v<T>) {
    Require(std::in_range<T>(zeroPoint), "its zero point is out of range");
  }
  const int64_t count = numbers.Count();
  T* y = call.GetOutput<T>(slot, count);
  std::transform(numbers.As<float>(), numbers.As<float>() + count, y, [&](float number) {
    if constexpr (std::is_same_v<T, Float16>) {
      return Float16(number);
    } else {
      return kernels::Round<T>(number * factor, zeroPoint);
    }
  });
}

}  // namespace quiren::host::xrp
