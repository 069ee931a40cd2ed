#include "proprietary/backends/kipu/platform/RuntimeConfig.h"

#include <ctime>

#include "common/Log.h"
#include "common/TuningKeys.h"

namespace quiren::kipu {

// Returns how many bytes of L1 the compiler may use for buffers. `size` is that of L1, and
// `reserved` is how many bytes the runtime needs itself, or 0 if that isn't known yet. In both
// cases, a setting limits how much of the rest may be used.
static uint32_t GetL1Capacity(uint32_t size, uint32_t reserved) {
  if (reserved > size) return 0;
  const auto percent = static_cast<uint32_t>(reserved == 0 ? tuning::kKIPUL1MemHeuristic.Get()
                                                           : tuning::kKIPUCMOHeuristic.Get());
  return static_cast<uint32_t>(uint64_t{size - reserved} * percent / 100);
}

// Creates the runtime's objects that one compilation needs: a context, a queue, and the batch that
// records the commands. With `keepsOrder`, the commands run one after the other. Returns
// std::nullopt and logs the reason if the runtime can't create a batch.
std::optional<KIPURuntimeConfig> KIPURuntimeConfig::Create(const DeviceLimits& limits,
                                                           uint32_t reservedL1, bool keepsOrder) {
  KIPURuntimeConfig config;
  // KIPURuntimeConfig is derived from DeviceLimits. Copy the members that it inherits.
  static_cast<DeviceLimits&>(config) = limits;
  ClDevice* device = limits.device.get();

  // Each clCreate function writes its error code to `status`. If the runtime lacks the function,
  // `status` stays as it is. Errors of the context and the queue aren't checked, only the batch is.
  Status status = kInvalidOperation;
  config.context = Own(clCreateContext(nullptr, 1, &device, nullptr, nullptr, &status));
  config.queue = Own(clCreateCommandQueue(config.context.get(), device, 0, &status));

  // Commands also run in order if developers want to look at temporary buffers.
  const bool isOutOfOrder =
      !keepsOrder && tuning::kKIPUBatchOutOfOrder.Get() && !tuning::kKIPUDumpTempBuffers.Get();
  const uint64_t properties = isOutOfOrder ? kOutOfOrder : 0;
  // The runtime wants a name for the batch, but nothing here refers to it. So it is only a number:
  // the CPU time that the program has used so far.
  const std::string batchName = std::to_string(std::clock());
  config.batch =
      Own(clCreateBatchVYK(config.context.get(), device, batchName.c_str(), &properties, &status));
  if (!config.batch) {
    LogError("Can't create opencl batch! err={}", status);
    return std::nullopt;
  }
  config.l1Capacity = GetL1Capacity(limits.l1Size, reservedL1);
  config.l2Capacity = static_cast<uint32_t>(tuning::kKIPUL2MemSize.Get());
  return config;
}

}  // namespace quiren::kipu
