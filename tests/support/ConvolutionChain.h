#pragma once

#include "tests/support/ZunaGraph.h"

namespace quiren::test {

// So many convolutions 3 x 3, each with a ReLU, on pictures that keep their extents.
inline void AddConvolutionChain(ZunaGraph& network, const qir::Dimensions& input,
                                llvm::ArrayRef<uint32_t> channels) {
  qir::Tensor* x = network.AddInput(input);
  for (const uint32_t count : channels) {
    x = network.Convolve<qir::Conv2DLayer>(x, count, {3, 3, {1, 1}, {1, 1, 1, 1}});
    x = network.Add<qir::ReLULayer>({x});
  }
  network.AddOutput(x);
}

// What planners are measured by: 360 x 640 pixels through seven convolutions.
inline void AddSevenConvolutions(ZunaGraph& network) {
  AddConvolutionChain(network, {1, 360, 640, 4}, {32, 32, 32, 32, 32, 32, 16});
}

}  // namespace quiren::test
