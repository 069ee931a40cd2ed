#pragma once

#include <functional>
#include <utility>

#include "qir/Layers.h"

namespace quiren::zuna {

// The pooling engine has two modes. It can move a window over the feature map, or compute a single
// pixel from the whole feature map, which is called global pooling.

// Returns the smallest and the largest window that the engine supports for a layer. If `global` is
// true, these limits apply to the number of pixels in the window, otherwise to each of its extents.
// For a global 3-D pool, they apply to height * width, and separately to the depth.
using PoolingLimits =
    std::function<std::pair<uint32_t, uint32_t>(bool global, const qir::Layer& layer)>;

namespace V1_X {
// Returns the smallest and the largest window that ZUNA 1.5 to 2.1 support, see PoolingLimits.
std::pair<uint32_t, uint32_t> PoolWindowLimits(bool global, const qir::Layer& layer);
}  // namespace V1_X

// Returns whether the layer is a global pooling that the engine can run.
bool IsSupportedGlobalPool2D(const qir::Pool2DBase& layer, const PoolingLimits& getLimits);
bool IsSupportedGlobalPool3D(const qir::Pool3DBase& layer, const PoolingLimits& getLimits);

// Returns whether the engine can move a window with the layer's extents and stride over the feature
// map. Doesn't check the padding.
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

// Return the window, the stride and the padding of a custom pooling, which doesn't store them: the
// window is the whole feature map, the stride is 1, and there is no padding. End the process for
// any other layer.
namespace CustomPooling {
NNSize GetFilterShape(const qir::BackendCustomLayer& layer);
NNSize GetStride(const qir::BackendCustomLayer& layer);
NNPadding GetPadding(const qir::BackendCustomLayer& layer);
}  // namespace CustomPooling

// Returns whether the engine can only run a custom pooling as a global pooling. The window of a
// custom pooling is the whole feature map, and the engine can't move windows that are more than 8
// pixels high or wide.
bool IsCustomPoolingWindowUnsupported(const qir::BackendCustomLayer& layer);

}  // namespace quiren::zuna
