#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "qir/serialization/CompiledResult.h"

namespace quiren {

struct CompiledNetworkLoader {
  // Returns the network that dla::WriteCompiledNetwork has stored in `bytes`. Its constants and
  // code aren't copied, so `bytes` must stay valid until the runtime has copied them.
  //
  // The bytes may come from a damaged file, or from anybody. Returns nullptr and logs the reason if
  // they don't hold a valid network of the version that this library supports.
  static std::unique_ptr<dla::CompiledNetwork> Load(std::span<const uint8_t> bytes);
};

}  // namespace quiren
