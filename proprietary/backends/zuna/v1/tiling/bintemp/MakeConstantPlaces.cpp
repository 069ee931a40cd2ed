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

// How many places the constants of each kind of layer take for 16 channels. The columns are for the
// types of constants: 8 bits, 16 bits, half precision.
constexpr uint32_t kTypes = 3;
constexpr Widths kConvolutionWidths[kTypes] = {{1}, {4}, {1}};
constexpr Widths kPReluWidths[kTypes] = {{4, 1}, {4, 1}, {2}};
constexpr Widths kChannelWiseWidths[][kTypes] = {{{4}, {4}, {2}},                // additions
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

// The constants of a layer, for all channels of a tile. Placement finds places for them.
struct Constants {
  uint32_t pointer;  // which one of Pointer tells where it lies
  Widths widths;
  uint32_t blocks;  // of 16 channels
};

// Finds places in the configuration buffer for all constants of a list. There can be many
// solutions, and this program writes the one that this order of attempts finds first.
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
      // If the constant would overlap this taken range, increase its pointer until it lies behind
      // the range. Then compare it with all taken ranges again.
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

// An entry of the table: where the constants of a command lie, or of two fused ones.
struct Entry {
  Pointers pointers = {};
  // The most channels that a tile can have, in blocks of 16. It is 0 if there is no room for the
  // constants. For two fused commands, this is about the tiles of the first one.
  uint32_t maxBlocks = 0;
};

// Writes an entry to the table, which goes to the standard output.
void WriteEntry(const Entry& entry) {
  constexpr uint32_t kNoPlaces = 0x20000;
  const auto& [p, maxBlocks] = entry;
  const uint32_t words[] = {p[0] | p[1] << 8 | p[2] << 16 | p[3] << 24,
                            maxBlocks ? p[4] | p[5] << 8 | maxBlocks * 16 << 18 : kNoPlaces};
  std::fwrite(words, sizeof words, 1, stdout);
}

// Sets the first pointer of each constant to the value of the second one.
void CopySecondPointers(Pointers& pointers) {
  pointers[kFirstConvolution] = pointers[kSecondConvolution];
  pointers[kFirstPRelu] = pointers[kSecondPRelu];
  pointers[kFirstChannelWise] = pointers[kSecondChannelWise];
}

// Finds places for the constants of a command, for as many channels as possible: first tries
// `maxBlocks` blocks of 16 channels, and then fewer. For two fused commands, these are the channels
// of the first one. `makeList` returns the constants for a number of blocks.
template <class MakeList>
Entry FindPlaces(uint32_t maxBlocks, MakeList makeList) {
  for (uint32_t blocks = maxBlocks; blocks != 0; --blocks) {
    const std::vector<Constants> constants = makeList(blocks);
    Placement placement(constants);
    if (placement.Find()) return {.pointers = placement.pointers, .maxBlocks = blocks};
  }
  return {};
}

// Which layers of a command have constants.
struct Layers {
  bool HasChannelWise() const { return channelWiseClass != 0; }

  bool hasConvolution;
  uint32_t channelWiseClass;  // 0 for no channel-wise layer, or 1 + its index in kChannelWiseWidths
  bool hasPRelu;
};
constexpr uint32_t kChannelWiseClasses = 1 + std::size(kChannelWiseWidths);

// Returns the widths of the constants of a channel-wise layer. `layers` must have one.
Widths GetChannelWiseWidths(const Layers& layers, uint32_t type) {
  return kChannelWiseWidths[layers.channelWiseClass - 1][type];
}

// Two fused commands whose constants have the same type. `type` is the index of this type in
// kConvolutionWidths. The second command always has a convolution.
struct FusedPair {
  Layers first, second;
  uint32_t type;
};

// Returns all kinds of fused pairs: each combination of layers with constants, and of types.
std::vector<FusedPair> ListPairs() {
  std::vector<FusedPair> pairs;
  // Keep the order of these loops: the table `ofTwoCommands` in ConstantPlaces.cpp relies on it.
  // There is no loop for the convolution of the second command, since it always has one.
  for (const bool convolution1 : {false, true}) {
    for (uint32_t channelWise1 = 0; channelWise1 < kChannelWiseClasses; ++channelWise1) {
      for (uint32_t channelWise2 = 0; channelWise2 < kChannelWiseClasses; ++channelWise2) {
        for (const bool prelu1 : {false, true}) {
          for (const bool prelu2 : {false, true}) {
            for (uint32_t type = 0; type < kTypes; ++type) {
              pairs.push_back({.first = {convolution1, channelWise1, prelu1},
                               .second = {/*hasConvolution=*/true, channelWise2, prelu2},
                               .type = type});
            }
          }
        }
      }
    }
  }
  return pairs;
}

// Returns the constants of two fused commands, for which places must be found. The tiles of the
// commands have `firstBlocks` and `secondBlocks` blocks of 16 channels.
std::vector<Constants> ListConstants(const FusedPair& pair, uint32_t firstBlocks,
                                     uint32_t secondBlocks) {
  const auto& [first, second, type] = pair;
  std::vector<Constants> list;
  // Add the constants of a layer. `widths` says how many places they take for each block: 4 for a
  // 16-bit convolution, for example. `pointer` will tell where they begin.
  const auto addOfFirst = [&](Pointer pointer, const Widths& widths) {
    list.push_back({.pointer = pointer, .widths = widths, .blocks = firstBlocks});
  };
  const auto addOfSecond = [&](Pointer pointer, const Widths& widths) {
    list.push_back({.pointer = pointer, .widths = widths, .blocks = secondBlocks});
  };

  // Keep this order. There can be many solutions, and it decides which one the search finds first.
  addOfSecond(kSecondConvolution, kConvolutionWidths[type]);
  if (second.hasPRelu) addOfSecond(kSecondPRelu, kPReluWidths[type]);
  if (first.hasConvolution) addOfFirst(kFirstConvolution, kConvolutionWidths[type]);
  if (second.HasChannelWise()) addOfSecond(kSecondChannelWise, GetChannelWiseWidths(second, type));
  if (first.hasPRelu) addOfFirst(kFirstPRelu, kPReluWidths[type]);
  if (first.HasChannelWise()) addOfFirst(kFirstChannelWise, GetChannelWiseWidths(first, type));
  return list;
}

// Returns the table's entries for a pair, which say where its constants lie. There is one for each
// number of channels that the tiles of the second command can have: 8, 16, 24 and so on. Each entry
// also says how many channels the tiles of the first command can have.
std::vector<Entry> FindPlacesOfPair(const FusedPair& pair) {
  constexpr uint32_t kMaxChannels = 1024;  // of each command
  std::vector<Entry> entries;
  // Constants take places for whole blocks of 16 channels, so the search counts in blocks.
  uint32_t maxFirstBlocks = kMaxChannels / 16;
  for (uint32_t secondChannels = 8; secondChannels <= kMaxChannels; secondChannels += 8) {
    const uint32_t secondBlocks = (secondChannels + 15) / 16;  // rounded up
    // FindPlaces tries `maxFirstBlocks` blocks for the first command, and then fewer, until there
    // is room for all constants. It calls the lambda for each of these numbers.
    entries.push_back(FindPlaces(maxFirstBlocks, [&](uint32_t firstBlocks) {
      return ListConstants(pair, firstBlocks, secondBlocks);
    }));
    // The more channels the second command has, the less room there is for the first one. So the
    // next search begins with the number of blocks that was found now.
    maxFirstBlocks = entries.back().maxBlocks;
  }
  return entries;
}

// Writes the part of the table for two fused commands: first the entries of all pairs for 8
// channels of the second command, then those for 16 channels, and so on.
void WritePairs() {
  std::vector<std::vector<Entry>> entriesOfPairs;
  for (const FusedPair& pair : ListPairs()) entriesOfPairs.push_back(FindPlacesOfPair(pair));
  const size_t numEntries = entriesOfPairs.front().size();  // the same for each pair
  for (size_t i = 0; i < numEntries; ++i) {
    for (const std::vector<Entry>& entries : entriesOfPairs) WriteEntry(entries[i]);
  }
}

// A single command whose constants have the same type. `type` is the index of this type in
// kConvolutionWidths.
struct SingleCommand {
  Layers layers;
  uint32_t type;
};

// Returns all kinds of single commands: each combination of layers that have constants, and of
// types of these constants. The table that this program writes has its entries in the same order.
std::vector<SingleCommand> ListSingleCommands() {
  std::vector<SingleCommand> commands;
  for (const bool hasConvolution : {false, true}) {
    // Class 0 means that there is no channel-wise layer.
    for (uint32_t channelWiseClass = 0; channelWiseClass < kChannelWiseClasses;
         ++channelWiseClass) {
      for (const bool hasPRelu : {false, true}) {
        for (uint32_t type = 0; type < kTypes; ++type) {
          commands.push_back(
              {.layers = {hasConvolution, channelWiseClass, hasPRelu}, .type = type});
        }
      }
    }
  }
  return commands;
}

// Returns the constants of a single command, for which places must be found. Its tiles have
// `blocks` blocks of 16 channels. If there are several tiles along the channels, the list has the
// constants of each layer twice, since the buffer then holds those of two tiles at a time.
std::vector<Constants> ListConstants(const SingleCommand& command, uint32_t blocks,
                                     bool isSingleTile) {
  const auto& [layers, type] = command;
  std::vector<Constants> list;
  // Adds the constants of a layer. `widths` says how many places they take for each block: 4 for a
  // 16-bit convolution, for example. The constants of another tile have a pointer of their own.
  const auto add = [&](Pointer pointer, Pointer pointerOfOtherTile, const Widths& widths) {
    list.push_back({.pointer = pointer, .widths = widths, .blocks = blocks});
    if (isSingleTile) return;
    list.push_back({.pointer = pointerOfOtherTile, .widths = widths, .blocks = blocks});
  };

  // For a single tile, the search only sets the second pointers. WriteSingleCommands then copies
  // them to the first ones. Keep the order of the list: it decides which of many solutions the
  // search finds first.
  if (layers.hasConvolution) add(kSecondConvolution, kFirstConvolution, kConvolutionWidths[type]);
  if (layers.hasPRelu) add(kSecondPRelu, kFirstPRelu, kPReluWidths[type]);
  if (layers.HasChannelWise()) {
    add(kSecondChannelWise, kFirstChannelWise, GetChannelWiseWidths(layers, type));
  }
  return list;
}

// Writes an entry of the table for each kind of single command. The entry says where the constants
// lie in the configuration buffer, and how many channels a tile can have: `maxBlocks` blocks of 16
// channels, or fewer if there isn't enough room.
void WriteSingleCommands(bool isSingleTile, uint32_t maxBlocks) {
  for (const SingleCommand& command : ListSingleCommands()) {
    Entry entry = FindPlaces(
        maxBlocks, [&](uint32_t blocks) { return ListConstants(command, blocks, isSingleTile); });
    if (isSingleTile) CopySecondPointers(entry.pointers);  // the only ones that were searched
    WriteEntry(entry);
  }
}

}  // namespace

int main() {
  WritePairs();
  // The part of the table for single commands: first those with several tiles along the channels,
  // which can have up to 512 channels, then those with one tile.
  WriteSingleCommands(/*isSingleTile=*/false, /*maxBlocks=*/512 / 16);
  WriteSingleCommands(/*isSingleTile=*/true, /*maxBlocks=*/kPointers);
}
