#include <gmock/gmock.h>
#include <sys/eventfd.h>
#include <sys/mman.h>

#include <array>
#include <chrono>
#include <future>
#include <thread>

#include "api/Event.h"
#include "api/Executor.h"
#include "api/HmpTimeInfo.h"
#include "api/InterfaceFrame.h"
#include "api/ModelBuilder.h"
#include "api/QoSHints.h"
#include "api/Registrations.h"
#include "common/FileDescriptor.h"
#include "host/android/HardwareBuffer.h"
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

  // Loads the network and creates `execution`. The two inputs and the output have four integers
  // each. A test can give the output other dimensions: those in the model, and those that the
  // compiled network has.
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
    network.Add(kKind, /*inputs=*/{{0}, {1}},
                /*outputs=*/{{.link = 0, .dims = compiledDims, .bufferSize = 256}});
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

  // An inference needs both inputs.
  EXPECT_EQ(SetInput(0, ones), 0);
  EXPECT_EQ(QuirenExecution_compute(&*execution), QUIREN_BAD_STATE);
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: Input 1 was never set"));

  // Input 0 has four elements, so it can't be given five. Without an address, there can't be 4
  // bytes.
  const uint32_t dims[] = {5};
  const QuirenOperandType other = {QUIREN_TENSOR_INT32, 1, dims, 0, 0};
  EXPECT_EQ(QuirenExecution_setInput(&*execution, 0, &other, tens.data(), 20), QUIREN_BAD_DATA);
  EXPECT_EQ(QuirenExecution_setInput(&*execution, 0, nullptr, nullptr, 4), QUIREN_BAD_DATA);
  EXPECT_EQ(QuirenExecution_setOutput(&*execution, 0, nullptr, nullptr, 0), QUIREN_UNEXPECTED_NULL);
  EXPECT_EQ(SetInput(0, Vector(3)), QUIREN_BAD_DATA);  // too short
  EXPECT_EQ(SetInput(2, ones), QUIREN_BAD_DATA);       // there are only inputs 0 and 1
  EXPECT_EQ(SetInput(-1, ones), QUIREN_BAD_DATA);

  // Whether the buffer of an output is large enough turns out only at the inference.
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

  // The boost hint is a percentage.
  EXPECT_EQ(QuirenExecution_setBoostHint(&*execution, 100), 0);
  EXPECT_EQ(QuirenExecution_setBoostHint(&*execution, 101), QUIREN_BAD_DATA);
  EXPECT_EQ(hints.boostHint, 100);

  // The longest timeout for loops is 15 seconds. A longer one is reduced to that, with a warning.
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

// The caller sets nanoseconds, and the device gets milliseconds. They are rounded down, but not to
// 0, which stands for no limit.
TEST_F(ExecutionTest, LoopTimeoutsAreRoundedToMilliseconds) {
  TestDevice::Register<TimedDevice>(kKind);
  Load();
  SetInput(0, ones);
  SetInput(1, tens);
  QuirenExecution_compute(&*execution);  // with the default timeout, 2 seconds
  for (const uint64_t nanoseconds : {uint64_t{0}, uint64_t{1}, uint64_t{1'999'999}, ~uint64_t{0}}) {
    QuirenExecution_setLoopTimeout(&*execution, nanoseconds);
    QuirenExecution_compute(&*execution);
  }
  // The last timeout is the largest one that is allowed, 15 seconds.
  EXPECT_THAT(TimedDevice::loopTimeouts, ElementsAre(2000, 0, 1, 1, 15000));
}

// A device for a network that keeps its state in the second input: after each run, the output
// becomes this input.
struct RememberingDevice : TestDevice {
  using TestDevice::TestDevice;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override {
    return TestDevice::Execute(result, options, qos) &&
           GetSettings().runtime->SetInferenceInput(/*index=*/1, GetOperands(result)[0],
                                                    kVectorSize,
                                                    /*descriptor=*/nullptr, /*immediate=*/true);
  }
};

