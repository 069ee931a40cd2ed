#pragma once

#include <fcntl.h>
#include <malloc.h>
#include <sys/eventfd.h>
#include <sys/mman.h>

#include <filesystem>
#include <fstream>
#include <limits>
#include <random>
#include <thread>

#include "api/Registrations.h"
#include "common/FileDescriptor.h"
#include "host/platform/LogRecords.h"
#include "host/soc/Soc.h"
#include "runtime/FenceEvent.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"
#include "tests/support/SecondProcess.h"

namespace quiren::test {

// A base for tests that use an accelerator as callers do, through the C interface. All of them run
// the same 8-bit convolution: on files, behind fences, in several threads, and in another process.
// proprietary/platforms/devices/zuna/NetworkTest.cpp shows how to call them.
class ConvolutionTest : public testing::Test {
 protected:
  using Bytes = std::vector<uint8_t>;
  static constexpr size_t kInputSize = 32 * 32 * 16, kOutputSize = 32 * 32 * 32;

  // `machine` is the machine's configuration in JSON, and `target` the accelerator's name in
  // VYKNN_ADAPTER_CONFIG_TARGET.
  ConvolutionTest(const std::string& machine, const char* target)
      : target_(target), machine_(machine) {
    RegisterAll();
  }

  // Returns random bytes, the same for the same seed.
  static Bytes MakeBytes(size_t count, uint32_t seed) {
    std::minstd_rand random(seed);
    Bytes bytes(count);
    for (uint8_t& byte : bytes) byte = random() >> 8;
    return bytes;
  }

  // The convolution, compiled for `target`.
  class Network {
   public:
    explicit Network(const char* target) {
      model_.Finish();
      const Variable variable("VYKNN_ADAPTER_CONFIG_TARGET", target);
      compilation = Create(&model_.model);
      EXPECT_EQ(QuirenCompilation_finish(compilation.get()), 0);
    }

    CompilationPtr compilation;

   private:
    TestModel model_{QUIREN_CONV_2D,
                     {{QUIREN_TENSOR_QUANT8_ASYMM, {1, 32, 32, 16}, {}, true, 0x1p-7f, 128},
                      {QUIREN_TENSOR_QUANT8_ASYMM,
                       {32, 3, 3, 16},
                       MakeBytes(32 * 3 * 3 * 16, 1),
                       false,
                       0x1p-7f,
                       128},
                      Ints(std::vector<int32_t>(32)),
                      I(QUIREN_PADDING_SAME),
                      I(1),
                      I(1),
                      I(0)},
                     {{QUIREN_TENSOR_QUANT8_ASYMM, {1, 32, 32, 32}, {}, false, 0x1p-4f, 128}}};
  };
  static Bytes Compute(const ExecutionPtr& execution, const Bytes& input) {
    return Infer(execution, {input}, {Bytes(kOutputSize)})[0];
  }

  // Stores the compiled network, an input and its output in a file, and runs `tests` in a second
  // process. These have to call ExpectStoredBytes.
  void ExpectSameBytesInAnotherProcess(const char* tests = "*AfterwardsToo*") const {
    const Network network(target_);
    const Bytes stored = Store(network.compilation);
    const Bytes input = MakeBytes(kInputSize, 2);
    const Bytes output = Compute(Start(network.compilation), input);
    const std::string path = testing::TempDir() + "convolution" + std::to_string(getpid());
    {
      std::ofstream file(path, std::ios::binary);
      for (const Bytes& bytes : {input, output, stored}) {
        file.write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
      }
    }
    const Variable variable(kFile, path.c_str());
    EXPECT_TRUE(PassInSecondProcess(tests));
    std::filesystem::remove(path);
  }
  static void ExpectStoredBytes() {
    std::ifstream file(std::getenv(kFile), std::ios::binary);
    const Bytes bytes(std::istreambuf_iterator<char>(file), {});
    const auto output = bytes.begin() + kInputSize;
    const auto stored = output + kOutputSize;
    const Restored restored({stored, bytes.end()});
    ASSERT_EQ(restored.result, 0);
    EXPECT_EQ(Compute(Start(restored.compilation), {bytes.begin(), output}), Bytes(output, stored));
  }

