#ifndef QUIREN_QUIREN_H_
#define QUIREN_QUIREN_H_

// Quiren compiles a neural network for the accelerators of the chip that the program runs on, and
// runs the network there.
//
//   1. Describe the network:  QuirenModel_create, _addOperand, _setOperandValue, _addOperation,
//                             _identifyInputsAndOutputs, _finish
//   2. Compile it:            QuirenCompilation_create, _finish
//   3. Run it, many times:    QuirenExecution_create, _setInput, _setOutput, _compute
//
// Results: Functions that return int return a QuirenResultCode. The descriptions below don't repeat
// that a function returns QUIREN_UNEXPECTED_NULL if a required pointer is null, and QUIREN_BAD_DATA
// if an index is out of range. If a function fails, the objects passed to it can still be used. A
// pointer to a new object is then set to null. Other output parameters keep their values, unless
// the function's description says otherwise. The log (tag "quiren") normally explains what went
// wrong.
//
// Ownership: Every object that a _create function makes must be released with the _free function of
// the same family, for instance QuirenModel_free. These functions accept null. A model must not be
// released before its compilations, nor a compilation before its executions.
//
// Threads: Several threads may use different objects at the same time, but only one thread at a
// time may use the same object. There is one exception: several threads may create executions of
// the same finished compilation, and run them. Such executions run one after the other.
//
// Processes: All calls must have returned before the process exits or the library is closed. A
// program that calls fork or daemon must do so before its first call of this library. A child
// process inherits the library's objects but not its threads, so it may hang when it uses such an
// object, or even when it releases it.

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef enum {
  QUIREN_NO_ERROR = 0,
  QUIREN_OUT_OF_MEMORY = 1,    // also returned when an operand's value is set in a finished model
  QUIREN_UNEXPECTED_NULL = 3,  // a required pointer is null
  QUIREN_BAD_DATA = 4,         // an argument, or what it points to, isn't valid
  QUIREN_OP_FAILED = 5,
  QUIREN_COMPILE_FAILED = 6,
  QUIREN_BAD_STATE = 7,                 // called too early, too late or twice
  QUIREN_OUTPUT_INSUFFICIENT_SIZE = 9,  // a buffer is smaller than the output it is bound to
  QUIREN_MISSED_DEADLINE = 11           // an accelerator or a QUIREN_WHILE took too long
} QuirenResultCode;

// The type of an operand. A scalar has no dimensions and holds a parameter of an operation. A
// tensor has at least one dimension and holds data. Its elements are stored without gaps, and the
// last dimension varies fastest.
//
// Elements of quantised tensors stand for real numbers: (stored value - zeroPoint) * scale. The
// zero point is 0 for QUIREN_TENSOR_INT32 and for types with _SYMM in their names.
typedef enum {
  QUIREN_FLOAT32 = 0,
  QUIREN_INT32 = 1,
  QUIREN_UINT32 = 2,
  QUIREN_TENSOR_FLOAT32 = 3,
  QUIREN_TENSOR_INT32 = 4,         // quantised if its scale is above 0
  QUIREN_TENSOR_QUANT8_ASYMM = 5,  // uint8_t
  QUIREN_BOOL = 6,                 // one byte, 0 or 1
  QUIREN_TENSOR_QUANT16_SYMM = 7,  // int16_t
  QUIREN_TENSOR_FLOAT16 = 8,       // its operations take float parameters as QUIREN_FLOAT16
  QUIREN_TENSOR_BOOL8 = 9,         // one byte for each element, 0 or 1
  QUIREN_FLOAT16 = 10,
  QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL = 11,  // int8_t, with a scale for each channel
  QUIREN_TENSOR_QUANT16_ASYMM = 12,            // uint16_t
  QUIREN_TENSOR_QUANT8_SYMM = 13,              // int8_t; for weights
  QUIREN_TENSOR_QUANT8_ASYMM_SIGNED = 14,      // int8_t; such weights need data of this type, too
  QUIREN_SUBGRAPH = 15                         // a model, see QuirenModel_setOperandValueFromModel
} QuirenOperandCode;

// How convolutions and pools pad an image if their inputs don't list the four paddings one by one.
// SAME adds as much padding as an output of ceil(input / stride) elements needs, and VALID adds
// none. In a TRANSPOSE_CONV_2D, input and output change places. Any other number is treated as
// VALID.
typedef enum { QUIREN_PADDING_SAME = 1, QUIREN_PADDING_VALID = 2 } QuirenPaddingScheme;

// An activation function that an operation applies to its result.
typedef enum {
  QUIREN_FUSED_NONE = 0,
  QUIREN_FUSED_RELU = 1,   // max(x, 0)
  QUIREN_FUSED_RELU1 = 2,  // clamped to -1 ... 1
  QUIREN_FUSED_RELU6 = 3   // clamped to 0 ... 6
} QuirenFuseCode;

