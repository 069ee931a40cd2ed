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
  // each further one waits for the command before it. The member `done` of the copy or fill gets
  // the event of the last command, or the events `waits` if there are no commands. Returns false
  // and logs the reason on failure.
  bool Emit(DmaCopyOp& copy, std::vector<BatchEvent> waits);
  bool Emit(PadOp& pad, std::vector<BatchEvent> waits);

 private:
  // The source or the target of a copy: a buffer with the extents `pitch`, in which the copied
  // block begins at `offset`. The outermost dimension comes first.
  struct Side {
    const MemoryObject& memory;
    Extents pitch, offset;
  };
  // A copy of a block to another buffer, or to another place in the same buffer.
  struct RectCopy {
    Side source, target;
    Extents block;  // the extents of the block
    uint32_t elementBytes;
    const std::string& name;  // of the command
    // Whether the KIPU's own copy unit, the GLSU, should copy, and not DMA. DMA copies nevertheless
    // if a buffer is too large for the GLSU.
    bool prefersGLSU;
  };
  // A row of a border in one dimension. `index` counts the rows from the data outwards.
  struct BorderRow {
    size_t dimension;
    bool isBefore;  // whether the row lies in front of the data, and not behind it
    int32_t index;
  };

  // The functions below record commands. There are two kinds of functions:
  // - A function with the argument `waits` records one command, which waits for the events `waits`.
  //   The command's own event replaces the content of `done` or `copy.done`.
  // - A function with the argument `latest` can record several commands, which run one after the
  //   other. The first command waits for the events `latest`. The event of the last command, if
  //   any, then replaces the content of `latest`.

  // Records a command of the kind `code`. `command` has its parameters.
  Status RecordCommand(BatchCommand code, const void* command, const std::string& name,
                       const std::vector<BatchEvent>& waits, std::vector<BatchEvent>& done);
  // Copies a block, which may have more than four dimensions if enough of them can be merged.
  bool CopyRectVYK(const RectCopy& copy, const std::vector<BatchEvent>& waits,
                   std::vector<BatchEvent>& done);
  // Copies a block of an image with three channels to an image with four.
  bool CopyRGB2ARGB(DmaCopyOp& copy, const MemoryObject& source, const MemoryObject& target,
                    const std::vector<BatchEvent>& waits);
  // Fills a border, or one row of it, with copies of the data's rows.
  bool CopyBorder(const PadOp& pad, const MemoryObject& memory, bool usesDMA,
                  std::vector<BatchEvent>& latest);
  bool CopyBorderRow(const PadOp& pad, const MemoryObject& memory, const BorderRow& row,
                     bool usesDMA, const std::vector<BatchEvent>& waits,
                     std::vector<BatchEvent>& done);
  // Fills a border with a constant.
  bool FillBorder(const PadOp& pad, const MemoryObject& memory, bool usesDMA,
                  std::vector<BatchEvent>& latest);

  ClBatch& batch_;
  MemoryController& memory_;
  const bool forceGLSU_, enableArgb_;
  const int64_t padType_;
  std::vector<std::string>* const names_;
};

}  // namespace quiren::kipu
