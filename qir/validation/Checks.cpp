#include "qir/validation/Checks.h"

namespace quiren::qir::validation {

const Shape& InputShape(const Layer& layer, uint32_t i) {
  // Never destroyed, since other threads may still compile while the process ends.
  static const Shape& kLeftOut = *new Shape;
  const Tensor* tensor = layer.GetInput(i);
  return tensor ? tensor->shape : kLeftOut;
}

const Shape& OutputShape(const Layer& layer, uint32_t i) { return layer.GetOutput(i)->shape; }

Dimensions WithoutAxis(const Dimensions& dims, uint32_t axis) {
  Dimensions result;
  for (uint32_t i = 0; i < dims.GetRank(); ++i) {
    if (i != axis) result.push_back(dims[i]);
  }
  return result;
}

bool IsPermutation(llvm::ArrayRef<int32_t> values) {
  llvm::SmallVector<bool, 8> seen(values.size(), false);
  for (int32_t value : values) {
    if (value < 0 || static_cast<size_t>(value) >= values.size() || seen[value]) return false;
    seen[value] = true;
  }
  return true;
}

bool PitchCovers(const Pitch& pitch, const Dimensions& dims) {
  return pitch.c >= dims[Dimensions::C] && pitch.w >= dims[Dimensions::W] &&
         pitch.h >= dims[Dimensions::H];
}

bool CheckHasInputs(const Layer& layer) {
  return Require(layer.GetNumInputs() != 0, "Number of input should not be zero.");
}
bool CheckHasOutputs(const Layer& layer) {
  return Require(layer.GetNumOutputs() != 0, "Number of result should not be zero.");
}

bool CheckOutputTypeMatchesInput(const Layer& layer, uint32_t input) {
  return Require(IsTypeCompatible(InputShape(layer, input), OutputShape(layer)),
                 kOutputTypeDiffers);
}

bool CheckOutputShapeMatchesInput(const Layer& layer) {
  return Require(InputShape(layer).dims() == OutputShape(layer).dims(), kOutputShapeDiffers);
}

bool CheckSameQuantization(const Shape& input, const Shape& output) {
  return Require(HasSameQuantization(input, output), "requant output tensor is unsupported");
}

bool CheckRanks(const Layer& layer, uint32_t inputRank, uint32_t outputRank) {
  return Require(InputShape(layer).GetRank() == inputRank, kInputRank) &&
         Require(OutputShape(layer).GetRank() == outputRank, kOutputRank);
}

bool CheckInt32Vector(const Shape& shape, uint32_t size, const char* rankWarning,
                      const char* typeWarning, const char* sizeWarning) {
  return Require(shape.GetRank() == 1, rankWarning) &&
         Require(shape.type == DataType::Int32, typeWarning) &&
         Require(shape[0] == size, sizeWarning);
}

bool CheckHasValues(const Layer& layer, uint32_t input, size_t count) {
  return GetInt32Values(layer, input).size() >= count ||
         Fail("Input {} should be a constant with {} values", input, count);
}

bool CheckPitch(const char* side, const Pitch& pitch, const Dimensions& dims) {
  return PitchCovers(pitch, dims) ||
         Fail("Invalid {} pitch: {} smaller than {}", side, pitch,
              Pitch{dims[Dimensions::W], dims[Dimensions::H], dims[Dimensions::C]});
}

}  // namespace quiren::qir::validation
