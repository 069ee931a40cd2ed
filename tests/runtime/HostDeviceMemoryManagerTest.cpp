#include <gmock/gmock.h>

#include <thread>

#include "qir/serialization/MemoryMap.h"
#include "runtime/HostDeviceMemoryManager.h"

namespace quiren {
namespace {

class HostDeviceMemoryManagerTest : public testing::Test {
 protected:
  uint64_t Allocate(uint64_t size, dla::BufferType type = dla::BufferType::kTemporary) {
    return manager.Allocate(size, type, dla::MemoryAffinity::kDram, nullptr);
  }
  HostDeviceMemoryManager manager{nullptr};
};

// HintFrontendBuffer replaces a buffer's own memory by the caller's, until it is called without an
// address.
TEST_F(HostDeviceMemoryManagerTest, ABufferCanBeTheCallersMemory) {
  const uint64_t buffer = Allocate(8), empty = Allocate(0);
  EXPECT_NE(empty, dla::kNoHandle);
  uint8_t* const ownMemory = manager.GetHostPtr(buffer);

  // The buffer becomes the caller's memory. It can't grow there.
  uint8_t callers[8];
  EXPECT_TRUE(manager.HintFrontendBuffer(buffer, callers, /*descriptor=*/nullptr, sizeof(callers)));
  EXPECT_EQ(manager.GetHostPtr(buffer), callers);
  EXPECT_EQ(manager.GetDeviceAddress(buffer), reinterpret_cast<uintptr_t>(callers));
  EXPECT_TRUE(manager.ReallocateBuffer(buffer, 8));
  EXPECT_FALSE(manager.ReallocateBuffer(buffer, 9));
  EXPECT_EQ(manager.GetHostPtr(buffer), callers);

  EXPECT_TRUE(manager.HintFrontendBuffer(buffer, /*address=*/nullptr, /*descriptor=*/nullptr, 8));
  EXPECT_EQ(manager.GetHostPtr(buffer), ownMemory);
  EXPECT_NE(manager.GetHostPtr(buffer), manager.GetHostPtr(empty));
}

TEST_F(HostDeviceMemoryManagerTest, ABufferGrowsAndNeverShrinks) {
  constexpr uint64_t kLarge = 1 << 20;
  constexpr uint64_t kTooLarge = uint64_t{1} << 60;  // more than any machine has
  const uint64_t buffer = Allocate(8);
  ASSERT_TRUE(manager.ReallocateBuffer(buffer, kLarge));
  uint8_t* const grown = manager.GetHostPtr(buffer);
  grown[kLarge - 1] = 1;  // the last byte must be usable

  // The buffer stays where it is if it should shrink, or if there isn't enough memory.
  EXPECT_TRUE(manager.ReallocateBuffer(buffer, 8));
  EXPECT_FALSE(manager.ReallocateBuffer(buffer, kTooLarge));
  EXPECT_EQ(manager.GetHostPtr(buffer), grown);
  EXPECT_EQ(Allocate(kTooLarge), dla::kNoHandle);
}

// Static buffers, which hold constants, get their memory only from FinalizeAllocation. It allocates
// one block for all that were requested since the last call.
TEST_F(HostDeviceMemoryManagerTest, StaticBuffersLieInOneBlock) {
  constexpr uint64_t kSize = 3 << 20;
  const uint64_t small = Allocate(1, dla::BufferType::kStatic);
  const uint64_t large = Allocate(kSize, dla::BufferType::kStatic);
  ASSERT_TRUE(manager.FinalizeAllocation());
  // The large buffer follows the small one, at the next aligned address.
  EXPECT_EQ(manager.GetHostPtr(large) - manager.GetHostPtr(small), alignof(std::max_align_t));
  // Its last byte is 0 and can be changed.
  EXPECT_EQ(manager.GetHostPtr(large)[kSize - 1]++, 0);

  Allocate(~uint64_t{0}, dla::BufferType::kStatic);
  Allocate(1, dla::BufferType::kStatic);
  EXPECT_FALSE(manager.FinalizeAllocation()) << "the two buffers together are too large";
  EXPECT_TRUE(manager.FinalizeAllocation()) << "the failed buffers must be forgotten";
}

// The runtime needs this, since one thread prepares results while others run them. Here, four
// threads allocate and enlarge buffers, and write to the last byte of each.
TEST_F(HostDeviceMemoryManagerTest, SeveralThreadsCanUseItAtOnce) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([this, i] {
      for (int round = 1; round < 200; ++round) {
        const uint64_t buffer = Allocate(round);
        ASSERT_TRUE(manager.ReallocateBuffer(buffer, 2 * round));
        manager.GetHostPtr(buffer)[2 * round - 1] = i;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace quiren
