#include <algorithm>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/WindowFit.h"
#include "proprietary/backends/zuna/v1/support/Rules.h"

// Checks whether the accelerator supports pools, and layers that reduce or normalise whole axes.

namespace quiren::zuna::V1_X {

using namespace qir;
using compiler::TargetId;

namespace {

// The axes are reduced one after the other, usually by pools. All axes before the reduced one form
// the batch of the pool. Rejects the layer if such a batch would be larger than 255.
void CheckReducedAxes(const ReduceBase& layer, LayerReport& report) {
  constexpr uint32_t kAxes = 1;  // operand
  const Shape& input = report.input;
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(kAxes));
  const int32_t rank = input.GetRank();

  // The product of the extents before axis `i`. Axes that have been reduced don't count, since they
  // have only a single element left.
  uint64_t batch = 1;
  for (int32_t i = 0; i < rank; ++i) {
    // The layer may count axes from the end, by negative numbers.
    const bool isReduced = llvm::is_contained(axes, i) || llvm::is_contained(axes, i - rank);
    if (isReduced) {
      report.Need(batch < 256, "The size before reduced axis {} cannot exceed 255", i);
    } else {
      batch *= input[i];
    }
  }
}

// Rejects a mean that no average pool can replace, and tells the caller why.
void RejectMean(LayerReport& report) {
  constexpr uint32_t kMaxPixels = 262144;
  const auto dims = TryNormalizeTo4D(report.input);
  if (dims && uint64_t{(*dims)[Dimensions::H]} * (*dims)[Dimensions::W] > kMaxPixels) {
    return report.Reject("The H * W should be less than {}.", kMaxPixels);
  }
  report.Reject("This Mean cannot be mapped to AvgPooling.");
  report.Reject("Support axis on height and width, [1, 2] with 4D input.");
  if (report.target >= TargetId::ZUNA_2_0) {
    report.Reject("Support axis on channel, [3] with 4D input.");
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

// A pool whose window is too large can be replaced by several pools with smaller windows, unless it
// is an average pool.
void Check(const Pool3DBase& layer, LayerReport& report) {
  CheckWindow(layer, report, PoolWindowLimits, /*canCascade=*/!layer.Is<AvgPool3DLayer>());
}

// Records in `report` why the accelerator can't run a reduction, if it can't. A reduction replaces
// all elements along an axis by a single one, such as their sum.
void Check(const ReduceBase& layer, LayerReport& report) {
  constexpr uint32_t kFewChannels = 4;  // up to this number, tensors can have another layout
  if (report.target < TargetId::ZUNA_2_0 &&
      !report.Need(report.output.Back() > kFewChannels,
                   "The output channel cannot less equal than 4")) {
    return;
  }
  CheckReducedAxes(layer, report);
}

// Records in `report` why the accelerator can't compute a mean, if it can't. Average pools must
// replace the mean, and often need reshapes around them.
void Check(const MeanLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  const bool canBeReplaced = report.GetExpansion().has_value();
  if (!canBeReplaced) return RejectMean(report);
  report.NeedReshapes("Mean", /*batchLimit=*/65535);
}

// Records in `report` why the accelerator can't compute a softmax, if it can't.
void Check(const SoftMaxLayer& layer, LayerReport& report) {
  if (!report.Need(report.target >= TargetId::ZUNA_2_0,
                   "SoftMax is supported for ZUNA 2.0 and later.")) {
    return;
  }
  report.NeedBatchBelow256(layer.GetInput(0));
  CheckRows(layer, report);
}

// Records in `report` why the accelerator can't compute a layer normalisation, if it can't.
void Check(const LayerNormLayer& layer, LayerReport& report) {
  if (!report.Need(report.target >= TargetId::ZUNA_2_0,
                   "LayerNorm is supported for ZUNA 2.0 and later.")) {
    return;
  }
  report.NeedBatchBelow256(layer.GetInput(0));
  CheckRows(layer, report);
}

// Records in `report` why the accelerator can't compute an instance normalisation, if it can't.
void Check(const InstanceNormLayer& layer, LayerReport& report) {
  if (!report.Need(report.target >= TargetId::ZUNA_2_0,
                   "InstanceNorm is supported for ZUNA 2.0 and later.")) {
    return;
  }
  report.NeedBatchBelow256(layer.GetInput(0));
  report.Need(report.input.type == report.output.type, "");
}

}  // namespace quiren::zuna::V1_X
