#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "proprietary/backends/zuna/v1/multicore/CommandStream.h"
#include "quiren/proprietary/zuna/Sections.h"

namespace quiren::zuna::V1_X::multicore {

// Which commands read what other commands write. The first command of a group stands for the group.
struct Dependencies {
  uint32_t size() const { return static_cast<uint32_t>(producers.size()); }
  void Add(uint32_t producer, uint32_t consumer);
  // Returns whether the command reads the results of several others, or several others read its
  // result.
  bool IsBranchPoint(uint32_t command) const {
    return producers[command].size() > 1 || consumers[command].size() > 1;
  }

  std::vector<std::vector<uint32_t>> producers, consumers;  // by command, ascending
};
Dependencies FindDependencies(const CommandStream& stream);

// Returns where to cut the stream into pieces, in ascending order. The cores then take the pieces
// in turn. The stream is cut in front of each command with which a branch of the network begins.
// For example, if the commands 4 and 7 both read the result of command 3, and no other results,
// this returns 4 and 7. Returns an empty list if one core would get far more commands than another.
std::vector<uint32_t> FindSplitPoints(const Dependencies& dependencies, uint32_t cores);

// Store and load the dependencies as a part of kMultiCoreScheduleSection in the compiled result.
// LoadDependencies returns std::nullopt if the stored dependencies can't belong to `stream`.
void StoreDependencies(const Dependencies& dependencies, MultiCoreSchedule& schedule);
std::optional<Dependencies> LoadDependencies(const MultiCoreSchedule& schedule,
                                             const CommandStream& stream);

}  // namespace quiren::zuna::V1_X::multicore
