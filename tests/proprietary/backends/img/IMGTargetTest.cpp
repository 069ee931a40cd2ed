#include <utility>

#include "compiler/LayerCopier.h"
#include "host/platform/LogRecords.h"
#include "proprietary/backends/img/IMGDnn.h"
#include "proprietary/backends/img/IMGTarget.h"
#include "proprietary/backends/img/ImgdnnBindings.h"
#include "proprietary/platforms/devices/img/LoadedNetwork.h"
#include "proprietary/platforms/devices/img/Register.h"
#include "tests/support/AcceleratorTest.h"
#include "tests/support/SecondProcess.h"

namespace quiren::img {
namespace {

using namespace qir;
using compiler::TargetId;
using testing::ElementsAre;
using testing::HasSubstr;

// Graphs on a machine whose only accelerator is an IMG.
class IMGTargetTest : public test::AcceleratorTest {
 protected:
  IMGTargetTest() : AcceleratorTest(TargetId::IMG) {}
  static void SetUpTestSuite() { RegisterOn(R"({"devices": {"IMG": {}}})", Register); }
};

TEST_F(IMGTargetTest, RunsAConvolutionalNetwork) {
  Tensor* x = AddInput({1, 9, 8, 3});
  x = AddConvolution<Conv2DLayer>(x, {6, 3, 2, 3}, {1, 5, 8, 6}, NNSize{1, 2},
                                  NNPadding{1, 1, 1, 0}, NNSize{1, 1});
  x = Add<ReLU6Layer>({x});
  x = AddConvolution<DepthwiseConv2DLayer>(x, {1, 3, 3, 12}, {1, 5, 4, 12}, NNSize{2, 1},
                                           NNPadding{2, 1, 2, 1}, NNSize{1, 2});
  Tensor* skip = x;
  x = AddConvolution<Conv2DLayer>(x, {12, 1, 1, 12}, {1, 5, 4, 12}, NNSize{1, 1}, NNPadding{},
                                  NNSize{1, 1});
  x = Add<ElementWiseAddLayer>({skip, x});
  x = Add<MaxPool2DLayer>({DataType::Float32, {1, 3, 2, 12}}, {x}, NNSize{2, 3}, NNSize{2, 2},
                          NNPadding{1, 0, 1, 0});
  x = AddConvolution<FullyConnectedLayer>(x, {10, 72}, {1, 10});
  AddOutput(Add<SoftMaxLayer>({x}, 1.0f, 1u));
  ExpectSameNumbers();
}

TEST_F(IMGTargetTest, RunsEveryOtherLayer) {
  Tensor* x = AddInput({4, 4, 6, 8});
  AddCommonLayers(x);
  AddOutput(Add<FloorLayer>({x}));
  AddOutput(AddConvolution<FullyConnectedLayer>(x, {5, 96}, {1, 8, 5}));
  AddOutput(Add<SpaceToDepthLayer>({x}, 1));
  Tensor* mean = Add<MeanLayer>({DataType::Float32, {1}}, {x, MakeInts({0, 1, 2, 3})}, false);
  AddOutput(Add<ConcatLayer>({DataType::Float32, {2}}, {mean, mean}, 0u));
  ExpectSameNumbers();
}

TEST_F(IMGTargetTest, RunsARelaxedNetwork) {
  Tensor* x = AddInput({1, 6, 6, 4});
  x = AddConvolution<Conv2DLayer>(x, {8, 3, 3, 4}, {1, 4, 4, 8}, NNSize{1, 1}, NNPadding{},
                                  NNSize{1, 1});
  AddOutput(AddConvolution<FullyConnectedLayer>(x, {5, 128}, {1, 5}));
  ExpectSameNumbers(/*tolerance=*/0.02f, {"--relax-fp32"});
}

TEST_F(IMGTargetTest, TellsWhyALayerIsRefused) {
  const Shape bytes(DataType::UInt8Asymmetric, {1, 2, 2, 4}, 0.5f, 3);
  const Shape floats(DataType::Float32, {1, 2, 2, 4});
  Tensor* quantised = AddInput(bytes);
  Tensor* x = AddInput(floats);
  Add<ReshapeLayer>({quantised});
  Add<ReLULayer>({quantised});
  Add<DequantizeLayer>(floats, {quantised});
  Add<SoftMaxLayer>({x}, 1.0f, 3u);
  Add<AbsLayer>({x});
  Add<ReLULayer>({DataType::Float16, {1, 2, 2, 4}}, {x});
  Add<ResizeLayer>({x}, ResizeMode::kNearest, true, false);
  Constant* paddings = context.CreateFilledConstant({DataType::Int32, {4, 2}}, 0);
  Add<PadLayer>({x, paddings, context.CreateFilledConstant({DataType::Float32, {}}, 1)});
  Add<PadLayer>({x, paddings, context.CreateFilledConstant({DataType::Float32, {}}, 0)});
  Add<ReLULayer>({AddInput({kDynamic, 2, 2, 4})});
  Add<MaxPool2DLayer>({DataType::Float32, {1, 3, 2, 4}}, {x}, NNSize{1, 1}, NNSize{1, 1},
                      NNPadding{});
  Add<MeanLayer>({DataType::Float32, {1, 2, 2}}, {x, MakeInts({-1})}, false);
  Add<MeanLayer>({DataType::Float32, {1, 2, 2}}, {x, MakeInts({4})}, false);
  Add<MeanLayer>({DataType::Float32, {1, 2, 1}}, {x, MakeInts({3})}, false);

  const CompilerOptions options = MakeOptions();
  const IMGTarget target(options);
  EXPECT_THAT(target.GetSupportedOperations(graph),
              ElementsAre(false, false, false, true, false, false, false, false, true, false, false,
                          true, false, false));
  EXPECT_THAT(
      target.GetUnsupportedReasons(graph),
      ElementsAre(" ├ IMG: unsupported data type: UInt8\n",
                  " ├ IMG: unsupported data type: UInt8\n",
                  " ├ IMG: unsupported data type: UInt8\n", "", " ├ IMG: unsupported operation\n",
                  " ├ IMG: unsupported data type: Float16\n", HasSubstr("aligned corners"),
                  HasSubstr("pad value other than zero"), "", HasSubstr("dynamic shape"),
                  HasSubstr("extents"), "", HasSubstr("extents"), HasSubstr("extents")));
}

TEST_F(IMGTargetTest, CompilesEveryLayerThatItAccepts) {
  Tensor* x = AddInput({4, 4, 6, 8});
  AddCommonLayers(x);
  AddConvolution<Conv2DLayer>(x, {6, 1, 1, 8}, {4, 4, 6, 6}, NNSize{1, 1}, NNPadding{},
                              NNSize{1, 1});
  AddConvolution<DepthwiseConv2DLayer>(x, {1, 1, 1, 8}, {4, 4, 6, 8}, NNSize{1, 1}, NNPadding{},
                                       NNSize{1, 1});
  AddConvolution<FullyConnectedLayer>(x, {5, 96}, {1, 8, 5});
  Add<ReLULayer>({AddInput({1, 2, 1, 2, 1, 2, 1})});
  Add<DequantizeLayer>(Shape(DataType::Float32, {2}), {AddInput({DataType::Float16, {2}})});

  const CompilerOptions options = MakeOptions();
  const auto countWhatCompiles = [&] {
    const std::vector<bool> verdicts = IMGTarget(options).GetSupportedOperations(graph);
    size_t position = 0, count = 0;
    for (const Layer& layer : graph) {
      if (!verdicts[position++]) continue;
      Context own;
      Graph& alone = *own.GetModule().AddGraph();
      const auto addInput = [&](const Tensor& operand) {
        return alone.AddInput(operand.shape, {static_cast<uint32_t>(alone.inputs.size()), 0, true});
      };
      Layer* copy = compiler::LayerCopier(alone.module).Copy(layer, alone, addInput);
      alone.AddOutput(copy->GetOutput(), {0, 0, true});
      EXPECT_TRUE(IMGDnn(false).Build(alone)) << qir::GetLayerLabel(layer);
      ++count;
    }
    return count;
  };
  EXPECT_EQ(countWhatCompiles(), 31);
  for (Layer& layer : graph) {
    for (Tensor* input : layer.GetInputTensors()) input->shape.type = DataType::Int32;
    for (OpResult& output : layer.GetOutputs()) output.shape.type = DataType::Int32;
  }
  EXPECT_EQ(countWhatCompiles(), 8);  // element-wise arithmetic, joining, padding
}

// Puts wrong values into each word of a network binary. Either the binary is refused, or it
// computes something without accessing other memory.
TEST_F(IMGTargetTest, ADamagedBinaryStaysInItsMemory) {
  Tensor* x = AddInput({1, 4, 4, 2});
  x = AddConvolution<Conv2DLayer>(x, {3, 2, 2, 2}, {1, 3, 3, 3}, NNSize{1, 1}, NNPadding{},
                                  NNSize{1, 1});
  AddOutput(
      Add<PadLayer>({DataType::Float32, {1, 4, 3, 4}}, {x, MakePairs({0, 0, 0, 1, 0, 0, 1, 0})}));
  IMGDnn network(/*relaxFp32ToFp16=*/false);
  ASSERT_TRUE(network.Build(graph));
  const auto binary = network.GetBinary();
  std::vector<uint32_t> words(binary.size() / sizeof(uint32_t));
  float input[32] = {}, output[48] = {};
  const IoRecord records[] = {{sizeof(output), 0, reinterpret_cast<uint64_t>(output)},
                              {sizeof(input), 0, reinterpret_cast<uint64_t>(input)}};
  int loaded = 0;
  for (size_t i = 0; i < words.size(); ++i) {
    for (const uint32_t value : {0u, 1u, 2u, 7u, 1000u, 0x7FFFFFFFu, ~0u}) {
      std::memcpy(words.data(), binary.data(), binary.size());
      words[i] = value;
      const Blob blob{{records, 1},
                      {records + 1, 1},
                      {reinterpret_cast<const uint8_t*>(words.data()), binary.size()}};
      if (const auto damaged = platforms::img::LoadedNetwork::Load(blob)) {
        damaged->Run(blob);
        ++loaded;
      }
    }
  }
  EXPECT_GT(loaded, 0);
}

// Compiles a small network, so that tests can look at its blob, the stored form, and damage it.
class IMGBlobTest : public IMGTargetTest {
 protected:
  void SetUp() override {
    AddOutput(Add<ReLULayer>({AddInput({1, 1, 2, 3})}));
    ASSERT_EQ(Compile(), compiler::CompileStatus::kSuccess);
  }
  std::span<uint8_t> GetCode() const {
    const dla::BufferRecord& buffer = GetResult().GetCodeBuffer(0);
    MemoryManager& manager = runtime->GetDevice(TargetId::IMG).GetMemoryManager();
    return std::span(manager.GetHostPtr(buffer.handle), buffer.targetSize);
  }
  uint32_t& Word(uint32_t offset) const { return reinterpret_cast<uint32_t&>(GetCode()[offset]); }
};

TEST_F(IMGBlobTest, KeepsTheLayoutOfStoredFiles) {
  const uint32_t expected[] = {5880011, 0, 56, 0, 1, 1, 24, 0, 0, 0, 24, 0, 0, 0};
  for (uint32_t i = 0; i < std::size(expected); ++i) EXPECT_EQ(Word(4 * i), expected[i]) << i;
  EXPECT_EQ(GetCode().size(), 60 + Word(56));
  EXPECT_EQ(GetBlobSize(2, 10), 72u);
  EXPECT_EQ(GetBlobSize(2, ~uint32_t{0}), std::nullopt);
  std::vector<uint32_t> offsets;
  for (const dla::Binding& binding : GetResult().mCodeInfoTable[0].mBindings.mBindings) {
    offsets.push_back(binding.mOffset);
  }
  EXPECT_THAT(offsets, ElementsAre(48, 32));  // the input first
}

TEST_F(IMGBlobTest, RefusesADamagedBlob) {
  const struct {
    uint32_t offset, value;
  } damages[] = {{8, 40}, {8, ~0u}, {16, 2}, {20, ~0u}, {24, 25}, {40, ~0u}, {56, ~0u}, {60, 1000}};
  std::vector<uint8_t> stored;
  for (const auto& [offset, value] : damages) {
    const uint32_t original = std::exchange(Word(offset), value);
    stored.clear();
    ASSERT_TRUE(runtime->WriteCompiledNetwork(stored));
    Word(offset) = original;
    EXPECT_FALSE(Runtime::CreateDefault()->RestoreCompiledNetwork(stored))
        << offset << " " << value;
  }
  // Two addresses for one record, and none for the other.
  auto& result = *runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults[0];
  auto& bindings = result.mCodeInfoTable[0].mBindings.mBindings;
  const dla::Binding original = std::exchange(bindings[0], bindings[1]);
  stored.clear();
  ASSERT_TRUE(runtime->WriteCompiledNetwork(stored));
  EXPECT_FALSE(Runtime::CreateDefault()->RestoreCompiledNetwork(stored));
  // A second list of addresses for the same code would never be used, so it is refused.
  bindings[0] = original;
  Device& device = runtime->GetDevice(TargetId::IMG);
  EXPECT_TRUE(device.PreprocessCompiledResult(result));
  result.mCodeInfoTable.push_back(result.mCodeInfoTable[0]);
  EXPECT_FALSE(device.PreprocessCompiledResult(result));
}

TEST_F(IMGBlobTest, AnInferenceFailsIfItsOutputIsTooSmall) {
  Word(24) -= sizeof(float);
  ASSERT_TRUE(runtime->Prepare());
  float values[6] = {};
  ASSERT_TRUE(runtime->SetInferenceInput(0, values, sizeof(values)));
  ASSERT_TRUE(runtime->SetInferenceOutput(0, values, sizeof(values)));
  EXPECT_FALSE(runtime->Inference());
}

TEST_F(IMGBlobTest, RefusesABlobOfAnotherVersion) {
  Word(0) = 7;
  std::vector<uint8_t> stored;
  ASSERT_TRUE(runtime->WriteCompiledNetwork(stored));
  host::TakeLogTexts();
  EXPECT_FALSE(Runtime::CreateDefault()->RestoreCompiledNetwork(stored));
  EXPECT_THAT(host::TakeLogTexts(),
              testing::Contains(HasSubstr(
                  "current IMG dla version: 7 is not compatible with current quiren IMG version, "
                  "please upgrade quiren IMG version to 5880011")));
}

TEST_F(IMGTargetTest, DISABLED_WithoutLibrary) {
  EXPECT_FALSE(TargetRegistry::Get().IsRegistered(TargetId::IMG));
}

TEST(ImgdnnBindings, WithoutTheLibraryThereIsNoTarget) {
  if (!test::ReplacedLibrary::kWorks) GTEST_SKIP();
  const test::ReplacedLibrary missing("libIMGDNN.so");
  EXPECT_TRUE(test::PassInSecondProcess("*WithoutLibrary"));
}

TEST(ImgdnnBindings, WithoutTheLibraryAllFunctionsFail) {
  host::TakeLogTexts();
  const ImgdnnBindings library{util::DynamicLibrary()};
  EXPECT_EQ(host::TakeLogTexts().size(), 82u);
  Error error = Error::kSuccess;
  EXPECT_EQ(library.imgdnnCreateNetwork(&error), 0u);
  EXPECT_EQ(error, Error::kUnsupported);
  EXPECT_EQ(library.imgdnnNetworkDestroy(1), Error::kUnsupported);
}

}  // namespace
}  // namespace quiren::img
