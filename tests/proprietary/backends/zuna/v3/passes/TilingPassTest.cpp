#include <mlir/Dialect/Func/IR/FuncOps.h>
#include <mlir/Pass/PassManager.h>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/zuna/v3/passes/Passes.h"
#include "tests/support/ZunaFlowModule.h"

namespace quiren::zuna::V3_0 {
namespace {

namespace annotations = test::annotations;

// Runs the pass that finds tiles for each flow that has none yet. A flow is what the engines do for
// a layer, and a tile is a part of a tensor that fits on the chip. Returns false if the pass fails.
bool TileAll(test::ZunaFlowModule& module) {
  mlir::PassManager manager(module.context.get());
  manager.addNestedPass<mlir::func::FuncOp>(CreateTilingPass());
  return succeeded(manager.run(*module.module));
}

// There are three flows: a convolution and two activations. The second flow seems to have tiles
// already, since it has the annotation FirstTileC. So the pass gives it none, and it lacks the
// annotation FirstTileH, for which GetIntAttr returns 0.
TEST(TilingPass, TilesOnlyFlowsWithoutTiles) {
  test::ZunaFlowModule module(qir::DataType::Int8Symmetric);
  const auto x = module.Convolve(module.AddInput({1, 56, 56, 64}), /*kernel=*/3, /*stride=*/1,
                                 /*padding=*/1, /*outputs=*/64);
  module.AddOutput(module.Activate(module.Activate(x)));
  module.flows[1]->back().setAttr(annotations::FirstTileC, module.builder.getI16IntegerAttr(7));
  ASSERT_TRUE(TileAll(module));

  // The convolution gets several tiles, of which the first has 30 of the 56 rows. The last
  // activation gets tiles with all rows.
  EXPECT_EQ(test::GetIntAttr(&module.flows[0]->back(), annotations::FirstTileH), 30);
  EXPECT_EQ(test::GetIntAttr(&module.flows[1]->back(), annotations::FirstTileH), 0);
  EXPECT_EQ(test::GetIntAttr(&module.flows[2]->back(), annotations::FirstTileH), 56);
}

// No tiles of a depthwise convolution with so many channels fit on the chip. Normally, the compiler
// splits such a layer before this pass.
TEST(TilingPass, FailsWhenNoTilesFit) {
  test::ZunaFlowModule module(qir::DataType::Int8Symmetric);
  module.AddOutput(module.Convolve(module.AddInput({1, 7, 7, 1808}), /*kernel=*/3, /*stride=*/1,
                                   /*padding=*/1, /*outputs=*/1808,
                                   mlir::zuna::V3_0::ConvMode::Dw));
  host::TakeLogTexts();  // forget earlier messages
  EXPECT_FALSE(TileAll(module));
  // The message is the same for a single flow as for several ones that are joined.
  EXPECT_THAT(host::TakeLogTexts(), testing::Contains("ERROR: Failed to fuse selected flows."));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
