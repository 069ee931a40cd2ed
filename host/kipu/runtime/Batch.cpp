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
  // Called with the rows that a command reads from this buffer. Adds the piece of the buffer that
  // has these rows.
  void AddRows(const Rows& rows) {
    // The pattern stores each piece at a multiple of 16 bytes. Let the piece begin at such a
    // multiple in the buffer, too, so that its elements stay aligned.
    constexpr uint32_t kAlignment = 16;
    pieces_.push_back({rows.offset / kAlignment * kAlignment, rows.offset + rows.GetSpan()});
  }

  // Merges pieces that overlap, and adds all pieces to the pattern. `memory` has the contents of
  // this buffer. This memory must stay valid until Pattern::Write copies the pieces.
  void AddToPattern(host::kipu::Pattern& pattern, const uint8_t* memory) {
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

  // Returns where the byte at `offset` in the buffer lies in the pattern's constants. The byte must
  // belong to rows that AddRows has added before AddToPattern was called.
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
// operand is a part. A Place has rows of bytes: an operand of 2x3x4 floats in a buffer of 5x6x7
// floats has the region {16, 3, 2, 1} and the pitches {28, 168, 0}.
Place FindPlaceInBuffer(const KernelOperand& operand) {
  const auto& [tensor, buffer, bufferExtents, begin] = operand;
  const size_t rank = tensor.shape.rank();
  Require(buffer != nullptr, "an operand has no buffer");
  Require(rank > 0 && rank <= 4 && bufferExtents.rank() == rank && begin.rank() == rank,
          "an operand has an impossible number of dimensions");

  Place place;
  uint64_t pitch = SizeOf(tensor.type);  // bytes between neighbours along the dimension
  for (size_t i = 0; i < rank; ++i) {
    const size_t dimension = rank - 1 - i;  // from the innermost one to the outermost one
    const int32_t extent = tensor.shape[dimension], first = begin[dimension];
    Require(extent > 0 && first >= 0 && int64_t{first} + extent <= bufferExtents[dimension],
            "an operand reaches beyond the extents of its buffer");
    place.region[i] = extent;
    place.offset += first * pitch;

    // Make `pitch` the distance between rows if `i` is 0, between slices if `i` is 1, and between
    // blocks if `i` is 2.
    pitch *= bufferExtents[dimension];
    Require(pitch <= buffer->size, "a buffer is smaller than its extents");
    if (i + 1 < rank) place.pitches[i] = pitch;
  }
  place.region[0] *= SizeOf(tensor.type);  // a row is measured in bytes, not in elements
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

// Adds all buffers to the pattern. Each buffer becomes an argument, except for buffers of
// constants: the pattern stores all constants together. Returns a number for each buffer: that of
// its argument, or Rows::kConstants for constants. `constants` is the result of FindConstants.
std::vector<uint32_t> AddBuffers(host::kipu::Pattern& pattern,
                                 const std::vector<host::kipu::Held<ClBuffer>>& buffers,
                                 std::vector<Constant>& constants) {
  std::vector<uint32_t> numbers;
  for (size_t i = 0; i < buffers.size(); ++i) {
    ClBuffer& buffer = *buffers[i];
    if (buffer.IsConstant()) {
      const uint8_t* memory = buffer.GetMemory();
      if (!memory) throw std::bad_alloc();
      constants[i].AddToPattern(pattern, memory);
      numbers.push_back(Rows::kConstants);
    } else {
      numbers.push_back(static_cast<uint32_t>(pattern.arguments.size()));
      pattern.arguments.push_back({buffer.name, buffer.size});
    }
  }
  return numbers;
}

// Returns the pitches as 32-bit numbers, as the struct Rows stores them. The pitch between rows is
// unused if there is only one row. The same goes for slices and blocks. Unused pitches become 0.
// Throws if a used pitch is larger than the buffer.
std::array<uint32_t, 3> CheckPitches(const ClBatch::Pitches& pitches, const ClBatch::Region& region,
                                     uint32_t bufferSize) {
  std::array<uint32_t, 3> checked = {};
  for (size_t i = 0; i < pitches.size(); ++i) {
    const uint32_t count = region[i + 1];  // region[0] is the number of bytes in a row
    if (count == 1) continue;
    Require(pitches[i] <= bufferSize, "a pitch is larger than its buffer");
    checked[i] = static_cast<uint32_t>(pitches[i]);
  }
  return checked;
}

}  // namespace

// Returns the bytes of a buffer that a command reads or writes. The first row begins at `offset`,
// `region` tells how many bytes, rows, slices and blocks there are, and `pitches` how far apart
// rows, slices and blocks begin. Throws if rows overlap, or reach beyond the buffer.
Rows ClBatch::MakeRows(ClBuffer* buffer, uint64_t offset, const Region& region,
                       const Pitches& pitches) {
  Require(buffer != nullptr, "a command names no buffer");
  Rows rows = {.region = region, .pitches = CheckPitches(pitches, region, buffer->size)};

  // Check that the buffer has all bytes from the first row to the end of the last one.
  constexpr char kProblem[] = "a command reaches beyond a buffer, or its rows overlap";
  const uint64_t span = rows.GetSpan();
  Require(span != Rows::kInvalidSpan, kProblem);  // invalid if rows overlap, for example
  Require(offset <= buffer->size && span <= buffer->size - offset, kProblem);

  // Commands name `buffer` itself, or a larger buffer that it is a part of: GetRoot returns which.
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

  // Create the event before the command is added. So if there is no memory for the event, the batch
  // doesn't get the command either.
  const size_t number = pattern_.commands.size();
  auto newEvent = event ? std::make_unique<ClBatchEvent>(this, number) : nullptr;
  pattern_.commands.push_back(std::move(command));
  if (event) *event = newEvent.release();
}

// Converts the inputs or outputs of a kernel to the form that stored commands have: a description
// of the tensor, and the rows of bytes in a buffer where its elements lie.
std::vector<Operand> ClBatch::MakeOperands(const std::vector<KernelOperand>& operands) {
  std::vector<Operand> result;
  for (const KernelOperand& operand : operands) {
    // The tensor can be a part of a larger one in the buffer, so there can be gaps between rows.
    const auto [offset, region, pitches] = FindPlaceInBuffer(operand);
    const Rows rows = MakeRows(operand.buffer.get(), offset, region, pitches);

    // `tensor.scales` only refers to memory of the caller, which may be gone when the command is
    // stored. So copy the scales, and let the tensor refer to the copy.
    kernels::Tensor tensor = operand.tensor;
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

// Makes a pattern, a compiled program, of all recorded commands. Constants become a part of it. All
// other buffers become its arguments, which get their memory before it runs.
void ClBatch::Finalise() {
  Require(!IsFinalised(), "the batch is finished already");
  // `constants` and `patternNumbers` have an element for each buffer in buffers_.
  std::vector<Constant> constants = FindConstants(pattern_.commands, buffers_);
  const std::vector<uint32_t> patternNumbers = AddBuffers(pattern_, buffers_, constants);

  // Until now, commands name a buffer by its index in buffers_. Replace it by the buffer's number
  // in the pattern. There, all constants are in a single buffer, so their offsets change, too.
  for (host::kipu::Command& command : pattern_.commands) {
    ForEachRows(command, [&](Rows& rows, bool /*isWritten*/) {
      const uint32_t index = rows.buffer;
      rows.buffer = patternNumbers[index];
      if (rows.buffer == Rows::kConstants) {
        rows.offset = constants[index].GetPatternOffset(rows.offset);
      }
    });
  }
  pattern_.Finish();
}

}  // namespace quiren::kipu
