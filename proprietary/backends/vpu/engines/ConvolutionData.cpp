#include "proprietary/backends/vpu/engines/ConvolutionData.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "common/Arithmetic.h"

namespace quiren::vpu {
namespace {

constexpr uint32_t kBlock = 64;  // some kernels of the DSP take channels in blocks of this size

// Divides `channels` channels into tiles of `tile` channels; the last one can have fewer. Calls
// visit(first, count) with the first channel of each tile and its number of channels.
template <typename Visit>
void ForEachTile(uint32_t channels, uint32_t tile, Visit&& visit) {
  for (uint32_t first = 0; first < channels; first += std::min(tile, channels - first)) {
    visit(first, std::min(tile, channels - first));
  }
}

// Returns the zero point of the weights in a FilterBytes. These weights are 128 less than the
// stored unsigned ones, so their zero point is also 128 less. A negative zero point wraps around.
uint32_t GetSignedZeroPoint(uint8_t storedZeroPoint) { return uint32_t{storedZeroPoint} - 128; }

// Rearranges a filter into the layouts that the DSP's kernels read. In most layouts, the filter
// consists of tiles, each with the weights for some channels of the result. Comments give the order
// of the weights in a tile as [outermost index]...[innermost index]. The functions write into
// memory that holds zeros, so that they can skip what is only padding.
//
// In the graph, the weights of one channel of the result lie together. Only a depthwise filter has
// all channels of the first tap, then all channels of the second tap, and so on. SumWeights() and
// CopyWeights() can't read such a filter.
struct FilterLayout {
  uint64_t GetSharedRowsSize() const {
    return AlignTo(AlignTo(GetTapsOfRow(), 4) * shape.kernelH, 8) * shape.output.d;
  }
  uint64_t GetTapsOfRow() const { return uint64_t{shape.kernelW} * (shape.input.d / shape.groups); }
  uint32_t GetTileCount() const { return DivideCeil(shape.output.d, tile); }

  // Returns the sum of all weights for one channel of the result. Negative sums wrap around.
  uint32_t SumWeights(uint64_t channel) const {
    const uint64_t taps = shape.GetTaps();
    uint32_t sum = 0;
    for (uint64_t i = channel * taps; i < (channel + 1) * taps; ++i) sum += filter[i];
    return sum;
  }

  // Copies one weight, that of `tap`, for each of `count` channels, as a signed number.
  void CopyWeights(uint64_t tap, uint32_t first, uint32_t count, uint8_t* destination) const {
    const uint64_t taps = shape.GetTaps();
    const uint8_t* weights = &filter.data[first * taps + tap];

    // A copy, so that the loop needn't read `filter.signBit` again after each write to
    // `destination`.
    const uint8_t signBit = filter.signBit;
    for (uint64_t i = 0; i < count; ++i) destination[i] = weights[i * taps] ^ signBit;
  }

  // Writes the weights in the layout for ConvKernel::kWideTiles. Each tile is [tap][channel], with
  // the channels filled up to a multiple of kBlock.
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

  // Writes the weights in the layout for ConvKernel::kSharedRows and kGeneral. Each block of up to
  // kBlock channels is [half][row][tap][channel]. Of every four taps in a row of the window, the
  // first two lie in the first half, and the other two in the second half.
  //
  // Each row is filled up with zeros to a multiple of four taps. For example, a row of 6 taps is
  // filled up to 8: taps 0, 1, 4 and 5 lie in the first half, and taps 2, 3, 6 and 7 in the second
  // half. Behind the last row, each half is also filled up to a multiple of four taps.
  void WriteSharedRows(uint8_t* destination) const {
    const uint32_t channelsOfGroup = shape.output.d / shape.groups;
    const uint64_t tapsOfRow = GetTapsOfRow();
    const uint64_t halfOfChannel = GetSharedRowsSize() / shape.output.d / 2;

    // Writes the weights of `count` channels of the result, from `first` on.
    const auto writeBlock = [&](uint32_t first, uint32_t count) {
      uint8_t* halves[] = {destination, destination + halfOfChannel * count};
      for (uint64_t y = 0; y < shape.kernelH; ++y) {
        for (uint64_t x = 0; x < AlignTo(tapsOfRow, 4); ++x) {
          const bool isInSecondHalf = x % 4 >= 2;
          uint8_t*& target = halves[isInSecondHalf];
          if (x < tapsOfRow) CopyWeights(y * tapsOfRow + x, first, count, target);
          target += count;
        }
      }
      destination += 2 * halfOfChannel * count;
    };

    // Each group is cut into tiles, and each tile into blocks.
    for (uint32_t group = 0; group < shape.groups; ++group) {
      ForEachTile(channelsOfGroup, tile, [&](uint32_t first, uint32_t count) {
        ForEachTile(count, kBlock, [&](uint32_t block, uint32_t blockCount) {
          writeBlock(group * channelsOfGroup + first + block, blockCount);
        });
      });
    }
  }

