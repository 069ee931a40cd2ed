#pragma once

#include <numeric>
#include <random>

#include "tests/support/GraphTest.h"

namespace quiren::test {

using namespace qir;  // NOLINT: all of it is about layers

// A graph thrown together from the layers that the passes of every compilation look for.
class RandomGraph : public GraphTest {
 protected:
  explicit RandomGraph(uint32_t seed) : random_(seed) {}

  uint32_t Pick(uint32_t count) { return random_() % count; }
  // Often the last one: most layers have one reader.
  Tensor* PickTensor() { return Pick(4) ? tensors_.back() : tensors_[Pick(tensors_.size())]; }
  void Keep(Tensor* tensor) { tensors_.push_back(tensor); }

  void AddLayers() {
    Tensor* x = PickTensor();
    const Shape& shape = x->shape;
    const bool isFloat = shape.type == DataType::Float32;
    const bool isPicture = shape.GetRank() == 4 && shape[1] > 1 && shape[2] > 1;
    switch (Pick(11)) {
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
        return isPicture ? AddPaddedPool(x) : void();
      case 7:
        return isPicture && isFloat ? AddPaddedConvolution(x) : void();
      case 8:
        return isFloat && x->IsInput() && normalises_ ? AddNormalisation(x) : void();
      default:
        return isFloat ? AddDifference(x) : void();
    }
  }

  // Both types hold the same numbers, so that nothing is lost on the way.
  virtual Shape PickBytes(const Dimensions& dims) {
    return Pick(2) ? Shape(DataType::UInt8Asymmetric, dims, 0x1p-5f, 128)
                   : Shape(DataType::Int8Asymmetric, dims, 0x1p-5f, 0);
  }

  // Some results are left unread.
  void AddOutputs() {
    for (Tensor* tensor : tensors_) {
      if (tensor->uses.empty() && (graph.outputs.empty() || Pick(8))) AddOutput(tensor);
    }
    ASSERT_TRUE(graph.Verify()) << Print();
  }

  std::mt19937 random_;
  bool normalises_ = true;
  std::vector<Tensor*> tensors_ = {AddInput({1, 4, 5, 3}), AddInput({6, 4})};

 private:
  void AddReshape(Tensor* x) {
    Dimensions dims;
    uint32_t rest = x->shape.GetNumElements();
    for (uint32_t i = Pick(4); i != 0; --i) {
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
    std::swap(order[Pick(order.size())], order[Pick(order.size())]);
    Shape result = x->shape;
    for (size_t i = 0; i < order.size(); ++i) result[i] = x->shape[order[i]];
    Keep(Add<TransposeLayer>(result, {x, MakeInts(order)}));
  }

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

  void AddConversion(Tensor* x) {
    const Shape bytes = PickBytes(x->shape);
    if (x->shape.type == DataType::Float32) return Keep(Add<QuantizeLayer>(bytes, {x}));
    if (Pick(2)) return Keep(Add<RequantizeLayer>(bytes, {x}));
    Keep(Add<DequantizeLayer>({DataType::Float32, x->shape}, {x}));
  }

  Tensor* AddPadding(Tensor* x) {
    Shape result = x->shape;
    std::vector<int32_t> paddings(8);
    for (size_t i = 2; i < 6; ++i) result[i / 2] += paddings[i] = Pick(3);
    return Add<PadLayer>(result, {x, MakePairs(paddings)});
  }

  void AddPaddedPool(Tensor* x) {
    x = AddPadding(x);
    const uint32_t window = std::min({3u, x->shape[1], x->shape[2]});
    Shape result = x->shape;
    for (size_t i : {1, 2}) result[i] -= window - 1;
    const NNSize size{window, window}, stride{1, 1};
    Keep(Pick(2) ? Add<MaxPool2DLayer>(result, {x}, NNSize{size}, NNSize{stride}, NNPadding{})
                 : Add<AvgPool2DLayer>(result, {x}, NNSize{size}, NNSize{stride}, NNPadding{}));
  }

  void AddPaddedConvolution(Tensor* x) {
    Tensor* padded = AddPadding(x);
    const uint32_t stride = 1 + Pick(2), channels = x->shape.Back();
    Shape result = padded->shape;
    for (size_t i : {1, 2}) result[i] = (result[i] - 2) / stride + 1;
    result[3] = 2;
    Keep(Add<Conv2DLayer>(result, {padded, MakeFloats({2, 2, 2, channels}), MakeFloats({2})},
                          NNSize{stride, stride}, NNPadding{}, NNSize{1, 1}));
  }

  // Of the last axis, spelled out.
  void AddNormalisation(Tensor* x) {
    Shape row = x->shape;
    row[row.size() - 1] = 1;
    const auto average = [&](Tensor* y) { return Add<MeanLayer>(row, {y, MakeInts({-1})}, true); };
    Tensor* difference = Add<ElementWiseSubLayer>(x->shape, {x, average(x)});
    Tensor* variance = average(Add<ElementWiseMulLayer>({difference, difference}));
    Tensor* epsilon = context.CreateConstant<float>({DataType::Float32, {1}}, 1e-12f);
    Tensor* factor = Add<RSqrtLayer>({Add<ElementWiseAddLayer>(row, {variance, epsilon})});
    Keep(Add<ElementWiseMulLayer>(x->shape, {difference, factor}));
  }

  // The constant has the innermost axes of x, or nothing but axes of 1, be they more than x has, or
  // brings extents of its own.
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