  // Runs the network on a file, which holds its input and output. The last run waits for a fence.
  // `isInSystem`: the machine has Kolvex. Without it, starting a run returns only
  // when the fence has signalled, so that the test has to signal before.
  void ExpectWorkInFilesAndBehindFences(bool isInSystem = true) const {
    const Network network(target_);
    const ExecutionPtr execution = Start(network.compilation);
    const util::FileDescriptor file(memfd_create("operands", MFD_CLOEXEC));
    constexpr size_t kOutputOffset = 64 << 10, kSize = 128 << 10;
    ASSERT_EQ(ftruncate(file.Get(), kSize), 0);
    QuirenMemory* memory = nullptr;
    ASSERT_EQ(QuirenMemory_createFromFd(kSize, PROT_READ | PROT_WRITE, file.Get(), 0, &memory), 0);
    const auto read = [&] {
      Bytes output(kOutputSize);
      EXPECT_EQ(pread(file.Get(), output.data(), output.size(), kOutputOffset), output.size());
      return output;
    };
    const auto write = [&](const Bytes& input) {
      EXPECT_EQ(pwrite(file.Get(), input.data(), input.size(), 0), input.size());
    };
    const Bytes inputs[] = {MakeBytes(kInputSize, 2), MakeBytes(kInputSize, 3)};
    const Bytes expected[] = {Compute(execution, inputs[0]), Compute(execution, inputs[1])};
    EXPECT_NE(expected[0], expected[1]);

    write(inputs[0]);
    QuirenExecution_setInputFromMemory(execution.get(), 0, nullptr, memory, 0, kInputSize);
    QuirenExecution_setOutputFromMemory(execution.get(), 0, nullptr, memory, kOutputOffset,
                                        kOutputSize);
    ASSERT_EQ(QuirenExecution_compute(execution.get()), 0);
    EXPECT_EQ(read(), expected[0]);

    // An execution that has other memory leaves the file alone.
    const ExecutionPtr other = Start(network.compilation);
    EXPECT_EQ(Compute(other, inputs[1]), expected[1]);
    EXPECT_EQ(read(), expected[0]);
    write(inputs[1]);
    ASSERT_EQ(QuirenExecution_compute(execution.get()), 0);
    EXPECT_EQ(read(), expected[1]);
    write(inputs[0]);
    ASSERT_EQ(QuirenExecution_compute(execution.get()), 0);

    const util::FileDescriptor fence(eventfd(0, EFD_CLOEXEC));
    QuirenEvent *before = nullptr, *after = nullptr;
    ASSERT_EQ(QuirenEvent_createFromSyncFenceFd(fence.Get(), &before), 0);
    const auto signal = [&] {
      write(inputs[1]);
      host::soc::SynchronizeFile(file.Get(), /*toDevice=*/true);
      eventfd_write(fence.Get(), 1);
    };
    if (!isInSystem) signal();
    ASSERT_EQ(QuirenExecution_startComputeWithDependencies(execution.get(), &before, 1, 0, &after),
              0);
    if (isInSystem) {
      EXPECT_EQ(read(), expected[0]) << "too early";
      signal();
    }
    EXPECT_EQ(QuirenEvent_wait(after), 0);
    EXPECT_EQ(read(), expected[1]);
    QuirenEvent_free(before);
    QuirenEvent_free(after);
    QuirenMemory_free(memory);
  }

