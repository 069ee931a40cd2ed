// Writes the tables that say where the constants of a command, or of two fused ones, lie in the
// configuration buffer. The search takes ten seconds, so the library contains its result:
//
//   g++ -O2 -std=c++20 MakeConstantPlaces.cpp -o make && ./make | gzip -9n > bintemp.gz
//
// The buffer has 512 places. A command has a pointer to each constant, which has values for all
// channels. If the constant takes `width` places for each 16 channels, it begins at the place
// width x pointer. Some constants take two ranges of places, with different widths but the same
// pointer.
//
// ../ConstantPlaces.cpp reads the tables.

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdio>
#include <vector>

namespace {

constexpr uint32_t kPlaces = 512, kPointers = 128;
constexpr uint32_t kNever = ~0u;  // there are no places for this constant

// How many places a constant takes for a block of 16 channels. Some constants lie in two separate
// ranges of places. For all others, `second` is 0.
struct Widths {
  uint32_t first = 0;
  uint32_t second = 0;
};

// The widths for each type: 8 bits, 16 bits, half precision.
constexpr uint32_t kTypes = 3;
constexpr Widths kConvolution[kTypes] = {{1}, {4}, {1}};
constexpr Widths kPRelu[kTypes] = {{4, 1}, {4, 1}, {2}};
constexpr Widths kChannelWise[][kTypes] = {{{4}, {4}, {2}},                // additions
                                           {{1}, {2}, {2}},                // multiplications
                                           {{4, 1}, {kNever}, {kNever}}};  // both at once

// The six pointers of a command, in the order of its fields: two for each kind of constant. If two
// commands are fused, the first pointer is for the first command, and the second one for the
// second. A single command uses both if there are several tiles along the channels: then the
// constants of two tiles lie in the buffer at a time. If there is one tile, both name the same
// place.
enum Pointer : uint32_t {
  kFirstChannelWise,
  kSecondChannelWise,
  kFirstPRelu,
  kSecondPRelu,
  kFirstConvolution,
  kSecondConvolution,
  kNumPointers
};
using Pointers = std::array<uint32_t, kNumPointers>;

// The constants of a layer, for all channels of a tile. Placement searches places for them.
struct Constants {
  uint32_t pointer;  // which one of Pointer tells where it lies
  Widths widths;
  uint32_t blocks;  // of 16 channels
};

// Searches places for all constants of a list. There can be many solutions, and the table has the
// one that this order of attempts finds first.
class Placement {
 public:
  explicit Placement(const std::vector<Constants>& list) : list_(list) {
    for (const Constants& constants : list) {
      if (constants.widths.first == kNever) return;
      widest_ = std::max(widest_, constants.widths.first);
      total_ += (constants.widths.first + constants.widths.second) * constants.blocks;
    }
    canFit_ = total_ <= kPlaces;
  }

  // Sets `pointers`, or returns false if there is no solution.
  bool Find() {
    if (!canFit_) return false;
    for (const bool aligned : {true, false}) {
      step_ = aligned ? widest_ : 1;
      // Constants with two ranges get no pointer below `lowest_`. After a failed attempt, set this
      // bound to one more than the lowest pointer that such a constant had. Any smaller bound would
      // lead to the same attempt.
      for (lowest_ = 0; lowest_ < kPointers; lowest_ = firstPair_ + 1) {
        firstPair_ = kPointers;
        if (PlaceRest(0)) return true;
      }
    }
    return false;
  }

  Pointers pointers = {};

 private:
  struct Range {
    uint32_t begin, end;
  };

  // Returns the lowest pointer with which the constant overlaps no range of `taken_`, but at least
  // `p`.
  uint32_t FindPointer(const Constants& constants, uint32_t p) const {
    const auto& [pointer, widths, blocks] = constants;
    const bool isPair = widths.second != 0;
    // The two ranges of a pair must not overlap each other.
    if (isPair) p = std::max(p, (blocks + widths.first - 2) / (widths.first - 1));
    for (size_t i = 0; i < taken_.size();) {
      while (!isPair && widths.first * p % step_ != 0) ++p;
      // Move behind the taken range if they overlap, and then begin again with the first range.
      uint32_t next = p;
      for (const uint32_t width : {widths.first, widths.second}) {
        if (width * p < taken_[i].end && taken_[i].begin < width * (p + blocks)) {
          next = std::max(next, (taken_[i].end + width - 1) / width);
        }
      }
      i = next == p ? i + 1 : 0;
      p = next;
    }
    return p;
  }

