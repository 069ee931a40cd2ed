#include <filesystem>

#include "compiler/TargetRegistry.h"
#include "tests/support/KipuNetwork.h"

namespace quiren::test {
namespace {

using Results = KipuNetwork::Results;

// Sets environment variables, and removes them when it is destroyed.
class Settings {
 public:
  using List = std::vector<std::pair<std::string, std::string>>;
  explicit Settings(List list) : list_(std::move(list)) {
    for (const auto& [name, value] : list_) setenv(name.c_str(), value.c_str(), 1);
  }
  ~Settings() {
    for (const auto& [name, value] : list_) unsetenv(name.c_str());
  }

 private:
  List list_;
};

// Settings that change where, when and in which tiles a network is computed, but not its results.
const Settings::List kVariants[] = {
    // Small tiles: the search for the best tiles begins with small ones, and only tries one size.
    {{"VYKNN_KIPU_INIT_TILE_SIZE", "256"}, {"VYKNN_KIPU_MAX_AT_LOOP", "1"}},
    // No room for buffers in L1 and L2.
    {{"VYKNN_KIPU_L1_MEM_HEURISTIC", "0"}, {"VYKNN_KIPU_L2_MEM_SIZE", "0"}},
    // Both of the above.
    {{"VYKNN_KIPU_L1_MEM_HEURISTIC", "0"},
     {"VYKNN_KIPU_L2_MEM_SIZE", "0"},
     {"VYKNN_KIPU_INIT_TILE_SIZE", "256"},
     {"VYKNN_KIPU_MAX_AT_LOOP", "1"}},
    // Whole inputs and outputs aren't copied to the chip just because they are small.
    {{"VYKNN_KIPU_FUSION_IO_TO_L1", "0"}},
    // Several layers run together, tile by tile: first with normal tiles, then with small ones.
    {{"VYKNN_KIPU_AUTO_FUSION", "1"}},
    {{"VYKNN_KIPU_AUTO_FUSION", "1"},
     {"VYKNN_KIPU_INIT_TILE_SIZE", "256"},
     {"VYKNN_KIPU_MAX_AT_LOOP", "1"}},
    // Commands run in the order in which they were recorded.
    {{"VYKNN_KIPU_BATCH_OUT_OF_ORDER", "0"}},
    // Developers can look at the tiles and at the use of memory.
    {{"VYKNN_KIPU_DUMP_TEMP_BUFFERS", "1"}, {"VYKNN_KIPU_DUMP_MEMORY_PEAK", "1"}},
    // The compiler records the commands a second time, because the simulated runtime says that it
    // needs more than 1/16 of L1 itself.
    {{"VYKNN_CYCLE_MEM_OPTIMIZATION", "1"}, {"QUIREN_HOST_KIPU_RESERVED", "65536,65536,32769"}},
};

class RandomNetworksTest : public testing::Test {
 protected:
  RandomNetworksTest() { RegisterAll(); }

  // Compiles once and lets the compiler write its tiles to files. Then compiles again with these
  // files.
  static Results RunFromDump(const NetworkExample& example, uint32_t seed) {
    const std::string folder = testing::TempDir() + "kipu-tiles-" + std::to_string(getpid()) + "/";
    std::filesystem::create_directory(folder);
    {
      const Settings dump(
          {{"VYKNN_KIPU_DUMP_DEBUG_INFO", "1"}, {"VYKNN_KIPU_LOG_TMP_PATH", folder}});
      RandomZunaNetwork network = KipuNetwork::MakeRandom(seed);
      EXPECT_TRUE(KipuNetwork::Compile(network));
    }

    const Settings read({{"VYKNN_KIPU_NDF_BY_CONFIG", "1"},
                         {"VYKNN_KIPU_OP_FUSION_PATH", folder + "op_fusion.csv"},
                         {"VYKNN_KIPU_TILE_JOBS_PATH", folder + "tile_jobs.csv"}});
    RandomZunaNetwork network = KipuNetwork::MakeRandom(seed);
    Results results = KipuNetwork::Run(example, network);
    std::filesystem::remove_all(folder);
    return results;
  }

