#define _GNU_SOURCE
#include <dlfcn.h>
#include <stdio.h>
#include <string.h>

#include "quiren/vpu_plugin.h"

// A plug-in for the vision DSP, for tests. Its file name says which operation it offers:
// "..._op_<operation>,<vendor>,<size of the parameters>.so", such as "..._op_conv,acme,24.so". "-"
// stands for a name that is missing. PluginFolder.h makes copies with such names.

// Returns false if the first input is a tensor of 32-bit integers. Also returns false if
// `outputCount` isn't 1, since the compiler should only describe the first result.
static bool IsSupported(uint32_t inputCount, const CustomOpTensorDesc* inputs, uint32_t outputCount,
                        const CustomOpTensorDesc* outputs) {
  (void)outputs;
  return outputCount == 1 && (inputCount == 0 || inputs[0].dataType != CUSTOM_OP_TENSOR_INT32);
}

// Stores six of its arguments as parameters, so that tests can check them, and fills the rest with
// 0xAB. Also writes 200 bytes more than parameters may have, which the compiler has to survive.
// Returns 1, which is an error, if the first input has a single dimension, and otherwise 0.
static uint32_t SetUp(uint32_t inputCount, const CustomOpTensorDesc* inputs, uint32_t outputCount,
                      const CustomOpTensorDesc* outputs, void* params, uint32_t banksContiguous,
                      uint32_t bankCount, uint32_t bank0Size, uint32_t bank1Size) {
  (void)outputs;
  const uint32_t values[] = {inputCount, outputCount, banksContiguous,
                             bankCount,  bank0Size,   bank1Size};
  enum { kMaxSize = 252, kExcess = 200 };
  memset(params, 0xAB, kMaxSize + kExcess);
  memcpy(params, values, sizeof values);
  return inputs[0].rank == 1;
}

void getCustomOPInfo(CustomOpInfo* info) {
  static char names[2][64];  // the operation and its vendor
  // Get this library's file name, by the address of a variable in it.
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
