#pragma once

#include "qir/derivation/Steps.h"

// The rules for deriving shapes: a function `Derive` for each kind of layer, or one for a family
// whose kinds have the same rules. It computes the extents of the layer's results from `inputs`,
// those of its operands. The compiler reports a kind without rules as an error.

namespace quiren::qir::derivation {

// ShapeDerivation.cpp
Results Derive(const CompositeLayer& layer, Inputs inputs);

// The result is as large as operand 0.
inline Results Derive(const ActivationBase&, Inputs inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline Results Derive(const UnaryMathBase&, Inputs inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline Results Derive(const LogicalNotLayer&, Inputs inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline Results Derive(const PowLayer&, Inputs inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline Results Derive(const LRNLayer&, Inputs inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline Results Derive(const QuantizeLayer&, Inputs inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline Results Derive(const DequantizeLayer&, Inputs inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline Results Derive(const RequantizeLayer&, Inputs inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline Results Derive(const CastLayer&, Inputs inputs) {
  return MakeResults({ToExtents(inputs[0])});
}
inline Results Derive(const IdentityLayer&, Inputs inputs) {
  return MakeResults({ToExtents(inputs[0])});
}

// These layers have no results.
inline Results Derive(const UpdateInputLayer&, Inputs) { return MakeResults({}); }
inline Results Derive(const OutputLayer&, Inputs) { return MakeResults({}); }
inline Results Derive(const WaitLayer&, Inputs) { return MakeResults({}); }
inline Results Derive(const WakeLayer&, Inputs) { return MakeResults({}); }
inline Results Derive(const NopLayer&, Inputs) { return MakeResults({}); }

// The results of these layers can't be derived.
inline Results Derive(const ControlFlowBase& layer, Inputs) { return RefuseToDerive(layer); }
inline Results Derive(const TileLayer& layer, Inputs) { return RefuseToDerive(layer); }
inline Results Derive(const FillLayer& layer, Inputs) { return RefuseToDerive(layer); }
inline Results Derive(const AfbcCompressLayer& layer, Inputs) { return RefuseToDerive(layer); }
inline Results Derive(const AfbcDecompressLayer& layer, Inputs) { return RefuseToDerive(layer); }
inline Results Derive(const CustomBase& layer, Inputs) { return RefuseToDerive(layer); }
inline Results Derive(const UnknownLayer& layer, Inputs) { return RefuseToDerive(layer); }

// ElementWiseRules.cpp
Results Derive(const TwoOperandLayer& layer, Inputs inputs);
Results Derive(const ChannelWiseBase& layer, Inputs inputs);
Results Derive(const ChannelWiseMulAddLayer& layer, Inputs inputs);
Results Derive(const SelectLayer& layer, Inputs inputs);
Results Derive(const InitOnceLayer& layer, Inputs inputs);

// ReductionRules.cpp
Results Derive(const SoftMaxLayer& layer, Inputs inputs);
Results Derive(const LogSoftMaxLayer& layer, Inputs inputs);
Results Derive(const ArgMinMaxBase& layer, Inputs inputs);
Results Derive(const ReduceBase& layer, Inputs inputs);
Results Derive(const TopKLayer& layer, Inputs inputs);
Results Derive(const L2NormLayer& layer, Inputs inputs);
Results Derive(const InstanceNormLayer& layer, Inputs inputs);
Results Derive(const LayerNormLayer& layer, Inputs inputs);

// ConvolutionRules.cpp
Results Derive(const Conv2DBase& layer, Inputs inputs);
Results Derive(const Conv3DLayer& layer, Inputs inputs);
Results Derive(const Pool2DBase& layer, Inputs inputs);
Results Derive(const Pool3DBase& layer, Inputs inputs);
Results Derive(const FullyConnectedLayer& layer, Inputs inputs);
Results Derive(const BatchMatMulLayer& layer, Inputs inputs);

// MovementRules.cpp
Results Derive(const ConcatLayer& layer, Inputs inputs);
Results Derive(const PackLayer& layer, Inputs inputs);
Results Derive(const UnpackLayer& layer, Inputs inputs);
Results Derive(const SplitLayer& layer, Inputs inputs);
Results Derive(const ReshapeLayer& layer, Inputs inputs);
Results Derive(const TransposeLayer& layer, Inputs inputs);
Results Derive(const ReverseLayer& layer, Inputs inputs);
Results Derive(const GatherLayer& layer, Inputs inputs);
Results Derive(const ChannelShuffleLayer& layer, Inputs inputs);
Results Derive(const SliceLayer& layer, Inputs inputs);
Results Derive(const StridedSliceLayer& layer, Inputs inputs);
Results Derive(const PadBase& layer, Inputs inputs);

// BlockRules.cpp
Results Derive(const BatchToSpaceLayer& layer, Inputs inputs);
Results Derive(const SpaceToBatchLayer& layer, Inputs inputs);
Results Derive(const DepthToSpaceLayer& layer, Inputs inputs);
Results Derive(const SpaceToDepthLayer& layer, Inputs inputs);
Results Derive(const BayerToRGBLayer& layer, Inputs inputs);
Results Derive(const RGBToBayerLayer& layer, Inputs inputs);
Results Derive(const LoadLayer& layer, Inputs inputs);
Results Derive(const StoreLayer& layer, Inputs inputs);
Results Derive(const RelayoutLayer& layer, Inputs inputs);

// DetectionRules.cpp
Results Derive(const BoxNmsLimitLayer& layer, Inputs inputs);
Results Derive(const GenerateProposalsLayer& layer, Inputs inputs);
Results Derive(const BboxTransformLayer& layer, Inputs inputs);
Results Derive(const HeatmapMaxKeyLayer& layer, Inputs inputs);
Results Derive(const RoiAlignLayer& layer, Inputs inputs);
Results Derive(const ResizeLayer& layer, Inputs inputs);
Results Derive(const CropAndResizeLayer& layer, Inputs inputs);

// RecurrentRules.cpp
Results Derive(const LSTMLayer& layer, Inputs inputs);
Results Derive(const QLSTMLayer& layer, Inputs inputs);
Results Derive(const QLSTMV2Layer& layer, Inputs inputs);

}  // namespace quiren::qir::derivation
