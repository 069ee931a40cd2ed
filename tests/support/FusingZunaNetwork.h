#pragma once

#include "tests/support/RandomZunaNetwork.h"

namespace quiren::test {

// Random networks of layers that ZUNA 3.0 can fuse: it computes several of them tile by tile, and
// keeps the data between them on the chip. Many images are large enough to need several tiles.
//
// `draw_(low, high)` returns a random number from `low` to `high`. Note() lets later layers read
// the result of a new layer. If ZUNA doesn't support the layer, or its numbers would be too
// inexact, Note() removes it and returns nullptr.
class FusingZunaNetwork : public RandomZunaNetwork {
 public:
  explicit FusingZunaNetwork(uint32_t seed)
      : RandomZunaNetwork(Empty(), seed, compiler::TargetId::ZUNA_3_0, Purpose::kNumbers) {
    for (uint32_t i = draw_(1, 2); i != 0; --i) {
      constexpr uint32_t kChannels[] = {1, 3, 4, 8, 16, 16, 24, 32, 64};
      // One image in most cases, else three.
      tensors_.push_back(AddInput({draw_(0, 5) ? 1 : 3u, DrawExtent(), DrawExtent(),
                                   kChannels[draw_(0, std::size(kChannels) - 1)]}));
    }
    for (uint32_t i = draw_(2, 6); i != 0; --i) Add(draw_(0, 11), Pick());
    AddOutputs();
  }

 private:
  // Returns a number of rows or columns.
  uint32_t DrawExtent() { return draw_(0, 1) ? draw_(16, 64) : draw_(3, 20); }

  // Adds layers that read `x`. `pattern`, from 0 to 11, chooses how they are connected.
  void Add(uint32_t pattern, Tensor* x) {
    const Dimensions dims = x->shape.dims();
    switch (pattern) {
      case 0:  // a chain of convolutions
      case 1:
        AddConvolutions(x, draw_(2, 5));
        return;
      case 2:  // x + f(x)
      case 3:
        if (Tensor* y = AddConvolutions(x, draw_(1, 3))) CombineWithMiddle(x, y);
        return;
      case 4: {  // x · sigmoid(x)
        Tensor* y = Note(ZunaGraph::Add<qir::SigmoidLayer>({x}));
        if (y) Note(ZunaGraph::Add<qir::ElementWiseMulLayer>(InAnyOrder(x, y)));
        return;
      }
      case 5: {  // x · g(mean of x)
        Tensor* y = Note(Pool<qir::AvgPool2DLayer>(x, {dims[1], dims[2]}));
        for (uint32_t i = draw_(1, 2); y && i != 0; --i) {
          y = Note(AddConvolution<qir::Conv2DLayer>(y, i == 1 ? dims[3] : draw_(4, 16), {1, 1}));
        }
        if (y && draw_(0, 1)) y = Note(ZunaGraph::Add<qir::SigmoidLayer>({y}));
        if (y) Note(ZunaGraph::Add<qir::ElementWiseMulLayer>(x->shape, {x, y}));
        return;
      }
      case 6: {  // two results, joined along their channels
        // Both need the same rows and columns. `b` can be `x` itself.
        Tensor* a = AddConvolutions(x, /*count=*/1, /*mayCut=*/false);
        Tensor* b = AddConvolutions(x, /*count=*/draw_(0, 1), /*mayCut=*/false);
        if (!a || !b) return;
        qir::Shape both = a->shape;
        both[3] += b->shape[3];
        a = Note(ZunaGraph::Add<qir::ConcatLayer>(both, InAnyOrder(a, b), /*axis=*/3u));
        if (a) AddConvolutions(a, 1);
        return;
      }
      case 7: {  // several readers of different parts
        Tensor* y = AddConvolutions(x, 1);
        for (uint32_t i = draw_(1, 3); y && i != 0; --i) {
          Tensor* part = Note(AddSlice(y));
          if (part) AddConvolutions(part, 1);
        }
        return;
      }
      case 8:  // convolutions of a resized image
        if (Tensor* y = Note(Resize(x))) AddConvolutions(y, draw_(1, 2));
        return;
      case 9:  // a convolution with groups, a dilated one or a transposed one, then another
        if (Tensor* y = Note(AddRareConvolution(x, DrawWindow()))) AddConvolutions(y, 1);
        return;
      case 10:  // depth to space or space to depth, twice
        if (Tensor* y = Note(AddBlocks(x))) Note(AddBlocks(y));
        return;
      default:  // a function or a pool, then a convolution
        if (Tensor* y =
                Note(draw_(0, 1) ? AddFunction(x) : Pool<qir::MaxPool2DLayer>(x, DrawWindow())))
          AddConvolutions(y, 1);
    }
  }

