#pragma once

#include <mlir/IR/Value.h>

#include "qir/Parameters.h"
#include "qir/Shape.h"

namespace mlir::zuna::V3_0 {

// Engines read and write memory in lines of 16 bytes.
inline constexpr int kLineBytes = 16;

// The channel mode (`cMode`) of a buffer tells how much memory a pixel takes there: its number of
// channels is rounded up to a multiple of the mode. In mode 4, for example, a pixel with 3 channels
// takes as much as one with 4. Rows are rounded up to whole lines. These two modes are special:
inline constexpr uint32_t kDefaultCMode = 16;    // pixels are rounded up to whole lines of 16 bytes
inline constexpr uint32_t kDenseCMode = 0x8000;  // neither pixels nor rows are rounded up

// Tells where in its buffer each element of a tensor lies. Element (n, h, w, c) is number
//
//   base + n * pitchN + h * pitchH + w * pitchW + c
//
// of the buffer's elements, unless `interleaved` is set.
struct BufferPitch {
  // What the buffer holds: a tensor, or a part of each tile that the shuffler engine (HSFL) keeps.
  // The right edge and the bottom edge of a tile are kept for later tiles. kMiddleHistory is the
  // part that a later operation reads.
  enum Kind : uint32_t { kTensor = 1, kRightHistory = 4, kBottomHistory = 5, kMiddleHistory = 6 };

  // If true, the pitches have other meanings. Some views set this, such as those for depth to
  // space, where the store engine writes the elements in groups. Buffers.cpp explains the pitches
  // for each of these views.
  bool interleaved = false;
  uint32_t kind = kTensor;
  Value value = {};  // the tensor that takes the whole buffer
  int64_t base = 0;
  int64_t pitchW = 0;
  int64_t pitchH = 0;
  int64_t pitchN = 0;
  // Normally the distance between images, like pitchN. But if a view selects every second image,
  // for example, ScalePitch doubles pitchN and leaves pitchNCopy as it is. If `interleaved` is
  // true, the meaning of pitchNCopy depends on the kind of view (see Buffers.cpp). For depth to
  // space, it is the distance between the groups of elements that the store engine writes.
  int64_t pitchNCopy = 0;
  uint8_t elemBytes = 0;
  bool dense = false;  // the buffer has kDenseCMode
};

// Describes a buffer that holds `value` and nothing else. Doesn't change `pitch.kind`.
void InitPitch(BufferPitch& pitch, Value value, uint32_t cMode);
// Describes a table of `size` bytes, which has no rows and columns.
void InitTablePitch(BufferPitch& pitch, Value table, uint64_t size);
// Returns how many bytes a tensor of this shape takes in a buffer with this channel mode.
uint64_t GetBufferBytes(const quiren::qir::Shape& shape, uint32_t cMode);

// Moves the beginning of the tensor that `pitch` describes to its element at the position `offset`.
void AddOffset(BufferPitch& pitch, const quiren::NNTesseract& offset);
// Multiplies the pitches. With a factor of 2 for rows, for example, only every second row of the
// buffer belongs to the tensor. The names in `factors` are misleading: `width` is for rows
// (pitchH), `height` for the batch (pitchN) and `channel` for columns (pitchW).
void ScalePitch(BufferPitch& pitch, const quiren::NNMultiplier& factors);

}  // namespace mlir::zuna::V3_0
