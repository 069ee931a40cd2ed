#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "proprietary/platforms/devices/kolvex/KolvexSession.h"
#include "qir/serialization/MemoryMap.h"
#include "runtime/MemoryManager.h"

namespace quiren::platforms::kolvex::V2_0 {

// A buffer that accelerators use. The CPU can use it, too, unless it lies in L1, on the chip.
struct KolvexBuffer {
  DriverMemory host = {};  // where the CPU finds the buffer; null in L1, and before there is memory
  uint64_t deviceAddress = 0;  // normally 0 for command buffers; 0 before there is memory
  uint64_t size = 0;
  // The address to pass to KolvexSession::Flush and Invalidate. This is the start of the buffer, or
  // the start of the mapped file if the buffer lies in a file of the caller. It is nullptr before
  // there is memory, for buffers in L1, and normally for command buffers.
  uint8_t* flushAddress = nullptr;
  bool isImported = false;  // whether this is memory of the caller
};

// Holds the session with Kolvex's kernel driver, and manages the buffers of accelerators that get
// their commands from this driver. Only the VPU and the KIPU have memory managers of their own. A
// buffer can lie in ordinary memory, in L1 on the chip, or in a caller's file.
//
// Several threads may use the buffers of different compiled results at once: the caller's thread
// prepares one result while a worker runs another.
class KolvexEngine : public IonMemoryManager {
 public:
  // Returns nullptr and logs the reason if the driver can't be used.
  static std::unique_ptr<KolvexEngine> Create(const RuntimeSettings* settings);

  const std::shared_ptr<KolvexSession>& GetSession() const { return session_; }

  uint64_t Allocate(uint64_t size, dla::BufferType type, dla::MemoryAffinity affinity,
                    const dla::CompiledResult* owner) override;
  uint64_t Allocate(const dla::BufferRecord& buffer, const dla::CompiledResult* owner) override;
  // Returns a new handle, by which this engine knows a buffer that belongs to `manager`, such as a
  // buffer of the VPU. `manager` must exist as long as the new handle is used.
  uint64_t AddForeignBuffer(IonMemoryManager& manager, uint64_t handle);
  // Frees the memory of a buffer, unless another buffer or another manager uses this memory.
  // `handle` must not be used afterwards. New buffers get other handles.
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
    // Returns the memory that the buffer uses now.
    const KolvexBuffer& GetCurrent() const { return callerMemory ? *callerMemory : memory; }

    dla::BufferType type = {};
    KolvexBuffer memory = {};  // allocated for the buffer, or borrowed (see KolvexTransit)
    std::optional<KolvexBuffer> callerMemory = {};  // if set, used in place of `memory`
    // Set only for a buffer of another manager, for which all fields above are unused.
    IonMemoryManager* foreignManager = nullptr;
    uint64_t foreignHandle = 0;
  };
  struct L1 {
    uint64_t deviceAddress = 0;
    uint64_t size = 0;    // 0 if L1 can't be used
    DriverMemory import;  // keeps L1 mapped if the caller has reserved it
  };

  KolvexEngine(const RuntimeSettings* settings, std::shared_ptr<KolvexSession> session);

  Entry GetEntry(uint64_t handle);
  uint64_t AddEntry(Entry entry);
  // Replaces the entry of a buffer, and frees memory that only the old entry has used.
  void ReplaceEntry(uint64_t handle, Entry entry);
  std::optional<KolvexBuffer> AllocateData(uint64_t size, uint32_t alignment, dla::BufferType type);
  std::optional<KolvexBuffer> Import(const IoBufferDescriptor& descriptor, dla::BufferType type);
  // Returns a piece of L1, the memory on the chip, for a buffer of the compiled result `owner`.
  // Returns std::nullopt if that isn't possible, for example because there is no room. Buffers of
  // different results may overlap, because the driver can keep separate contents of L1 for each
  // result (see SubCommandParameter::kL1Context).
  std::optional<KolvexBuffer> AllocateL1Piece(uint64_t size, const dla::CompiledResult* owner);
  // Returns the offset in L1 at which the last buffer of `owner` ends, or 0 if `owner` has no
  // buffer there. A buffer that takes the whole of L1 doesn't count, because it may overlap others.
  uint64_t GetUsedL1(const dla::CompiledResult& owner);
  // Returns where L1 is. The first call asks the driver, by SetUpL1.
  const L1& GetL1();
  // Asks the driver where L1 is and how large it is, and stores that in `l1_`.
  void SetUpL1();
  // Returns the address by which the driver knows L1, or nullptr if the driver can't provide L1.
  void* OpenL1();
  // Allocates a command buffer. Returns its handle, or dla::kNoHandle if that fails.
  uint64_t AllocateCode(uint64_t size);
  // Allocates a buffer for a tensor, in L1 if `affinity` asks for that and there is room.
  std::optional<KolvexBuffer> AllocateForTensor(uint64_t size, dla::BufferType type,
                                                dla::MemoryAffinity affinity,
                                                const dla::CompiledResult* owner);

  const std::shared_ptr<KolvexSession> session_;
  std::once_flag isL1SetUp_;
  L1 l1_;

  std::mutex mutex_;                          // guards all members below
  std::vector<Entry> entries_;                // by handle
  std::vector<uint64_t> pendingStatic_;       // handles of buffers that FinalizeAllocation places
  std::vector<KolvexBuffer> unflushedPools_;  // pools that FlushStaticPools has to flush
};

}  // namespace quiren::platforms::kolvex::V2_0
