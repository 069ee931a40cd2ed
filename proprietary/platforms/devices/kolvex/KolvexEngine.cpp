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

constexpr uint32_t kAlignment = 256;  // of every buffer, in bytes
constexpr uint32_t kPage = 4096;

// Accelerators can use a caller's memory in place if its device address is a multiple of so many
// bytes. Otherwise the runtime copies.
constexpr uint32_t kImportedInputAlignment = 128, kImportedAlignment = 16;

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

KolvexEngine::Entry KolvexEngine::GetEntry(uint64_t handle) {
  std::lock_guard lock(mutex_);
  QUIREN_CHECK(handle < entries_.size()) << "no buffer " << handle;
  return entries_[handle];
}

std::optional<KolvexBuffer> KolvexEngine::AllocateData(uint64_t size, uint32_t alignment,
                                                       dla::BufferType type) {
  size = std::max<uint64_t>(size, 1);
  const bool isCacheable = type != dla::BufferType::kStatic && tuning::kEnableKolvexCache.Get();
  DriverMemory memory = session_->AllocateData(size, alignment, isCacheable);
  if (!memory) {
    LogError("Kolvex failed to allocate data buffer: size = {}, alignment = {}", size, alignment);
    return std::nullopt;
  }
  const uint64_t address = session_->GetInfo(memory.get(), MemoryInfo::kDeviceAddress);
  uint8_t* flushAddress = memory.get();
  return KolvexBuffer{std::move(memory), address, size, flushAddress};
}

const KolvexEngine::Vlm& KolvexEngine::GetVlm() {
  std::call_once(isVlmSetUp_, [this] {
    const ParsedOptions& options = GetSettings()->runtime->GetOptions();
    void* memory = nullptr;
    if (options.Given("import-tcm-fd") && options.Given("import-tcm-size")) {
      vlm_.import = session_->Import(*options.Get<int32_t>("import-tcm-fd"),
                                     *options.Get<uint32_t>("import-tcm-size"));
      memory = vlm_.import.get();
    } else {
      memory = session_->AllocateVlm();
    }
    if (!memory) {
      LogError("Kolvex failed to allocate VLM!");
      return;
    }
    const uint64_t address = session_->GetInfo(memory, MemoryInfo::kDeviceAddress);
    const uint64_t size = session_->GetInfo(memory, MemoryInfo::kSize);
    if (address == 0) LogWarning("Kolvex failed to get VLM device VA!");
    if (size == 0) LogWarning("Kolvex failed to get VLM size!");
    if (address == 0 || size == 0) return;  // vlm_.size stays 0: there is no VLM

    vlm_.deviceAddress = address;
    vlm_.size = size;
  });
  return vlm_;
}

std::optional<KolvexBuffer> KolvexEngine::AllocateVlmPiece(uint64_t size, bool isShared,
                                                           const dla::CompiledResult* owner) {
  const Vlm& vlm = GetVlm();
  if (!owner || vlm.size == 0 || size > vlm.size) return std::nullopt;

  // The piece comes behind those that the owner already has. Only a buffer as large as the VLM may
  // overlap them: its owner manages the whole memory itself.
  uint64_t end = 0;
  for (const dla::BufferRecord& record : owner->mMemoryMap.mBufferMap) {
    if (!record.mapped || record.memoryAffinity != dla::MemoryAffinity::kL1) continue;
    const KolvexBuffer piece = GetEntry(record.handle).own;
    const uint64_t offset = piece.deviceAddress - vlm.deviceAddress;
    if (offset < vlm.size && piece.size < vlm.size) end = std::max(end, offset + piece.size);
  }
  const uint64_t offset = size == vlm.size ? 0 : AlignTo(end, kAlignment);

  // A shared piece has to be at the same place for all results, so it must come first.
  if (size > vlm.size - std::min(offset, vlm.size) || (isShared && offset != 0)) {
    return std::nullopt;
  }
  return KolvexBuffer{{}, vlm.deviceAddress + offset, size};
}

uint64_t KolvexEngine::Allocate(const dla::BufferRecord& buffer, const dla::CompiledResult* owner) {
  if (!buffer.IsSharedOnChip() || buffer.HoldsStaticData()) {
    return MemoryManager::Allocate(buffer, owner);
  }
  std::optional<KolvexBuffer> piece = AllocateVlmPiece(buffer.targetSize, /*isShared=*/true, owner);
  if (piece) return AddEntry({.type = buffer.bufferType, .own = std::move(*piece)});
  LogError("The memory on the chip has no room for {} bytes that results share", buffer.targetSize);
  return dla::kNoHandle;
}

