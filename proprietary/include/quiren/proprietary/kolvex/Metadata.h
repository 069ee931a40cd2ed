// What a sub-command's first buffer tells of its code.
#pragma once

#include <cstdint>

namespace quiren::kolvex {

#pragma pack(push, 1)

// Of ZUNA 1.5 to 2.1. The code is the second buffer.
struct Zuna1Metadata {
  uint32_t unused0[2] = {};
  uint32_t codeSize = 0;
  uint32_t unused1 = 0;
  uint32_t firstCommand = 0;  // its offset in the code, in bytes
  uint32_t commandCount = 0;
  uint32_t unused2 = 0;
};
static_assert(sizeof(Zuna1Metadata) == 28);

// Of the copy engine. The code is the second buffer.
struct EdmaMetadata {
  uint32_t unused0[2] = {};
  uint32_t descriptorCount = 0;
  uint32_t unused1[2] = {};
  uint8_t alwaysOne = 1;
};
static_assert(sizeof(EdmaMetadata) == 21);

// Of ZUNA 3.0. Behind it come 16 bytes that the accelerator writes, and the code; with counters
// also a PMUConfigBlock, 8 bytes and a buffer that the accelerator writes.
struct Zuna3Metadata {
  uint32_t unused0[2] = {};
  // Which buffers those are; 0 without counters.
  uint32_t counterConfig = 0;
  uint32_t counterHeader = 0;
  uint32_t counterOutput = 0;
  uint32_t unused1[3] = {};
};
static_assert(sizeof(Zuna3Metadata) == 32);

#pragma pack(pop)

}  // namespace quiren::kolvex
