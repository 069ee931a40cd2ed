// Operations that compute each element of the result from one element of each input.

#include <cstring>
#include <numeric>

#include "host/kernels/Box.h"
#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

// Exp and Tanh approximate std::exp and std::tanh by polynomials. Unlike those, compilers can
// compute them for many numbers at once.

// Returns e to the power of x, with a relative error of at most 5e-6.
float Exp(float x) {
  // That is 2 to the power of x * log2(e). Outside these limits the result is 0 or infinite.
  constexpr float kLog2OfE = 1.442695f;
  const float exponent = std::clamp(x, -88.0f, 89.0f) * kLog2OfE;

  // The integer part of the exponent goes into the exponent bits of a float. kRoundingOffset leaves
  // it in the lowest bits of `shifted`.
  constexpr uint32_t kExponentBias = 127, kFractionBits = 23;
  const float shifted = exponent + kRoundingOffset;
  const float powerOfInteger =
      std::bit_cast<float>((std::bit_cast<uint32_t>(shifted) + kExponentBias) << kFractionBits);

  // For the rest, from -0.5 to 0.5, a polynomial is close enough to 2 to the power of it.
  const float rest = exponent - (shifted - kRoundingOffset);
  const float factor =
      (((1.340029e-3f * rest + 9.675893e-3f) * rest + 5.550328e-2f) * rest + 0.2402211f) * rest +
      0.6931472f;
  return powerOfInteger * (factor * rest + 1);
}

// Returns the hyperbolic tangent of x, with an error of at most 4e-7.
float Tanh(float x) {
  constexpr float kLimit = 7.9778f;  // from here on the result is 1
  x = std::clamp(x, -kLimit, kLimit);
  const float square = x * x;
  const float numerator =
      (((1.5230533e-8f * square + 2.1894743e-5f) * square + 3.571603e-3f) * square + 0.13444503f) *
          square +
      1;
  const float denominator =
      (((8.522493e-7f * square + 3.4113e-4f) * square + 2.616446e-2f) * square + 0.4677783f) *
          square +
      1;
  return x * numerator / denominator;
}

// Calls f with a function of one number that computes the operation.
template <class F>
void WithUnary(Op op, const Attributes& attributes, F&& f) {
  switch (op) {
    case Op::kRelu:
      return f([](float x) { return std::max(x, 0.0f); });
    case Op::kRelu1:
      return f([](float x) { return std::clamp(x, -1.0f, 1.0f); });
    case Op::kRelu6:
      return f([](float x) { return std::clamp(x, 0.0f, 6.0f); });
    case Op::kSigmoid:
      return f([](float x) { return 1 / (1 + Exp(-x)); });
    case Op::kTanh:
      return f([](float x) { return Tanh(x); });
    case Op::kElu:
      return f([a = attributes.alpha](float x) { return x < 0 ? a * std::expm1(x) : x; });
    case Op::kHardSwish:
      return f([](float x) { return x * std::clamp(x + 3, 0.0f, 6.0f) / 6; });
    case Op::kAbs:
      return f([](float x) { return std::abs(x); });
    case Op::kNeg:
      return f([](float x) { return -x; });
    case Op::kSqrt:
      return f([](float x) { return std::sqrt(x); });
    case Op::kRsqrt:
      return f([](float x) { return 1 / std::sqrt(x); });
    case Op::kFloor:
      return f([](float x) { return std::floor(x); });
    case Op::kExp:
      return f([](float x) { return std::exp(x); });
    case Op::kRecip:
      return f([](float x) { return 1 / x; });
    case Op::kLogicalNot:
      return f([](float x) -> float { return x == 0; });
    default:
      return f([](float x) { return x; });
  }
}

