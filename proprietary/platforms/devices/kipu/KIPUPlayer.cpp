#include "proprietary/platforms/devices/kipu/KIPUPlayer.h"

#include <llvm/ADT/STLFunctionalExtras.h>

#include <algorithm>
#include <cstring>

#include "common/DynamicLibrary.h"
#include "common/Log.h"

namespace quiren::platforms::kipu_dev {

using namespace quiren::kipu;  // NOLINT: all of it is about the KIPU

namespace {

constexpr uint32_t kCounterBufferType = 0;  // of the profile buffer that has the counters

// A function of the KIPU's library that copies a list to `values`, which has room for `size` bytes.
// If `actualSize` isn't nullptr, it gets the size of the list. Returns 0 for success.
using ReadFunction = llvm::function_ref<int32_t(uint32_t size, void* values, uint32_t* actualSize)>;

// Returns the list that `read` copies. Calls `read` twice: first to get the size of the list, and
// then to get the list itself. If the first call fails, logs `sizeFailedText` and returns
// std::nullopt. If the second one fails, logs `readFailedText` instead.
template <class Value>
std::optional<std::vector<Value>> Query(const std::string& sizeFailedText,
                                        const std::string& readFailedText, ReadFunction read) {
  uint32_t listSize = 0;  // in bytes
  int32_t status = read(/*size=*/0, /*values=*/nullptr, /*actualSize=*/&listSize);
  if (status != 0) {
    LogError("{}{}", sizeFailedText, status);
    return std::nullopt;
  }

  std::vector<Value> list(listSize / sizeof(Value));
  const uint32_t room = list.size() * sizeof(Value);
  status = read(/*size=*/room, /*values=*/list.data(), /*actualSize=*/nullptr);
  if (status != 0) {
    LogError("{}{}", readFailedText, status);
    return std::nullopt;
  }
  return list;
}

}  // namespace

// Looks up all functions of the player's library, and stores them in `functions`. Returns false and
// logs an error if the library lacks one.
static bool LoadFunctions(const util::DynamicLibrary& library, PlayerFunctions& functions) {
  bool isComplete = true;
  // PlayerEntryPoints.def has a line CALLED(...) for each function.
#define CALLED(result, name, ...)                                                                \
  functions.name = reinterpret_cast<decltype(functions.name)>(library.GetRequiredSymbol(#name)); \
  isComplete &= functions.name != nullptr;
#include "quiren/proprietary/kipu/PlayerEntryPoints.def"
  return isComplete;
}

// Opens the library that runs programs on the KIPU. Returns nullptr if that fails. `context` is the
// session with Kolvex's kernel driver, or nullptr. The library uses it for each program, so the
// player keeps it open.
std::unique_ptr<const KIPUPlayer> KIPUPlayer::Open(std::shared_ptr<void> context) {
  const util::DynamicLibrary library("libkipu_pattern_pub.vyk.so");
  if (!library) return nullptr;
  std::unique_ptr<KIPUPlayer> player(new KIPUPlayer);
  player->context_ = std::move(context);
  // The library stays in memory when `library` is destroyed, so its functions can still be called.
  if (!LoadFunctions(library, *player)) return nullptr;

  player->instance_ = player->kipu_player_createInstance();
  if (!player->instance_) return nullptr;
  return player;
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
  return Query<uint32_t>(
      text + " query:", text + ":", [&](uint32_t size, void* values, uint32_t* actualSize) {
        return kipu_player_getPatternInfo(pattern, item, size, values, actualSize);
      });
}

std::optional<std::string> KIPUPlayer::GetArgumentNames(PlayerPattern* pattern) const {
  const std::string text =
      fmt::format("[KIPUPlayer] GetPatternIOInfo({})", uint32_t{kArgumentNames});
  const auto bytes = Query<char>(
      text + " query:", text + ":", [&](uint32_t size, void* values, uint32_t* actualSize) {
        return kipu_player_getPatternInfo(pattern, kArgumentNames, size, values, actualSize);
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
  return Query<Value>(
      text + " query:", text + ":", [&](uint32_t size, void* values, uint32_t* actualSize) {
        return kipu_player_getPatternCmdsInfo(pattern, item, size, values, actualSize);
      });
}
template std::optional<std::vector<uint32_t>> KIPUPlayer::GetPatternCmdData(
    PlayerPattern*, PatternCommandInfo) const;
template std::optional<std::vector<uint8_t*>> KIPUPlayer::GetPatternCmdData(
    PlayerPattern*, PatternCommandInfo) const;

// Makes the KIPU measure how long each kernel of a pattern, a program for the KIPU, takes in all
// later runs. `bytes` is the size of the buffer for the performance counters (PMU).
bool KIPUPlayer::EnablePMU(PlayerPattern* pattern, uint32_t bytes) const {
  const auto setProperty = [&](PatternProperty property, uint32_t value, const char* nameInLog) {
    const int32_t status = kipu_player_setPatternProperty(pattern, property, value);
    if (status != 0) LogError("[KIPUPlayer] EnablePMU() set {} fail:{}", nameInLog, status);
    return status == 0;
  };
  // With this mode and kind, the KIPU writes a record at the start and at the end of each kernel.
  constexpr uint32_t kMode = 1, kKind = 4;
  const bool isEnabled = setProperty(kCounterBytes, bytes, "buffer size") &&
                         setProperty(kCounterMode, kMode, "PMU mode") &&
                         setProperty(kCounterKind, kKind, "PMC mode");
  if (!isEnabled) LogError("[PatternWrapper] EnablePMU() fail!");
  return isEnabled;
}

std::optional<CounterSummary> KIPUPlayer::GetCounterSummary(PlayerPattern* pattern) const {
  CounterSummary summary;
  const int32_t status =
      kipu_player_getPatternInfo(pattern, kCounterSummary, sizeof(summary), &summary, nullptr);
  if (status == 0) return summary;
  LogError("[PatternWrapper] GetPMUInfo() fail! PMU Info not found!");
  return std::nullopt;
}

// Returns an item of information about each profile buffer of a pattern, such as its type, or
// std::nullopt if that fails. `nameInLog` is the name of these items in error messages.
static std::optional<std::vector<uint32_t>> GetProfileBufferInfo(const KIPUPlayer& player,
                                                                 PlayerPattern* pattern,
                                                                 PatternInfo item,
                                                                 const char* nameInLog) {
  return Query<uint32_t>(fmt::format("[KIPUPlayer] GetPMUData() query buffer {} fail:", nameInLog),
                         fmt::format("[KIPUPlayer] GetPMUData() get buffer {} fail:", nameInLog),
                         [&](uint32_t size, void* values, uint32_t* actualSize) {
                           return player.kipu_player_getPatternInfo(pattern, item, size, values,
                                                                    actualSize);
                         });
}

// Returns the id of the profile buffer that has the performance counters, or std::nullopt if it
// can't be found. The library has several profile buffers for a pattern.
static std::optional<uint32_t> FindCounterBuffer(const KIPUPlayer& player, PlayerPattern* pattern) {
  const auto count = player.GetCount(pattern, kProfileBufferCount);
  if (!count) return std::nullopt;
  const auto types = GetProfileBufferInfo(player, pattern, kProfileBufferTypes, "types");
  if (!types) return std::nullopt;
  const auto ids = GetProfileBufferInfo(player, pattern, kProfileBufferIds, "IDs");
  if (!ids) return std::nullopt;

  const size_t end = std::min({size_t{*count}, types->size(), ids->size()});
  for (size_t i = 0; i < end; ++i) {
    if ((*types)[i] == kCounterBufferType) return (*ids)[i];
  }
  LogWarning("[KIPUPlayer] GetPMUData() no valid PMU buffer.");
  return std::nullopt;
}

// Returns the performance counters of the last run of a pattern, a program for the KIPU, or
// std::nullopt if they can't be read.
static std::optional<std::vector<uint8_t>> ReadCounters(const KIPUPlayer& player,
                                                        PlayerPattern* pattern) {
  const std::optional<uint32_t> id = FindCounterBuffer(player, pattern);
  if (!id) return std::nullopt;
  return Query<uint8_t>("[KIPUPlayer] GetPMUData() query PMU buffer fail:",
                        "[KIPUPlayer] GetPMUData() get PMU buffer fail:",
                        [&](uint32_t size, void* values, uint32_t* actualSize) {
                          return player.kipu_player_getPatternSubInfo(pattern, *id, 0, size, values,
                                                                      actualSize);
                        });
}

std::optional<std::vector<uint8_t>> KIPUPlayer::GetPMUData(PlayerPattern* pattern) const {
  auto counters = ReadCounters(*this, pattern);
  if (!counters) LogError("[PatternWrapper] GetPMUData() fail!");
  return counters;
}

}  // namespace quiren::platforms::kipu_dev
