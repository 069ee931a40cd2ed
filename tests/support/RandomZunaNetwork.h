#pragma once

#include <llvm/Support/MathExtras.h>

#include <numeric>

#include "compiler/TargetRegistry.h"
#include "proprietary/backends/zuna/v1/support/ZunaSupportChecker.h"
#include "proprietary/backends/zuna/v3/target/ZunaBackend.h"
#include "tests/support/CommandProof.h"

// Random networks of layers that ZUNA supports, or another accelerator. The same seed always gives
// the same network:
//
//   RandomZunaNetwork network(seed, target, RandomZunaNetwork::Purpose::kNumbers);
//   if (!network.IsTaken()) continue;
//
// `draw_(low, high)` returns a random number from `low` to `high`. So `draw_(0, 3) ? a : b` is `a`
// in three of four cases.

namespace quiren::test {

class RandomZunaNetwork : public CommandNetwork {
 public:
  // What the test does with the network.
  enum class Purpose {
    kCommands,  // checks commands with Prove(). Some layers are of kinds that only rewrites make
    kNumbers,   // runs it: all layers can come from callers, and GetTolerance knows how exact it is
    kSizes,     // only compiles it: the layers are those of kNumbers, with thousands of channels
    kFlows,     // checks flows of ZUNA 3.0, with layers like those of kCommands
  };

  // Returns whether an accelerator supports a layer. With such a function, networks aren't for
  // ZUNA: they have 8-bit types or floats, and larger images.
  using TakesLayer = std::function<bool(const qir::Graph&, const qir::Layer&)>;

  // Makes one or two inputs, tries to add 3 to 12 layers, and adds the outputs. Images have few
  // rows and columns, or from 17 to `side` of them if `side` is larger than that.
  RandomZunaNetwork(uint32_t seed, compiler::TargetId::Kind generation, Purpose purpose,
                    TakesLayer takesLayer = {}, uint32_t side = 0)
      : RandomZunaNetwork(Empty(), seed, generation, purpose, std::move(takesLayer), side) {
    for (uint32_t i = draw_(1, 2); i != 0; --i) {
      const Dimensions dims{draw_(0, 5) ? 1 : draw_(2, 4), DrawSide(), DrawSide(), DrawChannels()};
      tensors_.push_back(AddInput(draw_(0, 7) ? dims : DropAxes(dims, draw_(1, 3))));
    }
    // Choose few kinds of layers, so that they often follow on each other.
    std::vector<uint32_t> kinds(draw_(2, 4));
    for (uint32_t& kind : kinds) kind = DrawKind();
    for (uint32_t i = draw_(3, 12); i != 0; --i) {
      Note(AddLayer(kinds[draw_(0, kinds.size() - 1)], Pick()));
    }
    AddOutputs();
  }

  // Returns whether the accelerator supports all layers. Each was supported when it was added, but
  // that can change with the layers that read its result.
  bool IsTaken() const {
    return !graph.outputs.empty() &&
           llvm::all_of(graph, [&](const qir::Layer& layer) { return IsTaken(layer); });
  }

  // Returns how far the numbers of a tensor may be from those of the plain kernels, if each layer
  // rounds as well as its accelerator should.
  float GetTolerance(const qir::Tensor& tensor) const {
    const auto error = errors_.find(&tensor);
    return error == errors_.end() ? 0 : error->second;
  }

 protected:
  using Tensor = qir::Tensor;
  using Dimensions = qir::Dimensions;

  // Makes a network without layers, for classes that add their own.
  struct Empty {};
  RandomZunaNetwork(Empty, uint32_t seed, compiler::TargetId::Kind generation, Purpose purpose,
                    TakesLayer takesLayer = {}, uint32_t side = 0)
      : CommandNetwork(DrawType(seed, takesLayer != nullptr), generation),
        takesLayer_(std::move(takesLayer)),
        isProof_(purpose == Purpose::kCommands || purpose == Purpose::kFlows),
        hasFlows_(purpose == Purpose::kFlows),
        hasNumbers_(purpose == Purpose::kNumbers),
        hasSizes_(purpose == Purpose::kSizes),
        hasOwnTypes_(hasNumbers_ && seed / 4 % 4 != 0),
        mixesTypes_(hasOwnTypes_ && !takesLayer_ && seed / 4 % 4 != 1),
        side_(side),
        draw_{std::mt19937(seed)} {
    fuses = seed / 4 % 2;
    bridgesEnds = seed / 8 % 4 == 0;
  }

  // Returns the result of a new layer. Removes the layer, and returns nullptr, if the accelerator
  // doesn't support it, or if the result would be too uncertain.
  Tensor* Keep(Tensor* result) {
    if (!result || (SetType(*result) && IsTaken(*result->GetProducer()))) return result;
    graph.Erase(result->GetProducer());
    return nullptr;
  }
  // Does the same, and lets later layers read the result.
  Tensor* Note(Tensor* result) {
    result = Keep(result);
    if (result) tensors_.push_back(result);
    return result;
  }

  Tensor* AddInput(const qir::Dimensions& dims) { return AddInput(DrawInputType(dims)); }
  Tensor* AddInput(const qir::Shape& shape) {
    Tensor* input = ZunaGraph::AddInput(shape);
    if (hasNumbers_) numbers_.Set(*input, GraphRunner::MakeInputs(graph).back());
    return input;
  }

  // Makes outputs of all results that no layer reads, and of some others.
  void AddOutputs() {
    for (Tensor* tensor : tensors_) {
      if (tensor->GetProducer() && (tensor->uses.empty() || draw_(0, 9) == 0)) AddOutput(tensor);
    }
  }

