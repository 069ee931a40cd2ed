#pragma once

#include <memory>
#include <span>
#include <vector>

#include "host/soc/Soc.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"
#include "quiren/proprietary/zuna3/Commands.h"

namespace quiren::test {

// Replaces the simulated ZUNA by one whose cores run in reverse order, the last one first. Tests
// use it to see whether the result depends on which core is faster:
//
//   ReversingSimulator simulator;
//   EXPECT_EQ(example.Infer(*runtime), expected);
class ReversingSimulator : public host::soc::Simulator {
 public:
  ReversingSimulator() : simulator_(*host::soc::FindSimulator(host::soc::AcceleratorType::kZuna)) {
    host::soc::SetSimulator(host::soc::AcceleratorType::kZuna, this);
  }
  ~ReversingSimulator() override {
    host::soc::SetSimulator(host::soc::AcceleratorType::kZuna, nullptr);
  }

  // Starts the job of one core. Core 0 begins a new pack: the jobs that run at the same time.
  std::unique_ptr<host::soc::Job> Start(const host::soc::SubCommand& command) override {
    if (command.core == 0) jobs_ = std::make_shared<Jobs>();
    if (ignoresWaits) {
      // The first buffer has metadata. Its size tells the version, and thus which buffer has the
      // code.
      constexpr size_t kZuna3MetadataSize = 32, kZuna3Code = 2, kZuna1Code = 1;
      const bool isZuna3 = command.buffers[0].size() == kZuna3MetadataSize;
      isZuna3 ? RemoveWaits3(command.buffers[kZuna3Code])
              : RemoveWaits(command.buffers[kZuna1Code]);
    }
    jobs_->push_back(simulator_.Start(command));
    return jobs_->back() ? std::make_unique<Turn>(jobs_, jobs_->size()) : nullptr;
  }

  // Returns how many cores had code to run in the last pack.
  size_t CountCores() const { return jobs_ ? jobs_->size() : 0; }

  // Whether cores run on without waiting for each other's signals. Results should then be wrong, at
  // least sometimes, or else the test doesn't show that the signals are right.
  bool ignoresWaits = false;

 private:
  using Jobs = std::vector<std::unique_ptr<host::soc::Job>>;
  // What the system takes for the job of core `number`, counted from 1. It runs the job of the core
  // with the same number from the end.
  struct Turn : host::soc::Job {
    Turn(std::shared_ptr<Jobs> allJobs, size_t number)
        : jobs(std::move(allJobs)), fromEnd(number) {}
    State Run() override { return (*jobs)[jobs->size() - fromEnd]->Run(); }

    std::shared_ptr<Jobs> jobs;
    size_t fromEnd;
  };

  // Changes the code for ZUNA 1.5 to 2.1, so that no command waits for a signal.
  static void RemoveWaits(std::span<uint8_t> code) {
    for (size_t i = 0; i + sizeof(zuna1::CommandRecord) <= code.size();
         i += sizeof(zuna1::CommandRecord)) {
      reinterpret_cast<zuna1::CommandRecord&>(code[i]).SetLowBits(zuna1::Field::waits, 0);
    }
  }
  // Changes the code for ZUNA 3.0, so that no command waits for a signal. A WAIT_VID names up to
  // eight signals in its second and third word, a byte for each.
  static void RemoveWaits3(std::span<uint8_t> code) {
    const std::span words(reinterpret_cast<uint32_t*>(code.data()), code.size() / 4);
    for (zuna3::StreamReader reader(words); const auto packet = reader.Next();) {
      if (const zuna3::Command* wait = packet->Find(zuna3::CommandId::WAIT_VID)) {
        const size_t position = wait->words - words.data();
        words[position + 1] = words[position + 2] = ~0u;  // no signal in any byte
      }
    }
  }

  Simulator& simulator_;
  std::shared_ptr<Jobs> jobs_;  // of the pack that starts
};

}  // namespace quiren::test
