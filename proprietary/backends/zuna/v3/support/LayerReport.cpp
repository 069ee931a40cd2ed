#include "proprietary/backends/zuna/v3/support/LayerReport.h"

#include "proprietary/backends/zuna/Requantization.h"
#include "proprietary/backends/zuna/support/SupportedTypes.h"
#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V3_0 {

using namespace qir;

namespace {

constexpr uint32_t kMaxExtent = 65535, kMaxChannels = 1'048'575;
constexpr const char kUnsupportedFactor[] = "Act1 shift exceeds range of ZUNA command field";

// Returns whether an operand is there. Optional ones can be left out.
bool IsGiven(const Tensor* tensor) { return tensor && !tensor->IsInvalid(); }

}  // namespace

// Returns whether the extents of a layer's operands and results are small enough for ZUNA's
// commands, and calls `reject` with a message for each that isn't. Extents can be at most 65,535,
// but some layers can have up to 1,048,575 channels.
bool HasSupportedExtents(const Layer& layer, llvm::function_ref<void(const std::string&)> reject) {
  bool isSupported = true;
  // Checks the operand or the result at `position`. Only reports its first extent that is too
  // large.
  const auto check = [&](const Dimensions& dims, uint32_t maxChannels, const char* role,
                         uint32_t position) {
    for (size_t i = 0; i < dims.size(); ++i) {
      const bool isChannels = i + 1 == dims.size();
      const uint32_t maxExtent = isChannels ? maxChannels : kMaxExtent;
      const bool isDynamic = dims[i] >= kDynamic - 1;  // two numbers stand for dynamic extents
      if (dims[i] <= maxExtent || isDynamic) continue;
      isSupported = false;
      return reject(
          fmt::format("Dimension should be <= {}. {}{} got {}.", maxExtent, role, position, dims));
    }
  };
  const uint32_t maxInputChannels = layer.Is<ConvolutionBase>() ? kMaxChannels : kMaxExtent;
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    const Tensor* input = layer.GetInput(i);
    if (IsGiven(input)) check(input->shape, maxInputChannels, "Operand: ", i);
  }

  const uint32_t maxOutputChannels =
      layer.Is<ReshapeLayer, ConcatLayer>() ? kMaxChannels : kMaxExtent;
  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    check(layer.GetOutput(i)->shape, maxOutputChannels, "Result : ", i);
  }
  return isSupported;
}

std::optional<Expansion> LayerReport::Expand(Context& context, Layer& expanded) const {
  return Legalize(context, expanded, options, questions_);
}

// Checks whether ZUNA 3.0 can compute this kind of layer with the types of its results and of its
// operands, except for constants. A table has the supported types of each kind of layer. `Need`
// records the text as a reason against the layer if its condition is false.
void LayerReport::CheckTypes() {
  const auto& table = GetOperationSupportTable(compiler::TargetId::ZUNA_3_0);
  const uint64_t types = table.typeMasks[static_cast<size_t>(layer.GetKind())];
  const auto check = [&](const Tensor& tensor, const char* role) {
    Need(types & GetTypeMask(tensor.shape.type), "Cannot support {} {}", tensor.shape.type, role);
  };
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    const Tensor* input = layer.GetInput(i);
    // There is another rule for the type of the boxes that a layer cuts out of images.
    const bool isBoxes = layer.Is<CropAndResizeLayer>() && i == 1;
    if (IsGiven(input) && !input->IsConstant() && !isBoxes) check(*input, "input");
  }
  for (const OpResult& result : layer.GetOutputs()) check(result, "output");
}

// Checks what all kinds of layers must fulfil to run on ZUNA 3.0: the rules for the types, ranks,
// quantization and extents of their operands and results. Functions with the prefix `Need` record a
// reason if the layer breaks their rule.
void LayerReport::CheckOperands() {
  CheckTypes();
  // These activations can have five axes, because they can follow a 3-D convolution or pool.
  if (output.GetRank() != 5 || !layer.Is<ReLULayer, ReLU1Layer, ReLU6Layer>()) NeedRank();
  NeedSoundQuantisation();
  HasSupportedExtents(layer, [this](const std::string& text) { Reject("{}", text); });

  const auto checkExtents = [this](const Tensor& tensor) {
    if (!Need(!tensor.shape.IsDynamic(), "Dynamic shape not supported.")) return;
    NeedReachable(tensor);  // rewriting a larger tensor could take forever
    Need(tensor.shape.GetNumElements64() != 0, "Empty shape not supported.");
  };
  for (const OpResult& result : layer.GetOutputs()) checkExtents(result);
  for (const Tensor* input : layer.GetInputTensors()) {
    if (IsGiven(input)) checkExtents(*input);
  }
  if (IsSupported()) NeedStatedExtents();
}

void LayerReport::NeedFactor(float factor, bool isProduct) {
  constexpr int32_t kShiftLimit = 32;  // the command has five bits for the shift
  const auto hidden = GetElwHWHiddenShift(output.type, isProduct);
  const QuantizedMultiplier quantized = GetElwMultiplierAndShifts(output.type, factor, isProduct);
  Need(hidden && quantized.multiplier != 0 && quantized.shift - *hidden < kShiftLimit,
       kUnsupportedFactor);
}

void LayerReport::NeedInputChannels(const ConvolutionBase& convolution) {
  const Shape& input = convolution.GetInput(0)->shape;
  const uint32_t maxChannels = GetMaxInputChannels(input.type);
  Need(input.Back() <= maxChannels, "input channel should be less than or equal to {}",
       maxChannels);
}

// Tries to compile the layer, to find out whether ZUNA 3.0 can run it. If the compiler replaces it
// by others (its expansion), tries these instead. `Need` records the text as a reason against the
// layer if its condition is false.
void LayerReport::CheckFit() {
  const auto& expansion = GetExpansion();
  if (!Need(expansion.has_value(), "cannot convert to legal operation")) return;
  const auto check = [this](const Layer& part) {
    HasSupportedExtents(part, [this](const std::string& text) { Reject("{}", text); });
    for (const OpResult& result : part.GetOutputs()) NeedReachable(result);
    if (const auto* convolution = part.As<Conv2DBase>()) NeedInputChannels(*convolution);
    Need(CanRescale(part), kUnsupportedFactor);
    if (!IsSupported()) return;

    // Compiling takes long, so it comes last. `fit_` returns why it isn't possible, or "".
    const std::string_view reason = fit_(part);
    Need(reason.empty(), "{}", reason);
  };

  // The expansion is empty if the layer stays as it is.
  if (expansion->layers.empty()) return check(layer);
  for (const Layer& part : expansion->layers) {
    check(part);
    if (!IsSupported()) return;
  }
}

}  // namespace quiren::zuna::V3_0
