#include "proprietary/backends/vpu/support/Rules.h"
#include "qir/LayerQueries.h"

namespace quiren::vpu {

using namespace qir;

void Check(const BatchToSpaceLayer& layer, LayerReport& report) {
  report.NeedConstant(1);
  report.NeedBytes({&report.GetOutput(), &report.GetInput()});
  const Tensor* crops = layer.GetInput(2);
  if (!crops || crops->IsInvalid() || !report.NeedConstant(2)) return;
  report.Need(!HasNonZeroData(*AsConstant(crops)),
              "noCrops(*qir.GetCrops()) non-zero crops are unsupported");
}

void Check(const ChannelShuffleLayer&, LayerReport& report) {
  report.NeedBytes({&report.GetOutput(), &report.GetInput()});
}

void Check(const ConcatLayer& layer, LayerReport& report) {
  report.NeedType(report.GetOutput(), kBytes);
  for (const InputLink& input : layer.GetInputs()) {
    if (!report.NeedType(input.Get()->shape, kBytes)) break;
  }
  report.NeedInRange("input number", layer.GetNumInputs(), 1u, 6u);
}

void Check(const PadLayer& layer, LayerReport& report) {
  report.NeedBytes({&report.GetOutput(), &report.GetInput()});
  report.NeedConstant(1);
  const Tensor* value = layer.GetInput(2);
  if (value && !value->IsInvalid()) report.NeedConstant(2);
}

void Check(const ReshapeLayer&, LayerReport& report) {
  report.NeedBytes({&report.GetOutput(), &report.GetInput()});
}

void Check(const SliceLayer&, LayerReport& report) {
  report.NeedBytes({&report.GetOutput(), &report.GetInput()});
  report.NeedSameQuantisation();
}

}  // namespace quiren::vpu
