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
  // Adds a 1 x 1 convolution, and returns its result.
  Value AddPointwise(Value input, uint32_t outputs, test::ConvMode mode = test::ConvMode::Conv) {
    return Convolve(input, /*kernel=*/1, /*stride=*/1, /*padding=*/0, outputs, mode);
  }
  // Adds two convolutions that read the same filter in tiles of 16 output channels. Returns the
  // operations that load the filter, one for each convolution.
  std::array<test::CbldWtOp, 2> ShareFilter() {
    const Value input = AddInput({1, 8, 8, 16});
    AddPointwise(input, /*outputs=*/16);
    AddPointwise(input, /*outputs=*/16);
    std::array loaders = {FindIn<test::CbldWtOp>(flows[0]), FindIn<test::CbldWtOp>(flows[1])};
    loaders[1].getInputMutable().assign(loaders[0].getInput());
    for (test::CbldWtOp loader : loaders) Set(loader, annotations::TileC, 16);
    return loaders;
  }
  // Runs the pass that packs filters, which means that it writes them in the layout in which the
  // engine reads them. Returns how many packed filters there are then.
  size_t PackAndCount() {
    EXPECT_TRUE(Run(CreateFilterRepackingPass()));
    return FindAll<test::RepackWeightOp>().size();
  }
};

TEST_F(ConstantPassesTest, PacksASharedFilterOnce) {
  ShareFilter();
  EXPECT_EQ(PackAndCount(), 1u);
}

// Two convolutions share a filter, but the second one reads it in tiles of 8 instead of 16
// channels. So each gets a packed filter of its own.
TEST_F(ConstantPassesTest, PacksAFilterOnceForEachTileSize) {
  Set(ShareFilter()[1], annotations::TileC, 8);
  EXPECT_EQ(PackAndCount(), 2u);
}

// Half of the filter is zeros, so compressing it pays. A filter can have other tiles than its flow,
// but the flow's command has no separate fields for them. So a filter is only compressed if it
// consists of a single tile, or has the same tiles as its flow.
TEST_F(ConstantPassesTest, CompressesFiltersThatTheEngineCanRead) {
  constexpr int kOutputs = 64;
  for (const int filterTile : {kOutputs, 16}) {  // output channels of each tile
    for (const int flowTile : {16, kOutputs}) {
      SCOPED_TRACE(fmt::format("filter tile {}, flow tile {}", filterTile, flowTile));
      AddPointwise(AddInput({1, 8, 8, 64}), kOutputs);
      auto loader = FindIn<test::CbldWtOp>(flows.back());
      auto constant = loader.getInput().getDefiningOp<test::ConstTensorOp>();
      auto data = mlir::cast<mlir::qir::DataAttr>(constant.getValueAttr()).getBuffer();
      // Every second byte is 0, and the others go from 1 to 100.
      for (size_t i = 0; i < data.size(); ++i) data[i] = i % 2 ? i / 2 % 100 + 1 : 0;

      // The first pass finds that the filter is worth compressing.
      ASSERT_TRUE(Run(CreateFilterAnalysisPass(/*isPruned=*/false)));
      EXPECT_TRUE(loader->hasAttr(annotations::WgtCompress));

      // The second pass compresses it if the tiles allow that.
      for (Operation* op : {loader.getOperation(), &flows.back()->back()}) {
        const int tile = op == loader ? filterTile : flowTile;
        Set(op, annotations::TileC, tile);
        Set(op, annotations::FirstTileC, tile);
      }
      ASSERT_TRUE(Run(CreateFilterRepackingPass()));
      const bool hasSingleTile = filterTile == kOutputs, hasTilesOfFlow = filterTile == flowTile;
      EXPECT_EQ(test::HasSparseWeight(loader), hasSingleTile || hasTilesOfFlow);
    }
  }
}

