#include "proprietary/backends/zuna/v1/multicore/Remap.h"

#include <llvm/ADT/STLExtras.h>

#include "common/TuningKeys.h"
#include "proprietary/backends/zuna/v1/multicore/Remappers.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

// Where the code can be cut, and what the pieces need of each other.
struct Schedule {
  Dependencies dependencies;
  std::vector<uint32_t> splitPoints;
};

// Returns std::nullopt for a stored schedule that doesn't belong to this code.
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

}  // namespace

Strategy GetStrategy() {
  if (tuning::kEnableIntervalColoringRemapper.Get()) return Strategy::kIntervalColoring;
  return tuning::kEnableBitmapRemapper.Get() ? Strategy::kBitmap : Strategy::kDefault;
}

// Distributes the commands of a compiled network, which was made for one core, to two cores. On two
// cores, some tensors are in use at the same time that have shared memory so far. These move to
// other places, as `strategy` says. Returns std::nullopt if the network must stay on one core.
std::optional<TwoCoreCode> Remap(std::span<const uint8_t> code, const dla::BindingList& bindings,
                                 const dla::MemoryMap& map, const MultiCoreSchedule* stored,
                                 Strategy strategy) {
  const std::optional<CommandStream> stream = ReadCommandStream(code, bindings, map);
  if (!stream || !CanUseTwoCores(map)) return std::nullopt;

  // Distribute the commands. The compiler may have stored where they can be cut.
  std::optional<Schedule> schedule;
  if (stored) schedule = LoadSchedule(*stored, *stream);
  if (!schedule) schedule = FindSchedule(*stream);

  Partition partition = Split(*stream, schedule->dependencies, schedule->splitPoints);
  if (partition[0].size() == 0 || partition[1].size() == 0) return std::nullopt;

  // Move the tensors. Interval colouring needs to know how many bytes of each tensor are read and
  // written, which only a stored schedule tells.
  dla::MemoryMap newMap = map;
  if (strategy == Strategy::kBitmap) {
    RemapBitmap(*stream, partition, newMap);
  } else if (strategy == Strategy::kIntervalColoring && stored) {
    ci::TensorTransferMap transfers;
    for (const auto& [id, transfer] : stored->tensorTransfers.mTransfers) {
      transfers[id] = {transfer.mBytesRead, transfer.mBytesWritten};
    }
    RemapIntervalColoring(*stream, partition, transfers, newMap);
  } else {
    RemapDefault(*stream, partition, newMap);
  }
  return MakeCode(*stream, partition, bindings, std::move(newMap));
}

}  // namespace quiren::zuna::V1_X::multicore