uint64_t KolvexEngine::Allocate(uint64_t size, dla::BufferType type, dla::MemoryAffinity affinity,
                                const dla::CompiledResult* owner) {
  if (type == dla::BufferType::kStatic) {
    const uint64_t handle = AddEntry({.type = type, .own = {.size = size}});
    std::lock_guard lock(mutex_);
    pendingStatic_.push_back(handle);
    return handle;  // the memory comes with FinalizeAllocation
  }
  if (type == dla::BufferType::kCode) {
    DriverMemory memory = session_->AllocateCommandBuffer(std::max<uint64_t>(size, 1));
    if (memory) return AddEntry({.type = type, .own = {std::move(memory), 0, size}});
    LogError("Kolvex failed to allocate cmd buffer!");
    return dla::kNoHandle;
  }
  std::optional<KolvexBuffer> buffer;
  if (affinity == dla::MemoryAffinity::kL1) {
    buffer = AllocateVlmPiece(size, /*isShared=*/false, owner);
  }
  if (affinity == dla::MemoryAffinity::kDram) size = AlignTo(size, kPage);
  // A buffer for which the chip has no room works in ordinary memory, too.
  if (!buffer) buffer = AllocateData(size, kAlignment, type);
  return buffer ? AddEntry({.type = type, .own = std::move(*buffer)}) : dla::kNoHandle;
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

bool KolvexEngine::FinalizeAllocation() {
  std::lock_guard lock(mutex_);
  uint64_t total = 0;
  std::vector<uint64_t> offsets;  // of each buffer in the pool
  for (const uint64_t handle : pendingStatic_) {
    offsets.push_back(AlignTo(total, kAlignment));
    total = offsets.back() + std::max<uint64_t>(entries_[handle].own.size, 1);
  }
  const std::vector<uint64_t> handles = std::exchange(pendingStatic_, {});
  if (handles.empty()) return true;

  const auto pool = AllocateData(AlignTo(total, kPage), kPage, dla::BufferType::kStatic);
  if (!pool) return false;
  for (size_t i = 0; i < handles.size(); ++i) {
    KolvexBuffer& buffer = entries_[handles[i]].own;
    buffer.host = DriverMemory(pool->host, pool->host.get() + offsets[i]);
    buffer.deviceAddress = pool->deviceAddress + offsets[i];
    buffer.flushAddress = buffer.host.get();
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

std::optional<KolvexBuffer> KolvexEngine::Import(const IoBufferDescriptor& descriptor,
                                                 dla::BufferType type) {
  const DriverMemory mapping =
      session_->Import(descriptor.fd, uint64_t{descriptor.offset} + descriptor.length);
  if (!mapping) {
    LogError("Kolvex imports ION buffer fd = {} failed", descriptor.fd);
    return std::nullopt;
  }
  const uint64_t address =
      session_->GetInfo(mapping.get(), MemoryInfo::kDeviceAddress) + descriptor.offset;
  const uint32_t alignment =
      type == dla::BufferType::kInput ? kImportedInputAlignment : kImportedAlignment;
  if (address % alignment != 0) return std::nullopt;
  return KolvexBuffer{DriverMemory(mapping, mapping.get() + descriptor.offset), address,
                      descriptor.length, mapping.get(), /*isImported=*/true};
}

bool KolvexEngine::HintFrontendBuffer(uint64_t handle, void* address,
                                      const IoBufferDescriptor* descriptor, uint64_t size) {
  Entry entry = GetEntry(handle);
  if (entry.foreignManager) {
    return entry.foreignManager->HintFrontendBuffer(entry.foreignHandle, address, descriptor, size);
  }

  entry.callerMemory.reset();
  if (descriptor) {
    // Either the memory of another accelerator's buffer, or a caller's shared buffer.
    if (const auto transit = KolvexTransit::Read(*descriptor)) {
      const auto host = static_cast<uint8_t*>(address);
      entry.own = {Borrow(host), transit->deviceAddress, transit->size, host};
    } else if (descriptor->IsFile()) {
      entry.callerMemory = Import(*descriptor, entry.type);
    }
  }

  // Without `callerMemory` the runtime copies between the caller's memory and the buffer's own.
  const bool hasHostMemory = entry.GetCurrent().host != nullptr;
  std::lock_guard lock(mutex_);
  std::swap(entries_[handle], entry);
  return hasHostMemory;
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

bool KolvexEngine::ReallocateBuffer(uint64_t handle, uint64_t size) {
  Entry entry = GetEntry(handle);
  if (entry.foreignManager)
    return entry.foreignManager->ReallocateBuffer(entry.foreignHandle, size);
  if (size <= entry.GetCurrent().size) return true;
  if (entry.callerMemory) return false;
  if (!entry.own.flushAddress) {
    LogMisuse("GetAlign");
    return false;
  }
  std::optional<KolvexBuffer> buffer = AllocateData(AlignTo(size, kPage), kAlignment, entry.type);
  if (!buffer) return false;
  entry.own = std::move(*buffer);
  std::lock_guard lock(mutex_);
  std::swap(entries_[handle], entry);
  return true;
}

bool KolvexEngine::IsION(uint64_t handle) {
  const Entry entry = GetEntry(handle);
  return entry.foreignManager ? entry.foreignManager->IsION(entry.foreignHandle)
                              : entry.GetCurrent().isImported;
}

}  // namespace quiren::platforms::kolvex::V2_0
