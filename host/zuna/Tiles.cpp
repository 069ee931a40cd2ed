// Checks the tiles of a command. The accelerator computes each tile of the result from a tile of
// the input, which it loads for this purpose:
//
//   input tile -> convolution or resize -> computed tile -> pool or rearrangement -> output tile
//
// If a command lacks one of these stages, the tiles before and behind it are the same.
//
// The command has fields for the position and the size of all three tiles. The checks go backwards:
// for each output tile, they determine which rows and columns the stages read, and compare them
// with the fields. For instance, a 2 x 2 pool with a stride of 2 needs the computed rows 8 to 15
// for the output rows 4 to 7. For these computed rows, a 3 x 3 convolution with a padding of 1
// needs the input rows 7 to 16.

#include "host/zuna/Blocks.h"
#include "host/zuna/Schedule.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Convolution;
using zuna1::PoolFunction;
using zuna1::Rearrangement;

// The fields for the tiles of a tensor along an axis. All tiles have the same size, but the first
// one can begin `before` rows before the tensor, and the last one can end `after` rows behind it.
struct TileFields {
  Field size, before, after;
};

// The fields that describe the tiles of a command along an axis, and the stages that compute them.
// There is one object for the rows, and one for the columns. Comments in this file speak of rows,
// but the same goes for columns.
struct AxisFields {
  Field tiles;          // how many tiles there are
  Field input, output;  // the extents of the input and of the result
  TileFields inputTile, computedTile, outputTile;
  Field inputStep;  // how many rows each input tile begins behind the one before

  // For a pool: the size and the stride of its windows, the padding before the image, and how far
  // the last window reaches beyond the image.
  Field windowSize, windowStep, windowBefore, windowAfter;

  // For a convolution: its windows along this axis, and how far the last one reaches beyond the
  // image. A transposed convolution inserts rows between those of the input. gapBefore and gapAfter
  // tell how many of these a tile in the middle has before its first row of the input, and behind
  // its last one.
  Axis Windows::*convolution;
  Field padAfter, gapBefore, gapAfter;

  // For a resize: the function that returns which rows of the input it reads.
  decltype(&GetSourceRows) getSourcePositions;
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

// The tiles of a tensor along an axis.
class Tiles {
 public:
  // Reads the tiles from the fields of a command. There are `count` tiles, and each begins `step`
  // rows behind the one before.
  Tiles(const Command& command, const TileFields& fields, int64_t count, int64_t step)
      : count_(count),
        step_(step),
        size_(command[fields.size]),
        before_(command[fields.before]),
        after_(command[fields.after]) {}

  // Returns which rows of the tensor belong to the tile with index `i`.
  WindowRange GetRows(int64_t i) const {
    const int64_t first = i * step_ - before_, end = first + size_;
    const bool isFirst = i == 0, isLast = i == count_ - 1;
    return {isFirst ? 0 : first, isLast ? end - after_ : end};
  }

 private:
  int64_t count_, step_, size_, before_, after_;
};

// Tells which rows a stage reads: for row i of its result, these are `size` rows, beginning with
// row i * step / divisor - before.
struct SourceRows {
  int64_t size = 1, step = 1, divisor = 1, before = 0;

  // Returns the rows that the stage reads to compute the rows `result`. Some of them can lie
  // outside of the image, in its padding.
  WindowRange GetRowsFor(WindowRange result) const {
    const int64_t last = result.end - 1;
    return {result.first * step / divisor - before, last * step / divisor - before + size};
  }
};

// Returns the part of `rows` that lies in an image with `extent` rows, and not in its padding.
WindowRange WithoutPadding(WindowRange rows, int64_t extent) {
  return {std::max<int64_t>(rows.first, 0), std::min(rows.end, extent)};
}

// Checks the tiles of a command along one axis.
class AxisChecker {
 public:
  AxisChecker(const Command& command, const AxisFields& fields)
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
    const bool resizes = function != PoolFunction::kNone && !HasWindows(function);
    if (resizes) {
      sourcesOfResize_ =
          fields.getSourcePositions(command, computedExtent_, command[fields.output]);
      computedExtent_ = command[fields.output];
    }
  }

