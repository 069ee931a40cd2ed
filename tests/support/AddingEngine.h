#pragma once

#include <cstring>

#include "host/soc/Soc.h"

namespace quiren::test {

// An accelerator for the results of a TestNetwork that go to the kernel driver: the object at the
// first address in the code becomes the sum of all others, of four Int32 elements each. Takes the
// place of the engines for as long as it lives.
class AddingEngine : public host::soc::Engine {
 public:
  AddingEngine() {
    for (const auto type : kTypes) host::soc::SetEngine(type, this);
  }
  ~AddingEngine() override {
    for (const auto type : kTypes) host::soc::SetEngine(type, nullptr);
  }

  std::unique_ptr<host::soc::Job> Start(const host::soc::SubCommand& command) override {
    return std::make_unique<Sum>(command);
  }

 private:
  static constexpr host::soc::EngineType kTypes[] = {
      host::soc::EngineType::kZuna, host::soc::EngineType::kEdma, host::soc::EngineType::kVpu};
  struct Sum : host::soc::Job {
    explicit Sum(const host::soc::SubCommand& subCommand) : command(subCommand) {}

    State Run() override {
      const std::span<const uint8_t> code = command.buffers.back();
      int32_t sum[4] = {};
      uint8_t* output = nullptr;
      for (size_t at = 0; at + sizeof(uint64_t) <= code.size(); at += sizeof(uint64_t)) {
        uint64_t address;
        std::memcpy(&address, &code[at], sizeof(address));
        uint8_t* object = command.memory.At(static_cast<uint32_t>(address), sizeof(sum));
        if (!object || address >> 32) return State::kFailed;
        if (at == 0) {
          output = object;
          continue;
        }
        int32_t elements[4];
        std::memcpy(elements, object, sizeof(elements));
        for (int i = 0; i < 4; ++i) sum[i] += elements[i];
      }
      if (!output) return State::kFailed;
      std::memcpy(output, sum, sizeof(sum));
      return State::kDone;
    }

    const host::soc::SubCommand& command;
  };
};

}  // namespace quiren::test