// Operations. Their numbers and meanings are those of the Android Neural Networks API.
//
// The comment after each operation lists its inputs in order. The operation has one output, a
// tensor, unless the comment lists others after "->". In these lists
//
//   image     is a tensor of N, H, W, C;
//   pad       is a QuirenPaddingScheme, or in its place four numbers for the padding at the left,
//             right, top and bottom. All of them are QUIREN_INT32;
//   fuse      is a QuirenFuseCode, passed as QUIREN_INT32;
//   nchw      is a QUIREN_BOOL that must be false: tensors of N, C, H, W aren't supported;
//   [a, [b]]  are optional inputs. b may only be given together with a.
//
// Operations without a list are here only for completeness: a model that contains one can't be
// compiled. operations.md shows which accelerators run the others.
//
// Parameters, biases and the exponent of POW must be constants, and so must the filter of
// TRANSPOSE_CONV_2D. Other filters and weights may also be computed by the network, if an
// accelerator supports that. The CPU supports it for FULLY_CONNECTED only, and for at most 2^28
// multiplications.
//
// The size of the output of RESHAPE, EXPAND_DIMS, SQUEEZE, RESIZE_*, TRANSPOSE_CONV_2D and
// ROI_ALIGN is taken from the dimensions of the output's operand. The inputs that repeat this
// information (shape, outputShape, axis, axes, width and height) aren't read, so a mistake in them
// goes unnoticed.
//
// There is no batch normalisation. Fold it into the filter and the bias of the convolution before
// it. A MUL and an ADD after the convolution give the same result, but take longer.
//
// FULLY_CONNECTED reads the elements of an image in the order H, W, C. If the network was trained
// with channels first, reorder the weights. A TRANSPOSE before the FULLY_CONNECTED has the same
// effect, but ZUNA 1.5 and 1.7 don't support it.
//
// BOX_WITH_NMS_LIMIT treats class 0 as the background: boxes of this class are never returned, and
// unused rows of the outputs have class 0. maxDetections is a limit for each image, and a negative
// number means no limit. The outputs must have enough rows for the boxes of all images. If there is
// only one image, boxes that don't fit are left out.
//
// WHILE passes the same inputs to both of its models. The outputs of bodyModel replace the first of
// these inputs for the next round. If bodyModel never runs, WHILE returns the first inputs.
typedef enum {
  QUIREN_ADD = 0,                // a, b, fuse
  QUIREN_AVERAGE_POOL_2D = 1,    // image, pad, strideW, strideH, windowW, windowH, fuse, [nchw]
  QUIREN_CONCATENATION = 2,      // tensor, ..., tensor, axis
  QUIREN_CONV_2D = 3,            // image, filter (O, H, W, I), bias, pad, strideW, strideH, fuse,
                                 // [nchw, [dilationW, dilationH]]
  QUIREN_DEPTHWISE_CONV_2D = 4,  // image, filter (1, H, W, O), bias, pad, strideW, strideH,
                                 // multiplier, fuse, [nchw, [dilationW, dilationH]]
  QUIREN_DEPTH_TO_SPACE = 5,     // image, blockSize, [nchw]
  QUIREN_DEQUANTIZE = 6,         // tensor
  QUIREN_EMBEDDING_LOOKUP = 7,
  QUIREN_FLOOR = 8,            // tensor
  QUIREN_FULLY_CONNECTED = 9,  // tensor, weights (O, I), bias, fuse
  QUIREN_HASHTABLE_LOOKUP = 10,
  QUIREN_L2_NORMALIZATION = 11,  // tensor, [axis]
  QUIREN_L2_POOL_2D = 12,        // same inputs as AVERAGE_POOL_2D
  QUIREN_LOCAL_RESPONSE_NORMALIZATION = 13,
  QUIREN_LOGISTIC = 14,  // tensor
  QUIREN_LSH_PROJECTION = 15,
  QUIREN_LSTM = 16,
  QUIREN_MAX_POOL_2D = 17,      // same inputs as AVERAGE_POOL_2D
  QUIREN_MUL = 18,              // a, b, fuse
  QUIREN_RELU = 19,             // tensor
  QUIREN_RELU1 = 20,            // tensor
  QUIREN_RELU6 = 21,            // tensor
  QUIREN_RESHAPE = 22,          // tensor, shape
  QUIREN_RESIZE_BILINEAR = 23,  // image, width, height, [nchw, [alignCorners, [halfPixelCenters]]]
  QUIREN_RNN = 24,
  QUIREN_SOFTMAX = 25,         // tensor, beta, [axis]
  QUIREN_SPACE_TO_DEPTH = 26,  // image, blockSize, [nchw]
  QUIREN_SVDF = 27,
  QUIREN_TANH = 28,               // tensor
  QUIREN_BATCH_TO_SPACE_ND = 29,  // image, blockShape, [nchw]
  QUIREN_DIV = 30,                // a, b, fuse
  QUIREN_MEAN = 31,               // tensor, axes, keepDims (QUIREN_INT32)
  QUIREN_PAD = 32,                // tensor, paddings (rank x 2)
  QUIREN_SPACE_TO_BATCH_ND = 33,  // image, blockShape, paddings (2 x 2), [nchw]
  QUIREN_SQUEEZE = 34,            // tensor, axes
  QUIREN_STRIDED_SLICE = 35,      // tensor, begin, end, strides, beginMask, endMask, shrinkMask
  QUIREN_SUB = 36,                // a, b, fuse
  QUIREN_TRANSPOSE = 37,          // tensor, permutation
  QUIREN_ABS = 38,                // tensor
  QUIREN_ARGMAX = 39,             // tensor, axis
  QUIREN_ARGMIN = 40,             // tensor, axis
  QUIREN_AXIS_ALIGNED_BBOX_TRANSFORM = 41,  // boxes, deltas, batchIndexes, imageSizes
  QUIREN_BIDIRECTIONAL_SEQUENCE_LSTM = 42,
  QUIREN_BIDIRECTIONAL_SEQUENCE_RNN = 43,
  QUIREN_BOX_WITH_NMS_LIMIT = 44,  // scores, boxes, batchIndexes, scoreThreshold, maxDetections,
                                   // kernel, iouThreshold, sigma, nmsScoreThreshold -> scores,
                                   // boxes, classes, batchIndexes
  QUIREN_CAST = 45,                // tensor
  QUIREN_CHANNEL_SHUFFLE = 46,     // tensor, groups, axis
  QUIREN_DETECTION_POSTPROCESSING = 47,
  QUIREN_EQUAL = 48,        // a, b
  QUIREN_EXP = 49,          // tensor
  QUIREN_EXPAND_DIMS = 50,  // tensor, axis
  QUIREN_GATHER = 51,       // tensor, axis, indexes
  QUIREN_GENERATE_PROPOSALS = 52,
  QUIREN_GREATER = 53,                 // a, b
  QUIREN_GREATER_EQUAL = 54,           // a, b
  QUIREN_GROUPED_CONV_2D = 55,         // image, filter (O, H, W, I / groups), bias, pad, strideW,
                                       // strideH, groups, fuse, nchw
  QUIREN_HEATMAP_MAX_KEYPOINT = 56,    // heatmaps, boxes, nchw -> scores, positions
  QUIREN_INSTANCE_NORMALIZATION = 57,  // image, gamma, beta, epsilon, nchw
  QUIREN_LESS = 58,                    // a, b
  QUIREN_LESS_EQUAL = 59,              // a, b
  QUIREN_LOG = 60,
  QUIREN_LOGICAL_AND = 61,           // a, b
  QUIREN_LOGICAL_NOT = 62,           // tensor
  QUIREN_LOGICAL_OR = 63,            // a, b
  QUIREN_LOG_SOFTMAX = 64,           // tensor, beta, axis
  QUIREN_MAXIMUM = 65,               // a, b
  QUIREN_MINIMUM = 66,               // a, b
  QUIREN_NEG = 67,                   // tensor
  QUIREN_NOT_EQUAL = 68,             // a, b
  QUIREN_PAD_V2 = 69,                // tensor, paddings (rank x 2), padValue
  QUIREN_POW = 70,                   // base, exponent
  QUIREN_PRELU = 71,                 // tensor, slope
  QUIREN_QUANTIZE = 72,              // tensor
  QUIREN_QUANTIZED_16BIT_LSTM = 73,  // input, 4 input weights, 4 recurrent weights, 4 biases,
                                     // cellState, output -> cellState, output
  QUIREN_RANDOM_MULTINOMIAL = 74,
  QUIREN_REDUCE_ALL = 75,
  QUIREN_REDUCE_ANY = 76,  // tensor, axes, keepDims (QUIREN_BOOL)
  QUIREN_REDUCE_MAX = 77,  // same inputs as REDUCE_ANY
  QUIREN_REDUCE_MIN = 78,  // same inputs as REDUCE_ANY
  QUIREN_REDUCE_PROD = 79,
  QUIREN_REDUCE_SUM = 80,  // same inputs as REDUCE_ANY
  QUIREN_ROI_ALIGN = 81,   // image, boxes, batchIndexes, height, width, heightRatio, widthRatio,
                           // samplesH, samplesW, nchw
  QUIREN_ROI_POOLING = 82,
  QUIREN_RSQRT = 83,   // tensor
  QUIREN_SELECT = 84,  // condition, valueIfTrue, valueIfFalse
  QUIREN_SIN = 85,
  QUIREN_SLICE = 86,              // tensor, begin, size
  QUIREN_SPLIT = 87,              // tensor, axis, count -> count tensors
  QUIREN_SQRT = 88,               // tensor
  QUIREN_TILE = 89,               // tensor, multiples
  QUIREN_TOPK_V2 = 90,            // tensor, k -> values, indexes
  QUIREN_TRANSPOSE_CONV_2D = 91,  // image, filter (O, H, W, I), bias, then either outputShape and a
                                  // padding scheme or the four paddings, then strideW, strideH,
                                  // fuse, nchw
  QUIREN_UNIDIRECTIONAL_SEQUENCE_LSTM = 92,
  QUIREN_UNIDIRECTIONAL_SEQUENCE_RNN = 93,
  QUIREN_RESIZE_NEAREST_NEIGHBOR = 94,  // same inputs as RESIZE_BILINEAR, but nchw is required
  QUIREN_QUANTIZED_LSTM = 95,
  QUIREN_IF = 96,     // condition, thenModel, elseModel, inputs of the chosen model -> its outputs
  QUIREN_WHILE = 97,  // conditionModel, bodyModel, shared inputs -> outputs of bodyModel's last run
  QUIREN_ELU = 98,    // tensor, alpha
  QUIREN_HARD_SWISH = 99,  // tensor
  QUIREN_FILL = 100,       // shape, value
  QUIREN_RANK = 101
} QuirenOperationCode;

