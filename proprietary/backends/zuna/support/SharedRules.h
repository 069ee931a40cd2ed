#pragma once

#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/support/LayerReport.h"

// Rules for single kinds of layers that hold on all ZUNA generations. Each function checks some of
// them, and records in `report` which ones the layer breaks.

namespace quiren::zuna {

// The pooling engine must be able to move the window over the feature map, or to cover the whole
// feature map with it. `limits` says which windows it takes. Larger windows are allowed, too, where
// rewrites may replace them by several smaller ones: for 2-D max and min pools with a stride of 1,
// and for 3-D pools if `canCascade`. A window of one pixel can have any stride.
void CheckWindow(const qir::Pool2DBase& layer, LayerReport& report, const PoolingLimits& limits);
void CheckWindow(const qir::L2Pool2DLayer& layer, LayerReport& report, const PoolingLimits& limits);
void CheckWindow(const qir::Pool3DBase& layer, LayerReport& report, const PoolingLimits& limits,
                 bool canCascade);

// Checks the padding, and the height and the width of the result.
void CheckWindow(const qir::TransposeConv2DLayer& layer, LayerReport& report);

// Softmax and layer normalisation must work on the last axis, have at most 65,535 pixels in the
// whole batch, and keep the base type. Normally, a softmax also has a limit for the scale of its
// input.
void CheckRows(const qir::SoftMaxLayer& layer, LayerReport& report);
void CheckRows(const qir::LayerNormLayer& layer, LayerReport& report);

// The states and outputs of a recurrent layer must have one row for each element of the batch, and
// one column for each cell.
void CheckStates(const qir::QLSTMLayer& layer, LayerReport& report);

// Checks the constant operands that say which elements these layers move, and where.
void CheckMovement(const qir::MirrorPadLayer& layer, LayerReport& report);
void CheckMovement(const qir::StridedSliceLayer& layer, LayerReport& report);
void CheckMovement(const qir::ReverseLayer& layer, LayerReport& report);
void CheckBoxes(const qir::CropAndResizeLayer& layer, LayerReport& report);

}  // namespace quiren::zuna
