#include "proprietary/backends/kipu/tiles/TileCutting.h"

#include "common/Log.h"
#include "proprietary/backends/kipu/tiles/BufferNeeds.h"
#include "proprietary/backends/kipu/tiles/TilePropagation.h"

namespace quiren::kipu {
namespace {

constexpr uint64_t kMaxTiles = 65536;

// Returns the product of all counts, or the largest uint64_t if the product is even larger.
uint64_t Multiply(const std::vector<uint32_t>& counts) {
  uint64_t product = 1;
  for (const uint32_t count : counts) {
    if (__builtin_mul_overflow(product, count, &product)) return ~uint64_t{0};
  }
  return product;
}

// How many columns of its neighbours are added to a tile on each side. A sliding window needs them
// to compute the columns at the tile's sides.
struct Overlap {
  int32_t left = 0, right = 0;
};

// Cuts one tensor into tiles. The result also depends on the first operation that reads the tensor.
// If this is a sliding window, the tiles are processed from top to bottom, because a tile can keep
// its last rows for the tile below. Tiles that lie side by side can have columns in common.
class TensorCutter {
 public:
  // Counts the tiles in each dimension.
  TensorCutter(const TileContext& context, const OpTilingInfo& op, Extents fullShape,
               Extents tileShape)
      : op_(op), fullShape_(fullShape), tileShape_(tileShape) {
    cut_.vecTileNum = ComputeVecTileNum(fullShape, tileShape);
    for (size_t d = 0; d < fullShape.size(); ++d) {
      if (cut_.vecTileNum[d] < 2) continue;
      ++cutDimCount_;
      cut_.tileDirection = d;
      // With the setting `addsExtraTile`, one dimension gets an extra tile for its last element.
      // For example, 10 rows in tiles of 4 are cut into 4, 4, 1 and 1 rows, not into 4, 4 and 2.
      const int64_t lastExtent = fullShape[d] - int64_t{tileShape[d]} * (cut_.vecTileNum[d] - 1);
      if (context.keys.addsExtraTile && lastExtent >= 2) extraDim_ = d;
    }
    if (extraDim_ >= 0) ++cut_.vecTileNum[extraDim_];
    if (op.tileType != kSlidingWindow) return;

    // The tiles of a sliding window are processed from top to bottom. If the width is cut, the
    // columns of neighbouring tiles overlap.
    const int32_t heightDim = GetHeightDimIndex(op.layout, fullShape.size());
    if (heightDim >= 0) cut_.tileDirection = heightDim;
    widthDim_ = GetWidthDimIndex(op.layout, fullShape.size());
    if (widthDim_ <= 0 || cut_.vecTileNum[widthDim_] < 2) return;
    const auto kernel = static_cast<int32_t>(std::max(op.kernelW, 1u));
    overlap_.left = (kernel - 1) / 2;
    overlap_.right = kernel - 1 - overlap_.left;
  }

  // Returns how many tiles cover the tensor in each dimension.
  const std::vector<uint32_t>& GetTileCounts() const { return cut_.vecTileNum; }
  uint32_t GetCutDimCount() const { return cutDimCount_; }

  // Returns the tiles, without needless ones at the right edge. So there can be fewer tiles than
  // GetTileCounts() returned before this call. Must only be called once.
  ATTensorCfg Cut() {
    DropNeedlessTiles();
    ListTiles();
    return std::move(cut_);
  }

 private:
  // Removes the rightmost tiles if the overlap of their left neighbour covers them, or if they are
  // narrower than a window.
  void DropNeedlessTiles() {
    if (overlap_.right == 0) return;
    uint32_t& count = cut_.vecTileNum[widthDim_];
    const int64_t fullWidth = fullShape_[widthDim_], tileWidth = tileShape_[widthDim_],
                  oldCount = count;

    // Each tile also includes `overlap_.right` columns of its right neighbour. So the last tile is
    // needless if it only has such columns. For example, if the overlap is 1, two tiles of 4
    // columns are enough for 9 columns. This rule only applies if `needed`, the number of tiles
    // that remain, is less than `tileWidth`.
    const int64_t needed =
        std::max<int64_t>((fullWidth - overlap_.right + tileWidth - 1) / tileWidth, 1);
    if (needed < tileWidth) {
      count = needed;
      LogInfo(
          "[Auto Tiling] Reduce w-dim tile number from {} to {}, New VecTileNum = {}, tile num = "
          "{}",
          oldCount, count, Bracket(cut_.vecTileNum), Multiply(cut_.vecTileNum));
      return;
    }

    // Otherwise, remove the last tile if it is narrower than a window. Its width includes the
    // overlap and the border.
    const int64_t covered = (oldCount - 1) * tileWidth;
    if (covered <= overlap_.left) return;
    int64_t lastWidth = fullWidth - covered + overlap_.left;
    if (static_cast<size_t>(widthDim_) < op_.pads.size()) lastWidth += op_.pads[widthDim_].second;
    if (lastWidth >= op_.kernelW) return;
    --count;
    LogInfo(
        "[Auto Tiling] Skip w-dim last tile because last tile shape({}) is smaller than filter "
        "size({}). New VecTileNum = {}, tile num = {}",
        lastWidth, op_.kernelW, Bracket(cut_.vecTileNum), Multiply(cut_.vecTileNum));
  }

