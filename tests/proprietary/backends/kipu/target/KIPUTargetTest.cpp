#include <regex>

#include "compiler/TargetRegistry.h"
#include "host/platform/LogRecords.h"
#include "proprietary/backends/kipu/KIPUTarget.h"
#include "qir/serialization/BinaryReader.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "quiren/proprietary/kipu/Section.h"
#include "runtime/Device.h"
#include "tests/support/KipuNetwork.h"
#include "tests/support/SecondProcess.h"

namespace quiren::kipu {
namespace {

using compiler::TargetId;
using platforms::kipu_dev::KIPUMemoryMgr;
using test::KipuNetwork;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

// Replaces a function of the KIPU's runtime until the end of the scope, to observe its calls or to
// make them fail. The replacement can't capture variables, so tests keep what it needs in static
// ones. It can call the replaced function as `original`.
template <const auto& kEntryPoint>
struct Redirection {
  using Function = typename std::remove_reference_t<decltype(kEntryPoint)>::Function;
  explicit Redirection(Function* function) { original = kEntryPoint.Redirect(function); }
  ~Redirection() { kEntryPoint.Redirect(original); }

  static inline Function* original;
};

// Adds a layer that waits for the hardware semaphore `id` (if T is WaitLayer), or sends it
// (WakeLayer).
template <class T>
void AddSemaphore(test::ZunaGraph& network, uint32_t id) {
  qir::GraphBuilder(network.graph)
      .Create<T>({}, {})
      ->annotations.Set(network.context.InternString("HSEID"),
                        network.context.CreateAnnotation(qir::AnnotationKind::UInt32, id));
}

class KIPUTargetTest : public testing::Test {
 protected:
  KIPUTargetTest() {
    RegisterAll();
    host::TakeLogRecords();
  }

  // Adds a convolution, a pool of 2 x 2 pixels with stride 2, and another convolution.
  static void AddNetwork(test::ZunaGraph& network) {
    qir::Tensor* x = network.AddInput({1, 16, 16, 3});
    x = network.Convolve<qir::Conv2DLayer>(x, /*channels=*/8, {.padding = {1, 1, 1, 1}});
    x = network.Pool<qir::MaxPool2DLayer>(x, {2, 2, {2, 2}});
    network.AddOutput(network.Convolve<qir::Conv2DLayer>(x, /*channels=*/8, {}));
  }
  // A graph with these layers. ZUNA_2_0 doesn't matter: Compile compiles it for the KIPU.
  struct Network : test::ZunaGraph {
    Network() : ZunaGraph(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_2_0) { AddNetwork(*this); }
  };

  static KIPUMemoryMgr& GetManager(Runtime& runtime) {
    return static_cast<KIPUMemoryMgr&>(
        runtime.GetOrCreateDevice(TargetId::KIPU)->GetMemoryManager());
  }
  // Compiles the graph for the KIPU. Returns nullptr on failure.
  static std::unique_ptr<dla::CompiledResult> Compile(Runtime& runtime, qir::Graph& graph) {
    const CompilerOptions options;
    const auto target = KIPUTarget::Create(TargetId::KIPU, options);
    return target->Compile(graph, *runtime.GetOrCreateDevice(TargetId::KIPU)).TakeResult();
  }

  // Runs a network where the device configuration lists a KIPU that can't be used. The CPU takes
  // over.
  void RunOnTheCpu() {
    const test::Machine machine(R"({"devices": {"KIPU": {}, "NEON": {}}})");
    RegisterAll();
    test::ZunaGraph network(qir::DataType::Float32, TargetId::ZUNA_2_0);
    AddNetwork(network);
    const test::NetworkExample example(network.graph);
    CompilerOptions options;
    options.targets = {TargetId::KIPU, TargetId::NEON};
    const auto runtime = compiler::Compile(network.context.GetModule(), options).runtime;
    ASSERT_TRUE(runtime);
    ASSERT_TRUE(runtime->Prepare());
    const auto results = example.Infer(*runtime);
    ASSERT_TRUE(results);
    EXPECT_THAT((*results)[0], testing::Pointwise(testing::FloatNear(1e-5f), example.outputs[0]));
  }

