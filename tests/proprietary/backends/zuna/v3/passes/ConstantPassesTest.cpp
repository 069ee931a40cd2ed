#include "tests/support/ZunaPassTest.h"

// Passes that prepare filters, and the tables that engines load.

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Operation;
using mlir::Value;
using test::GetIntAttr;

class ConstantPassesTest : public test::EnginePassTest {
 protected:
  static void Set(Operation* op, const test::IntegerAnnotation& annotation, uint32_t value) {
    test::SetAnnotations(op, {{annotation, value}});
  }
  template <typename Op>
  Op FindIn(mlir::Block* flow) {
    return *flow->getOps<Op>().begin();
  }
  // Adds two convolutions that read the same filter, and returns its loaders.
  std::array<test::CbldWtOp, 2> ShareFilter() {
    const Value input = AddInput({1, 8, 8, 16});
    Convolve(input, 1, 1, 0, 16);
    Convolve(input, 1, 1, 0, 16);
    std::array loaders = {FindIn<test::CbldWtOp>(flows[0]), FindIn<test::CbldWtOp>(flows[1])};
    loaders[1].getInputMutable().assign(loaders[0].getInput());
    for (test::CbldWtOp loader : loaders) Set(loader, annotations::TileC, 16);
    return loaders;
  }
  // Packs the filters, and returns how many there are then.
  size_t CountPacked() {
    EXPECT_TRUE(Run(CreateFilterRepackingPass()));
    return FindAll<test::RepackWeightOp>().size();
  }
};

TEST_F(ConstantPassesTest, PacksASharedFilterOnce) {
  ShareFilter();
  EXPECT_EQ(CountPacked(), 1u);
}

// Tiles of 8 instead of 16 channels take another layout.
TEST_F(ConstantPassesTest, PacksAFilterOnceForEachLayout) {
  Set(ShareFilter()[1], annotations::TileC, 8);
  EXPECT_EQ(CountPacked(), 2u);
}

// Half of the filter is zeros, so compressing it pays. But only the flow's command tells where a
// compressed filter is cut into tiles: one that is cut elsewhere must not be compressed.
TEST_F(ConstantPassesTest, CompressesFiltersThatTheEngineCanRead) {
  for (const int tile : {64, 16}) {
    for (const int flowTile : {16, 64}) {
      SCOPED_TRACE(fmt::format("{}, {}", tile, flowTile));
      Convolve(AddInput({1, 8, 8, 64}), 1, 1, 0, 64);
      auto loader = FindIn<test::CbldWtOp>(flows.back());
      auto constant = loader.getInput().getDefiningOp<test::ConstTensorOp>();
      auto data = mlir::cast<mlir::qir::DataAttr>(constant.getValueAttr()).getBuffer();
      for (size_t i = 0; i < data.size(); ++i) data[i] = i % 2 ? i / 2 % 100 + 1 : 0;
      ASSERT_TRUE(Run(CreateFilterAnalysisPass(/*isPruned=*/false)));
      EXPECT_TRUE(loader->hasAttr(annotations::WgtCompress));
      for (Operation* op : {loader.getOperation(), &flows.back()->back()}) {
        const int value = op == loader ? tile : flowTile;
        Set(op, annotations::TileC, value);
        Set(op, annotations::FirstTileC, value);
      }
      ASSERT_TRUE(Run(CreateFilterRepackingPass()));
      EXPECT_EQ(test::HasSparseWeight(loader), tile == 64 || flowTile == 16);
    }
  }
}

