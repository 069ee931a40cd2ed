#include "proprietary/backends/vpu/target/VpuBackend.h"
#include "qir/serialization/BinaryReader.h"
#include "quiren/proprietary/vpu/Sections.h"
#include "runtime/Device.h"
#include "tests/support/CvExamples.h"
#include "tests/support/VpuNetwork.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using compiler::TargetId;
using test::VpuNetwork;

const Shape kBytes(DataType::UInt8Asymmetric, {1, 8, 8, 16}, 0.05f, 10);

std::string ToHex(const std::vector<uint8_t>& bytes) {
  std::string text;
  for (const uint8_t byte : bytes) text += fmt::format("{:02x}", byte);
  return text;
}

// Compiles a network for the vision DSP. Returns nullptr if that fails.
std::unique_ptr<dla::CompiledResult> Compile(const VpuNetwork& network, Runtime& runtime) {
  auto task = VpuBackend(TargetId::VPU, network.options)
                  .Compile(network.graph, *runtime.GetOrCreateDevice(TargetId::VPU));
  return task.TakeResult();
}

// The network of these tests has a single ReLU6.
class VpuBackendTest : public testing::Test {
 protected:
  VpuBackendTest() {
    Tensor* x = network.AddInput(kBytes);
    network.AddOutput(network.builder.Create<ReLU6Layer>(kBytes, x)->GetOutput());
  }
  std::unique_ptr<dla::CompiledResult> Compile() { return vpu::Compile(network, *runtime); }

  VpuNetwork network{TargetId::VPU};
  std::unique_ptr<Runtime> runtime = Runtime::CreateDefault();
};

// The sections tell the device which DSP the network was compiled for, and which versions of the
// DSP's operations it uses. In a section, each value begins with its length in bytes, as 32 bits.
TEST_F(VpuBackendTest, ResultHasSectionsForOptionsAndVersions) {
  const auto result = Compile();
  ASSERT_TRUE(result);
  ASSERT_EQ(result->mRawSections.size(), 2u);

  // Section 0 is a VPUCompiledOptions. This checks its length and its first two fields.
  const std::string options = ToHex(result->mRawSections[0].mData);
  EXPECT_EQ(options.size(), 2 * 160u);
  EXPECT_THAT(options, testing::StartsWith("9c000000"             // 156 bytes follow
                                           "0400000009000000"     // optionsVersion is 9
                                           "040000003d4e4701"));  // quirenVpuVersion is 21450301

  // Section 1 is a VPUOpInfo, which maps the number of each operation to its version.
  EXPECT_EQ(ToHex(result->mRawSections[1].mData),
            "18000000"          // 24 bytes follow
            "14000000"          // the map takes 20 of them
            "0100000000000000"  // and has one entry
            "020000000400"      // for operation 4, RELU
            "020000000001");    // in version 1.0, which is stored as 0x100
}

TEST_F(VpuBackendTest, DumpsItsCommands) {
  const auto result = Compile();
  ASSERT_TRUE(result);
  testing::internal::CaptureStdout();
  VpuBackend(TargetId::VPU, network.options)
      .DumpCommands(*result, *runtime->GetOrCreateDevice(TargetId::VPU));
  const std::string text = testing::internal::GetCapturedStdout();

  // No input has a buffer yet, since a device assigns the buffers later.
  EXPECT_THAT(text, testing::HasSubstr("OP Name: RELU\nopType: 4\nUnset inputs = { 0 1 2 3 "));
  // The largest result of a ReLU6, as a stored number: 6 / scale + zero point = 6 / 0.05 + 10.
  EXPECT_THAT(text, testing::HasSubstr("relu_params->reluMax = 130\n"));
}