TEST_F(ExecutionTest, StateStaysUntilItIsSetAgain) {
  TestDevice::Register<RememberingDevice>(kKind);
  Load();
  ASSERT_EQ(SetInput(0, ones) + SetInput(1, tens) + SetOutput(output), 0);

  // The first element of the state is 10 at first. Each run adds 1, the first element of `ones`.
  for (const int32_t expected : {11, 12, 13}) {
    ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
    EXPECT_EQ(output[0], expected);
  }

  // The caller sets the state to 10 again.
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

// In the model, the output has two dimensions, but in the compiled network it has three. So the
// caller gets the dimensions without an additional 1. The last dimension is dynamic: it is only
// known after an inference.
TEST_F(ExecutionTest, OutputsHaveTheRankOfTheModel) {
  TestDevice::Register<ShapeDevice>(kKind);
  Load(/*outputDims=*/{1, 0}, /*compiledDims=*/{1, 1, qir::kDynamic});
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

  // These dimensions have no 1 that could be left out.
  ShapeDevice::dims = {2, 3, 5};
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
  EXPECT_EQ(QuirenExecution_getOutputOperandDimensions(&*execution, 0, dims), QUIREN_BAD_DATA);

  // There is no output 1.
  EXPECT_EQ(QuirenExecution_getOutputOperandDimensions(&*execution, 1, dims), QUIREN_BAD_DATA);
}

// If all inputs are constants, the compiler knows the dimensions that the model leaves open. It
// then stores a tensor of five dimensions as one of four, whose first dimension is the product of
// two.
TEST_F(ExecutionTest, OutputsHaveFiveDimensionsIfTheModelDoes) {
  Load(/*outputDims=*/{0, 2, 1, 1, 5}, /*compiledDims=*/{6, 1, 1, 5});
  output.resize(30);
  ASSERT_EQ(SetInput(0, ones) + SetInput(1, tens) + SetOutput(output), 0);
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
  uint32_t rank = 0, dims[5] = {};
  EXPECT_EQ(QuirenExecution_getOutputOperandRank(&*execution, 0, &rank), 0);
  ASSERT_EQ(rank, 5u);
  EXPECT_EQ(QuirenExecution_getOutputOperandDimensions(&*execution, 0, dims), 0);
  EXPECT_THAT(dims, ElementsAre(3, 2, 1, 1, 5));
}

// ---- Memory objects -----------------------------------------------------------------------------

struct FreeMemory {
  void operator()(QuirenMemory* memory) const { QuirenMemory_free(memory); }
};
using MemoryPtr = std::unique_ptr<QuirenMemory, FreeMemory>;

// Returns a memory object for `size` bytes of a file, from `offset` on.
MemoryPtr MakeMemory(const FileDescriptor& file, size_t size, size_t offset,
                     int32_t protect = PROT_READ) {
  QuirenMemory* memory = nullptr;
  EXPECT_EQ(QuirenMemory_createFromFd(size, protect, file.Get(), offset, &memory), 0);
  return MemoryPtr(memory);
}
// Returns a memory object for a whole hardware buffer.
MemoryPtr MakeMemory(const HardwareBufferPtr& buffer) {
  QuirenMemory* memory = nullptr;
  EXPECT_EQ(QuirenMemory_createFromAHardwareBuffer(buffer.get(), &memory), 0);
  return MemoryPtr(memory);
}

// Returns a new file of zeros, which only exists in memory.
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
  const MemoryPtr inputs = MakeMemory(file, /*size=*/100, kInputMemory),
                  outputs = MakeMemory(file, /*size=*/4096, /*offset=*/0);
  ASSERT_EQ(QuirenExecution_setInputFromMemory(&*execution, 0, nullptr, inputs.get(), kInputOffset,
                                               kVectorSize),
            0);
  ASSERT_EQ(SetInput(1, tens), 0);
  ASSERT_EQ(QuirenExecution_setOutputFromMemory(&*execution, 0, nullptr, outputs.get(),
                                                kOutputOffset, kVectorSize),
            0);

  // The first elements of the inputs are 1 and 10. After the first run, the test writes 5 in place
  // of the 1 into the file, and the second run must use it.
  for (const int32_t expected : {11, 15}) {
    ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
    ASSERT_EQ(pread(file.Get(), output.data(), kVectorSize, kOutputOffset), kVectorSize);
    EXPECT_EQ(output[0], expected);
    const int32_t five = 5;
    ASSERT_EQ(pwrite(file.Get(), &five, 4, kInputMemory + kInputOffset), 4);
  }
}

