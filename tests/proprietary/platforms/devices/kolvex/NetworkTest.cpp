// Runs networks on Kolvex, the driver system for accelerators, in its second generation. A network
// consists of compiled results, one for each part that a single accelerator computes. Neighbouring
// results are folded into one, which Kolvex's kernel driver runs as a single command.
//
// A TestNetwork computes sums, for which an AddingSimulator replaces the simulators of
// accelerators. Transit(0) is a tensor that one result passes to another. Other numbers are inputs
// and outputs of the whole network.

#include <sys/eventfd.h>
#include <sys/mman.h>
#include <sys/resource.h>

#include <chrono>
#include <fstream>
#include <thread>

#include "api/InterfaceFrame.h"
#include "api/Registrations.h"
#include "common/FileDescriptor.h"
#include "host/soc/Soc.h"
#include "proprietary/platforms/devices/kolvex/SubCommandSource.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "quiren/proprietary/kolvex/TransitDescriptor.h"
#include "quiren/proprietary/zuna/Sections.h"
#include "runtime/FenceEvent.h"
#include "tests/api/Surroundings.h"
#include "tests/runtime/RuntimeFixture.h"
#include "tests/support/AddingSimulator.h"
#include "tests/support/ProfileLog.h"

namespace quiren::test {
namespace {

using dla::BufferType;
using dla::CompiledResult;
using dla::MemoryAffinity;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr char kMachine[] = R"({
  "global": {"kolvex_present": true, "kolvex_version": 2000000},
  "devices": {"ZUNA": {"version": 2000000}, "EDMA": {"version": 2000000}}})";

class KolvexNetworkTest : public RuntimeTest {
 protected:
  KolvexNetworkTest() {
    RegisterAll();
    TestDevice::Register(TargetId::QVM);
  }

  // Adds two results, for ZUNA and EDMA, that can be folded. Each adds 1, 2, 3, 4 to its input.
  void AddPair(TestNetwork& network, uint64_t input, uint64_t output) {
    network.Add(TargetId::ZUNA_2_0, {{input}}, {{Transit(50)}}, {{1, 2, 3, 4}});
    network.Add(TargetId::EDMA_2_0, {{Transit(50)}}, {{output}}, {{1, 2, 3, 4}});
  }
  // Adds such a pair between two results that Kolvex can't run. All four add 1, 2, 3, 4.
  void AddChain(TestNetwork& network) {
    network.Add(TargetId::QVM, {{0}}, {{Transit(0)}}, {{1, 2, 3, 4}});
    AddPair(network, Transit(0), Transit(1));
    network.Add(TargetId::QVM, {{Transit(1)}}, {{0}}, {{1, 2, 3, 4}});
  }

  // Loads the network, and returns what the simulated driver logs about its command: a line for
  // each sub-command, that is, for each accelerator or core, and a line for their order.
  //
  //   "sub-command 0: type 2, parameters 3=0 5=2, buffers 28 24"
  //   "packs 0 1, edges 0>1"
  //
  // Type 2 is ZUNA, and 4 is EDMA. Parameter 3 is how many bytes of L1, the memory on the chip, the
  // sub-command uses. Parameter 5 is a context: only sub-commands with the same context see the
  // same contents in L1. Then come the sizes of two buffers: a description of the code, and the
  // code itself, which has addresses of 8 bytes for the output, the input and any constant.
  //
  // "0>1" means that sub-command 1 waits for 0, and "0+1" that both run at the same time.
  std::vector<std::string> LoadAndTakeCommands(TestNetwork& network) {
    const Variable logsCommands("QUIREN_HOST_COMMANDS", "1");
    Load(network);
    return host::TakeLogTexts();
  }

  // Runs the network on `input`, and returns its output.
  Vector Infer(const Vector& input) {
    Vector output(4);
    EXPECT_TRUE(BindInput(0, input) && BindOutput(0, output));
    EXPECT_TRUE(runtime->Inference(0, 0, &status));
    return output;
  }

  const Machine machine_{kMachine};
};

// A file of shared memory with a network's input and output. Accelerators can use it without a
// copy.
struct FileMemory {
  FileMemory() : file(memfd_create("operands", MFD_CLOEXEC)) {
    EXPECT_EQ(ftruncate(file.Get(), kSize), 0);
    memory = static_cast<int32_t*>(
        mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_SHARED, file.Get(), 0));
  }
  ~FileMemory() { munmap(memory, kSize); }

  // Makes the next inference use the file: the input is at its start, and the output behind it.
  bool Bind(Runtime& runtime, uint32_t inputOffset = 0,
            uint32_t outputOffset = kOutputOffset) const {
    const IoBufferDescriptor input = {.length = 16, .fd = file.Get(), .offset = inputOffset};
    const IoBufferDescriptor output = {.length = 16, .fd = file.Get(), .offset = outputOffset};
    return runtime.SetInferenceInput(0, memory + inputOffset / 4, 16, &input) &&
           runtime.SetInferenceOutput(0, memory + outputOffset / 4, 16, &output);
  }
  // Returns the four numbers at an offset in bytes.
  Vector Read(uint32_t offset) const {
    return Vector(memory + offset / 4, memory + offset / 4 + 4);
  }
  Vector ReadOutput() const { return Read(kOutputOffset); }

  static constexpr size_t kSize = 4096;
  static constexpr uint32_t kOutputOffset = 128;
  util::FileDescriptor file;
  int32_t* memory;
};

