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

// Returns the extents and pitches of a tensor's batches, rows and columns. Channels have no pitch,
// since the channels of a pixel always lie side by side.
std::array<Axis, 3> GetAxes(const TensorMemory& memory) {
  const Extents& extents = memory.extents;
  return {{{extents.batches, memory.batchPitch},
           {extents.rows, memory.rowPitch},
           {extents.columns, memory.columnPitch}}};
}

}  // namespace

MemoryRange GetSpannedRange(const TensorMemory& memory) {
  MemoryRange range = {.begin = memory.offset, .end = memory.offset + memory.extents.channels};
  for (const Axis& axis : GetAxes(memory)) {
    const int64_t distanceToLast = (axis.extent - 1) * axis.pitch;
    if (distanceToLast < 0) {
      range.begin += distanceToLast;
    } else {
      range.end += distanceToLast;
    }
  }
  return range;
}

namespace {

// Returns a pointer to the tensor's first element. Refuses the address if the tensor is empty,
// misaligned, or not in one block of memory. `elementSize` is in bytes.
uint8_t* GetFirstElement(const Address& address, const TensorMemory& memory, int64_t elementSize) {
  const Extents& extents = memory.extents;
  if (extents.CountPixels() == 0 || extents.channels == 0) address.Refuse("its tensor is empty");

  const MemoryRange range =
      GetSpannedRange(memory);  // of the whole tensor, counted from the address
  uint8_t* const begin =
      address.GetBytes(range.begin * elementSize, (range.end - range.begin) * elementSize);

  // Elements of one byte are always aligned, so this only refuses 16-bit elements.
  if (reinterpret_cast<uintptr_t>(begin) % elementSize != 0) {
    address.Refuse("16-bit elements don't begin there");
  }

  // With a negative pitch, other elements can lie before the first one.
  const int64_t elementsBeforeFirst = memory.offset - range.begin;
  return begin + elementsBeforeFirst * elementSize;
}

// The runs of a tensor. A run is a part whose elements lie side by side in memory: the channels of
// a pixel, or a whole row of pixels if there are no gaps between them, and so on.
struct Runs {
  int64_t length;  // elements of each run
  // How many runs there are along the batches, rows and columns, and how far apart they begin.
  std::array<Axis, 3> axes;
};

// Divides a tensor into runs that are as long as possible.
Runs GetLongestRuns(const TensorMemory& memory) {
  Runs runs = {.length = memory.extents.channels, .axes = GetAxes(memory)};
  for (Axis& axis : std::views::reverse(runs.axes)) {  // columns, rows, batches
    const bool hasGaps = axis.extent > 1 && axis.pitch != runs.length;
    if (hasGaps) break;
    // Merge all runs along this axis into one.
    runs.length *= axis.extent;
    axis.extent = 1;
  }
  return runs;
}

// Calls f(pointer to the run, number of its elements) for each run of elements that lie side by
// side, in the order of the tensor's elements. `first` points to the tensor's first element, and
// `elementSize` is in bytes.
template <class F>
void ForEachRun(uint8_t* first, const TensorMemory& memory, int64_t elementSize, F f) {
  const Runs runs = GetLongestRuns(memory);  // long runs are copied faster
  // Each axis tells how many runs there are along it, and how far apart they begin.
  const auto& [batches, rows, columns] = runs.axes;
  for (int64_t batch = 0; batch < batches.extent; ++batch) {
    for (int64_t row = 0; row < rows.extent; ++row) {
      for (int64_t column = 0; column < columns.extent; ++column) {
        const int64_t element = batch * batches.pitch + row * rows.pitch + column * columns.pitch;
        f(first + element * elementSize, static_cast<size_t>(runs.length));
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

// GetLoadFunction returns the function that reads elements of a type, and GetStoreFunction the one
// that writes them.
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

// Reads the elements of a tensor from memory, and converts them to floats.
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

// Converts the floats of a tensor to elements of the tensor's type, and writes them to memory.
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

TensorMemory TensorMemory::ToBytes(uint32_t elementSize) const {
  TensorMemory bytes = *this;
  for (int64_t* number : {&bytes.offset, &bytes.batchPitch, &bytes.rowPitch, &bytes.columnPitch}) {
    *number *= elementSize;
  }
  bytes.extents.channels *= elementSize;
  return bytes;
}

namespace {

// Two tensors overlap if a pixel of one shares an element with a pixel of the other. Whether it
// does depends on the distance between the two pixels in memory. The search for such a pair begins
// with the first pixel of each tensor. Every step to the next column, row or batch of a tensor
// changes the distance by a pitch.
//
// This struct tells by which multiples of `pitch` all steps with this pitch can change the
// distance: from `lowest` to `highest`.
struct Steps {
  int64_t pitch;
  int64_t lowest = 0, highest = 0;
};

// Returns a / b, rounded down.
int64_t DivideDown(int64_t a, int64_t b) { return a >= 0 ? a / b : -((b - 1 - a) / b); }

// Returns whether `steps` can change `distance` to a number from `low` to `high`. `steps` must be
// sorted by pitch, with the largest one first. Each multiple that is tried takes 1 off `tries`.
// Gives up, and returns false, when `tries` has become 0.
bool CanReach(int64_t distance, std::span<const Steps> steps, int64_t low, int64_t high,
              int& tries) {
  if (steps.empty()) return low <= distance && distance <= high;

  // Only try those multiples of the largest pitch from which shorter steps can lead to the range.
  const std::span<const Steps> shorter = steps.subspan(1);
  int64_t lowestRest = 0, highestRest = 0;  // by how much the shorter steps can change the distance
  for (const Steps& other : shorter) {
    lowestRest += other.lowest * other.pitch;
    highestRest += other.highest * other.pitch;
  }
  const auto& [pitch, lowest, highest] = steps.front();
  const int64_t first = std::max(lowest, -DivideDown(distance + highestRest - low, pitch));
  const int64_t last = std::min(highest, DivideDown(high - distance - lowestRest, pitch));
  for (int64_t multiple = first; multiple <= last && tries > 0; ++multiple) {
    --tries;
    if (CanReach(distance + multiple * pitch, shorter, low, high, tries)) return true;
  }
  return false;
}

// Returns the tensor's axes. Merges two of them into one if that describes the same elements: for
// instance, 3 rows of 10 columns become 30 columns if there is no gap between the rows.
std::array<Axis, 3> GetMergedAxes(const TensorMemory& memory) {
  std::array<Axis, 3> axes = GetAxes(memory);
  for (size_t i = 0; i + 1 < axes.size(); ++i) {
    Axis &outer = axes[i], &inner = axes[i + 1];
    if (outer.extent > 1 && outer.pitch != inner.extent * inner.pitch) continue;
    inner.extent *= outer.extent;
    outer.extent = 1;
  }
  return axes;
}

}  // namespace

bool Overlap(const TensorMemory& a, const TensorMemory& b) {
  const MemoryRange rangeA = GetSpannedRange(a), rangeB = GetSpannedRange(b);
  if (rangeA.end <= rangeB.begin || rangeB.end <= rangeA.begin) return false;

  // Collect the steps along the axes of both tensors. `count` is the number of steps to the end of
  // an axis. It is negative for the axes of `a`: the distance from a pixel of `a` to one of `b`
  // becomes smaller if the pixel of `a` moves on.
  std::vector<Steps> steps;
  const auto add = [&](int64_t pitch, int64_t count) {
    if (pitch == 0 || count == 0) return;
    auto same = std::ranges::find(steps, std::abs(pitch), &Steps::pitch);
    if (same == steps.end()) same = steps.insert(steps.end(), {std::abs(pitch)});
    const int64_t multiple = pitch < 0 ? -count : count;
    (multiple < 0 ? same->lowest : same->highest) += multiple;
  };
  for (const Axis& axis : GetMergedAxes(a)) add(axis.pitch, 1 - axis.extent);
  for (const Axis& axis : GetMergedAxes(b)) add(axis.pitch, axis.extent - 1);
  std::ranges::sort(steps, std::greater(), &Steps::pitch);

  // Two pixels overlap if the second one begins less than its own channels before the first one, or
  // less than the first one's channels behind it.
  const int64_t low = 1 - int64_t{b.extents.channels}, high = int64_t{a.extents.channels} - 1;
  // Normally only few multiples must be tried, since the rows of a tensor don't overlap, and so on.
  int tries = 1000;
  return CanReach(b.offset - a.offset, steps, low, high, tries);
}

}  // namespace quiren::host::zuna
