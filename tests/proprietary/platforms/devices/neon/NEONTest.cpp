#include <malloc.h>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/neon/NEONSupportChecker.h"
#include "proprietary/platforms/devices/neon/NEONDevice.h"
#include "proprietary/platforms/devices/neon/Register.h"
#include "proprietary/platforms/devices/qvm/Register.h"
#include "runtime/DeviceFactory.h"
#include "tests/support/AcceleratorTest.h"

namespace quiren::neon {
namespace {

using namespace qir;
using compiler::TargetId;

// Compiles networks for NEON, the CPU's vector unit, and runs them through its driver library.
class NEONTest : public test::AcceleratorTest {
 protected:
  NEONTest() : AcceleratorTest(TargetId::NEON) {}
  static void SetUpTestSuite() {
    qvm::Register();
    Register();
  }

  // 3x3 convolution, ReLU, 2x2 pool, fully connected, softmax.
  void BuildClassifier() {
    Tensor* x = AddInput({1, 8, 8, 1});
    x = Add<Conv2DLayer>({DataType::Float32, {1, 8, 8, 4}},
                         {x, MakeFloats({4, 3, 3, 1}), MakeFloats({4})}, NNSize{1, 1},
                         NNPadding{1, 1, 1, 1}, NNSize{1, 1});
    x = Add<ReLULayer>({x});
    x = Add<MaxPool2DLayer>({DataType::Float32, {1, 4, 4, 4}}, {x}, NNSize{2, 2}, NNSize{2, 2},
                            NNPadding());
    x = Add<FullyConnectedLayer>({DataType::Float32, {1, 10}},
                                 {x, MakeFloats({10, 64}), MakeFloats({10})});
    AddOutput(Add<SoftMaxLayer>({x}, 1.0f, 1u));
  }
};

TEST_F(NEONTest, ClassifiesInFloat) {
  BuildClassifier();
  ExpectSameNumbers();
}

// With the option --relax-fp32, 32-bit floats may be computed in half precision.
TEST_F(NEONTest, ClassifiesInHalfPrecision) {
  BuildClassifier();
  ExpectSameNumbers(/*tolerance=*/5e-3f, {"--relax-fp32"});
}

// One runtime compiles or restores several networks, one after another. The process mustn't need
// more memory for each.
TEST_F(NEONTest, ReplacedNetworksAreFreed) {
  // A network with 256 KB of weights: 256 * 256 floats.
  struct Network : GraphTest {
    Network() {
      Tensor* const x = AddInput({1, 256});
      AddOutput(Add<FullyConnectedLayer>({x, MakeFloats({256, 256}), MakeFloats({256})}));
    }
    void TestBody() override {}
    using GraphTest::context;
  };
  size_t used = 0;  // bytes of the heap
  // Expects about as much memory to be in use as at the first call. 100 KB more are allowed, which
  // is less than another network would need.
  const auto expectNoMoreMemory = [&] {
    ASSERT_TRUE(runtime->Prepare());
    const auto heap = mallinfo2();
    const size_t now = heap.uordblks + heap.hblkhd;
    if (used == 0) used = now;
    EXPECT_LT(now, used + (100 << 10));
  };

  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(compiler::Compile(Network().context.GetModule(), MakeOptions(), *runtime),
              compiler::CompileStatus::kSuccess);
    expectNoMoreMemory();
  }

