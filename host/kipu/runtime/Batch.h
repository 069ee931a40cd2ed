#pragma once

#include <deque>
#include <map>

#include "host/kipu/Pattern.h"
#include "host/kipu/runtime/KernelCommand.h"
#include "host/kipu/runtime/Objects.h"

namespace quiren::kipu {

// An event that stands for the end of a command, so that others can wait for it.
struct ClBatchEvent : host::kipu::Counted {
  ClBatchEvent(const ClBatch* owner, uint32_t number) : batch(owner), command(number) {}
  const ClBatch* const batch;  // only compared, because the batch may not exist any more
  const uint32_t command;      // its number in the batch
};

// Records commands for the KIPU, and makes a pattern, a compiled program, of them. Functions that
// change the batch throw if something is wrong. Only one thread at a time may use a batch.
struct ClBatch : host::kipu::Counted {
 public:
  explicit ClBatch(bool isOutOfOrder) { pattern_.isOutOfOrder = isOutOfOrder; }

  using Region = decltype(host::kipu::Rows::region);
  using Pitches = std::array<uint64_t, 3>;
  // Returns the rows of a buffer that a command uses. The first row begins at byte `offset`. In the
  // result, Rows::buffer is an index in `buffers_`. `Finalise` later replaces this index by the
  // number of an argument of the pattern, or by kConstants.
  host::kipu::Rows MakeRows(ClBuffer* buffer, uint64_t offset, const Region& region,
                            const Pitches& pitches);

  // Add a command that runs after the events in `waits`. If `event` isn't nullptr, it gets the
  // event of this command.
  void Add(host::kipu::Command command, uint32_t waitCount, ClBatchEvent* const* waits,
           ClBatchEvent** event);
  void AddKernel(const host::kipu::KernelCommand& kernel, uint32_t waitCount,
                 ClBatchEvent* const* waits, ClBatchEvent** event);
  // Makes the command of `event` send a signal to each of these hardware semaphores when it is
  // done. The command must not be a Wait.
  void Send(const ClBatchEvent* event, const std::vector<uint32_t>& semaphores);

  // Completes the pattern. After that, nobody may write to buffers of constants, because
  // `WritePattern` still reads them.
  void Finalise();

  // Returns whether `Finalise` has completed the pattern.
  bool IsFinalised() const { return GetPatternSize() != 0; }
  // Returns the size of the pattern in bytes, or 0 before `Finalise` was called.
  uint32_t GetPatternSize() const { return pattern_.header.size; }
  void WritePattern(std::byte* memory) { pattern_.Write(memory); }
  // Returns the text for kBatchKernels, which lists the names and ids of all kernels.
  const std::string& GetKernels() const { return kernels_; }

 private:
  std::vector<host::kipu::Operand> MakeOperands(
      const std::vector<host::kipu::KernelOperand>& operands);
  // Returns the index of a buffer in `buffers_`, by which commands name the buffer until
  // `Finalise`. Adds the buffer to `buffers_` if it isn't there yet.
  uint32_t GetNumber(ClBuffer* buffer);

  host::kipu::Pattern pattern_;
  std::vector<host::kipu::Held<ClBuffer>> buffers_;
  std::map<const ClBuffer*, uint32_t> numbers_;  // by buffer: its index in `buffers_`
  std::deque<std::vector<float>> scales_;        // the scales that operands of kernels refer to
  std::string kernels_;
  uint32_t kernelCount_ = 0;
};

}  // namespace quiren::kipu
