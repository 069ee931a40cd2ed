#pragma once

#include "host/zuna/WindowSums.h"
#include "host/zuna3/Fields.h"

namespace quiren::host::zuna3 {

// The rows from `begin` to `end` - 1, or columns or channels in the same way.
struct Range {
  int64_t begin = 0, end = 0;

  bool operator==(const Range&) const = default;
};

// The rows of a tensor, or its columns or channels, and the tiles that they are cut into. The
// ranges of the tiles don't include padding. Tiles can overlap if the next operation needs some
// rows twice.
struct TiledAxis {
  uint32_t extent = 0;  // how many rows the tensor has
  std::vector<Range> tiles = {};
};

// Returns how many rows the longest tile has, or how many columns or channels. The engines can have
// kept `keptRows` rows at the end of each tile for the next one. These are added to each tile but
// the first one.
int64_t GetLongestTile(const TiledAxis& axis, int64_t keptRows = 0);

// Returns whether a batch computes its tiles row by row, so that the next tile is normally the one
// on the right. Otherwise it computes them column by column. `flow` is the batch's packet for CFG.
inline bool WalksAlongRows(const Packet& flow) {
  return flow.Get(CFG_FLOW::tile_walker_mode) % 2 == 0;  // the lowest bit tells the direction
}

// Computes the tiles of all tensors in a batch, along their rows or along their columns. The
// command CFG_FLOW says how the batch's first tensor is cut. The other tiles result from that: from
// each tile of its input, an operation computes as much of its result as it can.
//
// The comments speak of rows, but hold for columns, too. All functions throw CommandError if the
// tiles contradict each other or the operation. The error names a field of CFG_FLOW, since all
// tiles result from this command.
class FlowAxis {
 public:
  // The fields of CFG_FLOW that cut the rows or the columns of the first tensor.
  struct Fields {
    std::string_view name;                // "row" or "column", for the log
    CFG_FLOW::Field extent;               // how many rows the tensor has, without padding
    CFG_FLOW::Field firstTile, nextTile;  // how many rows the first tile and all others have
    CFG_FLOW::Field secondBegin;          // the first row of the second tile
    CFG_FLOW::Field step;                 // from the second tile to the third one, and so on
    CFG_FLOW::Field padBefore, padAfter;
  };
  static const Fields kRows, kColumns;

  // `flow` is the batch's packet for CFG, and must outlive this object.
  FlowAxis(const Packet& flow, const Fields& fields) : flow_(&flow), fields_(&fields) {}

  // Returns the tiles of the batch's first tensor, without their padding.
  TiledAxis CutFirstTensor() const;

  // Returns the tiles that a convolution or a pool with these windows computes. For each tile of
  // the input, the engine can also read the `keptRows` rows before it, which HSFL has kept.
  TiledAxis SlideWindows(const TiledAxis& input, const zuna::Axis& windows,
                         int64_t keptRows = 0) const;

  // Returns the tiles that a resize computes. Row i of the result lies at i * scale in the input,
  // where `scale` is a fixed-point number with kPositionFractionBits. `endRows` is how many rows of
  // the result lie at the last row of the input or behind it. For instance, if 6 rows are enlarged
  // to 12, then `scale` stands for 0.5, and `endRows` is 2: the rows at 5 and 5.5.
  TiledAxis Resize(const TiledAxis& input, uint64_t scale, uint32_t endRows) const;

  // Returns the tiles of a result that has `factor` rows for each row of the input.
  TiledAxis Enlarge(const TiledAxis& input, uint32_t factor) const;

  // Checks that each tile begins at a multiple of `factor`, which mustn't be 0.
  void CheckBeginsAtMultiples(const TiledAxis& axis, uint32_t factor) const;

  // Checks that each row of the tensor is in a tile. Unless `canOverlap` is true, also checks that
  // no row is in two tiles.
  void CheckCoverTensor(const TiledAxis& axis, bool canOverlap) const;

  // Throws CommandError. The error names the field of CFG_FLOW with the size of the tiles.
  [[noreturn]] void Refuse(std::string_view why) const { RefuseField(fields_->nextTile, why); }

 private:
  int64_t Get(CFG_FLOW::Field field) const { return flow_->Get(field); }
  [[noreturn]] void RefuseField(CFG_FLOW::Field field, std::string_view why) const {
    zuna3::Refuse(*flow_, field, why);
  }

  // Returns `extent`, but refuses it if no tensor is that large. Otherwise faulty commands could
  // enlarge a tensor again and again, until its extent doesn't fit into an integer.
  uint32_t LimitExtent(int64_t extent) const;

  const Packet* flow_;
  const Fields* fields_;
};

}  // namespace quiren::host::zuna3
