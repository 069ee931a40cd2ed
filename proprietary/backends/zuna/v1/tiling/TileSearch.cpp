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

// Returns the shape of blocks with which the fewest blocks cover the tile.
const Block& GetCoveringBlock(const Blocks& blocks, const TileSize& tile) {
  const auto countBlocks = [&](const Block& block) {
    const auto divide = [](uint64_t extent, uint32_t by) { return (extent + by - 1) / by; };
    return divide(tile.w, block.w) * divide(tile.h, block.h) * divide(tile.c, block.c);
  };
  return *std::min_element(blocks.begin(), blocks.end(), [&](const Block& a, const Block& b) {
    return countBlocks(a) < countBlocks(b);
  });
}

// Returns whether the command goes over all tiles along the channels before it goes on to the next
// rows or columns.
bool WalksChannelsFirst(const TileEncodeConfig& config) {
  const TileWalkMode walk = config.tileWalkMode;
  if (walk == TileWalkMode::BCXY || walk == TileWalkMode::BCYX) return true;
  const bool hasAllPixelsInOneTile = config.tileCount.w == 1 && config.tileCount.h == 1;
  return walk != TileWalkMode::Unset && hasAllPixelsInOneTile;
}

// The axes along which a tile is the last one. TileEncodeConfig::blocks has a block for each
// combination of them: the index is their sum. Block 0 is for tiles that aren't the last along any
// axis.
constexpr uint32_t kLastX = 1, kLastY = 2, kLastC = 4;

// Returns the shape of the blocks for tiles that are the last ones along some axes. `index` is the
// sum of kLastX, kLastY and kLastC for these axes. `blocks` has the shapes for all smaller indices.
// `rest` has the extents of the last tiles, or 0 along axes where they are as large as the others.
Block ChooseBlock(uint32_t index, llvm::ArrayRef<Block> blocks, const Blocks& valid,
                  const TileSize& tile, const TileSize& rest) {
  const bool isLastX = index & kLastX, isLastY = index & kLastY, isLastC = index & kLastC;
  // If the last tiles along an axis are as large as the others, they need no blocks of their own.
  // Along the channels, they get the blocks of the tiles before them. Along columns and rows, they
  // get the blocks of tiles that aren't the last ones along the channels.
  if (isLastC && rest.c == 0) return blocks[index - kLastC];
  if (isLastX && rest.w == 0) return blocks[isLastY ? kLastY : 0];
  if (isLastY && rest.h == 0) return blocks[isLastX ? kLastX : 0];
  return GetCoveringBlock(
      valid, {isLastX ? rest.w : tile.w, isLastY ? rest.h : tile.h, isLastC ? rest.c : tile.c});
}

// Changes the blocks of some tiles, since the accelerator doesn't support all combinations of
// blocks in a command.
void ReplaceIncompatibleBlocks(TileEncodeConfig& config) {
  // If a tile has a wide block, all tiles get it.
  auto& blocks = config.blocks;
  const auto wide = llvm::find_if(blocks, [](const Block& block) { return block.IsWide(); });
  if (wide != blocks.end()) blocks.fill(Block(*wide));

  // If the command goes over all channels before the next rows or columns, the last tiles along the
  // channels need the same blocks as the others.
  if (WalksChannelsFirst(config) && config.tileCount.c != 1) {
    std::copy_n(blocks.begin(), kLastC, blocks.begin() + kLastC);
  }
}

// Gives the last tiles along each axis, which can be smaller than the others, the blocks that suit
// them best. `valid` has the blocks that the command can use.
void ChooseBlocksForLastTiles(const TileLayerInfo& info, const Blocks& valid,
                              TileEncodeConfig& config) {
  const TensorInfo& output = info.last().output;
  const TileSize& tile = config.oTile;
  const TileSize rest = {output.w % tile.w, output.h % tile.h, output.c % tile.c};
  if (info.traits.isDepthwise || rest == TileSize{}) return;

  // Block 0, for tiles that aren't the last along any axis, is known already. The other indices are
  // sums of kLastX, kLastY and kLastC.
  for (uint32_t lastAxes = 1; lastAxes < config.blocks.size(); ++lastAxes) {
    config.blocks[lastAxes] = ChooseBlock(lastAxes, config.blocks, valid, tile, rest);
  }
  // Not all blocks can be combined. If one tile has a wide block, for example, all must have it.
  ReplaceIncompatibleBlocks(config);
}

