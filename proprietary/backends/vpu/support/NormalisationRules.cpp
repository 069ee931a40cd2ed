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
  report.NeedQuantisation(report.GetOutput(), "output", 1.0f / 128, 128);
  constexpr uint32_t kAxes = 1;
  if (!report.NeedConstant(kAxes)) return;
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(kAxes));
  const auto count = report.GetInput(kAxes).GetNumElements();
  if (!report.NeedInRange("axis number", count, 1u, 1u) || axes.empty()) return;
  report.Need(input.GetRank() != 4 || (axes[0] != 0 && axes[0] != -4),
              "false VPU not support L2NormLayer for axis in batch.");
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

// Adds to `report` why the DSP can't compute the layer, if it can't. The layer normalises the last
// axis, the last two or the last three: each pixel, each row or each image. Then it multiplies the
// elements by gamma, which can also belong to a pixel, a row or an image.
void Check(const LayerNormLayer& layer, LayerReport& report) {
  if (report.Need(report.hasFpu, "false VPU not support LayerNormLayer now.")) CheckFloat16(report);
  report.Need(GetEpsilon(layer) == 0, "nothing can be added to the variance");

  // What is normalised together has to fit into the DSP's local memory, beside gamma. The axes -1,
  // -2 and -3 stand for a pixel, a row and an image.
  const Dimensions input = NormalizeTo4D(report.GetInput());
  const uint64_t pixel = input[3], row = pixel * input[2], image = row * input[1];
  const uint64_t sizes[] = {pixel, row, image};
  constexpr const char* kNames[] = {"inputDepth", "inputWidth * inputDepth",
                                    "inputHeight * inputWidth * inputDepth"};
  const auto isAxis = [](int32_t axis) { return -3 <= axis && axis <= -1; };
  const auto getIndex = [](int32_t axis) { return -1 - axis; };  // -1 is at index 0 of both arrays
  const int32_t normAxis = layer.beginNormAxis, paramsAxis = layer.beginParamsAxis;
  report.Need(isAxis(paramsAxis), "false Invalid beginParmAxis = {}", paramsAxis);
  if (!report.Need(isAxis(normAxis), "false Invalid beginNormAxis = {}", normAxis)) return;

  // How many elements gamma has, and how many bytes it needs together with what is normalised.
  const uint64_t gamma = isAxis(paramsAxis) ? sizes[getIndex(paramsAxis)] : 0;
  const uint64_t needed =
      (sizes[getIndex(normAxis)] + gamma) * GetDataTypeSize(report.GetInput().type);
  report.Need(needed <= report.bankSize,
              "({} + gammaSize) * elemSize <= bankSizeAvail Input tile + gamma physical size "
              "larger than localMem size is not supported.",
              kNames[getIndex(normAxis)]);
}

}  // namespace quiren::vpu
