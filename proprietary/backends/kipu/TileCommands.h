#pragma once

#include "proprietary/backends/kipu/TileOps.h"

namespace quiren::kipu {

// Writes the copies and fills of tile jobs into a batch. What can't be written leaves a line in the
// log, and answers false.
class TileCommands {
 public:
  // All of them outlive it. `names` gets those of all commands, in order.
  TileCommands(ClBatch& batch, MemoryController& memory, std::vector<std::string>* names = nullptr);

  // Begins when `waits` are done. The job's own event is that of its last command; a job without
  // one is done when `waits` are.
  bool Emit(DmaCopyOp& copy, std::vector<BatchEvent> waits);
  bool Emit(PadOp& pad, std::vector<BatchEvent> waits);

 private:
  // Extents, a block in them and where it begins; outermost first.
  struct Side {
    const MemoryObject& memory;
    Extents pitch, offset;
  };

  // The next command waits for this one alone.
  Status BatchCopyBufferAdvance(BatchCommand code, const void* command, const std::string& name);
  bool CopyRectVYK(const Side& source, const Side& target, Extents block, uint32_t elementBytes,
                   const std::string& name, bool forceGLSU);
  bool CopyRGB2ARGB(const DmaCopyOp& copy, const MemoryObject& source, const MemoryObject& target);
  bool CopyBorder(const PadOp& pad, const MemoryObject& memory, bool forceGLSU);
  bool FillBorder(const PadOp& pad, const MemoryObject& memory, bool mayFillWords);

  ClBatch& batch_;
  MemoryController& memory_;
  const bool forceGLSU_, enableArgb_;
  const int64_t padType_;
  std::vector<BatchEvent> waits_;  // of the next command
  std::vector<std::string>* const names_;
};

}  // namespace quiren::kipu
