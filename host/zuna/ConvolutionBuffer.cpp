// Checks which pages of the convolution buffer hold the data of a group's convolutions. For each
// tile, a convolution reads its input and its filter from this buffer. The buffer has 128 pages of
// 4 KB. Page 0 follows the last page: data can begin in page 127 and go on in page 0.
//
// While the accelerator convolves a tile, it normally loads the data for the next tile. So the
// buffer can hold two inputs and two filters. The fields inputPage, inputPage2, filterPage and
// filterPage2 have the numbers of their first pages.

#include <vector>

#include "host/zuna/Blocks.h"
#include "host/zuna/PackedFilter.h"
#include "host/zuna/Schedule.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Convolution;

constexpr int64_t kPages = 128;
// The accelerator fills the buffer in rows of 256 bytes, so a page of 4 KB has 16 of them. This
// file calls them buffer rows, because tiles have rows, too.
constexpr int64_t kBufferRowSize = 256, kBufferRowsOfPage = 16;

// --- How much room the input and the filter of a tile need ---

// Returns the size in bytes of an element that the convolution reads.
int64_t GetElementSize(const Command& command) {
  return command.GetType(Field::convolvedClass, Field::convolvedSigned).GetSize();
}

bool IsFullyConnected(const Command& command) {
  return command.As<Convolution>(Field::convolution) == Convolution::kFullyConnected;
}

// Returns whether the convolution has at most 8 outputs, and is computed in blocks of 16 x 8 or
// 32 x 16 pixels.
bool HasFewOutputs(const Command& command) {
  const int64_t blocks = command[Field::blockShapes];
  return blocks == kBlocksOf16x8 || blocks == kBlocksOf32x16;
}

// The extents of a tile in pixels.
struct TileExtents {
  int64_t height, width;
};

// Returns the extents that a tile of the input has in the buffer. For a transposed convolution,
// they include the rows and columns that it inserts between those of the input.
TileExtents GetInputTileExtents(const Command& command) {
  if (command.As<Convolution>(Field::convolution) != Convolution::kTransposed) {
    return {command[Field::inputTileHeight], command[Field::inputTileWidth]};
  }
  return {command[Field::computedTileHeight] - 1 + command[Field::filterHeight],
          command[Field::computedTileWidth] - 1 + command[Field::filterWidth]};
}

// Returns how many buffer rows an input tile of a depthwise convolution takes. `pixelSize` is the
// size of all channels of a pixel in bytes.
int64_t CountDepthwiseInputRows(const Command& command, TileExtents tile, int64_t pixelSize) {
  // Each buffer row has 32 bytes of 8 pixels, which are neighbours along x or along y.
  constexpr int64_t kPixels = 8, kBytesOfPixel = 32;
  const int64_t stepX = command[Field::stepX], stepY = command[Field::stepY];
  const bool isAlongX = command[Field::blockShapes] % 2 == 0;
  const int64_t rows = isAlongX ? DivideUp(tile.width, kPixels * stepX) * stepX * tile.height
                                : DivideUp(tile.height, kPixels * stepY) * stepY * tile.width;
  return rows * DivideUp(pixelSize, kBytesOfPixel);
}

// Returns how many buffer rows a tile takes if it is stored in pieces with `pieceWidth` columns.
// `pixelSize` is the size of all channels of a pixel in bytes.
//
// A buffer row has two pieces of 128 bytes. A piece holds 8 rows and `pieceWidth` columns of the
// tile, and as many bytes of each pixel as fit. For instance, these are 4 bytes if the piece has 4
// columns. With a stride of 2, a piece holds every second row and column, so that 4 pieces together
// hold an area of 16 rows and 8 columns.
int64_t CountRowsInPieces(const Command& command, TileExtents tile, int64_t pixelSize,
                          int64_t pieceWidth) {
  constexpr int64_t kPieceSize = 128, kPieceHeight = 8, kPiecesOfBufferRow = 2;
  // The strides. If the convolution has few outputs, these fields hold multiples of them.
  const int64_t stepX = command[Field::stepX], stepY = command[Field::stepY];
  const int64_t areas =
      DivideUp(tile.height, stepY * kPieceHeight) * DivideUp(tile.width, stepX * pieceWidth);
  const int64_t bytesOfPixel = kPieceSize / (kPieceHeight * pieceWidth);  // in one piece
  const int64_t piecesOfArea = stepX * stepY * DivideUp(pixelSize, bytesOfPixel);
  return areas * DivideUp(piecesOfArea, kPiecesOfBufferRow);
}

