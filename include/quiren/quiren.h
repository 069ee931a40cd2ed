#ifndef QUIREN_QUIREN_H_
#define QUIREN_QUIREN_H_

// Quiren compiles a neural network for the accelerators of the chip it runs on, and runs it there.
//
//   1. Describe the network:  QuirenModel_create, _addOperand, _setOperandValue, _addOperation,
//                             _identifyInputsAndOutputs, _finish
//   2. Compile it:            QuirenCompilation_create, _finish
//   3. Run it, many times:    QuirenExecution_create, _setInput, _setOutput, _compute
//
// A function that answers int answers a QuirenResultCode. When it refuses a call, the objects it
// was given stay usable, and unless its description says otherwise its out-parameters stay as they
// were; one for a new object is null. The log (tag "quiren") says more. QUIREN_UNEXPECTED_NULL for
// a null pointer where one is needed, and QUIREN_BAD_DATA for an index out of range, go without
// saying below.
//
// Who owns what: every object that a _create function gives is released with the _free function of
// its family, which accepts null. A model must outlive its compilations, a compilation its
// executions.
//
// Threads: different objects may be used at the same time, one object by one thread at a time. Of a
// finished compilation several threads may create executions, and run them; executions of one
// compilation take turns. Calls must have returned before the process exits or the library is
// closed. Call fork or daemon before all of them: what a child inherits has lost its threads, and
// may hang, even when it is released.

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef enum {
  QUIREN_NO_ERROR = 0,
  QUIREN_OUT_OF_MEMORY = 1,  // also: an operand's value can't be set in a finished model
  QUIREN_UNEXPECTED_NULL = 3,
  QUIREN_BAD_DATA = 4,
  QUIREN_OP_FAILED = 5,
  QUIREN_COMPILE_FAILED = 6,
  QUIREN_BAD_STATE = 7,                 // called too early, too late or twice
  QUIREN_OUTPUT_INSUFFICIENT_SIZE = 9,  // a buffer is smaller than the output it is bound to
  QUIREN_MISSED_DEADLINE = 11
} QuirenResultCode;

// What an operand is. Scalars have no dimensions and carry the parameters of operations; tensors
// have one at least and carry data, stored densely with the last dimension varying fastest.
typedef enum {
  QUIREN_FLOAT32 = 0,
  QUIREN_INT32 = 1,
  QUIREN_UINT32 = 2,
  QUIREN_TENSOR_FLOAT32 = 3,
  QUIREN_TENSOR_INT32 = 4,         // quantised, with zero point 0, when the scale is above 0
  QUIREN_TENSOR_QUANT8_ASYMM = 5,  // uint8_t; real value = (stored value - zeroPoint) * scale
  QUIREN_BOOL = 6,                 // one byte, 0 or 1
  QUIREN_TENSOR_QUANT16_SYMM = 7,  // int16_t; real value = stored value * scale
  QUIREN_TENSOR_FLOAT16 = 8,       // float parameters of its operations are QUIREN_FLOAT16, too
  QUIREN_TENSOR_BOOL8 = 9,         // one byte an element, 0 or 1
  QUIREN_FLOAT16 = 10,
  QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL = 11,  // int8_t, with a scale for each channel
  QUIREN_TENSOR_QUANT16_ASYMM = 12,            // uint16_t
  QUIREN_TENSOR_QUANT8_SYMM = 13,              // int8_t; for weights
  QUIREN_TENSOR_QUANT8_ASYMM_SIGNED = 14,      // int8_t; as weights, only for data of this type
  QUIREN_SUBGRAPH = 15                         // a model: see QuirenModel_setOperandValueFromModel
} QuirenOperandCode;

// Padding of convolutions and pools, where the four paddings aren't given one by one. SAME gives an
// output of ceil(input / stride) elements, VALID pads nothing. Any other number counts as VALID.
typedef enum { QUIREN_PADDING_SAME = 1, QUIREN_PADDING_VALID = 2 } QuirenPaddingScheme;

