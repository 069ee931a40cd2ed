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

// What commands read of a constant, piece by piece, and where each goes in the pattern.
class Constant {
 public:
  void Read(const Rows& rows) {
    // From a multiple of 16 on, so that nothing loses its alignment.
    pieces_.push_back({rows.offset / 16 * 16, rows.offset + rows.GetReach()});
  }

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
      piece.place =
          pattern.AddConstant({memory + piece.begin, static_cast<size_t>(piece.end - piece.begin)});
    }
  }

  uint32_t Find(uint32_t offset) const {
    const auto behind = std::ranges::upper_bound(pieces_, offset, {}, &Piece::begin);
    const Piece& piece = *std::prev(behind);
    return piece.place + static_cast<uint32_t>(offset - piece.begin);
  }

 private:
  struct Piece {
    uint64_t begin, end;
    uint32_t place = 0;
  };
  std::vector<Piece> pieces_;
};

}  // namespace

Rows ClBatch::MakeRows(ClBuffer* buffer, uint64_t offset, const Region& region,
                       const Pitches& pitches) {
  Require(buffer != nullptr, "a command names no buffer");
  Rows rows = {.region = region};
  for (size_t i = 0; i < pitches.size(); ++i) {
    if (region[i + 1] == 1) continue;  // then it means nothing
    Require(pitches[i] <= buffer->size, "a pitch is larger than its buffer");
    rows.pitches[i] = static_cast<uint32_t>(pitches[i]);
  }
  Require(offset <= buffer->size && rows.GetReach() <= buffer->size - offset,
          "a command reaches beyond a buffer, or its rows overlap");
  const auto [root, place] = buffer->GetRoot();
  const auto [number, isNew] = numbers_.try_emplace(root, buffers_.size());
  if (isNew) buffers_.push_back(host::kipu::Hold(root));
  rows.buffer = number->second;
  rows.offset = static_cast<uint32_t>(place + offset);
  return rows;
}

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

std::vector<Operand> ClBatch::MakeOperands(const std::vector<KernelOperand>& operands) {
  std::vector<Operand> made;
  for (const auto& [tensor, buffer, extents, begin] : operands) {
    const size_t rank = tensor.shape.rank();
    Require(buffer != nullptr, "an operand has no buffer");
    Require(rank > 0 && rank <= 4 && extents.rank() == rank && begin.rank() == rank,
            "an operand has an impossible number of dimensions");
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
    Operand& operand = made.emplace_back(tensor, MakeRows(buffer.get(), offset, region, pitches));
    operand.tensor.data = nullptr;
    if (!tensor.scales.empty()) {
      operand.tensor.scales = scales_.emplace_back(tensor.scales.begin(), tensor.scales.end());
    }
  }
  return made;
}

void ClBatch::AddKernel(const KernelCommand& kernel, uint32_t waitCount, ClBatchEvent* const* waits,
                        ClBatchEvent** event) {
  Add({.work = Kernel{kernel.operation, kernel.way, MakeOperands(kernel.inputs),
                      MakeOperands(kernel.outputs)}},
      waitCount, waits, event);
  kernels_ += fmt::format("{}0:{}:0:{}", kernels_.empty() ? "" : ";", kernel.name, ++kernelCount_);
}

void ClBatch::Send(const ClBatchEvent* event, const std::vector<uint32_t>& semaphores) {
  Require(GetPatternSize() == 0, "the batch is finished");
  Require(event && event->batch == this, "an event belongs to another batch");
  host::kipu::Command& command = pattern_.commands[event->command];
  Require(command.work.index() != 0, "nothing is done when this event is");
  command.semaphores.insert(command.semaphores.end(), semaphores.begin(), semaphores.end());
}

void ClBatch::Finalise() {
  Require(GetPatternSize() == 0, "the batch is finished already");
  std::vector<Constant> constants(buffers_.size());
  for (auto& command : pattern_.commands) {
    ForEachRows(command, [&](const Rows& rows, bool) {
      if (buffers_[rows.buffer]->IsConstant()) constants[rows.buffer].Read(rows);
    });
  }
  std::vector<uint32_t> arguments(buffers_.size());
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
  for (auto& command : pattern_.commands) {
    ForEachRows(command, [&](Rows& rows, bool) {
      if (buffers_[rows.buffer]->IsConstant()) {
        rows.offset = constants[rows.buffer].Find(rows.offset);
        rows.buffer = Rows::kConstants;
      } else {
        rows.buffer = arguments[rows.buffer];
      }
    });
  }
  pattern_.Finish();
}

}  // namespace quiren::kipu