  // Uses files that accelerators can't reach, so that the runtime copies the operands: one that is
  // open for reading only, and one that is larger than the accelerators' memory. Expects the copy
  // to wait for the fence.
  void ExpectToWaitForAFenceBeforeItCopies() const {
    const Network network(target_);
    const ExecutionPtr execution = Start(network.compilation);
    const util::FileDescriptor file(memfd_create("operands", MFD_CLOEXEC));
    const auto write = [&](const Bytes& input) {
      EXPECT_EQ(pwrite(file.Get(), input.data(), input.size(), 0), input.size());
    };
    const Bytes early = MakeBytes(kInputSize, 2), late = MakeBytes(kInputSize, 3);
    const Bytes expected = Compute(execution, late);
    const util::FileDescriptor readable(
        open(fmt::format("/proc/self/fd/{}", file.Get()).c_str(), O_RDONLY | O_CLOEXEC));
    const struct {
      int inputFd;
      off_t outputFileSize;
    } cases[] = {{readable.Get(), kOutputSize}, {file.Get(), std::numeric_limits<off_t>::max()}};
    for (const auto& [inputFd, outputFileSize] : cases) {
      SCOPED_TRACE(outputFileSize);
      write(early);
      const util::FileDescriptor result(memfd_create("results", MFD_CLOEXEC));
      ASSERT_EQ(ftruncate(result.Get(), outputFileSize), 0);
      QuirenMemory *input = nullptr, *output = nullptr;
      ASSERT_EQ(QuirenMemory_createFromFd(kInputSize, PROT_READ, inputFd, 0, &input), 0);
      ASSERT_EQ(
          QuirenMemory_createFromFd(kOutputSize, PROT_READ | PROT_WRITE, result.Get(), 0, &output),
          0);
      QuirenExecution_setInputFromMemory(execution.get(), 0, nullptr, input, 0, kInputSize);
      QuirenExecution_setOutputFromMemory(execution.get(), 0, nullptr, output, 0, kOutputSize);

      const util::FileDescriptor fence(eventfd(0, EFD_CLOEXEC));
      QuirenEvent *before = nullptr, *after = nullptr;
      ASSERT_EQ(QuirenEvent_createFromSyncFenceFd(fence.Get(), &before), 0);
      std::thread writer([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        write(late);
        eventfd_write(fence.Get(), 1);
      });
      EXPECT_EQ(
          QuirenExecution_startComputeWithDependencies(execution.get(), &before, 1, 0, &after), 0);
      writer.join();
      // Wait for the event's fence alone, as another process would that has nothing else.
      int32_t computedFence = -1;
      if (QuirenEvent_getSyncFenceFd(after, &computedFence) == 0) AwaitFence(computedFence);
      Bytes computed(kOutputSize);
      EXPECT_EQ(pread(result.Get(), computed.data(), computed.size(), 0), computed.size());
      EXPECT_EQ(computed, expected);
      close(computedFence);
      QuirenEvent_free(before);
      QuirenEvent_free(after);
      QuirenMemory_free(input);
      QuirenMemory_free(output);
    }
  }

  // Expects networks that run in several threads to free all of their memory.
  void ExpectNothingToStayBehind() const {
    constexpr int kThreads = 4;
    constexpr int kWarmUpRounds = 4;  // the heap may still grow in these
    std::vector<Bytes> inputs, expected;
    uint64_t used = 0;
    for (int i = 0; i < 20; ++i) {
      // Each round has a thread of its own, since the heap keeps much of what a thread frees until
      // the thread ends.
      std::thread([&] {
        const Network network(target_);
        if (i == 0) {
          for (int t = 0; t < kThreads; ++t) {
            inputs.push_back(MakeBytes(kInputSize, t));
            expected.push_back(Compute(Start(network.compilation), inputs.back()));
          }
        }
        std::vector<std::thread> threads;
        for (int t = 0; t < kThreads; ++t) {
          threads.emplace_back([&, t] {
            const ExecutionPtr execution = Start(network.compilation);
            for (int j = 0; j < 3; ++j) {
              EXPECT_EQ(Compute(execution, inputs[t]), expected[t]);
            }
          });
        }
        for (std::thread& thread : threads) thread.join();
        host::TakeLogTexts();
      }).join();
      const uint64_t now = CountBytes();
      if (i == kWarmUpRounds) used = now;
      if (i > kWarmUpRounds) {
        EXPECT_LT(now, used + (16 << 10)) << "each takes 75 KB";
      }
    }
  }

 private:
  // The environment variable that tells the second process where the file is.
  static constexpr char kFile[] = "QUIREN_TEST_NETWORK";

  // Returns how much memory the process and the accelerators use. With sanitizers, the heap isn't
  // counted: they find leaks themselves.
  static uint64_t CountBytes() {
    const auto heap = mallinfo2();
    return heap.uordblks + heap.hblkhd + host::soc::CountBytes();
  }

  const char* const target_;
  const Machine machine_;
};

}  // namespace quiren::test
