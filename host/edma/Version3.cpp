#include <fmt/core.h>

#include <algorithm>

#include "host/edma/Descriptors.h"

namespace quiren::host::edma {
namespace {

enum Side : uint32_t { kSource, kDestination };

// Returns which bytes a descriptor reads from a source or writes to a destination, and in which
// order. For the first source and the first destination, the descriptor has these words:
//                            source         destination
//   address                  7              8
//   distance between rows    9              10
//   distance between planes  11             12
//   bytes in a row           13, low half   13, high half
//   number of rows           14, low half   14, high half
//   number of planes         15, low half   15, high half
// For a second source or destination, `index` is 1, and 16 must be added to the numbers of all
// these words. `isInOwnMemory` is left false.
Walk GetWalk(const Words& words, Side side, size_t index = 0) {
  const uint32_t* firstWord = &words[7 + 16 * index];
  const auto getExtent = [&](size_t axis) { return firstWord[6 + axis] >> 16 * side & 0xFFFF; };
  const auto getDistance = [&](size_t axis) {
    return static_cast<int32_t>(firstWord[2 * axis + side]);
  };
  return {firstWord[side], getExtent(0),   getExtent(1),
          getExtent(2),    getDistance(1), getDistance(2)};
}

// The indexes of the words that tell how a descriptor converts bytes. What most of their bits mean
// is unknown. So a descriptor is only executed if all these words have the values of an entry in
// kKnownConversions. Descriptors with Code::kBasic have other rules: see ExecuteBasic.
constexpr size_t kConversionWords[] = {1, 2, 32, 33, 34, 38};

// The values that word 38 of a descriptor with Code::kExtended can have. They depend on the numbers
// of sources and destinations: kOneToTwo is for one source and two destinations.
constexpr uint32_t kOneToOne = 0x11000011, kOneToTwo = 0x31000021, kTwoToOne = 0x13000012;
// The value of word 1 of a descriptor with Code::kExtended that writes to the copy engine's own
// memory.
constexpr uint32_t kToOwnMemory = 0xB00;

struct KnownConversion {
  Code code;
  uint32_t words[std::size(kConversionWords)];  // the values of kConversionWords
  const Format* format;

  bool WritesToOwnMemory() const { return words[0] == kToOwnMemory; }
};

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
  const uint32_t sourceCode = words[1] >> 8;
  switch (sourceCode) {
    case 0:
    case 1:
    case 3:
      break;  // the source lies in the chip's memory
    case 7:
      from.isInOwnMemory = true;  // an earlier descriptor has written it there
      break;
    case 0xD:
    case 0xF:
      return;  // there is nothing to copy
    default:
      Refuse(fmt::format("word 1 is {:#x}", words[1]));
  }

  // The lowest byte tells what to do.
  enum Action : uint32_t { kCopyBytes, kFillMemory, kConvertToFloat32, kConvertToFloat16 };
  const uint32_t action = words[1] & 0xFF;
  switch (action) {
    case kCopyBytes:
      return mover.Move(kCopy, {from}, {to});
    case kFillMemory:
      return mover.Fill(/*pattern=*/words[2], to);
    case kConvertToFloat32:
      return mover.Move(kFloat16ToFloat32, {from}, {to});
    case kConvertToFloat16:
      return mover.Move(kFloat32ToFloat16, {from}, {to});
    default:
      Refuse(fmt::format("word 1 is {:#x}", words[1]));
  }
}

}  // namespace

// EDMA, the copy engine, executes a list of descriptors. Returns the size in bytes of a descriptor
// of this kind, or 0 if the kind is unknown. The next descriptor follows right behind it.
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

namespace {

// Returns the code of a descriptor, which is the lowest byte of its first word.
Code GetCode(const Words& words) { return Code{static_cast<uint8_t>(words[0])}; }

// Returns whether a descriptor asks for this conversion.
bool AsksFor(const KnownConversion& conversion, const Words& words) {
  if (GetCode(words) != conversion.code) return false;
  for (size_t i = 0; i < std::size(kConversionWords); ++i) {
    if (words[kConversionWords[i]] != conversion.words[i]) return false;
  }
  return true;
}

// Returns the conversion that a descriptor asks for. Refuses the descriptor if that isn't a known
// one.
const KnownConversion& FindConversion(const Words& words) {
  for (const KnownConversion& conversion : kKnownConversions) {
    if (AsksFor(conversion, words)) return conversion;
  }

  // Name the code, and all other words that would tell which conversion is meant.
  std::string text;
  for (const size_t wordIndex : kConversionWords) text += fmt::format(" {:#x}", words[wordIndex]);
  Refuse(fmt::format("code {:#x} with{} is unknown", words[0] & 0xFF, text));
}

}  // namespace

// Executes a descriptor of EDMA 3.0 that copies or converts bytes, or fills memory. Refuses one
// that asks for an unknown conversion.
void Execute(const Words& words, Mover& mover) {
  if (GetCode(words) == Code::kBasic) return ExecuteBasic(words, mover);
  const KnownConversion& conversion = FindConversion(words);

  // A walk tells where the bytes of a source or destination lie, and in which order to take them.
  // If the conversion has only one source or destination, `mover` ignores the second walk.
  Walk sources[2] = {GetWalk(words, kSource, /*index=*/0), GetWalk(words, kSource, /*index=*/1)};
  Walk destinations[2] = {GetWalk(words, kDestination, /*index=*/0),
                          GetWalk(words, kDestination, /*index=*/1)};
  // Some descriptors write to a small memory in the copy engine, from which a later one reads.
  destinations[0].isInOwnMemory = conversion.WritesToOwnMemory();

  if (conversion.code == Code::kTwoPlanes) {
    // The sources are the two planes of an image: a pair of bytes for each square of 2 x 2 pixels,
    // and a single byte for each pixel.
    Walk &pairs = sources[0], &singles = sources[1];
    CheckPlanes(singles, pairs);
    pairs = RepeatRows(pairs);  // read each row of pairs twice, since two rows of pixels share it
  }
  mover.Move(*conversion.format, sources, destinations);
}

}  // namespace quiren::host::edma
