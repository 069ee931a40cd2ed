#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "quiren/quiren.h"

struct QuirenMemory {
  uint32_t size = 0;
  uint32_t offset = 0;  // in the file
  int32_t protect = 0;
  int32_t fd = -1;
  AHardwareBuffer* hardwareBuffer = nullptr;  // in place of all above
};

namespace quiren {

// What an execution needs to know of a memory object that it is bound to.
class RunTimePoolInfo {
 public:
  // Nothing, and the reason in the log, when the memory can't be used.
  static std::optional<RunTimePoolInfo> Create(const QuirenMemory& memory, bool isWritten);

  // The first byte, which is there as long as the answer is kept; null, and a line in the log, when
  // a hardware buffer can't be locked. Such a buffer is locked until then: one lock at a time.
  std::shared_ptr<uint8_t> Lock() const;

  uint32_t size = 0;
  uint32_t offset = 0;  // in the file
  int32_t fd = -1;
  AHardwareBuffer* hardwareBuffer = nullptr;
  // The same for every descriptor and every mapping of the memory.
  std::pair<uint64_t, uint64_t> identity;

 private:
  static std::optional<RunTimePoolInfo> MapFile(const QuirenMemory& memory, bool isWritten);
  static std::optional<RunTimePoolInfo> OpenHardwareBuffer(AHardwareBuffer* buffer);

  std::shared_ptr<uint8_t> mapping_;  // of a file
};

}  // namespace quiren
