// Runs networks on the first generation of Kolvex, the driver system for accelerators. There, the
// commands of neighbouring compiled results are in one block of memory, called an image. A small
// processor, the MicroP, follows it and starts the accelerators.
//
// An AddingSimulator replaces the simulators of accelerators: the results of a TestNetwork compute
// sums. Transit(0) is a tensor that one result passes to another. Other numbers are inputs and
// outputs of the whole network.

#include <numeric>
#include <random>

#include "api/Registrations.h"
#include "compiler/Compiler.h"
#include "host/soc/Soc.h"
#include "proprietary/platforms/devices/microp/MicroPResult.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"
#include "tests/proprietary/platforms/devices/vpu/VPUNetwork.h"
#include "tests/runtime/RuntimeFixture.h"
#include "tests/support/AddingSimulator.h"
#include "tests/support/CallerNetwork.h"
#include "tests/support/NetworkExample.h"
#include "tests/support/ProfileLog.h"
#include "tests/support/RandomZunaNetwork.h"
#include "tests/support/ReversingSimulator.h"

namespace quiren::test {
namespace {

using platforms::kolvex::V1_0::ImageHeader;
using platforms::kolvex::V1_0::MicroPResult;
using testing::ElementsAreArray;

class MicroPNetworkTest : public RuntimeTest {
 protected:
  MicroPNetworkTest() {
    RegisterAll();
    TestDevice::Register(TargetId::QVM);
  }

  // Loads a network with one result after another, for these targets. Each result adds 1, 2, 3 and
  // 4 to the four elements of its input.
  void LoadChain(std::initializer_list<TargetId::Kind> kinds) {
    TestNetwork network;
    uint32_t i = 0;
    for (const TargetId::Kind kind : kinds) {
      const uint64_t input = i == 0 ? 0 : Transit(i),
                     output = i + 1 == kinds.size() ? 0 : Transit(i + 1);
      network.Add(kind, {{input}}, {{output}}, {{1, 2, 3, 4}});
      ++i;
    }
    Load(network);
  }
  // Returns the network's result number `i`, which must be a folded one: it replaces one or more
  // results, which the MicroP runs from one image.
  const MicroPResult& GetFolded(size_t i) const {
    return static_cast<const MicroPResult&>(
        *runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults[i]);
  }
  // Runs the network, and returns its output.
  Vector Add(const Vector& input) {
    Vector output(4);
    EXPECT_TRUE(BindInput(0, input) && BindOutput(0, output));
    EXPECT_TRUE(runtime->Inference(0, 0, &status));
    return output;
  }

  const Machine machine_{R"({"global": {"kolvex_present": true, "kolvex_version": 1000000},
                             "devices": {"ZUNA": {"version": 2000000, "amount": 2},
                                         "EDMA": {"version": 2000000}}})"};
};

// Three results for ZUNA stand between two for the QVM. They are folded into one, and become the
// three sub-commands of an image.
TEST_F(MicroPNetworkTest, NeighboursRunFromOneImage) {
  const AddingSimulator simulator;
  LoadChain(
      {TargetId::QVM, TargetId::ZUNA_2_0, TargetId::ZUNA_2_0, TargetId::ZUNA_2_0, TargetId::QVM});
  ASSERT_EQ(runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults.size(), 3u);
  const MicroPResult& folded = GetFolded(1);

  // The image begins with an ImageHeader. Its first 8 bytes are always these, and byte 16 is always
  // 1. At offset 28, it has the number of cores (0x40000000 stands for one core), and then the
  // number of sub-commands.
  const uint8_t* image = folded.GetImage();
  EXPECT_THAT(std::vector(image, image + 8),
              ElementsAreArray({0x31, 0xC2, 0x09, 0xE3, 0xEC, 0x70, 0x20, 0x3D}));
  EXPECT_EQ(image[16], 1);
  uint32_t words[2];
  std::memcpy(words, image + 28, sizeof(words));
  EXPECT_THAT(words, testing::ElementsAre(0x40000000, 3));

  // The second sub-command waits for the first one, and the third for the second. `successors`
  // lists for each sub-command how many wait for it, and which ones. `counts` has the number of
  // those that each one waits for. So `successors` has {1, 1} for the first sub-command, {1, 2} for
  // the second and {0} for the third.
  const ImageHeader& header = folded.GetHeader();
  uint32_t successors[5], counts[3];
  std::memcpy(successors, image + header.successors, sizeof(successors));
  std::memcpy(counts, image + header.predecessorCounts, sizeof(counts));
  EXPECT_THAT(successors, testing::ElementsAre(1, 1, 1, 2, 0));
  EXPECT_THAT(counts, testing::ElementsAre(0, 1, 1));

  // All five results together add 5, 10, 15 and 20.
  EXPECT_EQ(Add({10, 20, 30, 40}), (Vector{15, 30, 45, 60}));
  EXPECT_EQ(Add({1, 1, 1, 1}), (Vector{6, 11, 16, 21}));
}

// The device refuses an image that doesn't begin with the right bytes. Once it does again, it runs.
TEST_F(MicroPNetworkTest, LogsThatAnImageIsDamaged) {
  LoadChain({TargetId::QVM, TargetId::ZUNA_2_0, TargetId::QVM});
  const MicroPResult& folded = GetFolded(1);
  const Vector input = {1, 2, 3, 4};
  Vector output(4);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output));

  folded.GetHeader().magic ^= 1;  // changes a bit of the first bytes
  host::TakeLogTexts();
  EXPECT_FALSE(runtime->Inference());
  EXPECT_THAT(host::TakeLogTexts(),
              testing::Contains(testing::HasSubstr("are corrupted. magic number")));

  folded.GetHeader().magic ^= 1;
  const AddingSimulator simulator;
  EXPECT_TRUE(runtime->Inference());
}

