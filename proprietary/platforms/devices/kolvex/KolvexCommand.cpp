#include "proprietary/platforms/devices/kolvex/KolvexCommand.h"

#include <ranges>

#include "common/Log.h"

namespace quiren::platforms::kolvex::V2_0 {
namespace {

using quiren::kolvex::CommandParameter;
using quiren::kolvex::SubCommandParameter;

// The parameters whose values KolvexCommand::SetParameters gets, in the same order: first those of
// the command, then those of each sub-command.
constexpr CommandParameter kCommandParameters[] = {
    CommandParameter::kPriority,       CommandParameter::kAbortTime,
    CommandParameter::kDeadline,       CommandParameter::kSavesPower,
    CommandParameter::kPowerPolicy,    CommandParameter::kDelayedPowerOffTime,
    CommandParameter::kApplicationType};
constexpr SubCommandParameter kSubCommandParameters[] = {
    SubCommandParameter::kTopSpeed,      SubCommandParameter::kBoostValue,
    SubCommandParameter::kMaxBoostValue, SubCommandParameter::kMinBoostValue,
    SubCommandParameter::kExecutionTime, SubCommandParameter::kSuggestedTime};

// A list of parameters, such as the boost value of a certain sub-command. Parameter i belongs to
// subCommands[i] and has the number ids[i].
struct ParameterList {
  std::vector<KolvexCommand::Handle> subCommands;
  std::vector<SubCommandParameter> ids;
};

// Returns a list of all parameters of the first sub-command, then all of the second one, and so on.
// The sub-commands come in groups, one for each compiled result that the command runs.
ParameterList ListParameters(const std::vector<std::vector<KolvexCommand::Handle>>& groups) {
  ParameterList list;
  for (const KolvexCommand::Handle subCommand : std::views::join(groups)) {
    for (const SubCommandParameter id : kSubCommandParameters) {
      list.subCommands.push_back(subCommand);
      list.ids.push_back(id);
    }
  }
  return list;
}

// Logs that the driver's `operation` failed if `hasSucceeded` is false. Returns `hasSucceeded`.
bool LogUnless(bool hasSucceeded, const char* operation) {
  if (!hasSucceeded) LogError("KolvexEngine::{}() failed", operation);
  return hasSucceeded;
}

// Sends the parameters of a command, `values`, to the driver. Returns false and logs an error if
// that fails.
bool SendCommandValues(const KolvexSession& session, KolvexCommand::Handle command,
                       const std::vector<uint64_t>& values) {
  QUIREN_CHECK(values.size() == std::size(kCommandParameters));
  // The driver wants to know the command of each value. Here it is always the same one.
  const std::vector<KolvexCommand::Handle> commands(values.size(), command);
  const int error = session.GetLibrary().kolvexCmd_setParams(commands.data(), commands.size(),
                                                             kCommandParameters, values.data());
  return LogUnless(error == 0, "SetCmdParams");
}

// Sends the parameters of all sub-commands, `values`, to the driver. The sub-commands come in
// groups, one for each compiled result that the command runs. Returns false and logs an error if
// that fails.
bool SendSubCommandValues(const KolvexSession& session,
                          const std::vector<std::vector<KolvexCommand::Handle>>& groups,
                          const std::vector<uint64_t>& values) {
  const auto [subCommands, ids] = ListParameters(groups);
  QUIREN_CHECK(values.size() == ids.size());
  const int error = session.GetLibrary().kolvexSubCmd_setParams(
      subCommands.data(), subCommands.size(), ids.data(), values.data());
  return LogUnless(error == 0, "SetSubCmdParams");
}

// Adds a sub-command for an accelerator to a command. Returns 0 and logs errors if that fails.
KolvexCommand::Handle CreateSubCommand(const KolvexSession& session, KolvexCommand::Handle command,
                                       quiren::kolvex::DeviceType accelerator) {
  const auto subCommand = session.GetLibrary().kolvexCmd_createSubcmd(command, accelerator);
  if (!LogUnless(subCommand != 0, "CreateSubCmd")) LogError("Failed to create KolvexSubCmd");
  return subCommand;
}

}  // namespace

std::unique_ptr<KolvexCommand> KolvexCommand::Create(std::shared_ptr<KolvexSession> session) {
  const Handle handle = session->GetLibrary().kolvexSession_createCmd(session->GetHandle());
  if (!LogUnless(handle != 0, "CreateCmd")) return nullptr;
  return std::unique_ptr<KolvexCommand>(new KolvexCommand(std::move(session), handle));
}

KolvexCommand::~KolvexCommand() {
  LogUnless(GetLibrary().kolvexSession_deleteCmd(session_->GetHandle(), handle_) == 0, "DeleteCmd");
}

// Returns the settings for the sub-commands of a compiled result. The log calls L1, the memory on
// the chip, "VLM".
std::vector<KolvexCommand::Setting> KolvexCommand::GetSettings(const SubCommands& work,
                                                               const L1Use& l1) {
  std::vector<Setting> settings = {{SubCommandParameter::kL1Usage, l1.size, "VLM usage"},
                                   {SubCommandParameter::kL1Context, l1.context, "VLM context"}};
  // HSE are hardware semaphores, by which accelerators wait for each other.
  const auto hseMode = work.couple.mBytes.find(zuna::DirectCoupleInfo::kHseMode);
  if (hseMode != work.couple.mBytes.end() && hseMode->second != 0) {
    settings.push_back({SubCommandParameter::kHseMode, hseMode->second, "HSE mode"});
  }
  return settings;
}

bool KolvexCommand::SendSettings(Handle subCommand, const std::vector<Setting>& settings) const {
  for (const auto& [parameter, value, nameInLog] : settings) {
    const int error = GetLibrary().kolvexSubCmd_setParam(subCommand, parameter, value);
    if (LogUnless(error == 0, "SetSubCmdParam")) continue;
    LogError("Failed to set {}", nameInLog);
    return false;
  }
  return true;
}

// Attaches `buffers` to a sub-command. This KolvexCommand keeps the memory of the buffers as long
// as it exists, except memory that is only borrowed (see Borrow). Returns false if the driver
// refuses a buffer, or if `buffers` is empty.
bool KolvexCommand::AttachBuffers(Handle subCommand,
                                  const std::vector<SubCommands::Buffer>& buffers) {
  for (const auto& [memory, direction] : buffers) {
    const int error = GetLibrary().kolvexSubCmd_addCmdBuf(subCommand, memory.get(), direction);
    if (!LogUnless(error == 0, "AddCmdBuf")) return false;
    memory_.push_back(memory);
  }
  return !buffers.empty();
}

// Adds a member, that is, one of the compiled results that this command runs. It gets a sub-command
// for each list of buffers in `work`. Returns false if the driver refuses one of them, or if there
// is nothing to run. The caller must then destroy the command, and its sub-commands with it.
bool KolvexCommand::AddMember(const SubCommands& work, const L1Use& l1) {
  // All sub-commands get the same settings, such as their use of L1, the memory on the chip.
  const std::vector<Setting> settings = GetSettings(work, l1);
  std::vector<Handle>& handles = subCommands_.emplace_back();
  for (const auto& buffers : work.buffers) {
    const Handle subCommand = CreateSubCommand(*session_, handle_, /*accelerator=*/work.type);
    if (subCommand == 0) return false;
    handles.push_back(subCommand);
    if (!SendSettings(subCommand, settings) || !AttachBuffers(subCommand, buffers)) return false;
  }
  return !handles.empty();
}

bool KolvexCommand::AddPack(Handle first, Handle second) {
  return LogUnless(GetLibrary().kolvexCmd_setDependencyPack(handle_, first, second) == 0,
                   "SetDependencyPack");
}

bool KolvexCommand::AddEdge(Handle first, Handle second) {
  return LogUnless(GetLibrary().kolvexCmd_setDependencyEdge(handle_, first, second) == 0,
                   "SetDependencyEdge");
}

bool KolvexCommand::Build() {
  return LogUnless(GetLibrary().kolvexCmd_build(handle_) == 0, "BuildCmd");
}

// Tells the driver how urgent the next run is, and how fast the accelerators should be. Does
// nothing if the driver already has these values.
void KolvexCommand::SetParameters(const std::vector<uint64_t>& commandValues,
                                  const std::vector<uint64_t>& subCommandValues) {
  const bool isUnchanged =
      commandValues == sentCommandValues_ && subCommandValues == sentSubCommandValues_;
  if (isUnchanged) return;

  const bool isCommandSet = SendCommandValues(*session_, handle_, commandValues);
  const bool areSubCommandsSet = SendSubCommandValues(*session_, subCommands_, subCommandValues);
  if (!isCommandSet || !areSubCommandsSet) return;  // the next call tries again
  sentCommandValues_ = commandValues;
  sentSubCommandValues_ = subCommandValues;
}

int KolvexCommand::Run() const {
  const int result = GetLibrary().kolvexCmd_run(handle_);
  LogUnless(result == 0, "RunCmd");
  return result;
}

util::FileDescriptor KolvexCommand::RunFenced(int inputFence) const {
  const int fence = GetLibrary().kolvexCmd_runFence(handle_, inputFence, 0, 0);
  return util::FileDescriptor(LogUnless(fence > 0, "RunFenceCnd") ? fence : -1);
}

quiren::kolvex::RunStatus KolvexCommand::GetFencedStatus() const {
  return static_cast<quiren::kolvex::RunStatus>(
      GetLibrary().kolvexCmd_getRunInfo(handle_, quiren::kolvex::CommandInfo::kStatus));
}

uint64_t KolvexCommand::GetRunInfo(Handle subCommand, quiren::kolvex::SubCommandInfo item) const {
  return GetLibrary().kolvexSubCmd_getRunInfo(subCommand, item);
}

}  // namespace quiren::platforms::kolvex::V2_0
