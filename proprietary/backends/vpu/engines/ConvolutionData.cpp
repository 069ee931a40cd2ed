#include "proprietary/backends/vpu/engines/ConvolutionData.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "common/Arithmetic.h"

namespace quiren::vpu {
namespace {

constexpr uint32_t kBlock = 64;  // the channels that the DSP multiplies at once

// Calls `visit(first, count)` for each tile of the result's channels.
template <typename Visit>
void ForEachTile(uint32_t channels, uint32_t tile, Visit&& visit) {
  for (uint32_t first = 0; first < channels; first += std::min(tile, channels - first)) {
    visit(first, std::min(tile, channels - first));
  }
}

// A filter in one of the DSP's layouts. It lies tile by tile; in the graph all weights of one
// channel are together, but for depthwise filters, where a channel has every n-th one. The
// destination is all zeros.
struct FilterLayout {
  uint64_t GetSharedRowsSize() const {
    return AlignTo(AlignTo(GetRow(), 4) * shape.kernelH, 8) * shape.output.d;
  }
  uint64_t GetRow() const { return uint64_t{shape.kernelW} * (shape.input.d / shape.groups); }
  uint32_t GetTiles() const { return DivideCeil(shape.output.d, tile); }

  // One weight of each of these channels.
  void CopyWeights(uint64_t tap, uint32_t first, uint32_t count, uint8_t* destination) const {
    const uint64_t taps = shape.GetTaps();
    const uint8_t* weights = &filter.data[first * taps + tap];
    const uint8_t flip = filter.flip;  // the destination could be anything, for the compiler
    for (uint64_t i = 0; i < count; ++i) destination[i] = weights[i * taps] ^ flip;
  }

  // For each weight of a channel a row of all the tile's channels.
  void WriteWideTiles(uint8_t* destination) const {
    const uint64_t taps = shape.GetTaps();
    ForEachTile(shape.output.d, tile, [&](uint32_t first, uint32_t count) {
      const uint64_t width = AlignTo(count, kBlock);
      ForEachTile(count, kBlock, [&](uint32_t block, uint32_t blockCount) {
        for (uint64_t tap = 0; tap < taps; ++tap) {
          CopyWeights(tap, first + block, blockCount, destination + tap * width + block);
        }
      });
      destination += taps * width;
    });
  }

  // Rows are filled up to multiples of four weights. Of each four the first two go to the first
  // half of a block's data, the others to the second half.
  void WriteSharedRows(uint8_t* destination) const {
    const uint32_t inGroup = shape.output.d / shape.groups;
    const uint64_t row = GetRow();
    const uint64_t half = GetSharedRowsSize() / shape.output.d / 2;
    const auto writeBlock = [&](uint32_t first, uint32_t count) {
      uint8_t* halves[] = {destination, destination + half * count};
      for (uint64_t y = 0; y < shape.kernelH; ++y) {
        for (uint64_t x = 0; x < AlignTo(row, 4); ++x) {
          uint8_t*& target = halves[x % 4 / 2];
          if (x < row) CopyWeights(y * row + x, first, count, target);
          target += count;
        }
      }
      destination += 2 * half * count;
    };
    for (uint32_t group = 0; group < shape.groups; ++group) {
      ForEachTile(inGroup, tile, [&](uint32_t first, uint32_t count) {
        ForEachTile(count, kBlock, [&](uint32_t block, uint32_t blockCount) {
          writeBlock(group * inGroup + first + block, blockCount);
        });
      });
    }
  }

  // Plane by plane for each channel.
  void WritePlanes(uint8_t* destination) const {
    const uint64_t plane = uint64_t{shape.kernelW} * shape.kernelH, depth = shape.input.d;
    for (uint64_t i = 0; i < shape.output.d; ++i) {
      for (uint64_t c = 0; c < depth; ++c) {
        for (uint64_t x = 0; x < plane; ++x) *destination++ = filter[(i * plane + x) * depth + c];
      }
    }
  }

  void WriteDepthwise(uint8_t* destination, uint32_t alignment) const {
    ForEachTile(shape.output.d, tile, [&](uint32_t first, uint32_t count) {
      for (uint64_t tap = 0; tap < shape.GetTaps(); ++tap) {
        std::memcpy(destination, &filter.data[tap * shape.output.d + first], count);
        destination += AlignTo(count, alignment);
      }
    });
  }

  void WriteDilated(uint8_t* destination) const {
    const uint64_t depth = shape.input.d, taps = shape.GetTaps();
    ForEachTile(shape.output.d, tile, [&](uint32_t first, uint32_t count) {
      for (uint64_t c = 0; c < depth; ++c) {
        for (uint64_t x = 0; x < shape.kernelW; ++x) {
          for (uint64_t y = 0; y < shape.kernelH; ++y) {
            const uint64_t tap = (y * shape.kernelW + x) * depth + c;
            for (uint32_t i = 0; i < count; ++i) {
              destination[i] = filter.data[(uint64_t{first} + i) * taps + tap];
            }
            destination += tile;
          }
        }
      }
    });
  }

