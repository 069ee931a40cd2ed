#pragma once

#include <functional>

#include "host/soc/Soc.h"
#include "quiren/proprietary/zuna3/Commands.h"

namespace quiren::test {

// Shows a test the programs of the simulated ZUNA 3.0 before they run. The test can change them.
//
//   size_t batches = 0;
//   const WatchedSimulator simulator([&](std::span<const uint32_t> program, uint32_t core) {
//     batches += CountBatches(program);
//   });
class WatchedSimulator : public host::soc::Simulator {
 public:
  using Watch = std::function<void(std::span<uint32_t> program, uint32_t core)>;

  explicit WatchedSimulator(Watch watch) : watch_(std::move(watch)) {
    host::soc::SetSimulator(kType, this);
  }
  ~WatchedSimulator() override { host::soc::SetSimulator(kType, nullptr); }

  std::unique_ptr<host::soc::Job> Start(const host::soc::SubCommand& command) override {
    constexpr size_t kCode = 2;  // after the metadata, and a buffer where the simulator answers
    const std::span<uint8_t> code = command.buffers[kCode];
    watch_({reinterpret_cast<uint32_t*>(code.data()), code.size() / 4}, command.core);
    return simulator_.Start(command);
  }

 private:
  static constexpr auto kType = host::soc::AcceleratorType::kZuna;
  Simulator& simulator_ = *host::soc::FindSimulator(kType);
  const Watch watch_;
};

// Returns for how many packets of a program `predicate` returns true.
template <typename F>
size_t CountPackets(std::span<const uint32_t> program, F&& predicate) {
  size_t count = 0;
  for (zuna3::StreamReader reader(program); const auto packet = reader.Next();) {
    count += predicate(*packet);
  }
  return count;
}
// Returns how many batches a program has: sequences of packets that are numbered from 0.
inline size_t CountBatches(std::span<const uint32_t> program) {
  return CountPackets(program, [](const zuna3::Packet& packet) { return packet.position == 0; });
}

}  // namespace quiren::test
