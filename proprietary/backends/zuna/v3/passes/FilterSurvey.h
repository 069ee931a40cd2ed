#pragma once

#include <future>
#include <map>

#include "qir/Graph.h"

namespace quiren::zuna::V3_0 {

// Which filters are worth compressing: those in which leaving out the most frequent value saves
// more than it costs to tell where it was. Other threads look at those of a graph while it becomes
// flows.
class FilterSurvey {
 public:
  FilterSurvey() = default;  // of no graph
  explicit FilterSurvey(const qir::Graph& graph);

  bool IsWorthCompressing(const qir::Shape& filter, llvm::ArrayRef<uint8_t> weights) const;

 private:
  using Verdicts = std::map<std::pair<const void*, size_t>, bool>;  // by place and size

  std::shared_future<Verdicts> verdicts_;
};

}  // namespace quiren::zuna::V3_0