// Whether a network should run fast or save power.
typedef enum {
  QUIREN_PREFER_LOW_POWER = 0,
  QUIREN_PREFER_FAST_SINGLE_ANSWER = 1,  // the default
  QUIREN_PREFER_SUSTAINED_SPEED = 2,     // for many inferences in a row
  QUIREN_PREFER_TOP_SPEED = 3            // as fast as possible, whatever power it takes
} QuirenPreference;

// How urgent a network is, compared with others that use the same accelerators.
typedef enum {
  QUIREN_PRIORITY_LOW = 90,
  QUIREN_PRIORITY_MEDIUM = 100,  // the default
  QUIREN_PRIORITY_HIGH = 110
} QuirenPriority;

// Hints for QuirenCompilation_setOptimizationHint. They are bits that may be combined.
typedef enum {
  QUIREN_OPTIMIZE_MULTI_CORE = 1,   // spread the network over the cores of an accelerator
  QUIREN_OPTIMIZE_DEPTH_FIRST = 2,  // run layers tile by tile, so that less data leaves the chip
  QUIREN_OPTIMIZE_BATCH = 4  // compute the images of a batch one by one; needs a batch of 2 or more
} QuirenOptimizationHint;

typedef struct {
  uint8_t major, minor, patch;
} QuirenVersion;

