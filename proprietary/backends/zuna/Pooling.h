#pragma once

#include <functional>
#include <utility>

#include "qir/Layers.h"

namespace quiren::zuna {

// The smallest and the largest window that the pooling engine takes for a layer: the number of its
// elements when it covers the whole picture (`global`), else its height and width.
using PoolingLimits =
    std::function<std::pair<uint32_t, uint32_t>(bool global, const qir::Layer& layer)>;

namespace V1_X {
// Those of ZUNA 1.5 to 2.1.
std::pair<uint32_t, uint32_t> PoolWindowLimits(bool global, const qir::Layer& layer);
}  // namespace V1_X

// Whether the layer makes one pixel of the whole picture, and the engine can.
bool IsSupportedGlobalPool2D(const qir::Pool2DBase& layer, const PoolingLimits& getLimits);
bool IsSupportedGlobalPool3D(const qir::Pool3DBase& layer, const PoolingLimits& getLimits);

// Whether the engine can move the layer's window over the picture.
bool IsSupportedPool2DWindow(const qir::Pool2DBase& layer, const PoolingLimits& getLimits);
bool IsSupportedPool3DWindow(const qir::Pool3DBase& layer, const PoolingLimits& getLimits);

// The first, but not the second: the engine must run in its global mode.
bool IsGlobalOnlyPooling(const qir::Pool2DBase& layer, const PoolingLimits& getLimits);

// Poolings of this backend's own, which always cover the whole picture.
bool IsCustomPoolingLayer(const qir::BackendCustomLayer& layer);

// One of these, or a pool that IsSupportedGlobalPool2D takes.
bool IsGlobalPooling(const qir::Layer& layer, const PoolingLimits& getLimits);

// What such a layer would have as parameters. For any other they end the process.
namespace CustomPooling {
NNSize GetFilterShape(const qir::BackendCustomLayer& layer);
NNSize GetStride(const qir::BackendCustomLayer& layer);
NNPadding GetPadding(const qir::BackendCustomLayer& layer);
}  // namespace CustomPooling

// The engine must run it in its global mode.
bool IsCustomPoolingWindowUnsupported(const qir::BackendCustomLayer& layer);

}  // namespace quiren::zuna
