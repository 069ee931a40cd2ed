#include "proprietary/backends/neon/NEONSupportChecker.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <set>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/neon/Operations.h"
#include "qir/LayerQueries.h"

namespace quiren::neon {

using namespace qir;

namespace {

constexpr DataType kFloat32[] = {DataType::Float32};
constexpr DataType kUInt8[] = {DataType::UInt8Asymmetric};
constexpr DataType kInt16[] = {DataType::Int16Symmetric};
constexpr DataType kInt32[] = {DataType::Int32};
constexpr DataType kBoolean[] = {DataType::Boolean};
constexpr DataType kDataOrInt32[] = {DataType::UInt8Asymmetric, DataType::Int8Asymmetric,
                                     DataType::Float16, DataType::Float32, DataType::Int32};
constexpr DataType kComparableTypes[] = {DataType::UInt8Asymmetric, DataType::Int8Asymmetric,
                                         DataType::Float16,         DataType::Float32,
                                         DataType::Int32,           DataType::Boolean};

// The layers that VisitLayer can accept. Their output must have the shape and the type of their
// only input, and that type must be one of `types`.
const struct {
  LayerKind kind;
  DataTypes types;
} kUnaryLayers[] = {
    {LayerKind::ReLULayer, kDataTypes},     {LayerKind::ReLU1Layer, kDataTypes},
    {LayerKind::ReLU6Layer, kDataTypes},    {LayerKind::SigmoidLayer, kDataTypes},
    {LayerKind::TanhLayer, kDataTypes},     {LayerKind::HardSwishLayer, kDataTypes},
    {LayerKind::EluLayer, kFloatTypes},     {LayerKind::AbsLayer, kFloatTypes},
    {LayerKind::NegLayer, kFloatTypes},     {LayerKind::RSqrtLayer, kFloatTypes},
    {LayerKind::SqrtLayer, kFloatTypes},    {LayerKind::FloorLayer, kFloat32},
    {LayerKind::LogicalNotLayer, kBoolean}, {LayerKind::RequantizeLayer, kUInt8},
};

// The functions Check below decide whether the driver library can run a layer. `report` takes the
// reasons against it: each of its functions whose name begins with "Need" checks one rule, and
// returns false if the layer breaks it. `report.in` and `report.out` are the shapes of the layer's
// GetInput(0) and GetOutput(0).

// Inputs and outputs of an LSTMLayer.
enum LstmInput { kLstmPreviousOutputState = 18, kLstmPreviousCellState = 19 };
enum LstmOutput { kLstmScratchBuffer, kLstmOutputState, kLstmCellState, kLstmResult };

// Inputs and outputs of a QLSTMLayer. Its four gates have weights and biases of their own: the
// first three names stand for those of the first gate, and those of the others follow.
enum QLstmInput {
  kQLstmInputWeights = 1,
  kQLstmRecurrentWeights = 5,
  kQLstmBiases = 9,
  kQLstmPreviousCellState = 13,
  kQLstmPreviousOutput = 14
};
enum QLstmOutput { kQLstmCellState, kQLstmResult };

// Returns whether the extents of a quantised LSTM fit together. Its output has a row for each row
// of the input, with a number for each cell.
bool HasMatchingExtents(const QLSTMLayer& layer) {
  const auto getInput = [&](uint32_t i) -> const Shape& { return layer.GetInput(i)->shape; };
  const Shape &input = getInput(0), &output = layer.GetOutput(kQLstmResult)->shape;
  const uint32_t features = input.Back(), cells = output.Back();
  const uint64_t count = output.GetNumElements();
  bool matches = uint64_t{input.GetNumElements()} * cells == count * features &&
                 getInput(kQLstmPreviousCellState).GetNumElements() == count &&
                 getInput(kQLstmPreviousOutput).GetNumElements() == count &&
                 layer.GetOutput(kQLstmCellState)->shape.GetNumElements() == count;
  for (uint32_t gate = 0; gate < 4; ++gate) {
    matches &= getInput(kQLstmInputWeights + gate).dims() == Dimensions{cells, features} &&
               getInput(kQLstmRecurrentWeights + gate).dims() == Dimensions{cells, cells} &&
               getInput(kQLstmBiases + gate).GetNumElements() == cells;
  }
  return matches;
}

// Checks that the block size of a BatchToSpaceLayer or SpaceToBatchLayer is valid, and that the
// paddings, or crops, are constant.
void CheckBlocks(const Layer& layer, LayerReport& report) {
  const auto blockSize = GetConstantValues<int32_t>(layer.GetInput(1));
  const bool isValid = blockSize.size() == 2 &&
                       std::ranges::all_of(blockSize, [](int32_t value) { return value > 0; });
  report.Need(isValid, "Block size must be two positive constants");
  report.Need(AsConstant(layer.GetInput(2)), "Paddings should be constant");
}

// Checks the types of a comparison or a logical operation: two operands of the same type, which is
// one of `operands`, and a boolean output.
void NeedPredicateTypes(const TwoOperandLayer& layer, DataTypes operands, LayerReport& report) {
  const Shape& first = layer.GetFirstInput()->shape;
  report.NeedType(first, operands);
  report.NeedType(report.out, kBoolean);
  report.NeedSameType("Input1 and Input2", first, layer.GetSecondInput()->shape);
}

}  // namespace

NEONSupportChecker::NEONSupportChecker(const CompilerOptions& compilerOptions,
                                       const Graph& checkedGraph, const NeonDriverLibrary& library)
    : SupportChecker("NEON", compilerOptions, checkedGraph),
      library_(library),
      driver_(library.DriverCreate()) {}

void NEONSupportChecker::AskDriver(const Layer& layer, LayerReport& report) {
  AskDriver(layer, report, MakeOperation(layer));
}

// Returns a list of the layer's input types, for a message.
static std::string ListInputTypes(const Layer& layer) {
  std::string types;
  for (const Tensor* input : layer.GetInputTensors()) {
    if (!input) continue;
    if (!types.empty()) types += ", ";
    types += fmt::format("{}", input->shape.type);
  }
  return types;
}

// Returns whether the driver library has a kernel for `operation` and the data types of the layer's
// inputs and outputs. `operation` is std::nullopt if MakeOperation has none for the layer.
bool NEONSupportChecker::HasKernel(const Layer& layer,
                                   const std::optional<NeonParameterBlock>& operation) const {
  // Without an operation, the library is asked about a code that it doesn't know, and says no.
  constexpr NeonParameterBlock kUnknownOperation{.code = NeonOperationCode{30000}};
  const NeonOpParams params{operation.value_or(kUnknownOperation), options.relaxFp32};
  const NeonOperandLists operands = BuildNeonOperandLists(layer);
  return library_.IsSupport(driver_, operands.inputs.size(), operands.inputs.data(),
                            operands.outputs.size(), operands.outputs.data(), params);
}

// Rejects the layer if the driver library has no kernel for it, or can't compute with its scales
// and zero points. Called after the layer's other rules have been checked. `operation` is
// std::nullopt if MakeOperation has none for the layer.
void NEONSupportChecker::AskDriver(const Layer& layer, LayerReport& report,
                                   const std::optional<NeonParameterBlock>& operation) {
  report.Need(HasSoundQuantisation(layer), "Scale or zero point is impossible");
  if (HasKernel(layer, operation)) return;

  // If the layer has passed all other rules, the data types are usually the reason. So name them
  // before the general message.
  if (report.IsSupported()) {
    report.Reject("no kernel takes {} and gives {}", ListInputTypes(layer), report.out.type);
  }
  report.Reject("NEON Kernal not support");
}

// Checks layers with one input and an output of the same shape and type, such as activations.
// Rejects all kinds that have no rules here.
void NEONSupportChecker::VisitLayer(const Layer& layer) {
  const auto* row = std::ranges::find(kUnaryLayers, layer.GetKind(),
                                      [](const auto& unary) { return unary.kind; });
  if (row == std::end(kUnaryLayers)) return SupportChecker::VisitLayer(layer);
  LayerReport report(*this, layer);
  if (!report.NeedKnownShapes()) return;
  report.NeedType(report.out, row->types);
  report.NeedSameType();
  report.NeedSameShape();
  if (report.NeedSupportedRank({&report.in, &report.out})) AskDriver(layer, report);
}

// Decides whether the driver library can run a ReLU with a slope for negative values, one for each
// channel for instance.
void NEONSupportChecker::Check(const PReluLayer& layer, LayerReport& report) {
  const Shape& alpha = layer.GetInput(1)->shape;  // the slopes for negative values
  report.NeedType(report.out, kDataTypes);
  report.Need(layer.GetInput(1)->IsConstant(), "alpha should be a constant tensor");
  report.NeedSameType();
  report.NeedSameType("Alpha and Output", alpha, report.out);
  report.NeedSameShape();
  report.NeedBroadcastable(report.in, alpha);
  report.NeedPerTensorScale(alpha);
  if (report.NeedSupportedRank({&report.in, &report.out})) AskDriver(layer, report);
}

// Decides whether the driver library can run a softmax. It only does that along the second
// dimension of a matrix.
void NEONSupportChecker::Check(const SoftMaxLayer& layer, LayerReport& report) {
  constexpr uint32_t kSupportedAxis = 1;
  const uint32_t rank = report.in.GetRank();
  report.NeedType(report.out, kDataTypes);
  report.NeedSameType();
  report.NeedSameShape();
  report.Need(rank < 3, "Unsupported input greater than 2D");
  report.Need(rank > 1 && layer.axis == kSupportedAxis, "Unsupported input for axis != 1");
  if (!report.NeedSupportedRank({&report.in, &report.out})) return;

  // Layers with another axis have been rejected above. The library is always asked about the axis
  // that it supports, to find out whether it has a kernel for the data types.
  NeonParameterBlock operation{.code = NeonOperationCode::SOFTMAX};
  operation.Set(NeonSoftmaxWords{.beta = layer.beta, .axis = kSupportedAxis});
  AskDriver(layer, report, operation);
}

void NEONSupportChecker::Check(const ArgMinMaxBase& layer, LayerReport& report) {
  report.NeedType(report.in, kDataTypes);
  report.NeedType(report.out, kInt32);
  if (report.NeedSupportedRank({&report.in, &report.out})) AskDriver(layer, report);
}

// Decides whether the driver library can run a layer that joins images of a batch to larger ones.
// Each broken rule adds a reason to `report`, and some also end the check.
void NEONSupportChecker::Check(const BatchToSpaceLayer& layer, LayerReport& report) {
  report.NeedType(report.in, kDataTypes);
  report.NeedSameType();
  if (!report.Need(report.in.GetRank() == 4, "Input Dimension should be 4D")) return;
  CheckBlocks(layer, report);
  AskDriver(layer, report);
}

// Decides whether the driver library can run a layer that splits images into a batch of smaller
// ones. Each broken rule adds a reason to `report`, and some also end the check.
void NEONSupportChecker::Check(const SpaceToBatchLayer& layer, LayerReport& report) {
  report.NeedType(report.out, kDataTypes);
  report.NeedSameType();
  if (!report.Need4D()) return;
  CheckBlocks(layer, report);
  AskDriver(layer, report);
}

// Decides whether the driver library can concatenate these inputs along the axis. Each broken rule
// adds a reason to `report`, and some also end the check.
void NEONSupportChecker::Check(const ConcatLayer& layer, LayerReport& report) {
  const Shape& out = report.out;
  report.NeedType(out, kFloat32OrQuantised);
  if (!report.NeedSupportedRank({&out})) return;
  if (!report.Need(layer.axis < out.GetRank(), "Axis is greater than input dimension")) return;

  // Along the axis, the extents of the inputs must add up to that of the output. In all other
  // dimensions they must be equal.
  uint64_t sum = 0;
  for (const Tensor* input : layer.GetInputTensors()) {
    const Shape& in = input->shape;
    if (!report.Need(in.GetRank() == out.GetRank(), "Input rank not match with output rank")) {
      return;
    }
    report.NeedSameType("Input and Output", in, out);
    for (size_t i = 0; i < out.size(); ++i) {
      report.Need(i == layer.axis || in[i] == out[i], "Input dim not match with output dim");
    }
    sum += in[layer.axis];
  }
  report.Need(sum == out[layer.axis], "Input dim not match with output dim");
  AskDriver(layer, report);
}

// Decides whether the driver library can run a layer that spreads the channels of each pixel over a
// block of pixels. The blocks are squares of `blockSize` rows and columns.
void NEONSupportChecker::Check(const DepthToSpaceLayer& layer, LayerReport& report) {
  report.NeedType(report.out, kDataTypes);
  report.NeedSameType();
  if (!report.Need4D()) return;  // the rules below need these dimensions
  report.NeedSameQuantisation();
  // The smallest valid size is 2, although the text says 1. Texts of messages must stay the same.
  if (!report.Need(layer.blockSize >= 2, "Block size must be at least 1 in all dimensions")) return;

  // Each pixel of the input becomes a square of `block` rows and columns, with fewer channels.
  const uint32_t block = layer.blockSize;
  const uint64_t area = uint64_t{block} * block;
  const Shape& in = report.in;
  report.Need(in[Dimensions::C] % area == 0,
              "Input channel size should be divisible by blocksize * blocksize");
  report.NeedOutputShape({in[Dimensions::N], in[Dimensions::H] * block, in[Dimensions::W] * block,
                          static_cast<uint32_t>(in[Dimensions::C] / area)});
  AskDriver(layer, report);
}

// Decides whether the driver library can run a layer that moves each block of pixels to the
// channels of a single pixel. The blocks are squares of `blockSize` rows and columns.
void NEONSupportChecker::Check(const SpaceToDepthLayer& layer, LayerReport& report) {
  report.NeedType(report.out, kDataTypes);
  report.NeedSameType();
  if (!report.Need4D()) return;  // the rules below need these dimensions
  // The smallest valid size is 2, although the text says 1. Texts of messages must stay the same.
  report.Need(layer.blockSize >= 2, "Block size must be at least 1 in all dimension");
  // Some of the rules below divide by the size.
  if (layer.blockSize == 0) return;

  const uint32_t block = layer.blockSize;
  const Shape& in = report.in;
  report.Need(in.GetNumElements64() == report.out.GetNumElements64(),
              "Input tensor element should be the same as output");
  report.Need(in[Dimensions::H] % block == 0 && in[Dimensions::W] % block == 0,
              "Input shape must be divisible by block size in all spatial dimensions");
  report.NeedOutputShape({in[Dimensions::N], in[Dimensions::H] / block, in[Dimensions::W] / block,
                          in[Dimensions::C] * block * block});
  AskDriver(layer, report);
}

// Checks the shapes of a layer with two operands, and then asks the driver library. Both operands
// can be repeated along dimensions where they have the extent 1, to get the shape of the output.
void NEONSupportChecker::CheckOperands(const TwoOperandLayer& layer, LayerReport& report) {
  const Shape& first = layer.GetFirstInput()->shape;
  const Shape& second = layer.GetSecondInput()->shape;
  if (report.NeedBroadcastable(first, second)) {
    report.Need(
        GetBroadcastMultiples(report.out, first) && GetBroadcastMultiples(report.out, second),
        "Input dimensions cannot broadcast to output dimensions");
  }
  if (report.NeedSupportedRank({&first, &second, &report.out})) AskDriver(layer, report);
}

void NEONSupportChecker::Check(const ElementWiseBase& layer, LayerReport& report) {
  if (!report.Need(MakeOperation(layer).has_value(), "Unsupported element-wise op")) return;
  const bool takesInt32 = layer.Is<ElementWiseAddLayer, ElementWiseSubLayer>();
  report.NeedType(report.out, takesInt32 ? DataTypes(kDataOrInt32) : DataTypes(kDataTypes));
  report.NeedSameType("Input1 and Output", layer.GetFirstInput()->shape, report.out);
  report.NeedSameType("Input2 and Output", layer.GetSecondInput()->shape, report.out);
  CheckOperands(layer, report);
}

void NEONSupportChecker::Check(const ComparisonBase& layer, LayerReport& report) {
  NeedPredicateTypes(layer, kComparableTypes, report);
  CheckOperands(layer, report);
}

void NEONSupportChecker::Check(const LogicalBinaryBase& layer, LayerReport& report) {
  NeedPredicateTypes(layer, kBoolean, report);
  CheckOperands(layer, report);
}

void NEONSupportChecker::Check(const DequantizeLayer& layer, LayerReport& report) {
  report.NeedType(report.in, kQuantisedTypes);
  report.NeedType(report.out, kFloatTypes);
  report.NeedSameShape();
  report.NeedPerTensorScale(report.in);
  if (report.NeedSupportedRank({&report.in, &report.out})) AskDriver(layer, report);
}

void NEONSupportChecker::Check(const QuantizeLayer& layer, LayerReport& report) {
  report.NeedType(report.in, kFloatTypes);
  report.NeedType(report.out, kQuantisedTypes);
  report.NeedSameShape();
  if (report.NeedSupportedRank({&report.in, &report.out})) AskDriver(layer, report);
}

void NEONSupportChecker::Check(const ReshapeLayer& layer, LayerReport& report) {
  report.NeedType(report.out, kDataTypes);
  report.NeedSameType();
  report.NeedSameQuantisation();
  report.Need(report.in.GetNumElements64() == report.out.GetNumElements64(),
              "Input and Output element size should be the same");
  if (report.NeedSupportedRank({&report.in, &report.out})) AskDriver(layer, report);
}

// Decides whether the driver library can normalise the input by its L2 norm. It only does that
// along the last dimension. Each broken rule adds a reason to `report`, and some also end the
// check.
void NEONSupportChecker::Check(const L2NormLayer& layer, LayerReport& report) {
  const uint32_t rank = report.in.GetRank();
  report.NeedType(report.out, kFloat32OrQuantised);
  report.NeedSameType();
  report.NeedSameShape();
  if (!report.Need(rank < 5 && report.out.GetRank() < 5,
                   "Input/Output Dimension should be less than 5D")) {
    return;
  }

  // The only axis must be the last dimension, which can also be given as -1.
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(1));  // empty if they aren't constant
  if (!report.Need(axes.size() == 1, "Axis data > 1 not support")) return;
  const bool isLast = axes[0] == -1 || axes[0] == static_cast<int32_t>(rank) - 1;
  if (report.Need(isLast, "only support axis is last dim")) AskDriver(layer, report);
}

