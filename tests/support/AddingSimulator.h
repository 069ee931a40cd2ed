#pragma once

#include <cstring>

#include "host/soc/Soc.h"

namespace quiren::test {

// A simulator for tests of the kernel driver. It runs the compiled results of a TestNetwork,
// whose code is a list of addresses: the object at the first address becomes the sum of the objects
// at all other addresses. Each object has four Int32 elements. As long as an AddingSimulator
// exists, it replaces the simulators of ZUNA, EDMA and the VPU.
class AddingSimulator : public host::soc::Simulator {
 public:
  AddingSimulator() {
    for (const auto type : kTypes) host::soc::SetSimulator(type, this);
  }
  ~AddingSimulator() override {
    for (const auto type : kTypes) host::soc::SetSimulator(type, nullptr);
  }

  std::unique_ptr<host::soc::Job> Start(const host::soc::SubCommand& command) override {
    return std::make_unique<Sum>(command);
  }

 private:
  static constexpr host::soc::AcceleratorType kTypes[] = {host::soc::AcceleratorType::kZuna,
                                                          host::soc::AcceleratorType::kEdma,
                                                          host::soc::AcceleratorType::kVpu};
  static constexpr int kElements = 4;  // of each object

  // Runs the code of one compiled result.
  struct Sum : host::soc::Job {
    explicit Sum(const host::soc::SubCommand& subCommand) : command(subCommand) {}

    State Run() override {
      const std::span<const uint8_t> code = command.buffers.back();
      int32_t sum[kElements] = {};
      uint8_t* output = nullptr;  // the object at the first address
      for (size_t position = 0; position + sizeof(uint64_t) <= code.size();
           position += sizeof(uint64_t)) {
        uint64_t address;
        std::memcpy(&address, &code[position], sizeof(address));
        uint8_t* object = command.memory.At(static_cast<uint32_t>(address), sizeof(sum));
        if (!object || address >> 32) return State::kFailed;  // engines have 32-bit addresses
        if (position == 0) {
          output = object;
          continue;
        }
        int32_t elements[kElements];
        std::memcpy(elements, object, sizeof(elements));
        for (int i = 0; i < kElements; ++i) sum[i] += elements[i];
      }
      if (!output) return State::kFailed;
      std::memcpy(output, sum, sizeof(sum));
      return State::kDone;
    }

    const host::soc::SubCommand& command;
  };
};

}  // namespace quiren::test
