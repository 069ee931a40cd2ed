#include "proprietary/backends/zuna/v3/legalization/Legalize.h"

#include "common/Arithmetic.h"
#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/DilatedConvolution.h"
#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/legalization/Convolution.h"
#include "proprietary/backends/zuna/legalization/InputChannels.h"
#include "proprietary/backends/zuna/legalization/LegalizationVisitor.h"
#include "proprietary/backends/zuna/legalization/Recurrent.h"
#include "proprietary/backends/zuna/legalization/TransposedConvolution.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/conversion/QIRToZUNAPass.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V3_0 {
namespace {

using qir::Layer;
using qir::Shape;
using qir::Tensor;

// Replaces a layer by others if ZUNA 3.0 can't run it as it is, or if the others suit the engines
// better.
class LayerLegalizer : public LegalizationVisitor {
 public:
  using LegalizationVisitor::LegalizationVisitor;

#define REWRITE(name) \
  void Visit##name##Layer(const qir::name##Layer& layer) override { Rewrite##name(*this, layer); }
  REWRITE(FullyConnected)
  REWRITE(GroupConv2D)
  REWRITE(QLSTM)
  REWRITE(Transpose)
#undef REWRITE

  void VisitMeanLayer(const qir::MeanLayer& layer) override { RewriteMeanAsPools(*this, layer); }

  // The engine itself can requantize between types of the same size.
  void VisitRequantizeLayer(const qir::RequantizeLayer& layer) override {
    if (!KeepsWidth(layer)) RewriteRequantize(*this, layer);
  }
  void VisitCastLayer(const qir::CastLayer& layer) override {
    if (IsFloat(layer.GetInput(0)->shape.type) && IsFloat(layer.GetOutput()->shape.type)) {
      ConvertByAddingZero(*this, layer);
    }
  }

  // Replaces a convolution by other layers if it doesn't suit the engine as it is, or doesn't fit
  // on the chip. Leaves it unchanged if no replacement is found.
  void VisitConv2DLayer(const qir::Conv2DLayer& layer) override {
    const Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
    if (SkipPixelsBeforehand(*this, layer) || SplitUnsupportedDilation(layer)) return;
    if (result.IsDynamic() || Fits(layer)) return;

    // The layer doesn't fit on the chip. If it is dilated, replace it by several convolutions
    // without dilation, where SplitDilated can do this. Otherwise, split the input channels.
    if (layer.dilationRate != kOne && SplitDilated(*this, layer)) return;
    // Splitting the input channels rounds the sum of each part. Quantized types can lose much
    // accuracy by that, so the option `aggressive` must allow it.
    if (input.IsQuantized() && !options.aggressive) return;

    // Find out how many input channels fit on the chip at once, and split the layer accordingly.
    const uint32_t alignment = layer.HasDynamicWeight() ? 32 : 16;
    const uint32_t fitting = FindInputChannels(*this, layer, alignment);
    const uint32_t channels = std::min(fitting, GetMaxInputChannels(input.type));
    if (channels != 0 && channels < input.Back()) SplitInputChannels(*this, layer, channels);
  }

  // Replaces a depthwise convolution, in which each output channel depends on one input channel, by
  // other layers if it doesn't suit the engine as it is, or doesn't fit on the chip.
  void VisitDepthwiseConv2DLayer(const qir::DepthwiseConv2DLayer& layer) override {
    if (ReplaceByPlainConvolution(*this, layer) || SplitUnsupportedDilation(layer)) return;
    if (layer.HasDynamicWeight() || Fits(layer)) return;

    // The layer doesn't fit on the chip. Find out how many channels fit at once.
    const uint32_t allChannels = layer.GetInput(0)->shape.Back();
    const uint32_t channels =
        GetDepthMultiplier(layer) == 1 ? FindInputChannels(*this, layer, /*alignment=*/16) : 0;
    // Split the layer into the phases of its dilation (see DilatedConvolution.h), or into groups of
    // `channels` channels, whichever gives fewer layers. If `channels` is 0, such groups are
    // impossible.
    const uint32_t parts = channels == 0 ? UINT32_MAX : DivideCeil(allChannels, channels);
    if (parts > CountPhases(layer) && SplitDilated(*this, layer)) return;
    if (channels != 0 && channels < allChannels) SplitChannels(*this, layer, channels);
  }

  void VisitTransposeConv2DLayer(const qir::TransposeConv2DLayer& layer) override {
    if (!SplitPhases(layer) && !SplitOutputs(layer)) RewriteTransposeConv2D(*this, layer);
  }

 private:
  static bool KeepsWidth(const Layer& layer) {
    return GetDataTypeSize(layer.GetInput(0)->shape.type) ==
           GetDataTypeSize(layer.GetOutput()->shape.type);
  }

