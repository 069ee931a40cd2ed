#include "proprietary/backends/DirectCouple.h"

#include "qir/LayerQueries.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "quiren/proprietary/zuna/Sections.h"

namespace quiren {

std::optional<uint32_t> GetPackId(const qir::Graph& graph) {
  return GetConsistentNote(graph, "packId", qir::AnnotationKind::UInt32);
}

void WriteDirectCoupleSection(dla::CompiledResult& result, const CompilerOptions& options,
                              uint32_t packId) {
  using zuna::DirectCoupleInfo;
  if (result.HasSection(zuna::kDirectCoupleSection)) return;
  DirectCoupleInfo info;
  info.mWords = {{DirectCoupleInfo::kL1Size, options.l1Size},
                 {DirectCoupleInfo::kPackGroup, packId}};
  if (options.parsed.Given("direct-couple")) {
    info.mBytes = {{DirectCoupleInfo::kDirectCouple, 1}, {DirectCoupleInfo::kHseMode, 2}};
  }
  result.mRawSections.emplace_back(zuna::kDirectCoupleSection, ToBytes(info));
}

}  // namespace quiren
