#pragma once

#include "proprietary/backends/kipu/platform/RuntimeConfig.h"

// What the runtime knows of a buffer, and how the host gets at its bytes.

namespace quiren::kipu {

// A buffer of the compilation from one that the runtime has just made.
MemoryObject MakeMemoryObject(MemoryObject::Level level, uint32_t size, const Buffer& buffer);

// Null, and the reason in the log, when it can't be mapped.
void* MapCLBuffer(const KIPURuntimeConfig& config, const Buffer& buffer, uint32_t size);
bool UnMapCLBuffer(const KIPURuntimeConfig& config, const Buffer& buffer, void* mapped);

// The name that it was created with; nothing when the runtime doesn't tell.
std::string QueryMemObjectName(const Buffer& buffer);
std::string GetBufferName(const MemoryObject& object);
// Of the buffer that it was carved from, empty without one. Buffers in L1 answer nothing.
std::string GetParentName(const MemoryObject& object);
uint32_t GetBufferOffset(const Buffer& buffer);

// Whether the buffer was named for KIPUDumpTempBuffers.
bool HasDumpMark(std::string_view name);

}  // namespace quiren::kipu
