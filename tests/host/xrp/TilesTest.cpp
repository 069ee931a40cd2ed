// Checks that the simulated VPU, a DSP for images, refuses a record if the DSP couldn't compute the
// tiles that it describes, or if they don't fit into the DSP's local memory. Each test has a
// correct record, and changes one field of it at a time.

#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "tests/host/xrp/Dsp.h"

namespace quiren::host::xrp {
namespace {

using vpu::OpType;

// A change of a record, and what the log must say then.
template <class Params>
struct Fault {
  void (*change)(Params&);
  std::string text;
};

// Expects the DSP to accept a record, but not with any of the faults. Its memory has banks of 1024
// and 2048 bytes.
template <class Params>
void ExpectRefusals(OpType type, Params params, const std::vector<Fault<Params>>& faults) {
  constexpr size_t kEnough = 1 << 14;  // bytes for any input or output
  const auto run = [&](const Params& changed) {
    vpu::CommandRecord record;
    record.opType = type;
    record.Set(changed);
    TakeLogTexts();
    return RunRecord(record, std::vector(5, Bytes(kEnough)), {kEnough, kEnough}, 0, {1024, 2048})
        .code;
  };
  if constexpr (requires { params.structSize; }) params.structSize = sizeof params;
  EXPECT_EQ(run(params), 0u);
  for (const Fault<Params>& fault : faults) {
    Params changed = params;
    fault.change(changed);
    EXPECT_EQ(run(changed), kInvalidArgument) << fault.text;
    EXPECT_THAT(TakeLogTexts(), testing::ElementsAre(testing::EndsWith(": " + fault.text)));
  }
}

TEST(Tiles, OfAConvolutionFitIntoTheBanks) {
  // Each of four tiles has 4 of 8 channels and 3 of 6 rows. All buffers lie in bank 0: 32 bytes of
  // biases, twice 8 x 5 pixels of the image with 3 channels, twice the result, the filter, and 192
  // bytes for intermediate results.
  vpu::ConvParams params{.banks_info = {.banksMode = 2, .bank0total = 896},
                         .input = {3, 8, 8},
                         .output = {8, 6, 6},
                         .batch = 1,
                         .quantizedScale = 1 << 30,
                         .tile = {4, 6, 3},
                         .kernelW = 3,
                         .kernelH = 3,
                         .stride = 1,
                         .flags = 5 << 2,  // the program for 3 x 3 pixels
                         .numGroups = 1,
                         .offsetX = 1,
                         .offsetY = 1,
                         .reluMax = 255};
  ExpectRefusals<vpu::ConvParams>(
      OpType::CONV2D, params,
      {{[](auto& p) { p.tile.h = 0; }, "tile.h is 0, but the tensor has 6"},
       {[](auto& p) { p.tile.d = 9; }, "tile.d is 9, but the tensor has 8"},
       {[](auto& p) { p.tile.h = 6; },
        "scratch memory ends at byte 1104 of bank 0, which has 1024"},
       {[](auto& p) { p.banks_info.bank0total = 895; },
        "bank0total is 895, but 896 bytes are needed"},
       {[](auto& p) { p.banks_info.bankAssignments = 1 << 7; },
        "bank1total is 0, but 192 bytes are needed"},
       {[](auto& p) { p.banks_info.banksMode = 1; }, "banksMode is 1 instead of 2"}});
}

TEST(Tiles, OfSpaceToBatchHaveWholeBlocksOfThePaddedInput) {
  // With a column of padding, the input has 8 x 6 pixels. A tile has two rows of them, and becomes
  // a row of four images.
  const vpu::BatchNSpaceParams params{.input = {4, 7, 6, 1},
                                      .output = {4, 4, 3, 4},
                                      .inTile = {4, 8, 2, 1},
                                      .outTile = {4, 4, 1, 4},
                                      .blockSizeW = 2,
                                      .blockSizeH = 2,
                                      .input_pad_low = {1, 0},
                                      .memTileSize = 64};
  ExpectRefusals<vpu::BatchNSpaceParams>(
      OpType::SPACE2BATCH, params,
      {{[](auto& p) { p.inTile.w = 9; }, "inTile.w is 9, but the tensor has 8"},
       {[](auto& p) { p.inTile.h = 3; }, "inTile doesn't have whole blocks"},
       {[](auto& p) { p.outTile.n = 1; }, "outTile.n is 1 instead of 4"},
       {[](auto& p) { p.memTileSize = 63; }, "memTileSize is 63, but 64 bytes are needed"}});
}

TEST(Tiles, OfAResizeFindAllPixelsThatTheyRead) {
  // Doubles the extents of 8 x 8 pixels. Each of four tiles has 4 rows. They lie between 3 rows of
  // the input, for example at 2, 2.5, 3 and 3.5.
  const vpu::BilinearParams params{.input = {2, 8, 8, 1},
                                   .output = {2, 16, 16, 1},
                                   .tileIn = {2, 8, 3},
                                   .tileOut = {2, 16, 4},
                                   .tileNo = {1, 1, 4},
                                   .fscaleH = 0.5,
                                   .fscaleW = 0.5,
                                   .totTiles = 4,
                                   .maxInTileSize = 48,
                                   .maxOutTileSize = 128,
                                   .doubleBuf = 1};
  ExpectRefusals<vpu::BilinearParams>(
      OpType::RESZBILINRV2, params,
      {{[](auto& p) { p.tileIn.h = 2; }, "tileIn.h is 2, but a tile reads 3"},
       {[](auto& p) { p.tileNo.h = 3; }, "tileNo.h is 3 instead of 4"},
       {[](auto& p) { p.maxOutTileSize = 127; }, "maxOutTileSize is 127 instead of 128"}});
}

TEST(Tiles, OfATransposedConvolutionFindAllPixelsThatTheyRead) {
  // Doubles the extents of 4 x 4 pixels, with a filter of 3 x 3.
  const vpu::DeconvParams params{.banks_info = {.banksMode = 2, .bank0total = 1024},
                                 .input = {1, 4, 4},
                                 .output = {1, 8, 8},
                                 .batch = 1,
                                 .quantizedScale = 1 << 30,
                                 .tile = {1, 8, 4},
                                 .kernelW = 3,
                                 .kernelH = 3,
                                 .strideW = 2,
                                 .strideH = 2,
                                 .reluMax = 255};
  ExpectRefusals<vpu::DeconvParams>(
      OpType::DECONV2D, params,
      {{[](auto& p) { p.tile.h = 1; }, "tile.h is 1, but must be at least 2"},
       {[](auto& p) { p.tile.h = 7; },
        "tile.h is 1, but must be at least 2"}});  // in the last tile
}

TEST(Tiles, OfAMeanAddUpTheirSumsInAccumulators) {
  // The means of two images. A tile has half of the rows of both.
  const vpu::MeanParams params{.input = {4, 4, 4, 2},
                               .output = {1, 1, 1, 2},
                               .inTile = {4, 4, 2, 2},
                               .outTile = {1, 1, 1, 2},
                               .accSize = 2,
                               .memTileSize = 128};
  ExpectRefusals<vpu::MeanParams>(
      OpType::MEAN, params,
      {{[](auto& p) { p.accSize = 1; }, "accSize is 1, but must be at least 2"},
       {[](auto& p) { p.outTile.n = 1; }, "outTile.n is 1 instead of 2"},
       {[](auto& p) { p.memTileSize = 127; }, "memTileSize is 127, but 128 bytes are needed"}});
}

// A conversion to 8 bits cuts a tensor as if it had only one axis.
TEST(Tiles, OfAQuantisationCoverAllBytes) {
  const vpu::QuantizeParams params{.input = {10, 10, 1, 1},
                                   .QuantData = {.scale = 1},
                                   .TotInSize = 200,
                                   .TileSize = 64,
                                   .OutTileSize = 32,
                                   .TotTiles = 4,
                                   .inEleSize = 2,
                                   .outEleSize = 1};
  ExpectRefusals<vpu::QuantizeParams>(
      OpType::QUANTIZE, params,
      {{[](auto& p) { p.TotTiles = 3; }, "TileSize is 64, but there are 3 tiles for 200"},
       {[](auto& p) { p.TotTiles = 5; }, "TileSize is 64, but there are 5 tiles for 200"},
       {[](auto& p) { p.dramSize[1] = 4096; },
        "dramSize is 0 and 4096, but the banks have 1024 and 2048"}});
}

TEST(Tiles, CanCrossFromOneBankIntoTheOther) {
  const vpu::FillParams params{.output = {1500, 1, 1},
                               .batchOut = 1,
                               .outpTile = {1500, 1, 1, 1},
                               .banksInfo = {.banksMode = 1, .bank0total = 1536},
                               .elementSize = 1};
  ExpectRefusals<vpu::FillParams>(
      OpType::FILL, params,
      {{[](auto& p) { p.banksInfo.banksMode = 2; },
        "outpTile ends at byte 1500 of bank 0, which has 1024"},
       {[](auto& p) { p.banksInfo.bankAssignments = 1; }, "outpTile begins in bank 0"},
       {[](auto& p) { p.elementSize = 4; }, "outpTile ends at byte 6000 of 3072"}});
}

// If there is only one tile, the operands lie in another bank than the result.
TEST(Tiles, OfAnElementwiseOperationHaveRoomForDoubledResults) {
  const vpu::ElementwiseParams params{.inputA = {10, 10, 10},
                                      .inputB = {10, 1, 1},
                                      .output = {10, 10, 10},
                                      .outpTile = {10, 10, 10},
                                      .batchA = 1,
                                      .batchB = 1,
                                      .batch = 1,
                                      .memTileSize = 3072,
                                      .type = 1,  // a sum
                                      .elemSize = 1};
  ExpectRefusals<vpu::ElementwiseParams>(
      OpType::ELEWISE, params,
      {{[](auto& p) { p.type = 4; },  // the larger of two elements
        "result ends at byte 2024 of bank 0, which has 1024"},
       {[](auto& p) { p.outpTile.h = 5; }, "result ends at byte 1076 of bank 0, which has 1024"},
       {[](auto& p) { p.memTileSize = 2000; }, "memTileSize is 2000, but 2034 bytes are needed"}});
}

}  // namespace
}  // namespace quiren::host::xrp
