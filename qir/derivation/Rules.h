#pragma once

#include "qir/derivation/Steps.h"

// One `Derive` for each kind of layer, or for a family whose kinds have the same rules. `in` holds
// the extents of each operand. A kind that has neither doesn't compile.

namespace quiren::qir::derivation {

// ShapeDerivation.cpp
Results Derive(const CompositeLayer& layer, Inputs in);

// Their result is as large as operand 0.
inline Results Derive(const ActivationBase&, Inputs in) { return Answer({Wide(in[0])}); }
inline Results Derive(const UnaryMathBase&, Inputs in) { return Answer({Wide(in[0])}); }
inline Results Derive(const LogicalNotLayer&, Inputs in) { return Answer({Wide(in[0])}); }
inline Results Derive(const PowLayer&, Inputs in) { return Answer({Wide(in[0])}); }
inline Results Derive(const LRNLayer&, Inputs in) { return Answer({Wide(in[0])}); }
inline Results Derive(const QuantizeLayer&, Inputs in) { return Answer({Wide(in[0])}); }
inline Results Derive(const DequantizeLayer&, Inputs in) { return Answer({Wide(in[0])}); }
inline Results Derive(const RequantizeLayer&, Inputs in) { return Answer({Wide(in[0])}); }
inline Results Derive(const CastLayer&, Inputs in) { return Answer({Wide(in[0])}); }
inline Results Derive(const IdentityLayer&, Inputs in) { return Answer({Wide(in[0])}); }

// These have no result.
inline Results Derive(const UpdateInputLayer&, Inputs) { return Answer({}); }
inline Results Derive(const OutputLayer&, Inputs) { return Answer({}); }
inline Results Derive(const WaitLayer&, Inputs) { return Answer({}); }
inline Results Derive(const WakeLayer&, Inputs) { return Answer({}); }
inline Results Derive(const NopLayer&, Inputs) { return Answer({}); }

// Nobody can tell before they run.
inline Results Derive(const ControlFlowBase& layer, Inputs) { return Refuse(layer); }
inline Results Derive(const TileLayer& layer, Inputs) { return Refuse(layer); }
inline Results Derive(const FillLayer& layer, Inputs) { return Refuse(layer); }
inline Results Derive(const AfbcCompressLayer& layer, Inputs) { return Refuse(layer); }
inline Results Derive(const AfbcDecompressLayer& layer, Inputs) { return Refuse(layer); }
inline Results Derive(const CustomBase& layer, Inputs) { return Refuse(layer); }
inline Results Derive(const UnknownLayer& layer, Inputs) { return Refuse(layer); }

// ElementWiseRules.cpp
Results Derive(const TwoOperandLayer& layer, Inputs in);
Results Derive(const ChannelWiseBase& layer, Inputs in);
Results Derive(const ChannelWiseMulAddLayer& layer, Inputs in);
Results Derive(const SelectLayer& layer, Inputs in);
Results Derive(const InitOnceLayer& layer, Inputs in);

// ReductionRules.cpp
Results Derive(const SoftMaxLayer& layer, Inputs in);
Results Derive(const LogSoftMaxLayer& layer, Inputs in);
Results Derive(const ArgMinMaxBase& layer, Inputs in);
Results Derive(const ReduceBase& layer, Inputs in);
Results Derive(const TopKLayer& layer, Inputs in);
Results Derive(const L2NormLayer& layer, Inputs in);
Results Derive(const InstanceNormLayer& layer, Inputs in);
Results Derive(const LayerNormLayer& layer, Inputs in);

// ConvolutionRules.cpp
Results Derive(const Conv2DBase& layer, Inputs in);
Results Derive(const Conv3DLayer& layer, Inputs in);
Results Derive(const Pool2DBase& layer, Inputs in);
Results Derive(const Pool3DBase& layer, Inputs in);
Results Derive(const FullyConnectedLayer& layer, Inputs in);
Results Derive(const BatchMatMulLayer& layer, Inputs in);

// MovementRules.cpp
Results Derive(const ConcatLayer& layer, Inputs in);
Results Derive(const PackLayer& layer, Inputs in);
Results Derive(const UnpackLayer& layer, Inputs in);
Results Derive(const SplitLayer& layer, Inputs in);
Results Derive(const ReshapeLayer& layer, Inputs in);
Results Derive(const TransposeLayer& layer, Inputs in);
Results Derive(const ReverseLayer& layer, Inputs in);
Results Derive(const GatherLayer& layer, Inputs in);
Results Derive(const ChannelShuffleLayer& layer, Inputs in);
Results Derive(const SliceLayer& layer, Inputs in);
Results Derive(const StridedSliceLayer& layer, Inputs in);
Results Derive(const PadBase& layer, Inputs in);

// BlockRules.cpp
Results Derive(const BatchToSpaceLayer& layer, Inputs in);
Results Derive(const SpaceToBatchLayer& layer, Inputs in);
Results Derive(const DepthToSpaceLayer& layer, Inputs in);
Results Derive(const SpaceToDepthLayer& layer, Inputs in);
Results Derive(const BayerToRGBLayer& layer, Inputs in);
Results Derive(const RGBToBayerLayer& layer, Inputs in);
Results Derive(const LoadLayer& layer, Inputs in);
Results Derive(const StoreLayer& layer, Inputs in);
Results Derive(const RelayoutLayer& layer, Inputs in);

// DetectionRules.cpp
Results Derive(const BoxNmsLimitLayer& layer, Inputs in);
Results Derive(const GenerateProposalsLayer& layer, Inputs in);
Results Derive(const BboxTransformLayer& layer, Inputs in);
Results Derive(const HeatmapMaxKeyLayer& layer, Inputs in);
Results Derive(const RoiAlignLayer& layer, Inputs in);
Results Derive(const ResizeLayer& layer, Inputs in);
Results Derive(const CropAndResizeLayer& layer, Inputs in);

// RecurrentRules.cpp
Results Derive(const LSTMLayer& layer, Inputs in);
Results Derive(const QLSTMLayer& layer, Inputs in);
Results Derive(const QLSTMV2Layer& layer, Inputs in);

}  // namespace quiren::qir::derivation
