#include "proprietary/backends/DirectCouple.h"

#include "qir/LayerQueries.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "quiren/proprietary/zuna/Sections.h"

namespace quiren {

std::optional<uint32_t> GetPackId(const qir::Graph& graph) {
  return GetConsistentAnnotation(graph, "packId", qir::AnnotationKind::UInt32);
}

// Stores parameters for the device in the result: the number of its pack, whose results run at the
// same time, the size of L1 (the accelerators' fast memory), and whether the network exchanges
// tiles with the camera's image processor ("direct couple").
void WriteDirectCoupleSection(dla::CompiledResult& result, const CompilerOptions& options,
                              uint32_t packId) {
  using zuna::DirectCoupleInfo;
  if (result.HasSection(zuna::kDirectCoupleSection)) return;
  DirectCoupleInfo info;
  info.mWords = {{DirectCoupleInfo::kL1Size, options.l1Size},
                 {DirectCoupleInfo::kPackGroup, packId}};
  if (options.parsed.Given("direct-couple")) {
    // The device passes this mode of the hardware semaphores (HSE) on to the driver.
    constexpr uint8_t kSemaphoreMode = 2;
    info.mBytes = {{DirectCoupleInfo::kDirectCouple, 1},
                   {DirectCoupleInfo::kHseMode, kSemaphoreMode}};
  }
  result.mRawSections.emplace_back(zuna::kDirectCoupleSection, ToBytes(info));
}

}  // namespace quiren
