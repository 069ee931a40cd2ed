#include "host/kipu/runtime/Batch.h"

#include <fmt/core.h>

#include <algorithm>
#include <limits>
#include <stdexcept>

namespace quiren::kipu {

using host::kipu::Kernel;
using host::kipu::KernelCommand;
using host::kipu::KernelOperand;
using host::kipu::Operand;
using host::kipu::Rows;

namespace {

void Require(bool condition, const char* problem) {
  if (!condition) throw std::invalid_argument(problem);
}

// A buffer of constants. This finds out which pieces of it are read by commands, so that only these
// are stored in the pattern.
class Constant {
 public:
  // Called for all rows that a command reads.
  void AddRows(const Rows& rows) {
    // The piece begins at a multiple of 16, so that elements are aligned in the pattern as they are
    // in the buffer.
    constexpr uint32_t kAlignment = 16;
    pieces_.push_back({rows.offset / kAlignment * kAlignment, rows.offset + rows.GetSpan()});
  }

  // Adds all pieces to the pattern. Those that overlap are merged first.
  void Store(const uint8_t* memory, host::kipu::Pattern& pattern) {
    std::ranges::sort(pieces_, {}, &Piece::begin);
    std::vector<Piece> merged;
    for (const Piece& piece : pieces_) {
      if (merged.empty() || piece.begin > merged.back().end) {
        merged.push_back(piece);
      } else {
        merged.back().end = std::max(merged.back().end, piece.end);
      }
    }
    pieces_ = std::move(merged);
    for (Piece& piece : pieces_) {
      piece.patternOffset =
          pattern.AddConstant({memory + piece.begin, static_cast<size_t>(piece.end - piece.begin)});
    }
  }

  // Returns the offset in the pattern of the byte that has this offset in the buffer. AddRows must
  // have been called for it, and then Store.
  uint32_t GetPatternOffset(uint32_t offset) const {
    const auto nextPiece = std::ranges::upper_bound(pieces_, offset, {}, &Piece::begin);
    const Piece& piece = *std::prev(nextPiece);
    return piece.patternOffset + static_cast<uint32_t>(offset - piece.begin);
  }

