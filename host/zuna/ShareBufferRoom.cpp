// Checks that the stages of a command have enough room in the share buffer, through which each
// stage passes its result on to the next one. A stage begins to read a tile before the stage in
// front of it has computed all of it. So the buffer needn't hold the whole tile, but only as many
// of its blocks as a stage reads at once.

#include "host/zuna/Blocks.h"
#include "host/zuna/Operands.h"
#include "host/zuna/Schedule.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Convolution;
using zuna1::PoolFunction;

constexpr int64_t kBankSize = 4096;

// The accelerator computes a tile in blocks of 512 elements.
constexpr int64_t kBlockElements = 512;

// The values of the field blockWalk, the order in which the blocks of a tile are computed. The
// first axis in a name is the innermost one: with kChannelsColumnsRows, the next block has other
// channels of the same pixels.
enum BlockWalk : int64_t { kChannelsColumnsRows = 0, kColumnsRowsChannels, kColumnsChannelsRows };

// How many blocks a tile has along each axis.
struct BlockCounts {
  int64_t columns, rows, channels;

  // `width`, `height` and `depth` are the fields with the extents of the tile. The depth is its
  // number of channels.
  BlockCounts(const Command& command, const Block& block, Field width, Field height, Field depth)
      : columns(DivideUp(command[width], block.width)),
        rows(DivideUp(command[height], block.height)),
        channels(DivideUp(command[depth], block.channels)) {}

  // Returns how many blocks are computed until the first pixels have all of their channels. If a
  // tile has 5 blocks along the columns and 2 along the channels, these are 2 blocks with
  // kChannelsColumnsRows, and 6 with kColumnsChannelsRows.
  int64_t CountUntilFirstPixels(int64_t walk) const {
    switch (walk) {
      case kChannelsColumnsRows:
        return channels;
      case kColumnsChannelsRows:
        return (channels - 1) * columns + 1;
      default:
        return (channels - 1) * columns * rows + 1;
    }
  }
};

// Returns how many blocks a computed tile has: the result of the convolution or resize for a tile.
// If the command has neither, this is the tile of the input.
BlockCounts GetComputedBlocks(const Command& command, const Block& block) {
  return {command, block, Field::computedTileWidth, Field::computedTileHeight,
          Field::computedTileChannels};
}

// Returns whether a block has many pixels, but few channels. The stages pass such blocks on in
// whole lines. A line of blocks has all blocks of a tile that lie side by side along its width.
bool IsLarge(const Block& block) { return block.channels < 16; }

// Returns the size of an element that a pool or resize reads, in bytes.
int64_t GetPooledSize(const Command& command) {
  const ElementSizes sizes = GetElementSizes(command);
  return command[Field::poolsFirst] ? sizes.convolved : sizes.result;
}

// The functions below return how many bytes of the share buffer a stage needs if the accelerator
// computes the tiles in blocks of the shape `block`.

// Returns the room for the tensors that a command without a convolution loads from memory.
int64_t GetRoomForLoad(const Command& command, const Block& block) {
  const BlockCounts blocks = GetComputedBlocks(command, block);
  const int64_t count =
      IsLarge(block) ? blocks.columns : blocks.CountUntilFirstPixels(command[Field::blockWalk]);
  constexpr int64_t kLoadsTwoTensors = 2;  // a value of the field `loader`
  const int64_t tensors = command[Field::loader] == kLoadsTwoTensors ? 2 : 1;
  // While the next stage reads these blocks, as many others are loaded.
  constexpr int64_t kBuffers = 2;
  return kBuffers * tensors * count * kBlockElements * GetElementSizes(command).input;
}

// Returns the room for the input of a pool. It must hold the lines of blocks that a window can
// touch.
int64_t GetRoomForPool(const Command& command, const Block& block) {
  const BlockCounts blocks = GetComputedBlocks(command, block);
  const int64_t elementSize = GetPooledSize(command);
  // If there are two buffers, the formulas below take two lines of blocks as a single one, which is
  // twice as high and has twice as many bytes.
  const int64_t buffers = command[Field::singleBuffered] ? 1 : 2;
  const int64_t blockSize = buffers * kBlockElements * elementSize;
  const int64_t blockHeight = buffers * block.height;
  const int64_t linesOfTile = DivideUp(command[Field::computedTileHeight], blockHeight);
  const bool walksInLines = command[Field::blockWalk] == kColumnsChannelsRows;

  // A pool of the whole image takes one block after the other, and normally needs room for only one
  // of them. But if blocks with other channels come between those of the same channels, a single
  // tile must fit as a whole.
  if (command[Field::poolsWholeImage1]) {
    const bool hasSingleTile = command[Field::tilesX] == 1 && command[Field::tilesY] == 1;
    const bool doChannelsAlternate = walksInLines && blocks.channels > 1;
    const int64_t wholeTile = blockSize * blocks.columns * linesOfTile * blocks.channels;
    return hasSingleTile && doChannelsAlternate ? wholeTile : blockSize;
  }

  // How many lines of blocks a window can touch. For instance, the two rows of a window with a
  // height of 2 can lie in two lines.
  const int64_t windowHeight = command[Field::windowHeight];
  const int64_t linesOfWindow = windowHeight < 2 ? 1 : (windowHeight - 2) / blockHeight + 2;
  const int64_t lineSize = blockSize * blocks.columns;
  if (walksInLines) return lineSize * linesOfWindow * blocks.channels;

  // The pool reads 16 bytes of each pixel. If a block has more, the pool returns to the first line
  // for the next 16 bytes, so all lines of the tile must stay in the buffer.
  constexpr int64_t kBytesOfPixel = 16;
  const bool returnsToFirstLine = elementSize * block.channels > kBytesOfPixel;
  return lineSize * (returnsToFirstLine ? linesOfTile : linesOfWindow);
}