// Decides whether the driver library can run an instance normalisation. Each broken rule adds a
// reason to `report`, and some also end the check.
void NEONSupportChecker::Check(const InstanceNormLayer& layer, LayerReport& report) {
  report.NeedType(report.out, kFloat32);
  report.NeedSameType();
  report.NeedSameShape();
  if (!report.Need(report.in.GetRank() < 5 && report.out.GetRank() < 5,
                   " Dimension greater than 4 is unsupported")) {
    return;
  }
  report.Need(!layer.perChannel, "Per-Channel is unsupported");
  AskDriver(layer, report);
}

// Decides whether the driver library can run an LSTM cell with 32-bit floats. The states and all
// outputs must have the type of the input.
void NEONSupportChecker::Check(const LSTMLayer& layer, LayerReport& report) {
  report.NeedType(report.in, kFloat32);

  // The states that the cell had after its previous run.
  const Tensor* previousOutputState = layer.GetInput(kLstmPreviousOutputState);
  const Tensor* previousCellState = layer.GetInput(kLstmPreviousCellState);
  if (!report.Need(previousOutputState && previousCellState, "The previous state is missing")) {
    return;
  }
  report.NeedSameType("Input and PrevOutputState", report.in, previousOutputState->shape);
  report.NeedSameType("Input and PrevCellState", report.in, previousCellState->shape);

  // The outputs are a scratch buffer, the two new states and the result.
  const auto output = [&](LstmOutput i) -> const Shape& { return layer.GetOutput(i)->shape; };
  const Shape& result = output(kLstmResult);
  report.NeedSameType("Input and Output", report.in, result);
  report.NeedSameType("Output and ScratchBuffer", result, output(kLstmScratchBuffer));
  report.NeedSameType("Output and OutputState", result, output(kLstmOutputState));
  report.NeedSameType("Output and CellState", result, output(kLstmCellState));
  AskDriver(layer, report);
}