  // Checks that the output tiles cover the result, and that each of them gets exactly the computed
  // rows and the rows of the input that it needs. `consumer` is the second command of a group if
  // this command is the first one, or nullptr.
  void CheckTiles(const Command* consumer) const {
    if (consumer) CompareWithInputTilesOf(*consumer);

    // Output tiles that go to memory lie side by side. Those for a second command lie where its
    // windows need them: they can overlap, or have gaps between them. Only the second command has a
    // field that tells how far apart they are.
    const int64_t outputStep =
        consumer ? (*consumer)[fields_.inputStep] : command_[fields_.outputTile.size];
    const SourceRows source = GetSourceOfLastStage();
    const int64_t computedStep = outputStep * source.step / source.divisor;
    const Tiles outputTiles(command_, fields_.outputTile, count_, outputStep);
    const Tiles computedTiles(command_, fields_.computedTile, count_, computedStep);
    const Tiles inputTiles(command_, fields_.inputTile, count_, command_[fields_.inputStep]);

    const bool pools = HasWindows(command_.As<PoolFunction>(Field::poolFunction));
    int64_t covered = 0;  // the row of the result behind the last tile so far
    for (int64_t i = 0; i < count_; ++i) {
      const WindowRange output = outputTiles.GetRows(i);
      if (output.first >= output.end || (!consumer && output.first != covered)) {
        command_.Refuse(fields_.outputTile.size,
                        fmt::format("tile {} has {} to {}, behind {} others", i + 1, output.first,
                                    output.end - 1, covered));
      }
      covered = output.end;

      const WindowRange read = source.GetRowsFor(output);
      const bool isLast = i == count_ - 1;
      if (pools && isLast) {
        CheckRowsOutside(fields_.windowAfter, i, std::max<int64_t>(read.end - computedExtent_, 0));
      }
      const WindowRange computed = WithoutPadding(read, computedExtent_);
      CheckRows(fields_.computedTile, i, computedTiles.GetRows(i), computed);
      CheckInputTile(i, inputTiles.GetRows(i), computed);
    }
    if (!consumer && covered != command_[fields_.output]) {
      command_.Refuse(fields_.output, fmt::format("the tiles cover {}", covered));
    }
  }

 private:
  // Checks that the output tiles of this command are the input tiles of `consumer`: the fields of
  // both commands must describe them with the same values.
  void CompareWithInputTilesOf(const Command& consumer) const {
    const std::pair<Field, Field> kSameFields[] = {
        {fields_.tiles, fields_.tiles},
        {fields_.output, fields_.input},
        {fields_.outputTile.size, fields_.inputTile.size},
        {fields_.outputTile.before, fields_.inputTile.before},
        {fields_.outputTile.after, fields_.inputTile.after}};
    for (const auto& [output, input] : kSameFields) {
      if (command_[output] != consumer[input]) {
        command_.Refuse(output, fmt::format("{} of the next command is {:#x}",
                                            zuna1::InfoOf(input).name, consumer[input]));
      }
    }
  }

  // Refuses the tile with index `i` unless its rows, `actual`, are exactly those that are needed.
  // `fields` are the fields for this tile.
  void CheckRows(const TileFields& fields, int64_t i, WindowRange actual,
                 WindowRange needed) const {
    const bool isEmpty = actual.first >= actual.end;
    if (actual.first == needed.first && actual.end == needed.end && !isEmpty) return;
    command_.Refuse(fields.size,
                    fmt::format("tile {} has {} to {}, but needs {} to {}", i + 1, actual.first,
                                actual.end - 1, needed.first, needed.end - 1));
  }

  // Returns which computed rows the last stage reads, a pool or a rearrangement.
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
        // Several rows of the result come from the same computed row.
        return {.divisor = std::max<int64_t>(output / computed, 1)};
      case Rearrangement::kColumnsIntoChannels:
      case Rearrangement::kColumnsIntoBatches:
        // Several computed columns become one. Rows stay as they are: both numbers are 1 for them.
        return {.size = computed / output, .step = computed / output};
      default:
        return {};
    }
  }

  // Checks that the input tile with index `i`, which has the rows `input`, is what the accelerator
  // needs to make the rows `computed`.
  void CheckInputTile(int64_t i, WindowRange input, WindowRange computed) const {
    if (!sourcesOfResize_.empty()) {
      CheckInputTileOfResize(i, computed);
    } else if (command_.Convolves()) {
      CheckInputTileOfConvolution(i, input, computed);
    } else {
      CheckRows(fields_.inputTile, i, input, computed);
    }
  }

  // Checks that an input tile is large enough for a resize. Where it begins is unknown.
  void CheckInputTileOfResize(int64_t i, WindowRange computed) const {
    // With a negative scale, the last computed row comes from the first one of these source rows.
    const SourcePosition& a = sourcesOfResize_[computed.first];
    const SourcePosition& b = sourcesOfResize_[computed.end - 1];
    const int64_t first = std::min(a.first, b.first), last = std::max(a.second, b.second);
    if (command_[fields_.inputTile.size] < last - first + 1) {
      command_.Refuse(fields_.inputTile.size,
                      fmt::format("tile {} needs {} to {}", i + 1, first, last));
    }
  }

  void CheckInputTileOfConvolution(int64_t i, WindowRange input, WindowRange computed) const {
    // The windows lie on an image in which a transposed convolution has inserted rows between those
    // of the input. Row r of the input is row r * distance of this image.
    const int64_t distance = convolution_.inserted + 1;
    const int64_t extent = (inputExtent_ - 1) * distance + 1;
    const SourceRows source = {.size = (int64_t{convolution_.taps} - 1) * convolution_.dilation + 1,
                               .step = convolution_.step,
                               .before = convolution_.before};
    const WindowRange read = source.GetRowsFor(computed);

    // Leave out the padding and the inserted rows to get the rows of the input.
    const WindowRange inImage = WithoutPadding(read, extent);
    const WindowRange needed = {DivideUp(inImage.first, distance),
                                DivideUp(std::max<int64_t>(inImage.end, 0), distance)};
    const bool isFirst = i == 0, isLast = i == count_ - 1;

    // If a pool skips the last computed rows, the windows of the last tile can end with inserted
    // rows. This tile may also have the row of the input behind them, which no window reads.
    const int64_t endOfNext = DivideUp(std::max<int64_t>(inImage.end - 1, 0), distance) + 1;
    const bool hasNext = isLast && input.end == endOfNext;
    CheckRows(fields_.inputTile, i, input, {needed.first, hasNext ? endOfNext : needed.end});

    if (isLast) {
      CheckRowsOutside(fields_.padAfter, i, std::max<int64_t>(read.end - extent, 0));
    } else if (distance > 1 && !isFirst) {
      // The windows of a tile in the middle can begin and end with inserted rows. Check how many
      // come before the tile's first row of the input, and how many behind its last one.
      const int64_t firstInput = needed.first * distance;
      const int64_t lastInput = (needed.end - 1) * distance;
      CheckRowsOutside(fields_.gapBefore, i, firstInput - read.first);
      CheckRowsOutside(fields_.gapAfter, i, read.end - 1 - lastInput);
    }
  }

  // Checks a field that tells how many rows the windows of the tile with index `i` have before or
  // behind the rows of the tile's input. Refuses the field unless its value is `rows`.
  void CheckRowsOutside(Field field, int64_t i, int64_t rows) const {
    if (command_[field] == rows) return;
    command_.Refuse(
        field, fmt::format("the windows of tile {} reach {} further than its input", i + 1, rows));
  }

  const Command& command_;
  const AxisFields& fields_;
  int64_t count_;           // of the tiles
  int64_t inputExtent_;     // how many rows the input has
  int64_t computedExtent_;  // how many rows the convolution or resize computes
  Axis convolution_;
  std::vector<SourcePosition> sourcesOfResize_;  // empty if the command doesn't resize
};

