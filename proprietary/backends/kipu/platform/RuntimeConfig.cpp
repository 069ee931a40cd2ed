#include "proprietary/backends/kipu/platform/RuntimeConfig.h"

#include <ctime>

#include "common/Log.h"
#include "common/TuningKeys.h"

namespace quiren::kipu {

// Returns how many bytes of L1 the compiler may use for buffers: a percentage of the bytes that the
// runtime doesn't need itself. `size` is the size of L1. `reserved` is how many bytes the runtime
// needs, or 0 if that isn't known yet. The percentage comes from one of two settings, depending on
// whether `reserved` is 0.
static uint32_t GetL1Capacity(uint32_t size, uint32_t reserved) {
  if (reserved > size) return 0;
  const auto percent = static_cast<uint32_t>(reserved == 0 ? tuning::kKIPUL1MemHeuristic.Get()
                                                           : tuning::kKIPUCMOHeuristic.Get());
  return static_cast<uint32_t>(uint64_t{size - reserved} * percent / 100);
}

// Creates the batch, which records the commands of a compilation. Returns nullptr on failure and,
// if the runtime tells the reason, sets `status` to its error code.
static std::shared_ptr<ClBatch> CreateBatch(ClContext* context, ClDevice* device, bool keepsOrder,
                                            Status& status) {
  // Commands also run in order if developers want to look at temporary buffers.
  const bool isOutOfOrder =
      !keepsOrder && tuning::kKIPUBatchOutOfOrder.Get() && !tuning::kKIPUDumpTempBuffers.Get();
  const uint64_t properties = isOutOfOrder ? kOutOfOrder : 0;
  // The runtime wants a name, but nothing here refers to it. So it is only a number: the CPU time
  // that the program has used so far.
  const std::string name = std::to_string(std::clock());
  return Own(clCreateBatchVYK(context, device, name.c_str(), &properties, &status));
}

// Creates the runtime's objects that one compilation needs: a context, a queue, and the batch that
// records the commands. With `keepsOrder`, the commands run one after the other. Returns
// std::nullopt and logs the reason if the runtime can't create a batch.
std::optional<KIPURuntimeConfig> KIPURuntimeConfig::Create(const DeviceLimits& limits,
                                                           uint32_t reservedL1, bool keepsOrder) {
  ClDevice* device = limits.device.get();
  Status status = kInvalidOperation;
  const auto context = Own(clCreateContext(/*properties=*/nullptr, /*deviceCount=*/1, &device,
                                           /*callback=*/nullptr, /*userData=*/nullptr, &status));
  const auto queue = Own(clCreateCommandQueue(context.get(), device, /*properties=*/0, &status));

  // Only the batch is checked, not the context and the queue.
  const auto batch = CreateBatch(context.get(), device, keepsOrder, status);
  if (!batch) {
    LogError("Can't create opencl batch! err={}", status);
    return std::nullopt;
  }

  const uint32_t l1Capacity = GetL1Capacity(limits.l1Size, reservedL1);
  const auto l2Capacity = static_cast<uint32_t>(tuning::kKIPUL2MemSize.Get());
  return KIPURuntimeConfig{limits, context, queue, batch, l1Capacity, l2Capacity};
}

}  // namespace quiren::kipu
