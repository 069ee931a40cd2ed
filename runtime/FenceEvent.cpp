#include "runtime/FenceEvent.h"

#include <poll.h>

#include <cerrno>

namespace quiren {

FenceState AwaitFence(int fence) {
  pollfd request = {fence, POLLIN, 0};
  int ready = 0;
  while (fence >= 0 && (ready = poll(&request, 1, -1)) < 0 && (errno == EINTR || errno == EAGAIN)) {
  }
  if (ready <= 0 || request.revents & POLLNVAL) return FenceState::kNone;
  return request.revents & POLLERR ? FenceState::kFailed : FenceState::kSignalled;
}

}  // namespace quiren
