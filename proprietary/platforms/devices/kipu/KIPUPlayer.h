#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "proprietary/backends/kipu/platform/EngineMemory.h"
#include "quiren/proprietary/kipu/Player.h"

namespace quiren::kipu {

// The functions of the library that runs patterns on the KIPU, as pointers of the same names.
struct PlayerFunctions {
#define CALLED(result, name, ...) result (*name)(__VA_ARGS__) = nullptr;
#include "quiren/proprietary/kipu/PlayerEntryPoints.def"
};

}  // namespace quiren::kipu

namespace quiren::platforms::kipu_dev {

// The player, a library that runs patterns on the KIPU. A pattern is a program for the KIPU with
// all its commands and constants. Functions that fail return false, nullptr or std::nullopt, and
// most of them log an error.
class KIPUPlayer : public kipu::PlayerFunctions {
 public:
  // Opens the library. Returns nullptr if that fails. `context` is the session of Kolvex, or
  // nullptr if the patterns don't run through Kolvex.
  static std::unique_ptr<const KIPUPlayer> Open(std::shared_ptr<void> context);
  ~KIPUPlayer();
  KIPUPlayer(const KIPUPlayer&) = delete;
  KIPUPlayer& operator=(const KIPUPlayer&) = delete;

  bool IsVersionSupported(const std::string& version) const {
    return kipu_player_is_version_support(instance_, version.c_str()) != 0;
  }
  // Creates a pattern from `bytes`, the code of a compiled result. Returns nullptr if the library
  // can't load this code. The caller may free `bytes` afterwards.
  kipu::PlayerPattern* CreatePattern(const void* bytes, uint32_t size) const;

  // Returns a single number about a pattern. For example, if `item` is kipu::kArgumentCount, this
  // is the number of the pattern's arguments.
  std::optional<uint32_t> GetCount(kipu::PlayerPattern* pattern, kipu::PatternInfo item) const;
  // Returns a list with a value for each of the pattern's arguments, such as kipu::kArgumentSizes.
  std::optional<std::vector<uint32_t>> GetPatternIOInfo(kipu::PlayerPattern* pattern,
                                                        kipu::PatternInfo item) const;
  // Returns the names of all arguments, separated by ";".
  std::optional<std::string> GetArgumentNames(kipu::PlayerPattern* pattern) const;
  // Tells the pattern where an argument's memory is. `argument` is from kipu::kArgumentIndices.
  bool SetPatternIOInfo(kipu::PlayerPattern* pattern, uint32_t argument,
                        const kipu::KIPUMemory& memory) const;
  // The kernel driver runs a pattern as a list of commands. Returns a list of values about these
  // commands. For example, if `item` is kipu::kBufferCounts, the list tells how many buffers each
  // command has. `Value` is uint8_t* for kipu::kBufferAddresses, and otherwise uint32_t.
  template <class Value>
  std::optional<std::vector<Value>> GetPatternCmdData(kipu::PlayerPattern* pattern,
                                                      kipu::PatternCommandInfo item) const;
  // Makes the KIPU measure each kernel of the pattern in all later runs. `bytes` is the room for
  // the records, kipu::kCounterBytesPerKernel for each kernel.
  bool EnablePMU(kipu::PlayerPattern* pattern, uint32_t bytes) const;
  std::optional<kipu::CounterSummary> GetCounterSummary(kipu::PlayerPattern* pattern) const;
  // Returns the records of the last run, a list of kipu::CounterRecord.
  std::optional<std::vector<uint8_t>> GetPMUData(kipu::PlayerPattern* pattern) const;

 private:
  KIPUPlayer() = default;

  std::shared_ptr<void> context_;  // the session of Kolvex, which patterns use, or nullptr
  kipu::PlayerInstance* instance_ = nullptr;
};

}  // namespace quiren::platforms::kipu_dev
