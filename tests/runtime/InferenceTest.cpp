#include <malloc.h>

#include <condition_variable>
#include <mutex>
#include <random>
#include <set>
#include <thread>

#include "common/Profiler.h"
#include "tests/runtime/RuntimeFixture.h"

namespace quiren::test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using InferenceTest = RuntimeTest;

// Where two compiled results that run on different threads wait for each other.
struct MeetingPoint {
  // Returns whether a second thread comes within 20 seconds.
  bool Meet() {
    std::unique_lock lock(mutex);
    ++arrived;
    condition.notify_all();
    return condition.wait_for(lock, std::chrono::seconds(20), [this] { return arrived % 2 == 0; });
  }
  std::mutex mutex;
  std::condition_variable condition;
  int arrived = 0;
  // The results that ran, each with the number under which the profiler lists it.
  std::set<std::pair<const dla::CompiledResult*, int32_t>> profiledResults;
} meeting_point;

// A device on which a compiled result fails if it runs on a worker thread, but no other one runs at
// the same time.
struct MeetingDevice : TestDevice {
  using TestDevice::TestDevice;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override {
    const bool isWorker = std::this_thread::get_id() != caller;
    if (isWorker && !meeting_point.Meet()) return false;
    {
      const std::lock_guard lock(meeting_point.mutex);
      meeting_point.profiledResults.insert({&result, util::Profiler::graph_index});
    }
    return TestDevice::Execute(result, options, qos);
  }
  const std::thread::id caller = std::this_thread::get_id();
};

// The first two compiled results of this network don't depend on each other. The third adds their
// outputs.
TEST_F(InferenceTest, RunsIndependentResultsInParallelAThousandTimes) {
  TestDevice::Register<MeetingDevice>(TargetId::QVM);
  TestDevice::Register<MeetingDevice>(TargetId::GPU);
  TestNetwork network;
  network.Add(TargetId::QVM, /*inputs=*/{{0}}, /*outputs=*/{{Transit(0)}});
  network.Add(TargetId::GPU, {{1}}, {{Transit(1)}});
  network.Add(TargetId::QVM, {{Transit(0)}, {Transit(1)}}, {{0}});
  Load(network);
  size_t bytesInUse = 0;
  for (int i = 0; i < 1000; ++i) {
    const Vector a = {1, 2, 3, 4}, b = {10, 20, 30, i};
    Vector sum(4);
    ASSERT_TRUE(BindInput(0, a) && BindInput(1, b) && BindOutput(0, sum));
    ASSERT_TRUE(runtime->Inference());
    ASSERT_EQ(sum, (Vector{11, 22, 33, 4 + i}));
    if (i == 10) bytesInUse = mallinfo2().uordblks;  // of the heap
  }
  // In each of 1000 inferences, the first two results met. The third ran on the caller's thread.
  EXPECT_EQ(meeting_point.arrived, 2 * 1000);
  EXPECT_EQ(mallinfo2().uordblks, bytesInUse)
      << "no inference after the first ones may leak memory";

  // The profiler numbers the results in their order.
  std::set<std::pair<const dla::CompiledResult*, int32_t>> expected;
  for (const auto& result : runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults) {
    expected.insert({result.get(), expected.size()});
  }
  EXPECT_EQ(meeting_point.profiledResults, expected);
}

// A random network and the data for its inputs. Each compiled result adds an input of the network
// to outputs of earlier results. Every output of a result goes to one later result or to the
// caller.
struct RandomGraph {
  explicit RandomGraph(uint32_t seed) : random(seed) {
    const uint32_t results = 2 + random() % 12;
    std::vector<std::vector<TestNetwork::Operand>> inputs(results), outputs(results);
    const auto operand = [this](uint64_t link) {
      return TestNetwork::Operand{.link = link, .bufferSize = 16 + random() % 40};
    };
    for (uint32_t reader = 0; reader < results; ++reader) {
      inputs[reader].push_back(operand(reader));
      outputs[reader].push_back(operand(reader));
      for (uint32_t writer = 0; writer < reader; ++writer) {
        if (random() % 4 != 0) continue;
        outputs[writer].push_back(operand(Transit(tensors)));
        inputs[reader].push_back(operand(Transit(tensors)));
        ++tensors;
      }
    }
    const TargetId::Kind kinds[] = {TargetId::QVM, TargetId::NEON, TargetId::GPU};
    for (uint32_t i = 0; i < results; ++i) {
      network.Add(kinds[random() % 3], inputs[i], outputs[i]);
    }
    data.resize(results);
    for (Vector& input : data) {
      for (int i = 0; i < 4; ++i) input.push_back(random() % 100);
    }
  }