// The caller's wishes about speed and power are written into the image.
TEST_F(MicroPNetworkTest, TellsTheMicroPWhatTheCallerAsksFor) {
  const AddingSimulator simulator;
  LoadChain({TargetId::QVM, TargetId::ZUNA_2_0, TargetId::ZUNA_2_0, TargetId::QVM});
  QoSInfo& wanted = runtime->GetQoSInfo();
  wanted.Priority = 20;
  wanted.AbortTime = 30'000;
  wanted.Deadline = 40'000;
  wanted.ProcessId = 50'000;
  wanted.GetOrCreateDeviceQoS(TargetId::ZUNA_2_0).boostValue = 60;

  // The only flag that the caller can set asks the MicroP to save power. It must be gone in the
  // next inference, which asks for top speed.
  const ImageHeader& header = GetFolded(1).GetHeader();
  for (const uint8_t preference : {/*kSavePower*/ 1, /*kTopSpeed*/ 2}) {
    wanted.Preference = preference;
    Add({0, 0, 0, 0});  // runs the network, which writes the wishes into the image
    EXPECT_EQ(header.flags, preference == 1);
  }

  EXPECT_EQ(header.priority, 20);
  EXPECT_EQ(header.abortTime, 30'000);
  EXPECT_EQ(header.deadline, 40'000);
  EXPECT_EQ(header.processId, 50'000);
  EXPECT_EQ(GetFolded(1).GetSubCommand(1).boostValue, 60);
}

// To measure the time of each operation, the accelerators run one command at a time. The next
// inference runs all at once again.
TEST_F(MicroPNetworkTest, ProfilesOperationsAndGoesOn) {
  const AddingSimulator simulator;
  LoadChain({TargetId::QVM, TargetId::ZUNA_2_0, TargetId::ZUNA_2_0, TargetId::QVM});
  {
    const Variable profiles("VYKNN_PER_OP_PROFILE", "1");
    // Each of the four results has added 1, 2, 3 and 4.
    EXPECT_EQ(Add({0, 0, 0, 0}), (Vector{4, 8, 12, 16}));
  }
  EXPECT_EQ(Add({1, 0, 0, 0}), (Vector{5, 8, 12, 16}));
}

// The profiler's report has one line for each result that was folded, with its time in all three
// inferences. These are results 0, 1 and 3, since result 2 is for the QVM.
TEST_F(MicroPNetworkTest, ProfilesAddUpTheTimesOfEachMember) {
  const ProfileLog profile(/*timesOperations=*/false);
  const AddingSimulator simulator;
  LoadChain({TargetId::ZUNA_2_0, TargetId::ZUNA_2_0, TargetId::QVM, TargetId::ZUNA_2_0});
  for (int i = 0; i < 3; ++i) Add({0, 0, 0, 0});
  runtime.reset();  // writes the report
  const std::string report = profile.Read();
  for (const int member : {0, 1, 3}) {
    // 3 is how often the result ran. Behind it comes its average time.
    EXPECT_THAT(report,
                testing::ContainsRegex(fmt::format(" 3, +[0-9.]+, ZUNA - subgraph#{} \n", member)));
  }
}

// Runs 3000 images in which up to three random bytes are changed. That may fail, but mustn't harm
// the process: the driver and the accelerators check all that an image says.
TEST_F(MicroPNetworkTest, DamagedImagesDoNoHarm) {
  const AddingSimulator simulator;
  LoadChain({TargetId::QVM, TargetId::ZUNA_2_0, TargetId::ZUNA_2_0, TargetId::QVM});
  Add({0, 0, 0, 0});  // writes the addresses of tensors into the code
  const MicroPResult& folded = GetFolded(1);
  const std::vector<uint8_t> intact(folded.GetImage(), folded.GetImage() + folded.imageSize);
  std::mt19937 random(/*seed=*/1);
  int failures = 0;
  for (int i = 0; i < 3000; ++i) {
    for (uint32_t changes = 1 + random() % 3; changes > 0; --changes) {
      folded.GetImage()[random() % intact.size()] = random();
    }
    folded.instance->Flush(folded.image.get());
    failures += folded.instance->Run(folded.image.get()) == 0;
    std::memcpy(folded.GetImage(), intact.data(), intact.size());
    host::TakeLogTexts();
  }
  // More than 500 runs must fail, and more than 500 must succeed.
  EXPECT_GT(failures, 500);
  EXPECT_LT(failures, 2500);
}

// The network computes in half precision. EDMA, the copy engine, converts its input and output. The
// interpreter does so on a machine without EDMA, and must get the same numbers.
TEST(MicroPOthersTest, EdmaConvertsForTheCpu) {
  // Returns what the network computes on a machine with a CPU and `others`, further devices.
  const auto run = [](const std::string& others) {
    const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 1000000},
                              "devices": {"NEON": {"version": 1000000})" +
                          others + "}}");
    RegisterAll();
    return CallerNetwork(/*isRelaxed=*/true).Run(/*target=*/"");
  };
  const std::vector<float> expected = run("");
  EXPECT_EQ(run(R"(, "EDMA": {"version": 2000000})"), expected);
  EXPECT_EQ(run(R"(, "EDMA": {"version": 3000000})"), expected);
}

// EDMA and ZUNA have L1, the memory on the chip, at different addresses. EDMA converts the tensors
// to ZUNA's memory layout. The profiler's report lists its work as that of no operation of the
// model.
TEST(MicroPOthersTest, EdmaConvertsForZuna) {
  const ProfileLog profile;
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 1000000,
                                       "tcm_size_kb": 512},
                            "devices": {"ZUNA": {"version": 2000000},
                                        "EDMA": {"version": 2000000}}})");
  RegisterAll();
  const TestOperand x = {.type = QUIREN_TENSOR_QUANT8_ASYMM,
                         .dimensions = {1, 3, 5, 7},
                         .isInput = true,
                         .scale = 0.5f,
                         .zeroPoint = 100};
  TestOperand y = x;
  y.isInput = false;
  TestModel model(QUIREN_RELU, {x}, std::vector{y});
  model.Finish();
  CompilationPtr compilation = Create(&model.model);
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);

  // The bytes 50 to 154 are the 1 * 3 * 5 * 7 elements of the input. The zero point is 100, so the
  // ReLU changes all bytes below 100 to 100.
  Bytes input(105), expected;
  std::iota(input.begin(), input.end(), 50);
  for (const uint8_t value : input) expected.push_back(std::max<uint8_t>(value, 100));
  EXPECT_EQ(Infer(Start(compilation), {input}, {input})[0], expected);
  compilation.reset();  // destroys the runtime, which writes the report
  EXPECT_THAT(profile.Read(),
              AllOf(testing::HasSubstr("EDMA - subgraph#0 location#N/A: Data Conversion/Relayout"),
                    testing::HasSubstr("ZUNA - subgraph#1 location#0: RELU\n")));
}