// The network has four results: for the interpreter (QVM), ZUNA, EDMA and the interpreter again.
// The two in the middle are folded into one, whose command has a sub-command for each.
TEST_F(KolvexNetworkTest, NeighboursRunAsOne) {
  const AddingSimulator simulator;
  TestNetwork network;
  AddChain(network);
  EXPECT_THAT(LoadAndTakeCommands(network),
              ElementsAre("sub-command 0: type 2, parameters 3=0 5=2, buffers 28 24",
                          "sub-command 1: type 4, parameters 3=0 5=3, buffers 21 24",
                          "packs 0 1, edges 0>1"));
  const auto& results = runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults;
  ASSERT_EQ(results.size(), 3u);
  EXPECT_EQ(results[1]->GetTargetKind(), TargetId::KOLVEX_2_0);
  // Each of the four original results has added 1, 2, 3, 4.
  EXPECT_THAT(Infer({100, 200, 300, 400}), ElementsAre(104, 208, 312, 416));
}

// The network's output refers to the tensor between the two results. Once they are folded, nobody
// else can access it. Only a damaged file can have such an output.
TEST_F(KolvexNetworkTest, RefusesInnerTensorsAsOutputs) {
  TestNetwork network;
  AddPair(network, /*input=*/0, /*output=*/0);
  dla::CompiledGraph& graph = (*network).GetFirstGraph();
  const auto& passedOn = graph.mCompiledResults[1]->mIOOpndToTensorMap.mInputMap;
  graph.mIOMap.mOutputMap.mData[0][0].mId = passedOn.at(Transit(50))[0].mId;
  runtime = Runtime::CreateDefault();
  ASSERT_TRUE(runtime->SetCompiledNetwork(network.Take()));
  EXPECT_FALSE(runtime->Prepare());
}

// Constants must be written from the CPU's cache to memory before accelerators can read them.
TEST_F(KolvexNetworkTest, LoadingFailsIfConstantsCantBeFlushed) {
  runtime = Runtime::CreateDefault();
  Device& device = *runtime->GetOrCreateDevice(TargetId::ZUNA_2_0);
  MemoryManager& memory = device.GetMemoryManager();
  const uint64_t constant =
      memory.Allocate(16, BufferType::kStatic, MemoryAffinity::kDram, nullptr);
  ASSERT_TRUE(memory.FinalizeAllocation());
  host::soc::Release(memory.GetHostPtr(constant));  // so that it can't be flushed
  EXPECT_FALSE(device.FinishLoading());
}

// The compiler can mark results that run at the same time, and pass data to each other directly.
// They form a pack: "packs 0+1" in the log. Both must also have the same context (5=2), and the
// mode for hardware semaphores that the compiler has chosen (9=2).
TEST_F(KolvexNetworkTest, ResultsOfAPackRunSideBySide) {
  const AddingSimulator simulator;
  TestNetwork network;
  AddPair(network, /*input=*/0, /*output=*/0);
  const zuna::DirectCoupleInfo couple = {
      {{zuna::DirectCoupleInfo::kPackGroup, 5}}, {{zuna::DirectCoupleInfo::kHseMode, 2}}, {}};
  for (const auto& result : (*network).GetFirstGraph().mCompiledResults) {
    result->mRawSections.emplace_back(zuna::kDirectCoupleSection, ToBytes(couple));
  }
  EXPECT_THAT(LoadAndTakeCommands(network),
              ElementsAre("sub-command 0: type 2, parameters 3=0 5=2 9=2, buffers 28 24",
                          "sub-command 1: type 4, parameters 3=0 5=2 9=2, buffers 21 24",
                          "packs 0+1, edges"));
}

