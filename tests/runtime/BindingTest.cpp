#include "tests/runtime/RuntimeFixture.h"

// How a runtime binds the caller's memory to inputs and outputs of a network. Where a device can,
// it works directly in that memory. Otherwise it works in a buffer of its own, and the runtime
// copies the data. The network of most tests only copies its input to its output.

namespace quiren::test {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

// A device that remembers the addresses of the first output and the first input that it worked on.
struct SpyDevice : TestDevice {
  using TestDevice::TestDevice;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override {
    const auto operands = GetOperands(result);  // outputs come first
    addresses.assign(operands.begin(), operands.begin() + 2);
    return TestDevice::Execute(result, options, qos);
  }
  static std::vector<const void*> addresses;
};
std::vector<const void*> SpyDevice::addresses;

class BindingTest : public RuntimeTest {
 protected:
  void SetUp() override {
    TestDevice::Register<SpyDevice>(TargetId::QVM);
    SpyDevice::addresses.clear();
  }
  const void* GetOutputAddress() { return SpyDevice::addresses.at(0); }
  const void* GetInputAddress() { return SpyDevice::addresses.at(1); }
};

// The buffers have room for 8 elements, although the network has only 4.
TEST_F(BindingTest, ADeviceWorksInMemoryThatIsAsLargeAsItsBuffer) {
  TestNetwork network;
  network.Add(TargetId::QVM, {{.link = 0, .bufferSize = 32}}, {{.link = 0, .bufferSize = 32}});
  Load(network);
  for (const size_t size : {4, 8, 4, 9}) {
    Vector input(size, 7), output(size, -1);
    ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) && runtime->Inference());
    EXPECT_EQ(GetInputAddress() == input.data(), size >= 8) << size;
    EXPECT_EQ(GetOutputAddress() == output.data(), size >= 8) << size;
    EXPECT_EQ(output[3], 7) << size;
    EXPECT_EQ(output.back(), size == 4 ? 7 : -1) << size;
  }
}

// Both outputs are in the same buffer. If the device worked in the memory for one of them, the
// other one would stay empty.
TEST_F(BindingTest, OutputsThatShareABufferAreCopied) {
  TestNetwork network;
  network.Add(TargetId::QVM, {{0}}, {{0}});
  auto& outputs = (*network).GetFirstGraph().mIOMap.mOutputMap.mData;
  outputs.push_back(outputs[0]);
  Load(network);
  const Vector input = {1, 2, 3, 4};
  Vector first(4), second(4);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, first) && BindOutput(1, second));
  ASSERT_TRUE(runtime->Inference());
  EXPECT_EQ(first, input);
  EXPECT_EQ(second, input);
  EXPECT_EQ(GetInputAddress(), input.data());
  EXPECT_NE(GetOutputAddress(), first.data());
  EXPECT_NE(GetOutputAddress(), second.data());
}

// The network has two compiled results. The second one reads output 1 of the network. Both devices
// work in the same buffer, and the caller gets a copy.
TEST_F(BindingTest, AnOutputThatAnotherResultReadsIsCopied) {
  TestNetwork network;
  network.Add(TargetId::QVM, {{0}}, {{Transit(1)}});
  network.Add(TargetId::NEON, {{Transit(1)}}, {{0}}, {{1, 1, 1, 1}});
  dla::CompiledGraph& graph = (*network).GetFirstGraph();
  graph.mIOMap.mOutputMap.mData.push_back(
      graph.mCompiledResults[0]->mIOOpndToTensorMap.mOutputMap.at(Transit(1)));
  Load(network);
  EXPECT_TRUE(runtime->WorksInPlace(/*isInput=*/false, 0, 16));
  EXPECT_FALSE(runtime->WorksInPlace(/*isInput=*/false, 0, 15));
  EXPECT_FALSE(runtime->WorksInPlace(/*isInput=*/false, 1, 16));
  const Vector input = {1, 2, 3, 4};
  Vector last(4), intermediate(4);
  ASSERT_TRUE(BindInput(0, input) && runtime->Inference());
  const void* const bufferAddress = GetOutputAddress();
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, last) && BindOutput(1, intermediate));
  ASSERT_TRUE(runtime->Inference());
  EXPECT_EQ(GetOutputAddress(), bufferAddress);
  EXPECT_EQ(intermediate, input);
  EXPECT_THAT(last, ElementsAre(2, 3, 4, 5));
}

