#include "proprietary/backends/kipu/tiles/TileSearch.h"

#include <set>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/kipu/MemoryPlan.h"
#include "proprietary/backends/kipu/tiles/BufferPlanner.h"
#include "proprietary/backends/kipu/tiles/TileCutting.h"
#include "proprietary/backends/kipu/tiles/TilePropagation.h"

namespace quiren::kipu {
namespace {

using Group = std::vector<uint32_t>;

// Returns how many layers of the whole network read the tensor. OutputLayers don't count.
size_t CountReaders(const NetworkInfo& network, Id tensor) {
  std::set<int32_t> readers;
  for (const qir::InputLink& use : network.GetTensor(tensor)->uses) {
    const int32_t reader = network.GetLayerIndex(use.user);
    if (reader >= 0) readers.insert(reader);
  }
  return readers.size();
}

// Returns the last dimension that has more than one tile, or -1 if there is none.
int32_t FindLastCutDimension(const std::vector<uint32_t>& counts) {
  int32_t d = counts.size();
  while (--d >= 0 && counts[d] < 2) {
  }
  return d;
}

// Searches for the best tiles of one group of layers that run together. Tries up to `maxSearches`
// sizes: starts with small tiles, and enlarges them until their buffers fill L1.
class TileSearch {
 public:
  TileSearch(const TileContext& context, const MemCtrl& memory, const Group& group)
      : context_(context), keys_(context.keys), memory_(memory) {
    base_.ops = group;
    ComputeFusionIO(context, base_);
  }

  // Returns kUnfit if the group can't be cut, or if `autoTiling` is off. Its layers then have to
  // run one by one.
  CutResult Run() {
    if (!keys_.autoTiling || !CollectBasicShapes() || !FindTileInputs()) return CutResult::kUnfit;
    InitTileShape();
    Shapes previous;
    for (uint64_t loops = 0;; ++loops) {
      const Verdict verdict = TryShapes();
      switch (verdict) {
        case kBroken:
          return CutResult::kBroken;
        case kPass:
          LogInfo("[Auto Tiling][ATR_PASS] Find best tiling plan!");
          return CutResult::kDone;
        case kUnder:
          LogInfo("[Auto Tiling][ATR_UNDER] loopcnt = {}", loops);
          if (loops + 1 >= keys_.maxSearches) return CutResult::kDone;
          previous = std::exchange(shapes_, std::move(nextShapes_));
          continue;
        case kOver:
        case kFail:
          break;
      }

      // The tiles need more memory than L1 has (kOver), or the group can't be cut into them
      // (kFail). If these are the first tiles that were tried, the search ends here: with kOver,
      // the tiles are used nevertheless, and with kFail, the group isn't cut.
      const char* name = verdict == kOver ? "ATR_OVER" : "ATR_FAIL";
      if (loops == 0) {
        LogInfo("[Auto Tiling][{}]{}", name,
                verdict == kOver ? " Can't find best tiling plan. Force tiling!" : "");
        return verdict == kOver ? CutResult::kDone : CutResult::kUnfit;
      }

      // The latest tiles aren't used. Go back to `previous`, the smaller tiles that were tried
      // before them.
      LogInfo("[Auto Tiling][{}] Fallback to previous tiling plan!", name);
      shapes_ = std::move(previous);
      const CutResult result = Cut();
      if (result == CutResult::kDone) {
        LogInfo("[Auto Tiling][{}] Find best tiling plan!", verdict == kOver ? name : "ATR_PASS");
      } else {
        LogInfo("[Auto Tiling][{}] Abort!", name);
      }
      return result;
    }
  }

  OpFusionConfig fusion;  // the latest way in which the group was cut

 private:
  using Shapes = std::map<Id, Shape>;  // the size of a tile, for each input that is cut
  enum Verdict {
    kBroken,  // an operation returned an impossible result
    kFail,    // the group can't be cut into such tiles
    kUnder,   // larger tiles may fit in L1, too; they are in `nextShapes_`
    kOver,    // the tiles don't fit in L1
    kPass,    // the tiles fill L1, or can't or shouldn't grow
  };

