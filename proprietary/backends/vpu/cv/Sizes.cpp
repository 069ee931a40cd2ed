#include <cstddef>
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
  checks.NeedInputs(1, "Should have {} input, numInputs(): {}. ");
  checks.NeedOutputs(1, "Should have {} output, numOutputs(): {}. ");
  checks.NeedInputAndOutputType("depth", {kU8, kS16},
                                "I/O tensor dataType does not match current depth:{} ");
  checks.NeedInputExtents(0, {1, checks["src_height"], checks["src_width"], checks["cn"]});
  checks.NeedOutputExtents(0, {1, height, width, checks["cn"]});
}

// Requires that `parameter` is `expected`, if the operation has this parameter. `parameter` is
// "dst_width" or "dst_height", the extents of the level of a pyramid that the operation computes.
// The message quotes `formula`, by which the caller has computed `expected`: "src_width * 2", for
// example.
void CheckLevelExtent(CvChecks& checks, const char* parameter, int64_t expected,
                      const char* formula) {
  if (!checks.layer.Has(parameter)) return;
  checks.Need(checks[parameter] == expected, "{} = {} != {} is not supported. ", parameter,
              checks[parameter], formula);
}

// Checks the element type, the number of channels, the kernel size and the border type of an
// operation that computes another level of a pyramid.
void CheckPyramidFilter(CvChecks& checks, CvChecks::Values kernelSizes) {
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

// Checks an optional parameter that tells how much larger the result is than the input along one
// axis. It must be exactly the ratio of the extents, which are the parameters with the names
// `dstExtent` and `srcExtent`.
void CheckScale(CvChecks& checks, const char* parameter, const char* dstExtent,
                const char* srcExtent) {
  if (!checks.layer.Has(parameter)) return;
  const auto dst = static_cast<double>(checks[dstExtent]);
  const auto src = static_cast<double>(checks[srcExtent]);
  const double scale = checks.layer.GetDouble(parameter);
  const bool isExact =
      checks.Need(scale == dst / src, "{} = {} is not supported. {} = {}, {} = {}. ", parameter,
                  scale, dstExtent, dst, srcExtent, src);
  if (isExact) return;
  LogError("{}: {} can be left out. It has to be exactly {} / {} = {}",
           checks.layer.qirLayer.opName, parameter, dstExtent, srcExtent, dst / src);
}

void CheckScales(CvChecks& checks) {
  CheckScale(checks, "inv_scale_x", "dst_width", "src_width");
  CheckScale(checks, "inv_scale_y", "dst_height", "src_height");
}

constexpr auto kTypeDiffers = "I/O tensor dataType should correspond to src_type: {}. ";
constexpr auto kNoSuchType = "Unsupported opencv src_data type: {}. ";
constexpr auto kNoSuchInterpolation = "Unsupported opencv interpolationflag type: {}. ";

}  // namespace

void CheckPyrDownTensors(CvChecks& checks) {
  CheckPyramidTensors(checks, HalveRoundingUp(checks["src_height"]),
                      HalveRoundingUp(checks["src_width"]));
}

// Checks the parameters of qcv_PyrDown, which halves the extents of an image, rounded up. Each
// failed check adds a reason why the DSP can't run the operation.
void CheckPyrDown(CvChecks& checks) {
  const int64_t width = HalveRoundingUp(checks["src_width"]);
  const int64_t height = HalveRoundingUp(checks["src_height"]);
  CheckLevelExtent(checks, "dst_width", width, "(src_width + 1) >> 1");
  CheckLevelExtent(checks, "dst_height", height, "(src_height + 1) >> 1");
  checks.NeedEqual("src_step", "src_width", "should equal to");
  checks.NeedEqual("dst_step", "(src_width + 1) >> 1", width, "should equal to");
  CheckPyramidFilter(checks, /*kernelSizes=*/{3, 5});
}

bool FillPyrDown(const CvLayer& layer, PyramidDownParams& params) {
  return FillPyramid(layer, params);
}

