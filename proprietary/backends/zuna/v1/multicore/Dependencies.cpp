#include "proprietary/backends/zuna/v1/multicore/Dependencies.h"

#include <llvm/ADT/STLExtras.h>
#include <llvm/ADT/Sequence.h>

#include <map>
#include <set>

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

// Returns for each tensor the commands that write it. If two commands run together, only the first
// one is listed: its element of `stream.accesses` has the tensors of both.
static std::vector<std::vector<uint32_t>> FindWriters(const CommandStream& stream) {
  std::vector<std::vector<uint32_t>> writers(stream.tensorCount);
  for (uint32_t i = 0; i < stream.size(); ++i) {
    for (const uint32_t tensor : stream.accesses[i].writes) writers[tensor].push_back(i);
  }
  return writers;
}

// Finds out which commands read tensors that other commands write. The order of the commands
// doesn't matter here.
Dependencies FindDependencies(const CommandStream& stream) {
  const std::vector<std::vector<uint32_t>> writersOfTensor = FindWriters(stream);
  Dependencies dependencies = MakeDependencies(stream.size());
  for (uint32_t reader = 0; reader < stream.size(); ++reader) {
    std::set<uint32_t> writers;  // of all tensors that the command reads
    for (const uint32_t tensor : stream.accesses[reader].reads) {
      writers.insert(writersOfTensor[tensor].begin(), writersOfTensor[tensor].end());
    }
    writers.erase(reader);  // a command doesn't depend on itself
    for (const uint32_t writer : writers) dependencies.Add(writer, reader);
  }
  return dependencies;
}

// Returns the commands with which branches of the network begin. For example, if the commands 4 and
// 7 both read the result of command 3, and no other results, a branch begins with each of them.
static std::vector<uint32_t> FindBranches(const Dependencies& dependencies) {
  // Collect the commands that read the results of the same producers. The commands at the start of
  // the network have no producers, and are collected as well.
  using Commands = std::vector<uint32_t>;
  std::map<Commands, Commands> readersOf;  // by their producers
  for (uint32_t i = 0; i < dependencies.size(); ++i) {
    const Commands& producers = dependencies.producers[i];
    const bool isIsolated = producers.empty() && dependencies.consumers[i].empty();
    if (!isIsolated) readersOf[producers].push_back(i);
  }

  // If several commands have the same producers, each of these commands is the start of a branch.
  Commands branches;
  for (const auto& [producers, readers] : readersOf) {
    if (readers.size() > 1) llvm::append_range(branches, readers);
  }
  llvm::sort(branches);
  return branches;
}

// Returns where the list of commands should be cut, so that the cores take the pieces in turn. A
// cut in front of each branch of the network lets different cores compute the branches.
std::vector<uint32_t> FindSplitPoints(const Dependencies& dependencies, uint32_t cores) {
  std::vector<uint32_t> cuts = FindBranches(dependencies);
  // Return no cuts if one core would get far more commands than another. The function Split then
  // only keeps commands together that form a chain: each one reads the result of the one before.
  if (!FindBalanceMethod(cuts, dependencies.size(), cores)) cuts.clear();
  return cuts;
}

// Writes into `schedule` which commands read the results of which others. It is stored with the
// compiled network, so that the runtime can split the commands when it loads the network.
void StoreDependencies(const Dependencies& dependencies, MultiCoreSchedule& schedule) {
  for (const std::vector<uint32_t>& consumers : dependencies.consumers) {
    // Each row belongs to one command. It has a 1 at the position of each command that reads the
    // result of this command, and a 0 at all other positions.
    std::string& row = schedule.dependencyRows.emplace_back(dependencies.size(), '\0');
    for (const uint32_t consumer : consumers) row[consumer] = 1;
  }
}

// Returns whether the stored dependencies can belong to `stream`. They can't if there are more or
// fewer commands, for example. In these dependencies, `rows[i][j]` isn't 0 if command `j` reads the
// result of command `i`.
static bool CanBelongTo(const CommandStream& stream, const std::vector<std::string>& rows) {
  if (rows.size() != stream.size()) return false;
  for (uint32_t i = 0; i < stream.size(); ++i) {
    if (rows[i].size() != stream.size()) return false;
    // If two commands run together, the row of the first one has the readers of both. The row of
    // the second one must only have zeros.
    const bool hasReaders = rows[i].find_first_not_of('\0') != std::string::npos;
    if (hasReaders && !stream.StartsGroup(i)) return false;
  }
  return true;
}

// Reads the dependencies that StoreDependencies has written. Returns std::nullopt if they can't be
// those of `stream`.
std::optional<Dependencies> LoadDependencies(const MultiCoreSchedule& schedule,
                                             const CommandStream& stream) {
  const std::vector<std::string>& rows = schedule.dependencyRows;
  if (!CanBelongTo(stream, rows)) return std::nullopt;

  const uint32_t commands = stream.size();
  Dependencies dependencies = MakeDependencies(commands);
  for (uint32_t producer = 0; producer < commands; ++producer) {
    // A byte of the row isn't 0 if the command at this position reads the result of `producer`.
    const std::string& row = rows[producer];
    for (uint32_t reader = 0; reader < commands; ++reader) {
      if (row[reader] != 0) dependencies.Add(producer, reader);
    }
  }
  return dependencies;
}

}  // namespace quiren::zuna::V1_X::multicore
