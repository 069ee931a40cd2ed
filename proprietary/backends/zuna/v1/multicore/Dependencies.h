#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "proprietary/backends/zuna/v1/multicore/CommandStream.h"
#include "quiren/proprietary/zuna/Sections.h"

namespace quiren::zuna::V1_X::multicore {

// Which commands read what others write. A group takes part as its first command.
struct Dependencies {
  uint32_t size() const { return static_cast<uint32_t>(producers.size()); }
  void Add(uint32_t producer, uint32_t consumer);
  // More than one command before or behind it.
  bool IsBranchPoint(uint32_t command) const {
    return producers[command].size() > 1 || consumers[command].size() > 1;
  }

  std::vector<std::vector<uint32_t>> producers, consumers;  // by command, ascending
};
Dependencies FindDependencies(const CommandStream& stream);

// Where the stream can be cut so that the cores, which take the pieces in turns, have about as much
// to do: in front of commands that read the same as another. Ascending, empty when there is no such
// way.
std::vector<uint32_t> FindSplitPoints(const Dependencies& dependencies, uint32_t cores);

// The two as rows and split points of section 2001, and back. Nothing for rows that can't be those
// of the stream.
void StoreDependencies(const Dependencies& dependencies, MultiCoreSchedule& schedule);
std::optional<Dependencies> LoadDependencies(const MultiCoreSchedule& schedule,
                                             const CommandStream& stream);

}  // namespace quiren::zuna::V1_X::multicore
