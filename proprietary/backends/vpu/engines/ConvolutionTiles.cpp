#include <fmt/format.h>

#include <array>
#include <cstdlib>
#include <numeric>
#include <optional>
#include <ranges>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/engines/Convolution.h"

namespace quiren::vpu {
namespace {

constexpr uint32_t kBlock = 64;  // the DSP multiplies so many channels at once

// How many tiles a result is cut into along each axis.
struct TileCount {
  TileCount(const Dims3& whole, const Dims3& tile)
      : d(DivideCeil(whole.d, tile.d)),
        w(DivideCeil(whole.w, tile.w)),
        h(DivideCeil(whole.h, tile.h)) {}
  // Returns the number of tiles that cover the columns and rows of all images.
  uint64_t GetPlanes(uint32_t batch) const { return w * h * batch; }
  uint64_t GetAll() const { return d * w * h; }

  uint64_t d, w, h;
};

// The buffers that the DSP needs in its local memory for one tile, with their sizes in bytes. Where
// `doubles...` is set there are two of them: the DSP transfers one while it works with the other.
struct TileBuffers {
  // Returns the sizes in the order in which the record's `banks_info` counts the buffers.
  llvm::SmallVector<uint64_t, 10> GetSizes() const {
    llvm::SmallVector<uint64_t, 10> sizes;
    const auto add = [&](uint64_t size, bool isNeeded = true) {
      sizes.push_back(isNeeded ? AlignBuffer(size) : 0);
    };
    add(bias);
    add(input);
    add(input, doublesInput);
    add(output);
    add(output, doublesOutput);
    add(weights);
    add(weights, doublesWeights);
    if (hasAccumulator) add(accumulator);
    add(factors);
    add(factors);
    return sizes;
  }

  uint64_t bias = 0, input = 0, output = 0, weights = 0, accumulator = 0;
  uint64_t factors = 0;  // the size of each of two tables: multipliers and shifts of all channels
  bool hasAccumulator = true;
  bool doublesInput = false, doublesOutput = false, doublesWeights = false;
};

bool ExceedsMemory(const BanksInfo& capacity, llvm::ArrayRef<uint64_t> sizes) {
  return std::accumulate(sizes.begin(), sizes.end(), uint64_t{0}) >
         uint64_t{capacity.bank0total} + capacity.bank1total;
}

// Assigns the buffers to the banks of local memory. Returns std::nullopt if they don't fit.
std::optional<BanksInfo> AssignBuffers(const TileBuffers& buffers, const BanksInfo& capacity) {
  const auto sizes = buffers.GetSizes();
  if (ExceedsMemory(capacity, sizes)) return std::nullopt;
  return AssignBanksSplitFirst(sizes, capacity);
}

// Calls `visit` for tiles with `d` channels, from large to small: the whole plane, fewer and fewer
// of its rows, then parts of a single row. Returns true as soon as `visit` does.
//
// Leaves out the tiles for which `exceeds` says that they need too much memory. Smaller tiles need
// less, which allows a binary search. This doesn't hold for the whole plane: it can need less than
// smaller tiles, because a single tile has no double buffering. So it is always visited.
template <typename Exceeds, typename Visit>
bool VisitPlanes(const Dims3& whole, uint32_t d, Exceeds&& exceeds, Visit&& visit) {
  if (visit(Dims3{d, whole.w, whole.h})) return true;
  const auto visitParts = [&](uint32_t extent, auto makeTile) {
    const auto parts = std::views::iota(1u, extent);
    const auto firstTooLarge = std::ranges::partition_point(
        parts, [&](uint32_t part) { return !exceeds(makeTile(part)); });
    for (uint32_t part = firstTooLarge - parts.begin(); part > 0; --part) {
      if (visit(makeTile(part))) return true;
    }
    return false;
  };
  const auto takeRows = [&](uint32_t h) { return Dims3{d, whole.w, h}; };
  const auto takeColumns = [&](uint32_t w) { return Dims3{d, w, 1}; };
  return visitParts(whole.h, takeRows) || visitParts(whole.w, takeColumns);
}

// Returns whether the DSP has less to read when it reads the operand again for each tile of the
// filter. The alternative is to read the filter again for each tile of the operand.
bool ShouldRepeatInput(const TileCount& count, uint64_t planes, uint64_t inputSize,
                       uint64_t weightsSize) {
  return (planes - 1) * count.d * weightsSize >= (count.d - 1) * planes * inputSize;
}

// Searches kernel and tile for a convolution without dilation.
class ConvTiler {
 public:
  struct Choice {
    ConvKernel kernel;
    bool doublesWeights;
    Dims3 tile;
    float cost;  // in cycles
    BanksInfo banks;
  };

