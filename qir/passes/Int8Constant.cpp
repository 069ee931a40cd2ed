#include "qir/passes/Int8Constant.h"

namespace quiren::qir {

// Returns a UInt8 constant that stands for the same numbers as the Int8 constant. Its elements are
// larger by 128, and so must be the zero points in `quant`. Returns nullptr if the constant's data
// is missing or too short.
Constant* ConvertInt8ToUInt8(Context& context, const Constant& constant, const QuantInfo& quant) {
  const auto values = constant.GetValues<uint8_t>();
  if (values.empty()) return nullptr;
  auto converted = context.AllocateArray<uint8_t>(values.size());
  // Flipping the top bit adds 128: the byte of -128 becomes 0, that of 127 becomes 255.
  llvm::transform(values, converted.begin(), [](uint8_t value) { return value ^ 0x80; });
  return context.CreateConstant({DataType::UInt8Asymmetric, constant.shape, quant},
                                converted.data());
}

}  // namespace quiren::qir
