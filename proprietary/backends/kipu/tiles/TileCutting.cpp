#include "proprietary/backends/kipu/tiles/TileCutting.h"

#include "common/Log.h"
#include "proprietary/backends/kipu/tiles/BufferNeeds.h"
#include "proprietary/backends/kipu/tiles/TilePropagation.h"

namespace quiren::kipu {
namespace {

constexpr uint64_t kMaxTiles = 65536;

uint64_t Multiply(const std::vector<uint32_t>& counts) {
  uint64_t product = 1;
  for (const uint32_t count : counts) {
    if (__builtin_mul_overflow(product, count, &product)) return ~uint64_t{0};
  }
  return product;
}

// How many columns a window needs on both sides of its own.
struct Overlap {
  int32_t left = 0, right = 0;
};

// One tensor that is cut, as the first operation that reads it wants it.
class TensorCutter {
 public:
  TensorCutter(const TileContext& context, const OpTilingInfo& op, Extents full, Extents tile)
      : op_(op), full_(full), tile_(tile) {
    cut.vecTileNum = ComputeVecTileNum(full, tile);
    for (size_t d = 0; d < full.size(); ++d) {
      if (cut.vecTileNum[d] < 2) continue;
      ++cutDims;
      cut.tileDirection = d;
      const int64_t last = full[d] - int64_t{tile[d]} * (cut.vecTileNum[d] - 1);
      if (context.keys.addsExtraTile && last >= 2) extraDim_ = d;
    }
    if (extraDim_ >= 0) ++cut.vecTileNum[extraDim_];
    if (op.tileType != kSlidingWindow) return;
    const int32_t height = GetHeightDimIndex(op.layout, full.size());
    if (height >= 0) cut.tileDirection = height;
    width_ = GetWidthDimIndex(op.layout, full.size());
    if (width_ <= 0 || cut.vecTileNum[width_] < 2) return;
    const auto kernel = static_cast<int32_t>(std::max(op.kernelW, 1u));
    overlap_.left = (kernel - 1) / 2;
    overlap_.right = kernel - 1 - overlap_.left;
  }

  // Leaves out a last tile that its neighbour, with its overlap, covers, or that no window fits in.
  void AdjustWidth() {
    if (overlap_.right == 0) return;
    uint32_t& count = cut.vecTileNum[width_];
    const int64_t full = full_[width_], tile = tile_[width_], before = count;
    const int64_t needed = std::max<int64_t>((full - overlap_.right + tile - 1) / tile, 1);
    if (needed < tile) {  // more are never looked at
      count = needed;
      LogInfo(
          "[Auto Tiling] Reduce w-dim tile number from {} to {}, New VecTileNum = {}, tile num = "
          "{}",
          before, count, Bracket(cut.vecTileNum), Multiply(cut.vecTileNum));
      return;
    }
    const int64_t covered = (before - 1) * tile;
    if (covered <= overlap_.left) return;
    int64_t last = full - covered + overlap_.left;
    if (static_cast<size_t>(width_) < op_.pads.size()) last += op_.pads[width_].second;
    if (last >= op_.kernelW) return;
    --count;
    LogInfo(
        "[Auto Tiling] Skip w-dim last tile because last tile shape({}) is smaller than filter "
        "size({}). New VecTileNum = {}, tile num = {}",
        last, op_.kernelW, Bracket(cut.vecTileNum), Multiply(cut.vecTileNum));
  }

  void CutRegions() {
    // Those that follow each other lie side by side in the direction.
    std::vector<size_t> order;
    for (size_t d = 0; d < full_.size(); ++d) {
      if (static_cast<int32_t>(d) != cut.tileDirection) order.push_back(d);
    }
    if (cut.tileDirection >= 0) order.push_back(cut.tileDirection);
    const uint64_t count = Multiply(cut.vecTileNum);
    cut.tileCfgs.reserve(count);
    for (uint64_t i = 0; i < count; ++i) {
      TilePart& region = cut.tileCfgs.emplace_back(TilePart{full_, TileExtents(full_.size())});
      uint64_t rest = i;
      for (size_t position = order.size(); position-- > 0;) {
        const size_t d = order[position];
        CutRegion(d, rest % cut.vecTileNum[d], region);
        rest /= cut.vecTileNum[d];
      }
    }
  }

