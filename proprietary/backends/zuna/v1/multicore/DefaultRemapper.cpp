#include <llvm/ADT/STLExtras.h>
#include <llvm/Support/MathExtras.h>

#include <algorithm>
#include <optional>

#include "proprietary/backends/zuna/v1/multicore/Remappers.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

// Lets two cores run code in which tensors share memory as if there were only one core. Moves the
// tensors that one core would overwrite while the other one needs them, or adds a signal for which
// the writer waits.
class DefaultRemapper {
 public:
  // Collects which temporary tensors each core writes to each buffer, in the order of its commands.
  DefaultRemapper(const CommandStream& stream, Partition& partition, dla::MemoryMap& map)
      : stream_(stream),
        partition_(partition),
        map_(map),
        uses_(FindUses(stream, partition, map.mObjectMap.size())),
        progress_(partition) {
    for (uint32_t core = 0; core < 2; ++core) {
      writes_[core].resize(map.mBufferMap.size());
      ForEachWrite(core, [&](uint32_t place, uint32_t tensor) {
        writes_[core][map_.mObjectMap[tensor].bufferIdx].push_back({place, tensor});
      });
    }
  }

  // When both cores may write the same memory at the same time, the tensor of the second core
  // moves. When one core may overwrite what the other one reads, the writer waits for a new signal,
  // or the tensor that is read moves.
  void Run() {
    ForEachWrite(1, [&](uint32_t place, uint32_t tensor) {
      if (FindConflict(1, place, tensor)) MoveWritten(tensor);
    });
    for (uint32_t core = 0; core < 2; ++core) {
      for (uint32_t place = 0; place < partition_[core].size(); ++place) {
        ProtectReads(core, place);
      }
    }
  }

 private:
  struct Write {
    uint32_t place, tensor;
  };
  // A buffer that only tensors of the second core use, one after the other.
  struct ReusableBuffer {
    size_t buffer;
    // The position in the second core's code from which on commands may write another tensor here.
    uint32_t freeFrom;
  };

  // Calls visit(place, tensor) each time that the core writes a temporary tensor.
  template <typename Visit>
  void ForEachWrite(uint32_t core, Visit visit) const {
    for (uint32_t place = 0; place < partition_[core].size(); ++place) {
      for (const uint32_t object : stream_.accesses[partition_[core].commands[place]].writes) {
        if (IsTemporary(map_, object)) visit(place, object);
      }
    }
  }

  // Returns the place of the other core's first group that writes other data to the tensor's
  // memory, and that may run at the same time as the group at `place`. A group is one or two
  // commands that run together, and its place is the position in the code of its core.
  std::optional<uint32_t> FindConflict(uint32_t core, uint32_t place, uint32_t tensor) const {
    const dla::MemoryObject& own = map_.mObjectMap[tensor];
    if (own.bufferIdx >= writes_[1 - core].size()) return std::nullopt;  // moved to a new buffer

    const std::vector<Write>& writes = writes_[1 - core][own.bufferIdx];

    // Skip writes that have certainly ended before this group starts, and stop at the first one
    // that certainly starts after this group has ended. Only signals between the cores make that
    // certain.
    auto write = llvm::partition_point(writes, [&](const Write& other) {
      return other.place < progress_.CountEndedBefore(core, place);
    });
    for (; write != writes.end(); ++write) {
      if (progress_.CountEndedBefore(1 - core, write->place) > place) break;
      if (write->tensor == tensor) continue;
      if (ShareMemory(own, map_.mObjectMap[write->tensor])) return write->place;
    }
    return std::nullopt;
  }

  // A tensor that one core reads, while the other one may write other data to its memory.
  struct Overwrite {
    uint32_t writer;  // the place of the group that writes
    uint32_t tensor;
  };
  // Returns which of the tensors that the group at `place` reads would be overwritten first, or
  // std::nullopt if none would.
  std::optional<Overwrite> FindFirstOverwrite(uint32_t core, uint32_t place) const {
    std::optional<Overwrite> first;
    for (const uint32_t tensor : stream_.accesses[partition_[core].commands[place]].reads) {
      if (!IsTemporary(map_, tensor)) continue;
      const std::optional<uint32_t> writer = FindConflict(core, place, tensor);
      if (writer && (!first || *writer < first->writer)) first = Overwrite{*writer, tensor};
    }
    return first;
  }

