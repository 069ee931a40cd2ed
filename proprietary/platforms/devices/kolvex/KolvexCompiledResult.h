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

// Several results that the accelerator system runs as one. To the rest of the network it is
// one result, which has their inputs and outputs. Exists only in memory.
struct KolvexCompiledResult : dla::CompiledResult {
  struct Member {
    std::unique_ptr<dla::CompiledResult> result;
    Device* device;
  };
  // An object whose shape is open, on its way into a member.
  struct TransitLink {
    bool isInside;  // written by another member
    dla::CompiledResult* writer;
    uint64_t writtenId;
    MemoryManager* writerManager;
    dla::CompiledResult* reader;
    uint64_t readId;
    MemoryManager* readerManager;
  };
  // An object that comes from outside by transit.
  struct ExternalInput {
    dla::CompiledResult* member;
    uint64_t id;
  };

  // Of the accelerator system's kind.
  KolvexCompiledResult(uint8_t kind, KolvexEngine& memory) : engine(memory) { mHeader = kind; }
  ~KolvexCompiledResult() override;

  // The member that has the input or output. The id must be that of one.
  dla::CompiledResult& GetMember(uint64_t objectId) const { return *memberOfObject.at(objectId); }

  // When members have been fitted to new shapes: readers' buffers become the writers' memory.
  bool JoinBuffers();
  // And the records that are seen outside say what those of the members do.
  void UpdateRecords();

  KolvexEngine& engine;
  std::vector<Member> members;
  std::map<uint64_t, dla::CompiledResult*> memberOfObject;
  std::vector<ExternalInput> externalInputs;
  std::vector<TransitLink> transitLinks;  // in the order of their readers
  std::unique_ptr<KolvexCommand> command;
};

// Makes one result of a segment's, and takes these over. False, and the reason in the log, when
// that can't be done.
bool FoldSegment(Runtime& runtime, SegmentAnalysis::Results& results, const ResultSegment& segment,
                 const SegmentAnalysis& analysis, KolvexCompiledResult& folded);

// What a member takes of the memory on the chip. What results share there has a context of its own;
// any other is the number that `own` gives, from 0 on.
KolvexCommand::VlmUse GetVlmUse(const dla::CompiledResult& member, uint64_t own);

}  // namespace quiren::platforms::kolvex::V2_0
