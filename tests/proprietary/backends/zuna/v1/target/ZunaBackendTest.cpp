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

// Whole networks, compiled for the accelerator and run on its engine.

namespace quiren::zuna::V1_X {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using test::GraphRunner;

class ZunaBackendTest : public ZunaPhoneTest {};

TEST_P(ZunaBackendTest, RunsMobileNet) {
  test::ZunaGraph halves(qir::DataType::Float16, target);
  AddMobileNetV1(halves, 64, 16);
  EXPECT_LT(RunAndCompare(halves), 4);
  // With random weights, a step more or less grows from block to block.
  test::ZunaGraph bytes(qir::DataType::UInt8Asymmetric, target);
  AddMobileNetV1(bytes, 64, 16, 2);
  EXPECT_LT(RunAndCompare(bytes), 2.01f);
}

// What the compiler gives to the accelerator must run there.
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
      // Some functions of 16-bit numbers go through halves.
      const float unit = type == qir::DataType::Int16Symmetric ? 64 : 1.01f;
      EXPECT_LE(RunAndCompare(graph), layer.steps * unit);
    }
  }
  EXPECT_GT(count, 150u);
}

// The last row of what the first convolution gives lies outside of the second one's windows.
TEST_P(ZunaBackendTest, RunsPairsThatLeaveOutRows) {
  test::ZunaGraph graph(qir::DataType::UInt8Asymmetric, target);
  qir::Tensor* x = graph.AddInput({1, 4, 7, 32});
  x = graph.Convolve<qir::Conv2DLayer>(x, 16, {3, 3, {1, 1}, {1, 1, 1, 1}});
  graph.AddOutput(graph.Convolve<qir::Conv2DLayer>(x, 8, {3, 3, {2, 2}}));
  EXPECT_LE(RunAndCompare(graph), 1.01f);
}

// The accelerator would keep the weights of a single row as if there were 512 outputs.
TEST_P(ZunaBackendTest, KeepsFewWeightsInLittleRoom) {
  constexpr auto kByte = qir::DataType::UInt8Asymmetric, kHalf = qir::DataType::Float16;
  const std::pair<qir::DataType, qir::Dimensions> cases[] = {
      {kByte, {1, 30001}},
      {kByte, {1, 5, 5, 1200}},
      {kByte, {1, 98304}},
      {kHalf, {1, 50176}},
  };
  for (const auto& [type, dims] : cases) {
    SCOPED_TRACE(fmt::format("{} of {}", dims, qir::GetBaseTypeName(type)));
    test::ZunaGraph graph(type, target);
    qir::Tensor* x = graph.AddInput(dims);
    const uint32_t inputs = x->shape.GetNumElements();
    if (target == TargetId::ZUNA_1_5 && inputs > 65535) continue;  // refused
    // Neither half of a row has a sum that its type could hold: none may be rounded on its own.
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
              type == kByte ? 0 : 1.01f);
  }
}

TEST_P(ZunaBackendTest, AddsUpWholePicturesInLittleRoom) {
  if (target < TargetId::ZUNA_2_0) return;  // refuses so few channels
  test::ZunaGraph graph(qir::DataType::Int16Symmetric, target);
  qir::Tensor* x = graph.AddInput({1, 8, 8, 64});
  graph.AddOutput(
      graph.Add<qir::SumLayer>(graph.Type({1, 1, 1, 1}, 64), {x, graph.MakeInts({1, 2, 3})}, true));
  std::vector<uint8_t> stored;
  EXPECT_TRUE(Compile(graph, {"test"}, &stored).runtime);
  EXPECT_LT(stored.size(), x->shape.GetByteSize() * 8);
}

