#include "proprietary/backends/zuna/v1/multicore/Dependencies.h"

#include <llvm/ADT/STLExtras.h>
#include <llvm/ADT/Sequence.h>

#include <algorithm>

#include "proprietary/backends/zuna/v1/PatternDetector.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

Dependencies MakeDependencies(uint32_t commands) {
  return {std::vector<std::vector<uint32_t>>(commands),
          std::vector<std::vector<uint32_t>>(commands)};
}

}  // namespace

void Dependencies::Add(uint32_t producer, uint32_t consumer) {
  producers[consumer].push_back(producer);
  consumers[producer].push_back(consumer);
}

// Finds out which commands read tensors that other commands write. When two cores share the
// commands, a command must still run after those whose results it reads. `stream.accesses` has the
// tensors that each command reads and writes, by number.
Dependencies FindDependencies(const CommandStream& stream) {
  std::vector<std::vector<uint32_t>> writers;  // the commands that write a tensor, by tensor
  for (uint32_t i = 0; i < stream.size(); ++i) {
    for (const uint32_t object : stream.accesses[i].writes) {
      if (object >= writers.size()) writers.resize(object + 1);
      writers[object].push_back(i);
    }
  }

  // The producers of a command are those that write what it reads.
  Dependencies dependencies = MakeDependencies(stream.size());
  std::vector<uint32_t> producers;
  for (uint32_t i = 0; i < stream.size(); ++i) {
    producers.clear();
    for (const uint32_t object : stream.accesses[i].reads) {
      if (object < writers.size()) llvm::append_range(producers, writers[object]);
    }
    llvm::sort(producers);
    producers.erase(std::unique(producers.begin(), producers.end()), producers.end());
    for (const uint32_t producer : producers) {
      if (producer != i) dependencies.Add(producer, i);
    }
  }
  return dependencies;
}

// Returns the positions where the list of commands should be cut, so that the cores take the pieces
// in turn. Where a network branches, several commands read the same results. A cut in front of each
// of them lets different cores compute the branches. Returns no positions if one core would get far
// more to do than another.
std::vector<uint32_t> FindSplitPoints(const Dependencies& dependencies, uint32_t cores) {
  const auto& [producers, consumers] = dependencies;
  std::vector<uint32_t> connected;  // all commands that depend on others, or others on them
  for (uint32_t i = 0; i < dependencies.size(); ++i) {
    if (!producers[i].empty() || !consumers[i].empty()) connected.push_back(i);
  }

  // Sort the commands by what they read. Those that read the same results are neighbours then.
  llvm::stable_sort(connected, [&](uint32_t a, uint32_t b) { return producers[a] < producers[b]; });
  const auto readSameResults = [&](size_t i, size_t j) {
    return producers[connected[i]] == producers[connected[j]];
  };

  // Cut in front of each command that reads the same as one of its neighbours.
  std::vector<uint32_t> points;
  for (size_t i = 0; i < connected.size(); ++i) {
    const bool isLikePrevious = i > 0 && readSameResults(i - 1, i);
    const bool isLikeNext = i + 1 < connected.size() && readSameResults(i, i + 1);
    if (isLikePrevious || isLikeNext) points.push_back(connected[i]);
  }
  llvm::sort(points);

  // Cuts are no use if they give one core far more to do than another.
  if (!FindBalanceMethod(points, dependencies.size(), cores)) points.clear();
  return points;
}

// Writes into `schedule` which commands read the results of which others. It is stored with the
// compiled network, so that the runtime can split the commands when it loads the network.
void StoreDependencies(const Dependencies& dependencies, MultiCoreSchedule& schedule) {
  for (const std::vector<uint32_t>& consumers : dependencies.consumers) {
    // A row has a byte for each command, which is 1 when that command reads this one's result.
    std::string& row = schedule.dependencyRows.emplace_back(dependencies.size(), '\0');
    for (const uint32_t consumer : consumers) row[consumer] = 1;
  }
}

// Reads the dependencies that StoreDependencies has written into a compiled network: a row of bytes
// for each command. Returns std::nullopt if they can't belong to these commands.
std::optional<Dependencies> LoadDependencies(const MultiCoreSchedule& schedule,
                                             const CommandStream& stream) {
  const uint32_t commands = stream.size();
  if (schedule.dependencyRows.size() != commands) return std::nullopt;
  Dependencies dependencies = MakeDependencies(commands);

  // Row `i` has a byte for each command, which isn't 0 if the command reads the result of command
  // `i`.
  for (uint32_t i = 0; i < commands; ++i) {
    const std::string& row = schedule.dependencyRows[i];
    if (row.size() != commands) return std::nullopt;
    for (size_t consumer = row.find_first_not_of('\0'); consumer != row.npos;
         consumer = row.find_first_not_of('\0', consumer + 1)) {
      // The first command of a group stands for the group.
      if (!stream.StartsGroup(i)) return std::nullopt;
      dependencies.Add(i, static_cast<uint32_t>(consumer));
    }
  }
  return dependencies;
}

}  // namespace quiren::zuna::V1_X::multicore