// Returns the best order of the tiles. For two fused commands this is the best one for the first
// that is also possible for the second. For a single command `first` and `last` are the same.
TileWalkMode ChooseTileWalk(const TileLayerInfo& first, const TileEncodeConfig& config,
                            const TileLayerInfo& last) {
  const WalkTransferSizes sizes = ScaleSizesByTileOverlap(first, config);
  const auto possible = BuildIndexSequenceForLayer(last.traits, sizes);
  for (const uint8_t walk : BuildIndexSequenceForLayer(first.traits, sizes)) {
    if (llvm::is_contained(possible, walk)) return TileWalkMode{walk};
  }
  return TileWalkMode::Unset;
}

// Sets `blockFactor` if a convolution has wide blocks. The convolution engine then needs a multiple
// of the layer's stride.
void SetBlockFactor(const TileLayerInfo& info, TileEncodeConfig& config) {
  const auto* convolution = info.Find<qir::Conv2DBase>();
  if (!convolution || !config.blocks[0].IsWide()) return;
  const bool isWidest = config.blocks[0].id == Block::W32H16C1;
  config.blockFactor = {convolution->stride.width * (isWidest ? 4 : 2),
                        convolution->stride.height * (isWidest ? 2 : 1)};
}

bool HasTranspose(const CommandGroup& group) {
  return llvm::any_of(
      group, [](const TileLayerInfo& info) { return info.Find<qir::TransposeLayer>() != nullptr; });
}

// The tiles of each command of a group.
using Candidate = llvm::SmallVector<TileEncodeConfig, 2>;
// The blocks that each command of a group can have.
using BlockChoice = llvm::SmallVector<Blocks, 2>;

// Tries tile sizes for the result of the last command of a group. From such a size it derives what
// the commands read, checks the rules of the engines, and places the data in the buffers.
class TileSearch {
 public:
  TileSearch(const TilingSettings& settings, const CommandGroup& group, const TilingQuery& query,
             SearchStyle style)
      : target_(settings.target),
        group_(group),
        isThorough_(style == SearchStyle::Thorough),
        triesEachTile_(isThorough_ || HasTranspose(group)),
        factory_(group.back(), group.size() == 2, settings.mode) {
    for (const TileLayerInfo& info : group) {
      derivations_.emplace_back(target_, info);

      // The blocks in which the engines can compute the command, except for those that `query`
      // excludes. With `skipPitches`, blocks needn't suit the layout of the tensors in memory,
      // since the layout isn't known yet.
      Blocks& blocks = blocks_.emplace_back(GetValidBlockConfigs(
          target_, info, {.skipPitches = query.skipPitches, .isFused = group.size() == 2}));
      const bool excludesWide = query.excludeWideBlocks && info.first().block == NNSize{};
      llvm::erase_if(blocks, [&](const Block& block) {
        return (query.block && block.id != *query.block) || (excludesWide && block.IsWide());
      });
    }
  }

  // Returns false if not even the smallest tiles fit, so that there is nothing to search for.
  bool CanSucceed() const {
    return llvm::none_of(blocks_, [](const Blocks& blocks) { return blocks.empty(); }) &&
           (isThorough_ || llvm::any_of(factory_.GetSmallestTiles(), [this](const TileSize& tile) {
              return MayFit(tile, blocks_);
            }));
  }

  // Returns the first tiles that fit, or std::nullopt.
  std::optional<Candidate> FindAny() const {
    return FindFirst(Enlarges() ? factory_.MakeForEnlarging() : factory_.MakeGeneral());
  }

  // Returns a few good candidates, from which the best can be chosen. If there are none, returns
  // any tiles that fit. The result is empty if no tiles fit.
  std::vector<Candidate> FindGood() const {
    // First let the last tiles along an axis have other blocks than the rest, since they can be
    // smaller.
    for (const bool adaptsLastTiles : {true, false}) {
      auto candidates = FindOneOfEachKind(adaptsLastTiles);
      if (!candidates.empty()) return candidates;
    }
    auto found = FindFirst(Enlarges() ? factory_.MakeForEnlarging() : factory_.MakeByKind(kUnit));
    if (!found) found = FindAny();
    if (!found) return {};
    return {std::move(*found)};
  }