typedef struct {
  int32_t type;                // a QuirenOperandCode, or an extension's type
  uint32_t dimensionCount;     // 0 for a scalar
  const uint32_t* dimensions;  // 0 for a dynamic dimension, which is known only at execution
  float scale;                 // of quantised data, else 0
  int32_t zeroPoint;           // of asymmetrically quantised data, else 0
} QuirenOperandType;

// The scales of a tensor that is quantised with a scale of its own for each channel.
typedef struct {
  uint32_t channelDim;  // which of the dimensions is that of the channels
  uint32_t scaleCount;  // the number of channels
  const float* scales;  // one for each channel, above 0
} QuirenSymmPerChannelQuantParams;

typedef struct QuirenDevice QuirenDevice;            // an accelerator of this machine
typedef struct QuirenModel QuirenModel;              // the description of a network
typedef struct QuirenCompilation QuirenCompilation;  // settings, and the compiled network
typedef struct QuirenExecution QuirenExecution;      // runs a compiled network with its own buffers
typedef struct QuirenMemory QuirenMemory;            // memory that accelerators may share
typedef struct QuirenEvent QuirenEvent;              // signals that something is done
typedef struct AHardwareBuffer AHardwareBuffer;      // a type of Android

// ---- The library and the machine ----------------------------------------------------------------

int Quiren_getVersion(QuirenVersion* version);

// Return for how many nanoseconds a QUIREN_WHILE may run by default, and the largest limit that
// QuirenExecution_setLoopTimeout can set.
uint64_t Quiren_getDefaultLoopTimeout(void);
uint64_t Quiren_getMaximumLoopTimeout(void);

// Gets the size of L1, the fast memory that the accelerators share, in KB. It is 0 on a machine
// without such memory.
int Quiren_getL1MemorySizeKb(uint32_t* sizeKb);

// Gets the number of devices. A device stands for an accelerator of this machine, or for two: see
// QuirenDevice_getName. The CPU isn't a device: on a machine that has only a CPU the number is 0,
// but networks from QuirenCompilation_create run there all the same.
int Quiren_getDeviceCount(uint32_t* count);

// Gets the device with this index, which begins at 0. There is nothing to release.
int Quiren_getDevice(uint32_t index, QuirenDevice** device);

// Gets the name of an accelerator. The text stays valid until the process ends.
//   "vyk-zuna"  ZUNA, which is made for neural networks
//   "vyk-dsp"   the VPU (a vision DSP), the KIPU (a vector processor), or both
//   "vyk-gpu"   the GPU
//   "vyk-img"   the GPU, through the network library of its vendor
int QuirenDevice_getName(const QuirenDevice* device, const char** name);

// Gets the kind of an accelerator, for instance "ZUNA_2_1" or "GPU". If the device stands for two
// accelerators, the text names only one of them.
int QuirenDevice_getDescription(const QuirenDevice* device, const char** description);

// Tells whether models may use an extension. The only one is QUIREN_GENERAL_OPERATION_EXTENSION.
int QuirenDevice_getExtensionSupport(const char* extensionName, bool* supported);

// ---- Models -------------------------------------------------------------------------------------

