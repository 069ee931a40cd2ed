#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

void Check(const QLSTMLayer&, LayerReport&) {}

void Check(const QLSTMV2Layer& layer, LayerReport& report) {
  // Weights of the gates, to the input first, and of the projection.
  for (const uint32_t i : {2, 3, 4, 6, 7, 8, 1, 5, 16}) {
    const Tensor* weights = layer.GetInput(i);
    if (!weights || weights->IsInvalid() || weights->shape.type != DataType::Int8Asymmetric) {
      continue;
    }
    report.NeedInRange("Asymmetric Int8 zeropoint", weights->shape.GetZeroPoint(), 0, 0);
  }
  constexpr std::pair<uint32_t, const char*> kOptional[] = {
      {1, "Input2InputWeight"}, {5, "Recurrent2InputWeight"}, {12, "InputGateBias"},
      {16, "ProjectionWeight"}, {17, "ProjectionBias"},       {20, "InNormWeight"},
      {21, "ForgetNormWeight"}, {22, "CellNormWeight"},       {23, "OutNormWeight"}};
  for (const auto& [i, name] : kOptional) {
    const Tensor* tensor = layer.GetInput(i);
    report.Need(!tensor || !tensor->IsInput(),
                "!qir::isa<qir::Input>(qir.Get{0}()) "
                "Optional tensor {0} should not be a input tensor.",
                name);
  }
}

}  // namespace quiren::vpu
