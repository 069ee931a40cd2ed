#include "proprietary/backends/zuna/v1/tiling/TileSearch.h"

#include <llvm/ADT/STLExtras.h>

#include <algorithm>

#include "proprietary/backends/zuna/v1/ci/ShareBuffer.h"
#include "proprietary/backends/zuna/v1/tiling/BlockConfigs.h"
#include "proprietary/backends/zuna/v1/tiling/TileBuffers.h"
#include "proprietary/backends/zuna/v1/tiling/TileDerivation.h"
#include "proprietary/backends/zuna/v1/tiling/TileGenerator.h"

namespace quiren::zuna::V1_X::tile {
namespace {

using compiler::TargetId;
using Blocks = llvm::SmallVector<Block, 11>;

// The block that covers a tile with the least waste.
const Block& GetCoveringBlock(const Blocks& blocks, const TileSize& tile) {
  const auto countBlocks = [&](const Block& block) {
    const auto divide = [](uint64_t extent, uint32_t by) { return (extent + by - 1) / by; };
    return divide(tile.w, block.w) * divide(tile.h, block.h) * divide(tile.c, block.c);
  };
  return *std::min_element(blocks.begin(), blocks.end(), [&](const Block& a, const Block& b) {
    return countBlocks(a) < countBlocks(b);
  });
}

// Tiles at the edges may be smaller, and other blocks cover them better.
void CoverEdges(const TileLayerInfo& info, const Blocks& valid, TileEncodeConfig& config) {
  const TensorInfo& output = info.last().output;
  const TileSize& tile = config.oTile;
  const TileSize rest = {output.w % tile.w, output.h % tile.h, output.c % tile.c};
  if (info.traits.isDepthwise || rest == TileSize{}) return;

  auto& blocks = config.blocks;
  for (uint32_t i = 1; i < blocks.size(); ++i) {
    const bool isLastX = i & 1, isLastY = i & 2, isLastC = i & 4;
    if (isLastC && rest.c == 0) {
      blocks[i] = blocks[i - 4];
    } else if (isLastX && rest.w == 0) {
      blocks[i] = blocks[i & 2];
    } else if (isLastY && rest.h == 0) {
      blocks[i] = blocks[i & 1];
    } else {
      blocks[i] = GetCoveringBlock(
          valid, {isLastX ? rest.w : tile.w, isLastY ? rest.h : tile.h, isLastC ? rest.c : tile.c});
    }
  }
  const auto wide = llvm::find_if(blocks, [](const Block& block) { return block.IsWide(); });
  if (wide != blocks.end()) blocks.fill(Block(*wide));

  // Where the filter of all channels stays on the chip, it has one layout.
  const TileWalkMode walk = config.tileWalkMode;
  const bool keepsFilter =
      walk == TileWalkMode::BCXY || walk == TileWalkMode::BCYX ||
      (walk != TileWalkMode::Unset && config.tileCount.w == 1 && config.tileCount.h == 1);
  if (keepsFilter && config.tileCount.c != 1) {
    std::copy_n(blocks.begin(), 4, blocks.begin() + 4);
  }
}

// The best order in which the tiles can be walked. Two commands that share them must agree on one,
// and the wishes of the first count.
TileWalkMode ChooseTileWalk(const TileLayerInfo& first, const TileEncodeConfig& config,
                            const TileLayerInfo& last) {
  const WalkTransferSizes sizes = ScaleSizesByTileOverlap(first, config);
  const auto possible = BuildIndexSequenceForLayer(last.traits, sizes);
  for (const uint8_t walk : BuildIndexSequenceForLayer(first.traits, sizes)) {
    if (llvm::is_contained(possible, walk)) return TileWalkMode{walk};
  }
  return TileWalkMode::Unset;
}

// The convolution engine counts its stride in blocks.
void SetBlockFactor(const TileLayerInfo& info, TileEncodeConfig& config) {
  const auto* convolution = info.Find<qir::Conv2DBase>();
  if (!convolution || !config.blocks[0].IsWide()) return;
  const bool isWidest = config.blocks[0].id == Block::W32H16C1;
  config.blockFactor = {convolution->stride.width * (isWidest ? 4 : 2),
                        convolution->stride.height * (isWidest ? 2 : 1)};
}

// For each command of a group.
using Candidate = llvm::SmallVector<TileEncodeConfig, 2>;
using BlockChoice = llvm::SmallVector<Blocks, 2>;

class TileSearch {
 public:
  TileSearch(const TilingSettings& settings, const CommandGroup& group, const TilingQuery& query,
             SearchStyle style)
      : target_(settings.target),
        group_(group),
        isThorough_(style == SearchStyle::Thorough),
        seesAll_(isThorough_ || llvm::any_of(group,
                                             [](const TileLayerInfo& info) {
                                               return info.Find<qir::TransposeLayer>() != nullptr;
                                             })),
        factory_(group.back(), group.size() == 2, settings.mode) {
    for (const TileLayerInfo& info : group) {
      derivations_.emplace_back(target_, info);
      Blocks& blocks = blocks_.emplace_back(GetValidBlockConfigs(
          target_, info, {.skipPitches = query.skipPitches, .isFused = group.size() == 2}));
      const bool excludesWide = query.excludeSmallBlocks && info.first().block == NNSize{};
      llvm::erase_if(blocks, [&](const Block& block) {
        return (query.block && block.id != *query.block) || (excludesWide && block.IsWide());
      });
    }
  }

