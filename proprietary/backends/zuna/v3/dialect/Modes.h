#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace mlir::zuna::V3_0 {

// clang-format off
// enum class NodeKind, TileWalkMode, ..., as they stand in Modes.def
#define ENUMERATION(name) enum class name : uint32_t {
#define CASE(value, name)   name = value,
#define END(name)         };
#include "proprietary/backends/zuna/v3/dialect/Modes.def"

// The name of a case, empty for a value without one: stringifyConvMode(ConvMode::Dw) is "Dw".
// And the case that has exactly this name: symbolizeConvMode("Dw").
#define ENUMERATION(name)                       \
  std::string_view stringify##name(name value); \
  std::optional<name> symbolize##name(std::string_view text);
#define CASE(value, name)
#define END(name)
#include "proprietary/backends/zuna/v3/dialect/Modes.def"
// clang-format on

}  // namespace mlir::zuna::V3_0
