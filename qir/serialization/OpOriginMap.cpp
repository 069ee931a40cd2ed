#include "qir/serialization/OpOriginMap.h"

#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/CompiledResult.h"

namespace quiren::platforms {

void WriteOpOriginSection(dla::CompiledResult& result, const OpOriginMap& origins) {
  if (result.HasSection(SectionRecord::kOpOrigins)) return;
  result.mRawSections.emplace_back(SectionRecord::kOpOrigins, ToBytes(origins));
}

}  // namespace quiren::platforms