// The input and output of each inference are in plain memory or in a file. A fenced inference
// returns at once. It only starts when the caller signals that the input is written.
TEST_F(KolvexNetworkTest, WorksInPlainMemoryInFilesAndWithFences) {
  const AddingSimulator simulator;
  TestNetwork network;
  AddPair(network, /*input=*/0, /*output=*/0);
  Load(network);
  ASSERT_TRUE(runtime->IsFencedCapable());
  FileMemory shared;
  for (int i = 0; i < 1000; ++i) {
    // Run in plain memory. Two results add 1, 2, 3, 4.
    ASSERT_THAT(Infer({i, 0, 0, 0}), ElementsAre(i + 2, 4, 6, 8));

    // Run in the file.
    shared.memory[0] = 2 * i;
    ASSERT_TRUE(shared.Bind(*runtime) && runtime->Inference());
    ASSERT_THAT(shared.ReadOutput(), ElementsAre(2 * i + 2, 4, 6, 8));

    // In every tenth round, also run in the file with a fence.
    if (i % 10 != 0) continue;
    FenceRecord fence;
    const util::FileDescriptor input(eventfd(0, EFD_CLOEXEC));
    fence.inputFd = input.Get();
    ASSERT_TRUE(shared.Bind(*runtime) && runtime->Inference(0, 0, &status, &fence));
    shared.memory[0] = 3 * i;  // the inference must see this, because its fence isn't signalled yet
    host::soc::SynchronizeFile(shared.file.Get(), /*toDevice=*/true);
    eventfd_write(input.Get(), 1);
    util::FileDescriptor(fence.outputFd);  // closes the caller's own end before the wait
    fence.wait(fence);
    ASSERT_EQ(fence.status, 0u);
    ASSERT_THAT(shared.ReadOutput(), ElementsAre(3 * i + 2, 4, 6, 8));
  }

  // Afterwards, inferences in plain memory don't allocate any for accelerators: otherwise, the
  // addresses of new blocks would be further apart. A block of one page is followed by an unused
  // page, so the next block begins two pages of 4096 bytes later.
  const auto takeAddress = [] {
    const host::soc::Block block = host::soc::Allocate(1);
    host::soc::Release(block.host);
    return block.address;
  };
  Infer({1, 1, 1, 1});
  const uint32_t before = takeAddress();
  for (int i = 0; i < 10; ++i) Infer({1, 1, 1, 1});
  EXPECT_EQ(takeAddress() - before, 2 * 4096u) << "the driver gave memory to somebody";

  // The process has mapped the file only once: for this test itself.
  std::ifstream maps("/proc/self/maps");
  const std::string text(std::istreambuf_iterator<char>(maps), {});
  EXPECT_EQ(text.find("memfd:operands"), text.rfind("memfd:operands")) << text;
}

// A fenced inference hasn't started yet when another network replaces the running one. The runtime
// waits for it, until another thread signals the fence.
TEST_F(KolvexNetworkTest, ANetworkStaysUntilItHasRun) {
  const AddingSimulator simulator;
  TestNetwork network, next;
  AddPair(network, /*input=*/0, /*output=*/0);
  Load(network);
  const FileMemory shared;
  const util::FileDescriptor input(eventfd(0, EFD_CLOEXEC));
  const auto event = std::make_shared<FenceEvent>(input.Get());
  ASSERT_TRUE(shared.Bind(*runtime) && runtime->Inference(0, 0, &status, &event->record));
  const util::FileDescriptor output(event->record.outputFd);
  runtime->SetFencedInference(event);
  std::thread caller([&input] {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    eventfd_write(input.Get(), 1);
  });
  AddPair(next, /*input=*/0, /*output=*/0);
  EXPECT_TRUE(runtime->SetCompiledNetwork(next.Take()));
  EXPECT_THAT(shared.ReadOutput(), ElementsAre(2, 4, 6, 8));
  caller.join();
}

