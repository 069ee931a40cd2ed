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

constexpr uint32_t kAlignment = 256;
constexpr uint32_t kPage = 4096;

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

std::optional<KolvexBuffer> KolvexEngine::MakeData(uint64_t size, uint32_t alignment,
                                                   dla::BufferType type) {
  size = std::max<uint64_t>(size, 1);
  const bool isCacheable = type != dla::BufferType::kStatic && tuning::kEnableKolvexCache.Get();
  DriverMemory memory = session_->AllocateData(size, alignment, isCacheable);
  if (!memory) {
    LogError("Kolvex failed to allocate data buffer: size = {}, alignment = {}", size, alignment);
    return std::nullopt;
  }
  const uint64_t address = session_->GetInfo(memory.get(), MemoryInfo::kDeviceAddress);
  uint8_t* cached = memory.get();
  return KolvexBuffer{std::move(memory), address, size, cached};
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
    if (address == 0 || size == 0) return;
    vlm_.deviceAddress = address;
    vlm_.size = size;
  });
  return vlm_;
}

std::optional<KolvexBuffer> KolvexEngine::MakeVlmPiece(uint64_t size, bool isShared,
                                                       const dla::CompiledResult* owner) {
  const Vlm& vlm = GetVlm();
  if (!owner || vlm.size == 0 || size > vlm.size) return std::nullopt;
  // Behind the pieces that the result has. All of the VLM together lies below the others: who asks
  // for it knows what they are.
  uint64_t end = 0;
  for (const dla::BufferRecord& record : owner->mMemoryMap.mBufferMap) {
    if (!record.mapped || record.memoryAffinity != dla::MemoryAffinity::kL1) continue;
    const KolvexBuffer piece = GetEntry(record.handle).own;
    const uint64_t offset = piece.deviceAddress - vlm.deviceAddress;
    if (offset < vlm.size && piece.size < vlm.size) end = std::max(end, offset + piece.size);
  }
  const uint64_t offset = size == vlm.size ? 0 : AlignTo(end, kAlignment);
  // What all results see as one memory has to begin at the same place for each.
  if (size > vlm.size - std::min(offset, vlm.size) || (isShared && offset != 0)) {
    return std::nullopt;
  }
  return KolvexBuffer{{}, vlm.deviceAddress + offset, size};
}

uint64_t KolvexEngine::Allocate(const dla::BufferRecord& buffer, const dla::CompiledResult* owner) {
  if (!buffer.IsSharedOnChip() || buffer.HoldsStaticData()) {
    return MemoryManager::Allocate(buffer, owner);
  }
  std::optional<KolvexBuffer> piece = MakeVlmPiece(buffer.targetSize, /*isShared=*/true, owner);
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
    return handle;
  }
  if (type == dla::BufferType::kCode) {
    DriverMemory memory = session_->AllocateCommandBuffer(std::max<uint64_t>(size, 1));
    if (memory) return AddEntry({.type = type, .own = {std::move(memory), 0, size}});
    LogError("Kolvex failed to allocate cmd buffer!");
    return dla::kNoHandle;
  }
  std::optional<KolvexBuffer> buffer;
  if (affinity == dla::MemoryAffinity::kL1) buffer = MakeVlmPiece(size, false, owner);
  if (affinity == dla::MemoryAffinity::kDram) size = AlignTo(size, kPage);
  if (!buffer) buffer = MakeData(size, kAlignment, type);
  return buffer ? AddEntry({.type = type, .own = std::move(*buffer)}) : dla::kNoHandle;
}

uint64_t KolvexEngine::AddForeignBuffer(IonMemoryManager& manager, uint64_t handle) {
  return AddEntry({.foreign = &manager, .foreignHandle = handle});
}

void KolvexEngine::Release(uint64_t handle) {
  Entry released;  // its memory goes back when the lock is free again
  std::lock_guard lock(mutex_);
  QUIREN_CHECK(handle < entries_.size()) << "no buffer " << handle;
  std::swap(entries_[handle], released);
}

