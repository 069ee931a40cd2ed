// Runs networks on the simulated KIPU, the chip's vector processor. On machines with Kolvex, the
// driver system for accelerators, it runs the KIPU's commands. On others, the KIPU's own library
// does, which is called the player.

#include <sys/wait.h>

#include <deque>
#include <thread>

#include "proprietary/backends/kipu/platform/KIPUMemoryMgr.h"
#include "proprietary/platforms/devices/kolvex/KolvexEngine.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/CompiledNetworkLoader.h"
#include "quiren/proprietary/kipu/Section.h"
#include "runtime/Device.h"
#include "tests/support/ConvolutionTest.h"
#include "tests/support/KipuNetwork.h"
#include "tests/support/ProfileLog.h"

namespace quiren::test {
namespace {

constexpr const char* kMachines[] = {kKipuMachine, kKipuInSystem};

using Bytes = std::vector<uint8_t>;
using Results = KipuNetwork::Results;

class KipuNetworkTest : public ConvolutionTest, public testing::WithParamInterface<const char*> {
 protected:
  KipuNetworkTest() : ConvolutionTest(GetParam(), "VPU") {}
};
// "Alone" is the machine without Kolvex, and "InSystem" the one with it.
INSTANTIATE_TEST_SUITE_P(Machines, KipuNetworkTest, testing::ValuesIn(kMachines),
                         [](const auto& info) { return info.index == 0 ? "Alone" : "InSystem"; });

// Compiles, runs and stores an 8-bit convolution. A second process restores it, and must compute
// the same output.
TEST_P(KipuNetworkTest, GivesTheSameBytesInAnotherProcess) {
  ExpectSameBytesInAnotherProcess();
  // Once more with small tiles, and without a search for better ones.
  const Variable size("VYKNN_KIPU_INIT_TILE_SIZE", "256"), search("VYKNN_KIPU_MAX_AT_LOOP", "1");
  ExpectSameBytesInAnotherProcess();
}
// Runs in the process that the test above starts.
TEST_P(KipuNetworkTest, DISABLED_AfterwardsToo) { ExpectStoredBytes(); }

// Runs the convolution on a file, which holds its input and output. The last run must wait for a
// fence, by which the caller signals that the input is written.
TEST_P(KipuNetworkTest, WorksInFilesAndBehindFences) {
  ExpectWorkInFilesAndBehindFences(/*isInSystem=*/GetParam() == kKipuInSystem);
}

// The runtime has to copy inputs and outputs that lie in files which accelerators can't reach. The
// copy must wait for the caller's fence, which signals that the input is written.
TEST_P(KipuNetworkTest, WaitsForAFenceBeforeItCopies) { ExpectToWaitForAFenceBeforeItCopies(); }

// Runs convolutions in several threads, again and again. They must free all of their memory.
TEST_P(KipuNetworkTest, ManyLeaveNothingBehind) { ExpectNothingToStayBehind(); }

// Compiles a random network in another process, and returns it as stored there. The ids of tensors
// and buffers begin anew in each process, so several such networks have the same ones.
Bytes StoreInAnotherProcess(uint32_t seed) {
  const std::string path = testing::TempDir() + "kipu-network-" + std::to_string(getpid());
  const pid_t process = fork();
  if (process == 0) {
    RandomZunaNetwork network = KipuNetwork::MakeRandom(seed);
    const auto runtime = KipuNetwork::Compile(network);
    Bytes stored;
    const bool isStored = runtime && runtime->WriteCompiledNetwork(stored);
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(stored.data()), stored.size());
    _exit(!isStored);
  }
  int status = 0;
  waitpid(process, &status, 0);
  EXPECT_EQ(status, 0);
  std::ifstream file(path, std::ios::binary);
  Bytes stored(std::istreambuf_iterator<char>(file), {});
  std::filesystem::remove(path);
  return stored;
}

// One runtime restores several networks, one after another, which use the same ids. Each must run
// with its own commands, which are stored as a pattern, not with those of the network before.
TEST_P(KipuNetworkTest, EachOfARuntimesNetworksHasItsOwnPattern) {
  const uint32_t seeds[] = {1, 5, 1};  // these networks have 8-bit elements
  const auto runtime = Runtime::CreateDefault();
  for (const uint32_t seed : seeds) {
    const Bytes stored = StoreInAnotherProcess(seed);
    RandomZunaNetwork network = KipuNetwork::MakeRandom(seed);
    const NetworkExample example(network.graph);
    const auto expected = KipuNetwork::Run(example, network);
    ASSERT_FALSE(expected.empty());
    ASSERT_TRUE(runtime->RestoreCompiledNetwork(stored));
    EXPECT_EQ(example.Infer(*runtime), expected);
  }
}

// A network that consists of a convolution and a softmax. Its three operations have the numbers 10
// to 12 and a name, by which the profiler's report calls them.
struct Classifier : ZunaGraph {
  explicit Classifier(qir::DataType elementType = qir::DataType::UInt8Asymmetric)
      : ZunaGraph(elementType, compiler::TargetId::ZUNA_2_0) {
    const auto name = [&](uint32_t id, const char* text) {
      builder.origin = context.CreateOrigin(id, text);
    };
    name(10, "features");
    qir::Tensor* x = AddInput({1, 8, 8, 16});
    x = Add<qir::ReLULayer>(
        {Convolve<qir::Conv2DLayer>(x, /*channels=*/10, {.height = 8, .width = 8})});
    name(11, "vector");
    qir::Shape vector = x->shape;
    vector.SetDimensions({1, 10});
    x = Add<qir::ReshapeLayer>(vector, {x});
    name(12, "classes");
    AddOutput(Add<qir::SoftMaxLayer>({type, {1, 10}, 0x1p-8f}, {x}, /*beta=*/1.0f, /*axis=*/1u));
  }
  using GraphTest::builder;
};

// The inputs must be written from the CPU's cache to memory, where the KIPU reads them. Here, the
// function of the KIPU's library that does this is replaced by one that fails.
TEST_P(KipuNetworkTest, AnInferenceFailsWhereTheKipuCantSeeItsInputs) {
  Classifier network;
  const NetworkExample example(network.graph);
  const auto runtime = KipuNetwork::Compile(network);
  ASSERT_TRUE(runtime && runtime->Prepare());
  auto& manager = static_cast<platforms::kipu_dev::KIPUMemoryMgr&>(
      runtime->GetOrCreateDevice(compiler::TargetId::KIPU)->GetMemoryManager());
  const_cast<kipu::KIPUEngineBinding&>(*manager.GetEngine()).cmm_flush =
      [](void*, kipu::EngineMemoryRecord*) { return -1; };
  EXPECT_FALSE(example.Infer(*runtime));
}

// When the network is loaded, its commands for the KIPU are passed to the driver in a buffer. The
// driver must be told that the KIPU only reads this buffer (kToDevice).
TEST(KipuWithKolvexTest, TellsTheDriverInWhichDirectionBuffersAreUsed) {
  using kolvex::Direction;
  const Machine machine(kKipuInSystem);
  RegisterAll();
  Classifier network;
  const auto runtime = KipuNetwork::Compile(network);
  ASSERT_TRUE(runtime);

  // Replace the driver's function that adds a buffer to a command by one that also notes the
  // direction.
  static std::vector<Direction> directions;
  static decltype(kolvex::KolvexLibrary::kolvexSubCmd_addCmdBuf) add;
  const auto& engine =
      static_cast<platforms::kolvex::V2_0::KolvexEngine&>(runtime->GetHostDevice());
  auto& driver = const_cast<kolvex::KolvexLibrary&>(engine.GetSession()->GetLibrary());
  add = driver.kolvexSubCmd_addCmdBuf;
  driver.kolvexSubCmd_addCmdBuf = [](kolvex::Handle command, void* buffer, Direction direction) {
    directions.push_back(direction);
    return add(command, buffer, direction);
  };

  ASSERT_TRUE(runtime->Prepare());
  EXPECT_THAT(directions, testing::ElementsAre(Direction::kToDevice));
}

// The KIPU computes the first and the last layer, and the CPU the two in between. The last layer
// subtracts the CPU's result from that of the first layer. So the KIPU's second part has to read
// what its first part has written.
TEST(KipuWithKolvexTest, APartReadsWhatAnEarlierOneHasWritten) {
  using compiler::TargetId;
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                            "devices": {"KIPU": {}, "NEON": {}}})");
  RegisterAll();
  ZunaGraph network(qir::DataType::Float32, TargetId::ZUNA_2_0);
  qir::Tensor* x = network.AddInput({1, 4, 4, 8});
  x = network.Convolve<qir::Conv2DLayer>(x, /*channels=*/8, {.padding = {1, 1, 1, 1}});
  // This layer runs on the CPU: the KIPU can't resize to the nearest element.
  qir::Tensor* y = network.Add<qir::ResizeLayer>(network.Type({1, 8, 8, 8}), {x},
                                                 qir::ResizeMode::kNearest, /*alignCorners=*/false,
                                                 /*halfPixelCenters=*/false);
  y = network.Pool<qir::MaxPool2DLayer>(y, {3, 3, {2, 2}, {.right = 1, .bottom = 1}});
  network.AddOutput(network.Add<qir::ElementWiseSubLayer>(x->shape, {x, y}));

  const NetworkExample example(network.graph);
  CompilerOptions options;
  options.targets = {TargetId::KIPU, TargetId::NEON};
  const auto runtime = compiler::Compile(network.context.GetModule(), options).runtime;
  ASSERT_TRUE(runtime && runtime->Prepare());
  // There is a compiled result for the KIPU, one for the CPU, and another one for the KIPU.
  EXPECT_EQ(runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults.size(), 3);
  const auto results = example.InferAgain(*runtime);
  ASSERT_TRUE(results);
  EXPECT_THAT((*results)[0], testing::Pointwise(testing::FloatNear(1e-5f), example.outputs[0]));
}

