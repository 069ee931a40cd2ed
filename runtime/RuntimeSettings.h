#pragma once

#include <cstdint>

namespace quiren {

class Runtime;

// What every device of a runtime may read at any time.
struct RuntimeSettings {
  Runtime* runtime;
  uint64_t networkScratchBytes = 0;
  bool cmodel = false;
  bool predictor = false;
  // Caller and device then exchange data as the device lays it out.
  bool suppressInputConversion = false;
  bool suppressOutputConversion = false;
  bool parallel = true;
  bool printsReports = true;  // of the profiler, when the runtime ends
  uint8_t coreMode = 1;       // 2 asks for dual-core execution
};

}  // namespace quiren
