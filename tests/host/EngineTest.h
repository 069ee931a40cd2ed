/*
 * Gives a test blocks of memory, filled with numbers if needed, and records each one so that the
 * destructor releases them all.
 */
#pragma once

#include <gmock/gmock.h>

#include <cstring>
#include <vector>

#include "host/soc/Soc.h"

namespace quiren::host {

// What an engine reads and writes; goes with the test.
class EngineTest : public testing::Test {
 protected:
  ~EngineTest() override {
    for (const soc::Block& block : blocks_) soc::Release(block.host);
  }

  soc::Block Allocate(size_t size) { return blocks_.emplace_back(soc::Allocate(size)); }

  // Writes through the block's host pointer, but returns its `address`, which is valid until the
  // fixture is destroyed.
  template <class T>
  uint32_t Put(const std::vector<T>& values) {
    const soc::Block block = Allocate(values.size() * sizeof(T));
    std::memcpy(block.host, values.data(), block.size);
    return block.address;
  }

  soc::Memory memory;

 private:
  std::vector<soc::Block> blocks_;
};

}  // namespace quiren::host
