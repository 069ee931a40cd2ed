#include "host/zuna3/KeptTiles.h"

namespace quiren::host::zuna3 {
namespace {

// The fields of HSFL_M that tell which rows of a tile are kept, or which columns. The first tile
// has fields of its own. All rows are counted from the beginning of the tile, and the end is the
// row behind the last one that is kept.
struct PartFields {
  HSFL_M::Field firstTileBegin, firstTileEnd, begin, end;
};
constexpr PartFields kRowFields = {HSFL_M::first_tile_start_h, HSFL_M::first_tile_end_h,
                                   HSFL_M::start_h, HSFL_M::end_h};
constexpr PartFields kColumnFields = {HSFL_M::first_tile_start_w, HSFL_M::first_tile_end_w,
                                      HSFL_M::start_w, HSFL_M::end_w};

// Checks the rows of the kept parts, or their columns. The part of each tile of `kept` must have
// all rows that the same tile of `first` has. `fields` are the fields for rows or for columns.
void CheckKeptAxis(const Packet& shuffler, const PartFields& fields, const TiledAxis& kept,
                   const TiledAxis& first) {
  if (kept.tiles.size() != first.tiles.size()) {
    Refuse(shuffler, fields.begin,
           fmt::format("{} tiles are kept, but the operation has {}", kept.tiles.size(),
                       first.tiles.size()));
  }
  // Row 0 of the operation is the first row that is kept of the first tile. So subtract its number
  // from the rows of `kept` before comparing them with those of `first`.
  const int64_t offset = shuffler.Get(fields.firstTileBegin);
  for (size_t i = 0; i < kept.tiles.size(); ++i) {
    const HSFL_M::Field beginField = i == 0 ? fields.firstTileBegin : fields.begin;
    const HSFL_M::Field endField = i == 0 ? fields.firstTileEnd : fields.end;
    const int64_t begin = kept.tiles[i].begin + shuffler.Get(beginField) - offset;
    const int64_t end = kept.tiles[i].begin + shuffler.Get(endField) - offset;
    const Range& needed = first.tiles[i];
    if (begin != needed.begin) {
      Refuse(
          shuffler, beginField,
          fmt::format("tile {} is kept from {} on, but read from {} on", i, begin, needed.begin));
    }
    if (end < needed.end) {
      Refuse(
          shuffler, endField,
          fmt::format("tile {} is kept up to {}, but read up to {}", i, end - 1, needed.end - 1));
    }
  }
}

// Refuses the field `size`, the size of a ring buffer for edges, if it is less than `needed` rows
// or columns.
void CheckRingSize(const Packet& shuffler, AnyField size, int64_t needed) {
  if (shuffler.Get(size) < needed) {
    Refuse(shuffler, size, fmt::format("there must be room for {}", needed));
  }
}

// Refuses the field `pitch`, the distance between two rows of kept edges, if a row of `columns`
// columns doesn't fit in between.
void CheckRowPitch(const Packet& shuffler, AnyField pitch, int64_t columns) {
  if (shuffler.Get(pitch) < columns * shuffler.Get(HSFL_CFG::pitch_c)) {
    Refuse(shuffler, pitch, fmt::format("a row has {} columns", columns));
  }
}

}  // namespace

void CheckKeptParts(const Packet& shuffler, const TiledTensor& kept, const TiledTensor& first) {
  CheckKeptAxis(shuffler, kRowFields, kept.rows, first.rows);
  CheckKeptAxis(shuffler, kColumnFields, kept.columns, first.columns);
}

void CheckKeptEdges(const Packet& flow, const Packet& shuffler, const Packet& loader,
                    const TiledTensor& tensor) {
  // The command HSFL_R keeps the columns at the right edge of a tile, and CBLD_LH loads them for
  // the next tile on the right. HSFL_B keeps the rows at the bottom edge, and CBLD_TH loads them
  // for the tile below. Both engines must use the same positions and sizes.
  constexpr std::pair<AnyField, AnyField> kSameFields[] = {
      {HSFL_CFG::rsbuf_startaddr, CBLD_CFG::rsbuf_startaddr},
      {HSFL_CFG::rsbuf_endaddr, CBLD_CFG::rsbuf_endaddr},
      {HSFL_CFG::pitch_c, CBLD_CFG::pitch_c},
      {HSFL_R::start_addr, CBLD_LH::baddr},
      {HSFL_R::size_w, CBLD_LH::size_w},
      {HSFL_R::fifo_size, CBLD_LH::fifo_size},
      {HSFL_R::pitch_w, CBLD_LH::pitch_w},
      {HSFL_B::start_addr, CBLD_TH::baddr},
      {HSFL_B::size_h, CBLD_TH::size_h},
      {HSFL_B::fifo_size, CBLD_TH::fifo_size},
      {HSFL_B::pitch_w, CBLD_TH::pitch_w},
  };
  for (const auto& [kept, loaded] : kSameFields) CheckAreSame(shuffler, kept, loader, loaded);

  // The edges on the right are kept in one ring buffer, and those at the bottom in another one. How
  // much room they need depends on the order of the tiles. If the next tile is on the right, it
  // needs the right edge, and keeps its own one in the meantime: that makes two edges. But the
  // bottom edges are only needed in the next row of tiles, so those of a whole row must fit. If the
  // next tile is below, it is the other way round.
  const int64_t keptColumns = shuffler.Get(HSFL_R::size_w);
  const int64_t keptRows = shuffler.Get(HSFL_B::size_h);
  if (WalksAlongRows(flow)) {
    CheckRingSize(shuffler, HSFL_R::fifo_size, 2 * keptColumns);
    if (keptRows > 0) {
      CheckRingSize(shuffler, HSFL_B::fifo_size, keptColumns + tensor.columns.extent);
    }
    CheckRowPitch(shuffler, HSFL_R::pitch_w, shuffler.Get(HSFL_R::fifo_size));
    CheckRowPitch(shuffler, HSFL_B::pitch_w, shuffler.Get(HSFL_B::fifo_size));
  } else {
    CheckRingSize(shuffler, HSFL_B::fifo_size, 2 * keptRows);
    if (keptColumns > 0) CheckRingSize(shuffler, HSFL_R::fifo_size, keptRows + tensor.rows.extent);
    CheckRowPitch(shuffler, HSFL_R::pitch_w, keptColumns);
    const int64_t widestTile = GetLongestTile(tensor.columns);
    if (keptRows > 0) CheckRowPitch(shuffler, HSFL_B::pitch_w, keptColumns + widestTile);
  }
}

std::vector<TensorPlace<AnyField>> GetRingBuffers(const Packet& flow, const Packet& shuffler,
                                                  const TiledTensor& tensor,
                                                  const soc::Memory& memory) {
  const auto getPlace = [&](AnyField address, AnyField rowPitch, int64_t rows, int64_t columns) {
    return TensorPlace<AnyField>{.address = FieldAddress(memory, address, shuffler.Get(address)),
                                 .layout = {.rowPitch = shuffler.Get(rowPitch),
                                            .columnPitch = shuffler.Get(HSFL_CFG::pitch_c),
                                            .extents = {.rows = static_cast<uint32_t>(rows),
                                                        .columns = static_cast<uint32_t>(columns),
                                                        .channels = tensor.channels.extent}},
                                 .type = tensor.type};
  };

  // The field fifo_size counts columns if the next tile is on the right, and rows if it is below.
  // No field tells how far a buffer reaches in the other direction. But the edge of the longest
  // tile must fit.
  const bool walksAlongRows = WalksAlongRows(flow);
  std::vector<TensorPlace<AnyField>> buffers;
  if (shuffler.Find(CommandId::HSFL_R)) {
    const int64_t size = shuffler.Get(HSFL_R::fifo_size);
    buffers.push_back(getPlace(HSFL_R::start_addr, HSFL_R::pitch_w,
                               /*rows=*/walksAlongRows ? GetLongestTile(tensor.rows) : size,
                               /*columns=*/walksAlongRows ? size : shuffler.Get(HSFL_R::size_w)));
  }
  if (shuffler.Find(CommandId::HSFL_B)) {
    const int64_t size = shuffler.Get(HSFL_B::fifo_size);
    buffers.push_back(getPlace(HSFL_B::start_addr, HSFL_B::pitch_w,
                               /*rows=*/walksAlongRows ? shuffler.Get(HSFL_B::size_h) : size,
                               /*columns=*/walksAlongRows ? size : GetLongestTile(tensor.columns)));
  }
  return buffers;
}

}  // namespace quiren::host::zuna3
