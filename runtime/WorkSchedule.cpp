#include "runtime/WorkSchedule.h"

#include "common/Log.h"

namespace quiren {

void WorkSchedule::Start(const WorkGraph& graph) {
  graph_ = &graph;
  pending_.clear();
  ready_.clear();
  // Workers add to this list. With enough memory reserved, that can't fail.
  ready_.reserve(graph.GetWorks().size());
  taken_ = finished_ = 0;
  failed_ = false;
  for (const WorkGraph::Work& work : graph.GetWorks()) {
    if (work.pending == 0) ready_.push_back(pending_.size());
    pending_.push_back(work.pending);
  }
}

int WorkSchedule::TakeReadyWork() {
  std::unique_lock lock(mutex_);
  condition_.wait(
      lock, [this] { return failed_ || taken_ < ready_.size() || finished_ == pending_.size(); });
  if (failed_) return kFailed;
  return taken_ < ready_.size() ? ready_[taken_++] : kDone;
}

void WorkSchedule::OnWorkFinished(uint16_t work, bool ok) {
  std::lock_guard lock(mutex_);
  ++finished_;
  const auto& successors = graph_->GetWorks()[work].successors;
  if (ok) {
    for (uint16_t successor : successors) {
      if (--pending_[successor] == 0) ready_.push_back(successor);
    }
  } else {
    failed_ = true;
    LogError("A work (CompiledResult) index = {} failed in parallel execution.", work);
  }
  // This happens while the mutex is locked, since the waiting thread may destroy this schedule as
  // soon as it is unlocked.
  condition_.notify_one();
}

}  // namespace quiren
