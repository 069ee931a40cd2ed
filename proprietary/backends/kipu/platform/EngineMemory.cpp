#include "proprietary/backends/kipu/platform/EngineMemory.h"

#include <algorithm>
#include <limits>

#include "common/DynamicLibrary.h"
#include "common/Log.h"

namespace quiren::kipu {

// Opens the library that allocates memory for the KIPU, and looks up all of its functions. Returns
// nullptr and logs the reason if the library or a function is missing.
//
// The functions expect `context` as their first argument. On chips with Kolvex 2.0, a driver
// system, this is the session of Kolvex. On all others, it is nullptr.
std::shared_ptr<const KIPUEngineBinding> KIPUEngineBinding::Open(std::shared_ptr<void> context) {
  // The library stays in memory after `library` is destroyed, so its functions can still be called.
  const util::DynamicLibrary library("libkipu_engine_pub.vyk.so");
  if (!library) return nullptr;
  const auto binding = std::make_shared<KIPUEngineBinding>();
  binding->context_ = std::move(context);

  // Look up each function of the library, and store its address in the member of `binding` that has
  // the function's name. QUIREN_KIPU_ENGINE_ENTRY_POINTS applies X to each function.
  bool isComplete = true;
#define X(result, name, ...)                                                          \
  binding->name = reinterpret_cast<decltype(name)>(library.GetRequiredSymbol(#name)); \
  isComplete &= binding->name != nullptr;
  QUIREN_KIPU_ENGINE_ENTRY_POINTS(X)
#undef X
  return isComplete ? binding : nullptr;
}

// Returns an object for memory that the library behind `engine` has allocated or mapped, and
// described in `record`. `release` is the library's function that frees or unmaps the memory. It is
// called when the last copy of the result is destroyed.
std::shared_ptr<KIPUMemory> KIPUMemory::Adopt(
    const std::shared_ptr<const KIPUEngineBinding>& engine, EngineMemoryRecord* record,
    void (*release)(void* context, EngineMemoryRecord*)) {
  const auto memory = std::make_shared<KIPUMemory>();
  memory->engine_ = engine;
  // Import() changes this copy of the record, but the library's functions need the original.
  memory->record_ = *record;
  memory->owned_ = {record, [engine, release](EngineMemoryRecord* owned) {
                      release(engine->GetContext(), owned);
                    }};
  return memory;
}

// Lets the library behind `engine` allocate `size` bytes. Returns its description of this memory,
// or nullptr on failure.
static EngineMemoryRecord* AllocateByLibrary(const KIPUEngineBinding& engine, uint32_t size) {
  // The library expects the same two numbers in each call.
  const auto [first, second] = kEngineAllocationValues;
  return engine.cmm_alloc(engine.GetContext(), size, first, second);
}

// Allocates `size` bytes that both the CPU and the KIPU can access. Returns nullptr and logs an
// error on failure, or if `engine` is nullptr. The memory is freed together with the last copy of
// the result.
std::shared_ptr<const KIPUMemory> KIPUMemory::Allocate(
    const std::shared_ptr<const KIPUEngineBinding>& engine, uint32_t size) {
  // Even an empty buffer needs an address, so at least one byte is allocated.
  const uint32_t allocatedSize = std::max(size, 1u);
  EngineMemoryRecord* record = engine ? AllocateByLibrary(*engine, allocatedSize) : nullptr;
  if (!record) {
    LogError("[KIPUHostMemory] ctor invalid memory obj.");
    return nullptr;
  }
  return Adopt(engine, record, /*release=*/engine->cmm_free);
}

// Lets the CPU and the KIPU access a part of a shared buffer that the application has passed as a
// file descriptor. Returns nullptr and logs an error on failure.
std::shared_ptr<const KIPUMemory> KIPUMemory::Import(
    const std::shared_ptr<const KIPUEngineBinding>& engine, const IoBufferDescriptor& file) {
  // The library can only map the shared buffer from its start. So this function maps everything up
  // to the end of the part, and adds the offset of the part to the addresses.
  const uint64_t end = uint64_t{file.offset} + file.length;
  EngineMemoryRecord* record =
      engine && end <= std::numeric_limits<uint32_t>::max()
          ? engine->cmm_import(engine->GetContext(), file.fd, static_cast<uint32_t>(end))
          : nullptr;
  if (!record) {
    LogError("[KIPUImportedMemory] ctor invalid memory obj. fd:{}", file.fd);
    return nullptr;
  }

  // The shared buffer is unmapped when the last shared pointer to `memory` is destroyed.
  const auto memory = Adopt(engine, record, /*release=*/engine->cmm_unimport);

  // Let `record_` describe only the part that was asked for: `file.length` bytes, which begin at
  // `file.offset`.
  memory->record_.hostAddress += file.offset;
  memory->record_.deviceAddress += file.offset;
  memory->record_.size = file.length;
  memory->isImported_ = true;
  return memory;
}

std::shared_ptr<const KIPUMemory> KIPUMemory::Wrap(void* host, uint32_t deviceAddress,
                                                   uint32_t size) {
  const auto memory = std::make_shared<KIPUMemory>();
  memory->record_.hostAddress = reinterpret_cast<uintptr_t>(host);
  memory->record_.deviceAddress = deviceAddress;
  memory->record_.size = size;
  return memory;
}

bool KIPUMemory::Flush() const {
  return !owned_ || engine_->cmm_flush(engine_->GetContext(), owned_.get()) == 0;
}
bool KIPUMemory::Invalidate() const {
  return !owned_ || engine_->cmm_invalidate(engine_->GetContext(), owned_.get()) == 0;
}

}  // namespace quiren::kipu
