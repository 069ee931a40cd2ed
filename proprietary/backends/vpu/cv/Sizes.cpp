#include <cstring>

#include "proprietary/backends/vpu/cv/CvChecks.h"
#include "proprietary/backends/vpu/cv/Fields.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Operations that change the size of an image: to half or twice its extents, as between the levels
// of a pyramid, or to any extents. CvEngine.h explains the functions of an operation.

namespace quiren::vpu {
namespace {

// Checks the number, types and extents of the tensors of an operation that computes another level
// of a pyramid. `height` and `width` are those of the result.
void CheckPyramidTensors(CvChecks& checks, int64_t height, int64_t width) {
  checks.NeedInputs(1, "input, numInputs()");
  checks.NeedOutputs(1, "output, numOutputs()");
  checks.NeedInputAndOutputType("depth", {kU8, kS16},
                                "I/O tensor dataType does not match current depth:{} ");
  checks.NeedInputExtents(0, {1, checks["src_height"], checks["src_width"], checks["cn"]});
  checks.NeedOutputExtents(0, {1, height, width, checks["cn"]});
}

// The width or height of a pyramid's next level, and the formula by which it follows from the
// image, such as "src_width * 2". Messages about a wrong extent quote the formula.
struct LevelExtent {
  int64_t value;
  const char* formula;
};

// Checks the parameters of an operation that computes another level of a pyramid. `height` and
// `width` are those of the result. `dst_step`, the distance between two rows of the result, must be
// equal to `width`. A message about `dst_step` quotes `stepFormula` in place of `width.formula`.
void CheckPyramid(CvChecks& checks, const LevelExtent& height, const LevelExtent& width,
                  const char* stepFormula, CvChecks::Values kernelSizes) {
  // The extents of the result are optional parameters.
  const auto needExtent = [&](const char* parameter, const LevelExtent& expected) {
    if (!checks.layer.Has(parameter)) return;
    checks.Need(checks[parameter] == expected.value, "{} = {} != {} is not supported. ", parameter,
                checks[parameter], expected.formula);
  };
  needExtent("dst_width", width);
  needExtent("dst_height", height);
  checks.NeedEqual("src_step", "src_width", "should equal to");
  checks.NeedEqual("dst_step", stepFormula, width.value, "should equal to");
  checks.NeedOneOf("depth", {kU8, kS16}, "Unsupported opencv depth type: {}. ");
  checks.NeedOneChannel();
  checks.NeedKernelSize(checks["ksize"], checks["ksize"], kernelSizes);
  checks.NeedBorderType();
}

// Writes the parameters of qcv_PyrDown or qcv_PyrUp into the record of the DSP's command. Returns
// false, and logs an error, if the DSP doesn't support the type of the image.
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

// Checks the optional parameters that tell how much larger the result is than the input. Each must
// be exactly the ratio of the extents.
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
  const LevelExtent height = {HalveRoundingUp(checks["src_height"]), "(src_height + 1) >> 1"};
  const LevelExtent width = {HalveRoundingUp(checks["src_width"]), "(src_width + 1) >> 1"};
  CheckPyramid(checks, height, width, /*stepFormula=*/width.formula, /*kernelSizes=*/{3, 5});
}

bool FillPyrDown(const CvLayer& layer, PyramidDownParams& params) {
  return FillPyramid(layer, params);
}

void CheckPyrUpTensors(CvChecks& checks) {
  CheckPyramidTensors(checks, checks["src_height"] * 2, checks["src_width"] * 2);
}

void CheckPyrUp(CvChecks& checks) {
  const LevelExtent height = {checks["src_height"] * 2, "src_height * 2"};
  const LevelExtent width = {checks["src_width"] * 2, "src_width * 2"};
  CheckPyramid(checks, height, width, /*stepFormula=*/"dst_width", /*kernelSizes=*/{5});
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

// Writes the parameters of qcv_Resize into the record of the DSP's command. Returns false, and logs
// an error, if the DSP doesn't support the type of the image.
bool FillResize(const CvLayer& layer, ImageResizeParams& params) {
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

// Writes the parameters of qcv_UVResize, which resizes images with interleaved channels, into the
// record of the DSP's command. Returns false, and logs an error, if a width is 0 or no tile fits
// into the DSP's memory.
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

  // Copy the fields that both records have, and add the others: the distances between rows.
  std::memcpy(static_cast<void*>(&params), &resize, sizeof resize);
  params.srcPitchUV = layer["src_step"];
  params.dstPitchUV = layer["dst_step"];
  return true;
}

// Checks the parameters of qcv_UVResize. Each failed check adds a reason why the DSP can't run the
// operation.
void CheckUvResize(CvChecks& checks) {
  checks.NeedOneOf("src_type", {kU8}, kNoSuchType);
  for (const char* step : {"src_step", "dst_step"}) {
    checks.Need(checks[step] % 2 == 0, "{} % 2 != 0 : {}. ", step, checks[step]);
  }

  // A step is the distance between two rows in memory, so a row must fit into it.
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