  // Returns whether the accelerator supports the layer.
  bool IsTaken(const qir::Layer& layer) const {
    if (!qir::ValidateLayer(layer)) return false;
    if (takesLayer_) return (!hasNumbers_ || IsSmall(layer)) && takesLayer_(graph, layer);
    if (hasFlows_) {
      return llvm::all_of(layer.GetOutputs(),
                          [](const Tensor& tensor) { return tensor.shape.GetNumElements() != 0; });
    }
    // Only rewrites make these layers, so the support checker doesn't know them.
    if (layer.Is<qir::LoadLayer, qir::StoreLayer>()) {
      return zuna::V1_X::TilingApiQuery(target, options, layer);
    }
    if (target == compiler::TargetId::ZUNA_3_0) {
      const auto verdicts = zuna::V3_0::ZunaBackend(target, options).GetSupportedOperations(graph);
      const auto position = llvm::find_if(graph, [&](const auto& one) { return &one == &layer; });
      return verdicts[std::distance(graph.begin(), position)];
    }
    zuna::V1_X::ZunaSupportChecker checker(target, options, graph);
    checker.Visit(layer);
    return checker.GetVerdicts().back();
  }

  // Returns false for convolutions that take the plain kernels too long, and for those whose sums
  // of 8-bit products needn't fit in 32 bits.
  static bool IsSmall(const qir::Layer& layer) {
    constexpr uint64_t kMostProducts = 1 << 20;  // in the whole layer
    constexpr uint64_t kMostTaps = 1 << 15;      // of an output channel: 2^15 * 255 * 255 < 2^31
    if (!layer.Is<qir::ConvolutionBase>()) return true;
    const qir::Shape& filter = layer.GetInput(1)->shape;
    const uint64_t taps = filter.GetNumElements() /
                          (layer.Is<qir::DepthwiseConv2DLayer>() ? filter.Back() : filter[0]);
    return taps <= kMostTaps && taps * layer.GetOutput()->shape.GetNumElements() <= kMostProducts;
  }

  // Returns the element type of a network, for ZUNA or for other accelerators.
  static qir::DataType DrawType(uint32_t seed, bool isForOthers) {
    using enum qir::DataType;
    constexpr qir::DataType kOthers[] = {Int8Asymmetric, UInt8Asymmetric, Float32, Float16};
    if (isForOthers) return kOthers[seed % 4];
    constexpr qir::DataType kTypes[] = {Int8Symmetric, UInt8Asymmetric, Int16Symmetric, Float16};
    return kTypes[seed % 4];
  }

  // Returns the largest absolute value of a tensor.
  float GetLargest(const Tensor& tensor) {
    float largest = 0;
    for (float number : numbers_.Get(tensor)) largest = std::max(largest, std::abs(number));
    return largest;
  }
  // Returns by how much a convolution can enlarge an error of its input: the largest sum of
  // absolute weights that an output channel has.
  float GetGain(const qir::Layer& layer) {
    const Tensor& filter = *layer.GetInput(1);
    const bool isDepthwise = layer.Is<qir::DepthwiseConv2DLayer>();
    const size_t outputs = isDepthwise ? filter.shape.Back() : filter.shape[0];
    const auto& weights = numbers_.Get(filter);
    std::vector<float> gains(outputs);
    for (size_t i = 0; i < weights.size(); ++i) {
      gains[isDepthwise ? i % outputs : i / (weights.size() / outputs)] += std::abs(weights[i]);
    }
    return *std::max_element(gains.begin(), gains.end());
  }

  // Returns how far the result of a layer may be off, before it is rounded, because its operands
  // are. `error` is how far the first operand, `a`, may be off.
  float GetError(const qir::Layer& layer) {
    const Tensor& a = *layer.GetInput(0);
    const float error = GetTolerance(a);
    if (layer.Is<qir::SigmoidLayer>()) return error / 4;  // its slope is at most 1/4
    if (layer.Is<qir::ExpLayer>()) return std::exp(GetLargest(a) + error) * error;
    if (layer.Is<qir::SqrtLayer>()) return std::sqrt(error);
    // The exponent is always 2: (a + error)^2 - a^2 = (2 * a + error) * error.
    if (layer.Is<qir::PowLayer>()) return (2 * GetLargest(a) + error) * error;
    if (layer.Is<qir::SquaredDifferenceLayer>()) {
      const Tensor& b = *layer.GetInput(1);
      const float both = error + GetTolerance(b);
      return (2 * (GetLargest(a) + GetLargest(b)) + both) * both;
    }
    if (layer.Is<qir::ElementWiseDivLayer>()) return error / kLeastDivisor;
    if (layer.Is<qir::HardSwishLayer>()) return error * 1.5f;  // its slope is at most 1.5
    if (layer.Is<qir::ConvolutionBase>()) {
      const Tensor& filter = *layer.GetInput(1);
      const float taps = filter.shape.GetNumElements() / layer.GetOutput()->shape.Back();
      return GetGain(layer) * error + (GetLargest(a) + error) * taps * GetTolerance(filter);
    }
    if (layer.Is<qir::ElementWiseMulLayer, qir::ChannelWiseMulLayer, qir::PReluLayer>()) {
      const Tensor& b = *layer.GetInput(1);
      // A PReLU multiplies only negative numbers by `b`, and leaves the others as they are.
      const float leastFactor = layer.Is<qir::PReluLayer>() ? 1 : 0;
      return std::max(leastFactor, GetLargest(b)) * error + GetLargest(a) * GetTolerance(b);
    }
    if (layer.Is<qir::ElementWiseAddLayer, qir::ElementWiseSubLayer>()) {
      return error + GetTolerance(*layer.GetInput(1));
    }
    if (layer.Is<qir::SumLayer>()) {
      return error * a.shape.GetNumElements() / layer.GetOutput()->shape.GetNumElements();
    }
    float largest = 0;
    for (const Tensor* operand : layer.GetInputTensors()) {
      largest = std::max(largest, GetTolerance(*operand));
    }
    return largest;
  }