// The CPU writes five floats, and an accelerator writes bytes behind them, in the same cache line.
// Neither output may get lost. The model has two ReLUs: the CPU computes the one for floats, and
// ZUNA the one for bytes.
TEST(ExecutionMemoryTest, TwoDevicesWriteToOneCacheLine) {
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                            "devices": {"NEON": {}, "ZUNA": {"version": 2000000}}})");
  RegisterAll();

  // Operands 0 and 1 are the input and output of the first ReLU, and 2 and 3 are those of the
  // second.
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

  // Both outputs are in a file that is as long as a cache line.
  constexpr size_t kBytesOffset = 32;
  const FileDescriptor file = MakeFile(64);
  const MemoryPtr memory = MakeMemory(file, /*size=*/64, /*offset=*/0, PROT_READ | PROT_WRITE);
  std::array<float, 5> floats;
  std::array<uint8_t, 5> bytes;
  QuirenExecution_setInput(execution.get(), 0, nullptr, &floats, sizeof floats);
  QuirenExecution_setInput(execution.get(), 1, nullptr, &bytes, sizeof bytes);
  QuirenExecution_setOutputFromMemory(execution.get(), 0, nullptr, memory.get(), /*offset=*/0,
                                      sizeof floats);
  QuirenExecution_setOutputFromMemory(execution.get(), 1, nullptr, memory.get(), kBytesOffset,
                                      sizeof bytes);

  // ReLU returns positive numbers as they are. Each run has other numbers, so that the test notices
  // outputs of an earlier run.
  for (int i = 1; i < 20; ++i) {
    floats.fill(i);
    bytes.fill(100 + i);
    ASSERT_EQ(QuirenExecution_compute(execution.get()), 0);
    decltype(floats) first;
    decltype(bytes) second;
    ASSERT_EQ(pread(file.Get(), &first, sizeof first, 0), sizeof first);
    ASSERT_EQ(pread(file.Get(), &second, sizeof second, kBytesOffset), sizeof second);
    EXPECT_EQ(first, floats);
    EXPECT_EQ(second, bytes);
  }
}

// Files such as /dev/zero have no size: a memory object can begin anywhere in them.
TEST_F(ExecutionTest, WorksBehindTheStartOfADevice) {
  Load();
  const FileDescriptor zeros(open("/dev/zero", O_RDWR | O_CLOEXEC));
  const MemoryPtr memory = MakeMemory(zeros, /*size=*/4096, /*offset=*/8192);
  ASSERT_EQ(
      QuirenExecution_setInputFromMemory(&*execution, 0, nullptr, memory.get(), 0, kVectorSize), 0);
  ASSERT_EQ(SetInput(1, tens) + SetOutput(output), 0);
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
  EXPECT_EQ(output, tens);  // plus the zeros of /dev/zero
}

