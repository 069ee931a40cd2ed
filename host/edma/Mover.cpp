#include "host/edma/Mover.h"

#include <fmt/core.h>

#include <algorithm>
#include <cstring>
#include <functional>

namespace quiren::host::edma {
namespace {

// Bytes with gaps between them are first collected in a buffer, up to this number of units at a
// time.
constexpr size_t kBufferedUnits = 512;
constexpr size_t kBufferSize = kBufferedUnits * kLargestUnit;
// Bytes that follow one another without a gap are a long run if there are at least this many. Long
// runs can be read and written where they lie, without a buffer.
constexpr size_t kMinBytesInPlace = 1024;

struct alignas(4) Buffer {
  uint8_t bytes[kBufferSize];
};

bool Overlap(std::span<const uint8_t> a, std::span<const uint8_t> b) {
  const std::less<const uint8_t*> isBefore;
  return isBefore(a.data(), b.data() + b.size()) && isBefore(b.data(), a.data() + a.size());
}

// Copies all bytes of `from` to `to`. Both can have gaps between their rows. `isDirect` allows it
// to copy bytes without a buffer between the two, which would go wrong if their memory overlapped.
void Copy(Stream& from, Stream& to, bool isDirect) {
  Buffer buffer;
  for (uint64_t bytesLeft = to.GetSize(); bytesLeft > 0;) {
    size_t size;  // of the bytes that this round copies
    const uint64_t longRun = std::min<uint64_t>(bytesLeft, kMinBytesInPlace);
    if (isDirect && from.CountContiguousBytes() >= longRun) {
      size = std::min<uint64_t>(bytesLeft, from.CountContiguousBytes());
      to.Write(from.GetPosition(), size);
      from.Skip(size);
    } else if (isDirect && to.CountContiguousBytes() >= longRun) {
      size = std::min<uint64_t>(bytesLeft, to.CountContiguousBytes());
      from.Read(to.GetPosition(), size);
      to.Skip(size);
    } else {
      size = std::min<uint64_t>(bytesLeft, kBufferSize);
      from.Read(buffer.bytes, size);
      to.Write(buffer.bytes, size);
    }
    bytesLeft -= size;
  }
}

// A source or destination of a conversion.
struct End {
  Stream stream;
  size_t unit;  // the size of a unit, in bytes
  // Whether bytes may be read or written in place, that is, where they are in memory. Otherwise,
  // they go through the buffer.
  bool isDirect;
  Buffer buffer;

