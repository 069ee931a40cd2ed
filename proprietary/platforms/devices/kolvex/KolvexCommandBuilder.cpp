#include "proprietary/platforms/devices/kolvex/KolvexCommandBuilder.h"

#include <algorithm>

#include "common/Log.h"
#include "common/TargetId.h"
#include "runtime/Device.h"
#include "runtime/Runtime.h"

namespace quiren::platforms::kolvex::V2_0 {
namespace {

using Handle = KolvexCommand::Handle;

// Builds the driver command of a folded result, that is, of several compiled results that run as
// one. Each of these results, the members, has sub-commands. Some members have to wait for others,
// and members of the same pack run at the same time.
class CommandBuilder {
 public:
  CommandBuilder(const ResultSegment& segment, const SegmentAnalysis& analysis,
                 const KolvexCompiledResult& folded, KolvexCommand& command)
      : segment_(segment), analysis_(analysis), folded_(folded), command_(command) {}

  bool Build() {
    for (size_t i = 0; i < folded_.members.size(); ++i) {
      if (!AddMember(i)) return false;
    }
    return AddPacks() && AddEdges() && command_.Build();
  }

 private:
  static constexpr uint32_t kNoPack = 0;  // the pack number of a member that is in no pack

  // Adds the sub-commands of member `i` to the command. Appends the number of the member's
  // pack, or kNoPack, to `packs_`. Members of the same pack run at the same time.
  bool AddMember(size_t i) {
    const auto& [result, device] = folded_.members[i];
    const uint8_t kind = result->GetTargetKind();
    auto* source = dynamic_cast<SubCommandSource*>(device);
    if (!source) {
      LogError("Unsupported target kind {}", kind);
      return false;
    }

    const std::optional<SubCommands> work =
        source->MakeSubCommands(*result, *folded_.engine.GetSession());
    if (work) {
      const auto pack = work->couple.mWords.find(zuna::DirectCoupleInfo::kPackGroup);
      packs_.push_back(pack == work->couple.mWords.end() ? kNoPack : pack->second);

      // Members see the same contents in L1, the memory on the chip, only if they have the same
      // context number. Members of a pack exchange data in L1, so they normally get the context
      // number of the pack's first member. GetL1Use has an exception.
      const size_t contextMember =
          packs_[i] == kNoPack ? i : std::ranges::find(packs_, packs_[i]) - packs_.begin();
      if (command_.AddMember(*work, GetL1Use(*result, contextMember))) return true;
    }

    const std::string_view name = compiler::TargetId::KindName(kind);
    LogError("Failed to build Kolvex {} sub command.", name.substr(0, name.find('_')));
    return false;
  }

  // Makes the members of each pack run at the same time, and also the sub-commands of each member,
  // such as those for the cores of ZUNA.
  bool AddPacks() {
    const auto& subCommands = command_.GetSubCommands();
    std::map<uint32_t, Handle> previousInPack;  // by the pack's number
    for (size_t i = 0; i < subCommands.size(); ++i) {
      const std::vector<Handle>& handles = subCommands[i];
      // Make the member run at the same time as the previous member of its pack, if there is one.
      // `previousInPack` has the first sub-command of that previous member.
      if (packs_[i] != kNoPack) {
        const auto [previous, isFirst] = previousInPack.try_emplace(packs_[i], handles.front());
        if (!isFirst && !command_.AddPack(previous->second, handles.front())) return false;
        previous->second = handles.front();
      }
      // Make all sub-commands of the member run at the same time.
      for (size_t k = 1; k < handles.size(); ++k) {
        if (!command_.AddPack(handles[k - 1], handles[k])) return false;
      }
    }
    return true;
  }

  // Makes each member wait for the members whose outputs it reads, unless they are in one pack.
  bool AddEdges() {
    const auto& subCommands = command_.GetSubCommands();
    for (size_t i = 0; i < subCommands.size(); ++i) {
      const auto& readers = analysis_.GetReaders(segment_.results[i]);
      for (size_t j = 0; j < subCommands.size(); ++j) {
        const bool isSamePack = packs_[i] != kNoPack && packs_[i] == packs_[j];
        if (isSamePack || !readers.contains(segment_.results[j])) continue;
        if (!command_.AddEdge(subCommands[i].front(), subCommands[j].front())) return false;
      }
    }
    return true;
  }

  const ResultSegment& segment_;
  const SegmentAnalysis& analysis_;
  const KolvexCompiledResult& folded_;
  KolvexCommand& command_;
  std::vector<uint32_t> packs_;  // the pack of each member, or kNoPack
};

}  // namespace

// Returns one result that replaces all compiled results of `segment`, and runs them with a single
// command of Kolvex's kernel driver. Returns nullptr if that fails.
std::unique_ptr<dla::CompiledResult> BuildKolvexResult(Runtime& runtime,
                                                       SegmentAnalysis::Results& results,
                                                       const ResultSegment& segment,
                                                       const SegmentAnalysis& analysis) {
  // In spite of its name, GetHostDevice returns the memory manager of Kolvex, a KolvexEngine.
  KolvexEngine& engine = static_cast<KolvexEngine&>(runtime.GetHostDevice());
  auto folded = std::make_unique<KolvexCompiledResult>(compiler::TargetId::KOLVEX_2_0, engine);
  // Move the compiled results of the segment out of `results` into `folded`.
  if (!FoldSegment(runtime, results, segment, analysis, *folded)) return nullptr;

  // Create the driver's command, and add sub-commands for all compiled results in `folded`.
  folded->command = KolvexCommand::Create(engine.GetSession());
  const bool isBuilt =
      folded->command && CommandBuilder(segment, analysis, *folded, *folded->command).Build();
  if (!isBuilt) {
    LogError("Failed to build Kolvex command.");
    return nullptr;
  }
  return folded;
}

}  // namespace quiren::platforms::kolvex::V2_0
