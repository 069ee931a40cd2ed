// Writes the tables that say where the constants of a command, or of two fused ones, lie in the
// configuration buffer. The search takes ten seconds, so the library contains its result:
//
//   g++ -O2 -std=c++20 MakeConstantPlaces.cpp -o make && ./make | gzip -9n > bintemp.gz
//
// The buffer has 512 places. A command has pointers to its constants, which have values for all
// channels of a tile. If a constant takes `width` places for each 16 channels, it begins at the
// place width x pointer. Some constants take two ranges of places, with different widths but the
// same pointer.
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

// How many places in the configuration buffer a constant takes for a block of 16 channels. Some
// constants lie in two separate ranges of places. For all others, `second` is 0.
struct Widths {
  uint32_t first = 0;
  uint32_t second = 0;
};

// The types of constants.
enum Type : uint32_t { k8Bit, k16Bit, kHalfPrecision };
constexpr Type kTypes[] = {k8Bit, k16Bit, kHalfPrecision};

// What the channel-wise layer of a command does with each channel, if the command has such a layer.
// kMultiplies also stands for all layers that the other values don't describe.
enum ChannelWise : uint32_t { kNoChannelWise, kAdds, kMultiplies, kMultipliesAndAdds };
constexpr ChannelWise kChannelWiseLayers[] = {kNoChannelWise, kAdds, kMultiplies,
                                              kMultipliesAndAdds};

// How many places in the configuration buffer the constants of each kind of layer take for 16
// channels. For each `Type` of constants, there is an entry, such as {4}. An entry with two
// numbers, such as {4, 1}, is for constants that lie in two separate ranges of places.
constexpr Widths kConvolutionWidths[] = {{1}, {4}, {1}};
constexpr Widths kPReluWidths[] = {{4, 1}, {4, 1}, {2}};
constexpr Widths kChannelWiseWidths[][std::size(kTypes)] = {{},               // no such layer
                                                            {{4}, {4}, {2}},  // kAdds
                                                            {{1}, {2}, {2}},  // kMultiplies
                                                            {{4, 1}, {kNever}, {kNever}}};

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

// The constants of a layer, for all channels of a tile. Placement finds places for them in the
// configuration buffer.
struct Constants {
  uint32_t pointer;  // a Pointer: which of the command's pointers is for these constants
  Widths widths;
  uint32_t blocks;  // of 16 channels
};

// Finds places in the configuration buffer for all constants of a list. There can be many
// solutions. `Find` stops at the first one, so the order of its attempts decides what the tables
// contain.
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

  // Sets `pointers`, or returns false if it finds no solution.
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

  // Returns the lowest pointer from `p` on with which the constant overlaps no range of `taken_`. A
  // constant with one range must also begin at a multiple of `step_`.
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
  bool hasConvolution;
  ChannelWise channelWise;
  bool hasPRelu = false;
};

// Two fused commands. All constants of both have the type `type`. The second command always has a
// convolution.
struct FusedPair {
  Layers first, second;
  Type type;
};

// Adds pairs of commands with these layers: with and without a PReLU in each command, and for each
// type of constants.
void AddPairs(Layers first, Layers second, std::vector<FusedPair>& pairs) {
  for (const bool firstHasPRelu : {false, true}) {
    for (const bool secondHasPRelu : {false, true}) {
      first.hasPRelu = firstHasPRelu;
      second.hasPRelu = secondHasPRelu;
      for (const Type type : kTypes) pairs.push_back({first, second, type});
    }
  }
}

