#include "proprietary/backends/zuna/v3/legalization/Legalize.h"

#include <bit>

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

  // The engine itself converts between types of the same size.
  void VisitRequantizeLayer(const qir::RequantizeLayer& layer) override {
    if (!KeepsWidth(layer)) RewriteRequantize(*this, layer);
  }
  void VisitCastLayer(const qir::CastLayer& layer) override {
    if (IsFloat(layer.GetInput(0)->shape.type) && IsFloat(layer.GetOutput()->shape.type)) {
      AddZeros(*this, layer);
    }
  }

  void VisitConv2DLayer(const qir::Conv2DLayer& layer) override {
    const Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
    if (SkipPixelsBeforehand(*this, layer) || SplitUnsupportedDilation(layer)) return;
    if (result.IsDynamic() || Fits(layer)) return;
    if (layer.dilationRate != kOne && SplitDilated(*this, layer)) return;
    // Splitting the input channels would round the sums of all parts, which loses too much
    // precision for quantized types.
    if (input.IsQuantized() && !options.aggressive) return;
    const uint32_t alignment = layer.HasDynamicWeight() ? 32 : 16;
    const uint32_t fitting = FindInputChannels(*this, layer, alignment);
    const uint32_t channels = std::min(fitting, GetMaxInputChannels(input.type));
    if (channels != 0 && channels < input.Back()) SplitInputChannels(*this, layer, channels);
  }

  void VisitDepthwiseConv2DLayer(const qir::DepthwiseConv2DLayer& layer) override {
    if (MakePlain(*this, layer) || SplitUnsupportedDilation(layer)) return;
    if (layer.HasDynamicWeight() || Fits(layer)) return;
    const uint32_t allChannels = layer.GetInput(0)->shape.Back();
    const uint32_t channels =
        GetDepthMultiplier(layer) == 1 ? FindInputChannels(*this, layer, /*alignment=*/16) : 0;
    // Splits the dilation or the channels, whichever makes fewer layers.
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
    return (!IsDilationSupported(layer) || HasLargePadding(layer.padding)) &&
           SplitDilated(*this, layer);
  }

  static uint32_t CountPhases(const qir::Conv2DBase& layer) {
    return ConvolutionAxis(layer, qir::Dimensions::H).GetPhaseCount() *
           ConvolutionAxis(layer, qir::Dimensions::W).GetPhaseCount();
  }

  // Replaces a transposed convolution by a plain convolution for each phase, if that takes fewer
  // commands. The engine computes transposed convolutions image by image, but plain ones for the
  // whole batch.
  bool SplitPhases(const qir::TransposeConv2DLayer& layer) {
    const Shape& result = layer.GetOutput()->shape;
    if (result.IsDynamic() || result[0] <= layer.stride.width * layer.stride.height) return false;
    qir::LayerList whole;
    qir::GraphBuilder builder(context, whole, layer.origin);
    const auto& variant = *CreateTransposeConv2DVariant(builder, layer);
    if (!CanDecomposeTransposeConv2DVariant(variant)) return false;
    qir::LayerList phases = DecomposeTransposeConv2DVariant(context, variant);
    if (phases.empty() || !llvm::all_of(phases, questions.fitsBuffers)) return false;
    expansion->layers.SpliceAll(expansion->layers.end(), phases);
    return true;
  }

  // Replaces a transposed convolution that doesn't fit by several ones with fewer outputs each.
  bool SplitOutputs(const qir::TransposeConv2DLayer& layer) {
    const qir::Constant *filter = AsConstant(layer.GetInput(1)),
                        *bias = AsConstant(layer.GetInput(2));
    const Shape& result = layer.GetOutput()->shape;
    if (!filter || !bias || result.IsDynamic()) return false;

    // Outputs are on the last axis of the result, but on the first one of filter and bias.
    const auto fits = [&](uint32_t outputs) {
      const auto cut = [&](const Tensor* like, size_t axis) {
        Shape shape(like->shape.type, like->shape, like->shape.ForChannels(0, outputs));
        shape[axis] = outputs;
        return shape;
      };
      qir::LayerList layers;
      qir::GraphBuilder builder(context, layers);
      const auto* part =
          AddTransposeConv2D(builder, layer, cut(layer.GetOutput(), 3), layer.GetInput(0),
                             context.CreateConstant(cut(filter, 0), filter->data),
                             context.CreateConstant(cut(bias, 0), bias->data))
              ->GetProducer();
      return Fits(*CreateTransposeConv2DVariant(builder, *part->As<qir::TransposeConv2DLayer>()));
    };
    const uint32_t allOutputs = result[3];
    if (fits(allOutputs)) return false;

    // Searches for the most outputs that fit.
    uint32_t maxOutputs = 0, tooMany = allOutputs;
    while (tooMany > maxOutputs + 1) {
      const uint32_t middle = maxOutputs + (tooMany - maxOutputs) / 2;
      (fits(middle) ? maxOutputs : tooMany) = middle;
    }
    if (maxOutputs == 0) return false;

    qir::GraphBuilder builder = Builder();
    std::vector<Tensor*> parts;
    for (uint32_t first = 0; first < allOutputs; first += maxOutputs) {
      const uint32_t count = std::min(maxOutputs, allOutputs - first);
      const auto cut = [&](const qir::Constant* whole) {
        Shape part(whole->shape.type, whole->shape, whole->shape.ForChannels(first, count));
        part[0] = count;
        const uint64_t outputBytes = whole->shape.GetByteSize() / whole->shape[0];
        const char* data = static_cast<const char*>(whole->data) + first * outputBytes;
        return context.CreateConstant(part, data);
      };
      Shape part(result.type, result, result.ForChannels(first, count));
      part[3] = count;
      parts.push_back(
          AddTransposeConv2D(builder, layer, part, layer.GetInput(0), cut(filter), cut(bias)));
    }
    builder.Create<qir::ConcatLayer>(result, parts, 3u);
    return true;
  }

  // Creates a transposed convolution like `layer` with other operands.
  static Tensor* AddTransposeConv2D(qir::GraphBuilder& builder,
                                    const qir::TransposeConv2DLayer& layer, const Shape& result,
                                    Tensor* input, Tensor* filter, Tensor* bias) {
    return Add<qir::TransposeConv2DLayer>(builder, result, {input, filter, bias}, layer.stride,
                                          layer.padding, layer.dilationRate);
  }
};

}  // namespace

