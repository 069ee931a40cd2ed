#include "proprietary/backends/vpu/support/Rules.h"
#include "qir/LayerQueries.h"

namespace quiren::vpu {

using namespace qir;

void Check(const L2NormLayer& layer, LayerReport& report) {
  const Shape& input = report.GetInput();
  report.NeedBytes({&input, &report.GetOutput()});
  // The record doesn't say how the result is quantised.
  report.NeedQuantisation(report.GetOutput(), "output", 1.0f / 128, 128);
  if (!report.NeedConstant(1)) return;
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(1));
  const auto count = report.GetInput(1).GetNumElements();
  if (!report.NeedInRange("axis number", count, 1u, 1u) || axes.empty()) return;
  report.Need(input.GetRank() != 4 || (axes[0] != 0 && axes[0] != -4),
              "false VPU not support L2NormLayer for axis in batch.");
}

namespace {

// Data, gamma and beta
void CheckHalves(LayerReport& report) {
  for (const uint32_t i : {0, 1, 2}) report.NeedType(report.GetInput(i), {DataType::Float16});
  report.NeedType(report.GetOutput(), {DataType::Float16});
  report.NeedConstant(1);
  report.NeedConstant(2);
}

}  // namespace

void Check(const InstanceNormLayer&, LayerReport& report) {
  if (!report.Need(report.hasFpu, "false VPU not support InstanceNormLayer now.")) return;
  CheckHalves(report);
}

void Check(const LayerNormLayer& layer, LayerReport& report) {
  if (report.Need(report.hasFpu, "false VPU not support LayerNormLayer now.")) CheckHalves(report);
  report.Need(GetEpsilon(layer) == 0, "nothing can be added to the variance");
  const Dimensions input = NormalizeTo4D(report.GetInput());
  // Of a pixel, a row and a picture.
  const uint64_t depth = input[3], row = depth * input[2], picture = row * input[1];
  const uint64_t sizes[] = {depth, row, picture};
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