  ATTensorCfg cut;
  uint32_t cutDims = 0;

 private:
  void CutRegion(size_t d, uint32_t index, TilePart& region) const {
    const int32_t full = full_[d], last = cut.vecTileNum[d] - 1;
    const bool isLast = static_cast<int32_t>(index) == last;
    int32_t begin = index * tile_[d], end = isLast ? full : begin + tile_[d];
    if (static_cast<int32_t>(d) == extraDim_ && last > 0) {  // the last tile is a single element
      if (isLast) begin = full - 1;
      if (static_cast<int32_t>(index) + 1 == last) end = full - 1;
    }
    if (static_cast<int32_t>(d) == width_) {
      if (index != 0) begin -= std::min(overlap_.left, begin);
      if (!isLast) end = std::min(end + overlap_.right, full);
    }
    region.offset[d] = begin;
    region.shape[d] = end - begin;
  }

  const OpTilingInfo& op_;
  const Extents full_, tile_;
  int32_t width_ = -1, extraDim_ = -1;
  Overlap overlap_;
};

// Whether a tile has all of those dimensions that an operation doesn't want to be cut.
bool IsCutAsWanted(const TileContext& context, const OpFusionConfig& fusion, const TileJob& job,
                   size_t input, const Shape& full) {
  const TensorTile& tile = job.inputs[input];
  if (tile.tileShape == full) return true;
  const Shape& smallest = context.GetBasicTileShape(job.op, input);
  const OpTilingInfo& op = context.operations[job.op].tiling;
  // Columns overlap only where the fusion begins.
  const bool isInnerWindow = op.tileType == kSlidingWindow && !Contains(fusion.inputs, tile.tensor);
  const int32_t width = isInnerWindow ? GetWidthDimIndex(op.layout, full.size()) : -1;
  for (size_t d = 0; d < full.size(); ++d) {
    const bool isWhole = smallest[d] == full[d] || static_cast<int32_t>(d) == width;
    if (isWhole && tile.tileShape[d] != full[d]) return false;
  }
  return true;
}

// Whether the tile has all that its border repeats, as the whole tensor would.
bool HasBorderSources(Extents full, const TensorTile& tile) {
  if (!tile.padEnable || tile.padMode < 2) return true;
  for (size_t d = 0; d < full.size(); ++d) {
    const int32_t extent = tile.tileShape[d] + tile.loadData[d];
    const auto [before, after] = tile.padding[d];
    if (extent != full[d] && extent <= std::max(before, after)) return false;
  }
  return true;
}

// Answers kUnfit for a tensor whose tiles don't match those of another one.
CutResult CutTensor(const TileContext& context, uint32_t op, Id tensor, OpFusionConfig& fusion) {
  auto& result = fusion.atResult;
  const Shape &full = context.network.GetFullShape(tensor), &tile = fusion.atTileShapes.at(tensor);
  TensorCutter cutter(context, context.operations[op].tiling, full, tile);
  const std::vector<uint32_t>& counts = cutter.cut.vecTileNum;
  const uint64_t count = Multiply(counts);
  if (cutter.cutDims >= 4 || count > kMaxTiles) {
    LogWarning("[Auto Tiling] cut ={} , TensorID = {} , originalShape = {} , finalTileShape = {}",
               cutter.cutDims, tensor, Bracket(full), Bracket(tile));
    return CutResult::kUnfit;
  }
  if (result.tileNum == 0) {
    LogInfo("[Auto Tiling] VecTileNum = {}, tile num = {}", Bracket(counts), count);
  } else if (count != result.tileNum) {
    LogWarning("[Auto Tiling][Fail] tileNum ({}) != fusionCfg.atResult.tileNum({})", count,
               result.tileNum);
    return CutResult::kUnfit;
  } else if (counts != result.vecTileNum) {
    LogWarning("[Auto Tiling][Fail] vecTileNum{} != fusionCfg.atResult.vecTileNum{}",
               Bracket(counts), Bracket(result.vecTileNum));
    return CutResult::kUnfit;
  }
  cutter.AdjustWidth();
  cutter.CutRegions();
  result.vecTileNum = counts;
  result.tileNum = cutter.cut.tileCfgs.size();
  result.atTensorCfgs.emplace(tensor, std::move(cutter.cut));
  return CutResult::kDone;
}

void LogResult(const OpFusionConfig& fusion) {
  std::string text =
      fmt::format("\n[Auto Tiling Result]\n    .tileNum = {}\n", fusion.atResult.tileNum);
  for (const auto& [tensor, cut] : fusion.atResult.atTensorCfgs) {
    text += fmt::format(
        "    .atTensorCfgs[{}] = \n        .vecTileNum = {}\n        .tileDirection = {}\n", tensor,
        Bracket(cut.vecTileNum), cut.tileDirection);
    for (size_t i = 0; i < cut.tileCfgs.size(); ++i) {
      text += fmt::format("        .tileCfgs[{}] = Shape = {}, Offset = {}\n", i,
                          Bracket(cut.tileCfgs[i].shape), Bracket(cut.tileCfgs[i].offset));
    }
  }
  LogInfo("{}", text);
}

}  // namespace

std::vector<uint32_t> ComputeVecTileNum(Extents fullShape, Extents tileShape) {
  std::vector<uint32_t> counts;
  for (size_t d = 0; d < fullShape.size(); ++d) {
    counts.push_back((uint32_t(fullShape[d]) + tileShape[d] - 1) / tileShape[d]);
  }
  return counts;
}

CutResult BuildFusionConfig(const TileContext& context, OpFusionConfig& fusion) {
  for (const Id tensor : fusion.atResult.tileInputs) {
    LogInfo("[Auto Tiling] tileShape[{}] = {}", tensor, Bracket(fusion.atTileShapes.at(tensor)));
  }
  for (const uint32_t op : fusion.inputOps) {
    for (const Id tensor : context.network.GetLayerInputs(op)) {
      if (!Contains(fusion.atResult.tileInputs, tensor)) continue;
      if (fusion.atResult.atTensorCfgs.count(tensor) != 0) {
        LogWarning("[Auto Tiling] Two OPs share the same input tensor.");
        continue;
      }
      const CutResult result = CutTensor(context, op, tensor, fusion);
      if (result != CutResult::kDone) return result;
    }
  }
  if (context.keys.dumpsDebugInfo) LogResult(fusion);
  if (!PropagateTiles(context, fusion)) return CutResult::kBroken;
  if (!FitsReaders(context, fusion)) return CutResult::kUnfit;
  CollectFusionBuffers(context, fusion);
  return CutResult::kDone;
}

bool FitsReaders(const TileContext& context, const OpFusionConfig& fusion) {
  std::map<Id, std::pair<size_t, const TensorTile*>> latest;
  for (size_t t = 0; t < fusion.tileJobs.size(); ++t) {
    for (const TileJob& job : fusion.tileJobs[t]) {
      for (size_t i = 0; i < job.inputs.size(); ++i) {
        const TensorTile& tile = job.inputs[i];
        const Shape& full = context.network.GetFullShape(tile.tensor);
        if (!IsCutAsWanted(context, fusion, job, i, full)) return false;
        if (!HasBorderSources(full, tile) && HasResults(job)) return false;
        const auto [found, isNew] = latest.try_emplace(tile.tensor, t, &tile);
        const auto [lastTile, last] = std::exchange(found->second, {t, &tile});
        const bool isShared = lastTile == t || tile.tileShape == full;
        if (isNew || !isShared) continue;
        if (last->tileShape != tile.tileShape || last->tileOffset != tile.tileOffset ||
            last->pitch != tile.pitch || GetTilePlace(*last) != GetTilePlace(tile)) {
          return false;
        }
      }
    }
  }
  return true;
}

}  // namespace quiren::kipu
