#include <dlfcn.h>
#include <stdio.h>
#include <stdlib.h>

#include "quiren/quiren.h"

/* Opens the library at run time, and frees a network only when the program ends, after the library
   has destroyed its own global objects. That must not crash.

   Functions that are registered with atexit run in reverse order. FreeNetwork is registered before
   the library is opened, so it runs after the library's own functions. */
static void* library;
static QuirenModel* model;
static QuirenCompilation* compilation;
static QuirenExecution* execution;

/* Finds a function of the library by its name. */
#define CALL(name) ((__typeof__(&name))dlsym(library, #name))
/* Ends the program with an error, and without FreeNetwork, if the call fails. */
#define REQUIRE(call)                                   \
  do {                                                  \
    const int code = call;                              \
    if (code != QUIREN_NO_ERROR) {                      \
      fprintf(stderr, "line %d: %d\n", __LINE__, code); \
      _Exit(1);                                         \
    }                                                   \
  } while (0)

static void FreeNetwork(void) {
  CALL(QuirenExecution_free)(execution);
  CALL(QuirenCompilation_free)(compilation);
  CALL(QuirenModel_free)(model);
}

/* Usage: late_release <libquiren.so>. Computes y = relu(x) for two numbers. */
int main(int argc, char** argv) {
  const uint32_t two = 2, x = 0, y = 1;
  const QuirenOperandType type = {QUIREN_TENSOR_FLOAT32, 1, &two, 0, 0};
  float in[2] = {-1, 2}, out[2] = {0, 0};
  atexit(FreeNetwork);
  library = argc == 2 ? dlopen(argv[1], RTLD_NOW) : NULL;
  if (!library) return 1;
  REQUIRE(CALL(QuirenModel_create)(&model));
  REQUIRE(CALL(QuirenModel_addOperand)(model, &type));
  REQUIRE(CALL(QuirenModel_addOperand)(model, &type));
  REQUIRE(CALL(QuirenModel_addOperation)(model, QUIREN_RELU, 1, &x, 1, &y));
  REQUIRE(CALL(QuirenModel_identifyInputsAndOutputs)(model, 1, &x, 1, &y));
  REQUIRE(CALL(QuirenModel_finish)(model));
  REQUIRE(CALL(QuirenCompilation_create)(model, &compilation));
  REQUIRE(CALL(QuirenCompilation_finish)(compilation));
  REQUIRE(CALL(QuirenExecution_create)(compilation, &execution));
  REQUIRE(CALL(QuirenExecution_setInput)(execution, 0, NULL, in, sizeof in));
  REQUIRE(CALL(QuirenExecution_setOutput)(execution, 0, NULL, out, sizeof out));
  REQUIRE(CALL(QuirenExecution_compute)(execution));
  return out[1] != 2; /* relu(2) is 2 */
}
