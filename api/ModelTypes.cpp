#include "api/ModelTypes.h"

#include "api/Extensions.h"
#include "api/ModelBuilder.h"

namespace quiren {
namespace {

constexpr OperandTypeInfo kOperandTypes[] = {
    {QUIREN_FLOAT32, "F32", 4, false},
    {QUIREN_INT32, "I32", 4, false},
    {QUIREN_UINT32, "U32", 4, false},
    {QUIREN_TENSOR_FLOAT32, "TF32", 4, true},
    {QUIREN_TENSOR_INT32, "TI32", 4, true},
    {QUIREN_TENSOR_QUANT8_ASYMM, "TQ8A", 1, true},
    {QUIREN_BOOL, "BOOL", 1, false},
    {QUIREN_TENSOR_QUANT16_SYMM, "TQ16S", 2, true},
    {QUIREN_TENSOR_FLOAT16, "TF16", 2, true},
    {QUIREN_TENSOR_BOOL8, "TBOOL", 1, true},
    {QUIREN_FLOAT16, "T16", 2, false},
    {QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL, "TQ8SPC", 1, true},
    {QUIREN_TENSOR_QUANT16_ASYMM, "TQ16A", 2, true},
    {QUIREN_TENSOR_QUANT8_SYMM, "TQ8S", 1, true},
    {QUIREN_TENSOR_QUANT8_ASYMM_SIGNED, "TQ8AS", 1, true},
    {QUIREN_SUBGRAPH, "SUBGRAPH", 1, true},
    {9001, "ETUI32", 4, true},  // not in the public header: a tensor of unsigned integers
};

#define OPERATIONS(X)                                                                              \
  X(ADD)                                                                                           \
  X(AVERAGE_POOL_2D)                                                                               \
  X(CONCATENATION)                                                                                 \
  X(CONV_2D)                                                                                       \
  X(DEPTHWISE_CONV_2D) X(DEPTH_TO_SPACE) X(DEQUANTIZE) X(EMBEDDING_LOOKUP) X(FLOOR) X(             \
      FULLY_CONNECTED) X(HASHTABLE_LOOKUP) X(L2_NORMALIZATION) X(L2_POOL_2D)                       \
      X(LOCAL_RESPONSE_NORMALIZATION) X(LOGISTIC) X(LSH_PROJECTION) X(LSTM) X(MAX_POOL_2D) X(      \
          MUL) X(RELU) X(RELU1) X(RELU6) X(RESHAPE) X(RESIZE_BILINEAR) X(RNN) X(SOFTMAX)           \
          X(SPACE_TO_DEPTH) X(SVDF) X(TANH) X(BATCH_TO_SPACE_ND) X(DIV) X(MEAN) X(PAD) X(          \
              SPACE_TO_BATCH_ND) X(SQUEEZE) X(STRIDED_SLICE) X(SUB) X(TRANSPOSE) X(ABS) X(ARGMAX)  \
              X(ARGMIN) X(AXIS_ALIGNED_BBOX_TRANSFORM) X(BIDIRECTIONAL_SEQUENCE_LSTM) X(           \
                  BIDIRECTIONAL_SEQUENCE_RNN) X(BOX_WITH_NMS_LIMIT) X(CAST) X(CHANNEL_SHUFFLE)     \
                  X(DETECTION_POSTPROCESSING) X(EQUAL) X(EXP) X(EXPAND_DIMS) X(GATHER)             \
                      X(GENERATE_PROPOSALS) X(GREATER) X(GREATER_EQUAL) X(GROUPED_CONV_2D) X(      \
                          HEATMAP_MAX_KEYPOINT) X(INSTANCE_NORMALIZATION) X(LESS) X(LESS_EQUAL)    \
                          X(LOG) X(LOGICAL_AND) X(LOGICAL_NOT) X(LOGICAL_OR) X(LOG_SOFTMAX)        \
                              X(MAXIMUM) X(MINIMUM) X(NEG) X(NOT_EQUAL) X(PAD_V2) X(POW) X(PRELU)  \
                                  X(QUANTIZE) X(QUANTIZED_16BIT_LSTM) X(RANDOM_MULTINOMIAL)        \
                                      X(REDUCE_ALL) X(REDUCE_ANY) X(REDUCE_MAX) X(REDUCE_MIN)      \
                                          X(REDUCE_PROD) X(REDUCE_SUM) X(ROI_ALIGN) X(ROI_POOLING) \
                                              X(RSQRT) X(SELECT) X(SIN) X(SLICE) X(SPLIT) X(SQRT)  \
                                                  X(TILE) X(TOPK_V2) X(TRANSPOSE_CONV_2D)          \
                                                      X(UNIDIRECTIONAL_SEQUENCE_LSTM)              \
                                                          X(UNIDIRECTIONAL_SEQUENCE_RNN)           \
                                                              X(RESIZE_NEAREST_NEIGHBOR)           \
                                                                  X(QUANTIZED_LSTM) X(IF) X(WHILE) \
                                                                      X(ELU) X(HARD_SWISH) X(FILL) \
                                                                          X(RANK)

}  // namespace

const OperandTypeInfo* FindOperandType(int32_t code) {
  for (const OperandTypeInfo& info : kOperandTypes) {
    if (info.code == code) return &info;
  }
  return nullptr;
}

std::string_view GetOperationName(int32_t type) {
  if (type == kNamedOperationType || IsExtensionType(type)) return "EXTENSION";
  switch (type) {
#define X(name)       \
  case QUIREN_##name: \
    return #name;
    OPERATIONS(X)
#undef X
  }
  return {};
}

}  // namespace quiren
