#include "host/edma/Mover.h"

#include <fmt/core.h>

#include <algorithm>
#include <cstring>
#include <functional>

namespace quiren::host::edma {
namespace {

// Bytes that aren't copied or converted directly go through a buffer. It has room for this number
// of units of any size.
constexpr size_t kBufferedUnits = 512;
constexpr size_t kBufferSize = kBufferedUnits * kLargestUnit;
// Bytes that follow one another without a gap are a long run if there are at least this many. Long
// runs are normally read or written where they lie, without a buffer.
constexpr size_t kMinBytesInPlace = 1024;

struct alignas(4) Buffer {
  uint8_t bytes[kBufferSize];
};

bool Overlap(std::span<const uint8_t> a, std::span<const uint8_t> b) {
  const std::less<const uint8_t*> isBefore;
  return isBefore(a.data(), b.data() + b.size()) && isBefore(b.data(), a.data() + a.size());
}

// Copies `from` to `to`, whose memory overlaps, in pieces of up to 8 KB. Each piece goes through a
// buffer, since memcpy can't copy between overlapping memory. This doesn't protect later pieces: if
// writing a piece overwrites bytes of `from` that are still to be read, the new bytes are copied.
void CopyOverlapping(Stream& from, Stream& to) {
  Buffer buffer;
  for (uint64_t bytesLeft = to.GetSize(); bytesLeft > 0;) {
    const size_t size = std::min<uint64_t>(bytesLeft, kBufferSize);
    from.Read(buffer.bytes, size);
    to.Write(buffer.bytes, size);
    bytesLeft -= size;
  }
}

// Copies all bytes of `from` to `to`. Both can have gaps between their rows.
void Copy(Stream& from, Stream& to) {
  if (Overlap(from.GetMemory(), to.GetMemory())) return CopyOverlapping(from, to);

  Buffer buffer;
  uint64_t bytesLeft = to.GetSize();
  while (bytesLeft > 0) {
    // On each side, count the bytes up to the next gap. Many bytes, or all that are left, are
    // copied at once, without the buffer.
    const uint64_t sourceRun = std::min<uint64_t>(bytesLeft, from.CountContiguousBytes());
    const uint64_t destinationRun = std::min<uint64_t>(bytesLeft, to.CountContiguousBytes());
    const auto isLong = [&](uint64_t run) { return run >= kMinBytesInPlace || run == bytesLeft; };

    size_t size;
    if (isLong(sourceRun)) {
      // Write the destination straight from the source's memory.
      size = sourceRun;
      to.Write(from.GetPosition(), size);
      from.Skip(size);
    } else if (isLong(destinationRun)) {
      // Read the source straight into the destination's memory.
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
// and otherwise at most kBufferedUnits.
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

// Returns whether the memory of any source, gaps included, overlaps that of any destination.
bool Overlap(std::span<const UnitStream> sources, std::span<const UnitStream> destinations) {
  for (const UnitStream& source : sources) {
    for (const UnitStream& destination : destinations) {
      if (Overlap(source.stream.GetMemory(), destination.stream.GetMemory())) return true;
    }
  }
  return false;
}

// Converts the next `count` units of the sources, and writes the results to the destinations. There
// are one or two of each. Read and StartWriting return where the units lie in memory, or a buffer
// if they can't be converted in place.
void ConvertUnits(const Format& format, std::span<UnitStream> sources,
                  std::span<UnitStream> destinations, size_t count) {
  const uint8_t* from[2] = {};
  for (size_t i = 0; i < sources.size(); ++i) from[i] = sources[i].Read(count);
  uint8_t* to[2] = {};
  for (size_t i = 0; i < destinations.size(); ++i) to[i] = destinations[i].StartWriting(count);

  format.convert(from, to, count);
  for (UnitStream& destination : destinations) destination.FinishWriting(count);
}

// Converts all bytes of the sources, and writes the results to the destinations. Bytes are
// converted in units: for example, a unit of 2 bytes in half precision becomes a float.
void Convert(const Format& format, std::span<UnitStream> sources,
             std::span<UnitStream> destinations) {
  // Units are converted where they lie in memory if possible. But if a destination overlaps a
  // source, that could overwrite a unit before it is read, so they all go through buffers. This
  // only protects the units in the buffers: later ones may still be overwritten.
  const bool allowsInPlace = !Overlap(sources, destinations);
  for (UnitStream& source : sources) source.allowsInPlace = allowsInPlace;
  for (UnitStream& destination : destinations) destination.allowsInPlace = allowsInPlace;

  uint64_t unitsLeft = destinations[0].CountUnits();
  while (unitsLeft > 0) {
    const size_t count = ChooseUnitCount(sources, destinations, unitsLeft);
    ConvertUnits(format, sources, destinations, count);
    unitsLeft -= count;
  }
}

// Returns whether all sources and destinations consist of the same number of whole units.
bool HaveSameUnitCount(std::span<const UnitStream> sources,
                       std::span<const UnitStream> destinations) {
  const uint64_t units = destinations[0].CountUnits();
  const auto hasUnits = [&](const UnitStream& checked) {
    return checked.stream.GetSize() == units * checked.unitSize;
  };
  return std::ranges::all_of(sources, hasUnits) && std::ranges::all_of(destinations, hasUnits);
}

// Refuses sources whose converted bytes don't exactly fill the destinations.
void CheckSizes(std::span<const UnitStream> sources, std::span<const UnitStream> destinations) {
  if (HaveSameUnitCount(sources, destinations)) return;

  // For example, 10 bytes in half precision don't fill 32 bytes of floats: "10 bytes, 2 of which
  // make 4, don't fill 32". The text is only about the first source and the first destination.
  const UnitStream &source = sources[0], &destination = destinations[0];
  Refuse(fmt::format("{} bytes, {} of which make {}, don't fill {}", source.stream.GetSize(),
                     source.unitSize, destination.unitSize, destination.stream.GetSize()));
}

// Returns how many sources or destinations a format has. The second size of a unit is 0 if there is
// only one of them.
size_t CountStreams(const uint8_t (&unitSizes)[2]) { return unitSizes[1] > 0 ? 2 : 1; }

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

// Copies or converts the bytes of one or two sources to one or two destinations. The walks tell
// where the bytes lie in memory, and `format` tells how to convert them.
void Mover::Move(const Format& format, const Walk (&sourceWalks)[2],
                 const Walk (&destinationWalks)[2]) {
  // Open a stream for each source and destination, which reads or writes its bytes in order.
  UnitStream sourceStreams[2], destinationStreams[2];
  const std::span sources(sourceStreams, CountStreams(format.from));
  const std::span destinations(destinationStreams, CountStreams(format.to));
  for (size_t i = 0; i < sources.size(); ++i) {
    sources[i].stream = Open(sourceWalks[i]);
    sources[i].unitSize = format.from[i];
  }
  for (size_t i = 0; i < destinations.size(); ++i) {
    destinations[i].stream = OpenDestination(destinationWalks[i]);
    destinations[i].unitSize = format.to[i];
  }
  CheckSizes(sources, destinations);

  if (format.convert) {
    Convert(format, sources, destinations);
  } else {
    Copy(sources[0].stream, destinations[0].stream);
  }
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
