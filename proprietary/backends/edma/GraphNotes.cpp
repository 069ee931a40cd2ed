#include "proprietary/backends/edma/GraphNotes.h"

namespace quiren::edma {

uint64_t GetCustomVlmEnd(const qir::Graph& graph) {
  const qir::AnnotationKey key = graph.GetContext().InternString("maxCustomVlmEnd");
  const qir::AnnotationValue* note = graph.annotations.Find(key);
  return note ? static_cast<int32_t>(note->integer) : 0;
}

}  // namespace quiren::edma