  // Returns how far rounding may change the results of a layer. `largest` is their largest absolute
  // value, before the type cuts off what is beyond its range.
  float GetRounding(qir::Layer& layer, float largest) {
    const bool hasParts = layer.Is<qir::TransposeConv2DLayer>();
    if (type == qir::DataType::Float32) return 1e-5f * std::max(1.0f, largest);
    if (takesLayer_ && type == qir::DataType::Float16) return 0x1p-10f * std::max(1.0f, largest);
    const qir::Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
    if (takesLayer_) return result.GetScale();

    // From here on, the accelerator is ZUNA. In half precision, large operands make large errors,
    // too.
    for (const Tensor* operand : layer.GetInputTensors()) {
      if (!operand->IsConstant()) largest = std::max(largest, GetLargest(*operand));
    }
    const float halfError = (hasParts ? 12 : 4) * 0x1p-11f * std::max(1.0f, largest);
    if (!result.IsQuantized()) return halfError;

    // A quantised result may be off by a step, or by two if it is computed in parts.
    float step = result.GetScale();
    // Averages can be rounded to the steps of their input.
    if (BaseType(type) == qir::DataType::Int16 &&
        layer.Is<qir::AvgPool2DLayer, qir::L2Pool2DLayer, qir::MeanLayer, qir::ResizeLayer>()) {
      step = std::max(step, input.GetScale());
    }
    float error = (hasParts ? 2 : 1) * step;
    if (layer.Is<qir::EluLayer>()) error += 0x1p-23f;  // its table has e^x - 1 in single precision
    if (!input.IsQuantized()) return error + halfError;

    // The layers that the accelerator runs in place of this one round their results, too.
    const auto parts = zuna::V1_X::Legalize(context, layer, target, options, questions);
    if (!parts) return error;
    // Half precision holds 8-bit numbers exactly. 16-bit numbers lose bits, which adds up in a sum.
    const bool isWideSum = BaseType(type) == qir::DataType::Int16 && layer.Is<qir::SumLayer>();
    const float terms = isWideSum ? float(input.GetNumElements()) / result.GetNumElements() : 1;
    for (const qir::Layer& part : parts->layers) {
      const qir::Shape& shape = part.GetOutput()->shape;
      if (shape.type == qir::DataType::Float16) {
        return error + 0x1p-9f * std::sqrt(terms) * largest;
      }
      // Sums of many channels are computed in parts, which have larger steps.
      if (shape.IsQuantized() && shape.GetScale() > step) error += shape.GetScale() / 2;
    }
    return error;
  }

  // Returns a type for an input, whose numbers lie between -1 and 1.
  qir::Shape DrawInputType(const Dimensions& dims) {
    if (!hasOwnTypes_) return Type(dims);
    constexpr std::pair<float, float> kRanges[] = {{-1, 1}, {0, 1}, {-0.3, 1}, {-1, 0.1}, {0, 0.2}};
    const auto [low, high] = kRanges[draw_(0, std::size(kRanges) - 1)];
    return VarySign(Type(dims, low, high));
  }

  // Returns the type, or sometimes one with a zero point in place of a symmetric one: the same
  // layer can have both.
  qir::Shape VarySign(const qir::Shape& shape) {
    if (!mixesTypes_ || shape.type != qir::DataType::Int8Symmetric ||
        target == compiler::TargetId::ZUNA_1_5 || draw_(0, 1)) {
      return shape;
    }
    return {qir::DataType::Int8Asymmetric, shape, shape.GetScale(), int32_t(draw_(0, 40)) - 20};
  }

  // Returns a type for the results of a layer, which are `numbers`. With `mixesTypes_`, it can be
  // half precision, or fit the numbers badly, as quantisers' types sometimes do. Its range is then
  // from 2^-9 to 2^3 times that of the numbers, or from 2^-6 to 2^6 times for 16-bit integers.
  qir::Shape DrawResultType(const Dimensions& dims, const GraphRunner::Values& numbers) {
    if (!mixesTypes_ || draw_(0, 1)) return FitType(dims, numbers);
    if (IsQuantized(type) && draw_(0, 1)) return {qir::DataType::Float16, dims};
    const auto [lowest, highest] = std::minmax_element(numbers.begin(), numbers.end());
    const float factor = std::ldexp(1.0f, int(draw_(0, 12)) - (type == kWide ? 6 : 9));
    return VarySign(Type(dims, *lowest * factor, *highest * factor));
  }

  // Returns a type for these numbers. With `mayCutOff`, its range sometimes has no room for the
  // largest: it then ends at 3/4 of the lowest or highest number, or earlier.
  qir::Shape FitType(const Dimensions& dims, const GraphRunner::Values& numbers,
                     bool mayCutOff = true) {
    const auto [lowest, highest] = std::minmax_element(numbers.begin(), numbers.end());
    const auto draw = [&](float end) {
      return mayCutOff && draw_(0, 5) == 0 ? end * draw_(0, 3) / 4 : end;
    };
    return Type(dims, draw(*lowest), draw(*highest));
  }

  // Gives the result of a new layer a type and, for Purpose::kNumbers, computes its numbers.
  // Returns false if the layer is invalid or too large for that, or if the numbers would be too
  // uncertain.
  bool SetType(Tensor& result) {
    if (!hasOwnTypes_) result.shape.quant = Type({1}).quant;  // so that everything can be joined
    if (!hasNumbers_) return true;
    const qir::Layer& layer = *result.GetProducer();
    if (!qir::ValidateLayer(layer) || result.shape.GetNumElements() == 0 ||
        (takesLayer_ && !IsSmall(layer))) {
      return false;
    }

    // Choose a type for the real numbers that the layer computes. Mask() needs the type that it has
    // given.
    float largest = 0;
    const bool isMasked = layer.Is<qir::ElementWiseMulLayer>() && layer.GetInput(1)->IsConstant();
    if (hasOwnTypes_ && !isMasked) {
      const qir::Shape given = result.shape;
      result.shape = {qir::DataType::Float32, given};
      numbers_.Compute(layer);
      largest = GetLargest(result);
      result.shape = DrawResultType(given, numbers_.Get(result));
      // Some layers can't change the type: they only move numbers, or need one type for all
      // tensors.
      if (!qir::ValidateLayer(layer) || ((takesLayer_ || mixesTypes_) && !IsTaken(layer))) {
        result.shape = given;
      }
    }

    // Compute the result in this type. Its error must be much smaller than its numbers.
    numbers_.Compute(layer);
    const float largestLeft = GetLargest(result);  // after the type has cut numbers off
    largest = std::max(largest, largestLeft);
    const float error = GetError(layer) + GetRounding(*result.GetProducer(), largest);
    errors_[&result] = error;
    return std::isfinite(largest) && error < largestLeft / 5;
  }

