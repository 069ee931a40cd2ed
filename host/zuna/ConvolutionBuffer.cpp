// Checks where a group keeps its data in the convolution buffer, from which a convolution reads its
// input and its filter. The buffer has 128 pages of 4 KB, and the first page follows the last one.
// While a tile is convolved, the next one is normally loaded to another place.

#include <vector>

#include "host/zuna/Blocks.h"
#include "host/zuna/PackedFilter.h"
#include "host/zuna/Schedule.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Convolution;

constexpr int64_t kPages = 128;
// The accelerator fills the buffer in rows of 256 bytes. A page has 4 KB.
constexpr int64_t kRowSize = 256, kRowsOfPage = 16;

// --- Sizes ---

int64_t GetElementSize(const Command& command) {
  return command.GetType(Field::convolvedClass, Field::convolvedSigned).GetSize();
}

// Returns whether the convolution has at most 8 outputs, and is computed in large blocks.
bool HasFewOutputs(const Command& command) {
  const int64_t blocks = command[Field::blockShapes];
  return blocks == kBlocksOf16x8 || blocks == kBlocksOf32x16;
}

// Returns how many rows and columns a tile of the input has in the buffer. For a transposed
// convolution, this includes those that are inserted.
std::pair<int64_t, int64_t> GetTileExtents(const Command& command) {
  if (command.As<Convolution>(Field::convolution) != Convolution::kTransposed) {
    return {command[Field::inputTileHeight], command[Field::inputTileWidth]};
  }
  return {command[Field::computedTileHeight] - 1 + command[Field::filterHeight],
          command[Field::computedTileWidth] - 1 + command[Field::filterWidth]};
}

// Returns how many rows of the buffer a tile of the input takes.
int64_t CountInputRows(const Command& command) {
  const auto convolution = command.As<Convolution>(Field::convolution);
  const int64_t pixelSize = command[Field::inputChannels] * GetElementSize(command);
  if (convolution == Convolution::kFullyConnected) {
    return DivideUp(LimitSize(double{1} * command[Field::inputBatches] * command[Field::inputRows] *
                              command[Field::inputColumns] * pixelSize),
                    kRowSize);
  }

  // The fields for the strides: with large blocks, they aren't the strides themselves.
  const int64_t stepX = command[Field::stepX], stepY = command[Field::stepY];
  auto [height, width] = GetTileExtents(command);
  if (command.IsDepthwise()) {
    // Each row of the buffer has 32 bytes of 8 pixels, which are neighbours along x or along y.
    constexpr int64_t kPixels = 8, kBytes = 32;
    const bool isAlongX = command[Field::blockShapes] % 2 == 0;
    const int64_t rows = isAlongX ? DivideUp(width, kPixels * stepX) * stepX * height
                                  : DivideUp(height, kPixels * stepY) * stepY * width;
    return rows * DivideUp(pixelSize, kBytes);
  }

  // Each row of the buffer has two pieces of 128 bytes. A piece has 8 rows and some columns of the
  // tile, and as many bytes of each pixel as fit. With a stride of 2, a piece has every second row
  // and column, and so on.
  const auto countRows = [&, height = height, width = width](int64_t extraRows, int64_t columns) {
    constexpr int64_t kRows = 8, kPieceSize = 128;
    const int64_t bytes = kPieceSize / kRows / columns;  // of each pixel
    const int64_t pieces = stepX * stepY * DivideUp(pixelSize, bytes);
    return DivideUp(height + extraRows, stepY * kRows) * DivideUp(width, stepX * columns) *
           DivideUp(pieces, 2);
  };
  constexpr int64_t kMostColumns = 8;
  int64_t rows = 0, widest = 0;
  if (HasFewOutputs(command)) {
    widest = kMostColumns;
    rows = countRows(/*extraRows=*/0, kMostColumns);
  } else {
    // Tiles with an odd width need the rows of one more stride.
    const int64_t extraRows = command[Field::outputTileWidth] % 2 * stepY;
    for (const Block& block : GetBlocks(command)) {
      if (block.width > kMostColumns) {
        command.Refuse(Field::blockShapes, "large blocks can't be mixed with others");
      }
      widest = std::max(widest, block.width);
      rows = std::max(rows, countRows(extraRows, block.width));
    }
  }
  if (command[Field::packWidth] != widest) {
    command.Refuse(Field::packWidth, fmt::format("the widest block has {} columns", widest));
  }
  return rows;
}

