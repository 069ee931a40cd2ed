#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "proprietary/backends/zuna/v1/multicore/CoreCode.h"
#include "quiren/proprietary/zuna/Sections.h"

namespace quiren::zuna::V1_X::multicore {

// Who moves tensors, and where to.
enum class Strategy : uint8_t {
  kDefault,           // those that are in the way, to memory of their own
  kIntervalColoring,  // all, with the compiler's allocator
  kBitmap,            // all, command by command
};
Strategy GetStrategy();  // as the tuning keys have it

// Cuts the code of a result that was compiled for one core in two, with signals where one core
// needs what the other computes. Nothing where that can't be done, or leaves a core without work:
// the result then runs on one core. `code` and `map` stay as they are; addresses that are in the
// code already don't matter. `schedule` is the result's section 2001, null without one.
std::optional<TwoCoreCode> Remap(std::span<const uint8_t> code, const dla::BindingList& bindings,
                                 const dla::MemoryMap& map, const MultiCoreSchedule* schedule,
                                 Strategy strategy = GetStrategy());

}  // namespace quiren::zuna::V1_X::multicore
