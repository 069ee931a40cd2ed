#include "proprietary/backends/zuna/v1/tiling/TileRules.h"

#include <algorithm>
#include <cmath>

#include "proprietary/backends/zuna/Transpose.h"

namespace quiren::zuna::V1_X::tile {
namespace {

using compiler::TargetId;

constexpr uint32_t kMaxTileCount = 255;  // along each axis

// Returns the fewest channels that a block of the command has.
uint32_t GetShallowestBlock(const TileEncodeConfig& config) {
  uint32_t depth = config.blocks[0].c;
  for (const Block& block : config.blocks) depth = std::min(depth, block.c);
  return depth;
}

// Checks whether tiles comply with the accelerator's rules. Goes on when a rule is broken, so that
// the verdict names every axis along which the tiles need another size.
class Checker {
 public:
  Checker(TargetId::Kind target, const TileLayerInfo& info, const TileEncodeConfig& config)
      : target_(target), info_(info), config_(config), counts_(config.tileCount) {}

  // Returns whether the tiles comply with the rules. If not, the verdict can name axes along which
  // they should get another size.
  TileVerdict Check() {
    RequireW(counts_.w <= kMaxTileCount);
    RequireH(counts_.h <= kMaxTileCount);
    RequireC(counts_.c <= kMaxTileCount);
    if (counts_.w != 1 || counts_.h != 1) CheckPaddings();

    // If a transpose exchanges columns and channels, `oTile` has the extents after this exchange.
    // But `oModifier.right` and `tileCount` are about the axes before it: the columns before the
    // exchange are the channels of `oTile`, and the other way round.
    const MemberInfo* transpose = info_.Find<qir::TransposeLayer>();
    const bool swapsChannels = transpose && (transpose->transposeCode & kSwapsChannels);
    if (!info_.traits.isResize) {
      CheckModifier(config_.oModifier, config_.oTile.h,
                    swapsChannels ? config_.oTile.c : config_.oTile.w);
      CheckModifier(config_.cModifier, config_.cTile.h, config_.cTile.w);
      CheckModifier(config_.iModifier, config_.iTile.h, config_.iTile.w);
    }
    RequireC(counts_.c <= 1 || (swapsChannels ? config_.oTile.w : config_.oTile.c) % 16 == 0);

    for (const MemberInfo& member : info_.members) CheckMember(member);
    if (config_.blocks[0].id == Block::W32H16C1) {
      RequireW((config_.oTile.w | config_.oModifier.right | config_.oModifier.left) % 2 == 0);
    }
    return verdict_;
  }

 private:
  // Mark the tiles as invalid if `holds` is false, which means that they break a rule. RequireW
  // then also notes that they should get another width, RequireH another height, and RequireC
  // another number of channels.
  void Require(bool holds) { verdict_.isValid &= holds; }
  void RequireW(bool holds) {
    Require(holds);
    verdict_.failsW |= !holds;
  }
  void RequireH(bool holds) {
    Require(holds);
    verdict_.failsH |= !holds;
  }
  void RequireC(bool holds) {
    Require(holds);
    verdict_.failsC |= !holds;
  }

  // Only the first tile along an axis may reach into the padding before the input, and only the
  // last one into the padding behind it. `tile` has the extents that a tile reads of the member's
  // input, and `step` the distance to the next tile.
  void CheckPadding(const MemberInfo& member, const TileSize& tile, const TileSize& step) {
    const auto isPaddingInOuterTiles = [](uint32_t count, uint32_t paddingBefore,
                                          uint32_t paddingBehind, uint32_t input, uint32_t inserted,
                                          uint32_t tileExtent, uint32_t tileStep) {
      if (count <= 1) return true;
      const uint32_t inputExtent = input + (input - 1) * inserted;
      const uint32_t endOfLastButOne = (count - 2) * tileStep + tileExtent;
      return paddingBefore <= tileStep &&
             (paddingBehind == 0 || inputExtent + paddingBefore >= endOfLastButOne);
    };
    const auto& [top, right, bottom, left] = member.padding;
    RequireW(isPaddingInOuterTiles(counts_.w, left, right, member.input.w, member.inserted.width,
                                   tile.w, step.w));
    RequireH(isPaddingInOuterTiles(counts_.h, top, bottom, member.input.h, member.inserted.height,
                                   tile.h, step.h));
  }

