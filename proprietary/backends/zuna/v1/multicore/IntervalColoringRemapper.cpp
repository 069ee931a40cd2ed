#include <llvm/ADT/STLExtras.h>

#include <set>

#include "common/Arithmetic.h"
#include "compiler/allocator/IntervalColoringAllocator.h"
#include "proprietary/backends/zuna/v1/multicore/Remappers.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

using compiler::AllocationResult;

// Returns the ids of those tensors that lie in temporary buffers. Only these get new places.
// `objects` has the indexes of all tensors to look at.
template <typename Indexes>
std::vector<uint64_t> GetTemporaryTensors(const dla::MemoryMap& map, const Indexes& objects) {
  std::vector<uint64_t> ids;
  for (const uint32_t object : objects) {
    if (IsTemporary(map, object)) ids.push_back(map.mObjectMap[object].objId);
  }
  return ids;
}

// Returns a graph that tells the compiler's allocator when tensors are in use, so that it can let
// some of them share memory. The graph has a sequence of commands for each core. Where a command
// waits for a signal of the other core, the graph says that it runs after the command that sends
// the signal.
OrderGraph BuildOrderGraph(const CommandStream& stream, const Partition& partition,
                           const dla::MemoryMap& map) {
  OrderGraph graph;
  // The commands of each core that send a signal, and those that wait for one.
  std::array<std::vector<OrderGraph::Key>, 2> signals, waits;
  for (uint32_t core = 0; core < 2; ++core) {
    const Core& own = partition[core];
    graph.AddSequence();
    for (uint32_t place = 0; place < own.size(); place += stream.GroupSize(own.commands[place])) {
      const Accesses& accesses = stream.accesses[own.commands[place]];
      OrderGraph::Command& scheduled = graph.AppendInSequence(core);
      scheduled.inputs = GetTemporaryTensors(map, accesses.reads);
      scheduled.outputs = GetTemporaryTensors(map, accesses.writes);
      if (own.signals.test(place)) signals[core].push_back(scheduled.key);
      if (own.waits.test(place)) waits[core].push_back(scheduled.key);
    }
  }

  // The first signal of a core ends the first wait of the other one, and so on.
  for (uint32_t core = 0; core < 2; ++core) {
    for (const auto& [signal, wait] : llvm::zip(signals[core], waits[1 - core])) {
      graph.Order(signal, wait);
    }
  }
  return graph;
}

// Places the temporary tensors of a network anew, for two cores that run at the same time. The
// compiler's allocator chooses the places.
class IntervalColoringRemapper {
 public:
  // Collects the temporary tensors that the commands use. All of them need a new place.
  IntervalColoringRemapper(const CommandStream& stream, const Partition& partition,
                           const ci::TensorTransferMap& transfers, dla::MemoryMap& map)
      : transfers_(transfers), map_(map), graph_(BuildOrderGraph(stream, partition, map)) {
    for (const OrderGraph::Sequence& sequence : graph_.sequences()) {
      for (const OrderGraph::Command& command : sequence) {
        unplaced_.insert(command.inputs.begin(), command.inputs.end());
        unplaced_.insert(command.outputs.begin(), command.outputs.end());
      }
    }
  }

  // Puts all tensors that have no new place yet into new buffers, and adds these to the memory map.
  // The allocator chooses which tensors go to L1, the fast memory on the chip.
  void PlaceInNewBuffers(const CompilerOptions& options) {
    const AllocationResult result =
        Allocate(options, GetTrafficCost(options), /*hints=*/{}, /*placeRestInDram=*/true);

    // The allocator numbers its buffers from 0. In the memory map, they come behind those that are
    // there already.
    const size_t firstBuffer = map_.mBufferMap.size();
    for (const dla::BufferRecord& buffer : result.buffers) {
      map_.AddBuffer(buffer.targetSize, buffer.bufferType, buffer.memoryAffinity,
                     buffer.addrGroupId.mGroupId, dla::kNoHandle);
    }

    for (const auto& [id, entry] : result.objects) {
      MoveTo(firstBuffer + entry.bufferId, id, entry.offsetInBuffer);
    }
  }

