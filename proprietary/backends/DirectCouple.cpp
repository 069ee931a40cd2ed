#include "proprietary/backends/DirectCouple.h"

#include "common/Log.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "quiren/proprietary/zuna/Sections.h"

namespace quiren::zuna {

std::optional<uint32_t> GetConsistentAttr(const qir::Graph& graph, std::string_view name) {
  const qir::AnnotationKey key = graph.GetContext().InternString(name);
  std::optional<uint32_t> value;
  for (const qir::Layer& layer : graph) {
    const qir::AnnotationValue* note = layer.annotations.Find(key);
    if (!note) continue;
    if (note->kind != qir::AnnotationKind::UInt32) {
      LogWarning("Failed to assert {} to be a quiren::qir::AttrUint32", name);
      return std::nullopt;
    }
    const auto own = static_cast<uint32_t>(note->integer);
    if (value.value_or(own) != own) {
      LogWarning("{} has inconsistent values in graph", name);
      return std::nullopt;
    }
    value = own;
  }
  return value;
}

void WriteDirectCoupleSection(dla::CompiledResult& result, const CompilerOptions& options,
                              uint32_t packId) {
  if (result.HasSection(kDirectCoupleSection)) return;
  DirectCoupleInfo info;
  info.mWords = {{DirectCoupleInfo::kL1Size, options.l1Size},
                 {DirectCoupleInfo::kPackGroup, packId}};
  if (options.parsed.Given("direct-couple")) {
    info.mBytes = {{DirectCoupleInfo::kDirectCouple, 1}, {DirectCoupleInfo::kHseMode, 2}};
  }
  result.mRawSections.emplace_back(kDirectCoupleSection, ToBytes(info));
}

}  // namespace quiren::zuna
