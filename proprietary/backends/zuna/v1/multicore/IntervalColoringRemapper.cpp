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

// The commands of a core that send a signal to the other core, and those that wait for one.
struct Signals {
  std::vector<OrderGraph::Key> senders, receivers;
};
// Adds the commands of a core to the graph, in the order in which they run, with the temporary
// tensors that they use. Returns which of them send signals to the other core, and which wait for
// its signals.
Signals AddCommands(OrderGraph& graph, const CommandStream& stream, const Core& core,
                    const dla::MemoryMap& map) {
  Signals signals;
  const uint32_t sequence = graph.AddSequence();  // for the commands of this core
  for (uint32_t i = 0; i < core.size(); ++i) {
    // Of two commands that run together, only the first one is added. It stands for both, and only
    // it can send a signal or wait for one.
    if (!stream.StartsGroup(core.commands[i])) continue;

    const Accesses& accesses = stream.GetGroupAccesses(core.commands[i]);
    OrderGraph::Command& command = graph.AppendInSequence(sequence);
    command.inputs = GetTemporaryTensors(map, accesses.reads);
    command.outputs = GetTemporaryTensors(map, accesses.writes);
    if (core.signals.test(i)) signals.senders.push_back(command.key);
    if (core.waits.test(i)) signals.receivers.push_back(command.key);
  }
  return signals;
}

// Returns the order in which the commands of both cores run. It tells the compiler's allocator
// which tensors are never in use at the same time, and so can share memory.
OrderGraph BuildOrderGraph(const CommandStream& stream, const Partition& partition,
                           const dla::MemoryMap& map) {
  OrderGraph graph;
  const Signals first = AddCommands(graph, stream, partition[0], map);
  const Signals second = AddCommands(graph, stream, partition[1], map);

  // The first signal of a core ends the first wait of the other one, and so on.
  const auto order = [&](const auto& senders, const auto& receivers) {
    for (const auto& [sender, receiver] : llvm::zip(senders, receivers)) {
      graph.Order(sender, receiver);
    }
  };
  order(first.senders, second.receivers);
  order(second.senders, first.receivers);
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
    if (const std::optional<size_t> l1 = FindLargestL1Buffer(map_)) FillL1(*l1);

    std::vector<size_t> buffers = FindTemporaryBuffers(map_);
    llvm::stable_sort(buffers, [&](size_t a, size_t b) {
      return CountPages(GetSize(a)) > CountPages(GetSize(b));
    });
    for (const size_t buffer : buffers) {
      if (!unplaced_.empty()) FillOrdinaryBuffer(buffer);
    }

    // Without L1, the allocator puts the rest into ordinary memory.
    if (!unplaced_.empty()) PlaceInNewBuffers(MakeOptions(/*l1Size=*/0));
  }

 private:
  static constexpr uint64_t kPageSize = 4096;

  static uint64_t CountPages(uint64_t size) { return DivideCeil(size, kPageSize); }

  // Returns options that tell the allocator how large L1 is, in bytes.
  static CompilerOptions MakeOptions(uint64_t l1Size) {
    CompilerOptions options;
    options.l1Size = l1Size;
    // Assume that L1 is twice as fast as other memory. Only the ratio matters.
    options.zunaBandwidth = 10240;
    options.l1Bandwidth = 20480;
    return options;
  }

  // Places tensors in L1. Which ones depends on how much data of each tensor is read and written.
  void FillL1(size_t buffer) {
    const CompilerOptions options = MakeOptions(GetSize(buffer));
    PlaceIn(buffer,
            Allocate(options, GetTrafficCost(options), /*hints=*/{}, /*placeRestInDram=*/false));
  }

  // Moves tensors to a buffer in ordinary memory. The allocator chooses which tensors, and where in
  // the buffer they go. For that, it is told that this buffer is L1.
  void FillOrdinaryBuffer(size_t buffer) {
    const uint64_t pages = CountPages(GetSize(buffer));
    const CompilerOptions options = MakeOptions(pages * kPageSize);

    // Suggest this buffer for each tensor that takes exactly as many pages as the buffer has. The
    // buffer lies in ordinary memory, but the allocator treats it as L1. So the hint must say
    // `kL1`.
    compiler::MemoryHints hints;
    for (const uint64_t id : unplaced_) {
      if (CountPages(map_.GetObject(id).objSize) != pages) continue;
      hints[id].affinity = dla::MemoryAffinity::kL1;
    }

    // `options` have optimisation level 2, at which the allocator uses its fast search. This search
    // ignores `hints`. It calls `cost` for one tensor at a time, always with a `height` of 1, so
    // all tensors cost the same. Only at level 3 would `height` vary: it could then be the number
    // of bytes that the tensors take in the buffer.
    const auto cost = [&](std::span<const compiler::ProposedObject>, uint32_t height) {
      return std::abs(static_cast<double>(height) - static_cast<double>(options.l1Size));
    };
    PlaceIn(buffer, Allocate(options, cost, hints, /*placeRestInDram=*/false));
  }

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

  // Moves tensors to the places in the buffer that the allocator has chosen. A buffer in ordinary
  // memory can be smaller than the allocator assumes, because FillOrdinaryBuffer rounds its size up
  // to whole pages. Tensors that would reach beyond the buffer's end stay in `unplaced_`, and go to
  // another buffer later.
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

void RemapIntervalColoring(const CommandStream& stream, const Partition& partition,
                           const ci::TensorTransferMap& transfers, dla::MemoryMap& map) {
  IntervalColoringRemapper(stream, partition, transfers, map).PlaceInOldBuffers();
}

void RemapIntervalColoring(const CommandStream& stream, const Partition& partition,
                           const ci::TensorTransferMap& transfers, const CompilerOptions& options,
                           dla::MemoryMap& map) {
  IntervalColoringRemapper(stream, partition, transfers, map).PlaceInNewBuffers(options);
}

}  // namespace quiren::zuna::V1_X::multicore
