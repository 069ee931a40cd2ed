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

// Raw sensor data (Bayer) has a square of 2 x 2 samples for each pixel of the network, and each
// sample has a quarter of the pixel's channels.
constexpr uint32_t kSamplesPerSide = 2;
constexpr uint32_t kSamplesPerPixel = kSamplesPerSide * kSamplesPerSide;

// Returns the size of a row of samples in bytes. `width` counts pixels.
uint32_t GetBayerPitch(qir::RGBToBayerMode mode, uint32_t width) {
  switch (mode) {
    case qir::RGBToBayerMode::kBayer10:  // 10 bits a sample
      return uint64_t{width} * 5 / 2;
    case qir::RGBToBayerMode::kBayer12:  // 12 bits a sample
      return width * 3;
  }
  return width * 2;
}

// Checks that the result of a tail, the layer that finishes a tile, is an image with fixed extents.
// Only such a result can be an output of the graph. `branch` is the number of the tile.
bool CheckTailShape(const Layer& tail, uint32_t branch) {
  const Shape& shape = tail.GetOutput()->shape;
  const bool isImage = shape.GetRank() == 4;
  if (isImage && !shape.IsDynamic()) return true;
  return Fail("Output tensor at branch {} has no fixed extents: {}", branch, shape.dims());
}

}  // namespace

// Gives every tile an output of its own. Until now, the graph has a single output, which joins all
// tiles. But the image processor, with which the graph exchanges tiles, takes each one as soon as
// it is finished.
//
// In the log, the steps of this function have other names.
bool RewriteOutputPass::Run() {
  // The layers that compute one tile are called a branch. If there is only one, its output can
  // stay.
  const uint32_t branches = MarkTails();
  if (branches == 0) {
    LogError("The tiled output number should not be zero for original output 0");
    return Fail("IdentifyOutputConnectedLayers failed in RewriteOutputPass");
  }
  if (branches == 1) return true;

  // Sort the layers by tile, check that each tile can be an output, and rewrite the graph.
  if (!SortIntoTiles()) return Fail("SliceEffectiveLayerListOut failed in RewriteOutputPass");
  if (!CheckTails(branches)) return Fail("ProcessOutputs failed in RewriteOutputPass");
  if (!CheckExtents()) return Fail("ValidateOutputs failed in RewriteOutputPass");
  SeparateTiles();
  return true;
}

// Finds the tails: the layers that finish a tile. To that end it goes back from the graph's output,
// through the layers that join tiles to one image. Behind them there can be a layer that converts
// the whole image to raw sensor data (Bayer). Returns the number of tails, or 0 if the graph can't
// be rewritten.
uint32_t RewriteOutputPass::MarkTails() {
  // The queue has the layers to look at. It grows while the loop goes through it.
  std::vector<Layer*> queue{graph_.outputs[0]->GetInput(0)->GetProducer()};
  uint32_t tails = 0;
  for (size_t i = 0; i < queue.size(); ++i) {
    Layer* layer = queue[i];
    if (!layer) continue;
    // Either go on to the layers before this one, or mark it as a tail.
    if (const auto* bayer = layer->As<RGBToBayerLayer>()) {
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
      SetAnnotation(context_, *layer, "IsDCBranchTailLayer", context_.CreateBoolAnnotation());
      ++tails;
    }
  }
  return tails;
}

bool RewriteOutputPass::WorksOnWholeImage(const Layer& layer) {
  return layer.Is<RGBToBayerLayer>() || IsBranchJointLayer(layer);
}

// Sorts the layers by the tile that they compute. Layers that work on the whole image are listed
// separately, since they will be removed.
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

  // No layer that stays may read the results of those that will be removed.
  for (const Layer* layer : wholeImageLayers_) {
    for (const qir::InputLink& use : layer->GetOutput()->uses) {
      if (use.user->Is<qir::OutputLayer>() || WorksOnWholeImage(*use.user)) continue;
      return Fail("{} needs the joined tiles", use.user->GetKindName());
    }
  }
  return true;
}

// Finds the tail of each tile, the layer that finishes it. Checks that there are `expected` tails,
// and that each has a result that can be an output of the graph. The log calls a tile a branch, and
// `tiles_` coordToLayerList.
bool RewriteOutputPass::CheckTails(uint32_t expected) {
  uint32_t found = 0;  // results of tails
  for (auto& [position, tile] : tiles_) {
    for (Layer* layer : tile.layers) {
      if (!layer->annotations.Find("IsDCBranchTailLayer")) continue;
      for (const qir::OpResult& result : layer->GetOutputs()) {
        if (!result.HasSingleUse()) return Fail("The last layer of a branch must have single use");
        ++found;
      }
      tile.tail = layer;
    }
  }
  if (found != expected) {
    return Fail(
        "Total outputs traversed in coordToLayerList ({}) is not consistent to the expected number "
        "({})",
        found, expected);
  }
  // No two tails may belong to the same tile.
  if (tiles_.size() < expected) return Fail("Encounter invalid iterator of coordToLayerList");

  // A tile leaves the graph as an image with fixed extents.
  uint32_t branch = 0;
  for (const auto& [position, tile] : tiles_) {
    if (!tile.tail) {
      return Fail("Output tensor at branch {} of original output 0 cannot be nullptr", branch);
    }
    if (!CheckTailShape(*tile.tail, branch)) return false;
    // ConvertToBayer copies this annotation to the layer that it adds.
    if (bayer_ && !tile.tail->annotations.Find("BranchId")) {
      return Fail("PropagateBranchId for RGB2Bayer failed");
    }
    ++branch;
  }

  // CheckExtents compares the size of all tiles with this one.
  return tiles_.contains({0, 0}) || Fail("There is no tile at W: 0, H: 0");
}

