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

// How many layers of the network read the tensor.
size_t CountReaders(const NetworkInfo& network, Id tensor) {
  std::set<int32_t> readers;
  for (const qir::InputLink& use : network.GetTensor(tensor)->uses) {
    const int32_t reader = network.GetLayerIndex(use.user);
    if (reader >= 0) readers.insert(reader);
  }
  return readers.size();
}

// The last dimension that is cut, -1 without one.
int32_t FindLastCut(const std::vector<uint32_t>& counts) {
  int32_t d = counts.size();
  while (--d >= 0 && counts[d] < 2) {
  }
  return d;
}

// The tiles of one group.
class TileSearch {
 public:
  TileSearch(const TileContext& context, const MemCtrl& memory, const Group& group)
      : context_(context), keys_(context.keys), memory_(memory) {
    base_.ops = group;
    ComputeFusionIO(context, base_);
  }

  // Answers kUnfit when the operations have to run alone.
  CutResult Run() {
    if (!keys_.autoTiling || !CollectBasicShapes() || !FindTileInputs()) return CutResult::kUnfit;
    InitTileShape();
    Shapes previous;
    for (uint64_t loops = 0;; ++loops) {
      const Verdict verdict = Judge();
      switch (verdict) {
        case kBroken:
          return CutResult::kBroken;
        case kPass:
          LogInfo("[Auto Tiling][ATR_PASS] Find best tiling plan!");
          return CutResult::kDone;
        case kUnder:
          LogInfo("[Auto Tiling][ATR_UNDER] loopcnt = {}", loops);
          if (loops + 1 >= keys_.maxSearches) return CutResult::kDone;
          previous = std::exchange(shapes_, std::move(next_));
          continue;
        case kOver:
        case kFail:
          break;
      }
      const char* name = verdict == kOver ? "ATR_OVER" : "ATR_FAIL";
      if (loops == 0) {
        LogInfo("[Auto Tiling][{}]{}", name,
                verdict == kOver ? " Can't find best tiling plan. Force tiling!" : "");
        return verdict == kOver ? CutResult::kDone : CutResult::kUnfit;
      }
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

  OpFusionConfig fusion;  // as cut last

 private:
  using Shapes = std::map<Id, Shape>;
  enum Verdict { kBroken, kFail, kUnder, kOver, kPass };

  const OpTilingInfo& GetTiling(uint32_t op) const { return context_.operations[op].tiling; }

  bool CollectBasicShapes() {
    for (const uint32_t op : base_.ops) {
      const OpTilingInfo& tiling = GetTiling(op);
      if (tiling.tileType != kElementWise && tiling.tileType != kSlidingWindow) {
        LogWarning("[Auto Tiling] OP({}) is not tileable! Type = {}, layerlist = {}", op,
                   tiling.tileType, JoinInts(base_.ops));
        return false;
      }
      const std::vector<Id>& inputs = context_.network.GetLayerInputs(op);
      for (size_t i = 0; i < inputs.size(); ++i) {  // large enough for all who read it
        Widen(base_.basicTileShapes[inputs[i]], context_.GetBasicTileShape(op, i));
      }
    }
    return true;
  }

  bool FindTileInputs() {
    std::vector<Id>& inputs = base_.atResult.tileInputs;
    for (const Id tensor : base_.inputs) {
      const Shape &full = context_.network.GetFullShape(tensor),
                  &basic = base_.basicTileShapes[tensor];
      const bool fits =
          std::equal(basic.begin(), basic.end(), full.begin(),
                     [](int32_t part, int32_t all) { return part > 0 && part <= all; });
      if (basic == full || !fits) continue;
      LogInfo("[Auto Tiling] Tile shape: [{}]: {} => {}", tensor, Bracket(full), Bracket(basic));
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
    first_ = inputs[0];
    for (const uint32_t op : base_.ops) {
      if (!Contains(context_.network.GetLayerInputs(op), first_)) continue;
      consumer_ = &GetTiling(op);
      break;
    }
    return inputs.size() == 1 || std::all_of(inputs.begin(), inputs.end(),
                                             [&](Id tensor) { return MatchesFirst(tensor); });
  }

  // Whether both can be cut into tiles that belong together.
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
    const Shape &fullA = context_.network.GetFullShape(first_),
                &fullB = context_.network.GetFullShape(tensor),
                &basicA = base_.basicTileShapes.at(first_),
                &basicB = base_.basicTileShapes.at(tensor);
    const std::vector<uint32_t> countsA = ComputeVecTileNum(fullA, basicA),
                                countsB = ComputeVecTileNum(fullB, basicB);
    if (countsA != countsB) {
      LogWarning("[Auto Tiling] Tensor 1 tile {} is not equal to tensor 2 tile {}",
                 JoinInts(countsA), JoinInts(countsB));
      return false;
    }
    for (size_t d = 0; d < countsA.size(); ++d) {
      const bool matches =
          fullA[d] == fullB[d]
              ? basicA[d] == basicB[d]
              : fullA[d] % basicA[d] == 0 && fullB[d] % basicB[d] == 0 && !keys_.addsExtraTile;
      if (countsA[d] == 1 || matches) continue;
      LogWarning("[Auto Tiling] Tensor 1 shape {} is not equal to tensor 2 shape {}",
                 Bracket(fullA), Bracket(fullB));
      return false;
    }
    return true;
  }

  // Makes the smallest tiles larger, up to the size that the keys say.
  void InitTileShape() {
    const auto& inputs = base_.atResult.tileInputs;
    for (const Id tensor : inputs) shapes_[tensor] = base_.basicTileShapes[tensor];
    const Shape &full = context_.network.GetFullShape(first_), &tile = shapes_[first_];
    std::vector<uint32_t> counts = ComputeVecTileNum(full, tile);
    const auto finishRule = [&](int rule) {
      counts = ComputeVecTileNum(full, tile);
      LogInfo("[Auto Tiling][InitTileShape] Rule {}: new tileShape={}, VecTileNum={}", rule,
              Bracket(tile), JoinInts(counts));
    };
    const auto makeWhole = [&](size_t d) {
      for (auto& [tensor, shape] : shapes_) shape[d] = context_.network.GetFullShape(tensor)[d];
    };

    // Only the columns of the fusion's own inputs overlap.
    const auto window = std::find_if(base_.ops.begin(), base_.ops.end(), [&](uint32_t op) {
      return GetTiling(op).tileType == kSlidingWindow;
    });
    const bool isGroup = base_.ops.size() > 1, hasWindow = window != base_.ops.end();
    const int32_t width =
        GetWidthDimIndex((hasWindow ? GetTiling(*window) : *consumer_).layout, full.size());
    if (isGroup && hasWindow) {
      if (width >= 0) makeWhole(width);
      finishRule(0);
    }
    const auto isCut = [](uint32_t count) { return count > 1; };
    if (isGroup && std::count_if(counts.begin(), counts.end(), isCut) > 1) {
      const size_t cut = std::find_if(counts.begin(), counts.end(), isCut) - counts.begin();
      for (size_t d = 0; d < full.size(); ++d) {
        if (d != cut) makeWhole(d);
      }
      finishRule(1);
    }
    if (consumer_->tileType == kSlidingWindow && width >= 0 && counts[width] > 1 &&
        static_cast<uint32_t>(full[width]) <= consumer_->kernelW) {
      makeWhole(width);
      finishRule(2);
    }
    if (consumer_->skipSearch) return;
    const uint64_t target = keys_.initTileSize << (keys_.adjustsInitTileSize && inputs.size() < 3);
    for (auto rounds = std::count_if(counts.begin(), counts.end(), isCut); rounds > 0; --rounds) {
      const uint64_t bytes = std::max<uint64_t>(context_.GetByteSize(tile, first_), 1);
      const int32_t d = ChooseDimension(consumer_->tileDim, counts);
      if (bytes >= target || d < 0) break;
      const uint64_t factor = std::min<uint64_t>(target / bytes, counts[d] / 2);
      if (counts[d] <= target / bytes) {
        makeWhole(d);
      } else {
        for (auto& [tensor, shape] : shapes_) {
          shape[d] =
              std::min<uint64_t>(shape[d] * factor, context_.network.GetFullShape(tensor)[d]);
        }
      }
      finishRule(3);
    }
  }

  // In which tiles grow.
  int32_t ChooseDimension(int32_t preferred, const std::vector<uint32_t>& counts) const {
    const bool isCut =
        preferred >= 0 && static_cast<size_t>(preferred) < counts.size() && counts[preferred] > 1;
    return isCut && !keys_.prefersDmaTile ? preferred : FindLastCut(counts);
  }

  CutResult Cut() {
    fusion = base_;
    fusion.atTileShapes = shapes_;
    const CutResult result = BuildFusionConfig(context_, fusion);
    if (result == CutResult::kUnfit) LogWarning("[Auto Tiling] build fusion config fail!");
    return result;
  }

  Verdict Judge() {
    const CutResult result = Cut();
    if (result != CutResult::kDone) return result == CutResult::kUnfit ? kFail : kBroken;
    if (consumer_->skipSearch || fusion.atResult.tileNum == 1) return kPass;
    const std::optional<uint64_t> used = MeasureL1();
    if (!used) {
      LogError("[Auto Tiling][Plan] Build memory handle failure!");
      return kFail;
    }
    const uint64_t size = context_.config.l1Size, limit = size * keys_.memoryPercent / 100;
    if (*used > size) return kOver;
    return *used >= limit || !Grow(static_cast<double>(limit) / *used) ? kPass : kUnder;
  }

  // How far the fusion's buffers reach in L1, if there is no limit. Answers nothing when one of
  // them can't be asked for.
  std::optional<uint64_t> MeasureL1() {
    context_.SetOpShapes(fusion);
    const auto [first, last] = std::minmax_element(base_.ops.begin(), base_.ops.end());
    MemCtrl trial =
        CopyRequests(memory_, {static_cast<int32_t>(*first), static_cast<int32_t>(*last)});
    if (!BufferPlanner(context_, trial, {}).Plan(fusion)) return std::nullopt;
    return RunMemoryPlan(trial, kUnlimited, kUnlimited).l1Peak;
  }

  // Prepares larger tiles. False when they are large enough.
  bool Grow(double factor) {
    const std::vector<uint32_t>& counts = fusion.atResult.vecTileNum;
    const Shape &full = context_.network.GetFullShape(first_),
                &basic = base_.basicTileShapes[first_];
    const bool isTooBigToPreload =
        std::count_if(counts.begin(), counts.end(), [](uint32_t n) { return n > 1; }) == 1 &&
        std::any_of(shapes_.begin(), shapes_.end(), [&](const auto& entry) {
          const Id tensor = entry.first;
          return context_.GetByteSize(context_.network.GetFullShape(tensor), tensor) >
                 keys_.maxPreload;
        });
    if (isTooBigToPreload && fusion.atResult.tileNum <= keys_.minTileCount) return false;
    const int32_t d = ChooseDimension(consumer_->tileDim, counts);
    if (d < 0) return false;

    const int32_t multiple = shapes_[first_][d] / basic[d];
    double wanted = factor * multiple;
    if (isTooBigToPreload) wanted = std::min<double>(wanted, full[d] / basic[d] / 2);
    if (!(wanted > multiple)) return false;
    next_ = shapes_;
    for (auto& [tensor, shape] : next_) {
      const int64_t extent =
          int64_t{base_.basicTileShapes[tensor][d]} * SaturatingCast<int32_t>(wanted);
      shape[d] = std::max<int64_t>(
          shape[d], std::min<int64_t>(extent, context_.network.GetFullShape(tensor)[d]));
    }
    return next_ != shapes_;
  }

  const TileContext& context_;
  const TileKeys& keys_;
  const MemCtrl& memory_;
  OpFusionConfig base_;                     // what all cuts have in common
  Id first_ = kNoId;                        // of the inputs that are cut
  const OpTilingInfo* consumer_ = nullptr;  // of the first operation that reads it
  Shapes shapes_, next_;
};

}  // namespace

const char* FindObstacle(const TileContext& context, const std::vector<uint32_t>& ops,
                         const std::vector<Id>& cutInputs) {
  if (ops.size() == 1) return nullptr;
  const NetworkInfo& network = context.network;
  std::set<Id> inner;
  bool hasWindow = false;
  for (const uint32_t op : ops) {
    hasWindow |= context.operations[op].tiling.tileType == kSlidingWindow;
    const std::vector<Id>& outputs = network.GetLayerOutputs(op);
    inner.insert(outputs.begin(), outputs.end());
  }
  size_t cutReaders = 0;
  for (const uint32_t op : ops) {
    const std::vector<Id>& inputs = network.GetLayerInputs(op);
    size_t parts = 0;
    for (const Id tensor : std::set<Id>(inputs.begin(), inputs.end())) {
      const bool isInner = inner.count(tensor) != 0, isCut = Contains(cutInputs, tensor);
      parts += isInner || isCut;
      cutReaders += isCut;
      if (isInner && CountReaders(network, tensor) > 1) {  // others would find the last tile
        return "what one operation of a fusion makes for another, a third one reads";
      }
    }
    // Behind a window, results lag behind what it reads.
    if (hasWindow && parts > 1) return "parts that meet behind a window don't fit together";
  }
  if (!hasWindow || cutReaders <= 1) return nullptr;
  return "with a window in a fusion, one operation reads the one input that is cut";
}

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
    LogInfo("[Auto Tiling] Fail to auto tiling (fusion: {}). Fallbak to non-tiling configuration.",
            JoinInts(group));
    for (const uint32_t op : group) {
      if (OperationContext* kept = context.operations[op].context) kept->group = {op};
      if (!BuildSingleOpFusion(context, op, fusions.emplace_back())) return false;
    }
  }
  return true;
}

}  // namespace quiren::kipu
