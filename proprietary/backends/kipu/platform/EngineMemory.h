#pragma once

#include <memory>

#include "quiren/proprietary/kipu/Engine.h"
#include "runtime/MemoryManager.h"

namespace quiren::kipu {

// The library that the KIPU's memory comes from.
class KIPUEngineBinding {
 public:
  // Null, and the reason in the log, when it isn't there or isn't complete. The context is that of
  // the accelerator system's engine, if there is one.
  static std::shared_ptr<const KIPUEngineBinding> Open(std::shared_ptr<void> context);

  void* GetContext() const { return context_.get(); }

#define X(result, name, ...) result (*name)(__VA_ARGS__) = nullptr;
  QUIREN_KIPU_ENGINE_ENTRY_POINTS(X)
#undef X

 private:
  std::shared_ptr<void> context_;
};

// Memory that the host and the KIPU see.
class KIPUMemory {
 public:
  // These answer null, and leave the reason in the log, when there is no memory.
  static std::shared_ptr<const KIPUMemory> Allocate(
      const std::shared_ptr<const KIPUEngineBinding>& engine, uint32_t size);
  // A range of a caller's file.
  static std::shared_ptr<const KIPUMemory> Import(
      const std::shared_ptr<const KIPUEngineBinding>& engine, const IoBufferDescriptor& file);
  // What another accelerator has, who also keeps it.
  static std::shared_ptr<const KIPUMemory> Wrap(void* host, uint32_t deviceAddress, uint32_t size);

  const EngineMemoryRecord& GetRecord() const { return record_; }
  uint8_t* GetHost() const {
    return reinterpret_cast<uint8_t*>(static_cast<uintptr_t>(record_.hostAddress));
  }
  bool IsImported() const { return isImported_; }

  // False when it fails. Memory of another accelerator is that one's to flush.
  bool Flush() const;
  bool Invalidate() const;

 private:
  std::shared_ptr<const KIPUEngineBinding> engine_;
  std::shared_ptr<EngineMemoryRecord> owned_;  // the library's own record
  EngineMemoryRecord record_;
  bool isImported_ = false;
};

}  // namespace quiren::kipu
