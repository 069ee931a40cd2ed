#include <llvm/ADT/DenseSet.h>

#include <algorithm>

#include "qir/GraphBuilder.h"
#include "qir/passes/Passes.h"

// Gives the tensors of a network four axes, N, H, W and C, as NormalizeTo4D does. This is the NHWC
// view of a tensor. Constant weights keep their shapes, see IsData. Parameters that name an axis,
// such as that of a concatenation, then name the corresponding axis of the view. A layer that can't
// work on the view, such as a 3-D convolution, keeps its shapes: reshapes before and behind it
// convert them.

namespace quiren::qir {
namespace {

constexpr uint32_t kRank = 4;  // of the NHWC view

// The positions of constant operands that list axes, or have values for each axis. The pass adjusts
// these operands to the four axes of the NHWC view.
constexpr uint32_t kAxes = 1;                             // of reductions and the like
constexpr uint32_t kPermutation = 1;                      // of a transpose
constexpr uint32_t kPaddings = 1;                         // of pads
constexpr uint32_t kMultiples = 1;                        // of a tile layer
constexpr uint32_t kBegin = 1, kSizes = 2, kStrides = 2;  // of slices

using Axes = llvm::SmallVector<std::optional<uint32_t>, 5>;
using Values = llvm::SmallVector<int32_t, 8>;

bool HasDynamicBatch(const Dimensions& dims) { return !dims.empty() && dims[0] == kDynamic; }

// Returns true if all extents are 1, except perhaps the one at `index`.
bool AreOthersOne(llvm::ArrayRef<uint32_t> extents, size_t index) {
  for (size_t i = 0; i < extents.size(); ++i) {
    if (i != index && extents[i] != 1) return false;
  }
  return true;
}

// Returns, for each axis of a tensor, which axis it becomes in the NHWC view: the form with the
// four axes N, H, W and C that backends support. An axis that isn't in the view gets std::nullopt.
Axes MapAxes(const Dimensions& dims) {
  const uint32_t rank = dims.GetRank();
  Axes axes(rank);

  if (rank < kRank) {
    // The first axes of the view are missing here: the two axes of a matrix become W and C.
    const uint32_t numMissing = kRank - rank;
    for (uint32_t i = 0; i < rank; ++i) axes[i] = numMissing + i;

    // But if the first extent is dynamic, that axis is the batch.
    if (HasDynamicBatch(dims)) axes[0] = Dimensions::N;
    return axes;
  }

  // With four axes or more, the last three become H, W and C.
  axes[rank - 3] = Dimensions::H;
  axes[rank - 2] = Dimensions::W;
  axes[rank - 1] = Dimensions::C;

  // The view merges all axes before the last three, the outer axes, into N. An outer axis
  // corresponds to N if all other outer axes have the extent 1, such as axis 1 of
  // <1 x 6 x 5 x 7 x 8>. If several are longer than 1, no single axis corresponds to N.
  const auto outerExtents = dims.extents().drop_back(3);
  for (size_t i = 0; i < outerExtents.size(); ++i) {
    const bool becomesN = AreOthersOne(outerExtents, /*index=*/i);
    if (becomesN) axes[i] = Dimensions::N;
  }
  return axes;
}

// Returns which axis of the NHWC view the axis `axis` of a tensor becomes. A negative number counts
// from the end. Returns std::nullopt if the axis isn't in the view, or doesn't exist.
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

// Returns true if `predicate` holds for the extents of any operand or result.
template <typename F>
bool HasTensorWith(const Layer& layer, F&& predicate) {
  return llvm::any_of(layer.GetInputs(),
                      [&](const InputLink& input) {
                        return input.Get() && predicate(input.Get()->shape);
                      }) ||
         llvm::any_of(layer.GetOutputs(),
                      [&](const OpResult& result) { return predicate(result.shape); });
}

// An element-wise layer repeats a smaller operand until it has the extents of the result, `result`.
// Returns true if that surely works in the NHWC view, too, where the outer axes are multiplied into
// one.
bool CanRepeatInView(const Dimensions& operand, const Dimensions& result) {
  if (operand == result) return true;  // isn't repeated
  // An operand with the extent 1 along all outer axes can be repeated along N, into which the view
  // merges them. Any other operand may be repeated along only some outer axes, which the view can't
  // express.
  const uint32_t productOfOuterExtents = NormalizeTo4D(operand)[Dimensions::N];
  return productOfOuterExtents == 1;
}

// Returns true if the layer surely computes the same when the outer axes of its tensors are
// multiplied into one, as in the NHWC view of a tensor with more than four axes.
bool IgnoresOuterAxes(const Layer& layer) {
  if (layer.Is<ReshapeLayer, OutputLayer, UpdateInputLayer>()) return true;
  const bool isElementWise =
      layer.Is<ActivationBase, UnaryMathBase, TwoOperandLayer, ChannelWiseBase, CastLayer,
               IdentityLayer, QuantizeLayer, DequantizeLayer, RequantizeLayer, LogicalNotLayer>();
  return isElementWise && llvm::all_of(layer.GetInputs(), [&](const InputLink& input) {
           return CanRepeatInView(input.Get()->shape, GetOutputDims(layer));
         });
}

class ShapeNormalizer {
 public:
  explicit ShapeNormalizer(Graph& graph) : graph_(graph), context_(graph.GetContext()) {}

