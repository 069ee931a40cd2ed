#include <llvm/ADT/DenseSet.h>

#include <algorithm>

#include "qir/GraphBuilder.h"
#include "qir/passes/Passes.h"

// Brings the data of layers into its NHWC view, the four axes that NormalizeTo4D gives a tensor.
// Weights keep their shapes, see IsData. Parameters that name an axis, such as that of a
// concatenation, then name its axis in the view. A layer that can't work on the view, such as a
// convolution of volumes, keeps its shapes: reshapes before and behind it convert them.

namespace quiren::qir {
namespace {

constexpr uint32_t kRank = 4;  // of the NHWC view

// Positions of constant operands that depend on the rank of the data.
constexpr uint32_t kAxes = 1;                             // of reductions and the like
constexpr uint32_t kPermutation = 1;                      // of a transpose
constexpr uint32_t kPaddings = 1;                         // of pads
constexpr uint32_t kMultiples = 1;                        // of a tile layer
constexpr uint32_t kBegin = 1, kSizes = 2, kStrides = 2;  // of slices

using Axes = llvm::SmallVector<std::optional<uint32_t>, 5>;
using Values = llvm::SmallVector<int32_t, 8>;

bool HasUnknownBatch(const Dimensions& dims) { return !dims.empty() && dims[0] == kDynamic; }

// Returns for each axis of a tensor which NHWC axis it becomes.
//
// The outer axes of a tensor with more than four are multiplied into N. One of them becomes N only
// if all others have the extent 1. Otherwise it has no axis in the view, and std::nullopt here.
Axes MapAxes(const Dimensions& dims) {
  const uint32_t rank = dims.GetRank();
  Axes axes(rank);
  for (uint32_t i = 0; i < rank; ++i) {
    if (i + kRank > rank) {
      axes[i] = i == 0 && HasUnknownBatch(dims) ? 0 : i + kRank - rank;
      continue;
    }
    bool areOthersOne = true;
    for (uint32_t j = 0; j + kRank <= rank; ++j) areOthersOne &= j == i || dims[j] == 1;
    if (areOthersOne) axes[i] = 0;
  }
  return axes;
}

// The same for a single axis, which may be counted from the end by a negative number. Returns
// std::nullopt also if there is no such axis.
std::optional<uint32_t> MapAxis(const Dimensions& dims, int32_t axis) {
  const int32_t rank = dims.GetRank();
  if (axis < 0) axis += rank;
  return axis >= 0 && axis < rank ? MapAxes(dims)[axis] : std::nullopt;
}

const Dimensions& GetInputDims(const Layer& layer) { return layer.GetInput(0)->shape; }
const Dimensions& GetOutputDims(const Layer& layer) { return layer.GetOutput()->shape; }

// Returns the layer's parameter `axis`, or nullptr if its kind has none.
uint32_t* GetAxisParameter(Layer& layer) {
  return Dispatch(layer, [](auto& concrete) -> uint32_t* {
    if constexpr (requires { concrete.axis; }) {
      return &concrete.axis;
    } else {
      return nullptr;
    }
  });
}

// Whether `predicate` holds for the extents of any operand or result.
template <typename F>
bool HasTensorWith(const Layer& layer, F&& predicate) {
  return llvm::any_of(layer.GetInputs(),
                      [&](const InputLink& input) {
                        return input.Get() && predicate(input.Get()->shape);
                      }) ||
         llvm::any_of(layer.GetOutputs(),
                      [&](const OpResult& result) { return predicate(result.shape); });
}

// Whether the layer computes the same when outer axes are multiplied into one.
bool IgnoresOuterAxes(const Layer& layer) {
  if (layer.Is<ReshapeLayer, OutputLayer, UpdateInputLayer>()) return true;
  // A smaller operand is broadcast, that is repeated to the extents of the result. That still works
  // if it is repeated along all of the outer axes, but not if only along some.
  const auto broadcastsInView = [&](const InputLink& input) {
    const Dimensions& dims = input.Get()->shape;
    return dims == GetOutputDims(layer) || NormalizeTo4D(dims)[Dimensions::N] == 1;
  };
  return layer.Is<ActivationBase, UnaryMathBase, TwoOperandLayer, ChannelWiseBase, CastLayer,
                  IdentityLayer, QuantizeLayer, DequantizeLayer, RequantizeLayer,
                  LogicalNotLayer>() &&
         llvm::all_of(layer.GetInputs(), broadcastsInView);
}

class ShapeNormalizer {
 public:
  explicit ShapeNormalizer(Graph& graph) : graph_(graph), context_(graph.GetContext()) {}

