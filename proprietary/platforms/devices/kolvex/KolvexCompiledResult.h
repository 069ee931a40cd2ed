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

// A folded result: several compiled results, its members, that Kolvex runs with one driver command.
// To the rest of the network it looks like one result with the inputs and outputs of all members,
// except tensors that only pass between them. It is made when a network is loaded, and never
// stored.
struct KolvexCompiledResult : dla::CompiledResult {
  struct Member {
    std::unique_ptr<dla::CompiledResult> result;
    Device* device;
  };
  // A tensor with dynamic dimensions that a member reads. Another result, which Kolvex also runs,
  // writes it. Its memory can only be shared once the dimensions of an inference are known. See
  // ShareDynamicTensors.
  struct TransitLink {
    bool isInside;  // whether the writer is a member, too
    dla::CompiledResult* writer;
    uint64_t writtenId;
    MemoryManager* writerManager;
    dla::CompiledResult* reader;
    uint64_t readId;
    MemoryManager* readerManager;
  };
  // An input of a member that a result outside this folded result writes.
  struct ExternalInput {
    dla::CompiledResult* member;
    uint64_t id;
  };

  // `kind` is the target kind of Kolvex, TargetId::KOLVEX_1_0 or KOLVEX_2_0.
  KolvexCompiledResult(uint8_t kind, KolvexEngine& memory) : engine(memory) { mHeader = kind; }
  ~KolvexCompiledResult() override;

  // Returns the member that an input or output of the folded result belongs to.
  dla::CompiledResult& GetMember(uint64_t objectId) const { return *memberOfObject.at(objectId); }

  // Makes the reader of each of the `transitLinks` use the memory of its writer. Must be called in
  // each inference with dynamic shapes, after the members have been adapted to its dimensions.
  bool ShareDynamicTensors();
  // Copies sizes and dimensions from the members' memory maps to that of the folded result. Must be
  // called after ShareDynamicTensors, which can change sizes.
  void UpdateRecords();

  KolvexEngine& engine;
  std::vector<Member> members;
  std::map<uint64_t, dla::CompiledResult*> memberOfObject;  // by the id of an input or output
  std::vector<ExternalInput> externalInputs;
  std::vector<TransitLink> transitLinks;  // in the order of their readers
  std::unique_ptr<KolvexCommand> command;
};

// Moves the compiled results of a segment out of `results` into `folded`, as its members, and lets
// members that exchange tensors share memory. Returns false and logs the reason if that fails.
bool FoldSegment(Runtime& runtime, SegmentAnalysis::Results& results, const ResultSegment& segment,
                 const SegmentAnalysis& analysis, KolvexCompiledResult& folded);

// Returns how much of L1, the memory on the chip, a member uses, and the number of its context.
// Members with the same context see the same contents in L1. All members with a buffer that the
// whole network shares have one context in common. Any other member gets a context of its own,
// unless it has the same `contextIndex` as another one.
KolvexCommand::L1Use GetL1Use(const dla::CompiledResult& member, uint64_t contextIndex);

}  // namespace quiren::platforms::kolvex::V2_0