bool KolvexEngine::FinalizeAllocation() {
  std::lock_guard lock(mutex_);
  uint64_t total = 0;
  std::vector<uint64_t> offsets;
  for (const uint64_t handle : pendingStatic_) {
    offsets.push_back(AlignTo(total, kAlignment));
    total = offsets.back() + std::max<uint64_t>(entries_[handle].own.size, 1);
  }
  const std::vector<uint64_t> handles = std::exchange(pendingStatic_, {});
  if (handles.empty()) return true;
  const auto pool = MakeData(AlignTo(total, kPage), kPage, dla::BufferType::kStatic);
  if (!pool) return false;
  for (size_t i = 0; i < handles.size(); ++i) {
    KolvexBuffer& buffer = entries_[handles[i]].own;
    buffer.host = DriverMemory(pool->host, pool->host.get() + offsets[i]);
    buffer.deviceAddress = pool->deviceAddress + offsets[i];
    buffer.cached = buffer.host.get();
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
      pools, [this](const KolvexBuffer& pool) { return session_->Flush(pool.cached); });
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
  const uint32_t alignment = type == dla::BufferType::kInput ? 128 : 16;
  if (address % alignment != 0) return std::nullopt;
  return KolvexBuffer{DriverMemory(mapping, mapping.get() + descriptor.offset), address,
                      descriptor.length, mapping.get(), /*isImported=*/true};
}

bool KolvexEngine::HintFrontendBuffer(uint64_t handle, void* address,
                                      const IoBufferDescriptor* descriptor, uint64_t size) {
  Entry entry = GetEntry(handle);
  if (entry.foreign) {
    return entry.foreign->HintFrontendBuffer(entry.foreignHandle, address, descriptor, size);
  }
  entry.lent.reset();
  if (descriptor) {
    if (const auto transit = KolvexTransit::Read(*descriptor)) {
      const auto host = static_cast<uint8_t*>(address);
      entry.own = {Borrow(host), transit->deviceAddress, transit->size, host};
    } else if (descriptor->IsFile()) {
      entry.lent = Import(*descriptor, entry.type);
    }
  }
  // Memory that can't be used in place is copied to and from the buffer's own.
  const bool hasHostMemory = entry.GetCurrent().host != nullptr;
  std::lock_guard lock(mutex_);
  std::swap(entries_[handle], entry);
  return hasHostMemory;
}

uint8_t* KolvexEngine::GetHostPtr(uint64_t handle) {
  const Entry entry = GetEntry(handle);
  return entry.foreign ? entry.foreign->GetHostPtr(entry.foreignHandle)
                       : entry.GetCurrent().host.get();
}

uint64_t KolvexEngine::GetDevBufferRef(uint64_t handle) {
  const Entry entry = GetEntry(handle);
  if (entry.foreign) return entry.foreign->GetDeviceAddress(entry.foreignHandle);
  const uint64_t address = entry.GetCurrent().deviceAddress;
  if (address == 0) LogMisuse("GetDeviceVA");
  return address;
}

bool KolvexEngine::SyncBuffer(uint64_t handle) {
  const Entry entry = GetEntry(handle);
  if (entry.foreign) return entry.foreign->SyncBuffer(entry.foreignHandle);
  if (entry.GetCurrent().cached) return session_->Flush(entry.GetCurrent().cached);
  LogMisuse("Flush");
  return false;
}

bool KolvexEngine::InvalidateBuffer(uint64_t handle) {
  const Entry entry = GetEntry(handle);
  if (entry.foreign) return entry.foreign->InvalidateBuffer(entry.foreignHandle);
  if (entry.GetCurrent().cached) return session_->Invalidate(entry.GetCurrent().cached);
  LogMisuse("Invalidate");
  return false;
}

bool KolvexEngine::ReallocateBuffer(uint64_t handle, uint64_t size) {
  Entry entry = GetEntry(handle);
  if (entry.foreign) return entry.foreign->ReallocateBuffer(entry.foreignHandle, size);
  if (size <= entry.GetCurrent().size) return true;
  if (entry.lent) return false;
  if (!entry.own.cached) {
    LogMisuse("GetAlign");
    return false;
  }
  std::optional<KolvexBuffer> buffer = MakeData(AlignTo(size, kPage), kAlignment, entry.type);
  if (!buffer) return false;
  entry.own = std::move(*buffer);
  std::lock_guard lock(mutex_);
  std::swap(entries_[handle], entry);
  return true;
}

bool KolvexEngine::IsION(uint64_t handle) {
  const Entry entry = GetEntry(handle);
  return entry.foreign ? entry.foreign->IsION(entry.foreignHandle) : entry.GetCurrent().isImported;
}

}  // namespace quiren::platforms::kolvex::V2_0