  // Turned by half a turn. Behind each tile's weights lies what the zero points add to each sum:
  // with a stride, which weights meet in a pixel depends on where it lies.
  void WriteTransposed(uint8_t* destination, const DeconvParams& params) const {
    const uint32_t strideW = shape.stride.width, strideH = shape.stride.height;
    const uint64_t depth = shape.input.d, taps = shape.GetTaps();
    const auto getPhase = [](uint32_t position, uint32_t offset, uint32_t stride) {
      return (position + uint64_t{stride} * offset - offset) % stride;
    };
    ForEachTile(shape.output.d, tile, [&](uint32_t first, uint32_t count) {
      std::vector<uint32_t> sums(uint64_t{strideH} * strideW * count);
      for (uint32_t i = 0; i < count; ++i) {
        for (uint32_t y = 0; y < shape.kernelH; ++y) {
          for (uint32_t x = 0; x < shape.kernelW; ++x) {
            const uint64_t pixel = uint64_t{y} * shape.kernelW + x;
            const uint64_t turned = uint64_t{shape.kernelW} * shape.kernelH - 1 - pixel;
            uint32_t sum = 0;
            for (uint64_t c = 0; c < depth; ++c) {
              const int8_t weight = filter[(uint64_t{first} + i) * taps + pixel * depth + c];
              destination[i * taps + turned * depth + c] = weight;
              sum += weight;
            }
            const uint64_t phase = getPhase(y, params.offsetTop, strideH) * strideW +
                                   getPhase(x, params.offsetLeft, strideW);
            sums[phase * count + i] -=
                (sum + (128 - params.zeroPtCoeff) * static_cast<uint32_t>(depth)) *
                params.zeroPtInput;
          }
        }
      }
      destination += AlignTo(count * taps, 4);
      std::memcpy(destination, sums.data(), sums.size() * sizeof(uint32_t));
      destination += sums.size() * sizeof(uint32_t);
    });
  }

  ConvShape shape;
  FilterBytes filter;
  uint32_t tile;
};

// Calls one of the layout's functions, with what it needs besides the destination.
template <typename Write, typename... Arguments>
dla::ObjectFiller MakeFiller(const FilterLayout& layout, Write write, Arguments... arguments) {
  return [=](uint8_t* destination, uint64_t size) {
    std::memset(destination, 0, size);
    (layout.*write)(destination, arguments...);
  };
}

// The DSP sums up (x - 128) * w, or x * w, with signed weights, and adds what the filter's zero
// point makes of the picture. The rest of (x - zero point) * (w - zero point) goes into the bias.
// Sums wrap at 32 bits.
dla::ObjectFiller MakeBiasFiller(const qir::Layer& layer, const FilterLayout& layout,
                                 const ConvParams& params, bool isPictureShifted) {
  const int32_t* bias = layer.GetConstBias()->GetValues<int32_t>().data();
  return [=](uint8_t* destination, uint64_t size) {
    const uint64_t taps = layout.shape.GetTaps();
    const uint32_t zeroPoint = params.zeroPtInput;
    const uint32_t filterZeroPoint =
        layout.shape.isPerChannel ? 0 : uint32_t{params.zeroPtCoeff} - 128;
    for (uint64_t i = 0; i < size / sizeof(int32_t); ++i) {
      uint32_t sum = 0;
      for (uint64_t tap = i * taps; tap < (i + 1) * taps; ++tap) sum += layout.filter[tap];
      uint32_t value = static_cast<uint32_t>(bias[i]) - sum * zeroPoint +
                       filterZeroPoint * zeroPoint * static_cast<uint32_t>(taps);
      if (isPictureShifted) value += sum * 128;
      std::memcpy(destination + i * sizeof value, &value, sizeof value);
    }
  };
}

}  // namespace

ConvData::ConvData(const qir::Layer& layer, const ConvShape& shape, const CommandRecord& record) {
  FilterLayout layout{shape, FilterBytes(layer), 0};
  const uint64_t taps = shape.GetTaps();
  if (record.opType == OpType::DECONV2D) {
    const auto params = record.Get<DeconvParams>();
    layout.tile = params.tile.d;
    filterSize = 0;
    ForEachTile(shape.output.d, layout.tile, [&](uint32_t, uint32_t count) {
      filterSize +=
          AlignTo(count * taps, 4) + uint64_t{shape.stride.width} * shape.stride.height * count * 4;
    });
    fillFilter = MakeFiller(layout, &FilterLayout::WriteTransposed, params);
    return;
  }
  if (shape.IsDilated()) {
    layout.tile = record.Get<DilatedConvParams>().tile.d;
    filterSize = taps * layout.tile * layout.GetTiles();
    fillFilter = shape.isDepthwise ? MakeFiller(layout, &FilterLayout::WriteDepthwise, 1)
                                   : MakeFiller(layout, &FilterLayout::WriteDilated);
    return;
  }

  const auto params = record.Get<ConvParams>();
  const ConvKernel kernel = GetKernel(params.flags);
  layout.tile = params.tile.d;
  switch (kernel) {
    case ConvKernel::kWideTiles:
      filterSize = taps * layout.GetTiles() * AlignTo(layout.tile, kBlock);
      fillFilter = MakeFiller(layout, &FilterLayout::WriteWideTiles);
      break;
    case ConvKernel::kDepthwise:
      filterSize = taps * layout.GetTiles() * AlignTo(layout.tile, kBlock);
      fillFilter = MakeFiller(layout, &FilterLayout::WriteDepthwise, kBlock);
      return;
    case ConvKernel::kSharedRows:
    case ConvKernel::kGeneral:
      filterSize = layout.GetSharedRowsSize();
      fillFilter = MakeFiller(layout, &FilterLayout::WriteSharedRows);
      break;
    default:
      filterSize = taps * shape.output.d;
      fillFilter = MakeFiller(layout, &FilterLayout::WritePlanes);
      break;
  }
  const bool isPictureShifted = kernel <= ConvKernel::kGeneral;
  fillBias = MakeBiasFiller(layer, layout, params, isPictureShifted);
}

}  // namespace quiren::vpu
