#include <gmock/gmock.h>
#include <sys/eventfd.h>
#include <sys/mman.h>

#include <array>
#include <chrono>
#include <thread>

#include "api/Event.h"
#include "api/Executor.h"
#include "api/HmpTimeInfo.h"
#include "api/InterfaceFrame.h"
#include "api/ModelBuilder.h"
#include "api/QoSHints.h"
#include "api/Registrations.h"
#include "common/FileDescriptor.h"
#include "host/platform/LogRecords.h"
#include "runtime/Frame.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/support/HardwareBuffer.h"
#include "tests/support/TestDevice.h"
#include "tests/support/TestNetwork.h"

// Tests what executions do with the caller's buffers, memory objects and fences.

namespace quiren::test {
namespace {

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using util::FileDescriptor;

using Vector = std::vector<int32_t>;
constexpr int kVectorSize = 4 * sizeof(int32_t);  // the bytes of an input or output

// Runs a network on a TestDevice, which adds its two inputs. The test makes the compiled network
// itself.
class ExecutionTest : public testing::Test {
 protected:
  static constexpr TargetId::Kind kKind = TargetId::KIPU;

  ExecutionTest() { TestDevice::Register(kKind); }

  // Loads the network. Inputs and outputs have four integers. A test can give the output other
  // dimensions: those in the model, and those that the compiled network has.
  void Load(std::vector<uint32_t> outputDims = {4}, qir::Dimensions compiledDims = {4}) {
    const auto add = [this](std::vector<uint32_t> dims) {
      OperandRecord operand;
      operand.type = QUIREN_TENSOR_INT32;
      operand.dimensions = std::move(dims);
      model.graph.operands.push_back(operand);
    };
    add({4});
    add({4});
    add(std::move(outputDims));
    model.graph.inputIndexes = {0, 1};
    model.graph.outputIndexes = {2};
    TestNetwork network;
    network.Add(kKind, {{0}, {1}}, {{.link = 0, .dims = compiledDims, .bufferSize = 256}});
    runtime = Runtime::CreateDefault();
    ASSERT_TRUE(runtime->SetCompiledNetwork(network.Take()));
    ASSERT_TRUE(runtime->Prepare());
    execution.emplace(*runtime, model, hints, times);
    host::TakeLogTexts();
  }

  int SetInput(int32_t index, const Vector& values) {
    return QuirenExecution_setInput(&*execution, index, nullptr, values.data(),
                                    sizeof(int32_t) * values.size());
  }
  int SetOutput(Vector& values) {
    return QuirenExecution_setOutput(&*execution, 0, nullptr, values.data(),
                                     sizeof(int32_t) * values.size());
  }

