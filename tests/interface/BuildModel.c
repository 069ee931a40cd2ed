#include <stdio.h>

#include "quiren/quiren.h"

/* Builds a model as a caller would, in C, with the public header and the shared library alone.
   The model isn't compiled. */

static int failures = 0;

#define EXPECT(condition)                                             \
  do {                                                                \
    if (!(condition)) {                                               \
      ++failures;                                                     \
      fprintf(stderr, "%s:%d: %s\n", __FILE__, __LINE__, #condition); \
    }                                                                 \
  } while (0)

/* The model computes sum = relu(image + 1). */
int main(void) {
  static const uint32_t shape[] = {1, 2, 2, 1};
  const QuirenOperandType tensor = {QUIREN_TENSOR_FLOAT32, 4, shape, 0.0f, 0};
  const QuirenOperandType scalar = {QUIREN_INT32, 0, NULL, 0.0f, 0};
  const float ones[] = {1, 1, 1, 1};
  const int32_t fuse = QUIREN_FUSED_RELU;
  enum { IMAGE, ONES, FUSE, SUM };
  const uint32_t inputs[] = {IMAGE, ONES, FUSE}, outputs[] = {SUM};

  /* Add the operands in the order of the enumeration. */
  QuirenModel* model = NULL;
  EXPECT(QuirenModel_create(&model) == QUIREN_NO_ERROR);
  EXPECT(QuirenModel_addOperand(model, &tensor) == QUIREN_NO_ERROR);
  EXPECT(QuirenModel_addOperand(model, &tensor) == QUIREN_NO_ERROR);
  EXPECT(QuirenModel_addOperand(model, &scalar) == QUIREN_NO_ERROR);
  EXPECT(QuirenModel_addOperand(model, &tensor) == QUIREN_NO_ERROR);
  EXPECT(QuirenModel_setOperandValue(model, ONES, ones, sizeof(ones)) == QUIREN_NO_ERROR);
  EXPECT(QuirenModel_setOperandValue(model, FUSE, &fuse, sizeof(fuse)) == QUIREN_NO_ERROR);
  EXPECT(QuirenModel_addOperation(model, QUIREN_ADD, 3, inputs, 1, outputs) == QUIREN_NO_ERROR);

  /* The model has one input, the first of `inputs`. The other two are constants. */
  EXPECT(QuirenModel_identifyInputsAndOutputs(model, 1, inputs, 1, outputs) == QUIREN_NO_ERROR);
  EXPECT(QuirenModel_finish(model) == QUIREN_NO_ERROR);
  EXPECT(QuirenModel_finish(model) == QUIREN_BAD_STATE); /* it is finished already */
  QuirenModel_free(model);
  return failures != 0;
}
