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

// Replaces a function of the KIPU's runtime until the end of the scope.
template <const auto& kEntryPoint>
struct Redirection {
  using Function = typename std::remove_reference_t<decltype(kEntryPoint)>::Function;
  explicit Redirection(Function* function) { original = kEntryPoint.Redirect(function); }
  ~Redirection() { kEntryPoint.Redirect(original); }

  static inline Function* original;
};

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

  // Adds two convolutions and a pool.
  static void AddNetwork(test::ZunaGraph& network) {
    qir::Tensor* x = network.AddInput({1, 16, 16, 3});
    x = network.Convolve<qir::Conv2DLayer>(x, 8, {.padding = {1, 1, 1, 1}});
    x = network.Pool<qir::MaxPool2DLayer>(x, {2, 2, {2, 2}});
    network.AddOutput(network.Convolve<qir::Conv2DLayer>(x, 8, {}));
  }
  struct Network : test::ZunaGraph {
    Network() : ZunaGraph(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_2_0) { AddNetwork(*this); }
  };

  static KIPUMemoryMgr& GetManager(Runtime& runtime) {
    return static_cast<KIPUMemoryMgr&>(
        runtime.GetOrCreateDevice(TargetId::KIPU)->GetMemoryManager());
  }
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

TEST_F(KIPUTargetTest, BuffersHaveNamesInTheSection) {
  const std::vector<uint8_t> bytes = ToBytes(KIPUSection{"1.0", {{0, "GI_7"}}});
  std::string text;
  for (const uint8_t byte : bytes) text += fmt::format("{:02x}", byte);
  EXPECT_EQ(text,
            "330000000b0000000300000000000000312e30200000000100000000000000"
            "04000000000000000c000000040000000000000047495f37");
  EXPECT_EQ(bytes.size(), 55);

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
  EXPECT_EQ(stored->bufferNames.size(), 2);
  for (const dla::BufferRecord& buffer : result->mMemoryMap.mBufferMap) {
    if (buffer.bufferType == dla::BufferType::kCode) continue;
    EXPECT_FALSE(buffer.mapped);
    EXPECT_EQ(buffer.handle, dla::kNoHandle);
    EXPECT_EQ(stored->bufferNames.at(buffer.id).substr(0, 3),
              buffer.bufferType == dla::BufferType::kInput ? "GI_" : "GO_");
  }
}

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
  {  // constants find no memory
    const Redirection<clEnqueueMapBuffer> failing([](auto...) -> void* { return nullptr; });
    EXPECT_FALSE(compile());
    EXPECT_EQ(manager.CountDeviceBuffers(), 0);
  }
  {
    const Redirection<clFinalizeBatchVYK> failing([](ClBatch*) -> Status { return -5; });
    EXPECT_FALSE(compile());
    EXPECT_THAT(host::TakeLogTexts(), Contains("ERROR: finalizeVYK() fail ! err=-5"));
  }
  // The runtime is asked for the size of the pattern, and then for its bytes. Either can fail.
  static uint32_t failing;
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
  {
    const Redirection<clGetBatchInfoVYK> empty(
        [](ClBatch*, uint32_t, size_t, void*, size_t* size) -> Status {
          if (size) *size = 0;
          return kSuccess;
        });
    EXPECT_FALSE(compile());
  }
  EXPECT_EQ(manager.CountDeviceBuffers(), 0);
  EXPECT_EQ(manager.CountCodeBuffers(), 1);
}

TEST_F(KIPUTargetTest, WithoutTheRuntimeTheCpuTakesOver) {
  const Redirection<clGetPlatformIDs> missing(
      [](uint32_t, ClPlatform**, uint32_t*) -> Status { return kInvalidOperation; });
  RunOnTheCpu();
  EXPECT_THAT(host::TakeLogTexts(),
              testing::IsSupersetOf(
                  {"ERROR: [OpenCL Initialize] No platforms found. Check OpenCL installation!",
                   "ERROR: Fail to create target: KIPU"}));
}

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

TEST_F(KIPUTargetTest, WithoutTheSizesOfItsMemoryThereIsNoTarget) {
  static uint32_t missing;
  const Redirection<clGetDeviceInfo> refusing(
      [](ClDevice* device, uint32_t item, size_t size, void* value, size_t* sizeOut) -> Status {
        if (item == missing) return kInvalidValue;
        return Redirection<clGetDeviceInfo>::original(device, item, size, value, sizeOut);
      });
  const CompilerOptions options;
  missing = 0;
  EXPECT_TRUE(KIPUTarget::Create(TargetId::KIPU, options));
  for (missing = kDeviceL1Size; missing <= kDeviceL1Alignment; ++missing) {
    EXPECT_FALSE(KIPUTarget::Create(TargetId::KIPU, options)) << missing;
  }
}