// An activation that an operation applies to its result.
typedef enum {
  QUIREN_FUSED_NONE = 0,
  QUIREN_FUSED_RELU = 1,   // max(x, 0)
  QUIREN_FUSED_RELU1 = 2,  // clamped to -1 ... 1
  QUIREN_FUSED_RELU6 = 3   // clamped to 0 ... 6
} QuirenFuseCode;

// Operations, numbered and defined as in the Android Neural Networks API. Behind each stand its
// inputs in order, then "->" and its outputs where they are not one tensor.
//
// Images are tensors of N, H, W, C. A "pad" is a QuirenPaddingScheme (QUIREN_INT32), or in its
// place four QUIREN_INT32: left, right, top, bottom. "fuse" is a QuirenFuseCode (QUIREN_INT32).
// "nchw" (QUIREN_BOOL) must be false. Inputs in brackets may be left out, from the last backwards.
// Give parameters, biases and the exponent of QUIREN_POW as constants; filters and weights may be
// computed where an accelerator takes that, and on the CPU those of a FULLY_CONNECTED, unless they
// make more than 2^28 products. Operations without a list are named for completeness: no model with
// them can be compiled. Where the others run, operations.md tells.
//
// There is no batch normalisation: fold it into the filter and bias of the convolution before it. A
// MUL and an ADD behind that do the same, but take longer. A FULLY_CONNECTED reads an image by H,
// W, C: if the network was trained with channels first, reorder its weights. A TRANSPOSE before it
// does the same, but ZUNA 1.5 and 1.7 refuse that.
//
// RESHAPE, EXPAND_DIMS, SQUEEZE, RESIZE_*, TRANSPOSE_CONV_2D and ROI_ALIGN go by the extents of
// their output's operand. The shape, axis or axes, width and height among their inputs only repeat
// these, and aren't read: a mistake there goes unnoticed.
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
  QUIREN_L2_POOL_2D = 12,        // as AVERAGE_POOL_2D
  QUIREN_LOCAL_RESPONSE_NORMALIZATION = 13,
  QUIREN_LOGISTIC = 14,  // tensor
  QUIREN_LSH_PROJECTION = 15,
  QUIREN_LSTM = 16,
  QUIREN_MAX_POOL_2D = 17,      // as AVERAGE_POOL_2D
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
                                   // kernel, iouThreshold, sigma, nmsScoreThreshold
                                   // -> scores, boxes, classes, batchIndexes. Class 0 is the
                                   // background: it never comes out, and marks the rows left over.
                                   // maxDetections counts for each picture; below 0 there is no
                                   // limit. The results need room for the boxes of all pictures;
                                   // only a single picture's are cut to the room there is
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
  QUIREN_REDUCE_MAX = 77,  // as REDUCE_ANY
  QUIREN_REDUCE_MIN = 78,  // as REDUCE_ANY
  QUIREN_REDUCE_PROD = 79,
  QUIREN_REDUCE_SUM = 80,  // as REDUCE_ANY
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
  QUIREN_RESIZE_NEAREST_NEIGHBOR = 94,  // as RESIZE_BILINEAR, with nchw
  QUIREN_QUANTIZED_LSTM = 95,
  QUIREN_IF = 96,     // condition, thenModel, elseModel, the chosen model's inputs -> its outputs
  QUIREN_WHILE = 97,  // conditionModel, bodyModel, the inputs of both -> the last body's outputs
  QUIREN_ELU = 98,    // tensor, alpha
  QUIREN_HARD_SWISH = 99,  // tensor
  QUIREN_FILL = 100,       // shape, value
  QUIREN_RANK = 101
} QuirenOperationCode;

// What a compilation is to favour.
typedef enum {
  QUIREN_PREFER_LOW_POWER = 0,
  QUIREN_PREFER_FAST_SINGLE_ANSWER = 1,  // what a new compilation has
  QUIREN_PREFER_SUSTAINED_SPEED = 2,     // for inferences in a row
  QUIREN_PREFER_TOP_SPEED = 3            // as fast as the chip can, whatever it costs
} QuirenPreference;

typedef enum {
  QUIREN_PRIORITY_LOW = 90,
  QUIREN_PRIORITY_MEDIUM = 100,  // what a new compilation has
  QUIREN_PRIORITY_HIGH = 110
} QuirenPriority;

