#include <llvm/ADT/STLExtras.h>

#include <set>

#include "common/Arithmetic.h"
#include "compiler/allocator/IntervalColoringAllocator.h"
#include "proprietary/backends/zuna/v1/multicore/Remappers.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

using compiler::AllocationResult;

// Describes in which order groups run and use tensors: a sequence of steps for each core, and an
// order between two steps for each signal.
OrderGraph BuildOrderGraph(const CommandStream& stream, const Partition& partition,
                           const dla::MemoryMap& map) {
  const auto getTensors = [&](const auto& objects) {
    std::vector<uint64_t> tensors;
    for (const uint32_t object : objects) {
      if (IsTemporary(map, object)) tensors.push_back(map.mObjectMap[object].objId);
    }
    return tensors;
  };
  OrderGraph graph;
  std::array<std::vector<OrderGraph::Key>, 2> signals, waits;
  for (uint32_t core = 0; core < 2; ++core) {
    const Core& own = partition[core];
    graph.AddSequence();
    for (uint32_t place = 0; place < own.size(); place += stream.GroupSize(own.commands[place])) {
      const Accesses& accesses = stream.accesses[own.commands[place]];
      OrderGraph::Step& step = graph.AppendInSequence(core);
      step.inputs = getTensors(accesses.reads);
      step.outputs = getTensors(accesses.writes);
      if (own.signals.test(place)) signals[core].push_back(step.key);
      if (own.waits.test(place)) waits[core].push_back(step.key);
    }
  }
  for (uint32_t core = 0; core < 2; ++core) {
    for (const auto& [signal, wait] : llvm::zip(signals[core], waits[1 - core])) {
      graph.Order(signal, wait);
    }
  }
  return graph;
}

class IntervalColoringRemapper {
 public:
  IntervalColoringRemapper(const CommandStream& stream, const Partition& partition,
                           const ci::TensorTransferMap& transfers, dla::MemoryMap& map)
      : transfers_(transfers), map_(map), graph_(BuildOrderGraph(stream, partition, map)) {
    for (const OrderGraph::Sequence& sequence : graph_.sequences()) {
      for (const OrderGraph::Step& step : sequence) {
        unplaced_.insert(step.inputs.begin(), step.inputs.end());
        unplaced_.insert(step.outputs.begin(), step.outputs.end());
      }
    }
  }

  void PlaceInNewBuffers(const CompilerOptions& options) {
    const AllocationResult result =
        Allocate(options, GetTrafficCost(options), /*hints=*/{}, /*emitRegion=*/true);
    const size_t firstBuffer = map_.mBufferMap.size();
    for (const dla::BufferRecord& buffer : result.buffers) {
      map_.AddBuffer(buffer.targetSize, buffer.bufferType, buffer.memoryAffinity,
                     buffer.addrGroupId.mGroupId, dla::kNoHandle);
    }
    for (const auto& [id, entry] : result.objects) {
      MoveTo(firstBuffer + entry.bufferId, id, entry.offsetInBuffer);
    }
  }

  // Fills L1 first, then the map's temporary buffers from the largest to the smallest, and puts the
  // rest into a new buffer.
  void PlaceInOldBuffers() {
    // L1 is twice as fast as other memory. Only the ratio matters.
    CompilerOptions options;
    options.zunaBandwidth = 10240;
    options.l1Bandwidth = 20480;
    if (const std::optional<size_t> l1 = FindLargestL1Buffer(map_)) {
      options.l1Size = GetSize(*l1);
      PlaceIn(*l1, Allocate(options, GetTrafficCost(options), /*hints=*/{}, /*emitRegion=*/false));
    }

    const auto countPages = [](uint64_t size) { return DivideCeil(size, kPageSize); };
    std::vector<size_t> buffers = FindTemporaryBuffers(map_);
    llvm::stable_sort(buffers, [&](size_t a, size_t b) {
      return countPages(GetSize(a)) > countPages(GetSize(b));
    });
    for (const size_t buffer : buffers) {
      if (unplaced_.empty()) return;
      // Let the allocator fill the buffer as if it were L1. It prefers tensors of the buffer's
      // size.
      const uint64_t pages = countPages(GetSize(buffer));
      compiler::MemoryHints hints;
      for (const uint64_t id : unplaced_) {
        if (countPages(map_.GetObject(id).objSize) != pages) continue;
        hints[id].affinity = dla::MemoryAffinity::kL1;
      }
      options.l1Size = pages * kPageSize;
      // The best choice of tensors is the one that fills the buffer most exactly.
      const auto cost = [&](std::span<const compiler::ProposedObject>, uint32_t height) {
        return std::abs(static_cast<double>(height) - static_cast<double>(options.l1Size));
      };
      PlaceIn(buffer, Allocate(options, cost, hints, /*emitRegion=*/false));
    }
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

  // Lets the compiler's allocator find places for all tensors that have none yet.
  AllocationResult Allocate(const CompilerOptions& options, const compiler::CostFunction& cost,
                            const compiler::MemoryHints& hints, bool emitRegion) const {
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
                                                .emitRegion = emitRegion})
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