  // Gives the tensors of the graph the four axes N, H, W and C, and lets parameters that name an
  // axis name the new one. Constant weights keep their shapes, and so do layers that can't work on
  // four axes.
  void Run() {
    // Adjust the parameters before any tensor changes, since they refer to the old shapes.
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
  // Adjusts the parameters and constant operands that depend on the axes. Returns false, without a
  // change, if the layer can't work on the NHWC view of its tensors.
  bool AdjustParameters(Layer& layer) {
    if (layer.GetNumInputs() == 0) return true;
    const bool hasMoreAxes =
        HasTensorWith(layer, [](const Dimensions& dims) { return dims.GetRank() > kRank; });

    // The result of a PackLayer has one axis more than its operands.
    const bool hasViewAlready = !hasMoreAxes && GetInputDims(layer).GetRank() == kRank;
    if (hasViewAlready && !layer.Is<PackLayer>()) return true;

    // A tensor with more than four axes has no view if one of its extents is dynamic.
    if (HasTensorWith(layer, [](const Dimensions& dims) { return !TryNormalizeTo4D(dims); })) {
      return false;
    }

    // Some kinds of layers name axes in a parameter or an operand. Others have an operand with
    // values for each axis.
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

    // All other layers name no axis. But with more than four axes, the view merges the outer ones,
    // and not every layer can work on that.
    return !hasMoreAxes || IgnoresOuterAxes(layer);
  }

  // Lets `axis`, a parameter of the layer, name the corresponding axis of the NHWC view. Returns
  // false, without a change, if that isn't possible.
  bool AdjustAxis(Layer& layer, uint32_t& axis) {
    const Dimensions& dims = layer.GetTensorOfAxis()->shape;
    const auto mapped = MapAxis(dims, axis);
    if (!mapped) return false;

    // With fewer than four axes, the first becomes N only if its extent is dynamic. If that differs
    // among the tensors of a concatenation, their axes no longer correspond.
    if (layer.Is<ConcatLayer>() && dims.GetRank() < kRank &&
        HasTensorWith(layer, [&](const Dimensions& other) {
          return HasDynamicBatch(other) != HasDynamicBatch(dims);
        })) {
      return false;
    }
    axis = *mapped;
    return true;
  }

  // Lets the two parameters of a LayerNormLayer that name an axis name the corresponding axes of
  // the NHWC view. Returns false, without a change, if one of them has no such axis.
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

  // Adjusts a constant operand that lists axes.
  bool AdjustAxes(Layer& layer) {
    Values axes;
    for (int32_t axis : GetConstantValues<int32_t>(layer.GetInput(kAxes))) {
      const auto mapped = MapAxis(GetInputDims(layer), axis);
      if (!mapped) return false;
      if (!llvm::is_contained(axes, static_cast<int32_t>(*mapped))) axes.push_back(*mapped);
    }
    return SetOperand(layer, kAxes, axes);
  }

  // Adjusts the permutation of a transpose: axis i of the result is the axis `permutation[i]` of
  // the input.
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

  // A constant operand, such as the paddings of a PadLayer, has `valuesPerAxis` values for each
  // axis of the input. Returns the values for the axes N, H, W and C of the view. Axes that only
  // the view has get `neutral`, a value that changes nothing. Returns an empty list if the view
  // can't replace the input, for example because the values change an axis that the view doesn't
  // have.
  static Values MapValues(const Layer& layer, uint32_t operand, size_t valuesPerAxis,
                          int32_t neutral) {
    const auto values = GetConstantValues<int32_t>(layer.GetInput(operand));
    const Dimensions &input = GetInputDims(layer), &result = GetOutputDims(layer);
    const uint32_t rank = input.GetRank();
    if (values.size() != rank * valuesPerAxis || result.GetRank() != rank ||
        (rank < kRank && HasDynamicBatch(input) != HasDynamicBatch(result))) {
      return {};
    }

    // An outer axis becomes N only if all other outer axes have the extent 1, in the input and in
    // the result. So ask for the larger extent of both.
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
    return Values(result.begin(), result.end());  // -1 for a dynamic extent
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
  // At first, these reshapes change nothing. But Run() then gives the tensors on their other side
  // four axes.
  void KeepShapes(Layer& layer) {
    GraphBuilder before = GraphBuilder::Before(context_, layer);
    for (InputLink& input : layer.GetInputs()) {
      Tensor* tensor = input.Get();
      if (!tensor || !HasOtherView(*tensor)) continue;

      // A constant needs no reshape. The layer gets a copy that keeps its shape, since the constant
      // itself gets four axes if other layers read it as data.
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

  // Returns true if the operand counts as data, and not as weights or as a parameter. For most
  // kinds of layers, only the first operand does.
  static bool IsData(const InputLink& input) {
    const Layer& layer = *input.user;
    return layer.Is<ElementWiseBase, ChannelWiseBase, ConcatLayer, PackLayer>() ||
           &input == &layer.GetInputs()[0];
  }

  // Returns true if the tensor has an NHWC view, and it isn't the present shape.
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
