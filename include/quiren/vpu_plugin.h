#ifndef QUIREN_VPU_PLUGIN_H_
#define QUIREN_VPU_PLUGIN_H_

// Operations of your own for the vision DSP. Each has two halves:
//
//   a program for the DSP,  which computes; how it gets there is a matter of the DSP's tools. The
//                           simulated DSP has that of the sample plug-in; another is a function and
//                           a row in host/xrp/dsp/Custom.cpp
//   a plug-in,              which tells the compiler what the operation takes, and writes the
//                           parameters that the program reads
//
// This header is for plug-ins: shared libraries whose names match
// libtarnivelle_axu_custom_op_*.so, in /vendor/lib64 or the folder that the environment variable
// VYKNN_VPU_CUSTOM_LIBRARY_PATH names. They must belong to root or to the user who compiles, and
// nobody but their owner may have the right to write them. A process loads them once, when it first
// needs one; several threads may call them at the same time.
//
// QuirenModel_addOperationExtension puts the operation into a model. It needs the device "vyk-dsp",
// from Quiren_getDevice: without a device nobody asks the plug-ins. Operands lie in the DSP's input
// slots of their own numbers, constants and scalars included, results in the output slots. A
// constant at the end is no operand, and never reaches the plug-in: where the operation needs it,
// put another one behind it. The compiled network runs without the plug-in.

#include <stdbool.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef enum {
  CUSTOM_OP_FLOAT32 = 0,  // the scalars have no dimensions
  CUSTOM_OP_INT32 = 1,
  CUSTOM_OP_UINT32 = 2,
  CUSTOM_OP_TENSOR_FLOAT32 = 3,
  CUSTOM_OP_TENSOR_INT32 = 4,
  CUSTOM_OP_TENSOR_UINT8 = 5,  // real value = (stored value - zeroPoint) * scale
  CUSTOM_OP_TENSOR_INT8 = 6,   // here and below the quantisation isn't told
  CUSTOM_OP_TENSOR_UINT16 = 7,
  CUSTOM_OP_TENSOR_INT16 = 8,
  CUSTOM_OP_FLOAT16 = 9,
  CUSTOM_OP_TENSOR_FLOAT16 = 10,
  CUSTOM_OP_BOOL = 11,
  CUSTOM_OP_TENSOR_BOOL = 12,
  CUSTOM_OP_TENSOR_UINT32 = 13
} CustomOpDataType;

typedef enum {
  CUSTOM_OP_CONSTANT_SCALAR = 0,
  CUSTOM_OP_CONSTANT_TENSOR = 1,
  CUSTOM_OP_INPUT = 2,
  CUSTOM_OP_OUTPUT = 3
} CustomOpLocation;

// An operand or a result.
typedef struct {
  uint32_t dataType;        // CustomOpDataType
  uint32_t rank;            // 4 at most
  uint32_t dims[4];         // the outermost first; 0 behind the last
  uint32_t dimProducts[3];  // of the outer dimensions: dims[0], dims[0] * dims[1], ...
  uint32_t location;        // CustomOpLocation
  uint32_t reserved;
  float scale;  // of CUSTOM_OP_TENSOR_UINT8, else 0
  int32_t zeroPoint;
  union {
    const void* tensor;  // the elements of a constant tensor, as long as the call lasts
    uint32_t integer;    // a constant scalar
    float real;          // the same; CUSTOM_OP_FLOAT16 is widened
  } data;
} CustomOpTensorDesc;

// What a plug-in says of its operation. Texts and functions stay valid for good. The compiler may
// call both functions several times for the same operands.
typedef struct {
  // The two names under which models ask for the operation.
  const char* opName;
  const char* vendorName;
  uint32_t paramsSize;  // of the parameters, in bytes: 252 at most

  // Whether the DSP's program can compute this. Only the first result is described.
  bool (*isSupported)(uint32_t inputCount, const CustomOpTensorDesc* inputs, uint32_t outputCount,
                      const CustomOpTensorDesc* outputs);

  // Writes the parameters, `paramsSize` bytes that were 0. The DSP's local memory has two banks,
  // which lie side by side when `banksContiguous` is 1. Answers 0, or anything else when the
  // operation can't be compiled after all.
  uint32_t (*kernelSetup)(uint32_t inputCount, const CustomOpTensorDesc* inputs,
                          uint32_t outputCount, const CustomOpTensorDesc* outputs, void* params,
                          uint32_t banksContiguous, uint32_t bankCount, uint32_t bank0Size,
                          uint32_t bank1Size);
} CustomOpInfo;

// The one function that a plug-in exports. Everything in `info` is 0 before.
void getCustomOPInfo(CustomOpInfo* info);

#ifdef __cplusplus
}
#endif

#endif
