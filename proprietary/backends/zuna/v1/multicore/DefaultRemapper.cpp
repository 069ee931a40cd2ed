#include <llvm/ADT/STLExtras.h>
#include <llvm/Support/MathExtras.h>

#include <algorithm>
#include <optional>

#include "proprietary/backends/zuna/v1/multicore/Remappers.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

class DefaultRemapper {
 public:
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

  // Of two writers that may run at the same time, the second core's moves. Of a reader and a
  // writer, the writer waits, or what is read moves.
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
  struct Freed {
    size_t buffer;
    uint32_t from;  // the place on the second core from which it can be written
  };

  template <typename F>
  void ForEachWrite(uint32_t core, F f) const {
    for (uint32_t place = 0; place < partition_[core].size(); ++place) {
      for (const uint32_t object : stream_.accesses[partition_[core].commands[place]].writes) {
        if (IsTemporary(map_, object)) f(place, object);
      }
    }
  }

  // The first group of the other core that may write there while this one runs.
  std::optional<uint32_t> FindConflict(uint32_t core, uint32_t place, uint32_t tensor) const {
    const dla::MemoryObject& own = map_.mObjectMap[tensor];
    if (own.bufferIdx >= writes_[1 - core].size()) return std::nullopt;  // it has moved
    const std::vector<Write>& writes = writes_[1 - core][own.bufferIdx];
    auto write = llvm::partition_point(writes, [&](const Write& other) {
      return other.place < progress_.EndedBefore(core, place);
    });
    for (; write != writes.end(); ++write) {
      if (progress_.EndedBefore(1 - core, write->place) > place) break;
      if (write->tensor == tensor) continue;
      if (ShareMemory(own, map_.mObjectMap[write->tensor])) return write->place;
    }
    return std::nullopt;
  }

  void ProtectReads(uint32_t core, uint32_t place) {
    for (;;) {
      uint32_t writer = ~0u, tensor = 0;
      for (const uint32_t read : stream_.accesses[partition_[core].commands[place]].reads) {
        if (!IsTemporary(map_, read)) continue;
        const std::optional<uint32_t> conflict = FindConflict(core, place, read);
        if (!conflict || *conflict >= writer) continue;
        writer = *conflict;
        tensor = read;
      }
      if (writer == ~0u) return;
      if (CanOrder(core, place, writer)) {
        partition_[core].signals.set(place);
        partition_[1 - core].waits.set(writer);
        progress_.Order(core, place, writer);
      } else {
        MoveTo(AddTemporaryBuffer(map_, map_.mObjectMap[tensor].objSize), tensor);
      }
    }
  }

  // Whether one more signal goes to just this group, and no other signal to another wait than
  // before. The order of the stream has to stay, or cores could wait for each other.
  bool CanOrder(uint32_t core, uint32_t before, uint32_t after) const {
    const Core& sender = partition_[core];
    const Core& receiver = partition_[1 - core];
    if (sender.signals.test(before) || receiver.waits.test(after)) return false;
    const int nextWait = receiver.waits.find_next(after);
    const bool keepsOthers = nextWait == -1 || progress_.EndedBefore(1 - core, nextWait) > before;
    return keepsOthers && sender.commands[before] < receiver.commands[after];
  }

  // Tensors that only the second core uses can follow one another in one buffer.
  void MoveWritten(uint32_t tensor) {
    const uint64_t size = map_.mObjectMap[tensor].objSize;
    const auto& [first, second] = uses_[tensor];
    if (first.end > 0) return MoveTo(AddTemporaryBuffer(map_, size), tensor);

    const auto getDistance = [&](const Freed& freed) {
      return llvm::AbsoluteDifference(size, map_.mBufferMap[freed.buffer].targetSize);
    };
    auto best = freed_.end();
    for (auto freed = freed_.begin(); freed != freed_.end(); ++freed) {
      if (freed->from > second.firstWrite) continue;
      if (best == freed_.end() || getDistance(*freed) < getDistance(*best)) best = freed;
    }
    if (best == freed_.end()) best = freed_.insert(best, {AddTemporaryBuffer(map_, size), 0});
    best->from = second.end;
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
  std::vector<Freed> freed_;
};

}  // namespace

void RemapDefault(const CommandStream& stream, Partition& partition, dla::MemoryMap& map) {
  DefaultRemapper(stream, partition, map).Run();
}

}  // namespace quiren::zuna::V1_X::multicore
