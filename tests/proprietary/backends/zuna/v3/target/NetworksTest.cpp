#include <gmock/gmock.h>

#include "bench/MobileNetGraph.h"
#include "host/platform/LogRecords.h"
#include "tests/support/ProfileLog.h"
#include "tests/support/WatchedSimulator.h"
#include "tests/support/ZunaNetworks.h"
#include "tests/support/ZunaRun.h"

// Networks on the simulated accelerator, in the ways in which callers use them.

namespace quiren::zuna::V3_0 {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using namespace qir;             // NOLINT
using test::WatchedSimulator;
using test::ZunaGraph;

constexpr DataType kUInt8 = DataType::UInt8Asymmetric;

class NetworksTest : public ZunaPhoneTest {};

// Compares a MobileNet on the accelerator with the plain kernels, in half precision and with 8-bit
// integers. Compare in ZunaRun.h explains the units of the differences.
TEST_P(NetworksTest, RunMobileNet) {
  ZunaGraph halfPrecision(DataType::Float16, target);
  AddMobileNetV1(halfPrecision, /*size=*/64, /*channels=*/16);
  EXPECT_LT(RunAndCompare(halfPrecision), 4);

  // The weights aren't trained, so a rounding error grows from block to block. With 8-bit integers,
  // the network therefore has only 2 of its 13 blocks.
  ZunaGraph quantized(kUInt8, target);
  AddMobileNetV1(quantized, /*size=*/64, /*channels=*/16, /*blocks=*/2);
  EXPECT_LT(RunAndCompare(quantized), 2.01f);
}

// Runs a MobileNet V2 at each optimisation level, and with --opt-bw. All of them must give the same
// results, to the bit. Higher levels compute several layers in one flow. Each flow is a batch of
// commands, so there must be fewer batches.
TEST_P(NetworksTest, GiveTheSameBytesInFewerBatches) {
  const auto layers = bench::MobileNetV2();
  for (const DataType type : {kUInt8, DataType::Float32}) {
    std::vector<uint8_t> input(bench::kImageSize * bench::kImageSize * 3 * GetDataTypeSize(type)),
        expected;
    for (size_t i = 0; i < input.size(); ++i) {
      // The bytes of a float are stored from the lowest to the highest. With 0x3F23 as the upper
      // half, all numbers are about 0.64.
      input[i] = type == kUInt8
                     ? i * 7
                     : std::array<uint8_t, 4>{uint8_t(i), uint8_t(i * 7), 0x23, 0x3F}[i % 4];
    }
    std::vector<size_t> batches;
    for (const char* level : {"--opt=0", "--opt=1", "--opt=2", "--opt=3", "--opt-bw"}) {
      bench::MobileNetGraph network(layers, type);
      const std::string arguments[] = {"test", "--relax-fp32", level};
      CompilerOptions options(*GlobalOptions().Parse(arguments));
      options.targets = {target, TargetId::NEON};
      const auto runtime = compiler::Compile(network.context.GetModule(), options).runtime;
      ASSERT_TRUE(runtime && runtime->Prepare());

      // Run the network, and count the batches in the programs of the accelerator.
      batches.push_back(0);
      const WatchedSimulator simulator([&](std::span<const uint32_t> program, uint32_t) {
        batches.back() += test::CountBatches(program);
      });
      std::vector<uint8_t> output(bench::kClasses * GetDataTypeSize(type));
      ASSERT_TRUE(runtime->SetInferenceInput(0, input.data(), input.size()));
      ASSERT_TRUE(runtime->SetInferenceOutput(0, output.data(), output.size()));
      ASSERT_TRUE(runtime->Inference());
      if (expected.empty()) expected = output;
      EXPECT_EQ(output, expected) << level;
    }
    EXPECT_LT(batches[1], batches[0]);  // --opt=1 makes fewer than --opt=0
    EXPECT_LE(batches[3], batches[1]);  // --opt=3 doesn't make more than --opt=1
  }
}

// The network adds the result of a convolution to the input of this convolution. At level 3, each
// tile of that input stays on the chip until the sum has read it. So the layers can be computed in
// fewer flows than at level 2, which are fewer batches of commands.
TEST_P(NetworksTest, KeepTilesOnTheChipForLaterLayers) {
  std::vector<size_t> batches;
  for (const char* level : {"--opt=2", "--opt=3"}) {
    ZunaGraph network(kUInt8, target);
    Tensor* x = network.Add<SigmoidLayer>({network.AddInput({1, 130, 130, 64})});
    Tensor* y = network.Convolve<Conv2DLayer>(x, 64, {1, 1});
    network.AddOutput(network.Add<ElementWiseAddLayer>(network.Type(y->shape.dims(), 12), {y, x}));
    batches.push_back(0);
    const WatchedSimulator simulator([&](std::span<const uint32_t> program, uint32_t) {
      batches.back() += test::CountBatches(program);
    });
    EXPECT_LE(RunAndCompare(network, {"test", level}), 1.01f);
  }
  EXPECT_LT(batches[1], batches[0]);  // --opt=3 makes fewer than --opt=2
}

// Compiles a network of one layer, and one of eight layers that all have the same filter. The
// filter makes up most of the first network. If the second one stores it only once, it isn't even
// twice as large.
TEST_P(NetworksTest, StoreTheFilterOfSeveralLayersOnce) {
  std::vector<size_t> sizes;
  for (const int layers : {1, 8}) {
    ZunaGraph g(kUInt8, target);
    Tensor* filter = g.MakeConstant({128, 2, 2, 128});
    for (int i = 0; i < layers; ++i) {
      Tensor* x = g.AddInput({1, 4, 4, 128});
      g.AddOutput(g.Add<TransposeConv2DLayer>(g.Type({1, 8, 8, 128}, 9),
                                              {x, filter, g.MakeBias(x, filter, 128)}, NNSize{2, 2},
                                              NNPadding{}, NNSize{1, 1}));
    }
    std::vector<uint8_t> stored;
    ASSERT_TRUE(Compile(g, {"test"}, &stored).runtime);
    sizes.push_back(stored.size());
  }
  constexpr size_t kFilterBytes = 128 * 2 * 2 * 128;  // one for each weight
  EXPECT_GT(sizes[0], kFilterBytes);
  EXPECT_LT(sizes[1], 2 * sizes[0]);
}

// Changes the address from which a command loads the input to one where there is no memory. The
// inference must fail, and the log must name the command and its field.
TEST_P(NetworksTest, FailIfACommandReadsFromAWrongAddress) {
  ZunaGraph network(DataType::Float16, target);
  network.AddOutput(network.Add<ReLULayer>({network.AddInput({1, 4, 4, 16})}));
  const test::NetworkExample example(network.graph);
  const auto runtime = Compile(network).runtime;
  ASSERT_TRUE(runtime);
  const WatchedSimulator simulator([](std::span<uint32_t> program, uint32_t) {
    for (zuna3::StreamReader reader(program); const auto packet = reader.Next();) {
      const zuna3::Command* const load = packet->Find(zuna3::CommandId::SBLD_ACT1);
      if (load)
        InfoOf(zuna3::SBLD_ACT1::addr).Write(&program[load->words - program.data()], 0x1000);
    }
  });
  host::TakeLogTexts();  // removes what has been logged so far
  EXPECT_FALSE(example.Infer(*runtime));
  EXPECT_THAT(host::TakeLogTexts(),
              testing::Contains(testing::HasSubstr("batch 0: SBLD_ACT1 addr")));
}

// Runs two convolutions on the accelerator, and between them a normalisation, which only the CPU
// can run.
TEST_P(NetworksTest, CanRunOnTheAcceleratorAndTheCpu) {
  ZunaGraph network(kUInt8, target);
  Tensor* x = network.AddInput({1, 8, 8, 16});
  x = network.Convolve<Conv2DLayer>(x, 20, {});
  Tensor* channelAxis = network.context.CreateConstant<int32_t>({DataType::Int32, {}}, {3});
  x = network.Add<L2NormLayer>(
      {network.type, x->shape.dims(), /*scale=*/0x1p-7f, /*zeroPoint=*/128}, {x, channelAxis});
  network.AddOutput(network.Convolve<Conv2DLayer>(x, 10, {}));
  const test::NetworkExample example(network.graph);
  const auto runtime = Compile(network, {"test"}, nullptr, {target, TargetId::NEON}).runtime;
  ASSERT_TRUE(runtime);
  const auto computed = example.Infer(*runtime);
  ASSERT_TRUE(computed);
  EXPECT_LE(Compare({{}, example.outputShapes, example.outputs, *computed}), 1.01f);
}

// Adds a layer that cuts a box out of `x` and resizes it. `corners` has the box as y, x, y, x, from
// 0 to 1. If it is empty, the network gets the box as an input instead, and first runs a ReLU on
// it, which doesn't change these numbers. So the box is computed by the network, on the CPU.
Tensor* AddCrop(ZunaGraph& g, Tensor* x, const std::vector<float>& corners) {
  const Shape type(DataType::Float32, {1, 4});
  Tensor* box = corners.empty() ? g.Add<ReLULayer>({g.AddInput(type)})
                                : g.context.CreateConstant<float>(type, corners);
  return g.Add<CropAndResizeLayer>(g.Type({1, 5, 7, 16}), {x, box, g.MakeInts({0})}, 0.0f,
                                   ResizeMode::kBilinear);
}

// Cuts a box out of an image, where the network itself computes the box from its second input. The
// results must be those of a network in which this box is a constant.
TEST_P(NetworksTest, CropBoxesThatTheyCompute) {
  ZunaGraph network(kUInt8, target);
  network.AddOutput(AddCrop(network, network.AddInput({1, 12, 20, 16}), {}));
  std::vector<test::NetworkExample> examples;
  for (const std::vector<float>& box : {std::vector{0.1f, 0.2f, 0.7f, 0.9f}, {0, 0.5f, 1, 0.6f}}) {
    ZunaGraph fixed(kUInt8, target);
    fixed.AddOutput(AddCrop(fixed, fixed.AddInput({1, 12, 20, 16}), box));
    // The example has the outputs for the constant box. Add the box to its inputs.
    test::NetworkExample& example = examples.emplace_back(fixed.graph);
    example.inputs.push_back(box);
    example.inputShapes.push_back({DataType::Float32, {1, 4}});
  }
  const auto runtime = Compile(network, {"test"}, nullptr, {target, TargetId::NEON}).runtime;
  ASSERT_TRUE(runtime);
  for (const test::NetworkExample& example : examples) {
    const auto computed = example.Infer(*runtime);
    ASSERT_TRUE(computed);
    EXPECT_LE(Compare({{}, example.outputShapes, example.outputs, *computed}), 1.01f);
  }
}

// Compiles a convolution without and with --zuna-wt-pruned, which lets the compiler compress the
// filter. That mustn't change the results.
TEST_P(NetworksTest, GiveTheSameResultsWithCompressedFilters) {
  for (const DataType type : {kUInt8, DataType::Int8Symmetric, DataType::Float16}) {
    std::vector<Results> results;
    std::vector<bool> isCompressed;
    for (const std::vector<std::string>& arguments :
         {std::vector<std::string>{"test"}, {"test", "--zuna-wt-pruned"}}) {
      ZunaGraph g(type, target);
      Tensor* x = g.AddInput({1, 8, 8, 32});
      // There are so few zeros that the compiler only compresses the filter if it is told to.
      Tensor* filter = g.MakeConstant(
          g.Type({40, 3, 3, 32}), [](size_t i) { return i % 40 == 0 ? 0.0f : std::sin(i * 1.7f); });
      g.AddOutput(g.Convolve<Conv2DLayer>(x, filter, g.MakeBias(x, filter, 40), {}, 18));

      // Run the network, and look whether a command says that the filter is compressed.
      isCompressed.push_back(false);
      const WatchedSimulator simulator([&](std::span<const uint32_t> program, uint32_t) {
        isCompressed.back() = test::CountPackets(program, [](const zuna3::Packet& packet) {
          return packet.Get(zuna3::CBLD_CFG::wt_compress);
        });
      });
      results.push_back(CompileAndRun(g, arguments));
    }
    EXPECT_THAT(isCompressed, testing::ElementsAre(false, true));
    EXPECT_LE(Compare(results[0]), 1.01f);
    EXPECT_EQ(results[0].computed, results[1].computed);
  }
}

// Names each layer of a network, and runs it with the profiler. The report must have all the names.
TEST_P(NetworksTest, NameEachLayerInTheProfile) {
  const test::ProfileLog profile;
  ZunaGraph network(kUInt8, target);
  for (int i = 0; i < 2; ++i) {
    Tensor* x = network.Convolve<Conv2DLayer>(network.AddInput({1, 8, 8, 16}), 16, {});
    x = network.Pool<MaxPool2DLayer>(x, {2, 2, {2, 2}});
    // These are more batches than the counters have room for at first.
    for (int j = 0; i == 1 && j < 500; ++j) x = network.Convolve<Conv2DLayer>(x, 16, {1, 1});
    network.AddOutput(x);
  }
  const test::NetworkExample example(network.graph);

  std::vector<std::string> names;
  for (Layer& layer : network.graph) {
    if (layer.Is<OutputLayer>()) continue;
    names.push_back(fmt::format("layer {}", names.size()));
    layer.origin = network.context.CreateOrigin(names.size(), names.back());
  }

  auto runtime = Compile(network, {"test", "--opt=0", "--num-zuna=2", "--gen-debug-info"}).runtime;
  ASSERT_TRUE(runtime);
  EXPECT_TRUE(example.Infer(*runtime));
  runtime.reset();  // writes the report
  const std::string report = profile.Read();
  for (const std::string& name : names) ASSERT_THAT(report, testing::HasSubstr(name + "\n"));
}

INSTANTIATE_TEST_SUITE_P(Generation, NetworksTest,
                         testing::Values(std::pair(TargetId::ZUNA_3_0, 3000000)));

}  // namespace
}  // namespace quiren::zuna::V3_0