// Creates an empty model.
int QuirenModel_create(QuirenModel** model);

// Releases a model. Compilations made from it, and models that refer to it, must be released first.
void QuirenModel_free(QuirenModel* model);

// Ends the description of the network. The model can be compiled from then on, and must not be
// changed any more, with one exception: QuirenModel_setOperandExtensionData needs a finished model.
// Not every other function returns an error if it is called too late. Returns QUIREN_BAD_STATE if
// the model is finished already.
int QuirenModel_finish(QuirenModel* model);

// Adds an operand. Operands are numbered from 0 in the order in which they are added, and other
// functions refer to them by these numbers. The dimensions are copied.
int QuirenModel_addOperand(QuirenModel* model, const QuirenOperandType* type);

// Makes the operand a constant. `length` is in bytes, and must be the size of the operand's type
// times its dimensions. If the type belongs to an extension, the value may have any length.
//
// Up to 128 bytes are copied. A longer value isn't: its buffer must stay valid and unchanged until
// the model and every compilation made from it are released.
//
// Inputs and outputs of the model can't be constants: a model where one has a value doesn't
// compile. There is one exception: if the operand is an output already, the value is ignored, and
// the log has a warning.
int QuirenModel_setOperandValue(QuirenModel* model, uint32_t index, const void* buffer,
                                size_t length);

// Makes the operand refer to another model, `value`: a branch of a QUIREN_IF, or the condition or
// the body of a QUIREN_WHILE. `value` must not be released before `model`. Returns QUIREN_BAD_STATE
// if `value` isn't finished.
int QuirenModel_setOperandValueFromModel(QuirenModel* model, uint32_t index,
                                         const QuirenModel* value);

// Sets the scales of a QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL operand. They are copied. This type is
// meant for filters and weights: no device runs a QUIREN_DEQUANTIZE of a tensor whose scales
// differ.
int QuirenModel_setOperandSymmPerChannelQuantParams(
    QuirenModel* model, uint32_t index, const QuirenSymmPerChannelQuantParams* channelQuant);

// Attaches a copy of the data to an operand of an extension's type. The library only stores the
// copy: no operation reads it. Must be called after QuirenModel_finish, and returns
// QUIREN_BAD_STATE before.
int QuirenModel_setOperandExtensionData(QuirenModel* model, uint32_t index, const void* data,
                                        size_t length);

// Adds an operation. `type` is a QuirenOperationCode, or a type from
// QuirenModel_getExtensionOperationType. `inputs` and `outputs` are numbers of operands.
//
// An operation must be added after those that compute its inputs, and no two operations may have
// the same output. Whether the operands exist and suit the operation is only checked when the model
// is compiled.
//
// In this function and the next two, `inputs` and `outputs` must not be null, even if they are
// empty.
int QuirenModel_addOperation(QuirenModel* model, int32_t type, uint32_t inputCount,
                             const uint32_t* inputs, uint32_t outputCount, const uint32_t* outputs);

// Adds an operation that a vendor defines and that is known by its name. If its last input is a
// constant, that holds the parameters of the operation.
//
// The vendor "vyk" has operations on images, such as "qcv_GaussianBlur". For them `device` may be
// null. Their parameters are the text of a JSON object, in a constant tensor of bytes
// (QUIREN_TENSOR_QUANT8_ASYMM). tests/support/CvExamples.h has an example of each operation.
//
// Plug-ins add operations to the device "vyk-dsp", as vpu_plugin.h explains. For them `device` must
// be that device.
int QuirenModel_addOperationExtension(QuirenModel* model, const char* name, const char* vendor,
                                      const QuirenDevice* device, uint32_t inputCount,
                                      const uint32_t* inputs, uint32_t outputCount,
                                      const uint32_t* outputs);

// Sets which operands are the inputs and outputs of the network. Executions read and write these in
// the caller's buffers, and refer to them by their positions in the lists. The list of inputs must
// not name an operand twice. Another call replaces both lists. Returns QUIREN_BAD_STATE if the
// model is finished and already has inputs or outputs.
int QuirenModel_identifyInputsAndOutputs(QuirenModel* model, uint32_t inputCount,
                                         const uint32_t* inputs, uint32_t outputCount,
                                         const uint32_t* outputs);

// Sets whether operations on 32-bit floats may be computed with 16-bit floats. The default is
// false. With 16 bits, inputs beyond 65504 may become infinite, and results NaN. Whole numbers
// beyond 2048 may be rounded, even if a QUIREN_CAST turns them into indexes.
int QuirenModel_relaxComputationFloat32toFloat16(QuirenModel* model, bool allow);

// Set whether the library leaves out the conversion of inputs or outputs. The caller then provides
// inputs in the form that the first accelerator works with, or gets outputs in the form of the last
// one. The default is false. Compiling fails if several accelerators read the same input in
// different forms.
//
// In these forms dimensions may be padded: the tensor's elements come first along each dimension,
// and the padding after them may have any value. QuirenCompilation_getInputPaddedDimensions and the
// three functions after it get the padded dimensions and the size in bytes.
//
// Elements have the type that the model gives them, except that 32-bit floats become 16-bit floats
// if the network is computed with these. QuirenModel_relaxComputationFloat32toFloat16 only allows
// that: compare the size in bytes with the dimensions to see whether it is so.
int QuirenModel_suppressInputConversion(QuirenModel* model, bool suppress);
int QuirenModel_suppressOutputConversion(QuirenModel* model, bool suppress);

