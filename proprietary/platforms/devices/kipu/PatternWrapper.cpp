#include "proprietary/platforms/devices/kipu/PatternWrapper.h"

#include <algorithm>
#include <fstream>

#include "common/Log.h"
#include "common/Split.h"
#include "proprietary/backends/kipu/platform/Buffers.h"

namespace quiren::platforms::kipu_dev {

using namespace quiren::kipu;  // NOLINT: all of it is about the KIPU

std::unique_ptr<PatternWrapper> PatternWrapper::Create(
    const KIPUPlayer& player, const std::shared_ptr<const KIPUEngineBinding>& engine,
    const void* bytes, uint32_t size, const std::map<uint32_t, std::string>& bufferNames) {
  std::unique_ptr<PatternWrapper> wrapper(new PatternWrapper(player));
  wrapper->pattern_ = player.CreatePattern(bytes, size);
  if (!wrapper->pattern_) {
    LogError("[PatternWrapper] ctor create binary fail");
    return nullptr;
  }
  if (wrapper->BindArguments(engine, bufferNames)) return wrapper;
  LogError("[PatternWrapper] ctor get IO fail");
  return nullptr;
}

PatternWrapper::~PatternWrapper() {
  if (pattern_) player_.kipu_player_closePatternBinary(pattern_);
}

bool PatternWrapper::BindArguments(const std::shared_ptr<const KIPUEngineBinding>& engine,
                                   const std::map<uint32_t, std::string>& bufferNames) {
  const auto count = player_.GetCount(pattern_, kArgumentCount);
  if (!count) return false;
  const auto kinds = player_.GetPatternIOInfo(pattern_, kArgumentKinds);
  const auto indices = player_.GetPatternIOInfo(pattern_, kArgumentIndices);
  const auto sizes = player_.GetPatternIOInfo(pattern_, kArgumentSizes);
  const auto text = player_.GetArgumentNames(pattern_);
  if (!kinds || !indices || !sizes || !text) return false;
  const std::vector<std::string> names = util::Split(*text, ";");
  if (*count > std::min({kinds->size(), indices->size(), sizes->size(), names.size()})) {
    return false;
  }

  constexpr uint32_t kMemoryArgument = 0;
  for (uint32_t i = 0; i < *count; ++i) {
    if ((*kinds)[i] != kMemoryArgument) continue;
    const std::string& name = names[i];
    const auto buffer = std::find_if(bufferNames.begin(), bufferNames.end(),
                                     [&](const auto& entry) { return entry.second == name; });
    if (buffer != bufferNames.end()) {
      arguments_.emplace(buffer->first, (*indices)[i]);
      continue;
    }
    // By its name this is an input or output of the graph, but it has no buffer. With memory of its
    // own it would never be filled or read.
    if (name.starts_with("GI_") || name.starts_with("GO_")) {
      LogError("[PatternWrapper] no buffer belongs to argument {}", name);
      return false;
    }
    auto memory = KIPUMemory::Allocate(engine, (*sizes)[i]);
    if (!memory || !player_.SetPatternIOInfo(pattern_, (*indices)[i], *memory)) return false;
    temporaries_.push_back({name, std::move(memory)});
  }
  return true;
}

bool PatternWrapper::SetIOBuffer(uint32_t id, const KIPUMemory& memory) {
  const auto argument = arguments_.find(id);
  if (argument != arguments_.end()) {
    return player_.SetPatternIOInfo(pattern_, argument->second, memory);
  }
  LogError("[PatternWrapper] SetIOBuffer() invalid id:{}", id);
  return false;
}

bool PatternWrapper::PatchIOInfo(uint32_t id, const KIPUMemory& memory) {
  const auto argument = arguments_.find(id);
  if (argument == arguments_.end()) {
    LogError("[PatternWrapper] PatchIOInfo() invalid id:{}", id);
    return false;
  }
  if (!player_.SetPatternIOInfo(pattern_, argument->second, memory)) {
    LogError("[KIPUPlayer] PatchPatternIOInfo() fail to set IO.");
    return false;
  }
  return Decode("PatchPatternIOInfo");
}

bool PatternWrapper::Decode(const char* function) {
  const int32_t status = player_.kipu_player_decodePattern(pattern_);
  if (status != 0) LogError("[KIPUPlayer] {}() decode fail:{}", function, status);
  return status == 0;
}

bool PatternWrapper::Play() {
  const int32_t status = player_.kipu_player_playPattern(pattern_);
  if (status != 0) LogError("[KIPUPlayer] PlayPattern():{}", status);
  return status == 0;
}

std::optional<std::vector<PatternCommand>> PatternWrapper::GetSubCommands() {
  const auto gather = [this]() -> std::optional<std::vector<PatternCommand>> {
    if (!Decode("GetPatternCmdInfo")) return std::nullopt;
    uint32_t count = 0;
    const int32_t status = player_.kipu_player_getPatternCmdsInfo(pattern_, kCommandCount,
                                                                  sizeof(count), &count, nullptr);
    if (status != 0) {
      LogError("[KIPUPlayer] GetPatternCmdInfo(cmd_num):{}", status);
      return std::nullopt;
    }
    const auto types = player_.GetPatternCmdData<uint32_t>(pattern_, kCommandTypes),
               bufferCounts = player_.GetPatternCmdData<uint32_t>(pattern_, kBufferCounts),
               directions = player_.GetPatternCmdData<uint32_t>(pattern_, kBufferDirections);
    const auto addresses = player_.GetPatternCmdData<uint8_t*>(pattern_, kBufferAddresses);
    if (!types || !bufferCounts || !directions || !addresses) return std::nullopt;
    if (count > std::min(types->size(), bufferCounts->size())) return std::nullopt;

    // The buffers of all commands are in one list.
    std::vector<PatternCommand> commands;
    size_t next = 0;
    for (uint32_t i = 0; i < count; ++i) {
      PatternCommand& command = commands.emplace_back(PatternCommand{(*types)[i], {}});
      for (uint32_t k = 0; k < (*bufferCounts)[i]; ++k, ++next) {
        if (next >= std::min(addresses->size(), directions->size())) return std::nullopt;
        command.buffers.push_back({(*addresses)[next], (*directions)[next]});
      }
    }
    return commands;
  };
  auto commands = gather();
  if (!commands) LogError("[PatternWrapper] GetSubCommands() fail!");
  return commands;
}

void PatternWrapper::DumpTempBuffers(const std::string& directory) const {
  for (const TemporaryBuffer& buffer : temporaries_) {
    if (!HasDumpMark(buffer.name) || !buffer.memory->Invalidate()) continue;
    // The name comes from a network's file, so a slash in it could lead to another directory.
    std::string name = buffer.name.substr(buffer.name.find("DUMP_"));
    std::replace(name.begin(), name.end(), '/', '_');
    std::ofstream(directory + name + ".bin", std::ios::binary)
        .write(reinterpret_cast<const char*>(buffer.memory->GetHost()),
               buffer.memory->GetRecord().size);
  }
}

}  // namespace quiren::platforms::kipu_dev
