// What is stored with a compiled network for the KIPU, in addition to its pattern. The pattern is a
// program: it has the commands that the KIPU runs.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "qir/serialization/StoredFields.h"

namespace quiren::kipu {

struct KIPUSection {
  static constexpr uint32_t kTag = 2000;

  std::string patternVersion;
  // The name of each input or output buffer in the pattern, by the buffer's id in the compiled
  // network. The device uses it to find the pattern's argument for a buffer.
  std::map<uint32_t, std::string> bufferNames;
  QUIREN_STORED(patternVersion, bufferNames)
};

}  // namespace quiren::kipu
