#include "proprietary/backends/zuna/v3/support/LayerReport.h"

#include "proprietary/backends/zuna/Requantization.h"
#include "proprietary/backends/zuna/support/SupportedTypes.h"
#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V3_0 {

using namespace qir;

namespace {

constexpr uint32_t kMaxExtent = 65'535;
constexpr uint32_t kRaisedMaxChannels = 1'048'575;  // see GetChannelLimits
constexpr const char kUnsupportedFactor[] = "Act1 shift exceeds range of ZUNA command field";

// Returns whether a layer has this operand. Optional operands can be left out.
bool IsPresent(const Tensor* tensor) { return tensor && !tensor->IsInvalid(); }

// Returns whether `extent` is dynamic, which means that it isn't known yet. Two numbers stand for
// dynamic extents here: kDynamic and kDynamic - 1.
bool IsDynamic(uint32_t extent) { return extent >= kDynamic - 1; }

// Returns the limit for the first extent that is too large, or std::nullopt if none is. The last
// axis has the channels, which have a limit of their own.
std::optional<uint32_t> FindExceededLimit(const Dimensions& dims, uint32_t maxChannels) {
  for (size_t i = 0; i < dims.size(); ++i) {
    const bool isChannels = i + 1 == dims.size();
    const uint32_t limit = isChannels ? maxChannels : kMaxExtent;
    if (dims[i] > limit && !IsDynamic(dims[i])) return limit;
  }
  return std::nullopt;
}

// How many channels the operands and the results of a layer can have.
struct ChannelLimits {
  uint32_t operands = kMaxExtent;
  uint32_t results = kMaxExtent;
};

// Returns how many channels the operands and results of a layer can have. The limit is higher than
// usual for operands of convolutions and fully connected layers, and for results of reshapes and
// concatenations. For the input of a 2-D convolution, NeedInputChannels checks a stricter limit.
ChannelLimits GetChannelLimits(const Layer& layer) {
  ChannelLimits limits;
  if (layer.Is<ConvolutionBase>()) limits.operands = kRaisedMaxChannels;
  if (layer.Is<ReshapeLayer, ConcatLayer>()) limits.results = kRaisedMaxChannels;
  return limits;
}

// Returns a message for each operand and each result of a layer that has a larger extent than
// ZUNA 3.0 supports.
std::vector<std::string> DescribeLargeTensors(const Layer& layer) {
  std::vector<std::string> messages;
  const auto check = [&](const Dimensions& dims, uint32_t maxChannels, const char* role,
                         uint32_t position) {
    const std::optional<uint32_t> limit = FindExceededLimit(dims, maxChannels);
    if (!limit) return;
    messages.push_back(
        fmt::format("Dimension should be <= {}. {}{} got {}.", *limit, role, position, dims));
  };

  const ChannelLimits maxChannels = GetChannelLimits(layer);
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    const Tensor* input = layer.GetInput(i);
    if (IsPresent(input)) check(input->shape, maxChannels.operands, "Operand: ", i);
  }
  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    check(layer.GetOutput(i)->shape, maxChannels.results, "Result : ", i);
  }
  return messages;
}

// Rejects the checked layer if an extent of an operand or a result is too large. `part` is the
// layer itself, or one of the layers that replace it.
void CheckExtents(const Layer& part, LayerReport& report) {
  for (const std::string& message : DescribeLargeTensors(part)) report.Reject("{}", message);
}

// Rejects the layer if a tensor has unknown extents, no elements, or more than engines can address.
void CheckElementCount(const Tensor& tensor, LayerReport& report) {
  if (!report.Need(!tensor.shape.IsDynamic(), "Dynamic shape not supported.")) return;
  report.NeedAddressable(tensor);
  report.Need(tensor.shape.GetNumElements64() != 0, "Empty shape not supported.");
}

// Checks the number of elements of all results, and then of all operands.
void CheckElementCounts(LayerReport& report) {
  for (const OpResult& result : report.layer.GetOutputs()) CheckElementCount(result, report);
  for (const Tensor* input : report.layer.GetInputTensors()) {
    if (IsPresent(input)) CheckElementCount(*input, report);
  }
}