  // Checks that only the first and the last tiles along an axis read padding. This rule applies to
  // the padding of the command's convolution, and to that of its pool.
  void CheckPaddings() {
    const auto* convolution = info_.Find<qir::Conv2DBase>();
    const auto* pool = info_.Find<qir::Pool2DBase>();
    // If the command's only layer is a convolution or a pool, its padding must pass both tests
    // below: the one for convolutions and the one for pools. So let both pointers point to this
    // layer.
    if (info_.members.size() == 1) convolution = pool = convolution ? convolution : pool;
    if (convolution && convolution->Is<qir::TransposeConv2DVariant>()) {
      CheckPadding(*convolution, config_.window, config_.windowStep);
    } else if (convolution) {
      CheckPadding(*convolution, config_.iTile, config_.iStep);
    }
    if (pool) CheckPadding(*pool, config_.cTile, config_.cStep);
  }

  // The tiles at the edges are smaller than the others by `modifier`, but must not be empty.
  void CheckModifier(const NNPadding& modifier, uint32_t height, uint32_t width) {
    RequireH(modifier.top < height && modifier.bottom < height);
    RequireW(modifier.left < width && modifier.right < width);
  }

  // Checks the rules for one of the layers that the command computes.
  void CheckMember(const MemberInfo& member) {
    if (member.Is<qir::FullyConnectedLayer>()) {
      const Block& block = config_.blocks[0];
      const TileSize &i = config_.iTile, &c = config_.cTile, &o = config_.oTile;
      RequireC(TileSize{block.w, block.h, block.c} == o);
      RequireW(i.w == 1 && i.h == 1 && c.w == 1 && c.h == 1 && o.w == 1 && o.h == 1);
    } else if (member.Is<qir::TransposeConv2DVariant>()) {
      // The values of the input must lie at the same places of each tile, with the same zeros
      // between them. So the step from tile to tile must be a multiple of the stride, too. It is
      // smaller than the tile if a pool or a further convolution has windows that overlap. Along an
      // axis with a single tile, there is no step.
      const TileSize step = {counts_.w > 1 ? config_.cStep.w : 0,
                             counts_.h > 1 ? config_.cStep.h : 0};
      RequireMultiples(config_.cTile, member.GetTransposedStride());
      RequireMultiples(step, member.GetTransposedStride());
    } else if (member.Is<qir::DepthwiseConv2DLayer>()) {
      Require(config_.oTile.c >= info_.output.c);
    } else if (member.Is<qir::Pool2DBase>()) {
      CheckPool(member);
    } else if (member.Is<qir::DepthToSpaceLayer>()) {
      RequireMultiples(config_.oTile, member.block);
    } else if (member.block != NNSize{}) {
      RequireMultiples(config_.cTile, member.block);
    } else if (member.Is<qir::ResizeBase>() && target_ == TargetId::ZUNA_1_5) {
      CheckResize(member);
    }
  }

  // Checks that `tile.w` is a multiple of `unit.width`, and `tile.h` a multiple of `unit.height`.
  void RequireMultiples(const TileSize& tile, NNSize unit) {
    RequireW(tile.w % unit.width == 0);
    RequireH(tile.h % unit.height == 0);
  }

  // Checks the rules for the size of a pool's tiles.
  void CheckPool(const MemberInfo& pool) {
    const TileSize& tile = config_.cTile;
    if (!pool.isGlobalOnlyPool) {
      // This pool doesn't need the engine's global mode: the engine moves its window over the
      // image. A tile must have room for the window and all of the padding.
      RequireW(tile.w >= pool.window.width + pool.padding.left + pool.padding.right);
      RequireH(tile.h >= pool.window.height + pool.padding.top + pool.padding.bottom);
    } else if (config_.oTile.c > GetShallowestBlock(config_)) {
      // This pool needs the engine's global mode, and its tiles have more channels than a block. On
      // ZUNA 1.5, such tiles are invalid, and should get fewer channels. On later versions, they
      // are only valid if they have all rows and columns.
      const bool isZuna15 = target_ == TargetId::ZUNA_1_5;
      RequireC(!isZuna15);
      RequireW(isZuna15 || (counts_.w == 1 && counts_.h == 1));
    }
  }

