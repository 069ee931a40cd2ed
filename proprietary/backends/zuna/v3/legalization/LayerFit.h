#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "proprietary/backends/zuna/AnswerCache.h"
#include "qir/Layer.h"

namespace quiren::zuna::V3_0 {

// Tries to compile a layer for ZUNA 3.0. Returns an empty text if that succeeds, else the reason
// why it doesn't, which must be a string constant.
using FitCheck = std::function<std::string_view(const qir::Layer&)>;

// The answers of earlier trials, which take long. Most layers of a network are like others in it,
// and each is tried by the support checker first and then by the passes.
using FitCache = AnswerCache<std::string, std::string_view>;

// Returns the key of a layer for the cache: everything that the outcome of a trial depends on.
// These are its kind, parameters, extents and types, and constants such as axes, but neither
// weights nor scales.
std::string DescribeForFit(const qir::Layer& layer);

// A trial that looks up its answers in a cache. The cache must outlive it.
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
