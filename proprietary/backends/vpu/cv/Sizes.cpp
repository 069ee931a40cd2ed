#include <cstring>

#include "proprietary/backends/vpu/cv/CvChecks.h"
#include "proprietary/backends/vpu/cv/Fields.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Pictures in another size: the steps of a pyramid, and any size.

namespace quiren::vpu {
namespace {

void CheckPyramidTensors(CvChecks& checks, int64_t height, int64_t width) {
  checks.NeedInputs(1, "input, numInputs()");
  checks.NeedOutputs(1, "output, numOutputs()");
  checks.NeedSameType("depth", {kU8, kS16}, "I/O tensor dataType does not match current depth:{} ");
  checks.NeedInputExtents(0, {1, checks["src_height"], checks["src_width"], checks["cn"]});
  checks.NeedOutputExtents(0, {1, height, width, checks["cn"]});
}

// `formula`: how the result's extents are found.
void CheckPyramid(CvChecks& checks, const char* formula, const char* label, int64_t height,
                  int64_t width, CvChecks::Values kernels) {
  const auto needExtent = [&](const char* parameter, const char* source, int64_t value) {
    if (!checks.layer.Has(parameter)) return;
    checks.Need(checks[parameter] == value, "{} = {} != {} is not supported. ", parameter,
                checks[parameter], fmt::format(fmt::runtime(formula), source));
  };
  needExtent("dst_width", "src_width", width);
  needExtent("dst_height", "src_height", height);
  checks.NeedEqual("src_step", "src_width", "should equal to");
  checks.NeedEqual("dst_step", label, width, "should equal to");
  checks.NeedOneOf("depth", {kU8, kS16}, "Unsupported opencv depth type: {}. ");
  checks.NeedOneChannel();
  checks.NeedKernel(checks["ksize"], checks["ksize"], kernels);
  checks.NeedBorder();
}

template <typename Params>
bool FillPyramid(const CvLayer& layer, Params& params) {
  params.srcWidth = layer["src_width"];
  params.srcHeight = layer["src_height"];
  params.srcPitch = layer["src_step"];
  params.dstPitch = layer["dst_step"];
  params.elemSize = GetElementSize(layer["depth"], "Invalid src depth type!!");
  params.cn = layer["cn"];
  params.kernelType = ConvertKernelSize(layer["ksize"]);
  params.borderType = ConvertBorderType(layer["border_type"]);
  return params.elemSize;
}

int64_t Halve(int64_t extent) { return (extent + 1) >> 1; }

// Scales are optional, but must be those of the extents.
void CheckScales(CvChecks& checks) {
  const auto needScale = [&](const char* parameter, const char* result, const char* source) {
    if (!checks.layer.Has(parameter)) return;
    const auto to = static_cast<double>(checks[result]), from = static_cast<double>(checks[source]);
    const double scale = checks.layer.GetDouble(parameter);
    if (!checks.Need(scale == to / from, "{} = {} is not supported. {} = {}, {} = {}. ", parameter,
                     scale, result, to, source, from)) {
      LogError("{}: {} can be left out. It has to be exactly {} / {} = {}",
               checks.layer.qirLayer.opName, parameter, result, source, to / from);
    }
  };
  needScale("inv_scale_x", "dst_width", "src_width");
  needScale("inv_scale_y", "dst_height", "src_height");
}

constexpr auto kTypeDiffers = "I/O tensor dataType should correspond to src_type: {}. ";
constexpr auto kNoSuchType = "Unsupported opencv src_data type: {}. ";
constexpr auto kNoSuchInterpolation = "Unsupported opencv interpolationflag type: {}. ";

}  // namespace

void CheckPyrDownTensors(CvChecks& checks) {
  CheckPyramidTensors(checks, Halve(checks["src_height"]), Halve(checks["src_width"]));
}

void CheckPyrDown(CvChecks& checks) {
  CheckPyramid(checks, "({} + 1) >> 1", "(src_width + 1) >> 1", Halve(checks["src_height"]),
               Halve(checks["src_width"]), {3, 5});
}

bool FillPyrDown(const CvLayer& layer, PyramidDownParams& params) {
  return FillPyramid(layer, params);
}

void CheckPyrUpTensors(CvChecks& checks) {
  CheckPyramidTensors(checks, checks["src_height"] * 2, checks["src_width"] * 2);
}

void CheckPyrUp(CvChecks& checks) {
  CheckPyramid(checks, "{} * 2", "dst_width", checks["src_height"] * 2, checks["src_width"] * 2,
               {5});
}

bool FillPyrUp(const CvLayer& layer, PyramidUpParams& params) { return FillPyramid(layer, params); }

void CheckResizeTensors(CvChecks& checks) {
  checks.NeedInputs(1);
  checks.NeedOutputs(1);
  checks.NeedSameType("src_type", {kU8, kS16}, kTypeDiffers);
  const int64_t channels = checks.GetTypeChannels();
  checks.NeedInputExtents(0, {1, checks["src_height"], checks["src_width"], channels});
  checks.NeedOutputExtents(0, {1, checks["dst_height"], checks["dst_width"], channels});
}

void CheckResize(CvChecks& checks) {
  checks.NeedEqual("src_step", "src_width");
  checks.NeedEqual("dst_step", "dst_width");
  checks.NeedOneOf("src_type", {kU8, kS16}, kNoSuchType);
  CheckScales(checks);
  checks.NeedOneOf("interpolation", {0, 1, 2}, kNoSuchInterpolation);
}

bool FillResize(const CvLayer& layer, PictureResizeParams& params) {
  params.srcStride = layer["src_step"];
  params.srcWidth = layer["src_width"];
  params.srcHeight = layer["src_height"];
  params.dstStride = layer["dst_step"];
  params.dstWidth = layer["dst_width"];
  params.dstHeight = layer["dst_height"];
  params.elemSize = GetElementSize(layer["src_type"], "Unsupported data type: {}");
  params.cn = 1;
  params.interpolation = ConvertInterpolation(layer["interpolation"]);
  return params.elemSize;
}

void CheckUvResizeTensors(CvChecks& checks) {
  checks.NeedInputs(1);
  checks.NeedOutputs(1);
  checks.NeedSameType("src_type", {kU8}, kTypeDiffers);
  checks.NeedInputExtents(0, {1, checks["src_height"], checks["src_step"], checks["cn"]});
  checks.NeedOutputExtents(0, {1, checks["dst_height"], checks["dst_step"], checks["cn"]});
}

bool FillUvResize(const CvLayer& layer, UvResizeParams& params) {
  FirstResizeParams resize;  // the record begins with this one
  resize.inputN = 1;
  resize.inputH = layer["src_height"];
  resize.inputW = layer["src_width"];
  resize.inputC = layer["cn"];
  resize.outputH = layer["dst_height"];
  resize.outputW = layer["dst_width"];
  resize.alignCorners = layer.GetBool("align_corners");
  if (resize.inputW == 0 || resize.outputW == 0 || !PlanTiles(resize, layer.bankSize)) {
    LogError("ResizeBilinear: TileSetup fails.");
    return false;
  }
  std::memcpy(static_cast<void*>(&params), &resize, sizeof resize);
  params.srcPitchUV = layer["src_step"];
  params.dstPitchUV = layer["dst_step"];
  return true;
}

void CheckUvResize(CvChecks& checks) {
  checks.NeedOneOf("src_type", {kU8}, kNoSuchType);
  for (const char* step : {"src_step", "dst_step"}) {
    checks.Need(checks[step] % 2 == 0, "{} % 2 != 0 : {}. ", step, checks[step]);
  }
  const auto needWidth = [&](const char* step, const char* width) {
    checks.Need(static_cast<uint32_t>(checks[step]) >= static_cast<uint32_t>(checks[width]),
                "{}: {} is smaller than {}: {}. ", step, checks[step], width, checks[width]);
  };
  needWidth("src_step", "src_width");
  needWidth("dst_step", "dst_width");
  checks.Need(checks["cn"] >= 2 && checks["cn"] <= 16, "Unsupported channel number: {}. ",
              checks["cn"]);
  CheckScales(checks);
  checks.NeedOneOf("interpolation", {1}, kNoSuchInterpolation);
  UvResizeParams record;
  if (checks.reasons.empty()) {
    checks.Need(FillUvResize(checks.layer, record), "ResizeBilinear: TileSetup fails. ");
  }
}

}  // namespace quiren::vpu
