#include <algorithm>

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v1/ci/ShareBuffer.h"
#include "proprietary/backends/zuna/v1/encoding/Encoders.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

using Field = zuna1::Field;

// The distances in memory, in elements, from one image, row or column that a command reads or
// writes to the next one. They are negative if the command goes backwards.
struct Pitches {
  int64_t batch, row, column;
};
// Returns the pitches of a tensor for a command that reads or writes it. If `isTransposed`, rows
// and columns change places.
Pitches GetPitches(const ci::TensorView& view, bool isTransposed) {
  const ci::TensorPitch pitch = view.pitch.value_or(ci::TensorPitch());
  const int64_t columnPitch = pitch.c;
  const int64_t rowPitch = int64_t{pitch.w} * pitch.c;
  const int64_t batchPitch = int64_t{pitch.w} * pitch.h * pitch.c;

  // A command that only reads or writes every n-th row, image or column moves on by n pitches.
  // `pitchMultiplier` has these numbers in another order than Pitches.
  const auto [everyNthRow, everyNthImage, everyNthColumn] = view.pitchMultiplier;
  Pitches pitches = {.batch = batchPitch * everyNthImage,
                     .row = rowPitch * everyNthRow,
                     .column = columnPitch * everyNthColumn};
  if (isTransposed) std::swap(pitches.row, pitches.column);
  return pitches;
}

// Some layers move blocks of pixels into the channels or into the batch, or channels back into
// pixels. Writes which of these moves the command makes, if any.
void EncodeBlockMove(CommandWriter& writer) {
  using zuna1::Rearrangement;
  const qir::Layer& layer = *writer.command.layer;
  if (qir::FindLayer<qir::SpaceToDepthLayer>(layer)) {
    // There is a command for each row of a block. It moves the pixels of this row into the channels
    // of a single pixel.
    writer.Set(Field::rearranges, Rearrangement::kColumnsIntoChannels);
  } else if (qir::FindLayer<qir::DepthToSpaceLayer>(layer)) {
    writer.Set(Field::rearranges, Rearrangement::kChannelsIntoPixels);
  } else if (const auto* toBatch = qir::FindLayer<qir::SpaceToBatchLayer>(layer)) {
    // There is a command for each row of a block. It moves each pixel of this row to a different
    // element of the batch. With blocks of 2 rows and 3 columns, for example, the first command
    // writes the elements 0 to 2, and the second command writes the elements 3 to 5.
    writer.Set(Field::rearranges, Rearrangement::kColumnsIntoBatches);
    // The command also says how many rows a block has.
    const auto blockExtents = qir::GetConstantValues<int32_t>(toBatch->GetInput(1));
    const int32_t blockRows = blockExtents[0];
    writer.Set(Field::rearrangedBlock, blockRows);
  }
}

void SetSides(CommandWriter& writer, const NNPadding& sides, Field top, Field bottom, Field left,
              Field right) {
  writer.Set(top, sides.top);
  writer.Set(bottom, sides.bottom);
  writer.Set(left, sides.left);
  writer.Set(right, sides.right);
}

// Writes the extents of the command's input. If the command transposes the input while it reads it,
// rows and columns change places.
void EncodeInputExtents(CommandWriter& writer) {
  const ci::CommandInfo& command = writer.command;
  // A crop reads the image only from the start of its box on.
  ci::CIShape input = command.inputShape;
  input.h -= command.rowsBeforeBox;
  input.w -= command.columnsBeforeBox;

  writer.Set(Field::inputBatches, input.n);
  writer.Set(Field::inputRows, command.readsTransposed ? input.w : input.h);
  writer.Set(Field::inputColumns, command.readsTransposed ? input.h : input.w);
  writer.Set(Field::inputChannels, input.c);
}

