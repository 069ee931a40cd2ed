#include "proprietary/backends/vpu/support/Rules.h"
#include "qir/LayerQueries.h"

namespace quiren::vpu {

using namespace qir;

// Log texts: each tells why the VPU can't run a layer. Don't reword them, because users of the
// library may search the log for them. Most begin with "false" or with the condition that the layer
// doesn't meet. Functions and variables in such a condition can have other names than in this code.
namespace reason {

constexpr char kAxisIsBatch[] = "false VPU not support L2NormLayer for axis in batch.";
constexpr char kNoInstanceNorm[] = "false VPU not support InstanceNormLayer now.";
constexpr char kNoLayerNorm[] = "false VPU not support LayerNormLayer now.";
constexpr char kInvalidParamsAxis[] = "false Invalid beginParmAxis = {}";
constexpr char kInvalidNormAxis[] = "false Invalid beginNormAxis = {}";
constexpr char kTooLargeForMemory[] =
    "({} + gammaSize) * elemSize <= bankSizeAvail Input tile + gamma physical size larger than "
    "localMem size is not supported.";

}  // namespace reason

// Adds to `report` why the DSP can't compute the layer, if it can't. It can normalise only one
// axis, and not the batch.
void Check(const L2NormLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kInput, kAxes };
  const Shape& input = report.GetInput(kInput);
  const Shape& output = report.GetOutput();
  report.Need8Bit({&input, &output});

  // The DSP always gives the result the scale 1 / 128, and the zero point 128 for UInt8 or 0 for
  // Int8.
  report.NeedQuantisation(output, "output", 1.0f / 128, /*zeroPointOfUInt8=*/128);

  // The layer must have exactly one axis. The text "axis number" below means the number of axes.
  if (!report.NeedConstant(kAxes)) return;
  const uint32_t axisCount = report.GetInput(kAxes).GetNumElements();
  if (!report.NeedInRange("axis number", axisCount, 1u, 1u)) return;
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(kAxes));
  if (axes.empty()) return;  // the axis isn't a number of 32 bits

  // Only in a tensor of four axes is the first one the batch. In a smaller one, it is a row, a
  // column or a channel.
  const bool hasBatch = input.GetRank() == 4;
  const bool isFirstAxis = axes[0] == 0 || axes[0] == -4;
  report.Need(!hasBatch || !isFirstAxis, reason::kAxisIsBatch);
}

namespace {

// Checks that all tensors are Float16, and that the operands gamma and beta, which follow the
// normalisation as factors and summands, are constant.
void CheckFloat16(LayerReport& report) {
  enum Operand : uint32_t { kInput, kGamma, kBeta };
  for (const uint32_t i : {kInput, kGamma, kBeta}) {
    report.NeedType(report.GetInput(i), {DataType::Float16});
  }
  report.NeedType(report.GetOutput(), {DataType::Float16});
  report.NeedConstant(kGamma);
  report.NeedConstant(kBeta);
}

}  // namespace

void Check(const InstanceNormLayer&, LayerReport& report) {
  if (!report.Need(report.hasFpu, reason::kNoInstanceNorm)) return;
  CheckFloat16(report);
}

namespace {

// The values of `beginNormAxis` and `beginParamsAxis` that the DSP supports.
enum LayerNormAxis : int32_t { kPixel = -1, kRow = -2, kImage = -3 };

bool IsLayerNormAxis(int32_t axis) { return kImage <= axis && axis <= kPixel; }

// Returns how many elements a pixel, a row or an image of the tensor has. `axis` tells which of the
// three is meant. Returns 0 if the DSP doesn't support this axis.
uint64_t CountElementsOf(int32_t axis, const Dimensions& nhwc) {
  const uint64_t pixel = nhwc[3], row = pixel * nhwc[2], image = row * nhwc[1];
  switch (axis) {
    case kPixel:
      return pixel;
    case kRow:
      return row;
    case kImage:
      return image;
    default:
      return 0;
  }
}

// Returns the name that messages use for the number of elements in a pixel, a row or an image.
// `axis` tells which of the three is meant.
const char* GetSizeName(int32_t axis) {
  return axis == kPixel ? "inputDepth"
         : axis == kRow ? "inputWidth * inputDepth"
                        : "inputHeight * inputWidth * inputDepth";
}

}  // namespace

// Adds to `report` why the DSP can't compute the layer, if it can't. The layer normalises each
// pixel, each row or each image by itself (`beginNormAxis`), and then multiplies it by gamma and
// adds beta. Both have the size of a pixel, a row or an image (`beginParamsAxis`).
void Check(const LayerNormLayer& layer, LayerReport& report) {
  if (report.Need(report.hasFpu, reason::kNoLayerNorm)) CheckFloat16(report);

  // The DSP's command has no field for an epsilon, which the layer would add to the variance.
  report.Need(GetEpsilon(layer) == 0, "nothing can be added to the variance");

  const int32_t normAxis = layer.beginNormAxis, paramsAxis = layer.beginParamsAxis;
  report.Need(IsLayerNormAxis(paramsAxis), reason::kInvalidParamsAxis, paramsAxis);
  if (!report.Need(IsLayerNormAxis(normAxis), reason::kInvalidNormAxis, normAxis)) return;

  // The layer normalises all elements of a pixel, a row or an image together. These elements and
  // gamma must fit into the smaller bank of the DSP's memory.
  const Dimensions input = NormalizeTo4D(report.GetInput());
  const uint64_t elements = CountElementsOf(normAxis, input) + CountElementsOf(paramsAxis, input);
  const uint64_t neededBytes = elements * GetDataTypeSize(report.GetInput().type);
  report.Need(neededBytes <= report.bankSize, reason::kTooLargeForMemory, GetSizeName(normAxis));
}

}  // namespace quiren::vpu
