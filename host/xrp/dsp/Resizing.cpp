// Operations of the simulated vision DSP that resize images, or parts of them.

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
// record's scales tell how many pixels of the input one pixel of the result covers.
template <class Params>
void ResizeByScales(Op op, const Params& params, const Call& call) {
  Require(params.dataType == kDataUInt8 || params.dataType == kDataInt8,
          "there are no such elements");
  // Scales must be above 0, except along an axis where the input has only one pixel: there, the
  // scale can be 0 if corners are aligned.
  const bool hasScaleW = params.fscaleW > 0 || params.input.w == 1;
  const bool hasScaleH = params.fscaleH > 0 || params.input.h == 1;
  Require(hasScaleW && hasScaleH, "it has no scales");

  const Type type = params.dataType == kDataUInt8 ? Type::kUInt8 : Type::kInt8;
  const kernels::Sampling sampling = {.alignCorners = params.alignCorners != 0,
                                      .halfPixelCenters = params.halfPixelCenters != 0,
                                      .widthRatio = params.fscaleW,
                                      .heightRatio = params.fscaleH};
  Resize(op, params, GetInput(call, 0, params.input, type), GetOutput(call, 0, params.output, type),
         {.sampling = sampling});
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

// Returns the left, top, right and bottom edge of each box. Their unit can be a fraction of a pixel
// of the image: see GetRoiAlignAttributes. The edges are stored in half precision, or as integers
// that count eighths of this unit.
std::vector<float> ReadCorners(const Call& call, size_t slot, uint32_t boxes, bool areIntegers) {
  const uint64_t count = Count(boxes, 4u);
  const uint16_t* stored = call.GetInput<uint16_t>(slot, count);
  std::vector<float> corners(count);
  for (size_t i = 0; i < count; ++i) {
    corners[i] = areIntegers ? static_cast<float>(stored[i]) / 8 : Float16::ToFloat(stored[i]);
  }
  return corners;
}

// Returns the input that tells for each box on which image it lies. Throws a Failure if a box lies
// on none of the `images` images.
Tensor GetImageNumbers(const Call& call, size_t slot, uint32_t boxes, int32_t images) {
  const Tensor numbers = GetInput(call, slot, {.d = 1, .w = 1, .h = 1, .n = boxes}, Type::kInt32);
  for (uint32_t i = 0; i < boxes; ++i) {
    const int32_t image = numbers.As<int32_t>()[i];
    Require(image >= 0 && image < images, "a box belongs to no picture");
  }
  return numbers;
}

// Returns the type of the images and of the result, Float16 or UInt8. Throws a Failure if the
// record has another one.
Type GetImageType(const vpu::RoiAlignParams& params) {
  if (params.elemSize == 2) return Type::kFloat16;
  Require(params.elemSize == 1 && params.dataType == kDataUInt8, "there are no such elements");
  return Type::kUInt8;
}

// Sets the scales and zero points of 8-bit images and of the result. The record doesn't hold the
// two scales, but only their quotient, images / result, divided by 256. The kernel needs no more
// than the quotient, so this function uses it as images.scale, and leaves result.scale at 1.
void SetQuantisation(const vpu::RoiAlignParams& params, Tensor& images, Tensor& result) {
  const double quotient = FactorFromLeftShift(params.multiplierScale, params.multiplierShift) * 256;
  images.scale = static_cast<float>(quotient);
  images.zeroPoint = params.zeroPointIn;
  result.zeroPoint = params.zeroPointOut;
}

// Returns the parameters with which the kernel kRoiAlign resizes boxes.
kernels::Attributes GetRoiAlignAttributes(const vpu::RoiAlignParams& params) {
  kernels::Attributes attributes;
  // Each pixel of the result is the mean of a grid of samples. These are the extents of the grid,
  // or 0 to take about one sample for each pixel of the image.
  attributes.window = {.width = params.sampling_ratioX, .height = params.sampling_ratioY};
  // The pixels in which boxes are measured can be smaller than those of the images. For example, if
  // these ratios are 16, a box from 0 to 32 covers 2 pixels of its image.
  attributes.sampling = {.widthRatio = params.widthStride, .heightRatio = params.heightStride};
  return attributes;
}

}  // namespace

// Cuts boxes out of images, and resizes all of them to the extents of the result.
void AlignRegions(const vpu::RoiAlignParams& params, const Call& call) {
  enum Input : size_t { kImages, kBoxes, kImageNumbers };
  const Type type = GetImageType(params);
  const bool isQuantised = type == Type::kUInt8;
  Tensor images = GetInput(call, kImages, WithBatch(params.input, params.batch), type);
  Tensor result = GetOutput(call, 0, params.output, type);
  if (isQuantised) SetQuantisation(params, images, result);

  // Read the boxes, and for each box the number of the image on which it lies.
  const uint32_t boxCount = params.output.n;  // the result has an image for each box
  const Tensor imageNumbers =
      GetImageNumbers(call, kImageNumbers, boxCount, images.shape[kernels::kBatch]);
  std::vector<float> corners = ReadCorners(call, kBoxes, boxCount, /*areIntegers=*/isQuantised);
  const Tensor boxes{Type::kFloat32, {static_cast<int32_t>(boxCount), 4}, corners.data()};

  Compute({Op::kRoiAlign, GetRoiAlignAttributes(params)}, {&images, &boxes, &imageNumbers}, result);
}

}  // namespace quiren::host::xrp
