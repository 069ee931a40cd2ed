#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "proprietary/backends/zuna/v1/multicore/CoreCode.h"
#include "quiren/proprietary/zuna/Sections.h"

namespace quiren::zuna::V1_X::multicore {

// How to keep a core from overwriting tensors that the other one still needs; see Remappers.h.
enum class Strategy : uint8_t {
  kDefault,           // only these tensors move, unless another signal between the cores helps
  kIntervalColoring,  // the compiler's allocator places all temporary tensors anew. Without a
                      // schedule, this is the same as kDefault
  kBitmap,            // all temporary tensors get a new place, one command after the other
};
Strategy GetStrategy();  // the one that the tuning keys choose

// Divides the commands of a compiled result, which were made for one core, between two cores.
// Returns std::nullopt when that is impossible, or when one core would have no work: the commands
// then run on one core. `schedule` is the kMultiCoreScheduleSection of the compiled result, or
// nullptr if it has none. `code` may have addresses in it already: the new code gets its own.
std::optional<TwoCoreCode> Remap(std::span<const uint8_t> code, const dla::BindingList& bindings,
                                 const dla::MemoryMap& map, const MultiCoreSchedule* schedule,
                                 Strategy strategy = GetStrategy());

}  // namespace quiren::zuna::V1_X::multicore