 private:
  const test::Machine machine_{test::kKipuMachine};
};

// A compiled network has a section with the names of its input and output buffers. The device needs
// them to find the pattern's arguments.
TEST_F(KIPUTargetTest, SectionHasTheNamesOfInputsAndOutputs) {
  // Check the stored form of a section. Each value begins with its length in bytes. Texts and maps
  // then have a 64-bit count.
  const std::vector<uint8_t> bytes = ToBytes(KIPUSection{"1.0", {{0, "GI_7"}}});
  std::string text;
  for (const uint8_t byte : bytes) text += fmt::format("{:02x}", byte);
  EXPECT_EQ(text,
            "33000000"                            // the section: 51 bytes follow
            "0b0000000300000000000000312e30"      // 11 bytes: a text of 3 characters, "1.0"
            "200000000100000000000000"            // 32 bytes: a map with one entry
            "0400000000000000"                    // its key: 4 bytes, the number 0
            "0c000000040000000000000047495f37");  // 12 bytes: a text of 4 characters, "GI_7"
  EXPECT_EQ(bytes.size(), 4 + 51);

  // Compile a network, and find its section.
  Network network;
  const auto runtime = Runtime::CreateDefault();
  const auto result = Compile(*runtime, network.graph);
  ASSERT_TRUE(result);
  const auto section = llvm::find_if(
      result->mRawSections, [](const auto& each) { return each.GetTag() == KIPUSection::kTag; });
  ASSERT_NE(section, result->mRawSections.end());
  const auto stored = FromBytes<KIPUSection>(section->mData);
  ASSERT_TRUE(stored);
  EXPECT_EQ(stored->patternVersion, "1.0");
  EXPECT_EQ(stored->bufferNames.size(), 2);  // an input and an output

  // The buffers only existed during the compilation, so the result has no handles for them, only
  // names.
  for (const dla::BufferRecord& buffer : result->mMemoryMap.mBufferMap) {
    if (buffer.bufferType == dla::BufferType::kCode) continue;
    EXPECT_FALSE(buffer.mapped);
    EXPECT_EQ(buffer.handle, dla::kNoHandle);
    EXPECT_EQ(stored->bufferNames.at(buffer.id).substr(0, 3),
              buffer.bufferType == dla::BufferType::kInput ? "GI_" : "GO_");
  }
}

// A compilation needs buffers of the KIPU's runtime, and must release them even if it fails. Only
// the code buffer of a successful compilation stays, since it belongs to the result. The test lets
// one function of the runtime fail after the other. The error codes -5 and -6 are arbitrary.
TEST_F(KIPUTargetTest, CompilationsReleaseAllBuffersExceptTheCode) {
  const auto runtime = Runtime::CreateDefault();
  KIPUMemoryMgr& manager = GetManager(*runtime);
  const auto compile = [&] {
    Network network;
    host::TakeLogRecords();
    return Compile(*runtime, network.graph) != nullptr;
  };
  EXPECT_TRUE(compile());
  EXPECT_EQ(manager.CountDeviceBuffers(), 0);
  EXPECT_EQ(manager.CountCodeBuffers(), 1);

  {  // The CPU gets no access to the buffers of constants, so it can't fill them.
    const Redirection<clEnqueueMapBuffer> failing([](auto...) -> void* { return nullptr; });
    EXPECT_FALSE(compile());
    EXPECT_EQ(manager.CountDeviceBuffers(), 0);
  }
  {  // The runtime can't finish the batch of recorded commands.
    const Redirection<clFinalizeBatchVYK> failing([](ClBatch*) -> Status { return -5; });
    EXPECT_FALSE(compile());
    EXPECT_THAT(host::TakeLogTexts(), Contains("ERROR: finalizeVYK() fail ! err=-5"));
  }
  // The compiler asks the runtime for the size of the pattern (question 0), and then for its bytes
  // (question 1). Either can fail.
  static uint32_t failing;  // how many questions are still answered before one fails
  for (const uint32_t question : {0, 1}) {
    failing = question;
    const Redirection<clGetBatchInfoVYK> refusing(
        [](ClBatch* batch, uint32_t item, size_t size, void* value, size_t* sizeOut) -> Status {
          if (item == kBatchPattern && failing-- == 0) return -6;
          return Redirection<clGetBatchInfoVYK>::original(batch, item, size, value, sizeOut);
        });
    EXPECT_FALSE(compile());
    EXPECT_THAT(host::TakeLogTexts(),
                Contains("ERROR: [KIPU BE] PTN - Fail to get pattern. result:-6"));
  }
  {  // The pattern is empty.
    const Redirection<clGetBatchInfoVYK> empty(
        [](ClBatch*, uint32_t, size_t, void*, size_t* size) -> Status {
          if (size) *size = 0;
          return kSuccess;
        });
    EXPECT_FALSE(compile());
  }

  // There is still only the code buffer of the first compilation.
  EXPECT_EQ(manager.CountDeviceBuffers(), 0);
  EXPECT_EQ(manager.CountCodeBuffers(), 1);
}

TEST_F(KIPUTargetTest, WithoutTheRuntimeTheCpuTakesOver) {
  // This is also what clGetPlatformIDs returns if the runtime's library is missing.
  const Redirection<clGetPlatformIDs> missing(
      [](uint32_t, ClPlatform**, uint32_t*) -> Status { return kInvalidOperation; });
  RunOnTheCpu();
  EXPECT_THAT(host::TakeLogTexts(),
              testing::IsSupersetOf(
                  {"ERROR: [OpenCL Initialize] No platforms found. Check OpenCL installation!",
                   "ERROR: Fail to create target: KIPU"}));
}

// Only runs in the second processes that the next test starts, where a library is missing.
TEST_F(KIPUTargetTest, DISABLED_InASecondProcess) {
  RunOnTheCpu();
  EXPECT_THAT(host::TakeLogTexts(), Contains("ERROR: Fail to create target: KIPU"));
}

TEST_F(KIPUTargetTest, WithoutTheLibrariesThatPlayPatternsTheCpuTakesOver) {
  if (!test::ReplacedLibrary::kWorks) GTEST_SKIP();
  for (const char* name : {"libkipu_pattern_pub.vyk.so", "libkipu_engine_pub.vyk.so"}) {
    const test::ReplacedLibrary missing(name);
    EXPECT_TRUE(test::PassInSecondProcess("KIPUTargetTest.*InASecondProcess")) << name;
  }
}

TEST_F(KIPUTargetTest, WithoutTheSizeOrAlignmentOfL1ThereIsNoTarget) {
  static uint32_t missing;  // the DeviceInfo that the runtime doesn't know
  const Redirection<clGetDeviceInfo> refusing(
      [](ClDevice* device, uint32_t item, size_t size, void* value, size_t* sizeOut) -> Status {
        if (item == missing) return kInvalidValue;
        return Redirection<clGetDeviceInfo>::original(device, item, size, value, sizeOut);
      });
  const CompilerOptions options;
  missing = 0;  // no information has this code
  EXPECT_TRUE(KIPUTarget::Create(TargetId::KIPU, options));
  // The codes kDeviceL1Size and kDeviceL1Alignment follow each other.
  for (missing = kDeviceL1Size; missing <= kDeviceL1Alignment; ++missing) {
    EXPECT_FALSE(KIPUTarget::Create(TargetId::KIPU, options)) << missing;
  }
}

// Only after the commands are recorded, the compiler knows how much of L1 the runtime uses. If that
// is more than 1/16, it can record them again, with buffers that leave room for the runtime.
TEST_F(KIPUTargetTest, PlansAgainWhenTheRuntimeTakesMuchOfL1) {
  static int recordings;  // each needs a batch of its own
  const Redirection<clCreateBatchVYK> counting([](auto... arguments) {
    ++recordings;
    return Redirection<clCreateBatchVYK>::original(arguments...);
  });
  const auto runtime = Runtime::CreateDefault();
  // Compiles a network, and returns how often its commands were recorded. `reserved` tells the
  // simulated runtime what to report, in bytes: the sizes of the two parts of L1 that it reserves,
  // and how much of L1 it uses.
  const auto countRecordings = [&](const char* reserved) {
    const test::Variable variable("QUIREN_HOST_KIPU_RESERVED", reserved);
    Network network;
    recordings = 0;
    EXPECT_TRUE(Compile(*runtime, network.graph));
    return recordings;
  };

  // By default, there is no second recording.
  EXPECT_EQ(countRecordings("65536,65536,32769"), 1);

  // This setting allows it. 32768 bytes are exactly 1/16 of L1, and 32769 are more.
  const test::Variable optimises("VYKNN_CYCLE_MEM_OPTIMIZATION", "1");
  EXPECT_EQ(countRecordings("65536,65536,32768"), 1);
  EXPECT_EQ(countRecordings("65536,65536,32769"), 2);

  // There is no second recording either if KIPUAutoTiling is off.
  const test::Variable noAutoTiling("VYKNN_KIPU_AUTO_TILING", "0");
  EXPECT_EQ(countRecordings("65536,65536,32769"), 1);

  EXPECT_EQ(GetManager(*runtime).CountDeviceBuffers(), 0);
}

// A command refers to the batch events of the commands that it waits for. It does so until the
// pattern is read, so the events must not be released before.
TEST_F(KIPUTargetTest, EventsOfJobsLiveUntilThePatternIsRead) {
  static int released;       // how many events have been released
  static int releasedEarly;  // how many of them before the pattern was read
  released = 0;
  releasedEarly = -1;  // the pattern hasn't been read
  const Redirection<clReleaseBatchEventVYK> releasing([](ClBatchEvent* event) {
    ++released;
    return Redirection<clReleaseBatchEventVYK>::original(event);
  });
  const Redirection<clGetBatchInfoVYK> reading([](auto... arguments) {
    releasedEarly = released;
    return Redirection<clGetBatchInfoVYK>::original(arguments...);
  });

  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
  qir::Tensor* x = network.AddInput({1, 16, 16, 3});
  x = network.Convolve<qir::Conv2DLayer>(x, /*channels=*/8, {});
  network.AddOutput(network.Pool<qir::MaxPool2DLayer>(x, {2, 2, {2, 2}}));
  EXPECT_TRUE(Compile(*Runtime::CreateDefault(), network.graph));
  EXPECT_EQ(releasedEarly, 0);
  EXPECT_GT(released, 0);
}

// Another accelerator works on the same network, and both wait for each other by hardware
// semaphores. Only the first command of the KIPU waits for semaphores, and only the last one sends
// some. So the commands must run in the order in which they are recorded.
TEST_F(KIPUTargetTest, SemaphoresKeepTheOrderOfCommands) {
  // Record the calls that set semaphores, the copies that the KIPU makes, and the property of the
  // batch that tells whether its commands may run out of order.
  struct Call {         // of clSetBatchEventPropertyVYK
    uint32_t property;  // whether the event waits for the semaphores or sends them
    std::vector<uint32_t> ids, values;
    bool operator==(const Call&) const = default;
  };
  static std::vector<Call> calls;
  static std::vector<ClBatchEvent*> events;  // the event of each call
  struct Copy {
    std::vector<ClBatchEvent*> waits;  // the events that the copy waits for
    ClBatchEvent* done;                // the event that tells that it has finished
  };
  static std::vector<Copy> copies;
  static uint64_t batchProperties;
  const Redirection<clCreateBatchVYK> creating([](ClContext* context, ClDevice* device,
                                                  const char* name, const uint64_t* properties,
                                                  Status* status) {
    batchProperties = *properties;
    return Redirection<clCreateBatchVYK>::original(context, device, name, properties, status);
  });
  const Redirection<clSetBatchEventPropertyVYK> setting([](ClContext* context, ClBatch* batch,
                                                           ClBatchEvent** event, uint32_t property,
                                                           const void* value) {
    const auto& list = *static_cast<const SemaphoreList*>(value);
    calls.push_back(
        {property, {list.ids, list.ids + list.count}, {list.values, list.values + list.count}});
    const Status status =
        Redirection<clSetBatchEventPropertyVYK>::original(context, batch, event, property, value);
    events.push_back(*event);
    return status;
  });
  const Redirection<clBatchCopyBufferAdvanceVYK> copying(
      [](ClBatch* batch, uint32_t code, const void* command, uint32_t count,
         ClBatchEvent* const* waits, ClBatchEvent** event, const char* name) {
        const Status status = Redirection<clBatchCopyBufferAdvanceVYK>::original(
            batch, code, command, count, waits, event, name);
        copies.push_back({{waits, waits + count}, *event});
        return status;
      });

  // Without semaphores, the commands may run out of order.
  const auto runtime = Runtime::CreateDefault();
  Network alone;
  ASSERT_TRUE(Compile(*runtime, alone.graph));
  EXPECT_EQ(batchProperties, kOutOfOrder);
  EXPECT_TRUE(calls.empty());

  // With semaphores, they run in order. The KIPU waits for the semaphores 5 and 9, and sends 7.
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
  AddSemaphore<qir::WaitLayer>(network, 5);
  AddSemaphore<qir::WaitLayer>(network, 9);
  AddNetwork(network);
  AddSemaphore<qir::WakeLayer>(network, 7);
  host::TakeLogRecords();
  copies.clear();
  ASSERT_TRUE(Compile(*runtime, network.graph));
  EXPECT_EQ(batchProperties, 0);
  // The runtime wants the value 1 for each semaphore.
  EXPECT_EQ(calls,
            (std::vector<Call>{{kWaitForSemaphores, {5, 9}, {1, 1}}, {kSendSemaphores, {7}, {1}}}));
  // The first command is a copy, which waits for the event with the semaphores. The last command is
  // a copy, too, and its event sends the semaphore.
  ASSERT_EQ(events.size(), 2);
  EXPECT_THAT(copies.front().waits, ElementsAre(events[0]));
  EXPECT_EQ(copies.back().done, events[1]);
  EXPECT_THAT(host::TakeLogTexts(),
              testing::IsSupersetOf({"INFO: [KIPU Backend flow] Wait HSE ID: 5",
                                     "INFO: [KIPU Backend flow] Wait HSE ID: 9",
                                     "INFO: [KIPU Backend flow] Wake HSE ID: 7"}));

  // A graph without any command can't send a semaphore.
  test::ZunaGraph idle(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
  AddSemaphore<qir::WakeLayer>(idle, 7);
  EXPECT_FALSE(Compile(*runtime, idle.graph));
}

}  // namespace
}  // namespace quiren::kipu
