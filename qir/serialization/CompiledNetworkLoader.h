#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "qir/serialization/CompiledResult.h"

namespace quiren {

struct CompiledNetworkLoader {
  // The network that dla::WriteCompiledNetwork wrote. Its constants stay where they are: the bytes
  // must live until the runtime has copied them. Null, with the reason in the log, for bytes that
  // hold no network, or one whose parts don't fit together.
  static std::unique_ptr<dla::CompiledNetwork> Load(std::span<const uint8_t> bytes);
};

}  // namespace quiren
