#pragma once

#include <array>
#include <memory>
#include <vector>

#include "proprietary/platforms/devices/kolvex/KolvexCompiledResult.h"
#include "proprietary/platforms/devices/microp/MicroPImage.h"
#include "proprietary/platforms/devices/microp/MicroPInstance.h"

namespace quiren::platforms::kolvex::V1_0 {

// Several compiled results, the members, that the MicroP runs from one image (see MicroPImage.h).
// The code buffer of a member for ZUNA or the copy engine is a part of the image. So when the
// member's device writes the address of a tensor into this buffer, it writes into the image.
struct MicroPResult : V2_0::KolvexCompiledResult {
  // The code with which two cores of ZUNA share the work of `member`, one of the compiled results
  // in this MicroPResult.
  struct SplitCode {
    dla::CompiledResult* member;
    V2_0::KolvexEngine* memory;
    // Where the tensors of `member` lie if two cores work together. The map's list of buffers
    // begins with the buffers of `member`. Behind them come the buffers that only two cores need.
    dla::MemoryMap memoryMap;
    std::array<dla::BindingList, 2> bindings;  // by core: where its code has addresses of tensors
    std::array<uint32_t, 2> offsets = {};      // by core: where its code is in the image
  };

  MicroPResult(V2_0::KolvexEngine& memory, MicroPInstance driver);
  ~MicroPResult() override;

  uint8_t* GetImage() const { return static_cast<uint8_t*>(image->hostAddress); }
  ImageHeader& GetHeader() const { return *reinterpret_cast<ImageHeader*>(GetImage()); }
  SubCommandHeader& GetSubCommand(size_t i) const {
    return *reinterpret_cast<SubCommandHeader*>(GetImage() + subCommands[i]);
  }

  const MicroPInstance instance;
  ImageMemory image;
  size_t imageSize = 0;
  std::vector<uint32_t> subCommands;  // by member: the offset of its SubCommandHeader in the image
  std::vector<SplitCode> splitCodes;
};

// Moves the compiled results of `segment` out of `results` into a new MicroPResult, which replaces
// them in the network. KolvexRewritePass calls this when a network is loaded. Returns nullptr if it
// fails. Then the network can't be loaded.
std::unique_ptr<dla::CompiledResult> BuildMicroPResult(Runtime& runtime,
                                                       SegmentAnalysis::Results& results,
                                                       const ResultSegment& segment,
                                                       const SegmentAnalysis& analysis);

}  // namespace quiren::platforms::kolvex::V1_0
