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
  // Return where the QVM's device has written its output and read its input in the last inference.
  const void* GetOutputAddress() { return SpyDevice::addresses.at(0); }
  const void* GetInputAddress() { return SpyDevice::addresses.at(1); }

  static constexpr uint64_t kTensorBytes = 4 * sizeof(int32_t);  // of most inputs and outputs
};

// The device's buffers have 32 bytes, which is room for 8 elements, although input and output have
// only 4. So the device works in the caller's memory only if that also has 8 elements or more.
TEST_F(BindingTest, ADeviceWorksInMemoryThatIsAsLargeAsItsBuffer) {
  TestNetwork network;
  network.Add(TargetId::QVM, /*inputs=*/{{.link = 0, .bufferSize = 32}},
              /*outputs=*/{{.link = 0, .bufferSize = 32}});
  Load(network);
  for (const size_t size : {4, 8, 4, 9}) {
    Vector input(size, 7), output(size, -1);
    ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) && runtime->Inference());
    EXPECT_EQ(GetInputAddress() == input.data(), size >= 8) << size;
    EXPECT_EQ(GetOutputAddress() == output.data(), size >= 8) << size;

    // The device has written 4 elements, and what follows them stays as it was.
    EXPECT_EQ(output[3], 7) << size;
    EXPECT_EQ(output.back(), size == 4 ? 7 : -1) << size;
  }
}

// Both outputs are in the same buffer. If the device worked in the memory for one of them, the
// other one would stay empty.
TEST_F(BindingTest, OutputsThatShareABufferAreCopied) {
  TestNetwork network;
  network.Add(TargetId::QVM, /*inputs=*/{{0}}, /*outputs=*/{{0}});
  // Output 1 is the same memory object as output 0.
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

// The first compiled result copies the network's input to a tensor that the second one reads. This
// tensor is also output 1 of the network. So it must lie where the second device reads it, and the
// caller gets a copy. The second device adds 1, and writes output 0.
TEST_F(BindingTest, AnOutputThatAnotherResultReadsIsCopied) {
  TestNetwork network;
  network.Add(TargetId::QVM, /*inputs=*/{{0}}, /*outputs=*/{{Transit(1)}});
  network.Add(TargetId::NEON, {{Transit(1)}}, {{0}}, /*constants=*/{{1, 1, 1, 1}});
  dla::CompiledGraph& graph = (*network).GetFirstGraph();
  graph.mIOMap.mOutputMap.mData.push_back(
      graph.mCompiledResults[0]->mIOOpndToTensorMap.mOutputMap.at(Transit(1)));
  Load(network);

  // A device can work in the caller's memory for output 0 if that is large enough, but not for
  // output 1.
  EXPECT_TRUE(runtime->WorksInPlace(/*isInput=*/false, /*index=*/0, kTensorBytes));
  EXPECT_FALSE(runtime->WorksInPlace(/*isInput=*/false, /*index=*/0, kTensorBytes - 1));
  EXPECT_FALSE(runtime->WorksInPlace(/*isInput=*/false, /*index=*/1, kTensorBytes));

  // The first device must write to the same address whether or not the caller binds memory to
  // output 1.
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

// Not every CPU can read a number whose address isn't a multiple of its size. The addresses of
// `input` and `output` aren't multiples of 4, so the data must be copied.
TEST_F(BindingTest, ADeviceNeverWorksInUnalignedMemory) {
  TestNetwork network;
  network.Add(TargetId::QVM, /*inputs=*/{{0}}, /*outputs=*/{{0}});
  Load(network);
  alignas(int32_t) std::array<uint8_t, 40> memory = {};
  uint8_t* const input = &memory[2];
  uint8_t* const output = &memory[22];
  *input = 7;
  ASSERT_TRUE(runtime->SetInferenceInput(0, input, kTensorBytes));
  ASSERT_TRUE(runtime->SetInferenceOutput(0, output, kTensorBytes) && runtime->Inference());
  EXPECT_NE(GetInputAddress(), input);
  EXPECT_EQ(*output, 7);
}

TEST_F(BindingTest, MemoryIsBoundForOneInferenceOnly) {
  TestNetwork network;
  network.Add(TargetId::QVM, /*inputs=*/{{0}}, /*outputs=*/{{0}});
  Load(network);
  const Vector input = {1, 2, 3, 4};
  Vector output(4);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) && runtime->Inference());
  EXPECT_EQ(GetOutputAddress(), output.data());

  // Nothing is bound for the second inference, so the device works in its own buffers.
  ASSERT_TRUE(runtime->Inference());
  EXPECT_NE(GetOutputAddress(), output.data());
  EXPECT_NE(GetInputAddress(), input.data());
}

