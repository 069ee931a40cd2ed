#pragma once

#include <concepts>

#include "qir/Layers.h"
#include "qir/SupportChecker.h"

namespace quiren::vpu {

using TypeList = llvm::ArrayRef<qir::DataType>;

// The 8-bit types that the DSP supports. The passes convert nearly all data of these types to
// UInt8-Asymmetric.
inline constexpr qir::DataType k8BitTypes[] = {
    qir::DataType::Int8Symmetric, qir::DataType::Int8Asymmetric, qir::DataType::UInt8Asymmetric};

// Collects the reasons why the DSP can't run a layer, and has the checks that many kinds of layers
// share. Need(condition, reason), which comes from the base class, adds the reason if the condition
// doesn't hold. Most callers then go on with the next check, so that the log has all reasons.
// Functions such as NeedType() return whether their check has passed.
class LayerReport : public SupportChecker::Report {
 public:
  LayerReport(SupportChecker& checker, const qir::Layer& checkedLayer, bool dspHasFpu,
              uint32_t smallerBank)
      : Report(checker), layer(checkedLayer), hasFpu(dspHasFpu), bankSize(smallerBank) {}

  const qir::Layer& layer;
  const bool hasFpu;        // the target is VPU_FPU: a DSP that also computes in half precision
  const uint32_t bankSize;  // of the smaller bank of the DSP's local memory, in bytes

  const qir::Shape& GetInput(uint32_t i = 0) const { return layer.GetInput(i)->shape; }
  const qir::Shape& GetOutput(uint32_t i = 0) const { return layer.GetOutput(i)->shape; }

  // Checks the extents and the quantisation of all tensors, and that not all operands are constant.
  // For nearly all layers, this comes before their own checks. Returns false if the extents aren't
  // supported: there is nothing more to check then.
  bool CheckTensors(bool takesAnyRank);
  // The two parts of CheckTensors.
  bool CheckExtents(bool takesAnyRank);
  void CheckData();

  bool NeedType(const qir::Shape& shape, TypeList types);
  // Requires that each shape has one of `k8BitTypes`.
  bool Need8Bit(std::initializer_list<const qir::Shape*> shapes);
  // Requires that each shape has one of `k8BitTypes`. If the DSP has an FPU, Float16 for all shapes
  // is allowed, too.
  bool Need8BitOrFloat16(std::initializer_list<const qir::Shape*> shapes);

  // Requires that operand `i` is a constant that has its data.
  bool NeedConstant(uint32_t i);

  // Requires that `value` lies between `low` and `high`. Otherwise adds a reason such as "filter
  // width (17)".
  template <std::integral T>
  bool NeedInRange(std::string_view label, T value, T low, T high) {
    return Need(low <= value && value <= high, "{} ({})", label, value);
  }

  // Requires that a quantised result has the given scale and zero point, because the DSP always
  // computes this result with them. An Int8 result needs the zero point `zeroPointOfUInt8` - 128,
  // and symmetric types have none. If the result has another scale or zero point, adds a reason
  // that begins with `name`, such as "output scale (0.5)".
  void NeedQuantisation(const qir::Shape& shape, std::string_view name, float scale,
                        int32_t zeroPointOfUInt8);

  // Requires that operand 0 and result 0 have the same extents after NormalizeTo4D().
  void NeedSameExtents();
  // Requires that operand 0 and result 0, if both are quantised, have the same type, scale and zero
  // point.
  void NeedSameQuantisation();

  // Requires that along each axis, both extents are equal or one of them is 1.
  void NeedBroadcast(const qir::Shape& first, const qir::Shape& second);
};

}  // namespace quiren::vpu
