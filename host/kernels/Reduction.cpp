// Operations along one or more dimensions of a tensor, such as sums, softmax and normalisation.

#include <numeric>

#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"
#include "host/kernels/LoopNest.h"

namespace quiren::kernels {
namespace {

// All lines of elements along one dimension of a tensor. Element i of a line that begins at offset
// `begin` lies at begin + i * stride.
struct Lines {
  int64_t outer;           // the product of the extents outside this dimension
  int64_t length, stride;  // The stride is also the number of lines for each of `outer`.

  Lines(const Shape& shape, int32_t axis)
      : outer(shape.Count(0, axis)),
        length(shape[axis]),
        stride(shape.Count(axis + 1, shape.rank())) {}

  // Returns the offset of the first element of a line. `stride` lines begin side by side, and
  // behind their last elements come the next ones.
  int64_t GetBegin(int64_t line) const { return line / stride * length * stride + line % stride; }

  // Calls f(offset of the first element, index of the line) for each line.
  template <class F>
  void ForEach(F&& f) const {
    for (int64_t i = 0; i < outer; ++i) {
      for (int64_t j = 0; j < stride; ++j) f(i * length * stride + j, i * stride + j);
    }
  }
};

// Returns for each dimension of the input whether it is reduced.
std::array<bool, kMaxRank> GetReducedDimensions(const Call& call) {
  std::array<bool, kMaxRank> isReduced = {};
  isReduced.fill(call.attributes.dimensions.empty());
  for (int32_t axis : call.attributes.dimensions) {
    isReduced[ResolveAxis(axis, call.input().shape)] = true;
  }
  return isReduced;
}

}  // namespace

const char* CheckSoftmax(const Call& call) {
  if (!IsReal(call.input().type) || call.input().type != call.result().type) return kWrongTypes;
  if (call.input().shape != call.result().shape) return kWrongShapes;
  return ResolveAxis(call.attributes.axis, call.input().shape) < 0 ? kWrongAttributes : nullptr;
}

// Computes kSoftmax, which turns each line of numbers into probabilities: powers of e, divided by
// their sum. Computes kLogSoftmax, too, which gives the logarithms of the probabilities.
void Softmax(const Call& call) {
  const Lines lines(call.input().shape, ResolveAxis(call.attributes.axis, call.input().shape));
  const float beta = call.attributes.beta;
  WithElements<float, Float16, uint8_t, int8_t>(call.input(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.result());
    lines.ForEach([&](int64_t begin, int64_t) {
      const int64_t end = begin + lines.length * lines.stride;

      // Subtracting the greatest exponent from all of them changes no result, but keeps the powers
      // at 1 or below, where they can't overflow.
      float greatest = beta * x[begin];
      for (int64_t i = begin; i < end; i += lines.stride) {
        greatest = std::max(greatest, beta * x[i]);
      }

      const auto getPower = [&](int64_t i) { return std::exp(beta * x[i] - greatest); };
      double sum = 0;
      for (int64_t i = begin; i < end; i += lines.stride) sum += getPower(i);
      for (int64_t i = begin; i < end; i += lines.stride) {
        const double value =
            call.op == Op::kSoftmax ? getPower(i) / sum : beta * x[i] - greatest - std::log(sum);
        y.Set(i, static_cast<float>(value));
      }
    });
  });
}

// Computes kL2Norm: scales each line of numbers so that the sum of their squares is 1.
void L2Norm(const Call& call) {
  const Lines lines(call.input().shape, ResolveAxis(call.attributes.axis, call.input().shape));
  WithElements<float, Float16, uint8_t, int8_t>(call.input(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.result());
    lines.ForEach([&](int64_t begin, int64_t) {
      double squares = 0;
      const int64_t end = begin + lines.length * lines.stride;
      for (int64_t i = begin; i < end; i += lines.stride) squares += double{x[i]} * x[i];
      // A line of zeros stays as it is.
      const double factor = squares > 0 ? 1 / std::sqrt(squares) : 0;
      for (int64_t i = begin; i < end; i += lines.stride) {
        y.Set(i, static_cast<float>(x[i] * factor));
      }
    });
  });
}

const char* CheckLayerNorm(const Call& call) {
  const Shape& shape = call.input().shape;
  if (const char* problem = CheckSoftmax(call)) return problem;
  if (!IsFloat(call.input().type)) return kWrongTypes;
  for (size_t i : {1, 2}) {  // gamma and beta
    if (call.inputs[i]->type != call.input().type) return kWrongTypes;
    if (shape.Count() % call.inputs[i]->Count() != 0) return kWrongShapes;
  }
  return nullptr;
}