  ModelBuilder model;
  QoSHints hints;
  HmpTimeInfo times{nullptr, false};
  std::unique_ptr<Runtime> runtime;
  std::optional<QuirenExecution> execution;
  const Vector ones = {1, 2, 3, 4}, tens = {10, 20, 30, 40};
  Vector output = Vector(4);
};

TEST_F(ExecutionTest, RefusesWhatItCantUse) {
  Load();
  EXPECT_EQ(SetInput(0, ones), 0);
  EXPECT_EQ(QuirenExecution_compute(&*execution), QUIREN_BAD_STATE);
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: Input 1 was never set"));

  const uint32_t dims[] = {5};
  const QuirenOperandType other = {QUIREN_TENSOR_INT32, 1, dims, 0, 0};
  EXPECT_EQ(QuirenExecution_setInput(&*execution, 0, &other, tens.data(), 20), QUIREN_BAD_DATA);
  EXPECT_EQ(QuirenExecution_setInput(&*execution, 0, nullptr, nullptr, 4), QUIREN_BAD_DATA);
  EXPECT_EQ(QuirenExecution_setOutput(&*execution, 0, nullptr, nullptr, 0), QUIREN_UNEXPECTED_NULL);
  EXPECT_EQ(SetInput(0, Vector(3)), QUIREN_BAD_DATA);
  EXPECT_EQ(SetInput(2, ones), QUIREN_BAD_DATA);
  EXPECT_EQ(SetInput(-1, ones), QUIREN_BAD_DATA);
  Vector tooSmall(3);
  EXPECT_EQ(SetOutput(tooSmall), 0);
  EXPECT_EQ(SetInput(1, tens), 0);
  EXPECT_EQ(QuirenExecution_compute(&*execution), QUIREN_OUTPUT_INSUFFICIENT_SIZE);

  // The refused calls haven't changed the inputs that were set before.
  EXPECT_EQ(SetOutput(output), 0);
  EXPECT_EQ(QuirenExecution_compute(&*execution), 0);
  EXPECT_THAT(output, ElementsAre(11, 22, 33, 44));
}

TEST_F(ExecutionTest, ChecksItsHints) {
  Load();
  EXPECT_EQ(QuirenExecution_setBoostHint(&*execution, 100), 0);
  EXPECT_EQ(QuirenExecution_setBoostHint(&*execution, 101), QUIREN_BAD_DATA);
  EXPECT_EQ(hints.boostHint, 100);
  host::TakeLogTexts();
  EXPECT_EQ(QuirenExecution_setLoopTimeout(&*execution, 15'000'000'000), 0);
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre());
  EXPECT_EQ(QuirenExecution_setLoopTimeout(&*execution, 15'000'000'001), 0);
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre(StartsWith("WARNING: ")));
}

// A device that remembers how long loops may take.
struct TimedDevice : TestDevice {
  using TestDevice::TestDevice;
  bool Execute(dla::CompiledResult&, const ExecutionOptions& options, SubgraphQoSInfo*) override {
    loopTimeouts.push_back(options.loopTimeoutMs);
    return true;
  }
  static inline std::vector<uint32_t> loopTimeouts;
};

TEST_F(ExecutionTest, LoopTimeoutsAreRoundedToMilliseconds) {
  TestDevice::Register<TimedDevice>(kKind);
  Load();
  SetInput(0, ones);
  SetInput(1, tens);
  QuirenExecution_compute(&*execution);
  for (const uint64_t nanoseconds : {uint64_t{0}, uint64_t{1}, uint64_t{1'999'999}, ~uint64_t{0}}) {
    QuirenExecution_setLoopTimeout(&*execution, nanoseconds);
    QuirenExecution_compute(&*execution);
  }
  EXPECT_THAT(TimedDevice::loopTimeouts, ElementsAre(2000, 0, 1, 1, 15000));
}

// A device for a network that keeps its state in the second input: after each run, the output
// becomes this input.
struct RememberingDevice : TestDevice {
  using TestDevice::TestDevice;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override {
    return TestDevice::Execute(result, options, qos) &&
           GetSettings().runtime->SetInferenceInput(1, GetOperands(result)[0], kVectorSize, nullptr,
                                                    true);
  }
};

TEST_F(ExecutionTest, StateStaysUntilItIsSetAgain) {
  TestDevice::Register<RememberingDevice>(kKind);
  Load();
  ASSERT_EQ(SetInput(0, ones) + SetInput(1, tens) + SetOutput(output), 0);
  for (const int32_t expected : {11, 12, 13}) {
    ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
    EXPECT_EQ(output[0], expected);
  }
  ASSERT_EQ(SetInput(1, tens), 0);
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
  EXPECT_EQ(output[0], 11);
}

// A device with an output whose dimensions are only known after the run.
struct ShapeDevice : TestDevice {
  using TestDevice::TestDevice;
  bool FitDynamicShape(dla::CompiledResult& result) override {
    result.SetObjectRuntimeDims(result.mIOOpndToTensorMap.mOutputMap.begin()->second[0].mId, dims);
    return true;
  }
  static inline qir::Dimensions dims;
};

TEST_F(ExecutionTest, OutputsHaveTheRankOfTheModel) {
  TestDevice::Register<ShapeDevice>(kKind);
  Load({1, 0}, {1, 1, qir::kDynamic});
  output.resize(64);
  ASSERT_EQ(SetInput(0, ones) + SetInput(1, tens) + SetOutput(output), 0);
  uint32_t rank = 0, dims[2] = {};
  EXPECT_EQ(QuirenExecution_getOutputOperandRank(&*execution, 0, &rank), QUIREN_BAD_STATE);

  ShapeDevice::dims = {1, 1, 5};
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
  EXPECT_EQ(QuirenExecution_getOutputOperandRank(&*execution, 0, &rank), 0);
  EXPECT_EQ(rank, 2u);
  EXPECT_EQ(QuirenExecution_getOutputOperandDimensions(&*execution, 0, dims), 0);
  EXPECT_THAT(dims, ElementsAre(1, 5));

  ShapeDevice::dims = {2, 3, 5};
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
  EXPECT_EQ(QuirenExecution_getOutputOperandDimensions(&*execution, 0, dims), QUIREN_BAD_DATA);
  EXPECT_EQ(QuirenExecution_getOutputOperandDimensions(&*execution, 1, dims), QUIREN_BAD_DATA);
}

// ---- Memory objects -----------------------------------------------------------------------------

struct FreeMemory {
  void operator()(QuirenMemory* memory) const { QuirenMemory_free(memory); }
};
using MemoryPtr = std::unique_ptr<QuirenMemory, FreeMemory>;

MemoryPtr MakeMemory(const FileDescriptor& file, size_t size, size_t offset,
                     int32_t protect = PROT_READ) {
  QuirenMemory* memory = nullptr;
  EXPECT_EQ(QuirenMemory_createFromFd(size, protect, file.Get(), offset, &memory), 0);
  return MemoryPtr(memory);
}
MemoryPtr MakeMemory(const HardwareBufferPtr& buffer) {
  QuirenMemory* memory = nullptr;
  EXPECT_EQ(QuirenMemory_createFromAHardwareBuffer(buffer.get(), &memory), 0);
  return MemoryPtr(memory);
}

FileDescriptor MakeFile(size_t size) {
  FileDescriptor file(memfd_create("memory", MFD_CLOEXEC));
  EXPECT_EQ(ftruncate(file.Get(), size), 0);
  return file;
}

TEST_F(ExecutionTest, WorksInAFile) {
  Load();
  const FileDescriptor file = MakeFile(8192);
  // The input lies somewhere in a memory object that begins anywhere in the file. The output lies
  // at the very end of another one.
  constexpr size_t kInputMemory = 4100, kInputOffset = 28, kOutputOffset = 4096 - kVectorSize;
  ASSERT_EQ(pwrite(file.Get(), ones.data(), kVectorSize, kInputMemory + kInputOffset), kVectorSize);
  const MemoryPtr inputs = MakeMemory(file, 100, kInputMemory), outputs = MakeMemory(file, 4096, 0);
  ASSERT_EQ(QuirenExecution_setInputFromMemory(&*execution, 0, nullptr, inputs.get(), kInputOffset,
                                               kVectorSize),
            0);
  ASSERT_EQ(SetInput(1, tens), 0);
  ASSERT_EQ(QuirenExecution_setOutputFromMemory(&*execution, 0, nullptr, outputs.get(),
                                                kOutputOffset, kVectorSize),
            0);
  for (const int32_t expected : {11, 15}) {
    ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
    ASSERT_EQ(pread(file.Get(), output.data(), kVectorSize, kOutputOffset), kVectorSize);
    EXPECT_EQ(output[0], expected);
    const int32_t five = 5;
    ASSERT_EQ(pwrite(file.Get(), &five, 4, kInputMemory + kInputOffset), 4);
  }
}

// The CPU writes five floats, and an accelerator writes bytes behind them, in the same cache line.
TEST(ExecutionMemoryTest, TwoDevicesWriteToOneCacheLine) {
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                            "devices": {"NEON": {}, "ZUNA": {"version": 2000000}}})");
  RegisterAll();
  QuirenModel* created = nullptr;
  QuirenModel_create(&created);
  const ModelPtr model(created);
  const uint32_t dims[] = {1, 1, 1, 5}, operands[] = {0, 1, 2, 3};
  for (const int32_t type : {QUIREN_TENSOR_FLOAT32, QUIREN_TENSOR_QUANT8_ASYMM}) {
    const QuirenOperandType image = {type, 4, dims, type == QUIREN_TENSOR_FLOAT32 ? 0.f : 1.f, 0};
    for (int i = 0; i < 2; ++i) QuirenModel_addOperand(created, &image);
  }
  for (const int i : {0, 2}) {
    QuirenModel_addOperation(created, QUIREN_RELU, 1, &operands[i], 1, &operands[i + 1]);
  }
  const uint32_t inputs[] = {0, 2}, outputs[] = {1, 3};
  QuirenModel_identifyInputsAndOutputs(created, 2, inputs, 2, outputs);
  ASSERT_EQ(QuirenModel_finish(created), 0);
  const CompilationPtr compilation = Create(model);
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);

