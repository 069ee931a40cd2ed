#include "proprietary/backends/zuna/v3/TileCfg.h"

#include <algorithm>
#include <cmath>

#include "common/Arithmetic.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;

// A TileSeries along one axis: `first` and `next` are extents, `second` is where the second tile
// begins.
struct AxisTiles {
  uint32_t first = 0, next = 0, second = 0, step = 0;
};
AxisTiles GetAxis(const TileSeries& tiles, uint32_t TileSize::*axis) {
  return {tiles.first.*axis, tiles.next.*axis, tiles.secondStart.*axis, tiles.step.*axis};
}
void SetAxis(TileSeries& tiles, uint32_t TileSize::*axis, const AxisTiles& values) {
  tiles.first.*axis = values.first;
  tiles.next.*axis = values.next;
  tiles.secondStart.*axis = values.second;
  tiles.step.*axis = values.step;
}

// The parameters of a layer along one axis.
struct AxisParameters {
  uint32_t kernel, stride, dilation;
  uint32_t leading, trailing;  // padding
  double scale;                // of a resize
  uint32_t input;              // extent
};
AxisParameters GetParameters(const TileCtx& layer, uint32_t TileSize::*axis) {
  if (axis == &TileSize::h) {
    return {layer.kernel.height,  layer.stride.height, layer.dilation.height, layer.padding.top,
            layer.padding.bottom, layer.scaleY,        layer.input.h};
  }
  return {layer.kernel.width,  layer.stride.width, layer.dilation.width, layer.padding.left,
          layer.padding.right, layer.scaleX,       layer.input.w};
}

bool IsDilated(Kind kind) {
  return kind == Kind::DilatedConv || kind == Kind::DilatedDepthwise || kind == Kind::DilatedConv3D;
}

// The functions below return what the tiles of an output read along one axis.

// For layers that read one element for each element of the output.
AxisTiles ReadSame(AxisTiles tiles, uint32_t padding) {
  tiles.second -= padding;
  return tiles;
}

// For convolutions and pools.
AxisTiles ReadWindows(const AxisTiles& tiles, const AxisParameters& layer, bool isDilated,
                      uint32_t history) {
  const auto read = [&](uint32_t count) {
    if (count == 0) return 0u;
    return isDilated ? count + (layer.kernel - 1) * layer.dilation
                     : layer.kernel + (count - 1) * layer.stride;
  };
  // The second tile doesn't read what it takes over from the first one.
  const int64_t second = int64_t{layer.stride} * tiles.second - layer.leading + history;
  return {.first = read(tiles.first),
          .next = tiles.next == 0 ? 0 : read(tiles.next) - (isDilated ? 0 : history),
          .second = static_cast<uint32_t>(std::max<int64_t>(second, 0)),
          .step = tiles.step * layer.stride};
}

// For transposed convolutions, which make `stride` elements for each element that they read.
AxisTiles ReadSpread(const AxisTiles& tiles, const AxisParameters& layer) {
  const auto read = [&](uint32_t count) {
    return count == 0 ? 0 : layer.kernel + count / layer.stride - 1;
  };
  const uint32_t second = tiles.second / layer.stride;
  return {.first = read(tiles.first),
          .next = read(tiles.next),
          .second = second - std::min(second, layer.leading),
          .step = tiles.step / layer.stride};
}

// For resizes that read memory. Returns as many rows or columns as a tile can need, whatever
// fraction of an input row or column it begins at.
AxisTiles ReadScaled(const AxisTiles& tiles, double scale) {
  const auto read = [&](uint32_t count) {
    return count == 0 ? 0 : SaturatingCast<uint32_t>(std::floor(scale * (count - 1)) + 3);
  };
  // Neighbouring tiles share a row or column, between which values are interpolated.
  const auto advance = [](uint32_t extent) { return extent > 1 ? extent - 1 : extent; };
  const uint32_t first = read(tiles.first), next = read(tiles.next);
  return {first, next, advance(first), advance(next)};
}

// For resizes that read what another step makes. Returns just the rows or columns between which
// each tile interpolates.
AxisTiles ReadScaledExactly(const AxisTiles& tiles, const AxisParameters& layer) {
  const auto read = [&](uint32_t count, uint32_t begin) {
    if (count == 0) return 0u;
    const double last = std::floor(layer.scale * (count - 1.0 + begin)) + 1;
    const double extent = std::min(layer.input - 1.0, last) - std::floor(layer.scale * begin) + 1;
    return std::min(std::max(SaturatingCast<uint32_t>(extent), 2u), layer.input);
  };
  return {.first = read(tiles.first, 0),
          .next = read(tiles.next, tiles.second),
          .second = SaturatingCast<uint32_t>(layer.scale * tiles.second),
          .step = SaturatingCast<uint32_t>(layer.scale * tiles.step)};
}

