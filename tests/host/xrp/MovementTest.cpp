// Runs operations of the simulated VPU, a DSP for images, that only move elements. In records, the
// first extent is that of the channels, followed by columns, rows and batches.

#include "tests/host/xrp/Cases.h"

namespace quiren::host::xrp {
namespace {

// Runs all operations, and then some of them with wrong parameters. Most inputs have the elements
// 1, 2, 3 and so on, so the results show where they have gone.
TEST(Movement, MovesElementsAndRefusesWrongRecords) {
  // The factor 0.5. The record holds it divided by 2^20, because the DSP shifts numbers 20 bits to
  // the left before it multiplies them.
  const Factor half(std::ldexp(0.5, -20));
  // Joins the channels of two inputs with one row of two pixels. The first one has one channel. The
  // second one has two channels, and another quantisation than the result.
  vpu::ConcatParams concat{.input = {1, 2},
                           .output = {3, 2, 1, 1},
                           .numInputs = 2,
                           .reQuantFlags = {0, 1},
                           .zeroPtInput = {0, 10},
                           .zeroPtOutput = 100,
                           .multiplierInp = {1, half.multiplier},
                           .shiftInp = {0, half.GetRightShift()},
                           .Max = 255};
  // Adds a channel in front of the two channels, and a column behind the two columns. In this
  // record, `output` has the extents of the input.
  const vpu::ConcatParams pad{.output = {2, 2, 1, 1},
                              .output_pad_low = {1, 0, 0, 0},
                              .output_pad_high = {0, 1, 0, 0},
                              .padValue = 9,
                              .numInputs = 1,
                              .axis = 10};
  // Joins four images of one pixel to one image of 2 x 2 pixels.
  const vpu::BatchNSpaceParams batchToSpace{
      .input = {1, 1, 1, 4}, .output = {1, 2, 2, 1}, .blockSizeW = 2, .blockSizeH = 2, .opType = 1};
  // Pads a row of three pixels with one column on the left and one row at the bottom. Then cuts the
  // 4 x 2 pixels into blocks of 2 x 2: the first image of the result gets the top left pixel of
  // each block, the second one the top right pixels, and so on.
  const vpu::BatchNSpaceParams spaceToBatch{.input = {1, 3, 1, 1},
                                            .output = {1, 2, 1, 4},
                                            .inTile = {1, 4, 2, 1},  // with the padding
                                            .blockSizeW = 2,
                                            .blockSizeH = 2,
                                            .input_pad_low = {1, 0},
                                            .input_pad_high = {0, 1},
                                            .zeroPtInput = 9};
  // Makes a block of 2 x 2 pixels from the four channels of each pixel. The image is only one block
  // wide, so the elements keep their order.
  const vpu::DepthNSpaceParams depthToSpace{
      .input = {4, 1, 2}, .output = {1, 2, 4}, .blockSize = 2, .batch = 1, .opType = 1};
  // The reverse of depthToSpace.
  const vpu::DepthNSpaceParams spaceToDepth{
      .input = {1, 2, 4}, .output = {4, 1, 2}, .blockSize = 2, .batch = 1};
  // Takes the channels of two groups, 1 2 3 and 4 5 6, in turn.
  const vpu::ChannelShuffleParams shuffle{
      .input = {6, 1, 1, 1}, .axis = 0, .num_groups = 2, .mode = 1};
  // Copies two of three columns, which have two channels. The second input tells which ones.
  vpu::GatherParams gather{.input = {2, 3, 1},
                           .inIndexSize = 2,
                           .indexSize = 4,  // the elements that are copied
                           .tileIndexSize = 4,
                           .maxInTileSize = 6,
                           .batch = 1,
                           .axis = 1};
  // Repeats an element of two bytes three times.
  const vpu::FillParams fill{.output = {1, 3, 1}, .batchOut = 1, .elementSize = 2};
  // Copies the channels 3 and 1, in this order, of column 1.
  const vpu::SliceParams slice{.input = {4, 2, 1},
                               .output = {2, 1, 1},
                               .batchIn = 1,
                               .batchOut = 1,
                               .begins = {3, 1, 0, 0},
                               .ends = {-1, 2, 1, 1},
                               .strides = {-2, 1, 1, 1}};
  // Writes each of three channels to an output of its own.
  const vpu::SplitParams split{
      .output = {1, 1, 1}, .input = {3, 2, 1, 1}, .numOutputs = 3, .axis = 0};
  // Transposes 8-bit elements, and then elements of two bytes. `order` tells for each axis of the
  // result which one of the input it is.
  const vpu::TransposeParams transpose{
      .input = {2, 3, 1, 1}, .output = {3, 1, 2, 1}, .order = {1, 2, 0, 3}, .eleSize = 1};
  const vpu::TransposeParams transposeHalves{
      .input = {2, 2, 1, 1}, .output = {2, 2, 1, 1}, .order = {1, 0, 2, 3}, .eleSize = 2};
  // Repeats the channels twice, and the columns twice.
  const vpu::TileParams tile{.input = {2, 1, 2, 1}, .output = {4, 2, 2, 1}, .MaxInTileSize = 4};

  const Bytes x = {1, 2, 3, 4, 5, 6, 7, 8};
  Expect({
      {"concat",
       RunOperation(OpType::CONCAT, concat, {{1, 2}, {10, 12, 14, 16}}, {6}),
       {1, 100, 101, 2, 102, 103}},
      // The record has the same type as that of a concat. Only `output` matters.
      {"reshape", RunOperation(OpType::RESHAPE, concat, {x}, {6}), {1, 2, 3, 4, 5, 6}},
      {"pad", RunOperation(OpType::PAD, pad, {x}, {9}), {9, 1, 2, 9, 3, 4, 9, 9, 9}},
      {"batch to space", RunOperation(OpType::BATCH2SPACE, batchToSpace, {x}, {4}), {1, 2, 3, 4}},
      {"depth to space",
       RunOperation(OpType::DEPTHNSPACE, depthToSpace, {x}, {8}),
       {1, 2, 3, 4, 5, 6, 7, 8}},
      {"space to depth",
       RunOperation(OpType::DEPTHNSPACE, spaceToDepth, {x}, {8}),
       {1, 2, 3, 4, 5, 6, 7, 8}},
      {"space to batch",
       RunOperation(OpType::SPACE2BATCH, spaceToBatch, {x}, {8}),
       {9, 2, 1, 3, 9, 9, 9, 9}},
      {"slice", RunOperation(OpType::STRIDESLICE, slice, {x}, {2}), {8, 6}},
      {"split", RunOperation(OpType::SPLIT, split, {x}, {2, 2, 2}), {1, 4, 2, 5, 3, 6}},
      {"transpose", RunOperation(OpType::TRANSPOSE, transpose, {x}, {6}), {1, 3, 5, 2, 4, 6}},
      {"transpose 16-bit elements",
       RunOperation(OpType::TRANSPOSE, transposeHalves, {x}, {8}),
       {1, 2, 5, 6, 3, 4, 7, 8}},
      {"tile",
       RunOperation(OpType::TILE, tile, {x}, {16}),
       {1, 2, 1, 2, 1, 2, 1, 2, 3, 4, 3, 4, 3, 4, 3, 4}},
      {"shuffle", RunOperation(OpType::SHUFFLE, shuffle, {x}, {6}), {1, 4, 2, 5, 3, 6}},
      {"gather",
       RunOperation(OpType::GATHER, gather, {x, ToBytes<int32_t>({2, 0})}, {4}),
       {5, 6, 1, 2}},
      // The first input would be the shape, which the record has, too.
      {"fill", RunOperation(OpType::FILL, fill, {{}, {7, 8}}, {6}), {7, 8, 7, 8, 7, 8}},
  });

  // There is no column 3.
  EXPECT_EQ(RunOperation(OpType::GATHER, gather, {x, ToBytes<int32_t>({3, 0})}, {4}).code,
            kInvalidArgument);
  gather.batch = 0;  // no extent may be 0
  EXPECT_EQ(RunOperation(OpType::GATHER, gather, {x, ToBytes<int32_t>({2, 0})}, {4}).code,
            kInvalidArgument);
  concat.input[1] = 3;  // the result only has room for 1 + 2 channels
  EXPECT_EQ(RunOperation(OpType::CONCAT, concat, {{1, 2}, x}, {6}).code, kInvalidArgument);

  // Returns whether the DSP refuses `params` after change(params).
  const auto refuses = [&]<class Params>(OpType type, Params params, auto change) {
    change(params);
    return RunOperation(type, params, {x}, {16, 16, 16}).code == kInvalidArgument;
  };

  // The slice takes two channels in steps of -2, so from channel 1 it would get to channel -1.
  EXPECT_TRUE(refuses(OpType::STRIDESLICE, slice, [](auto& p) { p.begins[0] = 1; }));
  EXPECT_TRUE(refuses(OpType::STRIDESLICE, slice, [](auto& p) { p.begins[0] = -1; }));
  EXPECT_TRUE(refuses(OpType::STRIDESLICE, slice, [](auto& p) { p.strides[0] = 0; }));

  // The input has three channels, but the outputs would have four or two. A record has room for six
  // outputs.
  EXPECT_TRUE(refuses(OpType::SPLIT, split, [](auto& p) { p.output[2] = 2; }));
  EXPECT_TRUE(refuses(OpType::SPLIT, split, [](auto& p) { p.numOutputs = 2; }));
  EXPECT_TRUE(refuses(OpType::SPLIT, split, [](auto& p) { p.numOutputs = 7; }));

  // There is no axis 4, and axis 0 would be there twice.
  EXPECT_TRUE(refuses(OpType::TRANSPOSE, transpose, [](auto& p) { p.order[3] = 4; }));
  EXPECT_TRUE(refuses(OpType::TRANSPOSE, transpose, [](auto& p) { p.order[3] = 0; }));

  // Three channels aren't a multiple of the input's two. Two columns and one of padding aren't
  // enough for two blocks of two columns.
  EXPECT_TRUE(refuses(OpType::TILE, tile, [](auto& p) { p.output.d = 3; }));
  EXPECT_TRUE(refuses(OpType::SPACE2BATCH, spaceToBatch, [](auto& p) { p.input.w = 2; }));
}

}  // namespace
}  // namespace quiren::host::xrp