// Calls f with a function of two numbers that computes the operation.
template <class F>
void WithBinary(Op op, const Attributes& attributes, F&& f) {
  const auto clamped = [&](auto compute) {
    f([compute, low = attributes.low, high = attributes.high](auto a, auto b) {
      using Number = decltype(a);
      return std::min<Number>(std::max<Number>(compute(a, b), low), high);
    });
  };
  switch (op) {
    case Op::kAdd:
      return clamped([](auto a, auto b) { return a + b; });
    case Op::kSub:
      return clamped([](auto a, auto b) { return a - b; });
    case Op::kMul:
      return clamped([](auto a, auto b) { return a * b; });
    case Op::kDiv:
      return clamped([](auto a, auto b) {
        // Only Int32 elements are read as doubles. Their quotient is rounded down to an integer.
        constexpr bool isInteger = std::is_same_v<decltype(a), double>;
        return isInteger ? std::floor(a / b) : a / b;
      });
    case Op::kAbsoluteDifference:
      return clamped([](auto a, auto b) { return std::abs(a - b); });
    case Op::kMaximum:
      return f([](auto a, auto b) { return std::max(a, b); });
    case Op::kMinimum:
      return f([](auto a, auto b) { return std::min(a, b); });
    case Op::kPRelu:
      return f([](auto a, auto b) { return a < 0 ? a * b : a; });
    case Op::kEqual:
      return f([](auto a, auto b) { return a == b; });
    case Op::kNotEqual:
      return f([](auto a, auto b) { return a != b; });
    case Op::kLess:
      return f([](auto a, auto b) { return a < b; });
    case Op::kLessEqual:
      return f([](auto a, auto b) { return a <= b; });
    case Op::kGreater:
      return f([](auto a, auto b) { return a > b; });
    case Op::kGreaterEqual:
      return f([](auto a, auto b) { return a >= b; });
    case Op::kLogicalAnd:
      return f([](auto a, auto b) { return a != 0 && b != 0; });
    default:
      return f([](auto a, auto b) { return a != 0 || b != 0; });
  }
}

bool IsComparison(Op op) { return op >= Op::kEqual && op <= Op::kLogicalOr; }

// Sets the first `count` elements of y to f(x[i]...). The compiler can compute many of them at once
// for two reasons: everything is inlined, and `y` and `x` are copies, which the function can't
// change by writing an element.
template <class F, class Y, class... X>
__attribute__((flatten)) void Map(F f, int64_t count, Y y, X... x) {
  for (int64_t i = 0; i < count; ++i) y.Set(i, f(x[i]...));
}

// Sets each byte of y to table[byte of x]. The table has 256 entries.
void ReplaceBytes(const uint8_t* table, const Tensor& x, const Tensor& y) {
  const auto* bytes = x.As<uint8_t>();
  std::transform(bytes, bytes + x.Count(), y.As<uint8_t>(),
                 [=](uint8_t byte) { return table[byte]; });
}

// Returns how far apart the elements of `operand` lie that belong to neighbours along dimension i
// of the result. That is 0 if the operand repeats the same element.
int64_t BroadcastStride(const Shape& operand, const Shape& result, size_t i) {
  const size_t missing = result.rank() - operand.rank();
  if (i < missing || operand[i - missing] == 1) return 0;
  return operand.Count(i - missing + 1, operand.rank());
}

// Sets each element of the result to f(a, b), with the elements of both inputs that belong to it.
// The inputs have elements of type T and the result of type R. A View<T> is made from a tensor, and
// reads and writes its elements, as Elements<T> does.
template <template <class> class View, class T, class R, class F>
void Broadcast(const Call& call, F f) {
  const Shape& shape = call.y().shape;
  const auto strides = Strides(shape);
  Box<3> box;
  for (size_t i = 0; i < shape.rank(); ++i) {
    box.Add(shape[i], {BroadcastStride(call.x().shape, shape, i),
                       BroadcastStride(call.inputs[1]->shape, shape, i), strides[i]});
  }
  const View<T> a(call.x()), b(*call.inputs[1]);
  const View<R> y(call.y());
  box.ForEachRow([&](const auto& begin, int64_t count, const auto& step) {
    // Along a row, an input either goes on by one element or repeats the same one. There is a loop
    // for each case: the compiler computes many elements at once if it knows the steps.
    const auto run = [=](auto stepA, auto stepB) {
      for (int64_t i = 0; i < count; ++i) {
        y.Set(begin[2] + i, f(a[begin[0] + i * stepA], b[begin[1] + i * stepB]));
      }
    };
    using Next = std::integral_constant<int64_t, 1>;
    using Same = std::integral_constant<int64_t, 0>;
    if (step[0] == 0) return step[1] == 0 ? run(Same(), Same()) : run(Same(), Next());
    return step[1] == 0 ? run(Next(), Same()) : run(Next(), Next());
  });
}

