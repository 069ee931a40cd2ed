#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v1/ci/ShareBuffer.h"
#include "proprietary/backends/zuna/v1/encoding/Encoders.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

using Field = zuna1::Field;

// How many elements lie in memory from one image of the batch, row or column to the next one that a
// command reads or writes. Negative if it goes backwards.
struct Distances {
  int64_t batch, row, column;
};
// Returns how far the images, rows and columns of a tensor lie apart for a command that reads or
// writes it. If `isTransposed`, rows and columns change places.
Distances GetDistances(const ci::TensorView& view, bool isTransposed) {
  const ci::TensorPitch pitch = view.pitch.value_or(ci::TensorPitch());
  const int64_t columnPitch = pitch.c;
  const int64_t rowPitch = int64_t{pitch.w} * pitch.c;
  const int64_t batchPitch = int64_t{pitch.w} * pitch.h * pitch.c;

  // A command that only reads or writes every n-th row, image or column moves on by n pitches.
  const auto [rows, batches, columns] = view.pitchMultiplier;
  Distances distances{batchPitch * batches, rowPitch * rows, columnPitch * columns};
  if (isTransposed) std::swap(distances.row, distances.column);
  return distances;
}

// Writes into the command which movement of pixels it has to make, if any. Some layers move blocks
// of pixels into the channels or into the batch, or channels back into pixels.
void EncodeRearrangement(CommandWriter& writer) {
  using zuna1::Rearrangement;
  const qir::Layer& layer = *writer.command.layer;
  if (qir::FindLayer<qir::SpaceToDepthLayer>(layer)) {
    writer.Set(Field::rearranges, Rearrangement::kColumnsIntoChannels);
  } else if (qir::FindLayer<qir::DepthToSpaceLayer>(layer)) {
    writer.Set(Field::rearranges, Rearrangement::kChannelsIntoPixels);
  } else if (const auto* batches = qir::FindLayer<qir::SpaceToBatchLayer>(layer)) {
    writer.Set(Field::rearranges, Rearrangement::kColumnsIntoBatches);
    writer.Set(Field::rearrangedBlock, qir::GetConstantValues<int32_t>(batches->GetInput(1))[0]);
  }
}

void SetSides(CommandWriter& writer, const NNPadding& sides, Field top, Field bottom, Field left,
              Field right) {
  writer.Set(top, sides.top);
  writer.Set(bottom, sides.bottom);
  writer.Set(left, sides.left);
  writer.Set(right, sides.right);
}

}  // namespace

// Writes the extents of the command's input and output, how far their images, rows and columns lie
// apart in memory (the pitches), and how the command rearranges elements.
void EncodeGeometry(CommandWriter& writer) {
  const ci::CommandInfo& command = writer.command;
  const ci::TensorView &read = command.input(), &written = command.output();
  const bool readsTransposed = command.readsTransposed != read.isTransposed;
  const bool writesTransposed = command.writesTransposed != written.isTransposed;

  // A crop reads the image only from the start of its box on.
  ci::CIShape input = command.inputShape;
  input.h -= command.boxStart.height;
  input.w -= command.boxStart.width;

  writer.Set(Field::inputBatches, input.n);
  writer.Set(Field::inputRows, command.readsTransposed ? input.w : input.h);
  writer.Set(Field::inputColumns, command.readsTransposed ? input.h : input.w);
  writer.Set(Field::inputChannels, input.c);
  writer.Set(Field::inputSkipColumns, read.leadingColumns);
  writer.Set(Field::inputSkipChannels, read.leadingChannels);
  const Distances inputDistances = GetDistances(read, readsTransposed);
  writer.Set(Field::inputBatchPitch, inputDistances.batch);
  writer.Set(Field::inputRowPitch, inputDistances.row);
  writer.Set(Field::inputColumnPitch, inputDistances.column);
  writer.record.SetLowBits(Field::inputBytes,
                           inputDistances.batch * GetElementByteSize(input.type));

  const ci::CIShape& output = command.outputShape;
  writer.Set(Field::outputBatches, output.n);
  writer.Set(Field::outputRows, command.writesTransposed ? output.w : output.h);
  writer.Set(Field::outputColumns, command.writesTransposed ? output.h : output.w);
  writer.Set(Field::outputChannels, output.c);
  Distances outputDistances = GetDistances(written, writesTransposed);
  writer.record.SetLowBits(Field::outputBytes,
                           outputDistances.batch * GetElementByteSize(output.type));

  EncodeRearrangement(writer);

  // A command can also write its result without padding, or with the extents of a reshape.
  if (command.writesDensely) {
    // These extents tell the accelerator to write all elements side by side.
    constexpr uint32_t kDense = 0x8000;
    outputDistances = {kDense * kDense, kDense * kDense, kDense};
    writer.Set(Field::reshapes, 1);
    writer.Set(Field::reshapedRows, kDense);
    writer.Set(Field::reshapedColumns, kDense);
  } else if (command.reshapeShape.type != qir::DataType::Invalid) {
    writer.Set(Field::reshapes, 1);
    writer.Set(Field::reshapedRows, command.reshapeShape.h);
    writer.Set(Field::reshapedColumns, command.reshapeShape.w);
  }
  writer.Set(Field::outputBatchPitch, outputDistances.batch);
  writer.Set(Field::outputRowPitch, outputDistances.row);
  writer.Set(Field::outputColumnPitch, outputDistances.column);

  // The second operand of a channel-wise layer has one value for each channel, and no pitches.
  if (const ci::TensorView& second = command.second();
      second && !qir::FindLayer<qir::ChannelWiseBase>(*command.layer)) {
    const Distances distances = GetDistances(second, second.isTransposed);
    writer.Set(Field::secondBatchPitch, distances.batch);
    writer.Set(Field::secondRowPitch, distances.row);
    writer.Set(Field::secondColumnPitch, distances.column);
    writer.Set(Field::secondSkipChannels, second.leadingChannels);
    writer.Set(Field::secondSkipColumns, second.leadingColumns);
    writer.record.SetLowBits(Field::secondBytes,
                             distances.batch * GetElementByteSize(second.tensor->shape.type));
  }
}

