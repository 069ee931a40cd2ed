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

// The runtime writes an open batch into the commands of these.
bool TakesOpenBatch(const Layer& layer) {
  return layer.Is<ReLULayer, ReLU1Layer, ReLU6Layer, SigmoidLayer, TanhLayer, Conv2DLayer,
                  DepthwiseConv2DLayer, GroupConv2DLayer, Conv3DLayer, FullyConnectedLayer,
                  ElementWiseAddLayer, ElementWiseSubLayer, ElementWiseRSubLayer,
                  ElementWiseMulLayer, ElementWiseMaxLayer, ElementWiseMinLayer, DequantizeLayer,
                  Pool2DBase, Pool3DBase, ResizeLayer>();
}

// Commands hold extents in 16 bits, but for channels that they read. Of larger tensors nothing
// would fit in the end, but rewriting them could take for ever.
bool HasReachableSize(const Shape& shape, bool isResult) {
  const auto picture = TryNormalizeTo4D(shape);
  if (!picture) return false;
  const bool isBatchOpen = picture->IsDynamic();
  for (size_t i = isBatchOpen ? 1 : 0; i < (isResult ? 4 : 3); ++i) {
    if ((*picture)[i] > UINT16_MAX) return false;
  }
  return isBatchOpen || IsReachable(shape);
}

}  // namespace

LayerReport::LayerReport(SupportChecker& checker, const CompileSettings& settings,
                         const Layer& checked)
    : zuna::LayerReport(checker, settings.options, checked),
      target(settings.target),
      questions(settings.questions),
      isBatchOpen_(settings.isBatchOpen) {}

std::optional<Expansion> LayerReport::Expand(Context& context, Layer& expanded) const {
  return Legalize(context, expanded, target, options, questions);
}

void LayerReport::CheckType(const Tensor& tensor, std::string_view role) {
  const DataType type = tensor.shape.type;
  const uint64_t types =
      GetOperationSupportTable(target).typeMasks[static_cast<size_t>(layer.GetKind())];
  Need((types & GetTypeMask(type)) || (type == DataType::Float32 && options.relaxFp32),
       "cannot support {} {}", type, role);
}

void LayerReport::CheckOperands() {
  for (const Tensor* input : InputMapper::GetInputs(layer)) {
    if (input && !input->IsConstant()) CheckType(*input, "input");
  }
  for (const OpResult& result : layer.GetOutputs()) CheckType(result, "output");
  NeedRank();
  NeedSoundQuantisation();
}

void LayerReport::CheckFixedExtents() {
  for (const Tensor* tensor : GetTensors()) {
    Need(!tensor->shape.IsDynamic(), "Dynamic shape not supported.");
  }
}

void LayerReport::CheckOpenBatch() {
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

void LayerReport::CheckExtents() {
  TakesOpenBatch(layer) ? CheckOpenBatch() : CheckFixedExtents();
  // The runtime can't tell commands with a batch of their own from the others.
  Need(!isBatchOpen_ || llvm::all_of(layer.GetOutputs(),
                                     [](const OpResult& result) {
                                       return !result.shape.empty() && result.shape[0] == kDynamic;
                                     }),
       "fixed batch in a network with dynamic batch");
  if (!IsSupported()) return;
  const auto needReachable = [this](const Tensor& tensor, bool isResult) {
    Need(HasReachableSize(tensor.shape, isResult), "the shape {} is too large",
         tensor.shape.dims());
  };
  for (const Tensor* input : InputMapper::GetInputs(layer)) {
    if (input) needReachable(*input, false);
  }
  for (const OpResult& result : layer.GetOutputs()) needReachable(result, true);
  if (!IsSupported()) return;
  NeedStatedExtents();
}

template <typename F>
void LayerReport::NeedBatch(llvm::ArrayRef<const Tensor*> others, F isValid, const char* reason) {
  if (layer.HasDynamicOutput()) return;
  const auto check = [&](const Tensor& tensor) {
    const auto picture = TryNormalizeTo4D(tensor.shape);
    Need(picture && isValid((*picture)[Dimensions::N]), "{}", reason);
  };
  for (const OpResult& result : layer.GetOutputs()) check(result);
  for (const Tensor* tensor : others) check(*tensor);
}

void LayerReport::NeedBatchBelow256(llvm::ArrayRef<const Tensor*> others) {
  NeedBatch(
      others, [](uint32_t batch) { return batch < 256; }, "batch size should be smaller than 256");
}

void LayerReport::NeedBatchOfOne(llvm::ArrayRef<const Tensor*> others) {
  NeedBatch(
      others, [](uint32_t batch) { return batch == 1; }, "batch size should be equal to 1");
}

void LayerReport::NeedNoConvolutionBehindOneChannel() {
  const auto isConvolution = [](const InputLink& use) { return use.user->Is<ConvolutionBase>(); };
  Need(out.Back() != 1 || llvm::none_of(layer.GetOutput()->uses, isConvolution),
       "{} with OC=1, and one of the users is Convolution-family op", layer.GetKindName());
}

void LayerReport::NeedChannelsForConvolution(const Conv2DBase& convolution) {
  const uint32_t most = GetDataTypeSize(convolution.GetOutput()->shape.type) == 1 ? 8194 : 4095;
  Need(convolution.GetInput(0)->shape.Back() <= most,
       "input channel should be less than or equal to {}", most);
}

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

// Old generations reshape pictures of few channels only between two convolutions, which take no
// more pictures than a command can count.
static bool HasTooManyPictures(const Layer& layer) {
  const auto isBeyond = [](const qir::Tensor& tensor) {
    return !tensor.shape.empty() && tensor.shape.Back() <= 4 &&
           NormalizeTo4D(tensor.shape)[Dimensions::N] > kMaxBatch;
  };
  return layer.Is<ReshapeLayer>() && (isBeyond(*layer.GetInput(0)) || isBeyond(*layer.GetOutput()));
}

void LayerReport::CheckFit() {
  const auto& expansion = GetExpansion();
  if (!Need(expansion.has_value(), "cannot be made of the accelerator's operations")) return;
  const LayerList& layers = expansion->layers;
  for (const Layer& part : layers) {
    if (!isBatchOpen_) {
      for (const OpResult& result : part.GetOutputs()) NeedReachable(result);
    }
    const auto* convolution = part.As<Conv2DLayer>();
    if (!convolution) continue;
    if (!IsFullyConnectedLikeConv(target, *convolution)) NeedChannelsForConvolution(*convolution);
    NeedSmallPadding(convolution->padding);  // windows that grew reach further
  }
  if (target < compiler::TargetId::ZUNA_2_0) {
    Need(!HasTooManyPictures(layer) && llvm::none_of(layers, HasTooManyPictures),
         "too many pictures with few channels");
  }
  Need(layers.empty() ? HasFactors(layer) : llvm::all_of(layers, HasFactors),
       "Quantization scale settings violate ZUNA constraint.");
  Need(layers.empty() ? questions.fitsBuffers(layer) : llvm::all_of(layers, questions.fitsBuffers),
       "cannot fit on internal buffers");
}

}  // namespace quiren::zuna::V1_X
