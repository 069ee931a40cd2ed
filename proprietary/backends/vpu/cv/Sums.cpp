#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/cv/CvChecks.h"
#include "proprietary/backends/vpu/cv/Fields.h"

// Operations that count or sum up pixels: histograms, integral images, the sums of rectangular
// cells, and connected components. CvEngine.h explains the functions of an operation.

namespace quiren::vpu {

// Checks the number, types and extents of the tensors of qcv_CalcHist: an image with one channel,
// and a row that tells how often each value occurs in it. Each failed check adds a reason why the
// DSP can't run the operation.
void CheckCalcHistTensors(CvChecks& checks) {
  checks.NeedInputs(1);
  checks.NeedOutputs(1);
  checks.NeedInputType("src_depth", {kU8},
                       "Input tensor dataType should correspond to src_depth: {}. ");
  checks.NeedOutputType("dst_depth", {kS32},
                        "Output tensor dataType should correspond to dst_depth: {}. ");
  checks.NeedInputExtents(0, {1, checks["height"], checks["width"], 1});
  checks.NeedOutputExtents(0, {1, checks["dim"], checks["histSize"], 1});
}

// Checks the parameters of qcv_CalcHist, which counts how often each value occurs in an image. Each
// failed check adds a reason why the DSP can't run the operation: it supports only 256 counts, for
// 8-bit pixels.
void CheckCalcHist(CvChecks& checks) {
  checks.NeedOneOf("channel", {0}, "Unsupported channel index: {}. ");
  checks.NeedOneOf("src_depth", {kU8}, "Unsupported src_depth: {}. ");
  checks.NeedOneOf("dst_depth", {kS32}, "Unsupported dst_depth: {}. ");
  checks.NeedOneOf("dim", {1}, "Unsupported dim: {}. ");
  checks.NeedOneOf("histSize", {256}, "Unsupported histSize: {}. ");
  const auto low = checks.layer.GetFloat("lowerBound");
  const auto high = checks.layer.GetFloat("upperBound");
  checks.Need(low == 0, "Unsupported lowerBound: {}. ", low);
  checks.Need(high == 256, "Unsupported upperBound: {}. ", high);
  checks.NeedDefaults<bool>({"uniform"}, true);
  checks.NeedDefaults<bool>({"accumulate"}, false);
}

// Writes the parameters of qcv_CalcHist, which counts how often each value occurs in an image, into
// the record of the DSP's command.
bool FillCalcHist(const CvLayer& layer, HistogramParams& params) {
  params.width = layer["width"];
  params.height = layer["height"];
  params.histSize = layer["histSize"];
  params.histDims = layer["dim"];
  params.lowerBound = layer.GetFloat("lowerBound");
  params.upperBound = layer.GetFloat("upperBound");
  return true;
}

// An element of an integral image is the sum of all pixels above and to the left of it. The
// integral image has one row and one column more than the image.

// Checks the number, types and extents of the tensors of qcv_Integral, which computes an integral
// image. Each failed check adds a reason why the DSP can't run the operation.
void CheckIntegralTensors(CvChecks& checks) {
  checks.NeedInputs(1);
  checks.NeedOutputs(1);
  checks.NeedInputType("depth", {kU8}, "Input tensor dataType should correspond to depth: {}. ");
  checks.NeedOutputType("sdepth", {kS32},
                        "Output tensor dataType should correspond to sdepth: {}. ");
  const int64_t width = checks["width"], height = checks["height"], channels = checks["cn"];
  checks.NeedInputExtents(0, {1, height, width, channels});
  checks.NeedOutputExtents(0, {1, height + 1, width + 1, channels});
}

// Checks the parameters of qcv_Integral. Each failed check adds a reason why the DSP can't run the
// operation. The DSP can only add up the pixels themselves (`sum_flag`). It can't add up their
// squares (`sqsum_flag`), or pixels along diagonals (`tilted_flag`).
void CheckIntegral(CvChecks& checks) {
  checks.NeedEqual("src_step", "width");
  checks.NeedEqual("sum_step", "(width + 1)", checks["width"] + 1);

  // `nameInMessage` is the parameter's name, except that messages have always called `sqsum_flag`
  // "squm_flag".
  const auto needFlag = [&](const char* parameter, const char* nameInMessage, bool expected) {
    const bool found = checks.layer.GetBool(parameter);
    checks.Need(found == expected, "VPU Only supports sum mode now. {}: {}", nameInMessage, found);
  };
  needFlag("sum_flag", "sum_flag", true);
  needFlag("sqsum_flag", "squm_flag", false);
  needFlag("tilted_flag", "tilted_flag", false);
  checks.NeedOneOf("depth", {kU8}, "Unsupported opencv depth type: {}. ");
  checks.NeedOneOf("sdepth", {kS32}, "Unsupported opencv sdepth type: {}. ");
  checks.NeedOneChannel();
  checks.NeedDefaults<int64_t>({"sqsum_step", "tilted_step"}, 0);
}

bool FillIntegral(const CvLayer& layer, IntegralParams& params) {
  params.srcWidth = layer["width"];
  params.srcHeight = layer["height"];
  params.srcStride = layer["src_step"];
  params.dstStride = layer["sum_step"];
  params.cn = layer["cn"];
  return true;
}

namespace {

// Checks the number, types and extents of the tensors of an operation that adds up the pixels in
// each cell of an image. `depth` is the type of the input. `edge` is 1 if the input is an integral
// image, which has one row and one column more than the image itself, and else 0.
void CheckCellTensors(CvChecks& checks, CvDepth depth, int64_t edge) {
  checks.NeedInputs(1);
  checks.NeedOutputs(1);
  checks.NeedInputType("src_depth", {depth},
                       "Input tensor dataType should correspond to src_depth: {}. ");
  checks.NeedOutputType("sum_depth", {kS32},
                        "Output tensor dataType should correspond to sum_depth: {}. ");
  const int64_t width = checks["width"], height = checks["height"], channels = checks["cn"];
  checks.NeedInputExtents(0, {1, height, width, channels});
  checks.NeedOutputExtents(0, {1, DivOrZero(height - edge, checks["cell_height"]),
                               DivOrZero(width - edge, checks["cell_width"]), channels});
}

// In the functions below, `edge` is how many more rows and columns the input has than the image: 1
// for an integral image, else 0.

// Returns the text that stands for the image's width or height in messages. `extent` is "width" or
// "height", the name of the parameter that has this extent of the input. If the input is an
// integral image, `edge` is 1, and the text is "(width - 1)" or "(height - 1)".
std::string GetExtentName(const std::string& extent, int64_t edge) {
  return edge ? "(" + extent + " - 1)" : extent;
}

// Requires that the image consists of whole cells along one axis. `extent` and `cellExtent` are the
// names of two parameters: "width" and "cell_width", or "height" and "cell_height".
void NeedWholeCells(CvChecks& checks, const char* extent, const char* cellExtent, int64_t edge) {
  const int64_t imageSize = checks[extent] - edge, cellSize = checks[cellExtent];
  const bool isDivisible = cellSize > 0 && imageSize % cellSize == 0;
  checks.Need(isDivisible, "{}: {} should be divisble by {}: {}. ", GetExtentName(extent, edge),
              imageSize, cellExtent, cellSize);
}

// Requires that the rows of the result lie one behind the other in memory: the distance between
// them is the number of cells in a row.
void NeedSumStep(CvChecks& checks, int64_t edge) {
  const int64_t cellsInRow = DivOrZero(checks["width"] - edge, checks["cell_width"]);
  const std::string formula = "(" + GetExtentName("width", edge) + " / cell_width)";
  checks.NeedEqual("sum_step", formula.c_str(), cellsInRow);
}

// Checks the parameters of an operation that adds up the pixels in each cell of an image. Each
// failed check adds a reason why the DSP can't run the operation. `depth` is the type that the
// input must have, and `edge` is 1 if the input is an integral image, else 0.
void CheckCells(CvChecks& checks, CvDepth depth, int64_t edge) {
  checks.NeedEqual("src_step", "width");
  NeedSumStep(checks, edge);
  NeedWholeCells(checks, "width", "cell_width", edge);
  NeedWholeCells(checks, "height", "cell_height", edge);
  checks.NeedOneOf("src_depth", {depth}, "Unsupported opencv src_depth type: {}. ");
  checks.NeedOneOf("sum_depth", {kS32}, "Unsupported opencv sum_depth type: {}. ");
  checks.NeedOneChannel();
}

}  // namespace

void CheckCellBasedSumTensors(CvChecks& checks) { CheckCellTensors(checks, kU8, /*edge=*/0); }
void CheckCellBasedSum(CvChecks& checks) { CheckCells(checks, kU8, /*edge=*/0); }

// Always fails: the DSP has no command for this operation. CVAdaptionPass replaces it by two other
// operations.
bool FillCellBasedSum(const CvLayer&, NoParams&) {
  LogWarning("This OP should be seperate into 2 OPs: Integral and CellBasedSumExtract");
  return false;
}

void CheckCellBasedSumExtractTensors(CvChecks& checks) {
  CheckCellTensors(checks, kS32, /*edge=*/1);
}
void CheckCellBasedSumExtract(CvChecks& checks) { CheckCells(checks, kS32, /*edge=*/1); }

// Writes the parameters of qcv_CellBasedSumExtract, which computes the sums of cells from an
// integral image, into the record of the DSP's command. Returns false, and logs an error, if a type
// isn't kS32.
bool FillCellBasedSumExtract(const CvLayer& layer, CellSumParams& params) {
  params.srcWidth = layer["width"];
  params.srcHeight = layer["height"];
  params.srcStride = layer["src_step"];
  params.dstStride = layer["sum_step"];
  params.cn = layer["cn"];
  params.cellWidth = layer["cell_width"];
  params.cellHeight = layer["cell_height"];
  params.srcKernelType = params.dstKernelType = kS32;
  for (const char* depth : {"src_depth", "sum_depth"}) {
    if (layer[depth] == kS32) continue;
    LogError("Unsupported {}: {}", depth, layer[depth]);
    return false;
  }
  return true;
}

// Checks the number, types and extents of the tensors of qcv_ConnectedComponent, which gives all
// pixels of a connected region the same number.
void CheckConnectedComponentTensors(CvChecks& checks) {
  checks.NeedInputs(1, "Should have {} input, numInputs(): {}. ");
  checks.NeedOutputs(1, "Should have {} output, numOutputs(): {}. ");

  // The messages of this operation show depths as unsigned numbers.
  const auto srcDepth = static_cast<uint32_t>(checks["src_depth"]);
  const auto dstDepth = static_cast<uint32_t>(checks["dst_depth"]);
  checks.NeedInputType(
      "src_depth", {kU8},
      fmt::format("Input tensor dataType does not match current src_depth:{} ", srcDepth));
  checks.NeedOutputType(
      "dst_depth", {kU16},
      fmt::format("Output tensor dataType does not match current dst_depth:{} ", dstDepth));
  checks.NeedInputAndOutputExtents({1, checks["src_height"], checks["src_width"], checks["cn"]});
}

// Checks the parameters of qcv_ConnectedComponent. Each failed check adds a reason why the DSP
// can't run the operation.
void CheckConnectedComponent(CvChecks& checks) {
  checks.NeedEqual("src_step", "src_width", "should equal to");
  checks.NeedEqual("dst_step", "src_width", "should equal to");
  checks.Need(checks["src_depth"] == kU8, "Unsupported opencv src_depth type: {}. ",
              static_cast<uint32_t>(checks["src_depth"]));
  checks.Need(checks["dst_depth"] == kU16, "Unsupported opencv dst_depth type: {}. ",
              static_cast<uint32_t>(checks["dst_depth"]));
  checks.NeedOneChannel();
  checks.Need(ConvertConnectivity(checks["connectivity"]) >= 0, "Unsupported connectivity: {}. ",
              checks["connectivity"]);
}

bool FillConnectedComponent(const CvLayer& layer, ComponentParams& params) {
  params.srcWidth = layer["src_width"];
  params.srcHeight = layer["src_height"];
  params.srcStride = layer["src_step"];
  params.dstStride = layer["dst_step"];
  params.connectivityType = ConvertConnectivity(layer["connectivity"]);
  return true;
}

}  // namespace quiren::vpu
