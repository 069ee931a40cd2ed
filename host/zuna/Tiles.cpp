// Follows the tiles of a command. Every tile of the result is computed from a tile of the input,
// which the accelerator loads for it:
//
//   input tile -> convolution or resize -> computed tile -> pool or rearrangement -> output tile
//
// Without a stage, the tiles before and behind it are the same.

#include "host/zuna/Blocks.h"
#include "host/zuna/Schedule.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Convolution;
using zuna1::PoolFunction;
using zuna1::Rearrangement;

// The fields for the tiles of a tensor along an axis: their size, and how far the first one reaches
// beyond the tensor's beginning, and the last one beyond its end.
struct TileFields {
  Field size, before, after;
};

// The fields for all tiles of a command along an axis.
struct AxisFields {
  Field tiles;          // how many there are
  Field input, output;  // extents of the tensors
  TileFields inputTile, computedTile, outputTile;
  Field inputStep;                                          // from one input tile to the next
  Field windowSize, windowStep, windowBefore, windowAfter;  // of a pool
  Axis Windows::*convolution;                   // the convolution's windows along this axis
  Field padAfter, gapBefore, gapAfter;          // further fields of the convolution
  decltype(&GetSourceRows) getSourcePositions;  // for a resize
};

constexpr AxisFields kRows = {
    .tiles = Field::tilesY,
    .input = Field::inputRows,
    .output = Field::outputRows,
    .inputTile = {Field::inputTileHeight, Field::inputTileEdgeTop, Field::inputTileEdgeBottom},
    .computedTile = {Field::computedTileHeight, Field::computedTileEdgeTop,
                     Field::computedTileEdgeBottom},
    .outputTile = {Field::outputTileHeight, Field::outputTileEdgeTop, Field::outputTileEdgeBottom},
    .inputStep = Field::inputTileStepY,
    .windowSize = Field::windowHeight,
    .windowStep = Field::windowStepY,
    .windowBefore = Field::windowPadTop,
    .windowAfter = Field::windowPadBottom,
    .convolution = &Windows::y,
    .padAfter = Field::padBottom,
    .gapBefore = Field::windowGapTop,
    .gapAfter = Field::windowGapBottom,
    .getSourcePositions = GetSourceRows,
};

constexpr AxisFields kColumns = {
    .tiles = Field::tilesX,
    .input = Field::inputColumns,
    .output = Field::outputColumns,
    .inputTile = {Field::inputTileWidth, Field::inputTileEdgeLeft, Field::inputTileEdgeRight},
    .computedTile = {Field::computedTileWidth, Field::computedTileEdgeLeft,
                     Field::computedTileEdgeRight},
    .outputTile = {Field::outputTileWidth, Field::outputTileEdgeLeft, Field::outputTileEdgeRight},
    .inputStep = Field::inputTileStepX,
    .windowSize = Field::windowWidth,
    .windowStep = Field::windowStepX,
    .windowBefore = Field::windowPadLeft,
    .windowAfter = Field::windowPadRight,
    .convolution = &Windows::x,
    .padAfter = Field::padRight,
    .gapBefore = Field::windowGapLeft,
    .gapAfter = Field::windowGapRight,
    .getSourcePositions = GetSourceColumns,
};

// The tiles of a tensor along an axis. Comments in this file speak of rows, but the same goes for
// columns.
class Tiles {
 public:
  // Reads the tiles from the fields of a command. They begin `step` rows apart.
  Tiles(const Command& command, const TileFields& fields, int64_t count, int64_t step)
      : count_(count),
        step_(step),
        size_(command[fields.size]),
        before_(command[fields.before]),
        after_(command[fields.after]) {}

  // Returns which rows of the tensor tile number `i` has.
  WindowRange operator[](int64_t i) const {
    const int64_t first = i * step_ - before_, end = first + size_;
    return {i == 0 ? 0 : first, i == count_ - 1 ? end - after_ : end};
  }

