#include "proprietary/backends/vpu/support/LayerReport.h"

#include "qir/LayerQueries.h"

namespace quiren::vpu {
namespace {

using namespace qir;

constexpr uint32_t kMaxRank = 4;
constexpr uint32_t kMaxExtent = 65535;

// Returns whether `holds` is true for the shapes of all operands and results. Optional operands
// that the layer doesn't have are left out.
template <typename F>
bool AllTensors(const Layer& layer, F holds) {
  for (const InputLink& input : layer.GetInputs()) {
    const Tensor* tensor = input.Get();
    const bool isPresent = tensor && !tensor->IsInvalid();
    if (isPresent && !holds(tensor->shape)) return false;
  }
  for (const OpResult& result : layer.GetOutputs()) {
    if (!holds(result.shape)) return false;
  }
  return true;
}

// Returns whether a tensor with more than four axes has few enough channels for the DSP. For this
// check, all axes from the fourth on count as channels. Returns true for tensors with up to four
// axes.
bool HasFewChannels(const Shape& shape) {
  if (shape.GetRank() <= kMaxRank) return true;
  return Dimensions(shape.extents().drop_front(3)).GetNumElements64().value_or(kDynamic) <=
         kMaxExtent;
}

// Rejects the layer if a known extent is too large for the DSP.
void CheckLargestExtent(LayerReport& report) {
  const auto isSmall = [](uint32_t extent) { return extent <= kMaxExtent || extent == kDynamic; };
  const bool areAllSmall =
      AllTensors(report.layer, [&](const Shape& shape) { return llvm::all_of(shape, isSmall); });
  report.Need(areAllSmall, "unsupported dimension size for {}", report.layer.GetKindName());
}

// Checks the extents of a layer that can only have tensors with up to four axes.
void CheckUpToFourAxes(LayerReport& report) {
  const auto hasFewAxes = [](const Shape& shape) { return shape.GetRank() <= kMaxRank; };
  report.Need(AllTensors(report.layer, hasFewAxes), "unsupported data rank");
  CheckLargestExtent(report);
}

// Checks the extents of a layer that can have tensors with more than four axes.
void CheckAnyNumberOfAxes(LayerReport& report) {
  CheckLargestExtent(report);
  report.Need(AllTensors(report.layer, HasFewChannels),
              "unsupported normalized dimension size for {}", report.layer.GetKindName());
}

}  // namespace

bool LayerReport::CheckTensors(bool takesAnyRank) {
  if (!CheckExtents(takesAnyRank)) return false;
  CheckData();
  return true;
}

// Checks that all extents of the operands and results are known, and not too large for the DSP.
// Unless `takesAnyRank` is set, the tensors can have at most four axes. Returns false if a check
// has failed.
bool LayerReport::CheckExtents(bool takesAnyRank) {
  Need(VerifyNoDynamicShape(layer), "VerifyNoDynamicShape(qir) Dynamic shape not supported.");

  if (!takesAnyRank) {
    CheckUpToFourAxes(*this);
  } else if (IsSupported()) {  // with a dynamic extent, this check would add a misleading reason
    CheckAnyNumberOfAxes(*this);
  }
  return IsSupported();
}

// Rejects the layer if all of its operands are constant, or if HasSoundQuantisation() finds fault
// with its scales or zero points.
void LayerReport::CheckData() {
  Need(llvm::any_of(layer.GetInputs(),
                    [](const InputLink& input) {
                      const Tensor* tensor = input.Get();
                      return tensor && !tensor->IsInvalid() && !tensor->IsConstant();
                    }),
       "Do not support all inputs as constant");
  Need(HasSoundQuantisation(layer), "Scale or zero point is impossible");
}

bool LayerReport::NeedType(const Shape& shape, TypeList types) {
  return Need(llvm::is_contained(types, shape.type), "unsupported data type: {}", shape.type);
}

bool LayerReport::Need8Bit(std::initializer_list<const Shape*> shapes) {
  bool are8Bit = true;
  for (const Shape* shape : shapes) are8Bit &= NeedType(*shape, k8BitTypes);
  return are8Bit;
}

bool LayerReport::Need8BitOrFloat16(std::initializer_list<const Shape*> shapes) {
  const auto isFloat16 = [](const Shape* shape) { return shape->type == DataType::Float16; };
  return (hasFpu && llvm::all_of(shapes, isFloat16)) || Need8Bit(shapes);
}

bool LayerReport::NeedConstant(uint32_t i) {
  const Constant* constant = AsConstant(layer.GetInput(i));
  return Need(constant && constant->data, "This tensor should be constant");
}

void LayerReport::NeedQuantisation(const Shape& shape, std::string_view name, float scale,
                                   int32_t zeroPointOfUInt8) {
  if (!shape.IsQuantized()) return;
  Need(shape.GetScale() == scale, "{} scale ({:g})", name, shape.GetScale());
  if (!IsAsymmetric(shape.type)) return;
  const int32_t expected = IsSignedInteger(shape.type) ? zeroPointOfUInt8 - 128 : zeroPointOfUInt8;
  Need(shape.GetZeroPoint() == expected, "{} zeropoint ({})", name, shape.GetZeroPoint());
}

void LayerReport::NeedSameExtents() {
  Need(NormalizeTo4D(GetInput()) == NormalizeTo4D(GetOutput()),
       "input4D.GetDimensions() == output4D.GetDimensions() "
       "Input dimensions and output dimensions are different!");
}

void LayerReport::NeedSameQuantisation() {
  Need(HasSameQuantization(GetInput(), GetOutput()),
       "VerifyNoRequant(*qir.GetInput(), qir) "
       "input and output should have same zero-point and scale");
}

void LayerReport::NeedBroadcast(const Shape& first, const Shape& second) {
  const Dimensions a = NormalizeTo4D(first), b = NormalizeTo4D(second);
  for (size_t i = 0; i < 4; ++i) {
    Need(a[i] == b[i] || a[i] == 1 || b[i] == 1,
         "inputShape1.GetDimensions()[i] == 1 || inputShape2.GetDimensions()[i] == 1 "
         "unsupported input dimensions");
  }
}

}  // namespace quiren::vpu
