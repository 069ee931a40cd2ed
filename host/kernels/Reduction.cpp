// Operations along one or more dimensions of a tensor, such as sums, softmax and normalisation.

#include <numeric>

#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"
#include "host/kernels/LoopNest.h"

namespace quiren::kernels {
namespace {

// A line of elements along one dimension of a tensor. They lie at the offsets `begin`,
// begin + stride and so on, before `end`.
struct Line {
  int64_t begin, end, stride;
  int64_t index;  // of the line, among all lines along this dimension
};

// All lines of elements along one dimension of a tensor. For example, along dimension 1 of a tensor
// of 2 x 3 x 4 elements, there are 2 groups of 4 lines, and each line has 3 elements.
struct Lines {
  int64_t outer;  // the number of groups: 2 in the example
  // `length` is the number of elements in a line: 3 in the example. `stride` is the distance
  // between neighbouring elements of a line, and also the number of lines in a group: 4 in the
  // example.
  int64_t length, stride;

  Lines(const Shape& shape, int32_t axis)
      : outer(shape.Count(0, axis)),
        length(shape[axis]),
        stride(shape.Count(axis + 1, shape.rank())) {}

  // Returns the offset of the first element of a line. For example, the 8 lines along dimension 1
  // of a tensor of 2 x 3 x 4 elements begin at 0, 1, 2, 3, 12, 13, 14 and 15.
  int64_t GetBegin(int64_t line) const { return line / stride * length * stride + line % stride; }