// Computes kLayerNorm: shifts and scales the elements from the axis on so that they have a mean of
// 0 and a variance of 1. Then multiplies each one by its gamma and adds its beta, which are
// repeated if there are fewer of them than elements.
void LayerNorm(const Call& call) {
  const Shape& shape = call.input().shape;
  const int64_t length = shape.Count(ResolveAxis(call.attributes.axis, shape), shape.rank());
  const int64_t gammaCount = call.inputs[1]->Count(), betaCount = call.inputs[2]->Count();
  WithElements<float, Float16>(call.input(), [&]<class T>(Elements<T> x) {
    const Elements<T> gamma(*call.inputs[1]), beta(*call.inputs[2]), y(call.result());
    for (int64_t begin = 0; begin < shape.Count(); begin += length) {
      const auto [mean, variance] = MeanAndVariance(x, begin, begin + length);
      const double adjusted = variance + call.attributes.epsilon;
      // Without an epsilon, the variance of equal numbers can be 0. They are normalised to 0.
      const double factor = adjusted > 0 ? 1 / std::sqrt(adjusted) : 0;
      for (int64_t i = begin; i < begin + length; ++i) {
        const double value = (x[i] - mean) * factor * gamma[i % gammaCount] + beta[i % betaCount];
        y.Set(i, static_cast<float>(value));
      }
    }
  });
}

// Returns why an operation such as kMean or kReduceSum can't be computed on these operands, or
// nullptr if it can. The number of the result's elements must be the product of all extents that
// aren't reduced. Its shape doesn't matter.
const char* CheckReduce(const Call& call) {
  const Shape& shape = call.input().shape;
  const Type type = call.input().type;
  const bool tellsIfAnyIsTrue = type == Type::kBool && call.op == Op::kReduceMax;
  if ((!IsReal(type) && !tellsIfAnyIsTrue) || type != call.result().type) return kWrongTypes;
  for (int32_t axis : call.attributes.dimensions) {
    if (ResolveAxis(axis, shape) < 0) return kWrongAttributes;
  }
  const auto isReduced = GetReducedDimensions(call);
  int64_t results = 1;
  for (size_t i = 0; i < shape.rank(); ++i) results *= isReduced[i] ? 1 : shape[i];
  return results != call.result().Count() ? kWrongShapes : nullptr;
}

// Computes operations that make one number of many, such as kMean and kReduceMax.
void Reduce(const Call& call) {
  // `outer` loops over the dimensions that aren't reduced, and finds where the elements of each
  // result begin. From there, `inner` loops over the reduced dimensions, and finds all of them.
  const Shape& shape = call.input().shape;
  const auto strides = Strides(shape);
  const auto isReduced = GetReducedDimensions(call);
  LoopNest<1> outer, inner;
  int64_t innerCount = 1;
  for (size_t i = 0; i < shape.rank(); ++i) {
    LoopNest<1>& loops = isReduced[i] ? inner : outer;
    loops.AddLoop(shape[i], {strides[i]});
    if (isReduced[i]) innerCount *= shape[i];
  }

  const double divisor = call.op == Op::kMean ? static_cast<double>(innerCount) : 1;
  // Each result is `start` at first, and then combine(result, element) for one element after the
  // other.
  const auto reduce = [&](double start, auto combine) {
    WithElements<float, Float16, uint8_t, int8_t, Truth>(call.input(), [&]<class T>(Elements<T> x) {
      const Elements<T> y(call.result());
      int64_t element = 0;
      outer.ForEachRow([&](const auto& begin, int64_t length, const auto& outerStride) {
        const auto reduceRow = [&](auto stride) {
          // Compute the results of several neighbours at once.
          ForEachGroup(length, [&](int64_t i, auto results) {
            results.fill(start);
            inner.ForEachRow([&](const auto& offset, int64_t innerLength, const auto& innerStride) {
              for (int64_t j = 0; j < innerLength; ++j) {
                const int64_t first = begin[0] + i * stride + offset[0] + j * innerStride[0];
                for (size_t k = 0; k < results.size(); ++k) {
                  results[k] = combine(results[k], x[first + k * stride]);
                }
              }
            });
            for (const double result : results) {
              y.Set(element++, static_cast<float>(result / divisor));
            }
          });
        };
        // The compiler can use vector instructions if it knows that the stride is 1.
        outerStride[0] == 1 ? reduceRow(std::integral_constant<int64_t, 1>())
                            : reduceRow(outerStride[0]);
      });
    });
  };
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  switch (call.op) {
    case Op::kReduceMax:
      return reduce(-kInfinity, [](double a, double b) { return std::max(a, b); });
    case Op::kReduceMin:
      return reduce(kInfinity, [](double a, double b) { return std::min(a, b); });
    default:
      return reduce(0, [](double a, double b) { return a + b; });
  }
}