// The width of a piece for convolutions with few outputs, and the largest one for all others.
constexpr int64_t kMaxPieceWidth = 8;

// Checks that the field packWidth has the width of the widest block, or kMaxPieceWidth if the
// convolution has few outputs.
void CheckPackWidth(const Command& command) {
  int64_t widest = 0;
  if (HasFewOutputs(command)) {
    widest = kMaxPieceWidth;
  } else {
    for (const Block& block : GetBlockShapes(command)) {
      if (block.width > kMaxPieceWidth) {
        command.Refuse(Field::blockShapes, "large blocks can't be mixed with others");
      }
      widest = std::max(widest, block.width);
    }
  }
  if (command[Field::packWidth] != widest) {
    command.Refuse(Field::packWidth, fmt::format("the widest block has {} columns", widest));
  }
}

// Returns how many buffer rows the input of a tile takes. Refuses the command if its field
// packWidth is wrong.
int64_t CountInputRows(const Command& command) {
  const int64_t pixelSize = command[Field::inputChannels] * GetElementSize(command);
  if (IsFullyConnected(command)) {
    // Multiplied as floats, because the product of four damaged fields can overflow an integer.
    const double size = double{1} * command[Field::inputBatches] * command[Field::inputRows] *
                        command[Field::inputColumns] * pixelSize;
    return DivideUp(LimitSize(size), kBufferRowSize);
  }

  TileExtents tile = GetInputTileExtents(command);
  if (command.IsDepthwise()) return CountDepthwiseInputRows(command, tile, pixelSize);

  CheckPackWidth(command);
  if (HasFewOutputs(command)) return CountRowsInPieces(command, tile, pixelSize, kMaxPieceWidth);
  // If the output tiles have an odd width, the buffer needs room for the rows of one more stride.
  if (command[Field::outputTileWidth] % 2 != 0) tile.height += command[Field::stepY];
  // Pieces are as wide as the blocks of the result. If tiles have different blocks, the buffer must
  // have room for each of them.
  int64_t rows = 0;
  for (const Block& block : GetBlockShapes(command)) {
    rows = std::max(rows, CountRowsInPieces(command, tile, pixelSize, block.width));
  }
  return rows;
}

// Returns how many channels of the result the accelerator computes at once, which are those of the
// deepest block. Refuses the command if its field packChannels says something else.
int64_t GetPackedChannels(const Command& command) {
  int64_t deepest = 0;
  for (const Block& block : GetBlockShapes(command)) deepest = std::max(deepest, block.channels);
  const int64_t channels = 128 >> command[Field::packChannels];  // 0 to 3 stand for 128 to 16
  if (channels != deepest) {
    command.Refuse(Field::packChannels, fmt::format("the deepest block has {} channels", deepest));
  }
  return channels;
}

// Returns how many buffer rows the filter for a tile takes. Refuses the command if its field
// packChannels is wrong.
int64_t CountFilterRows(const Command& command) {
  // For a fully connected layer, one page is enough for a filter of any size.
  if (IsFullyConnected(command)) return kBufferRowsOfPage;

  // Filters consist of units of 16 bits. A unit has the weight for one channel of the input, or the
  // 8-bit weights for two channels. A buffer row has 128 units, for instance 16 for each of 8 taps.
  constexpr int64_t kUnitsOfRow = 128, kTapsOfRow = 8, kUnitsOfTap = 16;
  const int64_t elementSize = GetElementSize(command);
  const int64_t units = DivideUp(command[Field::inputChannels] * elementSize, 2);
  const int64_t taps = command[Field::filterHeight] * command[Field::filterWidth];

  const auto convolution = command.As<Convolution>(Field::convolution);
  if (convolution == Convolution::kDepthwise) {
    return DivideUp(taps * DivideUp(units, kUnitsOfTap), kTapsOfRow);
  }
  if (convolution == Convolution::kDepthMultiplied) {
    // For 8-bit data, the field depthMultiplier holds twice the number of outputs.
    const int64_t outputsOfChannel = command[Field::depthMultiplier] * elementSize / 2;
    return units * DivideUp(DivideUp(outputsOfChannel, kUnitsOfTap) * taps, kTapsOfRow);
  }
  if (HasFewOutputs(command)) return DivideUp(taps * units, kTapsOfRow);

  // The accelerator computes `channels` channels of the result at once. For each tap, the weights
  // for these channels begin with a new buffer row.
  const int64_t channels = GetPackedChannels(command);
  const int64_t rowsOfTap = DivideUp(channels * units, kUnitsOfRow);
  return LimitSize(double{1} * rowsOfTap * taps *
                   DivideUp(command[Field::computedTileChannels], channels));
}

