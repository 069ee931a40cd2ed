#include <atomic>
#include <thread>

#include "runtime/Frame.h"
#include "tests/runtime/RuntimeFixture.h"

namespace quiren::test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Key;

// The first argument is the program's name. "--relax-fp32" is an option for the compiler, not for
// the runtime. "--no-parallel" wins over "--parallel".
TEST_F(RuntimeTest, ReadsItsOwnOptionsAndSkipsOthers) {
  const struct {
    std::vector<std::string> arguments;
    bool parallel, cmodel, predictor;  // the settings that must result
  } cases[] = {
      {{}, true, false, false},
      {{"adapter", "--relax-fp32"}, true, false, false},
      {{"adapter", "--no-parallel", "--parallel", "--cmodel"}, false, true, false},
      {{"adapter", "--predictor"}, true, false, true},
  };
  for (const auto& [arguments, parallel, cmodel, predictor] : cases) {
    runtime = Runtime::CreateFromOptions(arguments);
    ASSERT_TRUE(runtime);
    EXPECT_EQ(runtime->GetSettings().parallel, parallel);
    EXPECT_EQ(runtime->GetSettings().cmodel, cmodel);
    EXPECT_EQ(runtime->GetSettings().predictor, predictor);
  }

  // The option "--l1-size-kb" needs a number.
  const std::vector<std::string> wrong = {"adapter", "--l1-size-kb", "many"};
  EXPECT_EQ(Runtime::CreateFromOptions(wrong), nullptr);
}

// The device for the VPU works on an engine that it adds to the runtime, and needs the QVM's
// device.
TEST_F(RuntimeTest, CreatesOneDeviceOfEachKindAndTheDevicesThatItNeeds) {
  RegisterDeviceFactory(TargetId::VPU, [](Runtime& runtime) {
    runtime.AddEngine(TargetId::KOLVEX_2_0, std::make_unique<HostDeviceMemoryManager>(nullptr));
    return runtime.GetOrCreateDevice(TargetId::QVM)
               ? std::make_unique<TestDevice>(&runtime.GetSettings(), runtime.GetHostDevice())
               : nullptr;
  });
  runtime = Runtime::CreateDefault();
  Device* device = runtime->GetOrCreateDevice(TargetId::VPU);
  ASSERT_TRUE(device);
  EXPECT_EQ(&device->GetMemoryManager(), &runtime->GetHostDevice());
  EXPECT_EQ(runtime->GetOrCreateDevice(TargetId::VPU), device) << "there must be only one";
  EXPECT_TRUE(runtime->HasDevice(TargetId::QVM));
  EXPECT_FALSE(runtime->HasDevice(TargetId::GPU));

  // Nothing is registered that could create a device for the KIPU.
  EXPECT_EQ(runtime->GetOrCreateDevice(TargetId::KIPU), nullptr);
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("WARNING: Cannot create device for KIPU"));
}

// A device whose compiled results have two sub-commands, one for EDMA and one for ZUNA. It can
// return from an inference with a fence before the outputs are in the caller's memory: the fence's
// `wait` copies them there.
struct FencedDevice : TestDevice {
  using TestDevice::TestDevice;
  std::optional<std::vector<uint8_t>> GetSubCommandKinds(
      const dla::CompiledResult&) const override {
    return std::vector<uint8_t>{TargetId::EDMA_3_0, TargetId::ZUNA_3_0};
  }
  bool SupportsFencedExecution() const override { return true; }
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override {
    for (SubCmdQoSInfo& command : qos->subCommands) {
      boosts.push_back(command.boostValue);
      command.executionTime = 300;  // as if it had been measured
    }
    if (options.fence) {
      options.fence->outputFd = 7;
      options.fence->wait = [this](FenceRecord&) {
        for (const IOBinding& output : outputs_) output.FetchOutput(GetSettings());
      };
    }
    return TestDevice::Execute(result, options, qos);
  }
  void ExecuteFenced(std::vector<IOBinding> outputs) override { outputs_ = std::move(outputs); }

  static inline std::vector<int> boosts;  // of all sub-commands that ran, in their order
  std::vector<IOBinding> outputs_;        // those that `wait` copies
};