  // Returns how many units can be read or written in place, from the current position on.
  size_t CountInPlace() const {
    const bool isAligned = reinterpret_cast<uintptr_t>(stream.GetPosition()) % 4 == 0;
    return isDirect && isAligned ? stream.CountContiguousBytes() / unit : 0;
  }
};

// Converts `units` units from the sources `from` to the destinations `to`. Conversions need bytes
// without gaps. So where there are gaps, the bytes are first collected in a buffer, or later
// distributed from one.
void Convert(const Format& format, std::span<End> from, std::span<End> to, uint64_t units) {
  while (units > 0) {
    // Convert many units at once if no side needs a buffer for them. Otherwise, take as many as fit
    // into the buffers.
    uint64_t inPlace = units;
    for (const End& end : from) inPlace = std::min<uint64_t>(inPlace, end.CountInPlace());
    for (const End& end : to) inPlace = std::min<uint64_t>(inPlace, end.CountInPlace());
    const size_t count = inPlace * to[0].unit >= kMinBytesInPlace
                             ? inPlace
                             : std::min<uint64_t>(units, kBufferedUnits);

    // Find the source bytes, or read them into a buffer.
    const uint8_t* sources[2] = {};
    for (size_t i = 0; i < from.size(); ++i) {
      End& end = from[i];
      if (end.CountInPlace() >= count) {
        sources[i] = end.stream.GetPosition();
        end.stream.Skip(count * end.unit);
      } else {
        sources[i] = end.buffer.bytes;
        end.stream.Read(end.buffer.bytes, count * end.unit);
      }
    }

    // Convert, to the destination itself or to a buffer.
    uint8_t* destinations[2] = {};
    for (size_t i = 0; i < to.size(); ++i) {
      const bool isInPlace = to[i].CountInPlace() >= count;
      destinations[i] = isInPlace ? to[i].stream.GetPosition() : to[i].buffer.bytes;
    }
    format.convert(sources, destinations, count);

    // Write the buffers to the destinations.
    for (size_t i = 0; i < to.size(); ++i) {
      End& end = to[i];
      if (destinations[i] == end.buffer.bytes) {
        end.stream.Write(end.buffer.bytes, count * end.unit);
      } else {
        end.stream.Skip(count * end.unit);
      }
    }
    units -= count;
  }
}

}  // namespace

Stream Mover::OpenDestination(const Walk& walk) {
  Stream stream = Open(walk);
  if (stream.GetSize() > stream.GetMemory().size()) {
    Refuse(fmt::format("{} bytes don't fit into the {} at {:#x}", stream.GetSize(),
                       stream.GetMemory().size(), walk.address));
  }
  movedBytes_ += stream.GetSize();
  if (movedBytes_ > uint64_t{1} << 32) Refuse("it moves more bytes than the memory has");
  return stream;
}

// Executes a descriptor: reads the bytes of one or two walks through memory, converts them, and
// writes them to one or two others. `format` tells how, and how many sources and destinations there
// are. Refuses descriptors whose sources and destinations don't have the same number of units.
void Mover::Move(const Format& format, const Walk (&from)[2], const Walk (&to)[2]) {
  End sourceEnds[2], destinationEnds[2];
  const std::span sources(sourceEnds, format.from[1] > 0 ? 2 : 1);
  const std::span destinations(destinationEnds, format.to[1] > 0 ? 2 : 1);
  for (size_t i = 0; i < sources.size(); ++i) {
    sources[i].stream = Open(from[i]);
    sources[i].unit = format.from[i];
  }
  for (size_t i = 0; i < destinations.size(); ++i) {
    destinations[i].stream = OpenDestination(to[i]);
    destinations[i].unit = format.to[i];
  }

  // All sources and destinations must have the same number of units.
  const uint64_t units = destinations[0].stream.GetSize() / destinations[0].unit;
  for (const auto& ends : {sources, destinations}) {
    for (const End& end : ends) {
      if (end.stream.GetSize() == units * end.unit) continue;
      Refuse(fmt::format("{} bytes, {} of which make {}, don't fill {}",
                         sources[0].stream.GetSize(), format.from[0], format.to[0],
                         destinations[0].stream.GetSize()));
    }
  }

  // If a source and a destination overlap, all bytes go through buffers.
  bool overlap = false;
  for (const End& source : sources) {
    for (const End& destination : destinations) {
      overlap |= Overlap(source.stream.GetMemory(), destination.stream.GetMemory());
    }
  }
  if (!format.convert) {
    return Copy(sources[0].stream, destinations[0].stream, /*isDirect=*/!overlap);
  }
  for (const auto& ends : {sources, destinations}) {
    for (End& end : ends) end.isDirect = !overlap;
  }
  Convert(format, sources, destinations, units);
}

void Mover::Fill(uint32_t pattern, const Walk& walk) {
  Stream to = OpenDestination(walk);
  uint32_t buffer[kMinBytesInPlace];
  std::ranges::fill(buffer, pattern);
  for (uint64_t bytesLeft = to.GetSize(); bytesLeft > 0;) {
    const size_t size = std::min<uint64_t>(bytesLeft, sizeof buffer);
    to.Write(reinterpret_cast<const uint8_t*>(buffer), size);
    bytesLeft -= size;
  }
}

}  // namespace quiren::host::edma