// The output begins one element behind the input. If the device wrote there directly, it would
// change elements that it has yet to read.
TEST_F(ExecutionTest, AnOutputMayOverlapAnInput) {
  constexpr size_t kWhole = 256;  // what the output's buffer has; with less, the device gets a copy
  Load();

  // Both are in plain memory. The output begins at the second element of `shared`.
  Vector shared = ones;
  shared.resize(1 + kWhole / 4);
  ASSERT_EQ(QuirenExecution_setInput(&*execution, 0, nullptr, &shared[0], kVectorSize), 0);
  ASSERT_EQ(SetInput(1, tens), 0);
  ASSERT_EQ(QuirenExecution_setOutput(&*execution, 0, nullptr, &shared[1], kWhole), 0);
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
  shared.resize(5);
  EXPECT_THAT(shared, ElementsAre(1, 11, 22, 33, 44));

  // Both are in a file, but in two memory objects with different descriptors. The input begins at
  // byte 128 of the file. The output begins at byte 100 of a memory object that begins at byte 32,
  // that is, at byte 132 of the file.
  const FileDescriptor file = MakeFile(4096), sameFile(dup(file.Get()));
  ASSERT_EQ(pwrite(file.Get(), ones.data(), kVectorSize, 128), kVectorSize);
  const MemoryPtr from = MakeMemory(file, /*size=*/4096, /*offset=*/0),
                  to = MakeMemory(sameFile, /*size=*/4000, /*offset=*/32);
  ASSERT_EQ(
      QuirenExecution_setInputFromMemory(&*execution, 0, nullptr, from.get(), 128, kVectorSize), 0);
  ASSERT_EQ(QuirenExecution_setOutputFromMemory(&*execution, 0, nullptr, to.get(), 100, kWhole), 0);
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
  ASSERT_EQ(pread(file.Get(), output.data(), kVectorSize, 132), kVectorSize);
  EXPECT_THAT(output, ElementsAre(11, 22, 33, 44));

  // The output is the same file again, but through the caller's own mapping. The mapping is longer
  // than the file, as if the file were to grow later.
  constexpr size_t kMappedSize = 1 << 20;
  ASSERT_EQ(pwrite(file.Get(), ones.data(), kVectorSize, 128), kVectorSize);
  auto* mapped = static_cast<uint8_t*>(
      mmap(nullptr, kMappedSize, PROT_READ | PROT_WRITE, MAP_SHARED, file.Get(), 0));
  ASSERT_NE(mapped, MAP_FAILED);
  ASSERT_EQ(QuirenExecution_setOutput(&*execution, 0, nullptr, mapped + 132, kWhole), 0);
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
  ASSERT_EQ(pread(file.Get(), output.data(), kVectorSize, 132), kVectorSize);
  EXPECT_THAT(output, ElementsAre(11, 22, 33, 44));

  // The input may use all the room behind it. Only the input itself is copied: to read what lies
  // behind the end of the file would end the process.
  ASSERT_EQ(pwrite(file.Get(), ones.data(), kVectorSize, 128), kVectorSize);
  ASSERT_EQ(QuirenExecution_setInput(&*execution, 0, nullptr, mapped + 128, kMappedSize - 128), 0);
  ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
  ASSERT_EQ(pread(file.Get(), output.data(), kVectorSize, 132), kVectorSize);
  EXPECT_THAT(output, ElementsAre(11, 22, 33, 44));
  munmap(mapped, kMappedSize);
}

// The library flushes the CPU's caches for the memory objects before and after an inference. Each
// flush is a section in the platform's trace, which the test counts.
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
  // The call itself, and a flush of the file before and after the run. Both inputs are in the same
  // file, which is flushed only once each time.
  EXPECT_EQ(countSections() - before, 3u);
  EXPECT_EQ(FindPlatformFunction<int()>("QuirenHost_getTraceDepth")(), 0);  // all have ended
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre());
}