  std::vector<uint8_t> stored;
  ASSERT_TRUE(runtime->WriteCompiledNetwork(stored));
  used += stored.capacity();  // the test itself needs this memory from now on
  for (int i = 0; i < 3; ++i) {
    ASSERT_TRUE(runtime->RestoreCompiledNetwork(stored));
    expectNoMoreMemory();
  }
}

// The result of the convolution is an output of the network, and also the input of the ReLU.
TEST_F(NEONTest, InnerTensorsMayBeOutputs) {
  Tensor* x = AddInput({1, 4, 4, 2});
  x = Add<Conv2DLayer>({DataType::Float32, {1, 4, 4, 3}},
                       {x, MakeFloats({3, 1, 1, 2}), MakeFloats({3})}, NNSize{1, 1}, NNPadding(),
                       NNSize{1, 1});
  AddOutput(x);
  AddOutput(Add<ReLULayer>({x}));
  ExpectSameNumbers();
}

// The image and the result have a zero point, and the filter has another scale for each channel.
// The results may differ from those of the plain kernels by one step, the result's scale: 1/16.
TEST_F(NEONTest, QuantisedNetworksAreRightToAStep) {
  const Shape image(DataType::UInt8Asymmetric, {1, 6, 6, 2}, 1 / 64.0f, 100);
  Tensor* x = AddInput(image);
  const float scales[] = {0.01f, 0.02f, 0.005f};
  const int32_t zeros[] = {0, 0, 0};
  std::vector<int8_t> weights(3 * 3 * 3 * 2);
  for (size_t i = 0; i < weights.size(); ++i) weights[i] = i * 37;
  Constant* filter = context.CreateConstant<int8_t>(
      {DataType::Int8Symmetric, {3, 3, 3, 2}, QuantInfo(scales, zeros)}, weights);
  // The scale of a bias is that of the filter times that of the image, which is 1/64.
  const float biasScales[] = {0.01f / 64, 0.02f / 64, 0.005f / 64};
  Constant* bias = context.CreateConstant<int32_t>(
      {Symmetric(DataType::Int32), {3}, QuantInfo(biasScales, zeros)}, {100, -200, 300});
  const Shape result(DataType::UInt8Asymmetric, {1, 4, 4, 3}, 1 / 16.0f, 128);
  x = Add<Conv2DLayer>(result, {x, filter, bias}, NNSize{1, 1}, NNPadding(), NNSize{1, 1});
  AddOutput(Add<AvgPool2DLayer>({result.type, {1, 2, 2, 3}, result.quant}, {x}, NNSize{2, 2},
                                NNSize{2, 2}, NNPadding()));
  ExpectSameNumbers(/*tolerance=*/1.01f / 16);  // a bit more than one step
}

// With the option --int8-to-uint8, the compiler changes the type of all tensors. One branch of the
// If layer returns a constant, which must change its type, too. The other branch returns its input.
TEST_F(NEONTest, BranchesReturnTheTypeOfTheirNetwork) {
  const Shape flag(DataType::Boolean, {1}), data(DataType::Int8Asymmetric, {1, 4}, 0.5f, 3);
  Tensor* condition = AddInput(flag);
  Tensor* x = AddInput(data);
  Constant* constant = context.CreateConstant<int8_t>(data, {1, -2, 3, -4});
  auto* choice = builder.Create<IfLayer>(data, {condition, x});
  const auto addBranch = [&](bool isConstant) {
    Graph* branch = context.GetModule().AddGraph();
    const IOLink first(/*position=*/0, /*linkId=*/0, /*frontend=*/true);
    Tensor* input = branch->AddInput(data, first);
    if (isConstant) input = constant;
    branch->AddOutput(GraphBuilder(*branch).Create<IdentityLayer>(data, input)->GetOutput(), first);
    return branch;
  };
  choice->subgraphs.first.Set(addBranch(/*isConstant=*/true));
  choice->subgraphs.second.Set(addBranch(/*isConstant=*/false));
  AddOutput(choice->GetOutput());

  ASSERT_EQ(Compile({"--int8-to-uint8"}), compiler::CompileStatus::kSuccess);
  ASSERT_TRUE(runtime->Prepare());
  for (const uint8_t choosesConstant : {1, 0}) {
    const std::vector<int8_t> values = {5, 6, -7, 8};
    std::vector<int8_t> result(4);
    ASSERT_TRUE(runtime->SetInferenceInput(0, &choosesConstant, 1));
    ASSERT_TRUE(runtime->SetInferenceInput(1, values.data(), 4));
    ASSERT_TRUE(runtime->SetInferenceOutput(0, result.data(), 4));
    ASSERT_TRUE(runtime->Inference());
    EXPECT_EQ(result, choosesConstant ? std::vector<int8_t>({1, -2, 3, -4}) : values);
  }
}

// A new runtime restores the stored network. Its outputs must be exactly those from before.
TEST_F(NEONTest, StoredNetworksGiveTheSameNumbers) {
  BuildClassifier();
  const test::NetworkExample example(graph);
  ASSERT_EQ(Compile(), compiler::CompileStatus::kSuccess);
  ASSERT_TRUE(runtime->Prepare());
  const auto expected = Infer(example);
  std::vector<uint8_t> stored;
  ASSERT_TRUE(runtime->WriteCompiledNetwork(stored));
  runtime = Runtime::CreateDefault();
  ASSERT_TRUE(runtime->RestoreCompiledNetwork(stored));
  EXPECT_EQ(Infer(example), expected);
}

// The driver writes the times of operations into memory that only exists during an inference. So it
// must forget the address afterwards, even if the inference fails. `lengths` has the number of
// times for which it got memory, or 0 for each time that it was told to forget it.
TEST_F(NEONTest, OperationsAreTimedDuringOneInference) {
  static std::vector<uint32_t> lengths;
  static bool fails;  // whether the driver can't run the network
  lengths.clear();
  fails = false;

  // Replace two functions of the driver library by others, which call the original ones.
  static NeonDriverLibrary library = *GetNeonDriverLibrary();
  library.SetProfiler = [](NeonDriver* driver, uint32_t model, double* times, uint32_t count) {
    lengths.push_back(times ? count : 0);
    return GetNeonDriverLibrary()->SetProfiler(driver, model, times, count);
  };
  library.ExecuteUidPrepareModel = [](NeonDriver* driver, uint32_t model) {
    return fails ? 0 : GetNeonDriverLibrary()->ExecuteUidPrepareModel(driver, model);
  };
  RegisterDeviceFactory(TargetId::NEON, [](Runtime& owner) {
    return std::make_unique<platforms::neon::NEONDevice>(&owner.GetSettings(), library);
  });

  // Without the environment variable, no operation is timed.
  BuildClassifier();
  const test::NetworkExample example(graph);
  ASSERT_EQ(Compile(), compiler::CompileStatus::kSuccess);
  ASSERT_TRUE(runtime->Prepare());
  Infer(example);
  EXPECT_THAT(lengths, testing::IsEmpty());

  // The classifier has five operations.
  setenv("VYKNN_PER_OP_PROFILE", "1", /*overwrite=*/1);
  Infer(example);
  EXPECT_THAT(lengths, testing::ElementsAre(5, 0));

  fails = true;
  std::vector<float> image(64), classes(10);
  EXPECT_TRUE(runtime->SetInferenceInput(0, image.data(), 4 * image.size()));
  EXPECT_TRUE(runtime->SetInferenceOutput(0, classes.data(), 4 * classes.size()));
  EXPECT_FALSE(runtime->Inference());
  EXPECT_THAT(lengths, testing::ElementsAre(5, 0, 5, 0));

  // Restore the usual device for the tests that follow.
  unsetenv("VYKNN_PER_OP_PROFILE");
  runtime.reset();
  Register();
}

// Changes single numbers in the compiled commands to values that only a damaged file could have.
TEST_F(NEONTest, DamagedCommandsAreRefused) {
  BuildClassifier();
  ASSERT_EQ(Compile(), compiler::CompileStatus::kSuccess);
  ASSERT_TRUE(runtime->Prepare());
  dla::CompiledResult& result = *runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults[0];
  Device& device = runtime->GetDevice(TargetId::NEON);
  uint8_t* code = device.GetMemoryManager().GetHostPtr(result.GetCodeBuffer(0).handle);
  ASSERT_TRUE(device.PreprocessCompiledResult(result));
  // Otherwise, the right addresses would be written into the commands again.
  result.mCodeInfoTable[0].mBindings.mNumPending = 0;

  // The commands begin with a CommandHeader of 24 bytes and the OperationHeader of the convolution,
  // which has 144. Then come the convolution's operands, each a NeonTensor of 72 bytes. There, the
  // id is at offset 0, the address at 8, and the extents from 48 on, 4 bytes each.
  constexpr size_t kInput = 24 + 144, kFilter = kInput + 72;
  const struct {
    const char* what;
    size_t offset;
    uint64_t value;  // replaces 8 bytes, which can be two neighbouring numbers
  } cases[] = {
      {"the address of a constant", kFilter + 8, 0x1000},
      {"the extents of a constant", kFilter + 48, 0x7FFFFFFF7FFFFFFF},
      {"the extents of an input", kInput + 48, 0x0000FFFF00000001},
      {"the id of an input", kInput, 1},
      {"the number of operations", 8, 0xFFFFFFFF},
      {"the number of operands", kInput - 8, 0x1FFFFFFFF},
  };
  for (const auto& [what, offset, value] : cases) {
    uint64_t before;
    std::memcpy(&before, code + offset, sizeof(before));
    std::memcpy(code + offset, &value, sizeof(value));
    host::TakeLogRecords();
    EXPECT_FALSE(device.PreprocessCompiledResult(result)) << what;
    EXPECT_THAT(host::TakeLogTexts(),
                testing::Contains(testing::HasSubstr("NEON decode command buffer fail")));
    std::memcpy(code + offset, &before, sizeof(before));
  }
  EXPECT_TRUE(device.PreprocessCompiledResult(result));  // all numbers are right again
}

// Runs one layer of each kind. Its parameters all have different values where possible. So the
// results are wrong if two of them change places on their way to the driver.
//
// The parameters of a convolution are its stride, padding and dilation. Those of a pool are its
// window, stride and padding. NNSize has the width first, then the height.
TEST_F(NEONTest, EveryLayerUsesItsParameters) {
  const auto type = [](const Dimensions& dims) { return Shape(DataType::Float32, dims); };
  Tensor* x = AddInput({1, 6, 8, 4});
  Tensor* y = AddInput({1, 6, 8, 4});
  Tensor* row = AddInput({2, 3});
  const NNPadding padding{.top = 1, .right = 2, .bottom = 0, .left = 1};
  const NNSize one{1, 1};
  const Shape flags(DataType::Boolean, x->shape);
  Tensor* isLess = Add<LessLayer>(flags, {x, y});
  Tensor* isPositive =
      Add<GreaterLayer>(flags, {x, context.CreateFilledConstant({DataType::Float32, {1}}, 0)});
  const std::vector<Tensor*> results = {
      Add<LogicalAndLayer>({isLess, isPositive}),
      Add<LogicalOrLayer>({isLess, isPositive}),
      Add<Conv2DLayer>(type({1, 5, 5, 3}), {x, MakeFloats({3, 3, 2, 4}), MakeFloats({3})},
                       NNSize{2, 1}, padding, one),
      Add<Conv2DLayer>(type({1, 3, 9, 3}), {x, MakeFloats({3, 3, 2, 4}), MakeFloats({3})}, one,
                       padding, NNSize{2, 2}),
      Add<DepthwiseConv2DLayer>(type({1, 5, 10, 8}), {x, MakeFloats({1, 3, 2, 8}), MakeFloats({8})},
                                one, padding, one),
      Add<GroupConv2DLayer>(type({1, 5, 10, 6}), {x, MakeFloats({6, 3, 2, 2}), MakeFloats({6})},
                            one, padding, one),
      Add<TransposeConv2DLayer>(type({1, 12, 13, 2}),
                                {x, MakeFloats({2, 3, 2, 4}), MakeFloats({2})}, NNSize{2, 2},
                                padding, one),
      Add<AvgPool2DLayer>(type({1, 5, 5, 4}), {x}, NNSize{2, 3}, NNSize{2, 1}, padding),
      // With the stride 0, one window covers the whole image.
      Add<L2Pool2DLayer>(type({1, 1, 1, 4}), {x}, NNSize{1, 1}, NNSize{0, 0}, NNPadding()),
      Add<ElementWiseSubLayer>({x, y}),
      Add<ElementWiseMaxLayer>({x, MakeFloats({4})}),
      Add<PReluLayer>({x, MakeFloats({4})}),
      Add<EluLayer>({x}, /*alpha=*/0.5f),
      Add<HardSwishLayer>({x}),
      Add<SoftMaxLayer>({row}, /*beta=*/2.0f, /*axis=*/1u),
      Add<L2NormLayer>({x, MakeInts({-1})}),
      Add<InstanceNormLayer>({x, MakeFloats({}), MakeFloats({})}, /*epsilon=*/0.5f),
      Add<MeanLayer>(type({1, 8}), {x, MakeInts({1, -1})}, /*keepDims=*/false),
      Add<ConcatLayer>(type({1, 6, 16, 4}), {x, y}, /*axis=*/2u),
      Add<TransposeLayer>(type({1, 4, 6, 8}), {x, MakeInts({0, 3, 1, 2})}),
      Add<ReshapeLayer>(type({8, 24}), {x}),
      Add<StridedSliceLayer>(type({1, 2, 3, 4}),
                             {x, MakeInts({0, 1, 2, 0}), MakeInts({1, 3, 2, 1})}),
      Add<PadLayer>(type({3, 6}), {row, MakePairs({1, 0, 2, 1})}),
      Add<DepthToSpaceLayer>(type({1, 12, 16, 1}), {x}, /*blockSize=*/2),
      Add<SpaceToDepthLayer>(type({1, 3, 4, 16}), {x}, /*blockSize=*/2),
      Add<SpaceToBatchLayer>(type({6, 3, 3, 4}), {x, MakeInts({2, 3}), MakePairs({0, 0, 1, 0})}),
      Add<ResizeLayer>(type({1, 3, 11, 4}), {x}, ResizeMode::kBilinear,
                       /*alignCorners=*/false, /*halfPixelCenters=*/false),
      Add<ResizeLayer>(type({1, 9, 3, 4}), {x}, ResizeMode::kNearest,
                       /*alignCorners=*/false, /*halfPixelCenters=*/false),
  };
  // No layer is supported if the driver library supports none.
  NeonDriverLibrary library = *GetNeonDriverLibrary();
  library.IsSupport = [](auto...) { return 0; };
  const CompilerOptions options = MakeOptions();
  NEONSupportChecker checker(options, graph, library);
  checker.VisitGraph();
  EXPECT_THAT(checker.GetVerdicts(), testing::Each(false));

  // The usual driver library must compute all of them. The last layer computes y - x, though its
  // inputs are x and y: its operands have changed places.
  for (Tensor* result : results) AddOutput(result);
  auto* swapped = builder.Create<ElementWiseSubLayer>(x->shape, {x, y});
  std::swap(swapped->firstOperand, swapped->secondOperand);
  AddOutput(swapped->GetOutput());
  ExpectSameNumbers(/*tolerance=*/1e-4f);
}

// Runs an LSTM cell for one step. Its input, output and cell state are single numbers. The last two
// are also inputs, with their values from the step before.
TEST_F(NEONTest, RecurrentCellsComputeAStep) {
  const Shape one(DataType::Float32, {1, 1});
  std::vector<Tensor*> operands(LSTMLayer::kNumInputs, context.CreateInvalidTensor());
  // Inputs 1 to 4 are the weights of the input for the four gates, and 5 to 8 those of the output
  // from the step before. 12 to 15 are the biases. 20 and 21 are limits for the cell state and for
  // a projection, which this cell doesn't have. 0 stands for no limit.
  for (uint32_t i = 1; i <= 8; ++i) operands[i] = context.CreateConstant<float>(one, {0.3f * i});
  for (uint32_t i = 12; i <= 15; ++i) {
    operands[i] = context.CreateConstant<float>({one.type, {1}}, {-0.2f * i});
  }
  for (uint32_t i : {20, 21}) operands[i] = context.CreateFilledConstant({one.type, {}}, 0);
  // 0 is the input, 18 the output from the step before, and 19 the cell state.
  for (uint32_t i : {0, 18, 19}) operands[i] = AddInput(one);
  const auto* lstm = builder.Create<LSTMLayer>({{one.type, {1, 4}}, one, one, one}, operands,
                                               ActivationMode::kTanh);
  for (uint32_t i : {2, 3}) AddOutput(lstm->GetOutput(i));  // the new cell state and the output

  ASSERT_EQ(Compile(), compiler::CompileStatus::kSuccess);
  ASSERT_TRUE(runtime->Prepare());
  const float x = 2, output = -0.5f, cell = 0.7f;
  float newCell, newOutput;
  uint32_t port = 0;
  for (const float* input : {&x, &output, &cell}) {
    ASSERT_TRUE(runtime->SetInferenceInput(port++, input, sizeof(float)));
  }
  ASSERT_TRUE(runtime->SetInferenceOutput(0, &newCell, sizeof(float)));
  ASSERT_TRUE(runtime->SetInferenceOutput(1, &newOutput, sizeof(float)));
  ASSERT_TRUE(runtime->Inference());

  // Compute the same with the usual formulas. The gates are numbered from 1: input, forget, cell
  // and output.
  const auto sum = [&](int gate) {
    return 0.3f * gate * x + 0.3f * (gate + 4) * output - 0.2f * (gate + 11);
  };
  const auto getOpening = [&](int gate) { return 1 / (1 + std::exp(-sum(gate))); };
  const float expected = getOpening(2) * cell + getOpening(1) * std::tanh(sum(3));
  EXPECT_FLOAT_EQ(newCell, expected);
  EXPECT_FLOAT_EQ(newOutput, getOpening(4) * std::tanh(expected));
}

}  // namespace
}  // namespace quiren::neon