// Checks that all tiles have the size of the first one. Tiles at the right edge of the image may be
// narrower, and tiles at the lower edge may have fewer rows.
bool RewriteOutputPass::CheckExtents() const {
  const auto print = [this](TilePosition position, const Tile& tile) {
    LogInfo("W: {}, H: {} - Dimensions {}", position.column, position.row,
            GetOutputShape(*tile.tail).dims());
  };

  // `tiles_` is sorted by column, and then by row.
  const int32_t lastColumn = tiles_.rbegin()->first.column;
  for (auto it = tiles_.begin(); it != tiles_.end(); ++it) {
    const auto& [position, tile] = *it;
    const auto next = std::next(it);
    const bool isLastRow = next == tiles_.end() || next->first.column != position.column;
    if (CheckTile(position, position.column == lastColumn, isLastRow)) continue;
    print(position, tile);
    print(tiles_.begin()->first, tiles_.begin()->second);
    return Fail("ValidateSingleOutput of original output 0 failed");
  }
  return true;
}

// Checks that a tile is as large as the first one. A tile in the last column may be narrower, and a
// tile in the last row may have fewer rows of pixels. If the size is wrong, logs what was expected.
bool RewriteOutputPass::CheckTile(TilePosition position, bool isLastColumn, bool isLastRow) const {
  const Shape& tile = tiles_.at(position).tail->GetOutput()->shape;
  const Shape& first = tiles_.begin()->second.tail->GetOutput()->shape;
  const bool widthFits =
      isLastColumn ? tile[kWidth] <= first[kWidth] : tile[kWidth] == first[kWidth];
  const bool heightFits =
      isLastRow ? tile[kHeight] <= first[kHeight] : tile[kHeight] == first[kHeight];
  if (widthFits && heightFits) return true;

  const char* expectation;
  if (!isLastColumn && !isLastRow) {
    expectation = "the same shape as";
  } else if (!widthFits) {
    expectation = isLastColumn ? "the width equal to or smaller than" : "the same width as";
  } else {
    expectation = isLastRow ? "the height equal to or smaller than" : "the same height as";
  }
  return Fail("The output at W: {} , H: {} should have {} that at W: 0, H: 0", position.column,
              position.row, expectation);
}

// Returns the shape in which the tile leaves the graph.
Shape RewriteOutputPass::GetOutputShape(const Layer& tail) const {
  const Shape& shape = tail.GetOutput()->shape;
  if (!bayer_) return shape;
  return {qir::DataType::Raw,
          {shape[kBatch], kSamplesPerSide * shape[kHeight], kSamplesPerSide * shape[kWidth],
           shape[kChannels] / kSamplesPerPixel},
          shape.quant};
}

// Moves the layers of each tile to the end of the graph, one tile after the other, each followed by
// its output. Then removes the layers that worked on the whole image: those that joined the tiles,
// and the one that converted the image to raw sensor data (Bayer), if there was one.
void RewriteOutputPass::SeparateTiles() {
  // From this layer on, the graph exchanges tiles with the image processor.
  couple_.begin = PositionOf(tiles_.begin()->second.layers.front());
  uint32_t index = 0;
  for (auto& [position, tile] : tiles_) {
    for (Layer* layer : tile.layers) graph_.MoveBefore(graph_.end(), graph_, layer);
    Tensor* result = bayer_ ? ConvertToBayer(*tile.tail) : tile.tail->GetOutput();
    qir::OutputLayer* output = graph_.outputs[0];
    if (index == 0) {  // the first tile takes over the output of the whole image
      output->SetInput(0, result);
      graph_.MoveBefore(graph_.end(), graph_, output);
    } else {
      output = graph_.AddOutput(result, {index, /*linkId=*/0, /*frontend=*/true});
    }
    SetAnnotation(context_, *output, "TileIndex", tile.tail->annotations.Find("TileIndex"));
    ++index;
  }
  for (Layer* layer : llvm::reverse(wholeImageLayers_)) graph_.Erase(layer);
}

// Adds a layer that converts a finished tile to raw sensor data (Bayer), and returns the converted
// tile. `tail` is the layer that finishes the tile. `bayer_` is the layer that has converted the
// whole image until now, and will be removed.
Tensor* RewriteOutputPass::ConvertToBayer(Layer& tail) const {
  const Shape& input = tail.GetOutput()->shape;
  const Shape& first = tiles_.begin()->second.tail->GetOutput()->shape;

  // The pitch is the room that an image takes in memory along each axis. All converted tiles have
  // that of the first one. For each pixel of a tile, the converted tile has 2 x 2 samples, each
  // with a quarter of the pixel's channels.
  const qir::Pitch inputPitch{input[kWidth], input[kHeight], input[kChannels]};
  const qir::Pitch outputPitch{GetBayerPitch(bayer_->mode, first[kWidth]),
                               kSamplesPerSide * first[kHeight],
                               first[kChannels] / kSamplesPerPixel};
  qir::GraphBuilder builder(context_, graph_, tail.origin);
  auto* bayer =
      builder.Create<RGBToBayerLayer>(GetOutputShape(tail), tail.GetOutput(), bayer_->mode,
                                      inputPitch, outputPitch, /*offset=*/NNSize{});
  for (const char* name : {"TileIndex", "BranchId"}) {
    SetAnnotation(context_, *bayer, name, tail.annotations.Find(name));
  }
  return bayer->GetOutput();
}

}  // namespace quiren::compiler