// Decides whether the driver library can run a quantised LSTM cell. Its data has 8 bits, and its
// cell state 16 bits.
void NEONSupportChecker::Check(const QLSTMLayer& layer, LayerReport& report) {
  const Shape& previousCellState = layer.GetInput(kQLstmPreviousCellState)->shape;
  const Shape& previousOutput = layer.GetInput(kQLstmPreviousOutput)->shape;
  const Shape& cellState = layer.GetOutput(kQLstmCellState)->shape;
  const Shape& output = layer.GetOutput(kQLstmResult)->shape;
  report.NeedType(report.in, kUInt8);
  report.NeedType(previousCellState, kInt16);
  report.NeedType(previousOutput, kUInt8);
  report.NeedType(cellState, kInt16);
  report.NeedType(output, kUInt8);

  // The input, the previous output and the new output must have the same scale and zero point. The
  // new cell state must have the scale and zero point of the previous cell state.
  report.NeedSameQuantisation(report.in, previousOutput);
  report.NeedSameQuantisation(report.in, output);
  report.NeedSameQuantisation(previousCellState, cellState);
  report.Need(HasMatchingExtents(layer), "Extents of the operands don't fit together");
  if (report.NeedSupportedRank(
          {&report.in, &previousCellState, &previousOutput, &cellState, &output})) {
    AskDriver(layer, report);
  }
}

