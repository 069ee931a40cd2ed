#include "proprietary/platforms/devices/kipu/PatternWrapper.h"

#include <algorithm>
#include <fstream>

#include "common/Log.h"
#include "common/Split.h"
#include "proprietary/backends/kipu/platform/Buffers.h"

namespace quiren::platforms::kipu_dev {

using namespace quiren::kipu;  // NOLINT: all of it is about the KIPU

// Loads a pattern, a program for the KIPU, and allocates the buffers that only the program itself
// uses. Returns nullptr if that fails.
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

// Finds out which argument of the pattern, a program for the KIPU, stands for which input or output
// of the compiled result, by the names of their buffers. All other buffers among the arguments are
// temporary, and get their memory here. Returns false if that fails.
bool PatternWrapper::BindArguments(const std::shared_ptr<const KIPUEngineBinding>& engine,
                                   const std::map<uint32_t, std::string>& bufferNames) {
  const auto count = player_.GetCount(pattern_, kArgumentCount);
  if (!count) return false;

  // Each of these lists has a value for each argument.
  const auto kinds = player_.GetPatternIOInfo(pattern_, kArgumentKinds);
  const auto indices = player_.GetPatternIOInfo(pattern_, kArgumentIndices);
  const auto sizes = player_.GetPatternIOInfo(pattern_, kArgumentSizes);
  const auto joinedNames = player_.GetArgumentNames(pattern_);
  if (!kinds || !indices || !sizes || !joinedNames) return false;
  const std::vector<std::string> names = util::Split(*joinedNames, ";");
  if (*count > std::min({kinds->size(), indices->size(), sizes->size(), names.size()})) {
    return false;
  }

  constexpr uint32_t kMemoryArgument = 0;  // the kind of an argument that is a buffer
  for (uint32_t i = 0; i < *count; ++i) {
    if ((*kinds)[i] != kMemoryArgument) continue;
    const std::string& name = names[i];
    const auto buffer = std::find_if(bufferNames.begin(), bufferNames.end(),
                                     [&](const auto& entry) { return entry.second == name; });
    if (buffer != bufferNames.end()) {
      arguments_.emplace(buffer->first, (*indices)[i]);
      continue;
    }

    // Names with these beginnings are for inputs and outputs of the graph. Without a buffer of the
    // result, an input would never be filled, and an output never be read.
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

// Tells the pattern, a program for the KIPU, that the input or output buffer `id` has moved to
// `memory`, and makes the library write the new address into the commands by which the kernel
// driver runs the pattern.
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

// Returns the commands by which Kolvex's kernel driver can run a pattern, a program for the KIPU.
// Each command has its buffers. The library gives them as several lists, which this puts together.
static std::optional<std::vector<PatternCommand>> ReadCommands(const KIPUPlayer& player,
                                                               PlayerPattern* pattern) {
  uint32_t count = 0;
  const int32_t status =
      player.kipu_player_getPatternCmdsInfo(pattern, kCommandCount, sizeof(count), &count, nullptr);
  if (status != 0) {
    LogError("[KIPUPlayer] GetPatternCmdInfo(cmd_num):{}", status);
    return std::nullopt;
  }

  // The first two lists have a value for each command, the others for each buffer.
  const auto types = player.GetPatternCmdData<uint32_t>(pattern, kCommandTypes);
  const auto bufferCounts = player.GetPatternCmdData<uint32_t>(pattern, kBufferCounts);
  const auto directions = player.GetPatternCmdData<uint32_t>(pattern, kBufferDirections);
  const auto addresses = player.GetPatternCmdData<uint8_t*>(pattern, kBufferAddresses);
  if (!types || !bufferCounts || !directions || !addresses) return std::nullopt;
  if (count > std::min(types->size(), bufferCounts->size())) return std::nullopt;

  // `addresses` and `directions` have the buffers of all commands, those of the first command
  // first.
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
}

std::optional<std::vector<PatternCommand>> PatternWrapper::GetSubCommands() {
  std::optional<std::vector<PatternCommand>> commands;
  if (Decode("GetPatternCmdInfo")) commands = ReadCommands(player_, pattern_);
  if (!commands) LogError("[PatternWrapper] GetSubCommands() fail!");
  return commands;
}

// Writes the contents of temporary buffers to files, for developers. Only buffers whose names have
// a mark for that are written.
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
