#define _GNU_SOURCE
#include <dlfcn.h>
#include <stdio.h>
#include <string.h>

#include "quiren/vpu_plugin.h"

// A plug-in whose file name says what it offers: "..._op_<operation>,<vendor>,<size>.so", with "-"
// for what it leaves out.

static bool IsSupported(uint32_t inputCount, const CustomOpTensorDesc* inputs, uint32_t outputCount,
                        const CustomOpTensorDesc* outputs) {
  (void)outputs;
  return outputCount == 1 && (inputCount == 0 || inputs[0].dataType != CUSTOM_OP_TENSOR_INT32);
}

// Writes what it is told, and 200 bytes too many.
static uint32_t SetUp(uint32_t inputCount, const CustomOpTensorDesc* inputs, uint32_t outputCount,
                      const CustomOpTensorDesc* outputs, void* params, uint32_t banksContiguous,
                      uint32_t bankCount, uint32_t bank0Size, uint32_t bank1Size) {
  (void)outputs;
  const uint32_t values[] = {inputCount, outputCount, banksContiguous,
                             bankCount,  bank0Size,   bank1Size};
  memset(params, 0xAB, 252 + 200);
  memcpy(params, values, sizeof values);
  return inputs[0].rank == 1;
}

void getCustomOPInfo(CustomOpInfo* info) {
  static char names[2][64];
  Dl_info self;
  dladdr(names, &self);
  if (sscanf(strstr(self.dli_fname, "_op_"), "_op_%63[^,],%63[^,],%u.so", names[0], names[1],
             &info->paramsSize) != 3) {
    return;
  }
  info->opName = names[0][0] == '-' ? NULL : names[0];
  info->vendorName = names[1][0] == '-' ? NULL : names[1];
  info->isSupported = IsSupported;
  info->kernelSetup = SetUp;
}
