#include "runtime/FenceEvent.h"

#include <poll.h>

#include <cerrno>

namespace quiren {

// Blocks until the fence, a file descriptor, signals. Returns kFailed if it signals an error, and
// kNone if waiting isn't possible, normally because `fence` is no open file descriptor.
FenceState AwaitFence(int fence) {
  constexpr int kNoTimeout = -1;
  pollfd request = {.fd = fence, .events = POLLIN, .revents = 0};
  int ready = 0;
  // poll can return early, for instance because of a signal to this process.
  while (fence >= 0 && (ready = poll(&request, /*nfds=*/1, kNoTimeout)) < 0 &&
         (errno == EINTR || errno == EAGAIN)) {
  }
  if (ready <= 0 || request.revents & POLLNVAL) return FenceState::kNone;
  return request.revents & POLLERR ? FenceState::kFailed : FenceState::kSignalled;
}

}  // namespace quiren
