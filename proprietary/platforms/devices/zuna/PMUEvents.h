#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace quiren::platforms {

// A module of ZUNA whose events the performance monitoring unit (PMU) can count.
struct PMUModule {
  // Returns the code of an event, or std::nullopt if `events` doesn't have this name.
  std::optional<uint16_t> FindEvent(std::string_view name) const;

  uint16_t code;
  std::string_view events;  // the names of events, see Family in PMUEvents.cpp
};

// Returns the module of this name, such as "CONV", or std::nullopt if there is none.
std::optional<PMUModule> FindPMUModule(std::string_view name);

}  // namespace quiren::platforms