// Rejects the layer if one of its tensors has too many axes.
void CheckRanks(LayerReport& report) {
  // These activations can follow a 3-D convolution or pool, whose results have five axes.
  const bool isActivationOfVolume =
      report.output.GetRank() == 5 && report.layer.Is<ReLULayer, ReLU1Layer, ReLU6Layer>();
  if (!isActivationOfVolume) report.NeedRank();
}

}  // namespace

bool HasSupportedExtents(const Layer& layer) { return DescribeLargeTensors(layer).empty(); }

std::optional<Expansion> LayerReport::Expand(Context& context, Layer& expanded) const {
  auto expansion = Legalize(context, expanded, options, MakeBufferQuestions(tryToCompile_));
  if (!expansion) return std::nullopt;
  // The new layers get the annotations of the old one, as they will in the graph. An annotation can
  // say, for example, that a resize only computes a part of its image.
  for (Layer& layer : expansion->layers) CopyLayerAnnotations(expanded, layer);
  return expansion;
}

// Returns whether an operand must have a type that the layer can compute with. Most constants may
// have others, since they are parameters, or can be converted at compile time.
static bool NeedsSupportedType(const Layer& layer, uint32_t i) {
  const Tensor& operand = *layer.GetInput(i);
  if (!operand.IsConstant() || operand.shape.type == DataType::Boolean) return true;
  // Int32 is for parameters such as axes, which come after the data. Only a QuantizeLayer can read
  // data of this type.
  constexpr uint32_t kData = 0;
  return i == kData && operand.shape.type == DataType::Int32 && !layer.Is<QuantizeLayer>();
}

// Checks whether ZUNA 3.0 can compute this kind of layer with the types of its operands and
// results.
void LayerReport::CheckTypes() {
  const auto& table = GetOperationSupportTable(compiler::TargetId::ZUNA_3_0);
  const uint64_t supportedTypes = table.typeMasks[static_cast<size_t>(layer.GetKind())];
  const auto check = [&](const Tensor& tensor, const char* role) {
    Need(supportedTypes & GetTypeMask(tensor.shape.type), "Cannot support {} {}", tensor.shape.type,
         role);
  };
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    const Tensor* input = layer.GetInput(i);
    // The second operand of a CropAndResizeLayer holds the boxes to cut out of images. There is a
    // separate rule for its type.
    const bool isBoxes = layer.Is<CropAndResizeLayer>() && i == 1;
    if (IsPresent(input) && !isBoxes && NeedsSupportedType(layer, i)) check(*input, "input");
  }
  for (const OpResult& result : layer.GetOutputs()) check(result, "output");
}

// Checks the rules that hold for all kinds of layers, and rejects the layer if it breaks one.
void LayerReport::CheckCommonRules() {
  CheckTypes();
  CheckRanks(*this);
  NeedSoundQuantisation();
  CheckExtents(layer, *this);
  CheckElementCounts(*this);
  // The extents that the model states for the results must fit the operands.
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

// Tries to compile `part`, which is the checked layer itself, or one of the layers that replace it.
void LayerReport::TryToCompilePart(const Layer& part) {
  CheckExtents(part, *this);
  for (const OpResult& result : part.GetOutputs()) NeedAddressable(result);
  if (const auto* convolution = part.As<Conv2DBase>()) NeedInputChannels(*convolution);
  Need(CanRescale(part), kUnsupportedFactor);
  if (!IsSupported()) return;

  // Compiling takes long, so it comes last.
  const std::string_view problem = tryToCompile_(part);
  Need(problem.empty(), "{}", problem);
}

// Tries to compile the layer, to find out whether ZUNA 3.0 can run it. If the compiler replaces it
// by others (its expansion), tries these instead.
void LayerReport::TryToCompile() {
  if (!NeedExpansion("cannot convert to legal operation")) return;
  const auto& expansion = GetExpansion();
  const bool staysAsItIs = expansion->layers.empty();
  if (staysAsItIs) return TryToCompilePart(layer);
  for (const Layer& part : expansion->layers) {
    TryToCompilePart(part);
    if (!IsSupported()) return;
  }
}

}  // namespace quiren::zuna::V3_0