// Reads and writes elements as they are stored, without regard to scale and zero point.
template <class T>
struct StoredElements {
  explicit StoredElements(const Tensor& tensor) : data(tensor.As<T>()) {}
  T operator[](int64_t i) const { return data[i]; }
  void Set(int64_t i, T value) const { data[i] = value; }

  T* data;
};

// Computes kMaximum or kMinimum on operands that all have one scale and zero point. There the
// greater number is also stored as the greater one, so nothing needs to be converted.
template <class T>
void PickStoredElements(const Call& call) {
  if (call.op == Op::kMaximum) {
    Broadcast<StoredElements, T, T>(call, [](T a, T b) { return std::max(a, b); });
  } else {
    Broadcast<StoredElements, T, T>(call, [](T a, T b) { return std::min(a, b); });
  }
}

}  // namespace

const char* CheckBinary(const Call& call) {
  const Tensor& y = call.y();
  const Type type = call.x().type;
  if (call.inputs[1]->type != type) return kWrongTypes;
  if (y.type != (IsComparison(call.op) ? Type::kBool : type)) return kWrongTypes;
  if (!IsReal(type) && type != Type::kInt32 && !(type == Type::kBool && IsComparison(call.op))) {
    return kWrongTypes;
  }
  for (const Tensor* input : call.inputs) {
    const Shape& shape = input->shape;
    if (shape.rank() > y.shape.rank()) return kWrongShapes;
    for (size_t i = 0; i < shape.rank(); ++i) {
      const int32_t extent = y.shape[y.shape.rank() - shape.rank() + i];
      if (shape[i] != 1 && shape[i] != extent) return kWrongShapes;
    }
  }
  return nullptr;
}

void Binary(const Call& call) {
  const bool picks = call.op == Op::kMaximum || call.op == Op::kMinimum;
  if (picks && IsEightBit(call.x().type) && SameQuantisation(call.x(), *call.inputs[1]) &&
      SameQuantisation(call.x(), call.y())) {
    return call.x().type == Type::kUInt8 ? PickStoredElements<uint8_t>(call)
                                         : PickStoredElements<int8_t>(call);
  }
  WithBinary(call.op, call.attributes, [&]<class F>(F f) {
    constexpr bool returnsTruth = std::is_same_v<std::invoke_result_t<F, float, float>, bool>;
    if constexpr (returnsTruth) {
      WithElements<float, Float16, int32_t, uint8_t, int8_t, Truth>(
          call.x(), [&]<class T>(Elements<T>) { Broadcast<Elements, T, Truth>(call, f); });
    } else {
      WithElements<float, Float16, int32_t, uint8_t, int8_t>(
          call.x(), [&]<class T>(Elements<T>) { Broadcast<Elements, T, T>(call, f); });
    }
  });
}

const char* CheckUnary(const Call& call) {
  if (call.x().shape != call.y().shape) return kWrongShapes;
  const Type from = call.x().type, to = call.y().type;
  if (from != to && call.op != Op::kConvert) return kWrongTypes;
  if (from == Type::kBool && call.op == Op::kLogicalNot) return nullptr;
  return IsReal(from) && IsReal(to) ? nullptr : kWrongTypes;
}