// Checks that the tiles cover all channels, and that none is empty. All parameters are fields: for
// the number of tiles, the channels of each, and the channels of the tensor.
void CheckChannelTiles(const Command& command, Field count, Field size, Field extent) {
  const int64_t covered = command[count] * command[size];
  const int64_t coveredWithoutLast = covered - command[size];
  if (covered < command[extent] || coveredWithoutLast >= command[extent]) {
    command.Refuse(
        size, fmt::format("{} such tiles don't fit {} channels", command[count], command[extent]));
  }
}

// Checks the tiles along the channels of a command that stores its result.
void CheckChannels(const Command& command) {
  // With swapsColumns, the computed channels become the columns of the result.
  const bool swapsColumns = command[Field::swapsColumns];
  const Field size = swapsColumns ? Field::outputTileWidth : Field::outputTileChannels;
  CheckChannelTiles(command, Field::tilesC, size,
                    swapsColumns ? Field::outputColumns : Field::outputChannels);

  constexpr int64_t kMultiple = 16;  // tiles can only begin at multiples of 16 channels
  if (command[Field::tilesC] > 1 && command[size] % kMultiple != 0) {
    command.Refuse(size, "the next tile would begin between 16 channels");
  }

  // A depthwise convolution with one output for each channel computes as many channels as the input
  // has, like a command without a convolution. Other convolutions compute those of the result, but
  // these aren't checked if they become columns.
  const bool mixesChannels =
      command.Convolves() && command.As<Convolution>(Field::convolution) != Convolution::kDepthwise;
  if (!(mixesChannels && swapsColumns)) {
    CheckChannelTiles(command, Field::tilesC, Field::computedTileChannels,
                      mixesChannels ? Field::outputChannels : Field::inputChannels);
  }
}

}  // namespace

void CheckTiles(const Command& command, const Command* consumer) {
  const int64_t x = command[Field::tilesX], y = command[Field::tilesY],
                channels = command[Field::tilesC], batches = command[Field::tilesN];
  if (command[Field::tiles] != x * y * channels * batches) {
    command.Refuse(Field::tiles,
                   fmt::format("there are {} x {} x {} x {}", x, y, channels, batches));
  }
  // inputChannels also counts the channels that the command skips, but these can't become columns.
  if (command[Field::swapsColumns] && command[Field::inputSkipChannels]) {
    command.Refuse(Field::inputSkipChannels, "these channels would become columns");
  }
  if (!consumer) CheckChannels(command);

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

  // All other layers have tiles of their own for each batch.
  if (batches != command[Field::inputBatches]) {
    command.Refuse(Field::tilesN,
                   fmt::format("there are {} batches", command[Field::inputBatches]));
  }
  AxisChecker(command, kRows).CheckTiles(consumer);
  AxisFields columns = kColumns;
  if (command[Field::swapsColumns]) {
    // The computed columns become the channels of the result.
    columns.output = Field::outputChannels;
    columns.outputTile.size = Field::outputTileChannels;
  }
  AxisChecker(command, columns).CheckTiles(consumer);
}

}  // namespace quiren::host::zuna
