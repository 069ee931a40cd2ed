#pragma once

#include <optional>

#include "qir/serialization/OpOriginMap.h"

namespace quiren::platforms {

// What a device made of the sections of a compiled result. Devices with sections of their own
// derive from it.
struct LoadedSections {
  virtual ~LoadedSections() = default;

  std::optional<OpOriginMap> mOpOrigins;
};

}  // namespace quiren::platforms
