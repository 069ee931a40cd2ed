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

// Returns the element of `blocks` that has to be repeated the fewest times to cover the tile.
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

// Returns the index in TileEncodeConfig::blocks for tiles that are the last ones along the axes
// `last`, and only along these. For example, blocks[3] is for tiles that are the last ones along x
// and y, but not along the channels.
uint32_t GetBlockIndex(const LastAxes& last) { return last.x + 2 * last.y + 4 * last.c; }

// Returns the block for the tiles that are the last ones along `lastAxes`. The engines compute
// these tiles in blocks of this shape, such as 4 rows of 8 pixels with 16 channels. `remainder` has
// the extents of the last tiles, or 0 along axes where they are as large as the other tiles. For
// example, `remainder.w` is 4 if tiles of 8 columns cover 20 columns. `valid` has the blocks that
// the command can use.
Block ChooseBlock(const LastAxes& lastAxes, const TileSize& remainder, const Blocks& valid,
                  const TileEncodeConfig& config) {
  const LastAxes smallerAxes = {.x = lastAxes.x && remainder.w != 0,
                                .y = lastAxes.y && remainder.h != 0,
                                .c = lastAxes.c && remainder.c != 0};
  if (smallerAxes != lastAxes) {
    // Along at least one axis in `lastAxes`, the last tile is as large as the tiles before it.
    // `config.blocks` already has a block for tiles with the width and height of the last tile, so
    // use this block.
    return config.blocks[GetBlockIndex({.x = smallerAxes.x, .y = smallerAxes.y, .c = false})];
  }

  // The last tiles are smaller than the other tiles along each axis in `lastAxes`. Calculate their
  // size, and choose the shape of block that covers such a tile with the fewest blocks.
  TileSize tile = config.oTile;
  if (lastAxes.x) tile.w = remainder.w;
  if (lastAxes.y) tile.h = remainder.h;
  if (lastAxes.c) tile.c = remainder.c;
  return GetCoveringBlock(valid, tile);
}

// Changes the blocks of the last tiles along the channels. Such a tile gets the block of the tiles
// before it, which have the same rows and columns, but other channels.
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

  // Some commands compute all tiles along the channels before they go on to the next rows or
  // columns. Then the last of these tiles gets the same block as the others.
  const bool hasSeveralAlongChannels = config.tileCount.c != 1;
  if (WalksChannelsFirst(config) && hasSeveralAlongChannels) UseSameBlocksAlongChannels(config);
}

// Chooses the blocks of the last tiles along each axis, which can be smaller than the other tiles.
// Before the call, all tiles have the same block. `valid` has the blocks that the command can use.
void ChooseBlocksForLastTiles(const TileLayerInfo& info, const Blocks& valid,
                              TileEncodeConfig& config) {
  // All tiles of a depthwise convolution must have the same block. They already do, so change
  // nothing.
  if (info.traits.isDepthwise) return;

  const TensorInfo& output = info.last().output;
  const TileSize& tile = config.oTile;
  // The extents of the last tiles, or 0 along axes where they are as large as the others.
  const TileSize remainder = {output.w % tile.w, output.h % tile.h, output.c % tile.c};
  const bool hasSmallerTiles = remainder != TileSize{};
  if (!hasSmallerTiles) return;

  // The order matters, since ChooseBlock can reuse a block that it has chosen before. For example,
  // the last tile along both x and y can get the same block as the last tiles along x.
  constexpr LastAxes kLastTiles[] = {{.x = true},
                                     {.y = true},
                                     {.c = true},
                                     {.x = true, .y = true},
                                     {.x = true, .c = true},
                                     {.y = true, .c = true},
                                     {.x = true, .y = true, .c = true}};
  for (const LastAxes& lastAxes : kLastTiles) {
    config.blocks[GetBlockIndex(lastAxes)] = ChooseBlock(lastAxes, remainder, valid, config);
  }

  // Each block suits its tiles now, but the accelerator doesn't support all combinations of blocks.
  // If one tile has a wide block, for example, all tiles get it.
  ReplaceIncompatibleBlocks(config);
}

// Returns the order in which the tiles are computed. Two fused commands, `first` and `last`, have
// the same order: the best one for `first` among those that are possible for `last`. Returns
// TileWalkMode::Unset if there is none. For a single command, `first` and `last` are both this
// command.
TileWalkMode ChooseTileWalk(const TileLayerInfo& first, const TileEncodeConfig& config,
                            const TileLayerInfo& last) {
  const WalkTransferSizes sizes = ScaleSizesByTileOverlap(first, config);
  const auto possible = BuildIndexSequenceForLayer(last.traits, sizes);
  for (const uint8_t walk : BuildIndexSequenceForLayer(first.traits, sizes)) {
    if (llvm::is_contained(possible, walk)) return TileWalkMode{walk};
  }
  return TileWalkMode::Unset;
}

