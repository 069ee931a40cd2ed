// Everything that crosses the border to the ArmNN wrapper library: tensor descriptors, parameter
// records and entry points. Nothing of it is stored.
#pragma once

#include <cstdint>
#include <vector>

namespace quiren::gpu {

// The codes of data types, layouts and functions are ArmNN's own.
enum class ArmnnDataType : int32_t {
  kNone = -1,  // can't be expressed
  kFloat16 = 0,
  kFloat32 = 1,
  kQAsymmU8 = 2,
  kSigned32 = 3,
  kBoolean = 4,
  kQSymmS16 = 5,
  kQSymmS8 = 7,
  kQAsymmS8 = 8,
};
enum class ArmnnDataLayout : uint32_t { kNHWC = 2 };

struct ArmnnTensorInfo {
  static constexpr uint32_t kMaxRank = 5;

  uint64_t id = 0;
  uint32_t rank = 0;
  uint32_t dims[kMaxRank] = {};
  uint32_t byteSize = 0;
  ArmnnDataType dataType = ArmnnDataType::kNone;
  const float* scales = nullptr;  // null unless quantised
  float scaleCount = 0;           // a whole number all the same
  int32_t zeroPoint = 0;
  int32_t scaleDimension = -1;  // 0 with a scale for each part along the first dimension
  const void* data = nullptr;   // of a constant; whoever needs it later copies it
};
using ArmnnOperand = const ArmnnTensorInfo*;

enum class ArmnnActivation : uint32_t {
  kSigmoid = 0,
  kTanH = 1,
  kReLu = 3,
  kBoundedReLu = 4,  // between b and a
  kSqrt = 8,
  kElu = 10,
  kHardSwish = 11,
};
struct ArmnnActivationParams {
  ArmnnActivation function;
  float a;
  float b;
};

struct ArmnnSoftmaxParams {
  float beta;
  int32_t axis;
};

enum class ArmnnArgMinMax : uint32_t { kMin = 0, kMax = 1 };
struct ArmnnArgMinMaxParams {
  ArmnnArgMinMax function;
  int32_t axis;
};

struct ArmnnBatchSpaceParams {
  uint32_t block[2];  // height, width
  uint32_t edges[4];  // crops or pads: top, bottom, left, right
  ArmnnDataLayout layout = ArmnnDataLayout::kNHWC;
};

struct ArmnnDepthSpaceParams {
  uint32_t blockSize;
  ArmnnDataLayout layout = ArmnnDataLayout::kNHWC;
};

struct ArmnnConv2dParams {
  uint32_t padLeft, padRight, padTop, padBottom;
  uint32_t strideX, strideY;
  uint32_t dilationX, dilationY;
  bool biasEnabled = true;
  ArmnnDataLayout layout = ArmnnDataLayout::kNHWC;
  int32_t groupCount = -1;  // only read of grouped convolutions
};

struct ArmnnDepthwiseConv2dParams {
  uint32_t padLeft, padRight, padTop, padBottom;
  uint32_t strideX, strideY;
  uint32_t dilationX, dilationY;
  bool biasEnabled = true;
  ArmnnDataLayout layout = ArmnnDataLayout::kNHWC;
};

struct ArmnnTransposeConv2dParams {
  uint32_t padLeft, padRight, padTop, padBottom;
  uint32_t strideX, strideY;
  bool biasEnabled = true;
  ArmnnDataLayout layout = ArmnnDataLayout::kNHWC;
};

enum class ArmnnPooling : uint32_t { kMax = 0, kAverage = 1, kL2 = 2 };
struct ArmnnPoolingParams {
  ArmnnPooling algorithm;
  uint32_t padLeft, padRight, padTop, padBottom;
  uint32_t poolWidth, poolHeight;
  uint32_t strideX, strideY;
  uint32_t rounding = 0;       // of the output's extents: down
  uint32_t paddingMethod = 1;  // padding doesn't count
  ArmnnDataLayout layout = ArmnnDataLayout::kNHWC;
};

struct ArmnnPadParams {
  uint32_t pads[2 * ArmnnTensorInfo::kMaxRank] = {};  // before and after each dimension
  float value = 0;
};

struct ArmnnInstanceNormParams {
  float gamma = 1;
  float beta = 0;
  float epsilon;
  ArmnnDataLayout layout = ArmnnDataLayout::kNHWC;
};

struct ArmnnLstmParams {
  uint32_t activation;  // none, relu, relu1, relu6, tanh, sign bit, sigmoid
  float cellClip;
  float projectionClip;
};

struct ArmnnMeanParams {
  const int32_t* axes;
  uint32_t axisCount;
  bool keepDims;
};

struct ArmnnResizeParams {
  uint32_t width, height;
  uint32_t method;  // 0 bilinear, 1 nearest neighbour
  ArmnnDataLayout layout = ArmnnDataLayout::kNHWC;
  bool alignCorners = false;
  bool halfPixelCentres = false;
};

enum class ArmnnUnary : uint32_t { kAbs = 0, kRsqrt = 3, kNeg = 4 };
struct ArmnnUnaryParams {
  ArmnnUnary operation;
};

struct ArmnnStridedSliceParams {
  const int32_t* begin;
  uint32_t beginCount;
  const int32_t* end;  // useless for a reversed slice of a part: the output says how much is taken
  uint32_t endCount;
  const int32_t* stride;
  uint32_t strideCount;
  uint32_t masks[5] = {};
  ArmnnDataLayout layout = ArmnnDataLayout::kNHWC;
};

static_assert(sizeof(ArmnnConv2dParams) == 44 && sizeof(ArmnnDepthwiseConv2dParams) == 40 &&
              sizeof(ArmnnTransposeConv2dParams) == 32 && sizeof(ArmnnPoolingParams) == 48 &&
              sizeof(ArmnnBatchSpaceParams) == 28 && sizeof(ArmnnPadParams) == 44 &&
              sizeof(ArmnnResizeParams) == 20);

struct ArmnnNetwork;  // only the library looks inside

// X(family, operands...). Each family has two entry points, which answer 0 for no:
//   armnn_verify_<family>(operands...)         whether the wrapper can run such an operation
//   armnn_add_<family>(network, operands...)   adds one to a network
// In the order in which they are looked up. We never call those that take plain addresses.
#define QUIREN_ARMNN_FAMILIES(X)                                                                   \
  X(activation, ArmnnOperand, ArmnnOperand, const ArmnnActivationParams*)                          \
  X(addition, ArmnnOperand, ArmnnOperand, ArmnnOperand)                                            \
  X(arg_min_max, ArmnnOperand, ArmnnOperand, const ArmnnArgMinMaxParams*)                          \
  X(batch_to_space, ArmnnOperand, ArmnnOperand, const ArmnnBatchSpaceParams*)                      \
  X(comparison, const void*, const void*, const void*, const void*)                                \
  X(concat, /*inputs*/ ArmnnOperand, uint32_t, ArmnnOperand, const uint32_t* /*axis*/)             \
  X(conv2d, ArmnnOperand, ArmnnOperand, /*weights*/ ArmnnOperand, /*bias*/ ArmnnOperand,           \
    const ArmnnConv2dParams*)                                                                      \
  X(depth_to_space, ArmnnOperand, ArmnnOperand, const ArmnnDepthSpaceParams*)                      \
  X(dequantize, ArmnnOperand, ArmnnOperand)                                                        \
  X(division, ArmnnOperand, ArmnnOperand, ArmnnOperand)                                            \
  X(dw_conv2d, ArmnnOperand, ArmnnOperand, /*weights*/ ArmnnOperand, /*bias*/ ArmnnOperand,        \
    const ArmnnDepthwiseConv2dParams*)                                                             \
  X(elementwise_unary, ArmnnOperand, ArmnnOperand, const ArmnnUnaryParams*)                        \
  X(floor, const void*, const void*)                                                               \
  X(fully_connected, ArmnnOperand, ArmnnOperand, /*weights*/ ArmnnOperand, /*bias*/ ArmnnOperand)  \
  X(grouped_conv2d, ArmnnOperand, ArmnnOperand, /*weights*/ ArmnnOperand, /*bias*/ ArmnnOperand,   \
    const ArmnnConv2dParams*)                                                                      \
  X(instance_norm, ArmnnOperand, ArmnnOperand, const ArmnnInstanceNormParams*)                     \
  X(l2_norm, const void*, const void*, const void*)                                                \
  X(local_response_norm, const void*, const void*, const void*)                                    \
  X(log_softmax, const void*, const void*, const void*)                                            \
  X(lstm, ArmnnOperand, /*output state*/ ArmnnOperand, /*cell state*/ ArmnnOperand,                \
    /*outputs*/ ArmnnOperand, uint32_t, /*the other tensors*/ const ArmnnOperand*,                 \
    const ArmnnLstmParams*)                                                                        \
  X(maximum, ArmnnOperand, ArmnnOperand, ArmnnOperand)                                             \
  X(mean, ArmnnOperand, ArmnnOperand, const ArmnnMeanParams*)                                      \
  X(minimum, ArmnnOperand, ArmnnOperand, ArmnnOperand)                                             \
  X(mul, ArmnnOperand, ArmnnOperand, ArmnnOperand)                                                 \
  X(pad, ArmnnOperand, ArmnnOperand, const ArmnnPadParams*)                                        \
  X(pad_v2, ArmnnOperand, ArmnnOperand, const ArmnnPadParams*)                                     \
  X(pooling, ArmnnOperand, ArmnnOperand, const ArmnnPoolingParams*)                                \
  X(prelu, ArmnnOperand, ArmnnOperand, /*alpha*/ ArmnnOperand)                                     \
  X(qlstm_generalized, const void*, const void*, const void*, const void*, const void*,            \
    const void*, const void*)                                                                      \
  X(qlstm, ArmnnOperand, /*state*/ ArmnnOperand, /*state*/ ArmnnOperand, /*outputs*/ ArmnnOperand, \
    uint32_t, /*the other tensors*/ const ArmnnOperand*)                                           \
  X(quantize, ArmnnOperand, ArmnnOperand)                                                          \
  X(reshape, ArmnnOperand, ArmnnOperand)                                                           \
  X(resize, ArmnnOperand, ArmnnOperand, const ArmnnResizeParams*)                                  \
  X(softmax, ArmnnOperand, ArmnnOperand, const ArmnnSoftmaxParams*)                                \
  X(space_to_batch, ArmnnOperand, ArmnnOperand, const ArmnnBatchSpaceParams*)                      \
  X(space_to_depth, ArmnnOperand, ArmnnOperand, const ArmnnDepthSpaceParams*)                      \
  X(split, ArmnnOperand, /*outputs*/ ArmnnOperand, uint32_t, const uint32_t* /*axis*/)             \
  X(strided_slice, ArmnnOperand, ArmnnOperand, const ArmnnStridedSliceParams*)                     \
  X(sub, ArmnnOperand, ArmnnOperand, ArmnnOperand)                                                 \
  X(transpose_conv2d, ArmnnOperand, ArmnnOperand, /*weights*/ ArmnnOperand, /*bias*/ ArmnnOperand, \
    const ArmnnTransposeConv2dParams*)                                                             \
  X(transpose, ArmnnOperand, ArmnnOperand, /*permutation*/ const uint32_t*, uint32_t)

// The other tensors of a recurrent cell, null where one is absent.
inline constexpr uint32_t kArmnnLstmExtras = 21;   // inputs 1 to 17 and 22 to 25 of the layer
inline constexpr uint32_t kArmnnQLstmExtras = 12;  // inputs 1 to 12

#pragma GCC visibility push(default)
extern "C" {

// Null is a failure. The last argument is false.
ArmnnNetwork* armnn_create(bool tuning, const char* tunerFile, uint32_t tuningMode, bool);
void armnn_destroy(ArmnnNetwork* network);

// A network grows from its inputs to its outputs; the ids that these get count from 0.
uint32_t armnn_add_input(ArmnnNetwork* network, ArmnnOperand tensor, const uint32_t* bindingId);
uint32_t armnn_add_output(ArmnnNetwork* network, ArmnnOperand tensor, const uint32_t* bindingId);

// The rest in this order, each non-zero for success. The vectors hold a tensor's bytes and must
// stay until the network is unloaded.
uint32_t armnn_optimize(ArmnnNetwork* network, bool relaxFp32);
uint32_t armnn_load_network(ArmnnNetwork* network);
uint32_t armnn_set_input(ArmnnNetwork* network, uint32_t bindingId, std::vector<uint8_t>* data);
uint32_t armnn_set_output(ArmnnNetwork* network, uint32_t bindingId, std::vector<uint8_t>* data);
uint32_t armnn_enqueue_workload(ArmnnNetwork* network);
uint32_t armnn_unload_network(ArmnnNetwork* network);

#define X(family, ...)                         \
  uint32_t armnn_verify_##family(__VA_ARGS__); \
  uint32_t armnn_add_##family(ArmnnNetwork* network, __VA_ARGS__);
QUIREN_ARMNN_FAMILIES(X)
#undef X

}  // extern "C"
#pragma GCC visibility pop
}  // namespace quiren::gpu