// An input or output must lie in its memory object, and the memory object in its file.
TEST_F(ExecutionTest, NeverLeavesTheMemory) {
  Load();
  const FileDescriptor file = MakeFile(4096), fence(eventfd(0, 0));
  const MemoryPtr whole = MakeMemory(file, /*size=*/4096, /*offset=*/0),
                  behindFile = MakeMemory(file, /*size=*/4096, /*offset=*/4096),
                  noFile = MakeMemory(fence, /*size=*/4096, /*offset=*/0);
  const struct {
    const MemoryPtr& memory;
    size_t offset, length;
    bool isInside;
  } cases[] = {
      {whole, 0, 4096, true},        // the whole memory object
      {whole, 4080, 16, true},       // its last bytes
      {whole, 4081, 16, false},      // one byte too far
      {whole, 0, 4097, false},       // one byte too long
      {whole, SIZE_MAX, 16, false},  // offset + length overflows
      {whole, 16, SIZE_MAX, false},  // offset + length overflows
      {behindFile, 0, 16, false},    // the file has no such bytes
      {noFile, 0, 16, false},        // an eventfd can't be mapped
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

  // A memory object can't be empty, needs a file, and has to lie in the first 4 GB of it.
  QuirenMemory* memory = whole.get();
  EXPECT_EQ(QuirenMemory_createFromFd(/*size=*/0, PROT_READ, /*fd=*/3, /*offset=*/0, &memory),
            QUIREN_BAD_DATA);
  EXPECT_EQ(memory, nullptr);
  EXPECT_EQ(QuirenMemory_createFromFd(/*size=*/16, PROT_READ, /*fd=*/-1, /*offset=*/0, &memory),
            QUIREN_BAD_DATA);
  EXPECT_EQ(
      QuirenMemory_createFromFd(/*size=*/16, PROT_READ, /*fd=*/3, /*offset=*/SIZE_MAX, &memory),
      QUIREN_BAD_DATA);
}

TEST_F(ExecutionTest, WorksInAHardwareBuffer) {
  Load();
  constexpr size_t kInputOffset = 16, kOutputOffset = 4080;  // bytes
  const HardwareBufferPtr blob = MakeHardwareBuffer(AHARDWAREBUFFER_FORMAT_BLOB, /*width=*/4096);
  const MemoryPtr memory = MakeMemory(blob);
  const auto setInput = [this](const MemoryPtr& memory, size_t offset) {
    return QuirenExecution_setInputFromMemory(&*execution, 0, nullptr, memory.get(), offset,
                                              kVectorSize);
  };
  ASSERT_EQ(setInput(memory, kInputOffset), 0);
  ASSERT_EQ(SetInput(1, tens), 0);
  ASSERT_EQ(QuirenExecution_setOutputFromMemory(&*execution, 0, nullptr, memory.get(),
                                                kOutputOffset, kVectorSize),
            0);

  // Another network can read the buffer at the same time, from another thread.
  {
    const auto otherUse = RunTimePoolInfo::Create(*memory, /*isWritten=*/false)->Lock();
    EXPECT_EQ(QuirenExecution_compute(&*execution), 0);
  }

  // The network also runs while another thread waits for a different buffer, which a device still
  // writes to.
  {
    const HardwareBufferPtr image = MakeHardwareBuffer(AHARDWAREBUFFER_FORMAT_BLOB, /*width=*/16);
    std::unique_lock writing(image->writing);
    const std::future<void> other = std::async(std::launch::async, [&] {
      RunTimePoolInfo::Create(*MakeMemory(image), /*isWritten=*/false)->Lock();
    });
    while (!image->isLocked) std::this_thread::yield();
    const std::future<int> result =
        std::async(std::launch::async, [this] { return QuirenExecution_compute(&*execution); });
    EXPECT_EQ(result.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    writing.unlock();
  }

  // While the test has locked the buffer to write the input, an inference can't lock it, and fails.
  // Afterwards, it runs.
  for (const int32_t value : {1, 2}) {
    {
      const HardwareBufferLock lock(blob);
      static_cast<int32_t*>(lock.GetAddress())[kInputOffset / sizeof(int32_t)] = value;
      EXPECT_EQ(QuirenExecution_compute(&*execution), QUIREN_OP_FAILED);
    }
    ASSERT_EQ(QuirenExecution_compute(&*execution), 0);
    const HardwareBufferLock lock(blob);
    ASSERT_NE(lock.GetAddress(), nullptr);
    EXPECT_EQ(static_cast<int32_t*>(lock.GetAddress())[kOutputOffset / sizeof(int32_t)],
              10 + value);
  }

  // A hardware buffer can also be an image, of which each pixel has 4 bytes. An input can lie at
  // its very end, but not beyond. Images with padding behind each row aren't supported: here, rows
  // are padded to a multiple of 16 pixels.
  constexpr uint32_t kPixels = AHARDWAREBUFFER_FORMAT_R8G8B8A8_UNORM;
  constexpr size_t kImageSize = 64 * 32 * 4;
  const HardwareBufferPtr dense = MakeHardwareBuffer(kPixels, /*width=*/64, /*height=*/32),
                          padded = MakeHardwareBuffer(kPixels, /*width=*/65, /*height=*/32);
  EXPECT_EQ(setInput(MakeMemory(dense), kImageSize - kVectorSize), 0);
  EXPECT_EQ(setInput(MakeMemory(dense), kImageSize - kVectorSize + 1), QUIREN_BAD_DATA);
  EXPECT_EQ(setInput(MakeMemory(padded), 0), QUIREN_BAD_DATA);
}

// If an inference can't read the new state, the next one must try again, and not go on with the
// state that the network has kept.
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
  EXPECT_EQ(output[0], 101);  // 1 from `ones`, and 100 from the new state
}

// ---- Fences -------------------------------------------------------------------------------------

struct FreeEvent {
  void operator()(QuirenEvent* event) const { QuirenEvent_free(event); }
};
using EventPtr = std::unique_ptr<QuirenEvent, FreeEvent>;

// Returns an event that happens when `fence` signals. In these tests, a fence is an eventfd, which
// signals as soon as a number is written to it.
EventPtr MakeEvent(const FileDescriptor& fence) {
  QuirenEvent* event = nullptr;
  EXPECT_EQ(QuirenEvent_createFromSyncFenceFd(fence.Get(), &event), 0);
  return EventPtr(event);
}

// A TestDevice can't run in the background. So the call returns only when all three fences have
// signalled and the inference has ended.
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

  // The fences signal one after the other, while the call below is waiting.
  std::atomic<int> signalled = 0;
  std::thread signaller([&] {
    for (const int i : {2, 0, 1}) {
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
      ++signalled;
      eventfd_write(fences[i].Get(), 1);
    }
  });

  AdapterDebugLevel() |= kDebugExecution;  // logs when two fences are merged into one
  QuirenEvent* event = nullptr;
  EXPECT_EQ(QuirenExecution_startComputeWithDependencies(&*execution, dependencies.data(),
                                                         /*count=*/3, /*duration=*/0, &event),
            0);
  EXPECT_EQ(signalled, 3);
  AdapterDebugLevel() &= ~kDebugExecution;
  signaller.join();
  // The library merges the first two fences, and the result with the third one.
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

  // The caller gets a duplicate of the fence, which he has to close.
  const FileDescriptor fence(eventfd(/*initval=*/1, EFD_CLOEXEC));  // has signalled already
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

// Runs a network on a FencedDevice, with all operands in one file: the inputs at bytes 0 and 128,
// and the output at byte 256. The device works directly in the file, since the buffers begin at
// multiples of 128 bytes and are as large as the device's own.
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
    EXPECT_EQ(QuirenExecution_startComputeWithDependencies(&*execution, &dependency, /*count=*/1,
                                                           /*duration=*/0, &event),
              0);
    return EventPtr(event);
  }
  // Lets `fence` signal in a moment, from the thread that it returns.
  std::thread SignalSoon() {
    return std::thread([this] {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      eventfd_write(fence.Get(), 1);
    });
  }

  const FileDescriptor file = MakeFile(4096), fence{eventfd(0, EFD_CLOEXEC)};
  const MemoryPtr memory = MakeMemory(file, /*size=*/4096, /*offset=*/0);
  std::vector<EventPtr> dependencies;
};