  void Run() {
    // Adjusts parameters before any tensor changes, since they refer to the old shapes.
    for (auto position = graph_.begin(); position != graph_.end();) {
      Layer& layer = *position++;
      if (!AdjustParameters(layer)) KeepShapes(layer);
    }

    for (Layer& layer : graph_) {
      for (const InputLink& input : layer.GetInputs()) {
        Tensor* tensor = input.Get();
        if (!tensor || tensor->IsOpResult() || !IsData(input) || !HasOtherView(*tensor)) continue;
        // A constant may also be the weights or a parameter of some layer, which needs the old
        // shape. Layers that read it as data then get a constant of their own.
        const Constant* constant = AsConstant(tensor);
        if (constant && constant->data && !llvm::all_of(tensor->uses, IsData)) {
          tensor->ReplaceUsesIf(context_.CreateConstant(constant->shape, constant->data), IsData);
        }
        Normalize(*input.Get());
      }
      for (OpResult& result : layer.GetOutputs()) Normalize(result);
    }
  }

 private:
  // Adjusts the parameters that name axes. Returns false, without a change, if the layer can't work
  // on the NHWC view of its tensors.
  bool AdjustParameters(Layer& layer) {
    if (layer.GetNumInputs() == 0) return true;
    const bool hasMoreAxes =
        HasTensorWith(layer, [](const Dimensions& dims) { return dims.GetRank() > kRank; });
    // The result of a PackLayer has one axis more than its operands.
    const bool hasViewAlready = !hasMoreAxes && GetInputDims(layer).GetRank() == kRank;
    if (hasViewAlready && !layer.Is<PackLayer>()) return true;
    if (HasTensorWith(layer, [](const Dimensions& dims) { return !TryNormalizeTo4D(dims); })) {
      return false;
    }

    if (uint32_t* axis = GetAxisParameter(layer)) return AdjustAxis(layer, *axis);
    if (auto* norm = layer.As<LayerNormLayer>()) return AdjustLayerNorm(*norm);
    if (layer.Is<ReduceBase, ReverseLayer, L2NormLayer>()) return AdjustAxes(layer);
    if (layer.Is<TransposeLayer>()) return AdjustPermutation(layer);
    if (layer.Is<PadBase>()) {
      const Values paddings = MapValues(layer, kPaddings, /*valuesPerAxis=*/2, /*neutral=*/0);
      return SetOperand(layer, kPaddings, paddings);
    }
    if (layer.Is<TileLayer>()) {
      const Values multiples = MapValues(layer, kMultiples, /*valuesPerAxis=*/1, /*neutral=*/1);
      return SetOperand(layer, kMultiples, multiples);
    }
    if (layer.Is<SliceLayer>()) {
      const Values begin = MapValues(layer, kBegin, /*valuesPerAxis=*/1, /*neutral=*/0);
      return SetOperand(layer, kBegin, begin) &&
             SetOperand(layer, kSizes, GetSizes(GetOutputDims(layer)));
    }
    if (layer.Is<StridedSliceLayer>()) {
      const Values begin = MapValues(layer, kBegin, /*valuesPerAxis=*/1, /*neutral=*/0);
      const Values strides = MapValues(layer, kStrides, /*valuesPerAxis=*/1, /*neutral=*/1);
      return !begin.empty() && SetOperand(layer, kStrides, strides) &&
             SetOperand(layer, kBegin, begin);
    }
    return !hasMoreAxes || IgnoresOuterAxes(layer);
  }