  const ExecutionPtr execution = Start(compilation);
  const FileDescriptor file = MakeFile(64);
  const MemoryPtr memory = MakeMemory(file, 64, 0, PROT_READ | PROT_WRITE);
  std::array<float, 5> floats;
  std::array<uint8_t, 5> bytes;
  QuirenExecution_setInput(execution.get(), 0, nullptr, &floats, sizeof floats);
  QuirenExecution_setInput(execution.get(), 1, nullptr, &bytes, sizeof bytes);
  QuirenExecution_setOutputFromMemory(execution.get(), 0, nullptr, memory.get(), 0, sizeof floats);
  QuirenExecution_setOutputFromMemory(execution.get(), 1, nullptr, memory.get(), 32, sizeof bytes);
  for (int i = 1; i < 20; ++i) {
    floats.fill(i);
    bytes.fill(100 + i);
    ASSERT_EQ(QuirenExecution_compute(execution.get()), 0);
    decltype(floats) first;
    decltype(bytes) second;
    ASSERT_EQ(pread(file.Get(), &first, sizeof first, 0), sizeof first);
    ASSERT_EQ(pread(file.Get(), &second, sizeof second, 32), sizeof second);
    EXPECT_EQ(first, floats);
    EXPECT_EQ(second, bytes);
  }
}

// Files such as /dev/zero have no size: a memory object can begin anywhere in them.
TEST_F(ExecutionTest, WorksBehindTheStartOfADevice) {
  Load();
  const FileDescriptor zeros(open("/dev/zero", O_RDWR | O_CLOEXEC));
  const MemoryPtr memory = MakeMemory(zeros, 4096, 8192);
  ASSERT_EQ(
      QuirenExecution_setInputFromMemory(&*execution, 0, nullptr, memory.get(), 0, kVectorSize), 0);
  ASSERT_EQ(SetInput(1, tens) + SetOutput(output), 0);
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
  EXPECT_EQ(output, tens);
}

// The output begins one element behind the input. If the device wrote there directly, it would
// change elements that it has yet to read.
TEST_F(ExecutionTest, AnOutputMayOverlapAnInput) {
  constexpr size_t kWhole = 256;  // what the output's buffer has; with less, the device gets a copy
  Load();
  Vector shared = ones;
  shared.resize(1 + kWhole / 4);
  ASSERT_EQ(QuirenExecution_setInput(&*execution, 0, nullptr, &shared[0], kVectorSize), 0);
  ASSERT_EQ(SetInput(1, tens), 0);
  ASSERT_EQ(QuirenExecution_setOutput(&*execution, 0, nullptr, &shared[1], kWhole), 0);
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
  shared.resize(5);
  EXPECT_THAT(shared, ElementsAre(1, 11, 22, 33, 44));

  const FileDescriptor file = MakeFile(4096), sameFile(dup(file.Get()));
  ASSERT_EQ(pwrite(file.Get(), ones.data(), kVectorSize, 128), kVectorSize);
  const MemoryPtr from = MakeMemory(file, 4096, 0), to = MakeMemory(sameFile, 4000, 32);
  ASSERT_EQ(
      QuirenExecution_setInputFromMemory(&*execution, 0, nullptr, from.get(), 128, kVectorSize), 0);
  ASSERT_EQ(QuirenExecution_setOutputFromMemory(&*execution, 0, nullptr, to.get(), 100, kWhole), 0);
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
  ASSERT_EQ(pread(file.Get(), output.data(), kVectorSize, 132), kVectorSize);
  EXPECT_THAT(output, ElementsAre(11, 22, 33, 44));

  // The output is the same file again, but through the caller's own mapping.
  ASSERT_EQ(pwrite(file.Get(), ones.data(), kVectorSize, 128), kVectorSize);
  auto* mapped =
      static_cast<uint8_t*>(mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED, file.Get(), 0));
  ASSERT_NE(mapped, MAP_FAILED);
  ASSERT_EQ(QuirenExecution_setOutput(&*execution, 0, nullptr, mapped + 132, kWhole), 0);
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
  ASSERT_EQ(pread(file.Get(), output.data(), kVectorSize, 132), kVectorSize);
  EXPECT_THAT(output, ElementsAre(11, 22, 33, 44));
  munmap(mapped, 4096);
}