// Decides whether the driver library can pad the input. It needs constant paddings that aren't
// negative. Each broken rule adds a reason to `report`, and some also end the check.
void NEONSupportChecker::Check(const PadLayer& layer, LayerReport& report) {
  const uint32_t rank = report.in.GetRank();
  const Shape& paddings = layer.GetInput(1)->shape;
  report.NeedType(report.out, kDataTypes);
  if (!report.NeedSupportedRank({&report.in, &report.out})) return;
  if (!report.Need(rank == report.out.GetRank(), "Input and Output Rank should be the same")) {
    return;
  }

  // The paddings are a constant of two numbers for each dimension: before and after the data.
  if (!report.Need(paddings.GetRank() == 2, "Padding Data Dimension should be 2D")) return;
  report.NeedType(paddings, kInt32);
  report.Need(paddings[0] == rank, "Invalid paddings input: every dimension should have padding");
  report.Need(paddings[1] == 2,
              "Invalid paddings input: every dimension should have before/after padding");
  const auto values = GetConstantValues<int32_t>(layer.GetInput(1));
  report.Need(!values.empty(), "Invalid paddings input: padding setting should be constant");
  for (int32_t value : values) {
    report.Need(value >= 0, "Invalid paddings input: padding setting should >= 0");
  }
  AskDriver(layer, report);
}

