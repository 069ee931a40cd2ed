#pragma once

#include <functional>
#include <utility>

#include "qir/Layers.h"

namespace quiren::zuna {

// The smallest and the largest window that the pooling engine takes for a layer: the number of its
// elements when it covers the whole picture (`global`), else its height and width.
using PoolingLimits =
    std::function<std::pair<uint32_t, uint32_t>(bool global, const qir::Layer& layer)>;

// Whether the layer makes one pixel of the whole picture, and the engine can.
bool IsSupportedGlobalPool2D(const qir::Pool2DBase& layer, const PoolingLimits& getLimits);

// Poolings of this backend's own, which always cover the whole picture.
bool IsCustomPoolingLayer(const qir::BackendCustomLayer& layer);

}  // namespace quiren::zuna
