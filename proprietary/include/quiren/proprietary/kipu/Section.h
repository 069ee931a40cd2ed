// What a result for the KIPU keeps beside its pattern.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "qir/serialization/StoredFields.h"

namespace quiren::kipu {

struct KIPUSection {
  static constexpr uint32_t kTag = 2000;

  std::string patternVersion;
  // By which the pattern knows the buffers of inputs and outputs, by the buffer's id.
  std::map<uint32_t, std::string> bufferNames;
  QUIREN_STORED(patternVersion, bufferNames)
};

}  // namespace quiren::kipu
