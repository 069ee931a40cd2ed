// The contents of the first buffer of a sub-command for ZUNA or EDMA: a record that describes its
// other buffers. In an image for the MicroP (see MicroPImage.h), some of the fields that are called
// unused say where the code is.
#pragma once

#include <cstdint>

namespace quiren::kolvex {

#pragma pack(push, 1)

// The first buffer of a sub-command for ZUNA 1.5 to 2.1. The second buffer has the code.
struct Zuna1Metadata {
  uint32_t unused0[2] = {};
  uint32_t codeSize = 0;
  uint32_t unused1 = 0;
  uint32_t firstCommand = 0;  // the offset in the code where ZUNA begins, in bytes
  uint32_t commandCount = 0;
  uint32_t unused2 = 0;
};
static_assert(sizeof(Zuna1Metadata) == 28);

// The first buffer of a sub-command for the copy engine (EDMA). The second buffer has the code, a
// list of descriptors.
struct EdmaMetadata {
  uint32_t unused0[2] = {};
  uint32_t descriptorCount = 0;
  uint32_t unused1[2] = {};
  uint8_t alwaysOne = 1;
};
static_assert(sizeof(EdmaMetadata) == 21);

// The first buffer of a sub-command for ZUNA 3.0. The second buffer has 16 bytes that the
// accelerator writes, and the third one the code. With performance counters there are three more
// buffers: a PMUConfigBlock, an 8-byte header and the counters' values. The accelerator writes the
// last two.
struct Zuna3Metadata {
  uint32_t unused0[2] = {};
  // The positions of the three buffers for performance counters among the sub-command's buffers, or
  // 0 without counters.
  uint32_t counterConfig = 0;
  uint32_t counterHeader = 0;
  uint32_t counterOutput = 0;
  uint32_t unused1[3] = {};
};
static_assert(sizeof(Zuna3Metadata) == 32);

#pragma pack(pop)

}  // namespace quiren::kolvex