  // Lists the tiles in the order in which they are processed, each with its part of the tensor.
  void ListTiles() {
    // Count through the tiles like through the digits of a number. The dimension `tileDirection` is
    // the last digit, so that tiles follow each other in this direction.
    std::vector<size_t> order;
    for (size_t d = 0; d < fullShape_.size(); ++d) {
      if (static_cast<int32_t>(d) != cut_.tileDirection) order.push_back(d);
    }
    if (cut_.tileDirection >= 0) order.push_back(cut_.tileDirection);

    const uint64_t count = Multiply(cut_.vecTileNum);
    cut_.tileCfgs.reserve(count);
    for (uint64_t i = 0; i < count; ++i) {
      TilePart& region =
          cut_.tileCfgs.emplace_back(TilePart{fullShape_, TileExtents(fullShape_.size())});
      uint64_t rest = i;
      for (size_t position = order.size(); position-- > 0;) {
        const size_t d = order[position];
        CutRegion(d, rest % cut_.vecTileNum[d], region);
        rest /= cut_.vecTileNum[d];
      }
    }
  }

  // Sets where a tile begins and how large it is in dimension `d`. `index` counts the tiles in this
  // dimension.
  void CutRegion(size_t d, uint32_t index, TilePart& region) const {
    const int32_t fullExtent = fullShape_[d], lastIndex = cut_.vecTileNum[d] - 1;
    const bool isLast = static_cast<int32_t>(index) == lastIndex;
    int32_t begin = index * tileShape_[d], end = isLast ? fullExtent : begin + tileShape_[d];
    // A setting can ask for an extra tile at the end of dimension `extraDim_`, with the extent 1.
    // For example, 10 rows in tiles of 4 are cut into 4, 4, 1 and 1 rows.
    if (static_cast<int32_t>(d) == extraDim_ && lastIndex > 0) {
      if (isLast) begin = fullExtent - 1;
      if (static_cast<int32_t>(index) + 1 == lastIndex) end = fullExtent - 1;
    }
    // For a sliding window, columns of neighbouring tiles overlap.
    if (static_cast<int32_t>(d) == widthDim_) {
      if (index != 0) begin -= std::min(overlap_.left, begin);
      if (!isLast) end = std::min(end + overlap_.right, fullExtent);
    }
    region.offset[d] = begin;
    region.shape[d] = end - begin;
  }

