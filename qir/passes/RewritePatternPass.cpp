#include "qir/Float16.h"
#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"
#include "qir/passes/Passes.h"

// Networks often contain a function such as a layer normalisation as a group of simple layers. This
// pass looks at each layer as the possible last one of such a group, a "pattern", and follows its
// operands back to the layers that compute them.

namespace quiren::qir {
namespace {

// Returns the layer that computes the tensor if it is a T, else nullptr.
template <typename T>
const T* GetProducer(const Tensor& tensor) {
  const Layer* producer = tensor.GetProducer();
  return producer ? producer->As<T>() : nullptr;
}

// Returns true if the replacements below can be built for an input x. They need constants of its
// type that are as long as its last axis.
bool CanBuildReplacement(const Tensor& x) {
  return IsFloat(x.shape.type) && x.shape.type != DataType::BFloat16 && !x.shape.empty() &&
         x.shape.Back() != kDynamic;
}

// Returns the value of a Float32 or Float16 tensor if it is a constant with a single element, else
// std::nullopt.
std::optional<float> GetScalar(const Tensor& tensor) {
  if (!HasSingleElement(tensor.shape)) return std::nullopt;
  if (const auto floats = GetConstantValues<float>(&tensor); !floats.empty()) return floats[0];
  if (tensor.shape.type != DataType::Float16) return std::nullopt;
  const auto halves = GetConstantValues<uint16_t>(&tensor);
  return halves.empty() ? std::nullopt : std::optional(Float16::ToFloat(halves[0]));
}

// Returns true if the layer computes means over the last axis, and over no other.
bool ReducesLastAxis(const MeanLayer& mean) {
  constexpr uint32_t kAxes = 1;  // operand
  const auto axes = GetConstantValues<int32_t>(mean.GetInput(kAxes));
  const int32_t rank = mean.GetInput(0)->shape.GetRank();
  return axes.size() == 1 && (axes[0] == -1 || axes[0] == rank - 1);
}

// Returns true if the pool divides its input into windows of `length` elements that follow each
// other in memory. Some networks compute the mean over the last axis by a reshape and such a pool.
bool AveragesConsecutiveElements(const AvgPool2DLayer& pool, uint32_t length) {
  const Dimensions& image = pool.GetInput(0)->shape;
  if (image.GetRank() != 4) return false;
  const auto [width, height] = pool.filterShape;
  const bool hasWholeRows =
      image[Dimensions::C] == 1 && image[Dimensions::W] == width && !pool.padding.IsNonZero();
  const bool skipsNoRows = pool.stride.height == height || image[Dimensions::H] == height;
  return hasWholeRows && skipsNoRows && uint64_t{width} * height == length;
}

// The functions up to GetOperandOfInverseRoot look at the layers that compute a tensor, and tell
// whether it is a certain term, such as mean(x).

// Returns x if the tensor is mean(x) over the last axis, which stays with the extent 1. Networks
// compute it by a MeanLayer, or by a reshape and an average pool. Returns nullptr if the tensor is
// anything else.
Tensor* GetOperandOfMean(const Tensor& result) {
  Tensor* operand = nullptr;
  if (const auto* mean = GetProducer<MeanLayer>(result)) {
    if (ReducesLastAxis(*mean)) operand = mean->GetInput(0);
  } else if (const auto* pool = GetProducer<AvgPool2DLayer>(result)) {
    const auto* reshape = GetProducer<ReshapeLayer>(*pool->GetInput(0));
    if (reshape && AveragesConsecutiveElements(*pool, reshape->GetInput(0)->shape.Back())) {
      operand = reshape->GetInput(0);
    }
  }
  if (!operand || operand->shape.empty()) return nullptr;

  // The means must still have the last axis, with the extent 1.
  Dimensions expected = operand->shape;
  expected[expected.size() - 1] = 1;
  return result.shape.dims() == expected ? operand : nullptr;
}

// Returns x if the tensor is x - mean(x). Returns nullptr if it is anything else.
Tensor* GetCenteredOperand(const Tensor& difference) {
  const auto* sub = GetProducer<ElementWiseSubLayer>(difference);
  if (!sub || GetOperandOfMean(*sub->GetSecondInput()) != sub->GetFirstInput()) return nullptr;
  return sub->GetFirstInput();
}

bool IsSquareOf(const Tensor& result, const Tensor& x) {
  if (const auto* square = GetProducer<SquareLayer>(result)) return square->GetInput(0) == &x;
  const auto* mul = GetProducer<ElementWiseMulLayer>(result);
  return mul && mul->GetInput(0) == &x && mul->GetInput(1) == &x;
}

// Returns ε if the tensor is mean(difference²) + ε. Returns std::nullopt if it is anything else.
std::optional<float> GetEpsilonOfVariance(const Tensor& result, const Tensor& difference) {
  const auto* add = GetProducer<ElementWiseAddLayer>(result);
  if (!add) return std::nullopt;
  for (uint32_t i : {0, 1}) {  // in either order
    const Tensor* squares = GetOperandOfMean(*add->GetInput(i));
    if (squares && IsSquareOf(*squares, difference)) return GetScalar(*add->GetInput(1 - i));
  }
  return std::nullopt;
}

// Returns v if the tensor is 1 / sqrt(v). Returns nullptr if it is anything else.
Tensor* GetOperandOfInverseRoot(const Tensor& result) {
  if (const auto* root = GetProducer<RSqrtLayer>(result)) return root->GetInput(0);
  const auto* div = GetProducer<ElementWiseDivLayer>(result);
  const auto* root = div ? GetProducer<SqrtLayer>(*div->GetSecondInput()) : nullptr;
  return root && GetScalar(*div->GetFirstInput()) == 1.0f ? root->GetInput(0) : nullptr;
}

// The operands of a pattern that was recognised.
struct Match {
  Tensor* x = nullptr;  // nullptr if the layers don't form the pattern
  float epsilon = 0;
};

// Returns x and ε if the layer is the last one of a group that computes a layer normalisation:
//   (x - mean(x)) * (1 / sqrt(mean((x - mean(x))²) + ε)), with means over the last axis
Match MatchNormalization(const Layer& layer) {
  const auto* mul = layer.As<ElementWiseMulLayer>();
  if (!mul) return {};
  for (uint32_t i : {0, 1}) {  // the factors can be in either order
    const Tensor& difference = *mul->GetInput(i);
    const Tensor& inverseRoot = *mul->GetInput(1 - i);

    // difference = x - mean(x)
    Tensor* x = GetCenteredOperand(difference);
    if (!x) continue;

    // inverseRoot = 1 / sqrt(variance)
    const Tensor* variance = GetOperandOfInverseRoot(inverseRoot);
    if (!variance) continue;

    // variance = mean(difference²) + ε
    const std::optional<float> epsilon = GetEpsilonOfVariance(*variance, difference);
    if (epsilon && *epsilon >= 0) return {x, *epsilon};
  }
  return {};
}

// Returns x if the layer computes tanh(log(x)).
Match MatchLogTanh(const Layer& layer) {
  const auto* log = layer.Is<TanhLayer>() ? GetProducer<LogLayer>(*layer.GetInput(0)) : nullptr;
  return {log ? log->GetInput(0) : nullptr};
}

// Returns the type of a vector with the element type of x that is as long as the last axis of x.
Shape GetTypeOfLastAxis(const Tensor& x) { return {x.shape.type, {x.shape.Back()}}; }

// Returns true if a layer normalisation doesn't need this epsilon, because it is 0. For Float16,
// also returns true for the smallest number above 0.
bool IsNegligible(float epsilon, DataType type) {
  if (type != DataType::Float16) return epsilon <= 0;
  // ConvertFloat32ToFloat16Pass changes epsilons such as 1e-12 to the smallest Float16 above 0.
  constexpr float kSmallestFloat16 = 0x1p-24f;
  return epsilon <= kSmallestFloat16;
}

// Adds the layer that replaces a group of layers which MatchNormalization has recognised.
void AddLayerNorm(GraphBuilder& builder, const Shape& result, const Match& match) {
  Context& context = builder.context;

  // A LayerNormLayer also multiplies by factors and adds offsets, which the group doesn't do. So
  // the factors are 1 and the offsets 0.
  const Shape vector = GetTypeOfLastAxis(*match.x);
  Tensor* factors = context.CreateFilledConstant(vector, /*value=*/1);
  Tensor* offsets = context.CreateFilledConstant(vector, /*value=*/0);
  auto* layer = builder.Create<LayerNormLayer>(result, {match.x, factors, offsets},
                                               /*beginNormAxis=*/-1, /*beginParamsAxis=*/-1);

  // Few targets support an epsilon, so the layer gets one only if it matters.
  if (IsNegligible(match.epsilon, result.type)) return;
  layer->annotations.Set(context.InternString(kEpsilon),
                         context.CreateAnnotation(double{match.epsilon}));
}

// Computes tanh(log(x)) as 1 - 2 / (x² + 1). The form (x² - 1) / (x² + 1) would give NaN instead of
// 1 if x² is infinite.
void AddLogTanh(GraphBuilder& builder, const Shape& result, const Match& match) {
  Tensor* x = match.x;
  const Shape vector = GetTypeOfLastAxis(*x);
  Tensor* one = builder.context.CreateFilledConstant(vector, /*value=*/1);
  Tensor* two = builder.context.CreateFilledConstant(vector, /*value=*/2);
  Tensor* square = builder.Create<ElementWiseMulLayer>(result, {x, x})->GetOutput();
  Tensor* sum = builder.Create<ElementWiseAddLayer>(result, {square, one})->GetOutput();
  Tensor* quotient = builder.Create<ElementWiseDivLayer>(result, {two, sum})->GetOutput();
  builder.Create<ElementWiseSubLayer>(result, {one, quotient});
}

// The patterns: `match` recognises one by its last layer, and `addReplacement` adds layers that
// compute the same.
constexpr struct {
  Match (*match)(const Layer& last);
  void (*addReplacement)(GraphBuilder& builder, const Shape& result, const Match& match);
} kPatterns[] = {
    {MatchNormalization, AddLayerNorm},
    {MatchLogTanh, AddLogTanh},
};

// Returns all layers that compute the result of `last` from `x`, beginning with `last`, so that
// they can be erased when the pattern is replaced. Returns an empty list if another layer reads an
// intermediate result, that is, the result of any of these layers except `last`. The pattern can't
// be replaced then.
llvm::SmallVector<Layer*, 10> CollectPatternLayers(const Tensor* x, Layer& last) {
  llvm::SmallVector<Layer*, 10> layers{&last};
  for (size_t i = 0; i < layers.size(); ++i) {
    for (const InputLink& input : layers[i]->GetInputs()) {
      Layer* producer = input.Get() == x ? nullptr : input.Get()->GetProducer();
      if (producer && !llvm::is_contained(layers, producer)) layers.push_back(producer);
    }
  }

  // Layers outside the pattern may read the result of `last`, but no other result of the pattern.
  // So check all layers except `last`, which is the first one in the list.
  for (const Layer* layer : llvm::drop_begin(layers)) {
    for (const InputLink& use : layer->GetOutput()->uses) {
      if (!llvm::is_contained(layers, use.user)) return {};
    }
  }
  return layers;
}

}  // namespace

// Looks at each layer as the possible last one of a known group of layers, a "pattern", and
// replaces the group by layers that are easier to compute, if `isSupported` allows it.
bool RewritePatternPass::Run(Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& last = *position++;
    for (const auto& pattern : kPatterns) {
      // If `last` is the last layer of a group that forms this pattern, `x` is the tensor from
      // which the group computes its result. Otherwise, `x` is nullptr.
      const Match match = pattern.match(last);
      Tensor* x = match.x;
      if (!x || !CanBuildReplacement(*x)) continue;

      // The replacement would compute a result with the extents of `x`. So skip the group if its
      // result has other extents.
      const Shape& result = last.GetOutput()->shape;
      if (x->shape.dims() != result.dims()) continue;

      // Skip the group if a layer outside it reads an intermediate result of the group. The list is
      // empty then.
      const auto layers = CollectPatternLayers(x, last);
      if (layers.empty()) continue;

      // Build the replacement in a graph of its own, so that it can be dropped if `isSupported`
      // refuses it.
      Graph candidate(graph.module);
      GraphBuilder builder(candidate);
      pattern.addReplacement(builder, result, match);
      if (!isSupported({layers.begin(), layers.end()}, candidate)) continue;

      Tensor* newResult = candidate.back().GetOutput();
      ReplaceLayerWith(last, candidate, newResult, /*copyAnnotations=*/false);
      for (Layer* layer : layers) graph.Erase(layer);
      break;
    }
  }
  return true;
}

}  // namespace quiren::qir