  ConvTiler(const ConvShape& shape, const LocalMemory& memory)
      : shape_(shape),
        capacity_(memory.GetCapacity()),
        filterSize_(
            AlignTo(AlignTo(uint64_t{shape.input.d} * shape.kernelW, 4) * shape.kernelH, 8)) {}

  // Returns std::nullopt if the kernel can't compute the convolution, or not with this tile.
  std::optional<TileBuffers> GetBuffers(ConvKernel kernel, const Dims3& tile,
                                        bool doublesWeights) const;

  bool ExceedsMemory(ConvKernel kernel, const Dims3& tile, bool doublesWeights) const {
    const auto buffers = GetBuffers(kernel, tile, doublesWeights);
    return buffers && vpu::ExceedsMemory(capacity_, buffers->GetSizes());
  }

  // Returns std::nullopt if the kernel can't use this tile or if the tile doesn't fit.
  std::optional<Choice> TryTile(ConvKernel kernel, const Dims3& tile, bool doublesWeights) const {
    const auto buffers = GetBuffers(kernel, tile, doublesWeights);
    if (!buffers) return std::nullopt;
    BanksInfo capacity = capacity_;
    if (kernel == ConvKernel::k3x3 || kernel == ConvKernel::k1x1 ||
        kernel == ConvKernel::kFirstLayer) {
      capacity.banksMode = kSplitBanks;
    }
    const auto banks = AssignBuffers(*buffers, capacity);
    if (!banks) return std::nullopt;
    return Choice{kernel, doublesWeights, tile, /*cost=*/0, *banks};
  }

  // Returns the tile with which the kernel needs the fewest cycles: the whole result if it fits.
  // Tiles have multiples of `depthStep` channels.
  std::optional<Choice> FindCheapest(ConvKernel kernel, uint32_t depthStep = 1) const;

  // These two return the first tile that fits, with as many channels as possible.
  std::optional<Choice> FindPixel(ConvKernel kernel) const;
  std::optional<Choice> FindDepthwise() const;

 private:
  float EstimateCost(ConvKernel kernel, const Dims3& tile) const;

