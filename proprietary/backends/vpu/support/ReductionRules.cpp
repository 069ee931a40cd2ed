#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

void Check(const ArgMinMaxBase&, LayerReport& report) {
  report.NeedType(report.GetOutput(), {DataType::Int32});
  report.NeedType(report.GetInput(), kBytes);
}

void Check(const SumLayer&, LayerReport& report) {
  report.NeedBytes({&report.GetOutput(), &report.GetInput()});
  report.NeedConstant(1);
}

}  // namespace quiren::vpu