  bool Fits(const Layer& layer) const { return questions.fitsBuffers(layer); }

  bool SplitUnsupportedDilation(const qir::Conv2DBase& layer) {
    return (!ShouldEngineDilate(layer) || HasLargePadding(layer.padding)) &&
           SplitDilated(*this, layer);
  }

  static uint32_t CountPhases(const qir::Conv2DBase& layer) {
    return ConvolutionAxis(layer, qir::Dimensions::H).GetPhaseCount() *
           ConvolutionAxis(layer, qir::Dimensions::W).GetPhaseCount();
  }

  // Replaces a transposed convolution by plain convolutions, one for each phase, if that is
  // possible and there are fewer phases than images. The engines compute a transposed convolution
  // image by image, but a plain one for the whole batch at once.
  bool SplitPhases(const qir::TransposeConv2DLayer& layer) {
    const Shape& result = layer.GetOutput()->shape;
    if (result.IsDynamic() || result[0] <= layer.stride.width * layer.stride.height) return false;

    // Convert the layer to a TransposeConv2DVariant, which can be divided into phases. With a
    // stride of 2, for example, a phase computes every second row and every second column of the
    // result.
    qir::LayerList whole;
    qir::GraphBuilder builder(context, whole, layer.origin);
    const auto& variant = *CreateTransposeConv2DVariant(builder, layer);
    if (!CanDecomposeTransposeConv2DVariant(variant)) return false;
    qir::LayerList phases = DecomposeTransposeConv2DVariant(context, variant);

    // Only use the new layers if all of them fit on the chip.
    if (phases.empty() || !llvm::all_of(phases, questions.fitsBuffers)) return false;
    expansion->layers.SpliceAll(expansion->layers.end(), phases);
    return true;
  }

  // Replaces a transposed convolution that doesn't fit on the chip by several ones with fewer
  // output channels each.
  bool SplitOutputs(const qir::TransposeConv2DLayer& layer) {
    const qir::Constant *filter = AsConstant(layer.GetInput(1)),
                        *bias = AsConstant(layer.GetInput(2));
    const Shape& result = layer.GetOutput()->shape;
    if (!filter || !bias || result.IsDynamic()) return false;

    const uint32_t allOutputs = result[3];
    const auto fits = [&](uint32_t outputs) {
      return FitsWithOutputs(layer, *filter, *bias, outputs);
    };
    if (fits(allOutputs)) return false;

    // Search for the largest number of outputs that fits.
    uint32_t maxOutputs = 0, tooMany = allOutputs;
    while (tooMany > maxOutputs + 1) {
      const uint32_t middle = maxOutputs + (tooMany - maxOutputs) / 2;
      (fits(middle) ? maxOutputs : tooMany) = middle;
    }
    if (maxOutputs == 0) return false;

    // Compute `maxOutputs` outputs at a time, and concatenate the results along their channels.
    qir::GraphBuilder builder = Builder();
    std::vector<Tensor*> parts;
    for (uint32_t first = 0; first < allOutputs; first += maxOutputs) {
      const uint32_t count = std::min(maxOutputs, allOutputs - first);
      parts.push_back(AddTransposeConv2D(builder, layer, CutShape(result, /*axis=*/3, first, count),
                                         layer.GetInput(0), CutConstant(*filter, first, count),
                                         CutConstant(*bias, first, count)));
    }
    builder.Create<qir::ConcatLayer>(result, parts, 3u);
    return true;
  }

  // Returns whether a transposed convolution fits on the chip if it computes only its first
  // `outputs` output channels.
  bool FitsWithOutputs(const qir::TransposeConv2DLayer& layer, const qir::Constant& filter,
                       const qir::Constant& bias, uint32_t outputs) {
    qir::LayerList layers;
    qir::GraphBuilder builder(context, layers);
    const auto* part =
        AddTransposeConv2D(builder, layer,
                           CutShape(layer.GetOutput()->shape, /*axis=*/3, /*first=*/0, outputs),
                           layer.GetInput(0), CutConstant(filter, /*first=*/0, outputs),
                           CutConstant(bias, /*first=*/0, outputs))
            ->GetProducer();
    return Fits(*CreateTransposeConv2DVariant(builder, *part->As<qir::TransposeConv2DLayer>()));
  }

  // Returns the shape that a tensor has for `count` output channels, from `first` on. `axis` is the
  // axis of the output channels.
  static Shape CutShape(const Shape& whole, size_t axis, uint32_t first, uint32_t count) {
    Shape part(whole.type, whole, whole.ForChannels(first, count));
    part[axis] = count;
    return part;
  }

