#include <fmt/core.h>

#include <algorithm>

#include "host/edma/Descriptors.h"

namespace quiren::host::edma {
namespace {

enum Side : uint32_t { kSource, kDestination };

// Returns the walk of a descriptor, that is, the bytes that it reads from a source or writes to a
// destination, in their order. For the first source and destination, it is in these words:
//   7, 8        the addresses of source and destination
//   9, 10       the distances between rows, of source and destination
//   11, 12      the distances between planes, of source and destination
//   13, 14, 15  the numbers of bytes in a row, of rows, and of planes: the source's in the low half
//               of the word, the destination's in the high half
// Those of a second source or destination (`index` is 1) are 16 words further on.
Walk GetWalk(const Words& words, Side side, size_t index = 0) {
  const uint32_t* firstWord = &words[7 + 16 * index];
  const auto getExtent = [&](size_t axis) { return firstWord[6 + axis] >> 16 * side & 0xFFFF; };
  const auto getDistance = [&](size_t axis) {
    return static_cast<int32_t>(firstWord[2 * axis + side]);
  };
  return {firstWord[side], getExtent(0),   getExtent(1),
          getExtent(2),    getDistance(1), getDistance(2)};
}

// The words that tell how a descriptor converts bytes, unless it is a basic one. What most of their
// bits mean is unknown. So a descriptor is only executed if all these words have the values of a
// known conversion.
constexpr size_t kConversionWords[] = {1, 2, 32, 33, 34, 38};
struct KnownConversion {
  Code code;
  uint32_t words[std::size(kConversionWords)];
  const Format* format;
};

// The values of word 38, by the numbers of sources and destinations.
constexpr uint32_t kOneToOne = 0x11000011, kOneToTwo = 0x31000021, kTwoToOne = 0x13000012;
// The value of word 1 if the destination lies in the copy engine's own memory.
constexpr uint32_t kToOwnMemory = 0xB00;

constexpr KnownConversion kKnownConversions[] = {
    {Code::kThreeToFourBytes, {7, 0x84218421}, &kThreeToFourBytes},
    {Code::kTwoPlanes, {8, 0x84218142}, &kPairsAndSinglesToFour},
    {Code::kExtended, {0, 0, 0, 0, 0, kOneToOne}, &kCopy},
    {Code::kExtended, {kToOwnMemory, 0, 0, 0, 0, kOneToOne}, &kCopy},
    {Code::kExtended, {0, 0, 0, 0, 0x600000, kOneToOne}, &kFourToThreeBytes},
    {Code::kExtended, {0, 0, 0x110000, 1, 0x400, kOneToTwo}, &kSplitBy2},
    {Code::kExtended, {0, 0, 0, 0, 0x600, kOneToTwo}, &kSplitBy4},
    {Code::kExtended, {0, 0x84218142, 0x220000, 0, 0x600, kOneToTwo}, &kSplitTo10Bits},
    {Code::kExtended, {0, 0x84218142, 0x440000, 0, 0x600, kOneToTwo}, &kSplitTo12Bits},
    {Code::kExtended, {0, 0, 0, 0, 0x30, kTwoToOne}, &kJoinBy2},
    {Code::kExtended, {0, 0, 0, 0, 0x60, kTwoToOne}, &kJoinBy4},
    {Code::kExtended, {0, 0, 0, 0x77, 0x60, kTwoToOne}, &kJoinFrom10Bits},
    {Code::kExtended, {0, 0, 0, 0xBB, 0x60, kTwoToOne}, &kJoinFrom12Bits},
};

// Executes a basic descriptor, one that copies bytes, fills memory, or converts floats. Word 1
// tells what it does, and the walks through memory are in the words that GetWalk reads.
void ExecuteBasic(const Words& words, Mover& mover) {
  Walk from = GetWalk(words, kSource);
  const Walk to = GetWalk(words, kDestination);

  // The upper bits of word 1 tell where the source is, and whether there is anything to copy. What
  // else they mean is unknown.
  switch (words[1] >> 8) {
    case 0:
    case 1:
    case 3:
      break;  // the source lies in the memory that all accelerators share
    case 7:
      from.isInOwnMemory = true;  // an earlier descriptor has written it there
      break;
    case 0xD:
    case 0xF:
      return;  // there is nothing to copy
    default:
      Refuse(fmt::format("word 1 is {:#x}", words[1]));
  }

  // The lowest byte tells whether to copy, to fill or to convert.
  switch (words[1] & 0xFF) {
    case 0:
      return mover.Move(kCopy, {from}, {to});
    case 1:
      return mover.Fill(words[2], to);
    case 2:
      return mover.Move(kFloat16ToFloat32, {from}, {to});
    case 3:
      return mover.Move(kFloat32ToFloat16, {from}, {to});
    default:
      Refuse(fmt::format("word 1 is {:#x}", words[1]));
  }
}

}  // namespace

// EDMA, the copy engine, follows a list of descriptors, each of which says what to copy. Returns
// the size in bytes of a descriptor of this kind, or 0 if the kind is unknown. The next descriptor
// follows right behind it.
size_t GetDescriptorSize(Code code) {
  switch (code) {
    case Code::kBasic:
    case Code::kThreeToFourBytes:
    case Code::kSemaphores:
      return 64;
    case Code::kTwoPlanes:
      return 128;
    case Code::kExtended:
      return 256;
  }
  return 0;
}

// Executes a descriptor of EDMA 3.0, which makes the copy engine copy or convert some bytes.
// Refuses one that asks for an unknown conversion.
void Execute(const Words& words, Mover& mover) {
  const Code code{static_cast<uint8_t>(words[0])};
  if (code == Code::kBasic) return ExecuteBasic(words, mover);

  // Find the conversion whose code and words the descriptor has.
  const auto hasWordsOf = [&](const KnownConversion& known) {
    for (size_t i = 0; i < std::size(kConversionWords); ++i) {
      if (words[kConversionWords[i]] != known.words[i]) return false;
    }
    return known.code == code;
  };
  const KnownConversion* conversion = std::ranges::find_if(kKnownConversions, hasWordsOf);
  if (conversion == std::end(kKnownConversions)) {
    std::string text;
    for (const size_t i : kConversionWords) text += fmt::format(" {:#x}", words[i]);
    Refuse(fmt::format("code {:#x} with{} is unknown", words[0] & 0xFF, text));
  }

  Walk from[2] = {GetWalk(words, kSource), GetWalk(words, kSource, /*index=*/1)};
  Walk to[2] = {GetWalk(words, kDestination), GetWalk(words, kDestination, /*index=*/1)};
  if (code == Code::kTwoPlanes) {
    // An image in two planes. The first source has two bytes for each square of 2 x 2 pixels, and
    // the second one has a byte for each pixel.
    CheckPlanes(from[1], from[0]);
    from[0] = RepeatRows(from[0]);
  }
  to[0].isInOwnMemory = words[1] == kToOwnMemory;
  mover.Move(*conversion->format, from, to);
}

}  // namespace quiren::host::edma
