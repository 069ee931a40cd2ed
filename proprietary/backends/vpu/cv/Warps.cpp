#include "proprietary/backends/vpu/cv/CvChecks.h"
#include "proprietary/backends/vpu/cv/Fields.h"

// Rotations by multiples of 90 degrees, and warps by a matrix. CvEngine.h explains the functions of
// an operation.

namespace quiren::vpu {
namespace {

// The values of the parameter rotate_code.
enum Rotation : int64_t { kClockwise = 0, kHalfTurn = 1, kCounterclockwise = 2 };

// Returns whether the rotation exchanges width and height.
bool IsQuarterTurn(int64_t code) { return code == kClockwise || code == kCounterclockwise; }

// Writes the extents of both images, and the distances between their rows in memory, into the
// parameter record. `width` and `height` are those of the result.
template <typename Params>
void SetExtents(const CvLayer& layer, int64_t width, int64_t height, Params& params) {
  params.srcPitch = layer["src_step"];
  params.srcWidth = layer["src_width"];
  params.srcHeight = layer["src_height"];
  params.dstPitch = layer["dst_step"];
  params.dstWidth = width;
  params.dstHeight = height;
}

}  // namespace

// Checks the number, types and extents of the tensors of qcv_RotateImage. A quarter turn exchanges
// width and height. Each failed check adds a reason why the DSP can't run the operation.
void CheckRotateImageTensors(CvChecks& checks) {
  checks.NeedInputs(1);
  checks.NeedOutputs(1);
  checks.NeedInputAndOutputType("depth", {kU8},
                                "I/O tensor dataType should correspond to depth: {}. ");
  const int64_t width = checks["src_width"], height = checks["src_height"];
  const bool isTurned = IsQuarterTurn(checks["rotate_code"]);
  checks.NeedInputExtents(0, {1, height, width, 1});
  checks.NeedOutputExtents(0, {1, isTurned ? width : height, isTurned ? height : width, 1});
}

// Checks the parameters of qcv_RotateImage. Each failed check adds a reason why the DSP can't run
// the operation.
void CheckRotateImage(CvChecks& checks) {
  checks.NeedEqual("src_step", "src_width");
  checks.NeedOneOf("depth", {kU8}, "Unsupported opencv depth type: {}. ");
  if (!checks.NeedOneOf("rotate_code", {kClockwise, kHalfTurn, kCounterclockwise},
                        "Unsupported rotate_code: {}. ")) {
    return;
  }

  // The step, the distance between two rows in memory, must be the width of the result.
  const int64_t code = checks["rotate_code"];
  const char* extent = IsQuarterTurn(code) ? "src_height" : "src_width";
  checks.Need(checks["dst_step"] == checks[extent],
              "dst_step: {} should be equal to {}: {} for code: {}. ", checks["dst_step"], extent,
              checks[extent], code);
}

// Writes the parameters of qcv_RotateImage into the record of the DSP's command. Logs an error for
// an unknown rotation, but returns true all the same.
bool FillRotateImage(const CvLayer& layer, RotationParams& params) {
  const int64_t code = layer["rotate_code"];
  const int64_t width = layer["src_width"], height = layer["src_height"];
  const bool isTurned = IsQuarterTurn(code);
  SetExtents(layer, isTurned ? height : width, isTurned ? width : height, params);
  const bool isKnown = code >= kClockwise && code <= kCounterclockwise;
  if (!isKnown) LogError("Unknown RotateFlags {}", code);
  params.degree = isKnown ? code : 255;
  return true;
}

// Checks the number, types and extents of the tensors of qcv_WarpAffine and qcv_WarpPerspective.
// The second input is the matrix of the warp.
void CheckWarpTensors(CvChecks& checks) {
  checks.NeedInputs(2);
  checks.NeedOutputs(1);
  const qir::Shape *input = checks.layer.GetInput(0), *matrix = checks.layer.GetInput(1);
  const qir::Shape* output = checks.layer.GetOutput(0);

  // Both images must have the type that `src_type` stands for, and the matrix must be Float32.
  const int64_t type = checks["src_type"];
  const bool isKnown = type == kU8 || type == kS8;
  const auto fits = [&](const qir::Shape& shape) { return isKnown && HasDepth(shape, type); };
  if (input && output && !(fits(*input) && fits(*output))) {
    LogError("Input1 tensor dataType: {}", GetTypeName(input));
    LogError("Output tensor dataType: {}", GetTypeName(output));
    checks.Need(false, "I/O tensor dataType should correspond to src_type: {}. ", type);
  }
  if (matrix && BaseType(matrix->type) != qir::DataType::Float32) {
    LogError("Input2 (Mask) dataType: {}", GetTypeName(matrix));
    checks.Need(false, "Mask dataType should be Floa32. ");
  }

  const int64_t channels = checks.GetTypeChannels();
  checks.NeedInputExtents(0, {1, checks["src_height"], checks["src_width"], channels});
  checks.NeedOutputExtents(0, {1, checks["dst_height"], checks["dst_width"], channels});

  // The matrix of an affine warp has two rows, and that of a perspective one three.
  checks.NeedInputExtents(1, {1, checks.layer.qirLayer.opName == "qcv_WarpAffine" ? 2 : 3, 3, 1});
}

// Checks the parameters of qcv_WarpAffine and qcv_WarpPerspective. Each failed check adds a reason
// why the DSP can't run the operation.
void CheckWarp(CvChecks& checks) {
  checks.NeedEqual("src_step", "src_width");
  checks.NeedEqual("dst_step", "dst_width");
  checks.NeedOneOf("src_type", {kU8}, "Unsupported opencv src_data type: {}. ");
  checks.NeedOneOf("interpolation", {kNearest, kLinear},
                   "Unsupported opencv interpolationflag type: {}. ");
  checks.NeedOneOf("borderType", {kConstantBorder}, "Unsupported opencv border type: {}. ");
  checks.NeedDefaults<double>({"borderValueC2", "borderValueC3", "borderValueC4"}, 0);
}

// Writes the parameters of qcv_WarpAffine or qcv_WarpPerspective into the record of the DSP's
// command. Returns false, and logs an error, if the DSP doesn't support the type of the image.
bool FillWarp(const CvLayer& layer, WarpParams& params) {
  SetExtents(layer, layer["dst_width"], layer["dst_height"], params);
  if (layer["src_type"] != kU8) {
    LogError("Unsupported srcType: {}", layer["src_type"]);
    return false;
  }

  params.elemSize = params.cn = 1;
  const int64_t border = layer["borderType"];
  if (border == kConstantBorder) params.borderValueC1 = layer.GetFloat("borderValueC1");
  params.interpolationType = ConvertInterpolation(layer["interpolation"]);
  params.borderType = ConvertBorderType(border, params.borderValueC1);
  return true;
}

}  // namespace quiren::vpu