TEST_F(ExecutionTest, KeepsCachesCoherentAroundAnInference) {
  Load();
  const FileDescriptor file = MakeFile(4096);
  const MemoryPtr memory = MakeMemory(file, 4096, 0);
  for (const int i : {0, 1}) {
    ASSERT_EQ(
        QuirenExecution_setInputFromMemory(&*execution, i, nullptr, memory.get(), 0, kVectorSize),
        0);
  }
  const auto countSections = FindPlatformFunction<uint64_t()>("QuirenHost_getTraceSectionCount");
  const uint64_t before = countSections();
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
  // The call itself, and a flush of the file before and after the run.
  EXPECT_EQ(countSections() - before, 3u);
  EXPECT_EQ(FindPlatformFunction<int()>("QuirenHost_getTraceDepth")(), 0);
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre());
}

TEST_F(ExecutionTest, NeverLeavesTheMemory) {
  Load();
  const FileDescriptor file = MakeFile(4096), fence(eventfd(0, 0));
  const MemoryPtr whole = MakeMemory(file, 4096, 0), tooLong = MakeMemory(file, 4096, 4096),
                  noFile = MakeMemory(fence, 4096, 0);
  const struct {
    const MemoryPtr& memory;
    size_t offset, length;
    bool isInside;
  } cases[] = {
      {whole, 0, 4096, true},  {whole, 4080, 16, true},      {whole, 4081, 16, false},
      {whole, 0, 4097, false}, {whole, SIZE_MAX, 16, false}, {whole, 16, SIZE_MAX, false},
      {tooLong, 0, 16, false}, {noFile, 0, 16, false},
  };
  for (const auto& [memory, offset, length, isInside] : cases) {
    const int result = isInside ? QUIREN_NO_ERROR : QUIREN_BAD_DATA;
    EXPECT_EQ(
        QuirenExecution_setInputFromMemory(&*execution, 0, nullptr, memory.get(), offset, length),
        result)
        << offset << " " << length;
    EXPECT_EQ(
        QuirenExecution_setOutputFromMemory(&*execution, 0, nullptr, memory.get(), offset, length),
        result);
  }
  QuirenMemory* memory = whole.get();
  EXPECT_EQ(QuirenMemory_createFromFd(0, PROT_READ, 3, 0, &memory), QUIREN_BAD_DATA);
  EXPECT_EQ(memory, nullptr);
  EXPECT_EQ(QuirenMemory_createFromFd(16, PROT_READ, -1, 0, &memory), QUIREN_BAD_DATA);
  EXPECT_EQ(QuirenMemory_createFromFd(16, PROT_READ, 3, SIZE_MAX, &memory), QUIREN_BAD_DATA);
}

