#include <dlfcn.h>
#include <pthread.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "quiren/quiren.h"

/* Opens the library at run time, and still uses it when the program ends, after the library has
   destroyed its own global objects. That must not crash: then other threads may still compile and
   run networks, and an application may free its networks that late.

   Functions that are registered with atexit run in reverse order. UseLibraryLate is registered
   before the library is opened, so it runs after the library's own functions. */
static void* library;

/* Finds a function of the library by its name. */
#define CALL(name) ((__typeof__(&name))dlsym(library, #name))
/* Returns false from the function that contains it if the call fails. */
#define REQUIRE(call)                                   \
  do {                                                  \
    const int code = call;                              \
    if (code != QUIREN_NO_ERROR) {                      \
      fprintf(stderr, "line %d: %d\n", __LINE__, code); \
      return false;                                     \
    }                                                   \
  } while (0)

typedef struct {
  QuirenModel* model;
  QuirenCompilation* compilation;
  QuirenExecution* execution;
} Network;

/* Compiles and runs a network that multiplies each of `rows` rows by {0.5, 2}. Returns whether the
   results are right. `rows` is 8 at most. */
static bool Run(Network* network, uint32_t rows) {
  const uint32_t dimensions[] = {1, rows, 1, 2}, operands[] = {0, 1, 2}, output = 3;
  const QuirenOperandType image = {QUIREN_TENSOR_FLOAT32, 4, dimensions, 0, 0};
  const QuirenOperandType factors = {QUIREN_TENSOR_FLOAT32, 1, &dimensions[3], 0, 0};
  const QuirenOperandType activation = {QUIREN_INT32, 0, NULL, 0, 0};
  const int32_t noActivation = QUIREN_FUSED_NONE;
  const float factorValues[] = {0.5f, 2};
  float in[8][2], out[8][2];
  const size_t size = rows * sizeof in[0];
  for (uint32_t i = 0; i < rows; ++i) in[i][0] = in[i][1] = 1;

  REQUIRE(CALL(QuirenModel_create)(&network->model));
  REQUIRE(CALL(QuirenModel_addOperand)(network->model, &image));
  REQUIRE(CALL(QuirenModel_addOperand)(network->model, &factors));
  REQUIRE(CALL(QuirenModel_addOperand)(network->model, &activation));
  REQUIRE(CALL(QuirenModel_addOperand)(network->model, &image));
  REQUIRE(CALL(QuirenModel_setOperandValue)(network->model, 1, factorValues, sizeof factorValues));
  REQUIRE(CALL(QuirenModel_setOperandValue)(network->model, 2, &noActivation, sizeof noActivation));
  REQUIRE(CALL(QuirenModel_addOperation)(network->model, QUIREN_MUL, 3, operands, 1, &output));
  REQUIRE(CALL(QuirenModel_identifyInputsAndOutputs)(network->model, 1, operands, 1, &output));
  REQUIRE(CALL(QuirenModel_relaxComputationFloat32toFloat16)(network->model, true));
  REQUIRE(CALL(QuirenModel_finish)(network->model));
  REQUIRE(CALL(QuirenCompilation_create)(network->model, &network->compilation));
  REQUIRE(CALL(QuirenCompilation_finish)(network->compilation));
  REQUIRE(CALL(QuirenExecution_create)(network->compilation, &network->execution));
  REQUIRE(CALL(QuirenExecution_setInput)(network->execution, 0, NULL, in, size));
  REQUIRE(CALL(QuirenExecution_setOutput)(network->execution, 0, NULL, out, size));
  REQUIRE(CALL(QuirenExecution_compute)(network->execution));
  return out[rows - 1][0] == 0.5f && out[rows - 1][1] == 2;
}

static void Free(const Network* network) {
  CALL(QuirenExecution_free)(network->execution);
  CALL(QuirenCompilation_free)(network->compilation);
  CALL(QuirenModel_free)(network->model);
}

static Network early;
static const char* device;

static void* RunLateNetwork(void* unused) {
  /* The library has given up its handle for the GPU by now, so nothing new can run there. */
  const bool canRun = strcmp(device, "GPU") != 0;
  Network late = {NULL, NULL, NULL};
  /* It has another size than `early`, so that the library can't reuse what it knows of that. */
  if (!Run(&late, 8) && canRun) _Exit(1);
  Free(&late);
  return unused;
}

static void UseLibraryLate(void) {
  pthread_t thread;
  if (pthread_create(&thread, NULL, RunLateNetwork, NULL) != 0) _Exit(1);
  pthread_join(thread, NULL);
  Free(&early);
}

/* Usage: late_release <libquiren.so> <device>. QUIREN_HOST_DEVICES must list only this device. */
int main(int argc, char** argv) {
  if (argc != 3) return 1;
  device = argv[2];
  atexit(UseLibraryLate);
  library = dlopen(argv[1], RTLD_NOW);
  if (!library || !Run(&early, 1)) _Exit(1);
  return 0;
}
