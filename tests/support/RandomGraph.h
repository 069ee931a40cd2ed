#pragma once

#include <numeric>
#include <random>

#include "tests/support/GraphTest.h"

namespace quiren::test {

using namespace qir;  // NOLINT: all of it is about layers

// A base for tests of passes that makes random graphs, of the layers that the passes look for:
//
//   for (int i = 0; i < 12; ++i) AddLayers();
//   AddOutputs();
//   RunAndCompare(SomePass());
class RandomGraph : public GraphTest {
 protected:
  explicit RandomGraph(uint32_t seed) : random_(seed) {}

  // Returns a random number below `count`.
  uint32_t Pick(uint32_t count) { return random_() % count; }
  // Returns a tensor for the next layer to read. Often that is the last one, so that most tensors
  // have a single reader.
  Tensor* PickTensor() { return Pick(4) ? tensors_.back() : tensors_[Pick(tensors_.size())]; }
  // Lets later layers read the tensor.
  void Keep(Tensor* tensor) { tensors_.push_back(tensor); }

  // Adds a few layers of a random kind. Adds none if they can't read the tensor that was picked.
  void AddLayers() {
    Tensor* x = PickTensor();
    const Shape& shape = x->shape;
    const bool isFloat = shape.type == DataType::Float32;
    const bool isImage =
        shape.GetRank() == 4 && shape[Dimensions::H] > 1 && shape[Dimensions::W] > 1;
    switch (Pick(14)) {
      case 0:
        return Keep(Add<ReLULayer>({x}));
      case 1:
        return Keep(Add<IdentityLayer>({x}));
      case 2:
        return AddReshape(x);
      case 3:
        return AddTranspose(x);
      case 4:
        return AddSlice(x);
      case 5:
        return AddConversion(x);
      case 6:
        return isImage ? AddPaddedPool(x) : void();
      case 7:
        return isImage && isFloat ? AddPaddedConvolution(x) : void();
      case 8:
        return isFloat && x->IsInput() && normalises_ ? AddNormalisation(x) : void();
      case 9:  // with a slope for each channel, or one for all
        return isFloat ? Keep(Add<PReluLayer>({x, MakeFloats({Pick(2) ? shape.Back() : 1})}))
                       : void();
      case 10:
        return isFloat ? AddSum(x) : void();
      case 11:
        return AddTwice(x);
      default:
        return isFloat ? AddDifference(x) : void();
    }
  }

  // Returns a random 8-bit type. All of these types hold the same numbers, from -4 to almost 4 in
  // steps of 1/32, so that converting from one to another loses nothing.
  virtual Shape PickBytes(const Dimensions& dims) {
    if (Pick(2)) return Shape(DataType::UInt8Asymmetric, dims, 0x1p-5f, 128);
    return Shape(Pick(2) ? DataType::Int8Asymmetric : DataType::Int8Symmetric, dims, 0x1p-5f, 0);
  }

  // Makes outputs of the tensors that no layer reads, but for a few.
  void AddOutputs() {
    for (Tensor* tensor : tensors_) {
      if (tensor->uses.empty() && (graph.outputs.empty() || Pick(8))) AddOutput(tensor);
    }
    ASSERT_TRUE(graph.Verify()) << Print();
  }

  std::mt19937 random_;
  bool normalises_ = true;  // whether AddLayers may add normalisations
  // What later layers can read: at first two inputs, an image and a matrix.
  std::vector<Tensor*> tensors_ = {AddInput({1, 5, 4, 6}), AddInput({6, 4})};

 private:
  // Gives `x` up to five random extents from 1 to 4, and a last one for the rest of its elements.
  void AddReshape(Tensor* x) {
    Dimensions dims;
    uint32_t rest = x->shape.GetNumElements();
    for (uint32_t i = Pick(6); i != 0; --i) {
      const uint32_t extent = 1 + Pick(4);
      if (rest % extent != 0) continue;
      dims.push_back(extent);
      rest /= extent;
    }
    dims.push_back(rest);
    Keep(Add<ReshapeLayer>({x->shape.type, dims, x->shape.quant}, {x}));
  }

  void AddTranspose(Tensor* x) {
    std::vector<int32_t> order(x->shape.GetRank());
    std::iota(order.begin(), order.end(), 0);
    std::shuffle(order.begin(), order.end(), random_);
    Shape result = x->shape;
    for (size_t i = 0; i < order.size(); ++i) result[i] = x->shape[order[i]];
    Keep(Add<TransposeLayer>(result, {x, MakeInts(order)}));
  }

  // Joins `x` with itself.
  void AddTwice(Tensor* x) {
    Shape result = x->shape;
    const uint32_t axis = Pick(result.GetRank());
    result[axis] *= 2;
    Keep(Add<ConcatLayer>(result, {x, x}, axis));
  }

  // Cuts off the beginning of some axes, and takes only every second element of some.
  void AddSlice(Tensor* x) {
    Shape result = x->shape;
    std::vector<int32_t> begin, strides;
    for (uint32_t& extent : result) {
      begin.push_back(Pick(4) ? 0 : Pick(extent));
      strides.push_back(Pick(4) ? 1 : 2);
      extent = (extent - begin.back() - 1) / strides.back() + 1;
    }
    Keep(Add<StridedSliceLayer>(result, {x, MakeInts(begin), MakeInts(strides)}));
  }

