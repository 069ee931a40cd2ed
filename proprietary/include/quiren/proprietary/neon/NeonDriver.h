// The interface of the NEON driver library, which computes networks on the CPU's vector unit: the
// records that describe tensors and operations, and the library's nine functions. The library and
// stored command buffers use these records, so their layout must never change.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <type_traits>

namespace quiren::neon {

inline constexpr uint32_t kCommandMagic = 0x6E6F654E;  // "Neon"
// The version of the format. Its lowest byte names the pointer size of the library, 0x20 = 32 bits,
// but 64-bit libraries use the same value.
inline constexpr uint32_t kCommandVersion = 0x20250120;
// The first eight bytes of a command buffer, which NeonValidateCompatibility compares.
inline constexpr uint64_t kDlaVersion = uint64_t{kCommandVersion} << 32 | kCommandMagic;

// Enumerators are spelled as log messages print them. Values that come from a stored command buffer
// may not be among the enumerators.
enum class NeonLifetime : uint32_t { TEMP, INPUT, OUTPUT, CONSTANT, UNSET = 5 };
enum class NeonDataLayout : uint32_t { NCHW = 1, NHWC = 2 };
enum class NeonDataType : uint32_t {
  FLOAT32 = 0,
  INT32 = 1,
  UINT32 = 2,
  TENSOR_FLOAT32 = 3,
  TENSOR_INT32 = 4,
  TENSOR_QUANT8_ASYMM = 5,
  BOOL = 6,
  TENSOR_QUANT16_SYMM = 7,
  TENSOR_FLOAT16 = 8,
  TENSOR_BOOL8 = 9,
  FLOAT16 = 10,
  TENSOR_QUANT8_SYMM_PER_CHANNEL = 11,
  TENSOR_QUANT16_ASYMM = 12,
  TENSOR_QUANT8_SYMM = 13,
  TENSOR_QUANT8_ASYMM_SIGNED = 14,
  NONE = 20000,  // The library doesn't have the tensor's type, or the operand is absent.
};

// Stands for the number of inputs of an operation that takes any number of them.
inline constexpr uint32_t kAnyCount = ~0u;

// Calls X(name, code, number of inputs, number of outputs) for every operation, in the order of the
// codes. They are the codes of Android NN, except for those of the last two operations.
#define QUIREN_NEON_OPERATIONS(X)           \
  X(ADD, 0, 2, 1)                           \
  X(AVERAGE_POOL_2D, 1, 1, 1)               \
  X(CONCATENATION, 2, kAnyCount, 1)         \
  X(CONV_2D, 3, 3, 1)                       \
  X(DEPTHWISE_CONV_2D, 4, 3, 1)             \
  X(DEPTH_TO_SPACE, 5, 1, 1)                \
  X(DEQUANTIZE, 6, 1, 1)                    \
  X(FLOOR, 8, 1, 1)                         \
  X(FULLY_CONNECTED, 9, 3, 1)               \
  X(L2_NORMALIZATION, 11, 2, 1)             \
  X(L2_POOL_2D, 12, 1, 1)                   \
  X(LOCAL_RESPONSE_NORMALIZATION, 13, 1, 1) \
  X(LOGISTIC, 14, 1, 1)                     \
  X(LSTM, 16, 26, 4)                        \
  X(MAX_POOL_2D, 17, 1, 1)                  \
  X(MUL, 18, 2, 1)                          \
  X(RELU, 19, 1, 1)                         \
  X(RELU1, 20, 1, 1)                        \
  X(RELU6, 21, 1, 1)                        \
  X(RESHAPE, 22, 1, 1)                      \
  X(RESIZE_BILINEAR, 23, 1, 1)              \
  X(SOFTMAX, 25, 1, 1)                      \
  X(SPACE_TO_DEPTH, 26, 1, 1)               \
  X(TANH, 28, 1, 1)                         \
  X(BATCH_TO_SPACE_ND, 29, 3, 1)            \
  X(DIV, 30, 2, 1)                          \
  X(MEAN, 31, 2, 1)                         \
  X(PAD, 32, 2, 1)                          \
  X(SPACE_TO_BATCH_ND, 33, 3, 1)            \
  X(SQUEEZE, 34, 2, 1)                      \
  X(STRIDED_SLICE, 35, 3, 1)                \
  X(SUB, 36, 2, 1)                          \
  X(TRANSPOSE, 37, 2, 1)                    \
  X(ABS, 38, 1, 1)                          \
  X(ARGMAX, 39, 1, 1)                       \
  X(ARGMIN, 40, 1, 1)                       \
  X(EQUAL, 48, 2, 1)                        \
  X(GREATER, 53, 2, 1)                      \
  X(GREATER_EQUAL, 54, 2, 1)                \
  X(GROUPED_CONV_2D, 55, 3, 1)              \
  X(NEON_INSTANCE_NORMALIZATION, 57, 3, 1)  \
  X(LESS, 58, 2, 1)                         \
  X(LESS_EQUAL, 59, 2, 1)                   \
  X(LOGICAL_AND, 61, 2, 1)                  \
  X(LOGICAL_NOT, 62, 1, 1)                  \
  X(LOGICAL_OR, 63, 2, 1)                   \
  X(MAXIMUM, 65, 2, 1)                      \
  X(MINIMUM, 66, 2, 1)                      \
  X(NEG, 67, 1, 1)                          \
  X(NOT_EQUAL, 68, 2, 1)                    \
  X(PAD_V2, 69, 3, 1)                       \
  X(PRELU, 71, 2, 1)                        \
  X(QUANTIZE, 72, 1, 1)                     \
  X(QUANTIZED_16BIT_LSTM, 73, 15, 2)        \
  X(RSQRT, 83, 1, 1)                        \
  X(SQRT, 88, 1, 1)                         \
  X(TRANSPOSE_CONV_2D, 91, 3, 1)            \
  X(RESIZE_NEAREST_NEIGHBOR, 94, 1, 1)      \
  X(QUANTIZED_LSTM, 95, 32, 3)              \
  X(ELU, 98, 1, 1)                          \
  X(HARD_SWISH, 99, 1, 1)                   \
  X(REQUANTIZE, 20000, 1, 1)                \
  X(LAYER_NORMALIZATION, 20001, 5, 1)

enum class NeonOperationCode : uint32_t {
#define X(name, code, inputs, outputs) name = code,
  QUIREN_NEON_OPERATIONS(X)
#undef X
};

struct NeonOperationInfo {
  NeonOperationCode code;
  const char* name;
  uint32_t inputs;  // Required number, or kAnyCount.
  uint32_t outputs;
};

inline constexpr NeonOperationInfo kNeonOperations[] = {
#define X(name, code, inputs, outputs) {NeonOperationCode::name, #name, inputs, outputs},
    QUIREN_NEON_OPERATIONS(X)
#undef X
};

static_assert(std::ranges::is_sorted(kNeonOperations, {}, &NeonOperationInfo::code));

// Returns the operation's entry in kNeonOperations, or nullptr for an unknown code.
constexpr const NeonOperationInfo* FindNeonOperation(NeonOperationCode code) {
  const auto* row = std::lower_bound(
      std::begin(kNeonOperations), std::end(kNeonOperations), code,
      [](const NeonOperationInfo& info, NeonOperationCode wanted) { return info.code < wanted; });
  return row != std::end(kNeonOperations) && row->code == code ? row : nullptr;
}

// The structures below define the parameters of an operation, as NeonParameterBlock stores them.
// All other operations have no parameters, or one:
//
//   ELU                               alpha (float)
//   NEON_INSTANCE_NORMALIZATION       epsilon (float)
//   CONCATENATION, ARGMAX, ARGMIN     axis
//   DEPTH_TO_SPACE, SPACE_TO_DEPTH    block size
//   MEAN                              1 to keep the reduced dimensions
//   LSTM                              activation

struct NeonConvolutionWords {
  uint32_t paddingTop = 0, paddingBottom = 0, paddingLeft = 0, paddingRight = 0;
  uint32_t strideWidth = 0, strideHeight = 0;
  uint32_t dilationWidth = 0, dilationHeight = 0;
  uint32_t groups = 0;  // GROUPED_CONV_2D only.
};
struct NeonPoolWords {
  uint32_t paddingTop = 0, paddingBottom = 0, paddingLeft = 0, paddingRight = 0;
  uint32_t strideWidth = 0, strideHeight = 0;  // Both 0: one window over the whole image.
  uint32_t windowWidth = 0, windowHeight = 0;
};
struct NeonSoftmaxWords {
  float beta = 0;
  int32_t axis = 0;
};
struct NeonLocalResponseWords {
  uint32_t radius = 0;
  float bias = 0, alpha = 0, beta = 0;
};
struct NeonResizeWords {
  uint32_t alignCorners = 0;
  uint32_t halfPixelCenters = 0;  // In support queries only; the command buffer leaves it 0.
};

// An operation and its parameters. Every operation of a command buffer begins with this record.
struct NeonParameterBlock {
  NeonOperationCode code = {};
  uint32_t reserved = 0;
  std::array<uint32_t, 32> words = {};  // the parameters, from the first word on