  // Returns a number of rows or columns.
  uint32_t DrawSide() {
    if (side_ > 17) return draw_(17, side_);
    if (takesLayer_ && draw_(0, 2) == 0) return draw_(10, 40);
    return draw_(0, 2) ? 2 * draw_(1, 4) : draw_(1, 9);
  }
  // Returns a number of channels. For a layer with a filter, `inputs` is the number of its input
  // channels, and the result is at most kMostWeights / `inputs`.
  uint32_t DrawChannels(uint32_t inputs = 1) {
    constexpr uint32_t kChannels[] = {1, 1, 2, 2, 3, 4, 5, 8, 12, 14, 16, 16, 20, 32, 32, 48};
    uint32_t channels = kChannels[draw_(0, std::size(kChannels) - 1)];
    if (hasSizes_ && draw_(0, 2)) channels = draw_(0, 1) * channels + 16 * draw_(1, 500);
    return std::clamp(kMostWeights / inputs, 1u, channels);
  }
  // Returns the extents without the first `count`.
  static Dimensions DropAxes(const Dimensions& dims, uint32_t count) {
    return Dimensions(dims.extents().drop_front(count));
  }
  // Returns a tensor for the next layer to read: most often the last one, so that networks get
  // deep.
  Tensor* Pick() {
    return tensors_[draw_(0, 3) ? tensors_.size() - 1 : draw_(0, tensors_.size() - 1)];
  }
  // Adds an input with the extents of `shape`, and sometimes with its type.
  Tensor* AddInputLike(const qir::Shape& shape) {
    return hasOwnTypes_ && draw_(0, 2) ? AddInput(shape.dims()) : AddInput(shape);
  }
  // Returns a tensor with the extents of `like`. Often it is a new one, which has no other reader.
  Tensor* Find(const qir::Shape& like) {
    switch (draw_(0, 3)) {
      case 0:
        for (Tensor* tensor : tensors_) {
          if (tensor->shape.dims() == like.dims() && draw_(0, 1)) return tensor;
        }
        break;
      case 1:
        if (Tensor* part = isProof_ ? nullptr : AddPart(like)) return part;
        break;
      case 2:
        if (Tensor* computed = Note(Add<qir::ReLULayer>({AddInputLike(like)}))) return computed;
    }
    return AddInputLike(like);
  }
  // Returns a tensor with the extents of `like` that is a slice of a larger one.
  Tensor* AddPart(const qir::Shape& like) {
    const Dimensions dims = like.dims();
    Tensor* whole = Pick();
    if (!std::ranges::equal(dims, whole->shape.dims(), std::less_equal())) {
      qir::Shape shape = like;
      for (size_t axis = 0; axis < dims.size(); ++axis) {
        shape[axis] += draw_(0, 1) * draw_(1, dims[axis] + 8);
      }
      whole = AddInputLike(shape);
    }
    std::vector<int32_t> begin;
    for (size_t axis = 0; axis < dims.size(); ++axis) {
      begin.push_back(draw_(0, whole->shape[axis] - dims[axis]));
    }
    return Note(Move<qir::SliceLayer>(
        dims, {whole, MakeInts(begin), MakeInts({dims.begin(), dims.end()})}));
  }
  // Returns a second operand for a tensor like this. It can have an extent of 1 where its elements
  // are repeated.
  Tensor* FindOperand(const qir::Shape& like) {
    if (draw_(0, 2)) return Find(like);
    Dimensions dims = like.dims();
    for (size_t axis = 0; axis < dims.size(); ++axis) {
      // In a proof, CommandMath computes the layers. It can only repeat images and channels: axes 0
      // and 3 of N, H, W and C.
      if (draw_(0, 1) && (!isProof_ || (axis + 4 - dims.size()) % 3 == 0)) dims[axis] = 1;
    }
    while (!isProof_ && dims[0] == 1 && dims.size() > 1 && draw_(0, 1)) dims = DropAxes(dims, 1);
    qir::Shape shape = like;
    shape.SetDimensions(dims);
    return Find(shape);
  }
  // Adds a layer whose result has these extents, and the type of the first input. Most such layers
  // only move numbers.
  template <typename T, typename... Parameters>
  Tensor* Move(const Dimensions& dims, llvm::ArrayRef<Tensor*> inputs, Parameters&&... parameters) {
    qir::Shape shape = inputs[0]->shape;
    shape.SetDimensions(dims);
    return Add<T>(shape, inputs, std::forward<Parameters>(parameters)...);
  }

  // Returns a kind for AddLayer, from 0 to 13. Prove() can't check kind 0.
  uint32_t DrawKind() { return draw_(isProof_, 13); }

  // Adds a layer that reads `x`, and returns its result, or nullptr if the layer can't read `x`.
  Tensor* AddLayer(uint32_t kind, Tensor* x) {
    // In a quantised network, few layers can read half precision: the constants are integers.
    if (IsQuantized(type) && !x->shape.IsQuantized() && draw_(0, 1)) return Convert(x);
    // Layers of the higher kinds need an image, with four axes.
    if (x->shape.GetRank() != 4 && kind > (isProof_ ? 5 : 7)) return Reshape(x);
    const Window window = draw_(0, 1) ? Window{1, 1} : DrawWindow();
    switch (kind) {
      case 0:
        return takesLayer_ || draw_(0, 1) ? AddRareFunction(x) : AddRarestFunction(x);
      case 1:
        return Reshape(x);
      case 2:
        return AddFullyConnected(x);
      case 3:
        return Join(x);
      case 4:
        if (draw_(0, 2) == 0) {
          return hasNumbers_ && draw_(0, 1) ? Mask(x) : Combine<qir::ElementWiseMulLayer>(x);
        }
        return draw_(0, 1) ? Combine<qir::ElementWiseAddLayer>(x)
                           : Combine<qir::ElementWiseSubLayer>(x);
      case 5:
        return AddFunction(x);
      case 6:
        return isProof_ ? AddLoad(x) : AddSlice(x);
      case 7:
        return Transpose(x);
      case 8:
        if (hasFlows_ && draw_(0, 2) == 0) return AddSpreadConvolution(x, window);
        return isProof_ || draw_(0, 3)
                   ? AddConvolution<qir::Conv2DLayer>(x, DrawChannels(x->shape[3]), window)
                   : AddRareConvolution(x, window);
      case 9:
        return AddConvolution<qir::DepthwiseConv2DLayer>(x, x->shape[3], window);
      case 10:
        return AddPool(x);
      case 11:
        return isProof_ ? AddStore(x, Find(x->shape)) : Resize(x);
      case 12:
        return AddBlocks(x);
      default:
        return ScaleByTensor(x);
    }
  }

