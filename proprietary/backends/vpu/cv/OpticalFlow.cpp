#include <algorithm>

#include "proprietary/backends/vpu/cv/CvChecks.h"
#include "proprietary/backends/vpu/cv/Fields.h"

// Optical flow: finds out where points of one image are in the next one. Both images come as
// pyramids, that is, also in half the size, a quarter and so on. CvEngine.h explains the functions
// of an operation.

namespace quiren::vpu {
namespace {

// In the functions below, `levels` is the number of levels that each of the two pyramids has. The
// inputs begin with all levels of the first image, from large to small. Those of the second image
// follow, and then the points.

// Checks the number of inputs and outputs.
void CheckTensorCounts(CvChecks& checks, uint64_t levels) {
  // The inputs are all levels of the first image, all levels of the second one, the points, and one
  // more tensor, which isn't checked.
  const uint64_t inputs = 2 * levels + 2;
  const auto& layer = checks.layer.qirLayer;
  checks.Need(layer.GetNumInputs() == inputs, "The number of inputs should be: {}, numInputs: {}. ",
              inputs, layer.GetNumInputs());
  checks.Need(layer.GetNumOutputs() == 2, "The number of outputs should be: {}, numOutputs: {}. ",
              2, layer.GetNumOutputs());
}

// Checks that all levels of both images have the type that `depth` stands for. Adds one message at
// most.
void CheckImageTypes(CvChecks& checks, uint32_t levels) {
  const int64_t depth = checks["depth"];
  const bool isDepthSupported = depth == kU8 || depth == kS16;
  for (uint32_t i = 0; i < 2 * levels; ++i) {
    const qir::Shape* image = checks.layer.GetInput(i);
    if (!image || (isDepthSupported && HasDepth(*image, depth))) continue;
    LogError("Input tensor dataType: {}", GetTypeName(image));
    checks.Need(false, "Input tensor dataType does not match current depth:{} ", depth);
    return;
  }
}

// Checks the extents of one level in the pyramids of both images. Input `level` is this level of
// the first image, and input `levels + level` is that of the second image.
void CheckLevelExtents(CvChecks& checks, uint32_t levels, uint32_t level, int64_t height,
                       int64_t width) {
  checks.NeedInputExtents(level, {1, height, width, 1});
  checks.NeedInputExtents(levels + level, {1, height, width, 1});
}

// Checks the extents of an optical flow's images and lists of points. There are two images, each in
// `levels` sizes: level 0 is the image itself, and each further level has half the extents of the
// one before, rounded up.
void CheckImagesAndPoints(CvChecks& checks, uint32_t levels) {
  int64_t width = checks["width"], height = checks["height"];
  CheckLevelExtents(checks, levels, /*level=*/0, height, width);

  // The points come behind all levels of both images. Each has two coordinates.
  const uint32_t pointsInput = 2 * levels;
  const int64_t coordinates = 2 * checks["num_points"];
  checks.NeedInputExtents(pointsInput, {1, 1, 1, coordinates});
  checks.NeedOutputExtents(0, {1, 1, 1, coordinates});

  // The messages about the extents of the smaller levels come last.
  for (uint32_t level = 1; level < levels; ++level) {
    width = (width + 1) / 2;
    height = (height + 1) / 2;
    CheckLevelExtents(checks, levels, level, height, width);
  }
}

}  // namespace

// Checks the number, types and extents of the tensors of qcv_CalcOpticalFlowPyrLK, which finds out
// where points of one image are in the next one. Both images come as pyramids, that is, also in
// half the size, a quarter and so on. Each failed check adds a reason why the DSP can't run the
// operation.
void CheckOpticalFlowTensors(CvChecks& checks) {
  const CvLayer& layer = checks.layer;
  const uint64_t numInputs = layer.qirLayer.GetNumInputs();
  const uint64_t declaredLevels = static_cast<uint32_t>(checks["num_pryLevels"]);
  CheckTensorCounts(checks, declaredLevels);

  // The caller can declare any number of levels, even billions. But each level is an input, so
  // there can't be more levels to check than inputs.
  const uint32_t levels = std::min(declaredLevels, numInputs);
  CheckImageTypes(checks, levels);
  CheckImagesAndPoints(checks, levels);

  const uint32_t pointsInput = 2 * levels;  // behind all levels of both images
  for (const qir::Shape* list : {layer.GetInput(pointsInput), layer.GetOutput(0)}) {
    checks.Need(!list || GetDataTypeSize(list->type) == 4,
                "Elements of points should have 4 bytes: {}. ", GetTypeName(list));
  }

  // The second result has a byte for each point, which tells whether the DSP has found it. The DSP
  // writes all of these bytes, so the tensor needs room for them.
  if (const qir::Shape* foundPoints = layer.GetOutput(1)) {
    const uint64_t size = foundPoints->GetByteSize64().value_or(0);
    checks.Need(static_cast<int64_t>(size) >= checks["num_points"],
                "output[1] should have a byte for each of the {} points: {}. ",
                checks["num_points"], size);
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

  // The image pyramid must have 1 to 10 levels.
  const auto levels = static_cast<uint32_t>(checks["num_pryLevels"]);
  const bool isCountValid =
      checks.Need(levels != 0, "numPryLevels must >= 1: {}. ", levels) &&
      checks.Need(levels <= 10, "Not support number of pyramid > 10: {}. ", levels);
  if (!isCountValid || levels == 1) return;  // a single level is the image itself, of any size

  // The last level must not be too small. The first level is the image itself, and each further one
  // has half the extents of the one before, so the extents of the last one are halved `levels` - 1
  // times. Unlike the extents of the tensors, they are rounded down here.
  constexpr int64_t kMinExtent = 32;
  for (const char* extent : {"width", "height"}) {
    const int64_t extentOfLastLevel = checks[extent] >> (levels - 1);
    checks.Need(extentOfLastLevel >= kMinExtent, "Too many pyramid levels for current {}: {}. ",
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
