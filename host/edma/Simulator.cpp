#include <algorithm>
#include <cstring>

#include "host/edma/Descriptors.h"
#include "host/platform/StandInLog.h"
#include "quiren/proprietary/kolvex/Metadata.h"

namespace quiren::host::edma {
namespace {

constexpr char kName[] = "edma";

// Tells whether a command buffer has descriptors of EDMA 2.x or of EDMA 3.0: only a descriptor of
// 2.x has this value at byte `kMarkOffset`.
constexpr uint32_t kMarkOfVersion2 = 0x10000042;
constexpr size_t kMarkOffset = 64;

// Executes the descriptors of one sub-command. Most of them make the copy engine copy or convert
// some bytes.
class DescriptorJob : public soc::Job {
 public:
  DescriptorJob(const soc::SubCommand& subCommand, uint32_t count)
      : signals_(*subCommand.signals),
        count_(count),
        code_(subCommand.buffers[1]),
        mover_(subCommand.memory) {
    uint32_t mark = 0;
    if (code_.size() >= kMarkOffset + sizeof mark) {
      std::memcpy(&mark, &code_[kMarkOffset], sizeof mark);
    }
    isVersion2_ = mark == kMarkOfVersion2;
  }

  // Executes all descriptors in order. If one has to wait for a hardware semaphore, this returns
  // kWaiting, and the next call goes on with the same descriptor.
  State Run() override {
    try {
      for (; done_ < count_; ++done_) {
        if (isVersion2_) {
          edma2::Descriptor descriptor;
          Read(&descriptor, sizeof descriptor);
          Execute(descriptor, mover_);
          offset_ += sizeof descriptor;
        } else {
          // The first word tells how long the descriptor is.
          Words words = {};
          Read(&words[0], sizeof words[0]);
          const Code code{static_cast<uint8_t>(words[0])};
          const size_t size = GetDescriptorSize(code);
          if (size == 0) Refuse(fmt::format("code {:#x} is unknown", words[0] & 0xFF));
          Read(&words, size);
          if (code != Code::kSemaphores) {
            Execute(words, mover_);
          } else if (!HandleSemaphores(words)) {
            return State::kWaiting;
          }
          offset_ += size;
        }
      }
      return State::kDone;
    } catch (const std::exception& error) {
      LogError(kName, "descriptor {} of {}: {}", done_ + 1, count_, error.what());
      return State::kFailed;
    }
  }

 private:
  void Read(void* to, size_t size) const {
    if (size > code_.size() - offset_) Refuse("the command buffer ends before it");
    std::memcpy(to, &code_[offset_], size);
  }

  // Takes a signal from the hardware semaphore that the descriptor waits for, and then sends one to
  // the semaphore that it wakes. The descriptor can lack either. Returns false, and sends nothing,
  // if the signal to take hasn't been sent yet.
  bool HandleSemaphores(const Words& words) {
    constexpr uint32_t kIsUsed = 0x10000, kNumber = 31;  // bits of the two words
    const uint32_t wakes = words[4], waits = words[5];
    for (const uint32_t word : {wakes, waits}) {
      if (word != 0 && (word & ~kNumber) != kIsUsed) Refuse(fmt::format("semaphore {:#x}", word));
    }
    if (waits) {
      const auto signal = signals_.find({~0u, waits & kNumber});
      if (signal == signals_.end() || signal->second == 0) return false;
      --signal->second;
    }
    if (wakes) ++signals_[{~0u, wakes & kNumber}];
    return true;
  }

  soc::Signals& signals_;
  const uint32_t count_;           // of descriptors
  std::span<const uint8_t> code_;  // the descriptors
  bool isVersion2_;
  Mover mover_;
  uint32_t done_ = 0;  // how many descriptors are done
  size_t offset_ = 0;  // of the next descriptor in the code
};

class EdmaSimulator : public soc::Simulator {
 public:
  std::unique_ptr<soc::Job> Start(const soc::SubCommand& command) override {
    using Metadata = kolvex::EdmaMetadata;
    if (command.buffers.size() < 2 || command.buffers[0].size() != sizeof(Metadata)) {
      LogError(kName, "these aren't commands of the copy engine");
      return nullptr;
    }
    Metadata metadata;
    std::memcpy(&metadata, command.buffers[0].data(), sizeof metadata);
    return std::make_unique<DescriptorJob>(command, metadata.descriptorCount);
  }
};

}  // namespace
}  // namespace quiren::host::edma

quiren::host::soc::Simulator* quirenSimulator() {
  // Never destroyed, since other threads may still use it while the process ends.
  static auto& simulator = *new quiren::host::edma::EdmaSimulator;
  return &simulator;
}