// Four threads compile and run the same network at once. Each must get the same results as a single
// thread before.
TEST_P(KipuNetworkTest, SeveralThreadsCompileAtOnce) {
  Classifier first;
  const NetworkExample example(first.graph);
  const Results expected = KipuNetwork::Run(example, first);
  ASSERT_FALSE(expected.empty());
  std::deque<Classifier> networks(4);
  std::vector<std::thread> threads;
  for (Classifier& network : networks) {
    threads.emplace_back([&] { EXPECT_EQ(KipuNetwork::Run(example, network), expected); });
  }
  for (std::thread& thread : threads) thread.join();
}

// In a stored network, a section tells the KIPU's device the version of the commands, and the names
// of inputs and outputs. The test changes each byte of this section. Then the network must fail,
// unless the byte doesn't matter: it must never compute something else.
TEST_P(KipuNetworkTest, DamagedSectionsGiveNoWrongNumbers) {
  Classifier network;
  const NetworkExample example(network.graph);
  Bytes stored;
  {
    const auto runtime = KipuNetwork::Compile(network);
    ASSERT_TRUE(runtime && runtime->WriteCompiledNetwork(stored));
  }
  // Calls damage(section), then runs the network. Returns std::nullopt if that fails.
  const auto run = [&](const std::function<void(Bytes&)>& damage) -> std::optional<Results> {
    auto changed = CompiledNetworkLoader::Load(stored);
    for (SectionRecord& section : changed->GetFirstGraph().mCompiledResults[0]->mRawSections) {
      if (section.GetTag() == kipu::KIPUSection::kTag) damage(section.mData);
    }
    const auto runtime = Runtime::CreateDefault();
    return runtime->SetCompiledNetwork(std::move(changed)) && runtime->Prepare()
               ? example.Infer(*runtime)
               : std::nullopt;
  };

  // Run the undamaged network, then change each byte in two ways: only the lowest bit, and all
  // bits.
  size_t size = 0, harmless = 0;
  const auto sound = run([&](Bytes& bytes) { size = bytes.size(); });
  ASSERT_TRUE(sound);
  for (size_t i = 0; i < size; ++i) {
    for (const uint8_t bits : {1, 255}) {
      const auto results = run([&](Bytes& bytes) { bytes[i] ^= bits; });
      harmless += results.has_value();
      EXPECT_TRUE(!results || results == sound) << i;
    }
  }
  // The bytes that don't matter are the lengths of seven blocks, which nobody reads. Each of them
  // was changed in two ways.
  EXPECT_EQ(harmless, 2 * 7 * sizeof(uint32_t));

  // The player only supports version 1.0 of the commands.
  EXPECT_FALSE(run([&](Bytes& bytes) { bytes = ToBytes(kipu::KIPUSection{"1.1", {}}); }));
  // An empty section is refused, too.
  EXPECT_FALSE(run([&](Bytes& bytes) { bytes.clear(); }));
}

