#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <string_view>

// A transfer of the copy engine EDMA 2.x: 24 little-endian words, one descriptor behind the other.
// The compiler writes them, the device fits them to the batch and enters addresses, the engine
// executes.

namespace quiren::edma2 {

struct FieldInfo {
  std::string_view name;
  uint8_t word;
  uint8_t bit;  // the lowest
  uint8_t width;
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

// In bytes from the start of the descriptor. For fields of whole words.
constexpr uint32_t ByteOffset(Field field) { return InfoOf(field).word * 4u; }

// How the engine reads and writes. These pairs of input and output exist: twice the same kBytes;
// the two floats, either way; kThreeBytes to kFourBytes; and kPlanes and kFourBytes, either way.
enum class Format : uint8_t {
  kBytes = 0,
  kFloat32 = 1,
  kFloat16 = 2,
  kPlanes = 4,  // a plane of single bytes, and one of pairs for every second column and row
  kThreeBytes = 8,
  kFourBytes = 9,
};

struct Descriptor {
  static constexpr uint32_t kWords = 24;

  std::array<uint32_t, kWords> words = {};

  uint32_t Get(Field field) const {
    const FieldInfo& info = InfoOf(field);
    return words[info.word] >> info.bit & ~0u >> (32 - info.width);
  }

  // False, and nothing changes, for a value that the field can't hold.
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
