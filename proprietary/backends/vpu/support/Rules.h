#pragma once

#include "proprietary/backends/vpu/support/LayerReport.h"

// Find out which layers the DSP can run, by their types and attributes. There is a function Check()
// for each supported kind of layer, or for a family of kinds. It adds the reasons why the DSP can't
// run a layer to `report`. For a layer, the most specific Check() is called. Kinds of layers
// without a Check() aren't supported, except OutputLayers. Most of these functions leave it to the
// engines to find out whether there is a command for the layer, with tiles that fit into the DSP's
// memory.
//
// Callers know the texts of the reasons, so these stay as they are. Many begin with a condition
// that uses other names than this code.

namespace quiren::vpu {

// Defined in ActivationRules.cpp.
void Check(const qir::ReLULayer& layer, LayerReport& report);
void Check(const qir::ReLU1Layer& layer, LayerReport& report);
void Check(const qir::ReLU6Layer& layer, LayerReport& report);
void Check(const qir::SigmoidLayer& layer, LayerReport& report);
void Check(const qir::TanhLayer& layer, LayerReport& report);
void Check(const qir::HardSwishLayer& layer, LayerReport& report);
void Check(const qir::PReluLayer& layer, LayerReport& report);
void Check(const qir::SoftMaxLayer& layer, LayerReport& report);

// Defined in ConversionRules.cpp.
void Check(const qir::CastLayer& layer, LayerReport& report);
void Check(const qir::QuantizeLayer& layer, LayerReport& report);
void Check(const qir::DequantizeLayer& layer, LayerReport& report);
void Check(const qir::RequantizeLayer& layer, LayerReport& report);

// Defined in ConvolutionRules.cpp.
void Check(const qir::Conv2DLayer& layer, LayerReport& report);
void Check(const qir::DepthwiseConv2DLayer& layer, LayerReport& report);
void Check(const qir::GroupConv2DLayer& layer, LayerReport& report);
void Check(const qir::TransposeConv2DLayer& layer, LayerReport& report);
void Check(const qir::FullyConnectedLayer& layer, LayerReport& report);
void Check(const qir::AvgPool2DLayer& layer, LayerReport& report);
void Check(const qir::MaxPool2DLayer& layer, LayerReport& report);

// Defined in CustomRules.cpp. VpuSupportChecker doesn't check the tensors of custom layers. For a
// BackendCustomLayer or a CVCommonLayer, Check() does that itself. It rejects every
// CommonCustomLayer.
void Check(const qir::BackendCustomLayer& layer, LayerReport& report);
void Check(const qir::CVCommonLayer& layer, LayerReport& report);
void Check(const qir::CommonCustomLayer& layer, LayerReport& report);

// Defined in DetectionRules.cpp.
void Check(const qir::BboxTransformLayer& layer, LayerReport& report);
void Check(const qir::BoxNmsLimitLayer& layer, LayerReport& report);
void Check(const qir::GenerateProposalsLayer& layer, LayerReport& report);
void Check(const qir::HeatmapMaxKeyLayer& layer, LayerReport& report);
void Check(const qir::RoiAlignLayer& layer, LayerReport& report);
void Check(const qir::CropAndResizeLayer& layer, LayerReport& report);
void Check(const qir::ResizeLayer& layer, LayerReport& report);

// Defined in ElementWiseRules.cpp.
void Check(const qir::ElementWiseBase& layer, LayerReport& report);
void Check(const qir::ElementWiseDivLayer& layer, LayerReport& report);
void Check(const qir::PowLayer& layer, LayerReport& report);
void Check(const qir::ComparisonBase& layer, LayerReport& report);
void Check(const qir::SqrtLayer& layer, LayerReport& report);
void Check(const qir::RSqrtLayer& layer, LayerReport& report);
void Check(const qir::SquareLayer& layer, LayerReport& report);
void Check(const qir::SelectLayer& layer, LayerReport& report);

// Defined in MovementRules.cpp.
void Check(const qir::BatchToSpaceLayer& layer, LayerReport& report);
void Check(const qir::SpaceToBatchLayer& layer, LayerReport& report);
void Check(const qir::DepthToSpaceLayer& layer, LayerReport& report);
void Check(const qir::SpaceToDepthLayer& layer, LayerReport& report);
void Check(const qir::ChannelShuffleLayer& layer, LayerReport& report);
void Check(const qir::ConcatLayer& layer, LayerReport& report);
void Check(const qir::PackLayer& layer, LayerReport& report);
void Check(const qir::PadLayer& layer, LayerReport& report);
void Check(const qir::ReshapeLayer& layer, LayerReport& report);
void Check(const qir::SliceLayer& layer, LayerReport& report);
void Check(const qir::StridedSliceLayer& layer, LayerReport& report);
void Check(const qir::SplitLayer& layer, LayerReport& report);
void Check(const qir::TileLayer& layer, LayerReport& report);
void Check(const qir::TransposeLayer& layer, LayerReport& report);
void Check(const qir::GatherLayer& layer, LayerReport& report);
void Check(const qir::FillLayer& layer, LayerReport& report);

// Defined in NormalisationRules.cpp.
void Check(const qir::L2NormLayer& layer, LayerReport& report);
void Check(const qir::InstanceNormLayer& layer, LayerReport& report);
void Check(const qir::LayerNormLayer& layer, LayerReport& report);

// Defined in RecurrentRules.cpp.
void Check(const qir::QLSTMLayer& layer, LayerReport& report);
void Check(const qir::QLSTMV2Layer& layer, LayerReport& report);

// Defined in ReductionRules.cpp.
void Check(const qir::ArgMinMaxBase& layer, LayerReport& report);
void Check(const qir::MeanLayer& layer, LayerReport& report);
void Check(const qir::SumLayer& layer, LayerReport& report);
void Check(const qir::ReduceBase& layer, LayerReport& report);
void Check(const qir::TopKLayer& layer, LayerReport& report);

// The kinds of layers, besides custom ones, for which VpuSupportChecker lets tensors with more than
// four axes pass. Their Check() can still refuse them.
template <typename T>
inline constexpr bool kTakesAnyRank =
    std::is_same_v<T, qir::PowLayer> || std::is_same_v<T, qir::FillLayer> ||
    std::is_same_v<T, qir::SqrtLayer> || std::is_same_v<T, qir::RSqrtLayer> ||
    std::is_same_v<T, qir::SquareLayer> || std::is_same_v<T, qir::PackLayer>;

// The kinds of layers that VpuSupportChecker rejects, before it calls Check(), unless the target is
// VPU_FPU.
template <typename T>
inline constexpr bool kNeedsFpu =
    std::is_same_v<T, qir::QuantizeLayer> || std::is_same_v<T, qir::DequantizeLayer>;

}  // namespace quiren::vpu
