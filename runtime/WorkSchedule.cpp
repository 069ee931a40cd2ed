#include "runtime/WorkSchedule.h"

#include "common/Log.h"

namespace quiren {

// Begins a run of all compiled results of a graph. Those that wait for no other are ready at once.
void WorkSchedule::Start(const WorkGraph& graph) {
  graph_ = &graph;
  pending_.clear();
  ready_.clear();
  // Worker threads add to this list in OnWorkFinished, which mustn't fail for lack of memory.
  ready_.reserve(graph.GetItems().size());
  taken_ = finished_ = 0;
  failed_ = false;
  for (const WorkGraph::WorkItem& item : graph.GetItems()) {
    const size_t index = pending_.size();
    if (item.pending == 0) ready_.push_back(index);
    pending_.push_back(item.pending);
  }
}

int WorkSchedule::TakeReadyItem() {
  std::unique_lock lock(mutex_);
  condition_.wait(
      lock, [this] { return failed_ || taken_ < ready_.size() || finished_ == pending_.size(); });
  if (failed_) return kFailed;
  return taken_ < ready_.size() ? ready_[taken_++] : kDone;
}

// Records that the compiled result with this index has run, and wakes the thread that waits in
// TakeReadyItem: the items that only waited for this one can begin now. After a failure,
// TakeReadyItem returns no further items.
void WorkSchedule::OnWorkFinished(uint16_t index, bool ok) {
  std::lock_guard lock(mutex_);
  ++finished_;
  const auto& successors = graph_->GetItems()[index].successors;
  if (ok) {
    for (uint16_t successor : successors) {
      if (--pending_[successor] == 0) ready_.push_back(successor);
    }
  } else {
    failed_ = true;
    LogError("A work (CompiledResult) index = {} failed in parallel execution.", index);
  }

  // Notify before the mutex is unlocked: afterwards, the waiting thread may destroy this schedule.
  condition_.notify_one();
}

}  // namespace quiren
