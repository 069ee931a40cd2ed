#include "tests/runtime/RuntimeFixture.h"

// Where devices work, and what happens to memory that is too short.

namespace quiren::test {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

// Remembers where it worked: the output first.
struct SpyDevice : TestDevice {
  using TestDevice::TestDevice;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override {
    const auto operands = GetOperands(result);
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
  const void* WhereOutputWas() { return SpyDevice::addresses.at(0); }
  const void* WhereInputWas() { return SpyDevice::addresses.at(1); }
};

TEST_F(BindingTest, DevicesWorkInMemoryThatHoldsTheWholeBuffer) {
  TestNetwork network;
  network.Add(TargetId::QVM, {{.link = 0, .bufferSize = 32}}, {{.link = 0, .bufferSize = 32}});
  Load(network);
  for (const size_t size : {4, 8, 4, 9}) {
    Vector input(size, 7), output(size, -1);
    ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) && runtime->Inference());
    EXPECT_EQ(WhereInputWas() == input.data(), size >= 8) << size;
    EXPECT_EQ(WhereOutputWas() == output.data(), size >= 8) << size;
    EXPECT_EQ(output[3], 7) << size;
    EXPECT_EQ(output.back(), size == 4 ? 7 : -1) << size;
  }
}

// What works in the memory of one would leave the other as it was.
TEST_F(BindingTest, OutputsWithOneBufferAreCopied) {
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
  EXPECT_EQ(WhereInputWas(), input.data());
  EXPECT_NE(WhereOutputWas(), first.data());
  EXPECT_NE(WhereOutputWas(), second.data());
}

// Both devices work in one block; the caller gets a copy of it.
TEST_F(BindingTest, AnOutputThatOthersReadStaysWhereTheyFindIt) {
  TestNetwork network;
  network.Add(TargetId::QVM, {{0}}, {{Transit(1)}});
  network.Add(TargetId::NEON, {{Transit(1)}}, {{0}}, {{1, 1, 1, 1}});
  dla::CompiledGraph& graph = (*network).GetFirstGraph();
  graph.mIOMap.mOutputMap.mData.push_back(
      graph.mCompiledResults[0]->mIOOpndToTensorMap.mOutputMap.at(Transit(1)));
  Load(network);
  EXPECT_TRUE(runtime->WorksInPlace(false, 0, 16));
  EXPECT_FALSE(runtime->WorksInPlace(false, 0, 15));
  EXPECT_FALSE(runtime->WorksInPlace(false, 1, 16));
  const Vector input = {1, 2, 3, 4};
  Vector last(4), passedOn(4);
  ASSERT_TRUE(BindInput(0, input) && runtime->Inference());
  const void* const place = WhereOutputWas();
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, last) && BindOutput(1, passedOn));
  ASSERT_TRUE(runtime->Inference());
  EXPECT_EQ(WhereOutputWas(), place);
  EXPECT_EQ(passedOn, input);
  EXPECT_THAT(last, ElementsAre(2, 3, 4, 5));
}

// Not every processor reads numbers at odd addresses.
TEST_F(BindingTest, DevicesWorkInAlignedMemory) {
  TestNetwork network;
  network.Add(TargetId::QVM, {{0}}, {{0}});
  Load(network);
  std::array<uint8_t, 40> memory = {};
  memory[2] = 7;
  ASSERT_TRUE(runtime->SetInferenceInput(0, &memory[2], 16));
  ASSERT_TRUE(runtime->SetInferenceOutput(0, &memory[22], 16) && runtime->Inference());
  EXPECT_NE(WhereInputWas(), &memory[2]);
  EXPECT_EQ(memory[22], 7);
}

TEST_F(BindingTest, MemoryOfAnEarlierRunIsLeftAlone) {
  TestNetwork network;
  network.Add(TargetId::QVM, {{0}}, {{0}});
  Load(network);
  const Vector input = {1, 2, 3, 4};
  Vector output(4);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) && runtime->Inference());
  EXPECT_EQ(WhereOutputWas(), output.data());
  ASSERT_TRUE(runtime->Inference());
  EXPECT_NE(WhereOutputWas(), output.data());
  EXPECT_NE(WhereInputWas(), input.data());
}

// Results may write into others, and the addresses of constants stay in the code.
TEST_F(BindingTest, OnlyBuffersForInputsAndOutputsAreTheCallersMemory) {
  TestNetwork network;
  auto& buffers = network.Add(TargetId::QVM, {{0}}, {{0}}).mMemoryMap.mBufferMap;
  buffers[0].bufferType = dla::BufferType::kStatic;
  buffers[1].bufferType = dla::BufferType::kTemporary;
  Load(network);
  const Vector input = {1, 2, 3, 4};
  Vector output(4);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) && runtime->Inference());
  EXPECT_NE(WhereInputWas(), input.data());
  EXPECT_NE(WhereOutputWas(), output.data());
  EXPECT_EQ(output, input);
}

// Some devices have to ask their driver before a buffer can be other memory, and it may refuse.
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

// Its buffer may still be the memory of the caller before.
TEST_F(BindingTest, ADeviceThatCantChangeItsMemoryGetsNone) {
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
  runtime->PopFrame();

  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output) && BindOutput(0, shortOutput));
  EXPECT_FALSE(runtime->Inference(0, 0, &status));
  EXPECT_EQ(status, kStatusOutputTooSmall);
  EXPECT_THAT(SpyDevice::addresses, IsEmpty());
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: Output #0 of 16 bytes was given 12"));
}

// The caller may release it at once.
TEST_F(BindingTest, MemoryOfARunThatNeverCameIsLeftAlone) {
  TestNetwork network;
  network.Add(TargetId::QVM, {{0}}, {{0}});
  Load(network);
  const Vector input(4);
  Vector released(4);
  ASSERT_TRUE(BindOutput(0, released));
  runtime->PopFrame();
  ASSERT_TRUE(BindInput(0, input) && runtime->Inference());
  EXPECT_NE(SpyDevice::addresses[0], released.data());
}

// A layout of 2 x 2 pixels with one channel, padded to two.
TEST_F(BindingTest, SuppressedConversionMovesThePaddedLayout) {
  TestNetwork network;
  const TestNetwork::Operand operand = {.link = 0, .dims = {1, 2, 2, 1}, .bufferSize = 32};
  dla::CompiledResult& result = network.Add(TargetId::QVM, {operand}, {operand});
  for (dla::MemoryObject& object : result.mMemoryMap.mObjectMap) {
    if (object.objDataType == qir::DataType::Int32) object.pitch.mStrides = {2, 4, 8};
  }
  (*network).mHeader.SetFlags({1, 1, 256});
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

// The device only has its own buffer, and the network reads the input again next time.
TEST_F(BindingTest, AnImmediateInputStaysForTheNextRun) {
  TestNetwork network;
  network.Add(TargetId::QVM, {{0}}, {{0}});
  Load(network);
  {
    const Vector state = {5, 6, 7, 8};
    EXPECT_FALSE(runtime->HoldsState(0));
    ASSERT_TRUE(runtime->SetInferenceInput(0, state.data(), 16, nullptr, true));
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
