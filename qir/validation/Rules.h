#pragma once

#include "qir/Layers.h"

// The validation rules: a function `Check` for each kind of layer, or one for the kinds of a family
// that have the same rules. It returns true if the layer is valid. If not, it returns false, and
// usually logs a WARNING with the reason. This project doesn't build if neither a kind nor its
// family has such a function.

namespace quiren::qir::validation {

// Defined in ElementWiseRules.cpp:
bool Check(const ActivationBase& layer);
bool Check(const SoftMaxLayer& layer);
bool Check(const LogSoftMaxLayer& layer);
bool Check(const PReluLayer& layer);
bool Check(const ArgMinMaxBase& layer);
bool Check(const ChannelWiseBase& layer);
bool Check(const ChannelWiseMulAddLayer& layer);
bool Check(const ElementWiseBase& layer);
bool Check(const ComparisonBase& layer);
bool Check(const LogicalNotLayer& layer);
bool Check(const LogicalBinaryBase& layer);
bool Check(const UnaryMathBase& layer);
bool Check(const PowLayer& layer);
bool Check(const SelectLayer& layer);
bool Check(const CastLayer& layer);
bool Check(const QuantizeLayer& layer);
bool Check(const DequantizeLayer& layer);
bool Check(const RequantizeLayer& layer);
bool Check(const IdentityLayer& layer);
bool Check(const InitOnceLayer& layer);
bool Check(const UpdateInputLayer& layer);

// Defined in ReductionRules.cpp:
bool Check(const ReduceBase& layer);
bool Check(const MeanLayer& layer);
bool Check(const SumLayer& layer);
bool Check(const TopKLayer& layer);
bool Check(const L2NormLayer& layer);
bool Check(const LRNLayer& layer);
bool Check(const InstanceNormLayer& layer);
bool Check(const LayerNormLayer& layer);

// Defined in ConvolutionRules.cpp:
bool Check(const Conv2DBase& layer);
bool Check(const DepthwiseConv2DLayer& layer);
bool Check(const GroupConv2DLayer& layer);
bool Check(const Conv3DLayer& layer);
bool Check(const FullyConnectedLayer& layer);
bool Check(const BatchMatMulLayer& layer);
bool Check(const Pool2DBase& layer);
bool Check(const Pool3DBase& layer);

// Defined in MovementRules.cpp:
bool Check(const ConcatLayer& layer);
bool Check(const PackLayer& layer);
bool Check(const UnpackLayer& layer);
bool Check(const SplitLayer& layer);
bool Check(const ReshapeLayer& layer);
bool Check(const TransposeLayer& layer);
bool Check(const TileLayer& layer);
bool Check(const FillLayer& layer);
bool Check(const ReverseLayer& layer);
bool Check(const GatherLayer& layer);
bool Check(const ChannelShuffleLayer& layer);

// Defined in SliceRules.cpp:
bool Check(const SliceLayer& layer);
bool Check(const StridedSliceLayer& layer);
bool Check(const PadBase& layer);
bool Check(const MirrorPadLayer& layer);
bool Check(const PadLayer& layer);

// Defined in BlockRules.cpp:
bool Check(const BatchToSpaceLayer& layer);
bool Check(const SpaceToBatchLayer& layer);
bool Check(const DepthToSpaceLayer& layer);
bool Check(const SpaceToDepthLayer& layer);
bool Check(const LoadLayer& layer);
bool Check(const StoreLayer& layer);
bool Check(const RelayoutLayer& layer);

// Defined in ControlFlowRules.cpp:
bool Check(const IfLayer& layer);
bool Check(const WhileLayer& layer);

// Defined in DetectionRules.cpp:
bool Check(const BoxNmsLimitLayer& layer);
bool Check(const BboxTransformLayer& layer);
bool Check(const GenerateProposalsLayer& layer);
bool Check(const HeatmapMaxKeyLayer& layer);
bool Check(const RoiAlignLayer& layer);
bool Check(const CropAndResizeLayer& layer);
bool Check(const ResizeLayer& layer);

// Defined in ImageFormatRules.cpp:
bool Check(const AfbcCompressLayer& layer);
bool Check(const AfbcDecompressLayer& layer);
bool Check(const BayerToRGBLayer& layer);
bool Check(const RGBToBayerLayer& layer);

// Defined in RecurrentRules.cpp:
bool Check(const LSTMLayer& layer);
bool Check(const QLSTMLayer& layer);
bool Check(const QLSTMV2Layer& layer);

// Defined in Validation.cpp:
bool Check(const CompositeLayer& layer);

// These kinds have no rules but those that ValidateLayer has for all layers.
inline bool Check(const CustomBase&) { return true; }
inline bool Check(const OutputLayer&) { return true; }
inline bool Check(const WaitLayer&) { return true; }
inline bool Check(const WakeLayer&) { return true; }
inline bool Check(const UnknownLayer&) { return true; }
inline bool Check(const NopLayer&) { return true; }

}  // namespace quiren::qir::validation