  const ConvShape& shape_;
  BanksInfo capacity_;
  uint64_t filterSize_;  // of one channel of the result, in bytes, for kSharedRows and kGeneral
};

std::optional<TileBuffers> ConvTiler::GetBuffers(ConvKernel kernel, const Dims3& tile,
                                                 bool doublesWeights) const {
  const TileCount count(shape_.output, tile);
  const uint64_t depth = shape_.input.d;
  // The pixels that the windows of a tile cover.
  const uint64_t window = (uint64_t{tile.w - 1} * shape_.stride.width + shape_.kernelW) *
                          (uint64_t{tile.h - 1} * shape_.stride.width + shape_.kernelH);
  const uint64_t kernelPlane = uint64_t{shape_.kernelW} * shape_.kernelH;
  const uint64_t plane = uint64_t{tile.w} * tile.h;
  const bool isSinglePlane = count.GetPlanes(shape_.batch) == 1;

  TileBuffers buffers;
  buffers.bias = uint64_t{shape_.output.d} * 4;
  buffers.output = plane * tile.d;
  buffers.factors = shape_.isPerChannel ? buffers.bias : 0;
  if (kernel == ConvKernel::kDepthwise) {
    // A tile reads only its own channels of the image.
    buffers.hasAccumulator = false;
    buffers.input = window * tile.d;
    buffers.weights = kernelPlane * AlignTo(tile.d, kBlock);
    buffers.doublesWeights = count.d > 1;
    buffers.doublesInput = buffers.doublesOutput = count.d > 1 || !isSinglePlane;
    return buffers;
  }

  buffers.input = window * depth;
  buffers.weights = kernelPlane * depth * tile.d;
  buffers.doublesInput = !isSinglePlane;
  buffers.doublesOutput = count.d > 1 || !isSinglePlane;
  buffers.doublesWeights = count.d > 1 && doublesWeights;
  switch (kernel) {
    case ConvKernel::kWideTiles:
      if (plane == 1) return std::nullopt;
      buffers.weights = kernelPlane * depth * AlignTo(tile.d, kBlock);
      buffers.accumulator = shape_.isPerChannel ? 0 : plane * 4;
      break;
    case ConvKernel::kSharedRows:
    case ConvKernel::kGeneral: {
      // These kernels compute four pixels at a time.
      if (plane < 4 && !shape_.isPerChannel && shape_.groups == 1) return std::nullopt;
      const uint64_t pixels = AlignTo(plane, 4);
      buffers.accumulator = pixels * 4;
      buffers.output = pixels * tile.d;
      buffers.weights = filterSize_ * tile.d;
      if (depth % 8 == 0 && kernelPlane == 1) {
        buffers.input += 2 * filterSize_;
      } else {
        buffers.accumulator += filterSize_ * pixels;
      }
      break;
    }
    case ConvKernel::k3x3:
    case ConvKernel::k1x1:
    case ConvKernel::kFirstLayer: {
      // In local memory, the image has an odd number of channels. 31 pixels of the image, or of the
      // result, have to take less than 64 KB.
      const uint64_t oddDepth = depth | 1;
      if (oddDepth * 31 >= 65536 || uint64_t{tile.d} * 31 >= 65536) return std::nullopt;
      buffers.input = window * oddDepth;
      buffers.accumulator = window * depth + plane * 4;
      break;
    }
    case ConvKernel::kPixelFloat16:
      // The sizes above are for 8-bit data and a 32-bit bias.
      buffers.bias /= 2;
      buffers.input *= 2;
      buffers.output *= 2;
      buffers.weights *= 2;
      break;
    default:
      break;
  }
  return buffers;
}

// Estimates how many cycles the DSP needs for one tile.
float ConvTiler::EstimateCost(ConvKernel kernel, const Dims3& tile) const {
  const uint64_t depth = shape_.input.d, kernelH = shape_.kernelH, row = depth * shape_.kernelW;
  const uint64_t blocks = (tile.d + 63) / kBlock, columnBlocks = (tile.w + 63) / 64;
  const uint64_t plane = uint64_t{tile.w} * tile.h;
  const uint64_t halfW = (uint64_t{tile.w} + 1) / 2, halfH = (uint64_t{tile.h} + 1) / 2;
  const uint64_t halfD = (uint64_t{tile.d} + 1) / 2;
  switch (kernel) {
    case ConvKernel::kSharedRows:
    case ConvKernel::kGeneral: {
      const uint64_t start = (3 * kernelH + (filterSize_ + 63) / 64) * 4 + 56;
      const double cyclesOfBlock =
          kernel == ConvKernel::kSharedRows
              ? (filterSize_ / 4 + 1) * 8.2 * 0.5 + 61.0
              : (filterSize_ / 4 + 61) / 62 * 28 + filterSize_ / 8 * 8.2 + 123.0;
      return static_cast<float>((start + cyclesOfBlock * blocks + 115.0) * ((plane + 3) / 4) +
                                125.0);
    }
    case ConvKernel::kWideTiles: {
      // The estimate has the form of nested loops. The innermost one has a step for every four taps
      // of a row, which costs a. The loops around it add b, c and so on, from the inside out.
      const float steps = row / 4;
      if (shape_.kernelW == 1 && kernelH == 1) {
        const auto [a, b, c, d, e] =
            depth % 4 != 0
                ? std::array{4.58488786f, 118.17603777f, 33.32729354f, 74.5587789f, 56.5491165f}
                : std::array{4.56608672f, 100.66974692f, 28.02605354f, 82.13547351f, 53.6597693f};
        return (((a * steps + b + 39.0f) * halfW + c) * halfH + d) * blocks + e +
               ((2 * depth + 126) / 64 + 35) * plane;
      }
      const auto [a, b, c, d, e, f] = row % 4 != 0
                                          ? std::array{4.50286598f, 67.50409869f, 74.24374647f,
                                                       7.4981325f,  1.32380411f,  2.1639086f}
                                          : std::array{4.26073724f, 50.45233397f, 62.05437559f,
                                                       7.04195927f, 1.2839801f,   2.11535784f};
      return f + (e + (d + (c + (b + a * steps) * kernelH) * halfW) * halfH) * blocks +
             plane * (((row + 63) / 64 + 9) * kernelH + 15);
    }
    case ConvKernel::k3x3:
    case ConvKernel::kFirstLayer:
      return columnBlocks * (tile.h * (4 * depth + 308) + 110) +
             (halfH * ((15 * depth + 185) * halfD + 8) + 10) * ((uint64_t{tile.w} + 61) / 62) + 100;
    case ConvKernel::k1x1:
      return (((4.3f * depth + 234.0f) * halfD + 1.9f) * halfH + 12.0f) * columnBlocks + 46.0f +
             ((58 * depth + 1.4f) * tile.h + 48.0f) * columnBlocks;
    default:
      return 0;
  }
}

std::optional<ConvTiler::Choice> ConvTiler::FindCheapest(ConvKernel kernel,
                                                         uint32_t depthStep) const {
  constexpr float kCyclesOfAnyTile = 1276.0f, kMaxCost = 1e31f;
  const Dims3& whole = shape_.output;
  if (auto choice = TryTile(kernel, whole, /*doublesWeights=*/true)) {
    choice->cost = EstimateCost(kernel, whole);
    return choice;
  }
  // Tiles with two buffers for the weights come first. `load` is how long it takes to read them.
  // The estimate for a single buffer leaves this out.
  std::optional<Choice> best;
  const uint64_t weights = uint64_t{shape_.kernelH} * shape_.kernelW * shape_.input.d;
  for (const bool doublesWeights : {true, false}) {
    for (uint64_t d = depthStep; d < uint64_t{whole.d} + depthStep; d += depthStep) {
      const auto depth = static_cast<uint32_t>(std::min<uint64_t>(d, whole.d));
      const uint64_t load = doublesWeights ? (depth * weights + 15) / 16 + 256 : 0;
      const auto getCost = [&](const Dims3& tile) {
        const TileCount count(whole, tile);
        return load * count.d + (EstimateCost(kernel, tile) + kCyclesOfAnyTile) * count.GetAll();
      };
      // Tiles with only a part of the plane cost more than those with the whole plane.
      if (best && getCost({depth, whole.w, whole.h}) >= best->cost) continue;
      const auto exceeds = [&](const Dims3& tile) {
        return ExceedsMemory(kernel, tile, doublesWeights);
      };
      VisitPlanes(whole, depth, exceeds, [&](const Dims3& tile) {
        const float cost = getCost(tile);
        if (cost >= (best ? best->cost : kMaxCost)) return false;
        if (auto choice = TryTile(kernel, tile, doublesWeights)) {
          best = choice;
          best->cost = cost;
        }
        return false;  // goes on with the next tile
      });
    }
  }
  return best;
}

std::optional<ConvTiler::Choice> ConvTiler::FindPixel(ConvKernel kernel) const {
  for (uint32_t d = shape_.output.d; d > 0; --d) {
    if (const auto choice = TryTile(kernel, {d, 1, 1}, /*doublesWeights=*/true)) return choice;
  }
  return std::nullopt;
}

std::optional<ConvTiler::Choice> ConvTiler::FindDepthwise() const {
  constexpr uint32_t kDepthStep = 32;
  std::optional<Choice> choice;
  for (uint64_t d = AlignTo(shape_.output.d, kDepthStep); d > 0 && !choice; d -= kDepthStep) {
    const auto depth = static_cast<uint32_t>(std::min<uint64_t>(d, shape_.output.d));
    const auto exceeds = [&](const Dims3& tile) {
      return ExceedsMemory(ConvKernel::kDepthwise, tile, /*doublesWeights=*/false);
    };
    VisitPlanes(shape_.output, depth, exceeds, [&](const Dims3& tile) {
      choice = TryTile(ConvKernel::kDepthwise, tile, /*doublesWeights=*/false);
      return choice.has_value();
    });
  }
  return choice;
}

// Returns whether all sums of products fit in 24 bits, whatever the image. The fast kernels add
// with so many bits.
bool DoSumsFit24Bits(const ConvShape& shape, const FilterBytes& filter) {
  constexpr uint32_t kMaxPixel = 128, kMaxWeight = 128;  // as absolute values
  constexpr uint32_t kLimit = (1 << 23) / kMaxPixel;     // for the sum of a channel's weights
  const uint64_t taps = shape.GetTaps();
  if (taps * kMaxWeight < kLimit) return true;
  for (uint64_t begin = 0; begin < filter.data.size(); begin += taps) {
    uint32_t sum = 0;  // has enough bits for any filter that fits the DSP's memory
    for (uint64_t i = begin; i < begin + taps; ++i) sum += std::abs(filter[i]);
    if (sum >= kLimit) return false;
  }
  return true;
}

// Returns whether ConvKernel::kFirstLayer can compute the convolution.
bool IsFirstLayer(const ConvShape& shape) {
  if (shape.input.d != 3 || shape.stride.width != 2 || shape.kernelW != shape.kernelH) return false;
  return shape.kernelW == 3 || (shape.kernelW == 7 && shape.output.d >= 64);
}

std::optional<ConvTiler::Choice> ChooseKernel(const ConvShape& shape, const FilterBytes& filter,
                                              const ConvTiler& tiler) {
  if (shape.keepsFilterLayout) {
    return tiler.FindPixel(shape.isFloat16 ? ConvKernel::kPixelFloat16 : ConvKernel::kPixel);
  }
  const bool isPlain = !shape.isPerChannel && shape.groups == 1;
  const bool isFirst = isPlain && IsFirstLayer(shape);
  std::optional<ConvTiler::Choice> best;
  const auto tryKernel = [&](ConvKernel kernel, uint32_t depthStep = 1) {
    const auto choice = tiler.FindCheapest(kernel, depthStep);
    if (choice && (!best || choice->cost < best->cost)) best = choice;
  };
  if (DoSumsFit24Bits(shape, filter)) {
    if (isFirst) {
      tryKernel(ConvKernel::kFirstLayer);
      return best;
    }
    tryKernel(ConvKernel::kSharedRows);
    if (shape.groups == 1 && shape.kernelW <= 16 && shape.kernelH <= 16) {
      tryKernel(ConvKernel::kWideTiles, kBlock);
    }
    // The kernels for small windows are only worth trying if a tile has few channels.
    if (isPlain && shape.stride.width == 1) {
      const uint32_t depth =
          best && best->kernel == ConvKernel::kWideTiles ? best->tile.d : shape.output.d;
      if (shape.kernelW == 3 && shape.kernelH == 3 && depth < 49) tryKernel(ConvKernel::k3x3);
      if (shape.kernelW == 1 && shape.kernelH == 1 && depth < 33 && shape.input.d < 33) {
        tryKernel(ConvKernel::k1x1);
      }
    }
  }
  // What remains are slower kernels. They aren't used for first layers.
  if (!best && !isFirst) best = tiler.FindCheapest(ConvKernel::kGeneral);
  if (!best && !isFirst && isPlain) best = tiler.FindPixel(ConvKernel::kPixel);
  return best;
}

const char* DescribeFailure(const ConvShape& shape) {
  if (shape.isDepthwise) {
    return shape.isPerChannel ? "DepthwiseConv2D with per channel : TileSetup fails."
                              : "DepthwiseConv2D: TileSetup fails.";
  }
  if (shape.groups > 1) return "GroupedConv2D: TileSetup fails.";
  return shape.isPerChannel ? "Conv2D Per Channel: TileSetup fails."
                            : "Conv2D/FullyConnected: TileSetup fails.";
}

}  // namespace

Failure PlanTiles(const ConvShape& shape, const FilterBytes& filter, const LocalMemory& memory,
                  ConvParams& params) {
  const ConvTiler tiler(shape, memory);
  std::optional<ConvTiler::Choice> choice;
  if (!shape.isDepthwise) {
    choice = ChooseKernel(shape, filter, tiler);
  } else if (shape.kernelW <= 16 && shape.kernelH <= 16) {
    choice = tiler.FindDepthwise();
  }
  if (!choice) return DescribeFailure(shape);

  params.tile = choice->tile;
  params.banks_info = choice->banks;
  params.flags |= ToFlags(choice->kernel) | (choice->doublesWeights ? kDoublesWeights : 0);
  if (shape.isDepthwise || shape.groups > 1) return {};

  const TileCount count(shape.output, choice->tile);
  const auto buffers = tiler.GetBuffers(choice->kernel, choice->tile, choice->doublesWeights);
  const uint64_t planes = count.GetPlanes(shape.batch);
  if (ShouldRepeatInput(count, planes, buffers->input, buffers->weights)) {
    params.flags |= kRepeatsInput;
  }
  return {};
}

Failure PlanTiles(const ConvShape& shape, const LocalMemory& memory, DilatedConvParams& params) {
  const auto fail = [&] {
    return fmt::format("Dilated {}{}: TileSetup fails.",
                       shape.isDepthwise ? "DepthwiseConv2D" : "Conv2D",
                       shape.isPerChannel ? " with per channel" : "");
  };
  if (shape.kernelW > 8 || shape.kernelH > 8) return fail();

  const BanksInfo capacity = memory.GetCapacity();
  const auto getBuffers = [&](const Dims3& tile) {
    const TileCount count(shape.output, tile);
    const bool isSinglePlane = count.GetPlanes(shape.batch) == 1;
    // The columns or rows that the windows of `extent` results cover.
    const auto getWindow = [&](uint32_t kernel, uint32_t extent) {
      return uint64_t{shape.dilation.width} * (kernel - 1) +
             uint64_t{extent - 1} * shape.stride.width + 1;
    };
    TileBuffers buffers;
    buffers.hasAccumulator = false;
    buffers.bias = uint64_t{shape.output.d} * 4;
    buffers.factors = shape.isPerChannel ? buffers.bias : 0;
    buffers.output = CountElements(tile);
    buffers.input = getWindow(shape.kernelW, tile.w) * getWindow(shape.kernelH, tile.h) *
                    (shape.isDepthwise ? tile.d : shape.input.d);
    buffers.weights = shape.GetTaps() * tile.d;
    buffers.doublesWeights = shape.isDepthwise && count.d > 1;
    buffers.doublesOutput = !isSinglePlane || count.d > 1;
    buffers.doublesInput = shape.isDepthwise ? buffers.doublesOutput : !isSinglePlane;
    return buffers;
  };
  const auto exceeds = [&](const Dims3& tile) {
    return ExceedsMemory(capacity, getBuffers(tile).GetSizes());
  };
  const auto tryTile = [&](const Dims3& tile) {
    const auto banks = AssignBuffers(getBuffers(tile), capacity);
    if (!banks) return false;
    params.tile = tile;
    params.banks_info = *banks;
    return true;
  };
  const Dims3& whole = shape.output;

  // For a depthwise convolution, the best tiling is the one with the fewest tiles.
  if (shape.isDepthwise) {
    constexpr uint32_t kDepthStep = 32;
    uint64_t fewestTiles = CountElements(whole);
    bool found = false;
    for (uint64_t d = AlignTo(whole.d, kDepthStep); d > 0; d -= kDepthStep) {
      const auto depth = static_cast<uint32_t>(std::min<uint64_t>(d, whole.d));
      VisitPlanes(whole, depth, exceeds, [&](const Dims3& tile) {
        const uint64_t count = TileCount(whole, tile).GetAll();
        if (count < fewestTiles && tryTile(tile)) {
          fewestTiles = count;
          found = true;
        }
        return false;  // goes on with the next tile
      });
    }
    if (found) return {};
  }
  // Otherwise, it is the first tile that fits.
  for (uint32_t d = whole.d; d > 0; --d) {
    if (VisitPlanes(whole, d, exceeds, tryTile)) return {};
  }
  return fail();
}

Failure PlanTiles(const ConvShape& shape, const LocalMemory& memory, DeconvParams& params) {
  const Dims3& whole = shape.output;
  // The tiles along one axis. A tile needs those pixels of the operand that it covers, and `extra`
  // pixels beside them. The DSP can't compute tiles that are smaller than `minTile`.
  struct Axis {
    Axis(int64_t in, int64_t out, int64_t kernelSize, int64_t step, int64_t offset)
        : extent(out), kernel(kernelSize), stride(step) {
      const int64_t before = kernel - 1 - offset;
      const int64_t behind = std::max<int64_t>(0, offset + out - 1 - stride * (in - 1));
      extra = (before + stride - 1) / stride + (behind + stride - 1) / stride;
      minTile = stride * (extra - 1) - kernel + 3;
    }
    // Returns how many pixels of the operand a tile needs.
    int64_t GetInput(int64_t tile) const {
      return (tile + kernel + stride - (extra - 1) * stride - 3) / stride + extra;
    }
    // Returns whether all tiles are large enough, also the last one.
    bool IsValid(int64_t tile) const {
      const int64_t lastTile = extent - (extent - 1) / tile * tile;
      return tile >= minTile && lastTile >= minTile;
    }
    int64_t extent, kernel, stride, extra, minTile;
  };
  const Axis x(shape.input.w, whole.w, shape.kernelW, shape.stride.width, params.offsetLeft);
  const Axis y(shape.input.h, whole.h, shape.kernelH, shape.stride.height, params.offsetTop);

  const BanksInfo capacity = memory.GetCapacity();
  constexpr uint64_t kNotFound = ~uint64_t{0};
  uint64_t fewestTiles = kNotFound;
  // Returns the size of the weights for `d` channels, with the corrections that follow them.
  const auto getWeights = [&](uint32_t d) {
    return AlignTo(shape.GetTaps() * d, 4) +
           uint64_t{shape.stride.width} * shape.stride.height * d * 4;
  };
  // Takes the tile if it fits and if there are fewer tiles than with the best one so far. Returns
  // false if the tile needs more memory than there is. Then larger ones do, too, except for a tile
  // that covers the whole axis, which needs no second buffer.
  const auto tryTile = [&](const Dims3& tile) {
    const TileCount count(whole, tile);
    const int64_t inputW = x.GetInput(tile.w), inputH = y.GetInput(tile.h);
    if (inputW <= 0 || inputH <= 0) return true;
    const uint64_t plane = uint64_t{tile.w} * tile.h;
    const uint64_t planes = count.GetPlanes(shape.batch);
    const uint64_t input = shape.input.d * static_cast<uint64_t>(inputW * inputH);
    const uint64_t weights = getWeights(tile.d);
    TileBuffers buffers;
    buffers.bias = uint64_t{whole.d} * 4;
    buffers.input = input;
    buffers.output = plane * tile.d;
    buffers.weights = weights;
    buffers.accumulator = plane * 4;
    buffers.doublesInput = planes != 1;
    buffers.doublesWeights = count.d != 1;
    buffers.doublesOutput = buffers.doublesInput || buffers.doublesWeights;
    const auto sizes = buffers.GetSizes();
    if (ExceedsMemory(capacity, sizes)) return false;
    if (count.GetAll() >= fewestTiles || !x.IsValid(tile.w) || !y.IsValid(tile.h)) return true;
    const auto banks = AssignBanksSplitFirst(sizes, capacity);
    if (!banks) return true;
    fewestTiles = count.GetAll();
    params.tile = tile;
    params.banks_info = *banks;
    params.flags = ShouldRepeatInput(count, planes, input, weights);
    return true;
  };
  // Calls `tryStep` for 1, 2, ..., `steps`. Once it returns false, only the last step is left to
  // try: it covers the whole axis, and can need less memory than smaller tiles since a single tile
  // has no double buffering. Returns whether the first step fits.
  const auto tryGrowing = [](uint64_t steps, auto&& tryStep) {
    const bool fits = tryStep(1);
    for (uint64_t i = fits ? 2 : std::max<uint64_t>(2, steps); i <= steps; ++i) {
      if (!tryStep(i)) i = std::max(i, steps - 1);
    }
    return fits;
  };
  const auto clamp = [](uint64_t value, uint32_t extent) {
    return static_cast<uint32_t>(std::min<uint64_t>(value, extent));
  };
  const auto takeColumns = [&](uint64_t i) { return clamp(i * shape.stride.width, whole.w); };
  const auto takeRows = [&](uint64_t i) { return clamp(i * shape.stride.height, whole.h); };
  const uint64_t columns = DivideCeil(whole.w, shape.stride.width);
  const uint64_t rows = DivideCeil(whole.h, shape.stride.height);
  uint32_t maxDepth = 0;  // the largest number of channels whose weights fit
  while (maxDepth < whole.d && !ExceedsMemory(capacity, getWeights(maxDepth + 1))) ++maxDepth;

  // Tiles are parts of as few rows as possible, or whole rows. Only if none of them fits, all tiles
  // are tried.
  for (uint32_t d = 1; d <= maxDepth; ++d) {
    tryGrowing(columns, [&](uint64_t i) { return tryTile({d, takeColumns(i), takeRows(1)}); });
    tryGrowing(rows, [&](uint64_t i) { return tryTile({d, whole.w, takeRows(i)}); });
  }
  if (fewestTiles != kNotFound) return {};
  for (uint32_t d = 1; d <= maxDepth; ++d) {
    tryGrowing(columns, [&](uint64_t i) {
      return tryGrowing(rows, [&](uint64_t j) {
        return tryTile({d, takeColumns(i), takeRows(j)});
      });
    });
  }
  return fewestTiles == kNotFound ? "kernelSetup failed to configure parameters" : Failure();
}

}  // namespace quiren::vpu