  // Writes the weights in the layout for ConvKernel::k3x3, k1x1 and kFirstLayer. The filter is
  // [channel of the result][channel of the image][row][column].
  void WritePlanes(uint8_t* destination) const {
    const uint64_t plane = uint64_t{shape.kernelW} * shape.kernelH, depth = shape.input.d;
    for (uint64_t i = 0; i < shape.output.d; ++i) {
      for (uint64_t c = 0; c < depth; ++c) {
        for (uint64_t x = 0; x < plane; ++x) *destination++ = filter[(i * plane + x) * depth + c];
      }
    }
  }

  // Writes the weights in the layout for depthwise convolutions. Each tile is [tap][channel], with
  // the channels filled up to a multiple of `alignment`.
  void WriteDepthwise(uint8_t* destination, uint32_t alignment) const {
    ForEachTile(shape.output.d, tile, [&](uint32_t first, uint32_t count) {
      for (uint64_t tap = 0; tap < shape.GetTaps(); ++tap) {
        std::memcpy(destination, &filter.data[tap * shape.output.d + first], count);
        destination += AlignTo(count, alignment);
      }
    });
  }

  // Writes the weights in the layout for dilated convolutions that aren't depthwise. Each tile is
  // [channel of the image][column][row][channel of the result], with the channels of the result
  // filled up to `tile`.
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

  // Returns what the image's zero point adds to the sums of a transposed convolution, for `count`
  // channels of the result from `first` on. With a stride, a pixel of the result gets only some
  // taps of the window. Which ones depends on the pixel's phase, that is, its position modulo the
  // stride. So there is a correction for each phase and channel.
  std::vector<uint32_t> GetCorrections(uint32_t first, uint32_t count,
                                       const DeconvParams& params) const {
    const uint32_t strideW = shape.stride.width, strideH = shape.stride.height;
    const uint64_t depth = shape.input.d, taps = shape.GetTaps();

    // Returns (position - offset) % stride. Adding `stride * offset` doesn't change the remainder,
    // but avoids a negative number.
    const auto getPhase = [](uint32_t position, uint32_t offset, uint32_t stride) {
      return (position + uint64_t{stride} * offset - offset) % stride;
    };
    std::vector<uint32_t> corrections(uint64_t{strideH} * strideW * count);
    for (uint32_t i = 0; i < count; ++i) {
      const uint64_t firstWeight = (uint64_t{first} + i) * taps;  // of this channel
      for (uint32_t y = 0; y < shape.kernelH; ++y) {
        for (uint32_t x = 0; x < shape.kernelW; ++x) {
          // Add up the weights of this pixel of the window, without their zero point.
          const uint64_t begin = firstWeight + (uint64_t{y} * shape.kernelW + x) * depth;
          uint32_t sumOfWeights = 0;
          for (uint64_t c = 0; c < depth; ++c) sumOfWeights += filter[begin + c];
          sumOfWeights -= GetSignedZeroPoint(params.zeroPtCoeff) * static_cast<uint32_t>(depth);

          // The DSP multiplies these weights by stored pixels, from which it doesn't subtract the
          // zero point. The correction makes up for that.
          const uint64_t phaseY = getPhase(y, params.offsetTop, strideH);
          const uint64_t phaseX = getPhase(x, params.offsetLeft, strideW);
          const uint64_t phase = phaseY * strideW + phaseX;
          corrections[phase * count + i] -= sumOfWeights * params.zeroPtInput;
        }
      }
    }
    return corrections;
  }

  // Writes the weights in the layout for transposed convolutions. Each tile is [channel][tap], with
  // every window turned by 180 degrees. Behind each tile, aligned to 4 bytes, lie the terms by
  // which the DSP corrects the sums of its channels for the image's zero point (see
  // GetCorrections).
  void WriteTransposed(uint8_t* destination, const DeconvParams& params) const {
    const uint64_t depth = shape.input.d, taps = shape.GetTaps();
    const uint64_t window = uint64_t{shape.kernelW} * shape.kernelH;
    ForEachTile(shape.output.d, tile, [&](uint32_t first, uint32_t count) {
      for (uint32_t i = 0; i < count; ++i) {
        for (uint64_t position = 0; position < window; ++position) {
          const uint64_t turned = window - 1 - position;
          for (uint64_t c = 0; c < depth; ++c) {
            destination[i * taps + turned * depth + c] =
                filter[(uint64_t{first} + i) * taps + position * depth + c];
          }
        }
      }
      destination += AlignTo(count * taps, 4);

      const std::vector<uint32_t> corrections = GetCorrections(first, count, params);
      std::memcpy(destination, corrections.data(), corrections.size() * sizeof(uint32_t));
      destination += corrections.size() * sizeof(uint32_t);
    });
  }