// Returns the dimensions over which the layer computes the mean. Returns std::nullopt and rejects
// the layer if the list of these dimensions isn't constant or isn't supported.
static std::optional<std::set<uint32_t>> GetReducedDimensions(const MeanLayer& layer,
                                                              LayerReport& report) {
  // GetConstantValues returns no values if the list isn't constant.
  const Tensor* list = layer.GetInput(1);
  const auto axes = GetConstantValues<int32_t>(list);
  const bool hasAllValues = axes.size() == list->shape.GetNumElements();
  if (!report.Need(hasAllValues, "Axis should be constant")) return std::nullopt;

  static constexpr char kTooMany[] = "Dimensions to reduce can not be bigger than input dimensions";
  const auto rank = static_cast<int32_t>(report.in.GetRank());
  std::set<uint32_t> reduced;
  // An empty list stands for all dimensions.
  if (axes.empty()) {
    if (!report.Need(rank != 0, kTooMany)) return std::nullopt;
    for (int32_t i = 0; i < rank; ++i) reduced.insert(i);
    return reduced;
  }

  // Negative axes count from the last dimension.
  for (const int32_t axis : axes) {
    if (!report.Need(-rank <= axis && axis < rank, "Axis {} is no input dimension", axis)) {
      return std::nullopt;
    }
    reduced.insert(axis < 0 ? axis + rank : axis);
  }

  // The list of axes may only name all dimensions if the layer keeps them with an extent of 1.
  const bool leavesDimension = layer.keepDims || reduced.size() < report.in.size();
  if (!report.Need(leavesDimension, kTooMany)) return std::nullopt;
  return reduced;
}

