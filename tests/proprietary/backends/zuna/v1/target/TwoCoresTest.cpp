#include "api/Registrations.h"
#include "compiler/Compiler.h"
#include "proprietary/backends/zuna/v1/multicore/SplitCode.h"
#include "proprietary/backends/zuna/v1/target/ZunaBackend.h"
#include "qir/serialization/BinaryReader.h"
#include "qir/serialization/CompiledNetworkLoader.h"
#include "qir/serialization/CompiledNetworkWriter.h"
#include "tests/api/Surroundings.h"
#include "tests/support/NetworkExample.h"
#include "tests/support/RandomZunaNetwork.h"
#include "tests/support/ReversingSimulator.h"
#include "tests/support/TestDevice.h"

namespace quiren::zuna::V1_X {
namespace {

using compiler::TargetId;
using test::ReversingSimulator;

// Returns the description of a phone with two cores of ZUNA. `kolvex` is the version of Kolvex, the
// driver system, and `version` that of ZUNA. 1005000 stands for version 1.5.
std::string MakeMachine(uint32_t kolvex, uint32_t version) {
  return fmt::format(R"({{"global": {{"kolvex_present": true, "kolvex_version": {}}},
                          "devices": {{"ZUNA": {{"version": {}, "amount": 2}}}}}})",
                     kolvex, version);
}

// Returns options to compile for `cores` cores of ZUNA. --disable-gba forbids placing the tensors
// of all compiled results together. Otherwise, other results could rely on where tensors lie, so
// that no tensor could be moved for the second core.
CompilerOptions MakeOptions(TargetId::Kind target, uint8_t cores) {
  CompilerOptions options(*GlobalOptions().Parse(std::vector<std::string>{"", "--disable-gba"}));
  options.targets = {target};
  options.zunaCores = cores;
  options.l1Size = 256 << 10;  // 256 KB
  return options;
}

// Splits a stored network that was compiled for one core, as the runtime can when it loads a
// network. Returns the stored network for two cores, or an empty vector if it can't be split.
// `strategy` says how to move tensors that one core would otherwise overwrite while the other one
// still needs them.
std::vector<uint8_t> SplitStored(std::span<const uint8_t> stored, multicore::Strategy strategy) {
  // Get the commands. The network has a single compiled result, with code for one core.
  const auto network = CompiledNetworkLoader::Load(stored);
  dla::CompiledResult& result = *network->GetFirstGraph().mCompiledResults.front();
  const dla::StaticDataRef code = result.mStaticData.at(result.GetCodeObjectId(0));
  multicore::CoreCode single{.commands = {}, .bindings = result.mCodeInfoTable[0].mBindings};
  single.commands.resize(code.size() / sizeof(zuna1::CommandRecord));
  std::memcpy(single.commands.data(), code.data(), code.size());

  // Distribute them to two cores.
  const MultiCoreSchedule schedule =
      multicore::BuildMultiCoreSchedule(single, result.mMemoryMap, /*transfers=*/{}, /*cores=*/2);
  auto split = multicore::Remap(code, single.bindings, result.mMemoryMap, &schedule, strategy);
  if (!split) return {};

  // Let the compiled result run the code of both cores. The code of each core becomes a new memory
  // object, whose id is higher than all others.
  result.mMemoryMap = std::move(split->memoryMap);
  result.mCodeInfoTable.clear();
  for (multicore::CoreCode& core : split->cores) {
    const uint64_t id = result.mMemoryMap.mObjectMap.back().objId + 1;
    const std::span<const uint8_t> bytes = core.GetBytes();
    result.mMemoryMap.AddCodeObject(id, bytes.size(), dla::kNoHandle);
    result.mStaticData[id] = bytes;
    result.mCodeInfoTable.push_back({id, std::move(core.bindings)});
  }

  // Store the network again. Its constants and code lie in `mStaticData`, not in device memory, so
  // nobody asks for addresses.
  std::vector<uint8_t> bytes;
  const auto noAddress = [](TargetId::Kind, uint64_t) -> uint8_t* { return nullptr; };
  return dla::WriteCompiledNetwork(*network, noAddress, bytes) ? bytes : std::vector<uint8_t>();
}

// Returns for how many cores the network was compiled. Its first compiled result has a command
// buffer for each.
size_t CountCores(Runtime& runtime) {
  const auto& results = runtime.GetCompiledNetwork()->GetFirstGraph().mCompiledResults;
  return results.front()->mCodeInfoTable.size();
}

// The parameters are a generation of ZUNA and its version in the description of the phone.
class TwoCoresTest : public testing::TestWithParam<std::pair<TargetId::Kind, uint32_t>> {};

