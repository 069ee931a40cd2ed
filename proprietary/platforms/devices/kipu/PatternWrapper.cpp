#include "proprietary/platforms/devices/kipu/PatternWrapper.h"

#include <algorithm>
#include <fstream>
#include <span>

#include "common/Log.h"
#include "common/Split.h"
#include "proprietary/backends/kipu/platform/Buffers.h"

namespace quiren::platforms::kipu_dev {

using namespace quiren::kipu;  // NOLINT: all of it is about the KIPU

// Loads a pattern, a program for the KIPU, from its `size` bytes. Returns nullptr if that fails.
// `bufferNames` has the names of the program's inputs and outputs, by the ids of their buffers.
std::unique_ptr<PatternWrapper> PatternWrapper::Create(
    const KIPUPlayer& player, const std::shared_ptr<const KIPUEngineBinding>& engine,
    const void* bytes, uint32_t size, const std::map<uint32_t, std::string>& bufferNames) {
  std::unique_ptr<PatternWrapper> wrapper(new PatternWrapper(player));
  wrapper->pattern_ = player.CreatePattern(bytes, size);
  if (!wrapper->pattern_) {
    LogError("[PatternWrapper] ctor create binary fail");
    return nullptr;
  }

  // The program's arguments are its inputs and outputs, which the caller allocates, and temporary
  // buffers, which are allocated here.
  if (!wrapper->SetUpArguments(engine, bufferNames)) {
    LogError("[PatternWrapper] ctor get IO fail");
    return nullptr;
  }
  return wrapper;
}

PatternWrapper::~PatternWrapper() {
  if (pattern_) player_.kipu_player_closePatternBinary(pattern_);
}

// A buffer that a pattern has as an argument. A pattern is a program for the KIPU.
struct BufferArgument {
  std::string name;
  uint32_t index, size;
};

// Returns the arguments of a pattern that stand for buffers, or std::nullopt if they can't be read.
static std::optional<std::vector<BufferArgument>> ReadArguments(const KIPUPlayer& player,
                                                                PlayerPattern* pattern) {
  const auto count = player.GetCount(pattern, kArgumentCount);
  if (!count) return std::nullopt;
  const auto kinds = player.GetPatternIOInfo(pattern, kArgumentKinds);
  const auto indices = player.GetPatternIOInfo(pattern, kArgumentIndices);
  const auto sizes = player.GetPatternIOInfo(pattern, kArgumentSizes);
  const auto joinedNames = player.GetArgumentNames(pattern);
  if (!kinds || !indices || !sizes || !joinedNames) return std::nullopt;
  const std::vector<std::string> names = util::Split(*joinedNames, ";");
  if (*count > std::min({kinds->size(), indices->size(), sizes->size(), names.size()})) {
    return std::nullopt;
  }

  constexpr uint32_t kBuffer = 0;  // the kind of an argument
  std::vector<BufferArgument> arguments;
  for (uint32_t i = 0; i < *count; ++i) {
    if ((*kinds)[i] == kBuffer) arguments.push_back({names[i], (*indices)[i], (*sizes)[i]});
  }
  return arguments;
}

static std::optional<uint32_t> FindId(const std::map<uint32_t, std::string>& bufferNames,
                                      const std::string& name) {
  for (const auto& [id, bufferName] : bufferNames) {
    if (bufferName == name) return id;
  }
  return std::nullopt;
}

// Finds the pattern's arguments whose names are in `bufferNames`: the inputs and outputs of the
// compiled result. Stores their numbers in `arguments_`. The other arguments that stand for buffers
// get temporary memory. Returns false if that fails.
bool PatternWrapper::SetUpArguments(const std::shared_ptr<const KIPUEngineBinding>& engine,
                                    const std::map<uint32_t, std::string>& bufferNames) {
  const auto arguments = ReadArguments(player_, pattern_);
  if (!arguments) return false;
  for (const BufferArgument& argument : *arguments) {
    const std::string& name = argument.name;
    if (const std::optional<uint32_t> id = FindId(bufferNames, name)) {
      arguments_.emplace(*id, argument.index);
      continue;
    }
    const bool isOperandOfGraph = name.starts_with("GI_") || name.starts_with("GO_");
    if (isOperandOfGraph) {
      LogError("[PatternWrapper] no buffer belongs to argument {}", name);
      return false;
    }
    auto memory = KIPUMemory::Allocate(engine, argument.size);
    if (!memory || !player_.SetPatternIOInfo(pattern_, argument.index, *memory)) return false;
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
  return UpdateDriverCommands("PatchPatternIOInfo");
}

bool PatternWrapper::UpdateDriverCommands(const char* function) {
  const int32_t status = player_.kipu_player_decodePattern(pattern_);
  if (status != 0) LogError("[KIPUPlayer] {}() decode fail:{}", function, status);
  return status == 0;
}

bool PatternWrapper::Play() {
  const int32_t status = player_.kipu_player_playPattern(pattern_);
  if (status != 0) LogError("[KIPUPlayer] PlayPattern():{}", status);
  return status == 0;
}

static std::optional<uint32_t> CountCommands(const KIPUPlayer& player, PlayerPattern* pattern) {
  uint32_t count = 0;
  const int32_t status =
      player.kipu_player_getPatternCmdsInfo(pattern, kCommandCount, sizeof(count), &count, nullptr);
  if (status == 0) return count;
  LogError("[KIPUPlayer] GetPatternCmdInfo(cmd_num):{}", status);
  return std::nullopt;
}

// Returns the buffers of all commands of a pattern, a program for the KIPU, in one list. Returns
// std::nullopt if they can't be read.
static std::optional<std::vector<PatternCommand::Buffer>> ReadBuffers(const KIPUPlayer& player,
                                                                      PlayerPattern* pattern) {
  const auto directions = player.GetPatternCmdData<uint32_t>(pattern, kBufferDirections);
  const auto addresses = player.GetPatternCmdData<uint8_t*>(pattern, kBufferAddresses);
  if (!directions || !addresses) return std::nullopt;
  std::vector<PatternCommand::Buffer> buffers;
  const size_t count = std::min(directions->size(), addresses->size());
  for (size_t i = 0; i < count; ++i) buffers.push_back({(*addresses)[i], (*directions)[i]});
  return buffers;
}

// Returns the commands by which Kolvex's kernel driver can run a pattern. Returns std::nullopt if
// the commands can't be read. A pattern is a program for the KIPU.
static std::optional<std::vector<PatternCommand>> ReadCommands(const KIPUPlayer& player,
                                                               PlayerPattern* pattern) {
  const auto count = CountCommands(player, pattern);
  if (!count) return std::nullopt;
  const auto types = player.GetPatternCmdData<uint32_t>(pattern, kCommandTypes);
  const auto bufferCounts = player.GetPatternCmdData<uint32_t>(pattern, kBufferCounts);
  const auto buffers = ReadBuffers(player, pattern);
  if (!types || !bufferCounts || !buffers) return std::nullopt;
  if (*count > std::min(types->size(), bufferCounts->size())) return std::nullopt;

  // The first command has the first buffers of the list, the second command those that follow.
  std::vector<PatternCommand> commands;
  std::span<const PatternCommand::Buffer> remaining = *buffers;
  for (uint32_t i = 0; i < *count; ++i) {
    const uint32_t bufferCount = (*bufferCounts)[i];
    if (bufferCount > remaining.size()) return std::nullopt;
    const auto ownBuffers = remaining.first(bufferCount);
    commands.push_back({.type = (*types)[i], .buffers = {ownBuffers.begin(), ownBuffers.end()}});
    remaining = remaining.subspan(bufferCount);
  }
  return commands;
}

std::optional<std::vector<PatternCommand>> PatternWrapper::GetCommands() {
  std::optional<std::vector<PatternCommand>> commands;
  if (UpdateDriverCommands("GetPatternCmdInfo")) commands = ReadCommands(player_, pattern_);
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
