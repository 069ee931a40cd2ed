#include "proprietary/backends/vpu/support/Rules.h"
#include "qir/LayerQueries.h"

namespace quiren::vpu {

using namespace qir;

// Adds to `report` why the DSP can't compute the layer, if it can't. It can normalise only one
// axis, and not the batch.
void Check(const L2NormLayer& layer, LayerReport& report) {
  const Shape& input = report.GetInput();
  report.Need8Bit({&input, &report.GetOutput()});

  // The DSP's command has no scale and no zero point for the result: the DSP always uses these.
  report.NeedQuantisation(report.GetOutput(), "output", 1.0f / 128, /*zeroPointOfUInt8=*/128);
  constexpr uint32_t kAxes = 1;
  if (!report.NeedConstant(kAxes)) return;
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(kAxes));
  const auto count = report.GetInput(kAxes).GetNumElements();
  if (!report.NeedInRange("axis number", count, 1u, 1u) || axes.empty()) return;
  // Only in a tensor of four axes is the first one the batch. In a smaller one, it is a row, a
  // column or a channel.
  const bool hasBatch = input.GetRank() == 4;
  const bool isFirstAxis = axes[0] == 0 || axes[0] == -4;
  report.Need(!hasBatch || !isFirstAxis, "false VPU not support L2NormLayer for axis in batch.");
}

namespace {

// Checks that all tensors are Float16, and that the operands gamma and beta, which follow the
// normalisation as factors and summands, are constant.
void CheckFloat16(LayerReport& report) {
  enum Operand : uint32_t { kInput, kGamma, kBeta };
  for (const uint32_t i : {kInput, kGamma, kBeta}) {
    report.NeedType(report.GetInput(i), {DataType::Float16});
  }
  report.NeedType(report.GetOutput(), {DataType::Float16});
  report.NeedConstant(kGamma);
  report.NeedConstant(kBeta);
}

}  // namespace

void Check(const InstanceNormLayer&, LayerReport& report) {
  if (!report.Need(report.hasFpu, "false VPU not support InstanceNormLayer now.")) return;
  CheckFloat16(report);
}

namespace {

// The values of `beginNormAxis` and `beginParamsAxis` that the DSP supports.
enum LayerNormAxis : int32_t { kPixel = -1, kRow = -2, kImage = -3 };

bool IsLayerNormAxis(int32_t axis) { return kImage <= axis && axis <= kPixel; }

// Returns how many elements a pixel, a row or an image of the tensor has.
uint64_t CountElementsOf(int32_t axis, const Dimensions& nhwc) {
  const uint64_t pixel = nhwc[3], row = pixel * nhwc[2], image = row * nhwc[1];
  return axis == kPixel ? pixel : axis == kRow ? row : image;
}

// Returns what a reason calls this number of elements.
const char* GetSizeName(int32_t axis) {
  return axis == kPixel ? "inputDepth"
         : axis == kRow ? "inputWidth * inputDepth"
                        : "inputHeight * inputWidth * inputDepth";
}

}  // namespace

// Adds to `report` why the DSP can't compute the layer, if it can't. The layer normalises each
// pixel, each row or each image by itself, as `beginNormAxis` tells. Then it multiplies the
// elements by gamma, which has a factor for each element of a pixel, a row or an image, as
// `beginParamsAxis` tells.
void Check(const LayerNormLayer& layer, LayerReport& report) {
  if (report.Need(report.hasFpu, "false VPU not support LayerNormLayer now.")) CheckFloat16(report);
  report.Need(GetEpsilon(layer) == 0, "nothing can be added to the variance");

  const int32_t normAxis = layer.beginNormAxis, paramsAxis = layer.beginParamsAxis;
  report.Need(IsLayerNormAxis(paramsAxis), "false Invalid beginParmAxis = {}", paramsAxis);
  if (!report.Need(IsLayerNormAxis(normAxis), "false Invalid beginNormAxis = {}", normAxis)) return;

  // What is normalised together has to fit into the DSP's local memory, beside gamma. If the axis
  // of gamma is invalid, the layer is refused in any case. It is still checked without gamma, since
  // the log should have all reasons.
  const Dimensions input = NormalizeTo4D(report.GetInput());
  const uint64_t normalised = CountElementsOf(normAxis, input);
  const uint64_t gamma = IsLayerNormAxis(paramsAxis) ? CountElementsOf(paramsAxis, input) : 0;
  const uint64_t needed = (normalised + gamma) * GetDataTypeSize(report.GetInput().type);
  report.Need(needed <= report.bankSize,
              "({} + gammaSize) * elemSize <= bankSizeAvail Input tile + gamma physical size "
              "larger than localMem size is not supported.",
              GetSizeName(normAxis));
}

}  // namespace quiren::vpu
