#include <fmt/core.h>

#include <cstdint>
#include <cstdlib>
#include <string>
#include <vector>

#include "host/platform/android.h"

#define EXPORTED extern "C" __attribute__((visibility("default")))

// A plain Linux machine has no table of clock frequencies. To see what the compiler makes of one,
// put its text into the environment variable QUIREN_HOST_HMP_CONFIG.
EXPORTED const char* LoadHMPConfigFileDataInternal() {
  return std::getenv("QUIREN_HOST_HMP_CONFIG");
}

// How many execution times are known from earlier runs: they aren't kept here.
EXPORTED uint32_t HMPReadFileInternal() { return 0; }

struct TimeRecord {
  uint32_t deviceKind;
  double seconds;
};

// The best times of a network that goes. There is no clock to set by them, but they may be read.
EXPORTED void HMPSetTimeInfoInternal(const void* network, std::vector<TimeRecord> records) {
  for (const TimeRecord& record : records) {
    const std::string text = fmt::format("network {}: {} s on target kind {}", network,
                                         record.seconds, record.deviceKind);
    __android_log_write(4, "frequency hints", text.c_str());
  }
}