// A filter is loaded again for each tile if the flow has several rows of tiles, and walks through
// them in mode 0 or 1. Depthwise filters and those that the network computes are never loaded
// early.
TEST_F(ConstantPassesTest, LoadsFiltersEarlyIfTheyAreLoadedOften) {
  const Value input = AddInput({1, 8, 8, 16});
  const struct {
    test::ConvMode mode;
    int tileHeight;  // 0: all rows are in one tile
    int walkerMode;
    bool isEarly;
    bool isComputed = false;
  } cases[] = {{test::ConvMode::Conv, 0, 1, false},
               {test::ConvMode::Conv, 4, 1, true},
               {test::ConvMode::Conv, 4, 1, false, /*isComputed=*/true},
               {test::ConvMode::Conv, 4, 2, false},
               {test::ConvMode::Dw, 4, 1, false}};
  for (const auto& [mode, tileHeight, walkerMode, isEarly, isComputed] : cases) {
    Convolve(input, 1, 1, 0, 16, mode);
    if (isComputed) FindIn<test::CbldWtOp>(flows.back()).getInputMutable().assign(input);
    Set(&flows.back()->back(), annotations::TileH, tileHeight);
    Set(&flows.back()->back(), annotations::TileWalkerMode, walkerMode);
    ASSERT_TRUE(Run(CreateAnnotateWgtEarlyStartPass()));
    EXPECT_EQ(FindIn<test::CbldWtOp>(flows.back())->hasAttr(annotations::WgtEarlyStart), isEarly);
  }
}

class CfldCfgPostProcessingPassTest : public ConstantPassesTest {
 protected:
  // Runs the pass over a flow that loads two tables, each with a configuration of its own. The
  // first one has factors for 16 channels. The second one has more factors, or is that of a
  // function, and its configuration is for `outputs` channels.
  void AddTables(int channels, int tileChannels, bool hasFunction, uint32_t outputs = 16) {
    const Value input = AddInput({1, 8, 8, 16}), factors = AddInput({1, 1, 1, 16});
    Scale(input, factors);
    mlir::Block* const flow = flows.back();
    auto first = FindIn<test::CfldCfgOp>(flow);
    builder.setInsertionPoint(&flow->back());
    auto second =
        Create<test::CfldCfgOp>(builder.getIntegerAttr(first.getOcAttr().getType(), outputs));
    if (hasFunction) {
      auto table = Create<test::ActLutConstOp>(
          GetType({256}), test::ActLutModeAttr::get(context.get(), test::ActLutMode::Sigmoid),
          mlir::TypeAttr::get(input.getType()), mlir::TypeAttr::get(input.getType()));
      Create<test::CfldActLutOp>(second, table);
    } else {
      Create<test::CfldBnOp>(second, factors);
    }
    Set(&flow->back(), annotations::ActC, channels);
    Set(&flow->back(), annotations::FirstTileC, tileChannels);
    ASSERT_TRUE(Run(CreateCfldCfgPostProcessingPass()));
  }
  // Returns how many configurations are still used, and the "CntDist" that the pass gave them.
  std::pair<int, int64_t> Count() {
    const auto cfgs = FindAll<test::CfldCfgOp>();
    return {llvm::count_if(cfgs, [](test::CfldCfgOp cfg) { return !cfg->use_empty(); }),
            GetIntAttr(cfgs.front(), annotations::CntDist)};
  }
};

TEST_F(CfldCfgPostProcessingPassTest, LoadsFactorsAndAFunctionTogether) {
  AddTables(16, 16, /*hasFunction=*/true);
  EXPECT_EQ(Count(), std::pair(1, int64_t{1}));
}
TEST_F(CfldCfgPostProcessingPassTest, LoadsTablesApartThatComeInTiles) {
  AddTables(16, 8, /*hasFunction=*/true);
  EXPECT_EQ(Count(), std::pair(2, int64_t{2}));
}
TEST_F(CfldCfgPostProcessingPassTest, LoadsTablesForDifferentNumbersOfChannelsApart) {
  AddTables(16, 16, /*hasFunction=*/true, /*outputs=*/32);
  EXPECT_EQ(Count(), std::pair(2, int64_t{2}));
}
TEST_F(CfldCfgPostProcessingPassTest, LoadsTwoTablesOfFactorsApart) {
  AddTables(16, 16, /*hasFunction=*/false);
  EXPECT_EQ(Count(), std::pair(2, int64_t{1}));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
