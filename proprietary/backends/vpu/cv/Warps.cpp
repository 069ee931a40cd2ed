#include <algorithm>
#include <cmath>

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

namespace {

// Checks that both images of a warp have the type that `src_type` stands for, and that this type
// has 8 bits. Does nothing if an image is missing.
void CheckImagesOfWarp(CvChecks& checks, const qir::Shape* input, const qir::Shape* output) {
  if (!input || !output) return;

  // Images of the type kS8 pass this check, but CheckWarp() refuses them.
  const int64_t type = checks["src_type"];
  const bool is8Bit = type == kU8 || type == kS8;
  if (is8Bit && HasDepth(*input, type) && HasDepth(*output, type)) return;
  LogError("Input1 tensor dataType: {}", GetTypeName(input));
  LogError("Output tensor dataType: {}", GetTypeName(output));
  checks.Need(false, "I/O tensor dataType should correspond to src_type: {}. ", type);
}

// Checks that the matrix of a warp has the type Float32. The messages call the matrix a mask.
void CheckMatrixOfWarp(CvChecks& checks, const qir::Shape* matrix) {
  if (!matrix || BaseType(matrix->type) == qir::DataType::Float32) return;
  LogError("Input2 (Mask) dataType: {}", GetTypeName(matrix));
  checks.Need(false, "Mask dataType should be Floa32. ");
}

// Returns whether the DSP can warp an image by the matrix, which needs the inverse. `elements` are
// the rows of the matrix one after another: two for an affine warp, three for a perspective one.
bool HasInverse(llvm::ArrayRef<float> elements) {
  double matrix[] = {0, 0, 0, 0, 0, 0, 0, 0, 1};  // an affine warp has this third row
  std::ranges::copy(elements, matrix);
  const auto& [a, b, c, d, e, f, g, h, i] = matrix;
  const double determinant = a * (e * i - f * h) + b * (f * g - d * i) + c * (d * h - e * g);
  return determinant != 0 && std::isfinite(determinant);
}

}  // namespace

// Checks the number, types and extents of the tensors of qcv_WarpAffine and qcv_WarpPerspective.
// The second input is the matrix of the warp.
void CheckWarpTensors(CvChecks& checks) {
  enum Input : uint32_t { kImage, kMatrix };
  checks.NeedInputs(2);
  checks.NeedOutputs(1);
  CheckImagesOfWarp(checks, checks.layer.GetInput(kImage), checks.layer.GetOutput(0));
  CheckMatrixOfWarp(checks, checks.layer.GetInput(kMatrix));

  const int64_t channels = checks.GetTypeChannels();
  checks.NeedInputExtents(kImage, {1, checks["src_height"], checks["src_width"], channels});
  checks.NeedOutputExtents(0, {1, checks["dst_height"], checks["dst_width"], channels});

  // The matrix has two rows for an affine warp, and three rows for a perspective warp.
  const int64_t matrixRows = checks.layer.qirLayer.opName == "qcv_WarpAffine" ? 2 : 3;
  checks.NeedInputExtents(kMatrix, {1, matrixRows, 3, 1});

  // If the matrix is an input of the network, the DSP checks it.
  if (!checks.layer.GetInput(kMatrix)) return;
  const auto matrix = qir::GetConstantValues<float>(checks.layer.qirLayer.GetInput(kMatrix));
  const bool isKnown = std::ssize(matrix) == matrixRows * 3;
  checks.Need(!isKnown || HasInverse(matrix), "The mask has no inverse. ");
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
  params.interpolationType = ConvertInterpolation(layer["interpolation"]);

  // A constant border is the value that the DSP reads beyond the edges of the image. The DSP has
  // one border type for the value 0, and another one for all other values.
  const int64_t border = layer["borderType"];
  if (border == kConstantBorder) params.borderValueC1 = layer.GetFloat("borderValueC1");
  params.borderType = ConvertBorderType(border, params.borderValueC1);
  return true;
}

}  // namespace quiren::vpu
