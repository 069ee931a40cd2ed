// Checks that the stages of a command have enough room in the share buffer. A stage begins with a
// tile before the previous one has computed all of it. So the buffer needn't hold the whole tile,
// but only as many of its blocks as a stage reads at once.

#include "host/zuna/Blocks.h"
#include "host/zuna/Operands.h"
#include "host/zuna/Schedule.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Convolution;
using zuna1::PoolFunction;

constexpr int64_t kBankSize = 4096;

// The accelerator computes a tile in blocks of 512 elements, in the order of the field blockWalk.
constexpr int64_t kBlockElements = 512;
enum BlockWalk : int64_t { kChannelsColumnsRows = 0, kColumnsRowsChannels, kColumnsChannelsRows };

// The extents of a tile in blocks.
struct BlockCounts {
  int64_t columns, rows, channels;

  BlockCounts(const Command& command, const Block& block, Field width, Field height, Field depth)
      : columns(DivideUp(command[width], block.width)),
        rows(DivideUp(command[height], block.height)),
        channels(DivideUp(command[depth], block.channels)) {}

  // Returns how many blocks are computed until the first pixels have all of their channels.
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

BlockCounts GetComputedBlocks(const Command& command, const Block& block) {
  return {command, block, Field::computedTileWidth, Field::computedTileHeight,
          Field::computedTileChannels};
}

// Returns whether a block has many pixels, but few channels. Then stages pass on whole lines of
// blocks.
bool IsLarge(const Block& block) { return block.channels < 16; }

// Returns the size of an element that a pool or resize reads, in bytes.
int64_t GetPooledSize(const Command& command) {
  const ElementSizes sizes = GetElementSizes(command);
  return command[Field::poolsFirst] ? sizes.convolved : sizes.result;
}

// The functions below return how many bytes a stage needs in the share buffer.

int64_t GetRoomForLoad(const Command& command, const Block& block) {
  constexpr int64_t kTwoTensors = 2;
  const BlockCounts blocks = GetComputedBlocks(command, block);
  const int64_t count =
      IsLarge(block) ? blocks.columns : blocks.CountUntilFirstPixels(command[Field::blockWalk]);
  const int64_t tensors = command[Field::loader] == kTwoTensors ? 2 : 1;
  // While the next stage reads these blocks, as many others are loaded.
  return 2 * tensors * count * kBlockElements * GetElementSizes(command).input;
}

int64_t GetRoomForPool(const Command& command, const Block& block) {
  const BlockCounts blocks = GetComputedBlocks(command, block);
  const int64_t elementSize = GetPooledSize(command);
  const int64_t buffers = command[Field::singleBuffered] ? 1 : 2;
  const int64_t blockSize = buffers * kBlockElements * elementSize;
  const int64_t linesOfTile = DivideUp(command[Field::computedTileHeight], block.height * buffers);
  const bool walksInLines = command[Field::blockWalk] == kColumnsChannelsRows;

  if (command[Field::poolsWholeImage1]) {
    const bool hasSingleTile = command[Field::tilesX] == 1 && command[Field::tilesY] == 1;
    const bool needsWholeTile = walksInLines && blocks.channels > 1 && hasSingleTile;
    return needsWholeTile ? blockSize * blocks.columns * linesOfTile * blocks.channels : blockSize;
  }

  // How many lines of blocks a window can touch. For instance, two rows can lie in two lines.
  const int64_t windowHeight = command[Field::windowHeight];
  const int64_t linesOfWindow =
      windowHeight < 2 ? 1 : (windowHeight - 2) / (block.height * buffers) + 2;
  const int64_t lineSize = blockSize * blocks.columns;
  if (walksInLines) return lineSize * linesOfWindow * blocks.channels;
  // The pool reads 16 bytes of each pixel, and returns to the first line for the next ones.
  const bool returns = elementSize * block.channels > 16;
  return lineSize * (returns ? linesOfTile : linesOfWindow);
}

int64_t GetRoomForResize(const Command& command, const Block& block) {
  // A line of the source lies in pieces of 1024 elements, each with up to 16 channels.
  constexpr int64_t kPieceElements = 1024, kPieceChannels = 16;
  const int64_t elementSize = GetPooledSize(command);
  const int64_t lineSize = DivideUp(command[Field::inputTileWidth], block.width) *
                           DivideUp(command[Field::computedTileChannels], kPieceChannels) *
                           kPieceElements * elementSize;
  const int64_t scale = GetScaleOfRows(command);
  constexpr int64_t kOne = int64_t{1} << kPositionFractionBits;
  if (scale <= kOne) return lineSize;

  // If the image becomes smaller, a block of the result needs several lines of the source.
  const int64_t rowsOfLine = (IsLarge(block) ? 8 : 4) / elementSize;
  const int64_t rows = scale * (rowsOfLine - 1 + block.height) / kOne + 1;
  return lineSize * DivideUp(rows, rowsOfLine);
}

int64_t GetRoomForStore(const Command& command, const Block& block) {
  const int64_t elementSize = GetElementSizes(command).result;
  if (HasWindows(command.As<PoolFunction>(Field::poolFunction))) {
    // A pool leaves pieces of 512 bytes: 16 bytes of 32 pixels each, or, if it has pooled the whole
    // image, the channels of a single pixel.
    constexpr int64_t kPieceSize = 512;
    const int64_t pixels = command[Field::poolsWholeImage1] ? 1 : 32;
    const int64_t columns = DivideUp(command[Field::outputTileWidth], pixels);
    const int64_t channels =
        DivideUp(command[Field::outputTileChannels] * elementSize, kPieceSize / pixels);
    return ((channels - 1) * columns + 1) * kPieceSize;
  }

  const BlockCounts blocks(command, block, Field::outputTileWidth, Field::outputTileHeight,
                           Field::outputTileChannels);
  const int64_t walk = command[Field::blockWalk], blockSize = kBlockElements * elementSize;
  const bool resizes = command[Field::poolFunction];
  const int64_t count =
      IsLarge(block) && !resizes ? blocks.columns : blocks.CountUntilFirstPixels(walk);
  if (resizes || !command.Convolves()) return blockSize * count;
  // A convolution that goes through the columns first leaves its result in a single bank.
  if (!IsLarge(block) && walk != kChannelsColumnsRows) return kBankSize;
  return blockSize * count * (command[Field::singleBuffered] ? 1 : 2);
}

// Refuses the banks from number `first` to number `last` if they have fewer than `bytes` bytes.
void CheckSize(const Command& command, Field first, Field last, int64_t bytes) {
  if (bytes > (command[last] - command[first] + 1) * kBankSize) {
    command.Refuse(last,
                   fmt::format("{} bytes don't fit from bank {:#x} on", bytes, command[first]));
  }
}

}  // namespace

void CheckRoomInShareBuffer(const Command& command) {
  // How much room these convolutions need is unknown.
  const auto convolution = command.As<Convolution>(Field::convolution);
  if (command.Convolves() &&
      (convolution == Convolution::kDepthwise || convolution == Convolution::kFullyConnected)) {
    return;
  }

  const auto pool = command.As<PoolFunction>(Field::poolFunction);
  for (const Block& block : GetBlocks(command)) {
    if (!command.Convolves()) {
      CheckSize(command, Field::loadBankFirst, Field::loadBankLast, GetRoomForLoad(command, block));
    }
    if (pool != PoolFunction::kNone) {
      CheckSize(
          command, Field::poolInputBankFirst, Field::poolInputBankLast,
          HasWindows(pool) ? GetRoomForPool(command, block) : GetRoomForResize(command, block));
    }
    if (command[Field::endsGroup] && !command[Field::swapsColumns]) {
      CheckSize(command, Field::storeBankFirst, Field::storeBankLast,
                GetRoomForStore(command, block));
    }
  }
}

}  // namespace quiren::host::zuna
