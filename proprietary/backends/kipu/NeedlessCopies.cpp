#include "proprietary/backends/kipu/NeedlessCopies.h"

#include <algorithm>
#include <map>
#include <set>

#include "proprietary/backends/kipu/tiles/TileJobs.h"

namespace quiren::kipu {
namespace {

// Removes needless copies from a list of tile operations, which are copies, fills and kernels.
class CopyRemover {
 public:
  explicit CopyRemover(MemoryController& memory) : memory_(memory) {}

  // Lets `op` read the original tensors instead of removed copies. Returns false if `op` is a
  // needless copy itself. Call this for each tile operation of the list, in order.
  bool ProcessOp(TileOp& op) {
    ReplaceRemoved(op.deps);
    switch (op.kind) {
      case TileOp::Kind::kKernel:
        for (auto* tiles :
             {&static_cast<KernelOp&>(op).job->inputs, &static_cast<KernelOp&>(op).job->outputs}) {
          for (TensorTile& tile : *tiles) ReplaceTarget(tile.buffer);
        }
        break;
      case TileOp::Kind::kPad:
        ReplaceTarget(static_cast<PadOp&>(op).handle);
        break;
      case TileOp::Kind::kCopy: {
        auto& copy = static_cast<DmaCopyOp&>(op);
        ReplaceTarget(copy.srcHandle);
        if (!IsNeedless(copy)) break;
        // Remember the copy and its source, for the tile operations that follow.
        removed_.insert(&copy);
        sources_[copy.dstHandle] = copy.srcHandle;
        return false;
      }
    }
    return true;
  }

 private:
  // Returns whether the copy is a needless preload. A preload copies a whole tensor, normally to
  // memory on the chip, L1 or L2. It is needless if its target lies in DRAM instead, and has the
  // same layout as its source.
  bool IsNeedless(const DmaCopyOp& copy) {
    if (copy.copyKind != DmaCopyOp::kPreload || copy.srcShape != copy.dstShape ||
        copy.dstShape != copy.dstPitch || copy.srcPitch != copy.dstPitch) {
      return false;
    }
    const uint32_t level = memory_.GetMemoryObject(copy.dstHandle, 0).memoryType;
    return level != MemoryObject::kL1 && level != MemoryObject::kL2;
  }

  // If the buffer `handle` is the target of a removed copy, replaces it by the source of the copy.
  void ReplaceTarget(Id& handle) const {
    const auto source = sources_.find(handle);
    if (source != sources_.end()) handle = source->second;
  }

  // Replaces each removed copy in `deps` by the tile operations that it would have waited for.
  void ReplaceRemoved(TileOps& deps) const {
    const auto isRemoved = [this](TileOp* op) { return removed_.count(op) != 0; };
    if (std::none_of(deps.begin(), deps.end(), isRemoved)) return;
    TileOps newDeps;
    const auto add = [&](TileOp* op) {
      if (std::find(newDeps.begin(), newDeps.end(), op) == newDeps.end()) {
        newDeps.push_back(op);
      }
    };
    for (TileOp* op : deps) {
      if (!isRemoved(op)) {
        add(op);
      } else {
        std::for_each(op->deps.begin(), op->deps.end(), add);
      }
    }
    deps = std::move(newDeps);
  }

  MemoryController& memory_;
  std::set<const TileOp*> removed_;  // removed copies; their `deps` contain no other removed copy
  std::map<Id, Id> sources_;         // the source of each removed copy, by its target
};

}  // namespace

std::vector<TileOp*> RemoveNeedlessCopies(const std::vector<std::unique_ptr<TileOp>>& ops,
                                          MemoryController& memory) {
  CopyRemover remover(memory);
  std::vector<TileOp*> needed;
  for (const auto& op : ops) {
    if (remover.ProcessOp(*op)) needed.push_back(op.get());
  }
  return needed;
}

}  // namespace quiren::kipu