// Bits that may be combined.
typedef enum {
  QUIREN_OPTIMIZE_MULTI_CORE = 1,   // spread the network over the cores of an accelerator
  QUIREN_OPTIMIZE_DEPTH_FIRST = 2,  // run layers tile by tile, so that less data leaves the chip
  QUIREN_OPTIMIZE_BATCH = 4  // treat the images of a batch together; needs a batch of 2 or more
} QuirenOptimizationHint;

typedef struct {
  uint8_t major, minor, patch;
} QuirenVersion;

typedef struct {
  int32_t type;                // a QuirenOperandCode, or an extension's type
  uint32_t dimensionCount;     // 0 for a scalar
  const uint32_t* dimensions;  // 0 stands for a dimension that is known only at execution
  float scale;                 // of quantised data, else 0
  int32_t zeroPoint;           // of asymmetrically quantised data, else 0
} QuirenOperandType;

typedef struct {
  uint32_t channelDim;  // the dimension that the scales run along
  uint32_t scaleCount;  // its extent
  const float* scales;  // each above 0
} QuirenSymmPerChannelQuantParams;

typedef struct QuirenDevice QuirenDevice;
typedef struct QuirenModel QuirenModel;
typedef struct QuirenCompilation QuirenCompilation;
typedef struct QuirenExecution QuirenExecution;
typedef struct QuirenMemory QuirenMemory;
typedef struct QuirenEvent QuirenEvent;
typedef struct AHardwareBuffer AHardwareBuffer;  // the platform's

// ---- The library and the machine ----------------------------------------------------------------

int Quiren_getVersion(QuirenVersion* version);

// For how many nanoseconds a QUIREN_WHILE may run, unless QuirenExecution_setLoopTimeout says
// otherwise, and the most it can say.
uint64_t Quiren_getDefaultLoopTimeout(void);
uint64_t Quiren_getMaximumLoopTimeout(void);

// The size of the accelerators' fast shared memory; 0 on a machine without one.
int Quiren_getL1MemorySizeKb(uint32_t* sizeKb);

// The accelerators of this machine, numbered from 0. On a machine with only a CPU there are none:
// a network that is compiled without naming devices runs there all the same.
int Quiren_getDeviceCount(uint32_t* count);

// A device is never released.
int Quiren_getDevice(uint32_t index, QuirenDevice** device);

// "vyk-zuna", "vyk-dsp", "vyk-gpu" or "vyk-img"; "vyk-dsp" is the VPU, the KIPU or both. The text
// is valid as long as the process lives.
int QuirenDevice_getName(const QuirenDevice* device, const char** name);

// The hardware generation, for instance "ZUNA_2_1".
int QuirenDevice_getDescription(const QuirenDevice* device, const char** description);

// Whether models may use the extension. There is one: QUIREN_GENERAL_OPERATION_EXTENSION.
int QuirenDevice_getExtensionSupport(const char* extensionName, bool* supported);

// ---- Models -------------------------------------------------------------------------------------

// An empty model.
int QuirenModel_create(QuirenModel** model);

// Not before the compilations made from the model, and the models that refer to it, are released.
void QuirenModel_free(QuirenModel* model);

// Ends the description. From here on the model can be compiled, and must not be changed: not all
// functions refuse that. QUIREN_BAD_STATE for a finished model.
int QuirenModel_finish(QuirenModel* model);

// Operands are numbered from 0 in the order they are added; functions and operations name them by
// that number. The dimensions are copied.
int QuirenModel_addOperand(QuirenModel* model, const QuirenOperandType* type);

// Makes the operand a constant, which an input or output of the model can't be: such a model isn't
// compiled. Only a value for what is an output already is ignored, with a warning in the log.
// The length is the size of its type times its dimensions.
// Up to 128 bytes are copied. A longer value stays where it is: keep the buffer, unchanged, until
// the model and every compilation made from it are released.
int QuirenModel_setOperandValue(QuirenModel* model, uint32_t index, const void* buffer,
                                size_t length);

