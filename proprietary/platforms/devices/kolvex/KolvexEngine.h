#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "proprietary/platforms/devices/kolvex/KolvexSession.h"
#include "qir/serialization/MemoryMap.h"
#include "runtime/MemoryManager.h"

namespace quiren::platforms::kolvex::V2_0 {

// Memory as both sides know it.
struct KolvexBuffer {
  DriverMemory host = {};      // empty where the host can't reach it
  uint64_t deviceAddress = 0;  // 0 for code, and before there is memory
  uint64_t size = 0;
  uint8_t* cached = nullptr;  // what the driver flushes; null where that isn't needed
  bool isImported = false;
};

// The session with the kernel driver, and the buffers of all devices that work through it: in
// ordinary memory, on the chip (VLM), or the caller's.
//
// Stands concurrent use: the caller's thread prepares one result while a worker runs another.
class KolvexEngine : public IonMemoryManager {
 public:
  // Null, and the reason in the log, when there is no driver.
  static std::unique_ptr<KolvexEngine> Create(const RuntimeSettings* settings);

  const std::shared_ptr<KolvexSession>& GetSession() const { return session_; }

  uint64_t Allocate(uint64_t size, dla::BufferType type, dla::MemoryAffinity affinity,
                    const dla::CompiledResult* owner) override;
  uint64_t Allocate(const dla::BufferRecord& buffer, const dla::CompiledResult* owner) override;
  // A handle for a buffer of another manager, which must live as long.
  uint64_t AddForeignBuffer(IonMemoryManager& manager, uint64_t handle);
  // The handle leads nowhere from now on.
  void Release(uint64_t handle);

  // Puts all static buffers that wait for it into one pool.
  bool FinalizeAllocation() override;
  // Makes what was written to the pools visible to the devices.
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
    const KolvexBuffer& GetCurrent() const { return lent ? *lent : own; }

    dla::BufferType type = {};
    KolvexBuffer own = {};
    std::optional<KolvexBuffer> lent = {};  // the caller's memory
    IonMemoryManager* foreign = nullptr;    // who has the buffer, if not this engine
    uint64_t foreignHandle = 0;
  };
  struct Vlm {
    uint64_t deviceAddress = 0;
    uint64_t size = 0;  // 0: there is none
    DriverMemory import;
  };

  KolvexEngine(const RuntimeSettings* settings, std::shared_ptr<KolvexSession> session);

  Entry GetEntry(uint64_t handle);
  uint64_t AddEntry(Entry entry);
  std::optional<KolvexBuffer> MakeData(uint64_t size, uint32_t alignment, dla::BufferType type);
  std::optional<KolvexBuffer> Import(const IoBufferDescriptor& descriptor, dla::BufferType type);
  // Without an owner there is none: nobody could tell what else lies there.
  std::optional<KolvexBuffer> MakeVlmPiece(uint64_t size, bool isShared,
                                           const dla::CompiledResult* owner);
  const Vlm& GetVlm();

  const std::shared_ptr<KolvexSession> session_;
  std::once_flag isVlmSetUp_;
  Vlm vlm_;

  std::mutex mutex_;                     // guards all below
  std::vector<Entry> entries_;           // a handle is a position
  std::vector<uint64_t> pendingStatic_;  // whose memory comes with the next pool
  std::vector<KolvexBuffer> unflushedPools_;
};

}  // namespace quiren::platforms::kolvex::V2_0
