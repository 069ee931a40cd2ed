#include <algorithm>

#include "proprietary/backends/vpu/cv/CvChecks.h"
#include "proprietary/backends/vpu/cv/Fields.h"

// Optical flow: finds out where points of one image are in the next one. Both images come as
// pyramids, that is, also in half the size, a quarter and so on. CvEngine.h explains the functions
// of an operation.

namespace quiren::vpu {

// Checks the number, types and extents of the tensors of qcv_CalcOpticalFlowPyrLK, which finds out
// where points of one image are in the next one. Both images come as pyramids, that is, also in
// half the size, a quarter and so on. Each failed check adds a reason why the DSP can't run the
// operation.
void CheckOpticalFlowTensors(CvChecks& checks) {
  // The inputs are all levels of the first image, all levels of the second one, the points, and one
  // that isn't checked.
  const CvLayer& layer = checks.layer;
  const int64_t points = checks["num_points"], depth = checks["depth"];
  const uint64_t wantedLevels = static_cast<uint32_t>(checks["num_pryLevels"]);
  const uint64_t inputs = 2 * wantedLevels + 2;
  checks.Need(layer.qirLayer.GetNumInputs() == inputs,
              "The number of inputs should be: {}, numInputs: {}. ", inputs,
              layer.qirLayer.GetNumInputs());
  checks.Need(layer.qirLayer.GetNumOutputs() == 2,
              "The number of outputs should be: {}, numOutputs: {}. ", 2,
              layer.qirLayer.GetNumOutputs());

  // Callers can give any number of levels. Don't check more of them than there are inputs.
  const uint32_t levels = std::min<uint64_t>(wantedLevels, layer.qirLayer.GetNumInputs());
  for (uint32_t i = 0; i < 2 * levels; ++i) {
    const qir::Shape* image = layer.GetInput(i);
    if (!image || ((depth == kU8 || depth == kS16) && HasDepth(*image, depth))) continue;
    LogError("Input tensor dataType: {}", GetTypeName(image));
    checks.Need(false, "Input tensor dataType does not match current depth:{} ", depth);
    break;
  }

  // Each level has half the extents of the one before. A point has two coordinates.
  int64_t width = checks["width"], height = checks["height"];
  const auto needLevel = [&](uint32_t i) {
    checks.NeedInputExtents(i, {1, height, width, 1});
    checks.NeedInputExtents(levels + i, {1, height, width, 1});
  };
  needLevel(0);
  checks.NeedInputExtents(2 * levels, {1, 1, 1, 2 * points});
  checks.NeedOutputExtents(0, {1, 1, 1, 2 * points});
  for (uint32_t i = 1; i < levels; ++i) {
    width = (width + 1) / 2;
    height = (height + 1) / 2;
    needLevel(i);
  }

  for (const qir::Shape* list : {layer.GetInput(2 * levels), layer.GetOutput(0)}) {
    checks.Need(!list || GetDataTypeSize(list->type) == 4,
                "Elements of points should have 4 bytes: {}. ", GetTypeName(list));
  }
}

// Checks the parameters of qcv_CalcOpticalFlowPyrLK, which finds out where points of one image are
// in the next one. Each failed check adds a reason why the DSP can't run the operation. The window
// is the part of the image around a point that the DSP looks for in the next image.
void CheckOpticalFlow(CvChecks& checks) {
  checks.NeedDefaults<int64_t>({"flags"}, 0);
  checks.NeedEqual("src_step", "width", "should equal to");
  checks.NeedOneOf("depth", {kU8, kS16}, "Unsupported opencv depth type: {}. ");
  checks.NeedBorderType();
  for (const char* extent : {"width", "height"}) {
    const int64_t window = checks[fmt::format("win_{}", extent).c_str()];
    checks.Need(window >= 2 && window <= 29, "Not support window {} outside range [2, 29]: {}. ",
                extent, window);
  }

  // Each level of the pyramid has half the extents of the one before, so a small image can't have
  // many.
  const auto levels = static_cast<uint32_t>(checks["num_pryLevels"]);
  const bool isCountValid =
      checks.Need(levels != 0, "numPryLevels must >= 1: {}. ", levels) &&
      checks.Need(levels <= 10, "Not support number of pyramid > 10: {}. ", levels);
  if (!isCountValid || levels == 1) return;  // a single level is the image itself, of any size
  for (const char* extent : {"width", "height"}) {
    checks.Need(checks[extent] >> levels >= 16, "Too many pyramid levels for current {}: {}. ",
                extent, checks[extent]);
  }
}

// Writes the parameters of qcv_CalcOpticalFlowPyrLK into the record of the DSP's command. Returns
// false, and logs an error, if the DSP doesn't support the type of the images.
bool FillOpticalFlow(const CvLayer& layer, OpticalFlowParams& params) {
  params.width = layer["width"];
  params.height = layer["height"];
  params.srcPitch = layer["src_step"];
  const int64_t depth = layer["depth"];
  params.elemSize = GetElementSize(depth, "Invalid depth type!!");
  params.numPoints = layer["num_points"];
  params.numPryLevels = layer["num_pryLevels"];
  params.winWidth = layer["win_width"];
  params.winHeight = layer["win_height"];
  params.maxIters = std::clamp<int64_t>(layer["maxIters"], 0, 255);
  params.borderType = ConvertBorderType(layer["border_type"]);
  params.criteria_epsilon = layer.GetFloat("criteria");
  params.minEigThreshold = layer.GetFloat("minEigThreshold");
  return params.elemSize != 0;
}

}  // namespace quiren::vpu
