#pragma once

#include <memory>

#include "quiren/proprietary/kipu/Engine.h"
#include "runtime/MemoryManager.h"

namespace quiren::kipu {

// The functions of the library that allocates memory for the KIPU.
class KIPUEngineBinding {
 public:
  // Returns nullptr and logs the reason if the library can't be opened or lacks a function.
  // `context` is the argument that the library's functions expect first: on chips with Kolvex 2.0,
  // the session of Kolvex, and nullptr on all others.
  static std::shared_ptr<const KIPUEngineBinding> Open(std::shared_ptr<void> context);

  void* GetContext() const { return context_.get(); }

#define X(result, name, ...) result (*name)(__VA_ARGS__) = nullptr;
  QUIREN_KIPU_ENGINE_ENTRY_POINTS(X)
#undef X

 private:
  std::shared_ptr<void> context_;
};

// Memory that both the CPU and the KIPU can access.
class KIPUMemory {
 public:
  // Allocates memory. Allocate() and Import() return nullptr and log an error on failure. Sizes are
  // in bytes.
  static std::shared_ptr<const KIPUMemory> Allocate(
      const std::shared_ptr<const KIPUEngineBinding>& engine, uint32_t size);
  // Maps a part of a shared buffer that the application passed as a file descriptor.
  static std::shared_ptr<const KIPUMemory> Import(
      const std::shared_ptr<const KIPUEngineBinding>& engine, const IoBufferDescriptor& file);
  // Refers to memory of another accelerator, which has to keep it alive.
  static std::shared_ptr<const KIPUMemory> Wrap(void* host, uint32_t deviceAddress, uint32_t size);

  const EngineMemoryRecord& GetRecord() const { return record_; }
  uint8_t* GetHost() const {
    return reinterpret_cast<uint8_t*>(static_cast<uintptr_t>(record_.hostAddress));
  }
  bool IsImported() const { return isImported_; }

  // Flush() makes what the CPU has written visible to the KIPU. Invalidate() makes what the KIPU
  // has written visible to the CPU. Both return false on failure. For memory of another
  // accelerator, they do nothing and return true.
  bool Flush() const;
  bool Invalidate() const;

 private:
  // Returns an object for memory that the library behind `engine` has allocated or mapped.
  // `release` is called when the last copy of the result is destroyed.
  static std::shared_ptr<KIPUMemory> Adopt(const std::shared_ptr<const KIPUEngineBinding>& engine,
                                           EngineMemoryRecord* record,
                                           void (*release)(void* context, EngineMemoryRecord*));

  std::shared_ptr<const KIPUEngineBinding> engine_;
  std::shared_ptr<EngineMemoryRecord> owned_;  // the library's record; null for wrapped memory
  EngineMemoryRecord record_;                  // describes the part that this object stands for
  bool isImported_ = false;
};

}  // namespace quiren::kipu