const char* CheckArgMaxOrMin(const Call& call) {
  const int32_t axis = ResolveAxis(call.attributes.axis, call.input().shape);
  if (!IsReal(call.input().type) || call.result().type != Type::kInt32) return kWrongTypes;
  if (axis < 0) return kWrongAttributes;
  return call.result().Count() != call.input().Count() / call.input().shape[axis] ? kWrongShapes
                                                                                  : nullptr;
}

// Computes kArgMax and kArgMin: finds the index of the greatest or least element of each line along
// the axis.
void ArgMaxOrMin(const Call& call) {
  const Lines lines(call.input().shape, ResolveAxis(call.attributes.axis, call.input().shape));
  // The least element becomes the greatest one if all of them are negated.
  const float sign = call.op == Op::kArgMax ? 1 : -1;
  WithElements<float, Float16, uint8_t, int8_t>(call.input(), [&](auto x) {
    lines.ForEach([&](int64_t begin, int64_t line) {
      int32_t best = 0;
      float greatest = sign * x[begin];
      for (int32_t i = 1; i < lines.length; ++i) {
        const float value = sign * x[begin + i * lines.stride];
        if (value > greatest) {
          greatest = value;
          best = i;
        }
      }
      call.result().As<int32_t>()[line] = best;
    });
  });
}

// Returns why kTopK can't be computed on these operands, or nullptr if it can. The extent of the
// results along the axis tells how many elements to find.
const char* CheckTopK(const Call& call) {
  const Tensor &x = call.input(), &y = call.result(), &indexes = *call.outputs[1];
  if (!IsReal(x.type) || x.type != y.type || indexes.type != Type::kInt32) return kWrongTypes;
  const int32_t axis = ResolveAxis(call.attributes.axis, x.shape);
  if (axis < 0) return kWrongAttributes;

  // There can't be more elements to find than the input has along the axis.
  if (y.shape.rank() != x.shape.rank() || y.shape[axis] > x.shape[axis]) return kWrongShapes;

  // Along all other dimensions, both results have the extents of the input.
  Shape resultShape = x.shape;
  resultShape[axis] = y.shape[axis];
  return y.shape == resultShape && indexes.shape == resultShape ? nullptr : kWrongShapes;
}

// Sets the first `count` elements of `order` to the indexes of the greatest elements of a line, the
// greatest first. Of equal elements, the one with the lower index comes first. `order` must be as
// long as the line, and getElement(i) returns element i of it.
template <class F>
void FindGreatest(F&& getElement, int64_t count, std::vector<int32_t>& order) {
  const auto comesBefore = [&](int32_t a, int32_t b) {
    return getElement(a) > getElement(b) || (getElement(a) == getElement(b) && a < b);
  };
  std::iota(order.begin(), order.end(), 0);
  std::partial_sort(order.begin(), order.begin() + count, order.end(), comesBefore);
}

// Computes kTopK: finds the greatest elements of each line along the axis, and their indexes. A
// line of the results only has room for these elements.
void TopK(const Call& call) {
  const int32_t axis = ResolveAxis(call.attributes.axis, call.input().shape);
  const Lines lines(call.input().shape, axis), resultLines(call.result().shape, axis);
  auto* indexes = call.outputs[1]->As<int32_t>();
  std::vector<int32_t> order(lines.length);
  WithElements<float, Float16, uint8_t, int8_t>(call.input(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.result());
    lines.ForEach([&](int64_t begin, int64_t line) {
      const auto getElement = [&](int32_t i) { return x[begin + i * lines.stride]; };
      FindGreatest(getElement, resultLines.length, order);

      // `order` now begins with the indexes of the greatest elements, the greatest first.
      const int64_t resultBegin = resultLines.GetBegin(line);
      for (int32_t i = 0; i < resultLines.length; ++i) {
        const int64_t offset = resultBegin + i * resultLines.stride;
        y.Set(offset, getElement(order[i]));
        indexes[offset] = order[i];
      }
    });
  });
}

}  // namespace quiren::kernels
