#include "proprietary/backends/vpu/support/Rules.h"
#include "qir/LayerQueries.h"

namespace quiren::vpu {

using namespace qir;

// Log texts: each tells why the VPU can't run a layer. Don't reword them, because users of the
// library may search the log for them. Most begin with "false" or with the condition that the layer
// doesn't meet. Functions and variables in such a condition can have other names than in this code.
namespace reason {

constexpr char kHasCrops[] = "noCrops(*qir.GetCrops()) non-zero crops are unsupported";
constexpr char kBlockSizeNotConstant[] = "qir.HasConstBlockSize() Dynamice block size not support.";
constexpr char kInputNot4D[] = "qir.GetInput()->GetShape().GetRank() == 4 Input rank must be 4D.";
constexpr char kOutputNot4D[] =
    "qir.GetResult(0)->GetShape().GetRank() == 4 Output rank must be 4D.";
constexpr char kInputAbove3D[] = "supported Input rank must be smaller than 3D.";
constexpr char kOutputAbove4D[] =
    "qir.GetResult(0)->GetShape().GetRank() <= 4 Output rank must be smaller than 4D.";
constexpr char kNegativeBegin[] = "beginData[i] >= 0 begin[{}] = {} is not supported";
constexpr char kEndsBelowZero[] = "end >= strideData[i] end[{}] = {} is not supported";
constexpr char kUnequalParts[] = "qir.IsEqualSize() Tensor should be split into equal size";
constexpr char kAxisNotInShape[] =
    "(axis >= 0) && (axis < inputShape.GetRank()) Invalid axis = {} to be splitted";
constexpr char kNotDivisible[] =
    "inputShape.GetDimensions()[axis] % numSplits == 0 Invalid axis to be splited ({}), the "
    "dimension should be divided by number of splits ({})";
constexpr char kRanksDiffer[] =
    "inputShape.GetRank() == outputShape.GetRank() input and output must have the same rank";
constexpr char kQuantisationsDiffer[] =
    "VerifyNoRequant(*qir.GetInput(), qir) input and output must have same zero-point and scale";
constexpr char kNotMultiple[] =
    "output4D.GetDimensions()[i] % input4D.GetDimensions()[i] == 0 Invalid multiples: output "
    "dimensions should be divided by input dimensions";
constexpr char kSeveralImages[] =
    "input4D.GetDimensions()[qir::Dimensions::Index::N] == 1 Only support single batch";
constexpr char kIndicesNotConstant[] = "qir::isa<qir::Constant>(qir.GetIndices()) ";
constexpr char kExtentsNotConstant[] =
    "qir::isa<qir::Constant>(qir.GetDims()) Input should be a constant.";

}  // namespace reason

// One command can join at most this many tensors, or split a tensor into at most this many.
constexpr uint32_t kMaxTensors = 6;

// Adds to `report` why the DSP can't compute the layer, if it can't. The layer interleaves the
// images of a batch to larger ones. It can also crop these, which the DSP doesn't support.
void Check(const BatchToSpaceLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kInput, kBlockSize, kCrops };
  report.NeedConstant(kBlockSize);
  report.Need8Bit({&report.GetOutput(), &report.GetInput()});

  // All crops must be 0.
  const Tensor* crops = layer.GetInput(kCrops);
  const bool hasCrops = crops && !crops->IsInvalid();
  if (!hasCrops || !report.NeedConstant(kCrops)) return;
  report.Need(!HasNonZeroData(*AsConstant(crops)), reason::kHasCrops);
}

void Check(const SpaceToBatchLayer& layer, LayerReport& report) {
  constexpr uint32_t kBlockSize = 1;
  if (!report.Need(AsConstant(layer.GetInput(kBlockSize)), reason::kBlockSizeNotConstant)) {
    return;
  }
  report.NeedType(report.GetOutput(), k8BitTypes);
}

