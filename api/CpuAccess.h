#pragma once

#include <span>

namespace quiren {

// Between CPU and devices, caches are kept coherent by telling the platform when the CPU works in a
// file. What the CPU writes without a word may be dropped when it begins the next time.
//
// Devices see what the CPU has written before and meanwhile, and the CPU, behind it, what they
// have. A file that fails leaves a line in the log, and is the last one.
class CpuAccess {
 public:
  // The descriptors must stay where they are.
  explicit CpuAccess(std::span<const int> files);
  ~CpuAccess();
  CpuAccess(const CpuAccess&) = delete;
  CpuAccess& operator=(const CpuAccess&) = delete;

 private:
  std::span<const int> files_;  // that the CPU works in
};

}  // namespace quiren
