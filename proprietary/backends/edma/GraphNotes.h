#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "compiler/CompilerOptions.h"
#include "qir/Graph.h"
#include "qir/serialization/CompiledResult.h"

namespace quiren::edma {

// What all layers that bear the note say, such as "packId". Nothing, and a WARNING line, when they
// disagree or it isn't a UInt32.
std::optional<uint32_t> GetConsistentAttr(const qir::Graph& graph, std::string_view name);

// Where the L1 ends that "maxCustomVlmEnd" keeps for others, 0 without that note.
uint64_t GetCustomVlmEnd(const qir::Graph& graph);

// Tells the device how the result runs beside others, unless it has been told.
void WriteDirectCoupleSection(dla::CompiledResult& result, const CompilerOptions& options,
                              uint32_t packId);

}  // namespace quiren::edma
