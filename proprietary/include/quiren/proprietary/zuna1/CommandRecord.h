#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

// The program of ZUNA 1.5 to 2.1 is a list of commands, which follow each other in memory. A
// command has 112 little-endian words. The compiler encodes it, the loader and the runtime change a
// few fields, such as addresses, and the accelerator executes it. A tensor goes through the stages
// of a command:
//
//   input -> convolution -> pool or resize -> function <-> activation -> pool or resize ->
//   rearrangement -> output
//
// Each stage is optional, and a command without any stage copies the tensor. A command has at most
// one pool or resize. The field `poolsFirst` tells whether it comes before the function and
// activation, and `activatesFirst` which of these two comes first.

namespace quiren::zuna1 {

struct FieldInfo {
  std::string_view name;
  uint8_t word;   // position in the command
  uint8_t bit;    // the field's lowest bit in that word
  uint8_t width;  // in bits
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

// Returns how many bytes of the command lie before a field that fills a whole word, such as an
// address.
constexpr uint32_t ByteOffset(Field field) { return InfoOf(field).word * 4u; }

// The enumerations below list the values that some fields of a command can have.

// What the convolution of a command reads: the command's input, or the result of the command before
// it. With kNone, there is no convolution.
enum class ConvolutionSource : uint8_t { kNone, kInput, kCommandBefore };
enum class DataClass : uint8_t { kSymmetric8, k16, kAsymmetric8, kHalf };
enum class Convolution : uint8_t {
  kNone,
  kPlain,
  kDepthwise,
  kFullyConnected,
  kDilated,
  kTransposed,
  kDepthMultiplied  // depthwise, with several outputs for each channel
};
// An element-wise function of two operands a and b, or of one operand. The functions with "Table"
// take their factors and addends from tables with a value for each channel.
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
  kSigmoid,  // also hard-swish, with another lookup table
  kTanh,
  kExp,
  // Both clamps limit values to the range from `low` to `high`. The compiler uses kClampReLU1 for
  // ReLU1 layers, and kClampReLU6 for all others, with any limits.
  kClampReLU1,
  kClampReLU6,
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
  kNearestAligned,      // takes the nearest pixel, for resizes with aligned corners
  kNearest,             // takes the pixel at the position or before it, for all others
  kReciprocalSum = 10,  // 1 / sum
  kReciprocalMean,
  kRootSum,  // sqrt(sum)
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

  int64_t Get(Field field) const {
    const FieldInfo& info = InfoOf(field);
    const uint32_t shift = 32 - info.width;
    const uint32_t bits = words[info.word] >> info.bit << shift;
    return info.isSigned ? int64_t{static_cast<int32_t>(bits) >> shift} : int64_t{bits >> shift};
  }

  // Returns false and changes nothing if the field can't hold the value.
  [[nodiscard]] bool Set(Field field, int64_t value) {
    const FieldInfo& info = InfoOf(field);
    const int64_t low = info.isSigned ? -(int64_t{1} << (info.width - 1)) : 0;
    if (value < low || value >= low + (int64_t{1} << info.width)) return false;
    SetLowBits(field, static_cast<uint32_t>(value));
    return true;
  }

  // Sets the field to the lowest bits of the value. Zero points are stored like that, for example:
  // the field has no sign, but they can be negative.
  void SetLowBits(Field field, uint32_t value) {
    const FieldInfo& info = InfoOf(field);
    const uint32_t mask = ~0u >> (32 - info.width) << info.bit;
    uint32_t& word = words[info.word];
    word = (word & ~mask) | (value << info.bit & mask);
  }

  // Returns a line for each field that isn't 0, such as "inputRows 4".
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
