#include "proprietary/backends/zuna/v1/multicore/SplitCode.h"

#include <llvm/ADT/STLExtras.h>

#include "common/Log.h"
#include "proprietary/backends/zuna/v1/multicore/Remappers.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

// Removes the buffers that have no tensors any more.
void RemoveEmptyBuffers(dla::MemoryMap& map) {
  constexpr size_t kEmpty = ~size_t{0};
  std::vector<size_t> positions(map.mBufferMap.size(), kEmpty);  // in the new list of buffers
  for (const dla::MemoryObject& object : map.mObjectMap) positions[object.bufferIdx] = 0;
  size_t count = 0;
  for (size_t i = 0; i < positions.size(); ++i) {
    if (positions[i] == kEmpty) continue;
    map.mBufferMap[count] = map.mBufferMap[i];
    positions[i] = count++;
  }
  map.mBufferMap.resize(count);
  for (dla::MemoryObject& object : map.mObjectMap) object.bufferIdx = positions[object.bufferIdx];
}

}  // namespace

MultiCoreSchedule BuildMultiCoreSchedule(const CoreCode& code, const dla::MemoryMap& map,
                                         const ci::TensorTransferMap& transfers, uint32_t cores) {
  MultiCoreSchedule schedule;
  for (const auto& [id, transfer] : transfers) {
    schedule.tensorTransfers.mTransfers[id] = {transfer.read, transfer.written};
  }
  if (const std::optional<CommandStream> stream =
          ReadCommandStream(code.GetBytes(), code.bindings, map)) {
    const Dependencies dependencies = FindDependencies(*stream);
    StoreDependencies(dependencies, schedule);
    schedule.splitPoints = FindSplitPoints(dependencies, cores);
  }
  return schedule;
}

std::optional<TwoCoreCode> SplitCode(const CoreCode& code, const dla::MemoryMap& map,
                                     const ci::TensorTransferMap& transfers,
                                     const CompilerOptions& options) {
  if (!CanUseTwoCores(map)) return std::nullopt;
  const std::optional<CommandStream> stream =
      ReadCommandStream(code.GetBytes(), code.bindings, map);
  if (!stream) return std::nullopt;
  const Dependencies dependencies = FindDependencies(*stream);
  Partition partition = Split(*stream, dependencies, FindSplitPoints(dependencies, /*cores=*/2));
  if (partition[0].size() == 0 || partition[1].size() == 0) {
    LogError("Code splitting failed");
    return std::nullopt;
  }
  dla::MemoryMap newMap = map;
  RemapIntervalColoring(*stream, partition, transfers, options, newMap);
  RemoveEmptyBuffers(newMap);
  return MakeCode(*stream, partition, code.bindings, std::move(newMap));
}

}  // namespace quiren::zuna::V1_X::multicore
