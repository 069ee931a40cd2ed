#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace mlir::zuna::V3_0 {

// clang-format off
// Declares the enumerations of Modes.def: enum class NodeKind, enum class TileWalkMode, ...
#define ENUMERATION(name) enum class name : uint32_t {
#define CASE(value, name)   name = value,
#define END(name)         };
#include "proprietary/backends/zuna/v3/dialect/Modes.def"

// Declares two functions for each enumeration:
// - stringifyConvMode(ConvMode::Dw) returns "Dw", and "" for a value that isn't in Modes.def.
// - symbolizeConvMode("Dw") returns ConvMode::Dw, and std::nullopt for a text that names no value.
#define ENUMERATION(name)                       \
  std::string_view stringify##name(name value); \
  std::optional<name> symbolize##name(std::string_view text);
#define CASE(value, name)
#define END(name)
#include "proprietary/backends/zuna/v3/dialect/Modes.def"
// clang-format on

}  // namespace mlir::zuna::V3_0
