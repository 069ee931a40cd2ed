#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v1/ci/ShareBuffer.h"
#include "proprietary/backends/zuna/v1/encoding/Encoders.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

using Field = zuna1::Field;

// How many elements lie between two batches, rows and columns that a command reads or writes one
// after the other. Negative where it walks backwards.
struct Steps {
  int64_t batch, row, column;
};
Steps GetSteps(const ci::TensorView& view, bool isTransposed) {
  const ci::TensorPitch pitch = view.pitch.value_or(ci::TensorPitch());
  const auto [rows, batches, columns] = view.pitchMultiplier;
  const int64_t row = int64_t{pitch.w} * pitch.c * rows, column = int64_t{pitch.c} * columns;
  Steps steps{int64_t{pitch.w} * pitch.h * pitch.c * batches, row, column};
  if (isTransposed) std::swap(steps.row, steps.column);
  return steps;
}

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
  writer.Set(Field::inputSkipColumns, read.invalidX);
  writer.Set(Field::inputSkipChannels, read.invalidC);
  const Steps in = GetSteps(read, readsTransposed);
  writer.Set(Field::inputBatchPitch, in.batch);
  writer.Set(Field::inputRowPitch, in.row);
  writer.Set(Field::inputColumnPitch, in.column);
  writer.record.SetLowBits(Field::inputBytes, in.batch * GetElementByteSize(input.type));

  const ci::CIShape& output = command.outputShape;
  writer.Set(Field::outputBatches, output.n);
  writer.Set(Field::outputRows, command.writesTransposed ? output.w : output.h);
  writer.Set(Field::outputColumns, command.writesTransposed ? output.h : output.w);
  writer.Set(Field::outputChannels, output.c);
  Steps out = GetSteps(written, writesTransposed);
  writer.record.SetLowBits(Field::outputBytes, out.batch * GetElementByteSize(output.type));

  EncodeRearrangement(writer);

  // A command can also reshape its result, and then writes it with other extents.
  if (command.writesDensely) {
    // These extents tell the accelerator to write all elements side by side.
    constexpr uint32_t kDense = 0x8000;
    out = {kDense * kDense, kDense * kDense, kDense};
    writer.Set(Field::reshapes, 1);
    writer.Set(Field::reshapedRows, kDense);
    writer.Set(Field::reshapedColumns, kDense);
  } else if (command.reshapeShape.type != qir::DataType::Invalid) {
    writer.Set(Field::reshapes, 1);
    writer.Set(Field::reshapedRows, command.reshapeShape.h);
    writer.Set(Field::reshapedColumns, command.reshapeShape.w);
  }
  writer.Set(Field::outputBatchPitch, out.batch);
  writer.Set(Field::outputRowPitch, out.row);
  writer.Set(Field::outputColumnPitch, out.column);

  // The second operand of a channel-wise layer has one value for each channel, and no pitches.
  if (const ci::TensorView& second = command.second();
      second && !qir::FindLayer<qir::ChannelWiseBase>(*command.layer)) {
    const Steps steps = GetSteps(second, second.isTransposed);
    writer.Set(Field::secondBatchPitch, steps.batch);
    writer.Set(Field::secondRowPitch, steps.row);
    writer.Set(Field::secondColumnPitch, steps.column);
    writer.Set(Field::secondSkipChannels, second.invalidC);
    writer.Set(Field::secondSkipColumns, second.invalidX);
    writer.record.SetLowBits(Field::secondBytes,
                             steps.batch * GetElementByteSize(second.tensor->shape.type));
  }
}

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
  // The work modes say how tiles share the convolution buffer, see ConvolutionBuffer.h.
  writer.Set(Field::inputReuse, tiles.actWorkMode == 3 ? 1 : tiles.actWorkMode == 4 ? 2 : 0);
  writer.Set(Field::filterReuse, tiles.wgtWorkMode == 3);
  writer.Set(Field::inputReuse5, tiles.actWorkMode == 5);
  writer.Set(Field::filterReuse4, tiles.wgtWorkMode == 4);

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
  writer.Set(Field::packMark, tiles.packMark);
  writer.Set(Field::packWidth, tiles.packWidth);
  writer.Set(Field::packChannels, tiles.packChannels);

  constexpr Field kPlaces[] = {Field::constantPlace0, Field::constantPlace1, Field::constantPlace2,
                               Field::constantPlace3, Field::constantPlace4, Field::constantPlace5};
  for (size_t i = 0; i < std::size(kPlaces); ++i) writer.Set(kPlaces[i], tiles.constantPlaces[i]);
  shrbuf::EncodeShrBufConfig(tiles.shrBufConfig, writer.record);
}

}  // namespace quiren::zuna::V1_X
