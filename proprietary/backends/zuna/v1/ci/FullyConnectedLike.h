#pragma once

#include "proprietary/backends/zuna/FullyConnected.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

namespace quiren::zuna::V1_X {

// Whether the convolution can run as a fully connected layer, which is faster.
inline bool IsFullyConnectedLikeConv(compiler::TargetId::Kind target,
                                     const qir::Conv2DBase& layer) {
  const qir::Dimensions& filter = layer.GetInput(1)->shape;
  const bool hasOnePixel = filter[qir::Dimensions::H] == 1 && filter[qir::Dimensions::W] == 1;
  // ZUNA 1.5 can't take so many pixels for one.
  const bool isNarrow = target == compiler::TargetId::ZUNA_1_5 && !hasOnePixel;
  return IsFullWindowConv(layer, isNarrow ? 65'536 : 1'048'575);
}

// ZUNA 1.5 and 1.7 can't take the pixels of a picture with few channels for one long pixel.
inline bool IsFullyConnectedReshapeSupported(compiler::TargetId::Kind target,
                                             const qir::FullyConnectedLayer& layer) {
  const uint32_t channels = layer.GetInput(0)->shape.Back();
  const uint32_t products = layer.GetInput(1)->shape[1];
  return target >= compiler::TargetId::ZUNA_2_0 || products == channels ||
         (channels > 4 && products > 4);
}

}  // namespace quiren::zuna::V1_X
