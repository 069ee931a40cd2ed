#include "host/zuna3/FlowAxis.h"

#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {

const FlowAxis::Fields FlowAxis::kRows = {
    "row",
    CFG_FLOW::act_h,
    CFG_FLOW::first_tile_h,
    CFG_FLOW::tile_h,
    CFG_FLOW::first_tile_step_y,
    CFG_FLOW::step_y,
    CFG_FLOW::pad_top,
    CFG_FLOW::pad_bottom,
};
const FlowAxis::Fields FlowAxis::kColumns = {
    "column",
    CFG_FLOW::act_w,
    CFG_FLOW::first_tile_w,
    CFG_FLOW::tile_w,
    CFG_FLOW::first_tile_step_x,
    CFG_FLOW::step_x,
    CFG_FLOW::pad_left,
    CFG_FLOW::pad_right,
};

int64_t GetLongestTile(const TiledAxis& axis, int64_t keptRows) {
  int64_t longest = 0;
  for (const Range& tile : axis.tiles) {
    const bool isFirst = &tile == &axis.tiles.front();
    longest = std::max(longest, tile.end - tile.begin + (isFirst ? 0 : keptRows));
  }
  return longest;
}

TiledAxis FlowAxis::CutFirstTensor() const {
  const int64_t extent = Get(fields_->extent);
  if (extent == 0) RefuseField(fields_->extent, "the tensor is empty");

  // In CFG_FLOW, the first and the last tile include the padding. Row 0 is the first one behind the
  // padding. For instance, if a tensor of 10 rows has a row of padding on both sides, the first
  // tile begins with row -1, and the last one ends with row 10.
  const int64_t paddedBegin = -Get(fields_->padBefore);
  const int64_t paddedEnd = extent + Get(fields_->padAfter);
  int64_t begin = paddedBegin;
  int64_t end = begin + Get(fields_->firstTile);
  if (end <= 0) RefuseField(fields_->firstTile, "the first tile is nothing but padding");

  TiledAxis axis = {static_cast<uint32_t>(extent), {{0, std::min(end, extent)}}};
  const int64_t nextTile = Get(fields_->nextTile);
  if (nextTile == 0) {
    if (end != paddedEnd) {
      RefuseField(fields_->firstTile, fmt::format("the only tile must have {} {}s with its padding",
                                                  paddedEnd - paddedBegin, fields_->name));
    }
    return axis;
  }

  // Add the other tiles. The second one begins at a row of its own field, and each further tile a
  // fixed step behind the one before. There is a second tile even if the first one reaches the
  // tensor's end: a later operation can need the last rows again, next to its own padding.
  int64_t next = Get(fields_->secondBegin);
  do {
    if (end > extent) Refuse("padding follows on a tile that isn't the last one");
    // If a later operation pads the tensor, the first two tiles can begin with the same row.
    const bool isSecond = axis.tiles.size() == 1;
    if (next < begin || (next == begin && !isSecond) || next >= extent) {
      RefuseField(isSecond ? fields_->secondBegin : fields_->step,
                  fmt::format("after {0} {1}, the next tile begins at {0} {2} of {3}",
                              fields_->name, begin, next, extent));
    }
    begin = next;
    end = begin + nextTile;
    next = begin + Get(fields_->step);
    axis.tiles.push_back({begin, std::min(end, extent)});
  } while (end < paddedEnd);
  return axis;
}

