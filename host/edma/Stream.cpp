#include "host/edma/Stream.h"

#include <fmt/core.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace quiren::host::edma {
namespace {

template <size_t kSize>
void CopyRowsOf(uint8_t* to, ptrdiff_t toDistance, const uint8_t* from, ptrdiff_t fromDistance,
                ptrdiff_t rows) {
  for (ptrdiff_t i = 0; i < rows; ++i) {
    std::memcpy(to + i * toDistance, from + i * fromDistance, kSize);
  }
}

// Copies `rows` rows of `size` bytes each, with any distance between them. A row is often a single
// pixel, for which a call of memcpy would take longer than the copy. So for usual sizes, there is a
// loop in which the compiler knows the size, and needs no call.
void CopyRows(uint8_t* to, ptrdiff_t toDistance, const uint8_t* from, ptrdiff_t fromDistance,
              size_t size, ptrdiff_t rows) {
  switch (size) {
#define CASE(size) \
  case size:       \
    return CopyRowsOf<size>(to, toDistance, from, fromDistance, rows);
    CASE(1) CASE(2) CASE(3) CASE(4) CASE(6) CASE(8) CASE(12) CASE(16) CASE(32) CASE(64)
#undef CASE
  }
  for (ptrdiff_t i = 0; i < rows; ++i) {
    std::memcpy(to + i * toDistance, from + i * fromDistance, size);
  }
}

}  // namespace

void Refuse(const std::string& reason) { throw std::runtime_error(reason); }

// Prepares to go through the bytes of `walk`: planes of rows of bytes, with any distance between
// them. They must lie in `memory`, or in `ownMemory`, which only the copy engine has. If some of
// them don't, the walk is refused.
Stream::Stream(const Walk& walk, const soc::Memory& memory, std::span<uint8_t> ownMemory) {
  if (walk.x == 0 || walk.y == 0 || walk.z == 0) {
    Refuse(
        fmt::format("{} x {} x {} bytes at {:#x} are none", walk.x, walk.y, walk.z, walk.address));
  }

  // Find the lowest and the highest byte, relative to the first one. Distances may be negative.
  // These numbers are at most 2^48, so nothing here overflows.
  const int64_t rows = (int64_t{walk.y} - 1) * walk.rowDistance;
  const int64_t planes = (int64_t{walk.z} - 1) * walk.planeDistance;
  const int64_t below = std::min<int64_t>(rows, 0) + std::min<int64_t>(planes, 0);
  const int64_t above = std::max<int64_t>(rows, 0) + std::max<int64_t>(planes, 0) + walk.x;
  const int64_t lowest = walk.address + below;
  const int64_t size = above - below;

  // `lowest` is a device address, or an offset in the copy engine's own memory. Convert it to
  // `start`, a pointer by which this process can access the same byte. `start` stays nullptr if any
  // of the `size` bytes from `lowest` on is outside the memory.
  uint8_t* start = nullptr;
  if (walk.isInOwnMemory) {
    const int64_t end = ownMemory.size();
    if (lowest >= 0 && lowest + size <= end) start = ownMemory.data() + lowest;
  } else if (lowest >= 0 && lowest <= ~uint32_t{0}) {
    start = memory.At(static_cast<uint32_t>(lowest), size);
  }
  if (!start) {
    Refuse(fmt::format("{} bytes from {:#x} on leave {} memory", size, lowest,
                       walk.isInOwnMemory ? "the engine's" : "the"));
  }
  memory_ = {start, static_cast<size_t>(size)};
  first_ = start - below;

  // Go from the inner axis to the outer ones: bytes, rows, planes. If an axis continues the one
  // before it without a gap, merge the two. So a walk without any gaps is one long row.
  const Axis outer[] = {{walk.y, static_cast<ptrdiff_t>(walk.rowDistance)},
                        {walk.z, static_cast<ptrdiff_t>(walk.planeDistance)}};
  axes_[0] = {walk.x, 1};
  Axis* last = axes_;
  for (const Axis& axis : outer) {
    if (axis.count == 1) continue;
    const int64_t endOfLast = static_cast<int64_t>(last->count) * last->distance;
    if (axis.distance == endOfLast) {
      last->count *= axis.count;
    } else {
      *++last = axis;
    }
  }
}

void Stream::SkipRows(size_t rows) {
  at_[0] = 0;
  at_[1] += rows;
  if (static_cast<uint64_t>(at_[1]) == axes_[1].count) {
    at_[1] = 0;
    ++at_[2];
  }
}

void Stream::Skip(size_t size) {
  at_[0] += size;
  if (static_cast<uint64_t>(at_[0]) == axes_[0].count) SkipRows(1);
}

// Goes over the next `size` bytes in pieces. For each piece, calls f(start, rowSize, rows): the
// piece has `rows` rows of `rowSize` bytes, and its first row begins at `start`. A piece consists
// of whole rows, or is a part of a single row.
template <class F>
void Stream::ForEachPart(size_t size, F f) {
  const size_t rowSize = axes_[0].count;
  while (size > 0) {
    uint8_t* position = GetPosition();
    if (at_[0] > 0 || size < rowSize) {
      // Only a part of this row: the position is inside the row, or `size` is less than a row.
      const size_t part = std::min(size, CountContiguousBytes());
      f(position, part, 1);
      Skip(part);
      size -= part;
    } else {
      // As many whole rows as `size` bytes have, but at most to the end of the plane.
      const size_t rows = std::min<uint64_t>(size / rowSize, axes_[1].count - at_[1]);
      f(position, rowSize, rows);
      SkipRows(rows);
      size -= rows * rowSize;
    }
  }
}

void Stream::Read(uint8_t* to, size_t size) {
  ForEachPart(size, [&](const uint8_t* from, size_t rowSize, size_t rows) {
    CopyRows(to, rowSize, from, axes_[1].distance, rowSize, rows);
    to += rowSize * rows;
  });
}

void Stream::Write(const uint8_t* from, size_t size) {
  ForEachPart(size, [&](uint8_t* to, size_t rowSize, size_t rows) {
    CopyRows(to, axes_[1].distance, from, rowSize, rowSize, rows);
    from += rowSize * rows;
  });
}

}  // namespace quiren::host::edma
