#include "proprietary/backends/zuna/legalization/Power.h"

#include <cmath>

#include "proprietary/backends/zuna/legalization/HalfPrecision.h"
#include "qir/LayerQueries.h"
#include "qir/Numbers.h"

namespace quiren::zuna {

using qir::Tensor;

namespace {

// Returns the integer that a constant exponent holds. Returns std::nullopt if the network computes
// the exponent, or if it has several elements, is no integer, or is too large.
std::optional<int32_t> GetIntegerExponent(const Tensor* tensor) {
  const qir::Constant* constant = AsConstant(tensor);
  const auto numbers = constant ? ReadNumbers(*constant) : std::nullopt;
  if (!numbers || numbers->size() != 1) return std::nullopt;

  const float exponent = numbers->front(), rounded = std::round(exponent);
  constexpr float kTolerance = 1e-3f;  // a quantised exponent can be slightly off its integer
  const bool isInteger = std::abs(rounded - exponent) < kTolerance;
  constexpr float kMaxExponent = 65535;  // the largest absolute value
  if (!isInteger || std::abs(rounded) > kMaxExponent) return std::nullopt;
  return static_cast<int32_t>(rounded);
}

// Adds layers that compute base^exponent, and returns their result. Returns `base` itself for an
// exponent of 1, and nullptr for 0. The bits of the exponent say which powers to multiply: base^5
// is base^4 * base^1.
Tensor* MultiplyPower(qir::GraphBuilder& builder, const qir::Shape& result, Tensor* base,
                      uint32_t exponent) {
  Tensor *product = nullptr, *power = base;
  for (uint32_t bits = exponent; bits != 0; bits >>= 1) {
    const bool isBitSet = bits & 1;
    if (isBitSet) {
      product = product ? Add<qir::ElementWiseMulLayer>(builder, result, {product, power}) : power;
    }
    const bool needsNextPower = bits > 1;
    if (needsNextPower) power = Add<qir::SquareLayer>(builder, result, power);
  }
  return product;
}

// Returns whether base^exponent is too imprecise if it is computed in integers of the type `base`.
bool IsImpreciseInIntegers(const qir::Shape& base, int32_t exponent) {
  // A power that needs several layers is too imprecise, since each layer rounds its result.
  const bool needsSeveralLayers = exponent > 2 || exponent < -1;
  // The reciprocal of a 16-bit integer is too imprecise, since the accelerator interpolates between
  // the reciprocals in a table.
  const bool hasCoarseReciprocal = exponent < 0 && GetDataTypeSize(base.type) == 2;
  return needsSeveralLayers || hasCoarseReciprocal;
}

// Adds a layer that only copies `tensor`, or converts it if `result` has another quantisation.
void CopyOrConvert(qir::GraphBuilder& builder, Tensor* tensor, const qir::Shape& result) {
  if (HasSameQuantization(tensor->shape, result)) {
    builder.Create<qir::ReshapeLayer>(result, tensor);
  } else {
    builder.Create<qir::RequantizeLayer>(result, tensor);
  }
}

// Adds layers that compute base^exponent. The last of them has the shape `result`.
void AddPower(qir::GraphBuilder& builder, const qir::Shape& result, Tensor* base,
              int32_t exponent) {
  if (exponent == 0) {
    // Every element of the result is 1. The last layer that is added must compute the result, so
    // add a ReshapeLayer that copies a constant.
    builder.Create<qir::ReshapeLayer>(result, WriteNumbers(builder.context, result, 1.0f));
  } else if (exponent == 1) {
    CopyOrConvert(builder, base, result);
  } else {
    Tensor* product = MultiplyPower(builder, result, base, std::abs(exponent));
    if (exponent < 0) builder.Create<qir::RecipLayer>(result, product);
  }
}

}  // namespace

// Replaces a power by multiplications, and by a reciprocal if the exponent is negative, since the
// accelerator has no command for powers. Keeps the power if GetIntegerExponent finds no exponent,
// or if its result has other extents than its base.
void RewritePow(Rewriter& rewriter, const qir::PowLayer& layer) {
  enum Operand : uint32_t { kBase, kExponent };
  Tensor* base = layer.GetInput(kBase);
  const qir::Shape& result = layer.GetOutput()->shape;
  const std::optional<int32_t> exponent = GetIntegerExponent(layer.GetInput(kExponent));
  const bool hasExtentsOfBase = result.dims() == base->shape.dims();
  if (!exponent || !hasExtentsOfBase) return;

  // If a power of integers would be imprecise, replace it by a power of floats. The rewriter then
  // calls RewritePow for the new power, too, which is replaced by simpler layers as below.
  const bool isImprecise = IsImpreciseInIntegers(base->shape, *exponent);
  if (isImprecise && ComputeInHalfPrecision(rewriter, layer)) return;

  qir::GraphBuilder builder = rewriter.Builder();
  AddPower(builder, result, base, *exponent);
}

}  // namespace quiren::zuna