TEST_F(ExecutionTest, WorksInAHardwareBuffer) {
  Load();
  const HardwareBufferPtr blob = MakeHardwareBuffer(AHARDWAREBUFFER_FORMAT_BLOB, 4096);
  const MemoryPtr memory = MakeMemory(blob);
  const auto set = [this](const MemoryPtr& memory, size_t offset) {
    return QuirenExecution_setInputFromMemory(&*execution, 0, nullptr, memory.get(), offset,
                                              kVectorSize);
  };
  ASSERT_EQ(set(memory, 16), 0);
  ASSERT_EQ(SetInput(1, tens), 0);
  ASSERT_EQ(
      QuirenExecution_setOutputFromMemory(&*execution, 0, nullptr, memory.get(), 4080, kVectorSize),
      0);
  for (const int32_t value : {1, 2}) {
    {
      const HardwareBufferLock lock(blob);
      static_cast<int32_t*>(lock.GetAddress())[4] = value;
      EXPECT_EQ(QuirenExecution_compute(&*execution), QUIREN_OP_FAILED);
    }
    ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
    const HardwareBufferLock lock(blob);
    ASSERT_NE(lock.GetAddress(), nullptr);
    EXPECT_EQ(static_cast<int32_t*>(lock.GetAddress())[1020], 10 + value);
  }

  constexpr uint32_t kPixels = AHARDWAREBUFFER_FORMAT_R8G8B8A8_UNORM;
  const HardwareBufferPtr dense = MakeHardwareBuffer(kPixels, 64, 32),
                          padded = MakeHardwareBuffer(kPixels, 65, 32);
  EXPECT_EQ(set(MakeMemory(dense), 8192 - 16), 0);
  EXPECT_EQ(set(MakeMemory(dense), 8192 - 15), QUIREN_BAD_DATA);
  EXPECT_EQ(set(MakeMemory(padded), 0), QUIREN_BAD_DATA);
}

