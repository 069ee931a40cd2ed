// The entry points of libkipu_engine_pub.vyk.so, which provides the memory that the CPU and the
// KIPU share.
#pragma once

#include <cstdint>

namespace quiren::kipu {

// Describes a block of memory that the CPU and the KIPU share. libkipu_engine_pub.vyk.so defines
// the layout of this structure.
#pragma pack(push, 4)
struct EngineMemoryRecord {
  uint64_t hostAddress = 0;    // where the CPU finds the memory
  uint32_t deviceAddress = 0;  // where the KIPU finds it
  uint32_t unused1[2] = {};
  uint32_t size = 0;  // in bytes
  uint32_t unused2[3] = {};
};
#pragma pack(pop)
static_assert(sizeof(EngineMemoryRecord) == 36);

// X(result, name, arguments...) for each entry point.
//
// `context` is the session of Kolvex's engine, or null. Functions that return int32_t return 0 on
// success. Functions that return a record return null on failure.
//
// cmm_alloc expects kEngineAllocationValues as its last two arguments. cmm_import maps the first
// `size` bytes of a shared buffer; the caller still has to close `fd`.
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
