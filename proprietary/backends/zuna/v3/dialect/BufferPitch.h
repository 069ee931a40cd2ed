#pragma once

#include <mlir/IR/Value.h>

#include "qir/Parameters.h"
#include "qir/Shape.h"

namespace mlir::zuna::V3_0 {

// Engines read and write memory in lines of 16 bytes.
inline constexpr int kLineBytes = 16;

// The channel mode (`cMode`) of a buffer tells how much memory a pixel takes: room for its
// channels, rounded up to a multiple of this number. With 4, for example, a pixel of 3 channels
// takes as much as one of 4. Rows always take whole lines. Two modes are special:
inline constexpr uint32_t kDefaultCMode = 16;    // pixels take whole lines, too
inline constexpr uint32_t kDenseCMode = 0x8000;  // neither pixels nor rows are rounded up

// Where the elements of a tensor lie in a buffer. Element (n, h, w, c) is number
//
//   base + n * pitchN + h * pitchH + w * pitchW + c
//
// of the buffer's elements, unless `interleaved` is set.
struct BufferPitch {
  // What the buffer holds: a tensor, or what the shuffler (HSFL) keeps of each tile. That is its
  // right edge, its bottom edge, or the part that a later operation reads.
  enum Kind : uint32_t { kTensor = 1, kRightHistory = 4, kBottomHistory = 5, kMiddleHistory = 6 };

  // The store engine brings the elements into another order while it writes them. It reads the
  // pitches in its own way then: Buffers.cpp tells how for each view that sets this.
  bool interleaved = false;
  uint32_t kind = kTensor;
  Value value = {};  // the tensor to which the whole buffer belongs
  int64_t base = 0;
  int64_t pitchW = 0;
  int64_t pitchH = 0;
  int64_t pitchN = 0;
  int64_t pitchNCopy = 0;  // equals pitchN, but is a fourth pitch when `interleaved` is set
  uint8_t elemBytes = 0;
  bool dense = false;  // the buffer has kDenseCMode
};

// Describes a buffer that holds `value` and nothing else. `pitch.kind` must be set before.
void InitPitch(BufferPitch& pitch, Value value, uint32_t cMode);
// Describes a table of `size` bytes, which has no rows and columns.
void InitTablePitch(BufferPitch& pitch, Value table, uint64_t size);
// Returns how many bytes a tensor of this shape takes in a buffer with this channel mode.
uint64_t GetBufferBytes(const quiren::qir::Shape& shape, uint32_t cMode);

// Makes `pitch` begin at the element that has the position `offset` now.
void AddOffset(BufferPitch& pitch, const quiren::NNTesseract& offset);
// Multiplies the pitches, so that only every second row, for example, is part of the tensor. The
// names in `factors` are misleading: `width` is for rows (pitchH), `height` for the batch (pitchN)
// and `channel` for columns (pitchW).
void ScalePitch(BufferPitch& pitch, const quiren::NNMultiplier& factors);

}  // namespace mlir::zuna::V3_0