// If all operations of a result work on images, the device runs it without checking the DSP's
// properties. The second network also has a ReLU6, so its result mustn't be marked.
TEST(VpuImagesTest, ResultsWithOnlyImageOperationsAreMarked) {
  for (const bool isAlone : {true, false}) {
    VpuNetwork network(TargetId::VPU);
    const test::Machine machine(R"({"devices": {"VPU": {"attributes": {"cv-support": true}}}})");
    const std::string parameters = "{" + test::kCvExamples[0].parameters + "}";
    const Shape image(DataType::UInt8Asymmetric, {1, 480, 640, 1});
    Tensor* x = network.AddInput(image);
    if (!isAlone) x = network.builder.Create<ReLU6Layer>(image, x)->GetOutput();
    network.AddOutput(
        network.builder
            .Create<CVCommonLayer>(image, x, std::string(test::kCvExamples[0].name),
                                   std::string("vyk"), std::string("vpu"),
                                   std::vector<uint8_t>(parameters.begin(), parameters.end()))
            ->GetOutput());
    const auto runtime = Runtime::CreateDefault();
    const auto result = Compile(network, *runtime);
    ASSERT_TRUE(result);
    const auto options = FromBytes<VPUCompiledOptions>(result->mRawSections[0].mData);
    ASSERT_TRUE(options);
    EXPECT_EQ(options->Has(VPUCompiledOptions::kCvOnly), isAlone);
  }
}

// A result has an entry in mCodeInfoTable for each core that it is compiled for. The device
// configuration says how many cores the DSP has, but an environment variable can override that.
TEST(VpuCoresTest, EachCoreHasAnEntry) {
  struct Case {
    const char* wanted;  // the value of the variable, or nullptr if it isn't set
    bool isDual;         // whether the configuration has two cores
    size_t entries;      // how many there must be
  };
  for (const Case& c :
       {Case{nullptr, false, 1}, Case{nullptr, true, 2}, Case{"1", true, 1}, Case{"2", false, 2}}) {
    std::optional<test::Variable> variable;
    if (c.wanted) variable.emplace("VYKNN_VPU_SET_SMP_CORE_NUMBER", c.wanted);
    VpuNetwork network(TargetId::VPU);
    const test::Machine machine(c.isDual ? R"({"devices": {"VPU": {"version": 2000000, "amount": 2,
                                           "attributes": {"dual-core": true}}}})"
                                         : R"({"devices": {"VPU": {"version": 2000000}}})");
    Tensor* x = network.AddInput(kBytes);
    network.AddOutput(network.builder.Create<ReLULayer>(kBytes, x)->GetOutput());
    const auto runtime = Runtime::CreateDefault();
    const auto result = Compile(network, *runtime);
    ASSERT_TRUE(result);
    ASSERT_EQ(result->mCodeInfoTable.size(), c.entries);
    // The last entry also has the bindings of the ReLU's input and output.
    EXPECT_EQ(result->mCodeInfoTable.back().mBindings.mBindings.size(), 2u);
  }
}

TEST_F(VpuBackendTest, ALayerWithoutACommandFailsTheCompilation) {
  // The DSP has no command for a ClipLayer.
  network.AddOutput(
      network.builder
          .Create<ClipLayer>(kBytes, network.graph.inputs[0], /*ceiling=*/1.0f, /*floor=*/0.0f)
          ->GetOutput());
  EXPECT_FALSE(Compile());
}

// Other accelerators may read these tensors, so they keep the type that the graph gave them, even
// though the DSP computes with UInt8.
TEST(VpuMixedNetworkTest, SymmetricInt8StaysTheTypeOfInputsAndOutputs) {
  VpuNetwork network(TargetId::VPU);
  const Shape shape(DataType::Int8Symmetric, {2, 5, 7, 3}, 0.05f);
  Tensor* x = network.AddInput(shape);
  network.AddOutput(network.builder.Create<ReLU1Layer>(shape, x)->GetOutput());
  const auto runtime = Runtime::CreateDefault();
  const auto result = Compile(network, *runtime);
  ASSERT_TRUE(result);
  for (const auto& link :
       {result->mIOOpndToTensorMap.mInputMap.at(0), result->mIOOpndToTensorMap.mOutputMap.at(0)}) {
    EXPECT_EQ(result->mMemoryMap.GetObject(link[0].mId).objDataType, DataType::Int8Symmetric);
  }
}

