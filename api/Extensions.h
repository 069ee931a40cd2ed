#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace quiren {

// A set of operation and operand types beyond those of quiren.h. A model numbers the extensions
// that it uses from 1 on. That number is the extension's prefix in this model, and the code of a
// type is (prefix << 16) | type.
struct Extension {
  std::string_view name;
  std::span<const uint16_t> operationTypes;
  std::span<const uint16_t> operandTypes;
};

inline constexpr int32_t kExtensionPrefixShift = 16;

// Returns the extension with this name, or nullptr if there is none.
const Extension* FindExtension(std::string_view name);

// Returns whether the code of an operation or operand type is in the range for extensions.
constexpr bool IsExtensionType(int32_t type) { return type >= 1 << kExtensionPrefixShift; }

// Returns the number that a type has within its extension: the code `type` without the prefix,
// which tells the extension.
constexpr int32_t GetTypeWithinExtension(int32_t type) { return type & 0xFFFF; }

}  // namespace quiren
