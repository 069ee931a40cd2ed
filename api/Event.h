#pragma once

#include <memory>
#include <span>

#include "common/FileDescriptor.h"
#include "quiren/quiren.h"

namespace quiren {

class FenceEvent;

// Blocks until the fence signals. False when it never will.
bool WaitForFence(int fence);

// A fence that signals when all events have. Events without a fence, and fences that the platform
// can't merge, are waited for here; nothing when no other is left.
util::FileDescriptor JoinFences(std::span<const QuirenEvent* const> events);

// What a caller waits for: a fence, the inference behind it, or both. With neither there is nothing
// to wait for.
class SyncFenceEvent {
 public:
  SyncFenceEvent(util::FileDescriptor fence, std::shared_ptr<FenceEvent> inference)
      : fence_(std::move(fence)), inference_(std::move(inference)) {}

  // Blocks until the fence has signalled and the outputs are written.
  QuirenResultCode Wait() const;

  // The caller's own. Nothing when there is no fence, or no descriptor left.
  util::FileDescriptor DuplicateFence() const { return util::DuplicateDescriptor(fence_.Get()); }

 private:
  util::FileDescriptor fence_;
  std::shared_ptr<FenceEvent> inference_;
};

}  // namespace quiren

struct QuirenEvent : quiren::SyncFenceEvent {
  using SyncFenceEvent::SyncFenceEvent;
};