// A fenced inference returns a file descriptor, by which the caller can wait for its end. Here the
// process may only open a few files. If there is a descriptor for the inference itself, but none
// for the caller, the function wait() still waits for the end.
TEST_F(KolvexNetworkTest, FencedInferencesCanBeAwaitedWithoutADescriptor) {
  const AddingSimulator simulator;
  TestNetwork network;
  AddPair(network, /*input=*/0, /*output=*/0);
  Load(network);
  const FileMemory shared;
  const util::FileDescriptor input(eventfd(0, EFD_CLOEXEC));

  // Find the lowest limit for descriptors with which the inference begins. A new descriptor gets
  // the lowest free number, so with the limit `used`, no more can be opened.
  const rlim_t used = util::FileDescriptor(eventfd(0, EFD_CLOEXEC)).Get();
  rlimit before;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  bool hasBegun = false;
  for (rlim_t spare = 0; !hasBegun && spare < 20; ++spare) {
    FenceRecord fence;
    fence.inputFd = input.Get();
    ASSERT_TRUE(shared.Bind(*runtime));
    const rlimit few = {used + spare, before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
    hasBegun = runtime->Inference(0, 0, &status, &fence);
    setrlimit(RLIMIT_NOFILE, &before);
    if (!hasBegun) continue;

    // There is no descriptor for the caller. wait() must return only when the inference has ended,
    // which can't begin before the input's fence is signalled.
    EXPECT_LT(fence.outputFd, 0);
    std::thread caller([&input] {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      eventfd_write(input.Get(), 1);
    });
    fence.wait(fence);
    EXPECT_THAT(shared.ReadOutput(), ElementsAre(2, 4, 6, 8));
    caller.join();
  }
  EXPECT_TRUE(hasBegun);
}

// The tensor between the two results is also an output of the network. EDMA reads it in the
// accelerators' memory, so the caller gets a copy. The other output is written in place.
TEST_F(KolvexNetworkTest, CopiesOutputsThatAnotherAcceleratorReads) {
  const AddingSimulator simulator;
  TestNetwork network;
  AddPair(network, /*input=*/0, /*output=*/0);
  dla::CompiledGraph& graph = (*network).GetFirstGraph();
  dla::IOOpndMap& outputs = graph.mCompiledResults[0]->mIOOpndToTensorMap.mOutputMap;
  outputs[1] = outputs.at(Transit(50));
  graph.mIOMap.mOutputMap.mData.push_back(outputs[1]);
  Load(network);
  EXPECT_TRUE(runtime->IsFencedCapable());
  // Output 0 is that of EDMA, and output 1 the tensor in between. Each has 16 bytes.
  EXPECT_TRUE(runtime->WorksInPlace(/*isInput=*/false, 0, 16));
  EXPECT_FALSE(runtime->WorksInPlace(/*isInput=*/false, 1, 16));
  Vector passedOn(4);
  ASSERT_TRUE(BindOutput(1, passedOn));
  EXPECT_THAT(Infer({0, 0, 0, 0}), ElementsAre(2, 4, 6, 8));
  EXPECT_THAT(passedOn, ElementsAre(1, 2, 3, 4));
}

// A thread of its own runs the folded pair, while other devices compute what doesn't depend on it.
// The first output is the sum of the pair's result and a copy of the input. The second output is a
// copy of the second input.
TEST_F(KolvexNetworkTest, RunsBesideOtherDevices) {
  const AddingSimulator simulator;
  TestNetwork network;
  AddPair(network, 0, Transit(0));
  network.Add(TargetId::QVM, {{0}}, {{Transit(1)}});
  network.Add(TargetId::QVM, {{Transit(0)}, {Transit(1)}}, {{0}});
  network.Add(TargetId::ZUNA_2_0, {{1}}, {{1}});
  Load(network);
  for (int i = 0; i < 100; ++i) {
    const Vector other = {i, i, i, i};
    Vector copy(4);
    ASSERT_TRUE(BindInput(1, other) && BindOutput(1, copy));
    ASSERT_THAT(Infer({i, 1, 1, 1}), ElementsAre(2 * i + 2, 6, 8, 10));
    ASSERT_EQ(copy, other);
  }
}

// After an inference with a file, one in plain memory mustn't use the file any more.
TEST_F(KolvexNetworkTest, LeavesTheFilesOfEarlierRunsAlone) {
  const AddingSimulator simulator;
  TestNetwork network;
  AddPair(network, /*input=*/0, /*output=*/0);
  Load(network);
  FileMemory shared;
  ASSERT_TRUE(shared.Bind(*runtime) && runtime->Inference());
  EXPECT_THAT(Infer({7, 7, 7, 7}), ElementsAre(9, 11, 13, 15));
  EXPECT_THAT(shared.Read(0), ElementsAre(0, 0, 0, 0));
  EXPECT_THAT(shared.ReadOutput(), ElementsAre(2, 4, 6, 8));

  // Nor may an inference whose own file isn't open. It uses the caller's memory instead.
  IoBufferDescriptor closed = {.length = 16, .fd = 1000};  // no open file has this number
  const Vector input = {1, 1, 1, 1};
  Vector output(4);
  ASSERT_TRUE(shared.Bind(*runtime) && runtime->Inference());
  ASSERT_TRUE(runtime->SetInferenceInput(0, input.data(), 16, &closed) &&
              runtime->SetInferenceOutput(0, output.data(), 16, &closed) && runtime->Inference());
  EXPECT_THAT(output, ElementsAre(3, 5, 7, 9));
  EXPECT_THAT(shared.ReadOutput(), ElementsAre(2, 4, 6, 8));
}

// One runtime loads and runs four networks, one after another. Each replaces the one before, whose
// memory must be freed: the accelerators' memory has the same size with each network.
TEST_F(KolvexNetworkTest, NetworksFollowEachOtherOnOneRuntime) {
  const AddingSimulator simulator;
  runtime = Runtime::CreateDefault();
  constexpr uint64_t kLarge = 1 << 20;
  uint64_t first = 0;
  for (int i = 0; i < 4; ++i) {
    TestNetwork network;
    network.Add(TargetId::ZUNA_2_0, {{.link = 0, .bufferSize = kLarge}},
                {{.link = Transit(0), .bufferSize = kLarge}}, {{1, 2, 3, 4}});
    network.Add(TargetId::EDMA_2_0, {{.link = Transit(0), .bufferSize = kLarge}},
                {{.link = 0, .bufferSize = kLarge}});
    ASSERT_TRUE(runtime->SetCompiledNetwork(network.Take()) && runtime->Prepare());
    EXPECT_THAT(Infer({i, i, i, i}), ElementsAre(i + 1, i + 2, i + 3, i + 4));
    const uint64_t bytes = host::soc::CountBytes();
    if (i == 0) first = bytes;
    EXPECT_EQ(bytes, first) << "the memory of the last one hasn't come back";
  }
}

// The driver gets the caller's wishes about speed and power as parameters. It only gets them again
// when a wish has changed.
//
// The first logged line has the parameters of the whole command, such as "1=300": the command is
// aborted after 300 ms. The second line has those of ZUNA's part, then those of EDMA's part. There,
// "6=1" means that the caller prefers top speed, and "0=50" is a boost value, which says how far
// the accelerator may raise its clock.
TEST_F(KolvexNetworkTest, TellsTheDriverWhatTheCallerAsksFor) {
  const AddingSimulator simulator;
  const Variable logsCommands("QUIREN_HOST_COMMANDS", "1");
  TestNetwork network;
  AddPair(network, /*input=*/0, /*output=*/0);
  Load(network);
  host::TakeLogTexts();
  Infer({1, 1, 1, 1});
  EXPECT_THAT(
      host::TakeLogTexts(),
      ElementsAre("parameters 0=10 1=0 2=0 4=0 5=0 6=2000 7=0",
                  "parameters 6=0 0=100 8=100 7=100 1=0 2=0 6=0 0=100 8=100 7=100 1=0 2=0"));
  Infer({1, 1, 1, 1});
  EXPECT_THAT(host::TakeLogTexts(), IsEmpty()) << "nothing has changed";

  // Change a wish for the whole command, one for both parts, and one for EDMA alone.
  runtime->GetQoSInfo().AbortTime = 300;
  runtime->GetQoSInfo().Preference = 2;  // top speed
  runtime->GetQoSInfo().GetOrCreateDeviceQoS(TargetId::EDMA_2_0).boostValue = 50;
  Infer({1, 1, 1, 1});
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("parameters 0=10 1=300 2=0 4=0 5=0 6=2000 7=0",
                          "parameters 6=1 0=100 8=100 7=100 1=0 2=0 6=1 0=50 8=100 7=100 1=0 2=0"));

  runtime->GetQoSInfo().GetOrCreateDeviceQoS(TargetId::EDMA_2_0).boostValue = 60;
  Infer({1, 1, 1, 1});
  EXPECT_THAT(host::TakeLogTexts(), Contains(HasSubstr("6=1 0=60")))
      << "only the wishes for EDMA have changed";
}