// Writes how the command is cut into tiles, the parts of its tensors that are computed one after
// the other, and where data lies in the on-chip buffers.
void EncodeTiles(CommandWriter& writer) {
  const tile::TileEncodeConfig& tiles = writer.tiles();
  const bool isFullyConnected = qir::FindLayer<qir::FullyConnectedLayer>(*writer.command.layer);
  const uint32_t batches = isFullyConnected ? 1 : writer.command.inputShape.n;
  const TileSize& count = tiles.tileCount;
  writer.Set(Field::tilesX, count.w);
  writer.Set(Field::tilesY, count.h);
  writer.Set(Field::tilesC, count.c);
  writer.Set(Field::tilesN, batches);
  writer.Set(Field::tiles, uint64_t{count.w} * count.h * count.c * batches);

  writer.Set(Field::tileWalk, tiles.tileWalkMode);
  writer.Set(Field::blockWalk, tiles.walkerMode);
  // The work modes say how tiles share the convolution buffer. The accelerator knows the modes 3
  // and 4 for inputs, too, but the compiler only uses them for filters.
  writer.Set(Field::inputReuse, tiles.actWorkMode == 3 ? 1 : tiles.actWorkMode == 4 ? 2 : 0);
  writer.Set(Field::filterReuse, tiles.wgtWorkMode == tile::kAllFilters);
  writer.Set(Field::inputReuse5, tiles.actWorkMode == tile::kInputReplaced);
  writer.Set(Field::filterReuse4, tiles.wgtWorkMode == tile::kFilterReplaced);

  writer.Set(Field::inputTileWidth, tiles.iTile.w);
  writer.Set(Field::inputTileHeight, tiles.iTile.h);
  writer.Set(Field::inputTileStepX, tiles.iStep.w);
  writer.Set(Field::inputTileStepY, tiles.iStep.h);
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

  uint32_t blockShapes = 0;  // a number of four bits for each class of tiles
  for (size_t i = 0; i < tiles.blocks.size(); ++i) blockShapes |= tiles.blocks[i].id << 4 * i;
  writer.Set(Field::blockShapes, blockShapes);
  writer.Set(Field::stepX, tiles.blockFactor.width);
  writer.Set(Field::stepY, tiles.blockFactor.height);
  SetSides(writer, tiles.windowGaps, Field::windowGapTop, Field::windowGapBottom,
           Field::windowGapLeft, Field::windowGapRight);

  writer.Set(Field::inputPage, tiles.inputPage);
  writer.Set(Field::inputPage2, tiles.inputPage2);
  writer.Set(Field::filterPage, tiles.filterPage);
  writer.Set(Field::filterPage2, tiles.filterPage2);
  writer.Set(Field::filterRows, tiles.filterRows);
  writer.Set(Field::always128, tiles.always128);
  writer.Set(Field::packWidth, tiles.packWidth);
  writer.Set(Field::packChannels, tiles.packChannels);

  constexpr Field kPlaces[] = {Field::constantPlace0, Field::constantPlace1, Field::constantPlace2,
                               Field::constantPlace3, Field::constantPlace4, Field::constantPlace5};
  for (size_t i = 0; i < std::size(kPlaces); ++i) writer.Set(kPlaces[i], tiles.constantPlaces[i]);
  shrbuf::EncodeShrBufConfig(tiles.shrBufConfig, writer.record);
}

}  // namespace quiren::zuna::V1_X
