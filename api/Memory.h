#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "quiren/quiren.h"

// A memory object of the caller: either a part of a file, or a hardware buffer.
struct QuirenMemory {
  uint32_t size = 0;    // in bytes
  uint32_t offset = 0;  // in the file
  int32_t protect = 0;  // PROT_ bits, as for mmap
  int32_t fd = -1;
  AHardwareBuffer* hardwareBuffer = nullptr;  // if it is set, the members above aren't used
};

namespace quiren {

// A memory object that an execution uses: a part of a file, or a hardware buffer. The CPU can
// access it after a call of Lock. A part of a file stays mapped at least until all copies of its
// RunTimePoolInfo are destroyed.
class RunTimePoolInfo {
 public:
  // Returns std::nullopt, and logs why, if the memory can't be used. `isWritten` is true for the
  // memory of an output.
  static std::optional<RunTimePoolInfo> Create(const QuirenMemory& memory, bool isWritten);

  // Returns the address of the memory's first byte. The memory can be accessed as long as a copy of
  // the pointer exists. A hardware buffer stays locked meanwhile. Several executions can call this
  // for the same one at once. Returns nullptr, and logs an error, if it can't be locked.
  std::shared_ptr<uint8_t> Lock() const;

  uint32_t size = 0;    // in bytes
  uint32_t offset = 0;  // in the file
  int32_t fd = -1;      // the file, also that of a hardware buffer
  AHardwareBuffer* hardwareBuffer = nullptr;
  // The device and inode number of the file. Two memory objects with the same identity belong to
  // the same file, even if their descriptors and addresses differ.
  std::pair<uint64_t, uint64_t> identity;

 private:
  static std::optional<RunTimePoolInfo> MapFile(const QuirenMemory& memory, bool isWritten);
  static std::optional<RunTimePoolInfo> OpenHardwareBuffer(AHardwareBuffer* buffer);

  std::shared_ptr<uint8_t> mapping_;  // the memory of a file; nullptr for a hardware buffer
};

}  // namespace quiren
