#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "proprietary/backends/kipu/platform/EngineMemory.h"
#include "quiren/proprietary/kipu/Player.h"

namespace quiren::kipu {

struct PlayerFunctions {
#define CALLED(result, name, ...) result (*name)(__VA_ARGS__) = nullptr;
#include "quiren/proprietary/kipu/PlayerEntryPoints.def"
};

}  // namespace quiren::kipu

namespace quiren::platforms::kipu_dev {

// The library that plays patterns, and its instance. What fails leaves a line in the log.
class KIPUPlayer : public kipu::PlayerFunctions {
 public:
  // Null when the library isn't there or isn't complete. The context is that of the accelerator
  // system's engine, if there is one.
  static std::unique_ptr<const KIPUPlayer> Open(std::shared_ptr<void> context);
  ~KIPUPlayer();
  KIPUPlayer(const KIPUPlayer&) = delete;
  KIPUPlayer& operator=(const KIPUPlayer&) = delete;

  bool IsVersionSupported(const std::string& version) const {
    return kipu_player_is_version_support(instance_, version.c_str()) != 0;
  }
  // Null when the bytes are no pattern. They may go afterwards.
  kipu::PlayerPattern* CreatePattern(const void* bytes, uint32_t size) const;

  std::optional<uint32_t> GetCount(kipu::PlayerPattern* pattern, kipu::PatternInfo item) const;
  std::optional<std::vector<uint32_t>> GetPatternIOInfo(kipu::PlayerPattern* pattern,
                                                        kipu::PatternInfo item) const;
  std::optional<std::string> GetArgumentNames(kipu::PlayerPattern* pattern) const;
  bool SetPatternIOInfo(kipu::PlayerPattern* pattern, uint32_t argument,
                        const kipu::KIPUMemory& memory) const;
  // Of uint32_t, or of uint8_t*.
  template <class Value>
  std::optional<std::vector<Value>> GetPatternCmdData(kipu::PlayerPattern* pattern,
                                                      kipu::PatternCommandInfo item) const;
  // Gives the counters of kernels room for so many bytes. They count whenever the pattern runs.
  bool EnablePMU(kipu::PlayerPattern* pattern, uint32_t bytes) const;
  std::optional<kipu::CounterSummary> GetCounterSummary(kipu::PlayerPattern* pattern) const;
  // The counters of the last run.
  std::optional<std::vector<uint8_t>> GetPMUData(kipu::PlayerPattern* pattern) const;

 private:
  KIPUPlayer() = default;

  std::shared_ptr<void> context_;
  kipu::PlayerInstance* instance_ = nullptr;
};

}  // namespace quiren::platforms::kipu_dev
