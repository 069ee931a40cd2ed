#pragma once

#include <concepts>

#include "qir/Layers.h"
#include "qir/SupportChecker.h"

namespace quiren::vpu {

using TypeList = llvm::ArrayRef<qir::DataType>;

// What the DSP computes with. The passes make UInt8-Asymmetric of nearly all of it.
inline constexpr qir::DataType kBytes[] = {
    qir::DataType::Int8Symmetric, qir::DataType::Int8Asymmetric, qir::DataType::UInt8Asymmetric};

// The verdict on a layer, with the rules that many kinds have in common. Those that answer
// something say whether the layer keeps them; whatever fails, the next one runs and adds its
// reason.
class LayerReport : public SupportChecker::Report {
 public:
  LayerReport(SupportChecker& checker, const qir::Layer& checkedLayer, bool dspHasFpu,
              uint32_t smallerBank)
      : Report(checker), layer(checkedLayer), hasFpu(dspHasFpu), bankSize(smallerBank) {}

  const qir::Layer& layer;
  const bool hasFpu;        // the target is VPU_FPU
  const uint32_t bankSize;  // of the smaller bank of local memory

  const qir::Shape& GetInput(uint32_t i = 0) const { return layer.GetInput(i)->shape; }
  const qir::Shape& GetOutput(uint32_t i = 0) const { return layer.GetOutput(i)->shape; }

  // What nearly every layer goes through first. Its own rules follow only when this answers true.
  bool CheckTensors(bool takesAnyRank);
  // The two parts of it.
  bool CheckExtents(bool takesAnyRank);
  void CheckData();

  bool NeedType(const qir::Shape& shape, TypeList types);
  // Each is in `kBytes`.
  bool NeedBytes(std::initializer_list<const qir::Shape*> shapes);
  // Or, with an FPU, all are Float16.
  bool NeedBytesOrHalves(std::initializer_list<const qir::Shape*> shapes);

  // Operand `i` is a constant, and its data is there.
  bool NeedConstant(uint32_t i);

  // "filter width (17)"
  template <std::integral T>
  bool NeedInRange(std::string_view label, T value, T low, T high) {
    return Need(low <= value && value <= high, "{} ({})", label, value);
  }

  // The DSP has a fixed quantisation for some tensors. As it is meant for UInt8: symmetric data has
  // no zero point to look at.
  void NeedQuantisation(const qir::Shape& shape, std::string_view name, float scale,
                        int32_t zeroPoint);

  // Operand and result, as N, H, W, C.
  void NeedSameExtents();
  // Operand and result
  void NeedSameQuantisation();

  // The extents, as N, H, W, C, are the same or one of them is 1.
  void NeedBroadcast(const qir::Shape& first, const qir::Shape& second);
};

}  // namespace quiren::vpu
