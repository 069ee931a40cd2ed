#include <dlfcn.h>
#include <sys/resource.h>

#include <filesystem>
#include <random>
#include <utility>

#include "common/Profiler.h"
#include "compiler/TargetRegistry.h"
#include "host/platform/LogRecords.h"
#include "proprietary/backends/gpu/ArmnnLibManager.h"
#include "proprietary/backends/gpu/GPUTarget.h"
#include "proprietary/backends/gpu/NetworkConversion.h"
#include "proprietary/backends/gpu/VexlLibManager.h"
#include "proprietary/platforms/devices/gpu/Register.h"
#include "qir/serialization/CompiledNetworkLoader.h"
#include "tests/support/AcceleratorTest.h"

namespace quiren::gpu {
namespace {

using namespace qir;
using compiler::TargetId;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

constexpr char kDevices[] = R"({"devices": {"GPU": {}}})";

// Graphs on a machine whose only accelerator is a GPU.
class GPUTargetTest : public test::AcceleratorTest {
 protected:
  GPUTargetTest() : AcceleratorTest(TargetId::GPU) {}
  static void SetUpTestSuite() { RegisterOn(kDevices, Register); }

  // Adds a small network that classifies an image. The arguments of AddConvolution are the input,
  // the extents of the filter and of the result, the stride, the padding and the dilation.
  void AddClassifier() {
    Tensor* x = AddInput({1, 9, 8, 3});
    x = AddConvolution<Conv2DLayer>(x, {6, 3, 2, 3}, {1, 5, 8, 6}, NNSize{1, 2},
                                    NNPadding{1, 1, 1, 0}, NNSize{1, 1});
    x = Add<ReLU6Layer>({x});
    x = AddConvolution<DepthwiseConv2DLayer>(x, {1, 3, 3, 12}, {1, 5, 4, 12}, NNSize{2, 1},
                                             NNPadding{2, 1, 2, 1}, NNSize{1, 2});
    x = Add<MaxPool2DLayer>({DataType::Float32, {1, 3, 2, 12}}, {x}, /*window=*/NNSize{2, 3},
                            /*stride=*/NNSize{2, 2}, NNPadding{1, 0, 1, 0});
    x = AddConvolution<FullyConnectedLayer>(x, {10, 72}, {1, 10});
    AddOutput(Add<SoftMaxLayer>({x}, /*beta=*/1.0f, /*axis=*/1u));
  }

  // Adds layers of many kinds that the GPU supports.
  void AddManyKindsOfLayers() {
    Tensor* x = AddInput({4, 4, 6, 8});
    AddCommonLayers(x);
    Tensor* positive = Add<SigmoidLayer>({x});  // square roots need positive numbers
    AddOutput(Add<SqrtLayer>({positive}));
    AddOutput(Add<RSqrtLayer>({positive}));
    AddOutput(Add<EluLayer>({x}, /*alpha=*/0.5f));
    AddOutput(Add<HardSwishLayer>({x}));
    AddOutput(Add<AbsLayer>({x}));
    AddOutput(Add<NegLayer>({x}));
    AddOutput(AddConvolution<GroupConv2DLayer>(x, {6, 3, 3, 4}, {4, 2, 4, 6}, NNSize{1, 1},
                                               NNPadding{}, NNSize{1, 1}));
    AddOutput(AddConvolution<TransposeConv2DLayer>(x, {3, 2, 2, 8}, {4, 8, 12, 3}, NNSize{2, 2},
                                                   NNPadding{}, NNSize{1, 1}));
    const Shape half(DataType::Float32, {4, 4, 3, 8});
    const auto* split =
        builder.Create<SplitLayer>({half, half}, {x}, /*axis=*/2u, /*equalSize=*/true);
    for (OpResult& part : split->GetOutputs()) AddOutput(&part);
  }

  Constant* MakeConstant(std::vector<float> values) {
    const Dimensions dims{static_cast<uint32_t>(values.size())};
    return context.CreateConstant<float>({DataType::Float32, dims}, values);
  }