// The profiler's report has one line for each layer, with its id and name in the model.
TEST_P(KipuNetworkTest, ProfilesNameEachLayerOnce) {
  const ProfileLog profile;
  Classifier network;
  const NetworkExample example(network.graph);
  auto runtime = KipuNetwork::Compile(network, {"--gen-debug-info"});
  ASSERT_TRUE(runtime && runtime->Prepare());
  ASSERT_TRUE(example.InferAgain(*runtime));  // runs two inferences
  runtime.reset();                            // writes the report
  const std::string report = profile.Read();
  for (const char* layer : {"OP#10 - features", "OP#11 - vector", "OP#12 - classes"}) {
    const size_t first = report.find(layer);
    EXPECT_NE(first, report.npos) << layer << report;
    EXPECT_EQ(report.find(layer, first + 1), report.npos) << report;
    // The line says 2, the number of inferences.
    EXPECT_THAT(report, testing::ContainsRegex(fmt::format(" 2, +[0-9.]+, KIPU [^\n]*{}", layer)));
  }
}

// An operation on images only uses the first 3 elements of each row, which has 4. Other layers read
// its input and its output, and need all 4.
TEST_P(KipuNetworkTest, ImagesWithShortRowsStayWholeForOtherLayers) {
  ZunaGraph network(qir::DataType::UInt8Asymmetric, compiler::TargetId::ZUNA_2_0);
  const qir::Shape type(network.type, {2, 4}, 1);
  qir::Tensor *a = network.AddInput(type), *b = network.AddInput(type);
  const auto subtract = [&](std::vector<qir::Tensor*> images, std::string_view parameters) {
    return network.Add<qir::CVCommonLayer>(images, "qcv_Absdiff", "", "",
                                           Bytes(parameters.begin(), parameters.end()));
  };
  qir::Tensor* difference = subtract({a, b}, R"({"width": 3})");
  network.AddOutput(difference);
  network.AddOutput(network.Add<qir::ReLULayer>({b}));
  network.AddOutput(subtract({difference, b}, "{}"));
  const auto runtime = KipuNetwork::Compile(network);
  ASSERT_TRUE(runtime && runtime->Prepare());
  const Bytes inputs[] = {{9, 9, 9, 9, 5, 5, 5, 5}, {1, 2, 30, 4, 5, 6, 7, 8}};
  Bytes outputs[] = {Bytes(8), Bytes(8), Bytes(8)};
  for (uint32_t i = 0; i < 2; ++i) {
    ASSERT_TRUE(runtime->SetInferenceInput(i, inputs[i].data(), 8));
  }
  for (uint32_t i = 0; i < 3; ++i) {
    ASSERT_TRUE(runtime->SetInferenceOutput(i, outputs[i].data(), 8));
  }
  ASSERT_TRUE(runtime->Inference());
  // The first output is |a - b| for the first 3 elements of each row. The second one is all of b,
  // and the third one is the difference between the other two.
  using testing::_;
  EXPECT_THAT(outputs[0], testing::ElementsAre(8, 7, 21, _, 0, 1, 2, _));
  EXPECT_EQ(outputs[1], inputs[1]);
  EXPECT_THAT(outputs[2], testing::ElementsAre(7, 5, 9, _, 5, 5, 5, _));
}