  // Read or write the parameters: block.Get<NeonPoolWords>(), block.Get<float>(),
  // block.Set(NeonSoftmaxWords{1.0f, -1}).
  template <class T>
  T Get() const {
    static_assert(std::is_trivially_copyable_v<T> && sizeof(T) <= sizeof(words));
    T value;
    std::memcpy(static_cast<void*>(&value), words.data(), sizeof(T));
    return value;
  }
  template <class T>
  void Set(const T& value) {
    static_assert(std::is_trivially_copyable_v<T> && sizeof(T) <= sizeof(words));
    std::memcpy(words.data(), &value, sizeof(T));
  }
};
static_assert(sizeof(NeonParameterBlock) == 136);

// The operation that NeonIsSupport is asked about.
struct NeonOpParams : NeonParameterBlock {
  uint8_t relaxFp32 = 0;  // 1 if 32-bit floats may be computed in half precision
  uint8_t unused[7] = {};
};
static_assert(sizeof(NeonOpParams) == 144);

// An operand of an operation, as the command buffer stores it.
struct alignas(8) NeonTensor {
  uint64_t id = 0;
  uint64_t memoryId = 0;  // For a constant, the address of its data at run time.
  NeonLifetime lifetime = NeonLifetime::TEMP;
  uint32_t reserved0 = 0;
  NeonDataType dataType = NeonDataType::NONE;
  NeonDataLayout dataLayout = NeonDataLayout::NHWC;
  float scale = 0;  // 0 if the tensor has no scale, or one for each channel.
  int32_t zeroPoint = 0;
  uint32_t rank = 0;
  uint32_t reserved1 = 0;
  std::array<uint32_t, 6> dims = {};
};
static_assert(sizeof(NeonTensor) == 72);

// An operand of an operation, as the library's functions take it.
struct NeonTensorDesc : NeonTensor {
  uint32_t channelDim = 0;  // The dimension that has a scale for each index.
  uint32_t scalesSize = 0;  // The number of scales, 0 if `scale` holds for all channels.
  // The pointer takes 64 bits on 32-bit machines, too, so that the record always has the same size.
  union {
    uint64_t scalesWord = 0;
    const float* scales;  // Owned by the caller.
  };
};
static_assert(sizeof(NeonTensorDesc) == 88);

// An operation as NeonPrepareModel takes it.
struct NeonOperation : NeonParameterBlock {
  uint32_t inputCount = 0;
  uint32_t outputCount = 0;
  const uint64_t* inputs = nullptr;  // Tensor ids.
  const uint64_t* outputs = nullptr;
};

struct NeonDriver;  // A handle of the library, which alone knows its content.

}  // namespace quiren::neon

