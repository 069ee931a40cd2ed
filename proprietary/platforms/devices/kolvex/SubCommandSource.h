#pragma once

#include <optional>
#include <vector>

#include "proprietary/platforms/devices/kolvex/KolvexSession.h"
#include "quiren/proprietary/zuna/Sections.h"

namespace quiren::dla {
struct CompiledResult;
}

namespace quiren::platforms::kolvex {

// Describes to the kernel driver how to run one compiled result: by one or more sub-commands, each
// of which is work for one accelerator, or for one of its cores.
struct SubCommands {
  struct Buffer {
    DriverMemory memory;  // or a Borrow() of memory that has another owner
    quiren::kolvex::Direction direction;
  };

  quiren::kolvex::DeviceType type;
  std::vector<std::vector<Buffer>> buffers = {};  // by sub-command: its buffers
  // With which other results this one runs at the same time, and how it uses hardware semaphores.
  zuna::DirectCoupleInfo couple = {};
};

// The interface of devices whose compiled results, the compiled parts of a network, can run in
// commands of Kolvex's kernel driver.
class SubCommandSource {
 public:
  virtual ~SubCommandSource() = default;
  // Called at most once for each compiled result, when the network is loaded. Returns std::nullopt
  // if the result can't run.
  virtual std::optional<SubCommands> MakeSubCommands(dla::CompiledResult& result,
                                                     KolvexSession& session) = 0;
};

}  // namespace quiren::platforms::kolvex
