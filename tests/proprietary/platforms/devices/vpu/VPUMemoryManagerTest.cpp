#include <gmock/gmock.h>
#include <sys/mman.h>
#include <unistd.h>

#include <thread>

#include "common/FileDescriptor.h"
#include "host/platform/LogRecords.h"
#include "proprietary/platforms/devices/kolvex/KolvexSession.h"
#include "tests/proprietary/platforms/devices/vpu/FaultyDriver.h"

namespace quiren::test {
namespace {

using dla::BufferType;
using dla::kNoHandle;
using testing::ElementsAre;

// Allocates buffers for the third generation of the VPU, a DSP for images. The calls of its driver
// library can fail.
class VPUMemoryManagerTest : public testing::Test {
 protected:
  VPUMemoryManagerTest() {
    driverFaults = {};
    host::TakeLogTexts();
  }

  // Returns the handle of a new buffer of `size` bytes, or kNoHandle if that fails. The handles are
  // 0, 1, 2 and so on.
  uint64_t Allocate(uint64_t size, BufferType type) {
    return manager_.Allocate(size, type, dla::MemoryAffinity::kDram, nullptr);
  }

  platforms::vpu::V3_0::VPUMemoryManager manager_{
      nullptr, std::make_unique<platforms::vpu::V3_0::XrpDevice>(
                   driver_faults::MakeLibrary(), platforms::kolvex::KolvexSession::Open())};
};

// Buffers for temporary tensors and constants are collected. FinalizeAllocation allocates one block
// for all that came since the last call. Each buffer begins at a new page of 4096 bytes.
TEST_F(VPUMemoryManagerTest, PutsTemporariesAndConstantsIntoOnePool) {
  ASSERT_TRUE(manager_.FinalizeAllocation()) << "there is nothing to allocate yet";

  // Two blocks can't be allocated. Their buffers, 0 and 1, aren't part of the next block.
  ASSERT_EQ(Allocate(100, BufferType::kTemporary), 0u);
  driverFaults.failingAllocations = 1;
  EXPECT_FALSE(manager_.FinalizeAllocation());
  EXPECT_EQ(Allocate(~uint32_t{0}, BufferType::kTemporary), 1u);
  EXPECT_FALSE(manager_.FinalizeAllocation()) << "its size overflows 32 bits when it is rounded up";
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: Failed to allocate static and temporary pool with size 4096",
                          "ERROR: Failed to allocate static and temporary pool with size "
                          "4294967296"));

  // The buffers 2, 3 and 4 share a block. They take one, two and one of its pages, so they begin at
  // the pages 0, 1 and 3.
  Allocate(100, BufferType::kTemporary);
  Allocate(5000, BufferType::kTemporary);
  Allocate(4096, BufferType::kStatic);
  ASSERT_TRUE(manager_.FinalizeAllocation());
  const uint64_t pool = manager_.GetDeviceAddress(2);
  EXPECT_NE(pool, 0u);
  EXPECT_EQ(manager_.GetDeviceAddress(3), pool + 4096);
  EXPECT_EQ(manager_.GetDeviceAddress(4), pool + 3 * 4096);
  EXPECT_EQ(manager_.GetHostPtr(4), manager_.GetHostPtr(2) + 3 * 4096);

  // A buffer in such a block can't grow beyond the 100 bytes that it was allocated with.
  EXPECT_TRUE(manager_.ReallocateBuffer(2, 100));
  EXPECT_FALSE(manager_.ReallocateBuffer(2, 101));
}

// Asks for unusable buffers, then for information about buffers that don't exist.
TEST_F(VPUMemoryManagerTest, RefusesWhatDoesntExist) {
  EXPECT_EQ(Allocate(1, BufferType{6}), kNoHandle) << "there is no such type";
  EXPECT_EQ(Allocate(uint64_t{1} << 32, BufferType::kInput), kNoHandle) << "sizes have 32 bits";
  driverFaults.failingAllocations = 1;
  EXPECT_EQ(Allocate(1, BufferType::kInput), kNoHandle);

  // Now there is only the buffer 0.
  EXPECT_EQ(Allocate(1, BufferType::kInput), 0u);
  for (const uint64_t handle : {uint64_t{1}, kNoHandle}) {
    EXPECT_EQ(manager_.GetHostPtr(handle), nullptr);
    EXPECT_EQ(manager_.GetDeviceAddress(handle), 0u);
    EXPECT_FALSE(manager_.ReallocateBuffer(handle, 1));
    EXPECT_FALSE(manager_.IsION(handle));
    EXPECT_FALSE(manager_.HintFrontendBuffer(handle, nullptr, nullptr, /*size=*/1));
  }
}

// The driver fails to move a buffer to a file of the caller, and then also fails to move it back.
// So the buffer may still lie in the file, and has to move back before it is used again.
TEST_F(VPUMemoryManagerTest, TriesAgainToLeaveMemoryOfTheCaller) {
  constexpr uint32_t kSize = 4096;
  const util::FileDescriptor file(memfd_create("input", MFD_CLOEXEC));
  ASSERT_EQ(ftruncate(file.Get(), kSize), 0);
  IoBufferDescriptor descriptor;
  descriptor.length = kSize;
  descriptor.fd = file.Get();
  const uint64_t buffer = Allocate(kSize, BufferType::kInput);

  driverFaults.failingMoves = 3;
  EXPECT_FALSE(manager_.HintFrontendBuffer(buffer, nullptr, &descriptor, sizeof(descriptor)));
  EXPECT_FALSE(manager_.HintFrontendBuffer(buffer, nullptr, nullptr, kSize));
  EXPECT_TRUE(manager_.HintFrontendBuffer(buffer, nullptr, nullptr, kSize));
  EXPECT_FALSE(manager_.IsION(buffer));
}

// Four threads allocate buffers at the same time. Each enlarges a buffer of its own and fills it
// with the thread's number, `t`. No other thread may overwrite it.
TEST_F(VPUMemoryManagerTest, ServesSeveralThreads) {
  std::vector<std::thread> threads;
  for (int t = 1; t <= 4; ++t) {
    threads.emplace_back([this, t] {
      for (int i = 0; i < 50; ++i) {
        const uint64_t own = Allocate(/*size=*/t, BufferType::kInput);
        const uint64_t temporary = Allocate(/*size=*/t, BufferType::kTemporary);
        ASSERT_TRUE(manager_.FinalizeAllocation());
        ASSERT_TRUE(manager_.ReallocateBuffer(own, 5000));
        std::fill_n(manager_.GetHostPtr(own), 5000, t);
        // Commands refer to a buffer by its handle.
        EXPECT_EQ(manager_.GetDevBufferRef(temporary), temporary);
        EXPECT_EQ(manager_.GetHostPtr(own)[4999], t);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace quiren::test
