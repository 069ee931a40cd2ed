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

// Graphs on a machine whose only accelerator is an IMG: a GPU that is used through its vendor's
// library.
class IMGTargetTest : public test::AcceleratorTest {
 protected:
  IMGTargetTest() : AcceleratorTest(TargetId::IMG) {}
  static void SetUpTestSuite() { RegisterOn(R"({"devices": {"IMG": {}}})", Register); }
};

// ExpectSameNumbers() runs the network on the GPU, before and after storing it, and compares the
// outputs with those of the plain kernels, which are simple reference code for the CPU.
TEST_F(IMGTargetTest, RunsAConvolutionalNetwork) {
  // The arguments of AddConvolution are the input, the extents of the filter and of the result, the
  // stride, the padding and the dilation.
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
  x = Add<MaxPool2DLayer>({DataType::Float32, {1, 3, 2, 12}}, {x}, /*window=*/NNSize{2, 3},
                          /*stride=*/NNSize{2, 2}, NNPadding{1, 0, 1, 0});
  x = AddConvolution<FullyConnectedLayer>(x, {10, 72}, {1, 10});
  AddOutput(Add<SoftMaxLayer>({x}, /*beta=*/1.0f, /*axis=*/1u));
  ExpectSameNumbers();
}

TEST_F(IMGTargetTest, RunsManyKindsOfLayers) {
  Tensor* x = AddInput({4, 4, 6, 8});
  AddCommonLayers(x);
  AddOutput(Add<FloorLayer>({x}));
  AddOutput(AddConvolution<FullyConnectedLayer>(x, {5, 96}, {1, 8, 5}));
  AddOutput(Add<SpaceToDepthLayer>({x}, /*blockSize=*/1));
  // The mean of all elements is a single number.
  Tensor* mean = Add<MeanLayer>({DataType::Float32, {1}}, {x, MakeInts({0, 1, 2, 3})},
                                /*keepDims=*/false);
  AddOutput(Add<ConcatLayer>({DataType::Float32, {2}}, {mean, mean}, /*axis=*/0u));
  ExpectSameNumbers();
}

// The option --relax-fp32 allows the network to be computed in half precision, so the outputs can
// be off by more than usual.
TEST_F(IMGTargetTest, RunsARelaxedNetwork) {
  Tensor* x = AddInput({1, 6, 6, 4});
  x = AddConvolution<Conv2DLayer>(x, {8, 3, 3, 4}, {1, 4, 4, 8}, NNSize{1, 1}, NNPadding{},
                                  NNSize{1, 1});
  AddOutput(AddConvolution<FullyConnectedLayer>(x, {5, 128}, {1, 5}));
  ExpectSameNumbers(/*tolerance=*/0.02f, {"--relax-fp32"});
}

