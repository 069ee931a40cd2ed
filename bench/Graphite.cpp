// Shows what ZUNA 2.0 gains if networks are computed tile by tile. First it prints how many
// megabytes the commands read and write outside of L1, for the plain network and for the plan of
// each planner. Then it measures how long planning takes. The goals are 20 ms for 300 convolutions,
// and 30 ms for 20 convolutions on large images.

#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "api/Registrations.h"
#include "compiler/TargetRegistry.h"
#include "compiler/graphite/GNOPass.h"
#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/graphite/GNOPass.h"
#include "proprietary/backends/zuna/v1/passes/Pipeline.h"
#include "proprietary/backends/zuna/v3/target/ZunaBackend.h"
#include "tests/api/Surroundings.h"
#include "tests/support/ZunaNetworks.h"

namespace quiren::bench {
namespace {

namespace ci = zuna::V1_X::ci;
using compiler::TargetId;

constexpr auto kTarget = TargetId::ZUNA_2_0;
constexpr auto kType = qir::DataType::UInt8Asymmetric;

CompilerOptions MakeOptions(std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), "bench");
  CompilerOptions options(*GlobalOptions().Parse(arguments));
  options.targets = {kTarget};
  return options;
}

// Compiles a network for ZUNA 2.0. Returns how many megabytes its commands read and write outside
// of L1, the fast memory on the chip, or std::nullopt if the network doesn't compile.
std::optional<double> GetMegabytes(qir::Graph& graph, const CompilerOptions& options) {
  qir::PassPipeline pipeline = zuna::V1_X::MakeQirPipeline(kTarget, options);
  const qir::PassRunResult passes = qir::PassManager::Run(pipeline, graph);
  if (!passes.ok) return std::nullopt;
  ci::CommandInfoList& commands =
      qir::FindCompletedPass<ci::LowerQirToCommandInfoPass>(passes.completed)->commands;
  ci::PassContext context(graph.GetContext(), options, kTarget);
  context.dummyConvolutions = zuna::V1_X::FindDummyLayers(passes.completed);
  if (!ci::RunCommandPasses(commands, context)) return std::nullopt;

  // Leave out the tensors that never leave the chip.
  std::set<uint64_t> onChip;
  for (const ci::CommandInfo& command : commands) {
    for (const ci::TensorView& view : command.views) {
      if (view && view.isOnChip) onChip.insert(view.tensor->GetId());
    }
  }
  double bytes = 0;
  for (const auto& [id, transfer] : context.transfers) {
    if (!onChip.contains(id)) bytes += double(transfer.read) + transfer.written;
  }
  return bytes / 1e6;
}

// Prints how much memory traffic a network causes with and without tiles ("plain"). The tiles come
// from the planner that runs before the compiler chooses targets, by the option "--gno=NDF".
void PrintTraffic() {
  for (const char* l1 : {"1024", "2048"}) {
    const std::string size = std::string("--l1-size-kb=") + l1;
    for (const bool isPlanned : {false, true}) {
      test::ZunaGraph network(kType, kTarget);
      AddSevenConvolutions(network);
      if (isPlanned) {
        const CompilerOptions options = MakeOptions({"--gno=NDF", size});
        compiler::graphite::GNOPass(options).Run(network.graph);
      }
      const auto megabytes = GetMegabytes(network.graph, MakeOptions({size}));
      fmt::print("seven convolutions, L1 of {} KB, {}: {:.1f} MB\n", l1,
                 isPlanned ? "in tiles" : "plain", megabytes.value_or(-1));
    }
  }
}

// Prints how much memory traffic several networks cause with 1 MB of L1, without tiles ("plain")
// and with those of each planner ("agent") within the backend for ZUNA 1.5 to 2.1.
void PrintTrafficOfAgents() {
  const auto addTwenty = [](test::ZunaGraph& network) {
    AddConvolutionChain(network, {1, 1080, 1920, 4}, std::vector<uint32_t>(20, 16));
  };
  const std::pair<const char*, std::function<void(test::ZunaGraph&)>> networks[] = {
      {"seven convolutions", test::AddSevenConvolutions},
      {"twenty convolutions", addTwenty},
      {"MobileNet v1", [](test::ZunaGraph& network) { AddMobileNetV1(network); }},
      {"U-Net", test::AddUNet}};
  for (const auto& [name, add] : networks) {
    fmt::print("{}:", name);
    for (const char* agent : {"plain", "NDF", "LS"}) {
      std::vector<std::string> arguments = {"--l1-size-kb=1024"};
      if (agent != std::string("plain")) arguments.push_back(std::string("--gno=") + agent);
      test::ZunaGraph network(kType, kTarget);
      add(network);
      const auto megabytes = GetMegabytes(network.graph, MakeOptions(arguments));
      fmt::print(" {} {:.1f} MB", agent, megabytes.value_or(-1));
    }
    fmt::print("\n");
  }
}

// Measures how long the planner takes to find tiles for 300 convolutions in a row.
void PlanningConvolutions(benchmark::State& state, TargetId::Kind target) {
  CompilerOptions options = MakeOptions({"--gno=NDF"});
  options.targets = {target};
  for (auto _ : state) {
    state.PauseTiming();
    test::ZunaGraph network(kType, kTarget);
    qir::Tensor* x = network.AddInput({1, 128, 128, 16});
    for (int i = 0; i < 300; ++i) {
      x = network.Convolve<qir::Conv2DLayer>(x, 16, {3, 3, {1, 1}, {1, 1, 1, 1}});
    }
    network.AddOutput(x);
    state.ResumeTiming();
    compiler::graphite::GNOPass(options).Run(network.graph);
  }
}
BENCHMARK_CAPTURE(PlanningConvolutions, ZUNA 2.0, TargetId::ZUNA_2_0)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(PlanningConvolutions, ZUNA 3.0, TargetId::ZUNA_3_0)
    ->Unit(benchmark::kMillisecond);

// Measures how long the planner within the backend for ZUNA 1.5 to 2.1 takes for 20 convolutions on
// large images.
void PlanningForOlderGenerations(benchmark::State& state) {
  const CompilerOptions options = MakeOptions({"--gno=NDF", "--l1-size-kb=1024"});
  for (auto _ : state) {
    state.PauseTiming();
    test::ZunaGraph network(kType, kTarget);
    AddConvolutionChain(network, {1, 1080, 1920, 4}, std::vector<uint32_t>(20, 16));
    state.ResumeTiming();
    zuna::V1_X::GNOPass(kTarget, options).Run(network.graph);
  }
}
BENCHMARK(PlanningForOlderGenerations)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace quiren::bench

// Prints the memory traffic, and then runs the benchmarks, on a machine with two cores of ZUNA 2.0.
// The backend for ZUNA 3.0 is registered by hand, since a machine has only one version of ZUNA.
int main(int argc, char** argv) {
  const quiren::test::Machine machine(
      R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
          "devices": {"ZUNA": {"version": 2000000, "amount": 2}}})");
  quiren::RegisterAll();
  quiren::TargetRegistry::Get().Register(
      quiren::compiler::TargetId::ZUNA_3_0, [](auto kind, const quiren::CompilerOptions& options) {
        return std::make_unique<quiren::zuna::V3_0::ZunaBackend>(kind, options);
      });
  quiren::bench::PrintTraffic();
  quiren::bench::PrintTrafficOfAgents();
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
