#include "proprietary/backends/kipu/platform/KIPUMemoryMgr.h"

#include <limits>

#include "common/HwConfig.h"
#include "common/Log.h"
#include "common/TuningKeys.h"
#include "common/TypeName.h"
#include "quiren/proprietary/kolvex/TransitDescriptor.h"

namespace quiren::platforms::kipu_dev {

using namespace quiren::kipu;  // NOLINT: all of it is about the KIPU

namespace {

// Returns what the names of buffers of this type begin with. PatternWrapper recognises the graph's
// inputs and outputs by "GI_" and "GO_".
const char* GetNamePrefix(dla::BufferType type) {
  static constexpr const char* kPrefixes[] = {"UT_", "GI_", "GO_", "TT_", "ST_", "CT_"};
  return kPrefixes[static_cast<uint8_t>(type)];
}

// Creates a buffer of the KIPU's runtime. Returns nullptr and sets `status` on failure.
Buffer CreateBuffer(const KIPURuntimeConfig& config, uint64_t flags, uint32_t size,
                    const std::string& name, Status& status) {
  status = kInvalidOperation;
  return Own(clCreateBufferVYK(config.context.get(), flags, size, nullptr, &status, name.c_str()));
}

// Creates a buffer for a part of the buffer `whole`. Returns an empty object and sets `status` on
// failure.
MemoryObject CarveBuffer(const MemoryObject& whole, uint64_t flags, const KIPUMemoryMgr::Part& part,
                         const std::string& name, Status& status) {
  status = kInvalidOperation;
  const BufferRegion region = {part.origin, part.size};
  const Buffer buffer = Own(clCreateSubBufferVYK(whole.buffer.get(), flags, kCreateByRegion,
                                                 &region, &status, name.c_str()));
  if (!buffer) return {};
  // The part lies in the same memory as the whole buffer, for example in L2.
  return MakeMemoryObject(MemoryObject::Level{whole.memoryType}, part.size, buffer);
}

// Returns the runtime's flag for a RequestAccess.
uint64_t GetAccessFlag(uint32_t access) {
  constexpr uint64_t kReadWriteFlag = 1, kWriteOnlyFlag = 2, kReadOnlyFlag = 4;
  return access == 1 ? kWriteOnlyFlag : access == 2 ? kReadOnlyFlag : kReadWriteFlag;
}
constexpr uint64_t kOutsideL1Flag = 0x1000;  // set for temporary buffers outside of L1

// Returns the flags with which the runtime creates a buffer for a part of `whole`. `access` is a
// RequestAccess.
uint64_t GetPartFlags(const MemoryObject& whole, uint32_t access) {
  const bool isInL1 = whole.memoryType == MemoryObject::kL1;
  return isInL1 ? GetAccessFlag(access) : GetAccessFlag(access) | kOutsideL1Flag;
}

// Returns the flag that lets developers look at the data in `name`, a part of the buffer `whole`,
// or 0 if they don't want to. They ask for it by a setting, but only get it for buffers with a mark
// in the name. It isn't possible in L1.
uint64_t GetDumpFlag(const MemoryObject& whole, const std::string& name) {
  const bool isWanted = whole.memoryType != MemoryObject::kL1 &&
                        tuning::kKIPUDumpTempBuffers.Get() && HasDumpMark(name);
  // The flag makes the buffer an argument of the compiled network. Only the contents of arguments
  // can be looked at.
  return isWanted ? uint64_t{kNamedBuffer} : 0;
}

// Creates a buffer in L1 or L2 that isn't a part of another buffer. Returns an empty object and
// logs the reason on failure.
MemoryObject CreateOnChip(const KIPURuntimeConfig& config, MemoryObject::Level level, uint32_t size,
                          const std::string& name) {
  Status status;
  const uint64_t flags = level == MemoryObject::kL1 ? kL1Buffer : kL2Buffer;
  const Buffer buffer = CreateBuffer(config, flags, size, name, status);
  if (buffer) return MakeMemoryObject(level, size, buffer);
  LogError("[KIPUMemoryMgr] Allocate() L1/L2 err={}", status);
  return {};
}

// Creates a buffer in DRAM that isn't a part of another buffer. The runtime distinguishes three
// kinds of buffers there. Returns an empty object and logs the reason on failure.
MemoryObject CreateInDram(const KIPURuntimeConfig& config, dla::BufferType type, uint32_t size,
                          const std::string& name) {
  uint64_t flags = kConstantBuffer;
  if (type == dla::BufferType::kInput || type == dla::BufferType::kOutput) flags = kOperandBuffer;
  if (type == dla::BufferType::kTemporary) flags = kScratchBuffer;
  Status status;
  const Buffer buffer = CreateBuffer(config, flags, size, name, status);
  if (buffer) return MakeMemoryObject(MemoryObject::kDram, size, buffer);
  LogError("[KIPUMemoryMgr] Allocate() DRAM err={}", status);
  return {};
}

// Returns the caller's memory if the KIPU can use it directly: if it belongs to another
// accelerator, or is a shared buffer of at least `size` bytes. Otherwise, or if the shared buffer
// can't be mapped, returns nullptr.
std::shared_ptr<const KIPUMemory> UseCallersMemory(
    const std::shared_ptr<const KIPUEngineBinding>& engine, void* address,
    const IoBufferDescriptor* descriptor, uint32_t size) {
  if (!descriptor) return nullptr;

  // A KolvexTransit describes memory in which another accelerator has the same tensor.
  if (const auto otherMemory = kolvex::KolvexTransit::Read(*descriptor)) {
    return KIPUMemory::Wrap(address, static_cast<uint32_t>(otherMemory->deviceAddress),
                            otherMemory->size);
  }

  const bool isLargeSharedBuffer = descriptor->IsFile() && descriptor->length >= size;
  if (!isLargeSharedBuffer) return nullptr;
  auto memory = KIPUMemory::Import(engine, *descriptor);
  if (!memory) {
    LogError("[KIPUMemoryMgr] HintFrontendBuffer() import fail. fd:{} size:{}", descriptor->fd,
             descriptor->length);
  }
  return memory;
}

// Returns the memory that a buffer should use from now on: the caller's memory if the KIPU can use
// it directly, else memory to or from which the data is copied. Returns nullptr and logs the reason
// on failure.
//
// The CPU finds the caller's memory at `callersAddress`. `descriptor` describes the same memory in
// a form that other devices can use, or is nullptr. `current` is the buffer's memory so far. `size`
// is the buffer's size in bytes.
std::shared_ptr<const KIPUMemory> ChooseMemory(
    const std::shared_ptr<const KIPUEngineBinding>& engine,
    const std::shared_ptr<const KIPUMemory>& current, void* callersAddress,
    const IoBufferDescriptor* descriptor, uint32_t size) {
  auto memory = UseCallersMemory(engine, callersAddress, descriptor, size);
  if (memory) return memory;

  // The data has to be copied. The current memory can be used for that, unless it is a shared
  // buffer, which the application has passed earlier.
  const bool canStay = current && !current->IsImported();
  if (canStay) return current;
  memory = KIPUMemory::Allocate(engine, size);
  if (!memory) LogError("[KIPUMemoryMgr] HintFrontendBuffer() allocate host fail.");
  return memory;
}

}  // namespace

KIPUMemoryMgr::KIPUMemoryMgr(const RuntimeSettings* settings,
                             std::shared_ptr<const KIPUEngineBinding> engine)
    : IonMemoryManager(util::GetTypeName<KIPUMemoryMgr>(), settings), engine_(std::move(engine)) {}

uint64_t KIPUMemoryMgr::TakeHandle() {
  const std::lock_guard lock(mutex_);
  return nextHandle_++;
}

// Allocates a buffer for an input or output of a compiled network, or for its commands. Returns its
// handle, or kNoHandle on failure.
uint64_t KIPUMemoryMgr::Allocate(uint64_t size, dla::BufferType type, dla::MemoryAffinity,
                                 const dla::CompiledResult*) {
  const bool isCode = type == dla::BufferType::kCode;
  const bool isOperand = type == dla::BufferType::kInput || type == dla::BufferType::kOutput;
  if (!isCode && !isOperand) {
    LogError("[{}] not supported type.", GetTypeName());
    return dla::kNoHandle;
  }
  if (isOperand && !engine_) {  // the library that allocates memory for the KIPU is missing
    LogError("[{}] not supported type in host.", GetTypeName());
    return dla::kNoHandle;
  }

  const uint64_t handle = TakeHandle();  // remains used if the allocation fails
  if (size > std::numeric_limits<uint32_t>::max()) {
    LogError("[{}] no buffer has {} bytes.", GetTypeName(), size);
    return dla::kNoHandle;
  }
  const bool isAllocated =
      isCode ? AllocateCodeBuffer(handle, size) : AllocateFrontendBuffer(handle, size);
  return isAllocated ? handle : dla::kNoHandle;
}

// Allocates ordinary memory of the CPU for the commands of a compiled network. Returns false on
// failure.
bool KIPUMemoryMgr::AllocateCodeBuffer(uint64_t handle, uint32_t size) {
  HostMemory code = MakeHostMemory(size);
  if (!code) return false;
  const std::lock_guard lock(mutex_);
  codeBuffers_.emplace(handle, std::move(code));
  return true;
}

// Allocates memory that both the CPU and the KIPU can access, for an input or output of a compiled
// network. Returns false on failure.
bool KIPUMemoryMgr::AllocateFrontendBuffer(uint64_t handle, uint32_t size) {
  auto memory = KIPUMemory::Allocate(engine_, size);
  if (!memory) return false;
  const std::lock_guard lock(mutex_);
  frontendBuffers_.emplace(handle, FrontendBuffer{std::move(memory), size});
  return true;
}

// Lets the buffer of a network's input or output use the caller's memory, so that the data needn't
// be copied. If the KIPU can't use that memory, the buffer uses other memory. Returns false if
// the buffer can't be used at all.
bool KIPUMemoryMgr::HintFrontendBuffer(uint64_t handle, void* address,
                                       const IoBufferDescriptor* descriptor, uint64_t) {
  FrontendBuffer buffer;  // a copy, so that the lock isn't held while memory is allocated
  {
    const std::lock_guard lock(mutex_);
    const auto found = frontendBuffers_.find(handle);
    if (found == frontendBuffers_.end()) {
      LogError("[KIPUMemoryMgr] HintFrontendBuffer() invalid handle:{}", handle);
      return false;
    }
    buffer = found->second;
  }

  const auto newMemory = ChooseMemory(engine_, buffer.memory, address, descriptor, buffer.size);
  const bool isUnchanged = newMemory && newMemory == buffer.memory;
  if (isUnchanged) return true;
  return ReplaceMemory(handle, newMemory);
}

// Gives a frontend buffer other memory, or none if `memory` is nullptr, and tells the device.
// Returns false if the buffer can't be used with this memory.
bool KIPUMemoryMgr::ReplaceMemory(uint64_t handle, std::shared_ptr<const KIPUMemory> memory) {
  // The lock isn't held while the callback runs, because the callback uses this manager, too.
  std::function<bool()> callback;
  {
    const std::lock_guard lock(mutex_);
    frontendBuffers_[handle].memory = memory;
    const auto registered = callbacks_.find(handle);
    if (registered != callbacks_.end()) callback = registered->second;
  }
  if (!memory) return false;

  // The device's callback writes the new address into the commands that run the network.
  if (callback) {
    if (callback()) return true;
    // The commands may still have the old address. Drop the memory, so that the next call of
    // HintFrontendBuffer has to replace it, and calls back again.
    const std::lock_guard lock(mutex_);
    frontendBuffers_[handle].memory = nullptr;
    return false;
  }

  // Without a callback, the buffer can be used if the CPU can access it. On Kolvex V2, the missing
  // callback is also logged as an error, which doesn't change the result.
  if (HwConfig::IsKolvexV2()) {
    LogError("[KIPUMemoryMgr] HintFrontendBuffer() find FN fail. handle:{}", handle);
  }
  const bool hasCpuAddress = memory->GetHost() != nullptr;
  return hasCpuAddress;
}

std::shared_ptr<const KIPUMemory> KIPUMemoryMgr::FindMemory(uint64_t handle, const char* function) {
  const std::lock_guard lock(mutex_);
  const auto found = frontendBuffers_.find(handle);
  if (found != frontendBuffers_.end()) return found->second.memory;
  LogError("[KIPUMemoryMgr] {}() invvalid handle:{}", function, handle);
  return nullptr;
}

// Returns the address by which the CPU accesses a buffer. The buffer can hold the commands of a
// compiled network, or an input or output of the network. Returns nullptr if there is no such
// buffer, or if the buffer has no memory.
uint8_t* KIPUMemoryMgr::GetHostPtr(uint64_t handle) {
  const std::lock_guard lock(mutex_);
  const auto code = codeBuffers_.find(handle);
  if (code != codeBuffers_.end()) return code->second.get();
  const auto found = frontendBuffers_.find(handle);
  if (found != frontendBuffers_.end()) {
    return found->second.memory ? found->second.memory->GetHost() : nullptr;
  }
  LogError("[KIPUMemoryMgr] GetHostPtr() invalid handle:{}", handle);
  return nullptr;
}

uint64_t KIPUMemoryMgr::GetDevBufferRef(uint64_t handle) {
  const std::lock_guard lock(mutex_);
  const auto found = frontendBuffers_.find(handle);
  if (found != frontendBuffers_.end()) {
    return found->second.memory ? found->second.memory->GetRecord().deviceAddress : 0;
  }
  LogError("[KIPUMemoryMgr] GetDevBufferRef() invvalid handle:{}", handle);
  return dla::kNoHandle;
}

bool KIPUMemoryMgr::SyncBuffer(uint64_t handle) {
  const auto memory = FindMemory(handle, "SyncBuffer");
  return memory && memory->Flush();
}
bool KIPUMemoryMgr::InvalidateBuffer(uint64_t handle) {
  const auto memory = FindMemory(handle, "InvalidateBuffer");
  return memory && memory->Invalidate();
}
bool KIPUMemoryMgr::IsION(uint64_t handle) {
  const auto memory = FindMemory(handle, "IsION");
  return memory && memory->IsImported();
}

std::shared_ptr<const KIPUMemory> KIPUMemoryMgr::GetFrontendMemory(uint64_t handle) {
  const std::lock_guard lock(mutex_);
  const auto found = frontendBuffers_.find(handle);
  if (found != frontendBuffers_.end()) return found->second.memory;
  LogError("[{}] GetFrontendMemory() invalid handle:{}", GetTypeName(), handle);
  return nullptr;
}

void KIPUMemoryMgr::SetFrontendCallback(uint64_t handle, std::function<bool()> callback) {
  const std::lock_guard lock(mutex_);
  callbacks_.emplace(handle, std::move(callback));
}

// Allocates a buffer of the KIPU's runtime, for a network that is being compiled. It lies in the
// memory `affinity` if there is room, else in DRAM. Returns its handle, or kNoHandle and logs the
// reason on failure.
uint64_t KIPUMemoryMgr::Allocate(const KIPURuntimeConfig& config, uint64_t size,
                                 dla::BufferType type, dla::MemoryAffinity affinity) {
  if (size > std::numeric_limits<uint32_t>::max()) {
    LogError("[KIPU MemCtrl] no buffer has {} bytes", size);
    return dla::kNoHandle;
  }
  const uint64_t handle = TakeHandle();
  const std::string name = GetNamePrefix(type) + std::to_string(handle);

  MemoryObject object;
  if (affinity == dla::MemoryAffinity::kL1) {
    object = CreateOnChip(config, MemoryObject::kL1, size, name);
  } else if (affinity == dla::MemoryAffinity::kL2) {
    object = CreateOnChip(config, MemoryObject::kL2, size, name);
  }
  if (!object.buffer) object = CreateInDram(config, type, size, name);
  if (!object.buffer) return dla::kNoHandle;

  const std::lock_guard lock(mutex_);
  deviceBuffers_.emplace(handle, DeviceBuffer{std::move(object), name});
  return handle;
}

MemoryObject KIPUMemoryMgr::GetMemoryObject(uint64_t handle) {
  const std::lock_guard lock(mutex_);
  const auto found = deviceBuffers_.find(handle);
  if (found != deviceBuffers_.end()) return found->second.object;
  LogError("[KIPUMemoryMgr] GetMemoryObject() invalid handle={}", handle);
  return {};
}

std::optional<std::string> KIPUMemoryMgr::FindBufferName(uint64_t handle) {
  const std::lock_guard lock(mutex_);
  const auto found = deviceBuffers_.find(handle);
  return found == deviceBuffers_.end() ? std::nullopt : std::optional(found->second.name);
}

// Creates a buffer for a part of `arena`, a buffer that memory requests share. Returns an empty
// object and logs the reason on failure, or if `arena` itself is empty. `number` is only for the
// log.
static MemoryObject CarveFromArena(const MemoryObject& arena, const KIPUMemoryMgr::Part& part,
                                   const std::string& name, uint64_t number) {
  if (!arena.buffer) {
    // The text shows the number of the new buffer, though `arena` is what is invalid.
    LogError("[KIPUMemoryMgr] AllocateArenaBuffer() invalid handle={}", number);
    return {};
  }
  Status status;
  MemoryObject object = CarveBuffer(arena, GetPartFlags(arena, part.access), part, name, status);
  if (!object.buffer) LogError("[KIPUMemoryMgr] AllocateArenaBuffer()  BUFFER err={}", status);
  return object;
}

// Creates a buffer for a part of `arena`, a buffer that memory requests share. There is one arena
// for all requests in L1, and one for all requests in L2. If the part can't be created, creates a
// buffer in DRAM instead. Returns an empty object and logs the reason if that fails, too.
MemoryObject KIPUMemoryMgr::AllocateArenaBuffer(const KIPURuntimeConfig& config, uint64_t arena,
                                                const Part& part) {
  const uint64_t number = TakeHandle();  // makes the buffer's name differ from all others
  const std::string name =
      GetNamePrefix(dla::BufferType::kTemporary) + std::to_string(number) + "_" + part.name;

  const MemoryObject whole = arena == dla::kNoHandle ? MemoryObject() : GetMemoryObject(arena);
  const MemoryObject object = CarveFromArena(whole, part, name, number);
  if (object.buffer) return object;
  // L1 or L2 can't be used, so create a buffer of the same size in DRAM.
  return AllocateBuffer(config, {/*origin=*/0, part.size, part.access, name});
}

MemoryObject KIPUMemoryMgr::AllocateBuffer(const KIPURuntimeConfig& config, const Part& part) {
  Status status;
  const Buffer buffer = CreateBuffer(config, GetAccessFlag(part.access) | kOutsideL1Flag, part.size,
                                     part.name, status);
  if (buffer) return MakeMemoryObject(MemoryObject::kDram, part.size, buffer);
  LogError("[KIPUMemoryMgr] AllocateBuffer() DRAM err={}", status);
  return {};
}

// Creates a buffer for one memory request, as a part of the device buffer `handle`. Several
// requests can use this device buffer one after the other, so their parts can overlap. `index`
// numbers these requests from 0 on, and only appears in the name of the part. Returns an empty
// object and logs the reason on failure.
MemoryObject KIPUMemoryMgr::AllocateSubBuffer(uint64_t handle, uint32_t index, const Part& part) {
  DeviceBuffer whole;
  {
    const std::lock_guard lock(mutex_);
    const auto found = deviceBuffers_.find(handle);
    if (found == deviceBuffers_.end()) {
      LogError("[KIPUMemoryMgr] AllocateSubBuffer() invalid handle={}", handle);
      return {};
    }
    whole = found->second;
  }

  const std::string name = fmt::format("{}_{}_{}", whole.name, index, part.name);
  // The flags tell how the buffer is accessed, and whether developers can look at its content.
  const uint64_t flags = GetPartFlags(whole.object, part.access) | GetDumpFlag(whole.object, name);
  Status status;
  MemoryObject object = CarveBuffer(whole.object, flags, part, name, status);
  if (!object.buffer) LogError("[KIPUMemoryMgr] AllocateSubBuffer() cl buffer err={}", status);
  return object;
}

void KIPUMemoryMgr::Release(uint64_t handle) {
  const std::lock_guard lock(mutex_);
  deviceBuffers_.erase(handle);
  codeBuffers_.erase(handle);
}

size_t KIPUMemoryMgr::CountDeviceBuffers() {
  const std::lock_guard lock(mutex_);
  return deviceBuffers_.size();
}
size_t KIPUMemoryMgr::CountCodeBuffers() {
  const std::lock_guard lock(mutex_);
  return codeBuffers_.size();
}

}  // namespace quiren::platforms::kipu_dev
