#pragma once

#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/support/LayerReport.h"

// Rules for single kinds that all generations have.

namespace quiren::zuna {

// Whether the engine can move the window, or covers the whole picture. `canCascade`: windows that
// it can't move are made of others.
void CheckWindow(const qir::Pool2DBase& layer, LayerReport& report, const PoolingLimits& limits);
void CheckWindow(const qir::L2Pool2DLayer& layer, LayerReport& report, const PoolingLimits& limits);
void CheckWindow(const qir::Pool3DBase& layer, LayerReport& report, const PoolingLimits& limits,
                 bool canCascade);

// The padding, the extents of the result, and how far windows reach beyond the picture.
void CheckWindow(const qir::TransposeConv2DLayer& layer, LayerReport& report);

// Functions of whole rows.
void CheckRows(const qir::SoftMaxLayer& layer, LayerReport& report);
void CheckRows(const qir::LayerNormLayer& layer, LayerReport& report);

// Extents of what a cell hands on to its next step.
void CheckStates(const qir::QLSTMLayer& layer, LayerReport& report);

// What constant operands may say.
void CheckMovement(const qir::MirrorPadLayer& layer, LayerReport& report);
void CheckMovement(const qir::StridedSliceLayer& layer, LayerReport& report);
void CheckMovement(const qir::ReverseLayer& layer, LayerReport& report);
void CheckBoxes(const qir::CropAndResizeLayer& layer, LayerReport& report);

}  // namespace quiren::zuna
