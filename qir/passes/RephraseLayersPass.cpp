#include <numeric>

#include "qir/LayerQueries.h"
#include "qir/LayerVisitor.h"
#include "qir/Rewrite.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

using Ints = llvm::SmallVector<int32_t, 4>;

// Targets differ in the forms that they take an operation in: rows but no pictures, slices but no
// splits. A visit says one kind of layer in other words, if it can.
class Rephraser : public LayerVisitor {
 public:
  explicit Rephraser(Graph& graph) : builder_(graph) {}

  llvm::SmallVector<Tensor*, 1> results;  // one for each of the layer's

  void VisitLayer(const Layer&) override {}

  // Weights with a scale for each result are the filter of a convolution, whose pixels are the
  // rows.
  void VisitFullyConnectedLayer(const FullyConnectedLayer& layer) override {
    Tensor* weights = layer.GetInput(1);
    if (!weights->IsConstant() || !layer.UsePerChannelQuant()) return;
    const Shape& result = layer.GetOutput()->shape;
    const uint32_t channels = weights->shape[0], rows = result.GetNumElements() / channels;
    Tensor* image = Reshape(builder_, layer.GetInput(0), {1, rows, 1, weights->shape[1]});
    Tensor* filter = Reshape(builder_, weights, {channels, 1, 1, weights->shape[1]});
    Finish(builder_.Create<Conv2DLayer>(WithDims(result, {1, rows, 1, channels}),
                                        {image, filter, layer.GetInput(2)}, NNSize{1, 1},
                                        NNPadding(), NNSize{1, 1}),
           result);
  }

  void VisitMeanLayer(const MeanLayer& layer) override { PoolRows<AvgPool2DLayer>(layer); }
  void VisitReduceMaxLayer(const ReduceMaxLayer& layer) override {
    PoolRows<MaxPool2DLayer>(layer);
  }

  // A convolution by ones: the mean times the number of elements wouldn't keep whole numbers whole.
  void VisitSumLayer(const SumLayer& layer) override {
    constexpr uint32_t kMostElements = 1 << 16;  // a float that adds up more may miss small ones
    const DataType type = layer.GetOutput()->shape.type;
    Tensor* rows = IsFloat(type) ? MakeRows(layer) : nullptr;
    if (!rows || rows->shape[Dimensions::W] > kMostElements) return;
    const uint32_t width = rows->shape[Dimensions::W], channels = rows->shape[Dimensions::C];
    Tensor* ones = builder_.context.CreateFilledConstant({type, {1, 1, width, channels}}, 1);
    Tensor* bias = builder_.context.CreateFilledConstant({type, {channels}}, 0);
    Finish(builder_.Create<DepthwiseConv2DLayer>(GetReduced(layer, *rows), {rows, ones, bias},
                                                 NNSize{1, 1}, NNPadding(), NNSize{1, 1}),
           layer.GetOutput()->shape);
  }

  // A conversion by itself computes with 32-bit floats, too.
  void VisitRequantizeLayer(const RequantizeLayer& layer) override {
    const Shape& result = layer.GetOutput()->shape;
    const Shape floats(DataType::Float32, result);
    const auto* numbers = builder_.Create<DequantizeLayer>(floats, layer.GetInput(0));
    Finish(builder_.Create<QuantizeLayer>(result, numbers->GetOutput()), result);
  }

  // Where each pixel is repeated, it is the nearest by its middle and by its corner. Beyond 40
  // times, a scale in floats may miss the corner.
  void VisitResizeLayer(const ResizeLayer& layer) override {
    const Shape &image = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
    const auto repeats = [&](uint32_t axis) {
      return result[axis] % image[axis] == 0 && result[axis] / image[axis] <= 40;
    };
    if (layer.mode != ResizeMode::kNearest || !layer.halfPixelCenters || layer.alignCorners ||
        !repeats(Dimensions::H) || !repeats(Dimensions::W)) {
      return;
    }
    Finish(builder_.Create<ResizeLayer>(result, layer.GetInput(0), layer.mode, false, false),
           result);
  }

  void VisitReverseLayer(const ReverseLayer& layer) override {
    const Shape& result = layer.GetOutput()->shape;
    Ints begin(result.GetRank()), steps(begin.size(), 1);
    for (int32_t axis : CountAxesFromFirst(layer)) {
      begin[axis] = static_cast<int32_t>(result[axis]) - 1;
      steps[axis] = -1;
    }
    Slice(layer, begin, steps, result, result);
  }

  void VisitSliceLayer(const SliceLayer& layer) override {
    const Dimensions& input = layer.GetInput(0)->shape;
    const Shape& result = layer.GetOutput()->shape;
    const auto begin = GetConstantValues<int32_t>(layer.GetInput(1));
    for (size_t i = 0; i < begin.size(); ++i) {
      if (uint64_t{result[i]} + begin[i] > input[i]) return;  // the caller's mistake
    }
    Slice(layer, begin, Ints(begin.size(), 1), result, result);
  }

  void VisitSplitLayer(const SplitLayer& layer) override { SlicePieces(layer, layer.axis); }
  void VisitUnpackLayer(const UnpackLayer& layer) override { SlicePieces(layer, layer.axis); }

