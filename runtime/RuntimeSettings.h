#pragma once

#include <cstdint>

namespace quiren {

class Runtime;

// The settings of a runtime. Its devices can read them at any time.
struct RuntimeSettings {
  Runtime* runtime;
  // How many bytes of L1, the chip's fast memory, the network was compiled for.
  uint64_t networkScratchBytes = 0;
  // Whether the options "cmodel" and "predictor" were given.
  bool cmodel = false;
  bool predictor = false;
  // Whether the caller provides inputs, or takes outputs, in the layout that the device uses.
  bool suppressInputConversion = false;
  bool suppressOutputConversion = false;
  bool parallel = true;       // whether several compiled results may run at the same time
  bool printsReports = true;  // whether the runtime's destructor prints the profiler's reports
  // How many ZUNA cores should work together, 1 or 2, unless the option num-zuna is given. Only
  // used for the target kind KOLVEX_1_0.
  uint8_t coreMode = 1;
};

}  // namespace quiren