  bool AdjustAxis(Layer& layer, uint32_t& axis) {
    const Dimensions& dims = layer.GetTensorOfAxis()->shape;
    const auto mapped = MapAxis(dims, axis);
    if (!mapped) return false;
    // With fewer than four axes, the first becomes N only if its extent is unknown. If that differs
    // among the tensors of a concatenation, their axes no longer correspond.
    if (layer.Is<ConcatLayer>() && dims.GetRank() < kRank &&
        HasTensorWith(layer, [&](const Dimensions& other) {
          return HasUnknownBatch(other) != HasUnknownBatch(dims);
        })) {
      return false;
    }
    axis = *mapped;
    return true;
  }

  static bool AdjustLayerNorm(LayerNormLayer& layer) {
    const Dimensions& dims = GetInputDims(layer);
    int32_t beginAxes[] = {layer.beginNormAxis, layer.beginParamsAxis};
    for (int32_t& axis : beginAxes) {
      if (axis == 0) continue;  // all axes
      const auto mapped = MapAxis(dims, axis);
      if (!mapped) return false;
      axis = static_cast<int32_t>(*mapped) - static_cast<int32_t>(kRank);  // counted from the end
    }
    layer.beginNormAxis = beginAxes[0];
    layer.beginParamsAxis = beginAxes[1];
    return true;
  }

  // For a constant operand that lists axes.
  bool AdjustAxes(Layer& layer) {
    Values axes;
    for (int32_t axis : GetConstantValues<int32_t>(layer.GetInput(kAxes))) {
      const auto mapped = MapAxis(GetInputDims(layer), axis);
      if (!mapped) return false;
      if (!llvm::is_contained(axes, static_cast<int32_t>(*mapped))) axes.push_back(*mapped);
    }
    return SetOperand(layer, kAxes, axes);
  }

  // For a transpose, whose result has axis `permutation[i]` of the input as its axis i.
  bool AdjustPermutation(Layer& layer) {
    const auto permutation = GetConstantValues<int32_t>(layer.GetInput(kPermutation));
    const Dimensions& result = GetOutputDims(layer);
    const Axes resultAxes = MapAxes(result);
    if (permutation.size() != resultAxes.size()) return false;

    constexpr int32_t kUnknown = -1;
    Values mapped(kRank, kUnknown);
    for (size_t i = 0; i < resultAxes.size(); ++i) {
      // With more than four axes, those of extent 1 may have no axis in the view, and need none.
      if (resultAxes.size() > kRank && result[i] == 1) continue;
      const auto source = MapAxis(GetInputDims(layer), permutation[i]);
      if (!resultAxes[i] || !source) return false;
      mapped[*resultAxes[i]] = *source;
    }

    // The remaining axes have the extent 1: any order will do.
    int32_t unused = 0;
    for (int32_t& source : mapped) {
      if (source != kUnknown) continue;
      while (llvm::is_contained(mapped, unused)) ++unused;
      source = unused;
    }
    return SetOperand(layer, kPermutation, mapped);
  }

