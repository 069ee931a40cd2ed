/*
 * Reads one graph annotation afresh on each call, so later changes to it count.
 */
#include "proprietary/backends/edma/GraphNotes.h"

namespace quiren::edma {

uint64_t GetCustomVlmEnd(const qir::Graph& graph) {
  const qir::AnnotationValue* note = graph.annotations.Find("maxCustomVlmEnd");
  return note ? static_cast<int32_t>(note->integer) : 0;
}

}  // namespace quiren::edma
