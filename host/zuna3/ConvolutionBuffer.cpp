#include "host/zuna3/ConvolutionBuffer.h"

#include "host/zuna3/PackedFilter.h"
#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {
namespace {

constexpr int64_t kBufferRows = 2048;  // of 256 bytes each

constexpr int64_t DivideUp(int64_t a, int64_t b) { return (a + b - 1) / b; }

// A tile of a convolution's input or filter, in the convolution buffer.
struct BufferedTile {
  const Packet* loader;    // the packet for CBLD that loads the tile
  AnyField firstRowField;  // the field of `loader` with the first buffer row of the tile
  int64_t bufferRows;      // how many rows of the buffer the tile takes
  bool isFilter;           // false for a tile of the input

  int64_t GetFirstRow() const { return loader->Get(firstRowField); }
  int64_t GetEndRow() const { return GetFirstRow() + bufferRows; }
};

// Checks that CONV reads tiles where CBLD puts them. `packet` has the commands for both engines.
void CheckEnginesAgree(const Packet& packet) {
  constexpr std::pair<AnyField, AnyField> kSameFields[] = {
      {CBLD_CFG::act0_start, CONV_CFG::dde_cb_act0_start},
      {CBLD_CFG::act1_start, CONV_CFG::dde_cb_act1_start},
      {CBLD_WT::wt0_start, CONV_CFG::dde_cb_wt0_start},
      {CBLD_WT::wt1_start, CONV_CFG::dde_cb_wt1_start}};
  for (const auto& [loaded, used] : kSameFields) {
    if (packet.Get(loaded) != packet.Get(used)) {
      Refuse(packet, used, fmt::format("{} has {:#x}", InfoOf(loaded).name, packet.Get(loaded)));
    }
  }
}

// Returns how many rows of the buffer the largest tile of a convolution's input takes. `packet` has
// the commands for CBLD and CONV.
int64_t CountBufferRowsOfInput(const Packet& packet, const TiledTensor& input) {
  const int64_t elementSize = input.type.GetSize();
  const int64_t pixelSize = packet.Get(CBLD_CFG::tile_ic) * elementSize;  // of the tile's channels

  // For a fully connected layer, the channels of each batch lie in pieces of 16 bytes. A buffer row
  // has 16 pieces.
  if (packet.Get(CBLD_CFG::fc_en)) {
    constexpr int64_t kPieceSize = 16, kPiecesOfRow = 16;
    const int64_t batches = 1 << packet.Get(CBLD_CFG::fc_md);
    return DivideUp(DivideUp(pixelSize, kPieceSize) * batches, kPiecesOfRow);
  }

  // For other convolutions, a buffer row has 4 bytes of each pixel, for 8 x 8 pixels that lie a
  // stride apart. For instance, with strides of 2, a block of 16 x 16 pixels takes 4 buffer rows
  // for each 4 bytes of a pixel: one for the pixels in even rows and even columns, and so on.
  constexpr int64_t kPieceSize = 4, kPixelsAlongAxis = 8;
  const auto getStride = [&](auto field) {
    // The field of a dilated convolution holds the dilation, and the stride is 1.
    if (packet.Get(CONV_CFG::dde_dilated_en)) return int64_t{1};
    // The field has 4 bits, and 0 stands for 16.
    return packet.Get(field) == 0 ? int64_t{16} : packet.Get(field);
  };
  const int64_t strideX = getStride(CBLD_CFG::stride_x), strideY = getStride(CBLD_CFG::stride_y);
  const int64_t columns = GetLongestTile(input.columns, packet.Get(CBLD_LH::size_w));
  const int64_t rows = GetLongestTile(input.rows, packet.Get(CBLD_TH::size_h));
  const int64_t blocks =
      DivideUp(columns, kPixelsAlongAxis * strideX) * DivideUp(rows, kPixelsAlongAxis * strideY);
  const int64_t piecesOfPixel = DivideUp(pixelSize, kPieceSize);

  int64_t images = 1;
  if (packet.Get(CBLD_CFG::conv3d_en)) {
    // The buffer holds the layers that the filter covers, and the next one, which can already be
    // loaded.
    images = packet.Get(CBLD_CFG::conv3d_df) + 1;
  } else if (packet.Get(CBLD_CFG::fuse_concat_en)) {
    images = 2;  // the input is concatenated from two tensors
  }
  return zuna::LimitSize(double{1} * blocks * strideX * strideY * piecesOfPixel * images);
}

// Returns how many rows of the buffer the largest tile of a convolution's filter takes. `packet`
// has the commands for CBLD and CONV.
int64_t CountBufferRowsOfFilter(const Packet& packet, const TiledTensor& result) {
  // It isn't known how the chip lays out filters that the network has computed. The buffer never
  // holds the whole filter of a fully connected layer. Each of these filters takes at least one
  // row.
  constexpr int64_t kPackedFilter = 1;
  if (packet.Get(CBLD_CFG::wt_src) != kPackedFilter || packet.Get(CBLD_CFG::fc_en)) return 1;

  // A compressed filter consists of tiles of a fixed size. Other filters take as many rows in the
  // buffer as in memory.
  if (packet.Get(CBLD_CFG::wt_compress)) return packet.Get(CBLD_WT::wt_psize);

  // A packed filter has the weights for a group of outputs side by side. A tile has some groups.
  constexpr int64_t kOutputsOfGroup[] = {16, 32, 64, 16};  // by dde_conv_weight_mode
  const int64_t mode = packet.Get(CONV_CFG::dde_conv_weight_mode);
  const bool hasFourPixels = mode == 0 && packet.Get(CONV_CFG::dde_blk_0_cfg) == kFourPixelBlock;
  const int64_t outputsOfGroup = hasFourPixels ? 4 : kOutputsOfGroup[mode];
  const int64_t groups = DivideUp(result.channels.extent, outputsOfGroup);
  const int64_t groupsOfTile = DivideUp(GetLongestTile(result.channels), outputsOfGroup);
  if (groups == 0) return 1;
  return DivideUp(packet.Get(CBLD_WT::wt_bank_pitch) * groupsOfTile, groups);
}

// Checks that CBLD doesn't overwrite a tile while CONV uses it. If the field `loadsAhead` isn't 0,
// CBLD can load the next tile at that time. So the two tiles must begin at different buffer rows,
// which are in the fields `firstRow` and `nextFirstRow`.
void CheckNextTileHasOwnRows(const Packet& loader, AnyField loadsAhead, AnyField firstRow,
                             AnyField nextFirstRow) {
  if (loader.Get(loadsAhead) != 0 && loader.Get(firstRow) == loader.Get(nextFirstRow)) {
    Refuse(loader, nextFirstRow, "the next part comes where this one is in use");
  }
}

// Returns whether two tiles can use the same rows of the buffer one after the other.
bool CanTakeTurns(const BufferedTile& a, const BufferedTile& b) {
  if (a.GetFirstRow() != b.GetFirstRow() || a.isFilter != b.isFilter) return false;
  // The input of a convolution is loaded tile by tile, so the inputs of other convolutions can use
  // the same rows in between. But a filter stays in the buffer. It can only share rows with itself.
  return !a.isFilter || a.loader == b.loader;
}

// Adds a tile to `tiles`, which has the earlier tiles of the batch. Refuses the tile if it reaches
// beyond the buffer, or if it overwrites an earlier tile that is still needed.
void AddTile(const BufferedTile& tile, std::vector<BufferedTile>& tiles) {
  if (tile.GetEndRow() > kBufferRows) {
    Refuse(*tile.loader, tile.firstRowField,
           fmt::format("{} rows don't fit there", tile.bufferRows));
  }
  for (const BufferedTile& other : tiles) {
    const bool overlap =
        tile.GetFirstRow() < other.GetEndRow() && other.GetFirstRow() < tile.GetEndRow();
    if (overlap && !CanTakeTurns(tile, other)) {
      Refuse(
          *tile.loader, tile.firstRowField,
          fmt::format("{} rows overwrite those from {} on", tile.bufferRows, other.GetFirstRow()));
    }
  }
  tiles.push_back(tile);
}

}  // namespace

