/*
 * Stands in for the registered ZUNA engine while it lives: that engine still makes each core's
 * job, but the system gets turns that run them in mirrored order.
 */
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "host/soc/Soc.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::test {

// ZUNA, whose cores exchange their turns: the last one runs first.
class ReversingEngine : public host::soc::Engine {
 public:
  // Looked up before SetEngine puts this object in its place.
  ReversingEngine() : engine_(*host::soc::FindEngine(host::soc::EngineType::kZuna)) {
    host::soc::SetEngine(host::soc::EngineType::kZuna, this);
  }
  ~ReversingEngine() override { host::soc::SetEngine(host::soc::EngineType::kZuna, nullptr); }

  std::unique_ptr<host::soc::Job> Start(const host::soc::SubCommand& command) override {
    // A new list rather than a cleared one, since turns of the previous pack share the old one.
    if (command.core == 0) jobs_ = std::make_shared<Jobs>();
    const std::span<uint8_t> code = command.buffers[1];
    for (size_t i = 0; ignoresWaits && i + sizeof(zuna1::CommandRecord) <= code.size();
         i += sizeof(zuna1::CommandRecord)) {
      reinterpret_cast<zuna1::CommandRecord&>(code[i]).SetLowBits(zuna1::Field::waits, 0);
    }
    jobs_->push_back(engine_.Start(command));
    return jobs_->back() ? std::make_unique<Turn>(jobs_, jobs_->size()) : nullptr;
  }

  bool ignoresWaits = false;

 private:
  using Jobs = std::vector<std::unique_ptr<host::soc::Job>>;
  struct Turn : host::soc::Job {
    Turn(std::shared_ptr<Jobs> allJobs, size_t number)
        : jobs(std::move(allJobs)), fromEnd(number) {}
    // The size is read only here, so all cores must have started: of 3 jobs, number 1 runs index 2
    // and number 3 index 0.
    State Run() override { return (*jobs)[jobs->size() - fromEnd]->Run(); }

    std::shared_ptr<Jobs> jobs;
    size_t fromEnd;
  };

  Engine& engine_;
  std::shared_ptr<Jobs> jobs_;  // of the pack that starts
};

}  // namespace quiren::test
