#include "proprietary/platforms/devices/kolvex/KolvexSession.h"

#include <limits>

#include "common/Log.h"

namespace quiren::kolvex {

// Opens the library of Kolvex's kernel driver, and looks up its functions. Each function that
// Quiren calls has a member of the same name, which gets the function's address.
KolvexLibrary::KolvexLibrary() {
  // A DynamicLibrary leaves the library in memory when it is destroyed, so the functions can still
  // be called then.
  const util::DynamicLibrary library("libvelnorakolvex_v2.vyk.so");
  if (!library) {
    isComplete = false;
    return;
  }
  const auto lookUp = [&]<class Function>(Function& function, const char* name) {
    function = reinterpret_cast<Function>(library.GetRequiredSymbol(name));
    isComplete &= function != nullptr;
  };

  // EntryPoints.def lists the functions. The line of a CALLED function becomes, for example:
  //   lookUp(kolvexCmd_run, "kolvexCmd_run");
#define CALLED(result, name, ...) lookUp(name, #name);
  // UNUSED functions are never called. They are only looked up so that the log tells if this
  // version of the library lacks them.
#define UNUSED(name) library.GetRequiredSymbol(#name);
#include "quiren/proprietary/kolvex/EntryPoints.def"
}

}  // namespace quiren::kolvex

namespace quiren::platforms::kolvex {

using quiren::kolvex::MemoryType;

std::shared_ptr<KolvexSession> KolvexSession::Open() {
  const std::shared_ptr<KolvexSession> session(new KolvexSession);
  if (!session->library_.isComplete) return nullptr;
  session->handle_ = session->library_.kolvexSession_createInstance();
  if (session->handle_ != 0) return session;
  LogError("KolvexEngine::createInstance() failed");
  return nullptr;
}

KolvexSession::~KolvexSession() {
  if (handle_ != 0 && library_.kolvexSession_deleteInstance(handle_) != 0) {
    LogError("KolvexEngine::deleteInstance() failed");
  }
}

// Wraps `memory`, which the driver has just allocated, so that `free` returns it to the driver when
// nobody uses it any more. Returns nullptr and logs an error if `memory` is nullptr. `allocateName`
// and `freeName` are the names of the driver's functions in the log.
template <class Free>
DriverMemory KolvexSession::TakeOwnership(void* memory, const char* allocateName,
                                          const char* freeName, Free free) {
  if (!memory) {
    LogError("KolvexEngine::{}() failed", allocateName);
    return nullptr;
  }
  // The session must stay open as long as it has memory, so the pointer keeps it alive.
  return DriverMemory(static_cast<uint8_t*>(memory),
                      [session = shared_from_this(), freeName, free](void* owned) {
                        if (free(session->handle_, owned) == 0) return;
                        LogError("KolvexEngine::{}() failed", freeName);
                      });
}

DriverMemory KolvexSession::AllocateData(uint64_t size, uint32_t alignment, bool isCacheable) {
  using quiren::kolvex::MemoryFlag;
  uint64_t flags = MemoryFlag::kAlwaysSet;
  if (isCacheable) flags |= MemoryFlag::kCacheable;
  void* memory =
      size > std::numeric_limits<uint32_t>::max()
          ? nullptr
          : library_.kolvexSession_memAlloc(handle_, size, alignment, MemoryType::kPlain, flags);
  return TakeOwnership(memory, "MemAlloc", "MemFree", library_.kolvexSession_memFree);
}

DriverMemory KolvexSession::AllocateCommandBuffer(uint64_t size) {
  constexpr uint32_t kAlignment = 256;
  void* memory = size > std::numeric_limits<uint32_t>::max()
                     ? nullptr
                     : library_.kolvexSession_cmdBufAlloc(handle_, size, kAlignment);
  return TakeOwnership(memory, "CmdBufAlloc", "CmdBufFree", library_.kolvexSession_cmdBufFree);
}

DriverMemory KolvexSession::Import(int fd, uint64_t size) {
  void* memory = size > std::numeric_limits<uint32_t>::max()
                     ? nullptr
                     : library_.kolvexSession_memImport(handle_, fd, size);
  return TakeOwnership(memory, "MemImport", "MemUnImport", library_.kolvexSession_memUnImport);
}

void* KolvexSession::AllocateL1() {
  void* memory = library_.kolvexSession_memAlloc(handle_, /*size=*/0, /*alignment=*/0,
                                                 MemoryType::kL1, /*flags=*/0);
  if (!memory) LogError("KolvexEngine::MemAlloc() failed");
  return memory;
}

bool KolvexSession::Flush(void* memory) const {
  if (library_.kolvexSession_memFlush(handle_, memory) == 0) return true;
  LogError("KolvexEngine::MemFlush() failed");
  return false;
}

bool KolvexSession::Invalidate(void* memory) const {
  if (library_.kolvexSession_memInvalidate(handle_, memory) == 0) return true;
  LogError("KolvexEngine::MemInvalidate() failed");
  return false;
}

}  // namespace quiren::platforms::kolvex