  // Returns how many programs this process has loaded. Each one has the GPU commands of a compiled
  // result.
  static uint32_t CountLoadedPrograms() {
    const VexlLibManager& library = *VexlLibManager::GetInstance();
    uint32_t count = ~0u;
    library.Vexl_GetTreeNodeCount(library.GetHandle(), &count);
    return count;
  }
};

// ExpectSameNumbers() compiles the network for the GPU, runs it there, and compares the outputs
// with those of the plain kernels, which are simple reference code for the CPU. It does the same
// with the stored network.
TEST_F(GPUTargetTest, RunsAConvolutionalNetwork) {
  AddClassifier();
  ExpectSameNumbers();
}

// The first option allows the GPU to use half precision. With the second one, a tuner looks for the
// GPU's fastest settings first.
TEST_F(GPUTargetTest, RunsAConvolutionalNetworkInHalfPrecision) {
  AddClassifier();
  ExpectSameNumbers(/*tolerance=*/5e-3f, {"--relax-fp32", "--cltuning-mode=1"});
}

TEST_F(GPUTargetTest, RunsManyKindsOfLayers) {
  AddManyKindsOfLayers();
  // Also add a layer that puts a border of fives around its input, and a normalisation, for single
  // and for half precision.
  for (const DataType type : {DataType::Float32, DataType::Float16}) {
    Tensor* row = AddInput({type, {3, 2}});
    Constant* value = context.CreateFilledConstant({type, {}}, 5);
    AddOutput(Add<PadLayer>({type, {4, 4}}, {row, MakePairs({1, 0, 0, 2}), value}));
    Tensor* image = AddInput({type, {1, 2, 2, 3}});
    AddOutput(Add<InstanceNormLayer>({image, /*gamma=*/value, /*beta=*/value}, /*epsilon=*/0.5f));
  }
  ExpectSameNumbers(/*tolerance=*/1e-4f);
}

TEST_F(GPUTargetTest, RunsNormalisationArgMaxAndLstm) {
  Tensor* x = AddInput({1, 1, 2, 1});
  Tensor* cell = AddInput({1, 1});
  Constant *gamma = MakeConstant({2}), *beta = MakeConstant({1});
  AddOutput(Add<InstanceNormLayer>({x, gamma, beta}, /*epsilon=*/0.0f));
  AddOutput(Add<ArgMaxLayer>(Shape(DataType::Int32, {1, 1, 1}), {x}, /*axis=*/2u));

  // Add an LSTM cell with a single number as its state. All weights and biases are 0, so the gates
  // let half of the old state through, and nothing of the input.
  std::vector<Tensor*> operands(LSTMLayer::kNumInputs, context.CreateInvalidTensor());
  Tensor* matrix = context.CreateFilledConstant({DataType::Float32, {1, 1}}, 0);
  Tensor* bias = MakeConstant({0});
  for (uint32_t i : {2, 3, 4, 6, 7, 8}) operands[i] = matrix;  // weights
  for (uint32_t i : {13, 14, 15}) operands[i] = bias;
  for (uint32_t i : {20, 21}) {  // limits, where 0 means none
    operands[i] = context.CreateFilledConstant({DataType::Float32, {}}, 0);
  }
  operands[0] = operands[18] = operands[19] = cell;  // the input, the output state, the cell state
  const Shape one(DataType::Float32, {1, 1});
  const auto* lstm = builder.Create<LSTMLayer>({{DataType::Float32, {1, 3}}, one, one, one},
                                               operands, ActivationMode::kTanh);
  for (uint32_t i : {2, 3}) AddOutput(lstm->GetOutput(i));  // the new cell state, and the output

  // Run the network on the GPU.
  ASSERT_EQ(Compile(), compiler::CompileStatus::kSuccess);
  ASSERT_TRUE(runtime->Prepare());
  float values[] = {1, 3}, state = 2, normalised[2], newState, output;
  int32_t largest;
  runtime->SetInferenceInput(0, values, sizeof(values));
  runtime->SetInferenceInput(1, &state, sizeof(state));
  runtime->SetInferenceOutput(0, normalised, sizeof(normalised));
  runtime->SetInferenceOutput(1, &largest, sizeof(largest));
  runtime->SetInferenceOutput(2, &newState, sizeof(newState));
  runtime->SetInferenceOutput(3, &output, sizeof(output));
  ASSERT_TRUE(runtime->Inference());

  // The normalisation first turns 1 and 3 into -1 and 1, which it multiplies by 2 and adds 1 to.
  EXPECT_THAT(normalised, ElementsAre(-1, 3));
  EXPECT_EQ(largest, 1);         // the position of the 3
  EXPECT_FLOAT_EQ(newState, 1);  // half of the old state
  EXPECT_FLOAT_EQ(output, std::tanh(1.0f) / 2);
}

// The profiler reports how long the GPU took for each operation of the caller's model. The graph
// has outputs in the middle, which must not shift the names of the layers behind them.
TEST_F(GPUTargetTest, ReportsATimeForEachOperationOfTheModel) {
  // Add layers that come from the operations 7, 8 and 9 of a model.
  Tensor* x = AddInput({1, 4});
  for (uint32_t i : {7, 8, 9}) {
    builder.origin = context.CreateOrigin(i, "activation");
    x = Add<TanhLayer>({x});
    AddOutput(x);
  }
  const test::NetworkExample example(graph);
  ASSERT_EQ(Compile({"--gen-debug-info"}), compiler::CompileStatus::kSuccess);

  // Run the network twice with the profile switched on. The GPU measures both times, but the
  // profiler only notices the setting before the second run.
  setenv("VYKNN_PER_OP_PROFILE", "1", /*overwrite=*/1);
  ASSERT_TRUE(runtime->Prepare());
  Infer(example);
  util::Profiler::ReadSettings();
  Infer(example);

  // The profiler writes its report to the log when the runtime is destroyed.
  host::TakeLogTexts();
  runtime.reset();
  unsetenv("VYKNN_PER_OP_PROFILE");
  util::Profiler::ReadSettings();

  // The report must name each operation of the model with its number.
  std::vector<std::string> locations;
  for (const std::string& text : host::TakeLogTexts()) {
    const size_t begin = text.find("subgraph#");
    if (begin != text.npos) locations.push_back(text.substr(begin));
  }
  EXPECT_THAT(locations, testing::UnorderedElementsAre("subgraph#0 location#7: activation",
                                                       "subgraph#0 location#8: activation",
                                                       "subgraph#0 location#9: activation"));
}

// To prepare a compiled result, the device loads its GPU commands as a program. A result that is
// prepared again keeps this program, and no second one stays in memory.
TEST_F(GPUTargetTest, KeepsOneProgramIfAResultIsPreparedTwice) {
  AddClassifier();
  const test::NetworkExample example(graph);
  const uint32_t before = CountLoadedPrograms();
  ASSERT_EQ(Compile(), compiler::CompileStatus::kSuccess);
  ASSERT_TRUE(runtime->Prepare());

  // Prepare the same result again. It still runs, and has one program.
  host::TakeLogTexts();
  ASSERT_TRUE(runtime->GetDevice(TargetId::GPU)
                  .PreprocessCompiledResult(
                      *runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults[0]));
  EXPECT_EQ(CountLoadedPrograms(), before + 1);
  EXPECT_THAT(Infer(example)[0], testing::Pointwise(testing::FloatNear(1e-5f), example.outputs[0]));

  // The program is unloaded with the runtime, without a warning.
  runtime.reset();
  EXPECT_EQ(CountLoadedPrograms(), before);
  EXPECT_THAT(host::TakeLogTexts(), Not(Contains(HasSubstr("WARNING"))));
}

// The commands of two compiled results have the same id. That can only happen in a network from a
// file. Each result must still run its own commands.
TEST_F(GPUTargetTest, ResultsWithTheSameIdKeepTheirOwnCommands) {
  // Compile a ReLU, and a tanh as a network of its own.
  AddOutput(Add<ReLULayer>({AddInput({1, 4})}));
  const test::NetworkExample example(graph);
  ASSERT_EQ(Compile(), compiler::CompileStatus::kSuccess);
  Context otherContext;
  Graph& other = *otherContext.GetModule().AddGraph();
  const IOLink first(/*position=*/0, /*linkId=*/0, /*frontend=*/true);
  Tensor* x = other.AddInput({DataType::Float32, {1, 4}}, first);
  other.AddOutput(GraphBuilder(other).Create<TanhLayer>(x->shape, {x})->GetOutput(), first);
  std::vector<uint8_t> stored;
  compiler::Compile(otherContext.GetModule(), MakeOptions()).runtime->WriteCompiledNetwork(stored);

  // Add the tanh to the first network, and give the commands of the ReLU the id of those of the
  // tanh.
  auto& graphs = runtime->GetCompiledNetwork()->mGraphs;
  graphs.push_back(std::move(CompiledNetworkLoader::Load(stored)->mGraphs[0]));
  dla::CompiledResult& result = *graphs[0]->mCompiledResults[0];
  uint64_t& id = result.mCodeInfoTable[0].mCodeObjId;
  id = result.mMemoryMap.GetObject(id).objId = graphs[1]->mCompiledResults[0]->GetCodeObjectId(0);

  // Both have a program, and the first graph still computes the ReLU.
  const uint32_t before = CountLoadedPrograms();
  ASSERT_TRUE(runtime->Prepare());
  EXPECT_EQ(CountLoadedPrograms(), before + 2);
  EXPECT_THAT(Infer(example)[0], testing::Pointwise(testing::FloatNear(1e-5f), example.outputs[0]));
}

// The comment above each layer tells why it is refused, or that it is supported. ArmNN is the
// library that runs layers on the GPU.
TEST_F(GPUTargetTest, TellsWhyALayerIsRefused) {
  const Shape floats(DataType::Float32, {1, 2, 2, 4});
  Tensor* x = AddInput(floats);
  Tensor* bytes =
      AddInput({DataType::UInt8Asymmetric, {1, 2, 2, 4}, /*scale=*/0.5f, /*zeroPoint=*/3});
  Tensor* plainBytes = AddInput({DataType::Int8, {1, 2, 2, 4}});  // not quantised
  Constant* paddings = context.CreateFilledConstant({DataType::Int32, {4, 2}}, 0);

  // Results can't be 8-bit integers.
  Add<ReshapeLayer>({bytes});
  // Supported: only the operand is 8-bit.
  Add<DequantizeLayer>(floats, {bytes});
  // An operand with a scale for each channel. Only ArmNN itself refuses this layer.
  const float scales[] = {1, 2};
  const int32_t zeroPoints[] = {0, 0};
  Add<DequantizeLayer>(Shape(DataType::Float32, {2}),
                       {AddInput({DataType::Int8Symmetric, {2}, QuantInfo(scales, zeroPoints)})});
  // This layer breaks two rules: it has a dynamic extent, and more than five dimensions.
  Add<ReLULayer>(Shape(DataType::Float32, {kDynamic}), {AddInput({1, 1, 1, 1, 1, 1})});
  // ArmNN has no 8-bit integers that aren't quantised. The message depends on the kind of layer.
  Add<ElementWiseAddLayer>(floats, {x, plainBytes});
  Add<ElementWiseMulLayer>(floats, {x, plainBytes});
  // 32-bit integers can't have a scale other than 1.
  Tensor* scaled = AddInput({Symmetric(DataType::Int32), {4}, /*scale=*/0.5f});
  Add<PReluLayer>(Shape(DataType::Int32, {4}),
                  {scaled, context.CreateFilledConstant({DataType::Int32, {4}}, 3)});
  // Supported: here, the scale is 1.
  Tensor* plain = AddInput({Symmetric(DataType::Int32), {4}});
  Add<ElementWiseMaxLayer>(Shape(DataType::Int32, {4}), {plain, plain});
  // A transposed convolution can't have a dilation, the last argument. The plain one behind it can.
  Add<TransposeConv2DLayer>(floats, {x, MakeFloats({4, 1, 1, 4}), MakeFloats({4})}, NNSize{1, 1},
                            NNPadding{}, NNSize{1, 2});
  Add<Conv2DLayer>(floats, {x, MakeFloats({4, 1, 1, 4}), MakeFloats({4})}, NNSize{1, 1},
                   NNPadding{}, NNSize{1, 2});
  // Neither aligned corners nor half-pixel centres are supported.
  Add<ResizeLayer>({x}, ResizeMode::kNearest, /*alignCorners=*/false, /*halfPixelCenters=*/true);
  // Supported: the last operand, the value of the border, can be Int32. It can't be Int16.
  Add<PadLayer>({x, paddings, context.CreateFilledConstant({DataType::Int32, {}}, 3)});
  Add<PadLayer>({x, paddings, context.CreateFilledConstant({DataType::Int16, {}}, 3)});
  // ArmNN takes this value as a float. A conversion to float and back would change 2^24 + 1.
  Add<PadLayer>({x, paddings, context.CreateFilledConstant({DataType::Int32, {}}, (1 << 24) + 1)});
  // Supported: INT32_MAX becomes 2^31 as a float, which is limited to INT32_MAX on the way back.
  Add<PadLayer>({x, paddings, context.CreateFilledConstant({DataType::Int32, {}}, INT32_MAX)});
  // All channels must have the same gamma and beta.
  Add<InstanceNormLayer>({x, /*gamma=*/MakeFloats({4}), /*beta=*/MakeFloats({4})},
                         /*epsilon=*/0.0f);
  // The backend doesn't support this kind of layer.
  Add<ClipLayer>({x}, /*ceiling=*/1.0f, /*floor=*/0.0f);

  // There is a text for each layer, in the order above.
  const CompilerOptions options = MakeOptions();
  const std::string supported;  // an empty text
  EXPECT_THAT(
      GPUTarget(options).GetUnsupportedReasons(graph),
      ElementsAre(" ├ GPU: unsupport data type: UInt8\n", supported,
                  " ├ GPU: Unsupported operation in ArmNN\n",
                  " ├ GPU: Dynamic shape not supported.\n ├ GPU: Rank > 5 is not supported.\n",
                  " ├ GPU: Invalid datatype\n", " ├ GPU: Invalid datatype for ArmNN\n",
                  " ├ GPU: Operation doesn't support INT32 with a scale\n", supported,
                  " ├ GPU: Dilation is unsupported.\n", supported,
                  " ├ GPU: ArmNN doesn't support align corners and half pixel centers\n", supported,
                  " ├ GPU: Operation has invalid inputs: type mismatch\n",
                  " ├ GPU: Operation has invalid inputs: type mismatch\n", supported,
                  " ├ GPU: Unsupported operation in ArmNN\n", " ├ GPU: unsupported operation\n"));
}

// The option is for developers who want to look at the GPU's commands.
TEST_F(GPUTargetTest, WritesItsCommandsToAFolderIfAsked) {
  AddClassifier();
  const std::string folder = testing::TempDir() + "gpu-commands-" + std::to_string(getpid());
  std::filesystem::create_directory(folder);
  ASSERT_EQ(Compile({"--vexl-dir=" + folder}), compiler::CompileStatus::kSuccess);

  // The file has the same commands as the compiled result.
  std::ifstream file(folder + "/vexl.bin", std::ios::binary);
  const std::vector<uint8_t> stream(std::istreambuf_iterator<char>(file), {});
  EXPECT_GT(stream.size(), 0);
  const dla::BufferRecord& buffer = GetResult().GetCodeBuffer(0);
  const uint8_t* code =
      runtime->GetDevice(TargetId::GPU).GetMemoryManager().GetHostPtr(buffer.handle);
  EXPECT_NE(std::search(code, code + buffer.targetSize, stream.begin(), stream.end()),
            code + buffer.targetSize);
  std::filesystem::remove_all(folder);
}

// The planner never gives the GPU a quantised LSTM, since its results are quantised. So this
// directly asks the wrapper, the library that runs layers on the GPU.
TEST_F(GPUTargetTest, DescribesAQuantisedLstmToTheWrapper) {
  // The operands are the input, eight weights, four biases, the old cell state and the old output.
  const Shape data(DataType::UInt8Asymmetric, {4, 4}, /*scale=*/1 / 128.0f, /*zeroPoint=*/128);
  const Shape cell(DataType::Int16Symmetric, {4, 4}, /*scale=*/1 / 2048.0f);
  const Shape bias(Symmetric(DataType::Int32), {4}, /*scale=*/1 / 16384.0f);
  std::vector<Tensor*> operands(9, context.CreateFilledConstant(data, 3));
  operands.resize(13, context.CreateFilledConstant(bias, 0));
  operands.insert(operands.end(), {AddInput(cell), AddInput(data)});
  EXPECT_TRUE(VerifyArmnnLayer(*builder.Create<QLSTMLayer>({cell, data}, operands)));

  // The last two operands have different types. The wrapper refuses the layer if they are
  // exchanged.
  std::swap(operands[13], operands[14]);
  EXPECT_FALSE(VerifyArmnnLayer(*builder.Create<QLSTMLayer>({cell, data}, operands)));
}

// The wrapper, the library that runs layers on the GPU, has its own form for tensors and slices.
TEST_F(GPUTargetTest, DescribesTensorsAndSlicesToTheWrapper) {
  const auto describe = [&](const Shape& shape) {
    return ToArmnnTensorInfo(context.CreateTensor(shape));
  };
  // A scalar has one dimension of extent 1.
  const ArmnnTensorInfo scalar = describe({DataType::Float32, {}});
  EXPECT_EQ(scalar.rank, 1u);
  EXPECT_THAT(scalar.dims, ElementsAre(1, 0, 0, 0, 0));

  // Each of the three channels has a scale of its own. Their zero points must be equal.
  const float scales[] = {1, 2, 3};
  const int32_t equal[] = {0, 0, 0}, different[] = {0, 1, 0};
  const Shape weights(DataType::Int8Symmetric, {3, 1, 1, 2}, QuantInfo(scales, equal));
  const ArmnnTensorInfo info = describe(weights);
  EXPECT_EQ(info.dataType, ArmnnDataType::kQSymmS8);
  EXPECT_EQ(info.scaleCount, 3.0f);
  EXPECT_EQ(info.scaleDimension, 0);

  // The wrapper can't take different zero points, nor the types of the other tensors.
  const Shape shifted(DataType::Int8Symmetric, {3, 1, 1, 2}, QuantInfo(scales, different));
  for (const Shape& shape : {shifted, Shape(DataType::UInt8Symmetric, {1}),
                             Shape(DataType::Int8, {1}), Shape(DataType::Int16Asymmetric, {1})}) {
    EXPECT_EQ(describe(shape).dataType, ArmnnDataType::kNone) << shape.type;
  }

  // A slice of 2 x 2 elements ends at begin + extent * stride: 0 + 2 * 1 = 2 in the first
  // dimension. In the second one, that is -3 + 2 * 1 = -1. The extent is subtracted from a negative
  // end.
  EXPECT_THAT(GetSliceEnd(Shape(DataType::Float32, {2, 2}), /*begin=*/{0, -3}, /*stride=*/{1, 1}),
              ElementsAre(2, -3));
}

// Changes a random byte of the commands, stores the network and loads it again, 300 times. Either
// the network is refused, or its inference ends somehow: it may fail or give wrong numbers, but
// mustn't crash.
TEST_F(GPUTargetTest, DamagedCommandsAreRefusedOrRunToTheirEnd) {
  AddManyKindsOfLayers();
  const auto expected = test::GraphRunner::Run(graph);  // only tells how large the outputs are
  ASSERT_EQ(Compile(), compiler::CompileStatus::kSuccess);
  const dla::BufferRecord& buffer = GetResult().GetCodeBuffer(0);
  MemoryManager& manager = runtime->GetDevice(TargetId::GPU).GetMemoryManager();
  const std::span<uint8_t> code(manager.GetHostPtr(buffer.handle), buffer.targetSize);
  std::mt19937 random(1);
  int refused = 0, restored = 0;
  for (int i = 0; i < 300; ++i) {
    uint8_t& byte = code[random() % code.size()];
    const uint8_t original = std::exchange(byte, random());
    std::vector<uint8_t> stored;
    ASSERT_TRUE(runtime->WriteCompiledNetwork(stored));
    byte = original;

    const auto other = Runtime::CreateDefault();
    if (!other->RestoreCompiledNetwork(stored)) {
      ++refused;
      continue;
    }
    ++restored;
    std::vector<Values> inputs = test::GraphRunner::MakeInputs(graph), outputs = expected;
    for (size_t k = 0; k < inputs.size(); ++k) {
      other->SetInferenceInput(k, inputs[k].data(), inputs[k].size() * sizeof(float));
    }
    for (size_t k = 0; k < outputs.size(); ++k) {
      other->SetInferenceOutput(k, outputs[k].data(), outputs[k].size() * sizeof(float));
    }
    other->Inference();
  }
  // The test only tells something if both happen often.
  EXPECT_GT(refused, 20);
  EXPECT_GT(restored, 20);

  // A second list of addresses for the same code would never be used, so it is refused.
  auto& result = *runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults[0];
  result.mCodeInfoTable.push_back(result.mCodeInfoTable[0]);
  EXPECT_FALSE(runtime->GetDevice(TargetId::GPU).PreprocessCompiledResult(result));
}

// Each process opens the GPU's libraries only once. So tests without them run in a process of their
// own.
class GPULibrariesTest : public test::AcceleratorTest {
 protected:
  GPULibrariesTest() : AcceleratorTest(TargetId::GPU) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
  }
  void SetUp() override {
    if (std::getenv("QUIREN_EMULATOR")) GTEST_SKIP() << "GoogleTest can't start it again there";
  }