// The VPU, a DSP for images, computes the difference between its input and 100.
TEST(MicroPOthersTest, TheVpuComputes) {
  const ProfileLog profile;
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 1000000},
                            "devices": {"VPU": {"version": 2000000,
                                                "attributes": {"microp-support": true}}}})");
  RegisterAll();
  VPUNetwork network;
  auto runtime = Runtime::CreateDefault();
  ASSERT_TRUE(runtime->SetCompiledNetwork(network.Make()) && runtime->Prepare());
  EXPECT_EQ(runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults[0]->GetTargetKind(),
            TargetId::KOLVEX_1_0);
  Bytes input(VPUNetwork::kSize, 50), output(VPUNetwork::kSize);
  ASSERT_TRUE(runtime->SetInferenceInput(0, input.data(), input.size()));
  ASSERT_TRUE(runtime->SetInferenceOutput(0, output.data(), output.size()));
  ASSERT_TRUE(runtime->Inference());
  EXPECT_THAT(output, testing::Each(50));  // |50 - 100|
  runtime.reset();
  // The report has one line for the whole result: this generation of the VPU doesn't count the
  // cycles of each operation.
  EXPECT_THAT(profile.Read(), testing::HasSubstr(", VPU - subgraph#0\n"));
}

// Two results of a damaged network have the same command number, so the VPU's driver only keeps the
// command of the second one. The MicroP mustn't run that command for both.
TEST(MicroPOthersTest, RefusesResultsWithTheSameVpuCommand) {
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 1000000},
                            "devices": {"VPU": {"version": 2000000,
                                                "attributes": {"microp-support": true}}}})");
  RegisterAll();
  VPUNetwork first, second;
  second.codeId = VPUNetwork::kCode;  // the command number that `first` has, too
  auto network = first.Make();
  second.AddTo(network->GetFirstGraph());
  const auto runtime = Runtime::CreateDefault();
  EXPECT_FALSE(runtime->SetCompiledNetwork(std::move(network)) && runtime->Prepare());
}

