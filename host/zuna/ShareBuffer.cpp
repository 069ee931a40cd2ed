// Follows a group through the share buffer, in which each stage leaves its result for the next one.
// The buffer has 16 banks of 4 KB. All stages work at the same time: while one computes a block of
// a tile, the next one reads earlier blocks. So the result of each stage needs banks of its own.

#include <vector>

#include "host/zuna/Operands.h"
#include "host/zuna/Schedule.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Convolution;
using zuna1::PoolFunction;

constexpr int64_t kBanks = 16, kBankSize = 4096;

// The fields for the first and the last bank that a stage reads or writes.
struct Banks {
  Field first, last;
};

constexpr Banks kLoaded = {Field::loadBankFirst, Field::loadBankLast};
constexpr Banks kConvolved = {Field::convolutionBankFirst, Field::convolutionBankLast};
constexpr Banks kFunctionInput = {Field::functionInputBankFirst, Field::functionInputBankLast};
constexpr Banks kFunctionResult = {Field::functionResultBankFirst, Field::functionResultBankLast};
constexpr Banks kPoolInput = {Field::poolInputBankFirst, Field::poolInputBankLast};
constexpr Banks kPoolResult = {Field::poolResultBankFirst, Field::poolResultBankLast};
constexpr Banks kSwapInput = {Field::swapInputBankFirst, Field::swapInputBankLast};
constexpr Banks kSwapResult = {Field::swapResultBankFirst, Field::swapResultBankLast};
constexpr Banks kStored = {Field::storeBankFirst, Field::storeBankLast};
// What a group's second command loads into the convolution buffer.
constexpr Banks kPassedOn = {Field::convolutionLoadBankFirst, Field::convolutionLoadBankLast};

// --- Places ---

// Follows the data of a group from stage to stage, and collects the banks that it needs.
class Places {
 public:
  // Goes through the stages of a command. `isStored` tells whether the command stores its result,
  // or passes it on to the next one.
  void Follow(const Command& command, bool isStored) {
    const bool pools = command[Field::poolFunction], poolsFirst = command[Field::poolsFirst];
    Write(command, command.Convolves() ? kConvolved : kLoaded);
    if (pools && poolsFirst) Pass(command, kPoolInput, kPoolResult);
    if (command[Field::function] || command[Field::activation]) ApplyFunctions(command);
    if (pools && !poolsFirst) Pass(command, kPoolInput, kPoolResult);
    if (command[Field::swapsColumns]) Pass(command, kSwapInput, kSwapResult);
    Expect(command, isStored ? kStored : kPassedOn, current_);
  }

 private:
  // Refuses `banks` unless they are the same as `others`.
  static void Expect(const Command& command, Banks banks, Banks others) {
    for (const auto& [field, other] :
         {std::pair(banks.first, others.first), std::pair(banks.last, others.last)}) {
      if (command[field] == command[other]) continue;
      command.Refuse(field, fmt::format("the data lies elsewhere, as {} is {:#x}",
                                        zuna1::InfoOf(other).name, command[other]));
    }
  }

  // Refuses `banks` if the group needs one of them for something else.
  void Reserve(const Command& command, Banks banks) {
    const int64_t first = command[banks.first], last = command[banks.last];
    if (first > last || last >= kBanks) {
      command.Refuse(banks.last, fmt::format("the first bank is {:#x}", first));
    }
    for (const auto& [otherCommand, other] : reserved_) {
      if (first <= (*otherCommand)[other.last] && (*otherCommand)[other.first] <= last) {
        command.Refuse(banks.first,
                       fmt::format("the group needs {} {:#x}, too", zuna1::InfoOf(other.first).name,
                                   (*otherCommand)[other.first]));
      }
    }
    reserved_.emplace_back(&command, banks);
  }

  // The next stage writes its result to `banks`.
  void Write(const Command& command, Banks banks) {
    Reserve(command, banks);
    current_ = banks;
  }

  // The next stage reads `input`, and writes its result to `result`.
  void Pass(const Command& command, Banks input, Banks result) {
    Expect(command, input, current_);
    Write(command, result);
  }