  // Places the tensors in buffers that the memory map has already: fills L1 first, then the
  // temporary buffers from the largest to the smallest, and puts the rest into a new buffer.
  void PlaceInOldBuffers() {
    // Assume that L1 is twice as fast as other memory. Only the ratio matters.
    CompilerOptions options;
    options.zunaBandwidth = 10240;
    options.l1Bandwidth = 20480;
    if (const std::optional<size_t> l1 = FindLargestL1Buffer(map_)) {
      options.l1Size = GetSize(*l1);
      PlaceIn(*l1,
              Allocate(options, GetTrafficCost(options), /*hints=*/{}, /*placeRestInDram=*/false));
    }

    // Go on with the buffers in ordinary memory, the largest one first.
    const auto countPages = [](uint64_t size) { return DivideCeil(size, kPageSize); };
    std::vector<size_t> buffers = FindTemporaryBuffers(map_);
    llvm::stable_sort(buffers, [&](size_t a, size_t b) {
      return countPages(GetSize(a)) > countPages(GetSize(b));
    });
    for (const size_t buffer : buffers) {
      if (unplaced_.empty()) return;
      // Let the allocator fill the buffer as if it were L1. The hints are for tensors that take as
      // many pages as the buffer has: they should lie there.
      const uint64_t pages = countPages(GetSize(buffer));
      compiler::MemoryHints hints;
      for (const uint64_t id : unplaced_) {
        if (countPages(map_.GetObject(id).objSize) != pages) continue;
        hints[id].affinity = dla::MemoryAffinity::kL1;
      }

      options.l1Size = pages * kPageSize;
      // Only an exhaustive search would use the hints and the height of a layout. With these
      // options, the allocator searches fast: `height` is always 1, so all tensors cost the same.
      const auto cost = [&](std::span<const compiler::ProposedObject>, uint32_t height) {
        return std::abs(static_cast<double>(height) - static_cast<double>(options.l1Size));
      };
      PlaceIn(buffer, Allocate(options, cost, hints, /*placeRestInDram=*/false));
    }

    // Without L1, the allocator puts the rest into ordinary memory.
    options.l1Size = 0;
    if (!unplaced_.empty()) PlaceInNewBuffers(options);
  }

 private:
  static constexpr uint64_t kPageSize = 4096;

  uint64_t GetSize(size_t buffer) const { return map_.mBufferMap[buffer].targetSize; }

  compiler::CostFunction GetTrafficCost(const CompilerOptions& options) const {
    return [&](std::span<const compiler::ProposedObject> proposed, uint32_t weight) {
      return ci::GetMemoryCost(transfers_, options, proposed, weight);
    };
  }

  // Lets the compiler's allocator find places for the tensors that have none yet. `hints` say where
  // some of them should go. Unless `placeRestInDram`, it only places tensors in L1, and leaves out
  // the rest.
  AllocationResult Allocate(const CompilerOptions& options, const compiler::CostFunction& cost,
                            const compiler::MemoryHints& hints, bool placeRestInDram) const {
    dla::ObjectDeclTable tensors;
    for (const uint64_t id : unplaced_) {
      const dla::MemoryObject& object = map_.GetObject(id);
      tensors.Insert(id, {.size = object.objSize, .dims = object.objGraphDimensions});
    }

    return compiler::IntervalColoringAllocator({.options = options,
                                                .objects = tensors,
                                                .schedule = graph_,
                                                .hints = &hints,
                                                .cost = cost,
                                                .placeRestInDram = placeRestInDram})
        .Allocate();
  }

  // Moves tensors into the buffer. The allocator got its size rounded up to whole pages, so some
  // tensors may reach beyond its end. These stay unplaced, for another buffer.
  void PlaceIn(size_t buffer, const AllocationResult& result) {
    for (const auto& [id, entry] : result.objects) {
      if (entry.offsetInBuffer + entry.objSize > GetSize(buffer)) continue;
      MoveTo(buffer, id, entry.offsetInBuffer);
    }
  }

  void MoveTo(size_t buffer, uint64_t id, uint64_t offset) {
    dla::MemoryObject& object = map_.GetObject(id);
    object.bufferIdx = buffer;
    object.offsetInBuffer = offset;
    unplaced_.erase(id);
  }

  const ci::TensorTransferMap& transfers_;
  dla::MemoryMap& map_;
  const OrderGraph graph_;
  std::set<uint64_t> unplaced_;  // ids of the tensors that have no new place yet
};

}  // namespace

void RemapIntervalColoring(const CommandStream& stream, Partition& partition,
                           const ci::TensorTransferMap& transfers, dla::MemoryMap& map) {
  InsertRendezvous(stream, partition);
  IntervalColoringRemapper(stream, partition, transfers, map).PlaceInOldBuffers();
}

void RemapIntervalColoring(const CommandStream& stream, Partition& partition,
                           const ci::TensorTransferMap& transfers, const CompilerOptions& options,
                           dla::MemoryMap& map) {
  InsertRendezvous(stream, partition);
  IntervalColoringRemapper(stream, partition, transfers, map).PlaceInNewBuffers(options);
}

}  // namespace quiren::zuna::V1_X::multicore