 private:
  static constexpr TileSize kUnit = {1, 1, 1};

  // Whether this is a resize that enlarges images on ZUNA 1.5. MakeForEnlarging has the tile sizes
  // for such a resize.
  bool Enlarges() const {
    const TileLayerInfo& info = group_.front();
    return target_ == TargetId::ZUNA_1_5 && info.first().Is<qir::ResizeBase>() &&
           info.output.w > info.input.w && info.output.h > info.input.h;
  }

  // Sets the tiles of all commands so that the last one's results have the size `tile`. Returns
  // false if that is impossible.
  bool Derive(const TileSize& tile, Candidate& candidate) const {
    candidate.resize(group_.size());
    TileEncodeConfig &first = candidate.front(), &last = candidate.back();
    if (!derivations_.back().Derive(tile, last)) return false;
    if (group_.size() == 2 && !derivations_.front().DeriveProducer(last, first)) return false;
    first.tileWalkMode = last.tileWalkMode = ChooseTileWalk(group_.front(), first, group_.back());
    return true;
  }

  // Sets `blockFactor` and `walkerMode`, which depend on the blocks.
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

  // Places the data of the tiles in the buffers. Returns false if there isn't enough room.
  bool Allocate(Candidate& candidate) const {
    if (group_.size() == 1) return AllocateBuffers(target_, group_[0], candidate[0]);
    return AllocateFusedBuffers(target_, group_[0], candidate[0], group_[1], candidate[1]);
  }

  // Tries the blocks of `choice` with the tiles of `derived`. All tiles of a command get the same
  // block. Returns the first combination for which `test` returns true, or std::nullopt if there is
  // none.
  template <typename F>
  std::optional<Candidate> TryBlocks(const BlockChoice& choice, const Candidate& derived,
                                     F&& test) const {
    for (const Block& first : choice.front()) {
      for (const Block& last : choice.back()) {
        if (choice.size() == 1 && last != first) continue;  // a single command has one block
        Candidate candidate = derived;
        candidate.front().blocks.fill(first);
        candidate.back().blocks.fill(last);
        SetModes(candidate);
        if (test(candidate)) return candidate;
      }
    }
    return std::nullopt;
  }

  // A quick test. If it returns false, tiles of this size don't fit the buffers. Larger tiles that
  // cut the result along the same axes don't fit then either. `common` has the blocks for all tiles
  // but the last ones along an axis.
  bool MayFit(const TileSize& tile, const BlockChoice& common) const {
    Candidate derived;
    return !Derive(tile, derived) ||
           (MayFitConfigurationBuffer(group_, derived) &&
            TryBlocks(common, derived,
                      [&](const Candidate& candidate) {
                        return shrbuf::MayFitShareBuffer(target_, group_, candidate);
                      }) &&
            TryBlocks(blocks_, derived, [&](const Candidate& candidate) {
              return MayFitConvolutionBuffer(target_, group_, candidate);
            }));
  }

  // Returns the first tiles that fit, with one block for all tiles of a command.
  std::optional<Candidate> FindFirst(TileGenerators generators) const {
    Candidate derived;
    for (TileGenerator& generator : generators) {
      while (!generator.isExhausted()) {
        bool isTooLarge = false;  // whether a block complies with the rules, but needs more room
        bool isWidthAtFault = false;  // whether the width breaks a rule with every block
        if (Derive(generator.tile(), derived)) {
          isWidthAtFault = !triesEachTile_;
          auto found = TryBlocks(blocks_, derived, [&](Candidate& candidate) {
            const TileVerdict verdict = CheckRules(candidate);
            isWidthAtFault &= verdict.failsW;
            if (!verdict.isValid) return false;
            isTooLarge = !Allocate(candidate);
            return !isTooLarge;
          });
          if (found) return found;
        }

        // Go on, and skip other sizes that are certainly too large.
        if (isTooLarge && !isThorough_) {
          generator.StepToFit([this](const TileSize& tile) { return MayFit(tile, blocks_); });
        } else if (isWidthAtFault) {
          generator.StepToNextWidth();
        } else {
          generator.Step();
        }
      }
    }
    return std::nullopt;
  }