  // Returns the part of a filter or bias for `count` output channels, from `first` on. They are on
  // its first axis.
  Tensor* CutConstant(const qir::Constant& whole, uint32_t first, uint32_t count) {
    const uint64_t outputBytes = whole.shape.GetByteSize() / whole.shape[0];
    return context.CreateConstant(CutShape(whole.shape, /*axis=*/0, first, count),
                                  static_cast<const char*>(whole.data) + first * outputBytes);
  }

  // Creates a transposed convolution like `layer` with other operands.
  static Tensor* AddTransposeConv2D(qir::GraphBuilder& builder,
                                    const qir::TransposeConv2DLayer& layer, const Shape& result,
                                    Tensor* input, Tensor* filter, Tensor* bias) {
    return Add<qir::TransposeConv2DLayer>(builder, result, {input, filter, bias}, layer.stride,
                                          layer.padding, layer.dilationRate);
  }
};

// Returns whether it is known at compile time which part of its tensor a slice selects.
bool HasConstantPosition(const Layer& slice) {
  const auto positions = slice.GetInputs().drop_front();  // the first input is the tensor
  return llvm::all_of(
      positions, [](const qir::InputLink& input) { return AsConstant(input.Get()) != nullptr; });
}

}  // namespace

// Returns whether there is a conversion of the layer to operations of ZUNA 3.0. For some kinds of
// layers, this also depends on their parameters.
bool HasConversion(const Layer& layer) {
  if (!HasLowering(layer.GetKind())) return false;
  if (const auto* custom = layer.As<qir::BackendCustomLayer>()) {
    return IsCustomPoolingLayer(*custom);
  }
  if (const auto* pool = layer.As<qir::Pool2DBase>()) {
    return IsSupportedGlobalPool2D(*pool, PoolWindowLimits) ||
           IsSupportedPool2DWindow(*pool, PoolWindowLimits);
  }
  if (layer.Is<qir::SliceLayer, qir::StridedSliceLayer>()) return HasConstantPosition(layer);
  return true;
}

BufferQuestions MakeBufferQuestions(const LayerFit& fit) {
  return {.fitsBuffers = [fit](const Layer& layer) { return fit(layer).empty(); },
          .supportsDepthToSpace = [](const qir::DepthToSpaceLayer&) { return true; },
          .broadcasts =
              [](const qir::Dimensions& first, const qir::Dimensions& second) {
                return IsBatchBroadcast(first, second) || IsChannelBroadcast(first, second);
              }};
}

// Returns the layers by which `layer` should be replaced on ZUNA 3.0, or an empty expansion if it
// should stay as it is. If some of the new layers must be replaced as well, returns their
// replacements. Returns std::nullopt if that fails, for example because one of the resulting layers
// can't be converted to operations of ZUNA's engines.
std::optional<qir::Expansion> Legalize(qir::Context& context, Layer& layer,
                                       const CompilerOptions& options,
                                       const BufferQuestions& questions) {
  LayerLegalizer visitor(context, compiler::TargetId::ZUNA_3_0, options, questions, layer);
  qir::Expansion expansion = ExpandLayerRecursively(visitor, layer);
  const bool isLegal = expansion.layers.empty() ? HasConversion(layer)
                                                : llvm::all_of(expansion.layers, HasConversion);
  if (visitor.hasFailed || !isLegal) return std::nullopt;
  return expansion;
}

bool HasLargePadding(const NNPadding& padding) {
  constexpr uint32_t kMaxPadding = 15;
  return std::max({padding.top, padding.right, padding.bottom, padding.left}) > kMaxPadding;
}

// Returns whether the convolution engine should compute a dilated convolution by itself. If not,
// the compiler replaces it by several plain convolutions, if that is possible.
bool ShouldEngineDilate(const qir::Conv2DBase& layer) {
  constexpr uint32_t kRates[] = {1, 2, 4, 8};  // that the engine supports
  const bool canEngineDilate = llvm::is_contained(kRates, layer.dilationRate.width) &&
                               llvm::is_contained(kRates, layer.dilationRate.height);
  if (!canEngineDilate) return false;

  const bool hasOneImage = layer.GetInput(0)->shape[qir::Dimensions::N] == 1;
  if (hasOneImage) return true;
  // The engine computes dilated convolutions image by image, but plain ones for the whole batch at
  // once. So plain ones are better for several images, if they are possible.
  const bool arePlainOnesPossible = IsSWDilatedConvSupported(layer, compiler::TargetId::ZUNA_3_0);
  return !arePlainOnesPossible;
}

std::pair<uint32_t, uint32_t> PoolWindowLimits(bool global, const Layer& layer) {
  if (!global) return {1, 8};
  return {1, layer.Is<qir::L2Pool2DLayer, qir::L2Pool3DLayer>() ? 1024 : 1 << 20};
}

uint32_t GetMaxInputChannels(qir::DataType input) { return Is8Bit(input) ? 8194 : 4095; }

}  // namespace quiren::zuna::V3_0
