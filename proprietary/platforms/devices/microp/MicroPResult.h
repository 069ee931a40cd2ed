#pragma once

#include <array>
#include <memory>
#include <vector>

#include "proprietary/platforms/devices/kolvex/KolvexCompiledResult.h"
#include "proprietary/platforms/devices/microp/MicroPImage.h"
#include "proprietary/platforms/devices/microp/MicroPInstance.h"

namespace quiren::platforms::kolvex::V1_0 {

// Several compiled results, the members, that the MicroP runs from one image. The code of ZUNA and
// of the copy engine only exists in the image: the members' own code buffers refer to it, so that
// their devices can still write addresses into the code.
struct MicroPResult : V2_0::KolvexCompiledResult {
  // The code of a ZUNA member for two cores that share the work.
  struct SplitCode {
    dla::CompiledResult* member;
    V2_0::KolvexEngine* memory;
    // The member's map for two cores: some tensors lie in other buffers than for one core. Its
    // first buffers are the member's own.
    dla::MemoryMap memoryMap;
    std::array<dla::BindingList, 2> bindings;  // the addresses in the code of each core
    std::array<uint32_t, 2> offsets = {};      // of the code of each core in the image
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
  std::vector<uint32_t> subCommands;  // offsets of the headers, one for each member
  std::vector<SplitCode> splitCodes;
};

// Replaces the results of a segment by one MicroPResult. For KolvexRewritePass, see its Fold.
std::unique_ptr<dla::CompiledResult> BuildMicroPResult(Runtime& runtime,
                                                       SegmentAnalysis::Results& results,
                                                       const ResultSegment& segment,
                                                       const SegmentAnalysis& analysis);

}  // namespace quiren::platforms::kolvex::V1_0