// Compares random networks on ZUNA with the second generation of Kolvex, which runs them without
// the MicroP. The results must be the same on one core and on two, with each strategy for placing
// tensors in L1, and whichever core is faster. QUIREN_RANDOM_NETWORKS sets the number of networks.
TEST(MicroPZunaTest, GivesTheNumbersOfTheSecondGeneration) {
  constexpr TargetId::Kind kTarget = TargetId::ZUNA_2_0;
  // Returns the configuration of a machine with this version of Kolvex, such as 1000000 for the
  // first generation.
  const auto makeMachine = [](int kolvex) {
    return fmt::format(R"({{"global": {{"kolvex_present": true, "kolvex_version": {}}},
                            "devices": {{"ZUNA": {{"version": 2000000, "amount": 2}}}}}})",
                       kolvex);
  };
  const auto compile = [](RandomZunaNetwork& network, uint8_t cores) {
    const std::string arguments[] = {"test", "--disable-gba"};
    CompilerOptions options(*GlobalOptions().Parse(arguments));
    options.targets = {kTarget};
    options.zunaCores = cores;
    options.l1Size = 256 << 10;
    return compiler::Compile(network.context.GetModule(), options).runtime;
  };
  const char* wanted = std::getenv("QUIREN_RANDOM_NETWORKS");
  const int count = wanted ? std::atoi(wanted) : 15;
  int split = 0;  // how many loaded results were divided among two cores
  for (int seed = 1; seed <= count; ++seed) {
    SCOPED_TRACE(fmt::format("seed {}", seed));
    std::optional<std::vector<NetworkExample::Values>> expected;
    std::optional<NetworkExample> example;

    // Compute the expected numbers with the second generation, on one core.
    {
      const Machine machine(makeMachine(2000000));
      RegisterAll();
      RandomZunaNetwork network(seed, kTarget, RandomZunaNetwork::Purpose::kNumbers);
      if (!network.IsTaken()) continue;
      example.emplace(network.graph);
      const auto runtime = compile(network, /*cores=*/1);
      ASSERT_TRUE(runtime && runtime->Prepare());
      expected = example->Infer(*runtime);
      ASSERT_TRUE(expected);
    }

    // Compile the same network for the first generation and two cores, and store it.
    const Machine machine(makeMachine(1000000));
    RegisterAll();
    RandomZunaNetwork network(seed, kTarget, RandomZunaNetwork::Purpose::kNumbers);
    const auto compiled = compile(network, /*cores=*/2);
    std::vector<uint8_t> stored;
    ASSERT_TRUE(compiled && compiled->WriteCompiledNetwork(stored));
    // Loads the stored network, and returns what it computes on one or two cores.
    const auto restoreAndInfer = [&](uint8_t cores) {
      const auto runtime = Runtime::CreateDefault();
      runtime->GetSettings().coreMode = cores;
      if (!runtime->RestoreCompiledNetwork(stored) || !runtime->Prepare()) {
        return decltype(expected)();
      }
      for (const auto& result : runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults) {
        const auto* folded = dynamic_cast<const MicroPResult*>(result.get());
        split += folded && folded->GetHeader().cores == ImageHeader::kTwoCores;
      }
      return example->Infer(*runtime);
    };

    EXPECT_EQ(restoreAndInfer(1), expected);
    {
      const Variable profiles("VYKNN_PER_OP_PROFILE", "1");
      EXPECT_EQ(restoreAndInfer(1), expected) << "command by command";
    }
    // Each variable turns on a strategy for keeping a core from overwriting tensors that the other
    // one needs. VYKNN_NONE doesn't exist, so it stands for the default strategy.
    for (const char* strategy :
         {"VYKNN_NONE", "VYKNN_ZUNA_ENABLE_ICREMAPPER", "VYKNN_ENABLE_BITMAP_REMAPPER"}) {
      const Variable variable(strategy, "1");
      EXPECT_EQ(restoreAndInfer(2), expected) << strategy;
      const ReversingSimulator simulator;  // the last core runs first
      EXPECT_EQ(restoreAndInfer(2), expected) << strategy;
    }
  }
  // If two cores seldom share the work, the comparison says little about them.
  EXPECT_GT(split, count);
}