  const OpTilingInfo& GetTiling(uint32_t op) const { return context_.operations[op].tiling; }

  // Finds the smallest tile of each tensor that is large enough for all operations that read it.
  // Returns false if an operation of the group can't be cut.
  bool CollectBasicShapes() {
    for (const uint32_t op : base_.ops) {
      const OpTilingInfo& tiling = GetTiling(op);
      if (tiling.tileType != kElementWise && tiling.tileType != kSlidingWindow) {
        LogWarning("[Auto Tiling] OP({}) is not tileable! Type = {}, layerlist = {}", op,
                   tiling.tileType, JoinInts(base_.ops));
        return false;
      }
      const std::vector<Id>& inputs = context_.network.GetLayerInputs(op);
      for (size_t i = 0; i < inputs.size(); ++i) {
        Widen(base_.basicTileShapes[inputs[i]], context_.GetBasicTileShape(op, i));
      }
    }
    return true;
  }

  // Lists the inputs of the group that can be cut. Returns false if there are none, or if they
  // can't be cut together.
  bool FindTileInputs() {
    std::vector<Id>& inputs = base_.atResult.tileInputs;
    for (const Id tensor : base_.inputs) {
      const Shape &fullShape = context_.network.GetFullShape(tensor),
                  &basicShape = base_.basicTileShapes[tensor];
      const bool fits =
          std::equal(basicShape.begin(), basicShape.end(), fullShape.begin(),
                     [](int32_t part, int32_t all) { return part > 0 && part <= all; });
      if (basicShape == fullShape || !fits) continue;
      LogInfo("[Auto Tiling] Tile shape: [{}]: {} => {}", tensor, Bracket(fullShape),
              Bracket(basicShape));
      inputs.push_back(tensor);
    }
    if (inputs.empty()) {
      LogInfo("[Auto Tiling] tile input == 0");
      return false;
    }
    if (const char* obstacle = FindObstacle(context_, base_.ops, inputs)) {
      LogInfo("[Auto Tiling] {}", obstacle);
      return false;
    }

    // The search for the best tile size mainly considers `firstInput_`, the first input that is
    // cut, and `consumer_`, the first operation that reads this input.
    firstInput_ = inputs[0];
    for (const uint32_t op : base_.ops) {
      if (!Contains(context_.network.GetLayerInputs(op), firstInput_)) continue;
      consumer_ = &GetTiling(op);
      break;
    }
    return inputs.size() == 1 || std::all_of(inputs.begin(), inputs.end(),
                                             [&](Id tensor) { return MatchesFirst(tensor); });
  }

  // Returns whether `tensor` can be cut into tiles together with `firstInput_`. For that, all
  // operations of the group that read `tensor` must be element-wise. Both tensors must also have
  // the same number of tiles, because tiles with the same index belong together.
  bool MatchesFirst(Id tensor) const {
    for (const uint32_t op : base_.ops) {
      if (!Contains(context_.network.GetLayerInputs(op), tensor)) continue;
      if (GetTiling(op).tileType == kElementWise) continue;
      LogWarning(
          "[Auto Tiling] Only support multiple tile tensor when tile type is kElementWise! Tensor "
          "{} tile type is {}",
          tensor, GetTiling(op).tileType);
      return false;
    }

    // Both tensors must be cut into the same number of tiles in each dimension.
    const Shape &fullA = context_.network.GetFullShape(firstInput_),
                &fullB = context_.network.GetFullShape(tensor),
                &basicA = base_.basicTileShapes.at(firstInput_),
                &basicB = base_.basicTileShapes.at(tensor);
    const std::vector<uint32_t> countsA = ComputeVecTileNum(fullA, basicA),
                                countsB = ComputeVecTileNum(fullB, basicB);
    if (countsA != countsB) {
      LogWarning("[Auto Tiling] Tensor 1 tile {} is not equal to tensor 2 tile {}",
                 JoinInts(countsA), JoinInts(countsB));
      return false;
    }
    for (size_t d = 0; d < countsA.size(); ++d) {
      if (countsA[d] == 1) continue;
      // If both tensors have the same extent in this dimension, their tiles must also have the same
      // extent. If the tensors' extents differ, each tensor must be cut into tiles of a single
      // size. For example, 8 rows can be cut into 4 tiles of 2 rows, but not into 3, 3 and 2 rows.
      const bool hasEqualTiles =
          fullA[d] % basicA[d] == 0 && fullB[d] % basicB[d] == 0 && !keys_.addsExtraTile;
      if (fullA[d] == fullB[d] ? basicA[d] == basicB[d] : hasEqualTiles) continue;
      LogWarning("[Auto Tiling] Tensor 1 shape {} is not equal to tensor 2 shape {}",
                 Bracket(fullA), Bracket(fullB));
      return false;
    }
    return true;
  }

