#pragma once

#include <span>

#include "tests/support/ZunaGraph.h"

namespace quiren::test {

// MobileNet V1 for pictures of this size, with so many channels in place of 32 at its start, and
// the first so many of its 13 blocks.
inline void AddMobileNetV1(ZunaGraph& graph, uint32_t size = 224, uint32_t channels = 32,
                           size_t blocks = 13) {
  const auto convolve = [&]<typename T>(qir::Tensor* x, uint32_t outputs, uint32_t window,
                                        uint32_t stride) {
    const uint32_t after = window == 1 ? 0 : 1, before = window == 1 || stride == 2 ? 0 : 1;
    x = graph.Convolve<T>(x, outputs,
                          {window, window, {stride, stride}, {before, after, after, before}});
    // Both have the type of a caller's convolution with this activation.
    x->shape = graph.Type(x->shape, 6);
    return graph.Add<qir::ReLU6Layer>({x});
  };
  constexpr std::pair<uint32_t, uint32_t> kBlocks[] = {{2, 1},  {4, 2},  {4, 1},  {8, 2},  {8, 1},
                                                       {16, 2}, {16, 1}, {16, 1}, {16, 1}, {16, 1},
                                                       {16, 1}, {32, 2}, {32, 1}};
  qir::Tensor* x = graph.AddInput({1, size, size, 3});
  x = convolve.template operator()<qir::Conv2DLayer>(x, channels, 3, 2);
  for (const auto& [factor, stride] : std::span(kBlocks).first(blocks)) {
    x = convolve.template operator()<qir::DepthwiseConv2DLayer>(x, x->shape[3], 3, stride);
    x = convolve.template operator()<qir::Conv2DLayer>(x, channels * factor, 1, 1);
  }
  qir::Shape pixel = x->shape;
  pixel[1] = pixel[2] = 1;
  x = graph.Add<qir::AvgPool2DLayer>(pixel, {x}, NNSize{x->shape[2], x->shape[1]}, NNSize{1, 1},
                                     NNPadding{});
  x = graph.Convolve<qir::Conv2DLayer>(x, 1001, {1, 1});
  qir::Shape classes = x->shape;
  classes.SetDimensions({1, 1001});
  graph.AddOutput(graph.Add<qir::ReshapeLayer>(classes, {x}));
}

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

// Half the height and width four times, with twice the channels, then back: what was there before
// is added to what comes up again.
inline void AddUNet(ZunaGraph& network) {
  const auto convolve = [&](qir::Tensor* x, uint32_t channels) {
    for (int i = 0; i < 2; ++i) {
      x = network.Convolve<qir::Conv2DLayer>(x, channels, {3, 3, {1, 1}, {1, 1, 1, 1}});
      x = network.Add<qir::ReLULayer>({x});
    }
    return x;
  };
  qir::Tensor* x = convolve(network.AddInput({1, 256, 256, 4}), 32);
  std::vector<qir::Tensor*> pictures;
  for (uint32_t channels = 64; channels <= 256; channels *= 2) {
    pictures.push_back(x);
    x = convolve(network.Pool<qir::MaxPool2DLayer>(x, {2, 2, {2, 2}}), channels);
  }
  while (!pictures.empty()) {
    qir::Tensor* before = pictures.back();
    pictures.pop_back();
    const uint32_t channels = before->shape[3];
    qir::Shape larger = x->shape;
    larger.SetDimensions({1, before->shape[1], before->shape[2], x->shape[3]});
    x = network.Add<qir::ResizeLayer>(larger, {x}, qir::ResizeMode::kNearest, false, false);
    x = network.Convolve<qir::Conv2DLayer>(x, channels, {1, 1});
    x->shape.quant = before->shape.quant;
    larger.SetDimensions({1, before->shape[1], before->shape[2], 2 * channels});
    larger.quant = x->shape.quant;
    x = convolve(network.Add<qir::ConcatLayer>(larger, {before, x}, 3u), channels);
  }
  network.AddOutput(x);
}

// What planners are measured by: 360 x 640 pixels through seven convolutions.
inline void AddSevenConvolutions(ZunaGraph& network) {
  AddConvolutionChain(network, {1, 360, 640, 4}, {32, 32, 32, 32, 32, 32, 16});
}

}  // namespace quiren::test
