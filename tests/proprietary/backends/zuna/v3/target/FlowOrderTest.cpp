#include <gmock/gmock.h>
#include <mlir/Dialect/Func/IR/FuncOps.h>

#include "proprietary/backends/zuna/v3/engines/EncodeDriver.h"
#include "proprietary/backends/zuna/v3/passes/Pipeline.h"
#include "proprietary/backends/zuna/v3/target/BufferPlan.h"
#include "qir/mlir/Dialect.h"
#include "quiren/proprietary/zuna3/Commands.h"
#include "tests/support/FlowReplay.h"
#include "tests/support/FusingZunaNetwork.h"

namespace quiren::zuna::V3_0 {
namespace {

using compiler::TargetId;

// The flows that the compiler makes of a network for `cores` cores. A flow is what the engines of a
// core do for a layer, or for several layers that are computed together, from loading to storing.
struct Flows {
  Flows(test::ZunaGraph& network, std::vector<std::string> arguments, uint32_t cores)
      : options(*GlobalOptions().Parse(arguments)) {
    qir::PassPipeline passes = ZunaBackend(TargetId::ZUNA_3_0, options).BuildQirPipeline();
    if (!qir::PassManager::Run(passes, network.graph).ok) return;
    mlir::zuna::V3_0::LoadZunaDialects(*context);
    module = MakeFlows(*context, network.graph, options, cores);
    if (!module) return;
    auto operands = dla::BuildIOOpndToTensorMap(network.graph);
    NumberBuffers(*module, network.context, operands);
  }

  const CompilerOptions options;
  const std::unique_ptr<mlir::MLIRContext> context = qir::MakeContext();
  mlir::OwningOpRef<mlir::ModuleOp> module;  // null if the network doesn't compile
};

// Compiles random networks for one to five cores, at all optimisation levels. Each flow must find
// the data that it reads, whichever core is faster. If one doesn't, cores don't wait for each other
// where they should, or two tensors share memory while both are needed. FlowReplay checks that
// without computing anything.
//
// The environment variable QUIREN_RANDOM_NETWORKS says how many networks are tried, and
// QUIREN_FIRST is the seed of the first one.
TEST(FlowOrder, FlowsFindTheirInputsWhicheverCoreIsFaster) {
  const char* given = std::getenv("QUIREN_RANDOM_NETWORKS");
  const char* start = std::getenv("QUIREN_FIRST");
  const uint32_t first = start ? std::atoi(start) : 0, count = given ? std::atoi(given) : 100;
  size_t numFlows = 0, numLayers = 0;
  for (uint32_t seed = first; seed < first + count; ++seed) {
    // The seed also chooses the settings: an optimisation level from 0 to 3, or 4 for --opt-bw, the
    // number of cores, and whether there are 0 or 8 KB of L1.
    const uint32_t level = seed % 5, cores = 1 + seed / 5 % 5;
    SCOPED_TRACE(fmt::format("seed {}, level {}, {} cores", seed, level, cores));
    test::RandomZunaNetwork network(seed, TargetId::ZUNA_3_0,
                                    test::RandomZunaNetwork::Purpose::kNumbers);
    if (!network.IsTaken()) continue;
    Flows flows(network,
                {"test", level == 4 ? "--opt-bw" : fmt::format("--opt={}", level),
                 fmt::format("--l1-size-kb={}", seed / 25 % 2 * 8)},
                cores);
    ASSERT_TRUE(flows.module);

    // Give each tensor its place in memory.
    const auto plan = PlanBuffers(*flows.module, cores);
    ASSERT_TRUE(plan);
    const dla::MemoryMap map = PlaceBuffers(*plan, flows.options);

    // Replay the flows in 20 random orders that the signals between cores allow.
    for (auto function : flows.module->getOps<mlir::func::FuncOp>()) {
      const test::FlowReplay replay(function);
      numFlows += replay.NumFlows();
      for (uint32_t run = 0; run < 20; ++run)
        ASSERT_EQ(replay.Run(map, run), "") << network.Print();
    }
    numLayers += std::distance(network.graph.begin(), network.graph.end());
  }
  std::printf("%zu layers in %zu flows\n", numLayers, numFlows);
}

// Counts the signals between the engines of a core. The fields "wait_ste_sbld" and
// "wakeup_ste_sbld" of its commands belong to the channel "ste_sbld", for signals from the store
// engine to a loader.
class SignalBalance {
 public:
  explicit SignalBalance(std::span<const uint32_t> program) {
    for (zuna3::StreamReader reader(program); const auto packet = reader.Next();) {
      for (const zuna3::Command& command : packet->commands) {
        for (const zuna3::FieldInfo& field : command.info->fields) {
          Count(field.name, field.Read(command.words), packet->batch);
        }
      }
    }
  }

  // How many more signals are awaited than given, by channel and flow. Signals of the store engine
  // may come from earlier flows, so all of them count as those of flow 0.
  std::map<std::pair<std::string_view, uint32_t>, int64_t> missing;
  std::map<std::string_view, int64_t> waits;  // how many signals are awaited, by channel