// The comment above each layer tells why it is refused, or that it is supported.
TEST_F(IMGTargetTest, TellsWhyALayerIsRefused) {
  const Shape bytes(DataType::UInt8Asymmetric, {1, 2, 2, 4}, /*scale=*/0.5f, /*zeroPoint=*/3);
  const Shape floats(DataType::Float32, {1, 2, 2, 4});
  Tensor* quantised = AddInput(bytes);
  Tensor* x = AddInput(floats);

  // Operands can't be 8-bit.
  Add<ReshapeLayer>({quantised});
  Add<ReLULayer>({quantised});
  Add<DequantizeLayer>(floats, {quantised});
  // Supported.
  Add<SoftMaxLayer>({x}, /*beta=*/1.0f, /*axis=*/3u);
  // The backend doesn't support this kind of layer.
  Add<AbsLayer>({x});
  // The result must have the type of the operand, Float32.
  Add<ReLULayer>({DataType::Float16, {1, 2, 2, 4}}, {x});
  // Neither aligned corners nor half-pixel centres are supported.
  Add<ResizeLayer>({x}, ResizeMode::kNearest, /*alignCorners=*/true, /*halfPixelCenters=*/false);
  // The border around an image must be 0. So the first layer is refused, and the second supported.
  Constant* paddings = context.CreateFilledConstant({DataType::Int32, {4, 2}}, 0);
  Add<PadLayer>({x, paddings, context.CreateFilledConstant({DataType::Float32, {}}, 1)});
  Add<PadLayer>({x, paddings, context.CreateFilledConstant({DataType::Float32, {}}, 0)});
  // No extent can be dynamic.
  Add<ReLULayer>({AddInput({kDynamic, 2, 2, 4})});
  // The result has three rows, but a window of one pixel gives as many as the input has, two.
  Add<MaxPool2DLayer>({DataType::Float32, {1, 3, 2, 4}}, {x}, /*window=*/NNSize{1, 1},
                      /*stride=*/NNSize{1, 1}, NNPadding{});
  // The window has three rows, but the image only two.
  Add<MaxPool2DLayer>({DataType::Float32, {1, 1, 1, 4}}, {x}, /*window=*/NNSize{2, 3},
                      /*stride=*/NNSize{2, 2}, NNPadding{});
  // Supported: the means over the last axis.
  Add<MeanLayer>({DataType::Float32, {1, 2, 2}}, {x, MakeInts({-1})}, /*keepDims=*/false);
  // There is no axis 4.
  Add<MeanLayer>({DataType::Float32, {1, 2, 2}}, {x, MakeInts({4})}, /*keepDims=*/false);
  // The result has two elements, but there are four means.
  Add<MeanLayer>({DataType::Float32, {1, 2, 1}}, {x, MakeInts({3})}, /*keepDims=*/false);

  // There is a verdict and a text for each layer, in the order above.
  const CompilerOptions options = MakeOptions();
  const IMGTarget target(options);
  EXPECT_THAT(target.GetSupportedOperations(graph),
              ElementsAre(false, false, false, true, false, false, false, false, true, false, false,
                          false, true, false, false));
  EXPECT_THAT(
      target.GetUnsupportedReasons(graph),
      ElementsAre(" ├ IMG: unsupported data type: UInt8\n",
                  " ├ IMG: unsupported data type: UInt8\n",
                  " ├ IMG: unsupported data type: UInt8\n", "", " ├ IMG: unsupported operation\n",
                  " ├ IMG: unsupported data type: Float16\n", HasSubstr("aligned corners"),
                  HasSubstr("pad value other than zero"), "", HasSubstr("dynamic shape"),
                  HasSubstr("extents"), HasSubstr("extents"), "", HasSubstr("extents"),
                  HasSubstr("extents")));
}

// The GPU vendor's library must be able to compile each layer that the backend says it supports. So
// each of these layers is copied into a graph of its own, and compiled.
TEST_F(IMGTargetTest, CompilesEveryLayerThatItAccepts) {
  // Add 32 layers, besides outputs: 27 by AddCommonLayers(), and the others here.
  Tensor* x = AddInput({4, 4, 6, 8});
  AddCommonLayers(x);
  AddConvolution<Conv2DLayer>(x, {6, 1, 1, 8}, {4, 4, 6, 6}, NNSize{1, 1}, NNPadding{},
                              NNSize{1, 1});
  AddConvolution<DepthwiseConv2DLayer>(x, {1, 1, 1, 8}, {4, 4, 6, 8}, NNSize{1, 1}, NNPadding{},
                                       NNSize{1, 1});
  AddConvolution<FullyConnectedLayer>(x, {5, 96}, {1, 8, 5});
  Add<ReLULayer>({AddInput({1, 2, 1, 2, 1, 2, 1})});  // refused, since it has seven dimensions
  Add<DequantizeLayer>(Shape(DataType::Float32, {2}), {AddInput({DataType::Float16, {2}})});

  // Compiles each supported layer alone, and returns how many there are.
  const CompilerOptions options = MakeOptions();
  const auto compileSupportedLayers = [&] {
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
      EXPECT_TRUE(IMGDnn(/*relaxFp32ToFp16=*/false).Build(alone)) << qir::GetLayerLabel(layer);
      ++count;
    }
    return count;
  };
  EXPECT_EQ(compileSupportedLayers(), 31);

  // Few kinds of layers can also compute 32-bit integers: element-wise arithmetic has six, and
  // ConcatLayer and PadLayer are the others.
  for (Layer& layer : graph) {
    for (Tensor* input : layer.GetInputTensors()) input->shape.type = DataType::Int32;
    for (OpResult& output : layer.GetOutputs()) output.shape.type = DataType::Int32;
  }
  EXPECT_EQ(compileSupportedLayers(), 8);
}

