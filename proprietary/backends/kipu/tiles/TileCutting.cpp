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

// How many columns a tile shares with its neighbours. A sliding window needs them to compute the
// columns at the tile's sides.
struct Overlap {
  int32_t left = 0, right = 0;
};

// Cuts one tensor into tiles. How it is cut also depends on the first operation that reads it: a
// sliding window needs tiles whose columns overlap, and that follow each other from top to bottom.
class TensorCutter {
 public:
  // Counts the tiles in each dimension. DropNeedlessTiles can still reduce the count, and ListTiles
  // then cuts the tensor.
  TensorCutter(const TileContext& context, const OpTilingInfo& op, Extents fullShape,
               Extents tileShape)
      : op_(op), fullShape_(fullShape), tileShape_(tileShape) {
    cut.vecTileNum = ComputeVecTileNum(fullShape, tileShape);
    for (size_t d = 0; d < fullShape.size(); ++d) {
      if (cut.vecTileNum[d] < 2) continue;
      ++cutDimCount;
      cut.tileDirection = d;
      // A setting makes the last element of a dimension a tile of its own.
      const int64_t lastExtent = fullShape[d] - int64_t{tileShape[d]} * (cut.vecTileNum[d] - 1);
      if (context.keys.addsExtraTile && lastExtent >= 2) extraDim_ = d;
    }
    if (extraDim_ >= 0) ++cut.vecTileNum[extraDim_];
    if (op.tileType != kSlidingWindow) return;

    // A sliding window needs tiles that follow each other from top to bottom. If the width is cut,
    // too, the columns of neighbouring tiles overlap.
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
  void DropNeedlessTiles() {
    if (overlap_.right == 0) return;
    uint32_t& count = cut.vecTileNum[widthDim_];
    const int64_t fullWidth = fullShape_[widthDim_], tileWidth = tileShape_[widthDim_],
                  oldCount = count;

    // Count the tiles that are needed until one reaches the right edge with its overlap. This rule
    // only applies if the count is smaller than the number of columns in a tile.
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

    // Otherwise, removes the last tile if it is narrower than a window. Its width includes the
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
        lastWidth, op_.kernelW, Bracket(cut.vecTileNum), Multiply(cut.vecTileNum));
  }

