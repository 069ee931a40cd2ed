#include "proprietary/backends/zuna/v3/TileCfg.h"

#include <algorithm>
#include <cmath>

#include "common/Arithmetic.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;

// A TileSeries along one axis.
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
  double scale;
  uint32_t input;
};
AxisParameters GetParameters(const TileCtx& c, uint32_t TileSize::*axis) {
  if (axis == &TileSize::h) {
    return {c.kernel.height,  c.stride.height, c.dilation.height, c.padding.top,
            c.padding.bottom, c.scaleY,        c.input.h};
  }
  return {c.kernel.width,  c.stride.width, c.dilation.width, c.padding.left,
          c.padding.right, c.scaleX,       c.input.w};
}

bool IsDilated(Kind kind) {
  return kind == Kind::DilatedConv || kind == Kind::DilatedDepthwise || kind == Kind::DilatedConv3D;
}

// Element for element.
AxisTiles ReadSame(AxisTiles tiles, uint32_t padding) {
  tiles.second -= padding;
  return tiles;
}

AxisTiles ReadWindows(const AxisTiles& tiles, const AxisParameters& p, bool isDilated,
                      uint32_t history) {
  const auto read = [&](uint32_t count) {
    if (count == 0) return 0u;
    return isDilated ? count + (p.kernel - 1) * p.dilation : p.kernel + (count - 1) * p.stride;
  };
  const int64_t second = int64_t{p.stride} * tiles.second - p.leading + history;
  return {.first = read(tiles.first),
          .next = tiles.next == 0 ? 0 : read(tiles.next) - (isDilated ? 0 : history),
          .second = static_cast<uint32_t>(std::max<int64_t>(second, 0)),
          .step = tiles.step * p.stride};
}

AxisTiles ReadSpread(const AxisTiles& tiles, const AxisParameters& p) {
  const auto read = [&](uint32_t count) {
    return count == 0 ? 0 : p.kernel + count / p.stride - 1;
  };
  const uint32_t second = tiles.second / p.stride;
  return {.first = read(tiles.first),
          .next = read(tiles.next),
          .second = second - std::min(second, p.leading),
          .step = tiles.step / p.stride};
}

// Whatever the loader needs to find the places by itself.
AxisTiles ReadScaled(const AxisTiles& tiles, double scale) {
  const auto read = [&](uint32_t count) {
    return count == 0 ? 0 : SaturatingCast<uint32_t>(std::floor(scale * (count - 1)) + 3);
  };
  // Neighbouring tiles share a row or column, between which values are interpolated.
  const auto advance = [](uint32_t extent) { return extent > 1 ? extent - 1 : extent; };
  const uint32_t first = read(tiles.first), next = read(tiles.next);
  return {first, next, advance(first), advance(next)};
}

// Only what is read, from the first place to the one behind the last.
AxisTiles ReadScaledExactly(const AxisTiles& tiles, const AxisParameters& p) {
  const auto read = [&](uint32_t count, uint32_t begin) {
    if (count == 0) return 0u;
    const double last = std::floor(p.scale * (count - 1.0 + begin)) + 1;
    const double extent = std::min(p.input - 1.0, last) - std::floor(p.scale * begin) + 1;
    return std::min(std::max(SaturatingCast<uint32_t>(extent), 2u), p.input);
  };
  return {.first = read(tiles.first, 0),
          .next = read(tiles.next, tiles.second),
          .second = SaturatingCast<uint32_t>(p.scale * tiles.second),
          .step = SaturatingCast<uint32_t>(p.scale * tiles.step)};
}

