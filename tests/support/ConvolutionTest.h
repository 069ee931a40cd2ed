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
  // In bytes: 32 x 32 pixels with 16 channels, and as many pixels with 32 channels.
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

  // The convolution, compiled for `target`: 3 x 3 pixels, from 16 channels to 32. Inputs and
  // weights stand for numbers from -1 to 1, and outputs for numbers from -8 to 8.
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
                     {{.type = QUIREN_TENSOR_QUANT8_ASYMM,
                       .dimensions = {1, 32, 32, 16},
                       .isInput = true,
                       .scale = 0x1p-7f,
                       .zeroPoint = 128},
                      {.type = QUIREN_TENSOR_QUANT8_ASYMM,  // the filter
                       .dimensions = {32, 3, 3, 16},
                       .value = MakeBytes(32 * 3 * 3 * 16, /*seed=*/1),
                       .scale = 0x1p-7f,
                       .zeroPoint = 128},
                      /*bias=*/Ints(std::vector<int32_t>(32)),
                      I(QUIREN_PADDING_SAME),
                      /*strideW=*/I(1),
                      /*strideH=*/I(1),
                      /*fuse=*/I(0)},
                     {{.type = QUIREN_TENSOR_QUANT8_ASYMM,
                       .dimensions = {1, 32, 32, 32},
                       .scale = 0x1p-4f,
                       .zeroPoint = 128}}};
  };
  // Runs the convolution on `input`, and returns its output.
  static Bytes Compute(const ExecutionPtr& execution, const Bytes& input) {
    return Infer(execution, {input}, {Bytes(kOutputSize)})[0];
  }

  // Stores an input, its output and the compiled network in a file, and runs `tests`, a pattern for
  // --gtest_filter, in a second process. These tests have to call ExpectStoredBytes.
  void ExpectSameBytesInAnotherProcess(const char* tests = "*AfterwardsToo*") const {
    const Network network(target_);
    const Bytes stored = Store(network.compilation);
    const Bytes input = MakeBytes(kInputSize, 2);
    const Bytes output = Compute(Start(network.compilation), input);
    const std::string path = testing::TempDir() + "convolution" + std::to_string(getpid());
    {  // the file is closed before the second process reads it
      std::ofstream file(path, std::ios::binary);
      for (const Bytes& bytes : {input, output, stored}) {
        file.write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
      }
    }
    const Variable variable(kFile, path.c_str());
    EXPECT_TRUE(PassInSecondProcess(tests));
    std::filesystem::remove(path);
  }
  // Runs in the second process. Expects the stored network to compute the stored output.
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
    // The file has the input at its start, and the output from `kOutputOffset` on.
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

    // Run the network on the file.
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

    // The next run reads what has been written to the file since.
    write(inputs[1]);
    ASSERT_EQ(QuirenExecution_compute(execution.get()), 0);
    EXPECT_EQ(read(), expected[1]);

    // Start a run that waits for a fence. Before, leave the output for inputs[0] in the file. It
    // has to stay there until the test writes inputs[1] and signals the fence.
    write(inputs[0]);
    ASSERT_EQ(QuirenExecution_compute(execution.get()), 0);
    const util::FileDescriptor fence(eventfd(0, EFD_CLOEXEC));
    QuirenEvent *before = nullptr, *after = nullptr;
    ASSERT_EQ(QuirenEvent_createFromSyncFenceFd(fence.Get(), &before), 0);
    const auto signal = [&] {
      write(inputs[1]);
      // Callers must do this for an input that they write after the start of a run.
      host::soc::SynchronizeFile(file.Get(), /*toDevice=*/true);
      eventfd_write(fence.Get(), 1);
    };
    if (!isInSystem) signal();
    ASSERT_EQ(QuirenExecution_startComputeWithDependencies(execution.get(), &before, /*count=*/1,
                                                           /*duration=*/0, &after),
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
    } cases[] = {
        {readable.Get(), kOutputSize},  // the input's file is open for reading only
        {file.Get(), std::numeric_limits<off_t>::max()}};  // the output's file is too large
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

      // Write the right input, and signal the fence, only after the run has had time to start. If
      // the runtime copies the input before that, the network computes the output for `early`.
      const util::FileDescriptor fence(eventfd(0, EFD_CLOEXEC));
      QuirenEvent *before = nullptr, *after = nullptr;
      ASSERT_EQ(QuirenEvent_createFromSyncFenceFd(fence.Get(), &before), 0);
      std::thread writer([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        write(late);
        eventfd_write(fence.Get(), 1);
      });
      EXPECT_EQ(QuirenExecution_startComputeWithDependencies(execution.get(), &before, /*count=*/1,
                                                             /*duration=*/0, &after),
                0);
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

  // Compiles the network 20 times, runs it in several threads each time, and expects the process to
  // need hardly more memory than after the first rounds.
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
        host::TakeLogTexts();  // frees the texts, which would count as memory in use
      }).join();
      const uint64_t now = CountBytes();
      if (i == kWarmUpRounds) used = now;
      if (i > kWarmUpRounds) {
        // A single network that isn't freed already exceeds this limit.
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
