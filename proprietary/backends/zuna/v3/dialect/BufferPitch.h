#pragma once

#include <mlir/IR/Value.h>

#include "qir/Parameters.h"
#include "qir/Shape.h"

namespace mlir::zuna::V3_0 {

// A buffer's channel mode says how many channels its pixels are filled up to. Two of them differ:
// pixels take whole units of 16 bytes, or nothing is filled up at all.
inline constexpr uint32_t kDefaultCMode = 16;
inline constexpr uint32_t kDenseCMode = 0x8000;

// Where the elements of a tensor lie in memory. Offset and pitches count elements.
struct BufferPitch {
  // What lies there: a tensor, or what the shuffler keeps of a tile's right edge, of its bottom and
  // of its middle.
  enum Kind : uint32_t { kTensor = 1, kRightHistory = 4, kBottomHistory = 5, kMiddleHistory = 6 };

  bool interleaved = false;  // the store engine scatters what it writes
  uint32_t kind = kTensor;
  Value value = {};  // the tensor that owns the memory
  int64_t base = 0;
  int64_t pitchW = 0;
  int64_t pitchH = 0;
  int64_t pitchN = 0;
  int64_t pitchNCopy = 0;  // views that interleave keep a pitch of their own here
  uint8_t elemBytes = 0;
  bool dense = false;
};

// Describes a whole buffer with this value, whose kind has been set before.
void InitPitch(BufferPitch& pitch, Value value, uint32_t cMode);
// Describes a table of so many bytes, which has no rows and columns.
void InitTablePitch(BufferPitch& pitch, Value table, uint64_t size);
// The bytes of such a buffer.
uint64_t GetBufferBytes(const quiren::qir::Shape& shape, uint32_t cMode);

// Moves on to the element at this position.
void AddOffset(BufferPitch& pitch, const quiren::NNTesseract& offset);
// Takes every so manieth element: `width` is for rows, `height` for pictures, `channel` for
// columns.
void ScalePitch(BufferPitch& pitch, const quiren::NNMultiplier& factors);

}  // namespace mlir::zuna::V3_0
