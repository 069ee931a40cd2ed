#pragma once

#include "host/zuna/WindowSums.h"
#include "host/zuna3/Fields.h"

namespace quiren::host::zuna3 {

// The rows from `begin` to `end` - 1, or columns or channels in the same way.
struct Range {
  int64_t begin = 0, end = 0;

  bool operator==(const Range&) const = default;
};

// The rows of a tensor, or its columns or channels, and the tiles that they are cut into. A tile
// has no padding. Tiles can overlap if the next operation needs some rows twice.
struct TiledAxis {
  uint32_t extent = 0;
  std::vector<Range> tiles = {};
};

// Returns whether a batch computes its tiles row by row, and not column by column. The lowest bit
// of the mode tells so. `flow` is the batch's packet for CFG.
inline bool WalksAlongRows(const Packet& flow) {
  return flow.Get(CFG_FLOW::tile_walker_mode) % 2 == 0;
}

// The rows of all tensors in a batch, or the columns of all. The command CFG_FLOW tells how the
// first tensor is cut into tiles. All further tiles follow from these: an operation computes from
// each tile as much of its result as it can.
//
// All functions throw CommandError if the tiles contradict each other or the operation. As they all
// follow from CFG_FLOW, the error names a field of that command.
class FlowAxis {
 public:
  // The fields of CFG_FLOW that cut the rows or the columns of the first tensor.
  struct Fields {
    std::string_view name;  // "row" or "column", for the log
    CFG_FLOW::Field extent, firstTile, nextTile, secondBegin, step, padBefore, padAfter;
  };
  static const Fields kRows, kColumns;

  // `flow` is the batch's packet for CFG, and must outlive this object.
  FlowAxis(const Packet& flow, const Fields& fields) : flow_(&flow), fields_(&fields) {}

  // Returns the tiles of the batch's first tensor, without their padding.
  TiledAxis CutFirstTensor() const;

  // Returns the tiles that a convolution or a pool with these windows computes. `kept` is how many
  // rows before each tile the engine also has, because they were kept from the tile before.
  TiledAxis SlideWindows(const TiledAxis& input, const zuna::Axis& windows, int64_t kept = 0) const;

  // Returns the tiles that a resize computes. `scale` is the distance between two rows of the
  // result in the input, with kPositionFractionBits. `furtherRows` is how many rows the result has
  // from the last row of the input on.
  TiledAxis Resize(const TiledAxis& input, uint64_t scale, uint32_t furtherRows) const;

  // Returns the tiles of a result that has `factor` rows for each row of the input.
  TiledAxis Enlarge(const TiledAxis& input, uint32_t factor) const;

  // Checks that each tile begins at a multiple of `factor`, which mustn't be 0.
  void CheckBeginsAtMultiples(const TiledAxis& axis, uint32_t factor) const;

  // Checks that the tiles are a whole tensor. Unless `canOverlap` is true, also checks that they
  // have each row only once.
  void CheckAreWhole(const TiledAxis& axis, bool canOverlap) const;

  // Throws CommandError with the field that tells how large the tiles are.
  [[noreturn]] void Refuse(std::string_view why) const { RefuseField(fields_->nextTile, why); }

 private:
  int64_t Get(CFG_FLOW::Field field) const { return flow_->Get(field); }
  [[noreturn]] void RefuseField(CFG_FLOW::Field field, std::string_view why) const {
    zuna3::Refuse(*flow_, field, why);
  }

  // Refuses a result that is too large for any tensor. Otherwise faulty commands could enlarge a
  // tensor again and again, until its extent doesn't fit into an integer.
  uint32_t LimitExtent(int64_t extent) const;

  const Packet* flow_;
  const Fields* fields_;
};

}  // namespace quiren::host::zuna3
