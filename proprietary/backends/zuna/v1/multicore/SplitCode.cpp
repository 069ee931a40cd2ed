#include "proprietary/backends/zuna/v1/multicore/SplitCode.h"

#include <llvm/ADT/STLExtras.h>

#include "common/Log.h"
#include "proprietary/backends/zuna/v1/multicore/Remappers.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

// Removes the buffers in which no tensor lies any more, and gives the others new numbers.
void RemoveEmptyBuffers(dla::MemoryMap& map) {
  std::vector<bool> isUsed(map.mBufferMap.size());
  for (const dla::MemoryObject& object : map.mObjectMap) isUsed[object.bufferIdx] = true;

  // Move the buffers that are in use to the front of the list.
  std::vector<size_t> newNumbers(map.mBufferMap.size());  // by old number
  size_t count = 0;
  for (size_t i = 0; i < newNumbers.size(); ++i) {
    if (!isUsed[i]) continue;
    map.mBufferMap[count] = map.mBufferMap[i];
    newNumbers[i] = count++;
  }

  map.mBufferMap.resize(count);
  for (dla::MemoryObject& object : map.mObjectMap) object.bufferIdx = newNumbers[object.bufferIdx];
}

}  // namespace

// Returns what the runtime needs to distribute the commands to two cores when it loads a network:
// how they depend on each other, where their list can be cut, and how much of each tensor they read
// and write.
MultiCoreSchedule BuildMultiCoreSchedule(const CoreCode& code, const dla::MemoryMap& map,
                                         const ci::TensorTransferMap& transfers, uint32_t cores) {
  MultiCoreSchedule schedule;
  for (const auto& [id, transfer] : transfers) {
    schedule.tensorTransfers.mTransfers[id] = {transfer.read, transfer.written};
  }

  const std::optional<CommandStream> stream =
      ReadCommandStream(code.GetBytes(), code.bindings, map);
  if (!stream) return schedule;  // without dependencies, the runtime tries to find them

  const Dependencies dependencies = FindDependencies(*stream);
  StoreDependencies(dependencies, schedule);
  schedule.splitPoints = FindSplitPoints(dependencies, cores);
  return schedule;
}

// Distributes the commands of a network to two cores, and places all temporary tensors anew.
// Returns std::nullopt if the network must stay on one core.
std::optional<TwoCoreCode> SplitCode(const CoreCode& code, const dla::MemoryMap& map,
                                     const ci::TensorTransferMap& transfers,
                                     const CompilerOptions& options) {
  if (!CanUseTwoCores(map)) return std::nullopt;
  const std::optional<CommandStream> stream =
      ReadCommandStream(code.GetBytes(), code.bindings, map);
  if (!stream) return std::nullopt;

  const Dependencies dependencies = FindDependencies(*stream);
  Partition partition = Split(*stream, dependencies, FindSplitPoints(dependencies, /*cores=*/2));
  if (HasIdleCore(partition)) {
    LogError("Code splitting failed");
    return std::nullopt;
  }

  // Let cores that seldom wait for each other do so more often. Each wait proves that commands of
  // the other core have ended, so that more tensors can share memory.
  InsertRendezvous(*stream, partition);

  // Place the temporary tensors so that no core overwrites what the other one still needs.
  dla::MemoryMap newMap = map;
  RemapIntervalColoring(*stream, partition, transfers, options, newMap);
  RemoveEmptyBuffers(newMap);
  return MakeCode(*stream, partition, code.bindings, std::move(newMap));
}

}  // namespace quiren::zuna::V1_X::multicore
