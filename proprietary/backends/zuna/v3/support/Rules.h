#pragma once

#include "proprietary/backends/zuna/v3/support/LayerReport.h"

// The rules that decide whether ZUNA 3.0 can run a layer, for single kinds of layers and for
// families of kinds. Each function records in `report` which rules the layer breaks. The function
// for the most derived class is called: an L2Pool2DLayer, for example, is also a Pool2DBase, but
// only the function for L2Pool2DLayer checks it. These functions are only called for layers that
// satisfy LayerReport::CheckCommonRules.

namespace quiren::zuna::V3_0 {

// Checks nothing, for kinds of layers without rules of their own.
inline void Check(const qir::Layer&, LayerReport&) {}

// Defined in ConvolutionRules.cpp:
void Check(const qir::Conv2DLayer& layer, LayerReport& report);
void Check(const qir::DepthwiseConv2DLayer& layer, LayerReport& report);
void Check(const qir::GroupConv2DLayer& layer, LayerReport& report);
void Check(const qir::TransposeConv2DLayer& layer, LayerReport& report);
void Check(const qir::Conv3DLayer& layer, LayerReport& report);
void Check(const qir::FullyConnectedLayer& layer, LayerReport& report);
void Check(const qir::QLSTMLayer& layer, LayerReport& report);

// Defined in ElementWiseRules.cpp:
void Check(const qir::ReLULayer& layer, LayerReport& report);
void Check(const qir::ReLU1Layer& layer, LayerReport& report);
void Check(const qir::ReLU6Layer& layer, LayerReport& report);
void Check(const qir::SigmoidLayer& layer, LayerReport& report);
void Check(const qir::TanhLayer& layer, LayerReport& report);
void Check(const qir::ClipLayer& layer, LayerReport& report);
void Check(const qir::PReluLayer& layer, LayerReport& report);
void Check(const qir::HardSwishLayer& layer, LayerReport& report);
void Check(const qir::StoreLayer& layer, LayerReport& report);
void Check(const qir::ElementWiseBase& layer, LayerReport& report);
void Check(const qir::ChannelWiseBase& layer, LayerReport& report);
void Check(const qir::UnaryMathBase& layer, LayerReport& report);
void Check(const qir::PowLayer& layer, LayerReport& report);
void Check(const qir::CastLayer& layer, LayerReport& report);
void Check(const qir::RequantizeLayer& layer, LayerReport& report);

// Defined in WindowRules.cpp:
void Check(const qir::Pool2DBase& layer, LayerReport& report);
void Check(const qir::L2Pool2DLayer& layer, LayerReport& report);
void Check(const qir::Pool3DBase& layer, LayerReport& report);
void Check(const qir::ReduceBase& layer, LayerReport& report);
void Check(const qir::SoftMaxLayer& layer, LayerReport& report);
void Check(const qir::LayerNormLayer& layer, LayerReport& report);
void Check(const qir::ResizeLayer& layer, LayerReport& report);
void Check(const qir::CropAndResizeLayer& layer, LayerReport& report);

// Defined in MovementRules.cpp:
void Check(const qir::DepthToSpaceLayer& layer, LayerReport& report);
void Check(const qir::SpaceToDepthLayer& layer, LayerReport& report);
void Check(const qir::SpaceToBatchLayer& layer, LayerReport& report);
void Check(const qir::ReshapeLayer& layer, LayerReport& report);
void Check(const qir::ReverseLayer& layer, LayerReport& report);
void Check(const qir::MirrorPadLayer& layer, LayerReport& report);
void Check(const qir::StridedSliceLayer& layer, LayerReport& report);
void Check(const qir::TileLayer& layer, LayerReport& report);
void Check(const qir::TransposeLayer& layer, LayerReport& report);

}  // namespace quiren::zuna::V3_0
