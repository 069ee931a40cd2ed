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

// Copies all bytes of `from` to `to`. Both can have gaps between their rows. `overlap` tells
// whether their memory overlaps.
void Copy(Stream& from, Stream& to, bool overlap) {
  Buffer buffer;
  uint64_t bytesLeft = to.GetSize();
  while (bytesLeft > 0) {
    // On each side, count the bytes up to the next gap. If they are many, or all that is left, they
    // need no buffer. Overlapping memory always needs it, since memcpy can't copy that directly.
    const uint64_t sourceRun = std::min<uint64_t>(bytesLeft, from.CountContiguousBytes());
    const uint64_t destinationRun = std::min<uint64_t>(bytesLeft, to.CountContiguousBytes());
    const auto canCopyDirectly = [&](uint64_t run) {
      return !overlap && (run >= kMinBytesInPlace || run == bytesLeft);
    };

    size_t size;
    if (canCopyDirectly(sourceRun)) {
      // The source has no gap here: write the destination straight from its memory.
      size = sourceRun;
      to.Write(from.GetPosition(), size);
      from.Skip(size);
    } else if (canCopyDirectly(destinationRun)) {
      // The destination has no gap here: read the source straight into its memory.
      size = destinationRun;
      from.Read(to.GetPosition(), size);
      to.Skip(size);
    } else {
      // Collect many short runs in the buffer, and write them from there.
      size = std::min<uint64_t>(bytesLeft, kBufferSize);
      from.Read(buffer.bytes, size);
      to.Write(buffer.bytes, size);
    }
    bytesLeft -= size;
  }
}

// A source or destination of a conversion, which reads or writes whole units. A unit is the
// smallest number of bytes that can be converted by itself.
struct UnitStream {
  Stream stream;
  size_t unitSize;  // in bytes
  // Whether units may be read or written in place, that is, where they are in memory. Otherwise,
  // they go through the buffer.
  bool allowsInPlace;
  Buffer buffer;

  uint64_t CountUnits() const { return stream.GetSize() / unitSize; }

  // Returns how many units can be read or written in place, from the current position on.
  size_t CountInPlace() const {
    const bool isAligned = reinterpret_cast<uintptr_t>(stream.GetPosition()) % 4 == 0;
    return allowsInPlace && isAligned ? stream.CountContiguousBytes() / unitSize : 0;
  }

  // Returns the next `count` units without gaps between them, and moves on behind them.
  const uint8_t* Read(size_t count) {
    if (CountInPlace() >= count) {
      const uint8_t* units = stream.GetPosition();
      stream.Skip(count * unitSize);
      return units;
    }
    stream.Read(buffer.bytes, count * unitSize);
    return buffer.bytes;
  }

  // Returns memory for the next `count` units: their place, or the buffer. After the caller has
  // written them there, it must call FinishWriting.
  uint8_t* StartWriting(size_t count) {
    return CountInPlace() >= count ? stream.GetPosition() : buffer.bytes;
  }
  // Brings the units from the buffer to their place if they aren't there yet, and moves on behind
  // them.
  void FinishWriting(size_t count) {
    if (CountInPlace() >= count) {
      stream.Skip(count * unitSize);
    } else {
      stream.Write(buffer.bytes, count * unitSize);
    }
  }
};

// Returns how many units to convert next: a long run of them if no side needs its buffer for that,
// and otherwise as many as fit into the buffers.
size_t ChooseUnitCount(std::span<const UnitStream> sources,
                       std::span<const UnitStream> destinations, uint64_t unitsLeft) {
  uint64_t inPlace = unitsLeft;
  for (const auto& streams : {sources, destinations}) {
    for (const UnitStream& stream : streams) {
      inPlace = std::min<uint64_t>(inPlace, stream.CountInPlace());
    }
  }
  const bool isLongRun = inPlace * destinations[0].unitSize >= kMinBytesInPlace;
  return isLongRun ? inPlace : std::min<uint64_t>(unitsLeft, kBufferedUnits);
}

