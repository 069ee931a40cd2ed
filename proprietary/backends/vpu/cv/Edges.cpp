#include <cmath>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/cv/CvChecks.h"
#include "proprietary/backends/vpu/cv/Fields.h"

// Filters whose result may have another type than the picture: means and sums over a window,
// derivatives, edges and corners.

namespace quiren::vpu {
namespace {

constexpr auto kInputTypeDiffers = "Input tensor dataType should correspond to src_depth: {}. ";
constexpr auto kOutputTypeDiffers = "Output tensor dataType should correspond to dst_depth: {}. ";

void CheckTensors(CvChecks& checks, CvChecks::Values outputDepths) {
  checks.NeedInputs(1);
  checks.NeedOutputs(1);
  checks.NeedInputType("src_depth", {kU8, kS16}, kInputTypeDiffers);
  checks.NeedOutputType("dst_depth", outputDepths, kOutputTypeDiffers);
  checks.NeedSameExtents({1, checks["height"], checks["width"], checks["cn"]});
}

}  // namespace

void CheckBoxFilterTensors(CvChecks& checks) { CheckTensors(checks, {kU8, kU16, kS16}); }

void CheckBoxFilter(CvChecks& checks) {
  const int64_t width = checks["width"], source = checks["src_depth"], result = checks["dst_depth"];
  checks.Need(checks["src_step"] == width, "src_step should be equal to width: {}. ", width);
  checks.Need(checks["dst_step"] == width, "dst_step should be equal to width: {}. ", width);
  const bool isMean = checks.layer.GetBool("normalize");
  checks.Need(isMean ? source == result && (source == kU8 || source == kS16)
                     : source == kU8 && result == kU16,
              "Unsupported opencv src_depth: {}, dst_depth: {}, normalize: {}", source, result,
              isMean);
  checks.NeedOneChannel();
  const int64_t kernelWidth = checks["ksize_width"], kernelHeight = checks["ksize_height"];
  ConvertKernelSize(kernelWidth, kernelHeight);  // logs a size that isn't known
  checks.NeedKernel(kernelWidth, kernelHeight, {3, 5});
  checks.NeedBorder();
  checks.NeedNoMargins();
  checks.NeedDefaults<int64_t>({"anchor_x", "anchor_y"}, -1);
}

bool FillBoxFilter(const CvLayer& layer, BoxFilterParams& params) {
  SetPicture(layer, params);
  params.cn = layer["cn"];
  const int64_t source = layer["src_depth"], result = layer["dst_depth"];
  params.srcElemSize = GetElementSize(source, "Unsupported srcType: {}");
  if (!params.srcElemSize) return false;
  if (result != source && (source != kU8 || result != kU16)) {
    LogError("Unsupported dstType: {}", result);
    return false;
  }
  params.dstElemSize = result == kU8 ? 1 : 2;
  params.kernelType = ConvertKernelSize(layer["ksize_width"], layer["ksize_height"]);
  params.borderType = ConvertBorderType(layer["border_type"]);
  return true;
}

void CheckCannyTensors(CvChecks& checks) { CheckTensors(checks, {kU8}); }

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

bool FillCanny(const CvLayer& layer, CannyParams& params) {
  SetPicture(layer, params);
  params.cn = layer["cn"];
  params.srcKernelType = ConvertCvDepth(layer["src_depth"]);
  params.dstKernelType = ConvertCvDepth(layer["dst_depth"]);
  params.kernelSize = ConvertKernelSize(layer["ksize"]);
  params.norm = layer.GetBool("L2gradient") ? 2 : 1;
  params.low_thresh = SaturatingCast<uint32_t>(layer.GetDouble("lowThreshold"));
  params.high_thresh = SaturatingCast<uint32_t>(layer.GetDouble("highThreshold"));
  params.unnamed20 = 2;
  params.unnamed34 = 1;
  return true;
}

void CheckSobelTensors(CvChecks& checks) {
  checks.NeedInputs(1, "input, numInputs()");
  checks.NeedOutputs(2, "outputs, numOutputs()");
  constexpr auto kTypeDiffers = "{} tensor dataType should be same as json: {} ";
  const auto getNumber = [](const qir::Shape& shape) { return int32_t(BaseType(shape.type)); };
  if (const qir::Shape* input = checks.layer.GetInput(0)) {
    checks.Need(HasDepth(*input, checks["src_depth"]), kTypeDiffers, "Input", getNumber(*input));
  }
  const CvChecks::Extents extents = {1, checks["height"], checks["width"], checks["cn"]};
  for (uint32_t i = 0; i < 2; ++i) {
    const qir::Shape* output = checks.layer.GetOutput(i);
    if (!output || HasDepth(*output, checks["dst_depth"])) continue;
    checks.Need(false, kTypeDiffers, "Output", getNumber(*output));
    break;
  }
  checks.NeedSameExtents(extents);
  checks.NeedOutputExtents(1, extents);
}

void CheckSobel(CvChecks& checks) {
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
  checks.NeedKernel(size, size, {3, 5});
  checks.NeedBorder();
}

bool FillSobel(const CvLayer& layer, SobelParams& params) {
  SetPicture(layer, params);
  params.srcElemSize = GetElementSize(layer["src_depth"], "Invalid src depth type!!");
  if (!params.srcElemSize) return false;
  params.dstElemSize = GetElementSize(layer["dst_depth"], "Invalid dst depth type!!");
  if (!params.dstElemSize) return false;
  params.cn = layer["cn"];
  params.kernelType = ConvertKernelSize(layer["ksize"]);
  params.borderType = ConvertBorderType(layer["border_type"]);
  return true;
}

void CheckCornerHarrisTensors(CvChecks& checks) {
  checks.NeedInputs(1);
  checks.NeedOutputs(1);
  const auto needType = [&](const qir::Shape* shape, const char* name, const char* parameter,
                            CvChecks::Values depths) {
    if (!shape) return;
    const int64_t depth = checks[parameter];
    const bool isKnown = std::find(depths.begin(), depths.end(), depth) != depths.end();
    checks.Need(isKnown && HasDepth(*shape, depth),
                "{} tensor dataType: {} should correspond to {}: {}. ", name,
                int32_t(BaseType(shape->type)), parameter, depth);
  };
  needType(checks.layer.GetInput(0), "Input", "src_depth", {kU8, kS16});
  needType(checks.layer.GetOutput(0), "Output", "dst_depth", {kS16, kS32});
  checks.NeedSameExtents({1, checks["height"], checks["width"], checks["cn"]});
}

void CheckCornerHarris(CvChecks& checks) {
  checks.NeedEqual("src_step", "width");
  checks.NeedEqual("dst_step", "width");
  const int64_t source = checks["src_depth"], result = checks["dst_depth"];
  if (checks.NeedOneOf("src_depth", {kU8, kS16}, "Unsupported opencv srcDepth: {}. ") &&
      checks.Need(result == kS32 || (result == kS16 && source == kU8),
                  "Unsupported opencv dstDepth: {} for srcDepth: {}. ", result, source)) {
    const int64_t size = checks["ksize"], block = checks["blockSize"];
    const bool isWide = result == kS32;
    checks.Need(size == 3 || (isWide && (size == 5 || size == 7)),
                "Unsupported ksize: {} for srcDepth: {}, dstDepth: {}. ", size, source, result);
    checks.Need(isWide ? block >= 3 && block <= 27 : block == 3 || block == 5,
                "Unsupported blockSize: {} for srcDepth: {}, dstDepth: {}. ", block, source,
                result);
  }
  checks.NeedOneChannel();
  checks.NeedBorder();
  // The record has its root.
  checks.Need(checks.layer.GetDouble("k") >= 0, "Unsupported k: {}. ", checks.layer.GetDouble("k"));
}

bool FillCornerHarris(const CvLayer& layer, CornerHarrisParams& params) {
  SetPicture(layer, params);
  params.cn = layer["cn"];
  params.blockSize = layer["blockSize"];
  params.kernelSize = layer["ksize"];
  params.bytesPerPelSrc = GetElementSize(layer["src_depth"], "Unsupported srcDepth: {}");
  if (!params.bytesPerPelSrc) return false;
  const int64_t result = layer["dst_depth"];
  if (result != kS16 && result != kS32) {
    LogError("Unsupported dstDepth: {}", result);
    return false;
  }
  params.bytesPerPelDst = result == kS16 ? 2 : 4;
  params.k_sqrt = std::sqrt(layer.GetFloat("k"));
  params.borderType = ConvertBorderType(layer["border_type"]);
  return true;
}

}  // namespace quiren::vpu