// Makes the operand refer to another, finished model: a branch of a QUIREN_IF, the condition or the
// body of a QUIREN_WHILE. Keep that model until this one is released.
// QUIREN_BAD_STATE when the other model isn't finished.
int QuirenModel_setOperandValueFromModel(QuirenModel* model, uint32_t index,
                                         const QuirenModel* value);

// The scales of a QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL operand; they are copied. They are meant
// for filters and weights: no device takes different ones in a QUIREN_DEQUANTIZE.
int QuirenModel_setOperandSymmPerChannelQuantParams(
    QuirenModel* model, uint32_t index, const QuirenSymmPerChannelQuantParams* channelQuant);

// Attaches bytes to an operand of an extension's type; they are copied. No operation reads them.
// Only after QuirenModel_finish, else QUIREN_BAD_STATE.
int QuirenModel_setOperandExtensionData(QuirenModel* model, uint32_t index, const void* data,
                                        size_t length);

// type is a QuirenOperationCode, or an extension's type. Add operations so that each comes after
// those that write its inputs; no two may write the same operand. What an operation's operands may
// be is checked when the model is compiled. An empty list needs a pointer, too, here and in the
// next two functions.
int QuirenModel_addOperation(QuirenModel* model, int32_t type, uint32_t inputCount,
                             const uint32_t* inputs, uint32_t outputCount, const uint32_t* outputs);

// An operation that a vendor defines, by name. A constant last input is its parameter block.
//
// The vendor "vyk" has operations on pictures, such as "qcv_GaussianBlur"; the device may be null.
// Their parameters are a JSON object: its text is the last input, a constant tensor of bytes
// (QUIREN_TENSOR_QUANT8_ASYMM). tests/support/CvExamples.h has an example of each.
//
// Plug-ins teach "vyk-dsp" new operations, for which the device must be given: vpu_plugin.h.
int QuirenModel_addOperationExtension(QuirenModel* model, const char* name, const char* vendor,
                                      const QuirenDevice* device, uint32_t inputCount,
                                      const uint32_t* inputs, uint32_t outputCount,
                                      const uint32_t* outputs);

// Which operands an execution reads from and writes to the caller's buffers. Executions number them
// by their place in these lists; no operand may be two inputs. Another call replaces both lists.
// QUIREN_BAD_STATE when a finished model has them already.
int QuirenModel_identifyInputsAndOutputs(QuirenModel* model, uint32_t inputCount,
                                         const uint32_t* inputs, uint32_t outputCount,
                                         const uint32_t* outputs);

// Whether 32-bit floating-point operations may compute with 16 bits. Off in a new model. Inputs
// beyond 65504 may become infinite then, and results NaN. Whole numbers beyond 2048 may be rounded,
// even if a QUIREN_CAST makes indexes of them.
int QuirenModel_relaxComputationFloat32toFloat16(QuirenModel* model, bool allow);

// Whether the caller hands over inputs (takes outputs) in the form the first (last) accelerator
// works with, so that no conversion is needed. Off in a new model. Compiling fails when
// accelerators that read one input work with it in different forms.
//
// QuirenCompilation_getInputPaddedDimensions and its siblings tell the extents in memory; the
// tensor lies at the front of each, and what fills the rest doesn't matter. The elements have the
// type that the model says, but 32-bit floats are halves when the network is computed with them: a
// model only allows that, and the size in bytes tells.
int QuirenModel_suppressInputConversion(QuirenModel* model, bool suppress);
int QuirenModel_suppressOutputConversion(QuirenModel* model, bool suppress);

