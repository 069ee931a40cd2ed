// Operations along one dimension or several.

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

// Whether kMean reduces each dimension.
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
        y.Set(i, static_cast<float>(power(i) / sum));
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

const char* CheckMean(const Call& call) {
  const Shape& shape = call.x().shape;
  if (!IsReal(call.x().type) || call.x().type != call.y().type) return kWrongTypes;
  for (int32_t axis : call.attributes.dimensions) {
    if (Resolve(axis, shape) < 0) return kWrongAttributes;
  }
  const auto reduced = Reduced(call);
  int64_t kept = 1;
  for (size_t i = 0; i < shape.rank(); ++i) kept *= reduced[i] ? 1 : shape[i];
  return kept != call.y().Count() ? kWrongShapes : nullptr;
}

void Mean(const Call& call) {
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
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.y());
    int64_t element = 0;
    kept.ForEachRow([&](const auto& begin, int64_t length, const auto& step) {
      for (int64_t i = 0; i < length; ++i) {
        double sum = 0;
        inner.ForEachRow([&](const auto& first, int64_t terms, const auto& stride) {
          for (int64_t j = 0; j < terms; ++j) {
            sum += x[begin[0] + i * step[0] + first[0] + j * stride[0]];
          }
        });
        y.Set(element++, static_cast<float>(sum / static_cast<double>(count)));
      }
    });
  });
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
      for (int32_t i = 1; i < lines.length; ++i) {
        if (sign * x[begin + i * lines.stride] > sign * x[begin + best * lines.stride]) best = i;
      }
      call.y().As<int32_t>()[line] = best;
    });
  });
}

}  // namespace quiren::kernels
