#ifndef QUIREN_VPU_PLUGIN_H_
#define QUIREN_VPU_PLUGIN_H_

// This header is for plug-ins, which add operations of your own to the vision DSP. An operation
// needs two things:
//
//   a program for the DSP   computes the operation. How it gets to the DSP is a matter of the DSP's
//                           tools. The simulated DSP has the program of the sample plug-in. To add
//                           another one, write a function and a row in host/xrp/dsp/Custom.cpp.
//   a plug-in               tells the compiler which operands the operation supports, and writes
//                           the parameters that the program reads.
//
// A plug-in is a shared library. Its file name must match libtarnivelle_axu_custom_op_*.so, and it
// must be in the folder that the environment variable VYKNN_VPU_CUSTOM_LIBRARY_PATH names, by
// default /vendor/lib64. For safety, the file must belong to root or to the user who compiles, and
// only its owner may have the right to write it. A process loads all plug-ins when it first needs
// one, and never again. Several threads may call them at the same time.
//
// QuirenModel_addOperationExtension adds the operation to a model. Its `device` must be "vyk-dsp",
// from Quiren_getDevice: plug-ins aren't asked otherwise.
//
// The program reads the operation's first input from input slot 0 of the DSP, the second one from
// slot 1 and so on, constants and scalars included. It writes the results to the output slots. But
// if the last input is a constant, neither the plug-in nor the program gets it. If the operation
// needs that constant, add another one after it.
//
// The compiled network runs without the plug-in.

#include <stdbool.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

// Types of operands. Those without TENSOR in their names are scalars, which have no dimensions.
// Plug-ins learn how elements are quantised only for CUSTOM_OP_TENSOR_UINT8.
typedef enum {
  CUSTOM_OP_FLOAT32 = 0,
  CUSTOM_OP_INT32 = 1,
  CUSTOM_OP_UINT32 = 2,
  CUSTOM_OP_TENSOR_FLOAT32 = 3,
  CUSTOM_OP_TENSOR_INT32 = 4,
  CUSTOM_OP_TENSOR_UINT8 = 5,  // real value = (stored value - zeroPoint) * scale
  CUSTOM_OP_TENSOR_INT8 = 6,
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

// Describes an operand or a result.
typedef struct {
  uint32_t dataType;        // a CustomOpDataType
  uint32_t rank;            // at most 4
  uint32_t dims[4];         // the outermost one first; 0 after the last one
  uint32_t dimProducts[3];  // dims[0], dims[0] * dims[1], ..., without the last dimension. With
                            // rank 1, only dims[0].
  uint32_t location;        // a CustomOpLocation
  uint32_t reserved;
  float scale;  // this and zeroPoint are 0 for other types than CUSTOM_OP_TENSOR_UINT8
  int32_t zeroPoint;
  union {
    const void* tensor;  // the elements of a constant tensor; valid during the call
    uint32_t integer;    // the value of a constant scalar
    float real;          // the same for floats; CUSTOM_OP_FLOAT16 is converted to float
  } data;
} CustomOpTensorDesc;

// Describes the operation of a plug-in. The texts and functions must stay valid until the process
// ends. The compiler may call both functions several times for the same operands.
typedef struct {
  // The `name` and `vendor` that QuirenModel_addOperationExtension finds the operation by.
  const char* opName;
  const char* vendorName;
  uint32_t paramsSize;  // the size of the parameters in bytes, at most 252

  // Returns whether the DSP's program supports these operands. `outputs` describes only the first
  // result.
  bool (*isSupported)(uint32_t inputCount, const CustomOpTensorDesc* inputs, uint32_t outputCount,
                      const CustomOpTensorDesc* outputs);

  // Writes the parameters for the DSP's program to `params`, which has `paramsSize` bytes, all 0.
  // Returns 0, or any other number if the operation can't be compiled after all. The DSP's local
  // memory has two banks. They are next to each other if `banksContiguous` is 1.
  uint32_t (*kernelSetup)(uint32_t inputCount, const CustomOpTensorDesc* inputs,
                          uint32_t outputCount, const CustomOpTensorDesc* outputs, void* params,
                          uint32_t banksContiguous, uint32_t bankCount, uint32_t bank0Size,
                          uint32_t bank1Size);
} CustomOpInfo;

// The function that every plug-in must export. It fills in `info`, where all members are 0 before.
void getCustomOPInfo(CustomOpInfo* info);

#ifdef __cplusplus
}
#endif

#endif