  Window DrawWindow() {
    const uint32_t size = draw_(1, 3), stride = draw_(1, 2), edge = draw_(0, size - 1);
    return {size, size, {stride, stride}, {edge, edge, edge, edge}};
  }

  // Returns a constant filter. Unless it is for a proof, it has one or two weights other than 0 for
  // each output channel, so that results fill their range, and errors hardly grow.
  qir::Constant* MakeFilter(const Dimensions& dims, bool isDepthwise = false) {
    if (isProof_) return MakeConstant(dims);
    const size_t outputs = dims[isDepthwise ? dims.size() - 1 : 0];
    qir::Constant* shared = FindConstant(dims);
    if (shared && (!shared->shape.IsPerChannelQuantized() ||
                   shared->shape.quant.GetScales().size() == outputs)) {
      return shared;
    }
    const size_t taps = dims.GetNumElements() / outputs;
    std::vector<float> weights(taps * outputs), scales(outputs);
    const float gain = hasOwnTypes_ ? draw_(1, 4) : 1;
    for (size_t i = 0; i < outputs; ++i) {
      // Add the same weight, or its negative, at two random taps. If both are the same tap, its
      // weight can be twice as large. That is 126 steps of the scale, and 8 bits have room for 127.
      const float weight = hasOwnTypes_ ? gain * draw_(1, 8) / 16 : 0.5f;
      scales[i] = weight / 63;
      for (uint32_t part : {0, 1}) {
        const size_t tap = draw_(0, taps - 1);
        weights[isDepthwise ? tap * outputs + i : i * taps + tap] +=
            (i + part) % 3 ? weight : -weight;
      }
    }

    // Choose a type: with one scale for all weights, or sometimes with one for each output channel.
    qir::Shape shape = hasOwnTypes_ ? FitType(dims, weights, /*mayCutOff=*/false) : Type(dims);
    if (hasOwnTypes_ && outputs > 1 && GetDataTypeSize(type) == 1 && draw_(0, 1)) {
      shape = {qir::DataType::Int8Symmetric, dims,
               qir::QuantInfo(context.CopyArray<float>(scales), {})};
    }
    return Keep(ZunaGraph::MakeConstant(shape, [&](size_t i) { return weights[i]; }));
  }
  // Returns a filter, which can also be an input or a computed tensor. That is more frequent with a
  // multiple of 16 channels, which most accelerators need for it.
  Tensor* FindFilter(const Dimensions& dims, bool isDepthwise = false) {
    const bool isConstant = (isProof_ && dims.size() == 2) || draw_(0, dims.Back() % 16 ? 7 : 1);
    return isConstant ? MakeFilter(dims, isDepthwise) : Find(Type(dims));
  }
  // Returns a constant with a factor for each channel.
  qir::Constant* MakeFactors(uint32_t channels) {
    if (!hasOwnTypes_) return MakeConstant({channels});
    if (qir::Constant* shared = FindConstant({channels})) return shared;
    const float high = draw_(1, 4) / 4.0f, low = -high * draw_(0, 4) / 4;
    return Keep(ZunaGraph::MakeConstant(Type({channels}, low, high), [&](size_t i) {
      return std::max(low, high * std::sin(i * 1.7f + 1));
    }));
  }
  // Returns a constant with these extents that another layer has, or nullptr.
  qir::Constant* FindConstant(const Dimensions& dims) {
    for (qir::Constant* constant : constants_) {
      if (constant->shape.dims() == dims && draw_(0, 1)) return constant;
    }
    return nullptr;
  }
  qir::Constant* Keep(qir::Constant* constant) {
    constants_.push_back(constant);
    return constant;
  }
  qir::Constant* MakeSmallBias(const Tensor* x, const Tensor* filter, uint32_t channels) {
    return MakeBias(x, filter, channels, isProof_ ? 1 : kLargestBias);
  }

  template <typename T>
  Tensor* AddConvolution(Tensor* x, uint32_t channels, const Window& window, uint32_t groups = 1) {
    const bool isDepthwise = std::is_same_v<T, qir::DepthwiseConv2DLayer>;
    Dimensions dims{channels, window.height, window.width, x->shape[3] / groups};
    if (isDepthwise) dims = {1, window.height, window.width, channels};
    Tensor* filter = FindFilter(dims, isDepthwise);
    return Convolve<T>(x, filter, MakeSmallBias(x, filter, channels), window);
  }

  // Adds a convolution with groups, a dilated one or a transposed one.
  Tensor* AddRareConvolution(Tensor* x, Window window) {
    const Dimensions& dims = x->shape;
    switch (draw_(0, 2)) {
      case 0: {
        const uint32_t groups = dims[3] % 2 ? dims[3] : 2;
        return AddConvolution<qir::GroupConv2DLayer>(x, groups * draw_(1, 8), window, groups);
      }
      case 1:
        window.dilation = {draw_(1, 3), draw_(1, 3)};
        return AddConvolution<qir::Conv2DLayer>(x, DrawChannels(), window);
      default: {
        // A transposed convolution that doubles the rows and columns. With stride 2, `rows` become
        // 2 * (rows - 1) + size, of which the padding cuts off size - 2.
        const uint32_t size = draw_(2, 3), channels = DrawChannels();
        Tensor* filter = MakeFilter({channels, size, size, dims[3]});
        return Add<qir::TransposeConv2DLayer>(Type({dims[0], 2 * dims[1], 2 * dims[2], channels}),
                                              {x, filter, MakeSmallBias(x, filter, channels)},
                                              /*stride=*/NNSize{2, 2},
                                              NNPadding{.right = size - 2, .bottom = size - 2},
                                              /*dilationRate=*/NNSize{1, 1});
      }
    }
  }