  // Checks rules for the tiles of a resize. Only ZUNA 1.5 has these rules.
  void CheckResize(const MemberInfo& resize) {
    const TileSize &tile = config_.cTile, &step = config_.cStep;
    const TensorInfo &input = info_.input, &output = info_.output;

    // The last tile must cover at least one pixel of the input.
    const auto coversPixel = [](uint32_t inputExtent, uint32_t outputExtent, uint32_t count,
                                uint32_t tileStep, double scale) {
      return inputExtent == 1 || (outputExtent - (count - 1) * tileStep) * scale >= 1;
    };
    RequireW(coversPixel(input.w, output.w, counts_.w, step.w ? step.w : tile.w, config_.scaleX));
    RequireH(coversPixel(input.h, output.h, counts_.h, step.h ? step.h : tile.h, config_.scaleY));

    // A resize computes each pixel of its result from a position in its input. These positions are
    // `scale` pixels apart. If the layer also crops a box, the last position must lie beyond the
    // last pixel of the box, if only by a fraction of a pixel. Check this for the highest and the
    // widest box.
    if (resize.Is<qir::CropAndResizeLayer>()) {
      const auto reachesLast = [](double scale, uint32_t outputExtent, float box,
                                  uint32_t inputExtent) {
        return scale * (outputExtent - 1) > std::ceil(box * static_cast<float>(inputExtent - 1));
      };
      Require(reachesLast(config_.scaleY, output.h, resize.highestBox, input.h) &&
              reachesLast(config_.scaleX, output.w, resize.widestBox, input.w));
    }

    // A tile must have all rows of the result if both width and height are enlarged, or if the
    // input has a single row. It must have all columns of the result if the input has a single
    // column.
    const bool enlarges = config_.scaleX < 1 && config_.scaleY < 1;
    RequireH((!enlarges && input.h != 1) || tile.h == output.h);
    RequireW(input.w != 1 || tile.w == output.w);
  }

  const TargetId::Kind target_;
  const TileLayerInfo& info_;
  const TileEncodeConfig& config_;
  const TileSize& counts_;
  TileVerdict verdict_;
};

// Returns whether the command has a convolution and then a pool that needs the engine's global
// mode. The command's tiles must also have all rows and columns, and more channels than a block.
// Always returns false for ZUNA 1.5, which can't have such tiles.
bool IsDeepGlobalPool(TargetId::Kind target, const TileLayerInfo& info,
                      const TileEncodeConfig& config) {
  return target != TargetId::ZUNA_1_5 && info.traits.isGlobalOnlyPool &&
         info.traits.isConvolution && config.tileCount.w == 1 && config.tileCount.h == 1 &&
         config.oTile.c > GetShallowestBlock(config);
}

}  // namespace

TileVerdict CheckTileRules(TargetId::Kind target, const TileLayerInfo& info,
                           const TileEncodeConfig& config) {
  return Checker(target, info, config).Check();
}

// Returns an order in which the engines can go over the blocks of a tile. XYC, for instance, means
// first over the columns, then over the rows, and then over the channels.
BlkWalkerMode ChooseWalkerMode(TargetId::Kind target, const TileLayerInfo& info,
                               const TileEncodeConfig& config, CommandRole role) {
  const LayerTraits& traits = info.traits;
  if (role == CommandRole::Producer) {
    if (traits.isConvolution) return traits.isElementWise ? BlkWalkerMode::XCY : BlkWalkerMode::XYC;
    return traits.isResize ? BlkWalkerMode::CXY : BlkWalkerMode::XCY;
  }
  if (IsDeepGlobalPool(target, info, config)) return BlkWalkerMode::XYC;
  return traits.isPool ? BlkWalkerMode::XCY : BlkWalkerMode::CXY;
}

}  // namespace quiren::zuna::V1_X::tile