namespace {

// Checks a DepthToSpaceLayer or a SpaceToDepthLayer.
void CheckBlocks(int32_t blockSize, LayerReport& report) {
  report.NeedType(report.GetOutput(), k8BitTypes);
  report.Need(report.GetInput().GetRank() == 4, reason::kInputNot4D);
  report.Need(report.GetOutput().GetRank() == 4, reason::kOutputNot4D);
  report.Need(blockSize >= 1, "block size ({})", blockSize);
}

}  // namespace

void Check(const DepthToSpaceLayer& layer, LayerReport& report) {
  CheckBlocks(layer.blockSize, report);
}
void Check(const SpaceToDepthLayer& layer, LayerReport& report) {
  CheckBlocks(layer.blockSize, report);
}

void Check(const ChannelShuffleLayer&, LayerReport& report) {
  report.Need8Bit({&report.GetOutput(), &report.GetInput()});
}

void Check(const ConcatLayer& layer, LayerReport& report) {
  report.NeedType(report.GetOutput(), k8BitTypes);
  for (const InputLink& input : layer.GetInputs()) {
    if (!report.NeedType(input.Get()->shape, k8BitTypes)) break;
  }
  report.NeedInRange("input number", layer.GetNumInputs(), 1u, kMaxTensors);
}

// Adds to `report` why the DSP can't compute the layer, if it can't. The layer joins tensors along
// a new axis.
void Check(const PackLayer& layer, LayerReport& report) {
  report.NeedType(report.GetOutput(), k8BitTypes);
  report.Need(llvm::all_of(layer.GetInputs(),
                           [](const InputLink& input) { return input.Get()->shape.GetRank() < 4; }),
              reason::kInputAbove3D);
  report.Need(report.GetOutput().GetRank() <= 4, reason::kOutputAbove4D);
  report.NeedInRange("input number", layer.GetNumInputs(), 1u, kMaxTensors);
}

void Check(const PadLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kInput, kPaddings, kValue };
  report.Need8Bit({&report.GetOutput(), &report.GetInput(kInput)});
  report.NeedConstant(kPaddings);
  const Tensor* value = layer.GetInput(kValue);
  if (value && !value->IsInvalid()) report.NeedConstant(kValue);
}

void Check(const ReshapeLayer&, LayerReport& report) {
  report.Need8Bit({&report.GetOutput(), &report.GetInput()});
}

void Check(const SliceLayer&, LayerReport& report) {
  report.Need8Bit({&report.GetOutput(), &report.GetInput()});
  report.NeedSameQuantisation();
}

// Adds to `report` why the DSP can't compute the layer, if it can't. Along each axis, the layer
// copies every n-th element, from a first position on. `strides` has the number n of each axis, and
// `begins` the first position.
void Check(const StridedSliceLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kInput, kBegins, kStrides };
  report.NeedType(report.GetOutput(), k8BitTypes);
  const auto begins = GetConstantValues<int32_t>(layer.GetInput(kBegins));
  const auto strides = GetConstantValues<int32_t>(layer.GetInput(kStrides));
  const Dimensions& output = report.GetOutput();
  const size_t axes = std::min<size_t>({output.size(), begins.size(), strides.size()});
  for (uint32_t i = 0; i < axes; ++i) {
    report.Need(begins[i] >= 0, reason::kNegativeBegin, i, begins[i]);
    if (strides[i] > 0) continue;

    // With a negative stride, the layer reads backwards, and must not get below position 0. With
    // the stride -2, for example, it can read the positions 5, 3 and 1, but not 3, 1 and -1. The
    // log then names `end`, which is one stride further: -3.
    const int64_t last = begins[i] + (int64_t{output[i]} - 1) * strides[i];
    const int64_t end = last + strides[i];
    report.Need(last >= 0, reason::kEndsBelowZero, i, end);
  }
  report.NeedSameQuantisation();
}

