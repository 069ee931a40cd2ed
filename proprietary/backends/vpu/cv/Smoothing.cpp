#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/cv/BilateralTables.h"
#include "proprietary/backends/vpu/cv/CvChecks.h"
#include "proprietary/backends/vpu/cv/Fields.h"

// Filters whose result has the type of the picture: Gaussian and bilateral weights, medians,
// dilation, erosion, thresholds.

namespace quiren::vpu {
namespace {

void CheckTypesAndExtents(CvChecks& checks, fmt::string_view sentence, int64_t channels) {
  checks.NeedSameType("depth", {kU8, kS16}, sentence);
  checks.NeedSameExtents({1, checks["height"], checks["width"], channels});
}

void CheckSteps(CvChecks& checks, const char* words) {
  checks.NeedEqual("src_step", "width", words);
  checks.NeedEqual("dst_step", "width", words);
  checks.NeedOneOf("depth", {kU8, kS16}, "Unsupported opencv depth type: {}. ");
}

}  // namespace

void CheckGaussianTensors(CvChecks& checks) {
  checks.NeedInputs(1, "input, numInputs()");
  checks.NeedOutputs(1, "output, numOutputs()");
  CheckTypesAndExtents(checks, "I/O tensor dataType does not match current depth:{} ",
                       checks["cn"]);
}

void CheckGaussian(CvChecks& checks) {
  checks.NeedNoMargins();
  checks.NeedDefaults<double>({"sigmaX", "sigmaY"}, 0);
  CheckSteps(checks, "should equal to");
  checks.NeedOneChannel();
  checks.NeedKernel(checks["ksize_width"], checks["ksize_height"], {3, 5});
  checks.NeedBorder();
}

bool FillGaussian(const CvLayer& layer, GaussianParams& params) {
  SetPicture(layer, params);
  params.elemSize = GetElementSize(layer["depth"], "Unsupported depth {}");
  params.cn = layer["cn"];
  params.kernelType = ConvertKernelSize(layer["ksize_width"], layer["ksize_height"]);
  params.borderType = ConvertBorderType(layer["border_type"]);
  return params.elemSize;
}

void CheckBilateral(CvChecks& checks) {
  const auto range = checks.layer.GetFloat("sigma_color");
  const auto space = checks.layer.GetFloat("sigma_space");
  checks.Need(!(range <= kSmallestSigma),
              "Not support sigmaRange smaller than sqrtf(FLT_MIN): {}. ", range);
  checks.Need(!(space <= kSmallestSigma),
              "Not support sigmaSpace smaller than sqrtf(FLT_MIN): {}. ", space);
  CheckSteps(checks, "should equal to");
  checks.NeedOneChannel();
  const int64_t diameter = checks["diameter"];
  checks.NeedKernel(diameter, diameter, {5, 9});
  checks.NeedBorder();
}

bool FillBilateral(const CvLayer& layer, BilateralParams& params) {
  SetPicture(layer, params);
  params.elemSize = GetElementSize(layer["depth"], "Unsupported depth {}");
  params.cn = layer["cn"];
  params.kernelSize = layer["diameter"];
  params.borderType = ConvertBorderType(layer["border_type"]);
  params.sigmaRange = layer.GetFloat("sigma_color");
  params.sigmaSpace = layer.GetFloat("sigma_space");
  return params.elemSize;
}

// Thresholds have the same.
void CheckMedianTensors(CvChecks& checks) {
  checks.NeedInputs(1);
  checks.NeedOutputs(1);
  CheckTypesAndExtents(checks, "I/O tensor dataType should correspond to depth: {}. ",
                       checks["cn"]);
}

void CheckMedian(CvChecks& checks) {
  CheckSteps(checks, "should be equal to");
  checks.NeedOneChannel();
  checks.NeedKernel(checks["ksize"], checks["ksize"], {3, 5});
}

bool FillMedian(const CvLayer& layer, MedianParams& params) {
  SetPicture(layer, params);
  params.cn = layer["cn"];
  params.elemSize = GetElementSize(layer["depth"], "Unsupported depth: {}");
  params.kernelType = ConvertKernelSize(layer["ksize"]);
  return params.elemSize;
}

void CheckMorphologyTensors(CvChecks& checks) {
  checks.NeedInputs(1, "input, numInputs()");
  checks.NeedOutputs(1, "output, numOutputs()");
  CheckTypesAndExtents(checks, "I/O tensor dataType does not match current depth:{} ", 1);
}

void CheckMorphology(CvChecks& checks) {
  checks.NeedDefaults<int64_t>({"cn"}, 1);
  checks.NeedDefaults<int64_t>({"anchor_x", "anchor_y"}, -1);
  checks.NeedDefaults<int64_t>({"iterations"}, 1);
  CheckSteps(checks, "should equal to");
  checks.NeedKernel(checks["kernel_width"], checks["kernel_height"], {3, 5});
  if (checks["border_type"] == kConstantBorder) return;
  checks.NeedBorder();
  checks.NeedDefaults<double>({"border_value"}, 0);
}

bool FillMorphology(const CvLayer& layer, MorphologyParams& params) {
  SetPicture(layer, params);
  params.elemSize = GetElementSize(layer["depth"], "Unsupported depth: {}");
  params.borderValue = SaturatingCast<uint32_t>(layer.GetDouble("border_value"));
  params.kernelType = ConvertKernelSize(layer["kernel_width"], layer["kernel_height"]);
  params.borderType = ConvertBorderType(layer["border_type"], params.borderValue);
  return params.elemSize;
}

void CheckThreshold(CvChecks& checks) {
  CheckSteps(checks, "should be equal to");
  checks.NeedOneChannel();
  checks.Need(ConvertThresholdType(checks["type"]) >= 0, "Unsupported type: {}. ", checks["type"]);
  if (!checks.layer.Has("maxval")) return;
  const int64_t largest = checks["maxval"];
  if (checks["depth"] == kS16) {
    checks.Need(largest == 32767, "maxval: {} should be equal to maximum value of S16: {}. ",
                largest, 32767);
  } else if (checks["depth"] == kU8) {
    checks.Need(largest == 255, "maxval: {} should be equal to maximum value of U8: {}. ", largest,
                255);
  }
}

bool FillThreshold(const CvLayer& layer, ThresholdParams& params) {
  SetPicture(layer, params);
  params.thresholdType = ConvertThresholdType(layer["type"]);
  params.threshold = layer["thresh"];
  if (params.thresholdType != 2) {
    LogError("Unsupported type: {}", layer["type"]);
    return false;
  }
  params.srcElemSize = GetElementSize(layer["depth"], "Unsupported depth: {}");
  params.dstElemSize = params.srcElemSize;
  params.maxValue = layer.Has("maxval") ? layer["maxval"] : layer["depth"] == kU8 ? 255 : 32767;
  return params.srcElemSize;
}

}  // namespace quiren::vpu
