#pragma once

#include "proprietary/backends/kipu/TileOps.h"

namespace quiren::kipu {

// Records copies (DmaCopyOp) and fills (PadOp) as commands of a batch.
class TileCommands {
 public:
  // All arguments must outlive this object. If `names` isn't null, the name of each recorded
  // command is appended to it.
  TileCommands(ClBatch& batch, MemoryController& memory, std::vector<std::string>* names = nullptr);

  // Records the commands of one copy or fill. The first command waits for the events `waits`, and
  // each other one for the command before it. Sets `done`, the events that tell when the copy or
  // fill has finished: to the event of the last command, or to `waits` if there are no commands.
  // Returns false and logs the reason on failure.
  bool Emit(DmaCopyOp& copy, std::vector<BatchEvent> waits);
  bool Emit(PadOp& pad, std::vector<BatchEvent> waits);

 private:
  // The source or the target of a copy: a buffer with the extents `pitch`, in which the copied
  // block begins at `offset`. The outermost dimension comes first.
  struct Side {
    const MemoryObject& memory;
    Extents pitch, offset;
  };

  // Records a command that waits for `events`, and then replaces them by the command's own event.
  Status BatchCopyBufferAdvance(BatchCommand code, const void* command, const std::string& name,
                                std::vector<BatchEvent>& events);

  // The functions below record commands that run one after the other. The first command waits for
  // the events in a list: `events`, `copy.done` or `pad.done`. The event of the last command then
  // replaces the content of this list.

  // Copies a block with the extents `block`. It may have more than four dimensions if enough of
  // them can be merged. With `forceGLSU`, the KIPU's own copy unit, the GLSU, copies instead of
  // DMA, unless a buffer is too large for it.
  bool CopyRectVYK(const Side& source, const Side& target, Extents block, uint32_t elementBytes,
                   const std::string& name, bool forceGLSU, std::vector<BatchEvent>& events);
  // Copies an image with three channels to a buffer with four.
  bool CopyRGB2ARGB(DmaCopyOp& copy, const MemoryObject& source, const MemoryObject& target);
  // Fills a border with copies of the data's rows.
  bool CopyBorder(PadOp& pad, const MemoryObject& memory, bool forceGLSU);
  // Fills a border with a constant. `mayFillWords` allows the command to write 4 bytes at a time if
  // the rows of the border are multiples of that.
  bool FillBorder(PadOp& pad, const MemoryObject& memory, bool mayFillWords);

  ClBatch& batch_;
  MemoryController& memory_;
  const bool forceGLSU_, enableArgb_;
  const int64_t padType_;
  std::vector<std::string>* const names_;
};

}  // namespace quiren::kipu