// Returns the shape of the mean over the dimensions `reduced`. With `keepDims`, these have the
// extent 1, otherwise they are left out.
static Dimensions GetMeanShape(const Dimensions& in, const std::set<uint32_t>& reduced,
                               bool keepDims) {
  Dimensions shape;
  for (uint32_t i = 0; i < in.size(); ++i) {
    if (!reduced.contains(i)) {
      shape.push_back(in[i]);
    } else if (keepDims) {
      shape.push_back(1);
    }
  }
  if (shape.empty()) shape.push_back(1);  // a single number
  return shape;
}

// Decides whether the driver library can compute the mean over some dimensions. The list of these
// dimensions must be constant, and the output must have the shape that GetMeanShape returns.
void NEONSupportChecker::Check(const MeanLayer& layer, LayerReport& report) {
  const Shape& in = report.in;
  const Shape& out = report.out;
  report.NeedType(out, kDataTypes);
  report.NeedSameType();
  report.Need(layer.GetInput(1)->shape.type == DataType::Int32, "Axis DataType should be INT32");
  if (!report.NeedSupportedRank({&in, &out})) return;

  const std::optional<std::set<uint32_t>> reduced = GetReducedDimensions(layer, report);
  if (!reduced) return;
  const Dimensions expected = GetMeanShape(in, *reduced, layer.keepDims);
  if (!report.Need(out.size() == expected.size(), "Output dimension is not expected")) return;
  for (size_t i = 0; i < out.size(); ++i) {
    report.Need(out[i] == expected[i], "Output Shape [{}] is not valid, expected: {}, but got {}",
                i, expected[i], out[i]);
  }
  AskDriver(layer, report);
}

