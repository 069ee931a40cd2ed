#pragma once

#include <optional>
#include <vector>

#include "proprietary/platforms/devices/kolvex/KolvexSession.h"
#include "quiren/proprietary/zuna/Sections.h"

namespace quiren::dla {
struct CompiledResult;
}

namespace quiren::platforms::kolvex {

// What the kernel driver gets to run one compiled result: one or more sub-commands.
struct SubCommands {
  struct Buffer {
    DriverMemory memory;  // or a Borrow() of memory that the device keeps
    quiren::kolvex::Direction direction;
  };

  quiren::kolvex::DeviceType type;
  std::vector<std::vector<Buffer>> buffers = {};  // those of each sub-command
  // With which results this one runs in parallel, and how it uses hardware semaphores.
  zuna::DirectCoupleInfo couple = {};
};

// A device whose results run in commands of the kernel driver.
class SubCommandSource {
 public:
  virtual ~SubCommandSource() = default;
  // Called once, when the result is loaded. Returns std::nullopt and logs the reason if the result
  // can't run.
  virtual std::optional<SubCommands> MakeSubCommands(dla::CompiledResult& result,
                                                     KolvexSession& session) = 0;
};

}  // namespace quiren::platforms::kolvex
