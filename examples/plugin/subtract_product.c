// The plug-in for the sample operation x - w * y: it tells the compiler all that it needs to know
// of the operation. To write a plug-in of your own, start with a copy of this file. To try this
// one:
//
//   cmake --build build/release --target example_plugin
//   export VYKNN_VPU_CUSTOM_LIBRARY_PATH=build/release/lib/plugins
//   export QUIREN_HOST_DEVICES=examples/digits/vpu.json
//
// Networks can then use the operation. MakeModel in tests/api/PluginTest.cpp shows how to add it.

#include "subtract_product.h"

#include <quiren/vpu_plugin.h>

static uint32_t CountElements(const CustomOpTensorDesc* tensor) {
  uint32_t count = 1;
  for (uint32_t i = 0; i < tensor->rank; ++i) count *= tensor->dims[i];
  return count;
}

// Returns whether the operation can run on these tensors. It takes floats or 8-bit integers, and
// all tensors must have the same type and number of elements.
static bool IsSupported(uint32_t inputCount, const CustomOpTensorDesc* inputs, uint32_t outputCount,
                        const CustomOpTensorDesc* outputs) {
  if (inputCount != 3 || outputCount != 1) return false;
  const uint32_t type = outputs[0].dataType;
  if (type != CUSTOM_OP_TENSOR_FLOAT32 && type != CUSTOM_OP_TENSOR_UINT8 &&
      type != CUSTOM_OP_TENSOR_INT8) {
    return false;
  }
  for (uint32_t i = 0; i < inputCount; ++i) {
    if (inputs[i].dataType != type || CountElements(&inputs[i]) != CountElements(&outputs[0])) {
      return false;
    }
  }
  return true;
}

static SubtractProductOperand GetQuantisation(const CustomOpTensorDesc* tensor) {
  // Plug-ins don't learn how a tensor of int8_t is quantised, so its elements are taken as they
  // are.
  if (tensor->dataType != CUSTOM_OP_TENSOR_UINT8) {
    return (SubtractProductOperand){.scale = 1, .zeroPoint = 0};
  }
  return (SubtractProductOperand){tensor->scale, tensor->zeroPoint};
}

// Writes the parameters for the DSP's program.
static uint32_t WriteParams(uint32_t inputCount, const CustomOpTensorDesc* inputs,
                            uint32_t outputCount, const CustomOpTensorDesc* outputs, void* params,
                            uint32_t banksContiguous, uint32_t bankCount, uint32_t bank0Size,
                            uint32_t bank1Size) {
  (void)inputCount, (void)outputCount, (void)banksContiguous, (void)bankCount;
  SubtractProductParams* result = params;

  const uint32_t type = outputs[0].dataType;
  result->type = type == CUSTOM_OP_TENSOR_FLOAT32 ? SUBTRACT_PRODUCT_FLOAT32
                 : type == CUSTOM_OP_TENSOR_UINT8 ? SUBTRACT_PRODUCT_UINT8
                                                  : SUBTRACT_PRODUCT_INT8;
  result->count = CountElements(&outputs[0]);

  // The local memory may be smaller than the tensors: the program computes them tile by tile. Each
  // bank holds the tiles of two of the four tensors.
  const uint32_t elementSize = type == CUSTOM_OP_TENSOR_FLOAT32 ? sizeof(float) : 1;
  const uint32_t smallerBank = bank0Size < bank1Size ? bank0Size : bank1Size;
  const uint32_t maxTile = smallerBank / 2 / elementSize;
  if (maxTile == 0) return 1;  // the operation can't be compiled
  result->tile = result->count < maxTile ? result->count : maxTile;

  result->x = GetQuantisation(&inputs[0]);
  result->w = GetQuantisation(&inputs[1]);
  result->y = GetQuantisation(&inputs[2]);
  result->result = GetQuantisation(&outputs[0]);
  return 0;
}

void getCustomOPInfo(CustomOpInfo* info) {
  info->opName = SUBTRACT_PRODUCT_NAME;
  info->vendorName = SUBTRACT_PRODUCT_VENDOR;
  info->paramsSize = sizeof(SubtractProductParams);
  info->isSupported = IsSupported;
  info->kernelSetup = WriteParams;
}