// If two cores share the work, some tensors need buffers of their own. Here the network has two
// compiled results, and one of these tensors in the second one is too large for the memory, so a
// single core does all the work. Then the other buffers of both results must be free again.
TEST(MicroPZunaTest, ASingleCoreTakesNoMemoryForASecondOne) {
  // Where addresses have 32 bits, a network with a tensor of 8 GiB isn't loaded at all.
  if (sizeof(void*) == 4) GTEST_SKIP();
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 1000000},
                            "devices": {"ZUNA": {"version": 2000000, "amount": 2}}})");
  RegisterAll();
  const auto compile = [](RandomZunaNetwork& network) {
    CompilerOptions options(*GlobalOptions().Parse(std::vector<std::string>{"test"}));
    options.targets = {TargetId::ZUNA_2_0};
    return compiler::Compile(network.context.GetModule(), options).runtime;
  };
  size_t tensors = 0;  // how many the second result has
  // Loads the network for `cores` cores, and returns how many bytes it takes. Tensor number
  // `tooLarge` of the second result gets a size of 8 GiB, unless `tooLarge` is -1.
  const auto load = [&](uint8_t cores, int tooLarge) {
    const uint64_t bytesBefore = host::soc::CountBytes();
    // Compile the same network twice, and add the result of one to the other. For two cores, this
    // network needs several further buffers.
    constexpr auto kPurpose = RandomZunaNetwork::Purpose::kNumbers;
    RandomZunaNetwork network(/*seed=*/39, TargetId::ZUNA_2_0, kPurpose);
    RandomZunaNetwork sameNetwork(/*seed=*/39, TargetId::ZUNA_2_0, kPurpose);
    const auto other = compile(sameNetwork), runtime = compile(network);
    dla::CompiledGraph& graph = runtime->GetCompiledNetwork()->GetFirstGraph();
    auto& second = other->GetCompiledNetwork()->GetFirstGraph().mCompiledResults[0];
    auto& objects = second->mMemoryMap.mObjectMap;
    tensors = objects.size();
    if (tooLarge >= 0) objects[tooLarge].objSize = uint64_t{1} << 33;
    dla::SetIOMapResultIndex(*second, /*index=*/1);
    graph.AddCompiledResult(std::move(second));
    runtime->GetSettings().coreMode = cores;
    EXPECT_TRUE(runtime->Prepare());
    // The code for two cores stays in the image, so don't count the image.
    const auto& folded = static_cast<const MicroPResult&>(*graph.mCompiledResults[0]);
    return host::soc::CountBytes() - bytesBefore - folded.imageSize;
  };
  const uint64_t bytesForOneCore = load(/*cores=*/1, /*tooLarge=*/-1);

  // Make one tensor after the other too large. The log only has the error below if the tensor needs
  // a buffer of its own for two cores.
  int failures = 0;
  for (size_t i = 0; i < tensors; ++i) {
    host::TakeLogTexts();
    const uint64_t bytes = load(/*cores=*/2, /*tooLarge=*/i);
    const auto texts = host::TakeLogTexts();
    if (!llvm::is_contained(texts, "ERROR: Fail to allocate memory in Remapper")) continue;
    EXPECT_EQ(bytes, bytesForOneCore) << i;
    ++failures;
  }
  EXPECT_GT(failures, 1);
}

}  // namespace
}  // namespace quiren::test