// If a convolution has wide blocks, sets `engineStride`, the stride in its command, to a multiple
// of the layer's stride. With blocks of the shape W16H8C4, for example, the horizontal stride is
// doubled.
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
// For each command of a group, the shapes of blocks that its tiles can have, such as 4 rows of 8
// pixels with 16 channels.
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

  // Returns false if a search certainly can't find any tiles. This is so if a command has no valid
  // blocks, or if even the smallest tiles are too large for the buffers. Only a quick search tests
  // the size of the smallest tiles.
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
    // In the first round, the last tiles along an axis can have blocks of another shape than the
    // other tiles. If no tiles fit, there is a second round, in which all tiles of a command have
    // the same block.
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

  // A quick test. If it returns false, tiles of this size are too large for the buffers. Larger
  // tiles are then too large as well if they cut the result along the same axes. For example, if 4
  // of 16 rows are too large, so are 8 rows, but a tile with all 16 rows may fit. `common` has the
  // blocks that most tiles of each command can have. Only the last tiles along an axis can have
  // others.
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

  // Tries one or several ways to cut the result, such as tiles of whole rows or tiles of whole
  // columns. Normally, returns a candidate for each way: the first tiles that fit. But if no tiles
  // fit for one of the ways, returns at most one candidate in total. Its tiles can be smaller than
  // the result along all axes. With `adaptsLastTiles`, the last tiles along each axis can have
  // blocks of another shape than the other tiles.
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
        // No tiles of this generator fit. So drop the candidates of the other generators, and
        // search for a single candidate with MakeShrinkAll. It can cut the result along all axes.
        candidates.clear();
        found = FindWithBlocks(factory_.MakeShrinkAll(kUnit)[0], preferred, adaptsLastTiles);
        if (found) candidates.push_back(std::move(*found));
        break;
      }
      candidates.push_back(std::move(*found));
    }
    return candidates;
  }

  // Returns the first tiles of `generator` that fit, or std::nullopt. `preferred` has one block for
  // each command. All tiles of the command get this block. But if `adaptsLastTiles` is true,
  // ChooseBlocksForLastTiles can then choose other blocks for the last tiles along each axis. If
  // one of these blocks is wide, all tiles of the command get it.
  std::optional<Candidate> FindWithBlocks(TileGenerator generator, llvm::ArrayRef<Block> preferred,
                                          bool adaptsLastTiles) const {
    // Collect the blocks of ordinary tiles, which aren't the last ones along any axis. Normally,
    // they have the preferred block. But with `adaptsLastTiles`, they can also have a wide block:
    // if ChooseBlocksForLastTiles chooses a wide block for one tile, all tiles get it.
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
  // Whether to try tile sizes that a quick search normally skips. For example, if tiles with 5
  // columns break a rule for the width, FindFirst normally goes on to the next width at once. But
  // if a command has a transpose, the rule can be about another axis of the result. Then another
  // height or number of channels can help, so even a quick search must try them.
  const bool triesEachTile_;
  const TileGeneratorFactory factory_;
  llvm::SmallVector<TileDerivation, 2> derivations_;  // for each command
  BlockChoice blocks_;
};

// Estimates of how many bytes commands read, for two orders of their tiles. With `pixelsFirst`, a
// command computes the tiles of all rows and columns before it goes on to the next channels. With
// `channelsFirst`, it computes the tiles of all channels before it goes on to the next rows or
// columns.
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

// Returns whether the best tiles for a single command are those that take the least time.
// Otherwise, the best ones are those that read the fewest bytes. Returns true for plain
// convolutions, except for those with a window of 1 x 1 and few input channels. ChooseCandidates
// has another rule for wide blocks.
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
  // The engines compute a tile in blocks. If a candidate has wide blocks, of 16 or 32 columns, a
  // rule of thumb prefers tiles that consist of whole rows of the result.
  if (llvm::any_of(candidates, HasWideBlocks)) {
    const uint32_t leastTraffic = FindLeastTraffic(command, candidates);
    const uint32_t best = FindWholeRows(candidates, /*otherwise=*/leastTraffic);
    return {best, best, best, best};
  }

  // For most plain convolutions, choose the fastest candidate. Which one this is can depend on
  // whether the input and the output lie on the chip, so choose one for each of the four cases.
  if (IsChosenByTime(command)) return ChooseByTime(settings, command, candidates);

  // For other commands, choose the candidate that reads the fewest bytes, by an estimate. This is
  // the same one in all four cases, wherever the input and the output lie.
  const uint32_t best = FindLeastTraffic(command, candidates);
  return {best, best, best, best};
}

// Returns a vector with one element, the result for a single command. The result has all
// candidates, and the indices of the best ones.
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

// Returns whether the padding of two fused commands allows them to be computed tile by tile
// together. The convolution of the second command must have no padding at the top or on the left.
// If the second command has a pool but no convolution, this rule applies to the pool. Returns true
// for a single command.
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
  // The search must also check the pitches of the tensors, which say how far apart their pixels lie
  // in memory.
  const TilingQuery withPitchCheck = {.skipPitches = false};
  const TileSearch search(settings, commands, withPitchCheck, style);
  if (!search.CanSucceed()) return {};

  const std::vector<Candidate> candidates = search.FindGood();
  if (candidates.empty()) return {};
  const bool isFused = commands.size() == 2;
  return isFused ? GetResultsForPair(commands, candidates)
                 : GetResultForSingle(settings, commands[0], candidates);
}

}  // namespace quiren::zuna::V1_X::tile