// The name of the extension for operations that QuirenOperationCode lacks. All of these have the
// extension's operation type 0, and are told apart by their names. An operation's name is in its
// last input, an operand of the extension's type 256 whose value has these bytes:
//   one byte, the length of a text that is not used; the text;
//   four bytes, little endian, the length of the name; the name.
//
// The operations are listed here with their inputs before that operand. A volume is a tensor of N,
// D, H, W, C, and scheme is a QuirenPaddingScheme.
//
//   VYKEXT_AVERAGE_POOL_3D     volume, scheme, strideH, strideD, strideW, windowH, windowD,
//                              windowW, fuse
//   VYKEXT_CONV_3D             volume, filter (O, D, H, W, I), bias, scheme, strideH, strideD,
//                              strideW, fuse, dilationH, dilationD, dilationW
//   VYKEXT_CROP_AND_RESIZE     image, boxes (top, left, bottom, right; 0 is the first pixel and 1
//                              the last), batchIndexes, size (height, width; not read, since the
//                              output's operand has it), extrapolationValue, 1 (for bilinear)
//   VYKEXT_MAX_POOL_3D         same inputs as VYKEXT_AVERAGE_POOL_3D
//   VYKEXT_SQUARE              tensor
//   VYKEXT_SQUARED_DIFFERENCE  a, b
//   mirrorpadvyk               tensor, paddings (rank x 2), mode (2 repeats the outermost elements,
//                              1 doesn't)
//   reversevyk                 tensor, axes
//   unpackvyk                  tensor, axis -> a tensor for each element of the axis
//
// Most other names, such as VYKEXT_CONV_2D, stand for operations that QuirenOperationCode has: use
// the codes instead.
#define QUIREN_GENERAL_OPERATION_EXTENSION "com.orbavine.general_operation"

// Get the number that stands for an extension's operand type or operation type in this model, for
// QuirenModel_addOperand or QuirenModel_addOperation. Return QUIREN_OP_FAILED if the extension
// isn't supported.
int QuirenModel_getExtensionOperandType(QuirenModel* model, const char* extensionName,
                                        uint16_t typeWithinExtension, int32_t* type);
int QuirenModel_getExtensionOperationType(QuirenModel* model, const char* extensionName,
                                          uint16_t typeWithinExtension, int32_t* type);

// Sets the folder for the reports of compilations that QuirenCompilation_createForDebug creates
// later. It must exist, and the path must end with a slash. The default is
// "/data/vendor/nn/debug/".
int QuirenDebug_setReportPath(QuirenModel* model, const char* path);

// Find out which operations of a finished model can run on this machine, or on the given devices.
// The results are in the order in which the operations were added. This runs the first stages of a
// compilation.
//
// `operationCount` is the length of `supported`. The second function has no such parameter: there
// `supported` must have room for all operations of the model.
int QuirenModel_getSupportedOperations(QuirenModel* model, bool* supported,
                                       uint32_t operationCount);
int QuirenModel_getSupportedOperationsForDevices(QuirenModel* model,
                                                 const QuirenDevice* const* devices,
                                                 uint32_t deviceCount, bool* supported);

// Creates a compilation, and the model that belongs to it, from the bytes that
// QuirenCompilation_storeCompiledNetwork wrote. The compilation is ready to run, without compiling,
// but can't be stored again. Release the compilation first, and then the model, which is only there
// for this compilation: it has no operations that could be compiled again. The buffer may be
// released as soon as the function has returned.
//
// Returns QUIREN_BAD_DATA if the bytes are no valid network, or if the machine lacks an accelerator
// that the network was compiled for. Not all damage is noticed: if a weight has changed, the
// network is restored and computes something else. Keep a checksum with the bytes.
int QuirenModel_restoreFromCompiledNetwork(QuirenModel** model, QuirenCompilation** compilation,
                                           const void* buffer, size_t size);

// ---- Compilations -------------------------------------------------------------------------------

// Create a compilation of a finished model, for all devices and the CPU, or only for the given
// devices. Return QUIREN_BAD_STATE if the model isn't finished.
int QuirenCompilation_create(QuirenModel* model, QuirenCompilation** compilation);
int QuirenCompilation_createForDevices(QuirenModel* model, const QuirenDevice* const* devices,
                                       uint32_t deviceCount, QuirenCompilation** compilation);

// Creates a compilation whose executions normally run layer by layer, and report on each layer.
// Every run writes a new folder with the files "summary.html" and "config.json". The second one
// steers later executions if it is copied to the folder of QuirenDebug_setReportPath.
int QuirenCompilation_createForDebug(QuirenModel* model, QuirenCompilation** compilation);

