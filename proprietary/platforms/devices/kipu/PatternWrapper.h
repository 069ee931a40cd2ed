#pragma once

#include <map>

#include "proprietary/platforms/devices/kipu/KIPUPlayer.h"

namespace quiren::platforms::kipu_dev {

// One command of a pattern, which is a program for the KIPU. Kolvex's kernel driver runs each of
// the pattern's commands as a sub-command.
struct PatternCommand {
  struct Buffer {
    uint8_t* address;    // the player owns the memory
    uint32_t direction;  // a quiren::kolvex::Direction
  };
  uint32_t type;  // the accelerator that it is for, a quiren::kolvex::DeviceType
  std::vector<Buffer> buffers;
};

// A pattern, that is, a program for the KIPU, with the memory of its arguments. An argument that
// has the name of an input or output buffer of the compiled result stands for this buffer. Other
// arguments that stand for buffers are temporary, and their memory belongs to this object. Most
// functions log an error if they fail.
class PatternWrapper {
 public:
  // Loads the pattern in these `size` bytes, which aren't needed later. `player` must exist as long
  // as the pattern. `bufferNames` has the names of the result's input and output buffers, by their
  // ids. Returns nullptr if that fails, for example because the bytes aren't a pattern, or because
  // there isn't enough memory.
  static std::unique_ptr<PatternWrapper> Create(
      const KIPUPlayer& player, const std::shared_ptr<const kipu::KIPUEngineBinding>& engine,
      const void* bytes, uint32_t size, const std::map<uint32_t, std::string>& bufferNames);
  ~PatternWrapper();
  PatternWrapper(const PatternWrapper&) = delete;
  PatternWrapper& operator=(const PatternWrapper&) = delete;

  // Returns whether the pattern has an argument for the input or output buffer with this id. It has
  // none for a buffer that no command uses.
  bool HasArgument(uint32_t id) const { return arguments_.count(id) != 0; }

  // Tells the pattern where the buffer with this id is.
  bool SetIOBuffer(uint32_t id, const kipu::KIPUMemory& memory);
  // Does the same as SetIOBuffer for a pattern that the kernel driver runs, and also writes the new
  // address into the driver's commands.
  bool PatchIOInfo(uint32_t id, const kipu::KIPUMemory& memory);
  // Runs the pattern, and returns when it is done.
  bool Play();
  // Returns the commands by which the kernel driver can run the pattern. All arguments must have
  // memory before this is called.
  std::optional<std::vector<PatternCommand>> GetCommands();

  // EnablePMU, GetPMUData and GetCounterSummary call the functions of the same names in KIPUPlayer,
  // which measure the time of each kernel.
  bool EnablePMU(uint32_t bytes) { return player_.EnablePMU(pattern_, bytes); }
  std::optional<std::vector<uint8_t>> GetPMUData() const { return player_.GetPMUData(pattern_); }
  std::optional<kipu::CounterSummary> GetCounterSummary() const {
    return player_.GetCounterSummary(pattern_);
  }

  // Writes temporary buffers to files in `directory`, whose name must end with a slash. Only
  // buffers that the compiler has marked for it are written, see the tuning key
  // KIPUDumpTempBuffers.
  void DumpTempBuffers(const std::string& directory) const;

 private:
  struct TemporaryBuffer {
    std::string name;
    std::shared_ptr<const kipu::KIPUMemory> memory;
  };

  // Makes the player write the current addresses of all arguments into the commands for the kernel
  // driver. `function` is the caller's name in log messages.
  bool UpdateDriverCommands(const char* function);
  explicit PatternWrapper(const KIPUPlayer& player) : player_(player) {}
  // Finds the pattern's arguments whose names are in `bufferNames`: the inputs and outputs of the
  // compiled result. Stores their numbers in `arguments_`. The other arguments that stand for
  // buffers get temporary memory. Returns false if that fails.
  bool SetUpArguments(const std::shared_ptr<const kipu::KIPUEngineBinding>& engine,
                      const std::map<uint32_t, std::string>& bufferNames);

  const KIPUPlayer& player_;
  kipu::PlayerPattern* pattern_ = nullptr;
  std::map<uint32_t, uint32_t> arguments_;  // by the id of a buffer: the number of its argument
  std::vector<TemporaryBuffer> temporaries_;
};

}  // namespace quiren::platforms::kipu_dev
