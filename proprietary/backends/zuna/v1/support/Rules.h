#pragma once

#include "proprietary/backends/zuna/support/SharedRules.h"
#include "proprietary/backends/zuna/v1/support/LayerReport.h"

// Rules for single kinds of layers, and for families of kinds. Each function reports the reasons
// why the accelerator doesn't support `layer`. Overload resolution picks the function for the
// layer's class or for its closest base.
//
// ZunaSupportChecker first checks rules for all layers, such as those for types and extents. The
// functions can rely on these rules, and aren't called for a layer that breaks one. Only the
// functions for DequantizeLayer and RequantizeLayer don't rely on them, and are called anyway.

namespace quiren::zuna::V1_X {

inline void Check(const qir::Layer&, LayerReport&) {}

// ConvolutionRules.cpp
void Check(const qir::Conv2DLayer& layer, LayerReport& report);
void Check(const qir::DepthwiseConv2DLayer& layer, LayerReport& report);
void Check(const qir::GroupConv2DLayer& layer, LayerReport& report);
void Check(const qir::TransposeConv2DLayer& layer, LayerReport& report);
void Check(const qir::Conv3DLayer& layer, LayerReport& report);
void Check(const qir::FullyConnectedLayer& layer, LayerReport& report);
void Check(const qir::QLSTMLayer& layer, LayerReport& report);

// PoolRules.cpp
void Check(const qir::Pool2DBase& layer, LayerReport& report);
void Check(const qir::L2Pool2DLayer& layer, LayerReport& report);
void Check(const qir::Pool3DBase& layer, LayerReport& report);
void Check(const qir::ReduceBase& layer, LayerReport& report);
void Check(const qir::MeanLayer& layer, LayerReport& report);
void Check(const qir::SoftMaxLayer& layer, LayerReport& report);
void Check(const qir::LayerNormLayer& layer, LayerReport& report);
void Check(const qir::InstanceNormLayer& layer, LayerReport& report);

// ElementWiseRules.cpp
void Check(const qir::ActivationBase& layer, LayerReport& report);
void Check(const qir::TanhLayer& layer, LayerReport& report);
void Check(const qir::ClipLayer& layer, LayerReport& report);
void Check(const qir::EluLayer& layer, LayerReport& report);
void Check(const qir::PReluLayer& layer, LayerReport& report);
void Check(const qir::UnaryMathBase& layer, LayerReport& report);
void Check(const qir::PowLayer& layer, LayerReport& report);
void Check(const qir::ChannelWiseBase& layer, LayerReport& report);
void Check(const qir::ElementWiseBase& layer, LayerReport& report);
void Check(const qir::CastLayer& layer, LayerReport& report);
void Check(const qir::DequantizeLayer& layer, LayerReport& report);
void Check(const qir::RequantizeLayer& layer, LayerReport& report);
void Check(const qir::StoreLayer& layer, LayerReport& report);

// MovementRules.cpp
void Check(const qir::ConcatLayer& layer, LayerReport& report);
void Check(const qir::SplitLayer& layer, LayerReport& report);
void Check(const qir::PadLayer& layer, LayerReport& report);
void Check(const qir::MirrorPadLayer& layer, LayerReport& report);
void Check(const qir::SliceLayer& layer, LayerReport& report);
void Check(const qir::StridedSliceLayer& layer, LayerReport& report);
void Check(const qir::PackLayer& layer, LayerReport& report);
void Check(const qir::UnpackLayer& layer, LayerReport& report);
void Check(const qir::TileLayer& layer, LayerReport& report);
void Check(const qir::ReverseLayer& layer, LayerReport& report);
void Check(const qir::SpaceToBatchLayer& layer, LayerReport& report);
void Check(const qir::SpaceToDepthLayer& layer, LayerReport& report);
void Check(const qir::DepthToSpaceLayer& layer, LayerReport& report);
void Check(const qir::ReshapeLayer& layer, LayerReport& report);
void Check(const qir::TransposeLayer& layer, LayerReport& report);
void Check(const qir::ResizeLayer& layer, LayerReport& report);
void Check(const qir::CropAndResizeLayer& layer, LayerReport& report);

// Returns whether a command can hold the factors that bring the layer's operands, or their product,
// to the scale of its result. Always returns true for some layers, such as convolutions, which have
// rules of their own.
bool HasSupportedScales(const qir::Layer& layer);

// Returns whether the layer converts between signed and unsigned asymmetric 8-bit integers.
inline bool ChangesSign(const qir::RequantizeLayer& layer) {
  const qir::DataType from = layer.GetInput(0)->shape.type, to = layer.GetOutput()->shape.type;
  return from != to && GetDataTypeSize(from) == 1 && GetDataTypeSize(to) == 1 &&
         IsAsymmetric(from) && IsAsymmetric(to);
}

}  // namespace quiren::zuna::V1_X