  // Adds a dilated or transposed convolution, whose pixels the store engine of ZUNA 3.0 spreads.
  Tensor* AddSpreadConvolution(Tensor* x, Window window) {
    const Dimensions& dims = x->shape;
    if (draw_(0, 1)) {
      window.stride = {1, 1};
      window.dilation = {draw_(1, 3), draw_(1, 3)};
      return AddConvolution<qir::Conv2DLayer>(x, DrawChannels(), window);
    }
    const uint32_t channels = DrawChannels(), strideX = draw_(1, 3), strideY = draw_(1, 3);
    Tensor* filter = MakeFilter({channels, draw_(1, 4), draw_(1, 4), dims[3]});
    // The padding goes around an image that has zeros between its pixels. It is less than the
    // window.
    const uint32_t top = draw_(0, filter->shape[1] - 1), left = draw_(0, filter->shape[2] - 1);
    // Returns how many positions the window has along an axis. Behind the last pixel, there can be
    // up to taps - 1 rows or columns of padding, and up to stride - 1 zeros as between two pixels.
    const auto getExtent = [&](uint32_t extent, uint32_t stride, uint32_t taps, uint32_t before) {
      const uint32_t after = draw_(0, (taps - 1) + (stride - 1));
      const int64_t spread = int64_t{extent - 1} * stride + 1;
      return before + spread + after - taps + 1;
    };
    const int64_t height = getExtent(dims[1], strideY, filter->shape[1], top),
                  width = getExtent(dims[2], strideX, filter->shape[2], left);
    if (height <= 0 || width <= 0) return nullptr;
    // Pixels that no weight reaches only get the bias, but in the scale of the result. So the bias
    // is 0 for quantised types.
    Tensor* bias = MakeBias(x, filter, channels, type == qir::DataType::Float16);
    return Add<qir::TransposeConv2DVariant>(
        Type({dims[0], uint32_t(height), uint32_t(width), channels}), {x, filter, bias},
        /*stride=*/NNSize{1, 1}, NNPadding{.top = top, .left = left},
        /*dilationRate=*/NNSize{1, 1}, /*deconvRate=*/NNSize{strideX - 1, strideY - 1});
  }

  // Combines `x` with another tensor. Either can be the first operand.
  template <typename T>
  Tensor* Combine(Tensor* x) {
    const qir::Shape shape = x->shape;
    Tensor* y = FindOperand(shape);
    if (!isProof_ && draw_(0, 1)) std::swap(x, y);
    return Add<T>(shape, {x, y});
  }

  // Multiplies twice by zeros and ones. The results keep the type, whose scale is exactly the
  // product of the operands' scales.
  Tensor* Mask(Tensor* x) {
    Tensor* mask =
        ZunaGraph::MakeConstant({x->shape.type, x->shape, 1.0f}, [](size_t i) { return i % 2; });
    x = Note(Add<qir::ElementWiseMulLayer>({x, mask}));
    return x ? Add<qir::ElementWiseMulLayer>({x, mask}) : nullptr;
  }

  Tensor* AddFunction(Tensor* x) {
    const uint32_t channels = x->shape.Back();
    switch (draw_(0, 3)) {
      case 0:
        return Add<qir::ChannelWiseMulLayer>({x, MakeFactors(channels)});
      case 1:
        if (hasFlows_ && channels == 1) return Add<qir::TanhLayer>({x});
        return Add<qir::PReluLayer>({x, MakeFactors(channels)});
      case 2:
        return Add<qir::SigmoidLayer>({x});
      default:
        return Add<qir::ReLULayer>({x});
    }
  }

  Tensor* AddRareFunction(Tensor* x) {
    switch (draw_(0, 7)) {
      case 0:
        return Add<qir::ReLU6Layer>({x});
      case 1:
        return Add<qir::TanhLayer>({x});
      case 2:
        return Combine<qir::ElementWiseMaxLayer>(x);
      case 3:
        return Combine<qir::ElementWiseMinLayer>(x);
      case 4:
        return Add<qir::ReLU1Layer>({x});
      case 5:
        return Add<qir::HardSwishLayer>({x});
      case 6:
        return Convert(x);
      default:
        return Reduce(x);
    }
  }

  // Adds a conversion of `x` between quantised types, or from or to half precision. Returns nullptr
  // if the network isn't quantised.
  Tensor* Convert(Tensor* x) {
    if (!IsQuantized(type)) return nullptr;
    if (!x->shape.IsQuantized()) return Add<qir::QuantizeLayer>(Type(x->shape), {x});
    return mixesTypes_ && draw_(0, 1)
               ? Add<qir::DequantizeLayer>({qir::DataType::Float16, x->shape}, {x})
               : Add<qir::RequantizeLayer>({x});
  }

  // Adds a function that ZUNA mostly computes with layers of other kinds.
  Tensor* AddRarestFunction(Tensor* x) {
    const qir::Shape one(qir::DataType::Float16, {1});
    switch (draw_(0, 10)) {
      case 0:
        return Add<qir::EluLayer>({x}, /*alpha=*/1.0f);
      case 1:
        return Add<qir::ExpLayer>({x});
      case 2:
        return hasNumbers_ && llvm::all_of(numbers_.Get(*x), [](float x) { return x >= 0; })
                   ? Add<qir::SqrtLayer>({x})
                   : Add<qir::AbsLayer>({x});
      case 3:
        return Add<qir::NegLayer>({x});
      case 4:
        return Add<qir::PowLayer>({x, ZunaGraph::MakeConstant(one, [](size_t) { return 2; })});
      case 5:
        return Combine<qir::SquaredDifferenceLayer>(x);
      case 6: {
        // The divisors are 1.1, 2.2 and 3.3 times kLeastDivisor. So they aren't below it even when
        // their type rounds them.
        const uint32_t channels = x->shape.Back();
        const qir::Shape divisors = hasOwnTypes_ ? Type({channels}, 0, 2) : Type({channels}, 2);
        return Add<qir::ElementWiseDivLayer>({x, ZunaGraph::MakeConstant(divisors, [](size_t i) {
                                                return kLeastDivisor * 1.1f * (1 + i % 3);
                                              })});
      }
      case 7:
        return Reduce<qir::ReduceMaxLayer>(x);
      case 8:
        return Reduce<qir::ReduceMinLayer>(x);
      case 9:
        return Reduce<qir::SumLayer>(x);
      default:
        return Add<qir::SoftMaxLayer>({x}, /*beta=*/1.0f, /*axis=*/x->shape.GetRank() - 1);
    }
  }

