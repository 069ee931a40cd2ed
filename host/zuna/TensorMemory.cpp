#include "host/zuna/TensorMemory.h"

#include <array>
#include <ranges>

namespace quiren::host::zuna {
namespace {

// The batches, rows or columns of a tensor: how many there are, and how many elements lie from one
// to the next.
struct Axis {
  int64_t extent, pitch;
};

// Returns the axes of a tensor whose elements can lie apart. Channels always lie side by side.
std::array<Axis, 3> GetAxes(const TensorMemory& memory) {
  const Extents& extents = memory.extents;
  return {{{extents.batches, memory.batchPitch},
           {extents.rows, memory.rowPitch},
           {extents.columns, memory.columnPitch}}};
}

// Returns a pointer to the tensor's first element. Refuses the address if the tensor is empty,
// misaligned, or not in one block of memory. `size` is the number of bytes of an element.
uint8_t* GetFirstElement(const Address& address, const TensorMemory& memory, size_t size) {
  const int64_t channels = memory.extents.channels;
  if (memory.extents.CountPixels() == 0 || channels == 0) address.Refuse("its tensor is empty");

  // Find the range of elements that the tensor spans, counted from the address. With a negative
  // pitch, the next batches, rows or columns lie before the first one, so the range begins earlier.
  int64_t begin = memory.offset, end = memory.offset + channels;
  for (const Axis& axis : GetAxes(memory)) {
    const int64_t distanceToLast = (axis.extent - 1) * axis.pitch;
    if (distanceToLast < 0) {
      begin += distanceToLast;
    } else {
      end += distanceToLast;
    }
  }

  // Get the memory of the whole range, and then go to the first element.
  uint8_t* bytes = address.GetBytes(begin * size, (end - begin) * size);
  if (reinterpret_cast<uintptr_t>(bytes) % size != 0) {
    address.Refuse("16-bit elements don't begin there");
  }
  return bytes + (memory.offset - begin) * static_cast<int64_t>(size);
}

// Returns the length of the tensor's runs: parts whose elements lie side by side. A run has the
// channels of one pixel, or of a whole row of pixels if there are no gaps between them, and so on.
// Sets the extent of each axis that lies within a run to 1.
int64_t MergeIntoRuns(int64_t channels, std::array<Axis, 3>& axes) {
  int64_t runLength = channels;
  for (Axis& axis : std::views::reverse(axes)) {  // columns, rows, batches
    const bool hasGaps = axis.extent > 1 && axis.pitch != runLength;
    if (hasGaps) break;
    runLength *= axis.extent;
    axis.extent = 1;
  }
  return runLength;
}

// Calls f(pointer to the run, number of its elements) for each run of elements that lie side by
// side, in the order of the tensor's elements. `first` points to the tensor's first element, and
// `size` is the number of bytes of an element.
template <class F>
void ForEachRun(uint8_t* first, const TensorMemory& memory, size_t size, F f) {
  // Make the runs as long as possible, since long runs are copied faster. Afterwards, `axes` only
  // count runs.
  std::array<Axis, 3> axes = GetAxes(memory);
  const int64_t runLength = MergeIntoRuns(memory.extents.channels, axes);

  const auto& [batches, rows, columns] = axes;
  for (int64_t batch = 0; batch < batches.extent; ++batch) {
    for (int64_t row = 0; row < rows.extent; ++row) {
      for (int64_t column = 0; column < columns.extent; ++column) {
        const int64_t element = batch * batches.pitch + row * rows.pitch + column * columns.pitch;
        f(first + element * static_cast<int64_t>(size), static_cast<size_t>(runLength));
      }
    }
  }
}

// Read elements as floats, or write floats as elements. T is the type of the elements.
template <class T>
void Load(const uint8_t* bytes, size_t count, float* numbers) {
  std::copy_n(reinterpret_cast<const T*>(bytes), count, numbers);
}

template <class T>
void Store(const float* numbers, size_t count, uint8_t* bytes) {
  std::transform(numbers, numbers + count, reinterpret_cast<T*>(bytes),
                 [](float number) { return static_cast<T>(static_cast<int32_t>(number)); });
}

template <>
void Load<Float16>(const uint8_t* bytes, size_t count, float* numbers) {
  Float16::ToFloats(reinterpret_cast<const uint16_t*>(bytes), numbers, count);
}
template <>
void Store<Float16>(const float* numbers, size_t count, uint8_t* bytes) {
  Float16::FromFloats(numbers, reinterpret_cast<uint16_t*>(bytes), count);
}

// Return the function that reads or writes elements of a type.
decltype(&Load<int8_t>) GetLoadFunction(Type type) {
  if (type.IsHalf()) return Load<Float16>;
  if (type.IsWide()) return type.isSigned ? Load<int16_t> : Load<uint16_t>;
  return type.isSigned ? Load<int8_t> : Load<uint8_t>;
}
decltype(&Store<int8_t>) GetStoreFunction(Type type) {
  if (type.IsHalf()) return Store<Float16>;
  if (type.IsWide()) return type.isSigned ? Store<int16_t> : Store<uint16_t>;
  return type.isSigned ? Store<int8_t> : Store<uint8_t>;
}

}  // namespace

// Reads a tensor run by run, and converts its elements to floats.
Tensor TensorMemory::Read(const Address& address, Type type) const {
  uint8_t* const first = GetFirstElement(address, *this, type.GetSize());
  Tensor tensor(type, extents);
  const auto load = GetLoadFunction(type);
  float* numbers = tensor.values.data();
  ForEachRun(first, *this, type.GetSize(), [&](const uint8_t* bytes, size_t count) {
    load(bytes, count, numbers);
    numbers += count;
  });
  return tensor;
}

// Writes a tensor run by run, and converts its floats to elements of the tensor's type.
void TensorMemory::Write(const Address& address, const Tensor& tensor) const {
  const Type type = tensor.type;
  const auto store = GetStoreFunction(type);
  const float* numbers = tensor.values.data();
  uint8_t* const first = GetFirstElement(address, *this, type.GetSize());
  ForEachRun(first, *this, type.GetSize(), [&](uint8_t* bytes, size_t count) {
    store(numbers, count, bytes);
    numbers += count;
  });
}

}  // namespace quiren::host::zuna
