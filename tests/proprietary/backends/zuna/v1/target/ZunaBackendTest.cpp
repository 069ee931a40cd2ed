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
// with the plain kernels. Comparisons are in steps of the result's type.

namespace quiren::zuna::V1_X {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using test::GraphRunner;

class ZunaBackendTest : public ZunaPhoneTest {};

TEST_P(ZunaBackendTest, RunsMobileNet) {
  test::ZunaGraph halfPrecision(qir::DataType::Float16, target);
  AddMobileNetV1(halfPrecision, 64, 16);
  EXPECT_LT(RunAndCompare(halfPrecision), 4);
  // With random weights, rounding errors grow from block to block. So this network has only two.
  test::ZunaGraph quantised(qir::DataType::UInt8Asymmetric, target);
  AddMobileNetV1(quantised, 64, 16, 2);
  EXPECT_LT(RunAndCompare(quantised), 2.01f);
}

// A layer that the backend says it supports must also run.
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
      // Some functions of 16-bit integers are computed in half precision.
      const float unit = type == qir::DataType::Int16Symmetric ? 64 : 1.01f;
      EXPECT_LE(RunAndCompare(graph), layer.steps * unit);
    }
  }
  EXPECT_GT(count, 150u);
}

// The windows of the second convolution don't reach the last row of the first one's result. Both
// run as a pair that shares its tiles.
TEST_P(ZunaBackendTest, RunsPairsThatLeaveOutRows) {
  test::ZunaGraph graph(qir::DataType::UInt8Asymmetric, target);
  qir::Tensor* x = graph.AddInput({1, 4, 7, 32});
  x = graph.Convolve<qir::Conv2DLayer>(x, 16, {3, 3, {1, 1}, {1, 1, 1, 1}});
  graph.AddOutput(graph.Convolve<qir::Conv2DLayer>(x, 8, {3, 3, {2, 2}}));
  EXPECT_LE(RunAndCompare(graph), 1.01f);
}

// With a single row of input, the accelerator needs as much room for the weights as if there were
// 512 outputs. Here there are 10, and the compiled network must not become so large.
TEST_P(ZunaBackendTest, NeedsLittleRoomForTheWeightsOfFewOutputs) {
  constexpr auto kUInt8 = qir::DataType::UInt8Asymmetric, kHalf = qir::DataType::Float16;
  const std::pair<qir::DataType, qir::Dimensions> cases[] = {
      {kUInt8, {1, 30001}},
      {kUInt8, {1, 5, 5, 1200}},
      {kUInt8, {1, 98304}},
      {kHalf, {1, 50176}},
  };
  for (const auto& [type, dims] : cases) {
    SCOPED_TRACE(fmt::format("{} of {}", dims, qir::GetBaseTypeName(type)));
    test::ZunaGraph graph(type, target);
    qir::Tensor* x = graph.AddInput(dims);
    const uint32_t inputs = x->shape.GetNumElements();
    if (target == TargetId::ZUNA_1_5 && inputs > 65535) continue;  // refused
    // The sums of both halves of a row are larger than the result's type can hold. So the compiler
    // may not compute and round them separately.
    qir::Tensor* filter = graph.MakeConstant(graph.Type({10, inputs}, 3), [&](size_t i) {
      return i % inputs < inputs / 2 ? 3 : -2.75f;
    });
    graph.AddOutput(graph.Add<qir::FullyConnectedLayer>(
        graph.Type({1, 10}, 16'000), {x, filter, graph.MakeBias(x, filter, 10)}));
    const test::NetworkExample example(graph.graph, GraphRunner::Functions::kExact, 0.9f);
    std::vector<uint8_t> stored;
    const auto runtime = Compile(graph, {"test"}, &stored).runtime;
    ASSERT_TRUE(runtime);
    EXPECT_LT(stored.size(), 8 * filter->shape.GetByteSize());
    const auto computed = example.Infer(*runtime);
    ASSERT_TRUE(computed);
    EXPECT_LE(Compare({{}, example.outputShapes, example.outputs, *computed}),
              type == kUInt8 ? 0 : 1.01f);
  }
}

// The compiled network must not be much larger than the image.
TEST_P(ZunaBackendTest, NeedsLittleRoomForSumsOfWholeImages) {
  if (target < TargetId::ZUNA_2_0) return;  // refuses so few channels
  test::ZunaGraph graph(qir::DataType::Int16Symmetric, target);
  qir::Tensor* x = graph.AddInput({1, 8, 8, 64});
  graph.AddOutput(
      graph.Add<qir::SumLayer>(graph.Type({1, 1, 1, 1}, 64), {x, graph.MakeInts({1, 2, 3})}, true));
  std::vector<uint8_t> stored;
  EXPECT_TRUE(Compile(graph, {"test"}, &stored).runtime);
  EXPECT_LT(stored.size(), x->shape.GetByteSize() * 8);
}

// ZUNA runs both convolutions, but only the CPU (NEON) runs the normalisation between them.
TEST_P(ZunaBackendTest, SharesNetworksWithTheCpu) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, target);
  qir::Tensor* x = network.AddInput({1, 8, 8, 16});
  x = network.Convolve<qir::Conv2DLayer>(x, 20, {});
  qir::Tensor* axis = network.context.CreateConstant<int32_t>({qir::DataType::Int32, {}}, {3});
  x = network.Add<qir::L2NormLayer>({network.type, x->shape.dims(), 0x1p-7f, 128}, {x, axis});
  network.AddOutput(network.Convolve<qir::Conv2DLayer>(x, 10, {}));
  const test::NetworkExample example(network.graph);
  const auto runtime = Compile(network, {"test"}, nullptr, {target, TargetId::NEON}).runtime;
  ASSERT_TRUE(runtime);
  const auto& results = runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults;
  EXPECT_EQ(results.front()->GetTargetKind(), TargetId::KOLVEX_2_0);
  EXPECT_EQ(results[1]->GetTargetKind(), TargetId::NEON);
  EXPECT_EQ(results.back()->GetTargetKind(), TargetId::KOLVEX_2_0);
  const auto computed = example.Infer(*runtime);
  ASSERT_TRUE(computed);
  EXPECT_LE(Compare({{}, example.outputShapes, example.outputs, *computed}), 1.01f);
}

// A simulated ZUNA whose first command reads from an address without memory.
struct WrongAddressSimulator : host::soc::Simulator {
  WrongAddressSimulator() { host::soc::SetSimulator(kType, this); }
  ~WrongAddressSimulator() override { host::soc::SetSimulator(kType, nullptr); }
  std::unique_ptr<host::soc::Job> Start(const host::soc::SubCommand& command) override {
    auto& first = reinterpret_cast<zuna1::CommandRecord&>(command.buffers[1][0]);
    EXPECT_TRUE(first.Set(zuna1::Field::inputAddress, 0x1000));
    return simulator.Start(command);
  }

  static constexpr auto kType = host::soc::AcceleratorType::kZuna;
  Simulator& simulator = *host::soc::FindSimulator(kType);
};

TEST_P(ZunaBackendTest, LogsWhichCommandReadsFromAWrongAddress) {
  test::ZunaGraph network(qir::DataType::Float16, target);
  network.AddOutput(network.Add<qir::ReLULayer>({network.AddInput({1, 4, 4, 16})}));
  const test::NetworkExample example(network.graph);
  const auto runtime = Compile(network).runtime;
  ASSERT_TRUE(runtime);
  const WrongAddressSimulator simulator;
  host::TakeLogTexts();
  EXPECT_FALSE(example.Infer(*runtime));
  EXPECT_THAT(host::TakeLogTexts(),
              testing::Contains(testing::HasSubstr("command 1 of 1: inputAddress is 0x1000")));
}

// This layer doesn't fit the accelerator. The compiler would have asked beforehand, which the test
// leaves out.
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
  ASSERT_TRUE(task.IsReady());
  EXPECT_EQ(task.TakeResult(), nullptr);
}

