#pragma once

#include <optional>
#include <span>

#include "qir/Context.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/MemoryManager.h"

namespace quiren::zuna {

// Puts the program of a core into memory of the device, and enters it in the map. Nothing, and an
// ERROR line, when there is no memory.
std::optional<dla::CodeInfo> AddCode(std::span<const uint8_t> program, dla::BindingList bindings,
                                     qir::Context& context, MemoryManager& manager,
                                     dla::MemoryMap& map);

}  // namespace quiren::zuna
