// How the simulator of ZUNA 3.0 checks the tiles into which commands cut tensors.

#include "host/zuna3/Tiles.h"
#include "tests/host/zuna3/Stream.h"

namespace quiren::host::zuna3 {
namespace {

// Returns the fields of a packet for CFG. The batch's first tensor has 16 channels, and `rows` rows
// of 4 pixels. `more` tells how its rows are cut.
Fields CutRows(int64_t rows, const Fields& more) {
  return Fields{{CFG_FLOW::act_n, 1},
                {CFG_FLOW::act_h, rows},
                {CFG_FLOW::act_w, 4},
                {CFG_FLOW::act_c, 16},
                {CFG_VER::major_ver, 18}} +
         more;
}

// Return the fields of a convolution with windows of `size` x `size` pixels and 16 outputs.
// `padding` is that on each side.
Fields LoadForConvolution(int64_t padding) {
  return {{CBLD_CFG::pad_top, padding},
          {CBLD_CFG::pad_bottom, padding},
          {CBLD_CFG::pad_left, padding},
          {CBLD_CFG::pad_right, padding},
          {CBLD_WT::wt_c, 16}};
}
Fields Convolve(int64_t size) {
  return {{CONV_CFG::dde_func, ConvolutionFunction::kPlain},
          {CONV_CFG::dde_wt_h, size},
          {CONV_CFG::dde_wt_w, size},
          {CONV_CFG::dde_wt_k, 16},
          {CONV_CFG::dde_stride_h, 1},
          {CONV_CFG::dde_stride_w, 1}};
}
const Fields kFromMemory = {{CBLD_ACT::pitch_w, 64}};
const Fields kFromShareBuffer = {{CBLD_CFG::af_src, 1}};
const Fields kStore = {{STE_CFG::act_pitch_w, 64}};

// A convolution of 10 rows with windows of 3 x 3 pixels. It computes 4, 3 and 3 rows. For the first
// ones it reads a row of padding and 5 others, then those from row 3 to 7, and then from row 6 on.
const Batch kConvolution = {CutRows(10, {{CFG_FLOW::first_tile_h, 6},
                                         {CFG_FLOW::tile_h, 5},
                                         {CFG_FLOW::first_tile_step_y, 3},
                                         {CFG_FLOW::step_y, 3}}),
                            LoadForConvolution(1) + kFromMemory, Convolve(3), kStore};

// Loads 2 rows, and convolves them with windows of 3 x 3 pixels, with 2 rows of padding above and 1
// below. That gives 2 rows and then 1. Both tiles need both rows, one with the padding above, and
// the other one with that below.
const Batch kRepeatedRows = {
    CutRows(2, {{CFG_FLOW::first_tile_h, 2}, {CFG_FLOW::tile_h, 2}}),
    {{SBLD_ACT1::pitch_c, 16}},
    LoadForConvolution(1) + kFromShareBuffer + Fields{{CBLD_CFG::pad_top, 2}},
    Convolve(3),
    kStore};

// A convolution of 8 rows with a dilation of 2. It computes twice 4 rows.
const Batch kDilatedConvolution = {
    CutRows(8,
            {{CFG_FLOW::first_tile_h, 8}, {CFG_FLOW::tile_h, 8}, {CFG_FLOW::first_tile_step_y, 2}}),
    LoadForConvolution(2) + kFromMemory,
    Convolve(3) + Fields{{CONV_CFG::dde_dilated_en, 1},
                         {CONV_CFG::dde_stride_h, 2},
                         {CONV_CFG::dde_stride_w, 2}},
    kStore};

// Two convolutions of 8 rows. The first one computes 5 rows and then 3. With its windows of 3 x 3
// pixels, the second one can compute 4 rows from the first tile. For the other 4 rows it needs the
// tile's last 2 rows again, which are kept. The tiles lie in a single column.
const Fields kKeptRows = {
    {HSFL_CFG::pitch_c, 16}, {HSFL_B::size_h, 2}, {HSFL_B::fifo_size, 4}, {HSFL_B::pitch_w, 64}};
const Batch kKeptEdges = {CutRows(8, {{CFG_FLOW::first_tile_h, 5},
                                      {CFG_FLOW::tile_h, 3},
                                      {CFG_FLOW::first_tile_step_y, 5},
                                      {CFG_FLOW::tile_walker_mode, 1}}),
                          LoadForConvolution(0) + kFromMemory,
                          Convolve(1),
                          LoadForConvolution(1) + kFromShareBuffer +
                              Fields{{CBLD_CFG::pitch_c, 16},
                                     {CBLD_TH::size_h, 2},
                                     {CBLD_TH::fifo_size, 4},
                                     {CBLD_TH::pitch_w, 64}},
                          kKeptRows,
                          Convolve(3),
                          kStore};

// Loads 6 rows and enlarges them to 12. From rows 0 to 3, the first 6 rows of the result can be
// computed, and from rows 3 to 5 the others.
const Batch kResize = {
    CutRows(6,
            {{CFG_FLOW::first_tile_h, 4}, {CFG_FLOW::tile_h, 3}, {CFG_FLOW::first_tile_step_y, 3}}),
    {{SBLD_ACT1::pitch_c, 16}},
    {{POOL_CFG::func, PoolFunction::kBilinear},
     {POOL_CFG::fuse_bl_en, 1},
     {POOL_FUSE_BL::sfx_tile_31_0, 1 << 22},
     {POOL_FUSE_BL::sfy_tile_31_0, 1 << 22},
     {POOL_FUSE_BL::output_layer_extend_w, 2},
     {POOL_FUSE_BL::output_layer_extend_h, 2}},
    kStore};

// Adds a tensor of 8 rows to itself, after HSFL has kept it. There are two tiles of 4 rows.
const Batch kKeptTensor = {
    CutRows(8,
            {{CFG_FLOW::first_tile_h, 4}, {CFG_FLOW::tile_h, 4}, {CFG_FLOW::first_tile_step_y, 4}}),
    {{SBLD_ACT1::pitch_c, 16}},
    {{HSFL_M::start_addr1, 7}, {HSFL_M::first_tile_end_h, 4}, {HSFL_M::end_h, 4}},
    {{SBLD_CFG::act2_wsbuf_startaddr, 1}, {SBLD_MH::start_addr1, 7}},
    {{EWE_CFG::ewe_func, ElementWiseFunction::kAdd}, {EWE_CFG::act2_rsbuf_startaddr, 1}},
    kStore};

// Exchanges 4 columns with 40 channels, which are cut into 16, 16 and 8.
const Batch kTranspose = {
    CutRows(1, {{CFG_FLOW::act_c, 40}, {CFG_FLOW::first_tile_c, 16}, {CFG_FLOW::tile_c, 16}}),
    {{SBLD_ACT1::pitch_c, 48}},
    {{TNPS_CFG::wsbuf_startaddr, 0}},
    kStore};

// Returns the batch with other values for some fields.
Batch Change(Batch batch, const Fields& changes) {
  for (const FieldValue& change : changes) {
    const auto hasCommand = [&](const Fields& packet) {
      return std::ranges::find(packet, change.command, &FieldValue::command) != packet.end();
    };
    const auto packet = std::ranges::find_if(batch, hasCommand);
    EXPECT_TRUE(packet != batch.end()) << "no packet has this command";
    if (packet != batch.end()) packet->push_back(change);
  }
  return batch;
}

class Zuna3Tiles : public Zuna3Core {
 protected:
  // Checks the tiles of a batch. Returns the text of the error, or an empty one.
  static std::string CheckTiles(const Batch& batch) {
    const std::vector<uint32_t> stream = MakeStream({batch});
    std::vector<Packet> packets;
    for (StreamReader reader(stream); auto packet = reader.Next();) packets.push_back(*packet);
    try {
      InferTiles(packets);
      return "";
    } catch (const CommandError& error) {
      return error.what();
    }
  }
};

TEST_F(Zuna3Tiles, MustFitTogether) {
  // Each case changes some fields of a batch that is right. The log then has the text.
  const struct {
    Batch batch;
    Fields changes;
    const char* text;
  } kCases[] = {
      {kConvolution,
       {{CFG_FLOW::first_tile_h, 5}},
       "tile_h is 0x5: no tile of the result has row 3"},
      {kConvolution,
       {{CFG_FLOW::first_tile_step_y, 2}},
       "tile_h is 0x5: two tiles of the result have row 3"},
      {kConvolution,
       {{CFG_FLOW::step_y, 0}},
       "step_y is 0x0: after row 3, the next tile begins at"},
      {kConvolution,
       {{CFG_FLOW::first_tile_h, 12}},
       "padding follows on a tile that isn't the last one"},
      {kConvolution, {{CFG_FLOW::pad_top, 2}}, "CFG_FLOW pad_top is 0x2: CBLD_CFG pad_top is 0x1"},
      {kConvolution, {{CFG_FLOW::first_tile_w, 5}}, "the only tile must have 6 columns"},
      {kConvolution, {{CBLD_CFG::stride_y, 2}}, "CBLD_CFG stride_y is 0x2: the windows lie 1"},
      {kRepeatedRows, {{CFG_FLOW::tile_h, 1}}, "step_y is 0x0: after row 0, the next tile begins"},
      // The first tile computes 5 rows, and the second one 3.
      {kDilatedConvolution,
       {{CFG_FLOW::first_tile_h, 9}, {CFG_FLOW::first_tile_step_y, 3}, {CFG_FLOW::tile_h, 7}},
       "begins at row 5, which is no multiple of 2"},
      {kKeptEdges,
       {{CFG_FLOW::first_tile_step_y, 4}, {CFG_FLOW::tile_h, 4}},
       "kept for a tile aren't those before it"},
      {kKeptEdges, {{CBLD_TH::size_h, 1}}, "HSFL_B size_h is 0x2: CBLD_TH size_h is 0x1"},
      {kKeptEdges,
       {{CBLD_TH::fifo_size, 3}, {HSFL_B::fifo_size, 3}},
       "HSFL_B fifo_size is 0x3: there must be room for 4"},
      {kResize,
       {{CFG_FLOW::first_tile_step_y, 2}, {CFG_FLOW::tile_h, 4}},
       "two tiles of the result have row 4"},
      {kKeptTensor, {{HSFL_M::end_h, 3}}, "HSFL_M end_h is 0x3: tile 1 is kept up to 6"},
      {kTranspose, {{CFG_FLOW::tile_c, 12}}, "tile_c is 0xc: a tile begins at channel 28"},
  };
  for (const auto& [batch, changes, text] : kCases) {
    EXPECT_EQ(CheckTiles(batch), "") << "before the change for " << text;
    EXPECT_THAT(CheckTiles(Change(batch, changes)), testing::HasSubstr(text));
  }
}

}  // namespace
}  // namespace quiren::host::zuna3
