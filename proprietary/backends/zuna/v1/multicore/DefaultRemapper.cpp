#include <llvm/ADT/STLExtras.h>
#include <llvm/Support/MathExtras.h>

#include <algorithm>
#include <optional>

#include "proprietary/backends/zuna/v1/multicore/Remappers.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

// In code for one core, tensors that are never in use at the same time can share memory. If two
// cores run this code, one core could overwrite a tensor that the other one still needs. This class
// moves such a tensor, or lets the core that would overwrite it wait for a signal.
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
    // A position in the code of the second core. From there on, the second core's commands may
    // write another tensor to this buffer.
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

  // The group at `place` of `core` uses `tensor`. Meanwhile, the other core may write another
  // tensor to the same memory. Returns the place of the first group of the other core that may do
  // so, or std::nullopt if there is none. A group is one command, or two that run together. Its
  // place is its position in the code of its core.
  std::optional<uint32_t> FindConflict(uint32_t core, uint32_t place, uint32_t tensor) const {
    const dla::MemoryObject& own = map_.mObjectMap[tensor];
    if (own.bufferIdx >= writes_[1 - core].size()) return std::nullopt;  // moved to a new buffer

    const std::vector<Write>& writes = writes_[1 - core][own.bufferIdx];

    // Skip the writes of the other core that have certainly ended when the group at `place` starts.
    auto write = llvm::partition_point(writes, [&](const Write& other) {
      return other.place < progress_.CountEndedBefore(core, place);
    });
    for (; write != writes.end(); ++write) {
      // Stop at the first write that certainly starts after the group at `place` has ended. All
      // later writes of the other core do so, too.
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
  // The other core may overwrite tensors while the group at `place` of `core` still reads them.
  // Returns the first group of the other core that may do so, with the tensor that it overwrites.
  // Returns std::nullopt if there is no such group.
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

  // Returns whether `core` can send a new signal from its group at place `before`, for which the
  // other core waits at place `after`. Signals have no numbers: the first signal of a core ends the
  // first wait of the other one, the second signal the second wait, and so on. So if the new signal
  // is the third one of `core`, the new wait must be the third one of the other core. The sender
  // must also come before the receiver in `stream_`, or the cores could wait for each other for
  // ever.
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
