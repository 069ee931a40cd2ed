#include "proprietary/backends/zuna/support/LayerReport.h"

#include <sstream>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/InputMapper.h"
#include "proprietary/backends/zuna/OperandLimits.h"
#include "proprietary/backends/zuna/ci/FullyConnectedLike.h"
#include "proprietary/backends/zuna/legalization/Rewriter.h"
#include "proprietary/backends/zuna/support/SupportedTypes.h"
#include "qir/Dump.h"
#include "qir/LayerQueries.h"
#include "qir/ShapeDerivation.h"

namespace quiren::zuna {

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

// Their extents are a matter of the caller's choice, which was validated, or of windows.
bool ChoosesExtents(const Layer& layer) {
  return layer.Is<Conv2DBase, Conv3DLayer, FullyConnectedLayer, Pool2DBase, Pool3DBase, ResizeBase,
                  QLSTMLayer, ReshapeLayer, StoreLayer, TileLayer>();
}

// Commands hold extents in 16 bits, but for channels that they read, and addresses in 32. Of larger
// tensors nothing would fit in the end, but rewriting them could take for ever.
bool HasReachableSize(const Shape& shape, bool isResult) {
  const auto picture = TryNormalizeTo4D(shape);
  if (!picture) return false;
  const bool isBatchOpen = picture->IsDynamic();
  for (size_t i = isBatchOpen ? 1 : 0; i < (isResult ? 4 : 3); ++i) {
    if ((*picture)[i] > UINT16_MAX) return false;
  }
  return isBatchOpen || shape.GetByteSize64().value_or(UINT64_MAX) <= UINT32_MAX;
}

// Only from the first axis on: shape derivation takes no others.
Constant* CountAxesFromFirst(Context& context, const Layer& reduction) {
  const Tensor& axes = *reduction.GetInput(1);
  const auto values = GetConstantValues<int32_t>(&axes);
  std::vector<int32_t> counted(values.begin(), values.end());
  for (int32_t& axis : counted) {
    if (axis < 0) axis += reduction.GetInput(0)->shape.GetRank();
  }
  return context.CreateConstant<int32_t>(axes.shape, counted);
}

std::vector<const Tensor*> GetTensors(const Layer& layer) {
  std::vector<const Tensor*> tensors;
  for (const OpResult& result : layer.GetOutputs()) tensors.push_back(&result);
  for (const Tensor* input : layer.GetInputTensors()) {
    if (input) tensors.push_back(input);
  }
  return tensors;
}

}  // namespace

LayerReport::LayerReport(SupportChecker& checker, const CompilerOptions& compilerOptions,
                         const Layer& checked)
    : Report(checker),
      layer(checked),
      in(checked.GetInput(0)->shape),
      out(checked.GetOutput()->shape),
      options(compilerOptions) {}

void LayerReport::NeedRank() {
  const uint32_t mostDimensions = layer.Is<Conv3DLayer, Pool3DBase, ReshapeLayer>() ? 5 : 4;
  Need(
      llvm::all_of(GetTensors(layer),
                   [&](const Tensor* tensor) { return tensor->shape.GetRank() <= mostDimensions; }),
      "the rank of shape should be in range [0, {}]", mostDimensions);
}

void LayerReport::NeedSoundQuantisation() {
  Need(HasSoundQuantisation(layer), "Scale or zero point is impossible");
}

void LayerReport::NeedStatedExtents() {
  const auto check = [this](const Dimensions& expected, uint32_t result) {
    const Dimensions& stated = layer.GetOutput(result)->shape;
    Need(expected == stated, "the shape of the output should be {}, but is {}", expected, stated);
  };
  if (layer.Is<Conv2DBase, Pool2DBase, Pool3DBase, CropAndResizeLayer>()) {
    Dimensions expected = out;
    if (!layer.Is<CropAndResizeLayer>()) expected[size_t{0}] = in[size_t{0}];
    if (!layer.Is<Conv2DBase>()) expected[expected.size() - 1] = in.Back();
    return check(expected, 0);
  }
  if (ChoosesExtents(layer)) return;

  const Layer* derived = &layer;
  LayerPtr<> copy;
  if (layer.Is<ReduceBase>() && layer.GetInput(1)->IsConstant()) {
    copy = context_.Clone(layer);
    copy->SetInput(1, CountAxesFromFirst(context_, layer));
    derived = copy.get();
  }
  const auto results = DeriveOutputShapes(*derived);
  if (!Need(results.has_value(), "the shape of the output does not follow from the inputs")) return;
  for (uint32_t i = 0; i < results->size(); ++i) check((*results)[i], i);
}

void LayerReport::NeedSameBitWidth() {
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    const DataType type = layer.GetInput(i)->shape.type;
    Need(GetDataTypeSize(type) == GetDataTypeSize(out.type),
         "Non-CONV OPs should have identical input/output bitwidth: opeand[{}]:{}, output: {}", i,
         type, out.type);
  }
}

void LayerReport::NeedSmallPadding(const NNPadding& padding) {
  const std::pair<const char*, uint32_t> sides[] = {{"top", padding.top},
                                                    {"bottom", padding.bottom},
                                                    {"left", padding.left},
                                                    {"right", padding.right}};
  for (const auto& [side, amount] : sides) {
    Need(amount < 16, "invalid padding.{}: {}", side, amount);
  }
}

void LayerReport::NeedSameElementType() {
  Need(BaseType(in.type) == BaseType(out.type) && IsQuantized(in.type) == IsQuantized(out.type),
       "The input and output types are not compatible.");
}

void LayerReport::NeedCountableRows() {
  const auto picture = TryNormalizeTo4D(in);
  const auto count =
      picture ? Dimensions{(*picture)[0], (*picture)[1], (*picture)[2]}.GetNumElements64()
              : std::nullopt;
  Need(count && *count <= 65535,
       "Cannot support the input of which N * H * W is greater than 65535. Got {}.", in.dims());
}

const std::optional<Expansion>& LayerReport::GetExpansion() {
  // The layer is only looked at.
  if (!expansion_) expansion_.emplace(Expand(context_, const_cast<Layer&>(layer)));
  return *expansion_;
}

namespace V1_X {

LayerReport::LayerReport(SupportChecker& checker, const CompileSettings& settings,
                         const Layer& checked)
    : zuna::LayerReport(checker, settings.options, checked),
      generation(settings.generation),
      target(settings.generation.target),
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
  for (const Tensor* tensor : GetTensors(layer)) {
    Need(!tensor->shape.IsDynamic(), "Dynamic shape not supported.");
  }
}

void LayerReport::CheckOpenBatch() {
  for (const Tensor* tensor : GetTensors(layer)) {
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
                                       return !result.shape.empty() &&
                                              result.shape[size_t{0}] == kDynamic;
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
    const auto* convolution = part.As<Conv2DLayer>();
    if (convolution && !IsFullyConnectedLikeConv(target, *convolution)) {
      NeedChannelsForConvolution(*convolution);
    }
  }
  if (generation.isZuna15Or17) {
    Need(!HasTooManyPictures(layer) && llvm::none_of(layers, HasTooManyPictures),
         "too many pictures with few channels");
  }
  Need(layers.empty() ? questions.fitsBuffers(layer) : llvm::all_of(layers, questions.fitsBuffers),
       "cannot fit on internal buffers");
}

}  // namespace V1_X
}  // namespace quiren::zuna