 private:
  int64_t count_, step_, size_, before_, after_;
};

// Tells which rows a stage reads. For row i of its result, these are `size` rows, from row
// i * step / divisor - before on.
struct SourceRows {
  int64_t size = 1, step = 1, divisor = 1, before = 0;

  // Returns the rows that the stage reads for some rows of its result. They can lie outside of the
  // image, in its padding.
  WindowRange operator()(WindowRange result) const {
    const int64_t last = result.end - 1;
    return {result.first * step / divisor - before, last * step / divisor - before + size};
  }
};

// Returns the part of `rows` that lies in an image with `extent` rows, and not in its padding.
WindowRange WithoutPadding(WindowRange rows, int64_t extent) {
  return {std::max<int64_t>(rows.first, 0), std::min(rows.end, extent)};
}

// Follows the tiles of a command along an axis.
class AxisCheck {
 public:
  AxisCheck(const Command& command, const AxisFields& fields)
      : command_(command),
        fields_(fields),
        count_(command[fields.tiles]),
        inputExtent_(command[fields.input]),
        computedExtent_(inputExtent_) {
    if (inputExtent_ == 0) command.Refuse(fields.input, "the input is empty");
    if (command.Convolves()) {
      // This also refuses impossible strides.
      convolution_ = GetConvolutionWindows(command).*fields.convolution;
      computedExtent_ = convolution_.CountWindows(inputExtent_);
    }
    if (computedExtent_ == 0) command.Refuse(fields.input, "no window fits into the input");

    const auto function = command.As<PoolFunction>(Field::poolFunction);
    if (function != PoolFunction::kNone && !HasWindows(function)) {
      sourcesOfResize_ =
          fields.getSourcePositions(command, computedExtent_, command[fields.output]);
      computedExtent_ = command[fields.output];
    }
  }

  // Checks all tiles. `next` is the second command of a group if this is the first one.
  void Run(const Command* next) const {
    if (next) CompareWithInputOf(*next);
    // Tiles that are stored lie side by side. Those for a second command can overlap, or have gaps
    // between them, because its windows can, and only the second command tells how far apart they
    // are.
    const int64_t step = next ? (*next)[fields_.inputStep] : command_[fields_.outputTile.size];
    const SourceRows source = GetSourceOfLastStage();
    const Tiles outputTiles(command_, fields_.outputTile, count_, step);
    const Tiles computedTiles(command_, fields_.computedTile, count_,
                              step * source.step / source.divisor);
    const Tiles inputTiles(command_, fields_.inputTile, count_, command_[fields_.inputStep]);

    const bool pools = HasWindows(command_.As<PoolFunction>(Field::poolFunction));
    int64_t covered = 0;  // rows of the result that the tiles so far have
    for (int64_t i = 0; i < count_; ++i) {
      const WindowRange output = outputTiles[i];
      if (output.first >= output.end || (!next && output.first != covered)) {
        command_.Refuse(fields_.outputTile.size,
                        fmt::format("tile {} has {} to {}, behind {} others", i + 1, output.first,
                                    output.end - 1, covered));
      }
      covered = output.end;

      const WindowRange read = source(output);
      if (pools && i == count_ - 1) {
        CheckEdge(fields_.windowAfter, i, std::max<int64_t>(read.end - computedExtent_, 0));
      }
      const WindowRange computed = WithoutPadding(read, computedExtent_);
      Compare(fields_.computedTile, i, computedTiles[i], computed);
      CheckInput(i, inputTiles[i], computed);
    }
    if (!next && covered != command_[fields_.output]) {
      command_.Refuse(fields_.output, fmt::format("the tiles cover {}", covered));
    }
  }

