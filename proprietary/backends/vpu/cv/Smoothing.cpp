#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/cv/BilateralTables.h"
#include "proprietary/backends/vpu/cv/CvChecks.h"
#include "proprietary/backends/vpu/cv/Fields.h"

// Filters whose result has the type of the image: Gaussian, bilateral and median filters, dilation,
// erosion and thresholds. CvEngine.h explains the functions of an operation.

namespace quiren::vpu {
namespace {

// Checks that input and output have the type of the parameter "depth", which must be kU8 or kS16,
// and the extents of the image. `message` is the reason that is added if a type is wrong.
void CheckTypesAndExtents(CvChecks& checks, fmt::string_view message, int64_t channels) {
  checks.NeedInputAndOutputType("depth", {kU8, kS16}, message);
  checks.NeedInputAndOutputExtents({1, checks["height"], checks["width"], channels});
}

// Requires that the DSP supports the type of the images, and that their rows have no gaps between
// them in memory: each step, the distance between two rows, must be the width.
//
// A message about a wrong step is, for example, "src_step: 641 should equal to width: 640. ". Some
// operations say "should be equal to" instead, and pass these words as `wordsOfMessage`.
void CheckStepsAndDepth(CvChecks& checks, const char* wordsOfMessage = "should equal to") {
  checks.NeedEqual("src_step", "width", wordsOfMessage);
  checks.NeedEqual("dst_step", "width", wordsOfMessage);
  checks.NeedOneOf("depth", {kU8, kS16}, "Unsupported opencv depth type: {}. ");
}

constexpr int32_t kMaxU8 = 255, kMinS16 = -32768, kMaxS16 = 32767;

// Returns whether the operation is a dilation of a 16-bit image with a border of the smallest
// number. Such a border has no effect, since a dilation takes the largest pixels.
bool IsDilationWithoutBorder(const CvLayer& layer) {
  return layer.qirLayer.opName == "qcv_Dilate" && layer["depth"] == kS16 &&
         layer["border_value"] <= kMinS16;
}

}  // namespace

// Checks the number, types and extents of the tensors of qcv_GaussianBlur and qcv_BilateralFilter.
void CheckGaussianTensors(CvChecks& checks) {
  checks.NeedInputs(1, "Should have {} input, numInputs(): {}. ");
  checks.NeedOutputs(1, "Should have {} output, numOutputs(): {}. ");
  CheckTypesAndExtents(checks, "I/O tensor dataType does not match current depth:{} ",
                       checks["cn"]);
}

void CheckGaussian(CvChecks& checks) {
  checks.NeedNoMargins();
  checks.NeedDefaults<double>({"sigmaX", "sigmaY"}, 0);
  CheckStepsAndDepth(checks);
  checks.NeedOneChannel();
  checks.NeedKernelSize(checks["ksize_width"], checks["ksize_height"], {3, 5});
  checks.NeedBorderType();
}

bool FillGaussian(const CvLayer& layer, GaussianParams& params) {
  SetImageFields(layer, params);
  params.elemSize = GetElementSize(layer["depth"], "Unsupported depth {}");
  params.cn = layer["cn"];
  params.kernelType = ConvertKernelSize(layer["ksize_width"], layer["ksize_height"]);
  params.borderType = ConvertBorderType(layer["border_type"]);
  return params.elemSize != 0;
}

// Checks the parameters of qcv_BilateralFilter, which smooths an image but keeps its edges. Each
// failed check adds a reason why the DSP can't run the operation.
void CheckBilateral(CvChecks& checks) {
  const auto range = checks.layer.GetFloat("sigma_color");
  const auto space = checks.layer.GetFloat("sigma_space");
  checks.Need(range > kSmallestSigma, "Not support sigmaRange smaller than sqrtf(FLT_MIN): {}. ",
              range);
  checks.Need(space > kSmallestSigma, "Not support sigmaSpace smaller than sqrtf(FLT_MIN): {}. ",
              space);
  CheckStepsAndDepth(checks);
  checks.NeedOneChannel();
  const int64_t diameter = checks["diameter"];
  checks.NeedKernelSize(diameter, diameter, /*supported sizes=*/{5, 9});
  checks.NeedBorderType();
}

// Writes the parameters of qcv_BilateralFilter into the record of the DSP's command. Returns false,
// and logs an error, if the DSP doesn't support the type of the image.
bool FillBilateral(const CvLayer& layer, BilateralParams& params) {
  SetImageFields(layer, params);
  params.elemSize = GetElementSize(layer["depth"], "Unsupported depth {}");
  params.cn = layer["cn"];
  params.kernelSize = layer["diameter"];
  params.borderType = ConvertBorderType(layer["border_type"]);
  params.sigmaRange = layer.GetFloat("sigma_color");
  params.sigmaSpace = layer.GetFloat("sigma_space");
  return params.elemSize != 0;
}

// Checks the number, types and extents of the tensors of qcv_MedianBlur and qcv_Threshold.
void CheckMedianTensors(CvChecks& checks) {
  checks.NeedInputs(1);
  checks.NeedOutputs(1);
  CheckTypesAndExtents(checks, "I/O tensor dataType should correspond to depth: {}. ",
                       checks["cn"]);
}

void CheckMedian(CvChecks& checks) {
  CheckStepsAndDepth(checks, /*wordsOfMessage=*/"should be equal to");
  checks.NeedOneChannel();
  checks.NeedKernelSize(checks["ksize"], checks["ksize"], {3, 5});
}

bool FillMedian(const CvLayer& layer, MedianParams& params) {
  SetImageFields(layer, params);
  params.cn = layer["cn"];
  params.elemSize = GetElementSize(layer["depth"], "Unsupported depth: {}");
  params.kernelType = ConvertKernelSize(layer["ksize"]);
  return params.elemSize != 0;
}

void CheckMorphologyTensors(CvChecks& checks) {
  checks.NeedInputs(1, "Should have {} input, numInputs(): {}. ");
  checks.NeedOutputs(1, "Should have {} output, numOutputs(): {}. ");
  CheckTypesAndExtents(checks, "I/O tensor dataType does not match current depth:{} ", 1);
}

// Checks the parameters of qcv_Dilate and qcv_Erode, which replace each pixel by the largest or
// smallest one around it. Each failed check adds a reason why the DSP can't run the operation.
void CheckMorphology(CvChecks& checks) {
  // The DSP supports only the defaults of these parameters.
  checks.NeedDefaults<int64_t>({"cn"}, 1);
  checks.NeedDefaults<int64_t>({"anchor_x", "anchor_y"}, -1);
  checks.NeedDefaults<int64_t>({"iterations"}, 1);

  CheckStepsAndDepth(checks);
  checks.NeedKernelSize(checks["kernel_width"], checks["kernel_height"],
                        /*supported sizes=*/{3, 5});

  // `border_value` is for constant borders. With any other border, it must have its default.
  if (checks["border_type"] != kConstantBorder) {
    checks.NeedBorderType();
    checks.NeedDefaults<double>({"border_value"}, 0);
    return;
  }

  // The record can't hold a negative border, and has 0 instead. 8-bit images have no negative
  // pixels, so that 0 is right for them, but 16-bit images would have wrong edges.
  const int64_t border = checks["border_value"];
  checks.Need(border >= 0 || checks["depth"] != kS16 || IsDilationWithoutBorder(checks.layer),
              "{} = {} is not supported. ", "border_value", border);
}

bool FillMorphology(const CvLayer& layer, MorphologyParams& params) {
  SetImageFields(layer, params);
  params.elemSize = GetElementSize(layer["depth"], "Unsupported depth: {}");
  params.borderValue = SaturatingCast<uint32_t>(layer.GetDouble("border_value"));
  params.kernelType = ConvertKernelSize(layer["kernel_width"], layer["kernel_height"]);
  int64_t borderType = layer["border_type"];
  // To dilate without a border, let the DSP repeat the pixels at the edge: they are in the window
  // already, so the largest pixel stays the same.
  if (IsDilationWithoutBorder(layer)) borderType = kReplicated;
  params.borderType = ConvertBorderType(borderType, params.borderValue);
  return params.elemSize != 0;
}

// Checks the parameters of qcv_Threshold, which sets all pixels to 0 that aren't above a threshold.
// Each failed check adds a reason why the DSP can't run the operation.
void CheckThreshold(CvChecks& checks) {
  CheckStepsAndDepth(checks, /*wordsOfMessage=*/"should be equal to");
  checks.NeedOneChannel();
  checks.Need(ConvertThresholdType(checks["type"]) >= 0, "Unsupported type: {}. ", checks["type"]);

  // The optional `maxval` must be the largest number of the type.
  if (!checks.layer.Has("maxval")) return;
  const int64_t largest = checks["maxval"];
  if (checks["depth"] == kS16) {
    checks.Need(largest == kMaxS16, "maxval: {} should be equal to maximum value of S16: {}. ",
                largest, kMaxS16);
  } else if (checks["depth"] == kU8) {
    checks.Need(largest == kMaxU8, "maxval: {} should be equal to maximum value of U8: {}. ",
                largest, kMaxU8);
  }
}

// Writes the parameters of qcv_Threshold into the record of the DSP's command. Returns false, and
// logs an error, if the DSP doesn't support the type of the threshold or of the image.
bool FillThreshold(const CvLayer& layer, ThresholdParams& params) {
  // The DSP's number for the only type that is supported: pixels that aren't above the threshold
  // become 0.
  constexpr uint8_t kToZero = 2;
  SetImageFields(layer, params);
  params.thresholdType = ConvertThresholdType(layer["type"]);
  params.threshold = layer["thresh"];
  if (params.thresholdType != kToZero) {
    LogError("Unsupported type: {}", layer["type"]);
    return false;
  }
  params.srcElemSize = GetElementSize(layer["depth"], "Unsupported depth: {}");
  params.dstElemSize = params.srcElemSize;
  // The parameter `maxval` is optional. Without it, the record has the largest number of the type.
  const int64_t largestOfType = layer["depth"] == kU8 ? kMaxU8 : kMaxS16;
  params.maxValue = layer.Has("maxval") ? layer["maxval"] : largestOfType;
  return params.srcElemSize != 0;
}

}  // namespace quiren::vpu