  std::mt19937 random;
  uint32_t tensors = 0;  // how many tensors compiled results pass to each other
  TestNetwork network;
  std::vector<Vector> data;
};

// Runs each random network three times in sequence, and three times with results in parallel. The
// outputs must be the same each time.
TEST_F(InferenceTest, RandomGraphsGiveTheSameInParallelAndInSequence) {
  for (uint32_t seed = 0; seed < 100; ++seed) {
    std::vector<Vector> expected;
    for (const char* mode : {"--no-parallel", "--parallel"}) {
      RandomGraph graph(seed);
      Load(graph.network, {mode});
      for (int round = 0; round < 3; ++round) {
        std::vector<Vector> sums(graph.data.size(), Vector(4));
        for (size_t i = 0; i < sums.size(); ++i) {
          ASSERT_TRUE(BindInput(i, graph.data[i]) && BindOutput(i, sums[i]));
        }
        ASSERT_TRUE(runtime->Inference());
        if (expected.empty()) expected = sums;
        ASSERT_EQ(sums, expected) << seed;
      }
    }
  }
}

// A device that fails, throws or takes 20 milliseconds when a test sets the flag for it.
struct UnreliableDevice : TestDevice {
  using TestDevice::TestDevice;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override {
    ++executions;
    if (sleeps) std::this_thread::sleep_for(std::chrono::milliseconds(20));
    if (throws) throw std::bad_alloc();
    return !fails && TestDevice::Execute(result, options, qos);
  }
  static inline std::atomic<int> executions = 0;
  static inline std::atomic<bool> fails = false, sleeps = false, throws = false;
};

// The network adds two copies of its input. In the second of three inferences, the device for the
// GPU fails, which runs the compiled result 1.
TEST_F(InferenceTest, WorksAgainAfterAFailedInference) {
  constexpr char kType[] = "quiren::test::TestDevice";
  const struct {
    std::vector<std::string> options;
    std::string log;
  } cases[] = {
      {{"--no-parallel"},
       fmt::format("ERROR: {}::Execute() failed at frame = 0, CompiledResult index = 1", kType)},
      {{}, "ERROR: A work (CompiledResult) index = 1 failed in parallel execution."},
  };
  TestDevice::Register<UnreliableDevice>(TargetId::GPU);
  for (const auto& [options, log] : cases) {
    TestNetwork network;
    network.Add(TargetId::QVM, /*inputs=*/{{0}}, /*outputs=*/{{Transit(0)}});
    network.Add(TargetId::GPU, {{0}}, {{Transit(1)}});
    network.Add(TargetId::NEON, {{Transit(0)}, {Transit(1)}}, {{0}});
    Load(network, options);
    for (const bool fails : {false, true, false}) {
      UnreliableDevice::fails = fails;
      const Vector input = {1, 2, 3, 4};
      Vector output(4);
      ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output));
      EXPECT_EQ(runtime->Inference(/*timeoutMs=*/0, /*loopTimeoutMs=*/0, &status), !fails);
      EXPECT_EQ(status, 0u) << "the runtime sets no bit when a device fails";
      EXPECT_EQ(output, fails ? Vector(4) : Vector({2, 4, 6, 8}));
      EXPECT_EQ(host::TakeLogTexts(), fails ? std::vector{log} : std::vector<std::string>());
    }
  }
}

