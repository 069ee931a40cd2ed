#pragma once

#include "proprietary/backends/zuna/FullyConnected.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

namespace quiren::zuna::V1_X {

// Returns whether the convolution can run as a fully connected layer, provided that this layer
// fits the accelerator's buffers. The window must cover the whole input; IsFullWindowConv has the
// further conditions.
inline bool IsFullyConnectedLikeConv(compiler::TargetId::Kind target,
                                     const qir::Conv2DBase& layer) {
  const qir::Dimensions& filter = layer.GetInput(1)->shape;
  const bool hasOnePixel = filter[qir::Dimensions::H] == 1 && filter[qir::Dimensions::W] == 1;
  // A fully connected layer reads its input as a single pixel. ZUNA 1.5 can only combine several
  // pixels into one if they have fewer than 65,536 elements together. IsFullWindowConv returns
  // false for an input of `limit` or more elements.
  const bool isLimited = target == compiler::TargetId::ZUNA_1_5 && !hasOnePixel;
  return IsFullWindowConv(layer, /*limit=*/isLimited ? 65'536 : 1'048'575);
}

// A fully connected layer reads its input as pixels that have as many channels as the filter.
// Returns whether the accelerator can do that. If the input has another number of channels than the
// filter, ZUNA 1.5 and 1.7 need more than 4 channels in both.
inline bool IsFullyConnectedReshapeSupported(compiler::TargetId::Kind target,
                                             const qir::FullyConnectedLayer& layer) {
  const uint32_t channels = layer.GetInput(0)->shape.Back();
  const uint32_t neededChannels = layer.GetInput(1)->shape[1];
  return target >= compiler::TargetId::ZUNA_2_0 || neededChannels == channels ||
         (channels > 4 && neededChannels > 4);
}

}  // namespace quiren::zuna::V1_X
