#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace quiren {

// A set of operation and operand types beyond the standard ones. A model gives each extension that
// it uses a prefix; the code of a type is then (prefix << 16) | type.
struct Extension {
  std::string_view name;
  std::span<const uint16_t> operationTypes;
  std::span<const uint16_t> operandTypes;
};

// Null for a name that is no extension.
const Extension* FindExtension(std::string_view name);

constexpr bool IsExtensionType(int32_t type) { return type >= 1 << 16; }

}  // namespace quiren