  // Stores the compiled network, restores it, and runs it before and after an inference with other
  // inputs.
  static Results RunRestored(const NetworkExample& example, uint32_t seed) {
    RandomZunaNetwork network = KipuNetwork::MakeRandom(seed);
    auto runtime = KipuNetwork::Compile(network);
    std::vector<uint8_t> stored;
    if (!runtime || !runtime->WriteCompiledNetwork(stored)) return {};
    runtime = Runtime::CreateDefault();
    if (!runtime->RestoreCompiledNetwork(stored)) return {};

    // Nothing of the inference with other inputs may be left in the next one.
    NetworkExample other = example;
    for (GraphRunner::Values& values : other.inputs) std::ranges::reverse(values);
    const auto first = example.Infer(*runtime);
    EXPECT_TRUE(other.Infer(*runtime));
    const auto third = example.Infer(*runtime);
    EXPECT_EQ(first, third);
    return third.value_or(Results());
  }

  // Runs the network on a device where Kolvex drives the KIPU.
  Results RunInSystem(const NetworkExample& example, uint32_t seed) {
    machine_.emplace(kKipuInSystem);
    RegisterAll();
    RandomZunaNetwork network = KipuNetwork::MakeRandom(seed);
    Results results = KipuNetwork::Run(example, network);
    machine_.emplace(kKipuMachine);
    return results;
  }

  // Runs the network in one of the ways that mustn't change its results: with the settings
  // kVariants[variant] or, for the last three numbers, by one of the functions above. Returns no
  // results if the network doesn't compile or run.
  static constexpr uint32_t kVariantCount = std::size(kVariants) + 3;
  Results RunVariant(const NetworkExample& example, uint32_t seed, uint32_t variant) {
    if (variant == std::size(kVariants)) return RunFromDump(example, seed);
    if (variant == std::size(kVariants) + 1) return RunRestored(example, seed);
    if (variant == std::size(kVariants) + 2) return RunInSystem(example, seed);
    const Settings settings(kVariants[variant]);
    RandomZunaNetwork network = KipuNetwork::MakeRandom(seed);
    return KipuNetwork::Run(example, network);
  }

  // Returns for each output how far its numbers may be from those of the plain kernels.
  static std::vector<float> GetTolerances(RandomZunaNetwork& network) {
    std::vector<float> tolerances;
    for (const qir::OutputLayer* output : network.graph.outputs) {
      tolerances.push_back(network.GetTolerance(*output->GetInput(0)));
    }
    return tolerances;
  }

  // Returns the largest error of the computed results, divided by the tolerance of their output. So
  // 1 is an error that is just tolerated. Returns INFINITY if there are no results.
  static float Compare(const Results& expected, const Results& computed,
                       const std::vector<float>& tolerances) {
    if (computed.size() != expected.size()) return INFINITY;
    float largest = 0;
    for (size_t i = 0; i < expected.size(); ++i) {
      for (size_t j = 0; j < expected[i].size(); ++j) {
        const float distance = std::abs(computed[i][j] - expected[i][j]) / tolerances[i];
        largest = std::max(largest, std::isnan(distance) ? INFINITY : distance);
      }
    }
    return largest;
  }
  // The largest result of Compare that passes: errors may exceed the tolerance by 1 %.
  static constexpr float kMaxError = 1.01f;

 private:
  std::optional<Machine> machine_{kKipuMachine};
};

// The numbers of the random networks that a test makes: `count` of them, beginning with `first`.
// Normally these are `usual` networks from 0 on. To try others, set the environment variables
// QUIREN_RANDOM_NETWORKS (the count) and QUIREN_FIRST.
struct Seeds {
  explicit Seeds(uint32_t usual) : count(Read("QUIREN_RANDOM_NETWORKS", usual)) {}

  const uint32_t count, first = Read("QUIREN_FIRST", 0);
  const bool isGiven = std::getenv("QUIREN_RANDOM_NETWORKS");

