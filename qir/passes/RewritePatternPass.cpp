#include "qir/Float16.h"
#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"
#include "qir/passes/Passes.h"

// Networks often spell a normalisation out in small layers. Each pattern is recognised from its
// last layer, by what the operands are computed from.

namespace quiren::qir {
namespace {

template <typename T>
const T* GetProducer(const Tensor& tensor) {
  const Layer* producer = tensor.GetProducer();
  return producer ? producer->As<T>() : nullptr;
}

bool CanCompute(const Tensor& x) {
  return IsFloat(x.shape.type) && x.shape.type != DataType::BFloat16 && !x.shape.empty() &&
         x.shape.Back() != kDynamic;
}

std::optional<float> GetScalar(const Tensor& tensor) {
  if (!HasSingleElement(tensor.shape)) return std::nullopt;
  if (const auto floats = GetConstantValues<float>(&tensor); !floats.empty()) return floats[0];
  if (tensor.shape.type != DataType::Float16) return std::nullopt;
  const auto halves = GetConstantValues<uint16_t>(&tensor);
  return halves.empty() ? std::nullopt : std::optional(Float16::ToFloat(halves[0]));
}

bool ReducesLastAxis(const MeanLayer& mean) {
  const auto axes = GetConstantValues<int32_t>(mean.GetInput(1));
  const int32_t rank = mean.GetInput(0)->shape.GetRank();
  return axes.size() == 1 && (axes[0] == -1 || axes[0] == rank - 1);
}

// Whether each window is one run of `length` elements in memory.
bool AveragesRuns(const AvgPool2DLayer& pool, uint32_t length) {
  const Dimensions& picture = pool.GetInput(0)->shape;
  const auto [width, height] = pool.filterShape;
  return picture.GetRank() == 4 && picture[Dimensions::C] == 1 && picture[Dimensions::W] == width &&
         uint64_t{width} * height == length && !pool.padding.IsNonZero() &&
         (pool.stride.height == height || picture[Dimensions::H] == height);
}

// The tensor whose mean over the last dimension this is, or null.
Tensor* GetOperandOfMean(const Tensor& result) {
  Tensor* operand = nullptr;
  if (const auto* mean = GetProducer<MeanLayer>(result)) {
    if (ReducesLastAxis(*mean)) operand = mean->GetInput(0);
  } else if (const auto* pool = GetProducer<AvgPool2DLayer>(result)) {
    const auto* reshape = GetProducer<ReshapeLayer>(*pool->GetInput(0));
    if (reshape && AveragesRuns(*pool, reshape->GetInput(0)->shape.Back())) {
      operand = reshape->GetInput(0);
    }
  }
  if (!operand || operand->shape.empty()) return nullptr;
  Dimensions expected = operand->shape;
  expected[expected.size() - 1] = 1;
  return result.shape.dims() == expected ? operand : nullptr;
}

// x, when this is x less its mean, or null.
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

// What is added to the mean of the squares, when this is their sum.
std::optional<float> GetAddend(const Tensor& result, const Tensor& difference) {
  const auto* add = GetProducer<ElementWiseAddLayer>(result);
  if (!add) return std::nullopt;
  for (uint32_t i : {0, 1}) {
    const Tensor* squares = GetOperandOfMean(*add->GetInput(i));
    if (squares && IsSquareOf(*squares, difference)) return GetScalar(*add->GetInput(1 - i));
  }
  return std::nullopt;
}

// v, when this is 1 / sqrt(v), or null.
Tensor* GetOperandOfInverseRoot(const Tensor& result) {
  if (const auto* root = GetProducer<RSqrtLayer>(result)) return root->GetInput(0);
  const auto* div = GetProducer<ElementWiseDivLayer>(result);
  const auto* root = div ? GetProducer<SqrtLayer>(*div->GetSecondInput()) : nullptr;
  return root && GetScalar(*div->GetFirstInput()) == 1.0f ? root->GetInput(0) : nullptr;
}

// What a pattern computes from.
struct Match {
  Tensor* x = nullptr;  // null: the layers are others
  float epsilon = 0;
};

// (x - mean(x)) / sqrt(mean((x - mean(x))²) + ε) over the last dimension.
Match MatchNormalization(const Layer& layer) {
  const auto* mul = layer.As<ElementWiseMulLayer>();
  if (!mul) return {};
  for (uint32_t i : {0, 1}) {
    const Tensor& difference = *mul->GetInput(i);
    Tensor* x = GetCenteredOperand(difference);
    const Tensor* variance = x ? GetOperandOfInverseRoot(*mul->GetInput(1 - i)) : nullptr;
    const auto epsilon = variance ? GetAddend(*variance, difference) : std::nullopt;
    if (epsilon >= 0.0f) return {x, *epsilon};
  }
  return {};
}

// tanh(log(x)).
Match MatchLogTanh(const Layer& layer) {
  const auto* log = layer.Is<TanhLayer>() ? GetProducer<LogLayer>(*layer.GetInput(0)) : nullptr;
  return {log ? log->GetInput(0) : nullptr};
}

// One value for each element of the last dimension.
Constant* MakeVector(Context& context, const Tensor& x, int32_t value) {
  return context.CreateFilledConstant({x.shape.type, {x.shape.Back()}}, value);
}

void AddLayerNorm(GraphBuilder& builder, const Shape& result, const Match& match) {
  Context& context = builder.context;
  Tensor* gamma = MakeVector(context, *match.x, 1);
  Tensor* beta = MakeVector(context, *match.x, 0);
  auto* layer = builder.Create<LayerNormLayer>(result, {match.x, gamma, beta}, -1, -1);
  // The smallest half may stand for much less, and is as good as 0 to a variance.
  if (match.epsilon <= (result.type == DataType::Float16 ? 0x1p-24f : 0)) return;
  layer->annotations.Set(context.InternString(kEpsilon),
                         context.CreateAnnotation(double{match.epsilon}));
}

// 1 - 2 / (x² + 1): also right where x² is infinite.
void AddLogTanh(GraphBuilder& builder, const Shape& result, const Match& match) {
  Tensor* x = match.x;
  Tensor* one = MakeVector(builder.context, *x, 1);
  Tensor* two = MakeVector(builder.context, *x, 2);
  Tensor* square = builder.Create<ElementWiseMulLayer>(result, {x, x})->GetOutput();
  Tensor* sum = builder.Create<ElementWiseAddLayer>(result, {square, one})->GetOutput();
  Tensor* quotient = builder.Create<ElementWiseDivLayer>(result, {two, sum})->GetOutput();
  builder.Create<ElementWiseSubLayer>(result, {one, quotient});
}

constexpr struct {
  Match (*find)(const Layer& last);
  void (*rewrite)(GraphBuilder& builder, const Shape& result, const Match& match);
} kPatterns[] = {
    {MatchNormalization, AddLayerNorm},
    {MatchLogTanh, AddLogTanh},
};

// The layers on the way from `x` to `last`, which comes first. Nothing when another layer reads
// what one of them computes.
llvm::SmallVector<Layer*, 10> CollectOwnLayers(const Tensor* x, Layer& last) {
  llvm::SmallVector<Layer*, 10> layers{&last};
  for (size_t i = 0; i < layers.size(); ++i) {
    for (const InputLink& input : layers[i]->GetInputs()) {
      Layer* producer = input.Get() == x ? nullptr : input.Get()->GetProducer();
      if (producer && !llvm::is_contained(layers, producer)) layers.push_back(producer);
    }
  }
  for (const Layer* layer : llvm::drop_begin(layers)) {
    for (const InputLink& use : layer->GetOutput()->uses) {
      if (!llvm::is_contained(layers, use.user)) return {};
    }
  }
  return layers;
}

}  // namespace

bool RewritePatternPass::Run(Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& last = *position++;
    for (const auto& pattern : kPatterns) {
      const Match match = pattern.find(last);
      Tensor* x = match.x;
      if (!x || !CanCompute(*x) || x->shape.dims() != last.GetOutput()->shape.dims()) continue;
      const auto layers = CollectOwnLayers(x, last);
      if (layers.empty()) continue;
      Graph candidate(graph.module);
      GraphBuilder builder(candidate);
      pattern.rewrite(builder, last.GetOutput()->shape, match);
      if (!isSupported({layers.begin(), layers.end()}, candidate)) continue;
      Tensor* result = candidate.back().GetOutput();
      ReplaceLayerWith(last, candidate, result, /*copyAnnotations=*/false);
      for (Layer* layer : layers) graph.Erase(layer);
      break;
    }
  }
  return true;
}

}  // namespace quiren::qir
