#include <algorithm>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/WindowFit.h"
#include "proprietary/backends/zuna/v1/support/Rules.h"

// Rules for pools, and for layers that reduce or normalise whole axes.

namespace quiren::zuna::V1_X {

using namespace qir;
using compiler::TargetId;

namespace {

// The axes before a reduced one become the batch of the command, which can't be larger than 255.
void CheckReducedAxes(const ReduceBase& layer, LayerReport& report) {
  const Shape& in = report.in;
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(1));
  const int32_t rank = in.GetRank();
  uint64_t batch = 1;
  for (int32_t i = 0; i < rank; ++i) {
    if (llvm::is_contained(axes, i) || llvm::is_contained(axes, i - rank)) {
      report.Need(batch < 256, "The size before reduced axis {} cannot exceed 255", i);
    } else {
      batch *= in[i];
    }
  }
}

}  // namespace

void Check(const Pool2DBase& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  CheckWindow(layer, report, PoolWindowLimits);
}
void Check(const L2Pool2DLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  CheckWindow(layer, report, PoolWindowLimits);
}
// A larger window can be replaced by several smaller ones, except for averages.
void Check(const Pool3DBase& layer, LayerReport& report) {
  CheckWindow(layer, report, PoolWindowLimits, /*canCascade=*/!layer.Is<AvgPool3DLayer>());
}

void Check(const ReduceBase& layer, LayerReport& report) {
  constexpr uint32_t kFewChannels = 4;  // up to this number, tensors have a layout of their own
  if (report.target < TargetId::ZUNA_2_0 &&
      !report.Need(report.out.Back() > kFewChannels,
                   "The output channel cannot less equal than 4")) {
    return;
  }
  CheckReducedAxes(layer, report);
}

void Check(const MeanLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  const auto& expansion = report.GetExpansion();
  if (!expansion) {
    const auto dims = TryNormalizeTo4D(report.in);
    constexpr uint32_t kMaxPixels = 262144;
    if (dims && uint64_t{(*dims)[Dimensions::H]} * (*dims)[Dimensions::W] > kMaxPixels) {
      return report.Reject("The H * W should be less than {}.", kMaxPixels);
    }
    report.Reject("This Mean cannot be mapped to AvgPooling.");
    report.Reject("Support axis on height and width, [1, 2] with 4D input.");
    if (report.target >= TargetId::ZUNA_2_0) {
      report.Reject("Support axis on channel, [3] with 4D input.");
    }
    return;
  }
  report.NeedReshapes("Mean", /*batchLimit=*/65535);
}

void Check(const SoftMaxLayer& layer, LayerReport& report) {
  if (!report.Need(report.target >= TargetId::ZUNA_2_0,
                   "SoftMax is supported for ZUNA 2.0 and later.")) {
    return;
  }
  report.NeedBatchBelow256(layer.GetInput(0));
  CheckRows(layer, report);
}

void Check(const LayerNormLayer& layer, LayerReport& report) {
  if (!report.Need(report.target >= TargetId::ZUNA_2_0,
                   "LayerNorm is supported for ZUNA 2.0 and later.")) {
    return;
  }
  report.NeedBatchBelow256(layer.GetInput(0));
  CheckRows(layer, report);
}

void Check(const InstanceNormLayer& layer, LayerReport& report) {
  if (!report.Need(report.target >= TargetId::ZUNA_2_0,
                   "InstanceNorm is supported for ZUNA 2.0 and later.")) {
    return;
  }
  report.NeedBatchBelow256(layer.GetInput(0));
  report.Need(report.in.type == report.out.type, "");
}

}  // namespace quiren::zuna::V1_X
