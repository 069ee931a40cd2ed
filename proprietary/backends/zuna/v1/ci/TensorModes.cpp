#include "proprietary/backends/zuna/v1/ci/TensorModes.h"

#include <optional>

#include "proprietary/backends/zuna/InputMapper.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

using compiler::TargetId;
using qir::Layer;
using qir::Tensor;

constexpr uint32_t kNoModes = 0;

class ModeQuery {
 public:
  explicit ModeQuery(TargetId::Kind target, bool isSecondInput = false)
      : target_(target), isSecondInput_(isSecondInput) {}

  uint32_t GetOutputModes(const Layer& layer) const;
  uint32_t GetInputModes(const Layer& layer) const;

 private:
  // Return the modes in which one command that computes all layers of the composite can write its
  // result or read its input.
  uint32_t GetOutputModesOfComposite(const qir::CompositeLayer& composite) const;
  uint32_t GetInputModesOfComposite(const qir::CompositeLayer& composite) const;
  // Return the only mode in which the layer can write its result, or read its input. Return
  // std::nullopt if the layer may have a choice.
  std::optional<uint32_t> GetOnlyOutputMode(const Layer& layer) const;
  std::optional<uint32_t> GetOnlyInputMode(const Layer& layer) const;

  // Returns those modes that `getModes` returns for every element of the range.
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

// Returns whether the layer is a concatenation along the last axis, that of the channels.
bool JoinsChannels(const Layer& layer) {
  const auto* concat = layer.As<qir::ConcatLayer>();
  return concat && concat->axis + 1 == layer.GetOutput()->shape.GetRank();
}

// Returns whether a pixel of the tensor fits in k4C, which has room for 4 channels.
bool FitsK4C(const Tensor* tensor) { return tensor->shape.Back() <= 4; }

// Returns whether the convolution can write a result of up to 4 channels in k4C.
bool CanConvolutionWriteK4C(const qir::Conv2DBase& layer) {
  const auto& filter = layer.GetInput(1)->shape;
  const auto [x, y] = layer.stride;
  const auto takesStride = [](uint32_t stride) {
    return stride == 1 || stride == 2 || stride == 4;
  };
  constexpr uint32_t kMaxTaps = 64;
  const bool isSmall = filter[qir::Dimensions::H] * filter[qir::Dimensions::W] <= kMaxTaps;
  return isSmall && takesStride(x) && takesStride(y);
}

// Returns the mode in which a DepthToSpaceLayer, SpaceToBatchLayer or SpaceToDepthLayer writes its
// result. These layers can't write any other mode. Returns std::nullopt for all other layers.
std::optional<uint32_t> GetRearrangedMode(const Layer& layer) {
  const uint32_t channels = layer.GetOutput()->shape.Back();
  if (layer.Is<qir::DepthToSpaceLayer>()) return channels == 4 ? k4C : k1C;
  if (layer.Is<qir::SpaceToBatchLayer>()) return channels == 1 ? k1C : k4C;
  if (layer.Is<qir::SpaceToDepthLayer>()) return channels == 16 ? k16C : k4C;
  return std::nullopt;
}

// Returns the mode in which a reshape writes on ZUNA 1.5 and 1.7: the one that takes the least
// room.
uint32_t GetSmallestMode(uint32_t channels) {
  return channels == 1 ? k1C : channels <= 4 ? k4C : k16C;
}

// Returns the mode in which the layer writes its result, or std::nullopt if it may have a choice.
std::optional<uint32_t> ModeQuery::GetOnlyOutputMode(const Layer& layer) const {
  using namespace qir;  // NOLINT: many kinds of layers are named below
  if (layer.Is<Conv2DLayer, TransposeConv2DVariant>()) return std::nullopt;
  if (layer.Is<ConvolutionBase, Pool2DBase, TransposeLayer>()) return k16C;
  if (layer.Is<ResizeBase>() && target_ == TargetId::ZUNA_1_5) return k16C;
  if (layer.Is<ReshapeLayer>() && IsZuna15Or17()) {
    return GetSmallestMode(layer.GetOutput()->shape.Back());
  }
  return GetRearrangedMode(layer);
}

uint32_t ModeQuery::GetOutputModesOfComposite(const qir::CompositeLayer& composite) const {
  // If one of the layers moves channels into pixels, only the modes of this layer count. Otherwise
  // a mode must be possible for all layers.
  const auto* rearranging = qir::FindLayer<qir::DepthToSpaceLayer>(composite);
  if (rearranging) return GetOutputModes(*rearranging);
  return Intersect(composite.layers, [this](const Layer& l) { return GetOutputModes(l); });
}

// Returns whether the layer can write its result in k4C. Only call this for layers for which
// GetOnlyOutputMode returns std::nullopt.
bool CanWriteK4C(const Layer& layer) {
  if (!FitsK4C(layer.GetOutput())) return false;
  if (layer.Is<qir::Conv2DLayer, qir::TransposeConv2DVariant>()) {
    return CanConvolutionWriteK4C(static_cast<const qir::Conv2DBase&>(layer));
  }
  // A copy of a part of a tensor can't write k4C if the whole tensor has too many channels for it.
  if (layer.Is<qir::LoadLayer>()) return FitsK4C(layer.GetInput(0));
  return true;
}

// Returns the modes in which the accelerator can write the layer's result, as a sum of bits. A mode
// says how much room a pixel takes in memory: that of 1 channel (k1C), of 4 channels (k4C), or a
// multiple of 16 bytes (k16C).
uint32_t ModeQuery::GetOutputModes(const Layer& layer) const {
  if (layer.Is<qir::OutputLayer>()) return kNoModes;  // no command computes it
  if (const auto* composite = layer.As<qir::CompositeLayer>()) {
    return GetOutputModesOfComposite(*composite);
  }
  if (const auto onlyMode = GetOnlyOutputMode(layer)) return *onlyMode;
  // All other layers can write k16C, and some of them also k4C.
  return CanWriteK4C(layer) ? k4C | k16C : k16C;
}

// Returns the mode in which the layer reads its input, or std::nullopt if it may have a choice. A
// mode says how much room a pixel takes in memory: that of 1 channel (k1C), of 4 channels (k4C), or
// a multiple of 16 bytes (k16C).
std::optional<uint32_t> ModeQuery::GetOnlyInputMode(const Layer& layer) const {
  using namespace qir;  // NOLINT: many kinds of layers are named below
  const uint32_t channels = InputMapper::GetInputs(layer)[0]->shape.Back();
  // If one of these lines returns a mode, the accelerator can't read the layer's input in any
  // other.
  if (layer.Is<Conv2DLayer>()) return channels <= 4 ? std::nullopt : std::optional(k16C);
  if (layer.Is<ConvolutionBase, Pool2DBase, TransposeLayer>()) return k16C;
  if (layer.Is<ResizeBase>() && target_ == TargetId::ZUNA_1_5) return k16C;
  if (layer.Is<DepthToSpaceLayer>()) return channels == 4 ? k4C : k16C;
  if (layer.Is<SpaceToBatchLayer, SpaceToDepthLayer>()) return channels == 1 ? k1C : k4C;
  if (layer.Is<ReshapeLayer>() && IsZuna15Or17()) {
    const bool hasTwoToFourChannels = 2 <= channels && channels <= 4;
    return hasTwoToFourChannels ? k4C : k16C;
  }
  return std::nullopt;
}

uint32_t ModeQuery::GetInputModesOfComposite(const qir::CompositeLayer& composite) const {
  // If one of the layers is a convolution, it reads the first input. The second input normally
  // belongs to an element-wise layer behind it.
  if (const auto* convolution = qir::FindLayer<qir::ConvolutionBase>(composite)) {
    const auto* function = qir::FindLayer<qir::ElementWiseBase>(composite);
    return isSecondInput_ && function ? GetInputModes(*function) : GetInputModes(*convolution);
  }
  return Intersect(composite.layers, [this](const Layer& l) { return GetInputModes(l); });
}

// Returns whether the layer can read its input in another mode than it writes its result in. For
// example, a Conv2DLayer can read 3 channels in k4C and write 64 channels in k16C. Only call this
// for layers for which GetOnlyInputMode returns std::nullopt.
bool CanChangeMode(const Layer& layer) {
  using namespace qir;  // NOLINT: many kinds of layers are named below
  return layer
      .Is<BatchToSpaceLayer, ConcatLayer, Conv2DLayer, LoadLayer, ReshapeLayer, StoreLayer>();
}

// Returns whether the layer can read its input in k4C. Only call this for layers for which
// GetOnlyInputMode returns std::nullopt.
bool CanReadK4C(const Layer& layer) {
  const bool readsAllInOneMode = JoinsChannels(layer) || layer.Is<qir::StoreLayer>();
  if (readsAllInOneMode) return llvm::all_of(layer.GetInputTensors(), FitsK4C);
  return FitsK4C(InputMapper::GetInputs(layer)[0]);
}

// Returns the modes in which the accelerator can read the layer's input, as a sum of bits. A mode
// says how much room a pixel takes in memory: that of 1 channel (k1C), of 4 channels (k4C), or a
// multiple of 16 bytes (k16C).
uint32_t ModeQuery::GetInputModes(const Layer& layer) const {
  if (layer.Is<qir::OutputLayer>()) return kNoModes;  // no command computes it
  if (const auto* composite = layer.As<qir::CompositeLayer>()) {
    return GetInputModesOfComposite(*composite);
  }
  if (const auto onlyMode = GetOnlyInputMode(layer)) return *onlyMode;

  // Some layers, such as convolutions and copies, can write another mode than they read.
  const uint32_t readableModes = CanReadK4C(layer) ? k4C | k16C : k16C;
  if (CanChangeMode(layer)) return readableModes;

  // All other layers, such as activations, can only read in a mode in which they can also write.
  const uint32_t writableModes = GetOutputModes(layer);
  return readableModes & writableModes;
}

}  // namespace

uint32_t QueryOutputTensorModes(TargetId::Kind target, const Layer& layer) {
  return ModeQuery(target).GetOutputModes(layer);
}

uint32_t QueryInputTensorModes(TargetId::Kind target, const Layer& layer, bool isSecondInput) {
  return ModeQuery(target, isSecondInput).GetInputModes(layer);
}

}  // namespace quiren::zuna::V1_X
