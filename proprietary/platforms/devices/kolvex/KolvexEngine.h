#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "proprietary/platforms/devices/kolvex/KolvexSession.h"
#include "qir/serialization/MemoryMap.h"
#include "runtime/MemoryManager.h"

namespace quiren::platforms::kolvex::V2_0 {

// Memory that the CPU (the host) and the accelerators share.
struct KolvexBuffer {
  DriverMemory host = {};      // null for memory on the chip, which the CPU can't reach
  uint64_t deviceAddress = 0;  // 0 for code, and before there is memory
  uint64_t size = 0;
  // What KolvexSession::Flush and Invalidate take: the address of the buffer, or for a caller's
  // shared buffer that of its mapping. Null for code and for memory on the chip, which aren't
  // flushed.
  uint8_t* flushAddress = nullptr;
  bool isImported = false;  // whether it is a caller's shared buffer
};

// The session with the kernel driver, and the buffers of all devices that get their work through
// it. A buffer can lie in ordinary memory, on the chip (VLM), or in a caller's shared buffer.
//
// All functions may be called from several threads at once: the caller's thread prepares one result
// while a worker runs another.
class KolvexEngine : public IonMemoryManager {
 public:
  // Returns nullptr and logs the reason if there is no driver.
  static std::unique_ptr<KolvexEngine> Create(const RuntimeSettings* settings);

  const std::shared_ptr<KolvexSession>& GetSession() const { return session_; }

  uint64_t Allocate(uint64_t size, dla::BufferType type, dla::MemoryAffinity affinity,
                    const dla::CompiledResult* owner) override;
  uint64_t Allocate(const dla::BufferRecord& buffer, const dla::CompiledResult* owner) override;
  // Returns a handle of this engine for a buffer of another manager, so that both can be used
  // alike. The other manager must live as long as the handle.
  uint64_t AddForeignBuffer(IonMemoryManager& manager, uint64_t handle);
  // Frees the buffer. The handle isn't used again.
  void Release(uint64_t handle);

  // Allocates one pool for all static buffers (the constants of networks) that were requested since
  // the last call.
  bool FinalizeAllocation() override;
  // Makes the constants that the CPU wrote into new pools visible to the accelerators.
  bool FlushStaticPools();

  bool HintFrontendBuffer(uint64_t handle, void* address, const IoBufferDescriptor* descriptor,
                          uint64_t size) override;
  uint8_t* GetHostPtr(uint64_t handle) override;
  uint64_t GetDevBufferRef(uint64_t handle) override;
  bool SyncBuffer(uint64_t handle) override;
  bool InvalidateBuffer(uint64_t handle) override;
  bool ReallocateBuffer(uint64_t handle, uint64_t size) override;
  bool IsION(uint64_t handle) override;

 private:
  struct Entry {
    const KolvexBuffer& GetCurrent() const { return callerMemory ? *callerMemory : own; }

    dla::BufferType type = {};
    KolvexBuffer own = {};
    std::optional<KolvexBuffer> callerMemory = {};  // used in place of `own` where there is some
    // Set for a buffer of another manager. All fields above are unused then.
    IonMemoryManager* foreignManager = nullptr;
    uint64_t foreignHandle = 0;
  };
  struct Vlm {
    uint64_t deviceAddress = 0;
    uint64_t size = 0;    // 0 if there is no such memory
    DriverMemory import;  // keeps the VLM mapped if the caller provides it
  };

  KolvexEngine(const RuntimeSettings* settings, std::shared_ptr<KolvexSession> session);

  Entry GetEntry(uint64_t handle);
  uint64_t AddEntry(Entry entry);
  std::optional<KolvexBuffer> AllocateData(uint64_t size, uint32_t alignment, dla::BufferType type);
  std::optional<KolvexBuffer> Import(const IoBufferDescriptor& descriptor, dla::BufferType type);
  // Returns a free piece of the memory on the chip, or std::nullopt if there is none. Each result
  // has its own contents there, so a piece only has to be free of other buffers of its `owner`.
  // Without an owner there is no way to tell, and no piece. A shared piece has the same contents
  // for all results.
  std::optional<KolvexBuffer> AllocateVlmPiece(uint64_t size, bool isShared,
                                               const dla::CompiledResult* owner);
  // Sets up the memory on the chip when it is called first.
  const Vlm& GetVlm();

  const std::shared_ptr<KolvexSession> session_;
  std::once_flag isVlmSetUp_;
  Vlm vlm_;

  std::mutex mutex_;                          // guards all members below
  std::vector<Entry> entries_;                // by handle
  std::vector<uint64_t> pendingStatic_;       // handles of buffers that FinalizeAllocation places
  std::vector<KolvexBuffer> unflushedPools_;  // that FlushStaticPools takes care of
};

}  // namespace quiren::platforms::kolvex::V2_0
