/*
 * Looks up the L1 boundary in the graph's annotations, where a null result gives 0.
 */
#include "proprietary/backends/edma/GraphAnnotations.h"

namespace quiren::edma {

uint64_t GetFirstFreeByteOfL1(const qir::Graph& graph) {
  const qir::AnnotationValue* end = graph.annotations.Find("maxCustomVlmEnd");
  return end ? static_cast<int32_t>(end->integer) : 0;
}

}  // namespace quiren::edma
