#include <gmock/gmock.h>

#include <cstring>

#include "compiler/directcouple/BindHardwareSemaphores.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/HostDeviceMemoryManager.h"
#include "runtime/RuntimeSettings.h"

namespace quiren::compiler {
namespace {

using dla::BindingAttrs;

// A result with three command buffers of four words each.
class BindHardwareSemaphoresTest : public testing::Test {
 protected:
  BindHardwareSemaphoresTest() {
    for (uint64_t id : {1, 2, 3}) {
      dla::BufferRecord buffer;
      buffer.targetSize = 16;
      buffer.bufferType = dla::BufferType::kCode;
      const uint64_t handle = manager.Allocate(buffer, nullptr);
      std::memset(manager.GetHostPtr(handle), 0xFF, 16);
      result.mMemoryMap.AddCodeObject(id, 16, handle);
      result.mCodeInfoTable.push_back({id, {}});
    }
  }

  // Lets command buffer `code` wait for a semaphore, or signal it. The number of the semaphore
  // belongs into bits 8 to 15 of `word`.
  void Add(size_t code, uint32_t word, uint64_t semaphore, BindingAttrs::Class bindingClass) {
    dla::BindingList& list = result.mCodeInfoTable[code].mBindings;
    list.Add(4 * word, semaphore, 2);
    // The word has 2^2 bytes. Its bits 8 to 15 take the lowest 8 bits of the number.
    list.mBindings.back().mAttrs.mValue =
        2 | bindingClass << 4 | uint64_t{8} << 24 | uint64_t{8} << 32 | uint64_t{8} << 40;
  }

  uint32_t Read(size_t code, uint32_t word) {
    uint32_t value;
    const auto address = [this](uint64_t handle) { return manager.GetHostPtr(handle); };
    std::memcpy(&value, result.GetCodeHostAddress(address, code) + 4 * word, 4);
    return value;
  }

  RuntimeSettings settings;
  HostDeviceMemoryManager manager{&settings};
  dla::CompiledResult result;
};

TEST_F(BindHardwareSemaphoresTest, AllSignalsFromOneBufferToAnotherHaveTheSameNumber) {
  Add(0, 0, 100, BindingAttrs::kSignals);
  Add(1, 0, 100, BindingAttrs::kWaits);
  Add(0, 1, 101, BindingAttrs::kSignals);
  Add(2, 0, 101, BindingAttrs::kWaits);
  result.mCodeInfoTable[0].mBindings.Add(12, 7, 2);  // the address of an object
  Add(0, 2, 102, BindingAttrs::kSignals);
  Add(1, 1, 102, BindingAttrs::kWaits);

  ASSERT_TRUE(BindHardwareSemaphores(result, manager));
  for (const auto& [code, word] : {std::pair(0, 0), {1, 0}, {0, 2}, {1, 1}}) {
    EXPECT_EQ(Read(code, word), 0xFFFF00FF);
  }
  EXPECT_EQ(Read(0, 1), 0xFFFF01FF);
  EXPECT_EQ(Read(2, 0), 0xFFFF01FF);

  // Only the binding of the address is left.
  const dla::BindingList& left = result.mCodeInfoTable[0].mBindings;
  ASSERT_EQ(left.mBindings.size(), 1u);
  EXPECT_EQ(left.mBindings[0].mObjId, 7u);
  EXPECT_EQ(left.mNumPending, 1u);
}

TEST_F(BindHardwareSemaphoresTest, RefusesAWaitWithoutASignal) {
  Add(1, 0, 100, BindingAttrs::kWaits);
  EXPECT_FALSE(BindHardwareSemaphores(result, manager));
}

// The accelerator would count the signal, and a later network would wait too short.
TEST_F(BindHardwareSemaphoresTest, RefusesASignalWithoutAWait) {
  Add(0, 0, 100, BindingAttrs::kSignals);
  EXPECT_FALSE(BindHardwareSemaphores(result, manager));
}

}  // namespace
}  // namespace quiren::compiler
