#include "proprietary/backends/zuna/v1/multicore/Remap.h"

#include <llvm/ADT/STLExtras.h>

#include "common/TuningKeys.h"
#include "proprietary/backends/zuna/v1/multicore/Remappers.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

// Where the code can be cut into pieces, and which commands read the results of others.
struct Schedule {
  Dependencies dependencies;
  std::vector<uint32_t> splitPoints;
};

// Reads the schedule that the compiler has stored. Returns std::nullopt if it can't belong to the
// commands of `stream`.
std::optional<Schedule> LoadSchedule(const MultiCoreSchedule& stored, const CommandStream& stream) {
  std::optional<Dependencies> dependencies = LoadDependencies(stored, stream);
  const auto exists = [&](uint32_t point) { return point < stream.size(); };
  if (!dependencies || !llvm::all_of(stored.splitPoints, exists)) return std::nullopt;
  return Schedule{std::move(*dependencies), stored.splitPoints};
}

Schedule FindSchedule(const CommandStream& stream) {
  Schedule schedule{FindDependencies(stream), {}};
  schedule.splitPoints = FindSplitPoints(schedule.dependencies, /*cores=*/2);
  return schedule;
}

// Chooses a core for each command.
Partition DistributeCommands(const CommandStream& stream, const MultiCoreSchedule* stored) {
  // The compiler may have stored where the list of commands can be cut.
  std::optional<Schedule> schedule;
  if (stored) schedule = LoadSchedule(*stored, stream);
  if (!schedule) schedule = FindSchedule(stream);
  return Split(stream, schedule->dependencies, schedule->splitPoints);
}

// Returns how many bytes of each tensor the commands read and write.
ci::TensorTransferMap GetTransfers(const MultiCoreSchedule& stored) {
  ci::TensorTransferMap transfers;
  for (const auto& [id, transfer] : stored.tensorTransfers.mTransfers) {
    transfers[id] = {transfer.mBytesRead, transfer.mBytesWritten};
  }
  return transfers;
}

// Moves tensors to other places in `map`, so that no core overwrites what the other one still
// needs. May also add signals to `partition`, by which the cores wait for each other.
void MoveTensors(const CommandStream& stream, const MultiCoreSchedule* stored, Strategy strategy,
                 Partition& partition, dla::MemoryMap& map) {
  if (strategy == Strategy::kBitmap) return RemapBitmap(stream, partition, map);
  // This strategy needs to know how many bytes of each tensor are read and written. The compiler
  // has stored these numbers in `stored`, which is nullptr if the compiled result has none.
  if (strategy == Strategy::kIntervalColoring && stored) {
    InsertRendezvous(stream, partition);
    return RemapIntervalColoring(stream, partition, GetTransfers(*stored), map);
  }
  RemapDefault(stream, partition, map);
}

}  // namespace

Strategy GetStrategy() {
  if (tuning::kEnableIntervalColoringRemapper.Get()) return Strategy::kIntervalColoring;
  return tuning::kEnableBitmapRemapper.Get() ? Strategy::kBitmap : Strategy::kDefault;
}

// Distributes the commands of a network that was compiled for one core to two cores. Returns
// std::nullopt if the network must stay on one core. `stored` is what the compiler has prepared for
// this, or nullptr.
std::optional<TwoCoreCode> Remap(std::span<const uint8_t> code, const dla::BindingList& bindings,
                                 const dla::MemoryMap& map, const MultiCoreSchedule* stored,
                                 Strategy strategy) {
  const std::optional<CommandStream> stream = ReadCommandStream(code, bindings, map);
  if (!stream || !CanUseTwoCores(map)) return std::nullopt;

  Partition partition = DistributeCommands(*stream, stored);
  if (HasIdleCore(partition)) return std::nullopt;

  // On one core, tensors can share memory if they are never in use at the same time. On two cores,
  // some of them can be in use at the same time, and must be moved apart.
  dla::MemoryMap newMap = map;
  MoveTensors(*stream, stored, strategy, partition, newMap);
  return MakeCode(*stream, partition, bindings, std::move(newMap));
}

}  // namespace quiren::zuna::V1_X::multicore
