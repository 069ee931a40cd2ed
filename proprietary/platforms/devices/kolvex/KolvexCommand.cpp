#include "proprietary/platforms/devices/kolvex/KolvexCommand.h"

#include "common/Log.h"

namespace quiren::platforms::kolvex::V2_0 {
namespace {

using quiren::kolvex::CommandParameter;
using quiren::kolvex::SubCommandParameter;

constexpr CommandParameter kCommandParameters[] = {
    CommandParameter::kPriority,       CommandParameter::kAbortTime,
    CommandParameter::kDeadline,       CommandParameter::kSingleAnswer,
    CommandParameter::kPowerPolicy,    CommandParameter::kDelayedPowerOffTime,
    CommandParameter::kApplicationType};
constexpr SubCommandParameter kSubCommandParameters[] = {
    SubCommandParameter::kSustainedSpeed, SubCommandParameter::kBoostValue,
    SubCommandParameter::kMaxBoostValue,  SubCommandParameter::kMinBoostValue,
    SubCommandParameter::kExecutionTime,  SubCommandParameter::kSuggestedTime};

bool Check(bool isDone, const char* operation) {
  if (!isDone) LogError("KolvexEngine::{}() failed", operation);
  return isDone;
}

}  // namespace

std::unique_ptr<KolvexCommand> KolvexCommand::Create(std::shared_ptr<KolvexSession> session) {
  const Handle handle = session->GetLibrary().kolvexSession_createCmd(session->GetHandle());
  if (!Check(handle != 0, "CreateCmd")) return nullptr;
  return std::unique_ptr<KolvexCommand>(new KolvexCommand(std::move(session), handle));
}

KolvexCommand::~KolvexCommand() {
  Check(GetLibrary().kolvexSession_deleteCmd(session_->GetHandle(), handle_) == 0, "DeleteCmd");
}

bool KolvexCommand::AddMember(const SubCommands& work, const VlmUse& vlm) {
  struct Parameter {
    SubCommandParameter id;
    uint64_t value;
    const char* name;
  };
  std::vector<Parameter> parameters = {
      {SubCommandParameter::kVlmUsage, vlm.size, "VLM usage"},
      {SubCommandParameter::kVlmContext, vlm.context, "VLM context"}};
  const auto hseMode = work.couple.mBytes.find(zuna::DirectCoupleInfo::kHseMode);
  if (hseMode != work.couple.mBytes.end() && hseMode->second != 0) {
    parameters.push_back({SubCommandParameter::kHseMode, hseMode->second, "HSE mode"});
  }

  std::vector<Handle>& handles = subCommands_.emplace_back();
  for (const auto& buffers : work.buffers) {
    const Handle subCommand = GetLibrary().kolvexCmd_createSubcmd(handle_, work.type);
    if (!Check(subCommand != 0, "CreateSubCmd")) {
      LogError("Failed to create KolvexSubCmd");
      return false;
    }
    handles.push_back(subCommand);
    for (const auto& [id, value, name] : parameters) {
      if (Check(GetLibrary().kolvexSubCmd_setParam(subCommand, id, value) == 0, "SetSubCmdParam")) {
        continue;
      }
      LogError("Failed to set {}", name);
      return false;
    }
    for (const auto& [memory, direction] : buffers) {
      if (!Check(GetLibrary().kolvexSubCmd_addCmdBuf(subCommand, memory.get(), direction) == 0,
                 "AddCmdBuf")) {
        return false;
      }
      memory_.push_back(memory);
    }
    if (buffers.empty()) return false;  // it would never compute
  }
  return !handles.empty();
}

bool KolvexCommand::RunBesideEachOther(Handle first, Handle second) {
  return Check(GetLibrary().kolvexCmd_setDependencyPack(handle_, first, second) == 0,
               "SetDependencyPack");
}

bool KolvexCommand::RunInOrder(Handle first, Handle second) {
  return Check(GetLibrary().kolvexCmd_setDependencyEdge(handle_, first, second) == 0,
               "SetDependencyEdge");
}

bool KolvexCommand::Build() {
  return Check(GetLibrary().kolvexCmd_build(handle_) == 0, "BuildCmd");
}

void KolvexCommand::SetParameters(const std::vector<uint64_t>& ofCommand,
                                  const std::vector<uint64_t>& ofSubCommands) {
  if (ofCommand == sentOfCommand_ && ofSubCommands == sentOfSubCommands_) return;
  const std::vector<Handle> command(ofCommand.size(), handle_);
  std::vector<Handle> subCommands;
  std::vector<SubCommandParameter> ids;
  for (const auto& member : subCommands_) {
    for (const Handle subCommand : member) {
      subCommands.insert(subCommands.end(), std::size(kSubCommandParameters), subCommand);
      ids.insert(ids.end(), std::begin(kSubCommandParameters), std::end(kSubCommandParameters));
    }
  }
  QUIREN_CHECK(ofCommand.size() == std::size(kCommandParameters) &&
               ofSubCommands.size() == ids.size());
  const bool isCommandSet =
      Check(GetLibrary().kolvexCmd_setParams(command.data(), command.size(), kCommandParameters,
                                             ofCommand.data()) == 0,
            "SetCmdParams");
  const bool areSubCommandsSet =
      Check(GetLibrary().kolvexSubCmd_setParams(subCommands.data(), subCommands.size(), ids.data(),
                                                ofSubCommands.data()) == 0,
            "SetSubCmdParams");
  if (!isCommandSet || !areSubCommandsSet) return;  // they are sent again the next time
  sentOfCommand_ = ofCommand;
  sentOfSubCommands_ = ofSubCommands;
}

int KolvexCommand::Run() const {
  const int result = GetLibrary().kolvexCmd_run(handle_);
  Check(result == 0, "RunCmd");
  return result;
}

util::FileDescriptor KolvexCommand::RunFenced(int inputFence) const {
  const int fence = GetLibrary().kolvexCmd_runFence(handle_, inputFence, 0, 0);
  return util::FileDescriptor(Check(fence > 0, "RunFenceCnd") ? fence : -1);
}

quiren::kolvex::RunStatus KolvexCommand::GetFencedStatus() const {
  return static_cast<quiren::kolvex::RunStatus>(
      GetLibrary().kolvexCmd_getRunInfo(handle_, quiren::kolvex::CommandInfo::kStatus));
}

uint64_t KolvexCommand::GetRunInfo(Handle subCommand, quiren::kolvex::SubCommandInfo item) const {
  return GetLibrary().kolvexSubCmd_getRunInfo(subCommand, item);
}

}  // namespace quiren::platforms::kolvex::V2_0