  // Places the constants of the list that have no bit in `done`. It tries all orders, and gives
  // each constant the lowest free pointer.
  bool PlaceRest(uint32_t done) {
    if (done == (1u << list_.size()) - 1) return true;
    const size_t numTaken = taken_.size();
    for (size_t i = 0; i < list_.size(); ++i) {
      if (done >> i & 1) continue;
      const auto& [pointer, widths, blocks] = list_[i];
      const bool isPair = widths.second != 0;
      const uint32_t p = FindPointer(list_[i], isPair ? lowest_ : 0);
      if (p + blocks > kPointers) continue;
      if (isPair) firstPair_ = std::min(firstPair_, p);
      pointers[pointer] = p;
      for (const uint32_t width : {widths.first, widths.second}) {
        if (width != 0) taken_.push_back({width * p, width * (p + blocks)});
      }
      if (PlaceRest(done | 1u << i)) return true;
      taken_.resize(numTaken);
    }
    return false;
  }

  std::vector<Range> taken_;
  const std::vector<Constants>& list_;
  uint32_t widest_ = 1, total_ = 0;
  uint32_t step_ = 1;       // constants with one range begin at multiples of this
  uint32_t lowest_ = 0;     // the lowest pointer that a constant with two ranges may have
  uint32_t firstPair_ = 0;  // the lowest pointer that such a constant has had in this attempt
  bool canFit_ = false;
};

// Writes an entry of the table: the pointers, and the largest number of channels that they allow.
void WriteEntry(const Pointers& p, uint32_t blocks) {
  constexpr uint32_t kNoPlaces = 0x20000;
  const uint32_t words[] = {p[0] | p[1] << 8 | p[2] << 16 | p[3] << 24,
                            blocks ? p[4] | p[5] << 8 | blocks * 16 << 18 : kNoPlaces};
  std::fwrite(words, sizeof words, 1, stdout);
}

// Sets the first pointer of each constant to the value of the second one.
void CopySecondPointers(Pointers& pointers) {
  pointers[kFirstConvolution] = pointers[kSecondConvolution];
  pointers[kFirstPRelu] = pointers[kSecondPRelu];
  pointers[kFirstChannelWise] = pointers[kSecondChannelWise];
}

// Finds out with how many channels, at most, the constants have room in the buffer, and writes an
// entry with their places. Returns the number of channels in blocks of 16: from 0, if there is no
// room, to `maxBlocks`. `makeList` returns the constants for a number of blocks.
template <class MakeList>
uint32_t WriteEntryForMostChannels(uint32_t maxBlocks, bool isSingleTile, MakeList makeList) {
  for (uint32_t blocks = maxBlocks; blocks != 0; --blocks) {
    const std::vector<Constants> constants = makeList(blocks);
    Placement placement(constants);
    if (!placement.Find()) continue;  // no room: try fewer channels
    // There are two pointers for each constant, since the buffer can hold those of two tiles. For a
    // single tile, both name the same place.
    if (isSingleTile) CopySecondPointers(placement.pointers);
    WriteEntry(placement.pointers, blocks);
    return blocks;
  }
  WriteEntry({}, 0);
  return 0;
}

// Which layers of a command have constants.
struct Layers {
  bool convolution;
  uint32_t channelWise;  // 0 for none, or else 1 + its index in kChannelWise
  bool prelu;
};
constexpr uint32_t kChannelWiseClasses = 1 + std::size(kChannelWise);

// Returns the widths of the constants of a channel-wise layer. `layers` must have one.
Widths GetChannelWiseWidths(const Layers& layers, uint32_t type) {
  return kChannelWise[layers.channelWise - 1][type];
}

// Two fused commands whose constants have the same type. `type` is the index of this type in
// kConvolution. The second command always has a convolution.
struct FusedPair {
  Layers first, second;
  uint32_t type;
};

// Returns all kinds of fused pairs: each combination of layers with constants, and of types.
std::vector<FusedPair> ListPairs() {
  std::vector<FusedPair> pairs;
  // The table has its entries in the order of these loops. There is no loop for the convolution of
  // the second command, since it always has one.
  for (const bool convolution1 : {false, true}) {
    for (uint32_t channelWise1 = 0; channelWise1 < kChannelWiseClasses; ++channelWise1) {
      for (uint32_t channelWise2 = 0; channelWise2 < kChannelWiseClasses; ++channelWise2) {
        for (const bool prelu1 : {false, true}) {
          for (const bool prelu2 : {false, true}) {
            for (uint32_t type = 0; type < kTypes; ++type) {
              pairs.push_back({.first = {convolution1, channelWise1, prelu1},
                               .second = {/*convolution=*/true, channelWise2, prelu2},
                               .type = type});
            }
          }
        }
      }
    }
  }
  return pairs;
}

// Returns the constants of two fused commands, whose tiles have `firstBlocks` and `secondBlocks`
// blocks of 16 channels. Their order matters: it decides which places are found for them.
std::vector<Constants> ListConstants(const FusedPair& pair, uint32_t firstBlocks,
                                     uint32_t secondBlocks) {
  const auto& [first, second, type] = pair;
  std::vector<Constants> list;
  list.push_back({kSecondConvolution, kConvolution[type], secondBlocks});
  if (second.prelu) list.push_back({kSecondPRelu, kPRelu[type], secondBlocks});
  if (first.convolution) list.push_back({kFirstConvolution, kConvolution[type], firstBlocks});
  if (second.channelWise != 0) {
    list.push_back({kSecondChannelWise, GetChannelWiseWidths(second, type), secondBlocks});
  }
  if (first.prelu) list.push_back({kFirstPRelu, kPRelu[type], firstBlocks});
  if (first.channelWise != 0) {
    list.push_back({kFirstChannelWise, GetChannelWiseWidths(first, type), firstBlocks});
  }
  return list;
}

// Writes the part of the table for two fused commands. It has a row for each number of channels
// that the second command can have, in steps of 8. A row has an entry for each kind of pair, which
// also says how many channels the first command can have.
void WritePairs() {
  constexpr uint32_t kMaxChannels = 1024;  // of each command
  const std::vector<FusedPair> pairs = ListPairs();

  // How many blocks of 16 channels the first command can have, for each pair. This number never
  // grows from row to row, so each search begins with the result of the row before.
  std::vector<uint32_t> mostBlocks(pairs.size(), kMaxChannels / 16);
  for (uint32_t secondChannels = 8; secondChannels <= kMaxChannels; secondChannels += 8) {
    // Rounded up, so the rows for 8 and 16 channels, for example, are the same.
    const uint32_t secondBlocks = (secondChannels + 15) / 16;
    for (size_t i = 0; i < pairs.size(); ++i) {
      const auto makeList = [&](uint32_t firstBlocks) {
        return ListConstants(pairs[i], firstBlocks, secondBlocks);
      };
      mostBlocks[i] = WriteEntryForMostChannels(mostBlocks[i], /*isSingleTile=*/false, makeList);
    }
  }
}

// Returns the constants of a single command. If there are several tiles along the channels, the
// list has each constant twice, since the next tile is loaded while the current one is computed.
std::vector<Constants> ListConstants(const Layers& layers, uint32_t type, uint32_t blocks,
                                     bool isSingleTile) {
  std::vector<Constants> list;
  const auto add = [&](Pointer pointer, Pointer pointerOfOtherTile, Widths widths) {
    list.push_back({pointer, widths, blocks});
    if (!isSingleTile) list.push_back({pointerOfOtherTile, widths, blocks});
  };
  if (layers.convolution) add(kSecondConvolution, kFirstConvolution, kConvolution[type]);
  if (layers.prelu) add(kSecondPRelu, kFirstPRelu, kPRelu[type]);
  if (layers.channelWise != 0) {
    add(kSecondChannelWise, kFirstChannelWise, GetChannelWiseWidths(layers, type));
  }
  return list;
}

// Writes the entries of single commands, for each combination of layers and types.
void WriteLayers(bool isSingleTile, uint32_t maxBlocks) {
  for (const bool convolution : {false, true}) {
    for (uint32_t channelWise = 0; channelWise < kChannelWiseClasses; ++channelWise) {
      for (const bool prelu : {false, true}) {
        for (uint32_t type = 0; type < kTypes; ++type) {
          const Layers layers = {convolution, channelWise, prelu};
          WriteEntryForMostChannels(maxBlocks, isSingleTile, [&](uint32_t blocks) {
            return ListConstants(layers, type, blocks, isSingleTile);
          });
        }
      }
    }
  }
}

// Writes the part of the table for single commands: first those with several tiles along the
// channels, which can have up to 512 channels, then those with one.
void WriteSingle() {
  WriteLayers(/*isSingleTile=*/false, /*maxBlocks=*/512 / 16);
  WriteLayers(/*isSingleTile=*/true, /*maxBlocks=*/kPointers);
}

}  // namespace

int main() {
  WritePairs();
  WriteSingle();
}