// Converts all bytes of one or two sources, and writes the results to one or two destinations.
// Bytes are converted in units: for example, a unit of 2 bytes in half precision becomes a float.
void Convert(const Format& format, std::span<UnitStream> sources,
             std::span<UnitStream> destinations) {
  uint64_t unitsLeft = destinations[0].CountUnits();
  while (unitsLeft > 0) {
    // Take a long run of units that needs no buffers, or else as many units as fit into the
    // buffers.
    const size_t count = ChooseUnitCount(sources, destinations, unitsLeft);

    const uint8_t* from[2] = {};
    for (size_t i = 0; i < sources.size(); ++i) from[i] = sources[i].Read(count);
    uint8_t* to[2] = {};
    for (size_t i = 0; i < destinations.size(); ++i) to[i] = destinations[i].StartWriting(count);
    format.convert(from, to, count);

    // Results that were written to a buffer are now copied to their place.
    for (UnitStream& destination : destinations) destination.FinishWriting(count);
    unitsLeft -= count;
  }
}

// Refuses sources and destinations that don't all have the same number of units.
void CheckUnitCounts(std::span<const UnitStream> sources,
                     std::span<const UnitStream> destinations) {
  const UnitStream &source = sources[0], &destination = destinations[0];
  const uint64_t units = destination.CountUnits();
  bool haveSameCount = true;
  for (const auto& streams : {sources, destinations}) {
    for (const UnitStream& checked : streams) {
      haveSameCount &= checked.stream.GetSize() == units * checked.unitSize;
    }
  }
  if (haveSameCount) return;

  // For example, 4 bytes in half precision make two floats, which don't fill 12 bytes. The text is
  // then "4 bytes, 2 of which make 4, don't fill 12". It only describes the first source and
  // destination, even if the second ones are wrong.
  Refuse(fmt::format("{} bytes, {} of which make {}, don't fill {}", source.stream.GetSize(),
                     source.unitSize, destination.unitSize, destination.stream.GetSize()));
}

// Returns whether the memory of any source overlaps that of any destination.
bool Overlap(std::span<const UnitStream> sources, std::span<const UnitStream> destinations) {
  for (const UnitStream& source : sources) {
    for (const UnitStream& destination : destinations) {
      if (Overlap(source.stream.GetMemory(), destination.stream.GetMemory())) return true;
    }
  }
  return false;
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

// Converts the bytes of one or two sources, and writes them to one or two destinations. The walks
// tell where these lie in memory.
void Mover::Move(const Format& format, const Walk (&sourceWalks)[2],
                 const Walk (&destinationWalks)[2]) {
  // format.from and format.to have the size of a unit, the smallest number of bytes that can be
  // converted, for each source and destination. The second size is 0 if there is only one of them.
  const size_t sourceCount = format.from[1] > 0 ? 2 : 1;
  const size_t destinationCount = format.to[1] > 0 ? 2 : 1;

  // Open a stream for each source and destination, which reads or writes its bytes in order.
  UnitStream sourceStreams[2], destinationStreams[2];
  const std::span sources(sourceStreams, sourceCount);
  const std::span destinations(destinationStreams, destinationCount);
  for (size_t i = 0; i < sources.size(); ++i) {
    sources[i].stream = Open(sourceWalks[i]);
    sources[i].unitSize = format.from[i];
  }
  for (size_t i = 0; i < destinations.size(); ++i) {
    destinations[i].stream = OpenDestination(destinationWalks[i]);
    destinations[i].unitSize = format.to[i];
  }
  CheckUnitCounts(sources, destinations);

  const bool overlap = Overlap(sources, destinations);
  if (!format.convert) {  // the bytes are only copied
    Copy(sources[0].stream, destinations[0].stream, overlap);
    return;
  }
  // Where memory overlaps, the conversion goes through buffers.
  for (const auto& streams : {sources, destinations}) {
    for (UnitStream& stream : streams) stream.allowsInPlace = !overlap;
  }
  Convert(format, sources, destinations);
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
