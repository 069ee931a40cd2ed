// The memory of the KIPU, as its library libkipu_engine_pub.vyk.so hands it out.
#pragma once

#include <cstdint>

namespace quiren::kipu {

#pragma pack(push, 4)
struct EngineMemoryRecord {
  uint64_t hostAddress = 0;
  uint32_t deviceAddress = 0;
  uint32_t unused1[2] = {};
  uint32_t size = 0;
  uint32_t unused2[3] = {};
};
#pragma pack(pop)
static_assert(sizeof(EngineMemoryRecord) == 36);

// X(result, name, arguments...). The context is that of the accelerator system's engine, or null. A
// status is 0 for success, a null record a failure. `cmm_alloc` is given the values below.
//
// An import takes `size` bytes from the beginning of a shared buffer; its descriptor stays the
// caller's.
#define QUIREN_KIPU_ENGINE_ENTRY_POINTS(X)                                                         \
  X(EngineMemoryRecord*, cmm_alloc, void* context, uint32_t size, uint32_t first, uint32_t second) \
  X(void, cmm_free, void* context, EngineMemoryRecord* record)                                     \
  X(int32_t, cmm_flush, void* context, EngineMemoryRecord* record)                                 \
  X(int32_t, cmm_invalidate, void* context, EngineMemoryRecord* record)                            \
  X(EngineMemoryRecord*, cmm_import, void* context, int32_t fd, uint32_t size)                     \
  X(void, cmm_unimport, void* context, EngineMemoryRecord* record)
inline constexpr uint32_t kEngineAllocationValues[] = {256, 0};

#pragma GCC visibility push(default)
#define X(result, name, ...) extern "C" result name(__VA_ARGS__);
QUIREN_KIPU_ENGINE_ENTRY_POINTS(X)
#undef X
#pragma GCC visibility pop

}  // namespace quiren::kipu
