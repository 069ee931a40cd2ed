/*
 * Links the type of an operation to the code that simulates it, by one constant table and a search
 * through it. A caller passes a type to FindOperation, gets the table's entry, and can then call
 * the entry's function with a Call. The version is only stored here, so comparing it with anything
 * is up to the caller. The table is never changed, so lookups share no mutable state and need no
 * set-up call.
 */
#include "host/xrp/dsp/Operations.h"

#include <algorithm>

namespace quiren::host::xrp {
namespace {

using vpu::OpType;

// Run<...> deduces the type of the parameters from the function's signature, so a row must name a
// function whose parameter type matches the record of that OpType. Types with the same record
// layout can share a function, as CONV2D and DWCONV2D do. The last two rows have no Run, because
// their functions take the Call itself and read the parameters on their own. A version is major *
// 256 + minor: 0x102 is 1 * 256 + 2, so 1.2.
constexpr Operation kOperations[] = {
    {OpType::CONV2D, 0x100, Run<Convolve>},
    {OpType::DWCONV2D, 0x100, Run<Convolve>},
    {OpType::POOL2D, 0x100, Run<Pool>},
    {OpType::LOGISTIC, 0x100, Run<Logistic>},
    {OpType::RELU, 0x100, Run<Relu>},
    {OpType::SOFTMAX, 0x100, Run<Softmax>},
    {OpType::RESHAPE, 0x100, Run<Reshape>},
    {OpType::CONCAT, 0x100, Run<Concat>},
    {OpType::ELEWISE, 0x100, Run<Elementwise>},
    {OpType::L2NORM, 0x100, Run<L2Norm>},
    {OpType::RESZBILINR, 0x100, Run<ResizeFirst>},
    {OpType::TRANSPOSE, 0x100, Run<Transpose>},
    {OpType::DECONV2D, 0x100, Run<ConvolveTransposed>},
    {OpType::PAD, 0x100, Run<Pad>},
    {OpType::STRIDESLICE, 0x100, Run<Slice>},
    {OpType::MEAN, 0x100, Run<Mean>},
    {OpType::BATCH2SPACE, 0x100, Run<BatchToSpace>},
    {OpType::SPACE2BATCH, 0x100, Run<SpaceToBatch>},
    {OpType::DEPTHNSPACE, 0x100, Run<DepthAndSpace>},
    {OpType::REQUANT, 0x100, Run<Requantize>},
    {OpType::DIDWCONV2D, 0x100, Run<ConvolveDilated>},
    {OpType::DICONV2D, 0x100, Run<ConvolveDilated>},
    {OpType::PRELU, 0x100, Run<PRelu>},
    {OpType::TANH, 0x100, Run<Tanh>},
    {OpType::GROUPCONV2D, 0x100, Run<Convolve>},
    {OpType::SHUFFLE, 0x100, Run<ShuffleChannels>},
    {OpType::REDUCE, 0x100, Run<Reduce>},
    {OpType::PCCONV2D, 0x100, Run<Convolve>},
    {OpType::PCDWCONV2D, 0x100, Run<Convolve>},
    {OpType::DIPCCONV2D, 0x100, Run<ConvolveDilated>},
    {OpType::DIPCDWCONV2D, 0x100, Run<ConvolveDilated>},
    {OpType::BOXTRANSFORM, 0x100, Run<TransformBoxes>},
    {OpType::QUANT16LSTM, 0x100, Run<QuantizedLstm>},
    {OpType::BOXWITHNMS, 0x200, Run<SelectBoxes>},
    {OpType::HEATMAXKEY, 0x200, Run<FindKeypoints>},
    {OpType::CAST, 0x100, Run<Cast>},
    {OpType::SPLIT, 0x100, Run<Split>},
    {OpType::TOPKV2, 0x102, Run<TopK>},
    {OpType::TILE, 0x100, Run<Tile>},
    {OpType::GATHER, 0x100, Run<Gather>},
    {OpType::SELECT, 0x100, Run<Select>},
    {OpType::QUANTIZE, 0x100, Run<Quantize>},
    {OpType::DEQUANTIZE, 0x100, Run<Dequantize>},
    {OpType::INSTANCENORM, 0x100, Run<InstanceNorm>},
    {OpType::LAYERNORM, 0x100, Run<LayerNorm>},
    {OpType::SQRT, 0x100, Run<RootOfFloat16>},
    {OpType::RSQRT, 0x100, Run<RootOfFloat16>},
    {OpType::QUANTLSTM, 0x100, Run<FullyQuantizedLstm>},
    {OpType::HARDSWISH, 0x100, Run<HardSwish>},
    {OpType::FILL, 0x100, Run<Fill>},
    {OpType::TYPECONVERT, 0x100, Run<ConvertType>},
    {OpType::ELTCOMPARE, 0x100, Run<Compare>},
    {OpType::ROIALIGNV2, 0x100, Run<AlignRegions>},
    {OpType::RESZBILINRV2, 0x100, Run<ResizeBilinear>},
    {OpType::RESZNEARV2, 0x100, Run<ResizeNearest>},
    {OpType::ARGMINMAX4D, 0x100, Run<ArgMinMax>},
    {OpType::XFL_SQRT_QUANT, 0x100, Run<RootOf8Bit>},
    {OpType::XFL_RSQRT_QUANT, 0x100, Run<RootOf8Bit>},
    {OpType::CUSTOM_OP, 0x100, RunCustomOperation},
    {OpType::BUILTIN_CV_OP, 0x200, RunCvOperation},
};

}  // namespace

// The result points into the constant table, so it stays valid as long as the program runs, and
// the caller must not free it.
const Operation* FindOperation(OpType type) {
  // Compares `type` with the entries from the top, so if a type were listed twice, the first row
  // would win.
  const auto found = std::ranges::find(kOperations, type, &Operation::type);
  // A failed search yields the address just past the last entry, which must not be dereferenced,
  // so it becomes nullptr.
  return found == std::end(kOperations) ? nullptr : found;
}

}  // namespace quiren::host::xrp