// The filter of a convolution is loaded before its flow begins if the image is cut into tiles, and
// these go through the whole image before they go on to the next channels. Depthwise filters and
// those that the network computes are never loaded early.
TEST_F(ConstantPassesTest, LoadsFiltersEarlyIfTheImageIsCutIntoTiles) {
  const Value input = AddInput({1, 8, 8, 16});
  const struct {
    test::ConvMode mode;
    int tileHeight;  // 0: all rows are in one tile
    int walkerMode;  // the order of the tiles: 0 and 1 go through the whole image first
    bool isEarly;
    bool isComputed = false;
  } cases[] = {{test::ConvMode::Conv, 0, 1, false},
               {test::ConvMode::Conv, 4, 1, true},
               {test::ConvMode::Conv, 4, 1, false, /*isComputed=*/true},
               {test::ConvMode::Conv, 4, 2, false},
               {test::ConvMode::Dw, 4, 1, false}};
  for (const auto& [mode, tileHeight, walkerMode, isEarly, isComputed] : cases) {
    AddPointwise(input, /*outputs=*/16, mode);
    // Let the convolution read the network's input as its filter, instead of a constant.
    if (isComputed) FindIn<test::CbldWtOp>(flows.back()).getInputMutable().assign(input);
    Set(&flows.back()->back(), annotations::TileH, tileHeight);
    Set(&flows.back()->back(), annotations::TileWalkerMode, walkerMode);
    ASSERT_TRUE(Run(CreateAnnotateWgtEarlyStartPass()));
    EXPECT_EQ(FindIn<test::CbldWtOp>(flows.back())->hasAttr(annotations::WgtEarlyStart), isEarly);
  }
}

// The element-wise engine reads tables, such as factors for each channel or the lookup table of a
// function. Each table needs a configuration. The pass lets tables share one where possible, since
// they are then loaded together.
class CfldCfgPostProcessingPassTest : public ConstantPassesTest {
 protected:
  // Runs the pass over a flow that loads two tables, each with a configuration of its own. The
  // first table has factors for 16 channels. The second one is that of a function if `hasFunction`
  // is true, and otherwise has factors, too. Its configuration is for `outputs` channels. The flow
  // computes `channels` channels, in tiles of `tileChannels`.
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
  // Returns how many configurations are still used, and their annotation "CntDist", a field of
  // their commands. It is 2 if the first configuration is for factors, and a later one for a
  // function. Otherwise it is 1.
  std::pair<int, int64_t> GetUsedCfgsAndCntDist() {
    const auto cfgs = FindAll<test::CfldCfgOp>();
    return {llvm::count_if(cfgs, [](test::CfldCfgOp cfg) { return !cfg->use_empty(); }),
            GetIntAttr(cfgs.front(), annotations::CntDist)};
  }
};

TEST_F(CfldCfgPostProcessingPassTest, LoadsFactorsAndAFunctionTogether) {
  AddTables(/*channels=*/16, /*tileChannels=*/16, /*hasFunction=*/true);
  EXPECT_EQ(GetUsedCfgsAndCntDist(), std::pair(1, int64_t{1}));
}

// Each tile has only 8 of the 16 channels.
TEST_F(CfldCfgPostProcessingPassTest, LoadsTablesApartIfTilesDivideTheChannels) {
  AddTables(/*channels=*/16, /*tileChannels=*/8, /*hasFunction=*/true);
  EXPECT_EQ(GetUsedCfgsAndCntDist(), std::pair(2, int64_t{2}));
}

// The first configuration is for 16 channels, and the second one for 32.
TEST_F(CfldCfgPostProcessingPassTest, LoadsTablesForDifferentNumbersOfChannelsApart) {
  AddTables(/*channels=*/16, /*tileChannels=*/16, /*hasFunction=*/true, /*outputs=*/32);
  EXPECT_EQ(GetUsedCfgsAndCntDist(), std::pair(2, int64_t{2}));
}

// Only tables of different kinds can share a configuration.
TEST_F(CfldCfgPostProcessingPassTest, LoadsTwoTablesOfFactorsApart) {
  AddTables(/*channels=*/16, /*tileChannels=*/16, /*hasFunction=*/false);
  EXPECT_EQ(GetUsedCfgsAndCntDist(), std::pair(2, int64_t{1}));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