 private:
  static uint32_t Read(const char* variable, uint32_t usual) {
    const char* given = std::getenv(variable);
    return given ? std::atoi(given) : usual;
  }
};

// Runs each network twice on the KIPU: in the usual way, and in a variant that is computed
// differently, for instance in smaller tiles. Both results must be right.
TEST_F(RandomNetworksTest, GiveRightNumbersHoweverTheyAreCut) {
  const Seeds seeds(/*usual=*/300);
  uint32_t supported = 0;  // the networks that the KIPU supports
  for (uint32_t seed = seeds.first; seed < seeds.first + seeds.count; ++seed) {
    RandomZunaNetwork network = KipuNetwork::MakeRandom(seed);
    if (!network.IsTaken()) continue;
    ++supported;
    const std::vector<float> tolerances = GetTolerances(network);
    const NetworkExample example(network.graph);
    const uint32_t variant = std::mt19937(seed)() % kVariantCount;
    SCOPED_TRACE(fmt::format("network {}, variant {}\n{}", seed, variant,
                             command_proof::ToText(network.graph)));

    // `example.outputs` are the results of the plain kernels.
    const Results usual = KipuNetwork::Run(example, network);
    EXPECT_LE(Compare(example.outputs, usual, tolerances), kMaxError);

    // The variant must give exactly the same quantised results. Floats may differ a little.
    const Results other = RunVariant(example, seed, variant);
    if (IsQuantized(network.type)) {
      EXPECT_EQ(other, usual);
    } else {
      EXPECT_LE(Compare(example.outputs, other, tolerances), kMaxError);
    }
  }
  if (seeds.isGiven) std::printf("%u of %u supported\n", supported, seeds.count);
  // If the KIPU supports only a few of the networks, the test hardly checks anything.
  EXPECT_GT(supported, seeds.count / 2);
}

// Compiles networks for a machine with a KIPU and a CPU. The parameter describes the machine.
class KipuAndCpuTest : public RandomNetworksTest,
                       public testing::WithParamInterface<const char*> {};
// With Kolvex, the accelerators read each other's memory.
INSTANTIATE_TEST_SUITE_P(Machines, KipuAndCpuTest,
                         testing::Values(R"({"devices": {"KIPU": {}, "NEON": {}}})",
                                         R"({"global": {"kolvex_present": true,
                                                        "kolvex_version": 2000000},
                                             "devices": {"KIPU": {}, "NEON": {}}})"),
                         [](const auto& info) { return info.index == 0 ? "Alone" : "InSystem"; });

// Each layer of these networks is supported by the KIPU or by the CPU, so the compiler can divide a
// network between them. The results must still be right.
TEST_P(KipuAndCpuTest, GiveRightNumbersTogether) {
  const Machine both(GetParam());
  RegisterAll();
  CompilerOptions options;
  options.targets = {compiler::TargetId::KIPU, compiler::TargetId::NEON};
  const auto targets = compiler::CreateTargetsForKinds(options.targets, options);
  // Returns whether at least one of the two targets supports the layer.
  const auto takesLayer = [&](const qir::Graph& graph, const qir::Layer& layer) -> bool {
    if (layer.Is<qir::OutputLayer>()) return true;
    const auto position = llvm::find_if(graph, [&](const auto& one) { return &one == &layer; });
    return compiler::QuerySupportedLayers(targets, graph)[std::distance(graph.begin(), position)];
  };

  const Seeds seeds(/*usual=*/100);
  uint32_t shared = 0;  // the networks that were divided into several steps
  for (uint32_t seed = seeds.first; seed < seeds.first + seeds.count; ++seed) {
    RandomZunaNetwork network(seed, compiler::TargetId::ZUNA_2_0,
                              RandomZunaNetwork::Purpose::kNumbers, takesLayer);
    if (!network.IsTaken()) continue;
    const std::vector<float> tolerances = GetTolerances(network);
    const NetworkExample example(network.graph);
    SCOPED_TRACE(fmt::format("network {}\n{}", seed, command_proof::ToText(network.graph)));
    const auto runtime = compiler::Compile(network.context.GetModule(), options).runtime;
    const bool isReady = runtime && runtime->Prepare();
    EXPECT_TRUE(isReady);
    if (!isReady) continue;
    // There is a compiled result for each step.
    shared += runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults.size() > 1;
    EXPECT_LE(Compare(example.outputs, example.Infer(*runtime).value_or(Results()), tolerances),
              kMaxError);
  }
  if (seeds.isGiven) std::printf("%u of %u shared\n", shared, seeds.count);
  // At least one network in 20 must have been divided, or the test would check too little.
  EXPECT_GE(shared, seeds.count / 20);
}

}  // namespace
}  // namespace quiren::test
