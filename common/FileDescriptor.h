#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <utility>

namespace quiren::util {

// Owns a file descriptor, or nothing.
class FileDescriptor {
 public:
  FileDescriptor() = default;
  explicit FileDescriptor(int fd) : fd_(fd) {}
  FileDescriptor(FileDescriptor&& other) noexcept : fd_(other.Release()) {}
  FileDescriptor& operator=(FileDescriptor&& other) noexcept {
    std::swap(fd_, other.fd_);
    return *this;
  }
  ~FileDescriptor() {
    if (fd_ >= 0) close(fd_);
  }

  explicit operator bool() const { return fd_ >= 0; }
  int Get() const { return fd_; }
  int Release() { return std::exchange(fd_, -1); }

 private:
  int fd_ = -1;
};

// Nothing when there is nothing to duplicate, or no descriptor left. Never descriptor 0, which
// callers take for none.
inline FileDescriptor DuplicateDescriptor(int fd) {
  return FileDescriptor(fd < 0 ? -1 : fcntl(fd, F_DUPFD_CLOEXEC, 1));
}

}  // namespace quiren::util