// The first buffer of each part of a command describes the code: for ZUNA, its size in bytes and
// the number of its commands, and for EDMA, the number of commands and a byte that is always 1.
TEST_F(KolvexNetworkTest, DescribesTheCodeToAccelerators) {
  // Keeps the descriptions, and fails to run the code.
  struct ReadingSimulator : AddingSimulator {
    std::unique_ptr<host::soc::Job> Start(const host::soc::SubCommand& command) override {
      descriptions.emplace_back(command.buffers[0].begin(), command.buffers[0].end());
      return nullptr;
    }
    std::vector<std::vector<uint8_t>> descriptions;
  } simulator;
  struct Case {
    TargetId::Kind kind;
    uint64_t codeSize;
    std::map<size_t, uint8_t> bytes;  // of the description, by offset; the others are 0
  };
  // Both have code for 10 commands: a command of ZUNA has 448 bytes, and one of EDMA 96.
  const Case cases[] = {{TargetId::ZUNA_2_0, 4480, {{8, 4480 % 256}, {9, 4480 / 256}, {20, 10}}},
                        {TargetId::EDMA_2_0, 960, {{8, 10}, {20, 1}}}};
  for (const auto& [kind, codeSize, bytes] : cases) {
    TestNetwork network;
    network.Add(kind, {{0}}, {{0}}).GetCodeBuffer(0).targetSize = codeSize;
    Load(network);
    EXPECT_FALSE(runtime->Inference());
    std::vector<uint8_t>& description = simulator.descriptions.back();
    for (const auto& [at, value] : bytes) EXPECT_EQ(std::exchange(description[at], 0), value) << at;
    EXPECT_THAT(description, Each(0));
  }
}