void CheckConvolutionBuffer(std::span<const Step> batch) {
  const auto convolutions = std::ranges::count_if(
      batch, [](const Step& step) { return step.packet->engine == Engine::CONV; });
  std::vector<BufferedTile> tiles;
  for (const Step& step : batch) {
    if (step.packet->engine != Engine::CONV) continue;
    const Packet& loader = *step.loader;
    const Packet packet = Join(*step.packet, loader);
    CheckEnginesAgree(packet);
    GetAddendsPerSlice(packet);  // refuses the packet if the addends of two slices overlap

    // If a batch has several convolutions, CBLD doesn't load two tiles of the same input in a row:
    // the input of another convolution comes in between. A 3D convolution has a single range of
    // rows, which holds several layers of its input.
    const TiledTensor& input = *step.input;
    const bool is3D = packet.Get(CBLD_CFG::conv3d_en) != 0;
    const bool hasSeveralInputTiles = input.rows.tiles.size() * input.columns.tiles.size() > 1;
    if (hasSeveralInputTiles && !is3D && convolutions == 1) {
      CheckNextTileHasOwnRows(loader, CBLD_CFG::cbld_dde_a_tr_dist, CBLD_CFG::act0_start,
                              CBLD_CFG::act1_start);
    }
    const bool hasSeveralFilterTiles = step.result->channels.tiles.size() > 1;
    if (hasSeveralFilterTiles) {
      CheckNextTileHasOwnRows(loader, CBLD_CFG::cbld_dde_w_tr_dist, CBLD_WT::wt0_start,
                              CBLD_WT::wt1_start);
    }

    const int64_t inputRows = CountBufferRowsOfInput(packet, input);
    AddTile({&loader, CBLD_CFG::act0_start, inputRows, /*isFilter=*/false}, tiles);
    if (!is3D) AddTile({&loader, CBLD_CFG::act1_start, inputRows, /*isFilter=*/false}, tiles);
    const int64_t filterRows = CountBufferRowsOfFilter(packet, *step.result);
    AddTile({&loader, CBLD_WT::wt0_start, filterRows, /*isFilter=*/true}, tiles);
    AddTile({&loader, CBLD_WT::wt1_start, filterRows, /*isFilter=*/true}, tiles);
  }
}

}  // namespace quiren::host::zuna3
