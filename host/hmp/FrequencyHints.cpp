#include <fmt/core.h>

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <vector>

#include "common/Platform.h"

#define EXPORTED extern "C" __attribute__((visibility("default")))

static constexpr int kInfoPriority = 4;

// Returns the phone's configuration data for the compiler, as text, or nullptr if there are none. A
// plain Linux machine has none. To see what the compiler does with such data, put them into the
// environment variable QUIREN_HOST_HMP_CONFIG.
EXPORTED const char* LoadHMPConfigFileDataInternal() {
  return std::getenv("QUIREN_HOST_HMP_CONFIG");
}

// Returns a number that Quiren passes to its compiler as the option --h2o-information. The compiler
// ignores this option, so any number will do. Which number the vendor's library returns on a phone
// is unknown.
EXPORTED uint32_t HMPReadFileInternal() { return 0; }

// The shortest execution of a network on one kind of device.
struct TimeRecord {
  uint32_t deviceKind;
  double seconds;
};

// Quiren calls this when a compilation is destroyed, if LoadHMPConfigFileDataInternal has returned
// configuration data. `records` has the shortest time that each kind of device, except for EDMA,
// took for an inference. Here, the times only go into the log.
EXPORTED void HMPSetTimeInfoInternal(const void* network, std::vector<TimeRecord> records) {
  for (const TimeRecord& record : records) {
    const std::string text = fmt::format("network {}: {} s on target kind {}", network,
                                         record.seconds, record.deviceKind);
    __android_log_write(kInfoPriority, "frequency hints", text.c_str());
  }
}

// On a phone, these three functions raise the clock frequency of the GPU. Here, the boost value
// only goes into the log, whenever it differs from the last one.
EXPORTED uint32_t HMPYolCreateInternal() { return 1; }
EXPORTED uint32_t HMPYolBoostGpuFreqInternal(uint32_t boostValue, uint32_t) {
  static std::atomic<uint32_t> lastValue = ~0u;
  if (lastValue.exchange(boostValue) == boostValue) return 0;
  const std::string text = fmt::format("GPU boost {}", boostValue);
  __android_log_write(kInfoPriority, "frequency hints", text.c_str());
  return 0;
}
EXPORTED void HMPYolDestroyInternal() {}
