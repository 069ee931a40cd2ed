#include "proprietary/backends/zuna/v1/support/LayerReport.h"

#include <sstream>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/InputMapper.h"
#include "proprietary/backends/zuna/OperandLimits.h"
#include "proprietary/backends/zuna/legalization/Rewriter.h"
#include "proprietary/backends/zuna/support/SupportedTypes.h"
#include "proprietary/backends/zuna/v1/ci/FullyConnectedLike.h"
#include "proprietary/backends/zuna/v1/legalization/Legalize.h"
#include "proprietary/backends/zuna/v1/support/Rules.h"
#include "qir/Dump.h"

namespace quiren::zuna::V1_X {

using namespace qir;

namespace {

// Returns whether the layer's batch may be dynamic, because the runtime can write it into the
// commands of such a layer.
bool SupportsDynamicBatch(const Layer& layer) {
  return layer.Is<ReLULayer, ReLU1Layer, ReLU6Layer, SigmoidLayer, TanhLayer, Conv2DLayer,
                  DepthwiseConv2DLayer, GroupConv2DLayer, Conv3DLayer, FullyConnectedLayer,
                  ElementWiseAddLayer, ElementWiseSubLayer, ElementWiseRSubLayer,
                  ElementWiseMulLayer, ElementWiseMaxLayer, ElementWiseMinLayer, DequantizeLayer,
                  Pool2DBase, Pool3DBase, ResizeLayer>();
}

// Returns whether a command can hold the extents: they have fields of 16 bits, except for the
// channels of operands. Larger tensors would be rejected by CheckFit as well, but legalising them
// could take very long.
bool HasReachableSize(const Shape& shape, bool isResult) {
  const auto dims = TryNormalizeTo4D(shape);  // batch, height, width, channels
  if (!dims) return false;
  const bool isBatchDynamic = dims->IsDynamic();
  const size_t firstAxis = isBatchDynamic ? 1 : 0, endAxis = isResult ? 4 : 3;
  for (size_t i = firstAxis; i < endAxis; ++i) {
    if ((*dims)[i] > UINT16_MAX) return false;
  }
  return isBatchDynamic || IsReachable(shape);
}

}  // namespace

LayerReport::LayerReport(SupportChecker& checker, const CompileSettings& settings,
                         const Layer& checked)
    : zuna::LayerReport(checker, settings.options, checked),
      target(settings.target),
      questions(settings.questions),
      isBatchDynamic_(settings.isBatchDynamic) {}

std::optional<Expansion> LayerReport::Expand(Context& context, Layer& expanded) const {
  return Legalize(context, expanded, target, options, questions);
}

// Rejects the layer if the accelerator doesn't support this kind of layer with the type of
// `tensor`. `role` says in the reason what the tensor is.
void LayerReport::CheckType(const Tensor& tensor, std::string_view role) {
  const DataType type = tensor.shape.type;
  const uint64_t types =
      GetOperationSupportTable(target).typeMasks[static_cast<size_t>(layer.GetKind())];
  Need((types & GetTypeMask(type)) || (type == DataType::Float32 && options.relaxFp32),
       "cannot support {} {}", type, role);
}

// Checks the first rules for every layer: element types, numbers of axes and quantisation.
void LayerReport::CheckOperands() {
  for (const Tensor* input : InputMapper::GetInputs(layer)) {
    if (input && !input->IsConstant()) CheckType(*input, "input");
  }
  for (const OpResult& result : layer.GetOutputs()) CheckType(result, "output");
  NeedRank();
  NeedSoundQuantisation();
}

void LayerReport::NeedStaticExtents() {
  for (const Tensor* tensor : GetTensors()) {
    Need(!tensor->shape.IsDynamic(), "Dynamic shape not supported.");
  }
}

// Rejects the layer if a tensor has a dynamic extent other than its batch, which comes first. A
// dynamic extent is only known when the network runs.
void LayerReport::NeedOnlyBatchDynamic() {
  for (const Tensor* tensor : GetTensors()) {
    const Shape& shape = tensor->shape;
    if (shape.GetRank() == 1) {
      Need(!shape.IsDynamic(), "Dynamic shape with rank 1 is not supported.");
      continue;
    }
    for (size_t i = 1; i < shape.size(); ++i) {
      Need(shape[i] != kDynamic, "Only support dynamic batch for{}", layer.GetKindName());
    }
  }
}

// Rejects layers with tensors that are too large, with extents that don't follow from the operands,
// or with dynamic extents, which are only known when the network runs and which the runtime can't
// fill in.
void LayerReport::CheckExtents() {
  SupportsDynamicBatch(layer) ? NeedOnlyBatchDynamic() : NeedStaticExtents();

  // When the batch of a network is dynamic, the runtime writes it into all commands. So no layer
  // may have a fixed batch.
  const auto hasDynamicBatch = [](const OpResult& result) {
    return !result.shape.empty() && result.shape[0] == kDynamic;
  };
  Need(!isBatchDynamic_ || llvm::all_of(layer.GetOutputs(), hasDynamicBatch),
       "fixed batch in a network with dynamic batch");
  if (!IsSupported()) return;

  // Commands must be able to hold the extents.
  const auto needReachable = [this](const Tensor& tensor, bool isResult) {
    Need(HasReachableSize(tensor.shape, isResult), "the shape {} is too large",
         tensor.shape.dims());
  };
  for (const Tensor* input : InputMapper::GetInputs(layer)) {
    if (input) needReachable(*input, /*isResult=*/false);
  }
  for (const OpResult& result : layer.GetOutputs()) needReachable(result, /*isResult=*/true);
  if (!IsSupported()) return;

  NeedStatedExtents();
}

// Rejects the layer with this reason if `isValid` returns false for the batch of a result or of a
// tensor in `others`. Layers whose result has a dynamic extent pass.
template <typename F>
void LayerReport::NeedBatch(llvm::ArrayRef<const Tensor*> others, F isValid, const char* reason) {
  if (layer.HasDynamicOutput()) return;
  const auto check = [&](const Tensor& tensor) {
    const auto dims = TryNormalizeTo4D(tensor.shape);
    Need(dims && isValid((*dims)[Dimensions::N]), "{}", reason);
  };
  for (const OpResult& result : layer.GetOutputs()) check(result);
  for (const Tensor* tensor : others) check(*tensor);
}

void LayerReport::NeedBatchBelow256(llvm::ArrayRef<const Tensor*> others) {
  NeedBatch(
      others, [](uint32_t batch) { return batch < 256; }, "batch size should be smaller than 256");
}

void LayerReport::NeedBatchOfOne(llvm::ArrayRef<const Tensor*> others) {
  NeedBatch(others, [](uint32_t batch) { return batch == 1; }, "batch size should be equal to 1");
}

void LayerReport::NeedNoConvolutionBehindOneChannel() {
  const auto isConvolution = [](const InputLink& use) { return use.user->Is<ConvolutionBase>(); };
  Need(output.Back() != 1 || llvm::none_of(layer.GetOutput()->uses, isConvolution),
       "{} with OC=1, and one of the users is Convolution-family op", layer.GetKindName());
}

void LayerReport::NeedChannelsForConvolution(const Conv2DBase& convolution) {
  const bool is8Bit = GetDataTypeSize(convolution.GetOutput()->shape.type) == 1;
  const uint32_t maxChannels = is8Bit ? 8194 : 4095;
  Need(convolution.GetInput(0)->shape.Back() <= maxChannels,
       "input channel should be less than or equal to {}", maxChannels);
}

// Rejects the layer if other layers replace it, and one of these is a reshape that the accelerator
// can't run. `name` is the layer's name in the text of the reason.
void LayerReport::NeedReshapes(std::string_view name, uint32_t batchLimit) {
  const auto& expansion = GetExpansion();
  if (!expansion) return;
  for (const Layer& part : expansion->layers) {
    if (!part.Is<ReshapeLayer>() || IsReshapeDimensionSupported(part, batchLimit)) continue;
    std::ostringstream text;
    PrintLayerAttributes(text, part);
    Reject("Cannot support the {} which needs to create unsupported Reshape{}", name, text.str());
  }
}

// Before ZUNA 2.0, InsertPitchBridgingLayersPass puts a convolution before a reshape whose input
// has few channels, and behind one whose result has few channels. Returns whether the batch of this
// tensor is too large for such a convolution.
static bool IsBatchTooLargeForBridges(const Layer& layer) {
  constexpr uint32_t kFewChannels = 4;
  const auto isTooLarge = [](const qir::Tensor& tensor) {
    return !tensor.shape.empty() && tensor.shape.Back() <= kFewChannels &&
           NormalizeTo4D(tensor.shape)[Dimensions::N] > kMaxBatch;
  };
  return layer.Is<ReshapeLayer>() &&
         (isTooLarge(*layer.GetInput(0)) || isTooLarge(*layer.GetOutput()));
}

// Rejects the layer if it breaks a rule for the commands that would compute it, above all if these
// don't fit the accelerator's buffers. This is the last and most expensive test: it replaces the
// layer by those that the accelerator has commands for, as the compilation would, and checks each
// of them.
void LayerReport::CheckFit() {
  const auto& expansion = GetExpansion();
  if (!Need(expansion.has_value(), "cannot be made of the accelerator's operations")) return;
  const LayerList& layers = expansion->layers;  // empty when the layer has a command of its own

  // Rules for the extents of the new layers.
  for (const Layer& part : layers) {
    if (!isBatchDynamic_) {
      for (const OpResult& result : part.GetOutputs()) NeedReachable(result);
    }
    const auto* convolution = part.As<Conv2DLayer>();
    if (!convolution) continue;
    if (!IsFullyConnectedLikeConv(target, *convolution)) NeedChannelsForConvolution(*convolution);
    NeedSmallPadding(convolution->padding);  // legalising can enlarge filters, and so the padding
  }

  if (target < compiler::TargetId::ZUNA_2_0) {
    Need(!IsBatchTooLargeForBridges(layer) && llvm::none_of(layers, IsBatchTooLargeForBridges),
         "too many pictures with few channels");
  }

  // Can commands hold the factors between the scales, and do all tiles fit the buffers?
  Need(layers.empty() ? HasFactors(layer) : llvm::all_of(layers, HasFactors),
       "Quantization scale settings violate ZUNA constraint.");
  Need(layers.empty() ? questions.fitsBuffers(layer) : llvm::all_of(layers, questions.fitsBuffers),
       "cannot fit on internal buffers");
}

}  // namespace quiren::zuna::V1_X
