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
    // A tensor with fewer than four axes has only the last axes of the NHWC view. For example, the
    // two axes of a matrix become W and C.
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

// Returns the axis of the NHWC view that corresponds to `axis`, an axis of a tensor with the
// extents `dims`. A negative `axis` counts from the end. Returns std::nullopt if the tensor has no
// such axis, or if no axis of the view corresponds to it.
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

// An element-wise layer repeats a smaller operand until it has the extents of `result`. Returns
// true if this surely works with the NHWC views of operand and result, too. It doesn't work for an
// operand of <1 x 3 x 5 x 7 x 8> and a result of <2 x 3 x 5 x 7 x 8>, for example. Their views are
// <3 x 5 x 7 x 8> and <6 x 5 x 7 x 8>, but only an axis with the extent 1 can be repeated.
bool CanRepeatInView(const Dimensions& operand, const Dimensions& result) {
  if (operand == result) return true;  // isn't repeated
  // The NHWC view merges the outer axes, all but the last three, into N. If an operand has the
  // extent 1 along all outer axes, it can be repeated along N. Any other operand may be repeated
  // along only some of the outer axes, which the view can't express.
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
        // If some layers read a constant as weights or as a parameter, it must keep its shape for
        // them. Layers that read it as data then get a copy, and only the copy gets four axes.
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

    // A tensor with more than four axes has no NHWC view if one of its extents is dynamic.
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

    // This kind of layer has no parameter to adjust. But if a tensor has more than four axes, the
    // NHWC view merges the outer ones into N, and not every layer computes the same then.
    return !hasMoreAxes || IgnoresOuterAxes(layer);
  }

  // Changes `axis`, a parameter of the layer, to the number of the same axis in the NHWC view. For
  // example, the last axis of a matrix has the number 1, and becomes 3. Returns false, without a
  // change, if that isn't possible.
  bool AdjustAxis(Layer& layer, uint32_t& axis) {
    const Dimensions& dims = layer.GetTensorOfAxis()->shape;
    const auto mapped = MapAxis(dims, axis);
    if (!mapped) return false;

    // If the tensors of a ConcatLayer have fewer than four axes, all of them must have a dynamic
    // first extent, or none. Otherwise their NHWC views don't fit together: <? x 8> becomes
    // <? x 1 x 1 x 8>, but <4 x 8> becomes <1 x 1 x 4 x 8>.
    if (layer.Is<ConcatLayer>() && dims.GetRank() < kRank &&
        HasTensorWith(layer, [&](const Dimensions& other) {
          return HasDynamicBatch(other) != HasDynamicBatch(dims);
        })) {
      return false;
    }
    axis = *mapped;
    return true;
  }

  // Changes `beginNormAxis` and `beginParamsAxis`, two axes of the layer's input, to the
  // corresponding axes of the NHWC view. Returns false, without a change, if the view lacks one.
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

  // Replaces the permutation of a transpose with one for the four axes of the NHWC view. For a
  // matrix of <7 x 8>, for example, {1, 0} becomes {0, 1, 3, 2}. Axis i of the result is the axis
  // `permutation[i]` of the input. Returns false, without a change, if there is no such
  // permutation.
  bool AdjustPermutation(Layer& layer) {
    const auto permutation = GetConstantValues<int32_t>(layer.GetInput(kPermutation));
    const Dimensions& result = GetOutputDims(layer);
    const Axes resultAxes = MapAxes(result);
    if (permutation.size() != resultAxes.size()) return false;

    constexpr int32_t kUnknown = -1;
    Values mapped(kRank, kUnknown);
    for (size_t i = 0; i < resultAxes.size(); ++i) {
      // If the result has more than four axes, skip each axis with the extent 1. The NHWC view may
      // lack this axis: <2 x 1 x 5 x 7 x 8> becomes <2 x 5 x 7 x 8>. The order of the elements
      // doesn't depend on where such an axis is.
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

  // Converts a constant operand that has `valuesPerAxis` values for each axis of the input. Returns
  // the values for the four axes of the input's NHWC view. An axis that the input lacks gets
  // `neutral`, a value that changes nothing. For example, <7 x 8> becomes <1 x 1 x 7 x 8>, so the
  // paddings {1, 2, 3, 4} of a PadLayer become {0, 0, 0, 0, 1, 2, 3, 4}.
  //
  // Returns an empty list if that isn't possible. For example, the view of <2 x 3 x 5 x 7 x 8>
  // merges the first two axes into N, so the list has no place for paddings of only one of them.
  static Values MapValues(const Layer& layer, uint32_t operand, size_t valuesPerAxis,
                          int32_t neutral) {
    const auto values = GetConstantValues<int32_t>(layer.GetInput(operand));
    const Dimensions &input = GetInputDims(layer), &result = GetOutputDims(layer);
    const uint32_t rank = input.GetRank();
    if (values.size() != rank * valuesPerAxis || result.GetRank() != rank ||
        (rank < kRank && HasDynamicBatch(input) != HasDynamicBatch(result))) {
      return {};
    }

    // MapAxes lets an outer axis become N only if all other outer axes have the extent 1. Here,
    // their extents must be 1 in the input and also in the result. So for each axis, give MapAxes
    // the larger one of the two extents: it is more than 1 if either extent is.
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

  // Lets the operands and results of the layer keep their shapes, although Run() gives other
  // tensors four axes. Where the shapes differ, a ReshapeLayer converts between them: before the
  // layer for an operand that isn't constant, and behind it for a result.
  void KeepShapes(Layer& layer) {
    GraphBuilder before = GraphBuilder::Before(context_, layer);
    for (InputLink& input : layer.GetInputs()) {
      Tensor* tensor = input.Get();
      if (!tensor || !HasOtherView(*tensor)) continue;

      // A constant needs no reshape: the layer reads a copy of it, which keeps the old shape. The
      // constant itself may get four axes in Run(), for other layers that read it.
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

  // Returns true if the tensor has an NHWC view that differs from its present shape. A tensor with
  // four axes is its own view.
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
