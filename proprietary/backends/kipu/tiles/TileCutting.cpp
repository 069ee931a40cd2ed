#include "proprietary/backends/kipu/tiles/TileCutting.h"

#include "common/Log.h"
#include "proprietary/backends/kipu/tiles/BufferNeeds.h"
#include "proprietary/backends/kipu/tiles/TilePropagation.h"

namespace quiren::kipu {
namespace {

constexpr uint64_t kMaxTiles = 65536;

// Returns the largest uint64_t if the product is even larger.
uint64_t Multiply(const std::vector<uint32_t>& counts) {
  uint64_t product = 1;
  for (const uint32_t count : counts) {
    if (__builtin_mul_overflow(product, count, &product)) return ~uint64_t{0};
  }
  return product;
}

// How many columns a tile shares with its neighbours. A sliding window needs them to compute the
// columns at the tile's sides.
struct Overlap {
  int32_t left = 0, right = 0;
};

// Cuts one tensor into tiles. `op` is the first operation that reads it: a sliding window needs
// tiles whose columns overlap, and that follow each other from top to bottom.
class TensorCutter {
 public:
  TensorCutter(const TileContext& context, const OpTilingInfo& op, Extents fullShape,
               Extents tileShape)
      : op_(op), fullShape_(fullShape), tileShape_(tileShape) {
    cut.vecTileNum = ComputeVecTileNum(fullShape, tileShape);
    for (size_t d = 0; d < fullShape.size(); ++d) {
      if (cut.vecTileNum[d] < 2) continue;
      ++cutDims;
      cut.tileDirection = d;
      const int64_t lastExtent = fullShape[d] - int64_t{tileShape[d]} * (cut.vecTileNum[d] - 1);
      if (context.keys.addsExtraTile && lastExtent >= 2) extraDim_ = d;
    }
    if (extraDim_ >= 0) ++cut.vecTileNum[extraDim_];
    if (op.tileType != kSlidingWindow) return;

    const int32_t heightDim = GetHeightDimIndex(op.layout, fullShape.size());
    if (heightDim >= 0) cut.tileDirection = heightDim;
    widthDim_ = GetWidthDimIndex(op.layout, fullShape.size());
    if (widthDim_ <= 0 || cut.vecTileNum[widthDim_] < 2) return;
    const auto kernel = static_cast<int32_t>(std::max(op.kernelW, 1u));
    overlap_.left = (kernel - 1) / 2;
    overlap_.right = kernel - 1 - overlap_.left;
  }

  // Removes the rightmost tiles if the overlap of their left neighbour covers them, or if they are
  // narrower than a window.
  void AdjustWidth() {
    if (overlap_.right == 0) return;
    uint32_t& count = cut.vecTileNum[widthDim_];
    const int64_t fullWidth = fullShape_[widthDim_], tileWidth = tileShape_[widthDim_],
                  oldCount = count;

    // The last tile that is needed reaches the end of the rows with its overlap. The rule only
    // applies if there are fewer such tiles than a tile has columns.
    const int64_t needed =
        std::max<int64_t>((fullWidth - overlap_.right + tileWidth - 1) / tileWidth, 1);
    if (needed < tileWidth) {
      count = needed;
      LogInfo(
          "[Auto Tiling] Reduce w-dim tile number from {} to {}, New VecTileNum = {}, tile num = "
          "{}",
          oldCount, count, Bracket(cut.vecTileNum), Multiply(cut.vecTileNum));
      return;
    }

    // Otherwise only the last tile can go. Its width includes the overlap and the border.
    const int64_t covered = (oldCount - 1) * tileWidth;
    if (covered <= overlap_.left) return;
    int64_t lastWidth = fullWidth - covered + overlap_.left;
    if (static_cast<size_t>(widthDim_) < op_.pads.size()) lastWidth += op_.pads[widthDim_].second;
    if (lastWidth >= op_.kernelW) return;
    --count;
    LogInfo(
        "[Auto Tiling] Skip w-dim last tile because last tile shape({}) is smaller than filter "
        "size({}). New VecTileNum = {}, tile num = {}",
        lastWidth, op_.kernelW, Bracket(cut.vecTileNum), Multiply(cut.vecTileNum));
  }

  // Sets the part of the tensor that each tile has.
  void CutRegions() {
    // Count through the tiles like through the digits of a number. The dimension `tileDirection` is
    // the last digit, so that tiles follow each other in this direction.
    std::vector<size_t> order;
    for (size_t d = 0; d < fullShape_.size(); ++d) {
      if (static_cast<int32_t>(d) != cut.tileDirection) order.push_back(d);
    }
    if (cut.tileDirection >= 0) order.push_back(cut.tileDirection);

    const uint64_t count = Multiply(cut.vecTileNum);
    cut.tileCfgs.reserve(count);
    for (uint64_t i = 0; i < count; ++i) {
      TilePart& region =
          cut.tileCfgs.emplace_back(TilePart{fullShape_, TileExtents(fullShape_.size())});
      uint64_t rest = i;
      for (size_t position = order.size(); position-- > 0;) {
        const size_t d = order[position];
        CutRegion(d, rest % cut.vecTileNum[d], region);
        rest /= cut.vecTileNum[d];
      }
    }
  }

  ATTensorCfg cut;
  uint32_t cutDims = 0;  // how many dimensions are cut