// Three compiled results run one after another. Each takes 20 milliseconds.
TEST_F(InferenceTest, StopsAtItsTimeLimit) {
  TestDevice::Register<UnreliableDevice>(TargetId::GPU);
  UnreliableDevice::sleeps = true;
  for (const char* mode : {"--no-parallel", "--parallel"}) {
    UnreliableDevice::executions = 0;
    TestNetwork network;
    for (uint32_t i = 0; i < 3; ++i) {
      network.Add(TargetId::GPU, /*inputs=*/{{Transit(i)}}, /*outputs=*/{{Transit(i + 1)}});
    }
    Load(network, {mode});

    // The limit for loops doesn't matter, since the network has no While layer.
    EXPECT_TRUE(runtime->Inference(/*timeoutMs=*/0, /*loopTimeoutMs=*/1, &status));
    EXPECT_EQ(UnreliableDevice::executions, 3);

    // The limit of 10 milliseconds is over when the first result is done, so only that one runs.
    EXPECT_FALSE(runtime->Inference(/*timeoutMs=*/10, /*loopTimeoutMs=*/0, &status));
    EXPECT_EQ(UnreliableDevice::executions, 4);
    EXPECT_EQ(status, kStatusTimeout);
    EXPECT_THAT(host::TakeLogTexts(), ElementsAre(testing::StartsWith("ERROR: Inference timeout")));
  }
  UnreliableDevice::sleeps = false;
}

// A device that copies its input to its output, and then runs the network's second graph on that
// output three times.
struct ControlDevice : TestDevice {
  using TestDevice::TestDevice;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo*) override {
    Runtime& runtime = *GetSettings().runtime;
    constexpr size_t kElements = 4, kBytes = kElements * sizeof(int32_t);
    int32_t* const output = GetOperands(result)[0];
    std::copy_n(GetOperands(result)[1], kElements, output);
    bool ok = true;
    for (int i = 0; i < 3 && ok; ++i) {
      runtime.PushFrame(/*graph=*/1, options);
      ok = runtime.SetInferenceInput(0, output, kBytes) &&
           runtime.SetInferenceInput(1, output, kBytes) &&
           runtime.SetInferenceOutput(0, output, kBytes) && runtime.RunFrame();
      runtime.DiscardFrame();
    }
    return ok;
  }
};

// The second graph adds its two inputs. ControlDevice binds the same memory to both, so each of its
// three runs doubles the numbers there.
TEST_F(InferenceTest, ADeviceCanRunOtherGraphsOfTheNetwork) {
  TestDevice::Register<ControlDevice>(TargetId::QVM);
  TestDevice::Register<UnreliableDevice>(TargetId::GPU);
  TestNetwork network;
  network.Add(TargetId::QVM, /*inputs=*/{{0}}, /*outputs=*/{{0}});
  network.AddGraph();
  network.Add(TargetId::NEON, {{0}}, {{Transit(0)}});
  network.Add(TargetId::GPU, {{Transit(0)}, {1}}, {{0}});
  Load(network);
  const Vector input = {1, 2, 3, 4};
  for (const bool fails : {false, true}) {
    UnreliableDevice::fails = fails;
    Vector output(4);
    ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output));
    EXPECT_EQ(runtime->Inference(), !fails);
    // If the second graph fails, the output is still the copy of the input.
    EXPECT_EQ(output[3], fails ? 4 : 4 * 8);
  }
  UnreliableDevice::fails = false;

  // After an exception, the memory of the interrupted inference must not be written any more.
  Vector forgotten(4), output(4);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, forgotten));
  UnreliableDevice::throws = true;
  EXPECT_THROW(runtime->Inference(), std::bad_alloc);
  UnreliableDevice::throws = false;
  forgotten.assign(4, -1);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) && runtime->Inference());
  EXPECT_EQ(output[3], 4 * 8);
  EXPECT_EQ(forgotten, Vector(4, -1));

  // These errors are from the inference that failed without an exception. Frame 1 is the run of the
  // second graph, and frame 0 that of the first.
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: quiren::test::TestDevice::Execute() failed at frame = 1, "
                          "CompiledResult index = 1",
                          "ERROR: quiren::test::TestDevice::Execute() failed at frame = 0, "
                          "CompiledResult index = 0"));
}

