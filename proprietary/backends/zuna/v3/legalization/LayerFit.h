#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "proprietary/backends/zuna/AnswerCache.h"
#include "qir/Layer.h"

namespace quiren::zuna::V3_0 {

// Tries a layer, and answers what is against it, or nothing when ZUNA 3.0 runs it. The text must be
// a constant of the program.
using FitCheck = std::function<std::string_view(const qir::Layer&)>;

// Answers to such trials, which take long. Most layers of a network are like others of it, and each
// is asked about by the support checker first, then by the passes.
using FitCache = AnswerCache<std::string, std::string_view>;

// All that the outcome of a trial depends on: kind, parameters, extents and types, but no weights
// and no scales.
std::string DescribeForFit(const qir::Layer& layer);

// The trial with its memory, which must outlive it.
class LayerFit {
 public:
  LayerFit(FitCheck check, FitCache& cache) : check_(std::move(check)), cache_(&cache) {}

  std::string_view operator()(const qir::Layer& layer) const {
    return cache_->Get(DescribeForFit(layer), [&] { return check_(layer); });
  }

 private:
  FitCheck check_;
  FitCache* cache_;
};

}  // namespace quiren::zuna::V3_0