  Tensor* AddPool(Tensor* x) {
    Window window = DrawWindow();
    // The pooling engine of ZUNA 3.0 can't move a window by more than the window's size.
    if (hasFlows_ && window.width == 1) window.stride = {1, 1};
    if (isProof_ || draw_(0, 1)) return Pool<qir::MaxPool2DLayer>(x, window);
    return takesLayer_ || draw_(0, 1) ? Pool<qir::AvgPool2DLayer>(x, window)
                                      : Pool<qir::L2Pool2DLayer>(x, window);
  }

  // Reduces some of the axes to 1.
  template <typename T = qir::MeanLayer>
  Tensor* Reduce(Tensor* x) {
    Dimensions dims = x->shape.dims();
    std::vector<int32_t> axes;
    for (uint32_t axis = 0; axis < dims.size(); ++axis) {
      if (draw_(0, 1)) continue;
      axes.push_back(axis);
      dims[axis] = 1;
    }
    return axes.empty() ? nullptr : Move<T>(dims, {x, MakeInts(axes)}, /*keepDims=*/true);
  }

  // Adds a reshape to other extents. Returns nullptr if they turn out to be those of `x`.
  Tensor* Reshape(Tensor* x) {
    // Choose the batch, the channels and the rows, as far as they divide the number of elements.
    // The columns get what remains.
    uint32_t remaining = x->shape.GetNumElements();
    Dimensions dims{1, 1, 1, 1};
    if (x->shape.GetRank() == 4 && draw_(0, 1)) remaining /= dims[0] = x->shape[0];
    const uint32_t channels = draw_(0, 1) ? x->shape.Back() : DrawChannels();
    if (remaining % channels == 0) remaining /= dims[3] = channels;
    for (uint32_t factor : {draw_(1, 8), draw_(1, 8)}) {
      if (remaining % factor == 0) remaining /= factor, dims[1] *= factor;
    }
    dims[2] = remaining;

    // In one of four cases, join one to three of the first axes with the next one.
    for (uint32_t i = draw_(0, 3) ? 0 : draw_(1, 3); i != 0; --i) {
      dims[1] *= dims[0];
      dims = DropAxes(dims, 1);
    }
    return dims == x->shape.dims() ? nullptr : Move<qir::ReshapeLayer>(dims, {x});
  }

  // Adds a fully connected layer, for which each image is a row.
  Tensor* AddFullyConnected(Tensor* x) {
    const uint32_t rows = x->shape[0], inputs = x->shape.GetNumElements() / rows;
    Tensor* filter = FindFilter({DrawChannels(inputs), inputs});
    return Add<qir::FullyConnectedLayer>(Type({rows, filter->shape[0]}, /*range=*/10),
                                         {x, filter, MakeSmallBias(x, filter, filter->shape[0])});
  }

  // Loads a part of `x`, or every second row or column.
  Tensor* AddLoad(Tensor* x) {
    Dimensions dims = x->shape.dims();
    std::array<uint32_t, 4> offset{};
    NNMultiplier steps;  // `width` is the step from row to row, `channel` from column to column
    if (draw_(0, 2) == 0) {
      const bool skipsRows = draw_(0, 1);
      (skipsRows ? steps.width : steps.channel) = 2;
      uint32_t& extent = dims[skipsRows ? 1 : 2];
      if (extent < 2) return nullptr;
      extent /= 2;
      offset[skipsRows ? 1 : 2] = draw_(0, 1);
    } else {
      for (size_t axis = 1; axis < 4; ++axis) {
        if (draw_(0, 1)) continue;
        const uint32_t whole = dims[axis];
        dims[axis] = draw_(1, draw_(0, 1) ? whole : std::min(whole, 2u));
        const uint32_t last = whole - dims[axis];
        const uint32_t offsets[] = {0, last, draw_(0, last), draw_(0, last) / 8 * 8};
        offset[axis] = offsets[draw_(0, 3)];
      }
    }
    return Move<qir::LoadLayer>(dims, {x}, NNTesseract{offset[0], offset[1], offset[2], offset[3]},
                                NNMultiplier(steps), /*volatility=*/draw_(0, 3) == 0);
  }

  // Adds a slice as callers describe it, perhaps with steps.
  Tensor* AddSlice(Tensor* x) {
    const bool hasSteps = draw_(0, 2) == 0;
    Dimensions dims = x->shape.dims();
    std::vector<int32_t> begin(dims.size()), steps(dims.size(), 1);
    for (size_t axis = 0; axis < dims.size(); ++axis) {
      if (draw_(0, 1)) continue;
      begin[axis] = draw_(0, dims[axis] - 1);
      dims[axis] -= begin[axis];
      if (hasSteps && axis + 1 < dims.size()) {
        steps[axis] = draw_(1, 3);
        dims[axis] = (dims[axis] - 1) / steps[axis] + 1;
      }
      dims[axis] = draw_(1, dims[axis]);
    }
    if (hasSteps) return Move<qir::StridedSliceLayer>(dims, {x, MakeInts(begin), MakeInts(steps)});
    return Move<qir::SliceLayer>(dims, {x, MakeInts(begin), MakeInts({dims.begin(), dims.end()})});
  }