// Not every CPU can read a number whose address isn't a multiple of its size.
TEST_F(BindingTest, ADeviceNeverWorksInUnalignedMemory) {
  TestNetwork network;
  network.Add(TargetId::QVM, {{0}}, {{0}});
  Load(network);
  alignas(int32_t) std::array<uint8_t, 40> memory = {};
  uint8_t* const input = &memory[2];
  uint8_t* const output = &memory[22];
  *input = 7;
  ASSERT_TRUE(runtime->SetInferenceInput(0, input, 16));
  ASSERT_TRUE(runtime->SetInferenceOutput(0, output, 16) && runtime->Inference());
  EXPECT_NE(GetInputAddress(), input);
  EXPECT_EQ(*output, 7);
}

TEST_F(BindingTest, MemoryIsBoundForOneInferenceOnly) {
  TestNetwork network;
  network.Add(TargetId::QVM, {{0}}, {{0}});
  Load(network);
  const Vector input = {1, 2, 3, 4};
  Vector output(4);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) && runtime->Inference());
  EXPECT_EQ(GetOutputAddress(), output.data());
  ASSERT_TRUE(runtime->Inference());
  EXPECT_NE(GetOutputAddress(), output.data());
  EXPECT_NE(GetInputAddress(), input.data());
}

// The caller's memory can't replace a static buffer, whose address stays in the commands, or a
// temporary one, which the device may write into.
TEST_F(BindingTest, OnlyBuffersForInputsAndOutputsAreReplacedByTheCallersMemory) {
  TestNetwork network;
  auto& buffers = network.Add(TargetId::QVM, {{0}}, {{0}}).mMemoryMap.mBufferMap;
  buffers[0].bufferType = dla::BufferType::kStatic;     // holds the output
  buffers[1].bufferType = dla::BufferType::kTemporary;  // holds the input
  Load(network);
  const Vector input = {1, 2, 3, 4};
  Vector output(4);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) && runtime->Inference());
  EXPECT_NE(GetInputAddress(), input.data());
  EXPECT_NE(GetOutputAddress(), output.data());
  EXPECT_EQ(output, input);
}

// A device whose buffers can't be replaced by other memory, as when its driver refuses.
struct StuckDevice : TestDevice {
  struct Memory : HostDeviceMemoryManager {
    using HostDeviceMemoryManager::HostDeviceMemoryManager;
    bool HintFrontendBuffer(uint64_t, void*, const IoBufferDescriptor*, uint64_t) override {
      return false;
    }
  };
  explicit StuckDevice(const RuntimeSettings* settings)
      : TestDevice(settings, std::make_unique<Memory>(settings)) {}
};

// The device's buffer may still be memory that was bound for an earlier inference.
TEST_F(BindingTest, BindingFailsIfTheDeviceCantChangeItsBuffer) {
  TestDevice::Register<StuckDevice>(TargetId::QVM);
  TestNetwork network;
  network.Add(TargetId::QVM, {{0}}, {{0}});
  Load(network);
  Vector memory(4);
  EXPECT_FALSE(BindInput(0, memory));
  EXPECT_FALSE(BindOutput(0, memory));
}