  // Makes sure that the other core overwrites no tensor while the group at `place` may read it.
  // Lets the writer wait until this group has ended, or moves the tensor to a buffer of its own if
  // that is impossible.
  void ProtectReads(uint32_t core, uint32_t place) {
    while (const std::optional<Overwrite> overwrite = FindFirstOverwrite(core, place)) {
      const auto [writer, tensor] = *overwrite;
      if (CanAddSignal(core, place, writer)) {
        partition_[core].signals.set(place);
        partition_[1 - core].waits.set(writer);
        progress_.AddSignal(core, place, writer);
      } else {
        MoveTo(AddTemporaryBuffer(map_, map_.mObjectMap[tensor].objSize), tensor);
      }
    }
  }

  // Returns whether the group at place `after` of the other core can wait for a new signal from the
  // group at place `before` of this core. As the k-th signal ends the k-th wait, all other signals
  // must still end the same waits. Signals must also keep the order of the stream, or the cores
  // could wait for each other for ever.
  bool CanAddSignal(uint32_t core, uint32_t before, uint32_t after) const {
    const Core& sender = partition_[core];
    const Core& receiver = partition_[1 - core];
    if (sender.signals.test(before) || receiver.waits.test(after)) return false;
    const int nextWait = receiver.waits.find_next(after);
    const bool keepsOthers =
        nextWait == -1 || progress_.CountEndedBefore(1 - core, nextWait) > before;
    return keepsOthers && sender.commands[before] < receiver.commands[after];
  }

  // The second core writes the tensor. Moves it to another buffer. If the first core never uses the
  // tensor, it goes to a buffer that only the second core uses and that is free again: the one of
  // the most similar size. Otherwise, or if there is no such buffer, it gets a new one.
  void MoveWritten(uint32_t tensor) {
    const uint64_t size = map_.mObjectMap[tensor].objSize;
    const auto& [firstCoreUse, secondCoreUse] = uses_[tensor];
    if (firstCoreUse.end > 0) return MoveTo(AddTemporaryBuffer(map_, size), tensor);

    const auto getDistance = [&](const ReusableBuffer& reusable) {
      return llvm::AbsoluteDifference(size, map_.mBufferMap[reusable.buffer].targetSize);
    };

    auto best = reusable_.end();
    for (auto it = reusable_.begin(); it != reusable_.end(); ++it) {
      if (it->freeFrom > secondCoreUse.firstWrite) continue;
      if (best == reusable_.end() || getDistance(*it) < getDistance(*best)) best = it;
    }

    if (best == reusable_.end()) {
      best = reusable_.insert(best, {AddTemporaryBuffer(map_, size), 0});
    }

    // The buffer must be large enough, and is free again after the last use of the tensor.
    best->freeFrom = secondCoreUse.end;
    uint64_t& bufferSize = map_.mBufferMap[best->buffer].targetSize;
    bufferSize = std::max(bufferSize, size);
    MoveTo(best->buffer, tensor);
  }

  void MoveTo(size_t buffer, uint32_t tensor) {
    map_.mObjectMap[tensor].bufferIdx = buffer;
    map_.mObjectMap[tensor].offsetInBuffer = 0;
  }

  const CommandStream& stream_;
  Partition& partition_;
  dla::MemoryMap& map_;
  const std::vector<std::array<ObjectUse, 2>> uses_;
  Progress progress_;
  std::array<std::vector<std::vector<Write>>, 2> writes_;  // by core and buffer
  std::vector<ReusableBuffer> reusable_;
};

}  // namespace

void RemapDefault(const CommandStream& stream, Partition& partition, dla::MemoryMap& map) {
  DefaultRemapper(stream, partition, map).Run();
}

}  // namespace quiren::zuna::V1_X::multicore
