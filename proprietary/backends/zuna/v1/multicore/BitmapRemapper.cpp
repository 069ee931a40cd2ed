#include <llvm/ADT/STLExtras.h>
#include <llvm/Support/MathExtras.h>

#include <algorithm>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "common/SlotBitmap.h"
#include "proprietary/backends/zuna/v1/multicore/Remappers.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

// The half of L1, the fast memory on the chip, in which a core places tensors. It is divided into
// slots, which are taken or free as a whole.
class L1Half {
 public:
  L1Half(uint64_t l1Size, uint32_t core)
      : slots_(static_cast<uint32_t>(std::min<uint64_t>(l1Size, ~0u) / 2 / kSlotSize)),
        begin_(uint64_t{core} * slots_.size() * kSlotSize) {}

  // Takes memory for the tensor, and returns where it begins in L1. Returns std::nullopt if no
  // free stretch is long enough.
  std::optional<uint64_t> Take(const dla::MemoryObject& tensor) {
    const uint32_t slot = slots_.FindBestRun(CountSlots(tensor));
    if (slot == SlotBitmap::kNone) return std::nullopt;
    return begin_ + uint64_t{slot} * kSlotSize;
  }

  // Takes back the memory of a tensor that lies in this half of L1.
  void Free(const dla::MemoryObject& tensor) {
    slots_.ToggleRange((tensor.offsetInBuffer - begin_) / kSlotSize, CountSlots(tensor));
  }

 private:
  static constexpr uint32_t kSlotSize = 512;  // bytes

  static uint32_t CountSlots(const dla::MemoryObject& tensor) {
    return static_cast<uint32_t>(
        std::min<uint64_t>(DivideCeil(tensor.objSize, kSlotSize), SlotBitmap::kNone));
  }

  SlotBitmap slots_;
  const uint64_t begin_;  // in L1
};

class BitmapRemapper {
 public:
  BitmapRemapper(const CommandStream& stream, const Partition& partition, dla::MemoryMap& map)
      : stream_(stream),
        partition_(partition),
        map_(map),
        uses_(FindUses(stream, partition, map.mObjectMap.size())),
        l1Buffer_(FindLargestL1Buffer(map)),
        firstNewBuffer_(map.mBufferMap.size()),
        isPlaced_(map.mObjectMap.size()) {
    FindReleases();
    for (const size_t buffer : FindTemporaryBuffers(map)) unused_.push_back({buffer, {0, 0}});
  }

  void Run() {
    for (uint32_t core = 0; core < 2; ++core) PlaceWritten(core);
  }

 private:
  // For each core, the first place in its code at which it may overwrite the memory of a tensor.
  // The place is ObjectUse::kNever if no signal tells the core that the other core has finished
  // with the tensor.
  using Release = std::array<uint32_t, 2>;
  struct Buffer {
    uint64_t index;
    Release release;  // of the last tensor that lay in the buffer
  };

  // Finds out for each tensor when a core may overwrite it. The other core must have finished with
  // the tensor. The first signal that it sends after its last use of the tensor makes this certain.
  void FindReleases() {
    releases_.resize(uses_.size());
    for (uint32_t core = 0; core < 2; ++core) {
      const Core& other = partition_[1 - core];
      // nextWait[i] is the place at which `core` waits for the first signal that the other core
      // sends at place `i` or later. For example, if the other core sends signals at places 2 and
      // 5, and `core` waits for them at places 4 and 9, then nextWait is 4 for places 0 to 2, and 9
      // for places 3 to 5.
      std::vector<uint32_t> nextWait(other.size() + 1, ObjectUse::kNever);
      int wait = partition_[core].waits.find_last();
      for (uint32_t place = other.size(); place-- > 0;) {
        nextWait[place] = nextWait[place + 1];
        if (!other.signals.test(place)) continue;
        nextWait[place] = wait;
        wait = partition_[core].waits.find_prev(wait);
      }

      // `core` can overwrite a tensor after its own last use of it. If the other core uses the
      // tensor as well, `core` must also have waited for a signal that this use has ended.
      for (size_t object = 0; object < uses_.size(); ++object) {
        const uint32_t otherEnd = uses_[object][1 - core].end;
        releases_[object][core] =
            std::max(uses_[object][core].end, otherEnd == 0 ? 0 : nextWait[otherEnd - 1]);
      }
    }
  }