// Writes the pitch from one image to the next in bytes, not in elements. Only the lowest bits are
// written if the number doesn't fit into the field.
void EncodeBatchPitchInBytes(CommandWriter& writer, Field field, const Pitches& pitches,
                             qir::DataType type) {
  writer.record.SetLowBits(field, pitches.batch * GetElementByteSize(type));
}

// Writes the extents of the command's input, and how it lies in memory.
void EncodeInput(CommandWriter& writer) {
  EncodeInputExtents(writer);
  const ci::TensorView& view = writer.command.input();
  writer.Set(Field::inputSkipColumns, view.leadingColumns);
  writer.Set(Field::inputSkipChannels, view.leadingChannels);

  const Pitches pitches = GetPitches(view, writer.command.readsTransposed);
  writer.Set(Field::inputBatchPitch, pitches.batch);
  writer.Set(Field::inputRowPitch, pitches.row);
  writer.Set(Field::inputColumnPitch, pitches.column);
  // The pitches above count elements. A further field has the batch pitch in bytes.
  EncodeBatchPitchInBytes(writer, Field::inputBytes, pitches, writer.command.inputShape.type);
}

// Writes how far the images, rows and columns of the command's output lie apart in memory.
void EncodeOutputPitches(CommandWriter& writer, const Pitches& pitches) {
  writer.Set(Field::outputBatchPitch, pitches.batch);
  writer.Set(Field::outputRowPitch, pitches.row);
  writer.Set(Field::outputColumnPitch, pitches.column);
}

// Writes the rows and columns of the shape in which the command writes its result.
void EncodeReshape(CommandWriter& writer, uint32_t rows, uint32_t columns) {
  writer.Set(Field::reshapes, 1);
  writer.Set(Field::reshapedRows, rows);
  writer.Set(Field::reshapedColumns, columns);
}

// Tells the accelerator to write all elements of the result side by side, without padding.
void EncodeDenseOutput(CommandWriter& writer) {
  // A reshape to 0x8000 rows and 0x8000 columns stands for a dense output of any size. The
  // accelerator ignores the pitches of a dense output, but their fields are set, too.
  constexpr int64_t kDense = 0x8000;
  EncodeReshape(writer, kDense, kDense);
  EncodeOutputPitches(writer, {.batch = kDense * kDense, .row = kDense * kDense, .column = kDense});
}

// Writes the extents of the command's output. If the command transposes the output while it writes
// it, rows and columns change places.
void EncodeOutputExtents(CommandWriter& writer) {
  const ci::CommandInfo& command = writer.command;
  const ci::CIShape& output = command.outputShape;
  writer.Set(Field::outputBatches, output.n);
  writer.Set(Field::outputRows, command.writesTransposed ? output.w : output.h);
  writer.Set(Field::outputColumns, command.writesTransposed ? output.h : output.w);
  writer.Set(Field::outputChannels, output.c);
}

// Writes the extents of the command's output, and where its elements go in memory.
void EncodeOutput(CommandWriter& writer) {
  const ci::CommandInfo& command = writer.command;
  EncodeOutputExtents(writer);
  const Pitches pitches = GetPitches(command.output(), command.writesTransposed);
  EncodeBatchPitchInBytes(writer, Field::outputBytes, pitches, command.outputShape.type);
  EncodeBlockMove(writer);  // of pixels into channels, for example

  // In a dense output, all elements lie side by side, without padding. The fields for the reshape
  // and for the pitches then get special values.
  if (command.writesDensely) {
    EncodeDenseOutput(writer);
    return;
  }

  const bool isReshaped = command.reshapeShape.type != qir::DataType::Invalid;
  if (isReshaped) EncodeReshape(writer, command.reshapeShape.h, command.reshapeShape.w);
  EncodeOutputPitches(writer, pitches);
}

