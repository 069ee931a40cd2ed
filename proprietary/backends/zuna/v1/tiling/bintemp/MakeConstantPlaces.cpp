// Writes the tables that say where the constants of a command, or of two fused ones, lie in the
// configuration buffer. The search takes ten seconds, so the library contains its result:
//
//   g++ -O2 -std=c++20 MakeConstantPlaces.cpp -o make && ./make | gzip -9n > bintemp.gz
//
// The buffer has 512 places. A command names the start of a constant by a pointer, one for all
// channels. A constant that takes `width` places for each 16 channels lies from place width x
// pointer on. Some constants take two ranges of places with different widths but the same pointer.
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

// The places that a constant takes for a block of 16 channels, in each of its ranges. The second
// range is 0 if there is only one.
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

// The six pointers of a command, in the order of its fields. Each pair is for the first and the
// second of two fused commands. A single command whose channels are cut has the constants of two
// tiles there instead.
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

// A constant that needs places.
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
      // Constants with two ranges get no pointer below `lowest_`. Raise this bound after each
      // attempt, to one more than the lowest pointer that such a constant had: any smaller bound
      // would lead to the same attempt.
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

  // Returns the lowest pointer from `p` on with which the constant overlaps no range of `taken_`.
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

// Writes an entry of the table for a combination of layers: the largest number of channels for
// which all of their constants have room in the buffer, and the pointers that say where the
// constants lie then. Channels are counted in blocks of 16. `makeList` returns the constants that
// need a place for a number of blocks. Returns the number of blocks, which is at most `maxBlocks`,
// or 0 if there is no room.
template <class MakeList>
uint32_t WriteLargest(uint32_t maxBlocks, bool isSingleTile, MakeList makeList) {
  for (uint32_t blocks = maxBlocks; blocks != 0; --blocks) {
    const std::vector<Constants> constants = makeList(blocks);
    Placement placement(constants);
    if (!placement.Find()) continue;
    Pointers p = placement.pointers;
    if (isSingleTile) {  // there is no next tile: both pointers of a pair name the same constant
      p[kFirstConvolution] = p[kSecondConvolution];
      p[kFirstPRelu] = p[kSecondPRelu];
      p[kFirstChannelWise] = p[kSecondChannelWise];
    }
    WriteEntry(p, blocks);
    return blocks;
  }
  WriteEntry({}, 0);
  return 0;
}

// Writes the part of the table that says where the constants of two fused commands lie in the
// buffer that they share. It has a row for each number of channels that the second command can
// have, in steps of 8, and a row has an entry for each combination of layers and types. The second
// command always has a convolution.
void WritePairs() {
  constexpr uint32_t kRows = 128, kCombinations = 384;
  // The more channels the second command has, the less room there is for the first one. So each row
  // begins with the result of the row before.
  std::array<uint32_t, kCombinations> maxBlocks;
  maxBlocks.fill(64);  // of 16 channels of the first command

  for (uint32_t row = 0; row < kRows; ++row) {
    const uint32_t secondBlocks = row / 2 + 1;  // a row has 8 channels more than the one before
    for (uint32_t i = 0; i < kCombinations; ++i) {
      // Take the indexes of the table apart, the last one first.
      const uint32_t type = i % 3;
      const bool prelu2 = i / 3 % 2, prelu1 = i / 6 % 2, convolution1 = i / 192;
      const uint32_t channelWise2 = i / 12 % 4, channelWise1 = i / 48 % 4;

      // Write the entry, and note how many blocks the first command can have at most.
      maxBlocks[i] = WriteLargest(maxBlocks[i], /*isSingleTile=*/false, [&](uint32_t firstBlocks) {
        // The order decides which solution is found first.
        std::vector<Constants> list = {{kSecondConvolution, kConvolution[type], secondBlocks}};
        if (prelu2) list.push_back({kSecondPRelu, kPRelu[type], secondBlocks});
        if (convolution1) list.push_back({kFirstConvolution, kConvolution[type], firstBlocks});
        if (channelWise2) {
          list.push_back({kSecondChannelWise, kChannelWise[channelWise2 - 1][type], secondBlocks});
        }
        if (prelu1) list.push_back({kFirstPRelu, kPRelu[type], firstBlocks});
        if (channelWise1) {
          list.push_back({kFirstChannelWise, kChannelWise[channelWise1 - 1][type], firstBlocks});
        }
        return list;
      });
    }
  }
}

// Writes the part of the table that says where the constants of a single command lie in their
// buffer. There is an entry for each combination of layers and types: first for commands with
// several tiles along the channels, then for those with one.
void WriteSingle() {
  constexpr uint32_t kCombinations = 48;
  for (const bool isSingleTile : {false, true}) {
    for (uint32_t i = 0; i < kCombinations; ++i) {
      // Take the indexes of the table apart, the last one first.
      const uint32_t type = i % 3, channelWise = i / 6 % 4;
      const bool prelu = i / 3 % 2, convolution = i / 24;
      WriteLargest(/*maxBlocks=*/isSingleTile ? 128 : 32, isSingleTile, [&](uint32_t blocks) {
        std::vector<Constants> list;
        const auto add = [&](uint32_t pointer, Widths widths) {
          list.push_back({pointer, widths, blocks});
          // The constants of the next tile are loaded while the current one is computed. Their
          // pointer is the other one of the pair.
          if (!isSingleTile) list.push_back({pointer - 1, widths, blocks});
        };
        if (convolution) add(kSecondConvolution, kConvolution[type]);
        if (prelu) add(kSecondPRelu, kPRelu[type]);
        if (channelWise) add(kSecondChannelWise, kChannelWise[channelWise - 1][type]);
        return list;
      });
    }
  }
}

}  // namespace

int main() {
  WritePairs();
  WriteSingle();
}
