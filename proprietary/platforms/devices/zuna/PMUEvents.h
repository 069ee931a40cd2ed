#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace quiren::platforms {

// A part of ZUNA that can count events.
struct PMUModule {
  // The event's code. Modules of one family take each other's names.
  std::optional<uint16_t> FindEvent(std::string_view name) const;

  uint16_t code;
  std::string_view events;
};

std::optional<PMUModule> FindPMUModule(std::string_view name);

}  // namespace quiren::platforms