void QuirenCompilation_free(QuirenCompilation* compilation);

// Compiles the network, or reads it from the cache. If this returns QUIREN_COMPILE_FAILED, the log
// tells why, for instance which operations no device can run.
int QuirenCompilation_finish(QuirenCompilation* compilation);

// The following settings must be made before QuirenCompilation_finish. Later they return
// QUIREN_BAD_STATE or have no effect.

// Sets the cache, a folder that must exist: the compiled network is kept there, and later
// compilations with the same token read it instead of compiling. The token has 32 bytes. Choose
// another one whenever the model, the settings, the devices or this library change.
// QuirenCompilation_storeCompiledNetwork refuses a network that was read from the cache.
int QuirenCompilation_setCaching(QuirenCompilation* compilation, const char* cacheDir,
                                 const uint8_t* token);

// Sets a QuirenPreference.
int QuirenCompilation_setPreference(QuirenCompilation* compilation, int32_t preference);

// Sets a QuirenPriority.
int QuirenCompilation_setPriority(QuirenCompilation* compilation, int32_t priority);

// Sets how much of L1, the accelerators' fast shared memory, the network may use. The default,
// which is also the maximum, is the size that Quiren_getL1MemorySizeKb gets.
int QuirenCompilation_setL1MemorySizeKb(QuirenCompilation* compilation, uint32_t sizeKb);

// Sets a combination of QuirenOptimizationHint bits.
int QuirenCompilation_setOptimizationHint(QuirenCompilation* compilation, uint32_t hint);

// Adds options for the compiler to those that were given before. They are written as on a command
// line and separated by single spaces. Unknown options are ignored. An option with a wrong value
// makes QuirenCompilation_finish fail.
//   --show-exec-plan       the log tells which accelerator runs which operations
//   --show-memory-summary  the log tells how much memory each part of the network takes
//   --opt=3                compiles for longer, so that the network is faster; 0 to 3, by default 2
//   --opt-bw               moves less data to and from memory; implies --opt=3
//   --opt-aggressive       allows optimisations that may cost accuracy
int QuirenCompilation_setOptimizationString(QuirenCompilation* compilation, const char* options);

// Sets whether inputs and outputs may be stored without the padding that accelerators prefer.
int QuirenCompilation_setTrimIOAlignment(QuirenCompilation* compilation, bool enable);

// Sets whether ZUNA 1.5 to 2.1 may compute dilated convolutions as plain ones. The default is
// false. These versions need it for other dilations than 1, 2, 4 and 8, and run such convolutions
// only if both width and height are dilated.
int QuirenCompilation_setSWDilatedConv(QuirenCompilation* compilation, bool enable);

// Get the padded dimensions, and the size in bytes, that an input or output has in memory if its
// conversion is suppressed: see QuirenModel_suppressInputConversion. They may only be called after
// QuirenCompilation_finish. `dimensions` must have room for 4 values: N, H, W, C. Until the network
// has run, a dynamic dimension is UINT32_MAX, and the size is 0.
int QuirenCompilation_getInputPaddedDimensions(QuirenCompilation* compilation, int32_t index,
                                               uint32_t* dimensions);
int QuirenCompilation_getOutputPaddedDimensions(QuirenCompilation* compilation, int32_t index,
                                                uint32_t* dimensions);
int QuirenCompilation_getInputPaddedSize(QuirenCompilation* compilation, int32_t index,
                                         size_t* size);
int QuirenCompilation_getOutputPaddedSize(QuirenCompilation* compilation, int32_t index,
                                          size_t* size);

// Write the compiled network into a buffer, for QuirenModel_restoreFromCompiledNetwork: the first
// function gets the size in bytes, and the second needs a buffer of exactly that size. Both return
// QUIREN_BAD_STATE before QuirenCompilation_finish and after the first QuirenExecution_create.
int QuirenCompilation_getCompiledNetworkSize(QuirenCompilation* compilation, size_t* size);
int QuirenCompilation_storeCompiledNetwork(QuirenCompilation* compilation, void* buffer,
                                           size_t size);

// ---- Executions ---------------------------------------------------------------------------------

// Creates an execution, which runs the compiled network with its own input and output buffers.
// Returns QUIREN_BAD_STATE if the compilation isn't finished, or if its network can't be loaded.
int QuirenExecution_create(QuirenCompilation* compilation, QuirenExecution** execution);
void QuirenExecution_free(QuirenExecution* execution);

// Set the buffer that an input is read from, or an output is written to. Every run uses this buffer
// until another one is set. `length` is in bytes. `type` may be null: it is only needed to give the
// extents of dynamic dimensions.
//
// An input with a null buffer and length 0 has no value. The next run returns QUIREN_BAD_DATA if an
// operation reads it.
int QuirenExecution_setInput(QuirenExecution* execution, int32_t index,
                             const QuirenOperandType* type, const void* buffer, size_t length);
int QuirenExecution_setOutput(QuirenExecution* execution, int32_t index,
                              const QuirenOperandType* type, void* buffer, size_t length);

