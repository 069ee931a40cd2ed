#pragma once

#include "proprietary/backends/kipu/platform/RuntimeConfig.h"

namespace quiren::test {

// Opens the first KIPU of the machine, and returns it with the sizes of its whole memory. Without a
// KIPU, the result has no device.
inline kipu::DeviceLimits OpenKipu() {
  using namespace kipu;
  ClPlatform* platform = nullptr;
  ClDevice* device = nullptr;
  if (clGetPlatformIDs(1, &platform, nullptr) != kSuccess ||
      clGetDeviceIDs(platform, kAllDevices, 1, &device, nullptr) != kSuccess) {
    return {};
  }
  DeviceLimits limits;
  limits.device = HoldDevice(device);
  limits.l1Size = GetValue<uint32_t>(clGetDeviceInfo, device, kDeviceL1Size).value_or(0);
  limits.l2Size = GetValue<uint32_t>(clGetDeviceInfo, device, kDeviceL2Size).value_or(0);
  limits.l1Alignment = GetValue<uint32_t>(clGetDeviceInfo, device, kDeviceL1Alignment).value_or(1);
  constexpr uint32_t kBitsPerByte = 8;  // this alignment is in bits
  limits.l2Alignment = GetValue<uint32_t>(clGetDeviceInfo, device, kDeviceBaseAddressAlignment)
                           .value_or(kBitsPerByte) /
                       kBitsPerByte;
  return limits;
}

// Ends the recording of commands, and returns them as a pattern: the form in which a compiled
// network has them. Returns nothing if the runtime library can't make one.
inline std::vector<uint8_t> FinishPattern(const kipu::KIPURuntimeConfig& config) {
  using namespace kipu;
  ClBatch* batch = config.batch.get();
  // The first call of clGetBatchInfoVYK only gets the size of the pattern, the second one its data.
  size_t size = 0;
  if (clFinalizeBatchVYK(batch) != kSuccess ||
      clGetBatchInfoVYK(batch, kBatchPattern, 0, nullptr, &size) != kSuccess) {
    return {};
  }
  std::vector<uint8_t> pattern(size);
  if (clGetBatchInfoVYK(batch, kBatchPattern, size, pattern.data(), nullptr) != kSuccess) return {};
  return pattern;
}

}  // namespace quiren::test
