#include "proprietary/backends/zuna/v1/support/LayerReport.h"

#include <functional>
#include <sstream>
#include <vector>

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

// Returns whether a command can hold the extents and, unless the batch is dynamic, address the
// whole tensor. Extents have fields of 16 bits, except for the channels of operands. Larger tensors
// would be rejected by CheckFit as well, but legalising them could take very long.
bool FitsCommand(const Shape& shape, bool isResult) {
  const auto dims = TryNormalizeTo4D(shape);  // batch, height, width, channels
  if (!dims) return false;
  const bool isBatchDynamic = dims->IsDynamic();
  const size_t firstAxis = isBatchDynamic ? 1 : 0, endAxis = isResult ? 4 : 3;
  for (size_t i = firstAxis; i < endAxis; ++i) {
    if ((*dims)[i] > UINT16_MAX) return false;
  }
  return isBatchDynamic || IsAddressable(shape);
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
// `tensor`. `role` is "input" or "output", for the text of the reason.
void LayerReport::CheckType(const Tensor& tensor, std::string_view role) {
  const DataType type = tensor.shape.type;
  const uint64_t types =
      GetOperationSupportTable(target).typeMasks[static_cast<size_t>(layer.GetKind())];
  Need((types & GetTypeMask(type)) || (type == DataType::Float32 && options.relaxFp32),
       "cannot support {} {}", type, role);
}

// Checks the element types, the numbers of axes and the quantisation. These rules are for all kinds
// of layers, and are checked first.
void LayerReport::CheckOperands() {
  for (const Tensor* input : InputMapper::GetInputs(layer)) {
    // Constants can have other types, since they can be converted at compile time. But booleans
    // can't become numbers.
    const bool needsSupportedType =
        input && (!input->IsConstant() || input->shape.type == DataType::Boolean);
    if (needsSupportedType) CheckType(*input, "input");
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
    // The last axis holds the channels, so a tensor with a single axis has no batch.
    if (shape.GetRank() == 1) {
      Need(!shape.IsDynamic(), "Dynamic shape with rank 1 is not supported.");
      continue;
    }
    for (size_t i = 1; i < shape.size(); ++i) {
      Need(shape[i] != kDynamic, "Only support dynamic batch for{}", layer.GetKindName());
    }
  }
}

// Rejects the layer if a result has a fixed batch. This function is for networks with a dynamic
// batch: the runtime writes the actual batch into all commands, and so would replace a fixed one.
static void NeedDynamicBatch(LayerReport& report) {
  const auto hasDynamicBatch = [](const OpResult& result) {
    return !result.shape.empty() && result.shape[0] == kDynamic;
  };
  report.Need(llvm::all_of(report.layer.GetOutputs(), hasDynamicBatch),
              "fixed batch in a network with dynamic batch");
}

// Rejects the layer if a command can't hold the extents of its results and data operands. Leaves
// out most parameters, such as filters.
static void NeedExtentsForCommand(LayerReport& report) {
  const auto check = [&](const Tensor& tensor, bool isResult) {
    report.Need(FitsCommand(tensor.shape, isResult), "the shape {} is too large",
                tensor.shape.dims());
  };
  for (const Tensor* input : InputMapper::GetInputs(report.layer)) {
    if (input) check(*input, /*isResult=*/false);
  }
  for (const OpResult& result : report.layer.GetOutputs()) check(result, /*isResult=*/true);
}

// Rejects layers with oversized tensors, with dynamic extents or fixed batches that the runtime
// can't handle, or with extents that don't follow from the operands.
void LayerReport::CheckExtents() {
  SupportsDynamicBatch(layer) ? NeedOnlyBatchDynamic() : NeedStaticExtents();
  if (isBatchDynamic_) NeedDynamicBatch(*this);
  if (!IsSupported()) return;
  NeedExtentsForCommand(*this);
  if (!IsSupported()) return;
  NeedStatedExtents();
}

// Rejects the layer, with the text `reason`, if `isValid` returns false for the batch of a result
// or of a tensor in `others`. Layers whose result has a dynamic extent pass.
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

void LayerReport::CheckMaxInputChannels(const Conv2DBase& convolution) {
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

// Before ZUNA 2.0, reshapes of few channels can get a convolution before or behind them, which
// changes how the tensor lies in memory. Returns whether the batch is too large for this
// convolution.
static bool IsBatchTooLargeForCopy(const Layer& layer) {
  constexpr uint32_t kFewChannels = 4;
  const auto isTooLarge = [](const qir::Tensor& tensor) {
    return !tensor.shape.empty() && tensor.shape.Back() <= kFewChannels &&
           NormalizeTo4D(tensor.shape)[Dimensions::N] > kMaxBatch;
  };
  return layer.Is<ReshapeLayer>() &&
         (isTooLarge(*layer.GetInput(0)) || isTooLarge(*layer.GetOutput()));
}

// On ZUNA 1.5 and 1.7, rejects a reshape if its input or its result has more than 255 images with
// up to 4 channels. Also rejects a layer if one of the layers that replace it is such a reshape.
// The reshape can need a convolution that changes how the tensor lies in memory, and the batch of
// this convolution can't be larger than 255.
static void CheckBatchesOfReshapes(LayerReport& report, const LayerList& newLayers) {
  if (report.target >= compiler::TargetId::ZUNA_2_0) return;
  report.Need(
      !IsBatchTooLargeForCopy(report.layer) && llvm::none_of(newLayers, IsBatchTooLargeForCopy),
      "too many pictures with few channels");
}

// Rejects the layer if one of the layers that replace it is too large for the accelerator.
void LayerReport::CheckSizesOfNewLayers(const LayerList& newLayers) {
  for (const Layer& part : newLayers) {
    // With a dynamic batch, the sizes of the results are only known when the network runs.
    if (!isBatchDynamic_) {
      for (const OpResult& result : part.GetOutputs()) NeedAddressable(result);
    }

    const auto* convolution = part.As<Conv2DLayer>();
    if (!convolution) continue;
    // Convolutions that run as fully connected layers may have more input channels.
    const bool runsAsFullyConnected = IsFullyConnectedLikeConv(target, *convolution);
    if (!runsAsFullyConnected) CheckMaxInputChannels(*convolution);
    NeedSmallPadding(convolution->padding);
  }
}

// Returns the layers that the accelerator runs for `layer`: those that replace it, or `layer`
// itself if there are none.
static std::vector<std::reference_wrapper<const Layer>> GetLayersToRun(const Layer& layer,
                                                                       const LayerList& newLayers) {
  if (newLayers.empty()) return {layer};
  return std::vector<std::reference_wrapper<const Layer>>(newLayers.begin(), newLayers.end());
}

// Rejects the layer if the accelerator can't run it: neither as it is, nor by simpler layers that
// replace it.
void LayerReport::CheckFit() {
  // There is no expansion if the layer must be replaced, and can't be.
  if (!NeedExpansion("cannot be made of the accelerator's operations")) return;
  const LayerList& simplerLayers = GetExpansion()->layers;  // empty if the layer stays as it is
  CheckSizesOfNewLayers(simplerLayers);
  CheckBatchesOfReshapes(*this, simplerLayers);

  // Each layer that the accelerator will run needs supported scales, and tiles that fit its
  // buffers.
  const auto layersToRun = GetLayersToRun(layer, simplerLayers);
  const auto& hasFittingTiles = questions.fitsBuffers;  // a function that searches for tiles
  Need(llvm::all_of(layersToRun, HasSupportedScales),
       "Quantization scale settings violate ZUNA constraint.");
  Need(llvm::all_of(layersToRun, hasFittingTiles), "cannot fit on internal buffers");
}

}  // namespace quiren::zuna::V1_X
