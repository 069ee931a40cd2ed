#include <mlir/Dialect/Func/IR/FuncOps.h>
#include <mlir/Pass/PassManager.h>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/zuna/v3/passes/Passes.h"
#include "tests/support/ZunaFlowModule.h"

namespace quiren::zuna::V3_0 {
namespace {

namespace annotations = test::annotations;

bool TileAll(test::ZunaFlowModule& module) {
  mlir::PassManager manager(module.context.get());
  manager.addNestedPass<mlir::func::FuncOp>(CreateTilingPass());
  return succeeded(manager.run(*module.module));
}

// The second flow seems to have tiles already, so the pass gives it none.
TEST(TilingPass, TilesOnlyFlowsWithoutTiles) {
  test::ZunaFlowModule module(qir::DataType::Int8Symmetric);
  const auto x = module.Convolve(module.AddInput({1, 56, 56, 64}), 3, 1, 1, 64);
  module.AddOutput(module.Activate(module.Activate(x)));
  module.flows[1]->back().setAttr(annotations::FirstTileC, module.builder.getI16IntegerAttr(7));
  ASSERT_TRUE(TileAll(module));
  EXPECT_EQ(test::GetIntAttr(&module.flows[0]->back(), annotations::FirstTileH), 30);
  EXPECT_EQ(test::GetIntAttr(&module.flows[1]->back(), annotations::FirstTileH), 0);
  EXPECT_EQ(test::GetIntAttr(&module.flows[2]->back(), annotations::FirstTileH), 56);
}

TEST(TilingPass, FailsWhenNoTilesFit) {
  test::ZunaFlowModule module(qir::DataType::Int8Symmetric);
  module.AddOutput(module.Convolve(module.AddInput({1, 7, 7, 1808}), 3, 1, 1, 1808,
                                   mlir::zuna::V3_0::ConvMode::Dw));
  host::TakeLogTexts();
  EXPECT_FALSE(TileAll(module));
  EXPECT_THAT(host::TakeLogTexts(), testing::Contains("ERROR: Failed to fuse selected flows."));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