  // False when not even the smallest tiles have a chance.
  bool IsWorthwhile() const {
    return llvm::none_of(blocks_, [](const Blocks& blocks) { return blocks.empty(); }) &&
           (isThorough_ || llvm::any_of(factory_.GetSmallestTiles(), [this](const TileSize& tile) {
              return MayFit(tile, blocks_);
            }));
  }

  // The first tiles that fit.
  std::optional<Candidate> FindAny() const {
    return FindFirst(Enlarges() ? factory_.MakeForEnlarging() : factory_.MakeGeneral());
  }

  // A few good ones, and some whenever FindAny has any.
  std::vector<Candidate> FindGood() const {
    for (const bool coversEdges : {true, false}) {
      auto candidates = FindOneOfEachKind(coversEdges);
      if (!candidates.empty()) return candidates;
    }
    auto found = FindFirst(Enlarges() ? factory_.MakeForEnlarging() : factory_.MakeByKind(kUnit));
    if (!found) found = FindAny();
    if (!found) return {};
    return {std::move(*found)};
  }

 private:
  static constexpr TileSize kUnit = {1, 1, 1};

  // ZUNA 1.5 cuts pictures that it enlarges in its own way.
  bool Enlarges() const {
    const TileLayerInfo& info = group_.front();
    return target_ == TargetId::ZUNA_1_5 && info.first().Is<qir::ResizeBase>() &&
           info.output.w > info.input.w && info.output.h > info.input.h;
  }

  bool Derive(const TileSize& tile, Candidate& candidate) const {
    candidate.resize(group_.size());
    TileEncodeConfig &first = candidate.front(), &last = candidate.back();
    if (!derivations_.back().Derive(tile, last)) return false;
    if (group_.size() == 2 && !derivations_.front().DeriveProducer(last, first)) return false;
    first.tileWalkMode = last.tileWalkMode = ChooseTileWalk(group_.front(), first, group_.back());
    return true;
  }

  // What depends on the blocks.
  void SetModes(Candidate& candidate) const {
    for (size_t i = 0; i < group_.size(); ++i) {
      const CommandRole role = group_.size() == 1 ? CommandRole::Single
                               : i == 0           ? CommandRole::Producer
                                                  : CommandRole::Consumer;
      SetBlockFactor(group_[i], candidate[i]);
      candidate[i].walkerMode = ChooseWalkerMode(target_, group_[i], candidate[i], role);
    }
  }

  TileVerdict CheckRules(const Candidate& candidate) const {
    TileVerdict verdict;
    for (size_t i = 0; i < group_.size(); ++i) {
      verdict |= CheckTileRules(target_, group_[i], candidate[i]);
    }
    return verdict;
  }

  bool Allocate(Candidate& candidate) const {
    if (group_.size() == 1) return AllocateBuffers(target_, group_[0], candidate[0]);
    return AllocateFusedBuffers(target_, group_[0], candidate[0], group_[1], candidate[1]);
  }

  // Gives all tiles of a command one block, in turn each that there is, until the test holds.
  template <typename F>
  std::optional<Candidate> TryBlocks(const BlockChoice& choice, const Candidate& derived,
                                     F&& test) const {
    for (const Block& first : choice.front()) {
      for (const Block& last : choice.back()) {
        if (choice.size() == 1 && last != first) continue;
        Candidate candidate = derived;
        candidate.front().blocks.fill(first);
        candidate.back().blocks.fill(last);
        SetModes(candidate);
        if (test(candidate)) return candidate;
      }
    }
    return std::nullopt;
  }