AxisTiles ReadAxis(const TileCtx& context, const TileSeries& output, uint32_t TileSize::*axis,
                   uint32_t history) {
  const AxisTiles tiles = GetAxis(output, axis);
  const AxisParameters p = GetParameters(context, axis);
  switch (context.kind) {
    case Kind::ElementWise:
    case Kind::ElementWiseOfTwo:
    case Kind::FullyConnected:
      return ReadSame(tiles, p.leading);
    case Kind::Conv:
    case Kind::Depthwise:
    case Kind::DilatedConv:
    case Kind::DilatedDepthwise:
    case Kind::Conv3D:
    case Kind::DilatedConv3D:
    case Kind::GlobalPool:
    case Kind::WholePool:
    case Kind::Pool:
      return ReadWindows(tiles, p, IsDilated(context.kind), history);
    case Kind::TransposedConv:
      return ReadSpread(tiles, p);
    case Kind::Resize:
      return context.readsExactly ? ReadScaledExactly(tiles, p) : ReadScaled(tiles, p.scale);
    case Kind::Transpose:
    case Kind::Unset:
      break;
  }
  return {};
}

// Each tile must begin at a multiple of the dilation. Where there is one row of tiles, any columns
// will do.
bool IsValidDilation(const TileCtx& context, const TileSeries& input) {
  for (const auto axis : {&TileSize::h, &TileSize::w}) {
    const AxisTiles tiles = GetAxis(input, axis);
    if (tiles.next == 0) return true;
    const AxisParameters p = GetParameters(context, axis);
    const uint32_t window = p.dilation * p.kernel;
    if (tiles.first < window || tiles.next < window || (tiles.first - window) % p.dilation != 0) {
      return false;
    }
  }
  return true;
}

// Channels are moved in units of 16 bytes.
bool IsValidTranspose(const TileCtx& context, const TileSeries& input, const TileSeries& output) {
  const auto isWhole = [&](uint32_t channels) { return context.elementSize * channels % 16 == 0; };
  if (input.next.c == 0) return true;
  return isWhole(input.first.c) &&
         (context.output.c == output.first.c + output.next.c || isWhole(input.next.c));
}

// What the tiles read must make them again.
bool IsValidSpread(const TileCtx& context, const TileSeries& input, const TileSeries& output) {
  for (const auto axis : {&TileSize::h, &TileSize::w}) {
    const AxisTiles in = GetAxis(input, axis), out = GetAxis(output, axis);
    const AxisParameters p = GetParameters(context, axis);
    const auto make = [&](uint32_t extent) {
      return extent < p.kernel ? 0 : p.stride * (extent - p.kernel + 1);
    };
    if (out.first != make(in.first)) return false;
    if (out.next != 0 && (out.second != p.stride * (in.second + p.leading) ||
                          out.step != p.stride * in.step || out.next != make(in.next))) {
      return false;
    }
  }
  return output.next.c == 0;
}

// All tiles must begin at the same fraction of a row or column.
bool IsValidScale(const TileCtx& context, const TileSeries& input, const TileSeries& output) {
  for (const auto axis : {&TileSize::h, &TileSize::w}) {
    const AxisParameters p = GetParameters(context, axis);
    const uint32_t extent = input.first.*axis;
    if (extent != p.input && std::ceil((extent - 1.0) / p.scale) != output.first.*axis) {
      return false;
    }
    if (p.scale * (output.step.*axis) != input.step.*axis) return false;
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
  if (context.kind == Kind::Transpose) {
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
    const uint32_t rest = whole.*axis - tiles.second;
    cfg.counts.*axis = tiles.next == 0      ? 1
                       : rest <= tiles.next ? 2
                                            : DivOrZero(rest - tiles.next - 1, tiles.step) + 3;
  }
  return cfg;
}

bool CoversPadding(const TileCfg& cfg, const TileCtx& context) {
  for (const auto axis : {&TileSize::h, &TileSize::w}) {
    const AxisTiles tiles = GetAxis(cfg.input, axis);
    const AxisParameters p = GetParameters(context, axis);
    const uint32_t count = cfg.counts.*axis;
    if (tiles.first <= p.leading || (count == 1 && tiles.first <= p.trailing) ||
        (count == 2 && tiles.next <= p.trailing)) {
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
  if (IsConvolution(context.kind)) cfg.output.next.c = AlignTo(cfg.output.next.c, 16);
  return cfg;
}

TileSeries InitDerivationFromTileCfg(const TileCtx& context, const TileCfg& consumer) {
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
