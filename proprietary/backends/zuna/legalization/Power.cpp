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
std::optional<float> GetIntegerExponent(const Tensor* tensor) {
  const qir::Constant* constant = AsConstant(tensor);
  const auto exponents = constant ? ReadNumbers(*constant) : std::nullopt;
  if (!exponents || exponents->size() != 1) return std::nullopt;

  // A quantised exponent can be slightly off the integer that is meant.
  constexpr float kTolerance = 1e-3f;
  constexpr int kExponentEnd = 1 << 16;
  const float exponent = std::round((*exponents)[0]);
  const bool isInteger = std::abs(exponent - (*exponents)[0]) < kTolerance;
  if (!isInteger || !(std::abs(exponent) < kExponentEnd)) return std::nullopt;
  return exponent;
}

// Adds layers that compute base^exponent, and returns their result: `base` itself for an exponent
// of 1, and nullptr for 0. Multiplies the powers base^1, base^2, base^4, ... whose bits are set in
// the exponent.
Tensor* MultiplyPower(qir::GraphBuilder& builder, const qir::Shape& result, Tensor* base,
                      uint32_t exponent) {
  Tensor* product = nullptr;
  Tensor* power = base;
  for (uint32_t bits = exponent; bits != 0; bits >>= 1) {
    const bool isBitSet = bits & 1;
    if (isBitSet && product) {
      product = Add<qir::ElementWiseMulLayer>(builder, result, {product, power});
    } else if (isBitSet) {
      product = power;
    }
    const bool needsNextPower = bits > 1;
    if (needsNextPower) power = Add<qir::SquareLayer>(builder, result, power);
  }
  return product;
}

}  // namespace

// Replaces a power, for which the accelerator has no command, by multiplications, and by a
// reciprocal if the exponent is negative. The exponent must be a constant integer. Other powers
// stay as they are.
void RewritePow(Rewriter& rewriter, const qir::PowLayer& layer) {
  enum Operand : uint32_t { kBase, kExponent };
  Tensor* base = layer.GetInput(kBase);
  const qir::Shape& result = layer.GetOutput()->shape;
  const auto integerExponent = GetIntegerExponent(layer.GetInput(kExponent));
  if (!integerExponent || base->shape.dims() != result.dims()) return;
  const float exponent = *integerExponent;

  // Several multiplications are too imprecise for quantised numbers. So are reciprocals of 16-bit
  // numbers, which the accelerator reads from a table.
  const bool needsSeveralLayers = exponent > 2 || exponent < -1;
  const bool hasCoarseReciprocal = exponent < 0 && GetDataTypeSize(base->shape.type) == 2;
  const bool isImprecise = needsSeveralLayers || hasCoarseReciprocal;
  if (isImprecise && ComputeInHalfPrecision(rewriter, layer)) return;

  // Leave out the exponent's sign at first. For 0 and 1, MultiplyPower adds no layer, so a reshape
  // or a conversion must give the result.
  qir::GraphBuilder builder = rewriter.Builder();
  Tensor* product = MultiplyPower(builder, result, base, static_cast<uint32_t>(std::abs(exponent)));
  if (exponent < 0) {
    builder.Create<qir::RecipLayer>(result, product);
  } else if (!product) {  // base^0
    builder.Create<qir::ReshapeLayer>(result, WriteNumbers(builder.context, result, 1.0f));
  } else if (product == base) {  // base^1
    if (HasSameQuantization(product->shape, result)) {
      builder.Create<qir::ReshapeLayer>(result, product);
    } else {
      builder.Create<qir::RequantizeLayer>(result, product);
    }
  }
}

}  // namespace quiren::zuna
