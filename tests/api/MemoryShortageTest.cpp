#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <new>

#include "api/InterfaceFrame.h"
#include "api/ModelBuilder.h"
#include "api/Registrations.h"
#include "common/FileDescriptor.h"
#include "tests/support/CallerNetwork.h"

namespace {

// How many allocations succeed before one fails. While it is negative, none fails.
std::atomic<int64_t> allocationsLeft = -1;

}  // namespace

// Sanitizers have a malloc of their own, which can't be replaced.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define CAN_REFUSE_MEMORY
// Replaces the C library's malloc for the whole program and all libraries. `new` would not be
// enough: LLVM's vectors call malloc themselves.
extern "C" void* __libc_malloc(size_t size);
extern "C" void* malloc(size_t size) {
  return allocationsLeft >= 0 && allocationsLeft-- == 0 ? nullptr : __libc_malloc(size);
}
#endif

namespace quiren::test {
namespace {

// The tests repeat a call of the library until it no longer runs out of memory: at first, its first
// allocation fails, then its second one, and so on. Each time, the caller must get a result code.
// Afterwards, networks must compile and run as before.
//
// The parameter is what the machine has besides the CPU.
class MemoryShortageTest : public testing::TestWithParam<const char*> {
 protected:
  void SetUp() override {
#ifndef CAN_REFUSE_MEMORY
    GTEST_SKIP();
#endif
    RegisterAll();
  }

  const Machine machine_{fmt::format(
      R"({{"global": {{"kolvex_present": true, "kolvex_version": 2000000}}, "devices": {{"NEON": {{}}{}}}}})",
      GetParam())};
};

// Compiles a network while an allocation fails.
TEST_P(MemoryShortageTest, EndsNoProcess) {
  const CallerNetwork network(/*isRelaxed=*/true);
  const std::vector<float> classes = network.Run(/*target=*/"");  // with enough memory
  int failures = 0;
  for (int64_t allocations = 0;; ++allocations) {
    const CompilationPtr compilation = Create(network.GetModel());
    allocationsLeft = allocations;
    const int result = QuirenCompilation_finish(compilation.get());
    if (allocationsLeft.exchange(-1) >= 0) break;  // none failed, as there were fewer allocations

    // The library can get by without some of the allocations. If it has compiled the network, it
    // must be possible to store and restore it.
    if (result == QUIREN_NO_ERROR) {
      EXPECT_EQ(Restored(Store(compilation)).result, QUIREN_NO_ERROR) << allocations;
    }
    std::vector<float> computed;
    if (result != QUIREN_NO_ERROR ||
        CallerNetwork::TryToCompute(compilation.get(), computed) != 0) {
      ++failures;
    } else {  // the network may now run in another precision
      EXPECT_THAT(computed, testing::Pointwise(testing::FloatNear(1e-2f), classes));
    }
  }
  EXPECT_GT(failures, 100);  // with far fewer, the test would hardly have tried anything
  EXPECT_EQ(network.Run(/*target=*/""), classes);
}

// Creates an execution while an allocation fails. That loads the compiled network onto the devices.
// Afterwards, another execution of the same compilation must run.
TEST_P(MemoryShortageTest, LeavesACompilationThatRuns) {
  const CallerNetwork network(/*isRelaxed=*/true);
  const std::vector<float> classes = network.Run(/*target=*/"");  // with enough memory
  int failures = 0;
  for (int64_t allocations = 0;; ++allocations) {
    const CompilationPtr compilation = Create(network.GetModel());
    ASSERT_EQ(QuirenCompilation_finish(compilation.get()), QUIREN_NO_ERROR);
    // This option comes too late. It mustn't count even if the library has to compile again,
    // because it couldn't load the network.
    QuirenCompilation_setOptimizationString(compilation.get(), "--opt=none");

    allocationsLeft = allocations;
    const ExecutionPtr execution = Start(compilation);
    if (allocationsLeft.exchange(-1) >= 0) break;  // none failed, as there were fewer allocations
    if (!execution) ++failures;
    ASSERT_EQ(CallerNetwork::Compute(compilation.get()), classes) << allocations;
  }
  EXPECT_GT(failures, 10);  // with far fewer, the test would hardly have tried anything
}

// Makes `value` the value of a new operand of `model`.
void AddModelOperand(QuirenModel& model, const QuirenModel& value) {
  const QuirenOperandType type = {QUIREN_SUBGRAPH, 0, nullptr, 0, 0};
  ASSERT_EQ(QuirenModel_addOperand(&model, &type), QUIREN_NO_ERROR);
  const auto operand = static_cast<uint32_t>(model.graph.operands.size() - 1);
  ASSERT_EQ(QuirenModel_setOperandValueFromModel(&model, operand, &value), QUIREN_NO_ERROR);
}

// If there isn't enough memory to finish a model, the caller can try again. `outer` refers to
// `inner` only through `body`, so QuirenModel_finish has to add `inner` to its list of models. With
// kDebugModel, it also writes the model to the log.
TEST(MemoryShortage, LeavesAModelThatCanBeFinished) {
#ifndef CAN_REFUSE_MEMORY
  GTEST_SKIP();
#endif
  QuirenModel inner, body;
  ASSERT_EQ(QuirenModel_finish(&inner), QUIREN_NO_ERROR);
  AddModelOperand(body, inner);
  ASSERT_EQ(QuirenModel_finish(&body), QUIREN_NO_ERROR);

  int failures = 0;
  for (int64_t allocations = 0;; ++allocations) {
    QuirenModel outer;
    AddModelOperand(outer, body);
    AdapterDebugLevel() = kDebugModel;
    allocationsLeft = allocations;
    const int result = QuirenModel_finish(&outer);
    const bool hadEnoughMemory = allocationsLeft.exchange(-1) >= 0;
    AdapterDebugLevel() = 0;

    if (result != QUIREN_NO_ERROR) {
      ++failures;
      ASSERT_EQ(QuirenModel_finish(&outer), QUIREN_NO_ERROR) << allocations;
    }
    ASSERT_THAT(outer.referencedModels, testing::ElementsAre(&body, &inner)) << allocations;
    if (hadEnoughMemory) break;
  }
  EXPECT_GT(failures, 0);
}

// If there isn't enough memory to set another buffer for an output, the next run still writes to
// the former buffer, and only there.
TEST(MemoryShortage, LeavesTheFormerBuffer) {
#ifndef CAN_REFUSE_MEMORY
  GTEST_SKIP();
#endif
  RegisterAll();
  const ModelPtr model = MakeCastModel();
  const CompilationPtr compilation = Create(model);
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), QUIREN_NO_ERROR);
  const util::FileDescriptor file(memfd_create("output", MFD_CLOEXEC));
  constexpr size_t kSize = 8;  // four floats in half precision
  ASSERT_EQ(ftruncate(file.Get(), kSize), 0);
  QuirenMemory* memory = nullptr;
  ASSERT_EQ(QuirenMemory_createFromFd(kSize, /*protect=*/0, file.Get(), 0, &memory), 0);

