#include "api/Event.h"

#include <poll.h>

#include <cerrno>

#include "api/InterfaceFrame.h"
#include "api/PlatformLibrary.h"
#include "runtime/FenceEvent.h"

namespace quiren {
namespace {

// Returns a fence that signals when both of these have signalled, or an empty descriptor if the
// platform can't merge them.
util::FileDescriptor MergeFences(const util::FileDescriptor& first,
                                 const util::FileDescriptor& second) {
  static PlatformLibrary library("libsync.so");
  static const auto merge = library.Find<int(const char*, int, int)>("sync_merge");
  util::FileDescriptor merged(merge ? merge("Merged Fd", first.Get(), second.Get()) : -1);
  if (IsDebugging(kDebugExecution)) {
    LogInfo("fd1:{}, fd2:{}, merged fd:{}", first.Get(), second.Get(), merged.Get());
  }
  return merged;
}

}  // namespace

bool WaitForFence(int fence) {
  const FenceState state = AwaitFence(fence);
  if (IsDebugging(kDebugExecution)) LogInfo("sync_wait status: {}", static_cast<int>(state));
  return state == FenceState::kSignalled;
}

// Returns one fence for all `events`, that is, a file descriptor that signals when the last of
// their fences has signalled. An inference that depends on the events waits for this fence. If
// there is nothing left to wait for, returns an empty descriptor.
util::FileDescriptor JoinFences(std::span<const QuirenEvent* const> events) {
  util::FileDescriptor joined;  // for the events so far; empty if none of them is still to come
  for (const QuirenEvent* event : events) {
    util::FileDescriptor fence = event->DuplicateFence();
    if (!fence) {
      // There is no fence, for instance because the event's inference couldn't run in the
      // background, or because the process can't open another descriptor. Wait here instead.
      event->Wait();
    } else if (!joined) {
      joined = std::move(fence);
    } else if (util::FileDescriptor merged = MergeFences(joined, fence)) {
      joined = std::move(merged);
    } else {
      // The platform can't merge the two fences, so wait for both here.
      WaitForFence(joined.Get());
      WaitForFence(fence.Get());
      joined = {};
    }
  }
  return joined;
}

QuirenResultCode SyncFenceEvent::Wait() const {
  WaitForFence(fence_.Get());
  const uint32_t status = inference_ ? inference_->Wait() : 0;
  return status == 0 ? QUIREN_NO_ERROR : StatusToResultCode(status);
}

}  // namespace quiren