  ATTensorCfg cut_;
  uint32_t cutDimCount_ = 0;  // how many dimensions are cut
  const OpTilingInfo& op_;
  const Extents fullShape_, tileShape_;
  int32_t widthDim_ = -1;  // the dimension of a sliding window's columns, or -1 if there is none
  int32_t extraDim_ = -1;  // the dimension whose last element is a tile of its own, or -1
  Overlap overlap_;
};

// Returns whether the operation of `job` can work with the tiles of its input number `input`. A
// fusion is a group of operations that run together, tile by tile.
bool IsCutAsWanted(const TileContext& context, const OpFusionConfig& fusion, const TileJob& job,
                   size_t input, const Shape& fullShape) {
  const TensorTile& tile = job.inputs[input];
  if (tile.tileShape == fullShape) return true;  // not cut

  const OpTilingInfo& op = context.operations[job.op].tiling;
  const Shape& smallestTile = context.GetBasicTileShape(job.op, input);
  const int32_t widthDim = GetWidthDimIndex(op.layout, fullShape.size());  // -1 if there is none
  for (size_t d = 0; d < fullShape.size(); ++d) {
    if (tile.tileShape[d] == fullShape[d]) continue;  // not cut in this dimension

    // Dimension `d` must not be cut if even the smallest tile that the operation accepts has the
    // tensor's full extent.
    if (smallestTile[d] == fullShape[d]) return false;

    // A sliding window also reads columns to the left and right of its tile. Tiles of a fusion's
    // inputs can include these columns. Tiles that another operation of the fusion computes can't
    // include them, so the width of such a tensor must not be cut.
    const bool isWidth = static_cast<int32_t>(d) == widthDim;
    const bool isWindow = op.tileType == kSlidingWindow;
    if (isWindow && isWidth && !Contains(fusion.inputs, tile.tensor)) return false;
  }
  return true;
}

// Returns whether the tile has enough rows to fill its border. In some modes, the border is filled
// with copies of the rows next to it. If the tile is only a part of the tensor, it must then have
// more rows than the border.
bool HasBorderSources(Extents fullShape, const TensorTile& tile) {
  const bool repeatsRows = tile.padMode >= kPadWithEdge;
  if (!tile.padEnable || !repeatsRows) return true;
  for (size_t d = 0; d < fullShape.size(); ++d) {
    const int32_t extent = tile.tileShape[d] + tile.loadData[d];
    const auto [before, after] = tile.padding[d];
    if (extent != fullShape[d] && extent <= std::max(before, after)) return false;
  }
  return true;
}

// Returns whether the operation of `job` can work with the tiles of all its inputs.
bool CanReadInputs(const TileContext& context, const OpFusionConfig& fusion, const TileJob& job) {
  const bool needsBorder = HasResults(job);  // not if the operation computes nothing in this tile
  for (size_t input = 0; input < job.inputs.size(); ++input) {
    const TensorTile& tile = job.inputs[input];
    const Shape& fullShape = context.network.GetFullShape(tile.tensor);
    if (!IsCutAsWanted(context, fusion, job, input, fullShape)) return false;
    if (needsBorder && !HasBorderSources(fullShape, tile)) return false;
  }
  return true;
}

// Returns whether two operations can read their tiles `a` and `b` of a tensor from one buffer. Both
// tiles must be the same part of the tensor, and lie at the same position in the buffer. Both
// operations must also expect the same extents of the buffer.
bool IsSamePlace(const TensorTile& a, const TensorTile& b) {
  return a.tileShape == b.tileShape && a.tileOffset == b.tileOffset && a.pitch == b.pitch &&
         GetTileOffsetInBuffer(a) == GetTileOffsetInBuffer(b);
}

// An input that an operation reads while its fusion processes tile number `tileIndex`.
struct InputRead {
  size_t tileIndex = 0;
  const TensorTile* input = nullptr;
};

// Returns whether two operations, which read the same tensor, can share the data in its buffer.
// Those in the same tile of the fusion can, and so can those that read the whole tensor.
bool UseSameBuffer(const TileContext& context, const InputRead& earlier, const InputRead& later) {
  if (earlier.tileIndex == later.tileIndex) return true;
  return later.input->tileShape == context.network.GetFullShape(later.input->tensor);
}

// Returns whether the operations of a fusion can share buffers. If several operations read a tensor
// from the same buffer, they must all expect the same part of the tensor, at the same position in
// the buffer. A fusion is a group of operations that run together, tile by tile.
bool AgreeOnSharedBuffers(const TileContext& context, const OpFusionConfig& fusion) {
  // Compare each read of a tensor with the one before it. If these two always agree, all reads do.
  std::map<Id, InputRead> previousReads;  // the latest one of each tensor
  for (size_t tileIndex = 0; tileIndex < fusion.tileJobs.size(); ++tileIndex) {
    for (const TileJob& job : fusion.tileJobs[tileIndex]) {
      for (const TensorTile& input : job.inputs) {
        const InputRead read = {tileIndex, &input};
        const InputRead* previous = FindValue(previousReads, input.tensor);
        const bool sharesBuffer = previous && UseSameBuffer(context, *previous, read);
        if (sharesBuffer && !IsSamePlace(*previous->input, input)) return false;
        previousReads[input.tensor] = read;
      }
    }
  }
  return true;
}

// Returns whether an input of a fusion has as many tiles in each dimension as the inputs that were
// cut before it. That is necessary because tiles with the same index belong together. `counts` has
// the numbers of this input, and `total` is their product. Logs the reason if it returns false.
bool MatchesEarlierInputs(const OpFusionConfig& fusion, const std::vector<uint32_t>& counts,
                          uint64_t total) {
  const auto& earlier = fusion.atResult;
  if (total != earlier.tileNum) {
    LogWarning("[Auto Tiling][Fail] tileNum ({}) != fusionCfg.atResult.tileNum({})", total,
               earlier.tileNum);
    return false;
  }
  if (counts != earlier.vecTileNum) {
    LogWarning("[Auto Tiling][Fail] vecTileNum{} != fusionCfg.atResult.vecTileNum{}",
               Bracket(counts), Bracket(earlier.vecTileNum));
    return false;
  }
  return true;
}

// Cuts an input of a fusion, a group of operations that run together, into tiles. `op` is the first
// operation that reads the input. Returns kUnfit if there would be too many tiles, if too many
// dimensions are cut, or if the tiles don't match those of another input.
CutResult CutTensor(const TileContext& context, uint32_t op, Id tensor, OpFusionConfig& fusion) {
  constexpr uint32_t kMaxCutDims = 3;
  const Shape& fullShape = context.network.GetFullShape(tensor);
  const Shape& tileShape = fusion.atTileShapes.at(tensor);
  TensorCutter cutter(context, context.operations[op].tiling, fullShape, tileShape);
  const uint64_t tileCount = Multiply(cutter.GetTileCounts());
  if (cutter.GetCutDimCount() > kMaxCutDims || tileCount > kMaxTiles) {
    LogWarning("[Auto Tiling] cut ={} , TensorID = {} , originalShape = {} , finalTileShape = {}",
               cutter.GetCutDimCount(), tensor, Bracket(fullShape), Bracket(tileShape));
    return CutResult::kUnfit;
  }

  // All inputs that are cut must have the same number of tiles. `atResult.tileNum` is the number of
  // tiles of the inputs that were cut before, or 0 if this is the first one.
  const bool isFirstInput = fusion.atResult.tileNum == 0;
  if (isFirstInput) {
    LogInfo("[Auto Tiling] VecTileNum = {}, tile num = {}", Bracket(cutter.GetTileCounts()),
            tileCount);
  } else if (!MatchesEarlierInputs(fusion, cutter.GetTileCounts(), tileCount)) {
    return CutResult::kUnfit;
  }

  // Cut the tensor, and add its tiles to the result.
  ATTensorCfg tiles = cutter.Cut();
  fusion.atResult.vecTileNum = tiles.vecTileNum;
  fusion.atResult.tileNum = tiles.tileCfgs.size();
  fusion.atResult.atTensorCfgs.emplace(tensor, std::move(tiles));
  return CutResult::kDone;
}

// Cuts the inputs of a fusion, a group of operations that run together, into tiles. The inputs that
// `tileInputs` doesn't list stay whole. Returns kUnfit if an input can't be cut as wanted.
CutResult CutInputs(const TileContext& context, OpFusionConfig& fusion) {
  // In `atResult` and `atTileShapes`, "at" stands for automatic tiling, which has chosen the size
  // of the tiles.
  const std::vector<Id>& inputsToCut = fusion.atResult.tileInputs;
  const std::map<Id, Shape>& tileShapes = fusion.atTileShapes;
  const auto& cutInputs = fusion.atResult.atTensorCfgs;  // CutTensor adds to it
  for (const Id tensor : inputsToCut) {
    LogInfo("[Auto Tiling] tileShape[{}] = {}", tensor, Bracket(tileShapes.at(tensor)));
  }

  // Cut each input by the rules of the first operation that reads it.
  for (const uint32_t op : fusion.inputOps) {
    for (const Id tensor : context.network.GetLayerInputs(op)) {
      if (!Contains(inputsToCut, tensor)) continue;
      if (cutInputs.count(tensor) != 0) {
        LogWarning("[Auto Tiling] Two OPs share the same input tensor.");
        continue;
      }
      const CutResult result = CutTensor(context, op, tensor, fusion);
      if (result != CutResult::kDone) return result;
    }
  }
  return CutResult::kDone;
}

// Logs for developers into which tiles the inputs of a fusion, a group of operations that run
// together, are cut.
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

// Cuts a fusion, a group of operations that run together, into tiles. `fusion` already says how
// large the tiles of its inputs should be. Finds out what each operation reads and writes in each
// tile, and which buffers that takes.
CutResult BuildFusionConfig(const TileContext& context, OpFusionConfig& fusion) {
  // Cut the inputs of the fusion.
  const CutResult result = CutInputs(context, fusion);
  if (result != CutResult::kDone) return result;
  if (context.keys.dumpsDebugInfo) LogResult(fusion);

  // Follow the tiles of these inputs through all operations, which fills `fusion.tileJobs`. Then
  // check that the operations can work with these tiles.
  if (!PropagateTiles(context, fusion)) return CutResult::kBroken;
  if (!FitsReaders(context, fusion)) return CutResult::kUnfit;
  CollectFusionBuffers(context, fusion);
  return CutResult::kDone;
}

// Returns whether all operations of a fusion, which run together tile by tile, can work with the
// tiles of their inputs.
bool FitsReaders(const TileContext& context, const OpFusionConfig& fusion) {
  for (const std::vector<TileJob>& jobsOfTile : fusion.tileJobs) {
    for (const TileJob& job : jobsOfTile) {
      if (!CanReadInputs(context, fusion, job)) return false;
    }
  }
  return AgreeOnSharedBuffers(context, fusion);
}

}  // namespace quiren::kipu
