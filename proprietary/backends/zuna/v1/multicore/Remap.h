#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "proprietary/backends/zuna/v1/multicore/CoreCode.h"
#include "quiren/proprietary/zuna/Sections.h"

namespace quiren::zuna::V1_X::multicore {

// How to keep a core from overwriting tensors that the other one still needs; see Remappers.h.
enum class Strategy : uint8_t {
  // Moves a tensor only if one core could overwrite it while the other core still uses it. If the
  // other core reads the tensor, first tries to add a signal, for which the overwriting core waits.
  kDefault,
  // Lets the compiler's allocator place all temporary tensors anew. Without a schedule, this is the
  // same as kDefault.
  kIntervalColoring,
  // Moves every temporary tensor that a command computes, even if the tensor could safely stay
  // where it is. Bitmaps tell which parts of L1 are free.
  kBitmap,
};
// Returns the strategy that the tuning keys choose.
Strategy GetStrategy();

// Divides the commands of a compiled result, which were made for one core, between two cores.
// Returns std::nullopt when that is impossible, or when one core would have no work: the commands
// then run on one core. `schedule` is the kMultiCoreScheduleSection of the compiled result, or
// nullptr if it has none. `code` may have addresses in it already: the new code gets its own.
std::optional<TwoCoreCode> Remap(std::span<const uint8_t> code, const dla::BindingList& bindings,
                                 const dla::MemoryMap& map, const MultiCoreSchedule* schedule,
                                 Strategy strategy = GetStrategy());

}  // namespace quiren::zuna::V1_X::multicore
