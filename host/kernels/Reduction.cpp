// Operations along one dimension or several.

#include <numeric>

#include "host/kernels/Box.h"
#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

// Every line of elements along one dimension: element i of a line lies at begin + i * stride.
struct Lines {
  int64_t outer, length, stride;

  Lines(const Shape& shape, int32_t axis)
      : outer(shape.Count(0, axis)),
        length(shape[axis]),
        stride(shape.Count(axis + 1, shape.rank())) {}

  // Calls f(begin, number of the line).
  template <class F>
  void ForEach(F&& f) const {
    for (int64_t i = 0; i < outer; ++i) {
      for (int64_t j = 0; j < stride; ++j) f(i * length * stride + j, i * stride + j);
    }
  }
};

// Whether each dimension is reduced.
std::array<bool, kMaxRank> Reduced(const Call& call) {
  std::array<bool, kMaxRank> reduced = {};
  reduced.fill(call.attributes.dimensions.empty());
  for (int32_t axis : call.attributes.dimensions) reduced[Resolve(axis, call.x().shape)] = true;
  return reduced;
}

}  // namespace

const char* CheckSoftmax(const Call& call) {
  if (!IsReal(call.x().type) || call.x().type != call.y().type) return kWrongTypes;
  if (call.x().shape != call.y().shape) return kWrongShapes;
  return Resolve(call.attributes.axis, call.x().shape) < 0 ? kWrongAttributes : nullptr;
}

void Softmax(const Call& call) {
  const Lines lines(call.x().shape, Resolve(call.attributes.axis, call.x().shape));
  const float beta = call.attributes.beta;
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.y());
    lines.ForEach([&](int64_t begin, int64_t) {
      const int64_t end = begin + lines.length * lines.stride;
      float highest = beta * x[begin];
      for (int64_t i = begin; i < end; i += lines.stride) {
        highest = std::max(highest, beta * x[i]);
      }
      const auto power = [&](int64_t i) { return std::exp(beta * x[i] - highest); };
      double sum = 0;
      for (int64_t i = begin; i < end; i += lines.stride) sum += power(i);
      for (int64_t i = begin; i < end; i += lines.stride) {
        y.Set(i,
              static_cast<float>(call.op == Op::kSoftmax ? power(i) / sum
                                                         : beta * x[i] - highest - std::log(sum)));
      }
    });
  });
}