 private:
  struct Piece {
    uint64_t begin, end;
    uint32_t patternOffset = 0;
  };
  std::vector<Piece> pieces_;
};

// Where a kernel's operand lies in its buffer, in the form that ClBatch::MakeRows takes.
struct Place {
  uint64_t offset = 0;  // in bytes
  ClBatch::Region region = {1, 1, 1, 1};
  ClBatch::Pitches pitches = {};
};

// Returns where an operand lies in its buffer. The buffer can hold a larger tensor, of which the
// operand is a part. A Place has rows of bytes: for an operand of 2x3x4 floats, its region is
// {16, 3, 2, 1}.
Place FindPlace(const KernelOperand& operand) {
  const auto& [tensor, buffer, bufferExtents, begin] = operand;
  const size_t rank = tensor.shape.rank();
  Require(buffer != nullptr, "an operand has no buffer");
  Require(rank > 0 && rank <= 4 && bufferExtents.rank() == rank && begin.rank() == rank,
          "an operand has an impossible number of dimensions");

  Place place;
  const uint64_t elementSize = SizeOf(tensor.type);
  // Go from the innermost dimension, which is the last one of a shape, to the outermost one.
  uint64_t pitch = elementSize;  // between neighbours along the dimension, in bytes
  for (size_t i = 0; i < rank; ++i) {
    const size_t dimension = rank - 1 - i;
    const int32_t extent = tensor.shape[dimension], first = begin[dimension];
    Require(extent > 0 && first >= 0 && int64_t{first} + extent <= bufferExtents[dimension],
            "an operand reaches beyond the extents of its buffer");
    if (i == 0) {
      // The elements of the innermost dimension are a row, which is measured in bytes.
      place.region[0] = static_cast<uint32_t>(extent * elementSize);
    } else {
      place.region[i] = extent;
      place.pitches[i - 1] = pitch;  // pitches[0] is the one between rows
    }
    place.offset += first * pitch;
    pitch *= bufferExtents[dimension];
    Require(pitch <= buffer->size, "a buffer is smaller than its extents");
  }
  return place;
}

// Returns which pieces of each buffer of constants are read by commands. The result has an entry
// for each of the `buffers`, which is empty if the buffer has no constants.
std::vector<Constant> FindConstants(const std::vector<host::kipu::Command>& commands,
                                    const std::vector<host::kipu::Held<ClBuffer>>& buffers) {
  std::vector<Constant> constants(buffers.size());
  for (const host::kipu::Command& command : commands) {
    ForEachRows(command, [&](const Rows& rows, bool /*isWritten*/) {
      if (buffers[rows.buffer]->IsConstant()) constants[rows.buffer].AddRows(rows);
    });
  }
  return constants;
}

}  // namespace

// Returns the bytes of a buffer that a command reads or writes. The first row begins at `offset`,
// `region` tells how many bytes, rows, slices and blocks there are, and `pitches` how far apart
// rows, slices and blocks begin. Throws if rows overlap, or if the buffer doesn't have all of these
// bytes.
Rows ClBatch::MakeRows(ClBuffer* buffer, uint64_t offset, const Region& region,
                       const Pitches& pitches) {
  Require(buffer != nullptr, "a command names no buffer");
  const auto checkPitch = [&](uint64_t pitch, uint32_t count) -> uint32_t {
    if (count == 1) return 0;  // there is no next row, slice or block, so the pitch doesn't matter
    Require(pitch <= buffer->size, "a pitch is larger than its buffer");
    return static_cast<uint32_t>(pitch);
  };
  const auto [rowBytes, rowCount, sliceCount, blockCount] = region;
  const auto [rowPitch, slicePitch, blockPitch] = pitches;
  Rows rows = {.region = region};
  rows.pitches = {checkPitch(rowPitch, rowCount), checkPitch(slicePitch, sliceCount),
                  checkPitch(blockPitch, blockCount)};
  const uint64_t span = rows.GetSpan();  // larger than any buffer if the rows overlap
  Require(offset <= buffer->size && span <= buffer->size - offset,
          "a command reaches beyond a buffer, or its rows overlap");

  // Commands name the root: `buffer` itself, or a larger buffer that it is a part of.
  const auto [root, offsetInRoot] = buffer->GetRoot();
  rows.buffer = GetNumber(root);
  rows.offset = static_cast<uint32_t>(offsetInRoot + offset);
  return rows;
}

uint32_t ClBatch::GetNumber(ClBuffer* buffer) {
  const auto [number, isNew] = numbers_.try_emplace(buffer, buffers_.size());
  if (isNew) buffers_.push_back(host::kipu::Hold(buffer));
  return number->second;
}

// Adds a command, which runs after the events in `waits`. If `event` isn't nullptr, it gets a new
// event, by which later commands can wait for this one. Throws if something is wrong with the
// command.
void ClBatch::Add(host::kipu::Command command, uint32_t waitCount, ClBatchEvent* const* waits,
                  ClBatchEvent** event) {
  Require(!IsFinalised(), "the batch is finished");
  Require(waitCount == 0 || waits, "the events to wait for are missing");
  for (uint32_t i = 0; i < waitCount; ++i) {
    Require(waits[i] && waits[i]->batch == this, "a command waits for an event of another batch");
    command.waits.push_back(waits[i]->command);
  }

  // Check that the command doesn't write to a buffer of constants.
  ForEachRows(command, [&](const Rows& rows, bool isWritten) {
    const bool isConstant = buffers_[rows.buffer]->IsConstant();
    Require(!(isWritten && isConstant), "a command writes a constant");
  });
  if (const char* problem = FindProblem(command)) throw std::invalid_argument(problem);

  // Create the event before the batch changes, because that can throw.
  const size_t number = pattern_.commands.size();
  auto newEvent = event ? std::make_unique<ClBatchEvent>(this, number) : nullptr;
  pattern_.commands.push_back(std::move(command));
  if (event) *event = newEvent.release();
}

// Converts the inputs or outputs of a kernel to the form that patterns have. A KernelOperand is the
// part of a buffer that begins at an element, and an Operand consists of rows of bytes.
std::vector<Operand> ClBatch::MakeOperands(const std::vector<KernelOperand>& operands) {
  std::vector<Operand> result;
  for (const KernelOperand& operand : operands) {
    const auto [offset, region, pitches] = FindPlace(operand);
    const Rows rows = MakeRows(operand.buffer.get(), offset, region, pitches);
    kernels::Tensor tensor = operand.tensor;
    tensor.data = nullptr;
    // Keep a copy of the scales, which must exist until the pattern is written.
    if (!tensor.scales.empty()) {
      tensor.scales = scales_.emplace_back(tensor.scales.begin(), tensor.scales.end());
    }
    result.emplace_back(tensor, rows);
  }
  return result;
}

void ClBatch::AddKernel(const KernelCommand& kernel, uint32_t waitCount, ClBatchEvent* const* waits,
                        ClBatchEvent** event) {
  Add({.work = Kernel{kernel.operation, kernel.way, MakeOperands(kernel.inputs),
                      MakeOperands(kernel.outputs)}},
      waitCount, waits, event);
  // Callers expect the text "0:<name>:0:<id>" for each kernel, with ";" in between.
  kernels_ += fmt::format("{}0:{}:0:{}", kernels_.empty() ? "" : ";", kernel.name, ++kernelCount_);
}

void ClBatch::Send(const ClBatchEvent* event, const std::vector<uint32_t>& semaphores) {
  Require(!IsFinalised(), "the batch is finished");
  Require(event && event->batch == this, "an event belongs to another batch");
  host::kipu::Command& command = pattern_.commands[event->command];
  Require(command.work.index() != 0, "nothing is done when this event is");
  command.semaphores.insert(command.semaphores.end(), semaphores.begin(), semaphores.end());
}

// Makes a pattern, a compiled program, of all recorded commands. The constants that they read
// belong to it, but are only copied by WritePattern. All other buffers become its arguments, which
// get their memory when it runs.
void ClBatch::Finalise() {
  Require(!IsFinalised(), "the batch is finished already");

  // Add the constants and the arguments to the pattern. `constants` and `argumentNumbers` have an
  // entry for each buffer in buffers_.
  std::vector<Constant> constants = FindConstants(pattern_.commands, buffers_);
  std::vector<uint32_t> argumentNumbers(buffers_.size());
  for (size_t i = 0; i < buffers_.size(); ++i) {
    if (buffers_[i]->IsConstant()) {
      const uint8_t* memory = buffers_[i]->GetMemory();
      if (!memory) throw std::bad_alloc();
      constants[i].Store(memory, pattern_);
    } else {
      argumentNumbers[i] = static_cast<uint32_t>(pattern_.arguments.size());
      pattern_.arguments.push_back({buffers_[i]->name, buffers_[i]->size});
    }
  }

  // While commands are recorded, Rows::buffer is an index in buffers_. Replace it by what a pattern
  // has there: the number of an argument, or kConstants.
  for (auto& command : pattern_.commands) {
    ForEachRows(command, [&](Rows& rows, bool /*isWritten*/) {
      const uint32_t bufferIndex = rows.buffer;
      if (buffers_[bufferIndex]->IsConstant()) {
        rows.buffer = Rows::kConstants;
        rows.offset = constants[bufferIndex].GetPatternOffset(rows.offset);
      } else {
        rows.buffer = argumentNumbers[bufferIndex];
      }
    });
  }
  pattern_.Finish();
}

}  // namespace quiren::kipu
