#pragma once

#include "proprietary/backends/vpu/Tiles.h"
#include "proprietary/backends/vpu/engines/Engine.h"

// What the files about convolutions share: Convolution.cpp fills records, ConvolutionTiles.cpp
// finds tiles for them, ConvolutionData.cpp lays filters out.

namespace quiren::vpu {

// How the DSP computes a convolution. Each has a filter layout of its own; 2 and 3 share one.
enum class ConvKernel : uint8_t {
  kWideTiles = 1,  // by 64 channels
  kSharedRows = 2,
  kGeneral = 3,
  kPixel = 4,  // one at a time, from a filter that lies as the graph has it
  k3x3 = 5,
  k1x1 = 6,
  kDepthwise = 7,
  kHalfPixel = 8,  // as kPixel, with half precision
  kFirstLayer = 9,
};

// The bits of a record's `flags` besides the kernel, which takes bits 2 to 5.
enum ConvFlags : uint16_t {
  kHasActivation = 1 << 0,
  kRepeatsInput = 1 << 1,  // reads the input again for each tile of the filter, not the other way
  kDoublesWeights = 1 << 6,
  kHasHalves = 1 << 9,
};
constexpr uint16_t ToFlags(ConvKernel kernel) { return static_cast<uint16_t>(kernel) << 2; }
constexpr ConvKernel GetKernel(uint16_t flags) { return static_cast<ConvKernel>(flags >> 2 & 0xF); }

// A convolution as the DSP walks over it. A fully connected layer has a picture of one pixel for
// each row of its input.
struct ConvShape {
  explicit ConvShape(const qir::Layer& layer);

  bool IsDilated() const { return dilation != NNSize{1, 1}; }
  // How many weights each channel of the result has.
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
  bool isPerChannel;  // the filter is quantised so
  bool hasHalves;
  // The filter isn't laid out anew, because the network computes it or because of its type.
  bool isFilterRaw = false;
};

// The constant filter, each number from -128 on; empty when there is none or it is too short.
struct FilterBytes {
  explicit FilterBytes(const qir::Layer& layer);
  int8_t operator[](uint64_t i) const { return static_cast<int8_t>(data[i] ^ flip); }

  llvm::ArrayRef<uint8_t> data;
  uint8_t flip;  // 0x80 for unsigned numbers
};

// These choose the kernel and write tile, flags and banks. They answer a text when nothing fits.
Failure PlanTiles(const ConvShape& shape, const FilterBytes& filter, const LocalMemory& memory,
                  ConvParams& params);
Failure PlanTiles(const ConvShape& shape, const LocalMemory& memory, DilatedConvParams& params);
Failure PlanTiles(const ConvShape& shape, const LocalMemory& memory, DeconvParams& params);

}  // namespace quiren::vpu
