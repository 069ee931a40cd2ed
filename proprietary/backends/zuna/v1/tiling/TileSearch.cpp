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

// The axes along which a tile is the last one.
struct LastAxes {
  bool operator==(const LastAxes&) const = default;

  bool x = false, y = false, c = false;
};

// Returns which of TileEncodeConfig::blocks is for the tiles that are the last ones along exactly
// these axes.
uint32_t GetBlockIndex(const LastAxes& last) { return last.x + 2 * last.y + 4 * last.c; }

// The engines compute a tile in blocks, such as 4 rows of 8 pixels with 16 channels. Returns the
// best of the shapes `valid` for the tiles that are the last ones along the axes `last`. `rest` has
// the extents of the last tiles, or 0 along axes where they are as large as the others.
Block ChooseBlock(const LastAxes& last, const TileSize& rest, const Blocks& valid,
                  const TileEncodeConfig& config) {
  const LastAxes smaller = {
      .x = last.x && rest.w != 0, .y = last.y && rest.h != 0, .c = last.c && rest.c != 0};
  if (smaller == last) {
    // A tile that is the last one along the axes `last` is smaller than the others along all of
    // these axes. Choose the shape with which the fewest blocks cover such a tile.
    const TileSize& usual = config.oTile;
    return GetCoveringBlock(valid, {.w = smaller.x ? rest.w : usual.w,
                                    .h = smaller.y ? rest.h : usual.h,
                                    .c = smaller.c ? rest.c : usual.c});
  }
  // Otherwise, take the shape that was chosen for tiles with the same rows and columns. Whether
  // there are fewer channels doesn't count then.
  return config.blocks[GetBlockIndex({.x = smaller.x, .y = smaller.y, .c = false})];
}

// Gives the last tiles along the channels the same blocks as the other tiles.
void UseSameBlocksAlongChannels(TileEncodeConfig& config) {
  for (const bool isLastX : {false, true}) {
    for (const bool isLastY : {false, true}) {
      const uint32_t others = GetBlockIndex({.x = isLastX, .y = isLastY, .c = false});
      const uint32_t last = GetBlockIndex({.x = isLastX, .y = isLastY, .c = true});
      config.blocks[last] = config.blocks[others];
    }
  }
}

// Changes the blocks of some tiles, since the accelerator doesn't support all combinations of
// blocks in a command.
void ReplaceIncompatibleBlocks(TileEncodeConfig& config) {
  // If a tile has a wide block, all tiles get it.
  const auto wide = llvm::find_if(config.blocks, [](const Block& block) { return block.IsWide(); });
  if (wide != config.blocks.end()) {
    const Block wideBlock = *wide;
    config.blocks.fill(wideBlock);
  }

  // If the command goes over all channels before the next rows or columns, the last tiles along the
  // channels need the same blocks as the others.
  const bool hasSeveralAlongChannels = config.tileCount.c != 1;
  if (WalksChannelsFirst(config) && hasSeveralAlongChannels) UseSameBlocksAlongChannels(config);
}

