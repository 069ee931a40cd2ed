#pragma once

#include "proprietary/backends/kipu/platform/RuntimeConfig.h"

namespace quiren::test {

// The first KIPU of the machine, and all of its memory.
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
  limits.l2Alignment =
      GetValue<uint32_t>(clGetDeviceInfo, device, kDeviceBaseAddressAlignment).value_or(8) / 8;
  return limits;
}

// What was recorded; nothing when that can't be a pattern.
inline std::vector<uint8_t> FinishPattern(const kipu::KIPURuntimeConfig& config) {
  using namespace kipu;
  ClBatch* batch = config.batch.get();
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