  // No: neither tiles of this size fit nor larger ones, as long as the same sides are cut. All
  // candidates have one of the blocks in `common`, and may have others at the edges.
  bool MayFit(const TileSize& tile, const BlockChoice& common) const {
    Candidate derived;
    return !Derive(tile, derived) ||
           (MayFitConfigurationBuffer(group_, derived) &&
            TryBlocks(common, derived,
                      [&](const Candidate& candidate) {
                        return shrbuf::MayPlan(target_, group_, candidate);
                      }) &&
            TryBlocks(blocks_, derived, [&](const Candidate& candidate) {
              return MayFitConvolutionBuffer(target_, group_, candidate);
            }));
  }

  std::optional<Candidate> FindFirst(TileGenerators generators) const {
    Candidate derived;
    for (TileGenerator& generator : generators) {
      while (!generator.isExhausted()) {
        bool isTooLarge = false, isWidthAtFault = false;
        if (Derive(generator.tile(), derived)) {
          isWidthAtFault = !seesAll_;
          auto found = TryBlocks(blocks_, derived, [&](Candidate& candidate) {
            const TileVerdict verdict = CheckRules(candidate);
            isWidthAtFault &= verdict.failsW;
            if (!verdict.isValid) return false;
            isTooLarge = !Allocate(candidate);
            return !isTooLarge;
          });
          if (found) return found;
        }
        if (isTooLarge && !isThorough_) {
          generator.StepToFit([this](const TileSize& tile) { return MayFit(tile, blocks_); });
        } else if (isWidthAtFault) {
          generator.SkipHeights();
        } else {
          generator.Step();
        }
      }
    }
    return std::nullopt;
  }

  std::vector<Candidate> FindOneOfEachKind(bool coversEdges) const {
    llvm::SmallVector<Block, 2> preferred;
    for (size_t i = 0; i < group_.size(); ++i) {
      const TensorInfo& output = group_[i].last().output;
      preferred.push_back(coversEdges ? GetCoveringBlock(blocks_[i], {output.w, output.h, output.c})
                                      : blocks_[i][0]);
    }
    const Block& block = preferred.back();
    const TileSize step = {block.w, block.h, block.c};
    const uint32_t channels = group_.back().output.c;
    const TileGenerators generators = Enlarges() ? factory_.MakeForEnlarging()
                                      : channels == 1 || channels == 4
                                          ? factory_.MakeForFewChannels(step)
                                          : factory_.MakeByKind(step);
    std::vector<Candidate> candidates;
    for (const TileGenerator& generator : generators) {
      auto found = FindFrom(generator, preferred, coversEdges);
      if (!found) {
        candidates.clear();
        found = FindFrom(factory_.MakeShrinkAll(kUnit)[0], preferred, coversEdges);
        if (found) candidates.push_back(std::move(*found));
        break;
      }
      candidates.push_back(std::move(*found));
    }
    return candidates;
  }

  std::optional<Candidate> FindFrom(TileGenerator generator, llvm::ArrayRef<Block> preferred,
                                    bool coversEdges) const {
    // At the edges a wide block may turn up, which then serves all tiles.
    BlockChoice common = blocks_;
    for (size_t i = 0; i < group_.size(); ++i) {
      llvm::erase_if(common[i], [&](const Block& block) {
        return block != preferred[i] && !(coversEdges && block.IsWide());
      });
    }
    Candidate candidate;
    while (!generator.isExhausted()) {
      if (!Derive(generator.tile(), candidate)) {
        generator.Step();
        continue;
      }
      for (size_t i = 0; i < group_.size(); ++i) {
        candidate[i].blocks.fill(preferred[i]);
        if (coversEdges) CoverEdges(group_[i], blocks_[i], candidate[i]);
      }
      SetModes(candidate);
      const TileVerdict verdict = CheckRules(candidate);
      if (verdict.isValid && Allocate(candidate)) return candidate;
      if (!verdict.isValid || seesAll_) {
        generator.Step(verdict);
      } else {
        generator.StepToFit([&](const TileSize& tile) { return MayFit(tile, common); });
      }
    }
    return std::nullopt;
  }

