// Writes the tables that say where the constants of a command, or of two fused ones, lie in the
// configuration buffer. Finding these places takes ten seconds, so the library contains the
// finished tables:
//
//   g++ -O2 -std=c++20 MakeConstantPlaces.cpp -o make && ./make | gzip -9n > bintemp.gz
//
// The buffer is divided into 512 places. The width of constants is the number of places that they
// take for each 16 channels of a tile. Their pointer is a number in the command: the constants
// begin at the place width x pointer. With the width 4 and the pointer 10, for example, the
// constants for 32 channels take the places 40 to 47. Some constants take two ranges of places,
// which have different widths but the same pointer.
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

// The configuration buffer is divided into 512 places. These tables say how many places the
// constants of a layer take for each 16 channels. They have an entry for each `Type`: the constants
// of a 16-bit convolution, for example, take 4 places. The entry {4, 1} means that the constants
// lie in two separate ranges, one with 4 places for each 16 channels, and one with 1 place.
constexpr Widths kConvolutionWidths[] = {{1}, {4}, {1}};
constexpr Widths kPReluWidths[] = {{4, 1}, {4, 1}, {2}};
constexpr Widths kChannelWiseWidths[][std::size(kTypes)] = {{},               // no such layer
                                                            {{4}, {4}, {2}},  // kAdds
                                                            {{1}, {2}, {2}},  // kMultiplies
                                                            {{4, 1}, {kNever}, {kNever}}};

// The six pointers of a command, in the order of its fields: two for each kind of constant. What
// the two are for depends on the command:
// - Two fused commands: `kFirst...` is for the first command, `kSecond...` for the second one.
// - A single command with several tiles along the channels: the buffer holds the constants of two
//   tiles at a time, and each of these tiles has a pointer.
// - A single command with one tile along the channels: the two pointers are equal.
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