// All tiles have the same block so far. Gives the last tiles along each axis, which can be smaller
// than the others, the blocks that suit them best. If one of these is a wide block, all tiles get
// it. `valid` has the blocks that the command can use.
void ChooseBlocksForLastTiles(const TileLayerInfo& info, const Blocks& valid,
                              TileEncodeConfig& config) {
  // A depthwise convolution must have the same block for all tiles.
  if (info.traits.isDepthwise) return;

  const TensorInfo& output = info.last().output;
  const TileSize& tile = config.oTile;
  // The extents of the last tiles, or 0 along axes where they are as large as the others.
  const TileSize rest = {output.w % tile.w, output.h % tile.h, output.c % tile.c};
  const bool hasSmallerTiles = rest != TileSize{};
  if (!hasSmallerTiles) return;

  // For tiles that are the last ones along several axes, ChooseBlock can return the shape that was
  // chosen for fewer of these axes. So begin with the tiles that are the last ones along a single
  // axis.
  constexpr LastAxes kLastTiles[] = {{.x = true},
                                     {.y = true},
                                     {.c = true},
                                     {.x = true, .y = true},
                                     {.x = true, .c = true},
                                     {.y = true, .c = true},
                                     {.x = true, .y = true, .c = true}};
  for (const LastAxes& last : kLastTiles) {
    config.blocks[GetBlockIndex(last)] = ChooseBlock(last, rest, valid, config);
  }
  // A command can't have all combinations of blocks, so this replaces some blocks if need be.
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

// Sets `engineStride` if a convolution has wide blocks. The convolution engine then needs a
// multiple of the layer's stride.
void SetEngineStride(const TileLayerInfo& info, TileEncodeConfig& config) {
  const auto* convolution = info.Find<qir::Conv2DBase>();
  if (!convolution || !config.blocks[0].IsWide()) return;
  const bool isWidest = config.blocks[0].id == Block::W32H16C1;
  config.engineStride = {convolution->stride.width * (isWidest ? 4 : 2),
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

  // Returns false if a search is certainly in vain: if a command has no valid blocks or, unless the
  // search is thorough, if a quick test shows that not even the smallest tiles fit the buffers.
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

  // Whether this is a resize on ZUNA 1.5 that enlarges both the width and the height.
  // MakeForEnlarging has the tile sizes for such a resize.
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

  // Sets `engineStride` and `walkerMode`, which depend on the blocks.
  void SetModes(Candidate& candidate) const {
    for (size_t i = 0; i < group_.size(); ++i) {
      const CommandRole role = group_.size() == 1 ? CommandRole::Single
                               : i == 0           ? CommandRole::Producer
                                                  : CommandRole::Consumer;
      SetEngineStride(group_[i], candidate[i]);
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

  // Places the data of the tiles in the buffers. Returns false if there is no place for some of it.
  bool Allocate(Candidate& candidate) const {
    if (group_.size() == 1) return AllocateBuffers(target_, group_[0], candidate[0]);
    return AllocateFusedBuffers(target_, group_[0], candidate[0], group_[1], candidate[1]);
  }

  // Tries the blocks of `choice` with the tiles of `derived`. All tiles of a command get blocks of
  // the same shape. Returns the first combination for which `test` returns true, or std::nullopt if
  // there is none.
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

  // Returns the first tiles that fit, or std::nullopt. All tiles of a command are computed in
  // blocks of the same shape.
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

        // Go on, and skip other sizes that are too large, or whose width breaks a rule.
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

  // Returns the first tiles that fit for each way to cut the result. If one of the ways has none,
  // returns at most one candidate instead, which may be cut along all axes. With `adaptsLastTiles`,
  // the last tiles along each axis can have other blocks than the rest.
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

  // Returns the first tiles that fit if each command has its block of `preferred`. With
  // `adaptsLastTiles`, ChooseBlocksForLastTiles can replace this block.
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
  // Whether to try some tile sizes that a quick search usually skips, such as the other sizes with
  // a width that has broken a rule. If there is a transpose, a quick search tries them, too: a
  // transpose exchanges axes, so it isn't certain that the width was at fault.
  const bool triesEachTile_;
  const TileGeneratorFactory factory_;
  llvm::SmallVector<TileDerivation, 2> derivations_;  // for each command
  BlockChoice blocks_;
};

// Estimates, only for comparisons, of how much commands read if they go over the tiles of all rows
// and columns first, or over those of all channels first.
struct ReadBytes {
  uint64_t pixelsFirst = 0, channelsFirst = 0;
};
ReadBytes CountReadBytes(llvm::ArrayRef<TileLayerInfo> commands, const Candidate& candidate) {
  ReadBytes bytes;
  for (size_t i = 0; i < commands.size(); ++i) {
    const auto sizes = ScaleSizesByTileOverlap(commands[i], candidate[i]);
    bytes.pixelsFirst += uint64_t{sizes.outerInput} + sizes.outerWeight;
    bytes.channelsFirst += uint64_t{sizes.innerInput} + sizes.innerWeight;
  }
  return bytes;
}

// Returns the index of the candidate that reads the least, by an estimate. There are two orders of
// its tiles: all rows and columns first (pixelsFirst), or all channels first. The better one
// counts.
uint32_t FindLeastTraffic(llvm::ArrayRef<TileLayerInfo> commands,
                          llvm::ArrayRef<Candidate> candidates) {
  ReadBytes fewest = {UINT64_MAX, UINT64_MAX};
  uint32_t bestPixelsFirst = 0, bestChannelsFirst = 0;
  for (uint32_t i = 0; i < candidates.size(); ++i) {
    const ReadBytes bytes = CountReadBytes(commands, candidates[i]);
    if (bytes.pixelsFirst < fewest.pixelsFirst) {
      fewest.pixelsFirst = bytes.pixelsFirst;
      bestPixelsFirst = i;
    }
    if (bytes.channelsFirst < fewest.channelsFirst) {
      fewest.channelsFirst = bytes.channelsFirst;
      bestChannelsFirst = i;
    }
  }
  return fewest.channelsFirst < fewest.pixelsFirst ? bestChannelsFirst : bestPixelsFirst;
}

// Returns the index of the candidate with which a single command takes the fewest cycles, by an
// estimate. `placement` says whether its input and its output lie in memory on the chip.
uint32_t FindFewestCycles(const TilingSettings& settings, const TileLayerInfo& command,
                          llvm::ArrayRef<Candidate> candidates, Placement placement) {
  uint32_t best = 0, fewestCycles = UINT32_MAX;
  for (uint32_t i = 0; i < candidates.size(); ++i) {
    // A candidate has an element for each command, and here there is only one command.
    const TileEncodeConfig& tiles = candidates[i][0];
    const uint32_t cycles = EstimateTilingCycles(command, tiles, placement, settings.rates);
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
// the bytes that they read, provided that there are no wide blocks. That is so for plain
// convolutions, but not for those with a window of 1 x 1 and few input channels.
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

// Returns the index of the first candidate that is cut into several tiles of whole rows, or
// `otherwise` if there is none.
uint32_t FindWholeRows(llvm::ArrayRef<Candidate> candidates, uint32_t otherwise) {
  for (uint32_t i = 0; i < candidates.size(); ++i) {
    if (CutsOnlyRows(candidates[i])) return i;
  }
  return otherwise;
}

// Returns the index of the best candidate for a single command, for each of four cases: its input
// and its output can each lie in memory on the chip or elsewhere, which is decided later.
std::array<uint32_t, 4> ChooseCandidates(const TilingSettings& settings,
                                         const TileLayerInfo& command,
                                         llvm::ArrayRef<Candidate> candidates) {
  // For some convolutions, choose the candidate that takes the least time. This can depend on
  // whether the input and the output lie on the chip. Times aren't compared if there are wide
  // blocks, since EstimateTilingCycles doesn't support the widest of them, W32H16C1.
  const bool hasWideBlocks = llvm::any_of(candidates, HasWideBlocks);
  if (!hasWideBlocks && IsChosenByTime(command)) {
    return ChooseByTime(settings, command, candidates);
  }

  // Otherwise, choose the same candidate wherever the input and the output lie: the one that reads
  // the fewest bytes or, by a rule of thumb for wide blocks, the first one with whole rows.
  uint32_t best = FindLeastTraffic(command, candidates);
  if (hasWideBlocks) best = FindWholeRows(candidates, /*otherwise=*/best);
  return {best, best, best, best};
}

// Returns all candidates for a single command, and which of them are the best.
std::vector<TilingResult> GetResultForSingle(const TilingSettings& settings,
                                             const TileLayerInfo& command,
                                             llvm::ArrayRef<Candidate> candidates) {
  std::vector<TilingResult> results(1);
  results[0].indices = ChooseCandidates(settings, command, candidates);
  for (const Candidate& candidate : candidates) results[0].candidates.push_back(candidate[0]);
  return results;
}

// Returns a result for each of two fused commands, with the best tiles for both together.
std::vector<TilingResult> GetResultsForPair(const CommandGroup& commands,
                                            llvm::ArrayRef<Candidate> candidates) {
  const Candidate& best = candidates[FindLeastTraffic(commands, candidates)];
  std::vector<TilingResult> results(2);
  results[0].candidates = {best[0]};
  results[1].candidates = {best[1]};
  return results;
}

// Returns whether their padding allows the commands to have common tiles. Two fused commands can't
// if the convolution of the second one has padding at the top or on the left. Without a
// convolution, the padding of its pool counts.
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

// Returns how a command, or each of two fused ones, is best cut into tiles whose data fits the
// accelerator's buffers. Returns an empty vector if there are no such tiles.
std::vector<TilingResult> SearchTiles(const TilingSettings& settings, const CommandGroup& commands,
                                      SearchStyle style) {
  if (!CanShareTiles(commands)) return {};  // only two fused commands can fail this test
  // The pitches of the tensors, which say how far apart pixels lie in memory, are known now. So
  // don't skip the test whether blocks suit them.
  const TilingQuery query = {.skipPitches = false};
  const TileSearch search(settings, commands, query, style);
  if (!search.CanSucceed()) return {};

  const std::vector<Candidate> candidates = search.FindGood();
  if (candidates.empty()) return {};
  const bool isFused = commands.size() == 2;
  return isFused ? GetResultsForPair(commands, candidates)
                 : GetResultForSingle(settings, commands[0], candidates);
}

}  // namespace quiren::zuna::V1_X::tile
