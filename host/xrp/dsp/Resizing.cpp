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
// record has the scales between input and result.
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

// Returns the coordinates of the corners of boxes, in pixels. They are stored in half precision, or
// as integers in units of 1/8 pixel.
std::vector<float> ReadCorners(const uint16_t* stored, size_t count, bool areIntegers) {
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

// Returns the type of the images and of the result. Throws a Failure if the record has another one.
Type GetImageType(const vpu::RoiAlignParams& params) {
  if (params.elemSize == 2) return Type::kFloat16;
  Require(params.elemSize == 1 && params.dataType == kDataUInt8, "there are no such elements");
  return Type::kUInt8;
}

// Sets the scales and zero points of 8-bit images and of the result. The record only has the
// quotient of the two scales, divided by 256. So the images get the quotient as their scale, and
// the result keeps the scale 1.
void SetQuantisation(const vpu::RoiAlignParams& params, Tensor& images, Tensor& result) {
  const double quotient = FactorFromLeftShift(params.multiplierScale, params.multiplierShift) * 256;
  images.scale = static_cast<float>(quotient);
  images.zeroPoint = params.zeroPointIn;
  result.zeroPoint = params.zeroPointOut;
}

}  // namespace

// Cuts boxes out of images, and resizes all of them to the extents of the result. The inputs are
// the images, the corners of the boxes, and the image that each box belongs to.
void AlignRegions(const vpu::RoiAlignParams& params, const Call& call) {
  enum Input : size_t { kImages, kBoxes, kImageNumbers };
  const Type type = GetImageType(params);
  const bool isQuantised = type == Type::kUInt8;
  Tensor images = GetInput(call, kImages, WithBatch(params.input, params.batch), type);
  Tensor y = GetOutput(call, 0, params.output, type);
  if (isQuantised) SetQuantisation(params, images, y);

  // Read the boxes, and on which image each of them lies.
  const uint32_t boxCount = params.output.n;
  const Tensor imageNumbers =
      GetImageNumbers(call, kImageNumbers, boxCount, images.shape[kernels::kBatch]);
  const uint64_t coordinates = Count(boxCount, 4u);  // left, top, right and bottom of each box
  // The corners are integers for 8-bit images, and otherwise in half precision.
  std::vector<float> corners =
      ReadCorners(call.GetInput<uint16_t>(kBoxes, coordinates), coordinates,
                  /*areIntegers=*/isQuantised);
  const Tensor boxes{Type::kFloat32, {static_cast<int32_t>(boxCount), 4}, corners.data()};

  // Each pixel of the result is the mean of some samples. `window` tells how many, and `sampling`
  // how many units of the corners' coordinates make up a pixel of the image.
  const kernels::Attributes attributes = {
      .window = {params.sampling_ratioX, params.sampling_ratioY},
      .sampling = {.widthRatio = params.widthStride, .heightRatio = params.heightStride}};
  Compute({Op::kRoiAlign, attributes}, {&images, &boxes, &imageNumbers}, y);
}

}  // namespace quiren::host::xrp