  // Converts floats to a random 8-bit type, and 8-bit numbers to such a type or to floats.
  void AddConversion(Tensor* x) {
    const Shape bytes = PickBytes(x->shape);
    if (x->shape.type == DataType::Float32) return Keep(Add<QuantizeLayer>(bytes, {x}));
    if (Pick(2)) return Keep(Add<RequantizeLayer>(bytes, {x}));
    Keep(Add<DequantizeLayer>({DataType::Float32, x->shape}, {x}));
  }

  // Pads an image by up to two rows or columns on each side.
  Tensor* AddPadding(Tensor* x) {
    Shape result = x->shape;
    // Two numbers for each axis: the padding before and after it. The numbers for height and width
    // have the indices 2 to 5.
    std::vector<int32_t> paddings(8);
    for (size_t i = 2; i < 6; ++i) result[i / 2] += paddings[i] = Pick(3);
    return Add<PadLayer>(result, {x, MakePairs(paddings)});
  }

  struct Window {
    NNSize size, stride;
    NNPadding padding;
  };
  // Returns a random window for an image with the extents of `result`, and changes these to the
  // extents of the layer's result. Some windows have padding of their own.
  Window PickWindow(Shape& result) {
    uint32_t &height = result[Dimensions::H], &width = result[Dimensions::W];
    const NNSize size{.width = 1 + Pick(std::min(3u, width)),
                      .height = 1 + Pick(std::min(3u, height))};
    const NNSize stride{.width = 1 + Pick(2), .height = 1 + Pick(2)};
    NNPadding padding;
    if (Pick(4) == 0) {
      padding = {Pick(size.height), Pick(size.width), Pick(size.height), Pick(size.width)};
    }
    height = (height + padding.top + padding.bottom - size.height) / stride.height + 1;
    width = (width + padding.left + padding.right - size.width) / stride.width + 1;
    return {size, stride, padding};
  }

  void AddPaddedPool(Tensor* x) {
    if (x->shape.type == DataType::Float32 && Pick(2)) x = Add<ReLULayer>({x});
    x = AddPadding(x);
    Shape result = x->shape;
    auto [size, stride, padding] = PickWindow(result);
    Keep(Pick(2) ? Add<MaxPool2DLayer>(result, {x}, size, stride, padding)
                 : Add<AvgPool2DLayer>(result, {x}, size, stride, padding));
  }

  void AddPaddedConvolution(Tensor* x) {
    Tensor* padded = AddPadding(x);
    Shape result = padded->shape;
    auto [size, stride, padding] = PickWindow(result);
    constexpr uint32_t kFilters = 2;
    result[Dimensions::C] = kFilters;
    Tensor* filter = MakeFloats({kFilters, size.height, size.width, x->shape.Back()});
    Tensor* bias = MakeFloats({kFilters});
    Keep(Add<Conv2DLayer>(result, {padded, filter, bias}, stride, padding,
                          /*dilationRate=*/NNSize{1, 1}));
  }

  // Adds a normalisation of the last axis, made of simple layers. RewritePatternPass looks for
  // such groups.
  void AddNormalisation(Tensor* x) {
    Shape row = x->shape;
    row[row.size() - 1] = 1;
    const auto average = [&](Tensor* y) {
      return Add<MeanLayer>(row, {y, MakeInts({-1})}, /*keepDims=*/true);
    };
    Tensor* difference = Add<ElementWiseSubLayer>(x->shape, {x, average(x)});
    Tensor* variance = average(Add<ElementWiseMulLayer>({difference, difference}));
    Tensor* epsilon = context.CreateConstant<float>({DataType::Float32, {1}}, 1e-12f);
    Tensor* factor = Add<RSqrtLayer>({Add<ElementWiseAddLayer>(row, {variance, epsilon})});
    Keep(Add<ElementWiseMulLayer>(x->shape, {difference, factor}));
  }

  // Sums the elements along a random axis, which then has the extent 1.
  void AddSum(Tensor* x) {
    Shape result = x->shape;
    const uint32_t axis = Pick(result.size());
    result[axis] = 1;
    Keep(Add<SumLayer>(result, {x, MakeInts({static_cast<int32_t>(axis)})}, /*keepDims=*/true));
  }

  // Subtracts a constant from `x`, or `x` from a constant. The constant has
  //   0: the last axes of `x`,
  //   1: only extents of 1, and perhaps more axes than `x`,
  //   2: the extents of `x`, but 2 in place of each 1.
  void AddDifference(Tensor* x) {
    Dimensions result = x->shape, other = result;
    switch (Pick(3)) {
      case 0:
        other = Dimensions(result.extents().take_back(1 + Pick(result.size())));
        break;
      case 1:
        other = Dimensions(std::vector<uint32_t>(Pick(6), 1));
        if (other.size() > result.size()) {
          result = other;
          std::copy(x->shape.begin(), x->shape.end(), result.end() - x->shape.size());
        }
        break;
      default:
        for (uint32_t& extent : other) extent = extent == 1 ? 2 : extent;
        result = other;
    }
    Tensor* constant =
        Pick(2) ? context.CreateFilledConstant({DataType::Float32, other}, 2) : MakeFloats(other);
    if (Pick(2)) std::swap(x, constant);
    Keep(Add<ElementWiseSubLayer>({DataType::Float32, result}, {x, constant}));
  }
};

}  // namespace quiren::test