TEST_F(KIPUTargetTest, PlansAgainWhenTheRuntimeTakesMuchOfL1) {
  static int runs;
  const Redirection<clCreateBatchVYK> counting([](auto... arguments) {
    ++runs;
    return Redirection<clCreateBatchVYK>::original(arguments...);
  });
  const auto runtime = Runtime::CreateDefault();
  const auto countRuns = [&](const char* reserved) {
    const test::Variable variable("QUIREN_HOST_KIPU_RESERVED", reserved);
    Network network;
    runs = 0;
    EXPECT_TRUE(Compile(*runtime, network.graph));
    return runs;
  };
  EXPECT_EQ(countRuns("65536,65536,32769"), 1);
  const test::Variable optimises("VYKNN_CYCLE_MEM_OPTIMIZATION", "1");
  EXPECT_EQ(countRuns("65536,65536,32768"), 1);  // a sixteenth
  EXPECT_EQ(countRuns("65536,65536,32769"), 2);
  const test::Variable searches("VYKNN_KIPU_AUTO_TILING", "0");
  EXPECT_EQ(countRuns("65536,65536,32769"), 1);
  EXPECT_EQ(GetManager(*runtime).CountDeviceBuffers(), 0);
}

// Commands refer to the events of others until the pattern is read, so these must not be released
// before.
TEST_F(KIPUTargetTest, EventsOfJobsLiveUntilThePatternIsRead) {
  static int released, releasedEarly;
  released = 0;
  releasedEarly = -1;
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
  x = network.Convolve<qir::Conv2DLayer>(x, 8, {});
  network.AddOutput(network.Pool<qir::MaxPool2DLayer>(x, {2, 2, {2, 2}}));
  EXPECT_TRUE(Compile(*Runtime::CreateDefault(), network.graph));
  EXPECT_EQ(releasedEarly, 0);
  EXPECT_GT(released, 0);
}

// Another accelerator works at the same time. The KIPU waits for its semaphores first, and wakes it
// last.
TEST_F(KIPUTargetTest, SemaphoresKeepTheOrderOfCommands) {
  struct Call {
    uint32_t property;
    std::vector<uint32_t> ids, values;
    bool operator==(const Call&) const = default;
  };
  static std::vector<Call> calls;
  static std::vector<ClBatchEvent*> events;  // of the calls
  struct Copy {
    std::vector<ClBatchEvent*> waits;
    ClBatchEvent* done;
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
  const auto runtime = Runtime::CreateDefault();
  Network alone;
  ASSERT_TRUE(Compile(*runtime, alone.graph));
  EXPECT_EQ(batchProperties, kOutOfOrder);
  EXPECT_TRUE(calls.empty());

  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
  AddSemaphore<qir::WaitLayer>(network, 5);
  AddSemaphore<qir::WaitLayer>(network, 9);
  AddNetwork(network);
  AddSemaphore<qir::WakeLayer>(network, 7);
  host::TakeLogRecords();
  copies.clear();
  ASSERT_TRUE(Compile(*runtime, network.graph));
  EXPECT_EQ(batchProperties, 0);
  EXPECT_EQ(calls,
            (std::vector<Call>{{kWaitForSemaphores, {5, 9}, {1, 1}}, {kSendSemaphores, {7}, {1}}}));
  ASSERT_EQ(events.size(), 2);
  EXPECT_THAT(copies.front().waits, ElementsAre(events[0]));
  EXPECT_EQ(copies.back().done, events[1]);
  EXPECT_THAT(host::TakeLogTexts(),
              testing::IsSupersetOf({"INFO: [KIPU Backend flow] Wait HSE ID: 5",
                                     "INFO: [KIPU Backend flow] Wait HSE ID: 9",
                                     "INFO: [KIPU Backend flow] Wake HSE ID: 7"}));

  test::ZunaGraph idle(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
  AddSemaphore<qir::WakeLayer>(idle, 7);
  EXPECT_FALSE(Compile(*runtime, idle.graph));
}

}  // namespace
}  // namespace quiren::kipu