// In the second run, the device reports a timeout. Waiting for the event tells the caller of it.
TEST_F(FenceTest, BeginsWhenAFenceSignalsAndSignalsTheEnd) {
  for (const uint32_t status : {0, 1}) {  // 1 is kStatusTimeout
    FencedDevice::status = status;
    const FileDescriptor fence(eventfd(0, EFD_CLOEXEC));
    const EventPtr done = StartAfter(fence);
    EXPECT_THAT(ReadOutput(), Each(0));  // not written yet
    eventfd_write(fence.Get(), 1);
    for (int i = 0; i < 2; ++i)  // waiting again returns the same
      EXPECT_EQ(QuirenEvent_wait(done.get()),
                status == 0 ? QUIREN_NO_ERROR : QUIREN_MISSED_DEADLINE);
    EXPECT_THAT(ReadOutput(), ElementsAre(11, 22, 33, 44));
    // Clear the output for the next run.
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

  // Expects that the outputs are written when the call returns, so that there is no fence for them.
  const auto expectNoFence = [&] {
    const EventPtr done = StartAfter(fence);
    EXPECT_THAT(ReadOutput(), ElementsAre(11, 22, 33, 44));
    int32_t fd = 0;
    EXPECT_EQ(QuirenEvent_getSyncFenceFd(done.get(), &fd), QUIREN_OP_FAILED);
    // Clear the output for the next run.
    ASSERT_EQ(pwrite(file.Get(), Vector(4).data(), kVectorSize, kOutput), kVectorSize);
  };

  // The caller's buffer is smaller than that of the device, so the runtime copies the output.
  SetOutputInFile(kOutputSize - 1);
  expectNoFence();

  // An input is in plain memory, which may be a mapping of the output's file. So it is copied.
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
  EXPECT_EQ(static_cast<int32_t*>(lock.GetAddress())[3], 44);  // the last of the four sums
}

// Both executions use the buffers of the same network. So `next` must not begin before the
// inference in the background has ended, which waits for `fence`.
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