// Writes how the command's second input lies in memory.
void EncodeSecondInput(CommandWriter& writer, const ci::TensorView& second) {
  const Pitches pitches = GetPitches(second, /*isTransposed=*/false);
  writer.Set(Field::secondBatchPitch, pitches.batch);
  writer.Set(Field::secondRowPitch, pitches.row);
  writer.Set(Field::secondColumnPitch, pitches.column);
  writer.Set(Field::secondSkipChannels, second.leadingChannels);
  writer.Set(Field::secondSkipColumns, second.leadingColumns);
  EncodeBatchPitchInBytes(writer, Field::secondBytes, pitches, second.tensor->shape.type);
}

// Writes how many tiles there are, and in which order they are computed.
void EncodeTileCounts(CommandWriter& writer, const tile::TileEncodeConfig& tiles) {
  // For a fully connected layer, the elements of the batch are the pixels of a single image.
  const bool isFullyConnected = qir::FindLayer<qir::FullyConnectedLayer>(*writer.command.layer);
  const uint32_t batches = isFullyConnected ? 1 : writer.command.inputShape.n;
  const TileSize& count = tiles.tileCount;
  writer.Set(Field::tilesX, count.w);
  writer.Set(Field::tilesY, count.h);
  writer.Set(Field::tilesC, count.c);
  writer.Set(Field::tilesN, batches);
  writer.Set(Field::tiles, uint64_t{count.w} * count.h * count.c * batches);
  writer.Set(Field::tileWalk, tiles.tileWalkMode);
  writer.Set(Field::blockWalk, tiles.walkerMode);  // the order of the blocks in a tile
}

// Writes the work modes of the input and of the filter, which say how the tiles share the
// convolution buffer. The field `inputReuse` is for inputs with mode 3 or 4. So far, it is always
// 0, since the compiler only chooses these two modes for filters.
void EncodeWorkModes(CommandWriter& writer, const tile::TileEncodeConfig& tiles) {
  writer.Set(Field::inputReuse, tiles.actWorkMode == 3 ? 1 : tiles.actWorkMode == 4 ? 2 : 0);
  writer.Set(Field::filterReuse, tiles.wgtWorkMode == tile::kAllFilters);
  writer.Set(Field::inputReuse5, tiles.actWorkMode == tile::kInputReplaced);
  writer.Set(Field::filterReuse4, tiles.wgtWorkMode == tile::kFilterReplaced);
}

// Writes the extents of a tile in its three stages: what it reads of the input (iTile), what the
// convolution or the resize computes from that (cTile), and its part of the result (oTile). The
// modifiers say how much smaller the tiles at the edges are.
void EncodeTileExtents(CommandWriter& writer, const tile::TileEncodeConfig& tiles) {
  writer.Set(Field::inputTileWidth, tiles.iTile.w);
  writer.Set(Field::inputTileHeight, tiles.iTile.h);
  // With a single tile, the step to the next one doesn't matter, but can be too large for the
  // field: if a pool has a single result, it is the pool's stride.
  constexpr uint32_t kMaxStep = 0xFFFF;
  writer.Set(Field::inputTileStepX, std::min(tiles.iStep.w, kMaxStep));
  writer.Set(Field::inputTileStepY, std::min(tiles.iStep.h, kMaxStep));
  SetSides(writer, tiles.iModifier, Field::inputTileEdgeTop, Field::inputTileEdgeBottom,
           Field::inputTileEdgeLeft, Field::inputTileEdgeRight);
  writer.Set(Field::computedTileWidth, tiles.cTile.w);
  writer.Set(Field::computedTileHeight, tiles.cTile.h);
  writer.Set(Field::computedTileChannels, tiles.cTile.c);
  SetSides(writer, tiles.cModifier, Field::computedTileEdgeTop, Field::computedTileEdgeBottom,
           Field::computedTileEdgeLeft, Field::computedTileEdgeRight);
  writer.Set(Field::outputTileWidth, tiles.oTile.w);
  writer.Set(Field::outputTileHeight, tiles.oTile.h);
  writer.Set(Field::outputTileChannels, tiles.oTile.c);
  SetSides(writer, tiles.oModifier, Field::outputTileEdgeTop, Field::outputTileEdgeBottom,
           Field::outputTileEdgeLeft, Field::outputTileEdgeRight);
}

