#include "compiler/directcouple/RewriteOutputPass.h"

#include "common/Log.h"
#include "qir/GraphBuilder.h"

namespace quiren::compiler {

using qir::Layer;
using qir::RGBToBayerLayer;
using qir::Shape;
using qir::Tensor;

namespace {

// The axes of a tile's shape.
enum Axis : uint32_t { kBatch, kHeight, kWidth, kChannels };

// When a tile is converted to raw sensor data (Bayer), each pixel becomes 2 x 2 samples, and each
// sample has a quarter of the pixel's channels. For instance, 8 x 8 pixels with 4 channels become
// 16 x 16 samples with 1 channel.
constexpr uint32_t kSamplesPerSide = 2;
constexpr uint32_t kSamplesPerPixel = kSamplesPerSide * kSamplesPerSide;

// Returns how many bytes a row of samples takes, rounded down. `width` is the row's width in
// pixels. A pixel becomes 2 x 2 samples, so a row of samples has 2 * `width` samples. For instance,
// 8 pixels give 16 samples, which take 20 bytes if a sample has 10 bits.
uint32_t GetBayerRowBytes(qir::RGBToBayerMode mode, uint32_t width) {
  switch (mode) {
    case qir::RGBToBayerMode::kBayer10:  // 10 bits a sample
      return uint64_t{width} * 5 / 2;
    case qir::RGBToBayerMode::kBayer12:  // 12 bits a sample
      return width * 3;
  }
  return width * 2;
}

// Returns the room that a tile takes in memory after it has been converted to raw sensor data: the
// bytes of a row, the number of rows, and the channels. `tile` is its shape before that, in pixels.
qir::Pitch GetBayerPitch(qir::RGBToBayerMode mode, const Shape& tile) {
  return qir::Pitch{GetBayerRowBytes(mode, tile[kWidth]), kSamplesPerSide * tile[kHeight],
                    tile[kChannels] / kSamplesPerPixel};
}

// Returns the shape that a tile has after it has been converted to raw sensor data. `tile` is its
// shape before that.
Shape GetBayerShape(const Shape& tile) {
  return {qir::DataType::Raw,
          {tile[kBatch], kSamplesPerSide * tile[kHeight], kSamplesPerSide * tile[kWidth],
           tile[kChannels] / kSamplesPerPixel},
          tile.quant};
}

// Returns whether the width or the height of a tile, `extent`, is allowed: it must be the same as
// that of the first tile, but can be smaller at the edge of the image.
bool FitsFirstTile(uint32_t extent, uint32_t firstExtent, bool isAtEdge) {
  return isAtEdge ? extent <= firstExtent : extent == firstExtent;
}

// Returns a part of the error message for a tile of a wrong size, such as "the same width as". It
// tells how the tile's size should compare with that of the first tile. Only tiles in the last
// column may be narrower than the first tile, and only tiles in the last row may be less high.
const char* DescribeExpectation(bool widthFits, bool isLastColumn, bool isLastRow) {
  if (!isLastColumn && !isLastRow) return "the same shape as";

  if (!widthFits && isLastColumn) return "the width equal to or smaller than";
  if (!widthFits) return "the same width as";

  // The width fits, so the height is wrong.
  if (isLastRow) return "the height equal to or smaller than";
  return "the same height as";
}

}  // namespace

// Gives every tile an output of its own. Until now, the graph has a single output, which joins all
// tiles. But the image processor, with which the graph exchanges tiles, takes finished tiles while
// the graph computes others. In the log, the steps of this function have other names.
bool RewriteOutputPass::Run() {
  // Find the layers that finish a tile: the tails.
  const uint32_t numTails = MarkTails();
  if (numTails == 0) {
    LogError("The tiled output number should not be zero for original output 0");
    return Fail("IdentifyOutputConnectedLayers failed in RewriteOutputPass");
  }
  if (numTails == 1) return true;  // a single tile can keep the output

  // Sort all layers by tile. Each tile must have exactly one tail: the layer that finishes it.
  if (!SortIntoTiles()) return Fail("SliceEffectiveLayerListOut failed in RewriteOutputPass");
  if (!AssignTailsToTiles(numTails) || !CheckResultsOfTiles()) {
    return Fail("ProcessOutputs failed in RewriteOutputPass");
  }

  // All tiles must be equally large, except at the edges of the image.
  if (!CheckSizesOfTiles()) return Fail("ValidateOutputs failed in RewriteOutputPass");

  SeparateTiles();
  return true;
}

// Annotates the tails, and returns how many there are. A tail is the last layer that computes a
// tile, before tiles are joined. To find the tails, this function goes back from the graph's
// output:
//
//   tails -> layers that join tiles -> conversion to raw sensor data (Bayer), if any -> output
//
// Returns 0 if there are no tails, or if the layer before the conversion doesn't join tiles.
uint32_t RewriteOutputPass::MarkTails() {
  // The queue has the layers to look at. It grows while the loop goes through it.
  std::vector<Layer*> queue{graph_.outputs[0]->GetInput(0)->GetProducer()};
  uint32_t tails = 0;
  for (size_t i = 0; i < queue.size(); ++i) {
    Layer* layer = queue[i];
    if (!layer) continue;
    if (const auto* bayer = layer->As<RGBToBayerLayer>()) {
      // `producer` computes the image that is converted, and must be a layer that joins tiles. Put
      // `producer` into the queue, to find the layers that compute these tiles.
      Layer* producer = bayer->GetInput(0)->GetProducer();
      if (!producer || !IsBranchJointLayer(*producer)) {
        LogError(
            "The layer defines RGB2Bayer layer in direct-couple mode must be branch joint layer");
        return 0;
      }
      bayer_ = bayer;
      queue.push_back(producer);
    } else if (IsBranchJointLayer(*layer)) {
      // Each input is a tile, or an image that was joined from tiles.
      for (const qir::InputLink& input : layer->GetInputs()) {
        queue.push_back(input.Get()->GetProducer());
      }
    } else {
      // This layer doesn't join tiles, so its result is a single finished tile. Mark the layer as
      // the tail, the last layer, of this tile.
      SetAnnotation(context_, *layer, "IsDCBranchTailLayer", context_.CreateBoolAnnotation());
      ++tails;
    }
  }
  return tails;
}

bool RewriteOutputPass::WorksOnWholeImage(const Layer& layer) {
  return layer.Is<RGBToBayerLayer>() || IsBranchJointLayer(layer);
}

// Sorts the layers by the tile that they compute. Layers that work on the whole image go into
// `wholeImageLayers_`. SeparateTiles will remove these, and give each tile an output of its own.
// Returns false and logs an error if a layer belongs to no tile, or if a layer of a tile reads the
// whole image.
bool RewriteOutputPass::SortIntoTiles() {
  for (Layer& layer : couple_.GetInterval()) {
    if (layer.Is<qir::OutputLayer>()) continue;
    if (WorksOnWholeImage(layer)) {
      wholeImageLayers_.push_back(&layer);
      continue;
    }
    const std::optional<TileIndex> index = GetTileIndex(layer);
    if (!index) return false;
    tiles_[{index->column, index->row}].layers.push_back(&layer);
  }

  // SeparateTiles will remove the layers that work on the whole image. So no layer of a tile may
  // read their results.
  for (const Layer* layer : wholeImageLayers_) {
    for (const qir::InputLink& use : layer->GetOutput()->uses) {
      if (use.user->Is<qir::OutputLayer>() || WorksOnWholeImage(*use.user)) continue;
      return Fail("{} needs the joined tiles", use.user->GetKindName());
    }
  }
  return true;
}

// Finds the tail of each tile: the layer that finishes the tile, and that MarkTails has annotated.
// `numJoinedTiles` is the number of tails that MarkTails has counted. Returns false and logs an
// error if this function finds more or fewer tails, if there are fewer tiles than tails, or if the
// result of a tail doesn't have exactly one use.
bool RewriteOutputPass::AssignTailsToTiles(uint32_t numJoinedTiles) {
  uint32_t numFinishedTiles = 0;
  for (auto& [position, tile] : tiles_) {
    for (Layer* layer : tile.layers) {
      const bool isTail = layer->annotations.Find("IsDCBranchTailLayer") != nullptr;
      if (!isTail) continue;
      tile.tail = layer;

      // The only use of a finished tile must be the layer that joins it with others.
      for (const qir::OpResult& finishedTile : layer->GetOutputs()) {
        if (!finishedTile.HasSingleUse()) {
          return Fail("The last layer of a branch must have single use");
        }
        ++numFinishedTiles;
      }
    }
  }

  // The log calls `tiles_` coordToLayerList.
  if (numFinishedTiles != numJoinedTiles) {
    return Fail(
        "Total outputs traversed in coordToLayerList ({}) is not consistent to the expected number "
        "({})",
        numFinishedTiles, numJoinedTiles);
  }
  // There are `numJoinedTiles` tails, which are the last layers of tiles. `tiles_` has one entry
  // for each position in the image. If it has fewer entries than there are tails, several tails
  // have the same position, which isn't allowed.
  if (tiles_.size() < numJoinedTiles) {
    return Fail("Encounter invalid iterator of coordToLayerList");
  }
  return true;
}

// Checks that the result of each tile can be an output of the graph: an image with fixed extents.
// The tail, the layer that finishes the tile, computes it.
bool RewriteOutputPass::CheckResultsOfTiles() const {
  uint32_t number = 0;  // of the tile, which the log calls a branch
  for (const auto& [position, tile] : tiles_) {
    if (!tile.tail) {
      return Fail("Output tensor at branch {} of original output 0 cannot be nullptr", number);
    }
    const Shape& shape = tile.tail->GetOutput()->shape;
    const bool isImage = shape.GetRank() == 4;
    if (!isImage || shape.IsDynamic()) {
      return Fail("Output tensor at branch {} has no fixed extents: {}", number, shape.dims());
    }

    // If `bayer_` is set, ConvertToBayer will add a layer that converts the tile to raw sensor data
    // (Bayer). The new layer gets the annotation "BranchId" of `tile.tail`, so `tile.tail` must
    // have one.
    const bool willBeConverted = bayer_ != nullptr;
    if (willBeConverted && !tile.tail->annotations.Find("BranchId")) {
      return Fail("PropagateBranchId for RGB2Bayer failed");
    }
    ++number;
  }

  // CheckSizesOfTiles compares all tiles with the one in column 0 and row 0.
  if (!tiles_.contains({0, 0})) return Fail("There is no tile at W: 0, H: 0");
  return true;
}

// Checks that all tiles are as wide and as high as the first one, in column 0 and row 0. Only tiles
// in the last column may be narrower, and only the last tile of each column may be less high.
bool RewriteOutputPass::CheckSizesOfTiles() const {
  const Shape& first = tiles_.begin()->second.tail->GetOutput()->shape;
  const int32_t lastColumn = tiles_.rbegin()->first.column;  // `tiles_` is sorted by column
  for (auto it = tiles_.begin(); it != tiles_.end(); ++it) {
    const auto& [position, tile] = *it;
    const auto next = std::next(it);
    const bool isLastColumn = position.column == lastColumn;
    const bool isLastRow = next == tiles_.end() || next->first.column != position.column;

    const Shape& shape = tile.tail->GetOutput()->shape;
    const bool widthFits = FitsFirstTile(shape[kWidth], first[kWidth], isLastColumn);
    const bool heightFits = FitsFirstTile(shape[kHeight], first[kHeight], isLastRow);
    if (widthFits && heightFits) continue;
    LogWrongSize(position, DescribeExpectation(widthFits, isLastColumn, isLastRow));
    return false;
  }
  return true;
}

// Logs that the tile at `position` has a wrong size, and the shapes of this tile and of the first
// one. `expectation` tells how they should compare, for instance "the same width as". The log calls
// the column W and the row H.
void RewriteOutputPass::LogWrongSize(TilePosition position, const char* expectation) const {
  LogError("The output at W: {} , H: {} should have {} that at W: 0, H: 0", position.column,
           position.row, expectation);

  const TilePosition firstPosition = tiles_.begin()->first;
  for (const TilePosition logged : {position, firstPosition}) {
    const Shape& tile = tiles_.at(logged).tail->GetOutput()->shape;
    const Shape output = bayer_ ? GetBayerShape(tile) : tile;  // as the tile would leave the graph
    LogInfo("W: {}, H: {} - Dimensions {}", logged.column, logged.row, output.dims());
  }
  LogError("ValidateSingleOutput of original output 0 failed");
}

// Moves the layers of each tile to the end of the graph, one tile after the other, each followed by
// an output of its own. Then removes the layers that worked on the whole image.
void RewriteOutputPass::SeparateTiles() {
  uint32_t number = 0;  // of the tile
  for (auto& [position, tile] : tiles_) {
    for (Layer* layer : tile.layers) graph_.MoveBefore(graph_.end(), graph_, layer);

    // If the whole image was converted to raw sensor data (Bayer), convert the tile instead.
    Tensor* result = tile.tail->GetOutput();
    if (bayer_) result = ConvertToBayer(*tile.tail);

    qir::OutputLayer* output = AddOutputOfTile(number, result);
    SetAnnotation(context_, *output, "TileIndex", tile.tail->annotations.Find("TileIndex"));
    ++number;
  }
  for (Layer* layer : llvm::reverse(wholeImageLayers_)) graph_.Erase(layer);

  // Only the tiles take part in direct couple. They now lie at the end of the graph.
  Layer* firstLayer = tiles_.begin()->second.layers.front();
  couple_.begin = PositionOf(firstLayer);
}

// Makes `result` an output at the end of the graph. The first tile, number 0, takes over the output
// that the whole image had, and each other tile gets a new one.
qir::OutputLayer* RewriteOutputPass::AddOutputOfTile(uint32_t number, Tensor* result) {
  if (number > 0) return graph_.AddOutput(result, {number, /*linkId=*/0, /*frontend=*/true});
  qir::OutputLayer* output = graph_.outputs[0];
  output->SetInput(0, result);
  graph_.MoveBefore(graph_.end(), graph_, output);
  return output;
}

// Adds a layer that converts a finished tile to raw sensor data (Bayer), and returns the converted
// tile. `tail` is the layer that finishes the tile. `bayer_` is the layer that has converted the
// whole image until now, and will be removed.
Tensor* RewriteOutputPass::ConvertToBayer(Layer& tail) const {
  Tensor* tile = tail.GetOutput();
  const Tensor* firstTile = tiles_.begin()->second.tail->GetOutput();

  // A pitch is the room that an image takes in memory, padding included. The tile has no padding.
  const qir::Pitch tilePitch{tile->shape[kWidth], tile->shape[kHeight], tile->shape[kChannels]};
  // All converted tiles take as much room as the first one. Tiles at the edges of the image can be
  // smaller, and are padded.
  const qir::Pitch bayerPitch = GetBayerPitch(bayer_->mode, firstTile->shape);

  qir::GraphBuilder builder(context_, graph_, tail.origin);
  auto* bayer = builder.Create<RGBToBayerLayer>(GetBayerShape(tile->shape), tile, bayer_->mode,
                                                tilePitch, bayerPitch, /*offset=*/NNSize{});
  for (const char* name : {"TileIndex", "BranchId"}) {
    SetAnnotation(context_, *bayer, name, tail.annotations.Find(name));
  }
  return bayer->GetOutput();
}

}  // namespace quiren::compiler
