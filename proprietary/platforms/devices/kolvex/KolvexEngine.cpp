#include "proprietary/platforms/devices/kolvex/KolvexEngine.h"

#include <algorithm>
#include <limits>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "common/TuningKeys.h"
#include "common/TypeName.h"
#include "qir/serialization/CompiledResult.h"
#include "quiren/proprietary/kolvex/TransitDescriptor.h"
#include "runtime/Runtime.h"

namespace quiren::platforms::kolvex::V2_0 {
namespace {

using quiren::kolvex::MemoryInfo;

constexpr uint32_t kAlignment = 256;  // of buffers that are allocated here, in bytes
constexpr uint32_t kPage = 4096;

// Accelerators can only work in a caller's memory if its device address is a multiple of
// `kImportedInputAlignment` for an input, or of `kImportedAlignment` for any other buffer.
// Otherwise the runtime copies the data.
constexpr uint32_t kImportedInputAlignment = 128, kImportedAlignment = 16;

// Logs that a buffer doesn't support `operation`. For instance, memory on the chip can't be
// flushed.
void LogMisuse(const char* operation) {
  LogError("KolvexBuffer::{}() should never be called.", operation);
}

}  // namespace

std::unique_ptr<KolvexEngine> KolvexEngine::Create(const RuntimeSettings* settings) {
  std::shared_ptr<KolvexSession> session = KolvexSession::Open();
  if (!session) return nullptr;
  return std::unique_ptr<KolvexEngine>(new KolvexEngine(settings, std::move(session)));
}

KolvexEngine::KolvexEngine(const RuntimeSettings* settings, std::shared_ptr<KolvexSession> session)
    : IonMemoryManager(util::GetTypeName<KolvexEngine>(), settings), session_(std::move(session)) {}

uint64_t KolvexEngine::AddEntry(Entry entry) {
  std::lock_guard lock(mutex_);
  entries_.push_back(std::move(entry));
  return entries_.size() - 1;
}

void KolvexEngine::ReplaceEntry(uint64_t handle, Entry entry) {
  std::lock_guard lock(mutex_);
  // Swap, so that no memory is freed before the lock has been released.
  std::swap(entries_[handle], entry);
}

KolvexEngine::Entry KolvexEngine::GetEntry(uint64_t handle) {
  std::lock_guard lock(mutex_);
  QUIREN_CHECK(handle < entries_.size()) << "no buffer " << handle;
  return entries_[handle];
}

// Allocates ordinary memory, which the CPU and all accelerators can reach.
std::optional<KolvexBuffer> KolvexEngine::AllocateData(uint64_t size, uint32_t alignment,
                                                       dla::BufferType type) {
  size = std::max<uint64_t>(size, 1);
  // Memory for constants is never cacheable. The setting is only for other buffers.
  const bool isCacheable = type != dla::BufferType::kStatic && tuning::kEnableKolvexCache.Get();
  DriverMemory memory = session_->AllocateData(size, alignment, isCacheable);
  if (!memory) {
    LogError("Kolvex failed to allocate data buffer: size = {}, alignment = {}", size, alignment);
    return std::nullopt;
  }
  KolvexBuffer buffer;
  buffer.deviceAddress = session_->GetInfo(memory.get(), MemoryInfo::kDeviceAddress);
  buffer.size = size;
  buffer.flushAddress = memory.get();  // by which the driver flushes the CPU's cache
  buffer.host = std::move(memory);
  return buffer;
}

// Returns the address by which the driver knows L1, the fast memory on the chip, or nullptr if the
// driver can't provide it. The caller of the library can have reserved L1, and then passes it as a
// file.
void* KolvexEngine::OpenL1() {
  const ParsedOptions& options = GetSettings()->runtime->GetOptions();
  if (!options.Given("import-tcm-fd") || !options.Given("import-tcm-size")) {
    return session_->AllocateL1();
  }
  l1_.import = session_->Import(*options.Get<int32_t>("import-tcm-fd"),
                                *options.Get<uint32_t>("import-tcm-size"));
  return l1_.import.get();
}

// Asks the driver where accelerators find L1, the memory on the chip, and how large it is. The log
// calls L1 "VLM".
void KolvexEngine::SetUpL1() {
  void* const memory = OpenL1();
  if (!memory) {
    LogError("Kolvex failed to allocate VLM!");
    return;
  }
  const uint64_t address = session_->GetInfo(memory, MemoryInfo::kDeviceAddress);
  const uint64_t size = session_->GetInfo(memory, MemoryInfo::kSize);
  if (address == 0) LogWarning("Kolvex failed to get VLM device VA!");
  if (size == 0) LogWarning("Kolvex failed to get VLM size!");
  if (address == 0 || size == 0) return;  // l1_.size stays 0
  l1_.deviceAddress = address;
  l1_.size = size;
}

const KolvexEngine::L1& KolvexEngine::GetL1() {
  std::call_once(isL1SetUp_, [this] { SetUpL1(); });
  return l1_;
}

// Returns the offset in L1 at which the last buffer of `owner` ends, or 0 if `owner` has no buffer
// there. A buffer that takes the whole of L1 doesn't count, because it may overlap others.
uint64_t KolvexEngine::GetUsedL1(const dla::CompiledResult& owner) {
  uint64_t end = 0;
  for (const dla::BufferRecord& record : owner.mMemoryMap.mBufferMap) {
    if (!record.mapped || record.memoryAffinity != dla::MemoryAffinity::kL1) continue;
    const KolvexBuffer piece = GetEntry(record.handle).memory;
    const uint64_t offset = piece.deviceAddress - l1_.deviceAddress;
    const bool isInL1 = offset < l1_.size, isWholeL1 = piece.size >= l1_.size;
    if (isInL1 && !isWholeL1) end = std::max(end, offset + piece.size);
  }
  return end;
}

// Returns a piece of L1, the memory on the chip, for a buffer of the compiled result `owner`, or
// std::nullopt if that isn't possible. The piece may overlap buffers of other compiled results.
std::optional<KolvexBuffer> KolvexEngine::AllocateL1Piece(uint64_t size,
                                                          const dla::CompiledResult* owner) {
  const L1& l1 = GetL1();
  if (!owner || l1.size == 0 || size > l1.size) return std::nullopt;
  // A buffer as large as L1 only fits at the start of L1. It may overlap the owner's other buffers.
  if (size == l1.size) return KolvexBuffer{.deviceAddress = l1.deviceAddress, .size = size};

  // Put any other buffer behind those that the owner already has in L1.
  const uint64_t offset = AlignTo(GetUsedL1(*owner), kAlignment);
  const bool hasRoom = offset + size <= l1.size;
  if (!hasRoom) return std::nullopt;
  return KolvexBuffer{.deviceAddress = l1.deviceAddress + offset, .size = size};
}

// Allocates a buffer, and returns its handle, or dla::kNoHandle if that fails. This function only
// places tensors' buffers that lie in L1 and that all compiled results share. For any other buffer,
// MemoryManager::Allocate calls the overload that takes a size and a type.
uint64_t KolvexEngine::Allocate(const dla::BufferRecord& buffer, const dla::CompiledResult* owner) {
  if (!buffer.IsSharedOnChip() || buffer.HoldsStaticData()) {
    return MemoryManager::Allocate(buffer, owner);
  }
  // All compiled results must find a shared buffer in the same place: at the start of L1.
  std::optional<KolvexBuffer> piece = AllocateL1Piece(buffer.targetSize, owner);
  const bool isAtStart = piece && piece->deviceAddress == GetL1().deviceAddress;
  if (isAtStart) return AddEntry({.type = buffer.bufferType, .memory = std::move(*piece)});
  LogError("The memory on the chip has no room for {} bytes that results share", buffer.targetSize);
  return dla::kNoHandle;
}

uint64_t KolvexEngine::AllocateCode(uint64_t size) {
  DriverMemory memory = session_->AllocateCommandBuffer(std::max<uint64_t>(size, 1));
  if (memory) {
    return AddEntry({.type = dla::BufferType::kCode, .memory = {std::move(memory), 0, size}});
  }
  LogError("Kolvex failed to allocate cmd buffer!");
  return dla::kNoHandle;
}

// Allocates a buffer for a tensor, in L1, the memory on the chip, if `affinity` asks for that and
// there is room. Otherwise takes ordinary memory.
std::optional<KolvexBuffer> KolvexEngine::AllocateForTensor(uint64_t size, dla::BufferType type,
                                                            dla::MemoryAffinity affinity,
                                                            const dla::CompiledResult* owner) {
  if (affinity == dla::MemoryAffinity::kL1) {
    std::optional<KolvexBuffer> piece = AllocateL1Piece(size, owner);
    if (piece) return piece;
  }
  if (affinity == dla::MemoryAffinity::kDram) size = AlignTo(size, kPage);
  return AllocateData(size, kAlignment, type);
}

// Allocates a buffer for the compiled result `owner`, and returns its handle, or dla::kNoHandle if
// there isn't enough memory. `affinity` is the kind of memory that the compiler has chosen.
uint64_t KolvexEngine::Allocate(uint64_t size, dla::BufferType type, dla::MemoryAffinity affinity,
                                const dla::CompiledResult* owner) {
  if (type == dla::BufferType::kCode) return AllocateCode(size);
  if (type == dla::BufferType::kStatic) {
    // FinalizeAllocation later places all constants in one piece of memory.
    const uint64_t handle = AddEntry({.type = type, .memory = {.size = size}});
    std::lock_guard lock(mutex_);
    pendingStatic_.push_back(handle);
    return handle;
  }
  std::optional<KolvexBuffer> buffer = AllocateForTensor(size, type, affinity, owner);
  return buffer ? AddEntry({.type = type, .memory = std::move(*buffer)}) : dla::kNoHandle;
}

uint64_t KolvexEngine::AddForeignBuffer(IonMemoryManager& manager, uint64_t handle) {
  return AddEntry({.foreignManager = &manager, .foreignHandle = handle});
}

void KolvexEngine::Release(uint64_t handle) {
  Entry released;  // declared before the lock, so that memory is freed after the lock is released
  std::lock_guard lock(mutex_);
  QUIREN_CHECK(handle < entries_.size()) << "no buffer " << handle;
  std::swap(entries_[handle], released);
}

// Gives a buffer the piece of the pool that begins at `offset`.
static void PlaceInPool(KolvexBuffer& buffer, const KolvexBuffer& pool, uint64_t offset) {
  buffer.host = DriverMemory(pool.host, pool.host.get() + offset);
  buffer.deviceAddress = pool.deviceAddress + offset;
  buffer.flushAddress = buffer.host.get();
}

// Allocates one pool for all buffers of constants that were requested since the last call, and
// gives each of them a piece of the pool.
bool KolvexEngine::FinalizeAllocation() {
  std::lock_guard lock(mutex_);
  const std::vector<uint64_t> handles = std::exchange(pendingStatic_, {});
  if (handles.empty()) return true;

  // Choose the place of each buffer in the pool, one behind the other.
  std::vector<uint64_t> offsets;
  uint64_t poolSize = 0;
  for (const uint64_t handle : handles) {
    offsets.push_back(AlignTo(poolSize, kAlignment));
    poolSize = offsets.back() + std::max<uint64_t>(entries_[handle].memory.size, 1);
  }

  const auto pool = AllocateData(AlignTo(poolSize, kPage), kPage, dla::BufferType::kStatic);
  if (!pool) return false;
  for (size_t i = 0; i < handles.size(); ++i) {
    PlaceInPool(entries_[handles[i]].memory, *pool, offsets[i]);
  }
  unflushedPools_.push_back(*pool);
  return true;
}

bool KolvexEngine::FlushStaticPools() {
  std::vector<KolvexBuffer> pools;
  {
    std::lock_guard lock(mutex_);
    pools.swap(unflushedPools_);
  }
  return std::ranges::all_of(
      pools, [this](const KolvexBuffer& pool) { return session_->Flush(pool.flushAddress); });
}

// Lets accelerators work in a caller's memory, which is a range of a file. Returns std::nullopt if
// they can't work there; the runtime copies the data then.
std::optional<KolvexBuffer> KolvexEngine::Import(const IoBufferDescriptor& descriptor,
                                                 dla::BufferType type) {
  // The driver maps a file from its start, so map everything up to the end of the range.
  const DriverMemory file =
      session_->Import(descriptor.fd, uint64_t{descriptor.offset} + descriptor.length);
  if (!file) {
    LogError("Kolvex imports ION buffer fd = {} failed", descriptor.fd);
    return std::nullopt;
  }

  // Accelerators can only work at addresses with a certain alignment.
  const uint64_t deviceAddress =
      session_->GetInfo(file.get(), MemoryInfo::kDeviceAddress) + descriptor.offset;
  const uint32_t alignment =
      type == dla::BufferType::kInput ? kImportedInputAlignment : kImportedAlignment;
  if (deviceAddress % alignment != 0) return std::nullopt;

  // `range` points to the caller's memory. It also shares the ownership of `file`, so the whole
  // file stays mapped while the buffer is in use.
  DriverMemory range(file, file.get() + descriptor.offset);
  return KolvexBuffer{.host = std::move(range),
                      .deviceAddress = deviceAddress,
                      .size = descriptor.length,
                      .flushAddress = file.get(),
                      .isImported = true};
}

// Returns a buffer that borrows the memory which `transit` describes, such as that of another
// accelerator. The CPU finds this memory at `address`.
static KolvexBuffer BorrowMemory(const KolvexTransit& transit, void* address) {
  auto* const host = static_cast<uint8_t*>(address);
  return {.host = Borrow(host),
          .deviceAddress = transit.deviceAddress,
          .size = transit.size,
          .flushAddress = host};
}

// Changes which memory a buffer uses. If `descriptor` describes memory with another owner, such as
// another accelerator's, the buffer borrows this memory. If `descriptor` describes a file of the
// caller, the buffer uses the file's memory, unless accelerators can't work there. If `descriptor`
// is nullptr, the buffer stops using the file. Returns whether the CPU can reach the buffer now.
bool KolvexEngine::HintFrontendBuffer(uint64_t handle, void* address,
                                      const IoBufferDescriptor* descriptor, uint64_t size) {
  Entry entry = GetEntry(handle);
  if (entry.foreignManager) {  // the buffer belongs to another memory manager, which does the work
    return entry.foreignManager->HintFrontendBuffer(entry.foreignHandle, address, descriptor, size);
  }

  entry.callerMemory.reset();
  const auto transit = descriptor ? KolvexTransit::Read(*descriptor) : std::nullopt;
  if (transit) {
    // Replace the buffer's own memory by the borrowed memory.
    entry.memory = BorrowMemory(*transit, address);
  } else if (descriptor && descriptor->IsFile()) {
    // Until the next call of HintFrontendBuffer, let the buffer use the memory of the caller's
    // file, if accelerators can work there. The buffer's own memory stays allocated.
    entry.callerMemory = Import(*descriptor, entry.type);
  }
  const bool canCpuReachBuffer = entry.GetCurrent().host != nullptr;
  ReplaceEntry(handle, std::move(entry));
  return canCpuReachBuffer;
}

uint8_t* KolvexEngine::GetHostPtr(uint64_t handle) {
  const Entry entry = GetEntry(handle);
  return entry.foreignManager ? entry.foreignManager->GetHostPtr(entry.foreignHandle)
                              : entry.GetCurrent().host.get();
}

uint64_t KolvexEngine::GetDevBufferRef(uint64_t handle) {
  const Entry entry = GetEntry(handle);
  if (entry.foreignManager) return entry.foreignManager->GetDeviceAddress(entry.foreignHandle);
  const uint64_t address = entry.GetCurrent().deviceAddress;
  if (address == 0) LogMisuse("GetDeviceVA");
  return address;
}

bool KolvexEngine::SyncBuffer(uint64_t handle) {
  const Entry entry = GetEntry(handle);
  if (entry.foreignManager) return entry.foreignManager->SyncBuffer(entry.foreignHandle);
  if (entry.GetCurrent().flushAddress) return session_->Flush(entry.GetCurrent().flushAddress);
  LogMisuse("Flush");
  return false;
}

bool KolvexEngine::InvalidateBuffer(uint64_t handle) {
  const Entry entry = GetEntry(handle);
  if (entry.foreignManager) return entry.foreignManager->InvalidateBuffer(entry.foreignHandle);
  if (entry.GetCurrent().flushAddress) return session_->Invalidate(entry.GetCurrent().flushAddress);
  LogMisuse("Invalidate");
  return false;
}

// Returns whether a buffer can get larger memory, and logs an error if not. Only buffers with an
// address for flushes can. Buffers in L1, the memory on the chip, have none.
static bool CheckCanGrow(const KolvexBuffer& buffer) {
  const bool canGrow = buffer.flushAddress != nullptr;
  if (!canGrow) LogMisuse("GetAlign");  // the text names another function, but must not change
  return canGrow;
}

// Makes a buffer at least `size` bytes large, which a tensor with dynamic dimensions can need. A
// buffer that is too small gets new memory, and loses its contents. Returns false if it can't grow.
bool KolvexEngine::ReallocateBuffer(uint64_t handle, uint64_t size) {
  Entry entry = GetEntry(handle);
  if (entry.foreignManager) {  // the buffer belongs to another memory manager
    return entry.foreignManager->ReallocateBuffer(entry.foreignHandle, size);
  }
  if (size <= entry.GetCurrent().size) return true;
  if (entry.callerMemory) return false;  // the caller's memory can't be replaced
  if (!CheckCanGrow(entry.memory)) return false;

  std::optional<KolvexBuffer> larger = AllocateData(AlignTo(size, kPage), kAlignment, entry.type);
  if (!larger) return false;
  entry.memory = std::move(*larger);
  ReplaceEntry(handle, std::move(entry));
  return true;
}

bool KolvexEngine::IsION(uint64_t handle) {
  const Entry entry = GetEntry(handle);
  return entry.foreignManager ? entry.foreignManager->IsION(entry.foreignHandle)
                              : entry.GetCurrent().isImported;
}

}  // namespace quiren::platforms::kolvex::V2_0
