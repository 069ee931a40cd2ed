/*
 * Decides whether the DSP can run layers that convert data between types, by adding a reason to
 * the report for each condition that isn't met.
 */
#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

// A cast converts the stored numbers, without regard to scale and zero point. Int8 isn't supported:
// the command of a cast would treat such data as UInt8.
void Check(const CastLayer& layer, LayerReport& report) {
  constexpr DataType kTypes[] = {DataType::UInt8Asymmetric, DataType::Int32};
  report.NeedType(report.GetOutput(), kTypes);
  report.NeedType(report.GetInput(), kTypes);
  report.Need(!layer.GetInput(0)->IsConstant(),
              "!qir::isa<qir::Constant>(input) Disallow input as constant");
}

void Check(const QuantizeLayer&, LayerReport& report) {
  report.NeedType(report.GetInput(), {DataType::Float16});
  report.NeedType(report.GetOutput(), k8BitTypes);
  report.NeedSameExtents();
  // Quantizing divides real numbers by this scale, so 0 would give no usable result.
  report.Need(report.GetOutput().GetScale() > 0,
              "output4D.GetScale() > 0.f output scale must be greater than 0");
}

void Check(const DequantizeLayer&, LayerReport& report) {
  const Shape& input = report.GetInput();
  report.NeedType(input, k8BitTypes);
  report.NeedType(report.GetOutput(), {DataType::Float16});
  report.Need(input.GetScale() > 0, "input4D.GetScale() > 0.f Input scale must be greater than 0");
  report.Need(!input.IsPerChannelQuantized(),
              "!qir.GetInput()->IsPerChannelQuant() Per-channel quantization is unsupported");
}

void Check(const RequantizeLayer&, LayerReport& report) {
  // The types allowed for the output depend on the input's type, so a wrong input ends the check
  // here.
  if (!report.NeedType(report.GetInput(), k8BitTypes)) return;
  // UInt8 can become any of the 8-bit types, but the others can only become UInt8. For example, a
  // change of scale from Int8 to Int8 is rejected, even though both types have 8 bits.
  if (report.GetInput().type == DataType::UInt8Asymmetric) {
    report.NeedType(report.GetOutput(), k8BitTypes);
  } else {
    report.NeedType(report.GetOutput(), {DataType::UInt8Asymmetric});
  }
}

}  // namespace quiren::vpu
