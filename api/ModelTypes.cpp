/*
 * Describes operand types and names operations from two constant tables. Operand codes have gaps,
 * as 9001 shows, so FindOperandType searches its table for the code. GetOperationName uses the
 * operation type directly as an index, so the order of the names matters: the static_assert checks
 * only their number, and two swapped names would still compile. Results refer to constants that
 * last as long as the program, so callers don't free them.
 */
#include "api/ModelTypes.h"

#include "api/Extensions.h"
#include "api/ModelBuilder.h"

namespace quiren {
namespace {

using qir::DataType;

// A tensor of unsigned integers. Callers can use this code, though quiren.h has no name for it.
constexpr int32_t kTensorUInt32 = 9001;

// Several codes can share a DataType, so it can't be turned back into a code: TQ8S and TQ8SPC both
// give Int8Symmetric, and only the code tells that the latter is per channel. SUBGRAPH holds no
// elements of its own: its type is Invalid, so its size of 1 measures no data.
constexpr OperandTypeInfo kOperandTypes[] = {
    {QUIREN_FLOAT32, "F32", 4, false, DataType::Float32},
    {QUIREN_INT32, "I32", 4, false, DataType::Int32},
    {QUIREN_UINT32, "U32", 4, false, DataType::UInt32},
    {QUIREN_TENSOR_FLOAT32, "TF32", 4, true, DataType::Float32},
    {QUIREN_TENSOR_INT32, "TI32", 4, true, DataType::Int32},
    {QUIREN_TENSOR_QUANT8_ASYMM, "TQ8A", 1, true, DataType::UInt8Asymmetric},
    {QUIREN_BOOL, "BOOL", 1, false, DataType::Boolean},
    {QUIREN_TENSOR_QUANT16_SYMM, "TQ16S", 2, true, DataType::Int16Symmetric},
    {QUIREN_TENSOR_FLOAT16, "TF16", 2, true, DataType::Float16},
    {QUIREN_TENSOR_BOOL8, "TBOOL", 1, true, DataType::Boolean},
    {QUIREN_FLOAT16, "T16", 2, false, DataType::Float16},
    {QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL, "TQ8SPC", 1, true, DataType::Int8Symmetric},
    {QUIREN_TENSOR_QUANT16_ASYMM, "TQ16A", 2, true, DataType::UInt16Asymmetric},
    {QUIREN_TENSOR_QUANT8_SYMM, "TQ8S", 1, true, DataType::Int8Symmetric},
    {QUIREN_TENSOR_QUANT8_ASYMM_SIGNED, "TQ8AS", 1, true, DataType::Int8Asymmetric},
    {QUIREN_SUBGRAPH, "SUBGRAPH", 1, true, DataType::Invalid},
    {kTensorUInt32, "ETUI32", 4, true, DataType::UInt32},
};

// The name of each QuirenOperationCode, at the index that is its value.
// clang-format off
constexpr std::string_view kOperationNames[] = {
    "ADD", "AVERAGE_POOL_2D", "CONCATENATION", "CONV_2D", "DEPTHWISE_CONV_2D", "DEPTH_TO_SPACE",
    "DEQUANTIZE", "EMBEDDING_LOOKUP", "FLOOR", "FULLY_CONNECTED", "HASHTABLE_LOOKUP",
    "L2_NORMALIZATION", "L2_POOL_2D", "LOCAL_RESPONSE_NORMALIZATION", "LOGISTIC", "LSH_PROJECTION",
    "LSTM", "MAX_POOL_2D", "MUL", "RELU", "RELU1", "RELU6", "RESHAPE", "RESIZE_BILINEAR", "RNN",
    "SOFTMAX", "SPACE_TO_DEPTH", "SVDF", "TANH", "BATCH_TO_SPACE_ND", "DIV", "MEAN", "PAD",
    "SPACE_TO_BATCH_ND", "SQUEEZE", "STRIDED_SLICE", "SUB", "TRANSPOSE", "ABS", "ARGMAX", "ARGMIN",
    "AXIS_ALIGNED_BBOX_TRANSFORM", "BIDIRECTIONAL_SEQUENCE_LSTM", "BIDIRECTIONAL_SEQUENCE_RNN",
    "BOX_WITH_NMS_LIMIT", "CAST", "CHANNEL_SHUFFLE", "DETECTION_POSTPROCESSING", "EQUAL", "EXP",
    "EXPAND_DIMS", "GATHER", "GENERATE_PROPOSALS", "GREATER", "GREATER_EQUAL", "GROUPED_CONV_2D",
    "HEATMAP_MAX_KEYPOINT", "INSTANCE_NORMALIZATION", "LESS", "LESS_EQUAL", "LOG", "LOGICAL_AND",
    "LOGICAL_NOT", "LOGICAL_OR", "LOG_SOFTMAX", "MAXIMUM", "MINIMUM", "NEG", "NOT_EQUAL", "PAD_V2",
    "POW", "PRELU", "QUANTIZE", "QUANTIZED_16BIT_LSTM", "RANDOM_MULTINOMIAL", "REDUCE_ALL",
    "REDUCE_ANY", "REDUCE_MAX", "REDUCE_MIN", "REDUCE_PROD", "REDUCE_SUM", "ROI_ALIGN",
    "ROI_POOLING", "RSQRT", "SELECT", "SIN", "SLICE", "SPLIT", "SQRT", "TILE", "TOPK_V2",
    "TRANSPOSE_CONV_2D", "UNIDIRECTIONAL_SEQUENCE_LSTM", "UNIDIRECTIONAL_SEQUENCE_RNN",
    "RESIZE_NEAREST_NEIGHBOR", "QUANTIZED_LSTM", "IF", "WHILE", "ELU", "HARD_SWISH", "FILL", "RANK",
};
// clang-format on
static_assert(std::size(kOperationNames) == kNumOperations);

}  // namespace

const OperandTypeInfo* FindOperandType(int32_t code) {
  // The loop variable has to be a reference. With a copy, the returned address would dangle.
  for (const OperandTypeInfo& info : kOperandTypes) {
    if (info.code == code) return &info;
  }
  return nullptr;
}

std::string_view GetOperationName(int32_t type) {
  // Tested before the range check, so these types get their name whatever their number is.
  if (type == kNamedOperationType || IsExtensionType(type)) return "EXTENSION";
  // For example, 3 gives "CONV_2D", while -1 and kNumOperations give an empty view. The data() of
  // that view is null, so don't pass it on as a C string.
  return type >= 0 && type < kNumOperations ? kOperationNames[type] : std::string_view();
}

}  // namespace quiren