// The profiler reports how long both parts of the pair took in two inferences. In a line of the
// report, 2 is how often the part ran. Behind it comes its average time.
TEST_F(KolvexNetworkTest, ReportsTheDriversTimes) {
  const ProfileLog profile(/*timesOperations=*/false);
  const AddingSimulator simulator;
  TestNetwork network;
  AddPair(network, /*input=*/0, /*output=*/0);
  Load(network);
  for (int i = 0; i < 2; ++i) Infer({1, 1, 1, 1});
  runtime.reset();
  const std::string report = profile.Read();
  for (const char* line :
       {"Kolvex Driver Execution Time \\(LEVEL 3\\)", "Kolvex IP Time \\(LEVEL 4\\)",
        " 2, +[0-9.]+, ZUNA_2_0 - subgraph#0-0\n", " 2, +[0-9.]+, EDMA_2_0 - subgraph#0-1\n"}) {
    EXPECT_THAT(report, testing::ContainsRegex(line));
  }
}

// A system property decides whether the caller's QoSInfo gets the time of each accelerator in
// microseconds. Here, each takes 2 milliseconds.
TEST_F(KolvexNetworkTest, TellsTheTimeOfEachAcceleratorWhenAsked) {
  struct SlowSimulator : AddingSimulator {
    struct Wait : host::soc::Job {
      State Run() override {
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        return State::kDone;
      }
    };
    std::unique_ptr<host::soc::Job> Start(const host::soc::SubCommand&) override {
      return std::make_unique<Wait>();
    }
  };
  const SlowSimulator simulator;
  TestNetwork network;
  AddPair(network, /*input=*/0, /*output=*/0);
  Load(network);
  const auto& commands = runtime->GetQoSInfo().subgraphs[0].subCommands;
  ASSERT_EQ(commands.size(), 2u);
  for (const bool isAsked : {false, true}) {
    host::SetSystemProperty("debug.quiren.runtime.ShowQoSInfo", isAsked ? "1" : "0");
    Infer({1, 1, 1, 1});
    for (const SubCmdQoSInfo& command : commands) {
      EXPECT_EQ(command.executionTime >= 2000, isAsked) << command.executionTime;
    }
  }
  host::SetSystemProperty("debug.quiren.runtime.ShowQoSInfo", "0");
}

// The result has code for two cores of ZUNA, and each waits for the other forever. The driver must
// notice that, and the caller gets QUIREN_MISSED_DEADLINE.
TEST_F(KolvexNetworkTest, TimesOutWhenAcceleratorsWaitForEachOther) {
  struct StuckSimulator : host::soc::Simulator {
    struct Wait : host::soc::Job {
      State Run() override { return State::kWaiting; }
    };
    std::unique_ptr<host::soc::Job> Start(const host::soc::SubCommand&) override {
      return std::make_unique<Wait>();
    }
  } simulator;
  host::soc::SetSimulator(host::soc::AcceleratorType::kZuna, &simulator);
  TestNetwork network;
  CompiledResult& result = network.Add(TargetId::ZUNA_2_0, {{0}}, {{0}});

  // Add code for the second core, as a memory object with an id that the result doesn't use yet.
  constexpr uint64_t kSecondCode = 1000;
  result.mMemoryMap.AddCodeObject(kSecondCode, 448, dla::kNoHandle);
  result.mCodeInfoTable.push_back({kSecondCode, {}});
  EXPECT_THAT(
      LoadAndTakeCommands(network),
      ElementsAre("sub-command 0: type 2, parameters 3=0 5=2, buffers 28 16",
                  "sub-command 1: type 2, parameters 3=0 5=2, buffers 28 448", "packs 0+1, edges"));
  const Vector input(4);
  Vector output(4);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output));
  EXPECT_FALSE(runtime->Inference(0, 0, &status));
  EXPECT_EQ(StatusToResultCode(status), QUIREN_MISSED_DEADLINE);
  host::soc::SetSimulator(host::soc::AcceleratorType::kZuna, nullptr);
}

// A device that manages its buffers itself, as the VPU does. Other accelerators use the memory of
// Kolvex. Its results can still be folded with theirs, because it makes commands for the driver.
class SelfSufficientDevice : public TestDevice, public platforms::kolvex::SubCommandSource {
 public:
  explicit SelfSufficientDevice(const RuntimeSettings* settings)
      : TestDevice(settings, std::make_unique<Manager>(settings)) {}

  std::optional<platforms::kolvex::SubCommands> MakeSubCommands(
      CompiledResult& result, platforms::kolvex::KolvexSession& session) override {
    using quiren::kolvex::Direction;
    const auto code = platforms::kolvex::Borrow(GetCode(result).data());
    return platforms::kolvex::SubCommands{
        type, {{{session.MakeZeroed(8), Direction::kNone}, {code, Direction::kToDevice}}}};
  }

  // The accelerator that the driver shall run the code on.
  static inline auto type = quiren::kolvex::DeviceType::kVpu;

