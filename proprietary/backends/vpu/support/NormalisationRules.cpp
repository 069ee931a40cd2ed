#include "proprietary/backends/vpu/support/Rules.h"
#include "qir/LayerQueries.h"

namespace quiren::vpu {

using namespace qir;

void Check(const L2NormLayer& layer, LayerReport& report) {
  const Shape& input = report.GetInput();
  report.Need8Bit({&input, &report.GetOutput()});
  // The record has no scale and no zero point for the result: the DSP always uses the same ones.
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

// All tensors have to be Float16, and gamma and beta have to be constant.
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

void Check(const LayerNormLayer& layer, LayerReport& report) {
  if (report.Need(report.hasFpu, "false VPU not support LayerNormLayer now.")) CheckFloat16(report);
  report.Need(GetEpsilon(layer) == 0, "nothing can be added to the variance");

  // The layer normalises the last axis, the last two or the last three: each pixel, each row or
  // each image. Together with gamma, one of them has to fit the DSP's local memory.
  const Dimensions input = NormalizeTo4D(report.GetInput());
  const uint64_t pixel = input[3], row = pixel * input[2], image = row * input[1];
  const uint64_t sizes[] = {pixel, row, image};
  constexpr const char* kNames[] = {"inputDepth", "inputWidth * inputDepth",
                                    "inputHeight * inputWidth * inputDepth"};
  const auto isAxis = [](int32_t axis) { return -3 <= axis && axis <= -1; };
  const int32_t normAxis = layer.beginNormAxis, paramsAxis = layer.beginParamsAxis;
  report.Need(isAxis(paramsAxis), "false Invalid beginParmAxis = {}", paramsAxis);
  if (!report.Need(isAxis(normAxis), "false Invalid beginNormAxis = {}", normAxis)) return;
  const uint64_t gamma = isAxis(paramsAxis) ? sizes[-1 - paramsAxis] : 0;
  const uint64_t needed = (sizes[-1 - normAxis] + gamma) * GetDataTypeSize(report.GetInput().type);
  report.Need(needed <= report.bankSize,
              "({} + gammaSize) * elemSize <= bankSizeAvail Input tile + gamma physical size "
              "larger than localMem size is not supported.",
              kNames[-1 - normAxis]);
}

}  // namespace quiren::vpu