void CheckPyrUpTensors(CvChecks& checks) {
  CheckPyramidTensors(checks, checks["src_height"] * 2, checks["src_width"] * 2);
}

// Checks the parameters of qcv_PyrUp, which doubles the extents of an image. Each failed check adds
// a reason why the DSP can't run the operation.
void CheckPyrUp(CvChecks& checks) {
  const int64_t width = checks["src_width"] * 2, height = checks["src_height"] * 2;
  CheckLevelExtent(checks, "dst_width", width, "src_width * 2");
  CheckLevelExtent(checks, "dst_height", height, "src_height * 2");
  checks.NeedEqual("src_step", "src_width", "should equal to");
  checks.NeedEqual("dst_step", "dst_width", width, "should equal to");
  CheckPyramidFilter(checks, /*kernelSizes=*/{5});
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

namespace {

// Plans the tiles of a qcv_UVResize. The DSP cuts the image in the same way as for RESZBILINR, one
// of its operations for a bilinear resizing. So this function fills in the record of that
// operation, a FirstResizeParams. Returns false if a width is 0 or no tile fits into the DSP's
// memory.
bool PlanUvResizeTiles(const CvLayer& layer, FirstResizeParams& resize) {
  resize.inputN = 1;
  resize.inputH = layer["src_height"];
  resize.inputW = layer["src_width"];
  resize.inputC = layer["cn"];
  resize.outputH = layer["dst_height"];
  resize.outputW = layer["dst_width"];
  resize.alignCorners = layer.GetBool("align_corners");
  return resize.inputW != 0 && resize.outputW != 0 && PlanTiles(resize, layer.bankSize);
}

// Returns a UvResizeParams with the fields of `resize`. A UvResizeParams begins with all fields of
// a FirstResizeParams, and has two more, which this function leaves at 0.
UvResizeParams ToUvResizeParams(const FirstResizeParams& resize) {
  static_assert(offsetof(UvResizeParams, srcPitchUV) == sizeof resize);
  UvResizeParams params;
  std::memcpy(static_cast<void*>(&params), &resize, sizeof resize);
  return params;
}

}  // namespace

// Writes the parameters of qcv_UVResize, which resizes images with interleaved channels, into the
// record of the DSP's command. Returns false, and logs an error, if a width is 0 or no tile fits
// into the DSP's memory.
bool FillUvResize(const CvLayer& layer, UvResizeParams& params) {
  // Plan the tiles in a FirstResizeParams, the record of a bilinear resizing. ToUvResizeParams()
  // then copies all of its fields to the record of qcv_UVResize, which begins with the same fields.
  FirstResizeParams resize;
  if (!PlanUvResizeTiles(layer, resize)) {
    LogError("ResizeBilinear: TileSetup fails.");
    return false;
  }

  // The record of qcv_UVResize also has the distances between rows in memory.
  params = ToUvResizeParams(resize);
  params.srcPitchUV = layer["src_step"];
  params.dstPitchUV = layer["dst_step"];
  return true;
}

namespace {

// Checks that a row of a qcv_UVResize fits into its step, the distance between two rows in memory.
void CheckStep(CvChecks& checks, const char* step, const char* width) {
  checks.Need(checks.FitsStep(width, step), "{}: {} is smaller than {}: {}. ", step, checks[step],
              width, checks[width]);
}

}  // namespace

// Checks the parameters of qcv_UVResize. Each failed check adds a reason why the DSP can't run the
// operation.
void CheckUvResize(CvChecks& checks) {
  checks.NeedOneOf("src_type", {kU8}, kNoSuchType);
  for (const char* step : {"src_step", "dst_step"}) {
    checks.Need(checks[step] % 2 == 0, "{} % 2 != 0 : {}. ", step, checks[step]);
  }

  CheckStep(checks, "src_step", "src_width");
  CheckStep(checks, "dst_step", "dst_width");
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