// Adds to `report` why the DSP can't split the tensor, if it can't. The parts need the same size.
void Check(const SplitLayer& layer, LayerReport& report) {
  const Shape& input = report.GetInput();
  const uint32_t count = layer.GetNumOutputs();
  report.NeedType(input, k8BitTypes);
  for (const OpResult& result : layer.GetOutputs()) report.NeedType(result.shape, k8BitTypes);
  report.Need(layer.equalSize, reason::kUnequalParts);
  report.NeedInRange("number of splits", count, 1u, kMaxTensors);
  if (!report.Need(layer.axis < input.GetRank(), reason::kAxisNotInShape, layer.axis)) {
    return;
  }

  // All parts have the same extent along the axis. So the input's extent must be a multiple of the
  // number of parts: 6 columns, for example, can become 3 parts, but not 4.
  const uint32_t extent = input[layer.axis];
  report.Need(count == 0 || extent % count == 0, reason::kNotDivisible, extent, count);
}

// Adds to `report` why the DSP can't compute the layer, if it can't. The layer repeats a tensor
// along its axes, so each extent of the result is a multiple of the input's.
void Check(const TileLayer&, LayerReport& report) {
  const Shape &input = report.GetInput(), &output = report.GetOutput();
  constexpr uint32_t kMultiples = 1;
  report.Need8Bit({&output, &input});
  report.NeedType(report.GetInput(kMultiples), {DataType::Int32});
  report.Need(input.GetRank() == output.GetRank(), reason::kRanksDiffer);
  report.Need(HasSameQuantization(input, output), reason::kQuantisationsDiffer);

  // Each extent of the output must be a multiple of the input's: 3 columns can become 6, but not 5.
  const Dimensions in = NormalizeTo4D(input), out = NormalizeTo4D(output);
  for (size_t i = 0; i < 4; ++i) {
    report.Need(in[i] != 0 && out[i] % in[i] == 0, reason::kNotMultiple);
  }
}

void Check(const TransposeLayer&, LayerReport& report) {
  report.Need8BitOrFloat16({&report.GetOutput()});
}

// Adds to `report` why the DSP can't compute the layer, if it can't. The layer reads the elements
// along one axis in the order that a list of indices gives.
void Check(const GatherLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kInput, kIndices };
  const Shape& input = report.GetInput(kInput);
  report.Need8Bit({&report.GetOutput(), &input});
  report.NeedType(report.GetInput(kIndices), {DataType::Int32});
  report.Need(NormalizeTo4D(input)[0] == 1, reason::kSeveralImages);

  // Counted from the last axis, 0 stands for the channels, 1 for the columns and 2 for the rows.
  const auto axisFromEnd = static_cast<int32_t>(input.GetRank() - 1 - layer.axis);
  report.NeedInRange("axis", axisFromEnd, 0, 2);
  report.Need(AsConstant(layer.GetInput(kIndices)), reason::kIndicesNotConstant);
  report.NeedSameQuantisation();
}

// Adds to `report` why the DSP can't fill a tensor with the value, if it can't.
void Check(const FillLayer& layer, LayerReport& report) {
  constexpr DataType kTypes[] = {DataType::Int8Asymmetric,   DataType::UInt8Asymmetric,
                                 DataType::UInt16Asymmetric, DataType::Int8Symmetric,
                                 DataType::Int16Symmetric,   DataType::Int32,
                                 DataType::Float16,          DataType::Float32};
  constexpr size_t kFloatTypes = 2;  // the last two of kTypes
  enum Operand : uint32_t { kExtents, kValue };
  const Shape& value = report.GetInput(kValue);
  report.Need(AsConstant(layer.GetInput(kExtents)), reason::kExtentsNotConstant);

  // Only a DSP with an FPU supports floating-point types.
  report.NeedType(value,
                  report.hasFpu ? TypeList(kTypes) : TypeList(kTypes).drop_back(kFloatTypes));
  report.Need(HasSameQuantization(value, report.GetOutput()),
              "value and output should have same zero-point and scale");
}

}  // namespace quiren::vpu