  // Returns how many tiles of the size `shapes_` the first input has in each dimension.
  std::vector<uint32_t> CountTiles() const {
    return ComputeVecTileNum(context_.network.GetFullShape(firstInput_), shapes_.at(firstInput_));
  }
  static bool IsCut(uint32_t tileCount) { return tileCount > 1; }

  // Makes all tiles as large as their tensors in dimension `d`.
  void MakeWhole(size_t d) {
    for (auto& [tensor, shape] : shapes_) shape[d] = context_.network.GetFullShape(tensor)[d];
  }

  // Chooses the tiles with which the search begins: the smallest ones that the operations accept,
  // enlarged by a few rules.
  void InitTileShape() {
    const auto logRule = [&](int rule) {
      LogInfo("[Auto Tiling][InitTileShape] Rule {}: new tileShape={}, VecTileNum={}", rule,
              Bracket(shapes_.at(firstInput_)), JoinInts(CountTiles()));
    };
    for (const Id tensor : base_.atResult.tileInputs) {
      shapes_[tensor] = base_.basicTileShapes[tensor];
    }

    // Rule 0: if a group of several operations has a sliding window, all tiles get whole rows. With
    // narrower tiles, a window could need columns from beside its tile. These columns don't exist
    // if another operation of the group computes the window's input tile by tile.
    const Shape& fullShape = context_.network.GetFullShape(firstInput_);
    const auto window = std::find_if(base_.ops.begin(), base_.ops.end(), [&](uint32_t op) {
      return GetTiling(op).tileType == kSlidingWindow;
    });
    const bool isGroup = base_.ops.size() > 1, hasWindow = window != base_.ops.end();
    const OpTilingInfo& tiling = hasWindow ? GetTiling(*window) : *consumer_;
    const int32_t widthDim = GetWidthDimIndex(tiling.layout, fullShape.size());
    if (isGroup && hasWindow) {
      if (widthDim >= 0) MakeWhole(widthDim);
      logRule(0);
    }

    // Rule 1: a group is only cut in one dimension.
    const std::vector<uint32_t> counts = CountTiles();
    if (isGroup && std::count_if(counts.begin(), counts.end(), IsCut) > 1) {
      const size_t firstCut = std::find_if(counts.begin(), counts.end(), IsCut) - counts.begin();
      for (size_t d = 0; d < fullShape.size(); ++d) {
        if (d != firstCut) MakeWhole(d);
      }
      logRule(1);
    }

    // Rule 2: if a row of the first input isn't longer than the window, all tiles get whole rows.
    if (consumer_->tileType == kSlidingWindow && widthDim >= 0 && IsCut(CountTiles()[widthDim]) &&
        static_cast<uint32_t>(fullShape[widthDim]) <= consumer_->kernelW) {
      MakeWhole(widthDim);
      logRule(2);
    }

    // Rule 3: tiles are enlarged step by step, towards the size in the setting `initTileSize`. The
    // setting `adjustsInitTileSize` can double this size.
    if (consumer_->skipSearch) return;
    const std::vector<uint32_t> countsBefore = CountTiles();
    const auto maxRounds = std::count_if(countsBefore.begin(), countsBefore.end(), IsCut);
    for (auto round = maxRounds; round > 0 && EnlargeToInitSize(); --round) logRule(3);
  }