// The caller sets for each device how fast it should run. The runtime must pass that on to the
// sub-commands on this device. A boost value says how far a device may raise its clock.
TEST_F(RuntimeTest, SubCommandsGetTheQualityOfServiceOfTheirDevice) {
  TestDevice::Register<FencedDevice>(TargetId::GPU);
  FencedDevice::boosts.clear();
  TestNetwork network;
  network.Add(TargetId::GPU, /*inputs=*/{{0}}, /*outputs=*/{{Transit(0)}});
  network.Add(TargetId::QVM, {{Transit(0)}}, {{0}});
  Load(network);

  // The result for the GPU has sub-commands for EDMA and ZUNA, so there are records for these two,
  // but none for the GPU.
  QoSInfo& qos = runtime->GetQoSInfo();
  EXPECT_THAT(qos.devices,
              ElementsAre(Key(TargetId::QVM), Key(TargetId::EDMA_3_0), Key(TargetId::ZUNA_3_0)));
  ASSERT_EQ(qos.subgraphs.size(), 2u);
  EXPECT_EQ(qos.GetSubgraphQoS(0)->subCommands.size(), 2u);
  EXPECT_EQ(qos.GetSubgraphQoS(2), nullptr);

  // In the first inference, all sub-commands have the boost value 60.
  qos.SetBoostValue(60);
  ASSERT_TRUE(runtime->Inference());

  // In the second one, the sub-command for EDMA gets 20. With a boost value of 101 for the device,
  // the sub-command for ZUNA keeps its own boost value of 60, and the execution time of 300 that
  // was measured. The time suggested for ZUNA is half of its execution time, so the sub-command's
  // is 150.
  *qos.GetDeviceQoS(TargetId::ZUNA_3_0) = {
      .executionTime = 100, .suggestedTime = 50, .boostValue = 101};
  qos.GetDeviceQoS(TargetId::EDMA_3_0)->boostValue = 20;
  ASSERT_TRUE(runtime->Inference());
  EXPECT_THAT(FencedDevice::boosts, ElementsAre(60, 60, 20, 60));
  EXPECT_EQ(qos.subgraphs[0].subCommands[1].suggestedTime, 150u);

  // Prepare creates the records anew, so the suggested time is 0 again. Memory that was bound
  // before Prepare is still bound after it.
  const Vector input = {1, 2, 3, 4};
  Vector output(4);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) && runtime->Prepare());
  ASSERT_EQ(qos.subgraphs.size(), 2u);
  EXPECT_EQ(qos.subgraphs[0].subCommands[1].suggestedTime, 0u);
  EXPECT_TRUE(runtime->Inference());
  EXPECT_EQ(output, input);
}

// An inference with a fence can return before its outputs are in the caller's memory. Only networks
// with a single compiled result can run like that.
TEST_F(RuntimeTest, AFencedInferenceFetchesItsOutputsWhenItsFenceIsWaitedFor) {
  TestDevice::Register<FencedDevice>(TargetId::GPU);
  TestNetwork single, chain;
  // The output's buffer is larger than the caller's memory of 16 bytes. So the device doesn't write
  // directly to this memory, and the output must be copied.
  single.Add(TargetId::GPU, /*inputs=*/{{0}}, /*outputs=*/{{.link = 0, .bufferSize = 32}});
  chain.Add(TargetId::GPU, {{0}}, {{Transit(0)}});
  chain.Add(TargetId::GPU, {{Transit(0)}}, {{0}});
  Load(chain);
  EXPECT_FALSE(runtime->IsFencedCapable());
  Load(single);
  ASSERT_TRUE(runtime->IsFencedCapable());
  const Vector input = {1, 2, 3, 4};
  Vector output(4);
  FenceRecord fence;
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) &&
              runtime->Inference(/*timeoutMs=*/0, /*loopTimeoutMs=*/0, &status, &fence));
  EXPECT_EQ(fence.outputFd, 7) << "the number that FencedDevice sets";
  EXPECT_THAT(output, ElementsAre(0, 0, 0, 0));
  fence.wait(fence);
  EXPECT_EQ(output, input);
}

// Without this order, a thread that runs one inference after another could keep all others waiting.
// Here, this thread has the lock, and another one waits for it. When this thread releases the lock
// and asks for it again at once, the other one must get it first.
TEST_F(RuntimeTest, AWaitingThreadGetsTheLockBeforeTheThreadThatJustReleasedIt) {
  runtime = Runtime::CreateDefault();
  auto lock = runtime->LockForInference();
  std::atomic<bool> isOtherWaiting = false;
  bool hadOtherItsTurn = false;
  std::thread other([&] {
    isOtherWaiting = true;
    const auto otherLock = runtime->LockForInference();
    hadOtherItsTurn = true;
  });
  while (!isOtherWaiting) std::this_thread::yield();
  std::this_thread::sleep_for(std::chrono::milliseconds(50));  // until it waits for the lock
  lock.unlock();
  lock = runtime->LockForInference();
  EXPECT_TRUE(hadOtherItsTurn);
  lock.unlock();
  other.join();
}

}  // namespace
}  // namespace quiren::test
