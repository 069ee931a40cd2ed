#include "qir/serialization/LoadedSections.h"
#include "runtime/HostDeviceMemoryManager.h"
#include "tests/runtime/RuntimeFixture.h"

namespace quiren::test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using LoadTest = RuntimeTest;

// A device that refuses a network at the step of loading that `refusal` names.
struct RefusingDevice : TestDevice {
  enum Refusal {
    kIncompatible,
    kNoMemory,
    kUnreadableSections,
    kFailedPreprocessing,
    kFailedFinish,
    kNone
  };
  struct NoMemory : HostDeviceMemoryManager {
    using HostDeviceMemoryManager::HostDeviceMemoryManager;
    uint64_t Allocate(uint64_t, dla::BufferType, dla::MemoryAffinity,
                      const dla::CompiledResult*) override {
      return dla::kNoHandle;
    }
  };
  explicit RefusingDevice(const RuntimeSettings* settings)
      : TestDevice(settings), noMemory_(settings) {}
  std::optional<std::string> CheckCompatibility(const dla::CompiledResult&) override {
    return refusal == kIncompatible ? std::optional<std::string>("its age") : std::nullopt;
  }
  MemoryManager& GetMemoryManager() const override {
    return refusal == kNoMemory ? noMemory_ : TestDevice::GetMemoryManager();
  }
  std::unique_ptr<platforms::LoadedSections> DeserializeTargetData(
      std::span<const SectionRecord> sections) override {
    return refusal == kUnreadableSections ? nullptr : TestDevice::DeserializeTargetData(sections);
  }
  bool PreprocessCompiledResult(dla::CompiledResult&) override {
    return refusal != kFailedPreprocessing;
  }
  bool FinishLoading() override { return refusal != kFailedFinish; }
  mutable NoMemory noMemory_;
  static inline Refusal refusal;
};

// A network can't be loaded if its device refuses it, if there is no such device, or if the network
// is invalid. The log must say why, and the runtime must still be able to load another network.
TEST_F(LoadTest, LogsWhyANetworkCannotBeLoaded) {
  TestDevice::Register<RefusingDevice>(TargetId::GPU);
  runtime = Runtime::CreateDefault();
  // Expects that the runtime can't load the network, logs `log` and a last error, and then has no
  // network any more.
  const auto expectFailure = [&](TestNetwork& network, std::vector<std::string> log) {
    EXPECT_TRUE(runtime->SetCompiledNetwork(network.Take()));
    EXPECT_FALSE(runtime->Prepare());
    log.push_back("ERROR: Cannot prepare execution.");
    EXPECT_EQ(host::TakeLogTexts(), log);
    EXPECT_FALSE(runtime->IsPrepared());
    EXPECT_EQ(runtime->GetCompiledNetwork(), nullptr);
  };

  // The device refuses the network. This is what must be logged for each RefusingDevice::Refusal,
  // in their order.
  const std::vector<std::string> logs[] = {
      {"WARNING: GPU device cannot execute its CompiledResult due to its age"},
      {"ERROR: Fail to allocate buffer with size 16", "ERROR: Fail to allocate buffer on device",
       "WARNING: Fail to preprocess DLA: GPU"},
      {"ERROR: Fail to deserialize DLA sections", "WARNING: Fail to preprocess DLA: GPU"},
      {"WARNING: Fail to process target-specific data", "WARNING: Fail to preprocess DLA: GPU"},
      {"ERROR: GPU device can't take in the network's constants"},
  };
  for (int i = 0; i < RefusingDevice::kNone; ++i) {
    RefusingDevice::refusal = static_cast<RefusingDevice::Refusal>(i);
    TestNetwork network;
    network.Add(TargetId::GPU, /*inputs=*/{{0}}, /*outputs=*/{{0}});
    expectFailure(network, logs[i]);
  }
  RefusingDevice::refusal = RefusingDevice::kNone;

  // There is no device for the KIPU. In `backwards`, the first compiled result reads a tensor that
  // only the second one writes. `empty` has no graph.
  TestNetwork unsupported, backwards, empty;
  unsupported.Add(TargetId::KIPU, {{0}}, {{0}});
  expectFailure(unsupported, {"WARNING: Cannot create device for KIPU",
                              "WARNING: Found an unsupported target: KIPU"});
  backwards.Add(TargetId::GPU, {{Transit(1)}}, {{Transit(0)}});
  backwards.Add(TargetId::GPU, {{Transit(0)}}, {{Transit(1)}});
  expectFailure(backwards, {"ERROR: The network doesn't list its compiled results in the order in "
                            "which they run"});
  expectFailure(empty, {});

  // The runtime has no network now. None of these calls may succeed.
  EXPECT_FALSE(runtime->SetCompiledNetwork(nullptr));
  EXPECT_FALSE(runtime->Prepare());
  EXPECT_FALSE(runtime->SetInferenceInput(0, nullptr, 0));
  EXPECT_FALSE(runtime->Inference());
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: Cannot set a nullptr compiled network.",
                          "ERROR: Cannot prepare execution.",
                          "ERROR: The runtime has no network that is prepared",
                          "ERROR: The runtime has no network that is prepared"));

  // After all these failures, the runtime can still load a network.
  TestNetwork network;
  network.Add(TargetId::GPU, {{0}}, {{0}});
  EXPECT_TRUE(runtime->SetCompiledNetwork(network.Take()) && runtime->Prepare());
}

