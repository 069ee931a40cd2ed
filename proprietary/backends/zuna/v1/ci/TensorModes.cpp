#include "proprietary/backends/zuna/v1/ci/TensorModes.h"

#include "proprietary/backends/zuna/InputMapper.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

using compiler::TargetId;
using qir::Layer;
using qir::Tensor;

class ModeQuery {
 public:
  explicit ModeQuery(TargetId::Kind target, bool isSecondInput = false)
      : target_(target), isSecondInput_(isSecondInput) {}

  uint32_t GetOutputModes(const Layer& layer) const;
  uint32_t GetInputModes(const Layer& layer) const;

 private:
  // Returns the modes in which layers without a rule of their own can read or write the tensor.
  uint32_t GetCommonModes(const Tensor* tensor) const {
    return tensor->shape.Back() <= 4 ? k4C | k16C : k16C;
  }
  // Returns the modes that `getModes` returns for all elements of the range.
  template <typename Range, typename F>
  static uint32_t Intersect(const Range& range, F&& getModes) {
    uint32_t modes = k1C | k4C | k16C;
    for (const auto& element : range) modes &= getModes(element);
    return modes;
  }
  bool IsZuna15Or17() const { return target_ < TargetId::ZUNA_2_0; }

  const TargetId::Kind target_;
  const bool isSecondInput_;
};

// Returns the modes in which the convolution can write a result of up to 4 channels.
uint32_t GetConvolutionModes(const qir::Conv2DBase& layer) {
  const auto& filter = layer.GetInput(1)->shape;
  const auto [x, y] = layer.stride;
  const auto takesStride = [](uint32_t stride) {
    return stride == 1 || stride == 2 || stride == 4;
  };
  constexpr uint32_t kMaxTaps = 64;
  const bool isSmall = filter[qir::Dimensions::H] * filter[qir::Dimensions::W] <= kMaxTaps;
  return isSmall && takesStride(x) && takesStride(y) ? k4C | k16C : k16C;
}

// Returns the modes in which the accelerator can write the layer's result, as a sum of bits. The
// modes say how much memory a pixel takes: that of 1 channel (k1C), of 4 channels (k4C), or a
// multiple of 16 bytes (k16C).
uint32_t ModeQuery::GetOutputModes(const Layer& layer) const {
  using namespace qir;  // NOLINT: twenty kinds
  if (layer.Is<OutputLayer>()) return 0;

  // One command computes all layers of a composite. If one of them moves channels into space, it
  // decides alone. Otherwise only modes count that are possible for all of them.
  if (const auto* composite = layer.As<CompositeLayer>()) {
    if (const auto* rearranging = FindLayer<DepthToSpaceLayer>(layer)) {
      return GetOutputModes(*rearranging);
    }
    return Intersect(composite->layers, [this](const Layer& l) { return GetOutputModes(l); });
  }

  // What the accelerator can write for each family of layers.
  const uint32_t channels = layer.GetOutput()->shape.Back();
  const uint32_t modes = GetCommonModes(layer.GetOutput());
  if (layer.Is<Conv2DLayer, TransposeConv2DVariant>()) {
    return modes & GetConvolutionModes(static_cast<const Conv2DBase&>(layer));
  }
  if (layer.Is<ConvolutionBase, Pool2DBase, TransposeLayer>()) return k16C;
  if (layer.Is<ResizeBase>() && target_ == TargetId::ZUNA_1_5) return k16C;
  // Layers that rearrange blocks can write a single mode, which depends on the channels.
  if (layer.Is<DepthToSpaceLayer>()) return channels == 4 ? k4C : k1C;
  if (layer.Is<SpaceToBatchLayer>()) return channels == 1 ? k1C : k4C;
  if (layer.Is<SpaceToDepthLayer>()) return channels == 16 ? k16C : k4C;
  // On ZUNA 1.5 and 1.7, a reshape writes the mode that takes the least room.
  if (layer.Is<ReshapeLayer>() && IsZuna15Or17()) {
    return channels == 1 ? k1C : channels <= 4 ? k4C : k16C;
  }
  // A copy of some of the input's channels can only write modes in which it can read the input.
  const bool dropsChannels = layer.Is<LoadLayer>() && layer.GetInput(0)->shape.Back() > channels;
  if (dropsChannels) return modes & GetInputModes(layer);
  return modes;
}

// Returns the modes in which the accelerator can read the layer's input, as a sum of bits. The
// modes say how much memory a pixel takes: that of 1 channel (k1C), of 4 channels (k4C), or a
// multiple of 16 bytes (k16C).
uint32_t ModeQuery::GetInputModes(const Layer& layer) const {
  using namespace qir;  // NOLINT: twenty kinds
  if (layer.Is<OutputLayer>()) return 0;

  // One command computes all layers of a composite.
  if (const auto* composite = layer.As<CompositeLayer>()) {
    // If one of the layers is a convolution, it reads the first input. The second input belongs to
    // an element-wise layer behind it.
    const auto* function = FindLayer<ElementWiseBase>(layer);
    if (const auto* convolution = FindLayer<ConvolutionBase>(layer)) {
      return isSecondInput_ && function ? GetInputModes(*function) : GetInputModes(*convolution);
    }
    return Intersect(composite->layers, [this](const Layer& l) { return GetInputModes(l); });
  }

  // What the accelerator can read for each family of layers.
  const auto getCommonModes = [this](const Tensor* tensor) { return GetCommonModes(tensor); };
  const Tensor* input = InputMapper::GetInputs(layer)[0];
  const uint32_t channels = input->shape.Back();
  const uint32_t modes = GetCommonModes(input);
  if (layer.Is<Conv2DLayer>()) return channels <= 4 ? k4C | k16C : k16C;
  if (layer.Is<ConvolutionBase, Pool2DBase, TransposeLayer>()) return k16C;
  if (layer.Is<ResizeBase>() && target_ == TargetId::ZUNA_1_5) return k16C;
  // Layers that rearrange blocks can read a single mode, which depends on the channels.
  if (layer.Is<DepthToSpaceLayer>()) return channels == 4 ? k4C : k16C;
  if (layer.Is<SpaceToBatchLayer, SpaceToDepthLayer>()) return channels == 1 ? k1C : k4C;
  if (layer.Is<BatchToSpaceLayer>()) return GetCommonModes(layer.GetOutput());
  if (layer.Is<LoadLayer>()) return modes;
  if (layer.Is<ReshapeLayer>()) {
    if (!IsZuna15Or17()) return modes;
    return modes & k4C && channels > 1 ? k4C : k16C;
  }
  // Layers that put a tensor together from several inputs. A concatenation along the channels, and
  // each StoreLayer, must be able to read all inputs in the same mode.
  if (const auto* concat = layer.As<ConcatLayer>()) {
    const bool joinsChannels = concat->axis + 1 == layer.GetOutput()->shape.GetRank();
    return joinsChannels ? Intersect(layer.GetInputTensors(), getCommonModes) : modes;
  }
  if (layer.Is<StoreLayer>()) return Intersect(layer.GetInputTensors(), getCommonModes);

  // All other layers read only modes in which they can write their result.
  return modes & GetOutputModes(layer);
}

}  // namespace

uint32_t QueryOutputTensorModes(TargetId::Kind target, const Layer& layer) {
  return ModeQuery(target).GetOutputModes(layer);
}

uint32_t QueryInputTensorModes(TargetId::Kind target, const Layer& layer, bool isSecondInput) {
  return ModeQuery(target, isSecondInput).GetInputModes(layer);
}

}  // namespace quiren::zuna::V1_X
