#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "proprietary/backends/zuna/AnswerCache.h"
#include "qir/Layer.h"

namespace quiren::zuna::V3_0 {

// A function that tries to compile a layer for ZUNA 3.0. It returns an empty text if that succeeds.
// Otherwise it returns the reason, which must be a string constant.
using FitCheck = std::function<std::string_view(const qir::Layer&)>;

// The results of earlier calls of a FitCheck. To try to compile a layer takes long, and would often
// be repeated: a network can have many layers that are alike, and both the support checker and the
// passes try layers.
using FitCache = AnswerCache<std::string, std::string_view>;

// Returns the key of a layer for the cache. It is a text of all that decides whether the layer can
// be compiled: its kind, its parameters, extents and types, and constants such as axes. The values
// of weights and scales don't matter.
std::string DescribeForFit(const qir::Layer& layer);

// Tells whether a layer can be compiled: returns an empty text if it can, and otherwise the reason
// why it can't. Only tries to compile the layer if the cache doesn't have the answer yet. The cache
// must outlive this object.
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
