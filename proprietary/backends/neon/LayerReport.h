#pragma once

#include "qir/SupportChecker.h"

namespace quiren::neon {

using DataTypes = llvm::ArrayRef<qir::DataType>;

inline constexpr qir::DataType kQuantisedTypes[] = {qir::DataType::UInt8Asymmetric,
                                                    qir::DataType::Int8Asymmetric};
inline constexpr qir::DataType kFloatTypes[] = {qir::DataType::Float16, qir::DataType::Float32};
inline constexpr qir::DataType kFloat32OrQuantised[] = {
    qir::DataType::Float32, qir::DataType::UInt8Asymmetric, qir::DataType::Int8Asymmetric};
// The types in which many kinds of layers can compute.
inline constexpr qir::DataType kDataTypes[] = {qir::DataType::UInt8Asymmetric,
                                               qir::DataType::Int8Asymmetric,
                                               qir::DataType::Float16, qir::DataType::Float32};

// The verdict on a layer, with the rules that many kinds of layers have in common. A function whose
// name begins with "Need" checks one rule. If the layer breaks it, the function rejects the layer
// and adds the reason to the report. Functions that return a bool then return false.
class LayerReport : public SupportChecker::Report {
 public:
  LayerReport(SupportChecker& checker, const qir::Layer& layer)
      : Report(checker),
        in(layer.GetInput(0)->shape),
        out(layer.GetOutput()->shape),
        layer_(layer) {}

  bool NeedKnownShapes() {
    return Need(VerifyNoDynamicShape(layer_), "Dynamic shape not supported.");
  }
  bool NeedType(const qir::Shape& tensor, DataTypes types);
  bool NeedSameType() { return NeedSameType("Input and Output", in, out); }
  // `names` says in the report what `a` and `b` are, for example "Input and Filter".
  bool NeedSameType(std::string_view names, const qir::Shape& a, const qir::Shape& b);
  bool NeedSameShape();
  bool NeedSameQuantisation() { return NeedSameQuantisation(in, out); }
  bool NeedSameQuantisation(const qir::Shape& a, const qir::Shape& b);
  // Requires that two operands can be broadcast to a common shape.
  bool NeedBroadcastable(const qir::Dimensions& a, const qir::Dimensions& b);
  // Requires that the tensor isn't quantised with a scale for each channel.
  bool NeedPerTensorScale(const qir::Shape& tensor);
  // Requires four dimensions of `in` and `out`: batch, height, width and channel.
  bool Need4D();
  // Requires that `out` has the extents `expected`. Both must have four dimensions.
  void NeedOutputShape(const qir::Dimensions& expected);
  // Requires that each of `tensors` has at most five dimensions.
  bool NeedSupportedRank(std::initializer_list<const qir::Shape*> tensors);

  const qir::Shape& in;   // of GetInput(0)
  const qir::Shape& out;  // of GetOutput(0)

 private:
  const qir::Layer& layer_;
};

}  // namespace quiren::neon