  // Registers the GPU while no library can be opened. Ends the process, with 0 if the compiler then
  // has no GPU, the runtime's device refuses networks, and the log warns only once that the
  // command-list library is missing.
  [[noreturn]] static void RunWithoutCommandLists() {
    RegisterOn(kDevices, [] {
      rlimit files;
      getrlimit(RLIMIT_NOFILE, &files);
      const rlimit none{0, files.rlim_max};
      setrlimit(RLIMIT_NOFILE, &none);  // Meanwhile nothing can be opened.
      Register();
      Register();  // doesn't try to open the libraries again, so there is no second warning
      setrlimit(RLIMIT_NOFILE, &files);
    });
    const auto texts = host::TakeLogTexts();
    const auto warnings = std::ranges::count(
        texts, "WARNING: dlopen failed: libvexl_ndk.vyk.vndk.so and libvexl_ndk.vyk.so not found");
    const auto runtime = Runtime::CreateDefault();
    const bool refuses =
        runtime->GetOrCreateDevice(TargetId::GPU)->CheckCompatibility({}).has_value();
    const bool isRegistered = TargetRegistry::Get().IsRegistered(TargetId::GPU);
    std::_Exit(warnings == 1 && !isRegistered && refuses ? 0 : 1);
  }

  // Opens a copy of the wrapper library, which runs layers on the GPU. In the copy, the function
  // for MeanLayers has another name. From then on, code that opens the wrapper gets this copy. Ends
  // the process, with 0 if the GPU supports a ReLULayer, but no MeanLayer.
  [[noreturn]] void RunWithoutMean() {
    Dl_info info;
    dladdr(reinterpret_cast<void*>(&Register), &info);
    const std::string original = std::filesystem::path(info.dli_fname).parent_path();
    std::ifstream file(original + "/libarmnn_ndk.vyk.so", std::ios::binary);
    std::string bytes(std::istreambuf_iterator<char>(file), {});
    const std::string name = "armnn_verify_mean";
    bytes.replace(bytes.find(name), name.size(), "armnn_verify_none");
    const std::string copy = testing::TempDir() + "armnn-" + std::to_string(getpid()) + ".so";
    std::ofstream(copy, std::ios::binary) << bytes;
    const bool opened = dlopen(copy.c_str(), RTLD_NOW);
    std::remove(copy.c_str());

    Tensor* x = AddInput({1, 2, 2, 4});
    Add<MeanLayer>({DataType::Float32, {1, 2, 4}}, {x, MakeInts({1})}, /*keepDims=*/false);
    Add<ReLULayer>({x});
    const CompilerOptions options = MakeOptions();
    const auto verdicts = GPUTarget(options).GetSupportedOperations(graph);
    std::_Exit(opened && verdicts == std::vector<bool>{false, true} ? 0 : 1);
  }
};

// The command-list library records and replays GPU commands.
TEST_F(GPULibrariesTest, WithoutTheCommandListLibraryThereIsNoTarget) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizers need to open files themselves";
#endif
  EXPECT_EXIT(RunWithoutCommandLists(), testing::ExitedWithCode(0), "");
}

TEST_F(GPULibrariesTest, AMissingFunctionOnlyDisablesItsOperation) {
  EXPECT_EXIT(RunWithoutMean(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace quiren::gpu