  // Returns the values of a constant operand, which has `valuesPerAxis` for each axis of the data,
  // in the order of the NHWC axes. Axes that only the view has get `neutral`, a value that changes
  // nothing. Returns an empty list if the values change an axis that the view doesn't have.
  static Values MapValues(const Layer& layer, uint32_t operand, size_t valuesPerAxis,
                          int32_t neutral) {
    const auto values = GetConstantValues<int32_t>(layer.GetInput(operand));
    const Dimensions &input = GetInputDims(layer), &result = GetOutputDims(layer);
    const uint32_t rank = input.GetRank();
    if (values.size() != rank * valuesPerAxis || result.GetRank() != rank ||
        (rank < kRank && HasUnknownBatch(input) != HasUnknownBatch(result))) {
      return {};
    }

    // An outer axis has an axis in the view only if the others are 1 in both input and result.
    Dimensions larger = input;
    for (uint32_t i = 0; i < rank; ++i) larger[i] = std::max(input[i], result[i]);
    const Axes axes = MapAxes(larger);

    Values mapped(kRank * valuesPerAxis, neutral);
    for (size_t i = 0; i < rank; ++i) {
      const auto own = values.slice(i * valuesPerAxis, valuesPerAxis);
      if (axes[i]) {
        std::copy(own.begin(), own.end(), mapped.begin() + *axes[i] * valuesPerAxis);
      } else if (input[i] != result[i] ||
                 llvm::any_of(own, [&](int32_t value) { return value != neutral; })) {
        return {};
      }
    }
    return mapped;
  }

  static Values GetSizes(const Dimensions& dims) {
    const Dimensions result = NormalizeTo4D(dims);
    return Values(result.begin(), result.end());  // -1 for an unknown extent
  }

  // Replaces a constant operand by a new one, since other layers may read the old one. Returns
  // false, without a change, if `values` is empty.
  bool SetOperand(Layer& layer, uint32_t operand, const Values& values) {
    if (values.empty()) return false;
    Dimensions dims{static_cast<uint32_t>(values.size())};
    if (layer.Is<PadBase>()) dims = {kRank, 2};
    layer.SetInput(operand, context_.CreateConstant<int32_t>({DataType::Int32, dims}, values));
    return true;
  }

  // Puts reshapes before and behind the layer, so that its operands and results keep their shapes.
  void KeepShapes(Layer& layer) {
    GraphBuilder before = GraphBuilder::Before(context_, layer);
    for (InputLink& input : layer.GetInputs()) {
      Tensor* tensor = input.Get();
      if (!tensor || !HasOtherView(*tensor)) continue;
      if (const Constant* constant = AsConstant(tensor)) {
        if (constant->data) input.Set(context_.CreateConstant(constant->shape, constant->data));
      } else {
        input.Set(before.Create<ReshapeLayer>(tensor->shape, tensor)->GetOutput());
      }
      kept_.insert(input.Get());
    }
    GraphBuilder after = GraphBuilder::After(context_, layer);
    for (OpResult& result : layer.GetOutputs()) {
      if (!HasOtherView(result)) continue;
      auto* reshape = after.Create<ReshapeLayer>(result.shape, &result);
      result.ReplaceUsesExcept(reshape->GetOutput(), {reshape});
      kept_.insert(&result);
    }
  }

  // Whether the layer reads the operand as data, and not as weights or as a parameter.
  static bool IsData(const InputLink& input) {
    const Layer& layer = *input.user;
    return layer.Is<ElementWiseBase, ChannelWiseBase, ConcatLayer, PackLayer>() ||
           &input == &layer.GetInputs()[0];
  }

  // Whether the tensor has an NHWC view other than its present shape.
  static bool HasOtherView(const Tensor& tensor) {
    return !tensor.IsInvalid() && tensor.shape.GetRank() != kRank && TryNormalizeTo4D(tensor.shape);
  }

  void Normalize(Tensor& tensor) {
    if (HasOtherView(tensor) && !kept_.contains(&tensor)) {
      tensor.shape.SetDimensions(NormalizeTo4D(tensor.shape));
    }
  }

  Graph& graph_;
  Context& context_;
  llvm::DenseSet<const Tensor*> kept_;  // tensors that keep their shapes, see KeepShapes
};

}  // namespace

bool NormalizeShapePass::Run(Graph& graph) {
  ShapeNormalizer(graph).Run();
  return true;
}

}  // namespace quiren::qir
