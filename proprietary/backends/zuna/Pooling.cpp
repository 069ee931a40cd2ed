#include "proprietary/backends/zuna/Pooling.h"

#include "common/Log.h"

namespace quiren::zuna {
namespace {

using qir::Dimensions;
using Limits = std::pair<uint32_t, uint32_t>;

constexpr Limits kWindowLimits{1, 8};  // for each extent of a window that moves

bool IsWithin(uint64_t value, Limits limits) {
  return value >= limits.first && value <= limits.second;
}

// Checks the window and the stride along one axis. No stride may skip pixels.
bool CanMoveWindow(uint32_t window, uint32_t stride, Limits limits) {
  return IsWithin(window, limits) && IsWithin(stride, {1, window});
}

void RequireCustomPooling(const qir::BackendCustomLayer& layer, std::string_view getter) {
  if (IsCustomPoolingLayer(layer)) return;
  LogFatal("Undefined {} for BackendCustomLayer: {}", getter, layer.opName);
}

}  // namespace

Limits V1_X::PoolWindowLimits(bool global, const qir::Layer& layer) {
  if (!global) return kWindowLimits;
  return {1, layer.Is<qir::L2Pool2DLayer, qir::L2Pool3DLayer>() ? 1024 : 262144};
}

// Returns whether the pooling engine can run the layer as a global pooling, which computes a single
// pixel from the whole feature map. `getLimits` says how many pixels that may be.
bool IsSupportedGlobalPool2D(const qir::Pool2DBase& layer, const PoolingLimits& getLimits) {
  const qir::Shape& input = layer.GetInput(0)->shape;
  const qir::Shape& output = layer.GetOutput()->shape;
  const auto [width, height] = layer.filterShape;
  const bool coversInput =
      !layer.padding.IsNonZero() && width == input[Dimensions::W] && height == input[Dimensions::H];
  const bool hasSinglePixel = output[Dimensions::H] == 1 && output[Dimensions::W] == 1;
  return coversInput && hasSinglePixel &&
         IsWithin(uint64_t{width} * height, getLimits(/*global=*/true, layer));
}

// The extents of a volume are (batch, depth, height, width, channels).
static llvm::ArrayRef<uint32_t> GetDepthHeightWidth(const Dimensions& dims) {
  return dims.extents().slice(1, 3);
}

// Returns whether the pooling engine can run the layer as a global pooling, which computes a single
// element of each channel from the whole volume.
bool IsSupportedGlobalPool3D(const qir::Pool3DBase& layer, const PoolingLimits& getLimits) {
  const auto& [depth, height, width] = layer.filterShape;
  if (layer.padding != NNPadding3D{}) return false;
  if (!GetDepthHeightWidth(layer.GetInput(0)->shape).equals({depth, height, width})) return false;
  if (!GetDepthHeightWidth(layer.GetOutput()->shape).equals({1, 1, 1})) return false;

  // The engine limits how many pixels a slice of the volume has, and how many slices there are.
  const Limits limits = getLimits(/*global=*/true, layer);
  const uint64_t pixelsOfSlice = uint64_t{height} * width, slices = depth;
  return IsWithin(pixelsOfSlice, limits) && IsWithin(slices, limits);
}

bool IsSupportedPool2DWindow(const qir::Pool2DBase& layer, const PoolingLimits& getLimits) {
  const Limits limits = getLimits(/*global=*/false, layer);
  return CanMoveWindow(layer.filterShape.height, layer.stride.height, limits) &&
         CanMoveWindow(layer.filterShape.width, layer.stride.width, limits);
}

bool IsSupportedPool3DWindow(const qir::Pool3DBase& layer, const PoolingLimits& getLimits) {
  const Limits limits = getLimits(/*global=*/false, layer);
  return CanMoveWindow(layer.filterShape.depth, layer.stride.depth, limits) &&
         CanMoveWindow(layer.filterShape.height, layer.stride.height, limits) &&
         CanMoveWindow(layer.filterShape.width, layer.stride.width, limits);
}

bool IsGlobalOnlyPooling(const qir::Pool2DBase& layer, const PoolingLimits& getLimits) {
  return !IsSupportedPool2DWindow(layer, getLimits) && IsSupportedGlobalPool2D(layer, getLimits);
}

bool IsCustomPoolingLayer(const qir::BackendCustomLayer& layer) {
  return layer.opName == "Recip2DSum" || layer.opName == "RecipSqrtOf2DMean";
}

bool IsGlobalPooling(const qir::Layer& layer, const PoolingLimits& getLimits) {
  if (const auto* custom = layer.As<qir::BackendCustomLayer>()) {
    return IsCustomPoolingLayer(*custom);
  }
  const auto* pool = layer.As<qir::Pool2DBase>();
  return pool && IsSupportedGlobalPool2D(*pool, getLimits);
}

NNSize CustomPooling::GetFilterShape(const qir::BackendCustomLayer& layer) {
  RequireCustomPooling(layer, "GetFilterShape");
  const Dimensions& dims = layer.GetInput(0)->shape;
  return {dims[Dimensions::W], dims[Dimensions::H]};
}

NNSize CustomPooling::GetStride(const qir::BackendCustomLayer& layer) {
  RequireCustomPooling(layer, "GetStride");
  return {1, 1};
}

NNPadding CustomPooling::GetPadding(const qir::BackendCustomLayer& layer) {
  RequireCustomPooling(layer, "GetPadding");
  return {};
}

bool IsCustomPoolingWindowUnsupported(const qir::BackendCustomLayer& layer) {
  const auto [width, height] = CustomPooling::GetFilterShape(layer);
  const auto [strideWidth, strideHeight] = CustomPooling::GetStride(layer);
  return !CanMoveWindow(height, strideHeight, kWindowLimits) ||
         !CanMoveWindow(width, strideWidth, kWindowLimits);
}

}  // namespace quiren::zuna