  // Calls f(line) for each Line.
  template <class F>
  void ForEach(F&& f) const {
    for (int64_t i = 0; i < outer; ++i) {
      for (int64_t j = 0; j < stride; ++j) {
        const int64_t begin = i * length * stride + j;
        f(Line{begin, begin + length * stride, stride, /*index=*/i * stride + j});
      }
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

namespace {

// Computes the softmax of one line of numbers: turns them into probabilities, which are powers of
// e, divided by their sum. If `takesLogarithm` is true, writes the logarithms of the probabilities.
template <class T>
void SoftmaxLine(Elements<T> x, Elements<T> y, const Line& line, float beta, bool takesLogarithm) {
  // Subtracting the greatest exponent from all of them changes no result, but keeps the powers at 1
  // or below, where they can't overflow.
  float greatest = beta * x[line.begin];
  for (int64_t i = line.begin; i < line.end; i += line.stride) {
    greatest = std::max(greatest, beta * x[i]);
  }
  const auto getExponent = [&](int64_t i) { return beta * x[i] - greatest; };

  double sum = 0;
  for (int64_t i = line.begin; i < line.end; i += line.stride) sum += std::exp(getExponent(i));

  if (takesLogarithm) {
    const double logarithmOfSum = std::log(sum);
    for (int64_t i = line.begin; i < line.end; i += line.stride) {
      y.Set(i, static_cast<float>(getExponent(i) - logarithmOfSum));
    }
  } else {
    for (int64_t i = line.begin; i < line.end; i += line.stride) {
      y.Set(i, static_cast<float>(std::exp(getExponent(i)) / sum));
    }
  }
}

}  // namespace

// Computes kSoftmax or kLogSoftmax for each line of numbers along the axis.
void Softmax(const Call& call) {
  const Lines lines(call.input().shape, ResolveAxis(call.attributes.axis, call.input().shape));
  const float beta = call.attributes.beta;
  const bool takesLogarithm = call.op == Op::kLogSoftmax;
  WithElements<float, Float16, uint8_t, int8_t>(call.input(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.result());
    lines.ForEach([&](const Line& line) { SoftmaxLine(x, y, line, beta, takesLogarithm); });
  });
}

// Computes kL2Norm: scales each line of numbers so that the sum of their squares is 1.
void L2Norm(const Call& call) {
  const Lines lines(call.input().shape, ResolveAxis(call.attributes.axis, call.input().shape));
  WithElements<float, Float16, uint8_t, int8_t>(call.input(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.result());
    lines.ForEach([&](const Line& line) {
      double squares = 0;
      for (int64_t i = line.begin; i < line.end; i += line.stride) squares += double{x[i]} * x[i];
      // A line of zeros stays as it is.
      const double factor = squares > 0 ? 1 / std::sqrt(squares) : 0;
      for (int64_t i = line.begin; i < line.end; i += line.stride) {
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

namespace {

// Normalises x[begin] to x[end - 1]: shifts and scales them so that they have a mean of 0 and a
// variance of 1. Then multiplies each one by its gamma and adds its beta.
template <class T>
void NormaliseGroup(const Call& call, Elements<T> x, int64_t begin, int64_t end) {
  const auto [mean, variance] = MeanAndVariance(x, begin, end);
  const double adjusted = variance + call.attributes.epsilon;
  // Without an epsilon, the variance of equal numbers can be 0. They are normalised to 0.
  const double factor = adjusted > 0 ? 1 / std::sqrt(adjusted) : 0;

  // If there are fewer gammas or betas than elements in the input, they are repeated.
  const Elements<T> gamma(*call.inputs[1]), beta(*call.inputs[2]), y(call.result());
  const int64_t gammaCount = call.inputs[1]->Count(), betaCount = call.inputs[2]->Count();
  for (int64_t i = begin; i < end; ++i) {
    const double normalised = (x[i] - mean) * factor;
    y.Set(i, static_cast<float>(normalised * gamma[i % gammaCount] + beta[i % betaCount]));
  }
}

}  // namespace

// Computes kLayerNorm. The elements of all dimensions from the axis on are normalised together:
// with axis 1, a tensor of 8x32x64 elements has 8 groups of 32x64, which follow one another.
void LayerNorm(const Call& call) {
  const Shape& shape = call.input().shape;
  const int32_t axis = ResolveAxis(call.attributes.axis, shape);
  const int64_t groupSize = shape.Count(axis, shape.rank());
  WithElements<float, Float16>(call.input(), [&](auto x) {
    for (int64_t begin = 0; begin < shape.Count(); begin += groupSize) {
      NormaliseGroup(call, x, begin, begin + groupSize);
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
          // Compute several neighbouring elements of the result at once, in the array `results`.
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
    lines.ForEach([&](const Line& line) {
      int32_t best = 0;
      float greatest = sign * x[line.begin];
      for (int32_t i = 1; i < lines.length; ++i) {
        const float value = sign * x[line.begin + i * line.stride];
        if (value > greatest) {
          greatest = value;
          best = i;
        }
      }
      call.result().As<int32_t>()[line.index] = best;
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

  // `y` gets the greatest elements of each line of `x` along the axis. It can't get more elements
  // than the line has.
  if (y.shape.rank() != x.shape.rank() || y.shape[axis] > x.shape[axis]) return kWrongShapes;

  // Along all other dimensions, both results have the extents of the input.
  Shape resultShape = x.shape;
  resultShape[axis] = y.shape[axis];
  return y.shape == resultShape && indexes.shape == resultShape ? nullptr : kWrongShapes;
}

namespace {

// Sets the first `count` elements of `order` to the indexes of the greatest elements of a line, the
// greatest first. Of equal elements, the one with the lower index comes first. `order` must be as
// long as the line.
template <class T>
void FindGreatest(Elements<T> x, const Line& line, int64_t count, std::vector<int32_t>& order) {
  const auto getElement = [&](int32_t i) { return x[line.begin + i * line.stride]; };
  const auto comesBefore = [&](int32_t a, int32_t b) {
    return getElement(a) > getElement(b) || (getElement(a) == getElement(b) && a < b);
  };
  std::iota(order.begin(), order.end(), 0);
  std::partial_sort(order.begin(), order.begin() + count, order.end(), comesBefore);
}

// Computes kTopK. `x` gives access to the elements of the input, which have the type T.
template <class T>
void FindTopK(const Call& call, Elements<T> x) {
  const int32_t axis = ResolveAxis(call.attributes.axis, call.input().shape);
  const Lines lines(call.input().shape, axis), resultLines(call.result().shape, axis);
  // The extent of the result along `axis` tells how many elements to find: 5 for the five greatest.
  const int64_t count = resultLines.length;

  const Elements<T> y(call.result());
  auto* indexes = call.outputs[1]->As<int32_t>();
  std::vector<int32_t> order(lines.length);
  lines.ForEach([&](const Line& line) {
    FindGreatest(x, line, count, order);
    const int64_t resultBegin = resultLines.GetBegin(line.index);
    for (int64_t i = 0; i < count; ++i) {
      const int64_t resultOffset = resultBegin + i * resultLines.stride;
      y.Set(resultOffset, x[line.begin + order[i] * line.stride]);
      indexes[resultOffset] = order[i];
    }
  });
}

}  // namespace

// Computes kTopK: finds the greatest elements of each line along the axis, and their indexes.
void TopK(const Call& call) {
  WithElements<float, Float16, uint8_t, int8_t>(call.input(), [&](auto x) { FindTopK(call, x); });
}

}  // namespace quiren::kernels
