#include <fmt/format.h>

#include <array>
#include <cstdlib>
#include <numeric>
#include <optional>
#include <ranges>
#include <vector>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/engines/Convolution.h"

// Chooses the DSP's kernel for a convolution, and cuts the result into tiles. The DSP computes a
// tile at a time. For that, it needs buffers in its local memory, among others for the tile, for
// the part of the image that the windows of the tile cover, and for the weights of the tile's
// channels.

namespace quiren::vpu {
namespace {

constexpr uint32_t kBlock = 64;  // some kernels of the DSP take channels in blocks of this size

// The number of tiles of a result along each axis.
struct TileCount {
  TileCount(const Dims3& whole, const Dims3& tile)
      : d(DivideCeil(whole.d, tile.d)),
        w(DivideCeil(whole.w, tile.w)),
        h(DivideCeil(whole.h, tile.h)) {}
  // Returns how many different positions the tiles have in all images of the batch. Tiles that
  // differ only in their channels have the same position. For example, if each of 2 images is cut
  // into 3 x 4 parts, there are 24 positions.
  uint64_t GetPositions(uint32_t batch) const { return w * h * batch; }
  uint64_t GetAll() const { return d * w * h; }

  uint64_t d, w, h;
};

// The buffers that the DSP needs in its local memory for one tile, with their sizes in bytes. If
// doublesInput, doublesOutput or doublesWeights is set, there are two buffers of this kind: the DSP
// transfers one while it works with the other.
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

// Returns whether buffers of these sizes are larger than both banks together.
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

// Appends makeTile(part) to `tiles` for each `part` of an axis, from `extent` - 1 down to 1. Leaves
// out the tiles for which exceeds(tile) says that they need too much memory.
template <typename MakeTile, typename Exceeds>
void AddPartsOfAxis(uint32_t extent, MakeTile&& makeTile, Exceeds&& exceeds,
                    std::vector<Dims3>& tiles) {
  // Smaller tiles need less memory, so a binary search finds the largest one that fits.
  const auto parts = std::views::iota(1u, extent);
  const auto fits = [&](uint32_t part) { return !exceeds(makeTile(part)); };
  const auto firstTooLarge = std::ranges::partition_point(parts, fits);
  const uint32_t largestPart = firstTooLarge - parts.begin();  // since `parts` begins with 1
  for (uint32_t part = largestPart; part > 0; --part) tiles.push_back(makeTile(part));
}

// Returns the tiles with `d` channels to try, from large to small: all rows and columns of `whole`,
// fewer and fewer rows, then parts of a single row. Leaves out parts for which exceeds(tile) says
// that they need too much memory.
template <typename Exceeds>
std::vector<Dims3> ListTilesOfDepth(const Dims3& whole, uint32_t d, Exceeds&& exceeds) {
  // The tile with all rows and columns is always in the list: it can need fewer buffers than its
  // parts, and thus less memory.
  std::vector<Dims3> tiles = {Dims3{d, whole.w, whole.h}};
  const auto takeRows = [&](uint32_t h) { return Dims3{d, whole.w, h}; };
  AddPartsOfAxis(whole.h, takeRows, exceeds, tiles);
  const auto takeColumns = [&](uint32_t w) { return Dims3{d, w, 1}; };
  AddPartsOfAxis(whole.w, takeColumns, exceeds, tiles);
  return tiles;
}

// Returns whether the DSP should read the operand again for each tile of the filter. The
// alternative is to read the filter again for each tile of the operand. The order with fewer bytes
// to read is better.
bool ShouldRepeatInput(const TileCount& count, uint64_t positions, uint64_t inputSize,
                       uint64_t weightsSize) {
  return (positions - 1) * count.d * weightsSize >= (count.d - 1) * positions * inputSize;
}

// Finds tiles for a convolution that is neither dilated nor transposed. A tile must suit the
// kernel, that is, the routine with which the DSP computes the convolution, and its buffers must
// fit into the DSP's memory.
class ConvTiler {
 public:
  struct Choice {
    ConvKernel kernel;
    bool mayDoubleWeights;  // allows a second buffer for the weights; kDepthwise ignores it
    Dims3 tile;
    float cost;  // in cycles; 0 unless FindCheapestTile() has chosen the tile
    BanksInfo banks;
  };

