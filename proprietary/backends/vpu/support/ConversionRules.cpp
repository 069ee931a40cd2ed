#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

// Takes the numbers as they are stored: Int8 would be seen after it was moved to UInt8.
void Check(const CastLayer& layer, LayerReport& report) {
  constexpr DataType kTypes[] = {DataType::UInt8Asymmetric, DataType::Int32};
  report.NeedType(report.GetOutput(), kTypes);
  report.NeedType(report.GetInput(), kTypes);
  report.Need(!layer.GetInput(0)->IsConstant(),
              "!qir::isa<qir::Constant>(input) Disallow input as constant");
}

void Check(const QuantizeLayer&, LayerReport& report) {
  report.NeedType(report.GetInput(), {DataType::Float16});
  report.NeedType(report.GetOutput(), kBytes);
  report.NeedSameExtents();
  report.Need(report.GetOutput().GetScale() > 0,
              "output4D.GetScale() > 0.f output scale must be greater than 0");
}

void Check(const DequantizeLayer&, LayerReport& report) {
  const Shape& input = report.GetInput();
  report.NeedType(input, kBytes);
  report.NeedType(report.GetOutput(), {DataType::Float16});
  report.Need(input.GetScale() > 0, "input4D.GetScale() > 0.f Input scale must be greater than 0");
  report.Need(!input.IsPerChannelQuantized(),
              "!qir.GetInput()->IsPerChannelQuant() Per-channel quantization is unsupported");
}

void Check(const RequantizeLayer&, LayerReport& report) {
  if (!report.NeedType(report.GetInput(), kBytes)) return;
  if (report.GetInput().type == DataType::UInt8Asymmetric) {
    report.NeedType(report.GetOutput(), kBytes);
  } else {
    report.NeedType(report.GetOutput(), {DataType::UInt8Asymmetric});
  }
}

}  // namespace quiren::vpu