  // Returns both tensors, in a random order.
  llvm::SmallVector<Tensor*, 2> InAnyOrder(Tensor* a, Tensor* b) {
    return draw_(0, 1) ? llvm::SmallVector<Tensor*, 2>{a, b} : llvm::SmallVector<Tensor*, 2>{b, a};
  }

  // Adds `count` convolutions, one after the other, some with an activation. Returns the last
  // result, or nullptr if ZUNA can't run one of them, or if it would take too long. `mayCut`:
  // results may have fewer rows and columns than `x`.
  Tensor* AddConvolutions(Tensor* x, uint32_t count, bool mayCut = true) {
    for (; x && count != 0; --count) {
      Window window = draw_(0, 2) ? DrawWindow() : Window{1, 1};
      if (!mayCut || draw_(0, 1)) {  // pad so that the rows and columns stay
        const uint32_t before = (window.height - 1) / 2, after = window.height / 2;
        window.stride = {1, 1};
        window.padding = {before, after, after, before};
      }
      const bool isDepthwise = draw_(0, 2) == 0;
      const uint32_t channels =
          std::min(DrawChannels(), uint32_t{kMostWork / x->shape.GetNumElements()});
      if (channels == 0) return nullptr;
      x = Note(isDepthwise ? AddConvolution<qir::DepthwiseConv2DLayer>(x, x->shape[3], window)
                           : AddConvolution<qir::Conv2DLayer>(x, channels, window));
      if (x && draw_(0, 3) == 0) x = Note(AddFunction(x));
    }
    return x;
  }

  // Adds `y`, which layers have computed from `x`, to the middle of `x`, or subtracts or multiplies
  // the two.
  void CombineWithMiddle(Tensor* x, Tensor* y) {
    const Dimensions &from = x->shape, &to = y->shape;
    if (to[1] > from[1] || to[2] > from[2]) return;
    if (to[3] != from[3]) {
      y = Note(AddConvolution<qir::Conv2DLayer>(y, from[3], {1, 1}));
      if (!y) return;
    }
    if (to[1] != from[1] || to[2] != from[2]) {
      const auto middle = [&](size_t axis) {
        return static_cast<int32_t>((from[axis] - to[axis]) / 2);
      };
      const Dimensions dims{to[0], to[1], to[2], from[3]};
      x = Note(Move<qir::SliceLayer>(
          dims, {x, MakeInts({0, middle(1), middle(2), 0}), MakeInts({dims.begin(), dims.end()})}));
      if (!x) return;
    }
    const auto operands = InAnyOrder(x, y);
    switch (draw_(0, 3)) {
      case 0:
        Note(ZunaGraph::Add<qir::ElementWiseSubLayer>(operands));
        return;
      case 1:
        Note(ZunaGraph::Add<qir::ElementWiseMulLayer>(operands));
        return;
      default:
        Note(ZunaGraph::Add<qir::ElementWiseAddLayer>(operands));
    }
  }

  // Limits a convolution's input elements times its output channels, so that the plain kernels can
  // compute it in a short time.
  static constexpr uint32_t kMostWork = 1 << 21;
};

}  // namespace quiren::test