// Writes in which blocks the accelerator computes the tiles, and the stride of the convolution
// engine. With wide blocks, this is a multiple of the layer's stride.
void EncodeBlocks(CommandWriter& writer, const tile::TileEncodeConfig& tiles) {
  uint32_t blockShapes = 0;  // a number of four bits for each of eight blocks
  for (size_t i = 0; i < tiles.blocks.size(); ++i) blockShapes |= tiles.blocks[i].id << 4 * i;
  writer.Set(Field::blockShapes, blockShapes);
  writer.Set(Field::stepX, tiles.engineStride.width);
  writer.Set(Field::stepY, tiles.engineStride.height);
  SetSides(writer, tiles.windowGaps, Field::windowGapTop, Field::windowGapBottom,
           Field::windowGapLeft, Field::windowGapRight);
}

// Writes where inputs and filters lie in the convolution buffer, and how they are packed there. The
// buffer has pages of 4 KB, and rows of 256 bytes.
void EncodeConvolutionBuffer(CommandWriter& writer, const tile::TileEncodeConfig& tiles) {
  // The numbers of the pages at which the input and the filter begin.
  writer.Set(Field::inputPage, tiles.inputPage);
  writer.Set(Field::filterPage, tiles.filterPage);
  // The first pages for the next tile or, if two commands are fused, for the second command.
  writer.Set(Field::inputPage2, tiles.inputPage2);
  writer.Set(Field::filterPage2, tiles.filterPage2);

  writer.Set(Field::filterRows, tiles.filterRows);  // rows of the buffer
  // The width of the blocks in which the input is packed for the convolution, and a code for their
  // number of channels. WritePacking chooses both, which can be 0.
  writer.Set(Field::packWidth, tiles.packWidth);
  writer.Set(Field::packChannels, tiles.packChannels);
  writer.Set(Field::always128, tiles.always128);  // its meaning is unknown
}

// Writes where the constants of the channels lie in the configuration buffer.
void EncodeConstantPlaces(CommandWriter& writer, const tile::TileEncodeConfig& tiles) {
  constexpr Field kPlaces[] = {Field::constantPlace0, Field::constantPlace1, Field::constantPlace2,
                               Field::constantPlace3, Field::constantPlace4, Field::constantPlace5};
  for (size_t i = 0; i < std::size(kPlaces); ++i) writer.Set(kPlaces[i], tiles.constantPlaces[i]);
}

}  // namespace

// Writes the extents of the command's input and output, how far their images, rows and columns lie
// apart in memory (the pitches), and how the command rearranges elements.
void EncodeGeometry(CommandWriter& writer) {
  EncodeInput(writer);
  EncodeOutput(writer);

  // The second operand of a channel-wise layer has one value for each channel, and no pitches.
  const ci::TensorView& second = writer.command.second();
  const bool isChannelWise = qir::FindLayer<qir::ChannelWiseBase>(*writer.command.layer);
  if (second && !isChannelWise) EncodeSecondInput(writer, second);
}

// Writes how the command is cut into tiles, and where their data lies in the buffers on the chip.
void EncodeTiles(CommandWriter& writer) {
  const tile::TileEncodeConfig& tiles = writer.tiles();
  EncodeTileCounts(writer, tiles);
  EncodeWorkModes(writer, tiles);
  EncodeTileExtents(writer, tiles);
  EncodeBlocks(writer, tiles);

  EncodeConvolutionBuffer(writer, tiles);
  EncodeConstantPlaces(writer, tiles);
  // The share buffer, through which the stages hand on their results.
  shrbuf::EncodeShrBufConfig(tiles.shrBufConfig, writer.record);
}

}  // namespace quiren::zuna::V1_X