  // Each pixel of a picture is a row.
  void VisitSoftMaxLayer(const SoftMaxLayer& layer) override {
    const Shape& result = layer.GetOutput()->shape;
    if (layer.axis != result.GetRank() - 1) return;
    const Dimensions rows{result.GetNumElements() / result.Back(), result.Back()};
    Finish(builder_.Create<SoftMaxLayer>(
               WithDims(result, rows), Reshape(builder_, layer.GetInput(0), rows), layer.beta, 1u),
           result);
  }

  // Pictures have four axes: those that are missing go in front.
  void VisitTransposeLayer(const TransposeLayer& layer) override {
    Tensor* input = layer.GetInput(0);
    const Shape& result = layer.GetOutput()->shape;
    if (result.GetRank() >= 4) return;
    const auto missing = static_cast<int32_t>(4 - result.GetRank());
    Ints permutation(missing);
    std::iota(permutation.begin(), permutation.end(), 0);
    for (int32_t axis : GetConstantValues<int32_t>(layer.GetInput(1))) {
      permutation.push_back(axis + missing);
    }
    Tensor* picture = Reshape(builder_, input, NormalizeTo4D(input->shape));
    Finish(builder_.Create<TransposeLayer>(NormalizeTypeTo4D(result),
                                           {picture, MakeVector(permutation)}),
           result);
  }

 private:
  Tensor* MakeVector(llvm::ArrayRef<int32_t> values) {
    const Dimensions dims{static_cast<uint32_t>(values.size())};
    return builder_.context.CreateConstant<int32_t>({DataType::Int32, dims}, values);
  }

  void Finish(Layer* last, const Dimensions& dims) {
    results.push_back(Reshape(builder_, last->GetOutput(), dims));
  }

  void SlicePieces(const Layer& layer, uint32_t axis) {
    Dimensions piece = layer.GetInput(0)->shape;
    Ints begin(piece.GetRank());
    const Ints steps(begin.size(), 1);
    for (const OpResult& result : layer.GetOutputs()) {
      piece[axis] = layer.Is<SplitLayer>() ? result.shape[axis] : 1;
      Slice(layer, begin, steps, WithDims(result.shape, piece), result.shape);
      begin[axis] += piece[axis];
    }
  }

  void Slice(const Layer& layer, llvm::ArrayRef<int32_t> begin, llvm::ArrayRef<int32_t> steps,
             const Shape& piece, const Dimensions& result) {
    Finish(builder_.Create<StridedSliceLayer>(
               piece, {layer.GetInput(0), MakeVector(begin), MakeVector(steps)}),
           result);
  }

  // A picture whose rows are what is reduced. Null when other axes lie between those that are.
  Tensor* MakeRows(const ReduceBase& layer) {
    const Dimensions& input = layer.GetInput(0)->shape;
    const auto axes = CountAxesFromFirst(layer);
    const auto isWrong = [&](int32_t axis) {
      return static_cast<uint32_t>(axis) >= input.GetRank();
    };
    if (axes.empty() || llvm::any_of(axes, isWrong)) return nullptr;
    uint32_t count = 1, width = 1, channels = 1;
    for (uint32_t i = 0; i < input.GetRank(); ++i) {
      const bool isReduced = input[i] != 1 && llvm::is_contained(axes, static_cast<int32_t>(i));
      if (isReduced && channels != 1) return nullptr;
      (isReduced ? width : width == 1 ? count : channels) *= input[i];
    }
    return Reshape(builder_, layer.GetInput(0), {1, count, width, channels});
  }

  template <typename T>
  void PoolRows(const ReduceBase& layer) {
    Tensor* rows = MakeRows(layer);
    if (!rows) return;
    const NNSize row{.width = rows->shape[Dimensions::W], .height = 1};
    Finish(builder_.Create<T>(GetReduced(layer, *rows), rows, row, row, NNPadding()),
           layer.GetOutput()->shape);
  }

  static Shape GetReduced(const Layer& layer, const Tensor& rows) {
    Dimensions dims = rows.shape;
    dims[Dimensions::W] = 1;
    return WithDims(layer.GetOutput()->shape, dims);
  }

  GraphBuilder builder_;
};

bool HasOpenExtents(const Layer& layer) {
  return layer.HasDynamicOutput() || llvm::any_of(layer.GetInputTensors(), [](const Tensor* input) {
           return input->shape.IsDynamic();
         });
}

}  // namespace

bool RephraseLayersPass::Run(Graph& graph) {
  const auto isTaken = [&](const Layer& layer) {
    Graph copy(graph.module);
    copy.PushBack(graph.GetContext().Clone(layer));
    return isSupported({}, copy);
  };
  bool hasChanged = false;
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;
    if (HasOpenExtents(layer)) continue;
    Graph candidate(graph.module);
    Rephraser rephraser(candidate);
    rephraser.Visit(layer);
    if (rephraser.results.empty() || isTaken(layer) || !isSupported(&layer, candidate)) continue;
    ReplaceLayerWith(layer, candidate, rephraser.results, /*copyAnnotations=*/true);
    graph.Erase(&layer);
    hasChanged = true;
  }
  if (!hasChanged) return true;
  // Reshapes meet now.
  return SimplifyGraphPass(isSupported).Run(graph) && (!next || next->Run(graph));
}

}  // namespace quiren::qir
