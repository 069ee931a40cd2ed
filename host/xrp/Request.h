// The format in which the driver sends commands to the simulated DSP.
#pragma once

#include <array>
#include <cstdint>

namespace quiren::host::xrp {

// How many bytes operations can use in each bank of the DSP's local memory. Bank 1 follows bank 0
// without a gap.
using BankSizes = std::array<uint32_t, 2>;

// The memory of a buffer. A size of 0 stands for a buffer without memory.
struct BufferEntry {
  uint32_t address = 0;
  uint32_t size = 0;
};

// A prepared command. Another driver may copy these bytes and start the command, so they have
// device addresses in place of pointers. What is at these addresses can still change before the
// command runs: its records are adapted to other shapes, and buffers get other memory.
struct Request {
  uint32_t records = 0;      // the vpu::CommandRecord of each operation
  uint32_t recordsSize = 0;  // in bytes; 0 for a core that has nothing to do
  uint32_t output = 0;       // where the DSP writes its answer
  uint32_t outputSize = 0;
  uint32_t buffers = 0;  // a table with a BufferEntry for each buffer number in the records
  uint32_t bufferCount = 0;
  BankSizes bankSizes = {};
};

}  // namespace quiren::host::xrp
