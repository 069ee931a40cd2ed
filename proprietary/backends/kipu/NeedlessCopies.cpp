#include "proprietary/backends/kipu/NeedlessCopies.h"

#include <algorithm>
#include <map>
#include <set>

#include "proprietary/backends/kipu/tiles/TileJobs.h"

namespace quiren::kipu {
namespace {

class CopyRemover {
 public:
  explicit CopyRemover(MemoryController& memory) : memory_(memory) {}

  // Everything it waits for must have been here before.
  bool IsNeeded(TileOp& op) {
    Forward(op.deps);
    switch (op.kind) {
      case TileOp::Kind::kKernel:
        for (auto* tiles :
             {&static_cast<KernelOp&>(op).job->inputs, &static_cast<KernelOp&>(op).job->outputs}) {
          for (TensorTile& tile : *tiles) Forward(tile.buffer);
        }
        break;
      case TileOp::Kind::kPad:
        Forward(static_cast<PadOp&>(op).handle);
        break;
      case TileOp::Kind::kCopy: {
        auto& copy = static_cast<DmaCopyOp&>(op);
        Forward(copy.srcHandle);
        if (!IsNeedless(copy)) break;
        removed_.insert(&copy);
        sources_[copy.dstHandle] = copy.srcHandle;
        return false;
      }
    }
    return true;
  }

 private:
  bool IsNeedless(const DmaCopyOp& copy) {
    if (copy.copyKind != DmaCopyOp::kPreload || copy.srcShape != copy.dstShape ||
        copy.dstShape != copy.dstPitch || copy.srcPitch != copy.dstPitch) {
      return false;
    }
    const uint32_t level = memory_.GetMemoryObject(copy.dstHandle, 0).memoryType;
    return level != MemoryObject::kL1 && level != MemoryObject::kL2;
  }

  void Forward(Id& handle) const {
    const auto source = sources_.find(handle);
    if (source != sources_.end()) handle = source->second;
  }

  void Forward(TileOps& deps) const {
    const auto isRemoved = [this](TileOp* op) { return removed_.count(op) != 0; };
    if (std::none_of(deps.begin(), deps.end(), isRemoved)) return;
    TileOps forwarded;
    const auto add = [&](TileOp* op) {
      if (std::find(forwarded.begin(), forwarded.end(), op) == forwarded.end()) {
        forwarded.push_back(op);
      }
    };
    for (TileOp* op : deps) {
      if (!isRemoved(op)) {
        add(op);
      } else {
        std::for_each(op->deps.begin(), op->deps.end(), add);
      }
    }
    deps = std::move(forwarded);
  }

  MemoryController& memory_;
  std::set<const TileOp*> removed_;  // they wait for none of each other
  std::map<Id, Id> sources_;         // of what they would have filled
};

}  // namespace

std::vector<TileOp*> RemoveNeedlessCopies(const std::vector<std::unique_ptr<TileOp>>& ops,
                                          MemoryController& memory) {
  CopyRemover remover(memory);
  std::vector<TileOp*> needed;
  for (const auto& op : ops) {
    if (remover.IsNeeded(*op)) needed.push_back(op.get());
  }
  return needed;
}

}  // namespace quiren::kipu
