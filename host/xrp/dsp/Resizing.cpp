// Operations that interpolate between pixels.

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
    x.scale = static_cast<float>(RequantisingFactor(params.outMultiplier, params.outShift));
    x.zeroPoint = params.zeroPtInput;
    y.zeroPoint = params.zeroPtOutput;
    attributes.low = static_cast<float>(params.requantMin - params.zeroPtOutput);
    attributes.high = static_cast<float>(params.requantMax - params.zeroPtOutput);
  }
  Compute({op, attributes}, {&x}, y);
}

template <class Params>
void ResizeByScales(Op op, const Params& params, const Call& call) {
  Require(params.dataType == kDataUInt8 || params.dataType == kDataInt8,
          "there are no such elements");
  // With aligned corners, an extent of 1 has the scale 0.
  Require(
      (params.fscaleW > 0 || params.input.w == 1) && (params.fscaleH > 0 || params.input.h == 1),
      "it has no scales");
  const Type type = params.dataType == kDataUInt8 ? Type::kUInt8 : Type::kInt8;
  Resize(op, params, In(call, 0, params.input, type), Out(call, 0, params.output, type),
         {.sampling = {params.alignCorners != 0, params.halfPixelCenters != 0, params.fscaleW,
                       params.fscaleH}});
}

}  // namespace

void ResizeFirst(const vpu::FirstResizeParams& params, const Call& call) {
  Count(params.outputTileHeight, params.workChannels);
  Resize(Op::kResizeBilinear, params,
         In(call, 0, {params.inputC, params.inputW, params.inputH, params.inputN}),
         Out(call, 0, {params.inputC, params.outputW, params.outputH, params.inputN}), {});
}

void ResizeBilinear(const vpu::BilinearParams& params, const Call& call) {
  ResizeByScales(Op::kResizeBilinear, params, call);
}

void ResizeNearest(const vpu::NearestParams& params, const Call& call) {
  ResizeByScales(Op::kResizeNearest, params, call);
}

// Cuts boxes out of images, and resizes them to the extents of the result.
void AlignRegions(const vpu::RoiAlignParams& params, const Call& call) {
  enum Input : size_t { kImages, kBoxes, kImageNumbers };
  Require(params.elemSize == 1 || params.elemSize == 2, "there are no such elements");
  const bool isQuantised = params.elemSize == 1;
  Require(!isQuantised || params.dataType == kDataUInt8, "there are no such elements");
  const Type type = isQuantised ? Type::kUInt8 : Type::kFloat16;
  Tensor x = In(call, kImages, WithBatch(params.input, params.batch), type);
  Tensor y = Out(call, 0, params.output, type);
  if (isQuantised) {
    x.scale = static_cast<float>(LeftShifted(params.multiplierScale, params.multiplierShift) * 256);
    x.zeroPoint = params.zeroPointIn;
    y.zeroPoint = params.zeroPointOut;
  }

  const uint32_t count = params.output.n;
  const Tensor imageNumbers = In(call, kImageNumbers, {1, 1, 1, count}, Type::kInt32);
  for (uint32_t i = 0; i < count; ++i) {
    const int32_t image = imageNumbers.As<int32_t>()[i];
    Require(image >= 0 && image < x.shape[0], "a box belongs to no picture");
  }

  // Corners have half precision, or are in units of 1/8 pixel.
  const auto* stored = call.In<uint16_t>(kBoxes, Count(4u, count));
  std::vector<float> corners(size_t{4} * count);
  std::transform(stored, stored + corners.size(), corners.begin(), [&](uint16_t corner) {
    return isQuantised ? static_cast<float>(corner) / 8 : Float16::ToFloat(corner);
  });
  const Tensor boxes{Type::kFloat32, {y.shape[0], 4}, corners.data()};
  Compute({Op::kRoiAlign,
           {.window = {params.sampling_ratioX, params.sampling_ratioY},
            .sampling = {.widthRatio = params.widthStride, .heightRatio = params.heightStride}}},
          {&x, &boxes, &imageNumbers}, y);
}

}  // namespace quiren::host::xrp
