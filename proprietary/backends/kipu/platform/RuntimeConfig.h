#pragma once

#include "proprietary/backends/kipu/platform/Runtime.h"

namespace quiren::kipu {

// A KIPU and its memory on the chip. Sizes and alignments are in bytes.
struct DeviceLimits {
  std::shared_ptr<ClDevice> device;
  uint32_t l1Alignment = 1, l2Alignment = 1;
  uint32_t l1Size = 0, l2Size = 0;
};

// The runtime's objects for one compilation, such as the batch that records its commands, and how
// much memory on the chip the compilation may use.
struct KIPURuntimeConfig : DeviceLimits {
  // Returns std::nullopt and logs the reason if the runtime can't create a batch. `reservedL1` is
  // how many bytes of L1 the runtime needs itself, or 0 if that isn't known yet. With `keepsOrder`,
  // the commands of the batch run one after the other.
  static std::optional<KIPURuntimeConfig> Create(const DeviceLimits& limits, uint32_t reservedL1,
                                                 bool keepsOrder = false);

  RuntimeContext GetRuntimeContext() const { return {context, device, queue, batch}; }

  std::shared_ptr<ClContext> context;
  std::shared_ptr<ClQueue> queue;
  std::shared_ptr<ClBatch> batch;
  uint32_t l1Capacity = 0, l2Capacity = 0;  // in bytes
};

}  // namespace quiren::kipu