 private:
  // Checks that the second command of a group describes the tiles that it reads as this one does.
  void CompareWithInputOf(const Command& next) const {
    const std::pair<Field, Field> kSameFields[] = {
        {fields_.tiles, fields_.tiles},
        {fields_.output, fields_.input},
        {fields_.outputTile.size, fields_.inputTile.size},
        {fields_.outputTile.before, fields_.inputTile.before},
        {fields_.outputTile.after, fields_.inputTile.after}};
    for (const auto& [output, input] : kSameFields) {
      if (command_[output] != next[input]) {
        command_.Refuse(output, fmt::format("{} of the next command is {:#x}",
                                            zuna1::InfoOf(input).name, next[input]));
      }
    }
  }

  // Refuses a tile that doesn't have exactly the rows that are needed.
  void Compare(const TileFields& fields, int64_t tile, WindowRange rows, WindowRange needed) const {
    if (rows.first == needed.first && rows.end == needed.end && rows.first < rows.end) return;
    command_.Refuse(fields.size,
                    fmt::format("tile {} has {} to {}, but needs {} to {}", tile + 1, rows.first,
                                rows.end - 1, needed.first, needed.end - 1));
  }

  // Returns what the pool or the rearrangement reads, which makes an output tile of a computed one.
  SourceRows GetSourceOfLastStage() const {
    if (HasWindows(command_.As<PoolFunction>(Field::poolFunction))) {
      if (command_[Field::poolsWholeImage1]) return {.size = computedExtent_, .step = 0};
      return {.size = command_[fields_.windowSize],
              .step = command_[fields_.windowStep],
              .before = command_[fields_.windowBefore]};
    }
    const int64_t output = std::max<int64_t>(command_[fields_.output], 1);
    const int64_t computed = std::max<int64_t>(computedExtent_, 1);
    switch (command_.As<Rearrangement>(Field::rearranges)) {
      case Rearrangement::kChannelsIntoPixels:
        return {.divisor = std::max<int64_t>(output / computed, 1)};
      case Rearrangement::kColumnsIntoChannels:
      case Rearrangement::kColumnsIntoBatches:
        return {.size = computed / output, .step = computed / output};  // both are 1 for rows
      default:
        return {};
    }
  }

  // Checks the input tile from which a computed tile is made.
  void CheckInput(int64_t i, WindowRange input, WindowRange computed) const {
    if (!sourcesOfResize_.empty()) {
      CheckInputOfResize(i, computed);
    } else if (command_.Convolves()) {
      CheckInputOfConvolution(i, input, computed);
    } else {
      Compare(fields_.inputTile, i, input, computed);
    }
  }

  // Checks that an input tile is large enough for a resize. Where it begins is unknown.
  void CheckInputOfResize(int64_t i, WindowRange computed) const {
    const SourcePosition& a = sourcesOfResize_[computed.first];
    const SourcePosition& b = sourcesOfResize_[computed.end - 1];
    const int64_t first = std::min(a.first, b.first), last = std::max(a.second, b.second);
    if (command_[fields_.inputTile.size] < last - first + 1) {
      command_.Refuse(fields_.inputTile.size,
                      fmt::format("tile {} needs {} to {}", i + 1, first, last));
    }
  }

  void CheckInputOfConvolution(int64_t i, WindowRange input, WindowRange computed) const {
    // A transposed convolution reads an image with inserted rows between those of the input.
    const int64_t distance = convolution_.inserted + 1;  // from one row of the input to the next
    const int64_t extent = (inputExtent_ - 1) * distance + 1;
    const SourceRows source = {.size = (int64_t{convolution_.taps} - 1) * convolution_.dilation + 1,
                               .step = convolution_.step,
                               .before = convolution_.before};
    const WindowRange read = source(computed);
    const WindowRange inImage = WithoutPadding(read, extent);
    const WindowRange needed = {DivideUp(inImage.first, distance),
                                DivideUp(std::max<int64_t>(inImage.end, 0), distance)};
    Compare(fields_.inputTile, i, input, needed);

    const bool isLast = i == count_ - 1;
    if (isLast) {
      CheckEdge(fields_.padAfter, i, std::max<int64_t>(read.end - extent, 0));
    } else if (distance > 1 && i > 0) {
      // The inserted rows that a tile in the middle has before its first row of the input, and
      // behind its last one.
      CheckEdge(fields_.gapBefore, i, needed.first * distance - read.first);
      CheckEdge(fields_.gapAfter, i, read.end - 1 - (needed.end - 1) * distance);
    }
  }

