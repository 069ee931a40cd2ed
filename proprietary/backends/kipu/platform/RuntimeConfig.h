#pragma once

#include "proprietary/backends/kipu/platform/Runtime.h"

namespace quiren::kipu {

// A KIPU, and what it has of memory on the chip, in bytes.
struct DeviceLimits {
  std::shared_ptr<ClDevice> device;
  uint32_t l1Alignment = 1, l2Alignment = 1;
  uint32_t l1Size = 0, l2Size = 0;
};

// What one run of the passes records into, and the memory that it may plan with.
struct KIPURuntimeConfig : DeviceLimits {
  // Nothing, and the reason in the log, when there is no batch. `reservedL1` is what the runtime
  // itself needs of L1, as far as that is known. Commands run one by one where the batch keeps its
  // order.
  static std::optional<KIPURuntimeConfig> Create(const DeviceLimits& limits, uint32_t reservedL1,
                                                 bool keepsOrder = false);

  RuntimeContext GetRuntimeContext() const { return {context, device, queue, batch}; }

  std::shared_ptr<ClContext> context;
  std::shared_ptr<ClQueue> queue;
  std::shared_ptr<ClBatch> batch;
  uint32_t l1Capacity = 0, l2Capacity = 0;
};

}  // namespace quiren::kipu
