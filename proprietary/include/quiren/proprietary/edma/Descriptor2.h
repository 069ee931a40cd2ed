#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <string_view>

// A descriptor tells the copy engine EDMA 2.x to carry out one transfer. It has 24 little-endian
// words, which are divided into fields. The compiler writes the descriptors of a compiled result
// one behind the other. The device then enters the addresses and, if the batch is dynamic, the
// number of planes.

namespace quiren::edma2 {

struct FieldInfo {
  std::string_view name;
  uint8_t word;   // the index of the word that has the field
  uint8_t bit;    // the lowest bit of the field in that word
  uint8_t width;  // in bits
};

enum class Field : uint8_t {
#define FIELD(name, word, bit, width) name,
#include "quiren/proprietary/edma/DescriptorFields2.def"
};

inline constexpr FieldInfo kFields[] = {
#define FIELD(name, word, bit, width) {#name, word, bit, width},
#include "quiren/proprietary/edma/DescriptorFields2.def"
};

constexpr const FieldInfo& InfoOf(Field field) { return kFields[static_cast<uint8_t>(field)]; }

// Returns where a field begins, in bytes from the start of the descriptor. Only for fields that
// begin with the lowest bit of a word.
constexpr uint32_t ByteOffset(Field field) { return InfoOf(field).word * 4u; }

// The formats of the input and the output of a transfer. The engine can convert
//   kBytes to kBytes, which is a plain copy,
//   kFloat32 to kFloat16 and back,
//   kThreeBytes to kFourBytes,
//   kPlanes to kFourBytes and back.
enum class Format : uint8_t {
  kBytes = 0,
  kFloat32 = 1,
  kFloat16 = 2,
  // An image in two planes: the first has a byte for each pixel, the second a pair of bytes for
  // each square of 2 x 2 pixels.
  kPlanes = 4,
  kThreeBytes = 8,  // pixels of three bytes
  kFourBytes = 9,   // pixels of four bytes
};

struct Descriptor {
  static constexpr uint32_t kWords = 24;

  std::array<uint32_t, kWords> words = {};

  uint32_t Get(Field field) const {
    const FieldInfo& info = InfoOf(field);
    return words[info.word] >> info.bit & ~0u >> (32 - info.width);
  }

  // Returns false, and changes nothing, if the value is too large for the field.
  [[nodiscard]] bool Set(Field field, uint64_t value) {
    const FieldInfo& info = InfoOf(field);
    if (value >> info.width != 0) return false;
    uint32_t& word = words[info.word];
    word &= ~(~0u >> (32 - info.width) << info.bit);
    word |= static_cast<uint32_t>(value) << info.bit;
    return true;
  }
};
static_assert(sizeof(Descriptor) == 96);
static_assert(std::endian::native == std::endian::little);

}  // namespace quiren::edma2
