#include "bench/MobileNetGraph.h"
#include "host/platform/LogRecords.h"
#include "host/soc/Soc.h"
#include "proprietary/backends/zuna/v1/target/ZunaBackend.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/GraphSerializer.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"
#include "runtime/Runtime.h"
#include "tests/support/RandomZunaNetwork.h"
#include "tests/support/SecondProcess.h"
#include "tests/support/TestDevice.h"
#include "tests/support/ZunaLayers.h"
#include "tests/support/ZunaNetworks.h"
#include "tests/support/ZunaRun.h"

// Networks that are compiled for ZUNA 1.5 to 2.1, run on the simulated accelerator, and compared
// with the plain kernels. RunAndCompare and Compare return the largest difference. Its unit is a
// step of a quantised result's type. For floats, it is 1/512, or 1/512 of the expected number if
// that is above 1.

namespace quiren::zuna::V1_X {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using test::GraphRunner;

// A difference of one step. It is slightly larger than 1, since the comparison rounds floats.
constexpr float kOneStep = 1.01f;

class ZunaBackendTest : public ZunaPhoneTest {};

TEST_P(ZunaBackendTest, RunsMobileNet) {
  test::ZunaGraph halfPrecision(qir::DataType::Float16, target);
  AddMobileNetV1(halfPrecision, /*size=*/64, /*channels=*/16);
  EXPECT_LT(RunAndCompare(halfPrecision), 4);

  // With random weights, rounding errors grow from block to block. So this network has only two.
  test::ZunaGraph quantised(qir::DataType::UInt8Asymmetric, target);
  AddMobileNetV1(quantised, /*size=*/64, /*channels=*/16, /*blocks=*/2);
  EXPECT_LT(RunAndCompare(quantised), 2.01f);
}

// A layer that the backend says it supports must also run, and give the right numbers.
TEST_P(ZunaBackendTest, RunsEveryLayerThatItTakes) {
  uint32_t count = 0;
  for (const test::ZunaLayer& layer : test::kLayers) {
    for (const auto type : {qir::DataType::Float16, qir::DataType::UInt8Asymmetric,
                            qir::DataType::Int8Asymmetric, qir::DataType::Int16Symmetric}) {
      SCOPED_TRACE(fmt::format("{}, {}", layer.name, qir::GetBaseTypeName(type)));
      test::ZunaGraph graph(type, target);
      qir::Tensor* result = layer.add(graph);
      if (!result) continue;
      graph.AddOutput(result);
      if (!IsTaken(graph)) continue;
      ++count;
      // Some functions of 16-bit integers are computed in half precision, which has fewer digits.
      // 64 steps are 2^-10 of the range of 16-bit integers.
      const float unit = type == qir::DataType::Int16Symmetric ? 64 : kOneStep;
      EXPECT_LE(RunAndCompare(graph), layer.steps * unit);
    }
  }
  EXPECT_GT(count, 150u);  // enough layers have run
}

// The first convolution computes 4 rows. The second one has a single row of windows, which cover 3
// of them, so nobody reads the last row. Both run as a pair that shares its tiles.
TEST_P(ZunaBackendTest, RunsPairsThatLeaveOutRows) {
  test::ZunaGraph graph(qir::DataType::UInt8Asymmetric, target);
  qir::Tensor* x = graph.AddInput({1, 4, 7, 32});
  x = graph.Convolve<qir::Conv2DLayer>(x, /*channels=*/16,
                                       {.height = 3, .width = 3, .padding = {1, 1, 1, 1}});
  graph.AddOutput(graph.Convolve<qir::Conv2DLayer>(x, /*channels=*/8,
                                                   {.height = 3, .width = 3, .stride = {2, 2}}));
  EXPECT_LE(RunAndCompare(graph), kOneStep);
}

// For a single row of input, weights are stored as if there were 512 outputs, and for two rows as
// if there were 64. Here there are only 10. So the compiler lets the accelerator compute the row
// twice, and the compiled network is about 6.4 times as large as the weights, not 51 times.
TEST_P(ZunaBackendTest, NeedsLittleRoomForTheWeightsOfFewOutputs) {
  constexpr auto kUInt8 = qir::DataType::UInt8Asymmetric, kHalf = qir::DataType::Float16;
  const std::pair<qir::DataType, qir::Dimensions> cases[] = {
      {kUInt8, {1, 30001}},
      {kUInt8, {1, 5, 5, 1200}},
      {kUInt8, {1, 98304}},  // more than the 65,535 elements that a command can copy along an axis
      {kHalf, {1, 50176}},
  };
  for (const auto& [type, dims] : cases) {
    SCOPED_TRACE(fmt::format("{} of {}", dims, qir::GetBaseTypeName(type)));
    test::ZunaGraph graph(type, target);
    qir::Tensor* x = graph.AddInput(dims);
    const uint32_t inputs = x->shape.GetNumElements();
    if (target == TargetId::ZUNA_1_5 && inputs > 65535) continue;  // it refuses them

    // The inputs lie between 0.9 and 1. The first half of the weights is 3, and the second half
    // -2.75. The sum over each half is larger than the result's type can hold, and only their total
    // fits. So the compiler may not compute and round both sums separately.
    qir::Tensor* filter = graph.MakeConstant(graph.Type({10, inputs}, /*range=*/3), [&](size_t i) {
      return i % inputs < inputs / 2 ? 3 : -2.75f;
    });
    graph.AddOutput(graph.Add<qir::FullyConnectedLayer>(
        graph.Type({1, 10}, /*range=*/16'000), {x, filter, graph.MakeBias(x, filter, 10)}));
    const test::NetworkExample example(graph.graph, GraphRunner::Functions::kExact, /*low=*/0.9f);

    std::vector<uint8_t> stored;
    const auto runtime = Compile(graph, {"test"}, &stored).runtime;
    ASSERT_TRUE(runtime);
    EXPECT_LT(stored.size(), 8 * filter->shape.GetByteSize());

    const auto computed = example.Infer(*runtime);
    ASSERT_TRUE(computed);
    EXPECT_LE(Compare({{}, example.outputShapes, example.outputs, *computed}),
              type == kUInt8 ? 0 : kOneStep);
  }
}

// The sum of all numbers of an image could be computed by a fully connected layer. But its weights
// would be stored as if there were 512 outputs, and the compiled network must not be much larger
// than the image.
TEST_P(ZunaBackendTest, NeedsLittleRoomForSumsOfWholeImages) {
  if (target < TargetId::ZUNA_2_0) return;  // ZUNA 1.5 and 1.7 refuse results of one channel
  test::ZunaGraph graph(qir::DataType::Int16Symmetric, target);
  qir::Tensor* x = graph.AddInput({1, 8, 8, 64});
  graph.AddOutput(graph.Add<qir::SumLayer>(graph.Type({1, 1, 1, 1}, /*range=*/64),
                                           {x, graph.MakeInts({1, 2, 3})}, /*keepDims=*/true));
  std::vector<uint8_t> stored;
  EXPECT_TRUE(Compile(graph, {"test"}, &stored).runtime);
  EXPECT_LT(stored.size(), x->shape.GetByteSize() * 8);
}

// ZUNA runs both convolutions, but only the CPU (NEON) runs the normalisation between them. So the
// compiler must cut the network into three parts.
TEST_P(ZunaBackendTest, SharesNetworksWithTheCpu) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, target);
  qir::Tensor* x = network.AddInput({1, 8, 8, 16});
  x = network.Convolve<qir::Conv2DLayer>(x, /*channels=*/20, {});
  // Normalise the channels, which are axis 3. The results lie between -1 and 1.
  qir::Tensor* axis = network.context.CreateConstant<int32_t>({qir::DataType::Int32, {}}, {3});
  x = network.Add<qir::L2NormLayer>(
      {network.type, x->shape.dims(), /*scale=*/0x1p-7f, /*zeroPoint=*/128}, {x, axis});
  network.AddOutput(network.Convolve<qir::Conv2DLayer>(x, /*channels=*/10, {}));

  const test::NetworkExample example(network.graph);
  const auto runtime = Compile(network, {"test"}, nullptr, {target, TargetId::NEON}).runtime;
  ASSERT_TRUE(runtime);
  // Kolvex is the driver system that runs what was compiled for ZUNA.
  const auto& results = runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults;
  EXPECT_EQ(results.front()->GetTargetKind(), TargetId::KOLVEX_2_0);
  EXPECT_EQ(results[1]->GetTargetKind(), TargetId::NEON);
  EXPECT_EQ(results.back()->GetTargetKind(), TargetId::KOLVEX_2_0);

  const auto computed = example.Infer(*runtime);
  ASSERT_TRUE(computed);
  EXPECT_LE(Compare({{}, example.outputShapes, example.outputs, *computed}), kOneStep);
}

// Until the end of the scope, the simulated ZUNA gets an address without memory for the input of
// its first command.
struct WrongAddressSimulator : host::soc::Simulator {
  WrongAddressSimulator() { host::soc::SetSimulator(kType, this); }
  ~WrongAddressSimulator() override { host::soc::SetSimulator(kType, nullptr); }
  std::unique_ptr<host::soc::Job> Start(const host::soc::SubCommand& command) override {
    constexpr size_t kCommands = 1;  // the buffer that has them
    auto& first = reinterpret_cast<zuna1::CommandRecord&>(command.buffers[kCommands][0]);
    EXPECT_TRUE(first.Set(zuna1::Field::inputAddress, 0x1000));
    return simulator.Start(command);
  }

  static constexpr auto kType = host::soc::AcceleratorType::kZuna;
  Simulator& simulator = *host::soc::FindSimulator(kType);
};

// The inference must fail, and the log must name the command, the field and the address.
TEST_P(ZunaBackendTest, LogsWhichCommandReadsFromAWrongAddress) {
  test::ZunaGraph network(qir::DataType::Float16, target);
  network.AddOutput(network.Add<qir::ReLULayer>({network.AddInput({1, 4, 4, 16})}));
  const test::NetworkExample example(network.graph);
  const auto runtime = Compile(network).runtime;
  ASSERT_TRUE(runtime);
  const WrongAddressSimulator simulator;
  host::TakeLogTexts();  // removes earlier texts
  EXPECT_FALSE(example.Infer(*runtime));
  EXPECT_THAT(host::TakeLogTexts(),
              testing::Contains(testing::HasSubstr("command 1 of 1: inputAddress is 0x1000")));
}

// This layer doesn't fit the accelerator. The compiler would have asked beforehand, which the test
// leaves out. So a pass of the backend fails, and the backend must return nullptr instead of a
// result.
TEST_P(ZunaBackendTest, GivesNoResultWhenAPassFails) {
  test::ZunaGraph graph(qir::DataType::Float16, target);
  qir::Tensor *x = graph.AddInput({8, 256}), *weights = graph.MakeConstant({20'000, 256});
  graph.AddOutput(graph.Add<qir::FullyConnectedLayer>(
      graph.Type({8, 20'000}), {x, weights, graph.MakeBias(x, weights, 20'000)}));
  const auto runtime = Runtime::CreateDefault();
  test::TestDevice device(&runtime->GetSettings());
  ZunaBackend backend(target, graph.options);
  compiler::Task task = backend.Compile(graph.graph, device);
  task.Resume();
  ASSERT_TRUE(task.IsReady());  // it ends before the first pause
  EXPECT_EQ(task.TakeResult(), nullptr);
}

// ZUNA must support all layers of these networks but the softmax, which may be left to the CPU. The
// compiler must then make a single compiled result for ZUNA, and at most one for the CPU.
TEST_P(ZunaBackendTest, TakesMobileNets) {
  const auto v1 = bench::MobileNetV1(), v2 = bench::MobileNetV2();
  const struct {
    const std::vector<bench::Layer>& layers;
    qir::DataType type;
    uint8_t cores;
  } cases[] = {
      {v1, qir::DataType::UInt8Asymmetric, 1}, {v1, qir::DataType::UInt8Asymmetric, 2},
      {v1, qir::DataType::Float32, 1},         {v1, qir::DataType::Float32, 2},
      {v2, qir::DataType::UInt8Asymmetric, 1}, {v2, qir::DataType::UInt8Asymmetric, 2},
      {v2, qir::DataType::Float32, 1},         {v2, qir::DataType::Float32, 2},
  };
  for (const auto& [layers, type, cores] : cases) {
    bench::MobileNetGraph network(layers, type);
    CompilerOptions options;
    options.targets = {target, TargetId::NEON};
    options.relaxFp32 = true;
    options.zunaCores = cores;

    const auto backend = TargetRegistry::Get().CreateTarget(options, target);
    const std::vector<bool> isTaken = backend->GetSupportedOperations(network.graph);
    size_t i = 0;
    for (const qir::Layer& layer : network.graph) {
      EXPECT_TRUE(isTaken[i++] || layer.Is<qir::SoftMaxLayer>()) << layer.GetKindName();
    }

    const auto runtime = compiler::Compile(network.context.GetModule(), options).runtime;
    ASSERT_TRUE(runtime);
    const auto& results = runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults;
    const auto count = [&](TargetId::Kind kind) {
      return llvm::count_if(results, [&](const auto& r) { return r->GetTargetKind() == kind; });
    };
    EXPECT_EQ(count(target), 1);
    EXPECT_LE(count(TargetId::NEON), 1);
  }
}

// With --gen-debug-info, the compiled network says which operations of the caller each command
// runs. Profiles show their names.
TEST_P(ZunaBackendTest, NamesTheOperationsOfEachCommand) {
  test::ZunaGraph network(qir::DataType::Float16, target);
  qir::Tensor* x = network.Convolve<qir::Conv2DLayer>(network.AddInput({1, 8, 8, 16}), 16, {});
  x = network.Add<qir::ReLULayer>({x});
  network.AddOutput(network.Add<qir::TransposeLayer>({x, network.MakeInts({0, 2, 1, 3})}));

  // Let each layer come from an operation of the caller that has the name of the layer's kind.
  uint32_t number = 0;
  for (qir::Layer& layer : network.graph) {
    layer.origin = network.context.CreateOrigin(number++, layer.GetKindName());
  }

  const std::string arguments[] = {"test", "--gen-debug-info"};
  CompilerOptions options(*GlobalOptions().Parse(arguments));
  options.targets = {target};
  const auto runtime = compiler::Compile(network.context.GetModule(), options).runtime;
  ASSERT_TRUE(runtime);

  // Read the names from the compiled result, and write a line for each command.
  platforms::LoadedSections sections;
  const auto& results = runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults;
  for (const SectionRecord& section : results[0]->mRawSections) {
    qir::DeserializeGraph(sections, section);
  }
  ASSERT_TRUE(sections.mOpOrigins);
  std::string names;
  for (const auto& [command, entry] : sections.mOpOrigins->commands) {
    names += fmt::format("{}:", command);
    for (const auto& origin : entry.origins) names += " " + origin.name;
    names += "\n";
  }
  // A single command computes the convolution and its ReLU.
  EXPECT_EQ(names, "0: Conv2DLayer ReLULayer\n1: TransposeLayer\n");
}

// Random networks of layers that ZUNA supports must give the numbers of the plain kernels.
// QUIREN_RANDOM_NETWORKS says how many networks to run, and QUIREN_FIRST with which one to begin.
TEST_P(ZunaBackendTest, RunsRandomNetworks) {
  const char* given = std::getenv("QUIREN_RANDOM_NETWORKS");
  const uint32_t networks = given ? std::atoi(given) : 100;
  const char* start = std::getenv("QUIREN_FIRST");
  const uint32_t first = start ? std::atoi(start) : 0;
  uint32_t taken = 0;
  for (uint32_t i = first; i < first + networks; ++i) {
    test::RandomZunaNetwork network(i, target, test::RandomZunaNetwork::Purpose::kNumbers);
    if (!network.IsTaken()) continue;

    // Get what the checks below need before the network is compiled, which changes its graph: its
    // layers as text, and how far each output may be off if all layers round as they should.
    const std::string layers = test::command_proof::ToText(network.graph);
    std::vector<float> tolerances;
    for (const qir::OutputLayer* output : network.graph.outputs) {
      tolerances.push_back(network.GetTolerance(*output->GetInput(0)));
    }
    const auto getTolerance = [&](size_t output, float) { return tolerances[output]; };

    const Results results = CompileAndRun(network);
    // A pass can replace a layer that the accelerator takes by one that it doesn't take.
    if (results.status == CompileStatus::kNoExecPlan) continue;
    ++taken;
    // Here, the differences are in units of the tolerance.
    EXPECT_LE(Compare(results, getTolerance), 1.01f) << "network " << i << "\n" << layers;
  }
  if (given) std::printf("%u of %u taken\n", taken, networks);
  EXPECT_GT(taken, networks / 2);
}

// Results must not depend on what was computed before, nor on where tensors lie in memory.
TEST_P(ZunaBackendTest, GivesTheSameNumbersEveryTime) {
  for (uint32_t i = 0; i < 40; ++i) {
    SCOPED_TRACE(fmt::format("network {}", i));
    const auto purpose = test::RandomZunaNetwork::Purpose::kNumbers;
    test::RandomZunaNetwork network(i, target, purpose);
    if (!network.IsTaken()) continue;

    // Run the network twice. In between, InferAgain runs it with other inputs.
    const test::NetworkExample example(network.graph);
    std::vector<uint8_t> stored;
    const auto [status, runtime] = Compile(network, {"test"}, &stored);
    ASSERT_TRUE(runtime);
    const auto expected = example.Infer(*runtime);
    ASSERT_TRUE(expected);
    EXPECT_EQ(example.InferAgain(*runtime), expected);

    const auto restored = Runtime::CreateDefault();
    ASSERT_TRUE(restored->RestoreCompiledNetwork(stored));
    EXPECT_EQ(example.Infer(*restored), expected) << "restored";

    // Compile it again with options by which tensors can get other places in memory.
    for (const char* option : {"--disable-gba", "--l1-size-kb=1024"}) {
      test::RandomZunaNetwork again(i, target, purpose);
      const auto changed = Compile(again, {"test", option}).runtime;
      ASSERT_TRUE(changed);
      EXPECT_EQ(example.Infer(*changed), expected) << option;
    }
  }
}

// Each network is compiled in two other processes, whose new memory is filled with different bytes.
// The stored networks would differ if they contained memory that was never written, for example.
TEST_P(ZunaBackendTest, StoresTheSameBytesEveryTime) {
  for (uint32_t i = 0; i < 6; ++i) {
    if (!test::RandomZunaNetwork(i, target, test::RandomZunaNetwork::Purpose::kNumbers).IsTaken()) {
      continue;
    }
    const auto store = [&] {
      test::RandomZunaNetwork network(i, target, test::RandomZunaNetwork::Purpose::kNumbers);
      std::vector<uint8_t> stored;
      Compile(network, {"test"}, &stored);
      return stored;
    };
    const std::string first = test::MakeInSecondProcess(/*filling=*/0x55, store);
    EXPECT_FALSE(first.empty());
    EXPECT_TRUE(first == test::MakeInSecondProcess(/*filling=*/0xAA, store)) << "network " << i;
  }
}

// Gives all tensors with one image this number of images.
void SetBatch(test::ZunaGraph& network, uint32_t batch) {
  const auto set = [&](qir::Tensor& tensor) {
    if (tensor.shape.GetRank() > 1 && tensor.shape[0] == 1) tensor.shape[0] = batch;
  };
  for (qir::Input* input : network.graph.inputs) set(*input);
  for (qir::Layer& layer : network.graph) {
    for (qir::OpResult& result : layer.GetOutputs()) set(result);
  }
}

// A network whose batch is dynamic is compiled once, and then run with several numbers of images.
TEST_P(ZunaBackendTest, RunsAnyBatchWithoutCompilingAgain) {
  uint32_t count = 0;
  for (const test::ZunaLayer& layer : test::kLayers) {
    for (const auto type : {qir::DataType::Float16, qir::DataType::UInt8Asymmetric}) {
      SCOPED_TRACE(fmt::format("{}, {}", layer.name, qir::GetBaseTypeName(type)));
      // Returns a network of this layer, or nullptr if the layer can't have the type.
      const auto make = [&](uint32_t batch) {
        auto graph = std::make_unique<test::ZunaGraph>(type, target);
        qir::Tensor* result = layer.add(*graph);
        if (!result) return decltype(graph)();
        graph->AddOutput(result);
        SetBatch(*graph, batch);
        return graph;
      };

      // Compile the network with a dynamic batch, unless ZUNA refuses it or no input has become
      // dynamic.
      const auto dynamic = make(qir::kDynamic);
      if (!dynamic || !IsTaken(*dynamic)) continue;
      std::vector<bool> isDynamic;  // by input
      for (const qir::Input* input : dynamic->graph.inputs) {
        isDynamic.push_back(input->shape.IsDynamic());
      }
      if (!llvm::is_contained(isDynamic, true)) continue;
      ++count;
      const auto runtime = Compile(*dynamic).runtime;
      ASSERT_TRUE(runtime);

      // Run it with several numbers of images, and at last with the first one again.
      const auto run = [&](uint32_t batch) {
        test::NetworkExample example(make(batch)->graph);
        example.isOpen = isDynamic;
        const auto computed = example.Infer(*runtime);
        return computed ? Compare({{}, example.outputShapes, example.outputs, *computed})
                        : INFINITY;
      };
      for (const uint32_t batch : {1, 3, 16, 1}) {
        EXPECT_LE(run(batch), kOneStep * layer.steps) << batch << " images";
      }

      // A command computes up to 255 images, so 256 must be refused. Nothing is computed then, so
      // the example needs no right numbers, and takes those for one image.
      test::NetworkExample tooMany(make(1)->graph);
      tooMany.isOpen = isDynamic;
      tooMany.SetShapes(make(256)->graph);
      EXPECT_FALSE(tooMany.Infer(*runtime));
    }
  }
  EXPECT_GT(count, 10u);
}

// The batch is dynamic, but not that of the filter, which is an input and has zero points. ZUNA
// converts it to integers without zero points first. The command for that must process one image,
// however many the others have. Otherwise, it leaves the memory of the filter.
TEST_P(ZunaBackendTest, ConvertsAFilterForAnyBatch) {
  constexpr uint32_t kChannels = 64;
  const auto make = [&](uint32_t batch) {
    auto network = std::make_unique<test::ZunaGraph>(qir::DataType::UInt8Asymmetric, target);
    qir::Tensor* images = network->AddInput({batch, 5, 5, kChannels});
    qir::Tensor* filter = network->AddInput({1, 1, 1, kChannels});
    qir::Tensor* bias = network->MakeBias(images, filter, kChannels);
    network->AddOutput(network->Convolve<qir::DepthwiseConv2DLayer>(images, filter, bias, {1, 1},
                                                                    /*range=*/2));
    return network;
  };
  const auto dynamic = make(qir::kDynamic);
  const auto runtime = Compile(*dynamic).runtime;
  ASSERT_TRUE(runtime);

  for (const uint32_t batch : {1, 3, 255}) {
    test::NetworkExample example(make(batch)->graph);
    example.isOpen = {true, false};
    const auto computed = example.Infer(*runtime);
    ASSERT_TRUE(computed) << batch << " images";
    EXPECT_LE(Compare({{}, example.outputShapes, example.outputs, *computed}), kOneStep);
  }
}

// ZUNA reorders the weights of a filter that is an input. The commands for that can't run if the
// batch is dynamic, so the convolution must be refused before it is compiled.
TEST_P(ZunaBackendTest, RefusesToReorderWeightsIfTheBatchIsDynamic) {
  for (const uint32_t batch : {1u, qir::kDynamic}) {
    test::ZunaGraph network(qir::DataType::Float16, target);
    qir::Tensor* images = network.AddInput({batch, 5, 5, 32});
    qir::Tensor* filter = network.AddInput({1, 3, 3, 32});
    qir::Tensor* bias = network.MakeBias(images, filter, 32);
    network.AddOutput(network.Convolve<qir::DepthwiseConv2DLayer>(images, filter, bias, {3, 3}));
    EXPECT_EQ(IsTaken(network), batch == 1);
  }
}

INSTANTIATE_TEST_SUITE_P(Generations, ZunaBackendTest, kPhones);

}  // namespace
}  // namespace quiren::zuna::V1_X
