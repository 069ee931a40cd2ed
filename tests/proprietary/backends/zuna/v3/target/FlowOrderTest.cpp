#include <gmock/gmock.h>

#include "proprietary/backends/zuna/v3/passes/Pipeline.h"
#include "proprietary/backends/zuna/v3/target/BufferPlan.h"
#include "qir/mlir/Dialect.h"
#include "tests/support/FlowReplay.h"
#include "tests/support/RandomZunaNetwork.h"

namespace quiren::zuna::V3_0 {
namespace {

using compiler::TargetId;

// Random networks on any number of cores, at all levels. QUIREN_RANDOM_NETWORKS says how many.
TEST(FlowOrder, LetsFlowsReadWhatTheyWant) {
  const char* given = std::getenv("QUIREN_RANDOM_NETWORKS");
  const char* start = std::getenv("QUIREN_FIRST");
  const uint32_t first = start ? std::atoi(start) : 0, count = given ? std::atoi(given) : 100;
  size_t numFlows = 0, numLayers = 0;
  for (uint32_t seed = first; seed < first + count; ++seed) {
    const uint32_t level = seed % 5, cores = 1 + seed / 5 % 5;
    SCOPED_TRACE(fmt::format("seed {}, level {}, {} cores", seed, level, cores));
    test::RandomZunaNetwork network(seed, TargetId::ZUNA_3_0,
                                    test::RandomZunaNetwork::Purpose::kNumbers);
    if (!network.IsTaken()) continue;
    const std::string arguments[] = {"test",
                                     level == 4 ? "--opt-bw" : fmt::format("--opt={}", level),
                                     fmt::format("--l1-size-kb={}", seed / 25 % 2 * 8)};
    const CompilerOptions options(*GlobalOptions().Parse(arguments));
    qir::PassPipeline passes = ZunaBackend(TargetId::ZUNA_3_0, options).BuildQirPipeline();
    ASSERT_TRUE(qir::PassManager::Run(passes, network.graph).ok);
    const auto context = qir::MakeContext();
    mlir::zuna::V3_0::LoadZunaDialects(*context);
    auto module = MakeFlows(*context, network.graph, options, cores);
    ASSERT_TRUE(module);
    auto operands = dla::BuildIOOpndToTensorMap(network.graph);
    NumberBuffers(*module, network.context, operands);
    const auto plan = PlanBuffers(*module, cores);
    ASSERT_TRUE(plan);
    const dla::MemoryMap map = PlaceBuffers(*plan, options);
    for (auto function : module->getOps<mlir::FuncOp>()) {
      const test::FlowReplay replay(function);
      numFlows += replay.NumFlows();
      for (uint32_t run = 0; run < 20; ++run)
        ASSERT_EQ(replay.Run(map, run), "") << network.Print();
    }
    numLayers += std::distance(network.graph.begin(), network.graph.end());
  }
  std::printf("%zu layers in %zu flows\n", numLayers, numFlows);
}

// Signals to and from other accelerators stay where the graph has them, however flows are joined.
TEST(FlowOrder, KeepsSignalsInPlace) {
  for (uint32_t level = 0; level < 4; ++level) {
    test::ZunaGraph network(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_3_0);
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
    std::string order;
    module->walk([&](mlir::Operation* op) {
      using namespace mlir::zuna::V3_0;  // NOLINT: operations
      if (mlir::isa<ConvOp, WakeUpOp, WaitOp>(op))
        order += op->getName().stripDialect().str() + " ";
    });
    EXPECT_EQ(order, "CONV wake_up wait CONV ");
  }
}

}  // namespace
}  // namespace quiren::zuna::V3_0