TEST_F(ExecutionTest, ANewStateWaitsUntilItsBufferCanBeRead) {
  TestDevice::Register<RememberingDevice>(kKind);
  Load();
  ASSERT_EQ(SetInput(0, ones) + SetInput(1, tens) + SetOutput(output), 0);
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);

  // The caller sets the state again, in a hardware buffer that is still locked at first.
  const HardwareBufferPtr buffer = MakeHardwareBuffer(AHARDWAREBUFFER_FORMAT_BLOB, kVectorSize);
  const MemoryPtr memory = MakeMemory(buffer);
  ASSERT_EQ(
      QuirenExecution_setInputFromMemory(&*execution, 1, nullptr, memory.get(), 0, kVectorSize), 0);
  {
    const HardwareBufferLock lock(buffer);
    *static_cast<int32_t*>(lock.GetAddress()) = 100;
    EXPECT_EQ(QuirenExecution_compute(&*execution), QUIREN_OP_FAILED);
  }
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
  EXPECT_EQ(output[0], 101);
}

// ---- Fences -------------------------------------------------------------------------------------

struct FreeEvent {
  void operator()(QuirenEvent* event) const { QuirenEvent_free(event); }
};
using EventPtr = std::unique_ptr<QuirenEvent, FreeEvent>;

EventPtr MakeEvent(const FileDescriptor& fence) {
  QuirenEvent* event = nullptr;
  EXPECT_EQ(QuirenEvent_createFromSyncFenceFd(fence.Get(), &event), 0);
  return EventPtr(event);
}

TEST_F(ExecutionTest, WaitsForAllItsDependencies) {
  Load();
  ASSERT_EQ(SetInput(0, ones) + SetInput(1, tens) + SetOutput(output), 0);
  std::vector<FileDescriptor> fences;
  std::vector<EventPtr> events;
  std::vector<const QuirenEvent*> dependencies;
  for (int i = 0; i < 3; ++i) {
    fences.emplace_back(eventfd(0, EFD_CLOEXEC));
    events.push_back(MakeEvent(fences.back()));
    dependencies.push_back(events.back().get());
  }
  std::atomic<int> signalled = 0;
  std::thread signaller([&] {
    for (const int i : {2, 0, 1}) {
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
      ++signalled;
      eventfd_write(fences[i].Get(), 1);
    }
  });
  AdapterDebugLevel() |= kDebugExecution;
  QuirenEvent* event = nullptr;
  EXPECT_EQ(
      QuirenExecution_startComputeWithDependencies(&*execution, dependencies.data(), 3, 0, &event),
      0);
  EXPECT_EQ(signalled, 3);
  AdapterDebugLevel() &= ~kDebugExecution;
  signaller.join();
  EXPECT_THAT(host::TakeLogTexts(), Contains(StartsWith("INFO: fd1:")).Times(2));
  EXPECT_THAT(output, ElementsAre(11, 22, 33, 44));

  const EventPtr done(event);
  int32_t fd = 0;
  // There is no fence, since the outputs are written already.
  EXPECT_EQ(QuirenEvent_getSyncFenceFd(event, &fd), QUIREN_OP_FAILED);
  EXPECT_EQ(fd, -1);
  EXPECT_EQ(QuirenEvent_wait(event), 0);
}

TEST(Event, NeedsAFence) {
  auto* event = reinterpret_cast<QuirenEvent*>(8);
  constexpr int kClosed = 1000;
  for (const int fd : {-1, 0, kClosed}) {
    EXPECT_EQ(QuirenEvent_createFromSyncFenceFd(fd, &event), QUIREN_BAD_DATA);
    EXPECT_EQ(event, nullptr);
  }
  EXPECT_EQ(QuirenEvent_wait(nullptr), QUIREN_UNEXPECTED_NULL);

  const FileDescriptor fence(eventfd(1, EFD_CLOEXEC));
  const EventPtr signalled = MakeEvent(fence);
  int32_t fd = -1;
  EXPECT_EQ(QuirenEvent_getSyncFenceFd(signalled.get(), &fd), 0);
  const FileDescriptor duplicate(fd);
  EXPECT_NE(fd, fence.Get());
  EXPECT_GT(fd, 0);
  EXPECT_EQ(QuirenEvent_wait(signalled.get()), 0);
}

