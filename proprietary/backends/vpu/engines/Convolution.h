#pragma once

#include "proprietary/backends/vpu/Tiles.h"
#include "proprietary/backends/vpu/engines/Engine.h"

// What the files about convolutions share. Convolution.cpp writes the commands,
// ConvolutionTiles.cpp chooses the kernel of the DSP and the tiles, and ConvolutionData.cpp brings
// the filter into the layout that the kernel reads.

namespace quiren::vpu {

// The DSP's kernels, that is, its programs for convolutions that are neither dilated nor
// transposed. kSharedRows and kGeneral read one filter layout. k3x3, k1x1 and kFirstLayer read
// another one.
enum class ConvKernel : uint8_t {
  kWideTiles = 1,   // computes 64 channels of the result at a time; for windows of up to 16 x 16
  kSharedRows = 2,  // for windows of any size
  kGeneral = 3,     // as kSharedRows; slower, but sums may have more than 24 bits
  kPixel = 4,       // computes one pixel at a time; reads the filter as it lies in the graph
  k3x3 = 5,         // for a stride of 1
  k1x1 = 6,         // for a stride of 1
  kDepthwise = 7,
  kPixelFloat16 = 8,  // as kPixel, in half precision
  kFirstLayer = 9,    // for images with 3 channels and a stride of 2
};

// The bits of `ConvParams::flags`. Bits 2 to 5 aren't listed here: they hold a ConvKernel.
enum ConvFlags : uint16_t {
  kHasActivation = 1 << 0,
  // The DSP reads the operand again for each tile of the filter. Without this flag, it reads the
  // filter again for each tile of the operand.
  kRepeatsInput = 1 << 1,
  // Allows a second buffer for the weights, so that the DSP can read the next ones while it uses
  // the current ones. kDepthwise can have two buffers without this flag.
  kDoublesWeights = 1 << 6,
  kIsFloat16 = 1 << 9,
};
constexpr uint16_t ToFlags(ConvKernel kernel) { return static_cast<uint16_t>(kernel) << 2; }
constexpr ConvKernel GetKernel(uint16_t flags) { return static_cast<ConvKernel>(flags >> 2 & 0xF); }

// A convolution as the DSP computes it. For the DSP, a fully connected layer is a convolution of a
// batch of images with a single pixel.
struct ConvShape {
  explicit ConvShape(const qir::Layer& layer);

  bool IsDilated() const { return dilation != NNSize{1, 1}; }
  // Returns the number of taps, that is, of the weights that belong to one channel of the result.
  uint64_t GetTaps() const {
    return uint64_t{kernelW} * kernelH * (isDepthwise ? 1 : input.d / groups);
  }

  Dims3 input, output;
  uint32_t batch;
  uint32_t kernelW, kernelH;
  uint32_t groups = 1;
  NNSize stride{1, 1}, dilation{1, 1};
  NNPadding padding;
  bool isDepthwise;
  bool isPerChannel;  // each channel of the filter has its own scale
  bool isFloat16;
  // Whether the compiler can bring the filter into the layout that most of the DSP's kernels read.
  // This is false for fully connected layers in half precision, and for fully connected layers
  // whose filter or bias isn't constant. Only kPixel and kPixelFloat16 can compute such layers. For
  // convolutions, `canRearrangeFilter` is always true, and PlanConvolution() checks that filter and
  // bias are constant.
  bool canRearrangeFilter = true;
};

// The weights of a constant 8-bit filter. `data` has the stored numbers. The operator [] returns
// signed ones: if the filter has unsigned numbers, these are 128 less than the stored ones. `data`
// is empty if the filter isn't constant, hasn't 8 bits or has too little data.
struct FilterBytes {
  explicit FilterBytes(const qir::Layer& layer);
  int8_t operator[](uint64_t i) const { return static_cast<int8_t>(data[i] ^ signBit); }

  llvm::ArrayRef<uint8_t> data;
  uint8_t signBit;  // 0x80 if the stored numbers are unsigned, else 0
};

// Choose the tile for a convolution, and write it into `params`, together with where its buffers
// lie. The function for ConvParams also chooses the kernel, and adds it to `params.flags`. The
// function for DeconvParams overwrites `params.flags`. All three return a message if the DSP can't
// compute the convolution, normally because no tile fits into its local memory.
Failure PlanTiles(const ConvShape& shape, const FilterBytes& filter, const LocalMemory& memory,
                  ConvParams& params);
Failure PlanTiles(const ConvShape& shape, const LocalMemory& memory, DilatedConvParams& params);
Failure PlanTiles(const ConvShape& shape, const LocalMemory& memory, DeconvParams& params);

}  // namespace quiren::vpu
