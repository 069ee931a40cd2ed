#include "proprietary/backends/zuna/legalization/Power.h"

#include <cmath>

#include "proprietary/backends/zuna/legalization/HalfPrecision.h"
#include "qir/LayerQueries.h"
#include "qir/Numbers.h"

namespace quiren::zuna {

using qir::Tensor;

void RewritePow(Rewriter& rewriter, const qir::PowLayer& layer) {
  Tensor* base = layer.GetInput(0);
  const qir::Constant* constant = AsConstant(layer.GetInput(1));
  const qir::Shape& result = layer.GetOutput()->shape;
  const auto exponents = constant ? ReadNumbers(*constant) : std::nullopt;
  if (!exponents || exponents->size() != 1 || base->shape.dims() != result.dims()) return;

  // A quantised exponent can be slightly off the integer that is meant.
  constexpr float kTolerance = 1e-3f;
  constexpr int kExponentEnd = 1 << 16;
  const float exponent = std::round((*exponents)[0]);
  if (!(std::abs(exponent - (*exponents)[0]) < kTolerance && std::abs(exponent) < kExponentEnd)) {
    return;
  }

  // Several multiplications are too imprecise for quantised numbers. So are reciprocals of 16-bit
  // numbers, which the accelerator reads from a table.
  const bool isCoarse = exponent < 0 && GetDataTypeSize(base->shape.type) == 2;
  if ((exponent > 2 || exponent < -1 || isCoarse) && ComputeInHalves(rewriter, layer)) return;

  qir::GraphBuilder builder = rewriter.Builder();
  const auto multiply = [&](Tensor* a, Tensor* b) {
    return Add<qir::ElementWiseMulLayer>(builder, result, {a, b});
  };
  // Multiply the powers base^1, base^2, base^4, ... whose bits are set in the exponent.
  Tensor* product = nullptr;
  for (auto rest = static_cast<uint32_t>(std::abs(exponent)); rest != 0; rest >>= 1) {
    if (rest & 1) product = product ? multiply(product, base) : base;
    if (rest > 1) base = Add<qir::SquareLayer>(builder, result, base);
  }

  if (exponent < 0) {
    builder.Create<qir::RecipLayer>(result, product);
  } else if (!product) {  // base^0
    builder.Create<qir::ReshapeLayer>(result, WriteNumbers(builder.context, result, 1.0f));
  } else if (product == layer.GetInput(0)) {  // base^1
    if (HasSameQuantization(product->shape, result)) {
      builder.Create<qir::ReshapeLayer>(result, product);
    } else {
      builder.Create<qir::RequantizeLayer>(result, product);
    }
  }
}

}  // namespace quiren::zuna
