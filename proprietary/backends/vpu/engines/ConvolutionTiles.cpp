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

struct TileCount {
  TileCount(const Dims3& whole, const Dims3& tile)
      : d(DivideCeil(whole.d, tile.d)),
        w(DivideCeil(whole.w, tile.w)),
        h(DivideCeil(whole.h, tile.h)) {}
  uint64_t GetPlanes(uint32_t batch) const { return w * h * batch; }
  uint64_t GetAll() const { return d * w * h; }

  uint64_t d, w, h;
};

// The memory that one tile needs, in bytes. What is doubled is filled while the other is in use.
struct TileBuffers {
  // In the order that the DSP knows.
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
  uint64_t factors = 0;  // of each channel: a table of multipliers and one of shifts
  bool hasAccumulator = true;
  bool doublesInput = false, doublesOutput = false, doublesWeights = false;
};

bool Exceeds(const BanksInfo& capacity, llvm::ArrayRef<uint64_t> sizes) {
  return std::accumulate(sizes.begin(), sizes.end(), uint64_t{0}) >
         uint64_t{capacity.bank0total} + capacity.bank1total;
}

std::optional<BanksInfo> Place(const TileBuffers& buffers, const BanksInfo& capacity) {
  const auto sizes = buffers.GetSizes();
  if (Exceeds(capacity, sizes)) return std::nullopt;
  return AssignBanksSplitFirst(sizes, capacity);
}

// Visits planes from the whole one down: fewer and fewer rows, then parts of one row. Leaves out
// those for which there is too little memory; but for the whole one, each takes more than the next.
// Stops, and answers true, when `visit` does.
template <typename Exceeds, typename Visit>
bool VisitPlanes(const Dims3& whole, uint32_t d, Exceeds&& exceeds, Visit&& visit) {
  if (visit(Dims3{d, whole.w, whole.h})) return true;
  const auto visitParts = [&](uint32_t extent, auto makeTile) {
    const auto parts = std::views::iota(1u, extent);
    const auto end = std::ranges::partition_point(
        parts, [&](uint32_t part) { return !exceeds(makeTile(part)); });
    for (uint32_t part = end - parts.begin(); part > 0; --part) {
      if (visit(makeTile(part))) return true;
    }
    return false;
  };
  const auto takeRows = [&](uint32_t h) { return Dims3{d, whole.w, h}; };
  const auto takeColumns = [&](uint32_t w) { return Dims3{d, w, 1}; };
  return visitParts(whole.h, takeRows) || visitParts(whole.w, takeColumns);
}

// Tries the candidates for one convolution without dilation.
class ConvTiler {
 public:
  struct Choice {
    ConvKernel kernel;
    bool doublesWeights;
    Dims3 tile;
    float cost;
    BanksInfo banks;
  };

  ConvTiler(const ConvShape& shape, const LocalMemory& memory)
      : shape_(shape),
        capacity_(memory.GetCapacity()),
        // The filter's weights for one channel of the result, as the kernels 2 and 3 have them.
        filterSize_(
            AlignTo(AlignTo(uint64_t{shape.input.d} * shape.kernelW, 4) * shape.kernelH, 8)) {}

  // Nothing: the kernel can't do it, or not with a tile of this size.
  std::optional<TileBuffers> GetBuffers(ConvKernel kernel, const Dims3& tile,
                                        bool doublesWeights) const;

  bool Exceeds(ConvKernel kernel, const Dims3& tile, bool doublesWeights) const {
    const auto buffers = GetBuffers(kernel, tile, doublesWeights);
    return buffers && vpu::Exceeds(capacity_, buffers->GetSizes());
  }

  std::optional<Choice> TryTile(ConvKernel kernel, const Dims3& tile, bool doublesWeights) const {
    const auto buffers = GetBuffers(kernel, tile, doublesWeights);
    if (!buffers) return std::nullopt;
    BanksInfo capacity = capacity_;
    if (kernel == ConvKernel::k3x3 || kernel == ConvKernel::k1x1 ||
        kernel == ConvKernel::kFirstLayer) {
      capacity.banksMode = kSplitBanks;
    }
    const auto banks = Place(*buffers, capacity);
    if (!banks) return std::nullopt;
    return Choice{kernel, doublesWeights, tile, 0, *banks};
  }