// Returns the room for the input of a resize.
int64_t GetRoomForResize(const Command& command, const Block& block) {
  // The resize reads lines of the source. Each consists of pieces of 1024 elements, which have up
  // to 16 channels.
  constexpr int64_t kPieceElements = 1024, kPieceChannels = 16;
  const int64_t elementSize = GetPooledSize(command);
  const int64_t lineSize = DivideUp(command[Field::inputTileWidth], block.width) *
                           DivideUp(command[Field::computedTileChannels], kPieceChannels) *
                           kPieceElements * elementSize;

  // The scale is the distance of two rows of the result in the source. If it is above 1, the image
  // becomes smaller, and a block of the result can need several lines of the source.
  const int64_t scale = GetScaleOfRows(command);
  constexpr int64_t kOne = int64_t{1} << kPositionFractionBits;
  if (scale <= kOne) return lineSize;
  const int64_t rowsOfLine = (IsLarge(block) ? 8 : 4) / elementSize;  // rows of the source
  const int64_t rows = scale * (rowsOfLine - 1 + block.height) / kOne + 1;
  return lineSize * DivideUp(rows, rowsOfLine);
}

// Returns the room for the result of the last stage, from where it is written to memory.
int64_t GetRoomForStore(const Command& command, const Block& block) {
  const int64_t elementSize = GetElementSizes(command).result;
  if (HasWindows(command.As<PoolFunction>(Field::poolFunction))) {
    // A pool writes its result in pieces of 512 bytes. A piece has 16 bytes of each of 32 pixels.
    // If the pool has a single result for the whole image, a piece has 512 bytes of this pixel.
    constexpr int64_t kPieceSize = 512;
    const int64_t pixelsOfPiece = command[Field::poolsWholeImage1] ? 1 : 32;
    const int64_t bytesOfPixel = kPieceSize / pixelsOfPiece;
    const int64_t piecesOfRow = DivideUp(command[Field::outputTileWidth], pixelsOfPiece);
    const int64_t piecesOfPixel =
        DivideUp(command[Field::outputTileChannels] * elementSize, bytesOfPixel);
    // The formula is that of CountUntilFirstPixels for kColumnsChannelsRows, with pieces in place
    // of blocks.
    return ((piecesOfPixel - 1) * piecesOfRow + 1) * kPieceSize;
  }

  const BlockCounts blocks(command, block, Field::outputTileWidth, Field::outputTileHeight,
                           Field::outputTileChannels);
  const int64_t walk = command[Field::blockWalk], blockSize = kBlockElements * elementSize;
  const bool resizes = command[Field::poolFunction];
  const int64_t count =
      IsLarge(block) && !resizes ? blocks.columns : blocks.CountUntilFirstPixels(walk);
  if (resizes || !command.Convolves()) return blockSize * count;

  // Only convolutions without a pool or resize are left. If such a convolution goes through the
  // columns first, a single bank is enough.
  if (!IsLarge(block) && walk != kChannelsColumnsRows) return kBankSize;
  const int64_t buffers = command[Field::singleBuffered] ? 1 : 2;
  return blockSize * count * buffers;
}

// Refuses the command if the banks of a stage have fewer than `bytes` bytes. `first` and `last` are
// the fields with the numbers of its first and last bank.
void CheckSizeOfBanks(const Command& command, Field first, Field last, int64_t bytes) {
  if (bytes > (command[last] - command[first] + 1) * kBankSize) {
    command.Refuse(last,
                   fmt::format("{} bytes don't fit from bank {:#x} on", bytes, command[first]));
  }
}

}  // namespace

void CheckRoomInShareBuffer(const Command& command) {
  // How much room the stages behind these convolutions need is unknown.
  const auto convolution = command.As<Convolution>(Field::convolution);
  if (command.Convolves() &&
      (convolution == Convolution::kDepthwise || convolution == Convolution::kFullyConnected)) {
    return;
  }

  // The last tiles along an axis can have other blocks than the rest, and need enough room, too.
  const auto pool = command.As<PoolFunction>(Field::poolFunction);
  for (const Block& block : GetBlockShapes(command)) {
    // A convolution reads the convolution buffer. All other commands load their input to the share
    // buffer.
    if (!command.Convolves()) {
      CheckSizeOfBanks(command, Field::loadBankFirst, Field::loadBankLast,
                       GetRoomForLoad(command, block));
    }
    // Pools and resizes use the same fields.
    if (pool != PoolFunction::kNone) {
      CheckSizeOfBanks(
          command, Field::poolInputBankFirst, Field::poolInputBankLast,
          HasWindows(pool) ? GetRoomForPool(command, block) : GetRoomForResize(command, block));
    }
    // If another command follows in the group, this one doesn't store its result. Results whose
    // columns and channels change places aren't checked.
    if (command[Field::endsGroup] && !command[Field::swapsColumns]) {
      CheckSizeOfBanks(command, Field::storeBankFirst, Field::storeBankLast,
                       GetRoomForStore(command, block));
    }
  }
}

}  // namespace quiren::host::zuna
