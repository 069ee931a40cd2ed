#include <cstring>

#include "proprietary/backends/vpu/cv/CvChecks.h"
#include "proprietary/backends/vpu/cv/Fields.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Images in another size: the levels of a pyramid, where each has half the extents of the one
// below, and any size. CvEngine.h explains the functions of an operation.

namespace quiren::vpu {
namespace {

// `height` and `width` are those of the result.
void CheckPyramidTensors(CvChecks& checks, int64_t height, int64_t width) {
  checks.NeedInputs(1, "input, numInputs()");
  checks.NeedOutputs(1, "output, numOutputs()");
  checks.NeedInputAndOutputType("depth", {kU8, kS16},
                                "I/O tensor dataType does not match current depth:{} ");
  checks.NeedInputExtents(0, {1, checks["src_height"], checks["src_width"], checks["cn"]});
  checks.NeedOutputExtents(0, {1, height, width, checks["cn"]});
}

// `height` and `width` are those of the result. For the messages, `formula` tells how they follow
// from an extent of the input, for which it has {}, and `widthFormula` tells the same for the
// width.
void CheckPyramid(CvChecks& checks, const char* formula, const char* widthFormula, int64_t height,
                  int64_t width, CvChecks::Values kernelSizes) {
  const auto needExtent = [&](const char* parameter, const char* source, int64_t value) {
    if (!checks.layer.Has(parameter)) return;
    checks.Need(checks[parameter] == value, "{} = {} != {} is not supported. ", parameter,
                checks[parameter], fmt::format(fmt::runtime(formula), source));
  };
  needExtent("dst_width", "src_width", width);
  needExtent("dst_height", "src_height", height);
  checks.NeedEqual("src_step", "src_width", "should equal to");
  checks.NeedEqual("dst_step", widthFormula, width, "should equal to");
  checks.NeedOneOf("depth", {kU8, kS16}, "Unsupported opencv depth type: {}. ");
  checks.NeedOneChannel();
  checks.NeedKernelSize(checks["ksize"], checks["ksize"], kernelSizes);
  checks.NeedBorderType();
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
  return params.elemSize != 0;
}

int64_t HalveRoundingUp(int64_t extent) { return (extent + 1) >> 1; }

// Callers may leave out the scales. If they are given, they must fit the extents.
void CheckScales(CvChecks& checks) {
  const auto needScale = [&](const char* parameter, const char* dstExtent, const char* srcExtent) {
    if (!checks.layer.Has(parameter)) return;
    const auto dst = static_cast<double>(checks[dstExtent]);
    const auto src = static_cast<double>(checks[srcExtent]);
    const double scale = checks.layer.GetDouble(parameter);
    if (!checks.Need(scale == dst / src, "{} = {} is not supported. {} = {}, {} = {}. ", parameter,
                     scale, dstExtent, dst, srcExtent, src)) {
      LogError("{}: {} can be left out. It has to be exactly {} / {} = {}",
               checks.layer.qirLayer.opName, parameter, dstExtent, srcExtent, dst / src);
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
  CheckPyramidTensors(checks, HalveRoundingUp(checks["src_height"]),
                      HalveRoundingUp(checks["src_width"]));
}

void CheckPyrDown(CvChecks& checks) {
  CheckPyramid(checks, "({} + 1) >> 1", "(src_width + 1) >> 1",
               HalveRoundingUp(checks["src_height"]), HalveRoundingUp(checks["src_width"]), {3, 5});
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
  checks.NeedInputAndOutputType("src_type", {kU8, kS16}, kTypeDiffers);
  const int64_t channels = checks.GetTypeChannels();
  checks.NeedInputExtents(0, {1, checks["src_height"], checks["src_width"], channels});
  checks.NeedOutputExtents(0, {1, checks["dst_height"], checks["dst_width"], channels});
}

void CheckResize(CvChecks& checks) {
  checks.NeedEqual("src_step", "src_width");
  checks.NeedEqual("dst_step", "dst_width");
  checks.NeedOneOf("src_type", {kU8, kS16}, kNoSuchType);
  CheckScales(checks);
  checks.NeedOneOf("interpolation", {kNearest, kLinear, kCubic}, kNoSuchInterpolation);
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
  return params.elemSize != 0;
}

void CheckUvResizeTensors(CvChecks& checks) {
  checks.NeedInputs(1);
  checks.NeedOutputs(1);
  checks.NeedInputAndOutputType("src_type", {kU8}, kTypeDiffers);
  checks.NeedInputExtents(0, {1, checks["src_height"], checks["src_step"], checks["cn"]});
  checks.NeedOutputExtents(0, {1, checks["dst_height"], checks["dst_step"], checks["cn"]});
}

bool FillUvResize(const CvLayer& layer, UvResizeParams& params) {
  // UvResizeParams begins with the same fields as FirstResizeParams, for which there is a function
  // that plans tiles.
  FirstResizeParams resize;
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
  checks.NeedOneOf("interpolation", {kLinear}, kNoSuchInterpolation);

  // Only filling in the record tells whether there are tiles that fit the DSP's memory.
  UvResizeParams record;
  if (checks.reasons.empty()) {
    checks.Need(FillUvResize(checks.layer, record), "ResizeBilinear: TileSetup fails. ");
  }
}

}  // namespace quiren::vpu