TEST_F(BindingTest, ShortMemoryIsRefusedBeforeAnythingRuns) {
  TestNetwork network;
  network.Add(TargetId::QVM, {{0}}, {{0}});
  Load(network);
  const Vector shortInput(3), input(4);
  Vector shortOutput(3), output(4);
  EXPECT_FALSE(BindInput(0, shortInput));
  EXPECT_FALSE(runtime->SetInferenceInput(0, nullptr, 16));
  EXPECT_FALSE(BindInput(1, input));
  EXPECT_FALSE(BindOutput(1, output));
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: Input #0 of 16 bytes was given 12",
                                                "ERROR: Input #0 of 16 bytes was given 0",
                                                "ERROR: The network has no input #1",
                                                "ERROR: The network has no output #1"));
  runtime->DiscardFrame();

  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) && BindOutput(0, shortOutput));
  EXPECT_FALSE(runtime->Inference(0, 0, &status));
  EXPECT_EQ(status, kStatusOutputTooSmall);
  EXPECT_THAT(SpyDevice::addresses, IsEmpty());
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: Output #0 of 16 bytes was given 12"));
}

// After DiscardFrame, the caller may release the memory.
TEST_F(BindingTest, DiscardFrameForgetsTheMemoryThatWasBound) {
  TestNetwork network;
  network.Add(TargetId::QVM, {{0}}, {{0}});
  Load(network);
  const Vector input(4);
  Vector released(4);
  ASSERT_TRUE(BindOutput(0, released));
  runtime->DiscardFrame();
  ASSERT_TRUE(BindInput(0, input) && runtime->Inference());
  EXPECT_NE(SpyDevice::addresses[0], released.data());
}

// Without conversions, the caller's memory has the same padded layout as the device's: here 2 x 2
// pixels with room for two channels, of which one is used.
TEST_F(BindingTest, WithoutConversionsTheCallerHandlesThePaddedLayout) {
  TestNetwork network;
  const TestNetwork::Operand operand = {.link = 0, .dims = {1, 2, 2, 1}, .bufferSize = 32};
  dla::CompiledResult& result = network.Add(TargetId::QVM, {operand}, {operand});
  for (dla::MemoryObject& object : result.mMemoryMap.mObjectMap) {
    if (object.objDataType == qir::DataType::Int32) object.pitch.mStrides = {2, 4, 8};
  }
  (*network).mHeader.SetFlags(
      {.suppressInputConversion = 1, .suppressOutputConversion = 1, .scratchKilobytes = 256});
  Load(network);
  EXPECT_EQ(runtime->GetSettings().networkScratchBytes, 256u * 1024);

  EXPECT_FALSE(BindInput(0, Vector(7)));
  const Vector input = {1, 2, 3, 4, 5, 6, 7, 8};
  for (const size_t size : {4, 6}) {
    Vector output(size, -1);
    ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) && runtime->Inference());
    Vector expected = {1, 2, 3, 4, 0, 0};
    expected.resize(size);
    EXPECT_EQ(output, expected);
  }
}

// The runtime copies an immediate input at once, so the caller may release its memory.
TEST_F(BindingTest, AnImmediateInputStaysForLaterInferences) {
  TestNetwork network;
  network.Add(TargetId::QVM, {{0}}, {{0}});
  Load(network);
  {
    const Vector state = {5, 6, 7, 8};
    EXPECT_FALSE(runtime->SetInferenceInput(0, state.data(), /*length=*/12, /*descriptor=*/nullptr,
                                            /*immediate=*/true));
    EXPECT_FALSE(runtime->HoldsState(0)) << "the state was too short";
    ASSERT_TRUE(runtime->SetInferenceInput(0, state.data(), 16, /*descriptor=*/nullptr,
                                           /*immediate=*/true));
  }
  EXPECT_TRUE(runtime->HoldsState(0));
  for (int i = 0; i < 2; ++i) {
    Vector output(4);
    ASSERT_TRUE(BindOutput(0, output) && runtime->Inference());
    EXPECT_THAT(output, ElementsAre(5, 6, 7, 8));
  }
}

}  // namespace
}  // namespace quiren::test
