// The operations of the simulated vision DSP. Each family of operations has a file of its own.
#pragma once

#include "host/xrp/dsp/Operation.h"

namespace quiren::host::xrp {

struct Operation {
  vpu::OpType type;
  uint16_t version;  // major * 256 + minor
  Function function;
};

// Returns nullptr if there is no operation of this type.
const Operation* FindOperation(vpu::OpType type);

// Convolutions.cpp
void Convolve(const vpu::ConvParams& params, const Call& call);
void ConvolveDilated(const vpu::DilatedConvParams& params, const Call& call);
void ConvolveTransposed(const vpu::DeconvParams& params, const Call& call);
void Pool(const vpu::PoolParams& params, const Call& call);

// Activations.cpp
void Relu(const vpu::ReluParams& params, const Call& call);
void Logistic(const vpu::LogisticParams& params, const Call& call);
void Tanh(const vpu::TanhParams& params, const Call& call);
void HardSwish(const vpu::HardSwishParams& params, const Call& call);
void PRelu(const vpu::PReluParams& params, const Call& call);
void RootOfFloat16(const vpu::TensorArithmeticParams& params, const Call& call);
void RootOf8Bit(const vpu::TensorArithmeticQuantParams& params, const Call& call);
void Softmax(const vpu::SoftmaxParams& params, const Call& call);

// Resizing.cpp
void ResizeFirst(const vpu::FirstResizeParams& params, const Call& call);
void ResizeBilinear(const vpu::BilinearParams& params, const Call& call);
void ResizeNearest(const vpu::NearestParams& params, const Call& call);
void AlignRegions(const vpu::RoiAlignParams& params, const Call& call);

// Elementwise.cpp
void Elementwise(const vpu::ElementwiseParams& params, const Call& call);
void Compare(const vpu::CompareParams& params, const Call& call);
void Select(const vpu::SelectParams& params, const Call& call);

// Reductions.cpp
void Mean(const vpu::MeanParams& params, const Call& call);
void Reduce(const vpu::ReduceParams& params, const Call& call);
void TopK(const vpu::TopKParams& params, const Call& call);
void ArgMinMax(const vpu::ArgParams& params, const Call& call);
void L2Norm(const vpu::L2NormParams& params, const Call& call);
void InstanceNorm(const vpu::InstanceNormParams& params, const Call& call);
void LayerNorm(const vpu::LayerNormParams& params, const Call& call);

// Recurrent.cpp
void QuantizedLstm(const vpu::LstmParams& params, const Call& call);
void FullyQuantizedLstm(const vpu::QuantLstmParams& params, const Call& call);

// Boxes.cpp
void TransformBoxes(const vpu::BoxTransformParams& params, const Call& call);
void SelectBoxes(const vpu::BoxNmsParams& params, const Call& call);
void FindKeypoints(const vpu::HeatmapParams& params, const Call& call);

// Movement.cpp
void Concat(const vpu::ConcatParams& params, const Call& call);
void Reshape(const vpu::ConcatParams& params, const Call& call);
void Pad(const vpu::ConcatParams& params, const Call& call);
void BatchToSpace(const vpu::BatchNSpaceParams& params, const Call& call);
void DepthAndSpace(const vpu::DepthNSpaceParams& params, const Call& call);
void ShuffleChannels(const vpu::ChannelShuffleParams& params, const Call& call);
void Slice(const vpu::SliceParams& params, const Call& call);
void Split(const vpu::SplitParams& params, const Call& call);
void Transpose(const vpu::TransposeParams& params, const Call& call);
void Tile(const vpu::TileParams& params, const Call& call);
void SpaceToBatch(const vpu::BatchNSpaceParams& params, const Call& call);
void Gather(const vpu::GatherParams& params, const Call& call);
void Fill(const vpu::FillParams& params, const Call& call);

// Conversions.cpp
void Requantize(const vpu::RequantParams& params, const Call& call);
void Quantize(const vpu::QuantizeParams& params, const Call& call);
void Dequantize(const vpu::DequantizeParams& params, const Call& call);
void ConvertType(const vpu::TypeConvertParams& params, const Call& call);
void Cast(const vpu::CastParams& params, const Call& call);

// Check whether the DSP could compute an operation tile by tile, as its parameters say: see
// Tiles.h. There is such a function for each type of parameters in Parameters.def. It is defined in
// the same file as the operation.
#define VPU_RECORD(Type, label, size) void CheckTiles(const vpu::Type& params, const Call& call);
#define VPU_FIELD(order, type, name)
#define VPU_ARRAY(order, type, name, count)
#define VPU_END()
#include "quiren/proprietary/vpu/Parameters.def"

// Custom.cpp: runs a custom operation, which a plug-in has added.
void RunCustomOperation(const Call& call);

// cv/CvOperations.cpp: runs an operation on images. The parameters begin with its type.
void RunCvOperation(const Call& call);

}  // namespace quiren::host::xrp