// Puts wrong values into each word of a network binary. Either the binary is refused, or it
// computes something without accessing other memory.
TEST_F(IMGTargetTest, ADamagedBinaryStaysInItsMemory) {
  // Compile a small network with the library of the GPU's vendor.
  Tensor* x = AddInput({1, 4, 4, 2});
  x = AddConvolution<Conv2DLayer>(x, {3, 2, 2, 2}, {1, 3, 3, 3}, NNSize{1, 1}, NNPadding{},
                                  NNSize{1, 1});
  AddOutput(
      Add<PadLayer>({DataType::Float32, {1, 4, 3, 4}}, {x, MakePairs({0, 0, 0, 1, 0, 0, 1, 0})}));
  IMGDnn network(/*relaxFp32ToFp16=*/false);
  ASSERT_TRUE(network.Build(graph));
  const auto binary = network.GetBinary();

  // Damage one word at a time, and run the network if it can still be loaded.
  std::vector<uint32_t> words(binary.size() / sizeof(uint32_t));
  float input[1 * 4 * 4 * 2] = {}, output[1 * 4 * 3 * 4] = {};
  const IoRecord records[] = {{sizeof(output), 0, reinterpret_cast<uint64_t>(output)},
                              {sizeof(input), 0, reinterpret_cast<uint64_t>(input)}};
  int loaded = 0;
  for (size_t i = 0; i < words.size(); ++i) {
    for (const uint32_t value : {0u, 1u, 2u, 7u, 1000u, 0x7FFFFFFFu, ~0u}) {
      std::memcpy(words.data(), binary.data(), binary.size());
      words[i] = value;
      const Blob blob{/*outputs=*/{records, 1},
                      /*inputs=*/{records + 1, 1},
                      /*binary=*/{reinterpret_cast<const uint8_t*>(words.data()), binary.size()}};
      if (const auto damaged = platforms::img::LoadedNetwork::Load(blob)) {
        damaged->Run(blob);
        ++loaded;
      }
    }
  }
  EXPECT_GT(loaded, 0);  // otherwise, the test hasn't run anything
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
  // Returns the word of the blob that begins at the byte `offset`.
  uint32_t& Word(uint32_t offset) const { return reinterpret_cast<uint32_t&>(GetCode()[offset]); }
};

// Stored files must stay readable, so the layout of blobs mustn't change: a header, a record for
// each output and input, and the size of the binary, which follows. This network has an input and
// an output of six floats, or 24 bytes.
TEST_F(IMGBlobTest, KeepsTheLayoutOfStoredFiles) {
  const uint32_t expected[] = {
      5880011, 0,        // the version, with 64 bits
      56,      0,        // where the records end, and an unused word
      1,       1,        // the numbers of inputs and outputs
      24,      0, 0, 0,  // the output: its size, an unused word, and its address with 64 bits
      24,      0, 0, 0,  // the input
  };
  for (uint32_t i = 0; i < std::size(expected); ++i) EXPECT_EQ(Word(4 * i), expected[i]) << i;
  EXPECT_EQ(GetCode().size(), 60 + Word(56));  // the binary's size is at 56, and the binary at 60

  // With a binary of 10 bytes, a blob has 70 bytes, which are rounded up to a multiple of 4. The
  // size of a blob must fit 32 bits.
  EXPECT_EQ(GetBlobSize(/*ioCount=*/2, /*binarySize=*/10), 72u);
  EXPECT_EQ(GetBlobSize(/*ioCount=*/2, /*binarySize=*/~uint32_t{0}), std::nullopt);

  // The bindings tell where the addresses of the input and the output go: into the second and the
  // first record, behind 8 bytes.
  std::vector<uint32_t> offsets;
  for (const dla::Binding& binding : GetResult().mCodeInfoTable[0].mBindings.mBindings) {
    offsets.push_back(binding.mOffset);
  }
  EXPECT_THAT(offsets, ElementsAre(40 + 8, 24 + 8));
}

