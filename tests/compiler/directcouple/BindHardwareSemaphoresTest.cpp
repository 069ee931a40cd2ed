#include <gmock/gmock.h>

#include <cstring>

#include "compiler/directcouple/BindHardwareSemaphores.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/HostDeviceMemoryManager.h"
#include "runtime/RuntimeSettings.h"

namespace quiren::compiler {
namespace {

using dla::BindingAttrs;

// A compiled result with three command buffers of four words each. At first, all bits are 1.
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

  // Lets command buffer `code` wait for a semaphore, or signal it. `semaphore` is an id that the
  // backend has chosen. BindHardwareSemaphores has to choose the number that the hardware knows,
  // and to write it into bits 8 to 15 of the word `word`.
  void AddBinding(size_t code, uint32_t word, uint64_t semaphore,
                  BindingAttrs::Class bindingClass) {
    dla::BindingList& list = result.mCodeInfoTable[code].mBindings;
    list.Add(/*offset=*/4 * word, semaphore, dla::Binding::k32Bits);
    // The word has 2^2 bytes. Its bits 8 to 15 take the lowest 8 bits of the number.
    list.mBindings.back().mAttrs.mValue =
        2 | bindingClass << 4 | uint64_t{8} << 24 | uint64_t{8} << 32 | uint64_t{8} << 40;
  }

  // Returns a word of command buffer `code`.
  uint32_t ReadWord(size_t code, uint32_t word) {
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
  // Buffer 0 signals buffer 1 by the semaphores 100 and 102, and buffer 2 by the semaphore 101.
  AddBinding(/*code=*/0, /*word=*/0, /*semaphore=*/100, BindingAttrs::kSignals);
  AddBinding(/*code=*/1, /*word=*/0, /*semaphore=*/100, BindingAttrs::kWaits);
  AddBinding(/*code=*/0, /*word=*/1, /*semaphore=*/101, BindingAttrs::kSignals);
  AddBinding(/*code=*/2, /*word=*/0, /*semaphore=*/101, BindingAttrs::kWaits);
  // The last word of buffer 0 needs the address of object 7, and no semaphore.
  result.mCodeInfoTable[0].mBindings.Add(/*offset=*/12, /*objId=*/7, dla::Binding::k32Bits);
  AddBinding(/*code=*/0, /*word=*/2, /*semaphore=*/102, BindingAttrs::kSignals);
  AddBinding(/*code=*/1, /*word=*/1, /*semaphore=*/102, BindingAttrs::kWaits);

  // The semaphores 100 and 102 get the number 0, and 101 gets the number 1. The numbers are in bits
  // 8 to 15 of the words, and the other bits are still 1.
  ASSERT_TRUE(BindHardwareSemaphores(result, manager));
  for (const auto& [code, word] : {std::pair(0, 0), {1, 0}, {0, 2}, {1, 1}}) {
    EXPECT_EQ(ReadWord(code, word), 0xFFFF00FF);
  }
  EXPECT_EQ(ReadWord(/*code=*/0, /*word=*/1), 0xFFFF01FF);
  EXPECT_EQ(ReadWord(/*code=*/2, /*word=*/0), 0xFFFF01FF);

  // Only the binding of the address is left, which the runtime applies.
  const dla::BindingList& left = result.mCodeInfoTable[0].mBindings;
  ASSERT_EQ(left.mBindings.size(), 1u);
  EXPECT_EQ(left.mBindings[0].mObjId, 7u);
  EXPECT_EQ(left.mNumPending, 1u);
}

TEST_F(BindHardwareSemaphoresTest, RefusesAWaitWithoutASignal) {
  AddBinding(/*code=*/1, /*word=*/0, /*semaphore=*/100, BindingAttrs::kWaits);
  EXPECT_FALSE(BindHardwareSemaphores(result, manager));
}

// The accelerator would count the signal, and a later network would wait too short.
TEST_F(BindHardwareSemaphoresTest, RefusesASignalWithoutAWait) {
  AddBinding(/*code=*/0, /*word=*/0, /*semaphore=*/100, BindingAttrs::kSignals);
  EXPECT_FALSE(BindHardwareSemaphores(result, manager));
}

}  // namespace
}  // namespace quiren::compiler
