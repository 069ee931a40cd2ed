#include <algorithm>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/WindowFit.h"
#include "proprietary/backends/zuna/v1/support/Rules.h"

// Windows that are moved over a picture, and what is worked out over whole axes.

namespace quiren::zuna::V1_X {

using namespace qir;
using compiler::TargetId;

namespace {

// Nothing is against the reductions of most axes, but what lies before them is counted in a batch.
void CheckReducedAxes(const ReduceBase& layer, LayerReport& report) {
  const Shape& in = report.in;
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(1));
  const int32_t rank = in.GetRank();
  uint64_t before = 1;
  for (int32_t i = 0; i < rank; ++i) {
    if (llvm::is_contained(axes, i) || llvm::is_contained(axes, i - rank)) {
      report.Need(before < 256, "The size before reduced axis {} cannot exceed 255", i);
    } else {
      before *= in[i];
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
// Larger windows are made of smaller ones, but for averages.
void Check(const Pool3DBase& layer, LayerReport& report) {
  CheckWindow(layer, report, PoolWindowLimits, /*canCascade=*/!layer.Is<AvgPool3DLayer>());
}

void Check(const ReduceBase& layer, LayerReport& report) {
  if (report.target < TargetId::ZUNA_2_0 &&
      !report.Need(report.out.Back() > 4, "The output channel cannot less equal than 4")) {
    return;
  }
  CheckReducedAxes(layer, report);
}

void Check(const MeanLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  const auto& expansion = report.GetExpansion();
  if (!expansion) {
    const auto picture = TryNormalizeTo4D(report.in);
    constexpr uint32_t kMostPixels = 262144;
    if (picture && uint64_t{(*picture)[1]} * (*picture)[2] > kMostPixels) {
      return report.Reject("The H * W should be less than {}.", kMostPixels);
    }
    report.Reject("This Mean cannot be mapped to AvgPooling.");
    report.Reject("Support axis on height and width, [1, 2] with 4D input.");
    if (report.target >= TargetId::ZUNA_2_0) {
      report.Reject("Support axis on channel, [3] with 4D input.");
    }
    return;
  }
  report.NeedReshapes("Mean", 65535);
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