// Runs on a machine with ZUNA and the KIPU. The second generation of Kolvex runs the commands of
// both, as one command of its own. With the first one, the KIPU's own library runs the KIPU.
class KipuBesideZunaTest : public testing::TestWithParam<int> {
 protected:
  KipuBesideZunaTest() { RegisterAll(); }

 private:
  const Machine machine_{fmt::format(
      R"({{"global": {{"kolvex_present": true, "kolvex_version": {}}},
           "devices": {{"KIPU": {{}}, "ZUNA": {{"version": 2000000}}, "EDMA": {{"version": 3000000}}}}}})",
      GetParam())};
};
INSTANTIATE_TEST_SUITE_P(Systems, KipuBesideZunaTest, testing::Values(1000000, 2000000));

// Two convolutions run on ZUNA. The softmax between them runs on the KIPU, because it isn't along
// the channels, as ZUNA's would be. Each accelerator must get the results of the one before.
TEST_P(KipuBesideZunaTest, HandsResultsOn) {
  using compiler::TargetId;
  ZunaGraph network(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
  qir::Tensor* x = network.AddInput({1, 8, 8, 16});
  x = network.Convolve<qir::Conv2DLayer>(x, /*channels=*/20, {});
  x = network.Add<qir::SoftMaxLayer>({network.type, x->shape, 0x1p-8f}, {x}, /*beta=*/1.0f,
                                     /*axis=*/1u);
  network.AddOutput(network.Convolve<qir::Conv2DLayer>(x, /*channels=*/10, {}));
  const NetworkExample example(network.graph);
  CompilerOptions options;
  options.targets = {TargetId::ZUNA_2_0, TargetId::KIPU, TargetId::EDMA_3_0};
  const auto runtime = compiler::Compile(network.context.GetModule(), options).runtime;
  ASSERT_TRUE(runtime);

  // Load the network, and take the log of Kolvex's simulated driver.
  const Variable logsCommands("QUIREN_HOST_COMMANDS", "1");
  host::TakeLogTexts();
  ASSERT_TRUE(runtime->Prepare());

  // The log of Kolvex's second generation lists the parts of its command with a number for each
  // accelerator: 2 is ZUNA, 6 the KIPU, and 4 EDMA, which here copies to another memory layout.
  std::string types;
  for (const std::string& line : host::TakeLogTexts()) {
    const size_t type = line.find("type ");
    if (type != line.npos) types += line[type + 5];
  }
  const auto& results = runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults;
  if (HwConfig::IsKolvexV2()) {
    // Kolvex runs all parts of the network as a single result.
    EXPECT_EQ(types, "2642");
    EXPECT_EQ(results.size(), 1);
  } else {
    // The first generation of Kolvex can't run the KIPU. So the KIPU's part stays a result of its
    // own, between one for the parts before it and one for those behind it.
    ASSERT_EQ(results.size(), 3);
    EXPECT_EQ(results[1]->GetTargetKind(), TargetId::KIPU);
  }

  // On both machines, the numbers are right up to one step of the 8-bit output.
  const auto computed = example.Infer(*runtime);
  ASSERT_TRUE(computed);
  const float step = example.outputShapes[0].GetScale();
  EXPECT_THAT((*computed)[0],
              testing::Pointwise(testing::FloatNear(1.01f * step), example.outputs[0]));
}

}  // namespace
}  // namespace quiren::test