// --- Which pages they take ---

// Collects which pages of the buffer hold the data of a group.
class ReservedPages {
 public:
  // Reserves the pages for `bufferRows` buffer rows. `firstPage` is the field with the number of
  // the first page. Refuses the command if the group already needs one of these pages for other
  // data.
  void Reserve(const Command& command, Field firstPage, int64_t bufferRows) {
    const PageRange range = {firstPage, command[firstPage],
                             DivideUp(bufferRows, kBufferRowsOfPage)};
    if (range.first >= kPages || range.count > kPages) {
      command.Refuse(firstPage, fmt::format("there are only {} pages", kPages));
    }
    for (const PageRange& other : ranges_) {
      // Count the pages from the first one of `other` to the first one of `range`, and from there,
      // around the end of the buffer, back to `other`. Both distances must be long enough.
      const int64_t fromOther = (range.first - other.first + kPages) % kPages;
      const int64_t backToOther = kPages - fromOther;
      if (fromOther < other.count || backToOther < range.count) {
        command.Refuse(firstPage,
                       fmt::format("{} pages from there on overlap those from {} {:#x} on",
                                   range.count, zuna1::InfoOf(other.field).name, other.first));
      }
    }
    ranges_.push_back(range);
  }

 private:
  // Pages that follow each other. `field` has the number of the first one.
  struct PageRange {
    Field field;
    int64_t first, count;
  };

  std::vector<PageRange> ranges_;
};

// Reserves the pages for a convolution that is a group by itself. It has a second input and a
// second filter if these are loaded while the first ones are still in use.
void ReserveForSingleCommand(const Command& command, ReservedPages& pages) {
  const int64_t inputRows = CountInputRows(command), filterRows = CountFilterRows(command);

  pages.Reserve(command, Field::inputPage, inputRows);
  // With a pitch of 0, all batches are the same image, and share their pages.
  const bool hasOtherBatches = command[Field::tilesN] > 1 && command[Field::inputBatchPitch] != 0;
  const bool hasOtherInputs =
      command[Field::tilesX] * command[Field::tilesY] > 1 || hasOtherBatches;
  // With inputReuse5, all inputs are loaded to the same pages.
  if (hasOtherInputs && !command[Field::inputReuse5]) {
    pages.Reserve(command, Field::inputPage2, inputRows);
  }

  // The tiles along the channels have a filter each.
  const int64_t filters = command[Field::tilesC];
  if (command[Field::filterReuse]) {
    // All filters stay in the buffer, side by side.
    if (command[Field::filterRows] < filterRows) {
      command.Refuse(Field::filterRows, fmt::format("a filter takes {}", filterRows));
    }
    pages.Reserve(command, Field::filterPage, filters * command[Field::filterRows]);
    return;
  }
  pages.Reserve(command, Field::filterPage, filterRows);
  // With filterReuse4, all filters are loaded to the same pages. What filterPage2 means for a fully
  // connected layer is unknown.
  if (filters > 1 && !command[Field::filterReuse4] && !IsFullyConnected(command)) {
    pages.Reserve(command, Field::filterPage2, filterRows);
  }
}

}  // namespace

void CheckConvolutionBuffer(const Command& first, const Command* second) {
  ReservedPages pages;
  if (!second) {
    if (first.Convolves()) ReserveForSingleCommand(first, pages);
    return;
  }
  // In a group of two commands, each has a single input and a single filter in the buffer. The
  // fields with a 2 in their names are for the second command.
  if (first.Convolves()) {
    pages.Reserve(first, Field::inputPage, CountInputRows(first));
    pages.Reserve(first, Field::filterPage, CountFilterRows(first));
  }
  if (second->Convolves()) {
    pages.Reserve(*second, Field::inputPage2, CountInputRows(*second));
    pages.Reserve(*second, Field::filterPage2, CountFilterRows(*second));
  }
}

}  // namespace quiren::host::zuna
