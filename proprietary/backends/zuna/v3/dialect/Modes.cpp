#include "proprietary/backends/zuna/v3/dialect/Modes.h"

namespace mlir::zuna::V3_0 {

// clang-format off
// Defines stringifyNodeKind, stringifyTileWalkMode, ... Each consists of a switch over all values.
#define ENUMERATION(name)                          \
  std::string_view stringify##name(name value) {   \
    switch (static_cast<uint32_t>(value)) {
#define CASE(value, name) case value: return #name;
#define END(name) } return {}; }
#include "proprietary/backends/zuna/v3/dialect/Modes.def"

// Defines symbolizeNodeKind, symbolizeTileWalkMode, ... Each compares `text` with the names of all
// values. CASE isn't told the name of the enumeration, so each function calls it `Enumeration`.
#define ENUMERATION(name)                                      \
  std::optional<name> symbolize##name(std::string_view text) { \
    using Enumeration = name;
#define CASE(value, name) if (text == #name) return Enumeration::name;
#define END(name) return std::nullopt; }
#include "proprietary/backends/zuna/v3/dialect/Modes.def"
// clang-format on

}  // namespace mlir::zuna::V3_0