  // Enlarges the tiles in one dimension, up to `target`, the size in bytes with which the search
  // should begin. Returns false if the tiles are already that large, or if there is only one tile.
  // Otherwise returns true, even if the tiles stay as they are. For example, tiles of 60 KB aren't
  // enlarged if `target` is 100 KB, because twice their size would be too much.
  bool EnlargeToInitSize() {
    const bool hasFewInputs = base_.atResult.tileInputs.size() < 3;
    const uint64_t target =
        keys_.initTileSize * (keys_.adjustsInitTileSize && hasFewInputs ? 2 : 1);
    const uint64_t bytes =
        std::max<uint64_t>(context_.GetByteSize(shapes_.at(firstInput_), firstInput_), 1);
    const std::vector<uint32_t> counts = CountTiles();
    const int32_t d = ChooseDimension(consumer_->tileDim, counts);
    if (bytes >= target || d < 0) return false;

    const uint64_t wantedFactor = target / bytes;
    if (counts[d] <= wantedFactor) {
      MakeWhole(d);
      return true;
    }
    const uint64_t factor = std::min<uint64_t>(wantedFactor, counts[d] / 2);
    for (auto& [tensor, shape] : shapes_) {
      shape[d] = std::min<uint64_t>(shape[d] * factor, context_.network.GetFullShape(tensor)[d]);
    }
    return true;
  }

  // Returns the dimension in which tiles should be enlarged: either `preferred`, which the
  // operation prefers, or the last dimension that has several tiles. Returns -1 if there is only
  // one tile. `counts` is the number of tiles in each dimension.
  int32_t ChooseDimension(int32_t preferred, const std::vector<uint32_t>& counts) const {
    const bool isCut =
        preferred >= 0 && static_cast<size_t>(preferred) < counts.size() && counts[preferred] > 1;
    return isCut && !keys_.prefersDmaTile ? preferred : FindLastCutDimension(counts);
  }

  // Cuts the group into tiles of the size `shapes_`.
  CutResult Cut() {
    fusion = base_;
    fusion.atTileShapes = shapes_;
    const CutResult result = BuildFusionConfig(context_, fusion);
    if (result == CutResult::kUnfit) LogWarning("[Auto Tiling] build fusion config fail!");
    return result;
  }

  // Cuts the group into tiles of the size `shapes_`, and finds out how well their buffers fill L1.
  Verdict TryShapes() {
    const CutResult result = Cut();
    if (result != CutResult::kDone) return result == CutResult::kUnfit ? kFail : kBroken;
    if (consumer_->skipSearch || fusion.atResult.tileNum == 1) return kPass;

    const std::optional<uint64_t> used = MeasureL1();
    if (!used) {
      LogError("[Auto Tiling][Plan] Build memory handle failure!");
      return kFail;
    }

    // The buffers should fill a certain part of L1, which a setting names. If they take less, try
    // to enlarge the tiles accordingly.
    const uint64_t size = context_.config.l1Size, limit = size * keys_.memoryPercent / 100;
    if (*used > size) return kOver;
    return *used >= limit || !Grow(static_cast<double>(limit) / *used) ? kPass : kUnder;
  }

  // Returns how many bytes of L1 would be in use at most while the group runs. This includes the
  // group's buffers that prefer L1, and memory in L1 that was requested earlier, for example by the
  // operations themselves. Returns std::nullopt if a buffer is too large to be requested.
  std::optional<uint64_t> MeasureL1() {
    context_.SetOpShapes(fusion);
    const auto [first, last] = std::minmax_element(base_.ops.begin(), base_.ops.end());
    MemCtrl trial =
        CopyRequests(memory_, {static_cast<int32_t>(*first), static_cast<int32_t>(*last)});
    if (!BufferPlanner(context_, trial, {}).Plan(fusion)) return std::nullopt;
    return RunMemoryPlan(trial, kUnlimited, kUnlimited).l1Peak;
  }