  ConvTiler(const ConvShape& shape, const LocalMemory& memory)
      : shape_(shape),
        capacity_(memory.GetCapacity()),
        filterSize_(
            AlignTo(AlignTo(uint64_t{shape.input.d} * shape.kernelW, 4) * shape.kernelH, 8)) {}

  // Returns the buffers that the kernel needs for a tile, or std::nullopt if it can't use this
  // tile.
  std::optional<TileBuffers> GetBuffers(ConvKernel kernel, const Dims3& tile,
                                        bool mayDoubleWeights) const;

  // Returns the tiles with `depth` channels to try, from large to small. Leaves out most tiles that
  // need too much memory. TryTile() finds out whether one of the remaining tiles really fits.
  std::vector<Dims3> ListTiles(ConvKernel kernel, uint32_t depth, bool mayDoubleWeights) const {
    const auto exceeds = [&](const Dims3& tile) {
      const auto buffers = GetBuffers(kernel, tile, mayDoubleWeights);
      return buffers && ExceedsMemory(capacity_, buffers->GetSizes());
    };
    return ListTilesOfDepth(shape_.output, depth, exceeds);
  }

  // Finds a place for the buffers of a tile in the DSP's memory. Returns std::nullopt if they don't
  // fit or if the kernel can't use this tile.
  std::optional<Choice> TryTile(ConvKernel kernel, const Dims3& tile, bool mayDoubleWeights) const {
    const auto buffers = GetBuffers(kernel, tile, mayDoubleWeights);
    if (!buffers) return std::nullopt;

    // For these kernels, no buffer may lie in both banks.
    BanksInfo capacity = capacity_;
    if (kernel == ConvKernel::k3x3 || kernel == ConvKernel::k1x1 ||
        kernel == ConvKernel::kFirstLayer) {
      capacity.banksMode = kSplitBanks;
    }
    const auto banks = AssignBuffers(*buffers, capacity);
    if (!banks) return std::nullopt;
    return Choice{kernel, mayDoubleWeights, tile, /*cost=*/0, *banks};
  }

  // Returns the whole result as one tile if that fits. Otherwise returns the tile with the fewest
  // estimated cycles. Tiles have multiples of `depthStep` channels, or all channels.
  std::optional<Choice> FindCheapestTile(ConvKernel kernel, uint32_t depthStep = 1) const;

  // Returns a tile with a single pixel and as many channels as possible, for the kernels kPixel and
  // kPixelFloat16.
  std::optional<Choice> FindPixelTile(ConvKernel kernel) const;

  // Returns the first tile that fits, for the kernel kDepthwise. Returns std::nullopt if none fits,
  // or if the window is too large for the kernel.
  std::optional<Choice> FindDepthwiseTile() const;

 private:
  float EstimateCyclesOfTile(ConvKernel kernel, const Dims3& tile) const;

  // Estimates how many cycles an image of the batch takes if its result is cut into such tiles.
  float EstimateCycles(ConvKernel kernel, const Dims3& tile, bool mayDoubleWeights) const {
    constexpr float kOverheadOfTile = 1276.0f;  // cycles, whatever the size of the tile

    // The time to read the weights is only counted if there may be two buffers for them. With a
    // single buffer, reading them takes time as well, but the estimate leaves it out.
    const uint64_t loadCycles = mayDoubleWeights ? EstimateLoadCycles(tile.d) : 0;
    const TileCount count(shape_.output, tile);
    return loadCycles * count.d +
           (EstimateCyclesOfTile(kernel, tile) + kOverheadOfTile) * count.GetAll();
  }

  // Estimates how many cycles it takes to read the weights for `channels` channels of the result.
  uint64_t EstimateLoadCycles(uint32_t channels) const {
    constexpr uint64_t kBytesPerCycle = 16, kOverhead = 256;
    const uint64_t bytesOfChannel = uint64_t{shape_.kernelH} * shape_.kernelW * shape_.input.d;
    return DivideCeil(channels * bytesOfChannel, kBytesPerCycle) + kOverhead;
  }

  // Tries tiles with `depth` channels, and replaces `best` by each that fits and has fewer
  // estimated cycles.
  void TryTilesOfDepth(ConvKernel kernel, uint32_t depth, bool mayDoubleWeights,
                       std::optional<Choice>& best) const;

