#pragma once

#include <span>

namespace quiren {

// Tells the platform that the CPU reads and writes memory which it shares with devices, from the
// constructor to the destructor. The memory is given by its file descriptors.
//
// The platform synchronises the CPU's caches with the memory at both ends. So after the destructor,
// devices see all that the CPU has written until then, and the CPU sees all that the devices have
// written. What the CPU writes while there is no CpuAccess normally reaches the devices when the
// next one begins. But it may get lost then, for instance if devices have written next to it.
//
// If the constructor can't synchronise a file, it logs an error, and leaves out this file and those
// after it.
class CpuAccess {
 public:
  // `files` isn't copied: the array must outlive this object.
  explicit CpuAccess(std::span<const int> files);
  ~CpuAccess();
  CpuAccess(const CpuAccess&) = delete;
  CpuAccess& operator=(const CpuAccess&) = delete;

 private:
  std::span<const int> files_;  // those that were synchronised, and will be again at the end
};

}  // namespace quiren
