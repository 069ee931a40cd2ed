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
  // have been called for it.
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

}  // namespace

// Returns the bytes of a buffer that a command reads or writes, as rows with the distances
// `pitches` between them. Throws if the buffer doesn't have all of them.
Rows ClBatch::MakeRows(ClBuffer* buffer, uint64_t offset, const Region& region,
                       const Pitches& pitches) {
  Require(buffer != nullptr, "a command names no buffer");
  Rows rows = {.region = region};
  for (size_t i = 0; i < pitches.size(); ++i) {
    if (region[i + 1] == 1) continue;  // there is no next row, so the pitch doesn't matter
    Require(pitches[i] <= buffer->size, "a pitch is larger than its buffer");
    rows.pitches[i] = static_cast<uint32_t>(pitches[i]);
  }
  Require(offset <= buffer->size && rows.GetSpan() <= buffer->size - offset,
          "a command reaches beyond a buffer, or its rows overlap");

  // If the buffer is only a part of a larger one, the pattern may have the larger one as its
  // argument instead. That is `root`. Give it a number when a command uses it for the first time.
  const auto [root, rootOffset] = buffer->GetRoot();
  const auto [number, isNew] = numbers_.try_emplace(root, buffers_.size());
  if (isNew) buffers_.push_back(host::kipu::Hold(root));
  rows.buffer = number->second;
  rows.offset = static_cast<uint32_t>(rootOffset + offset);
  return rows;
}

// Adds a command, which runs after the events in `waits`. If `event` isn't nullptr, it gets a new
// event, by which later commands can wait for this one. Throws if something is wrong with the
// command.
void ClBatch::Add(host::kipu::Command command, uint32_t waitCount, ClBatchEvent* const* waits,
                  ClBatchEvent** event) {
  Require(GetPatternSize() == 0, "the batch is finished");
  Require(waitCount == 0 || waits, "the events to wait for are missing");
  for (uint32_t i = 0; i < waitCount; ++i) {
    Require(waits[i] && waits[i]->batch == this, "a command waits for an event of another batch");
    command.waits.push_back(waits[i]->command);
  }
  ForEachRows(command, [&](const Rows& rows, bool isWritten) {
    Require(!isWritten || !buffers_[rows.buffer]->IsConstant(), "a command writes a constant");
  });
  if (const char* problem = FindProblem(command)) throw std::invalid_argument(problem);
  auto done = event ? std::make_unique<ClBatchEvent>(this, pattern_.commands.size()) : nullptr;
  pattern_.commands.push_back(std::move(command));
  if (event) *event = done.release();
}

// Converts the inputs or outputs of a kernel to the form that patterns have. A KernelOperand is the
// part of a buffer that begins at an element, and an Operand consists of rows of bytes.
std::vector<Operand> ClBatch::MakeOperands(const std::vector<KernelOperand>& operands) {
  std::vector<Operand> result;
  for (const auto& [tensor, buffer, extents, begin] : operands) {
    const size_t rank = tensor.shape.rank();
    Require(buffer != nullptr, "an operand has no buffer");
    Require(rank > 0 && rank <= 4 && extents.rank() == rank && begin.rank() == rank,
            "an operand has an impossible number of dimensions");

    // Go from the innermost dimension, which is the last one, to the outermost. `step` is the
    // distance in bytes between two elements that follow each other along the current dimension.
    Region region = {1, 1, 1, 1};
    Pitches pitches = {};
    uint64_t offset = 0, step = SizeOf(tensor.type);
    for (size_t i = 0; i < rank; ++i) {
      const size_t dimension = rank - 1 - i;
      const int32_t extent = tensor.shape[dimension], first = begin[dimension];
      Require(extent > 0 && first >= 0 && int64_t{first} + extent <= extents[dimension],
              "an operand reaches beyond the extents of its buffer");
      region[i] = extent * (i == 0 ? SizeOf(tensor.type) : 1);
      if (i > 0) pitches[i - 1] = step;
      offset += first * step;
      step *= extents[dimension];
      Require(step <= buffer->size, "a buffer is smaller than its extents");
    }

    Operand& operand = result.emplace_back(tensor, MakeRows(buffer.get(), offset, region, pitches));
    operand.tensor.data = nullptr;
    if (!tensor.scales.empty()) {
      operand.tensor.scales = scales_.emplace_back(tensor.scales.begin(), tensor.scales.end());
    }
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
  Require(GetPatternSize() == 0, "the batch is finished");
  Require(event && event->batch == this, "an event belongs to another batch");
  host::kipu::Command& command = pattern_.commands[event->command];
  Require(command.work.index() != 0, "nothing is done when this event is");
  command.semaphores.insert(command.semaphores.end(), semaphores.begin(), semaphores.end());
}

// Makes a pattern of all commands that were recorded. It gets a copy of the constants that they
// read. All other buffers become its arguments, which get their memory when the pattern runs.
void ClBatch::Finalise() {
  Require(GetPatternSize() == 0, "the batch is finished already");

  // Find the constants that commands read.
  std::vector<Constant> constants(buffers_.size());
  for (auto& command : pattern_.commands) {
    ForEachRows(command, [&](const Rows& rows, bool) {
      if (buffers_[rows.buffer]->IsConstant()) constants[rows.buffer].AddRows(rows);
    });
  }

  // Constants go into the pattern. All other buffers become arguments.
  std::vector<uint32_t> arguments(buffers_.size());  // by buffer: the number of its argument
  for (size_t i = 0; i < buffers_.size(); ++i) {
    if (buffers_[i]->IsConstant()) {
      const uint8_t* memory = buffers_[i]->GetMemory();
      if (!memory) throw std::bad_alloc();
      constants[i].Store(memory, pattern_);
    } else {
      arguments[i] = static_cast<uint32_t>(pattern_.arguments.size());
      pattern_.arguments.push_back({buffers_[i]->name, buffers_[i]->size});
    }
  }

  // So far, commands refer to buffers by their numbers in this batch. Replace these by the numbers
  // of arguments.
  for (auto& command : pattern_.commands) {
    ForEachRows(command, [&](Rows& rows, bool) {
      if (buffers_[rows.buffer]->IsConstant()) {
        rows.offset = constants[rows.buffer].GetPatternOffset(rows.offset);
        rows.buffer = Rows::kConstants;
      } else {
        rows.buffer = arguments[rows.buffer];
      }
    });
  }
  pattern_.Finish();
}

}  // namespace quiren::kipu
