#pragma once

#include "proprietary/backends/kipu/platform/RuntimeConfig.h"

// Functions for the runtime's buffers, for example to ask for the name of a buffer or to give the
// CPU access to its content.

namespace quiren::kipu {

// Returns an object for a buffer of `size` bytes that lies in the memory `level`.
MemoryObject MakeMemoryObject(MemoryObject::Level level, uint32_t size, const Buffer& buffer);

// Makes the first `size` bytes of a buffer accessible to the CPU. Returns nullptr and logs the
// reason on failure. UnMapCLBuffer ends the access.
void* MapCLBuffer(const KIPURuntimeConfig& config, const Buffer& buffer, uint32_t size);
bool UnMapCLBuffer(const KIPURuntimeConfig& config, const Buffer& buffer, void* mapped);

// Returns the name that the buffer was created with, or an empty text if the runtime doesn't know
// it.
std::string QueryMemObjectName(const Buffer& buffer);
std::string GetBufferName(const MemoryObject& object);
// Returns the name of the larger buffer that `object` is a part of. Returns an empty text if there
// is no larger buffer, or if `object` lies in L1. Returns the name of `object` itself if the
// runtime reports an error.
std::string GetParentName(const MemoryObject& object);
// Returns where the buffer begins in the buffer that it is a part of, in bytes.
uint32_t GetBufferOffset(const Buffer& buffer);

// Returns whether a buffer's name marks it as one for developers. With the setting
// KIPUDumpTempBuffers, they can look at such buffers if these lie in DRAM.
bool HasDumpMark(std::string_view name);

}  // namespace quiren::kipu
