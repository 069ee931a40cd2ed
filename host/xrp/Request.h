// What the driver hands to the DSP.
#pragma once

#include <cstdint>

namespace quiren::host::xrp {

// Where the memory of a buffer lies; a size of 0 for none.
struct BufferEntry {
  uint32_t address = 0;
  uint32_t size = 0;
};

// A prepared command. Its bytes may be copied and started by another driver, so it names everything
// by device address, and says nothing that may change before it runs: records are patched, and
// buffers get other memory.
struct Request {
  uint32_t records = 0;
  uint32_t recordsSize = 0;  // 0: another core does the work
  uint32_t output = 0;
  uint32_t outputSize = 0;
  uint32_t buffers = 0;  // the BufferEntry of each number that a record may name
  uint32_t bufferCount = 0;
};

}  // namespace quiren::host::xrp
