#pragma once

#include "api/Registrations.h"
#include "compiler/Compiler.h"
#include "proprietary/backends/kipu/QirConverter.h"
#include "tests/api/Surroundings.h"
#include "tests/support/NetworkExample.h"
#include "tests/support/RandomZunaNetwork.h"

// Compiles and runs networks on the simulated KIPU alone:
//
//   const Machine machine(kKipuMachine);
//   RegisterAll();
//   RandomZunaNetwork network = KipuNetwork::MakeRandom(seed);
//   const NetworkExample example(network.graph);
//   const auto results = KipuNetwork::Run(example, network);  // compare with example.outputs

namespace quiren::test {

inline constexpr char kKipuMachine[] = R"({"devices": {"KIPU": {}}})";
// The same machine with version 2.0 of Kolvex, which runs the network's commands.
inline constexpr char kKipuInSystem[] =
    R"({"global": {"kolvex_present": true, "kolvex_version": 2000000}, "devices": {"KIPU": {}}})";

struct KipuNetwork {
  using TargetId = compiler::TargetId;
  using Results = std::vector<GraphRunner::Values>;

  // Returns the operations of the KIPU's two libraries.
  static const kipu::KipuOpRegistrationTable& GetOperations() {
    static const auto& operations = *[] {
      auto* table = new kipu::KipuOpRegistrationTable;
      EXPECT_TRUE(table->Load("libkipuop_vyk_nn.vyk.so") && table->Load("libkipuop_vyk_cv.vyk.so"));
      return table;
    }();
    return operations;
  }
  // Returns whether the KIPU supports a layer.
  static bool TakesLayer(const qir::Graph& graph, const qir::Layer& layer) {
    static const CompilerOptions options;
    kipu::QirConverter checker(options, graph, GetOperations());
    checker.Visit(layer);
    return checker.GetVerdicts().back();
  }
  // Returns a random network of layers that the KIPU supports. The version of ZUNA is only there
  // because RandomZunaNetwork needs one.
  static RandomZunaNetwork MakeRandom(uint32_t seed) {
    return {seed, TargetId::ZUNA_2_0, RandomZunaNetwork::Purpose::kNumbers, TakesLayer};
  }

  // Compiles the network for the KIPU. `arguments` are options as on a command line. Returns
  // nullptr if the network doesn't compile. The log then has the reason.
  static std::unique_ptr<Runtime> Compile(ZunaGraph& network,
                                          std::vector<std::string> arguments = {}) {
    arguments.insert(arguments.begin(), "test");  // the program's name, which Parse() skips
    CompilerOptions options(*GlobalOptions().Parse(arguments));
    options.targets = {TargetId::KIPU};
    return compiler::Compile(network.context.GetModule(), options).runtime;
  }

  // Returns the outputs for the example's inputs, or nothing if the network doesn't compile or run.
  static Results Run(const NetworkExample& example, ZunaGraph& network) {
    const auto runtime = Compile(network);
    if (!runtime || !runtime->Prepare()) return {};
    return example.Infer(*runtime).value_or(Results());
  }
};

}  // namespace quiren::test
