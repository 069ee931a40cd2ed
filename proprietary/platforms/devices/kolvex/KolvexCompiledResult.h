#pragma once

#include <memory>
#include <vector>

#include "proprietary/platforms/devices/kolvex/KolvexCommand.h"
#include "proprietary/platforms/devices/kolvex/KolvexEngine.h"
#include "proprietary/platforms/devices/kolvex/KolvexTransitHandler.h"
#include "proprietary/platforms/devices/kolvex/SegmentAnalysis.h"
#include "qir/serialization/CompiledResult.h"

namespace quiren {
class Device;
class Runtime;
}  // namespace quiren

namespace quiren::platforms::kolvex::V2_0 {

// A folded result: one or more compiled results, its members, that Kolvex runs with one driver
// command. To the rest of the network it looks like one result with the inputs and outputs of all
// members, except tensors that only pass between them. It is made when a network is loaded, and
// never stored.
struct KolvexCompiledResult : dla::CompiledResult {
  struct Member {
    std::unique_ptr<dla::CompiledResult> result;
    Device* device;
  };
  // A tensor with dynamic dimensions that one compiled result writes and another one reads. The
  // reader is a member of this folded result. Kolvex runs the writer, too, so writer and reader can
  // use the same memory for the tensor. ShareDynamicTensors arranges that in each inference, when
  // the dimensions are known.
  struct TransitLink {
    bool isInside;      // whether the compiled result that writes the tensor is a member, too
    TensorRef written;  // the tensor in the compiled result that writes it
    TensorRef read;     // the tensor in the member that reads it
  };
  // A tensor that a member reads, and that a compiled result outside this folded result writes.
  struct ExternalInput {
    dla::CompiledResult* member;
    uint64_t id;
  };

  // `kind` is the target kind of Kolvex, TargetId::KOLVEX_1_0 or KOLVEX_2_0.
  KolvexCompiledResult(uint8_t kind, KolvexEngine& memory) : engine(memory) { mHeader = kind; }
  ~KolvexCompiledResult() override;

  // Returns the member that an input or output of the folded result belongs to.
  dla::CompiledResult& GetMember(uint64_t objectId) const { return *memberOfObject.at(objectId); }

  // Each tensor in `dynamicInputs` is written by one compiled result and read by another one. Makes
  // the reader use the writer's memory for the tensor. Must be called in each inference with
  // dynamic shapes, after Device::FitDynamicShape has adapted the members to the dimensions.
  bool ShareDynamicTensors();
  // Copies sizes and dimensions from the members' memory maps to that of the folded result. Must be
  // called after ShareDynamicTensors, which can change sizes.
  void CopySizesFromMembers();

  KolvexEngine& engine;
  std::vector<Member> members;
  std::map<uint64_t, dla::CompiledResult*> memberOfObject;  // by the id of an input or output
  std::vector<ExternalInput> externalInputs;
  std::vector<std::vector<TransitLink>> dynamicInputs;  // by member
  std::unique_ptr<KolvexCommand> command;
};

// Moves the compiled results of a segment out of `results` into `folded`, as its members, and lets
// members that exchange tensors share memory. Returns false and logs the reason if that fails.
bool FoldSegment(Runtime& runtime, SegmentAnalysis::Results& results, const ResultSegment& segment,
                 const SegmentAnalysis& analysis, KolvexCompiledResult& folded);

// Returns how many bytes of L1, the memory on the chip, a member of a folded result uses, and the
// number of its context. Members see the same contents in L1 only if they have the same context.
//
// The whole network can share buffers in L1. Each member with such a buffer gets the context 1. Any
// other member gets the context `contextIndex` + 2.
KolvexCommand::L1Use GetL1Use(const dla::CompiledResult& member, uint64_t contextIndex);

}  // namespace quiren::platforms::kolvex::V2_0
