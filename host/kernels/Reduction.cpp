// Operations along one or more dimensions.

#include <numeric>

#include "host/kernels/Box.h"
#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

// All lines of elements along one dimension of a tensor. Element i of a line lies at
// begin + i * stride.
struct Lines {
  int64_t outer;  // the number of elements in the dimensions outside this one
  int64_t length, stride;

  Lines(const Shape& shape, int32_t axis)
      : outer(shape.Count(0, axis)),
        length(shape[axis]),
        stride(shape.Count(axis + 1, shape.rank())) {}

  // Calls f(begin, index of the line) for each line.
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
    isReduced[ResolveAxis(axis, call.x().shape)] = true;
  }
  return isReduced;
}

}  // namespace

const char* CheckSoftmax(const Call& call) {
  if (!IsReal(call.x().type) || call.x().type != call.y().type) return kWrongTypes;
  if (call.x().shape != call.y().shape) return kWrongShapes;
  return ResolveAxis(call.attributes.axis, call.x().shape) < 0 ? kWrongAttributes : nullptr;
}

void Softmax(const Call& call) {
  const Lines lines(call.x().shape, ResolveAxis(call.attributes.axis, call.x().shape));
  const float beta = call.attributes.beta;
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.y());
    lines.ForEach([&](int64_t begin, int64_t) {
      const int64_t end = begin + lines.length * lines.stride;
      // Subtracting the greatest exponent changes no result, but keeps all powers at 1 or below.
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

void L2Norm(const Call& call) {
  const Lines lines(call.x().shape, ResolveAxis(call.attributes.axis, call.x().shape));
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.y());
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
  const Shape& shape = call.x().shape;
  if (const char* problem = CheckSoftmax(call)) return problem;
  if (!IsFloat(call.x().type)) return kWrongTypes;
  for (size_t i : {1, 2}) {  // gamma and beta
    if (call.inputs[i]->type != call.x().type) return kWrongTypes;
    if (shape.Count() % call.inputs[i]->Count() != 0) return kWrongShapes;
  }
  return nullptr;
}

void LayerNorm(const Call& call) {
  const Shape& shape = call.x().shape;
  const int64_t length = shape.Count(ResolveAxis(call.attributes.axis, shape), shape.rank());
  const int64_t gammas = call.inputs[1]->Count(), betas = call.inputs[2]->Count();
  WithElements<float, Float16>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> gamma(*call.inputs[1]), beta(*call.inputs[2]), y(call.y());
    for (int64_t begin = 0; begin < shape.Count(); begin += length) {
      const auto [mean, variance] = MeanAndVariance(x, begin, begin + length);
      const double square = variance + call.attributes.epsilon;
      // Without an epsilon, the variance of equal numbers can be 0. They are normalised to 0.
      const double factor = square > 0 ? 1 / std::sqrt(square) : 0;
      for (int64_t i = begin; i < begin + length; ++i) {
        const double value = (x[i] - mean) * factor * gamma[i % gammas] + beta[i % betas];
        y.Set(i, static_cast<float>(value));
      }
    }
  });
}

const char* CheckReduce(const Call& call) {
  const Shape& shape = call.x().shape;
  const Type type = call.x().type;
  const bool isTruth = type == Type::kBool && call.op == Op::kReduceMax;
  if ((!IsReal(type) && !isTruth) || type != call.y().type) return kWrongTypes;
  for (int32_t axis : call.attributes.dimensions) {
    if (ResolveAxis(axis, shape) < 0) return kWrongAttributes;
  }
  const auto isReduced = GetReducedDimensions(call);
  int64_t results = 1;
  for (size_t i = 0; i < shape.rank(); ++i) results *= isReduced[i] ? 1 : shape[i];
  return results != call.y().Count() ? kWrongShapes : nullptr;
}

void Reduce(const Call& call) {
  // There is a result for each element of `outer`, the box of the dimensions that aren't reduced.
  // It is computed from all elements of `inner`, the box of the others, which begins at that
  // element.
  const Shape& shape = call.x().shape;
  const auto strides = Strides(shape);
  const auto isReduced = GetReducedDimensions(call);
  Box<1> outer, inner;
  int64_t innerCount = 1;
  for (size_t i = 0; i < shape.rank(); ++i) {
    (isReduced[i] ? inner : outer).Add(shape[i], {strides[i]});
    if (isReduced[i]) innerCount *= shape[i];
  }

  const double divisor = call.op == Op::kMean ? static_cast<double>(innerCount) : 1;
  // Each result is `start` at first, and becomes combine(result, element) for each of its elements.
  const auto reduce = [&](double start, auto combine) {
    WithElements<float, Float16, uint8_t, int8_t, Truth>(call.x(), [&]<class T>(Elements<T> x) {
      const Elements<T> y(call.y());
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
  const int32_t axis = ResolveAxis(call.attributes.axis, call.x().shape);
  if (!IsReal(call.x().type) || call.y().type != Type::kInt32) return kWrongTypes;
  if (axis < 0) return kWrongAttributes;
  return call.y().Count() != call.x().Count() / call.x().shape[axis] ? kWrongShapes : nullptr;
}

void ArgMaxOrMin(const Call& call) {
  const Lines lines(call.x().shape, ResolveAxis(call.attributes.axis, call.x().shape));
  const float sign = call.op == Op::kArgMax ? 1 : -1;  // the least is the greatest of the negated
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&](auto x) {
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
      call.y().As<int32_t>()[line] = best;
    });
  });
}

const char* CheckTopK(const Call& call) {
  const int32_t axis = ResolveAxis(call.attributes.axis, call.x().shape);
  const Tensor &y = call.y(), &indexes = *call.outputs[1];
  if (!IsReal(call.x().type) || call.x().type != y.type || indexes.type != Type::kInt32) {
    return kWrongTypes;
  }
  if (axis < 0) return kWrongAttributes;
  Shape shape = call.x().shape;
  if (y.shape.rank() != shape.rank() || y.shape[axis] > shape[axis]) return kWrongShapes;
  shape[axis] = y.shape[axis];
  return y.shape != shape || indexes.shape != shape ? kWrongShapes : nullptr;
}

void TopK(const Call& call) {
  const int32_t axis = ResolveAxis(call.attributes.axis, call.x().shape);
  const Lines lines(call.x().shape, axis), results(call.y().shape, axis);
  std::vector<int32_t> order(lines.length);  // the indexes of a line's elements, greatest first
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.y());
    lines.ForEach([&](int64_t begin, int64_t line) {
      const auto getElement = [&](int32_t i) { return x[begin + i * lines.stride]; };
      std::iota(order.begin(), order.end(), 0);
      std::partial_sort(
          order.begin(), order.begin() + results.length, order.end(), [&](int32_t a, int32_t b) {
            return getElement(a) > getElement(b) || (getElement(a) == getElement(b) && a < b);
          });

      // Lines of the result have another length, but the same stride.
      int64_t offset = line / lines.stride * results.length * lines.stride + line % lines.stride;
      for (int32_t i = 0; i < results.length; ++i, offset += lines.stride) {
        y.Set(offset, getElement(order[i]));
        call.outputs[1]->As<int32_t>()[offset] = order[i];
      }
    });
  });
}

}  // namespace quiren::kernels
