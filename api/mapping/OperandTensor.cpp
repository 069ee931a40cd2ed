#include "api/mapping/OperandTensor.h"

#include "api/ModelTypes.h"

namespace quiren {

// Returns the element type, dimensions and quantisation that an operand of the caller's model has
// as a tensor of the compiler's graph.
qir::Shape ConvertOperandType(qir::Context& context, const OperandRecord& operand) {
  // FindOperandType doesn't know the types of extensions. These count as UInt32, and so does any
  // number that is no operand type at all.
  const OperandTypeInfo* info = FindOperandType(operand.type);
  qir::DataType type = info ? info->dataType : qir::DataType::UInt32;

  // An operand that stands for a whole model, such as the body of a loop, is no tensor. Callers
  // recognise it by the type Invalid.
  if (type == qir::DataType::Invalid) return qir::MakeDefaultTensorType(type);

  // Int32 tensors with a scale are quantised.
  if (operand.type == QUIREN_TENSOR_INT32 && operand.scale > 0.0f) type = qir::Symmetric(type);

  // In a model, 0 stands for a dimension that is known only at execution.
  qir::Dimensions dims(operand.dimensions);
  for (uint32_t& dimension : dims) {
    if (dimension == 0) dimension = qir::kDynamic;
  }
  if (!qir::IsQuantized(type)) return qir::Shape(type, dims);

  // A quantised tensor has either a single scale, or one for each channel.
  if (operand.type != QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL) {
    return qir::Shape(type, dims, operand.scale, operand.zeroPoint);
  }
  const auto scales = context.CopyArray<float>(operand.channelQuant.scales);
  return qir::Shape(type, dims, qir::QuantInfo(scales, operand.zeroPoint));
}

qir::Constant* CreateConstant(qir::Context& context, const qir::Shape& shape,
                              const OperandRecord& operand) {
  const auto size = shape.GetByteSize64();
  if (!size || !operand.valuePointer || operand.valueLength < *size) return nullptr;
  if (qir::Constant* constant = context.CreateConstant(shape, operand.valuePointer)) {
    return constant;
  }
  // The value isn't aligned, so copy it.
  const auto* bytes = static_cast<const uint8_t*>(operand.valuePointer);
  return context.CreateConstant(shape, context.CopyArray(llvm::ArrayRef(bytes, *size)).data());
}

}  // namespace quiren