 private:
  // Counts the waits or signals of a field with the value `count`. Ignores fields that aren't for a
  // channel between engines: "mrv_id" is the number of a signal to another core or accelerator, and
  // "wait_prev_flow" is for waits between flows.
  void Count(std::string_view field, int64_t count, uint32_t flow) {
    for (const std::string_view kind : {"wait_", "wakeup_"}) {
      const size_t position = field.find(kind);
      if (position == field.npos || field.find("mrv_id") != field.npos) continue;
      const std::string_view channel = field.substr(position + kind.size());
      if (channel.starts_with("prev_flow")) continue;
      const bool isWait = kind == "wait_";
      missing[{channel, channel.starts_with("ste_") ? 0 : flow}] += isWait ? count : -count;
      waits[channel] += isWait * count;
    }
  }
};

// The engines of a core must give exactly as many signals as they wait for. An engine takes
// whichever signal comes first, so after one too many, it would go on before its data is there.
// With one too few, it could wait for ever.
TEST(FlowOrder, EnginesGiveAsManySignalsAsTheyWaitFor) {
  std::map<std::string_view, int64_t> waits;
  for (uint32_t seed = 0; seed < 300; ++seed) {
    test::FusingZunaNetwork network(seed);
    if (!network.IsTaken()) continue;
    SCOPED_TRACE(fmt::format("seed {}", seed));
    Flows flows(network, {"test", seed % 4 ? "--opt=3" : "--opt=1"}, 1);
    ASSERT_TRUE(flows.module);

    // Write the commands for the only core, and count the signals in them.
    std::vector<CmdStreamAssembler> cores(1);
    ASSERT_TRUE(succeeded(mlir::zuna::V3_0::EncodeModule(*flows.module, cores)));
    const SignalBalance balance(cores[0].Words());
    for (const auto& [place, missing] : balance.missing) {
      EXPECT_EQ(missing, 0) << place.first << " in flow " << place.second;
    }
    for (const auto& [channel, count] : balance.waits) waits[channel] += count;
  }

  // The networks must have used at least these channels: an unused channel proves nothing.
  std::erase_if(waits, [](const auto& channel) { return channel.second == 0; });
  EXPECT_THAT(
      llvm::to_vector(llvm::make_first_range(waits)),
      testing::IsSupersetOf({"cfld_conv", "cfld_ewe_const", "cfld_ewe_lut", "conv_cfld",
                             "ewe_cfld_const", "ewe_cfld_lut", "hsfl_m_sbld", "sbld_hsfl_mid",
                             "ste_cbld_act", "ste_cbld_wt", "ste_cfld", "ste_sbld"}));
}

// The graph has two convolutions. Between them, it gives a signal to another accelerator and waits
// for one. Both must stay between the convolutions at every optimisation level, although higher
// levels join flows.
TEST(FlowOrder, KeepsTheSignalsOfTheGraphInPlace) {
  for (uint32_t level = 0; level < 4; ++level) {
    test::ZunaGraph network(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_3_0);
    // Adds a WakeLayer or WaitLayer for the hardware semaphore (HSE) with this id.
    const auto signal = [&]<typename Layer>(int id) {
      auto* layer =
          qir::GraphBuilder(network.graph).Insert(network.context.CreateLayer<Layer>({}, {}));
      layer->annotations.Set(network.context.InternString("HSEID"),
                             network.context.CreateAnnotation(qir::AnnotationKind::UInt32, id));
    };
    qir::Tensor* x = network.Convolve<qir::Conv2DLayer>(network.AddInput({1, 8, 8, 16}), 16, {});
    signal.operator()<qir::WakeLayer>(3);
    signal.operator()<qir::WaitLayer>(4);
    network.AddOutput(network.Convolve<qir::Conv2DLayer>(x, 16, {}));

    CompilerOptions options;
    options.optimizationLevel = level;
    const auto context = qir::MakeContext();
    mlir::zuna::V3_0::LoadZunaDialects(*context);
    auto module = MakeFlows(*context, network.graph, options, 1);
    ASSERT_TRUE(module);

    // List the operations for these four layers.
    std::string order;
    module->walk([&](mlir::Operation* op) {
      using namespace mlir::zuna::V3_0;  // NOLINT: operations
      if (mlir::isa<ConvOp, WakeUpOp, WaitOp>(op))
        order += op->getName().stripDialect().str() + " ";
    });
    EXPECT_EQ(order, "CONV wake_up wait CONV ");
  }
}

// Layers that are computed in one flow hand their results on without memory. So a flow must never
// load a tensor that it has computed itself.
TEST(FlowOrder, FlowsLoadNothingThatTheyStore) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_3_0);
  const test::ZunaGraph::Window window{3, 3, {1, 1}, {1, 1, 1, 1}};
  qir::Tensor* x =
      network.Convolve<qir::Conv2DLayer>(network.AddInput({1, 13, 13, 16}), 16, window);

  // Multiply each channel of the image by its own largest value, which a pool over all 13 x 13
  // pixels finds.
  qir::Shape largest = x->shape;
  largest.SetDimensions({1, 1, 1, 16});
  qir::Tensor* scales =
      network.Add<qir::MaxPool2DLayer>(largest, {x}, NNSize{13, 13}, NNSize{1, 1}, NNPadding{});
  x = network.Add<qir::ElementWiseMulLayer>({x, scales});
  network.AddOutput(network.Convolve<qir::Conv2DLayer>(x, 16, window));

  Flows flows(network, {"test"}, 1);
  ASSERT_TRUE(flows.module);
  // Each flow is a block of operations. What it loads mustn't be the result of one of them.
  flows.module->walk([](mlir::zuna::V3_0::SbldAct1Op loader) {
    mlir::Operation* producer = loader.getInput().getDefiningOp();
    EXPECT_FALSE(producer && producer->getBlock() == loader->getBlock());
  });
}

}  // namespace
}  // namespace quiren::zuna::V3_0
