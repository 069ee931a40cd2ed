#include <llvm/ADT/STLExtras.h>

#include <vector>

#include "proprietary/backends/vpu/cv/CvChecks.h"
#include "proprietary/backends/vpu/cv/Fields.h"

// Conversions between RGB and YUV 4:2:0. A YUV image consists of the luma Y and of the chroma U and
// V, which have half its width and height. Planar images ("420p") have a tensor for each of U and
// V. Semi-planar ones ("420sp") have one in which U and V take turns. CvEngine.h explains the
// functions of an operation.

namespace quiren::vpu {
namespace {

// The properties of the conversion that a layer asks for. The name of the operation tells them.
struct Conversion {
  explicit Conversion(const CvLayer& layer)
      : name(layer.qirLayer.opName),
        toYuv(name.starts_with("qcv_RGB")),
        isPlanar(name.find("420sp") == name.npos) {}

  const std::string& name;
  bool toYuv, isPlanar;
};

// The conversions that the DSP can compute. The index of a row is the parameter `cvtMode`, and
// `dspMode` is the DSP's number for the conversion.
constexpr struct {
  std::string_view operation;
  uint8_t rgbChannels, dspMode;
} kModes[] = {
    {"qcv_RGB2YUV420p", 3, 0},  {"qcv_RGB2YUV420p", 3, 0},  {"qcv_RGB2YUV420sp", 3, 1},
    {"qcv_RGB2YUV420sp", 3, 1}, {"qcv_YUV420p2RGB", 3, 2},  {"qcv_YUV420p2RGB", 3, 2},
    {"qcv_YUV420sp2RGB", 3, 3}, {"qcv_YUV420sp2RGB", 3, 3}, {"qcv_YUV420sp2RGB", 3, 4},
    {"qcv_YUV420sp2RGB", 3, 4}, {"qcv_RGB2YUV420sp", 4, 6}, {"qcv_YUV420sp2RGB", 4, 8},
};

// Returns whether the parameter `cvtMode` has a value that belongs to this operation.
bool HasMode(const Conversion& conversion, int64_t mode) {
  return mode >= 0 && mode < int64_t{std::size(kModes)} &&
         kModes[mode].operation == conversion.name;
}

// The shapes of the inputs or of the outputs that a conversion needs. A missing tensor has nullptr.
using Shapes = std::vector<const qir::Shape*>;

// Returns the types of the tensors for the log, for example "Y: UInt8, UV: UInt8".
std::string ListTypes(const Shapes& shapes) {
  if (shapes.size() == 1) return std::string(GetTypeName(shapes[0]));
  const char* const names[] = {"Y", shapes.size() == 2 ? "UV" : "U", "V"};
  std::string text;
  for (size_t i = 0; i < shapes.size(); ++i) {
    text += fmt::format("{}{}: {}", i ? ", " : "", names[i], GetTypeName(shapes[i]));
  }
  return text;
}

// Checks that all tensors have 8-bit unsigned elements, and that the parameter `depth` is kU8,
// which stands for this type. Otherwise logs the types of the tensors, and adds a message to
// `checks.reasons`.
void CheckTypes(CvChecks& checks, const Shapes& inputs, const Shapes& outputs) {
  const auto isMissing = [](const qir::Shape* shape) { return !shape; };
  const auto isByte = [](const qir::Shape* shape) { return HasDepth(*shape, kU8); };
  // Skip this check if a tensor is missing. NeedInputs() and NeedOutputs() check how many tensors
  // there are.
  if (llvm::any_of(inputs, isMissing) || llvm::any_of(outputs, isMissing)) return;
  const bool areBytes = llvm::all_of(inputs, isByte) && llvm::all_of(outputs, isByte);
  if (checks["depth"] == kU8 && areBytes) return;
  LogError("Input tensor dataType: {}", ListTypes(inputs));
  LogError("Output tensor dataType: {}", ListTypes(outputs));
  checks.Need(false, "I/O tensor dataType should correspond to depth: {}. ", checks["depth"]);
}

// Checks the height, width and channels of input `i` of a semi-planar conversion. The tensor must
// have exactly `width` columns, but can have more than `minHeight` rows.
void CheckSemiPlanarInput(CvChecks& checks, uint32_t i, int64_t minHeight, int64_t width,
                          int64_t channels) {
  enum Axis { kHeight = 1, kWidth = 2, kChannels = 3 };
  const qir::Shape* shape = checks.layer.GetInput(i);
  if (!shape) return;

  // A tensor with another rank isn't an image. All of its extents count as 0.
  const bool isImage = shape->GetRank() == 4;
  const int64_t tensorChannels = isImage ? shape->dims()[kChannels] : 0;
  const int64_t tensorWidth = isImage ? shape->dims()[kWidth] : 0;
  const int64_t tensorHeight = isImage ? shape->dims()[kHeight] : 0;

  checks.Need(tensorChannels == channels, "Channel of input[{}] should be {}. ", i, channels);
  checks.Need(tensorWidth == width, "Width of input[{}] should be {}. ", i, width);

  // `minHeight` comes from a parameter of the caller, so it can be negative.
  const bool isHighEnough = minHeight >= 0 && tensorHeight >= minHeight;
  checks.Need(isHighEnough, "Height of input[{}] should be at least {}. ", i, minHeight);
}

// Checks the extents of the tensors of a planar conversion: of the RGB image, and of Y, U and V. U
// and V have half the rows and half the columns.
void CheckPlanarExtents(CvChecks& checks, bool toYuv) {
  const int64_t height = checks["height"], width = checks["width"];
  const CvChecks::Extents rgb = {1, height, width, checks["rgbCn"]};
  const CvChecks::Extents luma = {1, height, width, 1};
  const CvChecks::Extents chroma = {1, height / 2, width / 2, 1};
  if (toYuv) {
    checks.NeedInputExtents(0, rgb);
    checks.NeedOutputExtents(0, luma);
    checks.NeedOutputExtents(1, chroma);
    checks.NeedOutputExtents(2, chroma);
  } else {
    checks.NeedInputExtents(0, luma);
    checks.NeedInputExtents(1, chroma);
    checks.NeedInputExtents(2, chroma);
    checks.NeedOutputExtents(0, rgb);
  }
}

// Checks the extents of the tensors of a semi-planar conversion: the RGB image, Y, and a tensor
// with U and V. The latter has half the rows of Y, but as many columns, because U and V take turns
// in each row.
void CheckSemiPlanarExtents(CvChecks& checks, bool toYuv) {
  const int64_t height = checks["height"], channels = checks["rgbCn"];

  // The steps are the widths of the tensors. An image can be narrower than its tensor.
  const int64_t inputWidth = checks["src_step"], outputWidth = checks["dst_step"];

  // Inputs have a check of their own, because they can have more rows than the image. Outputs must
  // have exactly these extents.
  if (toYuv) {
    CheckSemiPlanarInput(checks, 0, height, inputWidth, channels);
    checks.NeedOutputExtents(0, {1, height, outputWidth, 1});
    checks.NeedOutputExtents(1, {1, height / 2, outputWidth, 1});
  } else {
    CheckSemiPlanarInput(checks, 0, height, inputWidth, /*channels=*/1);
    CheckSemiPlanarInput(checks, 1, height / 2, inputWidth, /*channels=*/1);
    checks.NeedOutputExtents(0, {1, height, outputWidth, channels});
  }
}

// Checks `src_step` and `dst_step`, the distances between two rows in memory, in pixels. They must
// be at least as large as the width of the image.
void CheckSteps(CvChecks& checks, bool isPlanar) {
  for (const char* step : {"src_step", "dst_step"}) {
    const bool isWide = checks.FitsStep("width", step);
    checks.Need(isWide, "{}: {} should be greater than or equal to width: {}. ", step, checks[step],
                checks["width"]);
    // The rows of a planar image must have no gaps between them, so the step must be exactly the
    // width. If `isWide` is false, the check above has already added a message.
    if (isWide && isPlanar) checks.NeedEqual(step, "width");
  }
}

// Checks that the operation supports the parameter `cvtMode`, and that the RGB image has the right
// number of channels.
void CheckModeAndChannels(CvChecks& checks, const Conversion& conversion) {
  const int64_t mode = checks["cvtMode"], channels = checks["rgbCn"];

  // The colour standard that belongs to the mode. Only the message needs it, and calls it "spec".
  const auto standard = static_cast<uint32_t>(ConvertCvtColorMode(mode));
  const bool isModeSupported =
      checks.Need(HasMode(conversion, mode), "Unsupported cvtMode : {} of {} for spec : {}. ", mode,
                  conversion.name, standard);

  // A planar conversion always needs three channels. A semi-planar one needs three or four: its
  // mode tells how many, if it is a supported one.
  if (conversion.isPlanar) {
    checks.Need(channels == 3, "Unsupported number of channels: {}. ", channels);
  } else if (isModeSupported) {
    checks.Need(channels == kModes[mode].rgbChannels,
                "Unsupported number of channels: {} for cvtMode: {}. ", channels, mode);
  }
}

// Writes into the record how far the rows of each tensor are apart in memory, in columns.
void SetPitches(const CvLayer& layer, const Conversion& conversion, ColorConversionParams& params) {
  const auto inputStep = static_cast<uint32_t>(layer["src_step"]);
  const auto outputStep = static_cast<uint32_t>(layer["dst_step"]);
  const uint32_t yuvStep = conversion.toYuv ? outputStep : inputStep;
  params.pitchRgb = conversion.toYuv ? inputStep : outputStep;
  params.pitchY = yuvStep;

  // In a planar image, the rows of U and V are half as long as those of Y.
  params.pitchUV = conversion.isPlanar ? yuvStep / 2 : yuvStep;
}

}  // namespace

// Checks the number, types and extents of the tensors of a colour conversion. The RGB image is one
// tensor. The YUV image has a tensor for Y (the luma), and one or two for U and V (the chroma).
void CheckCvtColorTensors(CvChecks& checks) {
  const Conversion conversion(checks.layer);
  const uint32_t planes = conversion.isPlanar ? 3 : 2;
  const uint32_t inputCount = conversion.toYuv ? 1 : planes;
  const uint32_t outputCount = conversion.toYuv ? planes : 1;
  checks.NeedInputs(inputCount);
  checks.NeedOutputs(outputCount, "Should have {} output, but get numOutputs: {}. ");

  Shapes inputs, outputs;
  for (uint32_t i = 0; i < inputCount; ++i) inputs.push_back(checks.layer.GetInput(i));
  for (uint32_t i = 0; i < outputCount; ++i) outputs.push_back(checks.layer.GetOutput(i));
  CheckTypes(checks, inputs, outputs);

  if (conversion.isPlanar) {
    CheckPlanarExtents(checks, conversion.toYuv);
  } else {
    CheckSemiPlanarExtents(checks, conversion.toYuv);
  }
}

// Checks the parameters of a colour conversion. Each failed check adds a reason why the DSP can't
// run it.
void CheckCvtColor(CvChecks& checks) {
  const Conversion conversion(checks.layer);
  CheckSteps(checks, conversion.isPlanar);
  CheckModeAndChannels(checks, conversion);
  checks.NeedOneOf("depth", {kU8}, "Unsupported opencv depth: {}. ");

  // Two by two pixels share one value of U and one of V, so both extents must be even.
  for (const char* extent : {"width", "height"}) {
    checks.Need(checks[extent] % 2 == 0 && checks[extent] != 0,
                "Unsupported {}: {}, must be an even value. ", extent, checks[extent]);
  }
}

// Writes the parameters of a colour conversion into the record of the DSP's command. Returns false,
// and logs an error, if the operation doesn't support the parameter `cvtMode`.
bool FillCvtColor(const CvLayer& layer, ColorConversionParams& params) {
  const Conversion conversion(layer);
  params.width = layer["width"];
  params.height = layer["height"];
  params.rgbCn = layer["rgbCn"];

  // `cvtMode` stands for both a conversion and a colour standard. The record has a field for each.
  const int64_t cvtMode = layer["cvtMode"];
  params.spec = ConvertCvtColorMode(cvtMode);  // the colour standard
  if (!HasMode(conversion, cvtMode)) {
    LogError("Unknown convert mode of {}, cvtMode: {}", conversion.name, cvtMode);
    return false;
  }
  params.mode = kModes[cvtMode].dspMode;  // the conversion

  SetPitches(layer, conversion, params);
  params.elemSize = layer["depth"] == kU8 ? 1 : 0;  // in bytes; CheckCvtColor() allows only kU8
  return true;
}

}  // namespace quiren::vpu