// Set a part of a memory object as the buffer of an input or output. Accelerators may use it
// without a copy.
int QuirenExecution_setInputFromMemory(QuirenExecution* execution, uint32_t index,
                                       const QuirenOperandType* type, const QuirenMemory* memory,
                                       size_t offset, size_t length);
int QuirenExecution_setOutputFromMemory(QuirenExecution* execution, uint32_t index,
                                        const QuirenOperandType* type, const QuirenMemory* memory,
                                        size_t offset, size_t length);

// Runs the network, and returns when the outputs are written. Returns QUIREN_BAD_STATE if an input
// was never set. An output that was never set isn't written.
int QuirenExecution_compute(QuirenExecution* execution);

// Runs the network as soon as all dependencies have signalled. `event` signals when the outputs are
// written, and must be released before the execution. `duration` is not used.
//
// If a dependency is the event of an execution that has failed, this one runs all the same, and its
// own event doesn't tell. To find out, call QuirenEvent_wait for each event.
//
// The function returns at once only if
//   - the whole network runs on ZUNA, the KIPU or, on some machines, the VPU, and the machine has
//     the second version of the accelerators' driver system;
//   - inputs and outputs need no conversion, or the machine has EDMA for it. Conversions are needed
//     between 32-bit and 16-bit floats, and for the padding that ZUNA prefers, for instance when an
//     image has 3 channels;
//   - all inputs and outputs are in memory objects, at multiples of 128 bytes, and no output
//     overlaps an input;
//   - no earlier run of this compilation is under way.
// Otherwise it waits for the dependencies, runs the network, and only then returns.
//
// An input that the caller writes after this call must be synchronised before the dependencies
// signal, for instance by DMA_BUF_IOCTL_SYNC. It must not be in the same file as an output, because
// what the CPU has cached of the outputs' files is dropped. The outputs can be read after
// QuirenEvent_wait, not as soon as the event's fence has signalled.
int QuirenExecution_startComputeWithDependencies(QuirenExecution* execution,
                                                 const QuirenEvent* const* dependencies,
                                                 uint32_t count, uint64_t duration,
                                                 QuirenEvent** event);

// Sets for how many nanoseconds a QUIREN_WHILE may run. 0 means that there is no limit. A number
// above Quiren_getMaximumLoopTimeout is replaced by that maximum.
int QuirenExecution_setLoopTimeout(QuirenExecution* execution, uint64_t duration);

// Sets how far accelerators may raise their clock, from 1 to 100. 0 leaves that as it was. Applies
// to all executions of the compilation. Has no effect with QUIREN_PREFER_FAST_SINGLE_ANSWER, the
// default, and QUIREN_PREFER_TOP_SPEED, which always ask for 100.
int QuirenExecution_setBoostHint(QuirenExecution* execution, uint8_t boostValue);

// Get the shape of an output: the first function gets its rank, and the second its dimensions, for
// which it needs an array of that length. If the output has dynamic dimensions, its shape is known
// after the network has run.
int QuirenExecution_getOutputOperandRank(QuirenExecution* execution, int32_t index, uint32_t* rank);
int QuirenExecution_getOutputOperandDimensions(QuirenExecution* execution, int32_t index,
                                               uint32_t* dimensions);

// ---- Memory and events --------------------------------------------------------------------------

// Create a memory object from a file descriptor or a hardware buffer. Neither is copied, duplicated
// or closed: the caller must keep it until the memory object and the executions that use it are
// released.
//
// `protect` takes the same flags as mmap. It may be 0: inputs can always be read, and outputs
// written. With PROT_WRITE the file must be open for writing, even if it only holds inputs.
//
// A hardware buffer must either be a blob, or have pixels of R8G8B8A8 and no gaps between its rows.
// It must not be locked while an execution uses it.
int QuirenMemory_createFromFd(size_t size, int32_t protect, int32_t fd, size_t offset,
                              QuirenMemory** memory);
int QuirenMemory_createFromAHardwareBuffer(const AHardwareBuffer* buffer, QuirenMemory** memory);
void QuirenMemory_free(QuirenMemory* memory);

// Creates an event that signals when a sync fence does. `fd` still belongs to the caller. Returns
// QUIREN_BAD_DATA if `fd` isn't open, or is 0. A program without standard input may get a fence
// with the descriptor 0: it must pass a duplicate of it.
int QuirenEvent_createFromSyncFenceFd(int32_t fd, QuirenEvent** event);

// Gets a descriptor of the event's fence, which the caller must close. If the event has no fence,
// or the process can't open another descriptor, the function sets `fd` to -1 and returns
// QUIREN_OP_FAILED.
int QuirenEvent_getSyncFenceFd(const QuirenEvent* event, int32_t* fd);

// Waits until the event signals. Returns the result of its execution, or QUIREN_NO_ERROR if it
// belongs to none.
int QuirenEvent_wait(QuirenEvent* event);

// Waits until the event signals, and releases it.
void QuirenEvent_free(QuirenEvent* event);

#ifdef __cplusplus
}
#endif

#endif  // QUIREN_QUIREN_H_