// Compiles random networks for one core and for two, and runs both. Two cores must give the same
// numbers as one. That holds whichever core is faster, and for networks that are split while they
// are compiled or later. QUIREN_RANDOM_NETWORKS says how many networks there are.
TEST_P(TwoCoresTest, GiveTheNumbersOfOneCore) {
  const auto [target, version] = GetParam();
  const test::Machine machine(MakeMachine(/*kolvex=*/2000000, version));
  RegisterAll();
  using test::RandomZunaNetwork;
  const char* wanted = std::getenv("QUIREN_RANDOM_NETWORKS");
  const int count = wanted ? std::atoi(wanted) : 200;
  int split = 0, splitLater = 0, wrongWithoutWaits = 0;
  for (int seed = 1; seed <= count; ++seed) {
    SCOPED_TRACE(fmt::format("seed {}", seed));
    RandomZunaNetwork network(seed, target, RandomZunaNetwork::Purpose::kNumbers);
    if (!network.IsTaken()) continue;

    // The compiler may leave a network on one core.
    const test::NetworkExample example(network.graph);
    auto runtime =
        compiler::Compile(network.context.GetModule(), MakeOptions(target, /*cores=*/2)).runtime;
    ASSERT_TRUE(runtime);
    if (CountCores(*runtime) == 1) continue;
    ++split;

    // Compile the same network for one core. It is made anew, since compiling has changed the
    // graph.
    RandomZunaNetwork same(seed, target, RandomZunaNetwork::Purpose::kNumbers);
    const auto single =
        compiler::Compile(same.context.GetModule(), MakeOptions(target, /*cores=*/1)).runtime;
    ASSERT_TRUE(single);
    std::vector<uint8_t> storedSingle;
    ASSERT_TRUE(single->WriteCompiledNetwork(storedSingle));

    ASSERT_TRUE(single->Prepare());
    const auto expected = example.Infer(*single);
    ASSERT_TRUE(expected);
    std::vector<uint8_t> stored;
    ASSERT_TRUE(runtime->WriteCompiledNetwork(stored));
    ASSERT_TRUE(runtime->Prepare());
    EXPECT_EQ(example.Infer(*runtime), expected);

    // From now on, the simulator runs the second core first. Each stored network is loaded into a
    // new runtime, so that no earlier results are left in its memory.
    ReversingSimulator simulator;
    const auto restoreAndInfer = [&](const std::vector<uint8_t>& bytes) {
      runtime = Runtime::CreateDefault();
      return runtime->RestoreCompiledNetwork(bytes) ? example.Infer(*runtime) : std::nullopt;
    };
    EXPECT_EQ(restoreAndInfer(stored), expected);

    // Split the network that was compiled for one core, with each strategy.
    using multicore::Strategy;
    for (const Strategy strategy :
         {Strategy::kDefault, Strategy::kIntervalColoring, Strategy::kBitmap}) {
      const std::vector<uint8_t> bytes = SplitStored(storedSingle, strategy);
      if (bytes.empty()) continue;
      ++splitLater;
      EXPECT_EQ(restoreAndInfer(bytes), expected);
    }

    // When no core waits for the other one, many results must be wrong. Else this test would prove
    // nothing.
    simulator.ignoresWaits = true;
    wrongWithoutWaits += restoreAndInfer(stored) != expected;
  }
  EXPECT_GT(split, count / 20);      // enough networks were compared
  EXPECT_EQ(splitLater, split * 3);  // each of the 3 strategies splits what the compiler has split
  EXPECT_GT(wrongWithoutWaits, split / 3);
}

// For version 1 of Kolvex, the driver system, the compiler doesn't split the code for two cores. It
// must store a schedule with the code instead, by which the runtime can split it later.
TEST_P(TwoCoresTest, AreLeftToTheRuntimeOnKolvexV1) {
  const auto [target, version] = GetParam();
  const test::Machine machine(MakeMachine(/*kolvex=*/1000000, version));

  // Four convolutions that don't need each other's results, so two cores can share the work.
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, target);
  qir::Tensor* x = network.AddInput({1, 8, 8, 16});
  for (uint32_t i = 0; i < 4; ++i) {
    network.AddOutput(network.Convolve<qir::Conv2DLayer>(
        x, /*channels=*/16, {.height = 3, .width = 3, .padding = {1, 1, 1, 1}}));
  }

  // Compile them with the backend alone. It pauses for the compiler driver, but can do without it.
  const auto runtime = Runtime::CreateDefault();
  test::TestDevice device(&runtime->GetSettings());
  const CompilerOptions options = MakeOptions(target, /*cores=*/2);
  ZunaBackend backend(target, options);
  compiler::Task task = backend.Compile(network.graph, device);
  while (!task.IsReady()) task.Resume();
  const std::unique_ptr<dla::CompiledResult> result = task.TakeResult();
  ASSERT_TRUE(result);
  ASSERT_EQ(result->mCodeInfoTable.size(), 1u);  // code for one core

  // The schedule must say how much of each tensor is read and written, and have a row for each
  // command.
  const auto isSchedule = [](const SectionRecord& section) {
    return section.GetTag() == kMultiCoreScheduleSection;
  };
  const auto section = llvm::find_if(result->mRawSections, isSchedule);
  ASSERT_NE(section, result->mRawSections.end());
  const auto schedule = FromBytes<MultiCoreSchedule>(section->mData);
  ASSERT_TRUE(schedule);
  EXPECT_FALSE(schedule->tensorTransfers.mTransfers.empty());
  const dla::BufferRecord& code = result->GetCodeBuffer(0);
  EXPECT_EQ(schedule->dependencyRows.size(), code.targetSize / sizeof(zuna1::CommandRecord));

  // By this schedule, the code can be split.
  const uint8_t* bytes = device.GetMemoryManager().GetHostPtr(code.handle);
  EXPECT_TRUE(multicore::Remap({bytes, size_t(code.targetSize)},
                               result->mCodeInfoTable[0].mBindings, result->mMemoryMap,
                               &*schedule));
}

INSTANTIATE_TEST_SUITE_P(Generations, TwoCoresTest,
                         testing::Values(std::pair(TargetId::ZUNA_1_5, 1005000),
                                         std::pair(TargetId::ZUNA_1_7, 1007000),
                                         std::pair(TargetId::ZUNA_2_0, 2000000),
                                         std::pair(TargetId::ZUNA_2_1, 2001000)));

}  // namespace
}  // namespace quiren::zuna::V1_X
