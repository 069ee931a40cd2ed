// The objects of the KIPU's runtime library, which callers know by handles. As in OpenCL, an object
// counts its holders, and is deleted when the last one releases it. Only the platform and the
// device always exist.
#pragma once

#include <atomic>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>

#include "common/HostMemory.h"
#include "host/platform/StandInLog.h"
#include "quiren/proprietary/kipu/Runtime.h"

namespace quiren::host::kipu {

inline constexpr char kRuntime[] = "kipu_runtime";

// Status codes of OpenCL that Runtime.h doesn't list.
inline constexpr quiren::kipu::StatusCode kOutOfMemory{-6}, kInvalidHandle{-38};

// An object that counts its holders. The caller that creates it is the first one.
class Counted {
 public:
  virtual ~Counted() = default;
  void Retain() { ++holders_; }
  void Release() {
    if (--holders_ == 0) delete this;
  }

 private:
  std::atomic<uint32_t> holders_ = 1;
};

template <class T>
struct ReleaseCounted {
  void operator()(T* object) const { object->Release(); }
};
// A pointer that counts as one of its object's holders, and releases the object in the end. `Hold`
// makes such a pointer.
template <class T>
using Held = std::unique_ptr<T, ReleaseCounted<T>>;
template <class T>
Held<T> Hold(T* object) {
  if (object) object->Retain();
  return Held<T>(object);
}

template <class T>
quiren::kipu::Status Retain(T* object) {
  if (object) object->Retain();
  return object ? quiren::kipu::kSuccess : kInvalidHandle;
}
template <class T>
quiren::kipu::Status Release(T* object) {
  if (object) object->Release();
  return object ? quiren::kipu::kSuccess : kInvalidHandle;
}

// Answers a caller's question about an object: write(value) writes the answer to `value`, which has
// room for `size` bytes. `value` can be nullptr if the caller only wants to know the size of the
// answer, which `sizeOut` gets.
template <class F>
quiren::kipu::Status AnswerBy(F&& write, size_t answerSize, size_t size, void* value,
                              size_t* sizeOut) {
  if (sizeOut) *sizeOut = answerSize;
  if (!value) return quiren::kipu::kSuccess;
  if (size < answerSize) return quiren::kipu::kInvalidValue;
  write(value);
  return quiren::kipu::kSuccess;
}
inline quiren::kipu::Status Answer(const void* answer, size_t answerSize, size_t size, void* value,
                                   size_t* sizeOut) {
  return AnswerBy([&](void* to) { std::memcpy(to, answer, answerSize); }, answerSize, size, value,
                  sizeOut);
}
template <class T>
quiren::kipu::Status Answer(const T& answer, size_t size, void* value, size_t* sizeOut) {
  return Answer(&answer, sizeof answer, size, value, sizeOut);
}
inline quiren::kipu::Status Answer(const std::string& text, size_t size, void* value,
                                   size_t* sizeOut) {
  return Answer(text.c_str(), text.size() + 1, size, value, sizeOut);
}

// Runs the body of an exported function that creates an object, and returns the object. `body` can
// set a status, which the caller gets. If it fails without one, the status is kOutOfMemory.
template <class T, class F>
T* Make(quiren::kipu::Status* status, F&& body) {
  quiren::kipu::Status result = quiren::kipu::kSuccess;
  T* const made = Guard<T*>(kRuntime, nullptr, [&] { return body(result); });
  if (!made && result == quiren::kipu::kSuccess) result = kOutOfMemory;
  if (status) *status = result;
  return made;
}

}  // namespace quiren::host::kipu

namespace quiren::kipu {

struct ClContext : host::kipu::Counted {};
struct ClQueue : host::kipu::Counted {};
struct ClEvent : host::kipu::Counted {};  // always done, since no call returns before its work is
struct ClBatchGroup : host::kipu::Counted {};

struct ClBuffer : host::kipu::Counted {
  // Returns the buffer's memory, which the first call allocates. Returns nullptr if there isn't
  // enough.
  uint8_t* GetMemory();
  // Returns the root of this buffer, and at which byte of the root this buffer begins. If a command
  // uses this buffer, the root becomes an argument or a constant of the pattern. A buffer without a
  // `parent` is its own root, and so is a buffer with the flag kNamedBuffer. Any other buffer has
  // the same root as its `parent`.
  std::pair<ClBuffer*, uint64_t> GetRoot();
  bool IsConstant() const { return !parent && flags == kConstantBuffer; }

  uint64_t flags = 0;
  uint32_t size = 0;
  std::string name;
  host::kipu::Held<ClBuffer> parent;  // the buffer that this one is a part of, or nullptr
  uint32_t offset = 0;                // of this buffer in `parent`

 private:
  std::mutex mutex_;
  HostMemory memory_;
};

// The functions that the library exports.
#pragma GCC visibility push(default)
#define CALLED(result, name, ...) extern "C" result name(__VA_ARGS__);
#include "quiren/proprietary/kipu/RuntimeEntryPoints.def"
#pragma GCC visibility pop

}  // namespace quiren::kipu
