#pragma once

#include <cstdint>
#include <optional>

#include "compiler/CompilerOptions.h"
#include "qir/Graph.h"
#include "qir/serialization/CompiledResult.h"

// With direct couple, a network exchanges tiles with the camera's image processor while both work.
// The layers that take part, on ZUNA and on other accelerators, form a pack.

namespace quiren {

// Returns the number of the pack that layers of the graph belong to, or std::nullopt if none does
// or if their packs differ.
std::optional<uint32_t> GetPackId(const qir::Graph& graph);

// Adds a section to the result that tells the device which pack the result belongs to. `packId` is
// 0 if it belongs to none. Does nothing if the result already has such a section.
void WriteDirectCoupleSection(dla::CompiledResult& result, const CompilerOptions& options,
                              uint32_t packId);

}  // namespace quiren