 private:
  // Sets the extent and the offset of a tile in dimension `d`, where it is number `index`.
  void CutRegion(size_t d, uint32_t index, TilePart& region) const {
    const int32_t fullExtent = fullShape_[d], lastIndex = cut.vecTileNum[d] - 1;
    const bool isLast = static_cast<int32_t>(index) == lastIndex;
    int32_t begin = index * tileShape_[d], end = isLast ? fullExtent : begin + tileShape_[d];
    if (static_cast<int32_t>(d) == extraDim_ && lastIndex > 0) {
      if (isLast) begin = fullExtent - 1;
      if (static_cast<int32_t>(index) + 1 == lastIndex) end = fullExtent - 1;
    }
    if (static_cast<int32_t>(d) == widthDim_) {
      if (index != 0) begin -= std::min(overlap_.left, begin);
      if (!isLast) end = std::min(end + overlap_.right, fullExtent);
    }
    region.offset[d] = begin;
    region.shape[d] = end - begin;
  }

  const OpTilingInfo& op_;
  const Extents fullShape_, tileShape_;
  int32_t widthDim_ = -1;  // the dimension of columns; -1 unless the operation is a sliding window
  int32_t extraDim_ = -1;  // the dimension whose last element is a tile of its own, or -1
  Overlap overlap_;
};

// Whether the tile is whole in each dimension in which the operation can't be cut.
bool IsCutAsWanted(const TileContext& context, const OpFusionConfig& fusion, const TileJob& job,
                   size_t input, const Shape& fullShape) {
  const TensorTile& tile = job.inputs[input];
  if (tile.tileShape == fullShape) return true;
  const Shape& basicShape = context.GetBasicTileShape(job.op, input);
  const OpTilingInfo& op = context.operations[job.op].tiling;

  // Only tiles of the fusion's inputs have overlapping columns. A sliding window that reads another
  // operation's result needs whole rows.
  const bool isInnerWindow = op.tileType == kSlidingWindow && !Contains(fusion.inputs, tile.tensor);
  const int32_t wholeDim = isInnerWindow ? GetWidthDimIndex(op.layout, fullShape.size()) : -1;
  for (size_t d = 0; d < fullShape.size(); ++d) {
    const bool mustBeWhole = basicShape[d] == fullShape[d] || static_cast<int32_t>(d) == wholeDim;
    if (mustBeWhole && tile.tileShape[d] != fullShape[d]) return false;
  }
  return true;
}

// Whether the tile contains all rows that its border repeats (see PadMode).
bool HasBorderSources(Extents fullShape, const TensorTile& tile) {
  if (!tile.padEnable || tile.padMode < kPadWithEdge) return true;
  for (size_t d = 0; d < fullShape.size(); ++d) {
    const int32_t extent = tile.tileShape[d] + tile.loadData[d];
    const auto [before, after] = tile.padding[d];
    if (extent != fullShape[d] && extent <= std::max(before, after)) return false;
  }
  return true;
}

// Cuts one of the fusion's inputs. Returns kUnfit if there would be too many tiles, or others than
// those of an input that was cut before: tiles with the same number belong together.
CutResult CutTensor(const TileContext& context, uint32_t op, Id tensor, OpFusionConfig& fusion) {
  constexpr uint32_t kMaxCutDims = 3;
  auto& result = fusion.atResult;
  const Shape &fullShape = context.network.GetFullShape(tensor),
              &tileShape = fusion.atTileShapes.at(tensor);
  TensorCutter cutter(context, context.operations[op].tiling, fullShape, tileShape);
  const std::vector<uint32_t>& counts = cutter.cut.vecTileNum;
  const uint64_t count = Multiply(counts);
  if (cutter.cutDims > kMaxCutDims || count > kMaxTiles) {
    LogWarning("[Auto Tiling] cut ={} , TensorID = {} , originalShape = {} , finalTileShape = {}",
               cutter.cutDims, tensor, Bracket(fullShape), Bracket(tileShape));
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
  // The latest tile of each tensor that an operation reads, and the number of that tile.
  std::map<Id, std::pair<size_t, const TensorTile*>> latest;
  for (size_t tileIndex = 0; tileIndex < fusion.tileJobs.size(); ++tileIndex) {
    for (const TileJob& job : fusion.tileJobs[tileIndex]) {
      for (size_t input = 0; input < job.inputs.size(); ++input) {
        const TensorTile& tile = job.inputs[input];
        const Shape& fullShape = context.network.GetFullShape(tile.tensor);
        if (!IsCutAsWanted(context, fusion, job, input, fullShape)) return false;
        if (!HasBorderSources(fullShape, tile) && HasResults(job)) return false;

        // Compare with the previous reader if both find the data in the same buffer.
        const auto [found, isNew] = latest.try_emplace(tile.tensor, tileIndex, &tile);
        const auto [lastIndex, last] = std::exchange(found->second, {tileIndex, &tile});
        const bool isSameBuffer = lastIndex == tileIndex || tile.tileShape == fullShape;
        if (isNew || !isSameBuffer) continue;
        if (last->tileShape != tile.tileShape || last->tileOffset != tile.tileOffset ||
            last->pitch != tile.pitch ||
            GetTileOffsetInBuffer(*last) != GetTileOffsetInBuffer(tile)) {
          return false;
        }
      }
    }
  }
  return true;
}

}  // namespace quiren::kipu
