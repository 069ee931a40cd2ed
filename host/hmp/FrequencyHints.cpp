#include <fmt/core.h>

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <vector>

#include "common/Platform.h"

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

// Boosts of the GPU's clock. There is none to raise, but the log shows each value that is asked for
// after another.
EXPORTED uint32_t HMPYolCreateInternal() { return 1; }
EXPORTED uint32_t HMPYolBoostGpuFreqInternal(uint32_t boostValue, uint32_t) {
  static std::atomic<uint32_t> lastValue = ~0u;
  if (lastValue.exchange(boostValue) == boostValue) return 0;
  const std::string text = fmt::format("GPU boost {}", boostValue);
  __android_log_write(4, "frequency hints", text.c_str());
  return 0;
}
EXPORTED void HMPYolDestroyInternal() {}
