#pragma once

#include "qir/SupportChecker.h"

namespace quiren::neon {

using DataTypes = llvm::ArrayRef<qir::DataType>;

inline constexpr qir::DataType kQuantisedTypes[] = {qir::DataType::UInt8Asymmetric,
                                                    qir::DataType::Int8Asymmetric};
inline constexpr qir::DataType kFloatTypes[] = {qir::DataType::Float16, qir::DataType::Float32};
inline constexpr qir::DataType kFloat32OrQuantised[] = {
    qir::DataType::Float32, qir::DataType::UInt8Asymmetric, qir::DataType::Int8Asymmetric};
inline constexpr qir::DataType kDataTypes[] = {qir::DataType::UInt8Asymmetric,
                                               qir::DataType::Int8Asymmetric,
                                               qir::DataType::Float16, qir::DataType::Float32};

// The verdict on a layer, with the rules that many layers have in common. Each answers whether the
// layer keeps it, and gives the reason if not.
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
  // `names`: "Input and Filter"
  bool NeedSameType(std::string_view names, const qir::Shape& a, const qir::Shape& b);
  bool NeedSameShape();
  bool NeedSameQuantisation() { return NeedSameQuantisation(in, out); }
  bool NeedSameQuantisation(const qir::Shape& a, const qir::Shape& b);
  bool NeedBroadcast(const qir::Dimensions& a, const qir::Dimensions& b);
  bool NeedPerTensor(const qir::Shape& tensor);
  bool NeedPictures();  // four dimensions
  // Batch, height, width, channel of the result.
  void NeedOutputShape(const qir::Dimensions& expected);
  // What the kernels can do.
  bool NeedRank(std::initializer_list<const qir::Shape*> tensors);

  const qir::Shape& in;   // the first operand
  const qir::Shape& out;  // the first result

 private:
  const qir::Layer& layer_;
};

}  // namespace quiren::neon
