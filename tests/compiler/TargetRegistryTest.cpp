/*
 * Checks the path from target names in the options to created targets, and on to the answer which
 * layers of a graph they support. Each test first registers its own test targets, since only
 * registered kinds can be added or created. Problems show up as a false result or a shorter list
 * plus a log text, so the tests compare both.
 */
#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "qir/GraphBuilder.h"
#include "tests/support/TestTarget.h"

namespace quiren::compiler {
namespace {

using testing::ElementsAre;

TEST(TargetRegistry, OptionsAcceptEachRegisteredTargetOnce) {
  test::TestTargets targets;
  targets.Add(TargetId::QVM);
  CompilerOptions options;
  // Drops earlier log texts, because the check below demands exactly two errors, in order.
  host::TakeLogTexts();
  EXPECT_TRUE(options.AddTarget(TargetId::QVM));
  EXPECT_FALSE(options.AddTarget(TargetId::QVM)) << "added already";
  EXPECT_FALSE(options.AddTarget(TargetId::ZUNA_3_0)) << "not registered";
  EXPECT_THAT(options.targets, ElementsAre(TargetId::QVM));
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: duplicate target: QVM", "ERROR: unregistered target: ZUNA_3_0"));
}

TEST(TargetRegistry, EveryCompilationHasTheQvmFirstAndEachTargetOnce) {
  test::TestTargets targets;
  for (auto kind : {TargetId::QVM, TargetId::GPU, TargetId::NEON}) targets.Add(kind);
  CompilerOptions options;
  // The options list the GPU twice, and the QVM last.
  options.targets = {TargetId::GPU, TargetId::NEON, TargetId::GPU, TargetId::QVM};
  std::vector<int> kinds;
  // GPU, NEON, GPU, QVM becomes QVM, GPU, NEON: the QVM moves to the front, the second GPU is
  // dropped, and the rest keep their order.
  for (const auto& target : CreateTargets(options)) kinds.push_back(target->GetKind());
  EXPECT_THAT(kinds, ElementsAre(TargetId::QVM, TargetId::GPU, TargetId::NEON));

  // IMG isn't registered. The compilation goes on with the other targets.
  host::TakeLogTexts();
  options.targets = {TargetId::IMG, TargetId::NEON};
  EXPECT_EQ(CreateTargets(options).size(), 2) << "the QVM and NEON";
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: Fail to create target: IMG"));
}

TEST(TargetRegistry, ALayerIsSupportedWhenAnyTargetRunsIt) {
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  qir::GraphBuilder builder(graph);
  const qir::Shape shape(qir::DataType::Float32, {4});
  qir::Tensor* x = graph.AddInput(shape, {0, 0, true});
  // The order of creation matters: the flags expected at the end follow it.
  builder.Create<qir::ReLULayer>(shape, {x});
  builder.Create<qir::TanhLayer>(shape, {x});
  builder.Create<qir::NegLayer>(shape, {x});

  // The QVM runs the NegLayer and the GPU the ReLULayer, but no target runs the TanhLayer.
  test::TestTargets targets;
  targets.Add(TargetId::QVM, [](const qir::Layer& layer) { return layer.Is<qir::NegLayer>(); });
  targets.Add(TargetId::GPU, [](const qir::Layer& layer) { return layer.Is<qir::ReLULayer>(); });
  CompilerOptions options;
  // The QVM isn't listed, yet the NegLayer counts as supported, because CreateTargets adds the QVM
  // itself.
  options.targets = {TargetId::GPU};
  EXPECT_THAT(QuerySupportedLayers(CreateTargets(options), graph), ElementsAre(true, false, true));
}

}  // namespace
}  // namespace quiren::compiler
