#pragma once

#include <array>
#include <memory>
#include <vector>

#include "proprietary/platforms/devices/kolvex/KolvexCompiledResult.h"
#include "proprietary/platforms/devices/microp/MicroPImage.h"
#include "proprietary/platforms/devices/microp/MicroPInstance.h"

namespace quiren::platforms::kolvex::V1_0 {

// Several results that the MicroP works through by itself, from one image. The commands of ZUNA and
// of the copy engine lie in it: their results' own command buffers are views of the image.
struct MicroPResult : V2_0::KolvexCompiledResult {
  // The code of a member for each of two cores.
  struct SplitCode {
    dla::CompiledResult* member;
    V2_0::KolvexEngine* memory;
    dla::MemoryMap memoryMap;  // some tensors lie elsewhere than for one core
    std::array<dla::BindingList, 2> bindings;
    std::array<uint32_t, 2> offsets = {};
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

// For KolvexRewritePass.
std::unique_ptr<dla::CompiledResult> BuildMicroPResult(Runtime& runtime,
                                                       SegmentAnalysis::Results& results,
                                                       const ResultSegment& segment,
                                                       const SegmentAnalysis& analysis);

}  // namespace quiren::platforms::kolvex::V1_0
