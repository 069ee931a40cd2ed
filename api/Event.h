#pragma once

#include <memory>
#include <span>

#include "common/FileDescriptor.h"
#include "quiren/quiren.h"

namespace quiren {

class FenceEvent;

// A fence is a file descriptor of the platform that signals once, when some work is done.

// Blocks until the fence signals. Returns false if it never will, because it has failed or because
// the descriptor is no fence.
bool WaitForFence(int fence);

// Returns a fence that signals when all `events` have. Events without a fence, and fences that the
// platform can't merge, are waited for before this function returns. If no other fence is left, the
// returned descriptor is empty.
util::FileDescriptor JoinFences(std::span<const QuirenEvent* const> events);

// What a QuirenEvent stands for: a fence, an inference that is still running, or both. An event
// with neither of them has happened already.
class SyncFenceEvent {
 public:
  SyncFenceEvent(util::FileDescriptor fence, std::shared_ptr<FenceEvent> inference)
      : fence_(std::move(fence)), inference_(std::move(inference)) {}

  // Blocks until the fence has signalled and the inference has written its outputs. Returns the
  // result of the inference.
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