// Operations with a name have type 0 of this extension. Their last input is an operand of its type
// 256, with a row of bytes for a value:
//   one byte, length of a text that is not used; the text;
//   four bytes, little endian, length of the name; the name.
//
// These names are for what QuirenOperationCode lacks. The inputs stand before that operand. A
// volume is a tensor of N, D, H, W, C, "scheme" a QuirenPaddingScheme.
//   VYKEXT_AVERAGE_POOL_3D     volume, scheme, strideH, strideD, strideW, windowH, windowD,
//                              windowW, fuse
//   VYKEXT_CONV_3D             volume, filter (O, D, H, W, I), bias, scheme, strideH, strideD,
//                              strideW, fuse, dilationH, dilationD, dilationW
//   VYKEXT_CROP_AND_RESIZE     image, boxes (top, left, bottom, right: 0 is the first pixel, 1 the
//                              last), batchIndexes, size (height, width: not read, the output's
//                              operand has it), extrapolationValue, 1 (for bilinear)
//   VYKEXT_MAX_POOL_3D         as VYKEXT_AVERAGE_POOL_3D
//   VYKEXT_SQUARE              tensor
//   VYKEXT_SQUARED_DIFFERENCE  a, b
//   mirrorpadvyk               tensor, paddings (rank x 2), mode: 1, or 2 to repeat the outermost
//                              elements, too
//   reversevyk                 tensor, axes
//   unpackvyk                  tensor, axis -> a tensor for each element of the axis
// Other names, such as VYKEXT_CONV_2D, stand for operations of QuirenOperationCode: use those.
#define QUIREN_GENERAL_OPERATION_EXTENSION "com.orbavine.general_operation"

// The number that stands for an extension's operand or operation type in this model.
// QUIREN_OP_FAILED for an extension that isn't supported.
int QuirenModel_getExtensionOperandType(QuirenModel* model, const char* extensionName,
                                        uint16_t typeWithinExtension, int32_t* type);
int QuirenModel_getExtensionOperationType(QuirenModel* model, const char* extensionName,
                                          uint16_t typeWithinExtension, int32_t* type);

// The folder that a compilation made by QuirenCompilation_createForDebug writes its reports to. It
// has to exist, and the path to end with a slash. Without it they go to "/data/vendor/nn/debug/".
int QuirenDebug_setReportPath(QuirenModel* model, const char* path);

// For each operation of a finished model, in the order they were added, whether it can run: on any
// device, or on the given ones. Takes about as long as the first half of a compilation.
// operationCount is the length of supported; the second form writes a value for every operation.
int QuirenModel_getSupportedOperations(QuirenModel* model, bool* supported,
                                       uint32_t operationCount);
int QuirenModel_getSupportedOperationsForDevices(QuirenModel* model,
                                                 const QuirenDevice* const* devices,
                                                 uint32_t deviceCount, bool* supported);

// Brings back what QuirenCompilation_storeCompiledNetwork stored, ready to run and without
// compiling. The buffer may be released afterwards. Free both the compilation and the model.
//
// Damaged bytes are refused only when they no longer make a network: one with a changed weight
// comes back, and computes something else. Keep a checksum with them. QUIREN_BAD_DATA, too, where
// an accelerator is missing that the network was compiled for.
//
// The model is there to be released only, and the compilation can't be stored again.
int QuirenModel_restoreFromCompiledNetwork(QuirenModel** model, QuirenCompilation** compilation,
                                           const void* buffer, size_t size);

// ---- Compilations -------------------------------------------------------------------------------

// For all devices, or only for the given ones. QUIREN_BAD_STATE when the model isn't finished.
int QuirenCompilation_create(QuirenModel* model, QuirenCompilation** compilation);
int QuirenCompilation_createForDevices(QuirenModel* model, const QuirenDevice* const* devices,
                                       uint32_t deviceCount, QuirenCompilation** compilation);

// One whose executions run layer by layer and report on each: every run leaves a folder with a
// "summary.html", and with a "config.json" that, put into the report folder, steers later
// executions.
int QuirenCompilation_createForDebug(QuirenModel* model, QuirenCompilation** compilation);

void QuirenCompilation_free(QuirenCompilation* compilation);

// Compiles the network, or takes it from the cache. After QUIREN_COMPILE_FAILED the log tells which
// operations no device takes.
int QuirenCompilation_finish(QuirenCompilation* compilation);

// Settings, to be made before QuirenCompilation_finish. Later ones are refused with
// QUIREN_BAD_STATE, or change nothing.

// Keeps the compiled network in a folder that exists. The token, 32 bytes, identifies it: choose
// another one whenever the model, the settings, the devices or this library change. A compilation
// out of the cache can't be stored: QuirenCompilation_storeCompiledNetwork refuses it.
int QuirenCompilation_setCaching(QuirenCompilation* compilation, const char* cacheDir,
                                 const uint8_t* token);

