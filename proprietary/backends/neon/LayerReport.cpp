#include "proprietary/backends/neon/LayerReport.h"

#include <algorithm>

namespace quiren::neon {
namespace {

constexpr uint32_t kMaxRank = 5;

}  // namespace

bool LayerReport::NeedType(const qir::Shape& tensor, DataTypes types) {
  return Need(llvm::is_contained(types, tensor.type), "unsupported data type: {}",
              qir::GetBaseTypeName(tensor.type));
}

bool LayerReport::NeedSameType(std::string_view names, const qir::Shape& a, const qir::Shape& b) {
  return Need(a.type == b.type, "{} DataType should be the same", names);
}

bool LayerReport::NeedSameShape() {
  return Need(in.dims() == out.dims(), "Input and Output Shape should be the same");
}

bool LayerReport::NeedSameQuantisation(const qir::Shape& a, const qir::Shape& b) {
  return Need(qir::HasSameQuantization(a, b), "Input and Output QuantInfo should be the same");
}

// Requires that two operands can be broadcast to a common shape: in each dimension they have the
// same extent, or one of them has the extent 1 and is repeated.
bool LayerReport::NeedBroadcastable(const qir::Dimensions& a, const qir::Dimensions& b) {
  // Dimensions are compared from the last one on. Those that a tensor lacks count as 1.
  const auto getExtentFromEnd = [](const qir::Dimensions& dims, size_t i) {
    return i < dims.size() ? dims[dims.size() - 1 - i] : 1;
  };
  bool canBroadcast = true;
  for (size_t i = 0; i < std::max(a.size(), b.size()); ++i) {
    const uint32_t extentA = getExtentFromEnd(a, i), extentB = getExtentFromEnd(b, i);
    canBroadcast &= Need(extentA == extentB || extentA == 1 || extentB == 1,
                         "Input dimensions cannot broadcast");
  }
  return canBroadcast;
}

bool LayerReport::NeedPerTensorScale(const qir::Shape& tensor) {
  return Need(!tensor.IsPerChannelQuantized(), "Per-channel quantization is unsupported");
}

bool LayerReport::Need4D() {
  return Need(in.GetRank() == 4, "Input Dimension should be 4D") &&
         Need(out.GetRank() == 4, "Output Dimension should be 4D");
}

void LayerReport::NeedOutputShape(const qir::Dimensions& expected) {
  constexpr const char* kNames[] = {"batch", "height", "width", "channel"};
  for (size_t i = 0; i < std::size(kNames); ++i) {
    Need(out[i] == expected[i], "Output Shape {} is not matched", kNames[i]);
  }
}

bool LayerReport::NeedSupportedRank(std::initializer_list<const qir::Shape*> tensors) {
  const auto fits = [](const qir::Shape* tensor) { return tensor->GetRank() <= kMaxRank; };
  return Need(std::ranges::all_of(tensors, fits), "NEON Kernal only support at most rank {}",
              kMaxRank);
}

}  // namespace quiren::neon
