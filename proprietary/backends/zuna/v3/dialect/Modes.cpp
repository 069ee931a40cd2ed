#include "proprietary/backends/zuna/v3/dialect/Modes.h"

namespace mlir::zuna::V3_0 {

// clang-format off
// A switch with a case for each value: stringifyNodeKind, stringifyTileWalkMode, ...
#define ENUMERATION(name)                          \
  std::string_view stringify##name(name value) {   \
    switch (static_cast<uint32_t>(value)) {
#define CASE(value, name) case value: return #name;
#define END(name) } return {}; }
#include "proprietary/backends/zuna/v3/dialect/Modes.def"

// A comparison with each name: symbolizeNodeKind, symbolizeTileWalkMode, ... Each function has the
// alias `Enumeration`, since CASE isn't told the enumeration's name.
#define ENUMERATION(name)                                      \
  std::optional<name> symbolize##name(std::string_view text) { \
    using Enumeration = name;
#define CASE(value, name) if (text == #name) return Enumeration::name;
#define END(name) return std::nullopt; }
#include "proprietary/backends/zuna/v3/dialect/Modes.def"
// clang-format on

}  // namespace mlir::zuna::V3_0
