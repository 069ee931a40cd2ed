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
    // Count the bytes up to the next gap in the source, and up to the next gap in the destination.
    // If one of these runs is long, or has all bytes that are left, it is copied directly.
    // Otherwise, bytes are first collected in `buffer`.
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
      // `sourceRun` and `destinationRun` are both short. Collect the bytes of several rows of the
      // source in `buffer`, and write them from there to the destination.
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

  // Returns where the next `count` units lie without gaps between them: in the stream's memory if
  // they can be read in place, and otherwise in `buffer`, after copying them there. Moves the
  // stream's position behind the units.
  const uint8_t* Read(size_t count) {
    if (CountInPlace() >= count) {
      const uint8_t* units = stream.GetPosition();
      stream.Skip(count * unitSize);
      return units;
    }
    stream.Read(buffer.bytes, count * unitSize);
    return buffer.bytes;
  }

  // Returns where the caller must write the next `count` units: directly at the stream's position
  // if they can be written in place, and otherwise in `buffer`. Afterwards, the caller must call
  // FinishWriting.
  uint8_t* StartWriting(size_t count) {
    return CountInPlace() >= count ? stream.GetPosition() : buffer.bytes;
  }
  // The caller has written `count` units to where StartWriting told it to. If that was `buffer`,
  // copies them to the stream's memory. Otherwise, they are already there. In both cases, moves the
  // stream's position behind the units.
  void FinishWriting(size_t count) {
    if (CountInPlace() >= count) {
      stream.Skip(count * unitSize);
    } else {
      stream.Write(buffer.bytes, count * unitSize);
    }
  }
};

// Returns how many units to convert next. If a long run of units can be read and written in place
// in all sources and destinations, this is the length of the run. Otherwise, it is at most
// kBufferedUnits, the number of units for which a buffer has room.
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

// Converts the next `count` units of one or two sources, and writes the results to one or two
// destinations. Units that can't be read or written in place go through the buffer of their source
// or destination.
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
  // source, writing a result could overwrite units that are still to be read. In this case, up to
  // kBufferedUnits units at a time are read into buffers before their results are written. This
  // doesn't protect later units: if a result overwrites them, the new bytes are converted.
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

  // For example, 10 bytes in half precision become 20 bytes of floats. If the destination has 32
  // bytes, the text is "10 bytes, 2 of which make 4, don't fill 32". It only names the sizes of the
  // first source and the first destination.
  const UnitStream &source = sources[0], &destination = destinations[0];
  Refuse(fmt::format("{} bytes, {} of which make {}, don't fill {}", source.stream.GetSize(),
                     source.unitSize, destination.unitSize, destination.stream.GetSize()));
}

// Returns how many sources or destinations a format has: 1 or 2. `unitSizes` is Format::from for
// the sources, and Format::to for the destinations. If there is only one, unitSizes[1] is 0.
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
