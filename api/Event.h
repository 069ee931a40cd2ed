#pragma once

#include <memory>
#include <span>

#include "common/FileDescriptor.h"
#include "quiren/quiren.h"

namespace quiren {

class FenceEvent;

// A fence is a file descriptor of the platform that signals once, when some work is done.

// Blocks until the fence signals. Returns false if it never will, because it has failed or because
// the descriptor isn't open.
bool WaitForFence(int fence);

// Returns a fence that signals when the fences of all `events` have signalled. Waits at once for
// events without a fence, and for fences that the platform can't merge into one. Returns an empty
// descriptor if there is nothing left to wait for.
util::FileDescriptor JoinFences(std::span<const QuirenEvent* const> events);

// An event, that is something that a caller can wait for: a fence, an inference that is still
// running, or both. An event with neither of them has happened already.
class SyncFenceEvent {
 public:
  SyncFenceEvent(util::FileDescriptor fence, std::shared_ptr<FenceEvent> inference)
      : fence_(std::move(fence)), inference_(std::move(inference)) {}

  // Blocks until the fence has signalled and the inference has written its outputs. Returns the
  // result of the inference, or QUIREN_NO_ERROR if the event belongs to none.
  QuirenResultCode Wait() const;

  // Returns a duplicate of the fence, for the caller to keep. It is empty if there is no fence, or
  // if the process can't open any more descriptors.
  util::FileDescriptor DuplicateFence() const { return util::DuplicateDescriptor(fence_.Get()); }

 private:
  util::FileDescriptor fence_;
  std::shared_ptr<FenceEvent> inference_;
};

}  // namespace quiren

struct QuirenEvent : quiren::SyncFenceEvent {
  using SyncFenceEvent::SyncFenceEvent;
};