 private:
  struct Manager : IonMemoryManager {
    explicit Manager(const RuntimeSettings* settings) : IonMemoryManager("own", settings) {}
    ~Manager() override {
      for (const host::soc::Block& block : blocks) host::soc::Release(block.host);
    }
    uint64_t Allocate(uint64_t size, BufferType, MemoryAffinity, const CompiledResult*) override {
      blocks.push_back(host::soc::Allocate(size));
      used.push_back(blocks.back());
      return blocks.size() - 1;
    }
    bool FinalizeAllocation() override { return true; }
    // Uses another accelerator's buffer instead of its own if `descriptor` is a KolvexTransit.
    bool HintFrontendBuffer(uint64_t handle, void* address, const IoBufferDescriptor* descriptor,
                            uint64_t) override {
      const auto transit =
          descriptor ? platforms::kolvex::KolvexTransit::Read(*descriptor) : std::nullopt;
      if (transit) {
        used[handle] = {static_cast<uint8_t*>(address),
                        static_cast<uint32_t>(transit->deviceAddress), transit->size};
      }
      return true;
    }
    uint8_t* GetHostPtr(uint64_t handle) override { return used[handle].host; }
    uint64_t GetDevBufferRef(uint64_t handle) override { return used[handle].address; }
    bool IsION(uint64_t) override { return false; }
    std::vector<host::soc::Block> blocks;  // its own, by handle
    std::vector<host::soc::Block> used;  // by handle: its own block or that of another accelerator
  };
};

// Has a SelfSufficientDevice instead of the VPU.
class SelfSufficientTest : public KolvexNetworkTest {
 protected:
  SelfSufficientTest() {
    RegisterDeviceFactory(TargetId::VPU, [](Runtime& runtime) {
      return runtime.GetOrCreateDevice(TargetId::KOLVEX_2_0)
                 ? std::make_unique<SelfSufficientDevice>(&runtime.GetSettings())
                 : nullptr;
    });
  }

 private:
  const Machine machine_{R"({
    "global": {"kolvex_present": true, "kolvex_version": 2000000},
    "devices": {"ZUNA": {"version": 2000000}, "VPU": {"attributes": {"microp-support": true}}}})"};
};

// ZUNA works between two results of the SelfSufficientDevice. All three are folded into one,
// although this device manages its buffers itself.
TEST_F(SelfSufficientTest, IsFoldedWithOthers) {
  const AddingSimulator simulator;
  TestNetwork network;
  network.Add(TargetId::VPU, {{0}}, {{Transit(0)}}, {{1, 1, 1, 1}});
  network.Add(TargetId::ZUNA_2_0, {{Transit(0)}, {1}}, {{Transit(1)}}, {{1, 2, 3, 4}});
  network.Add(TargetId::VPU, {{Transit(1)}}, {{0}}, {{1, 1, 1, 1}});
  Load(network);
  EXPECT_EQ(runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults.size(), 1u);

  // The first and the last result add 1 to each element. ZUNA adds the second input and 1, 2, 3, 4.
  const Vector second = {100, 100, 100, 100};
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(BindInput(1, second));
    EXPECT_THAT(Infer({i, i, i, i}), ElementsAre(i + 103, i + 104, i + 105, i + 106));
  }
}

// The device asks the driver to run its code on an accelerator of type 5, which doesn't exist. So
// the inference must fail, and leave the output alone.
TEST_F(SelfSufficientTest, FailsWithoutItsAccelerator) {
  SelfSufficientDevice::type = quiren::kolvex::DeviceType{5};
  TestNetwork network;
  network.Add(TargetId::VPU, {{0}}, {{0}});
  Load(network);
  const Vector input(4);
  Vector output(4, -1);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output));
  EXPECT_FALSE(runtime->Inference(0, 0, &status));
  EXPECT_EQ(StatusToResultCode(status), QUIREN_OP_FAILED);
  EXPECT_THAT(output, ElementsAre(-1, -1, -1, -1));
  EXPECT_THAT(host::TakeLogTexts(), Contains(HasSubstr("no accelerator of type 5")));
  SelfSufficientDevice::type = quiren::kolvex::DeviceType::kVpu;
}

