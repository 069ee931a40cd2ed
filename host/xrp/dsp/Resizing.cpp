// Operations of the simulated vision DSP that interpolate between pixels.

#include <vector>

#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Operations.h"

namespace quiren::host::xrp {
namespace {

// Resizes `x` to the extents of `y`, and converts it to another scale and zero point if the record
// says so.
template <class Params>
void Resize(Op op, const Params& params, Tensor x, Tensor y, kernels::Attributes attributes) {
  if (params.doRequant) {
    Require(params.requantMin <= params.requantMax, "its bounds leave nothing");
    x.scale = static_cast<float>(GetRequantisingFactor(params.outMultiplier, params.outShift));
    x.zeroPoint = params.zeroPtInput;
    y.zeroPoint = params.zeroPtOutput;
    attributes.low = static_cast<float>(params.requantMin - params.zeroPtOutput);
    attributes.high = static_cast<float>(params.requantMax - params.zeroPtOutput);
  }
  Compute({op, attributes}, {&x}, y);
}

// Resizes images with the kernel `op`, which interpolates linearly or takes the nearest pixel. The
// record has the scales between input and result.
template <class Params>
void ResizeByScales(Op op, const Params& params, const Call& call) {
  Require(params.dataType == kDataUInt8 || params.dataType == kDataInt8,
          "there are no such elements");
  // Scales are above 0, except that with aligned corners, an extent of 1 has the scale 0.
  Require(
      (params.fscaleW > 0 || params.input.w == 1) && (params.fscaleH > 0 || params.input.h == 1),
      "it has no scales");
  const Type type = params.dataType == kDataUInt8 ? Type::kUInt8 : Type::kInt8;
  Resize(op, params, GetInput(call, 0, params.input, type), GetOutput(call, 0, params.output, type),
         {.sampling = {params.alignCorners != 0, params.halfPixelCenters != 0, params.fscaleW,
                       params.fscaleH}});
}

}  // namespace

void ResizeFirst(const vpu::FirstResizeParams& params, const Call& call) {
  Count(params.outputTileHeight, params.workChannels);  // throws if the record has empty tiles
  Resize(Op::kResizeBilinear, params,
         GetInput(call, 0, {params.inputC, params.inputW, params.inputH, params.inputN}),
         GetOutput(call, 0, {params.inputC, params.outputW, params.outputH, params.inputN}), {});
}

void ResizeBilinear(const vpu::BilinearParams& params, const Call& call) {
  ResizeByScales(Op::kResizeBilinear, params, call);
}

void ResizeNearest(const vpu::NearestParams& params, const Call& call) {
  ResizeByScales(Op::kResizeNearest, params, call);
}

namespace {

// Returns the coordinates of the corners of boxes, in pixels. They are stored in half precision, or
// as integers in units of 1/8 pixel.
std::vector<float> ReadCorners(const uint16_t* stored, size_t count, bool areIntegers) {
  std::vector<float> corners(count);
  for (size_t i = 0; i < count; ++i) {
    corners[i] = areIntegers ? static_cast<float>(stored[i]) / 8 : Float16::ToFloat(stored[i]);
  }
  return corners;
}

}  // namespace

// Cuts boxes out of images, and resizes all of them to the extents of the result. The inputs are
// the images, the corners of the boxes, and the image that each box belongs to.
void AlignRegions(const vpu::RoiAlignParams& params, const Call& call) {
  enum Input : size_t { kImages, kBoxes, kImageNumbers };
  Require(params.elemSize == 1 || params.elemSize == 2, "there are no such elements");
  const bool isQuantised = params.elemSize == 1;
  Require(!isQuantised || params.dataType == kDataUInt8, "there are no such elements");
  const Type type = isQuantised ? Type::kUInt8 : Type::kFloat16;
  Tensor x = GetInput(call, kImages, WithBatch(params.input, params.batch), type);
  Tensor y = GetOutput(call, 0, params.output, type);
  if (isQuantised) {
    // The record's factor is the input's scale, divided by that of the result and by 256.
    x.scale = static_cast<float>(
        FactorFromLeftShift(params.multiplierScale, params.multiplierShift) * 256);
    x.zeroPoint = params.zeroPointIn;
    y.zeroPoint = params.zeroPointOut;
  }

  const uint32_t count = params.output.n;  // of the boxes
  const Tensor imageNumbers = GetInput(call, kImageNumbers, {1, 1, 1, count}, Type::kInt32);
  for (uint32_t i = 0; i < count; ++i) {
    const int32_t image = imageNumbers.As<int32_t>()[i];
    Require(image >= 0 && image < x.shape[0], "a box belongs to no picture");
  }

  std::vector<float> corners = ReadCorners(call.GetInput<uint16_t>(kBoxes, Count(4u, count)),
                                           size_t{4} * count, isQuantised);
  const Tensor boxes{Type::kFloat32, {y.shape[0], 4}, corners.data()};
  const kernels::Attributes attributes = {
      .window = {params.sampling_ratioX, params.sampling_ratioY},
      .sampling = {.widthRatio = params.widthStride, .heightRatio = params.heightStride}};
  Compute({Op::kRoiAlign, attributes}, {&x, &boxes, &imageNumbers}, y);
}

}  // namespace quiren::host::xrp
