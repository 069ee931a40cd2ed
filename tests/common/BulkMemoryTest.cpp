#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <span>
#include <thread>
#include <vector>

#include "common/BulkMemory.h"

namespace quiren {
namespace {

constexpr uint64_t kMegabyte = 1 << 20;

// Blocks of all sizes come and go in several threads: each keeps what was written to it, and begins
// with zeros where they are asked for, though others had its memory before.
TEST(BulkMemoryTest, BlocksAreTheirOwn) {
  struct Block {
    BulkMemory memory;
    std::span<uint8_t> bytes;
    uint8_t value;
  };
  const auto work = [](uint32_t seed) {
    std::mt19937 random(seed);
    std::vector<Block> blocks(12);
    for (int i = 0; i < 400; ++i) {
      Block& block = blocks[random() % blocks.size()];
      const auto isFilledWith = [&](uint8_t value) {
        return std::ranges::all_of(block.bytes, [&](uint8_t byte) { return byte == value; });
      };
      ASSERT_TRUE(isFilledWith(block.value)) << seed << ", " << i;
      const size_t size = random() % (random() % 8 == 0 ? 5 * kMegabyte : 200'000);
      const bool isZeroed = random() % 2 == 0;
      block.memory = isZeroed ? MakeZeroedBulkMemory(size) : MakeBulkMemory(size);
      ASSERT_TRUE(block.memory);
      ASSERT_EQ(reinterpret_cast<uintptr_t>(block.memory.get()) % 64, 0u);
      block.bytes = {block.memory.get(), size};
      ASSERT_TRUE(!isZeroed || isFilledWith(0)) << seed << ", " << i;
      block.value = static_cast<uint8_t>(random());
      std::ranges::fill(block.bytes, block.value);
    }
  };
  std::vector<std::thread> threads;
  for (uint32_t seed = 1; seed <= 4; ++seed) threads.emplace_back(work, seed);
  for (std::thread& thread : threads) thread.join();
}

TEST(BulkMemoryTest, IsNullWhereThereIsNone) {
  EXPECT_FALSE(MakeBulkMemory(~uint64_t{0}));
  EXPECT_FALSE(MakeZeroedBulkMemory(uint64_t{1} << 62));
  EXPECT_THROW(BulkVector<uint64_t>().reserve(BulkVector<uint64_t>().max_size()), std::bad_alloc);
}

}  // namespace
}  // namespace quiren
