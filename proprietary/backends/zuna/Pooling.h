#pragma once

#include <functional>
#include <utility>

#include "qir/Layers.h"

namespace quiren::zuna {

// The pooling engine has two modes. It can move a window over the feature map, or compute a single
// pixel from the whole feature map, which is called global pooling.

// Returns the smallest and the largest window that the engine takes for a layer. If `global`, they
// limit the number of pixels in the window, else each of its extents. A global 3-D pool has the
// limits for height * width, and again for the depth.
using PoolingLimits =
    std::function<std::pair<uint32_t, uint32_t>(bool global, const qir::Layer& layer)>;

namespace V1_X {
// Returns the limits of ZUNA 1.5 to 2.1.
std::pair<uint32_t, uint32_t> PoolWindowLimits(bool global, const qir::Layer& layer);
}  // namespace V1_X

// Returns whether the layer is a global pooling that the engine can run.
bool IsSupportedGlobalPool2D(const qir::Pool2DBase& layer, const PoolingLimits& getLimits);
bool IsSupportedGlobalPool3D(const qir::Pool3DBase& layer, const PoolingLimits& getLimits);

// Returns whether the engine can move the layer's window over the feature map.
bool IsSupportedPool2DWindow(const qir::Pool2DBase& layer, const PoolingLimits& getLimits);
bool IsSupportedPool3DWindow(const qir::Pool3DBase& layer, const PoolingLimits& getLimits);

// Returns whether the engine can run the layer as a global pooling, but not with a moving window.
bool IsGlobalOnlyPooling(const qir::Pool2DBase& layer, const PoolingLimits& getLimits);

// Returns whether the layer is a pooling that only this backend has ("Recip2DSum" and
// "RecipSqrtOf2DMean"). Such a layer always covers the whole feature map.
bool IsCustomPoolingLayer(const qir::BackendCustomLayer& layer);

// Returns whether the layer pools the whole feature map: it is a pooling that only this backend
// has, or a pool that IsSupportedGlobalPool2D accepts.
bool IsGlobalPooling(const qir::Layer& layer, const PoolingLimits& getLimits);

// Custom poolings store no window, stride or padding. These functions return what they would be,
// and end the process for any other layer.
namespace CustomPooling {
NNSize GetFilterShape(const qir::BackendCustomLayer& layer);
NNSize GetStride(const qir::BackendCustomLayer& layer);
NNPadding GetPadding(const qir::BackendCustomLayer& layer);
}  // namespace CustomPooling

// Returns whether the engine can't move a window as large as the layer's feature map, so that it
// must run the layer as a global pooling.
bool IsCustomPoolingWindowUnsupported(const qir::BackendCustomLayer& layer);

}  // namespace quiren::zuna