  // Returns whether Grow() must make sure that at least two tiles remain. This is the case if a
  // tensor is larger than the setting `maxPreload`, and is cut in a single dimension. If several
  // dimensions are cut, several tiles always remain, since Grow() enlarges tiles in only one.
  bool MustStayCut() const {
    const std::vector<uint32_t>& counts = fusion.atResult.vecTileNum;
    if (std::count_if(counts.begin(), counts.end(), [](uint32_t n) { return n > 1; }) != 1) {
      return false;
    }
    return std::any_of(shapes_.begin(), shapes_.end(), [&](const auto& entry) {
      const Id tensor = entry.first;
      return context_.GetByteSize(context_.network.GetFullShape(tensor), tensor) > keys_.maxPreload;
    });
  }

  // Sets `nextShapes_` to tiles that are up to `factor` times as large as the current ones. Returns
  // false if the tiles can't or shouldn't grow.
  bool Grow(double factor) {
    const bool mustStayCut = MustStayCut();
    if (mustStayCut && fusion.atResult.tileNum <= keys_.minTileCount) return false;
    const int32_t d = ChooseDimension(consumer_->tileDim, fusion.atResult.vecTileNum);
    if (d < 0) return false;

    // Tiles grow in dimension `d`, to a multiple of the smallest tile's extent or to the whole
    // extent of the tensor.
    const int32_t fullExtent = context_.network.GetFullShape(firstInput_)[d],
                  basicExtent = base_.basicTileShapes[firstInput_][d];
    const int32_t multiple = shapes_[firstInput_][d] / basicExtent;
    double wantedMultiple = factor * multiple;
    if (mustStayCut) {
      const int32_t largestMultiple = fullExtent / basicExtent / 2;  // leaves at least two tiles
      wantedMultiple = std::min<double>(wantedMultiple, largestMultiple);
    }
    if (!(wantedMultiple > multiple)) return false;
    nextShapes_ = shapes_;
    for (auto& [tensor, shape] : nextShapes_) {
      const int64_t extent =
          int64_t{base_.basicTileShapes[tensor][d]} * SaturatingCast<int32_t>(wantedMultiple);
      shape[d] = std::max<int64_t>(
          shape[d], std::min<int64_t>(extent, context_.network.GetFullShape(tensor)[d]));
    }
    return nextShapes_ != shapes_;
  }