// The tensor between two results is in L1, the fast memory on the chip. Results share the buffers
// of group 255 there. Buffers of other groups belong to one result, so no other can read them.
TEST_F(KolvexNetworkTest, PassesTensorsThroughL1) {
  const AddingSimulator simulator;
  // Puts a buffer of a result into L1. Buffer 0 has the result's output, and buffer 1 its input.
  const auto moveToL1 = [](CompiledResult& result, size_t buffer, uint8_t group) {
    dla::BufferRecord& record = result.mMemoryMap.mBufferMap[buffer];
    record.bufferType = BufferType::kTemporary;
    record.memoryAffinity = MemoryAffinity::kL1;
    record.addrGroupId.mGroupId = group;
  };
  for (const uint8_t group : {255, 254}) {
    TestNetwork network;
    AddPair(network, /*input=*/0, /*output=*/0);
    const auto& results = (*network).GetFirstGraph().mCompiledResults;
    moveToL1(*results[0], 0, group);
    moveToL1(*results[1], 1, group);
    if (group == 255) {
      // Each sub-command uses 16 bytes of L1 (3=16), and both see the same contents (5=1).
      EXPECT_THAT(LoadAndTakeCommands(network),
                  ElementsAre("sub-command 0: type 2, parameters 3=16 5=1, buffers 28 24",
                              "sub-command 1: type 4, parameters 3=16 5=1, buffers 21 24",
                              "packs 0 1, edges 0>1"));
      EXPECT_THAT(Infer({1, 1, 1, 1}), ElementsAre(3, 5, 7, 9));
    } else {
      // The two buffers are different memory.
      runtime = Runtime::CreateDefault();
      ASSERT_TRUE(runtime->SetCompiledNetwork(network.Take()));
      EXPECT_FALSE(runtime->Prepare());
      EXPECT_THAT(host::TakeLogTexts(), Contains(HasSubstr("where only its device can reach it")));
    }
  }
}

// The CPU can't read L1, so a tensor there can't be an output of the network.
TEST_F(KolvexNetworkTest, TensorsInL1CantBeOutputs) {
  TestNetwork network;
  AddPair(network, /*input=*/0, /*output=*/0);
  dla::CompiledGraph& graph = (*network).GetFirstGraph();

  // Put the tensor between the two results into L1: it is in buffer 0 of the first result, and in
  // buffer 1 of the second one.
  for (const size_t i : {0, 1}) {
    dla::BufferRecord& record = graph.mCompiledResults[i]->mMemoryMap.mBufferMap[i];
    record.memoryAffinity = MemoryAffinity::kL1;
    record.addrGroupId.mGroupId = dla::AddressGroup::kNone;
  }

  // Make the tensor the network's output 1, too.
  dla::IOOpndMap& outputs = graph.mCompiledResults[0]->mIOOpndToTensorMap.mOutputMap;
  outputs[1] = outputs.at(Transit(50));
  graph.mIOMap.mOutputMap.mData.push_back(outputs[1]);
  Load(network);
  Vector passedOn(4);
  EXPECT_FALSE(BindOutput(1, passedOn));
}

// In a folded result, the second member should read its input in the first one's output buffer. But
// here, the input's buffer is for temporary tensors. Others may use it too, so it can't be
// replaced. After this network, the runtime can still load others.
TEST_F(KolvexNetworkTest, ANetworkThatCantBeFoldedIsRefused) {
  const AddingSimulator simulator;
  TestNetwork network, next;
  AddPair(network, /*input=*/0, /*output=*/0);
  (*network).GetFirstGraph().mCompiledResults[1]->mMemoryMap.mBufferMap[1].bufferType =
      BufferType::kTemporary;
  runtime = Runtime::CreateDefault();
  ASSERT_TRUE(runtime->SetCompiledNetwork(network.Take()));
  EXPECT_FALSE(runtime->Prepare());
  EXPECT_THAT(
      host::TakeLogTexts(),
      ElementsAre(HasSubstr("is not where result #1 reads it"), "ERROR: Fail to rewrite DLA",
                  "ERROR: Fail to run KolvexRewritePass", "ERROR: Cannot prepare execution."));
  AddPair(next, /*input=*/0, /*output=*/0);
  ASSERT_TRUE(runtime->SetCompiledNetwork(next.Take()) && runtime->Prepare());
  EXPECT_THAT(Infer({1, 1, 1, 1}), ElementsAre(3, 5, 7, 9));
}

TEST_F(KolvexNetworkTest, RefusesResultsThatCantRunOnKolvex) {
  const AddingSimulator simulator;
  TestNetwork network;
  AddPair(network, /*input=*/0, /*output=*/0);
  // The dimensions of ZUNA's output depend on the data. Kolvex can't run such results, and ZUNA
  // can't run without it.
  (*network).GetFirstGraph().mCompiledResults[0]->mHeader |= CompiledResult::kDataDependentShape;
  Load(network);
  const Vector input(4);
  Vector output(4);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output));
  EXPECT_FALSE(runtime->Inference(0, 0, &status));
  EXPECT_THAT(host::TakeLogTexts(),
              Contains("ERROR: Currently ZUNA 1.5 HW device can only be drived by uP."));

  // Folded results are only made while a network is loaded. A stored network can't have any.
  TestNetwork stored;
  stored.Add(TargetId::KOLVEX_2_0, {{0}}, {{0}});
  runtime = Runtime::CreateDefault();
  ASSERT_TRUE(runtime->SetCompiledNetwork(stored.Take()));
  EXPECT_FALSE(runtime->Prepare());
}

}  // namespace
}  // namespace quiren::test
