#pragma once

#include <span>

namespace quiren {

// Tells the platform that the CPU reads and writes memory which it shares with devices, from the
// constructor to the destructor. The memory is given by its file descriptors.
//
// The constructor and the destructor synchronise the CPU's caches with the memory. So after the
// destructor, devices see all that the CPU has written until then, and the CPU sees all that the
// devices have written.
//
// If the CPU writes to the memory while no CpuAccess exists, the next constructor normally passes
// the data on to the devices. But the data can be lost, for instance if a device has written next
// to it in the meantime.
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
