#include "host/zuna/TensorMemory.h"

#include <array>

namespace quiren::host::zuna {
namespace {

struct Axis {
  int64_t extent, pitch;
};

std::array<Axis, 3> GetAxes(const TensorMemory& memory) {
  const Extents& extents = memory.extents;
  return {{{extents.batches, memory.batchPitch},
           {extents.rows, memory.rowPitch},
           {extents.columns, memory.columnPitch}}};
}

// Returns the bytes of the tensor's first element, where `size` is that of an element. Refuses the
// address unless the whole tensor is in one block of memory.
uint8_t* GetFirstElement(const Address& address, const TensorMemory& memory, size_t size) {
  const Extents& extents = memory.extents;
  const int64_t channels = extents.channels;
  // The range of elements that the tensor spans. A negative pitch extends it to the front.
  int64_t first = memory.offset, end = memory.offset + channels;
  if (extents.CountPixels() == 0 || channels == 0) address.Refuse("its tensor is empty");
  for (const Axis& axis : GetAxes(memory)) {
    const int64_t last = (axis.extent - 1) * axis.pitch;
    (last < 0 ? first : end) += last;
  }

  uint8_t* bytes = address.GetBytes(first * size, (end - first) * size);
  if (reinterpret_cast<uintptr_t>(bytes) % size != 0) {
    address.Refuse("16-bit elements don't begin there");
  }
  return bytes + (memory.offset - first) * static_cast<int64_t>(size);
}

// Calls f(bytes, count) for each run of `count` elements that lie side by side, in the order of the
// tensor's elements. `bytes` are those of the first element, `size` is that of an element.
template <class F>
void ForEachRun(uint8_t* bytes, const TensorMemory& memory, size_t size, F f) {
  std::array<Axis, 3> axes = GetAxes(memory);
  // Rows without a gap between their columns are one run, and so are images without a gap between
  // their rows.
  int64_t run = memory.extents.channels;
  for (auto axis = axes.rbegin(); axis != axes.rend(); ++axis) {
    if (axis->extent > 1 && axis->pitch != run) break;
    run *= axis->extent;
    axis->extent = 1;
  }
  for (int64_t n = 0; n < axes[0].extent; ++n) {
    for (int64_t r = 0; r < axes[1].extent; ++r) {
      for (int64_t c = 0; c < axes[2].extent; ++c) {
        const int64_t element = n * axes[0].pitch + r * axes[1].pitch + c * axes[2].pitch;
        f(bytes + element * static_cast<int64_t>(size), static_cast<size_t>(run));
      }
    }
  }
}

template <class T>
void Load(const uint8_t* bytes, size_t count, float* numbers) {
  std::copy_n(reinterpret_cast<const T*>(bytes), count, numbers);
}

template <class T>
void Store(const float* numbers, size_t count, uint8_t* bytes) {
  std::transform(numbers, numbers + count, reinterpret_cast<T*>(bytes),
                 [](float number) { return static_cast<T>(static_cast<int32_t>(number)); });
}

}  // namespace

Tensor TensorMemory::Read(const Address& address, Type type) const {
  uint8_t* const first = GetFirstElement(address, *this, type.GetSize());
  Tensor tensor(type, extents);
  const auto load = type.IsHalf() ? [](const uint8_t* bytes, size_t count, float* numbers) {
    Float16::ToFloats(reinterpret_cast<const uint16_t*>(bytes), numbers, count);
  }
                    : type.IsWide() ? (type.isSigned ? Load<int16_t> : Load<uint16_t>)
                                    : (type.isSigned ? Load<int8_t> : Load<uint8_t>);
  float* numbers = tensor.values.data();
  ForEachRun(first, *this, type.GetSize(), [&](const uint8_t* bytes, size_t count) {
    load(bytes, count, numbers);
    numbers += count;
  });
  return tensor;
}

void TensorMemory::Write(const Address& address, const Tensor& tensor) const {
  const Type type = tensor.type;
  const auto store = type.IsHalf() ? [](const float* numbers, size_t count, uint8_t* bytes) {
    Float16::FromFloats(numbers, reinterpret_cast<uint16_t*>(bytes), count);
  }
                     : type.IsWide() ? (type.isSigned ? Store<int16_t> : Store<uint16_t>)
                                     : (type.isSigned ? Store<int8_t> : Store<uint8_t>);
  const float* numbers = tensor.values.data();
  uint8_t* const first = GetFirstElement(address, *this, type.GetSize());
  ForEachRun(first, *this, type.GetSize(), [&](uint8_t* bytes, size_t count) {
    store(numbers, count, bytes);
    numbers += count;
  });
}

}  // namespace quiren::host::zuna
