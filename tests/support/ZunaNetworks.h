#pragma once

#include <span>

#include "tests/support/ZunaGraph.h"

namespace quiren::test {

// Adds a MobileNet V1 for images of `size` x `size` pixels. The original has 32 channels after its
// first layer, and 13 blocks. With fewer of them, tests take less time.
inline void AddMobileNetV1(ZunaGraph& graph, uint32_t size = 224, uint32_t channels = 32,
                           size_t blocks = 13) {
  const auto convolve = [&]<typename T>(qir::Tensor* x, uint32_t outputs, uint32_t window,
                                        uint32_t stride) {
    const uint32_t after = window == 1 ? 0 : 1, before = window == 1 || stride == 2 ? 0 : 1;
    x = graph.Convolve<T>(x, outputs,
                          {window, window, {stride, stride}, {before, after, after, before}});
    // The convolution gets the type of its activation, as if a caller had described them as one
    // operation.
    x->shape = graph.Type(x->shape, 6);
    return graph.Add<qir::ReLU6Layer>({x});
  };
  // By how much each block multiplies `channels`, and its stride.
  constexpr std::pair<uint32_t, uint32_t> kBlocks[] = {{2, 1},  {4, 2},  {4, 1},  {8, 2},  {8, 1},
                                                       {16, 2}, {16, 1}, {16, 1}, {16, 1}, {16, 1},
                                                       {16, 1}, {32, 2}, {32, 1}};
  qir::Tensor* x = graph.AddInput({1, size, size, 3});
  x = convolve.template operator()<qir::Conv2DLayer>(x, channels, /*window=*/3, /*stride=*/2);
  for (const auto& [factor, stride] : std::span(kBlocks).first(blocks)) {
    x = convolve.template operator()<qir::DepthwiseConv2DLayer>(x, x->shape[3], /*window=*/3,
                                                                stride);
    x = convolve.template operator()<qir::Conv2DLayer>(x, channels * factor, /*window=*/1,
                                                       /*stride=*/1);
  }
  qir::Shape pixel = x->shape;
  pixel[1] = pixel[2] = 1;
  x = graph.Add<qir::AvgPool2DLayer>(pixel, {x}, NNSize{x->shape[2], x->shape[1]}, NNSize{1, 1},
                                     NNPadding{});
  constexpr uint32_t kClasses = 1001;
  x = graph.Convolve<qir::Conv2DLayer>(x, kClasses, {1, 1});
  qir::Shape classes = x->shape;
  classes.SetDimensions({1, kClasses});
  graph.AddOutput(graph.Add<qir::ReshapeLayer>(classes, {x}));
}

// Adds a convolution of 3 x 3 pixels and a ReLU for each element of `channels`, which is the number
// of its output channels. Images keep their height and width.
inline void AddConvolutionChain(ZunaGraph& network, const qir::Dimensions& input,
                                llvm::ArrayRef<uint32_t> channels) {
  qir::Tensor* x = network.AddInput(input);
  for (const uint32_t count : channels) {
    x = network.Convolve<qir::Conv2DLayer>(x, count, {3, 3, {1, 1}, {1, 1, 1, 1}});
    x = network.Add<qir::ReLULayer>({x});
  }
  network.AddOutput(x);
}

// Adds a U-Net. It halves the height and width of an image several times, and then doubles them
// again as often. Each time it doubles them, it joins the result with the image that had the same
// size on the way down.
inline void AddUNet(ZunaGraph& network) {
  const auto convolve = [&](qir::Tensor* x, uint32_t channels) {
    for (int i = 0; i < 2; ++i) {
      x = network.Convolve<qir::Conv2DLayer>(x, channels, {3, 3, {1, 1}, {1, 1, 1, 1}});
      x = network.Add<qir::ReLULayer>({x});
    }
    return x;
  };
  qir::Tensor* x = convolve(network.AddInput({1, 256, 256, 4}), 32);
  std::vector<qir::Tensor*> largerImages;
  for (uint32_t channels = 64; channels <= 256; channels *= 2) {
    largerImages.push_back(x);
    x = convolve(network.Pool<qir::MaxPool2DLayer>(x, {2, 2, {2, 2}}), channels);
  }
  while (!largerImages.empty()) {
    qir::Tensor* before = largerImages.back();
    largerImages.pop_back();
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

// Adds seven convolutions of an image with 360 x 640 pixels. Tests measure planners by this
// network.
inline void AddSevenConvolutions(ZunaGraph& network) {
  AddConvolutionChain(network, {1, 360, 640, 4}, {32, 32, 32, 32, 32, 32, 16});
}

}  // namespace quiren::test