  // Lists the tiles in the order in which they are processed, each with its part of the tensor.
  void ListTiles() {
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
  uint32_t cutDimCount = 0;  // how many dimensions are cut

 private:
  // Sets where a tile begins and how large it is in dimension `d`. `index` counts the tiles in this
  // dimension.
  void CutRegion(size_t d, uint32_t index, TilePart& region) const {
    const int32_t fullExtent = fullShape_[d], lastIndex = cut.vecTileNum[d] - 1;
    const bool isLast = static_cast<int32_t>(index) == lastIndex;
    int32_t begin = index * tileShape_[d], end = isLast ? fullExtent : begin + tileShape_[d];
    // The last tile has a single element if the setting says so.
    if (static_cast<int32_t>(d) == extraDim_ && lastIndex > 0) {
      if (isLast) begin = fullExtent - 1;
      if (static_cast<int32_t>(index) + 1 == lastIndex) end = fullExtent - 1;
    }
    // Columns of neighbouring tiles overlap.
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

// Returns whether the operation of `job` can work with the way in which its input number `input` is
// cut into tiles. A fusion is a group of operations that run together, tile by tile.
bool IsCutAsWanted(const TileContext& context, const OpFusionConfig& fusion, const TileJob& job,
                   size_t input, const Shape& fullShape) {
  const TensorTile& tile = job.inputs[input];
  if (tile.tileShape == fullShape) return true;
  const Shape& smallestTile = context.GetBasicTileShape(job.op, input);
  const OpTilingInfo& op = context.operations[job.op].tiling;

  // A sliding window also needs columns to the left and right of its tile. Only tiles of a fusion's
  // inputs can include them. So if another operation of the fusion computes the tensor, its tiles
  // must be as wide as the whole tensor.
  const bool isFusionInput = Contains(fusion.inputs, tile.tensor);
  const bool needsFullWidth = op.tileType == kSlidingWindow && !isFusionInput;
  const int32_t widthDim = GetWidthDimIndex(op.layout, fullShape.size());
  for (size_t d = 0; d < fullShape.size(); ++d) {
    const bool isCut = tile.tileShape[d] != fullShape[d];
    if (!isCut) continue;
    // The operation can't be cut in a dimension where its smallest tile is as large as the tensor.
    const bool acceptsOnlyWhole = smallestTile[d] == fullShape[d];
    if (acceptsOnlyWhole) return false;
    if (needsFullWidth && static_cast<int32_t>(d) == widthDim) return false;
  }
  return true;
}

// Returns false if the tile is only a part of the tensor and may lack rows that its border repeats.
// In some modes, the border around a tensor isn't filled with a constant, but with copies of the
// rows next to it.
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

// Returns whether the operation of `job` can read all of its inputs as these are cut into tiles.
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

// Returns whether `a` and `b`, which two operations read, are the same part of a tensor, at the
// same place of a buffer with the same extents.
bool IsSamePlace(const TensorTile& a, const TensorTile& b) {
  return a.tileShape == b.tileShape && a.tileOffset == b.tileOffset && a.pitch == b.pitch &&
         GetTileOffsetInBuffer(a) == GetTileOffsetInBuffer(b);
}

// One read of a tensor: in which tile of the fusion, and which part of the tensor.
struct Read {
  size_t tileIndex = 0;
  const TensorTile* part = nullptr;
};

// Returns whether two operations find the data of a tensor in the same buffer. That is so within
// one tile of the fusion. If they read the whole tensor, the buffer is even the same for all tiles.
bool UseSameBuffer(const TileContext& context, const Read& earlier, const Read& later) {
  if (earlier.tileIndex == later.tileIndex) return true;
  return later.part->tileShape == context.network.GetFullShape(later.part->tensor);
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
  // Count the tiles, and check whether the fusion can work with so many.
  constexpr uint32_t kMaxCutDims = 3;
  const Shape &fullShape = context.network.GetFullShape(tensor),
              &tileShape = fusion.atTileShapes.at(tensor);
  TensorCutter cutter(context, context.operations[op].tiling, fullShape, tileShape);
  // The number of tiles in each dimension. This is a reference, since DropNeedlessTiles changes it.
  const std::vector<uint32_t>& tileCounts = cutter.cut.vecTileNum;
  const uint64_t total = Multiply(tileCounts);
  if (cutter.cutDimCount > kMaxCutDims || total > kMaxTiles) {
    LogWarning("[Auto Tiling] cut ={} , TensorID = {} , originalShape = {} , finalTileShape = {}",
               cutter.cutDimCount, tensor, Bracket(fullShape), Bracket(tileShape));
    return CutResult::kUnfit;
  }

  // `allInputs` tells how all inputs of the fusion are cut, and `cutter.cut` how this one is.
  auto& allInputs = fusion.atResult;
  const bool isFirstInput = allInputs.tileNum == 0;
  if (isFirstInput) {
    LogInfo("[Auto Tiling] VecTileNum = {}, tile num = {}", Bracket(tileCounts), total);
  } else if (!MatchesEarlierInputs(fusion, tileCounts, total)) {
    return CutResult::kUnfit;
  }

  // Leave out tiles at the right edge that aren't needed or are too narrow, which can reduce
  // `tileCounts`. Then cut the tensor into the others.
  cutter.DropNeedlessTiles();
  cutter.ListTiles();
  allInputs.vecTileNum = tileCounts;
  allInputs.tileNum = cutter.cut.tileCfgs.size();
  allInputs.atTensorCfgs.emplace(tensor, std::move(cutter.cut));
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

// Cuts a fusion, a group of operations that run together, into tiles of the sizes in
// `fusion.atTileShapes`. Finds out what each operation reads and writes in each tile, and which
// buffers that takes.
CutResult BuildFusionConfig(const TileContext& context, OpFusionConfig& fusion) {
  // "at" stands for automatic tiling: `atTileShapes` has the size of the tiles, and `atResult` gets
  // the tiles. So far, `atResult` only lists the inputs to cut. The others are whole in each tile.
  const std::vector<Id>& inputsToCut = fusion.atResult.tileInputs;
  for (const Id tensor : inputsToCut) {
    LogInfo("[Auto Tiling] tileShape[{}] = {}", tensor, Bracket(fusion.atTileShapes.at(tensor)));
  }

  // Cut each input, by the rules of the first operation that reads it. CutTensor adds the tiles to
  // `fusion.atResult`.
  for (const uint32_t op : fusion.inputOps) {
    for (const Id tensor : context.network.GetLayerInputs(op)) {
      if (!Contains(inputsToCut, tensor)) continue;
      const bool isAlreadyCut = fusion.atResult.atTensorCfgs.count(tensor) != 0;
      if (isAlreadyCut) {
        LogWarning("[Auto Tiling] Two OPs share the same input tensor.");
        continue;
      }
      const CutResult result = CutTensor(context, op, tensor, fusion);
      if (result != CutResult::kDone) return result;
    }
  }
  if (context.keys.dumpsDebugInfo) LogResult(fusion);

  // Follow the tiles through all operations, which fills `fusion.tileJobs`. Then check that the
  // operations can work with these tiles.
  if (!PropagateTiles(context, fusion)) return CutResult::kBroken;
  if (!FitsReaders(context, fusion)) return CutResult::kUnfit;
  CollectFusionBuffers(context, fusion);
  return CutResult::kDone;
}

// Returns whether all operations of a fusion, which run together tile by tile, can read their
// inputs as these are cut into tiles. If two of them read a tensor from the same buffer, they must
// also expect its data at the same place there.
bool FitsReaders(const TileContext& context, const OpFusionConfig& fusion) {
  std::map<Id, Read> lastReads;  // the latest read of each tensor
  for (size_t tileIndex = 0; tileIndex < fusion.tileJobs.size(); ++tileIndex) {
    for (const TileJob& job : fusion.tileJobs[tileIndex]) {
      if (!CanReadInputs(context, fusion, job)) return false;
      for (const TensorTile& tile : job.inputs) {
        const Read read = {tileIndex, &tile};
        const Read* last = FindValue(lastReads, tile.tensor);
        const bool sharesBuffer = last && UseSameBuffer(context, *last, read);
        // Comparing with the latest read is enough: if earlier ones share the buffer, too, they
        // were already found to be at the same place as the latest.
        if (sharesBuffer && !IsSamePlace(*last->part, tile)) return false;
        lastReads[tile.tensor] = read;
      }
    }
  }
  return true;
}

}  // namespace quiren::kipu