  ConvShape shape;
  FilterBytes filter;
  uint32_t tile;  // channels of the result
};

// Returns a function that writes a filter: it fills the memory with zeros, and then calls `write`,
// one of FilterLayout's functions, with the given arguments.
template <typename Write, typename... Arguments>
dla::ObjectFiller MakeFiller(const FilterLayout& layout, Write write, Arguments... arguments) {
  return [=](uint8_t* destination, uint64_t size) {
    std::memset(destination, 0, size);
    (layout.*write)(destination, arguments...);
  };
}

// Returns a function that writes the bias together with what the zero points add to each sum.
//
// A convolution sums up products of pixels x and weights w, which have the zero points zx and zw:
//
//   (x - zx) * (w - zw)  =  x * w  -  zw * x  -  zx * w  +  zx * zw
//
// The DSP computes the first two terms. The last two don't depend on the image, so this function
// adds them to the bias. If `isImageShifted`, the DSP computes (x - 128) * w in place of x * w.
// Then 128 * w is missing, too, and is also added. Sums may wrap around at 32 bits.
dla::ObjectFiller MakeBiasFiller(const qir::Layer& layer, const FilterLayout& layout,
                                 const ConvParams& params, bool isImageShifted) {
  const int32_t* bias = layer.GetConstBias()->GetValues<int32_t>().data();

  // Filters with a scale for each channel have a zero point of 0.
  const uint32_t zx = params.zeroPtInput;
  const uint32_t zw = layout.shape.isPerChannel ? 0 : GetSignedZeroPoint(params.zeroPtCoeff);
  return [=](uint8_t* destination, uint64_t size) {
    const auto taps = static_cast<uint32_t>(layout.shape.GetTaps());
    const uint64_t channels = size / sizeof(int32_t);
    for (uint64_t i = 0; i < channels; ++i) {
      // The DSP adds up `taps` products for each channel. Each product lacks the terms -zx * w and
      // zx * zw, so add these terms for all taps to the bias.
      const uint32_t sumOfWeights = layout.SumWeights(i);
      uint32_t value = static_cast<uint32_t>(bias[i]);
      value -= zx * sumOfWeights;
      value += zx * zw * taps;
      if (isImageShifted) value += 128 * sumOfWeights;
      std::memcpy(destination + i * sizeof value, &value, sizeof value);
    }
  };
}

}  // namespace

// Finds out which filter layout the planned command reads, how large the filter is, and whether the
// bias has to be changed.
ConvData::ConvData(const qir::Layer& layer, const ConvShape& shape, const CommandRecord& record) {
  FilterLayout layout{shape, FilterBytes(layer), /*tile=*/0};
  const uint64_t taps = shape.GetTaps();

  if (record.opType == OpType::DECONV2D) {
    // For each tile, the filter has the weights, and then the corrections for the image's zero
    // point. These are strideW * strideH numbers of 4 bytes for each channel (see GetCorrections).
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
    filterSize = taps * layout.tile * layout.GetTileCount();
    fillFilter = shape.isDepthwise ? MakeFiller(layout, &FilterLayout::WriteDepthwise,
                                                /*alignment=*/1)
                                   : MakeFiller(layout, &FilterLayout::WriteDilated);
    return;
  }

  // In all other cases, the layout depends on the kernel that was chosen.
  const auto params = record.Get<ConvParams>();
  const ConvKernel kernel = GetKernel(params.flags);
  layout.tile = params.tile.d;
  switch (kernel) {
    case ConvKernel::kWideTiles:
      filterSize = taps * layout.GetTileCount() * AlignTo(layout.tile, kBlock);
      fillFilter = MakeFiller(layout, &FilterLayout::WriteWideTiles);
      break;
    case ConvKernel::kDepthwise:
      filterSize = taps * layout.GetTileCount() * AlignTo(layout.tile, kBlock);
      fillFilter = MakeFiller(layout, &FilterLayout::WriteDepthwise, kBlock);
      return;  // the DSP takes the bias as it is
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

  // The first three kernels subtract 128 from each pixel.
  const bool isImageShifted = kernel <= ConvKernel::kGeneral;
  fillBias = MakeBiasFiller(layer, layout, params, isImageShifted);
}

}  // namespace quiren::vpu