// Execute returns at once. The device computes in a thread, when the fence that it gets has
// signalled.
struct FencedDevice : TestDevice {
  using TestDevice::TestDevice;
  bool SupportsFencedExecution() const override { return true; }
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override {
    if (!options.fence) return TestDevice::Execute(result, options, qos);
    const int input = util::DuplicateDescriptor(options.fence->inputFd).Release();
    const int output = eventfd(0, EFD_CLOEXEC);
    options.fence->outputFd = util::DuplicateDescriptor(output).Release();
    auto thread = std::make_shared<std::thread>([this, &result, input, output] {
      if (input >= 0) WaitForFence(input);
      TestDevice::Execute(result, {}, nullptr);
      eventfd_write(output, 1);
      close(input);
      close(output);
    });
    options.fence->wait = [this, thread](FenceRecord& record) {
      thread->join();
      for (const IOBinding& binding : outputs_) binding.FetchOutput(GetSettings());
      record.status = status;
    };
    return true;
  }
  void ExecuteFenced(std::vector<IOBinding> outputs) override { outputs_ = std::move(outputs); }

  static inline uint32_t status = 0;

 private:
  std::vector<IOBinding> outputs_;
};

// Runs a network on a FencedDevice, with all operands in one file.
class FenceTest : public ExecutionTest {
 protected:
  static constexpr size_t kOutput = 256, kOutputSize = 256;

  FenceTest() {
    TestDevice::Register<FencedDevice>(kKind);
    FencedDevice::status = 0;
    Load();
    EXPECT_EQ(pwrite(file.Get(), ones.data(), kVectorSize, 0) +
                  pwrite(file.Get(), tens.data(), kVectorSize, 128),
              2 * kVectorSize);
    SetBuffersInFile();
  }

  void SetBuffersInFile() {
    for (const uint32_t i : {0, 1}) {
      EXPECT_EQ(QuirenExecution_setInputFromMemory(&*execution, i, nullptr, memory.get(), 128 * i,
                                                   kVectorSize),
                0);
    }
    SetOutputInFile(kOutputSize);
  }

  void SetOutputInFile(size_t size) {
    EXPECT_EQ(
        QuirenExecution_setOutputFromMemory(&*execution, 0, nullptr, memory.get(), kOutput, size),
        0);
  }
  Vector ReadOutput() {
    Vector values(4);
    EXPECT_EQ(pread(file.Get(), values.data(), kVectorSize, kOutput), kVectorSize);
    return values;
  }
  // Starts an inference that begins when `fence` signals. The event that it returns signals the
  // end.
  EventPtr StartAfter(const FileDescriptor& fence) {
    // Freeing an event waits for it, so the dependency must stay.
    const QuirenEvent* dependency = dependencies.emplace_back(MakeEvent(fence)).get();
    QuirenEvent* event = nullptr;
    EXPECT_EQ(QuirenExecution_startComputeWithDependencies(&*execution, &dependency, 1, 0, &event),
              0);
    return EventPtr(event);
  }
  std::thread SignalSoon() {
    return std::thread([this] {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      eventfd_write(fence.Get(), 1);
    });
  }

  const FileDescriptor file = MakeFile(4096), fence{eventfd(0, EFD_CLOEXEC)};
  const MemoryPtr memory = MakeMemory(file, 4096, 0);
  std::vector<EventPtr> dependencies;
};

TEST_F(FenceTest, BeginsWhenAFenceSignalsAndSignalsTheEnd) {
  for (const uint32_t status : {0, 1}) {
    FencedDevice::status = status;
    const FileDescriptor fence(eventfd(0, EFD_CLOEXEC));
    const EventPtr done = StartAfter(fence);
    EXPECT_THAT(ReadOutput(), Each(0));
    eventfd_write(fence.Get(), 1);
    for (int i = 0; i < 2; ++i)
      EXPECT_EQ(QuirenEvent_wait(done.get()),
                status == 0 ? QUIREN_NO_ERROR : QUIREN_MISSED_DEADLINE);
    EXPECT_THAT(ReadOutput(), ElementsAre(11, 22, 33, 44));
    ASSERT_EQ(pwrite(file.Get(), Vector(4).data(), kVectorSize, kOutput), kVectorSize);
  }
}