  // Adds a resize. Returns nullptr if two pixels are equally near, so that rounding decides between
  // them, or if there are more than 64 rows or columns.
  Tensor* Resize(Tensor* x) {
    Dimensions dims = x->shape.dims();
    for (size_t axis : {1, 2}) dims[axis] = draw_(1, 2 * dims[axis]);
    const auto mode = draw_(0, 1) ? qir::ResizeMode::kBilinear : qir::ResizeMode::kNearest;
    const bool alignsCorners = draw_(0, 3) == 0;
    for (size_t axis : {1, 2}) {
      const uint32_t from = x->shape[axis], to = dims[axis];
      if (from > 64 || to > 64) return nullptr;
      if (mode == qir::ResizeMode::kBilinear) continue;
      // With aligned corners, a position can lie halfway between two pixels. Without, it can lie
      // where the next pixel begins, but for rounding.
      for (uint32_t i = 1; i + 1 < to && alignsCorners; ++i) {
        if (2 * i * (from - 1) % (2 * (to - 1)) == to - 1) return nullptr;
      }
      const uint32_t common = std::gcd(from, to);
      if (!alignsCorners && common != 1 && !llvm::isPowerOf2_32(to / common)) return nullptr;
    }
    return Move<qir::ResizeLayer>(dims, {x}, mode, alignsCorners, /*halfPixelCenters=*/false);
  }

  // Stores both tensors in one, with alternating rows or columns, or one after the other.
  Tensor* AddStore(Tensor* x, Tensor* y) {
    Dimensions dims = x->shape.dims();
    const uint32_t axis = draw_(1, 3);
    std::array<uint32_t, 4> offset{};
    offset[axis] = dims[axis];
    NNMultiplier steps;  // `width` is the step from row to row, `channel` from column to column
    if (axis != 3 && draw_(0, 1)) {
      offset[axis] = 1;
      (axis == 1 ? steps.width : steps.channel) = 2;
    }
    dims[axis] *= 2;
    return Move<qir::StoreLayer>(
        dims, {x, y}, std::vector<NNTesseract>{{}, {offset[0], offset[1], offset[2], offset[3]}},
        std::vector<NNMultiplier>{steps, steps});
  }

  // Joins `x` with one or two other tensors along an axis.
  Tensor* Join(Tensor* x) {
    Dimensions dims = x->shape.dims();
    const uint32_t axis = draw_(dims.GetRank() == 4, dims.GetRank() - 1);
    std::vector<Tensor*> parts = {x};
    for (Tensor* tensor : tensors_) {
      Dimensions other = tensor->shape.dims();
      if (other.GetRank() != dims.GetRank() || draw_(0, 1) || parts.size() > 2) continue;
      other[axis] = x->shape[axis];
      if (other == x->shape.dims()) parts.push_back(tensor);
    }
    if (parts.size() == 1) {
      qir::Shape shape = x->shape;
      shape[axis] = draw_(1, 16);
      parts.push_back(AddInputLike(shape));
    }
    std::shuffle(parts.begin(), parts.end(), draw_.random);
    dims[axis] = 0;
    for (const Tensor* part : parts) dims[axis] += part->shape[axis];
    return Move<qir::ConcatLayer>(dims, parts, axis);
  }

  // Moves blocks of 2x2 pixels to the channels of one pixel, or the other way round.
  Tensor* AddBlocks(Tensor* x) {
    const Dimensions dims = x->shape.dims();
    if (dims[3] % 4 == 0 && draw_(0, 1)) {
      return Move<qir::DepthToSpaceLayer>({dims[0], dims[1] * 2, dims[2] * 2, dims[3] / 4}, {x},
                                          /*blockSize=*/2);
    }
    if (dims[1] % 2 || dims[2] % 2) return nullptr;
    return Move<qir::SpaceToDepthLayer>({dims[0], dims[1] / 2, dims[2] / 2, dims[3] * 4}, {x},
                                        /*blockSize=*/2);
  }

  // Changes the order of the axes at random. In a network for a proof, the first axis stays first.
  Tensor* Transpose(Tensor* x) {
    Dimensions dims = x->shape.dims();
    std::vector<int32_t> order(dims.size());
    std::iota(order.begin(), order.end(), 0);
    std::shuffle(order.begin() + isProof_, order.end(), draw_.random);
    for (size_t i = 0; i < order.size(); ++i) dims[i] = x->shape[order[i]];
    return Move<qir::TransposeLayer>(dims, {x, MakeInts(order)});
  }

  // Multiplies each channel by a number that the network has computed for it. Without such numbers,
  // adds a pool that computes some.
  Tensor* ScaleByTensor(Tensor* x) {
    for (Tensor* tensor : tensors_) {
      if (tensor->GetProducer() && tensor->shape.dims() == Dimensions{1, 1, 1, x->shape[3]}) {
        return Add<qir::ChannelWiseMulLayer>({x, tensor});
      }
    }
    return Pool<qir::AvgPool2DLayer>(x, {x->shape[1], x->shape[2]});
  }

  static constexpr uint32_t kMostWeights = 1 << 21;  // limits filters: see DrawChannels
  static constexpr float kLargestBias = 0.1f, kLeastDivisor = 0.5f;
  static constexpr auto kWide = qir::DataType::Int16Symmetric;

  const TakesLayer takesLayer_;  // empty for ZUNA
  const bool isProof_;           // Purpose::kCommands or kFlows: the network is "for a proof"
  const bool hasFlows_;
  const bool hasNumbers_;
  const bool hasSizes_;
  const bool hasOwnTypes_;  // each tensor has a scale of its own
  // Whether half precision is mixed with integers, too, and small steps with large ones.
  const bool mixesTypes_;
  const uint32_t side_;
  Picker draw_;
  std::vector<Tensor*> tensors_;  // that new layers may read
  std::vector<qir::Constant*> constants_;
  GraphRunner numbers_;
  std::unordered_map<const Tensor*, float> errors_;  // the tolerance of each computed tensor
};

// Returns a function that asks a registered target whether it supports a layer.
inline RandomZunaNetwork::TakesLayer AskTarget(compiler::TargetId::Kind target) {
  return [=](const qir::Graph& graph, const qir::Layer& layer) -> bool {
    const CompilerOptions options;
    const auto backend = TargetRegistry::Get().CreateTarget(options, target);
    const auto position = llvm::find_if(graph, [&](const auto& one) { return &one == &layer; });
    return backend->GetSupportedOperations(graph)[std::distance(graph.begin(), position)];
  };
}

}  // namespace quiren::test
