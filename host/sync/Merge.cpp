#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <exception>
#include <thread>

namespace {

// Waits until a fence signals, and closes it. A fence is a file descriptor that becomes readable
// when it signals, and then stays readable.
void WaitAndClose(int fence) {
  pollfd request = {fence, POLLIN, 0};
  while (poll(&request, 1, -1) < 0 && (errno == EINTR || errno == EAGAIN)) {
  }
  close(fence);
}

}  // namespace

// Returns a new fence that signals once `first` and `second` have signalled, or -1 if it can't be
// made. The caller still has to close `first` and `second`.
extern "C" __attribute__((visibility("default"))) int sync_merge(const char*, int first,
                                                                 int second) {
  // The thread below waits until the fences `first` and `second` have signalled, and then signals
  // fds[2]. The thread has file descriptors of its own, so the caller may close its fences at any
  // time.
  int fds[] = {fcntl(first, F_DUPFD_CLOEXEC, 0), fcntl(second, F_DUPFD_CLOEXEC, 0),
               eventfd(0, EFD_CLOEXEC)};
  const int merged = fcntl(fds[2], F_DUPFD_CLOEXEC, 0);
  if (fds[0] >= 0 && fds[1] >= 0 && merged >= 0) {
    try {
      std::thread([fds] {
        WaitAndClose(fds[0]);
        WaitAndClose(fds[1]);
        eventfd_write(fds[2], 1);
        close(fds[2]);
      }).detach();
      return merged;
    } catch (const std::exception&) {
    }
  }
  for (const int fd : {fds[0], fds[1], fds[2], merged}) {
    if (fd >= 0) close(fd);
  }
  return -1;
}
