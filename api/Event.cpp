#include "api/Event.h"

#include <poll.h>

#include <cerrno>

#include "api/InterfaceFrame.h"
#include "api/PlatformLibrary.h"
#include "runtime/FenceEvent.h"

namespace quiren {
namespace {

// Returns a fence that signals when both have, or an empty descriptor if the platform can't merge
// them.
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

util::FileDescriptor JoinFences(std::span<const QuirenEvent* const> events) {
  util::FileDescriptor joined;
  for (const QuirenEvent* event : events) {
    util::FileDescriptor fence = event->DuplicateFence();
    if (!fence) {
      event->Wait();
    } else if (!joined) {
      joined = std::move(fence);
    } else if (util::FileDescriptor merged = MergeFences(joined, fence)) {
      joined = std::move(merged);
    } else {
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