// The network is written to `bytes` and read from there. Then `bytes` are overwritten and freed.
// The constants of the network must have been copied before.
TEST_F(LoadTest, ARestoredNetworkNoLongerNeedsTheBytesItWasReadFrom) {
  TestNetwork network;
  network.Add(TargetId::GPU, /*inputs=*/{{0}}, /*outputs=*/{{Transit(0)}},
              /*constants=*/{{1, 2, 3, 4}, {10, 10, 10, 10}});
  network.Add(TargetId::QVM, {{Transit(0)}}, {{0}}, /*constants=*/{{1, 1, 1, 1}});
  runtime = Runtime::CreateDefault();
  {
    std::vector<uint8_t> bytes;
    EXPECT_FALSE(runtime->WriteCompiledNetwork(bytes)) << "there is no network yet";
    ASSERT_TRUE(runtime->SetCompiledNetwork(network.Take()));
    ASSERT_TRUE(runtime->WriteCompiledNetwork(bytes));
    ASSERT_TRUE(runtime->RestoreCompiledNetwork(bytes));
    std::ranges::fill(bytes, 0xFF);
  }
  const Vector input = {100, 200, 300, 400};
  Vector output(4);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) && runtime->Inference());
  // The first element is 100 + 1 + 10 + 1: the input and three constants.
  EXPECT_THAT(output, ElementsAre(112, 213, 314, 415));

  EXPECT_FALSE(runtime->RestoreCompiledNetwork({})) << "an empty blob has no network";
}

// A device that can share constants with the device of a parent runtime. It remembers how many
// constants it shares, and whose.
struct SharingDevice : TestDevice {
  struct Manager : HostDeviceMemoryManager {
    using HostDeviceMemoryManager::HostDeviceMemoryManager;
    bool CanShareStaticBuffers() const override { return true; }
    bool ShareStaticBuffers(std::span<const uint64_t> handles, MemoryManager& shared) override {
      sharedHandles = handles.size();
      from = &shared;
      return FinalizeAllocation();
    }
    size_t sharedHandles = 0;
    MemoryManager* from = nullptr;
  };
  explicit SharingDevice(const RuntimeSettings* settings)
      : TestDevice(settings, std::make_unique<Manager>(settings)) {}
};

// The parent loads a network first. Then the child loads a network with two constants. The memory
// manager of the child's device must be asked to share both with that of the parent's device.
TEST_F(LoadTest, ARuntimeSharesConstantsWithItsParent) {
  TestDevice::Register<SharingDevice>(TargetId::GPU);
  TestNetwork first, second;
  first.Add(TargetId::GPU, {}, {{0}}, /*constants=*/{{1, 2, 3, 4}});
  second.Add(TargetId::GPU, {}, {{0}}, /*constants=*/{{1, 2, 3, 4}, {5, 6, 7, 8}});
  Load(first);
  const auto child = Runtime::CreateDefault();
  child->SetParent(runtime.get());
  ASSERT_TRUE(child->SetCompiledNetwork(second.Take()) && child->Prepare());
  const auto managerOf = [](Runtime& runtime) {
    return static_cast<SharingDevice::Manager*>(
        &runtime.GetDevice(TargetId::GPU).GetMemoryManager());
  };
  EXPECT_EQ(managerOf(*runtime)->sharedHandles, 0u);
  EXPECT_EQ(managerOf(*child)->sharedHandles, 2u);
  EXPECT_EQ(managerOf(*child)->from, managerOf(*runtime));
}

}  // namespace
}  // namespace quiren::test
