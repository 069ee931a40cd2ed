#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <utility>

namespace quiren::util {

// Owns a file descriptor and closes it when it is destroyed. May be empty; Get() is then negative.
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
  // Returns the descriptor and becomes empty. From now on, the caller has to close the descriptor.
  int Release() { return std::exchange(fd_, -1); }

 private:
  int fd_ = -1;
};

// Returns a duplicate of `fd`, or an empty FileDescriptor if `fd` isn't open or the process can't
// open any more. The duplicate is never descriptor 0, since callers take 0 to mean that there is
// none.
inline FileDescriptor DuplicateDescriptor(int fd) {
  constexpr int kLowest = 1;
  return FileDescriptor(fd < 0 ? -1 : fcntl(fd, F_DUPFD_CLOEXEC, kLowest));
}

}  // namespace quiren::util