// A QuirenPreference.
int QuirenCompilation_setPreference(QuirenCompilation* compilation, int32_t preference);

// A QuirenPriority.
int QuirenCompilation_setPriority(QuirenCompilation* compilation, int32_t priority);

// How much of the fast shared memory the network may use: at most Quiren_getL1MemorySizeKb, which a
// new compilation has.
int QuirenCompilation_setL1MemorySizeKb(QuirenCompilation* compilation, uint32_t sizeKb);

// QuirenOptimizationHint bits.
int QuirenCompilation_setOptimizationHint(QuirenCompilation* compilation, uint32_t hint);

// Compiler options as on a command line, separated by single blanks. Adds to those given before.
// Unknown ones are ignored; QuirenCompilation_finish refuses wrong values.
//   --show-exec-plan       the log tells which accelerator runs which operations
//   --show-memory-summary  the log tells how much memory they take
//   --opt=3                compiles for longer, so that the network is faster; 0 to 3, by default 2
//   --opt-bw               moves less data to and from memory
//   --opt-aggressive       allows what may cost accuracy
int QuirenCompilation_setOptimizationString(QuirenCompilation* compilation, const char* options);

// Whether inputs and outputs may lie in memory without the padding that accelerators like.
int QuirenCompilation_setTrimIOAlignment(QuirenCompilation* compilation, bool enable);

// Whether dilated convolutions may be rewritten into plain ones. Off in a new compilation. ZUNA 1.5
// to 2.1 need it for dilations other than 1, 2, 4 and 8, and take those only if width and height
// are both dilated.
int QuirenCompilation_setSWDilatedConv(QuirenCompilation* compilation, bool enable);

// After QuirenCompilation_finish: the form of an input or output in memory when its conversion is
// suppressed. dimensions takes 4 values: N, H, W, C. The size is in bytes. A dimension that the
// model leaves open is UINT32_MAX until an inference, and the size 0.
int QuirenCompilation_getInputPaddedDimensions(QuirenCompilation* compilation, int32_t index,
                                               uint32_t* dimensions);
int QuirenCompilation_getOutputPaddedDimensions(QuirenCompilation* compilation, int32_t index,
                                                uint32_t* dimensions);
int QuirenCompilation_getInputPaddedSize(QuirenCompilation* compilation, int32_t index,
                                         size_t* size);
int QuirenCompilation_getOutputPaddedSize(QuirenCompilation* compilation, int32_t index,
                                          size_t* size);

// The compiled network as bytes, for QuirenModel_restoreFromCompiledNetwork: ask for the size, then
// hand over a buffer of exactly that size. Between QuirenCompilation_finish and the first
// QuirenExecution_create, else QUIREN_BAD_STATE.
int QuirenCompilation_getCompiledNetworkSize(QuirenCompilation* compilation, size_t* size);
int QuirenCompilation_storeCompiledNetwork(QuirenCompilation* compilation, void* buffer,
                                           size_t size);

// ---- Executions ---------------------------------------------------------------------------------

// QUIREN_BAD_STATE when the compilation isn't finished, or its network can't be loaded.
int QuirenExecution_create(QuirenCompilation* compilation, QuirenExecution** execution);
void QuirenExecution_free(QuirenExecution* execution);

// Where an input is read from and an output is written to, at every compute until it is set again.
// type may be null; it is needed only to give the dimensions that the model leaves open. An input
// with a null buffer and length 0 has no value: QUIREN_BAD_DATA at the next compute if an operation
// reads it.
int QuirenExecution_setInput(QuirenExecution* execution, int32_t index,
                             const QuirenOperandType* type, const void* buffer, size_t length);
int QuirenExecution_setOutput(QuirenExecution* execution, int32_t index,
                              const QuirenOperandType* type, void* buffer, size_t length);

// The same in a part of a memory object, which accelerators may reach without a copy.
int QuirenExecution_setInputFromMemory(QuirenExecution* execution, uint32_t index,
                                       const QuirenOperandType* type, const QuirenMemory* memory,
                                       size_t offset, size_t length);
