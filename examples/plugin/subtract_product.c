// The plug-in for the sample operation: all that the compiler needs to know of it. To write one of
// your own, start here.
//
//   cmake --build build/release --target example_plugin
//   export VYKNN_VPU_CUSTOM_LIBRARY_PATH=build/release/lib/plugins
//   export QUIREN_HOST_DEVICES=examples/digits/vpu.json
//
// From here on, networks may have the operation. MakeModel in tests/api/PluginTest.cpp adds it.

#include "subtract_product.h"

#include <quiren/vpu_plugin.h>

static uint32_t CountElements(const CustomOpTensorDesc* tensor) {
  uint32_t count = 1;
  for (uint32_t i = 0; i < tensor->rank; ++i) count *= tensor->dims[i];
  return count;
}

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

static SubtractProductOperand Describe(const CustomOpTensorDesc* tensor) {
  // Nothing is told of how Int8 is quantised: those bytes are the numbers themselves.
  if (tensor->dataType != CUSTOM_OP_TENSOR_UINT8) return (SubtractProductOperand){1, 0};
  return (SubtractProductOperand){tensor->scale, tensor->zeroPoint};
}

static uint32_t SetUp(uint32_t inputCount, const CustomOpTensorDesc* inputs, uint32_t outputCount,
                      const CustomOpTensorDesc* outputs, void* params, uint32_t banksContiguous,
                      uint32_t bankCount, uint32_t bank0Size, uint32_t bank1Size) {
  (void)inputCount, (void)outputCount, (void)banksContiguous, (void)bankCount;
  SubtractProductParams* result = params;
  const uint32_t type = outputs[0].dataType;
  result->type = type == CUSTOM_OP_TENSOR_FLOAT32 ? SUBTRACT_PRODUCT_FLOAT32
                 : type == CUSTOM_OP_TENSOR_UINT8 ? SUBTRACT_PRODUCT_UINT8
                                                  : SUBTRACT_PRODUCT_INT8;
  result->count = CountElements(&outputs[0]);
  // Two of the four tensors lie in each bank.
  const uint32_t elementSize = type == CUSTOM_OP_TENSOR_FLOAT32 ? 4 : 1;
  const uint32_t smaller = bank0Size < bank1Size ? bank0Size : bank1Size;
  const uint32_t room = smaller / 2 / elementSize;
  if (room == 0) return 1;
  result->tile = result->count < room ? result->count : room;
  result->x = Describe(&inputs[0]);
  result->w = Describe(&inputs[1]);
  result->y = Describe(&inputs[2]);
  result->result = Describe(&outputs[0]);
  return 0;
}

void getCustomOPInfo(CustomOpInfo* info) {
  info->opName = SUBTRACT_PRODUCT_NAME;
  info->vendorName = SUBTRACT_PRODUCT_VENDOR;
  info->paramsSize = sizeof(SubtractProductParams);
  info->isSupported = IsSupported;
  info->kernelSetup = SetUp;
}