AxisTiles ReadAxis(const TileCtx& context, const TileSeries& output, uint32_t TileSize::*axis,
                   uint32_t history) {
  const AxisTiles tiles = GetAxis(output, axis);
  const AxisParameters layer = GetParameters(context, axis);
  switch (context.kind) {
    case Kind::ElementWise:
    case Kind::ElementWiseOfTwo:
    case Kind::FullyConnected:
      return ReadSame(tiles, layer.leading);
    case Kind::Conv:
    case Kind::Depthwise:
    case Kind::DilatedConv:
    case Kind::DilatedDepthwise:
    case Kind::Conv3D:
    case Kind::DilatedConv3D:
    case Kind::GlobalPool:
    case Kind::WholePool:
    case Kind::Pool:
      return ReadWindows(tiles, layer, IsDilated(context.kind), history);
    case Kind::TransposedConv:
      return ReadSpread(tiles, layer);
    case Kind::Resize:
      return context.readsExactly ? ReadScaledExactly(tiles, layer)
                                  : ReadScaled(tiles, layer.scale);
    case Kind::Transpose:
    case Kind::Unset:
      break;
  }
  return {};
}

// Returns whether the second tile begins at a multiple of the dilation, and no tile of `input` is
// smaller than the dilation times the kernel. With a single row of tiles, columns can be cut
// anywhere.
bool IsValidDilation(const TileCtx& context, const TileSeries& input) {
  for (const auto axis : {&TileSize::h, &TileSize::w}) {
    const AxisTiles tiles = GetAxis(input, axis);
    if (tiles.next == 0) return true;
    const AxisParameters layer = GetParameters(context, axis);
    const uint32_t window = layer.dilation * layer.kernel;
    if (tiles.first < window || tiles.next < window ||
        (tiles.first - window) % layer.dilation != 0) {
      return false;
    }
  }
  return true;
}

// Returns whether the channels of each tile fill whole units of 16 bytes, in which the transposer
// moves them. Those of the last tile needn't.
bool IsValidTranspose(const TileCtx& context, const TileSeries& input, const TileSeries& output) {
  constexpr uint32_t kUnitBytes = 16;
  const auto fillsUnits = [&](uint32_t channels) {
    return context.elementSize * channels % kUnitBytes == 0;
  };
  if (input.next.c == 0) return true;
  return fillsUnits(input.first.c) &&
         (context.output.c == output.first.c + output.next.c || fillsUnits(input.next.c));
}

// Returns whether a transposed convolution makes exactly the tiles of `output` from those of
// `input`. It doesn't if a tile begins or ends between two multiples of the stride. Its channels
// can't be cut at all.
bool IsValidSpread(const TileCtx& context, const TileSeries& input, const TileSeries& output) {
  for (const auto axis : {&TileSize::h, &TileSize::w}) {
    const AxisTiles in = GetAxis(input, axis), out = GetAxis(output, axis);
    const AxisParameters layer = GetParameters(context, axis);
    const auto make = [&](uint32_t extent) {
      return extent < layer.kernel ? 0 : layer.stride * (extent - layer.kernel + 1);
    };
    if (out.first != make(in.first)) return false;
    if (out.next != 0 && (out.second != layer.stride * (in.second + layer.leading) ||
                          out.step != layer.stride * in.step || out.next != make(in.next))) {
      return false;
    }
  }
  return output.next.c == 0;
}

// Returns whether the tiles of a resize lie whole input rows and columns apart, from the second one
// on. Unless the first tile of `input` has all rows or columns, it must also yield exactly the
// first one of `output`.
bool IsValidScale(const TileCtx& context, const TileSeries& input, const TileSeries& output) {
  for (const auto axis : {&TileSize::h, &TileSize::w}) {
    const AxisParameters layer = GetParameters(context, axis);
    const uint32_t extent = input.first.*axis;
    if (extent != layer.input && std::ceil((extent - 1.0) / layer.scale) != output.first.*axis) {
      return false;
    }
    if (layer.scale * (output.step.*axis) != input.step.*axis) return false;
  }
  return true;
}

}  // namespace

bool TileCfg::IsComplete() const {
  const auto isNonZero = [](const TileSize& size) { return size.w && size.h && size.c; };
  return isNonZero(input.first) && isNonZero(output.first) && mode != TileWalkMode::Unset &&
         isNonZero(counts) && std::max({counts.w, counts.h, counts.c}) <= UINT16_MAX;
}

