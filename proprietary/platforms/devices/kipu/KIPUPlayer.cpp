#include "proprietary/platforms/devices/kipu/KIPUPlayer.h"

#include <algorithm>
#include <cstring>

#include "common/DynamicLibrary.h"
#include "common/Log.h"

namespace quiren::platforms::kipu_dev {

using namespace quiren::kipu;  // NOLINT: all of it is about the KIPU

namespace {

constexpr uint32_t kCounterBuffer = 0;  // the type of the profile buffer that has the counters

// Reads a list from the library, which is first asked for its size and then for the list.
//
// `read`(size, values, actualSize) calls the library: with null `values` it stores the size of the
// list in `actualSize`, else it copies `size` bytes of it. It returns 0 for success. If one of the
// calls fails, its text is logged with the returned status.
template <class Value, class Read>
std::optional<std::vector<Value>> Query(const std::string& sizeFailedText,
                                        const std::string& readFailedText, Read&& read) {
  uint32_t size = 0;
  if (const int32_t status = read(0, nullptr, &size)) {
    LogError("{}{}", sizeFailedText, status);
    return std::nullopt;
  }
  std::vector<Value> values(size / sizeof(Value));
  if (const int32_t status = read(values.size() * sizeof(Value), values.data(), nullptr)) {
    LogError("{}{}", readFailedText, status);
    return std::nullopt;
  }
  return values;
}

}  // namespace

std::unique_ptr<const KIPUPlayer> KIPUPlayer::Open(std::shared_ptr<void> context) {
  const util::DynamicLibrary library("libkipu_pattern_pub.vyk.so");
  if (!library) return nullptr;
  std::unique_ptr<KIPUPlayer> player(new KIPUPlayer);
  player->context_ = std::move(context);
  bool isComplete = true;
#define CALLED(result, name, ...)                                                            \
  player->name = reinterpret_cast<decltype(player->name)>(library.GetRequiredSymbol(#name)); \
  isComplete &= player->name != nullptr;
#include "quiren/proprietary/kipu/PlayerEntryPoints.def"
  if (isComplete) player->instance_ = player->kipu_player_createInstance();
  return player->instance_ ? std::move(player) : nullptr;
}

KIPUPlayer::~KIPUPlayer() {
  if (instance_) kipu_player_deleteInstance(instance_);
}

PlayerPattern* KIPUPlayer::CreatePattern(const void* bytes, uint32_t size) const {
  uint32_t error = 0;
  PlayerPattern* pattern =
      kipu_player_createPatternBinary(instance_, bytes, size, &error, context_.get());
  if (error == 0 || !pattern) return pattern;
  kipu_player_closePatternBinary(pattern);
  return nullptr;
}

std::optional<uint32_t> KIPUPlayer::GetCount(PlayerPattern* pattern, PatternInfo item) const {
  uint32_t count = 0;
  const int32_t status = kipu_player_getPatternInfo(pattern, item, sizeof(count), &count, nullptr);
  if (status == 0) return count;
  if (item == kArgumentCount) {
    LogError("[KIPUPlayer] GetPatternIOInfo(arg_num):{}", status);
  } else {
    LogError("[KIPUPlayer] GetPMUData() get count fail:{}", status);
  }
  return std::nullopt;
}

std::optional<std::vector<uint32_t>> KIPUPlayer::GetPatternIOInfo(PlayerPattern* pattern,
                                                                  PatternInfo item) const {
  const std::string text = fmt::format("[KIPUPlayer] GetPatternIOInfo({})", uint32_t{item});
  return Query<uint32_t>(text + " query:", text + ":", [&](auto... arguments) {
    return kipu_player_getPatternInfo(pattern, item, arguments...);
  });
}

std::optional<std::string> KIPUPlayer::GetArgumentNames(PlayerPattern* pattern) const {
  const std::string text =
      fmt::format("[KIPUPlayer] GetPatternIOInfo({})", uint32_t{kArgumentNames});
  const auto bytes = Query<char>(text + " query:", text + ":", [&](auto... arguments) {
    return kipu_player_getPatternInfo(pattern, kArgumentNames, arguments...);
  });
  if (!bytes) return std::nullopt;
  return std::string(bytes->begin(), std::find(bytes->begin(), bytes->end(), '\0'));
}

bool KIPUPlayer::SetPatternIOInfo(PlayerPattern* pattern, uint32_t argument,
                                  const KIPUMemory& memory) const {
  const int32_t status = kipu_player_setPatternInfo(pattern, argument, sizeof(EngineMemoryRecord),
                                                    &memory.GetRecord());
  if (status != 0) LogError("[KIPUPlayer] SetPatternIOInfo():{}", status);
  return status == 0;
}

template <class Value>
std::optional<std::vector<Value>> KIPUPlayer::GetPatternCmdData(PlayerPattern* pattern,
                                                                PatternCommandInfo item) const {
  const std::string text = fmt::format("[KIPUPlayer] GetPatternCmdData({})", uint32_t{item});
  return Query<Value>(text + " query:", text + ":", [&](auto... arguments) {
    return kipu_player_getPatternCmdsInfo(pattern, item, arguments...);
  });
}
template std::optional<std::vector<uint32_t>> KIPUPlayer::GetPatternCmdData(
    PlayerPattern*, PatternCommandInfo) const;
template std::optional<std::vector<uint8_t*>> KIPUPlayer::GetPatternCmdData(
    PlayerPattern*, PatternCommandInfo) const;

bool KIPUPlayer::EnablePMU(PlayerPattern* pattern, uint32_t bytes) const {
  struct Step {
    PatternProperty property;
    uint32_t value;
    const char* name;
  };
  for (const Step& step : {Step{kCounterBytes, bytes, "buffer size"},
                           Step{kCounterMode, 1, "PMU mode"}, Step{kCounterKind, 4, "PMC mode"}}) {
    const int32_t status = kipu_player_setPatternProperty(pattern, step.property, step.value);
    if (status == 0) continue;
    LogError("[KIPUPlayer] EnablePMU() set {} fail:{}", step.name, status);
    LogError("[PatternWrapper] EnablePMU() fail!");
    return false;
  }
  return true;
}

std::optional<CounterSummary> KIPUPlayer::GetCounterSummary(PlayerPattern* pattern) const {
  CounterSummary summary;
  const int32_t status =
      kipu_player_getPatternInfo(pattern, kCounterSummary, sizeof(summary), &summary, nullptr);
  if (status == 0) return summary;
  LogError("[PatternWrapper] GetPMUInfo() fail! PMU Info not found!");
  return std::nullopt;
}

std::optional<std::vector<uint8_t>> KIPUPlayer::GetPMUData(PlayerPattern* pattern) const {
  const auto readCounters = [&]() -> std::optional<std::vector<uint8_t>> {
    const auto count = GetCount(pattern, kProfileBufferCount);
    if (!count) return std::nullopt;
    const auto getList = [&](const char* what, PatternInfo item) {
      const std::string text = "[KIPUPlayer] GetPMUData() ";
      return Query<uint32_t>(text + "query buffer " + what + " fail:",
                             text + "get buffer " + what + " fail:", [&](auto... arguments) {
                               return kipu_player_getPatternInfo(pattern, item, arguments...);
                             });
    };
    const auto types = getList("types", kProfileBufferTypes);
    const auto ids = types ? getList("IDs", kProfileBufferIds) : std::nullopt;
    if (!ids) return std::nullopt;

    const size_t end = std::min({size_t{*count}, types->size(), ids->size()});
    const size_t position =
        std::find(types->begin(), types->begin() + end, kCounterBuffer) - types->begin();
    if (position == end) {
      LogWarning("[KIPUPlayer] GetPMUData() no valid PMU buffer.");
      return std::nullopt;
    }
    return Query<uint8_t>("[KIPUPlayer] GetPMUData() query PMU buffer fail:",
                          "[KIPUPlayer] GetPMUData() get PMU buffer fail:", [&](auto... arguments) {
                            return kipu_player_getPatternSubInfo(pattern, (*ids)[position], 0,
                                                                 arguments...);
                          });
  };
  auto data = readCounters();
  if (!data) LogError("[PatternWrapper] GetPMUData() fail!");
  return data;
}

}  // namespace quiren::platforms::kipu_dev