  const TargetId::Kind target_;
  const CommandGroup& group_;
  const bool isThorough_;
  // Behind a transpose a side can be at fault for what happens to another.
  const bool seesAll_;
  const TileGeneratorFactory factory_;
  llvm::SmallVector<TileDerivation, 2> derivations_;
  BlockChoice blocks_;
};

// The candidate that moves the fewest bytes in the better nesting of its loops.
uint32_t FindLeastTraffic(const CommandGroup& commands, llvm::ArrayRef<Candidate> candidates) {
  struct {
    void Offer(uint32_t candidate, uint64_t candidateBytes) {
      if (candidateBytes >= bytes) return;
      index = candidate;
      bytes = candidateBytes;
    }
    uint32_t index = 0;
    uint64_t bytes = UINT64_MAX;
  } outer, inner;
  for (uint32_t i = 0; i < candidates.size(); ++i) {
    uint64_t outerBytes = 0, innerBytes = 0;
    for (size_t k = 0; k < commands.size(); ++k) {
      const auto sizes = ScaleSizesByTileOverlap(commands[k], candidates[i][k]);
      outerBytes += uint64_t{sizes.outerInput} + sizes.outerWeight;
      innerBytes += uint64_t{sizes.innerInput} + sizes.innerWeight;
    }
    outer.Offer(i, outerBytes);
    inner.Offer(i, innerBytes);
  }
  return outer.bytes > inner.bytes ? inner.index : outer.index;
}

// The best candidate for each place of input and output.
std::array<uint32_t, 4> ChooseCandidates(const TilingSettings& settings,
                                         const CommandGroup& commands,
                                         llvm::ArrayRef<Candidate> candidates) {
  std::array<uint32_t, 4> indices;
  indices.fill(FindLeastTraffic(commands, candidates));
  const bool hasWide = llvm::any_of(
      candidates, [](const Candidate& candidate) { return candidate[0].blocks[0].IsWide(); });
  const auto* convolution = commands[0].Find<qir::Conv2DLayer>();
  if (commands.size() == 1 && hasWide) {
    const auto rows = llvm::find_if(candidates, [](const Candidate& candidate) {
      const TileSize& counts = candidate[0].tileCount;
      return counts.w == 1 && counts.c == 1 && counts.h > 1;
    });
    if (rows != candidates.end()) indices.fill(rows - candidates.begin());
  } else if (commands.size() == 1 && convolution &&
             (convolution->window != NNSize{1, 1} || convolution->filter.c > 64)) {
    for (uint32_t place = 0; place < indices.size(); ++place) {
      uint32_t fewest = UINT32_MAX;
      for (uint32_t i = 0; i < candidates.size(); ++i) {
        const uint32_t cycles = EstimateTilingCycles(
            commands[0], candidates[i][0],
            {.inputOnChip = place / 2 != 0, .outputOnChip = place % 2 != 0}, settings.rates);
        if (i == 0 || cycles < fewest) {
          fewest = cycles;
          indices[place] = i;
        }
      }
    }
  }
  return indices;
}

// The first command ends where windows of the second one would begin in the padding.
bool CanShareTiles(const CommandGroup& commands) {
  if (commands.size() == 1) return true;
  const TileLayerInfo& consumer = commands[1];
  const MemberInfo* windowed = consumer.Find<qir::Conv2DBase>();
  if (!windowed) windowed = consumer.Find<qir::Pool2DBase>();
  return !windowed || (windowed->padding.left == 0 && windowed->padding.top == 0);
}

}  // namespace

bool HasTiles(const TilingSettings& settings, const CommandGroup& commands,
              const TilingQuery& query, SearchStyle style) {
  if (!CanShareTiles(commands)) return false;
  const TileSearch search(settings, commands, query, style);
  return search.IsWorthwhile() && search.FindAny();
}

std::vector<TilingResult> SearchTiles(const TilingSettings& settings, const CommandGroup& commands,
                                      SearchStyle style) {
  if (!CanShareTiles(commands)) return {};
  const TileSearch search(settings, commands, {.skipPitches = false}, style);
  if (!search.IsWorthwhile()) return {};
  auto candidates = search.FindGood();
  if (candidates.empty()) return {};
  const auto indices = ChooseCandidates(settings, commands, candidates);
  std::vector<TilingResult> results(commands.size());
  if (commands.size() == 1) {
    for (Candidate& candidate : candidates) results[0].candidates.push_back(candidate[0]);
    results[0].indices = indices;
  } else {
    for (size_t i = 0; i < 2; ++i) results[i].candidates = {candidates[indices[0]][i]};
  }
  return results;
}

}  // namespace quiren::zuna::V1_X::tile
