// The library that allocates buffers for the KIPU, in the memory that all accelerators share.

#include <cstring>
#include <memory>

#include "host/platform/StandInLog.h"
#include "host/soc/Soc.h"
#include "quiren/proprietary/kipu/Engine.h"

namespace quiren::kipu {
namespace {

namespace soc = host::soc;

constexpr char kLibrary[] = "kipu_engine";

void* GetHost(const EngineMemoryRecord& record) {
  return reinterpret_cast<void*>(static_cast<uintptr_t>(record.hostAddress));
}

// Returns the record by which callers know a block of memory. Returns nullptr if the block has no
// memory at all, or less than `size` bytes. In the second case, also releases the block.
EngineMemoryRecord* MakeRecord(const soc::Block& block, uint32_t size) {
  if (!block.host) return nullptr;
  if (block.size < size) {
    host::LogError(kLibrary, "a file has {} of {} bytes", block.size, size);
    soc::Release(block.host);
    return nullptr;
  }
  return new EngineMemoryRecord{.hostAddress = reinterpret_cast<uintptr_t>(block.host),
                                .deviceAddress = block.address,
                                .size = size};
}

void Release(EngineMemoryRecord* record) {
  const std::unique_ptr<EngineMemoryRecord> owned(record);
  if (record) soc::Release(GetHost(*record));
}

int32_t Synchronise(const EngineMemoryRecord* record, bool toDevice) {
  return record && soc::Synchronize(GetHost(*record), toDevice) ? 0 : -1;
}

}  // namespace

EngineMemoryRecord* cmm_alloc(void*, uint32_t size, uint32_t, uint32_t) {
  const auto block =
      host::Guard(kLibrary, soc::Block(), [&] { return soc::Allocate(size, /*isCached=*/true); });
  // Fill the memory with a value that stands out, so that it is noticed if somebody reads bytes
  // that were never written.
  constexpr int kUnwritten = 0xA5;
  if (block.host) std::memset(block.host, kUnwritten, size);
  soc::Synchronize(block.host, /*toDevice=*/true);
  return MakeRecord(block, size);
}
void cmm_free(void*, EngineMemoryRecord* record) { Release(record); }

int32_t cmm_flush(void*, EngineMemoryRecord* record) {
  return Synchronise(record, /*toDevice=*/true);
}
int32_t cmm_invalidate(void*, EngineMemoryRecord* record) {
  return Synchronise(record, /*toDevice=*/false);
}

EngineMemoryRecord* cmm_import(void*, int32_t fd, uint32_t size) {
  return MakeRecord(host::Guard(kLibrary, soc::Block(), [&] { return soc::Import(fd); }), size);
}
void cmm_unimport(void*, EngineMemoryRecord* record) { Release(record); }

}  // namespace quiren::kipu
