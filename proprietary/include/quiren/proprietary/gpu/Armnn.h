// The interface of the ArmNN wrapper, a library of the platform that computes networks on the GPU:
// the records that describe tensors and operations, and the library's functions. The records are
// only arguments of these functions. They are never stored with a compiled network.
#pragma once

#include <cstdint>
#include <vector>

namespace quiren::gpu {

// ArmNN defines the values of all enumerations in this file.
enum class ArmnnDataType : int32_t {
  kNone = -1,  // the wrapper has no such type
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
  const float* scales = nullptr;  // nullptr unless the tensor is quantised
  float scaleCount = 0;           // the number of scales; the wrapper expects it as a float
  int32_t zeroPoint = 0;
  int32_t scaleDimension = -1;  // 0 if each channel has a scale, whichever dimension they are in
  const void* data = nullptr;   // of a constant; the wrapper keeps a copy if it needs one
};
using ArmnnOperand = const ArmnnTensorInfo*;

enum class ArmnnActivation : uint32_t {
  kSigmoid = 0,
  kTanH = 1,
  kReLu = 3,
  kBoundedReLu = 4,  // clips to the range from b to a
  kSqrt = 8,
  kElu = 10,
  kHardSwish = 11,
};
struct ArmnnActivationParams {
  ArmnnActivation function;
  float a;  // what a and b mean depends on the function; many ignore them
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
  int32_t groupCount = -1;  // only for grouped convolutions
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
  uint32_t rounding = 0;       // 0: the output's extents are rounded down
  uint32_t paddingMethod = 1;  // 1: an average leaves out the padding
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
  uint32_t activation;  // 0 none, 1 ReLU, 2 ReLU1, 3 ReLU6, 4 tanh, 5 sign bit, 6 sigmoid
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
  // The end of the slice in each dimension. A negative `end` can be wrong, since it is computed
  // without the extent of the input. The shape of the output always tells how many elements the
  // slice has.
  const int32_t* end;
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

struct ArmnnNetwork;  // a handle of the library, which alone knows its content

// Calls X(family, operands...) for each family of operations. Every family has two functions:
//
//   armnn_verify_<family>(operands...)         returns 0 if the wrapper can't run the operation
//   armnn_add_<family>(network, operands...)   adds the operation, returns 0 on failure
//
// The families are in the order in which their functions are looked up in the library. Functions
// with operands of type `const void*` are looked up, too, but never called.
//
// Inputs come before the output: `addition`, for instance, takes two inputs and then the output. If
// a family takes other tensors, too, the list below names them in comments, such as /*weights*/.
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

// The length of the array of "other tensors" that `lstm` and `qlstm` take: the weights and biases.
// An element is nullptr if the layer doesn't have the tensor, or if the wrapper can't take it.
inline constexpr uint32_t kArmnnLstmExtras = 21;   // inputs 1 to 17 and 22 to 25 of the LSTMLayer
inline constexpr uint32_t kArmnnQLstmExtras = 12;  // inputs 1 to 12 of the QLSTMLayer

#pragma GCC visibility push(default)
extern "C" {

// Creates an empty network, or returns nullptr on failure. If `tuning` is true, the tuner measures
// which kernels are fastest and writes its findings to `tunerFile`. The compiler also passes this
// path if `tuning` is false. The last argument is always false.
ArmnnNetwork* armnn_create(bool tuning, const char* tunerFile, uint32_t tuningMode, bool);
void armnn_destroy(ArmnnNetwork* network);

// Add the inputs of a network before its operations, and the outputs after them. `bindingId` is the
// number that armnn_set_input or armnn_set_output will use. Inputs and outputs each count from 0.
uint32_t armnn_add_input(ArmnnNetwork* network, ArmnnOperand tensor, const uint32_t* bindingId);
uint32_t armnn_add_output(ArmnnNetwork* network, ArmnnOperand tensor, const uint32_t* bindingId);

// The next six functions compile and run a network, and are called in this order. They return 0 on
// failure. `data` holds the bytes of a tensor, and must exist until the network is destroyed.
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