  const ConvShape& shape_;
  BanksInfo capacity_;
  // For kSharedRows and kGeneral: the memory that the weights of one channel of the result take at
  // most, in bytes. With groups, they can take less.
  uint64_t filterSize_;
};

// Returns the sizes of the buffers that the DSP needs in its local memory to compute one tile of
// the result with this kernel. Returns std::nullopt if the kernel can't use such a tile.
// `mayDoubleWeights` allows a second buffer for the weights, so that the DSP can load the next ones
// while it computes. The kernel kDepthwise ignores it.
std::optional<TileBuffers> ConvTiler::GetBuffers(ConvKernel kernel, const Dims3& tile,
                                                 bool mayDoubleWeights) const {
  const TileCount count(shape_.output, tile);
  const uint64_t depth = shape_.input.d;

  // Numbers of pixels: those of the image that the windows of the tile cover, those of a single
  // window, and those of the tile.
  const uint64_t covered = (uint64_t{tile.w - 1} * shape_.stride.width + shape_.kernelW) *
                           (uint64_t{tile.h - 1} * shape_.stride.width + shape_.kernelH);
  const uint64_t window = uint64_t{shape_.kernelW} * shape_.kernelH;
  const uint64_t plane = uint64_t{tile.w} * tile.h;
  const bool hasOnePosition = count.GetPositions(shape_.batch) == 1;

  TileBuffers buffers;
  buffers.bias = uint64_t{shape_.output.d} * 4;
  buffers.output = plane * tile.d;
  buffers.factors = shape_.isPerChannel ? buffers.bias : 0;
  if (kernel == ConvKernel::kDepthwise) {
    // A tile reads only its own channels of the image.
    buffers.hasAccumulator = false;
    buffers.input = covered * tile.d;
    buffers.weights = window * AlignTo(tile.d, kBlock);
    buffers.doublesWeights = count.d > 1;
    buffers.doublesInput = buffers.doublesOutput = count.d > 1 || !hasOnePosition;
    return buffers;
  }

  // For all kernels but kDepthwise, `input` has room for all channels of the image.
  buffers.input = covered * depth;
  buffers.weights = window * depth * tile.d;
  buffers.doublesInput = !hasOnePosition;
  buffers.doublesOutput = count.d > 1 || !hasOnePosition;
  buffers.doublesWeights = count.d > 1 && mayDoubleWeights;
  switch (kernel) {
    case ConvKernel::kWideTiles:
      if (plane == 1) return std::nullopt;
      buffers.weights = window * depth * AlignTo(tile.d, kBlock);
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
      if (depth % 8 == 0 && window == 1) {
        buffers.input += 2 * filterSize_;
      } else {
        buffers.accumulator += filterSize_ * pixels;
      }
      break;
    }
    case ConvKernel::k3x3:
    case ConvKernel::k1x1:
    case ConvKernel::kFirstLayer: {
      // These kernels need an odd number of channels for the image in local memory, for example 5
      // instead of 4. 31 pixels of the image must take less than 64 KB there, and so must 31 pixels
      // of the tile.
      const uint64_t oddDepth = depth | 1;
      if (oddDepth * 31 >= 65536 || uint64_t{tile.d} * 31 >= 65536) return std::nullopt;
      buffers.input = covered * oddDepth;
      buffers.accumulator = covered * depth + plane * 4;
      break;
    }
    case ConvKernel::kPixelFloat16:
      // The sizes above are for 8-bit data and a 32-bit bias. In half precision, all have 16 bits.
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

// Estimates how many cycles the kernel needs for one tile, without the time to transfer data. Most
// numbers in this function are cycles that a loop of the kernel takes, or one iteration of a loop.
// Returns 0 for kernels that FindCheapestTile() is never called for.
float ConvTiler::EstimateCyclesOfTile(ConvKernel kernel, const Dims3& tile) const {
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
      // The estimate has the form of nested loops. The innermost loop has `steps` iterations of `a`
      // cycles, one for every four taps of a row. Each iteration of the loop around it takes `b`
      // more cycles, each iteration of the next outer loop `c` more cycles, and so on.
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

// Tries tiles with `depth` channels of the result. `best` is the cheapest choice so far: the one
// with which the whole convolution takes the fewest estimated cycles. Replaces it by each cheaper
// tile that fits into the DSP's memory. `mayDoubleWeights` allows a second buffer for the weights.
void ConvTiler::TryTilesOfDepth(ConvKernel kernel, uint32_t depth, bool mayDoubleWeights,
                                std::optional<Choice>& best) const {
  // Cutting the rows or columns never saves cycles. So if the tile with all of them isn't cheaper
  // than `best`, no other tile with `depth` channels is.
  const Dims3 largestTile = {depth, shape_.output.w, shape_.output.h};
  if (best && EstimateCycles(kernel, largestTile, mayDoubleWeights) >= best->cost) return;

  for (const Dims3& tile : ListTiles(kernel, depth, mayDoubleWeights)) {
    const float cost = EstimateCycles(kernel, tile, mayDoubleWeights);
    if (best && cost >= best->cost) continue;

    if (const auto choice = TryTile(kernel, tile, mayDoubleWeights)) {
      best = choice;
      best->cost = cost;
    }
  }
}

// Returns the whole result as one tile if that fits. Otherwise tries smaller tiles, and returns the
// one with the fewest estimated cycles for the whole convolution. Returns std::nullopt if the
// kernel can't use any tile that fits.
std::optional<ConvTiler::Choice> ConvTiler::FindCheapestTile(ConvKernel kernel,
                                                             uint32_t depthStep) const {
  // Try the whole result as one tile. A single tile needs only one buffer for the weights, so
  // `mayDoubleWeights` doesn't change how much memory it takes. The argument only makes PlanTiles()
  // set the flag kDoublesWeights in the record.
  const Dims3& whole = shape_.output;
  if (auto singleTile = TryTile(kernel, whole, /*mayDoubleWeights=*/true)) {
    singleTile->cost = EstimateCyclesOfTile(kernel, whole);
    return singleTile;
  }

  // Try smaller tiles, first with two buffers for the weights, then with one. Their numbers of
  // channels are `depthStep`, 2 * `depthStep`, 3 * `depthStep` and so on, and at last all channels.
  std::optional<Choice> best;
  for (const bool mayDoubleWeights : {true, false}) {
    for (uint64_t depth = depthStep; depth < whole.d; depth += depthStep) {
      TryTilesOfDepth(kernel, static_cast<uint32_t>(depth), mayDoubleWeights, best);
    }
    TryTilesOfDepth(kernel, whole.d, mayDoubleWeights, best);
  }
  return best;
}

std::optional<ConvTiler::Choice> ConvTiler::FindPixelTile(ConvKernel kernel) const {
  for (uint32_t d = shape_.output.d; d > 0; --d) {
    if (const auto choice = TryTile(kernel, {d, 1, 1}, /*mayDoubleWeights=*/true)) return choice;
  }
  return std::nullopt;
}

// Returns the first tile of a depthwise convolution that fits into the DSP's memory. Tries large
// tiles first: those with more channels before those with more rows and columns. Returns
// std::nullopt if none fits, or if the window is too large for the kernel.
std::optional<ConvTiler::Choice> ConvTiler::FindDepthwiseTile() const {
  constexpr uint32_t kMaxWindow = 16, kDepthStep = 32;
  if (shape_.kernelW > kMaxWindow || shape_.kernelH > kMaxWindow) return std::nullopt;

  // Try tiles with all channels first, and then with smaller and smaller multiples of kDepthStep.
  // For example, if there are 100 channels, try 100, 96, 64 and 32.
  const uint32_t allChannels = shape_.output.d;
  for (uint64_t d = AlignTo(allChannels, kDepthStep); d > 0; d -= kDepthStep) {
    const auto depth = static_cast<uint32_t>(std::min<uint64_t>(d, allChannels));
    for (const Dims3& tile : ListTiles(ConvKernel::kDepthwise, depth, /*mayDoubleWeights=*/false)) {
      const auto choice = TryTile(ConvKernel::kDepthwise, tile, /*mayDoubleWeights=*/false);
      if (choice) return choice;
    }
  }
  return std::nullopt;
}

// Returns whether all sums of products fit in 24 bits, whatever pixels the image has. The DSP's
// fast kernels can only compute such convolutions, because they add with 24 bits.
bool DoSumsFit24Bits(const ConvShape& shape, const FilterBytes& filter) {
  constexpr uint32_t kMaxPixel = 128, kMaxWeight = 128;  // as absolute values
  constexpr uint32_t kLimit = (1 << 23) / kMaxPixel;     // for the sum of a channel's weights
  const uint64_t taps = shape.GetTaps();

  // With so few weights, no sum can reach the limit, so the filter needn't be read.
  if (taps * kMaxWeight < kLimit) return true;

  // The sum is largest if each pixel has the largest absolute value and the same sign as its
  // weight. So add up the absolute values of the weights, for each channel of the result.
  for (uint64_t begin = 0; begin < filter.data.size(); begin += taps) {
    uint32_t sum = 0;  // has enough bits for any filter that fits the DSP's memory
    for (uint64_t i = begin; i < begin + taps; ++i) sum += std::abs(filter[i]);
    if (sum >= kLimit) return false;
  }
  return true;
}

// Returns whether the extents and the stride of the convolution suit ConvKernel::kFirstLayer. This
// kernel is made for the first layer of a network, which reads an image with three colours.
bool IsFirstLayer(const ConvShape& shape) {
  if (shape.input.d != 3 || shape.stride.width != 2 || shape.kernelW != shape.kernelH) return false;
  return shape.kernelW == 3 || (shape.kernelW == 7 && shape.output.d >= 64);
}

// Chooses the kernel and the tile for a convolution that isn't depthwise, dilated or transposed. Of
// the fast kernels that it tries, takes the one with the fewest estimated cycles. Returns
// std::nullopt if it finds no kernel.
std::optional<ConvTiler::Choice> ChooseKernel(const ConvShape& shape, const FilterBytes& filter,
                                              const ConvTiler& tiler) {
  // Only the kernels that compute a pixel at a time can read the filter as it lies in the graph.
  if (!shape.canRearrangeFilter) {
    return tiler.FindPixelTile(shape.isFloat16 ? ConvKernel::kPixelFloat16 : ConvKernel::kPixel);
  }

  // The kernels for first layers, small windows and single pixels support neither groups nor a
  // scale for each channel.
  const bool isPlain = !shape.isPerChannel && shape.groups == 1;
  const bool isFirst = isPlain && IsFirstLayer(shape);
  std::optional<ConvTiler::Choice> best;
  const auto tryKernel = [&](ConvKernel kernel, uint32_t depthStep = 1) {
    const auto choice = tiler.FindCheapestTile(kernel, depthStep);
    if (choice && (!best || choice->cost < best->cost)) best = choice;
  };

  // Tries the fast kernels.
  if (DoSumsFit24Bits(shape, filter)) {
    if (isFirst) {
      tryKernel(ConvKernel::kFirstLayer);
      return best;
    }
    tryKernel(ConvKernel::kSharedRows);
    if (shape.groups == 1 && shape.kernelW <= 16 && shape.kernelH <= 16) {
      tryKernel(ConvKernel::kWideTiles, kBlock);
    }
    // The kernels for small windows are only tried if the result has few channels, or if kWideTiles
    // is the best kernel so far and its tile has few.
    constexpr uint32_t kMaxDepthOf3x3 = 48, kMaxDepthOf1x1 = 32;
    if (isPlain && shape.stride.width == 1) {
      const uint32_t channelsOfTile =
          best && best->kernel == ConvKernel::kWideTiles ? best->tile.d : shape.output.d;
      const bool is3x3 = shape.kernelW == 3 && shape.kernelH == 3;
      const bool is1x1 = shape.kernelW == 1 && shape.kernelH == 1;
      if (is3x3 && channelsOfTile <= kMaxDepthOf3x3) tryKernel(ConvKernel::k3x3);
      if (is1x1 && channelsOfTile <= kMaxDepthOf1x1 && shape.input.d <= kMaxDepthOf1x1) {
        tryKernel(ConvKernel::k1x1);
      }
    }
  }

  // If no fast kernel can compute the convolution, a slower one has to. First layers aren't given
  // to the slower kernels.
  if (!best && !isFirst) best = tiler.FindCheapestTile(ConvKernel::kGeneral);
  if (!best && !isFirst && isPlain) best = tiler.FindPixelTile(ConvKernel::kPixel);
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

// Returns whether the DSP should read the image again for each tile of the filter. Otherwise, it
// reads the filter again for each tile of the image. The order with less to read is better.
//
// Always returns false for depthwise and grouped convolutions.
bool ShouldRepeatInput(const ConvShape& shape, const ConvTiler& tiler,
                       const ConvTiler::Choice& choice) {
  if (shape.isDepthwise || shape.groups != 1) return false;
  const TileCount count(shape.output, choice.tile);
  const auto buffers = tiler.GetBuffers(choice.kernel, choice.tile, choice.mayDoubleWeights);
  return ShouldRepeatInput(count, count.GetPositions(shape.batch), buffers->input,
                           buffers->weights);
}

// Decides which buffers the DSP needs twice for the tiles of a dilated convolution, so that it can
// transfer data for one tile while it computes another.
void SetDoubleBuffering(const ConvShape& shape, const Dims3& tile, TileBuffers& buffers) {
  // Tiles can differ in their channels, or in their position: their rows, columns or image.
  const TileCount count(shape.output, tile);
  const bool channelsDiffer = count.d > 1;
  const bool positionsDiffer = count.GetPositions(shape.batch) != 1;
  const bool hasSeveralTiles = channelsDiffer || positionsDiffer;

  buffers.doublesOutput = hasSeveralTiles;
  if (shape.isDepthwise) {
    // Each tile reads only its own channels of the image, so the DSP loads new data for each tile.
    buffers.doublesInput = hasSeveralTiles;
    buffers.doublesWeights = channelsDiffer;
  } else {
    // Each tile reads all channels of the image. So tiles that differ only in their channels read
    // the same data, and need no second buffer for it. The weights never get a second buffer here.
    buffers.doublesInput = positionsDiffer;
    buffers.doublesWeights = false;
  }
}

// Returns the buffers that the DSP needs for a tile of a dilated convolution.
TileBuffers GetDilatedBuffers(const ConvShape& shape, const Dims3& tile) {
  // The support rules only allow layers whose dilation and stride are the same along both axes.
  const uint64_t dilation = shape.dilation.width, stride = shape.stride.width;

  // Returns how many columns or rows of the image the windows of a tile cover. There is a window
  // for each column or row of the tile. The pixels of a window are `dilation` apart, and the
  // windows `stride`.
  const auto getCovered = [&](uint32_t kernelExtent, uint32_t tileExtent) {
    return dilation * (kernelExtent - 1) + stride * (tileExtent - 1) + 1;
  };
  const uint64_t coveredPixels =
      getCovered(shape.kernelW, tile.w) * getCovered(shape.kernelH, tile.h);

  // A tile of a depthwise convolution reads only its own channels of the image.
  const uint32_t inputChannels = shape.isDepthwise ? tile.d : shape.input.d;

  TileBuffers buffers;
  buffers.hasAccumulator = false;
  buffers.input = coveredPixels * inputChannels;
  buffers.output = CountElements(tile);
  buffers.weights = shape.GetTaps() * tile.d;

  // The bias and the factors aren't cut into tiles: their buffers have 4 bytes for each channel of
  // the whole result.
  buffers.bias = uint64_t{shape.output.d} * 4;
  buffers.factors = shape.isPerChannel ? buffers.bias : 0;
  SetDoubleBuffering(shape, tile, buffers);
  return buffers;
}

}  // namespace

// Chooses the kernel and the tile for a convolution that is neither dilated nor transposed, and
// writes them into the record. Returns a message if the DSP has no kernel for the convolution, or
// if no tile fits into its memory.
Failure PlanTiles(const ConvShape& shape, const FilterBytes& filter, const LocalMemory& memory,
                  ConvParams& params) {
  const ConvTiler tiler(shape, memory);
  const auto choice =
      shape.isDepthwise ? tiler.FindDepthwiseTile() : ChooseKernel(shape, filter, tiler);
  if (!choice) return DescribeFailure(shape);

  params.tile = choice->tile;
  params.banks_info = choice->banks;
  params.flags |= ToFlags(choice->kernel);

  // With this flag, there may be two buffers for the weights.
  if (choice->mayDoubleWeights) params.flags |= kDoublesWeights;

  // With this flag, the DSP reads the image again for each tile of the filter. Without it, the DSP
  // reads the filter again for each tile of the image.
  if (ShouldRepeatInput(shape, tiler, *choice)) params.flags |= kRepeatsInput;
  return {};
}

// Finds a tile for a dilated convolution, and writes it into the record. Returns a message if the
// window is too large for the DSP, or if no tile fits into its memory.
Failure PlanTiles(const ConvShape& shape, const LocalMemory& memory, DilatedConvParams& params) {
  constexpr uint32_t kMaxWindow = 8;  // of the DSP's kernels for dilated convolutions
  const auto fail = [&] {
    return fmt::format("Dilated {}{}: TileSetup fails.",
                       shape.isDepthwise ? "DepthwiseConv2D" : "Conv2D",
                       shape.isPerChannel ? " with per channel" : "");
  };
  if (shape.kernelW > kMaxWindow || shape.kernelH > kMaxWindow) return fail();

  const BanksInfo capacity = memory.GetCapacity();
  const auto exceeds = [&](const Dims3& tile) {
    return ExceedsMemory(capacity, GetDilatedBuffers(shape, tile).GetSizes());
  };

  // Writes the tile into the record if its buffers fit into the DSP's memory. Returns false if they
  // don't.
  const auto tryTile = [&](const Dims3& tile) {
    const auto banks = AssignBuffers(GetDilatedBuffers(shape, tile), capacity);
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
      for (const Dims3& tile : ListTilesOfDepth(whole, depth, exceeds)) {
        const uint64_t count = TileCount(whole, tile).GetAll();
        if (count < fewestTiles && tryTile(tile)) {
          fewestTiles = count;
          found = true;
        }
      }
    }
    if (found) return {};
  }

  // For a convolution that isn't depthwise, or if the search above has found nothing, uses the
  // first tile that fits. Tiles with more channels are tried first.
  for (uint32_t d = whole.d; d > 0; --d) {
    for (const Dims3& tile : ListTilesOfDepth(whole, d, exceeds)) {
      if (tryTile(tile)) return {};
    }
  }
  return fail();
}

namespace {

// The tiles of a transposed convolution along one axis. To compute a tile of the result, the DSP
// reads the pixels of the operand whose windows reach into the tile. `extraPixels` is how much
// padding the operand needs on both sides together, in pixels. The DSP can't compute tiles that are
// smaller than `minTile`.
struct TransposedAxis {
  // `offset` is the number of pixels that the DSP drops before the first pixel of the result.
  TransposedAxis(int64_t inputExtent, int64_t outputExtent, int64_t kernelExtent,
                 int64_t strideOfAxis, int64_t offset)
      : extent(outputExtent), kernel(kernelExtent), stride(strideOfAxis) {
    const int64_t before = kernel - 1 - offset;
    const int64_t behind =
        std::max<int64_t>(0, offset + outputExtent - 1 - stride * (inputExtent - 1));
    extraPixels = (before + stride - 1) / stride + (behind + stride - 1) / stride;
    minTile = stride * (extraPixels - 1) - kernel + 3;
  }

  // Returns how many pixels of the padded operand the DSP reads for a tile.
  int64_t GetInputPixels(int64_t tile) const {
    return (tile + kernel + stride - (extraPixels - 1) * stride - 3) / stride + extraPixels;
  }
  // Returns whether all tiles are large enough if the axis is cut into tiles of this extent. The
  // last one can be smaller than the others.
  bool IsValid(int64_t tile) const {
    const int64_t lastTile = extent - (extent - 1) / tile * tile;
    return tile >= minTile && lastTile >= minTile;
  }

  int64_t extent, kernel, stride, extraPixels, minTile;
};

}  // namespace

// Cuts the result of a transposed convolution into tiles, and writes their extents into the record.
// Of the tiles that it tries, chooses the one that cuts the result into the fewest parts. Returns a
// message if it finds no suitable tile.
Failure PlanTiles(const ConvShape& shape, const LocalMemory& memory, DeconvParams& params) {
  const Dims3& whole = shape.output;
  const TransposedAxis x(shape.input.w, whole.w, shape.kernelW, shape.stride.width,
                         params.offsetLeft);
  const TransposedAxis y(shape.input.h, whole.h, shape.kernelH, shape.stride.height,
                         params.offsetTop);

  const BanksInfo capacity = memory.GetCapacity();
  constexpr uint64_t kNotFound = ~uint64_t{0};
  uint64_t fewestTiles = kNotFound;

  // Returns the size of the weights for `d` channels, with the corrections that lie behind them
  // (see FilterLayout::WriteTransposed).
  const auto getWeightsSize = [&](uint32_t d) {
    return AlignTo(shape.GetTaps() * d, 4) +
           uint64_t{shape.stride.width} * shape.stride.height * d * 4;
  };

  // Writes the tile into the record if it fits, if the DSP can compute it, and if there are fewer
  // tiles than with the best one so far. Returns false if the tile needs more memory than there is.
  // Larger tiles then need too much memory as well. The exception is a tile that covers the whole
  // axis, because it can need fewer buffers.
  const auto tryTile = [&](const Dims3& tile) {
    const TileCount count(whole, tile);
    const int64_t inputW = x.GetInputPixels(tile.w), inputH = y.GetInputPixels(tile.h);
    if (inputW <= 0 || inputH <= 0) return true;
    const uint64_t plane = uint64_t{tile.w} * tile.h;
    const uint64_t positions = count.GetPositions(shape.batch);
    const uint64_t inputSize = shape.input.d * static_cast<uint64_t>(inputW * inputH);
    const uint64_t weightsSize = getWeightsSize(tile.d);
    TileBuffers buffers;
    buffers.bias = uint64_t{whole.d} * 4;
    buffers.input = inputSize;
    buffers.output = plane * tile.d;
    buffers.weights = weightsSize;
    buffers.accumulator = plane * 4;
    buffers.doublesInput = positions != 1;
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
    params.flags = ShouldRepeatInput(count, positions, inputSize, weightsSize);
    return true;
  };

  // Calls tryStep(1), tryStep(2) and so on up to tryStep(steps), for larger and larger tiles. If a
  // call returns false, its tile needs too much memory. Then all further steps but the last one are
  // skipped. The last tile covers the whole axis, and can need fewer buffers than smaller tiles.
  //
  // Returns the result of tryStep(1). The last search of PlanTiles() relies on that: for each
  // number of columns, it tries more and more rows. If even the fewest rows need too much memory,
  // larger numbers of columns are skipped in the same way.
  const auto tryGrowing = [](uint64_t steps, auto&& tryStep) {
    const bool fits = tryStep(1);
    for (uint64_t i = fits ? 2 : std::max<uint64_t>(2, steps); i <= steps; ++i) {
      if (!tryStep(i)) i = std::max(i, steps - 1);
    }
    return fits;
  };

  // The extents of tiles are multiples of the stride, or the whole extent.
  const auto clamp = [](uint64_t value, uint32_t extent) {
    return static_cast<uint32_t>(std::min<uint64_t>(value, extent));
  };
  const auto takeColumns = [&](uint64_t i) { return clamp(i * shape.stride.width, whole.w); };
  const auto takeRows = [&](uint64_t i) { return clamp(i * shape.stride.height, whole.h); };
  const uint64_t columns = DivideCeil(whole.w, shape.stride.width);
  const uint64_t rows = DivideCeil(whole.h, shape.stride.height);
  uint32_t maxDepth = 0;  // the largest number of channels whose weights fit
  while (maxDepth < whole.d && !ExceedsMemory(capacity, getWeightsSize(maxDepth + 1))) ++maxDepth;

  // For each number of channels, first tries tiles with as few rows as possible and more and more
  // columns. Then tries tiles with all columns and more and more rows.
  for (uint32_t d = 1; d <= maxDepth; ++d) {
    tryGrowing(columns, [&](uint64_t i) { return tryTile({d, takeColumns(i), takeRows(1)}); });
    tryGrowing(rows, [&](uint64_t i) { return tryTile({d, whole.w, takeRows(i)}); });
  }
  if (fewestTiles != kNotFound) return {};

  // If none of these tiles will do, tries other combinations of rows and columns.
  for (uint32_t d = 1; d <= maxDepth; ++d) {
    tryGrowing(columns, [&](uint64_t i) {
      return tryGrowing(rows,
                        [&](uint64_t j) { return tryTile({d, takeColumns(i), takeRows(j)}); });
    });
  }
  return fewestTiles == kNotFound ? "kernelSetup failed to configure parameters" : Failure();
}

}  // namespace quiren::vpu
