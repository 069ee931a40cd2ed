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

Dependencies FindDependencies(const CommandStream& stream) {
  std::vector<std::vector<uint32_t>> writers;  // the commands that write a tensor, by tensor
  for (uint32_t i = 0; i < stream.size(); ++i) {
    for (const uint32_t object : stream.accesses[i].writes) {
      if (object >= writers.size()) writers.resize(object + 1);
      writers[object].push_back(i);
    }
  }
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

std::vector<uint32_t> FindSplitPoints(const Dependencies& dependencies, uint32_t cores) {
  const auto& [producers, consumers] = dependencies;
  std::vector<uint32_t> connected;  // all commands that depend on others, or others on them
  for (uint32_t i = 0; i < dependencies.size(); ++i) {
    if (!producers[i].empty() || !consumers[i].empty()) connected.push_back(i);
  }
  // Commands that read the same results are neighbours after this.
  llvm::stable_sort(connected, [&](uint32_t a, uint32_t b) { return producers[a] < producers[b]; });
  std::vector<uint32_t> points;
  for (size_t i = 0; i < connected.size(); ++i) {
    const auto readsSameResults = [&](size_t other) {  // 0 - 1 wraps around, and is out of range
      return other < connected.size() && producers[connected[other]] == producers[connected[i]];
    };
    if (readsSameResults(i - 1) || readsSameResults(i + 1)) points.push_back(connected[i]);
  }
  llvm::sort(points);
  if (!FindBalanceMethod(points, dependencies.size(), cores)) points.clear();
  return points;
}

void StoreDependencies(const Dependencies& dependencies, MultiCoreSchedule& schedule) {
  for (const std::vector<uint32_t>& consumers : dependencies.consumers) {
    // A row has a byte for each command, which is 1 when that command reads this one's result.
    std::string& row = schedule.dependencyRows.emplace_back(dependencies.size(), '\0');
    for (const uint32_t consumer : consumers) row[consumer] = 1;
  }
}

std::optional<Dependencies> LoadDependencies(const MultiCoreSchedule& schedule,
                                             const CommandStream& stream) {
  const uint32_t commands = stream.size();
  if (schedule.dependencyRows.size() != commands) return std::nullopt;
  Dependencies dependencies = MakeDependencies(commands);
  for (uint32_t i = 0; i < commands; ++i) {
    const std::string& row = schedule.dependencyRows[i];
    if (row.size() != commands) return std::nullopt;
    for (size_t consumer = row.find_first_not_of('\0'); consumer != row.npos;
         consumer = row.find_first_not_of('\0', consumer + 1)) {
      if (!stream.StartsGroup(i)) return std::nullopt;
      dependencies.Add(i, static_cast<uint32_t>(consumer));
    }
  }
  return dependencies;
}

}  // namespace quiren::zuna::V1_X::multicore