void L2Norm(const Call& call) {
  const Lines lines(call.x().shape, Resolve(call.attributes.axis, call.x().shape));
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.y());
    lines.ForEach([&](int64_t begin, int64_t) {
      double squares = 0;
      const int64_t end = begin + lines.length * lines.stride;
      for (int64_t i = begin; i < end; i += lines.stride) squares += double{x[i]} * x[i];
      // A line of zeros stays one.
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
  for (size_t i : {1, 2}) {
    if (call.inputs[i]->type != call.x().type) return kWrongTypes;
    if (shape.Count() % call.inputs[i]->Count() != 0) return kWrongShapes;
  }
  return nullptr;
}

void LayerNorm(const Call& call) {
  const Shape& shape = call.x().shape;
  const int64_t length = shape.Count(Resolve(call.attributes.axis, shape), shape.rank());
  const int64_t gammas = call.inputs[1]->Count(), betas = call.inputs[2]->Count();
  WithElements<float, Float16>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> gamma(*call.inputs[1]), beta(*call.inputs[2]), y(call.y());
    for (int64_t begin = 0; begin < shape.Count(); begin += length) {
      const auto [mean, variance] = MeanAndVariance(x, begin, begin + length);
      const double square = variance + call.attributes.epsilon;
      // Equal numbers have no direction.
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
    if (Resolve(axis, shape) < 0) return kWrongAttributes;
  }
  const auto reduced = Reduced(call);
  int64_t kept = 1;
  for (size_t i = 0; i < shape.rank(); ++i) kept *= reduced[i] ? 1 : shape[i];
  return kept != call.y().Count() ? kWrongShapes : nullptr;
}

void Reduce(const Call& call) {
  // The kept dimensions are walked first; below each of their elements lies a box of reduced ones.
  const Shape& shape = call.x().shape;
  const auto strides = Strides(shape);
  const auto reduced = Reduced(call);
  Box<1> kept, inner;
  int64_t count = 1;
  for (size_t i = 0; i < shape.rank(); ++i) {
    (reduced[i] ? inner : kept).Add(shape[i], {strides[i]});
    if (reduced[i]) count *= shape[i];
  }
  const double divisor = call.op == Op::kMean ? static_cast<double>(count) : 1;
  const auto reduce = [&](double start, auto combine) {
    WithElements<float, Float16, uint8_t, int8_t, Truth>(call.x(), [&]<class T>(Elements<T> x) {
      const Elements<T> y(call.y());
      int64_t element = 0;
      kept.ForEachRow([&](const auto& begin, int64_t length, const auto& step) {
        // With a step that the compiler knows, it computes many elements at once.
        const auto run = [&](auto next) {
          ForEachGroup(length, [&](int64_t i, auto results) {
            results.fill(start);
            inner.ForEachRow([&](const auto& first, int64_t terms, const auto& stride) {
              for (int64_t j = 0; j < terms; ++j) {
                const int64_t from = begin[0] + i * next + first[0] + j * stride[0];
                for (size_t k = 0; k < results.size(); ++k) {
                  results[k] = combine(results[k], x[from + k * next]);
                }
              }
            });
            for (const double result : results) {
              y.Set(element++, static_cast<float>(result / divisor));
            }
          });
        };
        step[0] == 1 ? run(std::integral_constant<int64_t, 1>()) : run(step[0]);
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

const char* CheckArg(const Call& call) {
  const int32_t axis = Resolve(call.attributes.axis, call.x().shape);
  if (!IsReal(call.x().type) || call.y().type != Type::kInt32) return kWrongTypes;
  if (axis < 0) return kWrongAttributes;
  return call.y().Count() != call.x().Count() / call.x().shape[axis] ? kWrongShapes : nullptr;
}

void Arg(const Call& call) {
  const Lines lines(call.x().shape, Resolve(call.attributes.axis, call.x().shape));
  const float sign = call.op == Op::kArgMax ? 1 : -1;
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&](auto x) {
    lines.ForEach([&](int64_t begin, int64_t line) {
      int32_t best = 0;
      float highest = sign * x[begin];
      for (int32_t i = 1; i < lines.length; ++i) {
        const float value = sign * x[begin + i * lines.stride];
        if (value > highest) {
          highest = value;
          best = i;
        }
      }
      call.y().As<int32_t>()[line] = best;
    });
  });
}

const char* CheckTopK(const Call& call) {
  const int32_t axis = Resolve(call.attributes.axis, call.x().shape);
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
  const int32_t axis = Resolve(call.attributes.axis, call.x().shape);
  const Lines lines(call.x().shape, axis), results(call.y().shape, axis);
  std::vector<int32_t> order(lines.length);
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.y());
    lines.ForEach([&](int64_t begin, int64_t line) {
      const auto at = [&](int32_t i) { return x[begin + i * lines.stride]; };
      std::iota(order.begin(), order.end(), 0);
      std::partial_sort(
          order.begin(), order.begin() + results.length, order.end(),
          [&](int32_t a, int32_t b) { return at(a) > at(b) || (at(a) == at(b) && a < b); });
      int64_t to = line / lines.stride * results.length * lines.stride + line % lines.stride;
      for (int32_t i = 0; i < results.length; ++i, to += lines.stride) {
        y.Set(to, at(order[i]));
        call.outputs[1]->As<int32_t>()[to] = order[i];
      }
    });
  });
}

}  // namespace quiren::kernels