// The network has a convolution between two activations. The DSP doesn't support the convolution's
// stride of 3, so the CPU must run it, and the results must still be right.
TEST(VpuMixedNetworkTest, TheCpuRunsWhatTheDspDoesnt) {
  for (const bool asInt8 : {false, true}) {
    VpuNetwork network(TargetId::VPU);
    network.options.targets = {TargetId::VPU, TargetId::NEON};
    const DataType type = asInt8 ? DataType::Int8Asymmetric : DataType::UInt8Asymmetric;
    const int32_t zero = asInt8 ? 100 - 128 : 100;  // Int8 begins 128 lower than UInt8
    const Shape in(type, {1, 10, 10, 3}, 0.05f, zero), out(type, {1, 4, 4, 5}, 0.1f, zero);
    Constant* filter = test::MakeRandomConstant(network.context, {type, {5, 1, 1, 3}, 0.01f, zero});
    Constant* bias =
        network.context.CreateFilledConstant({DataType::Int32Symmetric, {5}, 0.0005f}, 77);
    GraphBuilder& builder = network.builder;
    Tensor* x = builder.Create<ReLU1Layer>(in, network.AddInput(in))->GetOutput();
    Tensor* y = builder
                    .Create<Conv2DLayer>(out, {x, filter, bias}, /*stride=*/NNSize{3, 3},
                                         NNPadding{}, /*dilation=*/NNSize{1, 1})
                    ->GetOutput();
    network.AddOutput(builder.Create<ReLULayer>(out, y)->GetOutput());
    network.AddOutput(x);

    EXPECT_THAT(network.GetReasons(), testing::HasSubstr("stride should be 1 or 2 or 4"));
    const auto steps = network.RunAndCompare();
    ASSERT_TRUE(steps);
    EXPECT_LE(*steps, 1);  // each number may be off by one step of its type
  }
}

// The DSP computes a layer in tiles, whose buffers must fit into its local memory. That has two
// banks of 101,040 and 104,448 bytes. The types and attributes of these layers are supported, but
// the backend finds no tile for them.
TEST(VpuSupportTest, LayersWithoutATileAreRefused) {
  const auto getReasons = [](const std::function<void(VpuNetwork&)>& build) {
    VpuNetwork network(TargetId::VPU);
    build(network);
    return network.GetReasons();
  };
  const auto bytes = [](const Dimensions& dims) {
    return Shape(DataType::UInt8Asymmetric, dims, 0.05f, 100);
  };
  const auto bias = [](VpuNetwork& network, uint32_t channels) {
    return network.context.CreateFilledConstant({DataType::Int32, {channels}}, 0);
  };

  // With a dilation of 12, a window of 3 x 3 taps covers 25 x 25 pixels. So even a tile of one
  // pixel reads 25 * 25 * 320 = 200,000 bytes, and needs two such buffers.
  EXPECT_EQ(
      getReasons([&](VpuNetwork& network) {
        network.builder.Create<Conv2DLayer>(
            bytes({1, 33, 33, 256}),
            {network.AddInput(bytes({1, 33, 33, 320})),
             network.context.CreateFilledConstant(bytes({256, 3, 3, 320}), 1), bias(network, 256)},
            /*stride=*/NNSize{1, 1}, NNPadding{12, 12, 12, 12}, /*dilation=*/NNSize{12, 12});
      }),
      " ├ VPU: Dilated Conv2D: TileSetup fails.\n");

  // The bias has 4 bytes for each of the 51,000 outputs. Beside it, there is no room for the input
  // and the weights of a single output, which have 768 bytes each.
  EXPECT_NE(getReasons([&](VpuNetwork& network) {
              network.builder.Create<FullyConnectedLayer>(
                  bytes({1, 51000}), {network.AddInput(bytes({1, 768})),
                                      network.context.CreateFilledConstant(bytes({51000, 768}), 1),
                                      bias(network, 51000)});
            }),
            "");

  // A maximum needs four buffers for a tile: one for each operand and two for the result. The size
  // of each is rounded up to a multiple of 64 bytes, but the backend only leaves room for that in
  // three of them. With these extents, its tile is 16 bytes too large for the smaller bank.
  EXPECT_EQ(getReasons([&](VpuNetwork& network) {
              network.builder.Create<ElementWiseMaxLayer>(
                  bytes({1, 1, 25387, 2}), {network.AddInput(bytes({1, 1, 25387, 2})),
                                            network.AddInput(bytes({1, 1, 25387, 1}))});
            }),
            " ├ VPU: ElementWise: TileSetup fails.\n");
}

}  // namespace
}  // namespace quiren::vpu
