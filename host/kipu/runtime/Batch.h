#pragma once

#include <deque>
#include <map>

#include "host/kipu/Pattern.h"
#include "host/kipu/runtime/KernelCommand.h"
#include "host/kipu/runtime/Objects.h"

namespace quiren::kipu {

// Stands for a command of a batch, so that others can wait for it.
struct ClBatchEvent : host::kipu::Counted {
  ClBatchEvent(const ClBatch* owner, uint32_t number) : batch(owner), command(number) {}
  const ClBatch* const batch;  // may be gone, and is only compared
  const uint32_t command;      // its number in the batch
};

// Records commands and makes a pattern of them. Throws if something is wrong. Only one thread at a
// time may use a batch.
struct ClBatch : host::kipu::Counted {
 public:
  explicit ClBatch(bool isOutOfOrder) { pattern_.isOutOfOrder = isOutOfOrder; }

  using Region = decltype(host::kipu::Rows::region);
  using Pitches = std::array<uint64_t, 3>;
  // Returns rows of a buffer, the first of which begins at byte `offset`. Their `buffer` is a
  // number of this batch; `Finalise` replaces it by a number of the pattern.
  host::kipu::Rows MakeRows(ClBuffer* buffer, uint64_t offset, const Region& region,
                            const Pitches& pitches);

  // Add a command that runs after the events in `waits`. `event` may be nullptr; otherwise it gets
  // the event of this command.
  void Add(host::kipu::Command command, uint32_t waitCount, ClBatchEvent* const* waits,
           ClBatchEvent** event);
  void AddKernel(const host::kipu::KernelCommand& kernel, uint32_t waitCount,
                 ClBatchEvent* const* waits, ClBatchEvent** event);
  // Lets the command of an event send hardware semaphores when it is done.
  void Send(const ClBatchEvent* event, const std::vector<uint32_t>& semaphores);

  // Completes the pattern. Nobody may write to the buffers of constants after that, since
  // `WritePattern` reads them.
  void Finalise();

  // Returns 0 until `Finalise` was called.
  uint32_t GetPatternSize() const { return pattern_.header.size; }
  void WritePattern(std::byte* memory) { pattern_.Write(memory); }
  // Returns the text for kBatchKernels, which lists the names and ids of all kernels.
  const std::string& GetKernels() const { return kernels_; }

 private:
  std::vector<host::kipu::Operand> MakeOperands(
      const std::vector<host::kipu::KernelOperand>& operands);

  host::kipu::Pattern pattern_;
  std::vector<host::kipu::Held<ClBuffer>> buffers_;
  std::map<const ClBuffer*, uint32_t> numbers_;  // indices in `buffers_`
  std::deque<std::vector<float>> scales_;        // own the scales of the operands
  std::string kernels_;
  uint32_t kernelCount_ = 0;
};

}  // namespace quiren::kipu
