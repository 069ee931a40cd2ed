#pragma once

#include "qir/derivation/Checks.h"

// The rules by which DeriveOutputShapes computes the extents of a layer's results. Each rule is a
// function `DeriveExtents`, for a kind of layer or for a family of kinds. Its parameter `inputs`
// holds the extents of the layer's operands. This project doesn't build if a kind has no rule.

namespace quiren::qir::derivation {

// ShapeDerivation.cpp
ResultExtents DeriveExtents(const CompositeLayer& layer, InputExtents inputs);

// The result of these layers is as large as operand 0.
inline ResultExtents DeriveExtents(const ActivationBase&, InputExtents inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline ResultExtents DeriveExtents(const UnaryMathBase&, InputExtents inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline ResultExtents DeriveExtents(const LogicalNotLayer&, InputExtents inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline ResultExtents DeriveExtents(const PowLayer&, InputExtents inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline ResultExtents DeriveExtents(const LRNLayer&, InputExtents inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline ResultExtents DeriveExtents(const QuantizeLayer&, InputExtents inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline ResultExtents DeriveExtents(const DequantizeLayer&, InputExtents inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline ResultExtents DeriveExtents(const RequantizeLayer&, InputExtents inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline ResultExtents DeriveExtents(const CastLayer&, InputExtents inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline ResultExtents DeriveExtents(const IdentityLayer&, InputExtents inputs) {
  return MakeResults({ToExtents(inputs[0])});
}

// These layers have no results.
inline ResultExtents DeriveExtents(const UpdateInputLayer&, InputExtents) {
  return MakeResults({});
}
inline ResultExtents DeriveExtents(const OutputLayer&, InputExtents) { return MakeResults({}); }
inline ResultExtents DeriveExtents(const WaitLayer&, InputExtents) { return MakeResults({}); }
inline ResultExtents DeriveExtents(const WakeLayer&, InputExtents) { return MakeResults({}); }
inline ResultExtents DeriveExtents(const NopLayer&, InputExtents) { return MakeResults({}); }

// Deriving the extents of the results isn't supported for these layers.
inline ResultExtents DeriveExtents(const ControlFlowBase& layer, InputExtents) {
  return RefuseToDerive(layer);
}
inline ResultExtents DeriveExtents(const TileLayer& layer, InputExtents) {
  return RefuseToDerive(layer);
}
inline ResultExtents DeriveExtents(const FillLayer& layer, InputExtents) {
  return RefuseToDerive(layer);
}
inline ResultExtents DeriveExtents(const AfbcCompressLayer& layer, InputExtents) {
  return RefuseToDerive(layer);
}
inline ResultExtents DeriveExtents(const AfbcDecompressLayer& layer, InputExtents) {
  return RefuseToDerive(layer);
}
inline ResultExtents DeriveExtents(const CustomBase& layer, InputExtents) {
  return RefuseToDerive(layer);
}
inline ResultExtents DeriveExtents(const UnknownLayer& layer, InputExtents) {
  return RefuseToDerive(layer);
}

// ElementWiseRules.cpp
ResultExtents DeriveExtents(const TwoOperandLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const ChannelWiseBase& layer, InputExtents inputs);
ResultExtents DeriveExtents(const ChannelWiseMulAddLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const SelectLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const InitOnceLayer& layer, InputExtents inputs);

// ReductionRules.cpp
ResultExtents DeriveExtents(const SoftMaxLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const LogSoftMaxLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const ArgMinMaxBase& layer, InputExtents inputs);
ResultExtents DeriveExtents(const ReduceBase& layer, InputExtents inputs);
ResultExtents DeriveExtents(const TopKLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const L2NormLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const InstanceNormLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const LayerNormLayer& layer, InputExtents inputs);

// ConvolutionRules.cpp
ResultExtents DeriveExtents(const Conv2DBase& layer, InputExtents inputs);
ResultExtents DeriveExtents(const Conv3DLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const Pool2DBase& layer, InputExtents inputs);
ResultExtents DeriveExtents(const Pool3DBase& layer, InputExtents inputs);
ResultExtents DeriveExtents(const FullyConnectedLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const BatchMatMulLayer& layer, InputExtents inputs);

// MovementRules.cpp
ResultExtents DeriveExtents(const ConcatLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const PackLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const UnpackLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const SplitLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const ReshapeLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const TransposeLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const ReverseLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const GatherLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const ChannelShuffleLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const SliceLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const StridedSliceLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const PadBase& layer, InputExtents inputs);

// BlockRules.cpp
ResultExtents DeriveExtents(const BatchToSpaceLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const SpaceToBatchLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const DepthToSpaceLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const SpaceToDepthLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const BayerToRGBLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const RGBToBayerLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const LoadLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const StoreLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const RelayoutLayer& layer, InputExtents inputs);

// DetectionRules.cpp
ResultExtents DeriveExtents(const BoxNmsLimitLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const GenerateProposalsLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const BboxTransformLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const HeatmapMaxKeyLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const RoiAlignLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const ResizeLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const CropAndResizeLayer& layer, InputExtents inputs);

// RecurrentRules.cpp
ResultExtents DeriveExtents(const LSTMLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const QLSTMLayer& layer, InputExtents inputs);
ResultExtents DeriveExtents(const QLSTMV2Layer& layer, InputExtents inputs);

}  // namespace quiren::qir::derivation