// Returns all kinds of fused pairs: one for each combination of layers with constants that the two
// commands can have, and for each type of these constants. The pairs have the order of the table
// `ofTwoCommands` in ConstantPlaces.cpp.
std::vector<FusedPair> ListPairs() {
  std::vector<FusedPair> pairs;
  for (const bool firstHasConvolution : {false, true}) {
    for (const ChannelWise ofFirst : kChannelWiseLayers) {
      for (const ChannelWise ofSecond : kChannelWiseLayers) {
        AddPairs({.hasConvolution = firstHasConvolution, .channelWise = ofFirst},
                 {.hasConvolution = true, .channelWise = ofSecond}, pairs);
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
  // Adds the constants of a layer to the list. For each block of 16 channels, they take `widths`
  // places in the configuration buffer: 4 for a 16-bit convolution, for example. `pointer` names
  // the command's pointer to them.
  const auto add = [&](Pointer pointer, const Widths& widths, uint32_t blocks) {
    list.push_back({.pointer = pointer, .widths = widths, .blocks = blocks});
  };

  // Keep this order. There can be many solutions, and it decides which one the search finds first.
  add(kSecondConvolution, kConvolutionWidths[type], secondBlocks);
  if (second.hasPRelu) add(kSecondPRelu, kPReluWidths[type], secondBlocks);
  if (first.hasConvolution) add(kFirstConvolution, kConvolutionWidths[type], firstBlocks);
  if (second.channelWise != kNoChannelWise) {
    add(kSecondChannelWise, kChannelWiseWidths[second.channelWise][type], secondBlocks);
  }
  if (first.hasPRelu) add(kFirstPRelu, kPReluWidths[type], firstBlocks);
  if (first.channelWise != kNoChannelWise) {
    add(kFirstChannelWise, kChannelWiseWidths[first.channelWise][type], firstBlocks);
  }
  return list;
}

// Returns the table's entries for a pair, which say where its constants lie. The first one is
// for 1 to 8 channels in the tiles of the second command, the next one for 9 to 16, and so on. Each
// entry also says how many channels the tiles of the first command can have.
std::vector<Entry> FindPlacesOfPair(const FusedPair& pair) {
  constexpr uint32_t kMaxChannels = 1024;  // of each command
  std::vector<Entry> entries;
  // There is an entry for each 8 channels of the second command. But constants take places for
  // whole blocks of 16 channels, so FindPlaces and ListConstants get numbers of blocks.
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

// Writes the part of the table for two fused commands: first the entries of all pairs for 1
// to 8 channels of the second command, then those for 9 to 16 channels, and so on.
void WritePairs() {
  std::vector<std::vector<Entry>> entriesOfPairs;
  for (const FusedPair& pair : ListPairs()) entriesOfPairs.push_back(FindPlacesOfPair(pair));
  const size_t numEntries = entriesOfPairs.front().size();  // the same for each pair
  for (size_t i = 0; i < numEntries; ++i) {
    for (const std::vector<Entry>& entries : entriesOfPairs) WriteEntry(entries[i]);
  }
}

// A command that isn't fused with another one. All of its constants have the type `type`.
struct SingleCommand {
  Layers layers;
  Type type;
};

// Returns all kinds of single commands: one for each combination of layers with constants that a
// command can have, and for each type of these constants. The table that this program writes has
// its entries in the same order.
std::vector<SingleCommand> ListSingleCommands() {
  std::vector<SingleCommand> commands;
  for (const bool hasConvolution : {false, true}) {
    for (const ChannelWise channelWise : kChannelWiseLayers) {
      for (const bool hasPRelu : {false, true}) {
        for (const Type type : kTypes) {
          commands.push_back({.layers = {hasConvolution, channelWise, hasPRelu}, .type = type});
        }
      }
    }
  }
  return commands;
}

// The constants of a layer in a single command, and the two pointers that the command has to them.
struct LayerConstants {
  Pointer firstPointer, secondPointer;
  Widths widths;  // how many places they take for 16 channels
};

// Returns the constants of each layer that has some.
std::vector<LayerConstants> GetConstantsOfLayers(const SingleCommand& command) {
  const auto& [layers, type] = command;
  std::vector<LayerConstants> constants;
  if (layers.hasConvolution) {
    constants.push_back({kFirstConvolution, kSecondConvolution, kConvolutionWidths[type]});
  }
  if (layers.hasPRelu) constants.push_back({kFirstPRelu, kSecondPRelu, kPReluWidths[type]});
  if (layers.channelWise != kNoChannelWise) {
    constants.push_back(
        {kFirstChannelWise, kSecondChannelWise, kChannelWiseWidths[layers.channelWise][type]});
  }
  return constants;
}

// Returns the constants of a single command, for which places must be found. Its tiles have
// `blocks` blocks of 16 channels.
std::vector<Constants> ListConstants(const SingleCommand& command, uint32_t blocks,
                                     bool isSingleTile) {
  // Keep the order of this list. There can be many solutions, and the order decides which one the
  // search finds first.
  std::vector<Constants> list;
  for (const auto& [firstPointer, secondPointer, widths] : GetConstantsOfLayers(command)) {
    list.push_back({.pointer = secondPointer, .widths = widths, .blocks = blocks});
    // If there are several tiles along the channels, the buffer holds the constants of two tiles at
    // a time. The second pointer is for one of them, and the first pointer for the other one.
    if (isSingleTile) continue;
    list.push_back({.pointer = firstPointer, .widths = widths, .blocks = blocks});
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
  // each of up to 512 channels, then those with one tile.
  WriteSingleCommands(/*isSingleTile=*/false, /*maxBlocks=*/512 / 16);
  WriteSingleCommands(/*isSingleTile=*/true, /*maxBlocks=*/kPointers);
}
