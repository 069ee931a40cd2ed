#pragma once

#include <memory>
#include <vector>

#include "proprietary/platforms/devices/kolvex/KolvexCommand.h"
#include "proprietary/platforms/devices/kolvex/KolvexEngine.h"
#include "proprietary/platforms/devices/kolvex/SegmentAnalysis.h"
#include "qir/serialization/CompiledResult.h"

namespace quiren {
class Device;
class Runtime;
}  // namespace quiren

namespace quiren::platforms::kolvex::V2_0 {

// Several compiled results, the members, that the accelerator system runs with one command. To the
// rest of the network they look like one result with the inputs and outputs of all members. It is
// made when a network is loaded, and never stored in a file.
struct KolvexCompiledResult : dla::CompiledResult {
  struct Member {
    std::unique_ptr<dla::CompiledResult> result;
    Device* device;
  };
  // A tensor with dynamic dimensions that one result of an accelerator writes and a member reads.
  // Its memory can only be shared once an inference's shapes are known, see JoinBuffers.
  struct TransitLink {
    bool isInside;  // whether the writer is a member, too
    dla::CompiledResult* writer;
    uint64_t writtenId;
    MemoryManager* writerManager;
    dla::CompiledResult* reader;
    uint64_t readId;
    MemoryManager* readerManager;
  };
  // An input of a member that a result outside of this one writes.
  struct ExternalInput {
    dla::CompiledResult* member;
    uint64_t id;
  };

  // `kind` is the target kind of the accelerator system, TargetId::KOLVEX_1_0 or KOLVEX_2_0.
  KolvexCompiledResult(uint8_t kind, KolvexEngine& memory) : engine(memory) { mHeader = kind; }
  ~KolvexCompiledResult() override;

  // Returns the member that has this input or output of the folded result.
  dla::CompiledResult& GetMember(uint64_t objectId) const { return *memberOfObject.at(objectId); }

  // These two are called when the members have been fitted to the shapes of an inference.
  //
  // Makes readers use the memory of their writers, for all of `transitLinks`.
  bool JoinBuffers();
  // Copies sizes and dimensions from the members' memory maps to that of the folded result.
  void UpdateRecords();

  KolvexEngine& engine;
  std::vector<Member> members;
  std::map<uint64_t, dla::CompiledResult*> memberOfObject;  // by the id of an input or output
  std::vector<ExternalInput> externalInputs;
  std::vector<TransitLink> transitLinks;  // in the order of their readers
  std::unique_ptr<KolvexCommand> command;
};

// Makes the results of a segment members of `folded`, and lets those that exchange tensors share
// memory. Moves them out of `results`. Returns false and logs the reason if that fails.
bool FoldSegment(Runtime& runtime, SegmentAnalysis::Results& results, const ResultSegment& segment,
                 const SegmentAnalysis& analysis, KolvexCompiledResult& folded);

// Returns what a member uses of the memory on the chip. Members with a buffer there that the whole
// network shares have one common context. Any other member gets the context number `contextIndex`
// of those that remain, counted from 0.
KolvexCommand::VlmUse GetVlmUse(const dla::CompiledResult& member, uint64_t contextIndex);

}  // namespace quiren::platforms::kolvex::V2_0