// The caller's memory can't replace a static buffer, whose address stays in the commands, or a
// temporary one, which the device may write into.
TEST_F(BindingTest, OnlyBuffersForInputsAndOutputsAreReplacedByTheCallersMemory) {
  TestNetwork network;
  auto& buffers =
      network.Add(TargetId::QVM, /*inputs=*/{{0}}, /*outputs=*/{{0}}).mMemoryMap.mBufferMap;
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

// A device that fails to move its buffers to other memory while `isStuck` is true, as when its
// driver refuses. Such a buffer may lie in the other memory all the same.
struct StuckDevice : TestDevice {
  struct Memory : HostDeviceMemoryManager {
    using HostDeviceMemoryManager::HostDeviceMemoryManager;
    bool HintFrontendBuffer(uint64_t handle, void* address, const IoBufferDescriptor* descriptor,
                            uint64_t size) override {
      HostDeviceMemoryManager::HintFrontendBuffer(handle, address, descriptor, size);
      return !isStuck;
    }
  };
  explicit StuckDevice(const RuntimeSettings* settings)
      : TestDevice(settings, std::make_unique<Memory>(settings)) {}
  static inline bool isStuck;
};

// If memory can't be bound, a later inference without it must not use it either.
TEST_F(BindingTest, NothingRunsUntilTheDeviceHasItsOwnBuffersBack) {
  TestDevice::Register<StuckDevice>(TargetId::QVM);
  TestNetwork network;
  network.Add(TargetId::QVM, /*inputs=*/{{0}}, /*outputs=*/{{0}});
  Load(network);
  Vector memory(4, 9);
  StuckDevice::isStuck = true;
  EXPECT_FALSE(BindInput(0, memory));
  EXPECT_FALSE(BindOutput(0, memory));
  runtime->DiscardFrame();  // must follow a failed binding
  EXPECT_FALSE(runtime->Inference());

  StuckDevice::isStuck = false;
  EXPECT_TRUE(runtime->Inference());
  EXPECT_EQ(memory, Vector(4, 9));
}

// An input that is too short is refused when it is bound. An output that is too short is refused
// when the inference begins. Inputs and outputs that the network doesn't have are refused, too.
TEST_F(BindingTest, ShortMemoryIsRefusedBeforeAnythingRuns) {
  TestNetwork network;
  network.Add(TargetId::QVM, /*inputs=*/{{0}}, /*outputs=*/{{0}});
  Load(network);
  const Vector shortInput(3), input(4);
  Vector shortOutput(3), output(4);
  EXPECT_FALSE(BindInput(0, shortInput));
  EXPECT_FALSE(runtime->SetInferenceInput(0, /*address=*/nullptr, kTensorBytes));
  EXPECT_FALSE(BindInput(1, input));
  EXPECT_FALSE(BindOutput(1, output));
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: Input #0 of 16 bytes was given 12",
                                                "ERROR: Input #0 of 16 bytes was given 0",
                                                "ERROR: The network has no input #1",
                                                "ERROR: The network has no output #1"));
  runtime->DiscardFrame();  // must follow a failed binding

  // The output is bound twice, and the second memory is too short.
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) && BindOutput(0, shortOutput));
  EXPECT_FALSE(runtime->Inference(/*timeoutMs=*/0, /*loopTimeoutMs=*/0, &status));
  EXPECT_EQ(status, kStatusOutputTooSmall);
  EXPECT_THAT(SpyDevice::addresses, IsEmpty()) << "no device may have run";
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: Output #0 of 16 bytes was given 12"));
}

// After DiscardFrame, the caller may release the memory, so the device mustn't write there.
TEST_F(BindingTest, DiscardFrameForgetsTheMemoryThatWasBound) {
  TestNetwork network;
  network.Add(TargetId::QVM, /*inputs=*/{{0}}, /*outputs=*/{{0}});
  Load(network);
  const Vector input(4);
  Vector released(4);
  ASSERT_TRUE(BindOutput(0, released));
  runtime->DiscardFrame();
  ASSERT_TRUE(BindInput(0, input) && runtime->Inference());
  EXPECT_NE(SpyDevice::addresses[0], released.data());
}

// Without conversions, the caller's memory has the same padded layout as the device's: here 2 x 2
// pixels with room for two channels, of which one is used. That is 8 elements, or 32 bytes.
TEST_F(BindingTest, WithoutConversionsTheCallerHandlesThePaddedLayout) {
  TestNetwork network;
  const TestNetwork::Operand operand = {.link = 0, .dims = {1, 2, 2, 1}, .bufferSize = 32};
  dla::CompiledResult& result = network.Add(TargetId::QVM, {operand}, {operand});
  for (dla::MemoryObject& object : result.mMemoryMap.mObjectMap) {
    // The distances, in elements, from one pixel, row and image to the next. The code, which is
    // also an object, has none.
    if (object.objDataType == qir::DataType::Int32) object.pitch.mStrides = {2, 4, 8};
  }

  // These flags are stored with the network. The runtime must use them as its settings.
  (*network).mHeader.SetFlags(
      {.suppressInputConversion = 1, .suppressOutputConversion = 1, .scratchKilobytes = 256});
  Load(network);
  EXPECT_EQ(runtime->GetSettings().networkScratchBytes, 256u * 1024);

  // An input must have all 8 elements. An output needs only 4, as without padding, and gets as much
  // more as it has room for. The device writes only the first 4 elements, and the others stay 0.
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
  network.Add(TargetId::QVM, /*inputs=*/{{0}}, /*outputs=*/{{0}});
  Load(network);
  {
    const Vector state = {5, 6, 7, 8};
    EXPECT_FALSE(runtime->SetInferenceInput(0, state.data(), kTensorBytes - 4,
                                            /*descriptor=*/nullptr,
                                            /*immediate=*/true));
    EXPECT_FALSE(runtime->HoldsState(0)) << "the state was too short";
    ASSERT_TRUE(runtime->SetInferenceInput(0, state.data(), kTensorBytes, /*descriptor=*/nullptr,
                                           /*immediate=*/true));
  }
  EXPECT_TRUE(runtime->HoldsState(0));

  // The network copies its input to its output. No input is bound for these two inferences.
  for (int i = 0; i < 2; ++i) {
    Vector output(4);
    ASSERT_TRUE(BindOutput(0, output) && runtime->Inference());
    EXPECT_THAT(output, ElementsAre(5, 6, 7, 8));
  }
}

}  // namespace
}  // namespace quiren::test