// The library's functions. If they return an int, 0 stands for a failure. Several threads may use a
// handle at once, but only one at a time may use a prepared model.
#define QUIREN_NEON_ENTRY extern "C" __attribute__((visibility("default")))

QUIREN_NEON_ENTRY quiren::neon::NeonDriver* NeonDriverCreate();
// Deletes `driver`, and all models that were prepared with it.
QUIREN_NEON_ENTRY void NeonDriverDelete(quiren::neon::NeonDriver* driver);

// Returns 1 if the library has a kernel for the operation on operands of these data types, and 0 if
// not.
QUIREN_NEON_ENTRY int NeonIsSupport(quiren::neon::NeonDriver* driver, uint32_t inputCount,
                                    const quiren::neon::NeonTensorDesc* inputs,
                                    uint32_t outputCount,
                                    const quiren::neon::NeonTensorDesc* outputs,
                                    quiren::neon::NeonOpParams params);

// Prepares a network, and sets `modelId` to a number by which the functions below know the network.
// The caller may free `operations` and `tensors` afterwards.
QUIREN_NEON_ENTRY int NeonPrepareModel(quiren::neon::NeonDriver* driver, uint32_t operationCount,
                                       const quiren::neon::NeonOperation* operations,
                                       uint32_t tensorCount,
                                       const quiren::neon::NeonTensorDesc* tensors, bool relaxFp32,
                                       uint32_t* modelId);
QUIREN_NEON_ENTRY int NeonIsUidPrepareModelExist(quiren::neon::NeonDriver* driver,
                                                 uint32_t modelId);

// Sets the memory that the model reads an INPUT tensor from, or writes an OUTPUT tensor to, in all
// runs until the next such call. `flags` is 0.
QUIREN_NEON_ENTRY int NeonSetModelIOBuffer(quiren::neon::NeonDriver* driver, uint32_t modelId,
                                           uint64_t tensorId, void* hostAddress, uint32_t flags);
// Runs the model once; the outputs are written when it returns.
QUIREN_NEON_ENTRY int NeonExecuteUidPrepareModel(quiren::neon::NeonDriver* driver,
                                                 uint32_t modelId);
// Makes the next run write the duration of operation i, in milliseconds, to times[i]. `count` is
// the number of elements. Before `times` is freed, call this with nullptr and 0.
QUIREN_NEON_ENTRY int NeonSetProfiler(quiren::neon::NeonDriver* driver, uint32_t modelId,
                                      double* times, uint32_t count);

// `dlaVersion` holds the first eight bytes of a command buffer. Returns 1 if the library can read a
// buffer that begins like that, and 0 if not. Sets `libraryVersion` to the bytes that the library
// expects.
QUIREN_NEON_ENTRY int NeonValidateCompatibility(quiren::neon::NeonDriver* driver,
                                                uint64_t dlaVersion, uint64_t* libraryVersion);
