#pragma once

#include <utility>

#include "common/DynamicLibrary.h"
#include "quiren/proprietary/img/Imgdnn.h"

namespace quiren::img {

namespace bindings_internal {

inline void SetError(Error* error) { *error = Error::kUnsupported; }
inline void SetError(const auto&) {}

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

// The entry points of libIMGDNN.so, each under its own name. One that the library doesn't have
// answers with an error, like a call that has failed.
struct ImgdnnBindings {
  // Those of this machine. Loads the library at the first call, whether there is one or not.
  static const ImgdnnBindings& Get();

  // Logs what the library, if it is one, is missing.
  explicit ImgdnnBindings(const util::DynamicLibrary& library);

  const bool isLoaded;

#define CALLED(result, name, ...) result (*name)(__VA_ARGS__) = bindings_internal::Missing<result>;
#include "quiren/proprietary/img/EntryPoints.def"
};

// Something of the library's, which goes back to it in the end.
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

// The GPU, opened. Its handle is 0 when that has failed.
struct ImgdnnContext {
  ImgdnnContext();

  Handle device = 0;
  ImgdnnHandle handle;
};

}  // namespace quiren::img
