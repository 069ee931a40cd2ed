#pragma once

#include <gmock/gmock.h>

#include <cstring>
#include <vector>

#include "host/soc/Soc.h"

namespace quiren::host {

// Base class for tests of simulators. Allocates the memory that a simulator reads and writes,
// and releases it at the end of the test.
class SimulatorTest : public testing::Test {
 protected:
  ~SimulatorTest() override {
    for (const soc::Block& block : blocks_) soc::Release(block.host);
  }

  // Returns a new block of zeros.
  soc::Block Allocate(size_t size) { return blocks_.emplace_back(soc::Allocate(size)); }

  // Copies the values into a new block, and returns its device address.
  template <class T>
  uint32_t Put(const std::vector<T>& values) {
    const soc::Block block = Allocate(values.size() * sizeof(T));
    std::memcpy(block.host, values.data(), block.size);
    return block.address;
  }

  // Gives access to all blocks by their device addresses, as a simulator has it.
  soc::Memory memory;

 private:
  std::vector<soc::Block> blocks_;
};

}  // namespace quiren::host
