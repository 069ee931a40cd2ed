#pragma once

#include <concepts>

#include "qir/Layers.h"
#include "qir/SupportChecker.h"

namespace quiren::vpu {

using TypeList = llvm::ArrayRef<qir::DataType>;

// The types of 8-bit data that the DSP supports. The passes convert nearly all of it to
// UInt8-Asymmetric.
inline constexpr qir::DataType k8BitTypes[] = {
    qir::DataType::Int8Symmetric, qir::DataType::Int8Asymmetric, qir::DataType::UInt8Asymmetric};

// Collects the reasons why the DSP can't run a layer, and has the checks that many kinds of layers
// share. A check that fails adds a reason. Most callers then go on with the next check, so that the
// log has all reasons. Checks with a result return whether the layer has passed.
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
  // Nearly all layers have to pass this before their own checks. Returns false if an extent is
  // wrong: there is nothing more to check then.
  bool CheckTensors(bool takesAnyRank);
  // The two parts of CheckTensors.
  bool CheckExtents(bool takesAnyRank);
  void CheckData();

  bool NeedType(const qir::Shape& shape, TypeList types);
  // Each shape needs one of `k8BitTypes`.
  bool Need8Bit(std::initializer_list<const qir::Shape*> shapes);
  // As Need8Bit, but with an FPU, all shapes can also be Float16.
  bool Need8BitOrFloat16(std::initializer_list<const qir::Shape*> shapes);

  // Operand `i` has to be a constant, and its data has to be there.
  bool NeedConstant(uint32_t i);

  // Adds a reason such as "filter width (17)".
  template <std::integral T>
  bool NeedInRange(std::string_view label, T value, T low, T high) {
    return Need(low <= value && value <= high, "{} ({})", label, value);
  }

  // For a result whose scale and zero point aren't in the record: the DSP always uses the same
  // ones, so the graph has to have them, too. `zeroPoint` is that of a UInt8 result. That of an
  // Int8 result is 128 less, and symmetric types have none.
  void NeedQuantisation(const qir::Shape& shape, std::string_view name, float scale,
                        int32_t zeroPoint);

  // Operand 0 and result 0 need the same extents, or the same scale and zero point.
  void NeedSameExtents();
  void NeedSameQuantisation();

  // Along each axis, the extents have to be equal, or one of them has to be 1.
  void NeedBroadcast(const qir::Shape& first, const qir::Shape& second);
};

}  // namespace quiren::vpu
