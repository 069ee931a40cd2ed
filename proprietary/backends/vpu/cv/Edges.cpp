#include <cmath>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/cv/CvChecks.h"
#include "proprietary/backends/vpu/cv/Fields.h"

// Filters whose result may have another type than the image: means and sums over a window
// (BoxFilter), derivatives (Sobel), edges (Canny) and corners (CornerHarris). CvEngine.h explains
// the functions of an operation.

namespace quiren::vpu {
namespace {

constexpr auto kInputTypeDiffers = "Input tensor dataType should correspond to src_depth: {}. ";
constexpr auto kOutputTypeDiffers = "Output tensor dataType should correspond to dst_depth: {}. ";

// Checks the number, types and extents of the tensors of an operation that turns one image into
// another of the same size. `outputDepths` are the types that the result can have.
void CheckTensors(CvChecks& checks, CvChecks::Values outputDepths) {
  checks.NeedInputs(1);
  checks.NeedOutputs(1);
  checks.NeedInputType("src_depth", {kU8, kS16}, kInputTypeDiffers);
  checks.NeedOutputType("dst_depth", outputDepths, kOutputTypeDiffers);
  checks.NeedInputAndOutputExtents({1, checks["height"], checks["width"], checks["cn"]});
}

// Logs an error unless the window has 3 x 3, 5 x 5 or 7 x 7 pixels. ConvertKernelSize() does that.
// Its result isn't needed here.
void LogUnknownKernelSize(int64_t width, int64_t height) { ConvertKernelSize(width, height); }

}  // namespace

void CheckBoxFilterTensors(CvChecks& checks) { CheckTensors(checks, {kU8, kU16, kS16}); }

// Checks the parameters of qcv_BoxFilter, which computes the mean or the sum of the pixels in a
// window around each pixel. Each failed check adds a reason why the DSP can't run the operation.
void CheckBoxFilter(CvChecks& checks) {
  const int64_t width = checks["width"];
  const int64_t srcDepth = checks["src_depth"], dstDepth = checks["dst_depth"];
  checks.Need(checks["src_step"] == width, "src_step should be equal to width: {}. ", width);
  checks.Need(checks["dst_step"] == width, "dst_step should be equal to width: {}. ", width);

  // A mean has the type of the pixels, and a sum needs a larger one.
  const bool isMean = checks.layer.GetBool("normalize");
  const bool canBeMean = srcDepth == dstDepth && (srcDepth == kU8 || srcDepth == kS16);
  const bool canBeSum = srcDepth == kU8 && dstDepth == kU16;
  checks.Need(isMean ? canBeMean : canBeSum,
              "Unsupported opencv src_depth: {}, dst_depth: {}, normalize: {}", srcDepth, dstDepth,
              isMean);

  checks.NeedOneChannel();
  const int64_t kernelWidth = checks["ksize_width"], kernelHeight = checks["ksize_height"];
  checks.NeedKernelSize(kernelWidth, kernelHeight, {3, 5});
  LogUnknownKernelSize(kernelWidth, kernelHeight);
  checks.NeedBorderType();

  // The DSP supports only the defaults of the margins and of the anchor.
  checks.NeedNoMargins();
  checks.NeedDefaults<int64_t>({"anchor_x", "anchor_y"}, -1);
}

// Writes the parameters of qcv_BoxFilter into the record of the DSP's command. Returns false, and
// logs an error, if the DSP doesn't support the types.
bool FillBoxFilter(const CvLayer& layer, BoxFilterParams& params) {
  SetImageFields(layer, params);
  params.cn = layer["cn"];

  // The result has the type of the pixels or, for sums of 8-bit pixels, 16 bits.
  const int64_t srcDepth = layer["src_depth"], dstDepth = layer["dst_depth"];
  params.srcElemSize = GetElementSize(srcDepth, "Unsupported srcType: {}");
  if (!params.srcElemSize) return false;
  if (dstDepth != srcDepth && (srcDepth != kU8 || dstDepth != kU16)) {
    LogError("Unsupported dstType: {}", dstDepth);
    return false;
  }
  params.dstElemSize = dstDepth == kU8 ? 1 : 2;

  params.kernelType = ConvertKernelSize(layer["ksize_width"], layer["ksize_height"]);
  params.borderType = ConvertBorderType(layer["border_type"]);
  return true;
}

void CheckCannyTensors(CvChecks& checks) { CheckTensors(checks, {kU8}); }

// Checks the parameters of qcv_Canny, which finds the edges in an image. Each failed check adds a
// reason why the DSP can't run the operation.
void CheckCanny(CvChecks& checks) {
  checks.NeedEqual("src_step", "width");
  checks.NeedEqual("dst_step", "width");
  if (checks.NeedOneOf("src_depth", {kU8, kS16}, "Unsupported opencv src_depth: {}. ")) {
    checks.Need(checks["dst_depth"] == kU8, "Unsupported opencv dstDepth: {} for srcDepth: {}. ",
                checks["dst_depth"], checks["src_depth"]);
  }
  checks.NeedOneChannel();
  checks.Need(ConvertKernelSize(checks["ksize"]) >= 0, "Unsupported ksize: {}. ", checks["ksize"]);
  checks.Need(!checks.layer.GetBool("L2gradient"), "Unsupported opencv L2Gradient: {}. ", true);
}

// Writes the parameters of qcv_Canny, which finds the edges in an image, into the record of the
// DSP's command.
bool FillCanny(const CvLayer& layer, CannyParams& params) {
  SetImageFields(layer, params);
  params.cn = layer["cn"];

  // Despite their names, these two fields have the types of the pixels.
  params.srcKernelType = ConvertCvDepth(layer["src_depth"]);
  params.dstKernelType = ConvertCvDepth(layer["dst_depth"]);

  params.kernelSize = ConvertKernelSize(layer["ksize"]);
  params.norm = layer.GetBool("L2gradient") ? 2 : 1;  // L2 or L1
  params.low_thresh = SaturatingCast<uint32_t>(layer.GetDouble("lowThreshold"));
  params.high_thresh = SaturatingCast<uint32_t>(layer.GetDouble("highThreshold"));

  // The format of the record has two bytes without a name, which always have these values.
  params.unnamed20 = 2;
  params.unnamed34 = 1;
  return true;
}

namespace {

// Checks that a tensor of qcv_Sobel has the type that the parameter with the name `depthParameter`
// stands for. `name` is "Input" or "Output", for the message. Returns whether the tensor is missing
// or has this type.
bool CheckSobelType(CvChecks& checks, const qir::Shape* shape, const char* name,
                    const char* depthParameter) {
  if (!shape) return true;
  const auto typeNumber = int32_t(BaseType(shape->type));
  return checks.Need(HasDepth(*shape, checks[depthParameter]),
                     "{} tensor dataType should be same as json: {} ", name, typeNumber);
}

}  // namespace

// Checks the number, types and extents of the tensors of qcv_Sobel. It has two outputs: the
// derivatives of the image along both axes.
void CheckSobelTensors(CvChecks& checks) {
  checks.NeedInputs(1, "Should have {} input, numInputs(): {}. ");
  checks.NeedOutputs(2, "Should have {} outputs, numOutputs(): {}. ");

  // If the first output has a wrong type, that of the second one isn't checked: one message is
  // enough.
  const CvLayer& layer = checks.layer;
  CheckSobelType(checks, layer.GetInput(0), "Input", "src_depth");
  if (CheckSobelType(checks, layer.GetOutput(0), "Output", "dst_depth")) {
    CheckSobelType(checks, layer.GetOutput(1), "Output", "dst_depth");
  }

  // The input and both outputs have the same extents.
  const CvChecks::Extents extents = {1, checks["height"], checks["width"], checks["cn"]};
  checks.NeedInputAndOutputExtents(extents);
  checks.NeedOutputExtents(1, extents);
}

// Checks the parameters of qcv_Sobel. Each failed check adds a reason why the DSP can't run the
// operation.
void CheckSobel(CvChecks& checks) {
  // The DSP supports only the defaults of these parameters.
  checks.NeedNoMargins();
  checks.NeedDefaults<int64_t>({"dx", "dy"}, 1);
  checks.NeedDefaults<double>({"scale"}, 1);
  checks.NeedDefaults<double>({"delta"}, 0);

  checks.NeedOneOf("src_depth", {kU8, kS16}, "Unsupported opencv src_depth type: {}. ");
  checks.NeedOneOf("dst_depth", {kS16}, "Unsupported opencv dst_depth type: {}. ");
  checks.NeedEqual("src_step", "width", "should equal to");
  checks.NeedEqual("dst_step", "width", "should equal to");
  checks.NeedOneChannel();
  const int64_t size = checks["ksize"];
  checks.NeedKernelSize(size, size, {3, 5});
  checks.NeedBorderType();
}

// Writes the parameters of qcv_Sobel, which computes the derivatives of an image, into the record
// of the DSP's command. Returns false, and logs an error, if a type is neither kU8 nor kS16.
bool FillSobel(const CvLayer& layer, SobelParams& params) {
  SetImageFields(layer, params);
  params.srcElemSize = GetElementSize(layer["src_depth"], "Invalid src depth type!!");
  if (!params.srcElemSize) return false;
  params.dstElemSize = GetElementSize(layer["dst_depth"], "Invalid dst depth type!!");
  if (!params.dstElemSize) return false;
  params.cn = layer["cn"];
  params.kernelType = ConvertKernelSize(layer["ksize"]);
  params.borderType = ConvertBorderType(layer["border_type"]);
  return true;
}

namespace {

// Checks the type of a tensor of qcv_CornerHarris. The parameter with the name `depthParameter`
// must have one of the values in `depths`, and the tensor must have the type that this value stands
// for. `name` is "Input" or "Output", for the message.
void CheckCornerHarrisTensor(CvChecks& checks, const qir::Shape* shape, const char* name,
                             const char* depthParameter, CvChecks::Values depths) {
  if (!shape) return;
  const int64_t depth = checks[depthParameter];
  const bool isKnown = std::find(depths.begin(), depths.end(), depth) != depths.end();
  checks.Need(isKnown && HasDepth(*shape, depth),
              "{} tensor dataType: {} should correspond to {}: {}. ", name,
              int32_t(BaseType(shape->type)), depthParameter, depth);
}

}  // namespace

// Checks the number, types and extents of the tensors of qcv_CornerHarris, which tells for each
// pixel how much it looks like a corner.
void CheckCornerHarrisTensors(CvChecks& checks) {
  checks.NeedInputs(1);
  checks.NeedOutputs(1);
  const CvLayer& layer = checks.layer;
  CheckCornerHarrisTensor(checks, layer.GetInput(0), "Input", "src_depth", {kU8, kS16});
  CheckCornerHarrisTensor(checks, layer.GetOutput(0), "Output", "dst_depth", {kS16, kS32});
  checks.NeedInputAndOutputExtents({1, checks["height"], checks["width"], checks["cn"]});
}

namespace {

// Checks the types of qcv_CornerHarris. Returns whether the DSP supports them.
bool CheckCornerHarrisTypes(CvChecks& checks, int64_t srcDepth, int64_t dstDepth) {
  const bool isSourceSupported =
      checks.NeedOneOf("src_depth", {kU8, kS16}, "Unsupported opencv srcDepth: {}. ");
  if (!isSourceSupported) return false;

  // Results of 16 bits are only possible for 8-bit pixels.
  const bool isResultSupported = dstDepth == kS32 || (dstDepth == kS16 && srcDepth == kU8);
  return checks.Need(isResultSupported, "Unsupported opencv dstDepth: {} for srcDepth: {}. ",
                     dstDepth, srcDepth);
}

// Checks the kernel and the block of qcv_CornerHarris. The DSP supports more sizes if the result
// has 32 bits.
void CheckCornerHarrisSizes(CvChecks& checks, int64_t srcDepth, int64_t dstDepth) {
  const int64_t size = checks["ksize"], block = checks["blockSize"];
  const bool hasWideResult = dstDepth == kS32;
  const bool isSizeSupported = size == 3 || (hasWideResult && (size == 5 || size == 7));
  const bool isBlockSupported =
      hasWideResult ? block >= 3 && block <= 27 : block == 3 || block == 5;
  checks.Need(isSizeSupported, "Unsupported ksize: {} for srcDepth: {}, dstDepth: {}. ", size,
              srcDepth, dstDepth);
  checks.Need(isBlockSupported, "Unsupported blockSize: {} for srcDepth: {}, dstDepth: {}. ", block,
              srcDepth, dstDepth);
}

}  // namespace

// Checks the parameters of qcv_CornerHarris. Each failed check adds a reason why the DSP can't run
// the operation.
void CheckCornerHarris(CvChecks& checks) {
  checks.NeedEqual("src_step", "width");
  checks.NeedEqual("dst_step", "width");

  // Which sizes the DSP supports depends on the types, so the sizes are only checked if the types
  // are right.
  const int64_t srcDepth = checks["src_depth"], dstDepth = checks["dst_depth"];
  if (CheckCornerHarrisTypes(checks, srcDepth, dstDepth)) {
    CheckCornerHarrisSizes(checks, srcDepth, dstDepth);
  }

  checks.NeedOneChannel();
  checks.NeedBorderType();

  // `k` mustn't be negative, because the parameter record has its square root.
  checks.Need(checks.layer.GetDouble("k") >= 0, "Unsupported k: {}. ", checks.layer.GetDouble("k"));
}

// Writes the parameters of qcv_CornerHarris into the record of the DSP's command. Returns false,
// and logs an error, if the image is neither kU8 nor kS16, or the result neither kS16 nor kS32.
bool FillCornerHarris(const CvLayer& layer, CornerHarrisParams& params) {
  SetImageFields(layer, params);
  params.cn = layer["cn"];
  params.blockSize = layer["blockSize"];
  params.kernelSize = layer["ksize"];
  params.bytesPerPelSrc = GetElementSize(layer["src_depth"], "Unsupported srcDepth: {}");
  if (!params.bytesPerPelSrc) return false;

  const int64_t dstDepth = layer["dst_depth"];
  if (dstDepth != kS16 && dstDepth != kS32) {
    LogError("Unsupported dstDepth: {}", dstDepth);
    return false;
  }
  params.bytesPerPelDst = dstDepth == kS16 ? 2 : 4;

  params.k_sqrt = std::sqrt(layer.GetFloat("k"));
  params.borderType = ConvertBorderType(layer["border_type"]);
  return true;
}

}  // namespace quiren::vpu