  void ApplyFunctions(const Command& command) {
    constexpr int64_t kSecondBehindConvolution = 3;
    if (command[Field::loader] == kSecondBehindConvolution) {
      // The two operands lie side by side.
      Expect(command, kFunctionInput, kLoaded);
      Reserve(command, kLoaded);
    }
    if (command[Field::inPlace]) {
      Expect(command, kFunctionResult, current_);
    } else {
      Pass(command, kFunctionInput, kFunctionResult);
    }
  }

  std::vector<std::pair<const Command*, Banks>> reserved_;
  Banks current_ = kLoaded;  // where the last stage has left its result
};

// --- Room ---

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
  const int64_t elementSize = GetPooledSize(command);
  const int64_t lineSize = DivideUp(command[Field::inputTileWidth], block.width) *
                           DivideUp(command[Field::computedTileChannels], 16) * 2 * kBlockElements *
                           elementSize;
  // The distance of two rows of the result in the source. It is a signed number of 36 bits, 23 of
  // them after the binary point.
  const int64_t scale = command[Field::scaleY] | command[Field::scaleYHigh] << 32;
  constexpr int64_t kOne = 1 << 23, kLowestNegative = int64_t{1} << 35;
  if (scale <= kOne || scale >= kLowestNegative) return lineSize;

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
  if (command[Field::poolFunction])
    return blockSize * blocks.CountUntilFirstPixels(walk);  // resize
  const int64_t count = IsLarge(block) ? blocks.columns : blocks.CountUntilFirstPixels(walk);
  if (!command.Convolves()) return blockSize * count;
  // A convolution that goes through the columns first leaves its result in a single bank.
  if (!IsLarge(block) && walk != kChannelsColumnsRows) return kBankSize;
  return blockSize * count * (command[Field::singleBuffered] ? 1 : 2);
}

void CheckRoom(const Command& command, Banks banks, int64_t bytes) {
  const int64_t room = (command[banks.last] - command[banks.first] + 1) * kBankSize;
  if (bytes > room) {
    command.Refuse(banks.last, fmt::format("{} bytes don't fit from bank {:#x} on", bytes,
                                           command[banks.first]));
  }
}

// Checks that the stages of a command have enough room.
void CheckRoom(const Command& command, bool isStored) {
  // How much room other convolutions need is unknown.
  const auto convolution = command.As<Convolution>(Field::convolution);
  if (command.Convolves() &&
      (convolution == Convolution::kDepthwise || convolution == Convolution::kFullyConnected)) {
    return;
  }
  const auto pool = command.As<PoolFunction>(Field::poolFunction);
  for (const Block& block : GetBlocks(command)) {
    if (!command.Convolves()) CheckRoom(command, kLoaded, GetRoomForLoad(command, block));
    if (HasWindows(pool)) {
      CheckRoom(command, kPoolInput, GetRoomForPool(command, block));
    } else if (pool != PoolFunction::kNone) {
      CheckRoom(command, kPoolInput, GetRoomForResize(command, block));
    }
    if (isStored && !command[Field::swapsColumns]) {
      CheckRoom(command, kStored, GetRoomForStore(command, block));
    }
  }
}

}  // namespace

std::array<Block, 8> GetBlocks(const Command& command) {
  static constexpr Block kBlocks[] = {{8, 4, 16},  {8, 2, 32}, {4, 4, 32},  {8, 1, 64},
                                      {4, 2, 64},  {2, 4, 64}, {4, 1, 128}, {2, 2, 128},
                                      {1, 4, 128}, {16, 8, 4}, {32, 16, 1}};
  std::array<Block, 8> blocks;
  for (size_t i = 0; i < blocks.size(); ++i) {
    const size_t id = command[Field::blockShapes] >> 4 * i & 15;
    if (id >= std::size(kBlocks)) command.Refuse(Field::blockShapes, "there is no such block");
    blocks[i] = kBlocks[id];
  }
  return blocks;
}

void CheckShareBuffer(const Command& first, const Command* second) {
  Places places;
  places.Follow(first, /*isStored=*/!second);
  CheckRoom(first, /*isStored=*/!second);
  if (second) {
    places.Follow(*second, /*isStored=*/true);
    CheckRoom(*second, /*isStored=*/true);
  }
}

}  // namespace quiren::host::zuna
