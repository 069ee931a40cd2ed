#ifndef SUBTRACT_PRODUCT_H_
#define SUBTRACT_PRODUCT_H_

// The parameters of the sample operation. The plug-in writes them, and the DSP's program reads
// them. The program reads x, w and y from its input slots 0, 1 and 2, and writes x - w * y, element
// by element, to its output slot 0.
//
// All four tensors have `count` elements of the same type. An 8-bit element stands for the real
// number (element - zeroPoint) * scale. Each tensor has its own scale and zero point. The program
// computes with these real numbers, and rounds the result to the nearest element that its type can
// hold.

#include <stdint.h>

// The names of the operation and of its vendor. The DSP finds its program by a hash of
// these two texts, one behind the other.
#define SUBTRACT_PRODUCT_NAME "subtractproduct"
#define SUBTRACT_PRODUCT_VENDOR "example"

enum { SUBTRACT_PRODUCT_FLOAT32 = 0, SUBTRACT_PRODUCT_UINT8 = 1, SUBTRACT_PRODUCT_INT8 = 2 };

typedef struct {
  float scale;
  int32_t zeroPoint;
} SubtractProductOperand;  // how the elements of a tensor are quantised

typedef struct {
  uint32_t type;   // SUBTRACT_PRODUCT_FLOAT32, _UINT8 or _INT8
  uint32_t count;  // the number of elements of each tensor
  uint32_t tile;   // how many of them are in the DSP's local memory at a time; never 0
  SubtractProductOperand x, w, y, result;
} SubtractProductParams;

#endif
