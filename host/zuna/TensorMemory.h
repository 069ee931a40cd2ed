#pragma once

#include "host/zuna/Command.h"

namespace quiren::host::zuna {

// Where a command's tensor lies. Pitches count elements and may be negative; the channels of a
// pixel lie side by side.
struct TensorMemory {
  Field address;
  int64_t offset = 0;  // of the first element
  int64_t batchPitch = 0, rowPitch = 0, columnPitch = 0;
  Extents extents;

  Tensor Read(const Command& command, Type type) const;
  void Write(const Command& command, const Tensor& tensor) const;
};

}  // namespace quiren::host::zuna