  // Refuses a field that tells how many rows the windows of a tile have outside of its input unless
  // there are `rows`.
  void CheckEdge(Field field, int64_t tile, int64_t rows) const {
    if (command_[field] == rows) return;
    command_.Refuse(field, fmt::format("the windows of tile {} reach {} further than its input",
                                       tile + 1, rows));
  }

  const Command& command_;
  const AxisFields& fields_;
  int64_t count_;
  int64_t inputExtent_;
  int64_t computedExtent_;  // of the convolution or resize
  Axis convolution_;
  std::vector<SourcePosition> sourcesOfResize_;  // empty if the command doesn't resize
};

// Checks that `count` tiles of `size` channels cover `extent` channels, and that none is empty.
void CheckCover(const Command& command, Field count, Field size, Field extent) {
  const int64_t covered = command[count] * command[size];
  if (covered < command[extent] || covered - command[size] >= command[extent]) {
    command.Refuse(
        size, fmt::format("{} such tiles don't fit {} channels", command[count], command[extent]));
  }
}

void CheckChannels(const Command& command) {
  constexpr int64_t kMultiple = 16;  // tiles can only begin at such channels
  const bool swapsColumns = command[Field::swapsColumns];
  const Field size = swapsColumns ? Field::outputTileWidth : Field::outputTileChannels;
  CheckCover(command, Field::tilesC, size,
             swapsColumns ? Field::outputColumns : Field::outputChannels);
  if (command[Field::tilesC] > 1 && command[size] % kMultiple != 0) {
    command.Refuse(size, "the next tile would begin between 16 channels");
  }

  const bool mixesChannels =
      command.Convolves() && command.As<Convolution>(Field::convolution) != Convolution::kDepthwise;
  if (!(mixesChannels && swapsColumns)) {
    CheckCover(command, Field::tilesC, Field::computedTileChannels,
               mixesChannels ? Field::outputChannels : Field::inputChannels);
  }
}

}  // namespace

void CheckTiles(const Command& command, const Command* next) {
  const int64_t x = command[Field::tilesX], y = command[Field::tilesY],
                channels = command[Field::tilesC], batches = command[Field::tilesN];
  if (command[Field::tiles] != x * y * channels * batches) {
    command.Refuse(Field::tiles,
                   fmt::format("there are {} x {} x {} x {}", x, y, channels, batches));
  }
  // Channels that are skipped count in inputChannels, but can't become columns.
  if (command[Field::swapsColumns] && command[Field::inputSkipChannels]) {
    command.Refuse(Field::inputSkipChannels, "these channels would become columns");
  }
  if (!next) CheckChannels(command);

  // A fully connected layer has a single tile for all batches, which has no rows and columns.
  const bool isFullyConnected =
      command.Convolves() &&
      command.As<Convolution>(Field::convolution) == Convolution::kFullyConnected;
  if (isFullyConnected) {
    for (const Field count : {Field::tilesX, Field::tilesY, Field::tilesN}) {
      if (command[count] != 1) command.Refuse(count, "the layer is fully connected");
    }
    return;
  }
  if (batches != command[Field::inputBatches]) {
    command.Refuse(Field::tilesN,
                   fmt::format("there are {} batches", command[Field::inputBatches]));
  }
  AxisCheck(command, kRows).Run(next);
  AxisFields columns = kColumns;
  if (command[Field::swapsColumns]) {
    columns.output = Field::outputChannels;
    columns.outputTile.size = Field::outputTileChannels;
  }
  AxisCheck(command, columns).Run(next);
}

}  // namespace quiren::host::zuna