TileSeries RunTileCfgDerivation(const TileCtx& context, const TileSeries& output,
                                uint32_t firstChannels, uint32_t nextChannels,
                                const RBHistoryType& history) {
  TileSeries input;
  if (context.kind == Kind::Transpose) {  // exchanges columns and channels
    SetAxis(input, &TileSize::h, ReadSame(GetAxis(output, &TileSize::h), context.padding.top));
    SetAxis(input, &TileSize::w, ReadSame(GetAxis(output, &TileSize::c), context.padding.left));
    SetAxis(input, &TileSize::c, GetAxis(output, &TileSize::w));
    return input;
  }
  SetAxis(input, &TileSize::h, ReadAxis(context, output, &TileSize::h, history.h));
  SetAxis(input, &TileSize::w, ReadAxis(context, output, &TileSize::w, history.w));
  const uint32_t step = IsConvolution(context.kind) ? 0 : output.step.c;
  SetAxis(input, &TileSize::c, {firstChannels, nextChannels, firstChannels, step});
  return input;
}

bool IsValidDerivation(const TileCtx& context, const TileSeries& input, const TileSeries& output) {
  if (IsDilated(context.kind)) return IsValidDilation(context, input);
  if (context.kind == Kind::Transpose) return IsValidTranspose(context, input, output);
  if (context.kind == Kind::TransposedConv) return IsValidSpread(context, input, output);
  return context.kind != Kind::Resize || !context.readsExactly ||
         IsValidScale(context, input, output);
}

TileCfg MakeTileCfg(const TileSeries& input, const TileSeries& output, const TileSize& whole,
                    TileWalkMode mode) {
  TileCfg cfg = {.input = input, .output = output, .mode = mode};
  for (const auto axis : {&TileSize::h, &TileSize::w, &TileSize::c}) {
    const AxisTiles tiles = GetAxis(output, axis);
    const uint32_t behindFirst = whole.*axis - tiles.second;
    if (tiles.next == 0) {
      cfg.counts.*axis = 1;
    } else if (behindFirst <= tiles.next) {
      cfg.counts.*axis = 2;
    } else {
      cfg.counts.*axis = DivOrZero(behindFirst - tiles.next - 1, tiles.step) + 3;
    }
  }
  return cfg;
}

bool CoversPadding(const TileCfg& cfg, const TileCtx& context) {
  for (const auto axis : {&TileSize::h, &TileSize::w}) {
    const AxisTiles tiles = GetAxis(cfg.input, axis);
    const AxisParameters layer = GetParameters(context, axis);
    const uint32_t count = cfg.counts.*axis;
    if (tiles.first <= layer.leading || (count == 1 && tiles.first <= layer.trailing) ||
        (count == 2 && tiles.next <= layer.trailing)) {
      return false;
    }
  }
  return true;
}

std::optional<TileCfg> DeriveTileCfg(const TileCtx& context, const TileSize& first,
                                     const TileSize& next, uint32_t firstChannels,
                                     uint32_t nextChannels, const RBHistoryType& history) {
  const TileSeries output = {.first = first, .next = next, .secondStart = first, .step = next};
  const TileSeries input =
      RunTileCfgDerivation(context, output, firstChannels, nextChannels, history);
  TileCfg cfg = MakeTileCfg(input, output, context.output, TileWalkMode::YXBC);
  if (!IsValidDerivation(context, input, output) || !cfg.IsComplete() ||
      first.h > context.output.h || first.w > context.output.w || !CoversPadding(cfg, context)) {
    return std::nullopt;
  }
  // Convolutions compute groups of 16 channels, even if the layer has fewer left.
  if (IsConvolution(context.kind)) cfg.output.next.c = AlignTo(cfg.output.next.c, 16);
  return cfg;
}

TileSeries InitDerivationFromTileCfg(const TileCtx& context, const TileCfg& consumer) {
  // The consumer reads its padding besides what this layer makes: before the first tile, and behind
  // the last one.
  const NNPadding& padding = context.outputPadding;
  TileSeries output = consumer.input;
  const auto trim = [&](uint32_t TileSize::*axis, uint32_t leading, uint32_t trailing) {
    AxisTiles tiles = GetAxis(output, axis);
    tiles.first -= leading;
    if (consumer.counts.*axis == 1) {
      tiles.first -= trailing;
      tiles.second = 0;
    } else if (consumer.counts.*axis == 2) {
      tiles.next -= trailing;
      tiles.step = 0;
    }
    if (context.kind == Kind::WholePool) tiles = {.first = 1};
    SetAxis(output, axis, tiles);
  };
  trim(&TileSize::h, padding.top, padding.bottom);
  trim(&TileSize::w, padding.left, padding.right);
  return output;
}

}  // namespace quiren::zuna::V3_0
