#pragma once

#include <map>

#include "proprietary/platforms/devices/kipu/KIPUPlayer.h"

namespace quiren::platforms::kipu_dev {

// A part of the pattern, as the kernel driver runs it.
struct PatternCommand {
  struct Buffer {
    uint8_t* address;  // it stays the player's
    uint32_t direction;
  };
  uint32_t type;  // of the accelerator, by the driver's number
  std::vector<Buffer> buffers;
};

// A pattern with the memory of its arguments. Those that bear the name of a buffer of the result
// are bound to it by its id; all others get memory of their own. What fails leaves a line in the
// log.
class PatternWrapper {
 public:
  // Null when the bytes are no pattern, or there is no memory. The player outlives it; the bytes
  // may go afterwards.
  static std::unique_ptr<PatternWrapper> Create(
      const KIPUPlayer& player, const std::shared_ptr<const kipu::KIPUEngineBinding>& engine,
      const void* bytes, uint32_t size, const std::map<uint32_t, std::string>& bufferNames);
  ~PatternWrapper();
  PatternWrapper(const PatternWrapper&) = delete;
  PatternWrapper& operator=(const PatternWrapper&) = delete;

  // A buffer that no command uses has no argument.
  bool HasArgument(uint32_t id) const { return arguments_.count(id) != 0; }

  bool SetIOBuffer(uint32_t id, const kipu::KIPUMemory& memory);
  // Also tells commands of the kernel driver that run the pattern.
  bool PatchIOInfo(uint32_t id, const kipu::KIPUMemory& memory);
  // Returns when all is done.
  bool Play();
  // All arguments must have memory. Nothing when they can't be had.
  std::optional<std::vector<PatternCommand>> GetSubCommands();

  // The counters of kernels, which are off without room for them.
  bool EnablePMU(uint32_t bytes) { return player_.EnablePMU(pattern_, bytes); }
  std::optional<std::vector<uint8_t>> GetPMUData() const { return player_.GetPMUData(pattern_); }
  std::optional<kipu::CounterSummary> GetCounterSummary() const {
    return player_.GetCounterSummary(pattern_);
  }

  // Those that KIPUDumpTempBuffers had named. The directory ends with a slash.
  void DumpTempBuffers(const std::string& directory) const;

 private:
  struct TemporaryBuffer {
    std::string name;
    std::shared_ptr<const kipu::KIPUMemory> memory;
  };

  bool Decode(const char* function);
  explicit PatternWrapper(const KIPUPlayer& player) : player_(player) {}
  bool BindArguments(const std::shared_ptr<const kipu::KIPUEngineBinding>& engine,
                     const std::map<uint32_t, std::string>& bufferNames);

  const KIPUPlayer& player_;
  kipu::PlayerPattern* pattern_ = nullptr;
  std::map<uint32_t, uint32_t> arguments_;  // by the id of the result's buffer
  std::vector<TemporaryBuffer> temporaries_;
};

}  // namespace quiren::platforms::kipu_dev