int QuirenExecution_setOutputFromMemory(QuirenExecution* execution, uint32_t index,
                                        const QuirenOperandType* type, const QuirenMemory* memory,
                                        size_t offset, size_t length);

// Runs the network and returns when the outputs are written. QUIREN_BAD_STATE as long as an input
// was never set; an output that was never set isn't written.
int QuirenExecution_compute(QuirenExecution* execution);

// Runs the network as soon as all dependencies have signalled; event, to be freed by the caller
// before the execution, signals when the outputs are written. duration is not used.
//
// Returns at once only when
//   - the whole network runs on ZUNA or the KIPU, and the machine has the second version of the
//     accelerator system. Conversions are a part of the network, and need EDMA then: those between
//     32-bit floats and halves, and those to the padding that ZUNA likes, as for 3 channels;
//   - all inputs and outputs lie in memory objects, at multiples of 128 bytes;
//   - no earlier run of this compilation is under way.
// Otherwise it waits for the dependencies, computes, and only then returns.
//
// What the caller writes to an input after the start has to be synced, as by DMA_BUF_IOCTL_SYNC,
// before the dependencies signal, and to lie in another file than the outputs, whose caches are
// dropped. He can read the outputs after QuirenEvent_wait, not as soon as the event's fence has
// signalled.
int QuirenExecution_startComputeWithDependencies(QuirenExecution* execution,
                                                 const QuirenEvent* const* dependencies,
                                                 uint32_t count, uint64_t duration,
                                                 QuirenEvent** event);

// For how many nanoseconds a QUIREN_WHILE may run; 0 is no limit. More than
// Quiren_getMaximumLoopTimeout counts as that.
int QuirenExecution_setLoopTimeout(QuirenExecution* execution, uint64_t duration);

// How far accelerators may raise their clock, 1 to 100; 0 leaves it as it was. Holds for all
// executions of the compilation. Changes nothing with QUIREN_PREFER_FAST_SINGLE_ANSWER, the
// default, and QUIREN_PREFER_TOP_SPEED, which always ask for 100.
int QuirenExecution_setBoostHint(QuirenExecution* execution, uint8_t boostValue);

// The shape of an output, after a compute where the model leaves it open: first the rank, then an
// array of that length.
int QuirenExecution_getOutputOperandRank(QuirenExecution* execution, int32_t index, uint32_t* rank);
int QuirenExecution_getOutputOperandDimensions(QuirenExecution* execution, int32_t index,
                                               uint32_t* dimensions);

// ---- Memory and events --------------------------------------------------------------------------

// Memory behind a file descriptor or a hardware buffer. Neither is copied, duplicated or closed:
// keep it until the object and the executions that use it are released.
//
// protect is as for mmap, and may be 0: inputs can always be read, and outputs written. With
// PROT_WRITE the file has to be open for writing, even if it only holds inputs.
//
// A hardware buffer is a blob, or has pixels of R8G8B8A8 and no gaps between its rows. Nobody may
// have it locked while an execution uses it.
int QuirenMemory_createFromFd(size_t size, int32_t protect, int32_t fd, size_t offset,
                              QuirenMemory** memory);
int QuirenMemory_createFromAHardwareBuffer(const AHardwareBuffer* buffer, QuirenMemory** memory);
void QuirenMemory_free(QuirenMemory* memory);

// An event for a sync fence; the descriptor stays the caller's. QUIREN_BAD_DATA when it isn't open,
// and for 0, which a program without standard input may get: hand over a duplicate of that.
int QuirenEvent_createFromSyncFenceFd(int32_t fd, QuirenEvent** event);

// A descriptor of the event's fence, to be closed by the caller. -1 and QUIREN_OP_FAILED when it
// has none.
int QuirenEvent_getSyncFenceFd(const QuirenEvent* event, int32_t* fd);

// Waits for the event, and answers the result of the execution behind it.
int QuirenEvent_wait(QuirenEvent* event);

// Waits for the event first.
void QuirenEvent_free(QuirenEvent* event);

#ifdef __cplusplus
}
#endif

#endif  // QUIREN_QUIREN_H_
