#include <llvm/ADT/DenseSet.h>

#include <algorithm>

#include "qir/GraphBuilder.h"
#include "qir/passes/Passes.h"

// Parameters that name axes follow their extents into the NHWC view. A layer that has no form
// there, such as a convolution of volumes, keeps its shapes between reshapes.

namespace quiren::qir {
namespace {

constexpr uint32_t kRank = 4;

using Axes = llvm::SmallVector<std::optional<uint32_t>, 5>;
using Values = llvm::SmallVector<int32_t, 8>;

bool HasUnknownBatch(const Dimensions& dims) { return !dims.empty() && dims[0] == kDynamic; }

// Which NHWC axis each axis becomes (see NormalizeTo4D). Of the outer axes that become N together,
// only one that is alone in having an extent has an axis of its own there.
Axes MapAxes(const Dimensions& dims) {
  const uint32_t rank = dims.GetRank();
  Axes axes(rank);
  for (uint32_t i = 0; i < rank; ++i) {
    if (i + kRank > rank) {
      axes[i] = i == 0 && HasUnknownBatch(dims) ? 0 : i + kRank - rank;
      continue;
    }
    bool isAlone = true;
    for (uint32_t j = 0; j + kRank <= rank; ++j) isAlone &= j == i || dims[j] == 1;
    if (isAlone) axes[i] = 0;
  }
  return axes;
}

std::optional<uint32_t> MapAxis(const Dimensions& dims, int32_t axis) {
  const int32_t rank = dims.GetRank();
  if (axis < 0) axis += rank;
  return axis >= 0 && axis < rank ? MapAxes(dims)[axis] : std::nullopt;
}

const Dimensions& GetInputDims(const Layer& layer) { return layer.GetInput(0)->shape; }
const Dimensions& GetOutputDims(const Layer& layer) { return layer.GetOutput()->shape; }

uint32_t* GetAxisParameter(Layer& layer) {
  return Dispatch(layer, [](auto& concrete) -> uint32_t* {
    if constexpr (requires { concrete.axis; }) {
      return &concrete.axis;
    } else {
      return nullptr;
    }
  });
}

template <typename F>
bool AnyTensor(const Layer& layer, F&& predicate) {
  return llvm::any_of(layer.GetInputs(),
                      [&](const InputLink& input) {
                        return input.Get() && predicate(input.Get()->shape);
                      }) ||
         llvm::any_of(layer.GetOutputs(),
                      [&](const OpResult& result) { return predicate(result.shape); });
}

// Whether it makes no difference to the layer that outer axes become one.
bool IgnoresOuterAxes(const Layer& layer) {
  if (layer.Is<ReshapeLayer, OutputLayer, UpdateInputLayer>()) return true;
  const auto repeatsNothingOutside = [&](const InputLink& input) {
    const Dimensions& dims = input.Get()->shape;
    return dims == GetOutputDims(layer) || NormalizeTo4D(dims)[Dimensions::N] == 1;
  };
  return layer.Is<ActivationBase, UnaryMathBase, TwoOperandLayer, ChannelWiseBase, CastLayer,
                  IdentityLayer, QuantizeLayer, DequantizeLayer, RequantizeLayer,
                  LogicalNotLayer>() &&
         llvm::all_of(layer.GetInputs(), repeatsNothingOutside);
}

class ShapeNormalizer {
 public:
  explicit ShapeNormalizer(Graph& graph) : graph_(graph), context_(graph.GetContext()) {}