  int failures = 0;
  for (int64_t allocations = 0;; ++allocations) {
    const ExecutionPtr execution = Start(compilation);
    const float input[] = {1, 1, 1, 1};
    QuirenExecution_setInput(execution.get(), 0, nullptr, input, sizeof(input));
    uint16_t output[4] = {};
    QuirenExecution_setOutput(execution.get(), 0, nullptr, output, sizeof(output));

    allocationsLeft = allocations;
    const int result =
        QuirenExecution_setOutputFromMemory(execution.get(), 0, nullptr, memory, 0, kSize);
    if (allocationsLeft.exchange(-1) >= 0) break;  // none failed, as there were fewer allocations
    if (result == QUIREN_NO_ERROR) continue;       // the library could get by without it
    ++failures;
    ASSERT_EQ(QuirenExecution_compute(execution.get()), QUIREN_NO_ERROR);
    EXPECT_THAT(output, testing::Each(0x3C00)) << allocations;  // 1 in half precision
  }
  EXPECT_GT(failures, 0);
  QuirenMemory_free(memory);
}

INSTANTIATE_TEST_SUITE_P(Machines, MemoryShortageTest,
                         testing::Values("", R"(, "ZUNA": {"version": 2000000})",
                                         R"(, "VPU": {"attributes": {"fpu": true}})",
                                         R"(, "KIPU": {})", R"(, "GPU": {})", R"(, "IMG": {})"));

}  // namespace
}  // namespace quiren::test
