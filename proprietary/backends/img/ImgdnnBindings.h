#pragma once

#include <utility>

#include "common/DynamicLibrary.h"
#include "quiren/proprietary/img/Imgdnn.h"

namespace quiren::img {

namespace bindings_internal {

// Many functions of the library report errors through an argument of type Error*. Missing() calls
// SetError() for each of its arguments: an Error* gets the error, any other argument is ignored.
inline void SetError(Error* error) { *error = Error::kUnsupported; }
inline void SetError(const auto&) {}

// Stands in for a function that the library doesn't have, and always fails.
template <class Result, class... Args>
Result Missing(Args... args) {
  (SetError(args), ...);
  if constexpr (std::is_same_v<Result, Error>) {
    return Error::kUnsupported;
  } else {
    return Result();
  }
}

}  // namespace bindings_internal

// The functions of libIMGDNN.so that this backend calls, each as a member of the same name.
// EntryPoints.def describes them. A function that the library doesn't have always fails with
// Error::kUnsupported.
struct ImgdnnBindings {
  // Returns the functions of this machine's library. Loads it at the first call. On a machine
  // without the library, `isLoaded` is false and all functions fail.
  static const ImgdnnBindings& Get();

  // Looks up the functions in `library`, and logs a warning for each one that is missing.
  explicit ImgdnnBindings(const util::DynamicLibrary& library);

  const bool isLoaded;

#define CALLED(result, name, ...) result (*name)(__VA_ARGS__) = bindings_internal::Missing<result>;
#include "quiren/proprietary/img/EntryPoints.def"
};

// Owns an object of the library, and destroys it with one of the library's functions.
class ImgdnnHandle {
 public:
  using Destroy = Error (*)(Handle);

  ImgdnnHandle() = default;
  ImgdnnHandle(Handle handle, Destroy destroy) : handle_(handle), destroy_(destroy) {}
  ImgdnnHandle(ImgdnnHandle&& other) noexcept
      : handle_(std::exchange(other.handle_, 0)), destroy_(other.destroy_) {}
  ImgdnnHandle& operator=(ImgdnnHandle&& other) noexcept {
    std::swap(handle_, other.handle_);
    std::swap(destroy_, other.destroy_);
    return *this;
  }
  ~ImgdnnHandle() {
    if (handle_) destroy_(handle_);
  }

  operator Handle() const { return handle_; }

 private:
  Handle handle_ = 0;
  Destroy destroy_ = nullptr;
};

// Opens the first GPU that the library finds. `device` identifies the GPU, and `handle` is the
// library's context for it. `handle` is 0 if there is no GPU, or if it can't be opened.
struct ImgdnnContext {
  ImgdnnContext();

  Handle device = 0;
  ImgdnnHandle handle;
};

}  // namespace quiren::img