// A device for any number of elements. Its output has as many as its input, each larger by 1.
struct DynamicDevice : TestDevice {
  using TestDevice::TestDevice;
  bool FitDynamicShape(dla::CompiledResult& result) override {
    const auto& [inputs, outputs] = result.mIOOpndToTensorMap;
    const qir::Dimensions dims = result.GetObjectRuntimeDims(inputs.begin()->second[0].mId);
    if (dims.IsDynamic()) return false;
    result.SetObjectRuntimeDims(outputs.begin()->second[0].mId, dims);
    for (dla::BufferRecord& buffer : result.mMemoryMap.mBufferMap) {
      if (buffer.HoldsStaticData()) continue;
      buffer.targetSize = 4 * dims[0];
      if (!GetMemoryManager().ReallocateBuffer(buffer.handle, buffer.targetSize)) return false;
    }
    MapDeviceMemory(result);
    return true;
  }
  bool Execute(dla::CompiledResult& result, const ExecutionOptions&, SubgraphQoSInfo*) override {
    const auto& [inputs, outputs] = result.mIOOpndToTensorMap;
    const size_t size = result.GetObjectRuntimeDims(inputs.begin()->second[0].mId)[0];
    for (size_t i = 0; i < size; ++i) GetOperands(result)[0][i] = GetOperands(result)[1][i] + 1;
    return true;
  }
};

// The network has two compiled results, which each add 1 to all elements. The number of elements is
// known only when the caller sets the shape of the input.
TEST_F(InferenceTest, DynamicShapesFollowFromThoseOfTheInputs) {
  TestDevice::Register<DynamicDevice>(TargetId::QVM);
  TestDevice::Register<DynamicDevice>(TargetId::GPU);
  TestNetwork network;
  const qir::Dimensions dynamicShape = {qir::kDynamic};
  network.Add(TargetId::QVM, /*inputs=*/{{0, dynamicShape}},
              /*outputs=*/{{Transit(0), dynamicShape}});
  network.Add(TargetId::GPU, {{Transit(0), dynamicShape}}, {{0, dynamicShape}});
  Load(network);
  EXPECT_FALSE(runtime->Inference()) << "the input has no shape yet";
  for (const uint32_t size : {3, 1000, 5}) {
    const Vector input(size, size);
    Vector output(size), shorter(size - 1);
    ASSERT_TRUE(runtime->SetInferenceInputShape(0, {size}));
    ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output));
    ASSERT_TRUE(runtime->Inference());
    EXPECT_EQ(output, Vector(size, size + 2));
    EXPECT_EQ(*runtime->GetInferenceOutputShape(0), qir::Dimensions{size});

    // Memory with one element too few is refused, for the output and for the input.
    ASSERT_TRUE(BindInput(0, input) && BindOutput(0, shorter));
    EXPECT_FALSE(runtime->Inference(/*timeoutMs=*/0, /*loopTimeoutMs=*/0, &status));
    EXPECT_EQ(status, kStatusOutputTooSmall);
    EXPECT_EQ(shorter, Vector(size - 1));
    ASSERT_TRUE(BindInput(0, shorter) && BindOutput(0, output));
    EXPECT_FALSE(runtime->Inference());
  }
}

// A stored network may hold a buffer that is too small for an object with a dynamic shape. Here the
// buffer of input 0 has 16 bytes, and the device doesn't enlarge it for 1000 elements. The runtime
// must copy only what fits, or it would overwrite other memory.
TEST_F(InferenceTest, ALargeDynamicShapeIsNotCopiedBeyondItsBuffer) {
  struct ForgetfulDevice : TestDevice {
    using TestDevice::TestDevice;
    bool FitDynamicShape(dla::CompiledResult&) override { return true; }
  };
  TestDevice::Register<ForgetfulDevice>(TargetId::QVM);
  TestNetwork network;
  const TestNetwork::Operand dynamicShape = {.link = 0, .dims = {qir::kDynamic}, .bufferSize = 16};
  network.Add(TargetId::QVM, {dynamicShape, {1}}, {dynamicShape});
  Load(network);

  EXPECT_FALSE(runtime->SetInferenceInputShape(1, {1000}));
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: Input #1 of the network has a fixed shape"));

  ASSERT_TRUE(runtime->SetInferenceInputShape(0, {1000}));
  const Vector input(1000, 7);
  ASSERT_TRUE(BindInput(0, input) && runtime->Inference());
}

}  // namespace
}  // namespace quiren::test