// ZUNA takes all layers but the softmax, which may be left to the CPU.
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
  uint32_t number = 0;
  for (qir::Layer& layer : network.graph) {
    layer.origin = network.context.CreateOrigin(number++, layer.GetKindName());
  }
  const std::string arguments[] = {"test", "--gen-debug-info"};
  CompilerOptions options(*GlobalOptions().Parse(arguments));
  options.targets = {target};
  const auto runtime = compiler::Compile(network.context.GetModule(), options).runtime;
  ASSERT_TRUE(runtime);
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
  EXPECT_EQ(names, "0: Conv2DLayer ReLULayer\n1: TransposeLayer\n");
}

// QUIREN_RANDOM_NETWORKS says how many, and QUIREN_FIRST with which one to begin.
TEST_P(ZunaBackendTest, RunsRandomNetworks) {
  const char* given = std::getenv("QUIREN_RANDOM_NETWORKS");
  const uint32_t networks = given ? std::atoi(given) : 100;
  const char* start = std::getenv("QUIREN_FIRST");
  const uint32_t first = start ? std::atoi(start) : 0;
  uint32_t taken = 0;
  for (uint32_t i = first; i < first + networks; ++i) {
    test::RandomZunaNetwork network(i, target, test::RandomZunaNetwork::Purpose::kNumbers);
    if (!network.IsTaken()) continue;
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

    for (const char* option : {"--disable-gba", "--l1-size-kb=1024"}) {
      test::RandomZunaNetwork again(i, target, purpose);
      const auto changed = Compile(again, {"test", option}).runtime;
      ASSERT_TRUE(changed);
      EXPECT_EQ(example.Infer(*changed), expected) << option;
    }
  }
}

// Each network is compiled in two other processes, whose new memory is filled with different bytes.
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
    const std::string first = test::MakeInSecondProcess(0x55, store);
    EXPECT_FALSE(first.empty());
    EXPECT_TRUE(first == test::MakeInSecondProcess(0xAA, store)) << "network " << i;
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
      const auto make = [&](uint32_t batch) {
        auto graph = std::make_unique<test::ZunaGraph>(type, target);
        qir::Tensor* result = layer.add(*graph);
        if (!result) return decltype(graph)();
        graph->AddOutput(result);
        SetBatch(*graph, batch);
        return graph;
      };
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
      const auto run = [&](uint32_t batch) {
        test::NetworkExample example(make(batch)->graph);
        example.isOpen = isDynamic;
        const auto computed = example.Infer(*runtime);
        return computed ? Compare({{}, example.outputShapes, example.outputs, *computed})
                        : INFINITY;
      };
      for (const uint32_t batch : {1, 3, 16, 1}) {
        EXPECT_LE(run(batch), 1.01f * layer.steps) << batch << " images";
      }
      // 256 images are refused. So the numbers of the example, which has one image, don't matter.
      test::NetworkExample tooMany(make(1)->graph);
      tooMany.isOpen = isDynamic;
      tooMany.SetShapes(make(256)->graph);
      EXPECT_FALSE(tooMany.Infer(*runtime));
    }
  }
  EXPECT_GT(count, 10u);
}

INSTANTIATE_TEST_SUITE_P(Generations, ZunaBackendTest, kPhones);

}  // namespace
}  // namespace quiren::zuna::V1_X
