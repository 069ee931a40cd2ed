// Makes the tables that say where the constants of a command, or of two that are fused, lie in the
// configuration buffer. The search takes ten seconds, so the library carries its result:
//
//   g++ -O2 -std=c++20 MakeConstantPlaces.cpp -o make && ./make | gzip -9n > bintemp.gz

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdio>
#include <vector>

namespace {

constexpr uint32_t kPlaces = 512, kPointers = 128;
constexpr uint32_t kNever = ~0u;

// What one constant takes of a channel block's places: one range, or two with the same pointer.
struct Widths {
  uint32_t first = 0;
  uint32_t second = 0;
};
enum DataClass { k8Bit, k16Bit, kFloat };
constexpr Widths kConvolution[] = {{1}, {4}, {1}};
constexpr Widths kPRelu[] = {{4, 1}, {4, 1}, {2}};
constexpr Widths kChannelWise[][3] = {  // add, multiply, both
    {{4}, {4}, {2}},
    {{1}, {2}, {2}},
    {{4, 1}, {kNever}, {kNever}}};

struct Constants {
  uint32_t value;  // which of the six this pointer becomes
  Widths widths;
  uint32_t blocks;  // of 16 channels
};

// One attempt to place a list after the other, in the order that decides which one counts.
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

  bool Find() {
    if (!canFit_) return false;
    for (const bool aligned : {true, false}) {
      step_ = aligned ? widest_ : 1;
      // Between one bound and the first pointer that it led to, the others change nothing.
      for (lowest_ = 0; lowest_ < kPointers; lowest_ = firstPair_ + 1) {
        firstPair_ = kPointers;
        if (PlaceRest(0)) return true;
      }
    }
    return false;
  }

  std::array<uint32_t, 6> pointers = {};

 private:
  struct Range {
    uint32_t begin, end;
  };

  // The lowest pointer from `p` on at which the constants lie beside what is taken.
  uint32_t FindPointer(const Constants& constants, uint32_t p) const {
    const auto& [value, widths, blocks] = constants;
    const bool isPair = widths.second != 0;
    // The two ranges of a pair must not overlap each other.
    if (isPair) p = std::max(p, (blocks + widths.first - 2) / (widths.first - 1));
    for (size_t i = 0; i < taken_.size();) {
      while (!isPair && widths.first * p % step_ != 0) ++p;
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

  // Tries the constants that aren't in `done`, in the order of the list. Each gets the lowest
  // pointer that is free, whatever comes behind it.
  bool PlaceRest(uint32_t done) {
    if (done == (1u << list_.size()) - 1) return true;
    const size_t taken = taken_.size();
    for (size_t i = 0; i < list_.size(); ++i) {
      if (done >> i & 1) continue;
      const auto& [value, widths, blocks] = list_[i];
      const bool isPair = widths.second != 0;
      const uint32_t p = FindPointer(list_[i], isPair ? lowest_ : 0);
      if (p + blocks > kPointers) continue;
      if (isPair) firstPair_ = std::min(firstPair_, p);
      pointers[value] = p;
      for (const uint32_t width : {widths.first, widths.second}) {
        if (width != 0) taken_.push_back({width * p, width * (p + blocks)});
      }
      if (PlaceRest(done | 1u << i)) return true;
      taken_.resize(taken);
    }
    return false;
  }

  std::vector<Range> taken_;
  const std::vector<Constants>& list_;
  uint32_t widest_ = 1, total_ = 0, step_ = 1;
  uint32_t lowest_ = 0, firstPair_ = 0;  // pointers of constants with two ranges
  bool canFit_ = false;
};

void Write(const std::array<uint32_t, 6>& f, uint32_t blocks) {
  const uint32_t words[] = {f[0] | f[1] << 8 | f[2] << 16 | f[3] << 24,
                            blocks ? f[4] | f[5] << 8 | blocks * 16 << 18 : 0x20000};
  std::fwrite(words, sizeof words, 1, stdout);
}

// `list` for a number of blocks, from `most` down to the first that can be placed; answers it.
template <class MakeList>
uint32_t WriteLargest(uint32_t most, bool isSingle, MakeList list) {
  for (uint32_t blocks = most; blocks != 0; --blocks) {
    const std::vector<Constants> constants = list(blocks);
    Placement placement(constants);
    if (!placement.Find()) continue;
    std::array<uint32_t, 6> f = placement.pointers;
    if (isSingle) f[4] = f[5], f[2] = f[3], f[0] = f[1];
    Write(f, blocks);
    return blocks;
  }
  Write({}, 0);
  return 0;
}

void WritePairs() {
  constexpr uint32_t kRows = 128, kKeys = 384;
  // A longer second command never leaves more room for the first one.
  std::array<uint32_t, kKeys> most;
  most.fill(64);
  for (uint32_t row = 0; row < kRows; ++row) {
    const uint32_t second = row / 2 + 1;
    for (uint32_t key = 0; key < kKeys; ++key) {
      const uint32_t type = key % 3;
      const bool prelu2 = key / 3 % 2, prelu1 = key / 6 % 2, convolution1 = key / 192;
      const uint32_t channelWise2 = key / 12 % 4, channelWise1 = key / 48 % 4;
      most[key] = WriteLargest(most[key], false, [&](uint32_t first) {
        std::vector<Constants> list = {{5, kConvolution[type], second}};
        if (prelu2) list.push_back({3, kPRelu[type], second});
        if (convolution1) list.push_back({4, kConvolution[type], first});
        if (channelWise2) list.push_back({1, kChannelWise[channelWise2 - 1][type], second});
        if (prelu1) list.push_back({2, kPRelu[type], first});
        if (channelWise1) list.push_back({0, kChannelWise[channelWise1 - 1][type], first});
        return list;
      });
    }
  }
}

void WriteSingle() {
  for (const bool once : {false, true}) {
    for (uint32_t key = 0; key < 48; ++key) {
      const uint32_t type = key % 3, channelWise = key / 6 % 4;
      const bool prelu = key / 3 % 2, convolution = key / 24;
      WriteLargest(once ? 128 : 32, once, [&](uint32_t blocks) {
        std::vector<Constants> list;
        const auto add = [&](uint32_t value, Widths widths) {
          list.push_back({value, widths, blocks});
          if (!once) list.push_back({value - 1, widths, blocks});  // while one tile runs, the next
        };
        if (convolution) add(5, kConvolution[type]);
        if (prelu) add(3, kPRelu[type]);
        if (channelWise) add(1, kChannelWise[channelWise - 1][type]);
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
