#include "compiler/directcouple/RewriteOutputPass.h"

#include "common/Log.h"
#include "qir/GraphBuilder.h"

namespace quiren::compiler {

using qir::Layer;
using qir::RGBToBayerLayer;
using qir::Shape;
using qir::Tensor;

namespace {

// Bytes of a row of raw samples, two for each pixel.
uint32_t GetBayerPitch(qir::RGBToBayerMode mode, uint32_t width) {
  switch (mode) {
    case qir::RGBToBayerMode::kBayer10:
      return uint64_t{width} * 5 / 2;
    case qir::RGBToBayerMode::kBayer12:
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

// Goes from the output back through the layers that put tiles together. Answers how many tiles
// there are.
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

bool RewriteOutputPass::IsAssembly(const Layer& layer) const {
  return layer.Is<RGBToBayerLayer>() || IsBranchJointLayer(layer);
}

bool RewriteOutputPass::SortIntoTiles() {
  for (Layer& layer : couple_.GetInterval()) {
    if (layer.Is<qir::OutputLayer>()) continue;
    if (IsAssembly(layer)) {
      assembly_.push_back(&layer);
      continue;
    }
    const std::optional<TileIndex> index = GetTileIndex(layer);
    if (!index) return false;
    tiles_[{index->column, index->row}].layers.push_back(&layer);
  }
  // They go, and nobody else may miss them.
  for (const Layer* layer : assembly_) {
    for (const qir::InputLink& use : layer->GetOutput()->uses) {
      if (use.user->Is<qir::OutputLayer>() || IsAssembly(*use.user)) continue;
      return Fail("{} needs the joined tiles", use.user->GetKindName());
    }
  }
  return true;
}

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
    if (shape.GetRank() != 4 || shape.IsDynamic()) {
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
  const int32_t lastColumn = tiles_.rbegin()->first.first;
  for (auto tile = tiles_.begin(); tile != tiles_.end(); ++tile) {
    const auto next = std::next(tile);
    const bool lastRow = next == tiles_.end() || next->first.first != tile->first.first;
    if (CheckTile(tile->first, tile->first.first == lastColumn, lastRow)) continue;
    const auto print = [&](const auto& entry) {
      LogInfo("W: {}, H: {} - Dimensions {}", entry.first.first, entry.first.second,
              GetOutputShape(*entry.second.tail).dims());
    };
    print(*tile);
    print(*tiles_.begin());
    return Fail("ValidateSingleOutput of original output 0 failed");
  }
  return true;
}

bool RewriteOutputPass::CheckTile(std::pair<int32_t, int32_t> position, bool lastColumn,
                                  bool lastRow) const {
  const Shape& tile = tiles_.at(position).tail->GetOutput()->shape;
  const Shape& first = tiles_.begin()->second.tail->GetOutput()->shape;
  const bool widthFits = lastColumn ? tile[2] <= first[2] : tile[2] == first[2];
  const bool heightFits = lastRow ? tile[1] <= first[1] : tile[1] == first[1];
  if (widthFits && heightFits) return true;
  const char* expectation =
      !lastColumn && !lastRow ? "the same shape as"
      : !widthFits ? lastColumn ? "the width equal to or smaller than" : "the same width as"
      : lastRow    ? "the height equal to or smaller than"
                   : "the same height as";
  return Fail("The output at W: {} , H: {} should have {} that at W: 0, H: 0", position.first,
              position.second, expectation);
}

Shape RewriteOutputPass::GetOutputShape(const Layer& tail) const {
  const Shape& shape = tail.GetOutput()->shape;
  if (!bayer_) return shape;
  return {qir::DataType::Raw, {shape[0], 2 * shape[1], 2 * shape[2], shape[3] / 4}, shape.quant};
}

void RewriteOutputPass::SeparateTiles() {
  couple_.begin = PositionOf(tiles_.begin()->second.layers.front());
  uint32_t index = 0;
  for (auto& [position, tile] : tiles_) {
    for (Layer* layer : tile.layers) graph_.MoveBefore(graph_.end(), graph_, layer);
    Tensor* result = bayer_ ? ConvertToBayer(*tile.tail) : tile.tail->GetOutput();
    qir::OutputLayer* output = graph_.outputs[0];
    if (index == 0) {
      output->SetInput(0, result);
      graph_.MoveBefore(graph_.end(), graph_, output);
    } else {
      output = graph_.AddOutput(result, {index, 0, true});
    }
    SetNote(context_, *output, "TileIndex", tile.tail->annotations.Find("TileIndex"));
    ++index;
  }
  for (Layer* layer : llvm::reverse(assembly_)) graph_.Erase(layer);
}

Tensor* RewriteOutputPass::ConvertToBayer(Layer& tail) const {
  const Shape& input = tail.GetOutput()->shape;
  const Shape& first = tiles_.begin()->second.tail->GetOutput()->shape;
  const qir::Pitch inputPitch{input[2], input[1], input[3]};
  const qir::Pitch outputPitch{GetBayerPitch(bayer_->mode, first[2]), 2 * first[1], first[3] / 4};
  qir::GraphBuilder builder(context_, graph_, tail.origin);
  auto* bayer = builder.Create<RGBToBayerLayer>(GetOutputShape(tail), tail.GetOutput(),
                                                bayer_->mode, inputPitch, outputPitch, NNSize{});
  for (const char* note : {"TileIndex", "BranchId"}) {
    SetNote(context_, *bayer, note, tail.annotations.Find(note));
  }
  return bayer->GetOutput();
}

}  // namespace quiren::compiler