  // The cheapest tile for a kernel: the whole result if it fits.
  std::optional<Choice> FindCheapest(ConvKernel kernel, uint32_t depthStep = 1) const;

  // The first that fits, with as many channels as possible.
  std::optional<Choice> FindPixel(ConvKernel kernel) const;
  std::optional<Choice> FindDepthwise() const;

 private:
  float EstimateCost(ConvKernel kernel, const Dims3& tile) const;

  const ConvShape& shape_;
  BanksInfo capacity_;
  uint64_t filterSize_;
};

std::optional<TileBuffers> ConvTiler::GetBuffers(ConvKernel kernel, const Dims3& tile,
                                                 bool doublesWeights) const {
  const TileCount count(shape_.output, tile);
  const uint64_t depth = shape_.input.d;
  const uint64_t window = (uint64_t{tile.w - 1} * shape_.stride.width + shape_.kernelW) *
                          (uint64_t{tile.h - 1} * shape_.stride.width + shape_.kernelH);
  const uint64_t kernelPlane = uint64_t{shape_.kernelW} * shape_.kernelH;
  const uint64_t plane = uint64_t{tile.w} * tile.h;
  const bool isAlone = count.GetPlanes(shape_.batch) == 1;

  TileBuffers buffers;
  buffers.bias = uint64_t{shape_.output.d} * 4;
  buffers.output = plane * tile.d;
  buffers.factors = shape_.isPerChannel ? buffers.bias : 0;
  if (kernel == ConvKernel::kDepthwise) {
    buffers.hasAccumulator = false;
    buffers.input = window * tile.d;
    buffers.weights = kernelPlane * AlignTo(tile.d, 64);
    buffers.doublesWeights = count.d > 1;
    buffers.doublesInput = buffers.doublesOutput = count.d > 1 || !isAlone;
    return buffers;
  }

  buffers.input = window * depth;
  buffers.weights = kernelPlane * depth * tile.d;
  buffers.doublesInput = !isAlone;
  buffers.doublesOutput = count.d > 1 || !isAlone;
  buffers.doublesWeights = count.d > 1 && doublesWeights;
  switch (kernel) {
    case ConvKernel::kWideTiles:
      if (plane == 1) return std::nullopt;
      buffers.weights = kernelPlane * depth * AlignTo(tile.d, 64);
      buffers.accumulator = shape_.isPerChannel ? 0 : plane * 4;
      break;
    case ConvKernel::kSharedRows:
    case ConvKernel::kGeneral: {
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
      const uint64_t odd = depth | 1;
      if (odd * 31 >= 65536 || uint64_t{tile.d} * 31 >= 65536) return std::nullopt;
      buffers.input = window * odd;
      buffers.accumulator = window * depth + plane * 4;
      break;
    }
    case ConvKernel::kHalfPixel:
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

// In cycles, as measured on the DSP.
float ConvTiler::EstimateCost(ConvKernel kernel, const Dims3& tile) const {
  const uint64_t depth = shape_.input.d, kernelH = shape_.kernelH, row = depth * shape_.kernelW;
  const uint64_t blocks = (tile.d + 63) / 64, columnBlocks = (tile.w + 63) / 64;
  const uint64_t plane = uint64_t{tile.w} * tile.h;
  const uint64_t halfW = (uint64_t{tile.w} + 1) / 2, halfH = (uint64_t{tile.h} + 1) / 2;
  const uint64_t halfD = (uint64_t{tile.d} + 1) / 2;
  switch (kernel) {
    case ConvKernel::kSharedRows:
    case ConvKernel::kGeneral: {
      const uint64_t start = (3 * kernelH + (filterSize_ + 63) / 64) * 4 + 56;
      const double block = kernel == ConvKernel::kSharedRows
                               ? (filterSize_ / 4 + 1) * 8.2 * 0.5 + 61.0
                               : (filterSize_ / 4 + 61) / 62 * 28 + filterSize_ / 8 * 8.2 + 123.0;
      return static_cast<float>((start + block * blocks + 115.0) * ((plane + 3) / 4) + 125.0);
    }
    case ConvKernel::kWideTiles: {
      const float x = row / 4;
      if (shape_.kernelW == 1 && kernelH == 1) {
        const auto [a, b, c, d, e] =
            depth % 4 != 0
                ? std::array{4.58488786f, 118.17603777f, 33.32729354f, 74.5587789f, 56.5491165f}
                : std::array{4.56608672f, 100.66974692f, 28.02605354f, 82.13547351f, 53.6597693f};
        return (((a * x + b + 39.0f) * halfW + c) * halfH + d) * blocks + e +
               ((2 * depth + 126) / 64 + 35) * plane;
      }
      const auto [a, b, c, d, e, f] = row % 4 != 0
                                          ? std::array{4.50286598f, 67.50409869f, 74.24374647f,
                                                       7.4981325f,  1.32380411f,  2.1639086f}
                                          : std::array{4.26073724f, 50.45233397f, 62.05437559f,
                                                       7.04195927f, 1.2839801f,   2.11535784f};
      return f + (e + (d + (c + (b + a * x) * kernelH) * halfW) * halfH) * blocks +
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
  const Dims3& whole = shape_.output;
  if (auto choice = TryTile(kernel, whole, true)) {
    choice->cost = EstimateCost(kernel, whole);
    return choice;
  }
  std::optional<Choice> best;
  const uint64_t weights = uint64_t{shape_.kernelH} * shape_.kernelW * shape_.input.d;
  for (const bool doublesWeights : {true, false}) {
    for (uint64_t d = depthStep; d < uint64_t{whole.d} + depthStep; d += depthStep) {
      const auto depth = static_cast<uint32_t>(std::min<uint64_t>(d, whole.d));
      const uint64_t load = doublesWeights ? (depth * weights + 15) / 16 + 256 : 0;
      const auto getCost = [&](const Dims3& tile) {
        const TileCount count(whole, tile);
        return load * count.d + (EstimateCost(kernel, tile) + 1276.0f) * count.GetAll();
      };
      // The parts of a plane cost more than the whole one.
      if (best && getCost({depth, whole.w, whole.h}) >= best->cost) continue;
      const auto exceeds = [&](const Dims3& tile) { return Exceeds(kernel, tile, doublesWeights); };
      VisitPlanes(whole, depth, exceeds, [&](const Dims3& tile) {
        const float cost = getCost(tile);
        if (cost >= (best ? best->cost : 1e31f)) return false;
        if (auto choice = TryTile(kernel, tile, doublesWeights)) {
          best = choice;
          best->cost = cost;
        }
        return false;
      });
    }
  }
  return best;
}

std::optional<ConvTiler::Choice> ConvTiler::FindPixel(ConvKernel kernel) const {
  for (uint32_t d = shape_.output.d; d > 0; --d) {
    if (const auto choice = TryTile(kernel, {d, 1, 1}, true)) return choice;
  }
  return std::nullopt;
}

std::optional<ConvTiler::Choice> ConvTiler::FindDepthwise() const {
  std::optional<Choice> choice;
  for (uint64_t d = AlignTo(shape_.output.d, 32); d > 0 && !choice; d -= 32) {
    const auto depth = static_cast<uint32_t>(std::min<uint64_t>(d, shape_.output.d));
    const auto exceeds = [&](const Dims3& tile) {
      return Exceeds(ConvKernel::kDepthwise, tile, false);
    };
    VisitPlanes(shape_.output, depth, exceeds, [&](const Dims3& tile) {
      choice = TryTile(ConvKernel::kDepthwise, tile, false);
      return choice.has_value();
    });
  }
  return choice;
}

// Whether sums of products stay within the 24 bits in which the fast kernels add them up, whatever
// the picture.
bool FitsAccumulator(const ConvShape& shape, const FilterBytes& filter) {
  constexpr uint32_t kLimit = (1 << 23) / 128;
  const uint64_t taps = shape.GetTaps();
  if (taps * 128 < kLimit) return true;
  for (uint64_t begin = 0; begin < filter.data.size(); begin += taps) {
    uint32_t sum = 0;  // wraps only for more weights than the DSP has memory for
    for (uint64_t i = begin; i < begin + taps; ++i) sum += std::abs(filter[i]);
    if (sum >= kLimit) return false;
  }
  return true;
}

bool IsFirstLayer(const ConvShape& shape) {
  if (shape.input.d != 3 || shape.stride.width != 2 || shape.kernelW != shape.kernelH) return false;
  return shape.kernelW == 3 || (shape.kernelW == 7 && shape.output.d >= 64);
}

std::optional<ConvTiler::Choice> ChooseKernel(const ConvShape& shape, const FilterBytes& filter,
                                              const ConvTiler& tiler) {
  if (shape.isFilterRaw) {
    return tiler.FindPixel(shape.hasHalves ? ConvKernel::kHalfPixel : ConvKernel::kPixel);
  }
  const bool isPlain = !shape.isPerChannel && shape.groups == 1;
  const bool isFirst = isPlain && IsFirstLayer(shape);
  std::optional<ConvTiler::Choice> best;
  const auto consider = [&](ConvKernel kernel, uint32_t depthStep = 1) {
    const auto choice = tiler.FindCheapest(kernel, depthStep);
    if (choice && (!best || choice->cost < best->cost)) best = choice;
  };
  if (FitsAccumulator(shape, filter)) {
    if (isFirst) {
      consider(ConvKernel::kFirstLayer);
      return best;
    }
    consider(ConvKernel::kSharedRows);
    if (shape.groups == 1 && shape.kernelW <= 16 && shape.kernelH <= 16) {
      consider(ConvKernel::kWideTiles, 64);
    }
    if (isPlain && shape.stride.width == 1) {
      const uint32_t depth =
          best && best->kernel == ConvKernel::kWideTiles ? best->tile.d : shape.output.d;
      if (shape.kernelW == 3 && shape.kernelH == 3 && depth < 49) consider(ConvKernel::k3x3);
      if (shape.kernelW == 1 && shape.kernelH == 1 && depth < 33 && shape.input.d < 33) {
        consider(ConvKernel::k1x1);
      }
    }
  }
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
  if ((planes - 1) * count.d * buffers->weights >= (count.d - 1) * planes * buffers->input) {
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
    const bool isAlone = count.GetPlanes(shape.batch) == 1;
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
    buffers.doublesOutput = !isAlone || count.d > 1;
    buffers.doublesInput = shape.isDepthwise ? buffers.doublesOutput : !isAlone;
    return buffers;
  };
  const auto exceeds = [&](const Dims3& tile) {
    return Exceeds(capacity, getBuffers(tile).GetSizes());
  };
  const auto tryTile = [&](const Dims3& tile) {
    const auto banks = Place(getBuffers(tile), capacity);
    if (!banks) return false;
    params.tile = tile;
    params.banks_info = *banks;
    return true;
  };
  const Dims3& whole = shape.output;
  if (shape.isDepthwise) {
    uint64_t fewest = CountElements(whole);
    bool found = false;
    for (uint64_t d = AlignTo(whole.d, 32); d > 0; d -= 32) {
      const auto depth = static_cast<uint32_t>(std::min<uint64_t>(d, whole.d));
      VisitPlanes(whole, depth, exceeds, [&](const Dims3& tile) {
        const uint64_t count = TileCount(whole, tile).GetAll();
        if (count < fewest && tryTile(tile)) {
          fewest = count;
          found = true;
        }
        return false;
      });
    }
    if (found) return {};
  }
  for (uint32_t d = whole.d; d > 0; --d) {
    if (VisitPlanes(whole, d, exceeds, tryTile)) return {};
  }
  return fail();
}

Failure PlanTiles(const ConvShape& shape, const LocalMemory& memory, DeconvParams& params) {
  const Dims3& whole = shape.output;
  // Along one axis: how many pixels of the input a tile needs besides those that it covers, and the
  // smallest tile for which the DSP's arithmetic holds.
  struct Axis {
    Axis(int64_t in, int64_t out, int64_t kernelSize, int64_t step, int64_t offset)
        : extent(out), kernel(kernelSize), stride(step) {
      const int64_t before = kernel - 1 - offset;
      const int64_t behind = std::max<int64_t>(0, offset + out - 1 - stride * (in - 1));
      extra = (before + stride - 1) / stride + (behind + stride - 1) / stride;
      smallest = stride * (extra - 1) - kernel + 3;
    }
    int64_t GetInput(int64_t tile) const {
      return (tile + kernel + stride - (extra - 1) * stride - 3) / stride + extra;
    }
    // The last tile counts, too.
    bool IsValid(int64_t tile) const {
      return tile >= smallest && extent - (extent - 1) / tile * tile >= smallest;
    }
    int64_t extent, kernel, stride, extra, smallest;
  };
  const Axis x(shape.input.w, whole.w, shape.kernelW, shape.stride.width, params.offsetLeft);
  const Axis y(shape.input.h, whole.h, shape.kernelH, shape.stride.height, params.offsetTop);

  const BanksInfo capacity = memory.GetCapacity();
  uint64_t fewest = ~uint64_t{0};
  const auto getWeights = [&](uint32_t d) {
    return AlignTo(shape.GetTaps() * d, 4) +
           uint64_t{shape.stride.width} * shape.stride.height * d * 4;
  };
  // Whether a larger tile could fit, too.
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
    if (Exceeds(capacity, sizes)) return false;
    if (count.GetAll() >= fewest || !x.IsValid(tile.w) || !y.IsValid(tile.h)) return true;
    const auto banks = AssignBanksSplitFirst(sizes, capacity);
    if (!banks) return true;
    fewest = count.GetAll();
    params.tile = tile;
    params.banks_info = *banks;
    const bool repeatsWeights = (planes - 1) * count.d * weights >= (count.d - 1) * planes * input;
    params.flags = repeatsWeights;
    return true;
  };
  // Calls `tryStep` for 1 to `steps`, but once that says that more can't fit only for the last one:
  // the whole result needs no doubled buffers. Answers whether the first one fits.
  const auto tryGrowing = [](uint64_t steps, auto&& tryStep) {
    const bool fits = tryStep(1);
    for (uint64_t i = fits ? 2 : std::max<uint64_t>(2, steps); i <= steps; ++i) {
      if (!tryStep(i)) i = std::max(i, steps - 1);
    }
    return fits;
  };
  const auto clip = [](uint64_t value, uint32_t extent) {
    return static_cast<uint32_t>(std::min<uint64_t>(value, extent));
  };
  const auto takeColumns = [&](uint64_t i) { return clip(i * shape.stride.width, whole.w); };
  const auto takeRows = [&](uint64_t i) { return clip(i * shape.stride.height, whole.h); };
  const uint64_t columns = DivideCeil(whole.w, shape.stride.width);
  const uint64_t rows = DivideCeil(whole.h, shape.stride.height);
  uint32_t deepest = 0;  // for which the weights fit
  while (deepest < whole.d && !Exceeds(capacity, getWeights(deepest + 1))) ++deepest;
  for (uint32_t d = 1; d <= deepest; ++d) {
    tryGrowing(columns, [&](uint64_t i) { return tryTile({d, takeColumns(i), takeRows(1)}); });
    tryGrowing(rows, [&](uint64_t i) { return tryTile({d, whole.w, takeRows(i)}); });
  }
  if (fewest != ~uint64_t{0}) return {};
  for (uint32_t d = 1; d <= deepest; ++d) {
    tryGrowing(columns, [&](uint64_t i) {
      return tryGrowing(rows, [&](uint64_t j) {
        return tryTile({d, takeColumns(i), takeRows(j)});
      });
    });
  }
  return fewest == ~uint64_t{0} ? "kernelSetup failed to configure parameters" : Failure();
}

}  // namespace quiren::vpu
