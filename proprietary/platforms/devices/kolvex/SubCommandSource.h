#pragma once

#include <optional>
#include <vector>

#include "proprietary/platforms/devices/kolvex/KolvexSession.h"
#include "quiren/proprietary/zuna/Sections.h"

namespace quiren::dla {
struct CompiledResult;
}

namespace quiren::platforms::kolvex {

// What the driver gets for one result.
struct SubCommands {
  struct Buffer {
    DriverMemory memory;  // without an owner where somebody else keeps it
    quiren::kolvex::Direction direction;
  };

  quiren::kolvex::DeviceType type;
  std::vector<std::vector<Buffer>> buffers = {};  // for each sub-command
  zuna::DirectCoupleInfo couple = {};
};

// A device whose results run in commands of the kernel driver.
class SubCommandSource {
 public:
  virtual ~SubCommandSource() = default;
  // Called once the result is loaded. Nothing, and the reason in the log, when it can't run.
  virtual std::optional<SubCommands> MakeSubCommands(dla::CompiledResult& result,
                                                     KolvexSession& session) = 0;
};

}  // namespace quiren::platforms::kolvex