// Finds places in the configuration buffer for all constants of a list. There can be many ways to
// place them, and `Find` takes the first one that it finds. Keep the order in which it tries them:
// another order could change the tables that are built into the library.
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
      // Some constants take two ranges of places. PlaceRest gives these constants pointers from
      // `lowest_` on, and sets `firstPair_` to the lowest pointer that it tried for them. If
      // PlaceRest fails, raise `lowest_` above `firstPair_`, so that the next call tries other
      // pointers.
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

  // Constants begin at the place width * pointer of the configuration buffer. Returns the lowest
  // pointer, from `p` on, with which the constants overlap no range of `taken_`. If they take only
  // one range of places, this range must also begin at a multiple of `step_`.
  uint32_t FindPointer(const Constants& constants, uint32_t p) const {
    const auto& [pointer, widths, blocks] = constants;
    const bool isPair = widths.second != 0;
    // With the widths {4, 1}, constants take two ranges of places: from p to p + blocks, and from
    // 4 * p to 4 * (p + blocks). The first range must end before the second one begins:
    // p + blocks <= 4 * p. So `p` must be at least blocks / 3, rounded up.
    if (isPair) p = std::max(p, (blocks + widths.first - 2) / (widths.first - 1));
    for (size_t i = 0; i < taken_.size();) {
      while (!isPair && widths.first * p % step_ != 0) ++p;
      // The constants take one or two ranges of places, each with a width of its own. With the
      // pointer `p`, a range begins at the place width * p. If it overlaps `taken_[i]`, raise the
      // pointer until the range begins behind `taken_[i]`. Then start again with `taken_[0]`.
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

  // Sets `pointers` for all constants that have no place yet. Bit `i` of `done` says whether
  // `list_[i]` has one. Tries all orders of these constants, and gives each the lowest pointer that
  // FindPointer allows. Returns false if the constants don't fit in any order.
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

// A command has two pointers for each kind of constant, such as kFirstPRelu and kSecondPRelu. Sets
// the first pointer of each kind to the value of the second one.
void CopySecondPointers(Pointers& pointers) {
  pointers[kFirstConvolution] = pointers[kSecondConvolution];
  pointers[kFirstPRelu] = pointers[kSecondPRelu];
  pointers[kFirstChannelWise] = pointers[kSecondChannelWise];
}

// Finds places for the constants of a command, or of two fused ones. First tries tiles with
// `maxBlocks` blocks of 16 channels, and then tiles with fewer blocks, until the constants fit. If
// two commands are fused, only the tiles of the first command get fewer blocks. `makeList` returns
// the constants for a number of blocks.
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
// convolution, since other commands can't be fused with the one before them.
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

// Returns all kinds of fused pairs, in the order of the table `ofTwoCommands` in
// ConstantPlaces.cpp. The pairs differ in the type of their constants, and in the layers of their
// commands. For example, each command can have a PReLU or none.
std::vector<FusedPair> ListPairs() {
  std::vector<FusedPair> pairs;
  for (const bool firstHasConvolution : {false, true}) {
    for (const ChannelWise ofFirst : kChannelWiseLayers) {
      for (const ChannelWise ofSecond : kChannelWiseLayers) {
        const Layers first = {.hasConvolution = firstHasConvolution, .channelWise = ofFirst};
        // Only a command with a convolution can be fused with the command before it.
        const Layers second = {.hasConvolution = true, .channelWise = ofSecond};
        AddPairs(first, second, pairs);
      }
    }
  }
  return pairs;
}

// How many places in the configuration buffer the constants of each layer of a command take for a
// block of 16 channels. The widths are 0 for layers that the command doesn't have.
struct LayerWidths {
  Widths convolution, pRelu, channelWise;
};

// Returns how many places in the configuration buffer the constants of each layer take for a block
// of 16 channels. All of these constants have the type `type`.
LayerWidths GetLayerWidths(const Layers& layers, Type type) {
  return {.convolution = layers.hasConvolution ? kConvolutionWidths[type] : Widths{},
          .pRelu = layers.hasPRelu ? kPReluWidths[type] : Widths{},
          .channelWise = kChannelWiseWidths[layers.channelWise][type]};
}

// Removes constants that take no room in the configuration buffer, such as the slopes of a PReLU
// that the command doesn't have.
void RemoveEmptyConstants(std::vector<Constants>& list) {
  std::erase_if(list, [](const Constants& constants) { return constants.widths.first == 0; });
}

// Returns the constants of two fused commands, for which places must be found in the configuration
// buffer. The tiles of the commands have `firstBlocks` and `secondBlocks` blocks of 16 channels.
std::vector<Constants> ListConstants(const FusedPair& pair, uint32_t firstBlocks,
                                     uint32_t secondBlocks) {
  // How many places in the configuration buffer each layer's constants take for 16 channels.
  const LayerWidths first = GetLayerWidths(pair.first, pair.type);
  const LayerWidths second = GetLayerWidths(pair.second, pair.type);
  // Keep this order. Placement tries it first, so another order could lead to other places.
  std::vector<Constants> list = {
      {.pointer = kSecondConvolution, .widths = second.convolution, .blocks = secondBlocks},
      {.pointer = kSecondPRelu, .widths = second.pRelu, .blocks = secondBlocks},
      {.pointer = kFirstConvolution, .widths = first.convolution, .blocks = firstBlocks},
      {.pointer = kSecondChannelWise, .widths = second.channelWise, .blocks = secondBlocks},
      {.pointer = kFirstPRelu, .widths = first.pRelu, .blocks = firstBlocks},
      {.pointer = kFirstChannelWise, .widths = first.channelWise, .blocks = firstBlocks}};
  RemoveEmptyConstants(list);
  return list;
}

// Returns the table's entries for a pair, which say where its constants lie. Entry 0 is for 1 to 8
// channels in the tiles of the second command, entry 1 for 9 to 16, and so on. Each entry also says
// how many channels the tiles of the first command can have.
std::vector<Entry> FindPlacesOfPair(const FusedPair& pair) {
  constexpr uint32_t kMaxBlocks = 1024 / 16;  // a tile has up to 1024 channels, in blocks of 16
  std::vector<Entry> entries;
  uint32_t maxFirstBlocks = kMaxBlocks;
  for (uint32_t secondBlocks = 1; secondBlocks <= kMaxBlocks; ++secondBlocks) {
    const auto listConstants = [&](uint32_t firstBlocks) {
      return ListConstants(pair, firstBlocks, secondBlocks);
    };
    const Entry entry = FindPlaces(maxFirstBlocks, listConstants);
    // An entry is for 8 channels, but a block has 16, so each block has two equal entries.
    entries.push_back(entry);
    entries.push_back(entry);
    // The next turn of this loop gives the second command one more block. The first command then
    // has no more room than now, so its search can begin with the number of blocks that fit now.
    maxFirstBlocks = entry.maxBlocks;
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

// Returns all kinds of single commands, in the order of the table `ofOneCommand` in
// ConstantPlaces.cpp. The commands differ in the type of their constants, and in their layers. For
// example, a command can have a PReLU or none.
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

// Returns the constants of a single command, for which places must be found in the configuration
// buffer. Its tiles have `blocks` blocks of 16 channels. If there are several tiles along the
// channels, the buffer holds the constants of two tiles at a time, so the list has them twice.
std::vector<Constants> ListConstants(const SingleCommand& command, uint32_t blocks,
                                     bool isSingleTile) {
  // `first` and `second` each stand for one tile, and say how many places in the configuration
  // buffer its constants take for 16 channels. If there is only one tile, `first` is empty.
  const LayerWidths second = GetLayerWidths(command.layers, command.type);
  const LayerWidths first = isSingleTile ? LayerWidths{} : second;
  // Keep this order. Placement tries it first, so another order could lead to other places.
  std::vector<Constants> list = {
      {.pointer = kSecondConvolution, .widths = second.convolution, .blocks = blocks},
      {.pointer = kFirstConvolution, .widths = first.convolution, .blocks = blocks},
      {.pointer = kSecondPRelu, .widths = second.pRelu, .blocks = blocks},
      {.pointer = kFirstPRelu, .widths = first.pRelu, .blocks = blocks},
      {.pointer = kSecondChannelWise, .widths = second.channelWise, .blocks = blocks},
      {.pointer = kFirstChannelWise, .widths = first.channelWise, .blocks = blocks}};
  RemoveEmptyConstants(list);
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
  // Write the entries for single commands. The first ones are for commands whose channels are
  // divided among several tiles, with up to 512 channels each. The other ones are for commands with
  // all channels in one tile, which can have up to 2048.
  WriteSingleCommands(/*isSingleTile=*/false, /*maxBlocks=*/512 / 16);
  WriteSingleCommands(/*isSingleTile=*/true, /*maxBlocks=*/kPointers);
}