  const TileContext& context_;
  const TileKeys& keys_;
  const MemCtrl& memory_;
  OpFusionConfig base_;                     // what doesn't depend on the size of the tiles
  Id firstInput_ = kNoId;                   // the first of the inputs that are cut
  const OpTilingInfo* consumer_ = nullptr;  // of the first operation that reads `firstInput_`
  Shapes shapes_, nextShapes_;
};

}  // namespace

// Log texts that say why operations can't run together, tile by tile. The first text means: one
// operation of a group reads the result of another one, and a third operation also reads this
// result.
static constexpr char kResultHasOtherReaders[] =
    "what one operation of a fusion makes for another, a third one reads";
static constexpr char kPartsDontMatch[] = "parts that meet behind a window don't fit together";
static constexpr char kSeveralCutReads[] =
    "with a window in a fusion, one operation reads the one input that is cut";

// Returns how often the operations `ops` read one of the tensors `cutInputs`. An operation that
// reads the same tensor twice counts once for it.
static size_t CountCutReads(const NetworkInfo& network, const std::vector<uint32_t>& ops,
                            const std::vector<Id>& cutInputs) {
  size_t count = 0;
  for (const Id tensor : cutInputs) {
    for (const uint32_t op : ops) count += Contains(network.GetLayerInputs(op), tensor);
  }
  return count;
}

// Returns whether operation `op` and at least one other operation read the same tensor in
// `groupResults`, the results of the group to which `op` belongs. The other operation can be inside
// or outside of this group.
static bool SharesGroupResult(uint32_t op, const NetworkInfo& network,
                              const std::set<Id>& groupResults) {
  const std::vector<Id>& inputs = network.GetLayerInputs(op);
  return std::any_of(inputs.begin(), inputs.end(), [&](Id tensor) {
    return groupResults.count(tensor) != 0 && CountReaders(network, tensor) > 1;
  });
}

// Returns how many tensors operation `op` reads tile by tile: results of its group, and inputs of
// the group that are cut.
static size_t CountTiledInputs(uint32_t op, const NetworkInfo& network,
                               const std::set<Id>& groupResults, const std::vector<Id>& cutInputs) {
  const std::vector<Id>& inputs = network.GetLayerInputs(op);
  const std::set<Id> tensors(inputs.begin(), inputs.end());  // without duplicates
  return std::count_if(tensors.begin(), tensors.end(), [&](Id tensor) {
    return groupResults.count(tensor) != 0 || Contains(cutInputs, tensor);
  });
}

// Checks an operation of a group that should run together, tile by tile. Returns a reason why
// operation `op` prevents that, or nullptr if this function finds none. `groupResults` are the
// tensors that the group computes, and `cutInputs` the inputs of the group that are cut into tiles.
// `hasWindow` tells whether any operation of the group is a sliding window.
static const char* FindObstacleOf(uint32_t op, const NetworkInfo& network,
                                  const std::set<Id>& groupResults,
                                  const std::vector<Id>& cutInputs, bool hasWindow) {
  // If an operation of the group reads a result of the group, no other operation may read this
  // result. For example, an operation outside of the group would only find the last tile of the
  // result, since each tile overwrites the one before.
  if (SharesGroupResult(op, network, groupResults)) return kResultHasOtherReaders;

  // A sliding window can compute fewer rows than it reads. For example, a tile with rows 1 to 8 of
  // an image can give only rows 1 to 7 of the result, because row 8 also depends on row 9 of the
  // image. So if an operation reads two tensors tile by tile, their tiles may have different rows.
  if (hasWindow && CountTiledInputs(op, network, groupResults, cutInputs) > 1) {
    return kPartsDontMatch;
  }
  return nullptr;
}

// Returns a reason why the operations `ops` can't run together, tile by tile, or nullptr if this
// function finds none. `cutInputs` are the tensors from outside of the group that are cut into
// tiles.
const char* FindObstacle(const TileContext& context, const std::vector<uint32_t>& ops,
                         const std::vector<Id>& cutInputs) {
  if (ops.size() == 1) return nullptr;
  const NetworkInfo& network = context.network;
  std::set<Id> groupResults;  // what the operations compute
  bool hasWindow = false;     // whether one of them is a sliding window
  for (const uint32_t op : ops) {
    const std::vector<Id>& outputs = network.GetLayerOutputs(op);
    groupResults.insert(outputs.begin(), outputs.end());
    hasWindow |= context.operations[op].tiling.tileType == kSlidingWindow;
  }

  // Check the rules that each operation must satisfy.
  for (const uint32_t op : ops) {
    const char* obstacle = FindObstacleOf(op, network, groupResults, cutInputs, hasWindow);
    if (obstacle) return obstacle;
  }

  // Check a rule for the whole group: if it has a sliding window, it can only have one input that
  // is cut, and only one of its operations can read this input.
  if (hasWindow && CountCutReads(network, ops, cutInputs) > 1) return kSeveralCutReads;
  return nullptr;
}

// Cuts each group of layers into tiles whose buffers should fit in L1. The layers then run together
// as a "fusion", tile by tile. If a group can't be cut, each of its layers becomes a fusion of its
// own, which computes whole tensors. Returns false on failure, for example if an operation returns
// an impossible result.
bool RunAutoTiling(const TileContext& context, const MemCtrl& memory,
                   const std::vector<Group>& groups, std::vector<OpFusionConfig>& fusions) {
  fusions.reserve(groups.size());
  for (const Group& group : groups) {
    TileSearch search(context, memory, group);
    const CutResult result = search.Run();
    if (result == CutResult::kBroken) return false;
    if (result == CutResult::kDone) {
      fusions.push_back(std::move(search.fusion));
      continue;
    }

    // The group isn't cut, so its layers run one by one.
    LogInfo("[Auto Tiling] Fail to auto tiling (fusion: {}). Fallbak to non-tiling configuration.",
            JoinInts(group));
    for (const uint32_t op : group) {
      if (OperationContext* opContext = context.operations[op].context) opContext->group = {op};
      if (!BuildSingleOpFusion(context, op, fusions.emplace_back())) return false;
    }
  }
  return true;
}

}  // namespace quiren::kipu