// Returns how many rows of the buffer the filter for a tile takes.
int64_t CountFilterRows(const Command& command) {
  const auto convolution = command.As<Convolution>(Field::convolution);
  if (convolution == Convolution::kFullyConnected) return kRowsOfPage;

  // Weights come in units of 16 bits: one channel, or two 8-bit ones.
  const int64_t channels = command[Field::inputChannels], elementSize = GetElementSize(command);
  const int64_t units = DivideUp(channels * elementSize, 2);
  const int64_t taps = command[Field::filterHeight] * command[Field::filterWidth];
  constexpr int64_t kTapsOfRow = 8, kUnitsOfTap = 16, kUnitsOfRow = 128;
  if (convolution == Convolution::kDepthwise) {
    return DivideUp(taps * DivideUp(units, kUnitsOfTap), kTapsOfRow);
  }
  if (convolution == Convolution::kDepthMultiplied) {
    const int64_t outputs = command[Field::depthMultiplier] * elementSize / 2;  // of a channel
    return units * DivideUp(DivideUp(outputs, kUnitsOfTap) * taps, kTapsOfRow);
  }
  if (HasFewOutputs(command)) return DivideUp(taps * units, kTapsOfRow);

  const int64_t outputs = 128 >> command[Field::packChannels];  // that are computed at once
  int64_t deepest = 0;
  for (const Block& block : GetBlocks(command)) deepest = std::max(deepest, block.channels);
  if (outputs != deepest) {
    command.Refuse(Field::packChannels, fmt::format("the deepest block has {} channels", deepest));
  }
  return LimitSize(double{1} * DivideUp(outputs * units, kUnitsOfRow) * taps *
                   DivideUp(command[Field::computedTileChannels], outputs));
}

// --- Places ---

// Some neighbouring pages. `field` has the number of the first one.
struct Pages {
  const Command& command;
  Field field;
  int64_t count;

  int64_t GetFirst() const { return command[field]; }
};

// Collects the places of a group's data, and refuses those that overlap.
class Places {
 public:
  void Add(const Command& command, Field field, int64_t rows) {
    const Pages pages = {command, field, DivideUp(rows, kRowsOfPage)};
    if (pages.GetFirst() >= kPages || pages.count > kPages) {
      command.Refuse(field, fmt::format("there are only {} pages", kPages));
    }
    for (const Pages& other : places_) {
      // Pages are counted on from the last one to the first one.
      const int64_t distance = (pages.GetFirst() - other.GetFirst() + kPages) % kPages;
      if (distance < other.count || distance + pages.count > kPages) {
        command.Refuse(
            field, fmt::format("{} pages from there on overlap those from {} {:#x} on", pages.count,
                               zuna1::InfoOf(other.field).name, other.GetFirst()));
      }
    }
    places_.push_back(pages);
  }

 private:
  std::vector<Pages> places_;
};

// Adds the places of a command that is a group by itself.
void AddSingle(const Command& command, Places& places) {
  const int64_t inputRows = CountInputRows(command), filterRows = CountFilterRows(command);
  const bool isFullyConnected =
      command.As<Convolution>(Field::convolution) == Convolution::kFullyConnected;

  places.Add(command, Field::inputPage, inputRows);
  // With a pitch of 0, all batches are the same image.
  const bool hasOtherBatches = command[Field::tilesN] > 1 && command[Field::inputBatchPitch] != 0;
  const bool hasNextInput = command[Field::tilesX] * command[Field::tilesY] > 1 || hasOtherBatches;
  if (hasNextInput && !command[Field::inputReuse5]) {
    places.Add(command, Field::inputPage2, inputRows);
  }

  const int64_t filters = command[Field::tilesC];
  if (command[Field::filterReuse]) {
    // The filters for all tiles stay in the buffer, side by side.
    if (command[Field::filterRows] < filterRows) {
      command.Refuse(Field::filterRows, fmt::format("a filter takes {}", filterRows));
    }
    places.Add(command, Field::filterPage, filters * command[Field::filterRows]);
    return;
  }
  places.Add(command, Field::filterPage, filterRows);
  if (filters > 1 && !isFullyConnected && !command[Field::filterReuse4]) {
    places.Add(command, Field::filterPage2, filterRows);
  }
}

}  // namespace

void CheckConvolutionBuffer(const Command& first, const Command* second) {
  Places places;
  if (!second) {
    if (first.Convolves()) AddSingle(first, places);
    return;
  }
  // The two commands of a group have a place each.
  if (first.Convolves()) {
    places.Add(first, Field::inputPage, CountInputRows(first));
    places.Add(first, Field::filterPage, CountFilterRows(first));
  }
  if (second->Convolves()) {
    places.Add(*second, Field::inputPage2, CountInputRows(*second));
    places.Add(*second, Field::filterPage2, CountFilterRows(*second));
  }
}

}  // namespace quiren::host::zuna