bool HasConversion(const Layer& layer) {
  if (!HasLowering(layer.GetKind())) return false;
  if (const auto* custom = layer.As<qir::BackendCustomLayer>()) {
    return IsCustomPoolingLayer(*custom);
  }
  if (const auto* pool = layer.As<qir::Pool2DBase>()) {
    return IsSupportedGlobalPool2D(*pool, PoolWindowLimits) ||
           IsSupportedPool2DWindow(*pool, PoolWindowLimits);
  }
  return !layer.Is<qir::SliceLayer, qir::StridedSliceLayer>() ||
         llvm::all_of(layer.GetInputs().drop_front(),
                      [](const qir::InputLink& link) { return AsConstant(link.Get()); });
}

BufferQuestions MakeBufferQuestions(const LayerFit& fit) {
  return {.fitsBuffers = [fit](const Layer& layer) { return fit(layer).empty(); },
          .supportsDepthToSpace = [](const qir::DepthToSpaceLayer&) { return true; },
          .broadcasts =
              [](const qir::Dimensions& first, const qir::Dimensions& second) {
                return IsBatchBroadcast(first, second) || IsChannelBroadcast(first, second);
              }};
}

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

bool IsDilationSupported(const qir::Conv2DBase& layer) {
  constexpr uint32_t kMaxRate = 8;
  const auto isSupported = [](uint32_t rate) {
    return rate <= kMaxRate && std::has_single_bit(rate);
  };
  if (!isSupported(layer.dilationRate.width) || !isSupported(layer.dilationRate.height)) {
    return false;
  }
  // The engine computes dilated convolutions image by image. For a larger batch, plain convolutions
  // for each phase are better if possible, since they compute the whole batch at once.
  return layer.GetInput(0)->shape[qir::Dimensions::N] == 1 ||
         !IsSWDilatedConvSupported(layer, compiler::TargetId::ZUNA_3_0);
}

std::pair<uint32_t, uint32_t> PoolWindowLimits(bool global, const Layer& layer) {
  if (!global) return {1, 8};
  return {1, layer.Is<qir::L2Pool2DLayer, qir::L2Pool3DLayer>() ? 1024 : 1 << 20};
}

uint32_t GetMaxInputChannels(qir::DataType input) { return Is8Bit(input) ? 8194 : 4095; }

}  // namespace quiren::zuna::V3_0