TEST_F(IMGBlobTest, RefusesADamagedBlob) {
  // Each damage writes `value` at the byte `offset`. The original values are in parentheses.
  const struct {
    uint32_t offset, value;
  } damages[] = {
      {8, 40},    {8, ~0u},  // where the records of the output and the input end (56)
      {16, 2},               // the number of inputs (1)
      {20, ~0u},             // the number of outputs (1)
      {24, 25},              // the size of the output (24)
      {40, ~0u},             // the size of the input (24)
      {56, ~0u},             // the size of the binary
      {60, 1000},            // the first word of the binary
  };
  std::vector<uint8_t> stored;
  for (const auto& [offset, value] : damages) {
    const uint32_t original = std::exchange(Word(offset), value);
    stored.clear();
    ASSERT_TRUE(runtime->WriteCompiledNetwork(stored));
    Word(offset) = original;
    EXPECT_FALSE(Runtime::CreateDefault()->RestoreCompiledNetwork(stored))
        << offset << " " << value;
  }

  // The records of the output and the input need an address each. Here, one gets two, and the other
  // none.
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
  // The network's output has six floats. Let the compiled network say that there is room for five.
  Word(24) -= sizeof(float);
  ASSERT_TRUE(runtime->Prepare());
  float values[6] = {};
  ASSERT_TRUE(runtime->SetInferenceInput(0, values, sizeof(values)));
  ASSERT_TRUE(runtime->SetInferenceOutput(0, values, sizeof(values)));
  EXPECT_FALSE(runtime->Inference());
}

TEST_F(IMGBlobTest, RefusesABlobOfAnotherVersion) {
  Word(0) = 7;  // the version
  std::vector<uint8_t> stored;
  ASSERT_TRUE(runtime->WriteCompiledNetwork(stored));
  host::TakeLogTexts();
  EXPECT_FALSE(Runtime::CreateDefault()->RestoreCompiledNetwork(stored));
  EXPECT_THAT(host::TakeLogTexts(),
              testing::Contains(HasSubstr(
                  "current IMG dla version: 7 is not compatible with current quiren IMG version, "
                  "please upgrade quiren IMG version to 5880011")));
}

// Only makes sense in the process that the test below starts, where the library can't be loaded.
TEST_F(IMGTargetTest, DISABLED_WithoutLibrary) {
  EXPECT_FALSE(TargetRegistry::Get().IsRegistered(TargetId::IMG));
}

// Runs the test above in a second process, which finds a broken file in place of the GPU vendor's
// library.
TEST(ImgdnnBindings, WithoutTheLibraryThereIsNoTarget) {
  if (!test::ReplacedLibrary::kWorks) GTEST_SKIP();
  const test::ReplacedLibrary missing("libIMGDNN.so");
  EXPECT_TRUE(test::PassInSecondProcess("*WithoutLibrary"));
}

TEST(ImgdnnBindings, WithoutTheLibraryAllFunctionsFail) {
  host::TakeLogTexts();
  const ImgdnnBindings library{util::DynamicLibrary()};
  EXPECT_EQ(host::TakeLogTexts().size(), 82u);  // a warning for each function in EntryPoints.def

  // Functions return an error, or set `error` and return 0.
  Error error = Error::kSuccess;
  EXPECT_EQ(library.imgdnnCreateNetwork(&error), 0u);
  EXPECT_EQ(error, Error::kUnsupported);
  EXPECT_EQ(library.imgdnnNetworkDestroy(1), Error::kUnsupported);
}

}  // namespace
}  // namespace quiren::img
