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

}  // namespace

bool RewriteOutputPass::Run() {
  const uint32_t branches = MarkTails();
  if (branches == 0) {
    LogError("The tiled output number should not be zero for original output 0");
    return Fail("IdentifyOutputConnectedLayers failed in RewriteOutputPass");
  }
  if (branches == 1) return true;
  if (!SortIntoTiles()) return Fail("SliceEffectiveLayerListOut failed in RewriteOutputPass");
  if (!CheckTails(branches)) return Fail("ProcessOutputs failed in RewriteOutputPass");
  if (!CheckExtents()) return Fail("ValidateOutputs failed in RewriteOutputPass");
  SeparateTiles();
  return true;
}

// Goes from the graph's output back through the layers that join tiles, and marks the layers whose
// results are joined: each finishes a tile. Returns their number, or 0 if the graph can't be
// rewritten.
uint32_t RewriteOutputPass::MarkTails() {
  std::vector<Layer*> queue{graph_.outputs[0]->GetInput(0)->GetProducer()};
  uint32_t tails = 0;
  for (size_t i = 0; i < queue.size(); ++i) {
    Layer* layer = queue[i];
    if (!layer) continue;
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
      for (const qir::InputLink& input : layer->GetInputs()) {
        queue.push_back(input.Get()->GetProducer());
      }
    } else {
      SetNote(context_, *layer, "IsDCBranchTailLayer", context_.CreateBoolAnnotation());
      ++tails;
    }
  }
  return tails;
}

bool RewriteOutputPass::WorksOnWholePicture(const Layer& layer) {
  return layer.Is<RGBToBayerLayer>() || IsBranchJointLayer(layer);
}

bool RewriteOutputPass::SortIntoTiles() {
  for (Layer& layer : couple_.GetInterval()) {
    if (layer.Is<qir::OutputLayer>()) continue;
    if (WorksOnWholePicture(layer)) {
      wholePictureLayers_.push_back(&layer);
      continue;
    }
    const std::optional<TileIndex> index = GetTileIndex(layer);
    if (!index) return false;
    tiles_[{index->column, index->row}].layers.push_back(&layer);
  }
  // These layers will be removed, so no other layer may read their results.
  for (const Layer* layer : wholePictureLayers_) {
    for (const qir::InputLink& use : layer->GetOutput()->uses) {
      if (use.user->Is<qir::OutputLayer>() || WorksOnWholePicture(*use.user)) continue;
      return Fail("{} needs the joined tiles", use.user->GetKindName());
    }
  }
  return true;
}

// Finds the tail of each tile and checks that there are `expected` of them, with outputs that can
// leave the graph by themselves.
bool RewriteOutputPass::CheckTails(uint32_t expected) {
  uint32_t found = 0;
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
  if (tiles_.size() < expected) return Fail("Encounter invalid iterator of coordToLayerList");

  uint32_t branch = 0;
  for (const auto& [position, tile] : tiles_) {
    if (!tile.tail) {
      return Fail("Output tensor at branch {} of original output 0 cannot be nullptr", branch);
    }
    const Shape& shape = tile.tail->GetOutput()->shape;
    const bool isPicture = shape.GetRank() == 4;
    if (!isPicture || shape.IsDynamic()) {
      return Fail("Output tensor at branch {} has no fixed extents: {}", branch, shape.dims());
    }
    if (bayer_ && !tile.tail->annotations.Find("BranchId")) {
      return Fail("PropagateBranchId for RGB2Bayer failed");
    }
    ++branch;
  }
  return tiles_.contains({0, 0}) || Fail("There is no tile at W: 0, H: 0");
}

// Only tiles at the right and at the lower edge may be smaller than the first.
bool RewriteOutputPass::CheckExtents() const {
  const auto print = [this](TilePosition position, const Tile& tile) {
    LogInfo("W: {}, H: {} - Dimensions {}", position.column, position.row,
            GetOutputShape(*tile.tail).dims());
  };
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
// its output. Then removes the layers that worked on the whole picture.
void RewriteOutputPass::SeparateTiles() {
  couple_.begin = PositionOf(tiles_.begin()->second.layers.front());
  uint32_t index = 0;
  for (auto& [position, tile] : tiles_) {
    for (Layer* layer : tile.layers) graph_.MoveBefore(graph_.end(), graph_, layer);
    Tensor* result = bayer_ ? ConvertToBayer(*tile.tail) : tile.tail->GetOutput();
    qir::OutputLayer* output = graph_.outputs[0];
    if (index == 0) {  // the first tile takes over the output of the whole picture
      output->SetInput(0, result);
      graph_.MoveBefore(graph_.end(), graph_, output);
    } else {
      output = graph_.AddOutput(result, {index, /*linkId=*/0, /*frontend=*/true});
    }
    SetNote(context_, *output, "TileIndex", tile.tail->annotations.Find("TileIndex"));
    ++index;
  }
  for (Layer* layer : llvm::reverse(wholePictureLayers_)) graph_.Erase(layer);
}

// Converts the tile to raw sensor data, as the whole picture was. Returns the converted tile.
Tensor* RewriteOutputPass::ConvertToBayer(Layer& tail) const {
  const Shape& input = tail.GetOutput()->shape;
  const Shape& first = tiles_.begin()->second.tail->GetOutput()->shape;
  const qir::Pitch inputPitch{input[kWidth], input[kHeight], input[kChannels]};
  const qir::Pitch outputPitch{GetBayerPitch(bayer_->mode, first[kWidth]),
                               kSamplesPerSide * first[kHeight],
                               first[kChannels] / kSamplesPerPixel};
  qir::GraphBuilder builder(context_, graph_, tail.origin);
  auto* bayer = builder.Create<RGBToBayerLayer>(GetOutputShape(tail), tail.GetOutput(),
                                                bayer_->mode, inputPitch, outputPitch, NNSize{});
  for (const char* note : {"TileIndex", "BranchId"}) {
    SetNote(context_, *bayer, note, tail.annotations.Find(note));
  }
  return bayer->GetOutput();
}

}  // namespace quiren::compiler
