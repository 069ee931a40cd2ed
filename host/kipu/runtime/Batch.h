#pragma once

#include <deque>
#include <map>

#include "host/kipu/Pattern.h"
#include "host/kipu/runtime/KernelCommand.h"
#include "host/kipu/runtime/Objects.h"

namespace quiren::kipu {

// Marks a command of a batch.
struct ClBatchEvent : host::kipu::Counted {
  ClBatchEvent(const ClBatch* owner, uint32_t place) : batch(owner), command(place) {}
  const ClBatch* const batch;  // only to be compared
  const uint32_t command;
};

// Records commands and makes a pattern of them. What is wrong is thrown. A batch belongs to one
// thread.
struct ClBatch : host::kipu::Counted {
 public:
  explicit ClBatch(bool isOutOfOrder) { pattern_.isOutOfOrder = isOutOfOrder; }

  using Region = decltype(host::kipu::Rows::region);
  using Pitches = std::array<uint64_t, 3>;
  // Part of a buffer, from that byte on. Its number changes when the pattern is made.
  host::kipu::Rows MakeRows(ClBuffer* buffer, uint64_t offset, const Region& region,
                            const Pitches& pitches);

  // The answer is where the event goes, if anybody wants it.
  void Add(host::kipu::Command command, uint32_t waitCount, ClBatchEvent* const* waits,
           ClBatchEvent** event);
  void AddKernel(const host::kipu::KernelCommand& kernel, uint32_t waitCount,
                 ClBatchEvent* const* waits, ClBatchEvent** event);
  void Send(const ClBatchEvent* event, const std::vector<uint32_t>& semaphores);

  // From now on nobody may write to the constants: the pattern reads them where they are.
  void Finalise();

  // 0 as long as the batch isn't finished.
  uint32_t GetPatternSize() const { return pattern_.header.size; }
  void WritePattern(std::byte* memory) { pattern_.Write(memory); }
  const std::string& GetKernels() const { return kernels_; }

 private:
  std::vector<host::kipu::Operand> MakeOperands(
      const std::vector<host::kipu::KernelOperand>& operands);

  host::kipu::Pattern pattern_;
  std::vector<host::kipu::Held<ClBuffer>> buffers_;
  std::map<const ClBuffer*, uint32_t> numbers_;  // of the buffers
  std::deque<std::vector<float>> scales_;        // of operands
  std::string kernels_;
  uint32_t kernelCount_ = 0;
};

}  // namespace quiren::kipu
