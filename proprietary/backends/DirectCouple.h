#pragma once

#include <cstdint>
#include <optional>

#include "compiler/CompilerOptions.h"
#include "qir/Graph.h"
#include "qir/serialization/CompiledResult.h"

// Results that run side by side with others of their pack, on ZUNA and on the accelerators next to
// it.

namespace quiren {

// The pack that the layers are marked with; nothing when they aren't, or disagree.
std::optional<uint32_t> GetPackId(const qir::Graph& graph);

// Tells the device how the result runs beside others, unless it has been told.
void WriteDirectCoupleSection(dla::CompiledResult& result, const CompilerOptions& options,
                              uint32_t packId);

}  // namespace quiren