  // Moves each temporary tensor that the core writes to a new place in memory. If both cores write
  // a tensor, only the call for the first core moves it. Each core has one half of L1, the fast
  // memory on the chip, for tensors that the other core doesn't write. All other tensors, and those
  // that don't fit into this half, get buffers in ordinary memory.
  void PlaceWritten(uint32_t core) {
    L1Half l1(l1Buffer_ ? map_.mBufferMap[*l1Buffer_].targetSize : 0, core);
    std::vector<Buffer> freed;  // buffers in ordinary memory whose tensors are no longer in use

    // Go through the commands in order. `place` is the position of a command in the core's code.
    const uint32_t size = partition_[core].size();
    std::vector<std::vector<uint32_t>> released(size);  // the tensors that become unused, by place
    for (uint32_t place = 0; place < size; ++place) {
      // Take back the memory of tensors that no core uses any more.
      for (const uint32_t tensor : released[place]) {
        const dla::MemoryObject& object = map_.mObjectMap[tensor];
        if (object.bufferIdx == l1Buffer_) {
          l1.Free(object);
        } else {
          freed.push_back({object.bufferIdx, releases_[tensor]});
        }
      }

      // Find memory for the tensors that this command writes, and remember when it is free again.
      for (const uint32_t tensor : stream_.accesses[partition_[core].commands[place]].writes) {
        if (!IsTemporary(map_, tensor) || isPlaced_[tensor]) continue;
        isPlaced_[tensor] = true;
        Place(tensor, core, l1, freed);
        const uint32_t release = releases_[tensor][core];
        if (release < size) released[release].push_back(tensor);
      }
    }
  }

  // Finds a new place for a tensor that `core` writes. The tensor goes to this core's half of L1 if
  // there is enough room, and if the other core doesn't write it, too. Otherwise, it goes to a
  // buffer in ordinary memory.
  void Place(uint32_t tensor, uint32_t core, L1Half& l1, std::vector<Buffer>& freed) {
    dla::MemoryObject& object = map_.mObjectMap[tensor];
    const bool hasOneWriter = uses_[tensor][1 - core].firstWrite == ObjectUse::kNever;
    const std::optional<uint64_t> offset = hasOneWriter ? l1.Take(object) : std::nullopt;
    object.bufferIdx = offset ? *l1Buffer_ : TakeBuffer(tensor, freed);
    object.offsetInBuffer = offset.value_or(0);
  }

  // Returns a buffer for the tensor: if possible, one that the memory map had from the start. Such
  // a buffer has its memory already and can't grow, while new buffers can.
  size_t TakeBuffer(uint32_t tensor, std::vector<Buffer>& freed) {
    const uint64_t size = map_.mObjectMap[tensor].objSize;
    std::optional<size_t> buffer = TakeBestFit(freed, tensor, /*isNew=*/false);
    if (!buffer) buffer = TakeBestFit(unused_, tensor, /*isNew=*/false);
    if (!buffer) buffer = TakeBestFit(freed, tensor, /*isNew=*/true);
    if (!buffer) buffer = AddTemporaryBuffer(map_, size);
    uint64_t& bufferSize = map_.mBufferMap[*buffer].targetSize;
    bufferSize = std::max(bufferSize, size);
    return *buffer;
  }

  // Takes the buffer of the most similar size out of `buffers`. Returns std::nullopt if the tensor
  // can use none of them. If `isNew`, this only looks at buffers that the remapper has added to the
  // memory map, and otherwise only at older ones, which can't grow.
  std::optional<size_t> TakeBestFit(std::vector<Buffer>& buffers, uint32_t tensor, bool isNew) {
    const uint64_t size = map_.mObjectMap[tensor].objSize;
    const auto getDistance = [&](const Buffer& buffer) {
      return llvm::AbsoluteDifference(size, map_.mBufferMap[buffer.index].targetSize);
    };
    auto best = buffers.end();
    for (auto buffer = buffers.begin(); buffer != buffers.end(); ++buffer) {
      if (isNew != (buffer->index >= firstNewBuffer_)) continue;
      if (!isNew && map_.mBufferMap[buffer->index].targetSize < size) continue;

      // Both cores may write the tensor. The buffer must be free for each of them.
      const auto& [firstCoreUse, secondCoreUse] = uses_[tensor];
      if (buffer->release[0] > firstCoreUse.firstWrite) continue;
      if (buffer->release[1] > secondCoreUse.firstWrite) continue;

      if (best == buffers.end() || getDistance(*buffer) < getDistance(*best)) best = buffer;
    }

    if (best == buffers.end()) return std::nullopt;
    const size_t index = best->index;
    buffers.erase(best);
    return index;
  }

  const CommandStream& stream_;
  const Partition& partition_;
  dla::MemoryMap& map_;
  const std::vector<std::array<ObjectUse, 2>> uses_;
  const std::optional<size_t> l1Buffer_;
  const size_t firstNewBuffer_;
  std::vector<bool> isPlaced_;     // by object
  std::vector<Release> releases_;  // by object
  std::vector<Buffer> unused_;     // buffers of the original map that no tensor has moved to
};

}  // namespace

void RemapBitmap(const CommandStream& stream, const Partition& partition, dla::MemoryMap& map) {
  LogInfo("Enable Experimental Feature BitmapRemapper.");
  BitmapRemapper(stream, partition, map).Run();
}

}  // namespace quiren::zuna::V1_X::multicore