  // Returns the first tiles that fit for each way to cut the result. With `adaptsLastTiles` the
  // last tiles along each axis can have other blocks than the rest.
  std::vector<Candidate> FindOneOfEachKind(bool adaptsLastTiles) const {
    llvm::SmallVector<Block, 2> preferred;
    for (size_t i = 0; i < group_.size(); ++i) {
      const TensorInfo& output = group_[i].last().output;
      preferred.push_back(adaptsLastTiles
                              ? GetCoveringBlock(blocks_[i], {output.w, output.h, output.c})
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
      auto found = FindWithBlocks(generator, preferred, adaptsLastTiles);
      if (!found) {
        // There are no tiles for one of the ways to cut. Then look for a single candidate, which
        // may be cut along all axes.
        candidates.clear();
        found = FindWithBlocks(factory_.MakeShrinkAll(kUnit)[0], preferred, adaptsLastTiles);
        if (found) candidates.push_back(std::move(*found));
        break;
      }
      candidates.push_back(std::move(*found));
    }
    return candidates;
  }

  // Returns the first tiles that fit if each command has its block of `preferred`.
  std::optional<Candidate> FindWithBlocks(TileGenerator generator, llvm::ArrayRef<Block> preferred,
                                          bool adaptsLastTiles) const {
    // The blocks for all tiles but the last ones along an axis. These are the preferred block and,
    // with `adaptsLastTiles`, wide blocks: if one of the last tiles gets a wide block, all tiles
    // get it.
    BlockChoice common = blocks_;
    for (size_t i = 0; i < group_.size(); ++i) {
      llvm::erase_if(common[i], [&](const Block& block) {
        return block != preferred[i] && !(adaptsLastTiles && block.IsWide());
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
        if (adaptsLastTiles) ChooseBlocksForLastTiles(group_[i], blocks_[i], candidate[i]);
      }
      SetModes(candidate);
      const TileVerdict verdict = CheckRules(candidate);
      if (verdict.isValid && Allocate(candidate)) return candidate;

      if (!verdict.isValid || triesEachTile_) {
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
  // Whether to try sizes that a quick search usually skips. A quick search also tries them if there
  // is a transpose. Since a transpose exchanges axes, it isn't certain then which axis breaks a
  // rule.
  const bool triesEachTile_;
  const TileGeneratorFactory factory_;
  llvm::SmallVector<TileDerivation, 2> derivations_;  // for each command
  BlockChoice blocks_;
};

// How many bytes commands read if the loop over the tiles along the channels is the outer or the
// inner one.
struct ReadBytes {
  uint64_t outer = 0, inner = 0;
};
ReadBytes CountReadBytes(const CommandGroup& commands, const Candidate& candidate) {
  ReadBytes bytes;
  for (size_t i = 0; i < commands.size(); ++i) {
    const auto sizes = ScaleSizesByTileOverlap(commands[i], candidate[i]);
    bytes.outer += uint64_t{sizes.outerInput} + sizes.outerWeight;
    bytes.inner += uint64_t{sizes.innerInput} + sizes.innerWeight;
  }
  return bytes;
}

// Returns the index of the candidate that reads the fewest bytes, with either order of the loops.
uint32_t FindLeastTraffic(const CommandGroup& commands, llvm::ArrayRef<Candidate> candidates) {
  ReadBytes fewest = {UINT64_MAX, UINT64_MAX};
  uint32_t bestOuter = 0, bestInner = 0;
  for (uint32_t i = 0; i < candidates.size(); ++i) {
    const ReadBytes bytes = CountReadBytes(commands, candidates[i]);
    if (bytes.outer < fewest.outer) {
      fewest.outer = bytes.outer;
      bestOuter = i;
    }
    if (bytes.inner < fewest.inner) {
      fewest.inner = bytes.inner;
      bestInner = i;
    }
  }
  return fewest.outer > fewest.inner ? bestInner : bestOuter;
}

// Returns the index of the candidate with which the command takes the fewest cycles, by an
// estimate. `placement` says whether its input and its output lie in memory on the chip.
uint32_t FindFewestCycles(const TilingSettings& settings, const TileLayerInfo& command,
                          llvm::ArrayRef<Candidate> candidates, Placement placement) {
  uint32_t best = 0, fewestCycles = UINT32_MAX;
  for (uint32_t i = 0; i < candidates.size(); ++i) {
    const uint32_t cycles =
        EstimateTilingCycles(command, candidates[i][0], placement, settings.rates);
    if (cycles >= fewestCycles) continue;
    fewestCycles = cycles;
    best = i;
  }
  return best;
}

// Returns whether the tiles are computed in wide blocks, which are for up to 4 channels.
bool HasWideBlocks(const Candidate& candidate) { return candidate[0].blocks[0].IsWide(); }

// Returns whether the tiles have all columns and channels of the result, but not all rows.
bool CutsOnlyRows(const Candidate& candidate) {
  const TileSize& counts = candidate[0].tileCount;
  return counts.w == 1 && counts.c == 1 && counts.h > 1;
}

// Returns whether the tiles of a single command are chosen by the time that they take, and not by
// the bytes that they read. That is so for convolutions, but not for those with a window of 1 x 1
// and few input channels.
bool IsChosenByTime(const TileLayerInfo& command) {
  constexpr uint32_t kFewInputChannels = 64;
  const auto* convolution = command.Find<qir::Conv2DLayer>();
  if (!convolution) return false;
  return convolution->window != NNSize{1, 1} || convolution->filter.c > kFewInputChannels;
}

// Returns the index of the candidate with the fewest cycles for each of four cases: the command's
// input and its output can each lie in memory on the chip or elsewhere.
std::array<uint32_t, 4> ChooseByTime(const TilingSettings& settings, const TileLayerInfo& command,
                                     llvm::ArrayRef<Candidate> candidates) {
  const auto find = [&](bool inputOnChip, bool outputOnChip) {
    return FindFewestCycles(settings, command, candidates, {inputOnChip, outputOnChip});
  };
  return {find(false, false), find(false, true), find(true, false), find(true, true)};
}

// Returns the index of the first candidate whose tiles have whole rows, or `otherwise` if there is
// none.
uint32_t FindWholeRows(llvm::ArrayRef<Candidate> candidates, uint32_t otherwise) {
  for (uint32_t i = 0; i < candidates.size(); ++i) {
    if (CutsOnlyRows(candidates[i])) return i;
  }
  return otherwise;
}

// Returns the indices of the best candidates for four cases: the command's input and its output can
// each lie in memory on the chip or elsewhere, which is decided later.
std::array<uint32_t, 4> ChooseCandidates(const TilingSettings& settings,
                                         const CommandGroup& commands,
                                         llvm::ArrayRef<Candidate> candidates) {
  const bool isSingle = commands.size() == 1;
  const bool hasWideBlocks = llvm::any_of(candidates, HasWideBlocks);
  // EstimateTilingCycles doesn't support all wide blocks, so it is only used if there are none.
  if (isSingle && !hasWideBlocks && IsChosenByTime(commands[0])) {
    return ChooseByTime(settings, commands[0], candidates);
  }

  uint32_t best = FindLeastTraffic(commands, candidates);
  // With wide blocks, prefer whole rows. This is a rule of thumb, and only matters for the speed.
  if (isSingle && hasWideBlocks) best = FindWholeRows(candidates, /*otherwise=*/best);
  return {best, best, best, best};
}

// Returns whether the commands can have common tiles. Two fused commands can't if the second one
// has a convolution or a pool with padding at the top or on the left.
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
  return search.CanSucceed() && search.FindAny();
}

// Returns the best ways to cut a command, or two fused ones, into tiles whose data fits the
// accelerator's buffers: a result for each command. Returns an empty vector if there are none.
std::vector<TilingResult> SearchTiles(const TilingSettings& settings, const CommandGroup& commands,
                                      SearchStyle style) {
  if (!CanShareTiles(commands)) return {};
  const TilingQuery query = {.skipPitches = false};
  const TileSearch search(settings, commands, query, style);
  if (!search.CanSucceed()) return {};
  auto candidates = search.FindGood();
  if (candidates.empty()) return {};

  const auto indices = ChooseCandidates(settings, commands, candidates);
  std::vector<TilingResult> results(commands.size());
  if (commands.size() == 1) {
    // A later pass chooses among the candidates.
    for (Candidate& candidate : candidates) results[0].candidates.push_back(candidate[0]);
    results[0].indices = indices;
    return results;
  }

  // For two fused commands, all indices are the same. The candidate has the tiles of both.
  const Candidate& best = candidates[indices[0]];
  for (size_t i = 0; i < results.size(); ++i) results[i].candidates = {best[i]};
  return results;
}

}  // namespace quiren::zuna::V1_X::tile