TiledAxis FlowAxis::SlideWindows(const TiledAxis& input, const zuna::Axis& windows,
                                 int64_t keptRows) const {
  if (windows.taps == 0 || windows.step == 0) Refuse("an operation has no windows");
  const int64_t windowSize = int64_t{windows.taps - 1} * windows.dilation + 1;
  TiledAxis result = {.extent = windows.CountWindows(input.extent)};
  for (const Range& tile : input.tiles) {
    const bool isFirst = &tile == &input.tiles.front(), isLast = &tile == &input.tiles.back();
    // The kept rows are the last ones of the tile before. So this tile must begin where that one
    // ends.
    if (keptRows > 0 && !isFirst && (&tile)[-1].end != tile.begin) {
      Refuse(
          fmt::format("the {}s that were kept for a tile aren't those before it", fields_->name));
    }

    // Windows can also reach into the kept rows, and into the padding at the edges of the tensor.
    const int64_t begin = isFirst ? -int64_t{windows.before} : tile.begin - keptRows;
    const int64_t end = isLast && tile.end == input.extent ? tile.end + windows.after : tile.end;

    // The engine puts the first window at `begin`. The tensor's first window is at the beginning of
    // the padding, and the others follow at multiples of the stride.
    const int64_t distance = begin + windows.before;
    if (distance < 0 || distance % windows.step != 0) {
      Refuse(fmt::format("a tile begins at {} {}, but no window does", fields_->name, begin));
    }
    if (end - begin < windowSize) {
      Refuse(fmt::format("no window fits into the tile from {} {} to {}", fields_->name, begin,
                         end - 1));
    }
    const int64_t first = distance / windows.step;
    const int64_t count = (end - begin - windowSize) / windows.step + 1;
    result.tiles.push_back({first, std::min<int64_t>(first + count, result.extent)});
  }
  return result;
}

TiledAxis FlowAxis::Resize(const TiledAxis& input, uint64_t scale, uint32_t endRows) const {
  if (scale == 0) Refuse("a resize has no scale");
  const auto countResultRowsBefore = [&](int64_t inputRow) {
    return static_cast<int64_t>(CountResizedRowsBefore(scale, inputRow));
  };
  const int64_t extent = countResultRowsBefore(input.extent - 1) + endRows;
  TiledAxis result = {.extent = LimitExtent(extent)};
  for (const Range& tile : input.tiles) {
    // A row of the result can need the input's rows on both sides of it. So from rows 0 to 3 of the
    // input, the engine computes what lies before row 3. What lies from row 3 on can also need row
    // 4, and belongs to the next tile. Only the last tile is computed to its end.
    const bool hasLastInputRow = tile.end == input.extent;
    const int64_t begin = countResultRowsBefore(tile.begin);
    const int64_t end = hasLastInputRow ? extent : countResultRowsBefore(tile.end - 1);
    result.tiles.push_back({begin, end});
  }
  return result;
}

TiledAxis FlowAxis::Enlarge(const TiledAxis& input, uint32_t factor) const {
  TiledAxis result = {.extent = LimitExtent(int64_t{input.extent} * factor)};
  for (const Range& tile : input.tiles) {
    result.tiles.push_back({tile.begin * factor, tile.end * factor});
  }
  return result;
}

void FlowAxis::CheckBeginsAtMultiples(const TiledAxis& axis, uint32_t factor) const {
  for (const Range& tile : axis.tiles) {
    if (tile.begin % factor != 0) {
      Refuse(fmt::format("a tile of the result begins at {} {}, which is no multiple of {}",
                         fields_->name, tile.begin, factor));
    }
  }
}

void FlowAxis::CheckCoverTensor(const TiledAxis& axis, bool canOverlap) const {
  int64_t end = 0;  // of the tile before
  for (const Range& tile : axis.tiles) {
    if (tile.begin > end) {
      Refuse(fmt::format("no tile of the result has {} {}", fields_->name, end));
    }
    if (tile.begin < end && !canOverlap) {
      Refuse(fmt::format("two tiles of the result have {} {}", fields_->name, tile.begin));
    }
    end = tile.end;
  }
  if (end != axis.extent) {
    Refuse(
        fmt::format("the tiles of the result end at {} {} of {}", fields_->name, end, axis.extent));
  }
}

uint32_t FlowAxis::LimitExtent(int64_t extent) const {
  constexpr int64_t kMaxExtent = 1 << 24;
  if (extent > kMaxExtent) Refuse(fmt::format("a result has {} {}s", extent, fields_->name));
  return static_cast<uint32_t>(extent);
}

}  // namespace quiren::host::zuna3