TEST_F(FenceTest, FreeingAnEventWaitsForTheOutputs) {
  EventPtr done = StartAfter(fence);
  std::thread signaller = SignalSoon();
  done.reset();
  EXPECT_THAT(ReadOutput(), ElementsAre(11, 22, 33, 44));
  signaller.join();
}

// If the call returned earlier, the runtime would copy inputs before the fence has signalled, and
// outputs after the event has.
TEST_F(FenceTest, ReturnsWhenAllIsDoneIfTheRuntimeHasToCopyABuffer) {
  eventfd_write(fence.Get(), 1);
  const auto expectNoFence = [&] {
    const EventPtr done = StartAfter(fence);
    EXPECT_THAT(ReadOutput(), ElementsAre(11, 22, 33, 44));
    int32_t fd = 0;
    EXPECT_EQ(QuirenEvent_getSyncFenceFd(done.get(), &fd), QUIREN_OP_FAILED);
    ASSERT_EQ(pwrite(file.Get(), Vector(4).data(), kVectorSize, kOutput), kVectorSize);
  };
  SetOutputInFile(kOutputSize - 1);
  expectNoFence();
  SetOutputInFile(kOutputSize);
  ASSERT_EQ(SetInput(1, tens), 0);
  expectNoFence();
}

TEST_F(FenceTest, RunsInTheBackgroundIfAnInputHasNoValue) {
  // The model gets a third input, which the network doesn't read.
  constexpr uint32_t kUnread = 2;
  model.graph.inputIndexes = {0, 1, 1};
  execution.emplace(*runtime, model, hints, times);
  SetBuffersInFile();
  ASSERT_EQ(QuirenExecution_setInput(&*execution, kUnread, nullptr, nullptr, 0), 0);

  eventfd_write(fence.Get(), 1);
  const EventPtr done = StartAfter(fence);
  int32_t fd = -1;
  EXPECT_EQ(QuirenEvent_getSyncFenceFd(done.get(), &fd), 0);  // there is none if the call waited
  const FileDescriptor outputFence(fd);
  EXPECT_EQ(QuirenEvent_wait(done.get()), 0);
  EXPECT_THAT(ReadOutput(), ElementsAre(11, 22, 33, 44));
}

// The runtime mustn't keep the output locked until the event signals: a network that reads it next
// has to lock it before.
TEST_F(FenceTest, LeavesHardwareBuffersToOthers) {
  const HardwareBufferPtr buffer = MakeHardwareBuffer(AHARDWAREBUFFER_FORMAT_BLOB, kOutputSize);
  const MemoryPtr output = MakeMemory(buffer);
  ASSERT_EQ(
      QuirenExecution_setOutputFromMemory(&*execution, 0, nullptr, output.get(), 0, kOutputSize),
      0);
  const EventPtr done = StartAfter(fence);
  const HardwareBufferLock lock(buffer);
  eventfd_write(fence.Get(), 1);
  EXPECT_EQ(QuirenEvent_wait(done.get()), 0);
  ASSERT_NE(lock.GetAddress(), nullptr);
  EXPECT_EQ(static_cast<int32_t*>(lock.GetAddress())[3], 44);
}

// Both executions use the buffers of the same network.
TEST_F(FenceTest, TheNextExecutionWaitsForTheOneBeforeIt) {
  QuirenExecution next(*runtime, model, hints, times);
  Vector sum(4);
  for (const uint32_t i : {0, 1}) {
    ASSERT_EQ(QuirenExecution_setInput(&next, i, nullptr, ones.data(), kVectorSize), 0);
  }
  ASSERT_EQ(QuirenExecution_setOutput(&next, 0, nullptr, sum.data(), kVectorSize), 0);
  const EventPtr done = StartAfter(fence);
  std::thread signaller = SignalSoon();
  EXPECT_EQ(QuirenExecution_compute(&next), 0);
  signaller.join();
  EXPECT_THAT(ReadOutput(), ElementsAre(11, 22, 33, 44));
  EXPECT_THAT(sum, ElementsAre(2, 4, 6, 8));
}

}  // namespace
}  // namespace quiren::test