  void Run() {
    // The parameters first, while the tensors still have the shapes that they speak of.
    for (auto position = graph_.begin(); position != graph_.end();) {
      Layer& layer = *position++;
      if (!AdjustParameters(layer)) KeepShapes(layer);
    }
    for (Layer& layer : graph_) {
      for (const InputLink& input : layer.GetInputs()) {
        Tensor* tensor = input.Get();
        if (!tensor || tensor->IsOpResult() || !IsData(input) || !MayChange(*tensor)) continue;
        // One that is also the weights of a layer, or a parameter, keeps its shape there.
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
  // False when the layer has no form with four axes; it is unchanged then.
  bool AdjustParameters(Layer& layer) {
    if (layer.GetNumInputs() == 0) return true;
    const bool isVolume =
        AnyTensor(layer, [](const Dimensions& dims) { return dims.GetRank() > kRank; });
    if (!isVolume && !layer.Is<PackLayer>() && GetInputDims(layer).GetRank() == kRank) return true;
    if (AnyTensor(layer, [](const Dimensions& dims) { return !TryNormalizeTo4D(dims); })) {
      return false;
    }
    if (uint32_t* axis = GetAxisParameter(layer)) return AdjustAxis(layer, *axis);
    if (auto* norm = layer.As<LayerNormLayer>()) return AdjustLayerNorm(*norm);
    if (layer.Is<ReduceBase, ReverseLayer, L2NormLayer>()) return AdjustAxes(layer);
    if (layer.Is<TransposeLayer>()) return AdjustPermutation(layer);
    if (layer.Is<PadBase>()) return SetOperand(layer, 1, Spread(layer, 1, 2, 0));
    if (layer.Is<TileLayer>()) return SetOperand(layer, 1, Spread(layer, 1, 1, 1));
    if (layer.Is<SliceLayer>()) {
      return SetOperand(layer, 1, Spread(layer, 1, 1, 0)) &&
             SetOperand(layer, 2, GetSizes(GetOutputDims(layer)));
    }
    if (layer.Is<StridedSliceLayer>()) {
      const Values begin = Spread(layer, 1, 1, 0), strides = Spread(layer, 2, 1, 1);
      return !begin.empty() && SetOperand(layer, 2, strides) && SetOperand(layer, 1, begin);
    }
    return !isVolume || IgnoresOuterAxes(layer);
  }

  bool AdjustAxis(Layer& layer, uint32_t& axis) {
    const Dimensions& dims = layer.GetTensorOfAxis()->shape;
    const auto mapped = MapAxis(dims, axis);
    if (!mapped) return false;
    // An unknown batch leaves the other operands' first axis elsewhere.
    if (layer.Is<ConcatLayer>() && dims.GetRank() < kRank &&
        AnyTensor(layer, [&](const Dimensions& other) {
          return HasUnknownBatch(other) != HasUnknownBatch(dims);
        })) {
      return false;
    }
    axis = *mapped;
    return true;
  }

  static bool AdjustLayerNorm(LayerNormLayer& layer) {
    const Dimensions& dims = GetInputDims(layer);
    int32_t begins[] = {layer.beginNormAxis, layer.beginParamsAxis};
    for (int32_t& axis : begins) {
      if (axis == 0) continue;  // all axes
      const auto mapped = MapAxis(dims, axis);
      if (!mapped) return false;
      axis = static_cast<int32_t>(*mapped) - static_cast<int32_t>(kRank);
    }
    layer.beginNormAxis = begins[0];
    layer.beginParamsAxis = begins[1];
    return true;
  }

  bool AdjustAxes(Layer& layer) {
    Values axes;
    for (int32_t axis : GetConstantValues<int32_t>(layer.GetInput(1))) {
      const auto mapped = MapAxis(GetInputDims(layer), axis);
      if (!mapped) return false;
      if (!llvm::is_contained(axes, static_cast<int32_t>(*mapped))) axes.push_back(*mapped);
    }
    return SetOperand(layer, 1, axes);
  }

  bool AdjustPermutation(Layer& layer) {
    const auto permutation = GetConstantValues<int32_t>(layer.GetInput(1));
    const Dimensions& result = GetOutputDims(layer);
    const Axes axes = MapAxes(result);
    if (permutation.size() != axes.size()) return false;
    Values order(kRank, -1);
    for (size_t i = 0; i < axes.size(); ++i) {
      if (axes.size() > kRank && result[i] == 1) continue;
      const auto source = MapAxis(GetInputDims(layer), permutation[i]);
      if (!axes[i] || !source) return false;
      order[*axes[i]] = *source;
    }
    int32_t unused = 0;
    for (int32_t& source : order) {
      if (source != -1) continue;
      while (llvm::is_contained(order, unused)) ++unused;
      source = unused;
    }
    return SetOperand(layer, 1, order);
  }

  // The operand's values, `width` for each axis, for the NHWC axes, and `neutral` for axes that are
  // new there. Nothing when something happens to axes that become one.
  static Values Spread(const Layer& layer, uint32_t operand, size_t width, int32_t neutral) {
    const auto values = GetConstantValues<int32_t>(layer.GetInput(operand));
    const Dimensions &input = GetInputDims(layer), &result = GetOutputDims(layer);
    const uint32_t rank = input.GetRank();
    if (values.size() != rank * width || result.GetRank() != rank ||
        (rank < kRank && HasUnknownBatch(input) != HasUnknownBatch(result))) {
      return {};
    }
    Dimensions larger = input;
    for (uint32_t i = 0; i < rank; ++i) larger[i] = std::max(input[i], result[i]);
    const Axes axes = MapAxes(larger);
    Values spread(kRank * width, neutral);
    for (size_t i = 0; i < rank; ++i) {
      const auto own = values.slice(i * width, width);
      if (axes[i]) {
        std::copy(own.begin(), own.end(), spread.begin() + *axes[i] * width);
      } else if (input[i] != result[i] ||
                 llvm::any_of(own, [&](int32_t value) { return value != neutral; })) {
        return {};
      }
    }
    return spread;
  }

  static Values GetSizes(const Dimensions& dims) {
    const Dimensions result = NormalizeTo4D(dims);
    return Values(result.begin(), result.end());  // -1 for an unknown extent
  }

  // Not the constant itself: others may read it. False when there are no values.
  bool SetOperand(Layer& layer, uint32_t operand, const Values& values) {
    if (values.empty()) return false;
    Dimensions dims{static_cast<uint32_t>(values.size())};
    if (layer.Is<PadBase>()) dims = {kRank, 2};
    layer.SetInput(operand, context_.CreateConstant<int32_t>({DataType::Int32, dims}, values));
    return true;
  }

  void KeepShapes(Layer& layer) {
    GraphBuilder before = GraphBuilder::Before(context_, layer);
    for (InputLink& input : layer.GetInputs()) {
      Tensor* tensor = input.Get();
      if (!tensor || !MayChange(*tensor)) continue;
      if (const Constant* constant = AsConstant(tensor)) {
        if (constant->data) input.Set(context_.CreateConstant(constant->shape, constant->data));
      } else {
        input.Set(before.Create<ReshapeLayer>(tensor->shape, tensor)->GetOutput());
      }
      kept_.insert(input.Get());
    }
    GraphBuilder after = GraphBuilder::After(context_, layer);
    for (OpResult& result : layer.GetOutputs()) {
      if (!MayChange(result)) continue;
      auto* reshape = after.Create<ReshapeLayer>(result.shape, &result);
      result.ReplaceUsesExcept(reshape->GetOutput(), {reshape});
      kept_.insert(&result);
    }
  }

  static bool IsData(const InputLink& input) {
    const Layer& layer = *input.user;
    return layer.Is<ElementWiseBase, ChannelWiseBase, ConcatLayer, PackLayer>() ||
           &input == &layer.GetInputs()[0];
  }

  static bool MayChange(const Tensor& tensor) {
    return !tensor.IsInvalid() && tensor.shape.GetRank() != kRank && TryNormalizeTo4D(tensor.shape);
  }

  void Normalize(Tensor& tensor) {
    if (MayChange(tensor) && !kept_.contains(&tensor)) {
      tensor.shape.SetDimensions(NormalizeTo4D(tensor.shape));
    }
  }

  Graph& graph_;
  Context& context_;
  llvm::DenseSet<const Tensor*> kept_;  // between the reshapes
};

}  // namespace

bool NormalizeShapePass::Run(Graph& graph) {
  ShapeNormalizer(graph).Run();
  return true;
}

}  // namespace quiren::qir
