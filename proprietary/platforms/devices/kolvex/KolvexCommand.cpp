#include "proprietary/platforms/devices/kolvex/KolvexCommand.h"

#include "common/Log.h"

namespace quiren::platforms::kolvex::V2_0 {
namespace {

using quiren::kolvex::CommandParameter;
using quiren::kolvex::SubCommandParameter;

// The parameters whose values KolvexCommand::SetParameters gets, in the same order: first those of
// the command, then those of each sub-command.
constexpr CommandParameter kCommandParameters[] = {
    CommandParameter::kPriority,       CommandParameter::kAbortTime,
    CommandParameter::kDeadline,       CommandParameter::kSingleAnswer,
    CommandParameter::kPowerPolicy,    CommandParameter::kDelayedPowerOffTime,
    CommandParameter::kApplicationType};
constexpr SubCommandParameter kSubCommandParameters[] = {
    SubCommandParameter::kSustainedSpeed, SubCommandParameter::kBoostValue,
    SubCommandParameter::kMaxBoostValue,  SubCommandParameter::kMinBoostValue,
    SubCommandParameter::kExecutionTime,  SubCommandParameter::kSuggestedTime};

// Logs that the driver's `operation` failed if `hasSucceeded` is false. Returns `hasSucceeded`.
bool LogUnless(bool hasSucceeded, const char* operation) {
  if (!hasSucceeded) LogError("KolvexEngine::{}() failed", operation);
  return hasSucceeded;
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

// Adds the work of one compiled result to this command, as a sub-command for each list of buffers
// in `work`. Returns false if the driver refuses one of them, or if there is nothing to run.
bool KolvexCommand::AddMember(const SubCommands& work, const L1Use& l1) {
  // All sub-commands of the result get the same parameters. The log calls L1 "VLM".
  struct Parameter {
    SubCommandParameter id;
    uint64_t value;
    const char* nameInLog;
  };
  std::vector<Parameter> parameters = {
      {SubCommandParameter::kL1Usage, l1.size, "VLM usage"},
      {SubCommandParameter::kL1Context, l1.context, "VLM context"}};
  // HSE are hardware semaphores, by which accelerators wait for each other.
  const auto hseMode = work.couple.mBytes.find(zuna::DirectCoupleInfo::kHseMode);
  if (hseMode != work.couple.mBytes.end() && hseMode->second != 0) {
    parameters.push_back({SubCommandParameter::kHseMode, hseMode->second, "HSE mode"});
  }

  // Create a sub-command for each list of buffers.
  std::vector<Handle>& handles = subCommands_.emplace_back();
  for (const auto& buffers : work.buffers) {
    const Handle subCommand = GetLibrary().kolvexCmd_createSubcmd(handle_, work.type);
    if (!LogUnless(subCommand != 0, "CreateSubCmd")) {
      LogError("Failed to create KolvexSubCmd");
      return false;
    }
    handles.push_back(subCommand);

    // Set the parameters of the sub-command.
    for (const auto& [id, value, nameInLog] : parameters) {
      if (LogUnless(GetLibrary().kolvexSubCmd_setParam(subCommand, id, value) == 0,
                    "SetSubCmdParam")) {
        continue;
      }
      LogError("Failed to set {}", nameInLog);
      return false;
    }

    // Attach the buffers of the sub-command. The command keeps their memory as long as it exists.
    for (const auto& [memory, direction] : buffers) {
      if (!LogUnless(GetLibrary().kolvexSubCmd_addCmdBuf(subCommand, memory.get(), direction) == 0,
                     "AddCmdBuf")) {
        return false;
      }
      memory_.push_back(memory);
    }
    if (buffers.empty()) return false;  // a sub-command without code would do nothing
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

// Tells the driver how urgent the next run is, and how fast the accelerators should be. The driver
// isn't called if it already has these values.
void KolvexCommand::SetParameters(const std::vector<uint64_t>& commandValues,
                                  const std::vector<uint64_t>& subCommandValues) {
  if (commandValues == sentCommandValues_ && subCommandValues == sentSubCommandValues_) return;

  // For each value, the driver takes the handle of the command or sub-command that it is for, and
  // the parameter's id.
  const std::vector<Handle> commandHandles(commandValues.size(), handle_);
  std::vector<Handle> subCommandHandles;
  std::vector<SubCommandParameter> subCommandIds;
  // Each sub-command has the same parameters, so their ids are repeated for each.
  for (const std::vector<Handle>& subCommandsOfMember : subCommands_) {
    for (const Handle subCommand : subCommandsOfMember) {
      subCommandHandles.insert(subCommandHandles.end(), std::size(kSubCommandParameters),
                               subCommand);
      subCommandIds.insert(subCommandIds.end(), std::begin(kSubCommandParameters),
                           std::end(kSubCommandParameters));
    }
  }
  QUIREN_CHECK(commandValues.size() == std::size(kCommandParameters) &&
               subCommandValues.size() == subCommandIds.size());

  // If the driver refuses some values, none are remembered.
  const bool isCommandSet =
      LogUnless(GetLibrary().kolvexCmd_setParams(commandHandles.data(), commandHandles.size(),
                                                 kCommandParameters, commandValues.data()) == 0,
                "SetCmdParams");
  const bool areSubCommandsSet = LogUnless(
      GetLibrary().kolvexSubCmd_setParams(subCommandHandles.data(), subCommandHandles.size(),
                                          subCommandIds.data(), subCommandValues.data()) == 0,
      "SetSubCmdParams");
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
