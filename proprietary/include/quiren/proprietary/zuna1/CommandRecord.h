#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

// A command of ZUNA 1.5 to 2.1: 112 little-endian words, one command behind the other. The encoder
// writes them, loader and runtime change a few fields, the accelerator executes them.
//
//   input -> convolution -> pool or resize -> function <-> activation -> pool or resize ->
//   rearranging -> output
//
// Every stage is optional. There is one pool or resize, first or last (poolsFirst); activatesFirst
// gives the order of the two in the middle. A command without a stage copies.

namespace quiren::zuna1 {

struct FieldInfo {
  std::string_view name;
  uint8_t word;
  uint8_t bit;  // the lowest
  uint8_t width;
  bool isSigned;
};

enum class Field : uint8_t {
#define FIELD(name, word, bit, width) name,
#include "quiren/proprietary/zuna1/CommandFields.def"
};

inline constexpr FieldInfo kFields[] = {
#define FIELD(name, word, bit, width) {#name, word, bit, width, false},
#define SIGNED(name, word, bit, width) {#name, word, bit, width, true},
#include "quiren/proprietary/zuna1/CommandFields.def"
};

constexpr const FieldInfo& InfoOf(Field field) { return kFields[static_cast<uint8_t>(field)]; }

// Where an address is patched in, in bytes from the start of the command. For fields of whole
// words.
constexpr uint32_t ByteOffset(Field field) { return InfoOf(field).word * 4u; }

enum class ConvolutionSource : uint8_t { kNone, kInput, kCommandBefore };
enum class DataClass : uint8_t { kSymmetric8, k16, kAsymmetric8, kHalf };
enum class Convolution : uint8_t {
  kNone,
  kPlain,
  kDepthwise,
  kFullyConnected,
  kDilated,
  kTransposed,
  kDepthMultiplied  // depthwise with several outputs a channel
};
// Of two operands a and b, or of one and the tables of factors and addends.
enum class Function : uint8_t {
  kNone,
  kAddTable,
  kMultiplyTable,
  kMultiplyAddTable,
  kAbs,
  kAdd,
  kSubtract,
  kSubtractFrom,  // b - a
  kMultiply,
  kLarger,
  kSmaller,
  kNegate,
  kSquare
};
enum class Activation : uint8_t {
  kNone,
  kSigmoid,  // hard-swish is looked up as this one
  kTanh,
  kExp,
  kClamp,
  kClampToo,
  kReLU,
  kPReLU,
  kElu,
  kReciprocal = 10,
  kSquareRoot
};
enum class PoolFunction : uint8_t {
  kNone,
  kAverage,
  kRootMeanSquare,
  kLargest,
  kSmallest,
  kBilinear,
  kNearestAligned,  // with aligned corners
  kNearest,
  kReciprocalSum = 10,
  kReciprocalMean,
  kRootSum,
  kRootMean,
  kReciprocalRootSum,
  kReciprocalRootMean
};
enum class Rearrangement : uint8_t {
  kNone,
  kColumnsIntoChannels,
  kChannelsIntoPixels,
  kColumnsIntoBatches
};

struct CommandRecord {
  static constexpr uint32_t kWords = 112;

  std::array<uint32_t, kWords> words = {};

  // Sign-extended where the field is signed.
  int64_t Get(Field field) const {
    const FieldInfo& info = InfoOf(field);
    const uint32_t shift = 32 - info.width;
    const uint32_t bits = words[info.word] >> info.bit << shift;
    return info.isSigned ? int64_t{static_cast<int32_t>(bits) >> shift} : int64_t{bits >> shift};
  }

  // False, and nothing changes, for a value that the field can't hold.
  [[nodiscard]] bool Set(Field field, int64_t value) {
    const FieldInfo& info = InfoOf(field);
    const int64_t low = info.isSigned ? -(int64_t{1} << (info.width - 1)) : 0;
    if (value < low || value >= low + (int64_t{1} << info.width)) return false;
    SetLowBits(field, static_cast<uint32_t>(value));
    return true;
  }

  // For numbers that are meant to lose their upper bits, as zero points do.
  void SetLowBits(Field field, uint32_t value) {
    const FieldInfo& info = InfoOf(field);
    const uint32_t mask = ~0u >> (32 - info.width) << info.bit;
    uint32_t& word = words[info.word];
    word = (word & ~mask) | (value << info.bit & mask);
  }

  // A line for each field that isn't 0: "inputRows 4".
  std::string ToText() const {
    std::string text;
    for (size_t i = 0; i < std::size(kFields); ++i) {
      const int64_t value = Get(static_cast<Field>(i));
      if (value == 0) continue;
      text.append(kFields[i].name).append(" ").append(std::to_string(value)).append("\n");
    }
    return text;
  }
};
static_assert(sizeof(CommandRecord) == 448);
static_assert(std::endian::native == std::endian::little);
static_assert(std::size(kFields) <= 256);

}  // namespace quiren::zuna1