void Unary(const Call& call) {
  const Tensor& x = call.x();
  const Tensor& y = call.y();
  const int64_t count = y.Count();
  // With more elements than a byte has values, it is faster to compute each value once.
  if (IsEightBit(x.type) && IsEightBit(y.type) && count > kByteValues) {
    return ReplaceBytes(MakeByteTable(call.op, call.attributes, x, y).data(), x, y);
  }
  if (x.type == Type::kFloat32 && y.type == Type::kFloat16) {
    return Float16::FromFloats(x.As<float>(), y.As<uint16_t>(), count);
  }
  if (x.type == Type::kFloat16 && y.type == Type::kFloat32) {
    return Float16::ToFloats(x.As<uint16_t>(), y.As<float>(), count);
  }
  if (call.op == Op::kConvert) {
    WithElements<float, Float16, uint8_t, int8_t>(x, [&](auto in) {
      WithElements<float, Float16, uint8_t, int8_t>(
          y, [&](auto out) { Map([](float number) { return number; }, count, out, in); });
    });
    return;
  }
  WithUnary(call.op, call.attributes, [&](auto f) {
    WithElements<float, Float16, uint8_t, int8_t, Truth>(
        x, [&]<class T>(Elements<T> in) { Map(f, count, Elements<T>(y), in); });
  });
}

const char* CheckCast(const Call& call) {
  return call.x().shape != call.y().shape ? kWrongShapes : nullptr;
}

void Cast(const Call& call) {
  // Bytes are copied even if only one of the types has a sign: 255 becomes -1. Some
  // accelerators do the same: they only read the memory as another type.
  const Type from = call.x().type, to = call.y().type;
  if (from == to || (IsEightBit(from) && IsEightBit(to))) {
    std::memmove(call.y().data, call.x().data, call.x().Bytes());
    return;
  }
  const auto withStoredNumbers = [](Tensor tensor, auto f) {
    tensor.scale = 1;
    tensor.zeroPoint = 0;
    WithElements<float, Float16, int32_t, int16_t, uint8_t, int8_t, Truth>(tensor, f);
  };
  withStoredNumbers(call.x(), [&](auto x) {
    withStoredNumbers(call.y(), [&]<class T>(Elements<T> y) {
      for (int64_t i = 0; i < call.y().Count(); ++i) {
        y.Set(i, std::is_integral_v<T> ? std::trunc(x[i]) : x[i]);
      }
    });
  });
}

const char* CheckSelect(const Call& call) {
  const Tensor& y = call.y();
  if (call.x().type != Type::kBool || y.type == Type::kInt16) return kWrongTypes;
  if (call.inputs[1]->type != y.type || call.inputs[2]->type != y.type) return kWrongTypes;
  const auto fits = [&](const Tensor* input) { return input->shape == y.shape; };
  return std::ranges::all_of(call.inputs, fits) ? nullptr : kWrongShapes;
}

void Select(const Call& call) {
  const Elements<Truth> condition(call.x());
  WithElements<float, Float16, int32_t, uint8_t, int8_t, Truth>(
      call.y(), [&]<class T>(Elements<T> y) {
        const Elements<T> a(*call.inputs[1]), b(*call.inputs[2]);
        const auto choose = [](float isFirst, auto first, auto second) {
          return isFirst != 0 ? first : second;
        };
        Map(choose, call.y().Count(), y, condition, a, b);
      });
}

const char* CheckLookup(const Call& call) {
  const Tensor& table = *call.inputs[1];
  if (!IsEightBit(call.x().type) || !IsEightBit(table.type) || call.y().type != table.type) {
    return kWrongTypes;
  }
  return call.x().shape != call.y().shape || table.Count() != kByteValues ? kWrongShapes : nullptr;
}

void Lookup(const Call& call) { ReplaceBytes(call.inputs[1]->As<uint8_t>(), call.x(), call.y()); }

ByteTable MakeByteTable(Op op, const Attributes& attributes, const Tensor& x, const Tensor& y) {
  // Compute the operation on a tensor that holds every byte once.
  ByteTable values, table;
  std::iota(values.begin(), values.end(), uint8_t{0});
  Tensor from = x, to = y;
  from.shape = to.shape = {static_cast<int32_t>(values.size())};
  from.data = values.data();
  to.data = table.data();
  const Tensor* const in[] = {&from};
  const Tensor* const out[] = {&to};
  Unary({op, attributes, in, out});
  return table;
}

}  // namespace quiren::kernels
