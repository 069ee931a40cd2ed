#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "compiler/CompilerOptions.h"
#include "qir/Graph.h"
#include "qir/serialization/CompiledResult.h"

// Results that run side by side with others of their pack, on ZUNA and on the accelerators next to
// it.

namespace quiren::zuna {

// What all layers that bear the note say, such as "packId". Nothing, and a WARNING line, when they
// disagree or it isn't a UInt32.
std::optional<uint32_t> GetConsistentAttr(const qir::Graph& graph, std::string_view name);

// Tells the device how the result runs beside others, unless it has been told.
void WriteDirectCoupleSection(dla::CompiledResult& result, const CompilerOptions& options,
                              uint32_t packId);

}  // namespace quiren::zuna
