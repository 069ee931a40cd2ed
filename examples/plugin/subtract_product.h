#ifndef SUBTRACT_PRODUCT_H_
#define SUBTRACT_PRODUCT_H_

// What the two halves of the sample operation agree on: the plug-in fills in the parameters, the
// DSP's program computes from them. It reads x, w and y from its input slots 0, 1 and 2 and writes
// x - w * y, element by element, to its output slot 0.
//
// All four have `count` elements of the same type. Floats are computed as they are. Bytes stand for
// (byte - zeroPoint) * scale, each operand in its own way: the DSP computes with these real
// numbers, and rounds the result to the nearest byte, cut to the range of its type.

#include <stdint.h>

// The DSP finds its program by a hash of these, one name behind the other.
#define SUBTRACT_PRODUCT_NAME "subtractproduct"
#define SUBTRACT_PRODUCT_VENDOR "example"

enum { SUBTRACT_PRODUCT_FLOAT32 = 0, SUBTRACT_PRODUCT_UINT8 = 1, SUBTRACT_PRODUCT_INT8 = 2 };

typedef struct {
  float scale;
  int32_t zeroPoint;
} SubtractProductOperand;  // for bytes

typedef struct {
  uint32_t type;   // one of the three above
  uint32_t count;  // elements of each operand and of the result
  uint32_t tile;   // how many of them pass through the DSP's local memory at a time; never 0
  SubtractProductOperand x, w, y, result;
} SubtractProductParams;

#endif