// Only the processor normalises in between.
TEST_P(ZunaBackendTest, SharesNetworksWithTheProcessor) {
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

// ZUNA, whose first command reads where there is no memory.
struct LostEngine : host::soc::Engine {
  LostEngine() { host::soc::SetEngine(kType, this); }
  ~LostEngine() override { host::soc::SetEngine(kType, nullptr); }
  std::unique_ptr<host::soc::Job> Start(const host::soc::SubCommand& command) override {
    auto& first = reinterpret_cast<zuna1::CommandRecord&>(command.buffers[1][0]);
    EXPECT_TRUE(first.Set(zuna1::Field::inputAddress, 0x1000));
    return engine.Start(command);
  }

  static constexpr auto kType = host::soc::EngineType::kZuna;
  Engine& engine = *host::soc::FindEngine(kType);
};

TEST_P(ZunaBackendTest, NamesAddressesWithoutMemory) {
  test::ZunaGraph network(qir::DataType::Float16, target);
  network.AddOutput(network.Add<qir::ReLULayer>({network.AddInput({1, 4, 4, 16})}));
  const test::NetworkExample example(network.graph);
  const auto runtime = Compile(network).runtime;
  ASSERT_TRUE(runtime);
  const LostEngine engine;
  host::TakeLogTexts();
  EXPECT_FALSE(example.Infer(*runtime));
  EXPECT_THAT(host::TakeLogTexts(),
              testing::Contains(testing::HasSubstr("command 1 of 1: inputAddress is 0x1000")));
}

// The compiler asks beforehand whether layers fit. When one doesn't all the same, nothing is left.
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

// Whole networks, as they are: only the softmax may be left to the processor.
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

// For profiles, when the compiler is asked for it.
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

// QUIREN_RANDOM_NETWORKS says how many.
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
    // Passes may have put a layer that isn't taken in the place of one that is.
    if (results.status == CompileStatus::kNoExecPlan) continue;
    ++taken;
    EXPECT_LE(Compare(results, getTolerance), 1.01f) << "network " << i << "\n" << layers;
  }
  if (given) std::printf("%u of %u taken\n", taken, networks);
  EXPECT_GT(taken, networks / 2);
}

// Neither what was computed before nor where tensors lie changes a number.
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

// Gives all tensors that hold one picture another number of them.
void SetBatch(test::ZunaGraph& network, uint32_t batch) {
  const auto set = [&](qir::Tensor& tensor) {
    if (tensor.shape.GetRank() > 1 && tensor.shape[0] == 1) tensor.shape[0] = batch;
  };
  for (qir::Input* input : network.graph.inputs) set(*input);
  for (qir::Layer& layer : network.graph) {
    for (qir::OpResult& result : layer.GetOutputs()) set(result);
  }
}

TEST_P(ZunaBackendTest, RunsAnyNumberOfPictures) {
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
      const auto open = make(qir::kDynamic);
      if (!open || !IsTaken(*open)) continue;
      std::vector<bool> isOpen;
      for (const qir::Input* input : open->graph.inputs) isOpen.push_back(input->shape.IsDynamic());
      if (!llvm::is_contained(isOpen, true)) continue;
      ++count;
      const auto runtime = Compile(*open).runtime;
      ASSERT_TRUE(runtime);
      const auto run = [&](uint32_t batch) {
        test::NetworkExample example(make(batch)->graph);
        example.isOpen = isOpen;
        const auto computed = example.Infer(*runtime);
        return computed ? Compare({{}, example.outputShapes, example.outputs, *computed})
                        : INFINITY;
      };
      for (const uint32_t batch : {1, 3, 16, 1}) {
        EXPECT_LE(run(batch), 1.01f * layer.steps) << batch << " pictures";
      }
      // Refused, so that nobody needs the numbers.
      test::NetworkExample tooMany(make(1)->graph);
      tooMany.isOpen = isOpen;
      tooMany.SetShapes(make(256)->graph);
      EXPECT_FALSE(tooMany.Infer(*runtime));
    }
  }
  EXPECT_GT(count, 10u);
}

INSTANTIATE_TEST_SUITE_P(Generations, ZunaBackendTest, kPhones);

}  // namespace
}  // namespace quiren::zuna::V1_X