// Decides whether the driver library can resize an image.
void NEONSupportChecker::Check(const ResizeLayer& layer, LayerReport& report) {
  report.NeedType(report.out, kDataTypes);
  report.NeedSameType();
  if (!report.Need4D()) return;  // the rules below need these dimensions
  // The height and the width may change, the batch and the channels may not.
  report.NeedOutputShape({report.in[Dimensions::N], report.out[Dimensions::H],
                          report.out[Dimensions::W], report.in[Dimensions::C]});
  report.Need(!layer.alignCorners && !layer.halfPixelCenters,
              "Unsupported align corners and half pixel centers");

  // Ask the library even if a flag has led to a rejection, so that the report has all reasons.
  // MakeOperation() always sets `halfPixelCenters` to 0, so set it to the layer's value here.
  std::optional<NeonParameterBlock> operation = MakeOperation(layer);
  if (operation) {
    operation->Set(NeonResizeWords{.alignCorners = layer.alignCorners,
                                   .halfPixelCenters = layer.halfPixelCenters});
  }
  AskDriver(layer, report, operation);
}

// Decides whether the driver library can copy every nth element of the input. The first element and
// the stride must be constant for each dimension. Each broken rule adds a reason to `report`, and
// some also end the check.
void NEONSupportChecker::Check(const StridedSliceLayer& layer, LayerReport& report) {
  const uint32_t rank = report.in.GetRank();
  report.NeedType(report.out, kDataTypes);
  report.NeedSameType();
  report.NeedSameQuantisation();
  report.Need(rank < 5, "Unsupported Input with rank greater than 4");

  // GetConstantValues returns no values if an operand isn't constant.
  const auto begins = GetConstantValues<int32_t>(layer.GetInput(1));
  const auto strides = GetConstantValues<int32_t>(layer.GetInput(2));
  if (!report.Need(begins.size() == rank, "Input Rank should be the same as BeginVector size") ||
      !report.Need(strides.size() == rank, "Input Rank should be the same as StrideVector size")) {
    return;
  }
  report.Need(!llvm::is_contained(strides, 0), "Stride must be non-zero value");
  AskDriver(layer, report);
}

// Decides whether the driver library can reorder the dimensions of the input. The input must have
// four dimensions, and their new order must be constant.
void NEONSupportChecker::Check(const TransposeLayer& layer, LayerReport& report) {
  const Shape& in = report.in;
  const Shape& out = report.out;
  report.NeedType(out, kDataTypes);
  report.NeedSameType();
  report.Need(layer.GetInput(1)->shape.type == DataType::Int32, "Perm DataType should be INT32");
  report.NeedSameQuantisation();
  if (!report.Need4D()) return;  // the rules below need these dimensions

  // Dimension i of the output is dimension permutation[i] of the input.
  const auto permutation = GetConstantValues<int32_t>(layer.GetInput(1));
  if (!report.Need(permutation.size() == 4, "Permutation vector size should be 4")) return;
  for (size_t i = 0; i < permutation.size(); ++i) {
    const auto source = static_cast<uint32_t>(permutation[i]);  // huge if the entry is negative
    const bool exists = source < in.size();
    const uint32_t extent = exists ? in[source] : 0;
    report.Need(exists && extent == out[i], "Src dimension {}(={}) must match Dst dimension {}(={}",
                permutation[i], extent, i, out[i]);
  }
  AskDriver(layer, report);
}

}  // namespace quiren::neon
