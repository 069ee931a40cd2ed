// Operations that compute each element of the result from one element of each input.

#include <cstring>
#include <numeric>

#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"
#include "host/kernels/LoopNest.h"

namespace quiren::kernels {
namespace {

// Exp and Tanh approximate std::exp and std::tanh by polynomials. Compilers can turn these into
// vector instructions, which compute them for many numbers at once.

// Returns e to the power of x. Between -87.6 and 88.3 the relative error is at most 5e-6. Below
// that range the result can be 0, and above it infinite.
//
// The result is 2 to the power of x * log2(e). This exponent is split into an integer and a rest,
// and the powers of both are multiplied.
float Exp(float x) {
  // Clamp x, since `exponentBits` below would overflow for lower or higher numbers. At -88 the
  // result is 0, and at 89 it is infinite.
  constexpr float kLog2OfE = 1.442695f;
  const float exponent = std::clamp(x, -88.0f, 89.0f) * kLog2OfE;

  // Round the exponent to an integer by adding a number so large that the sum has no bits for a
  // fraction. For an exponent of 3.3, the sum is kRoundingOffset + 3, and the rest is 0.3.
  const float sum = exponent + kRoundingOffset;
  const float rest = exponent - (sum - kRoundingOffset);  // from -0.5 to 0.5

  // Compute 2 to the power of the integer, by making a float that has the integer as its exponent.
  // The integer is in the lowest bits of `sum`. A float stores its exponent plus kExponentBias, in
  // the bits above its fraction. The shift moves the exponent there, and drops the upper bits of
  // `sum`.
  constexpr uint32_t kExponentBias = 127, kFractionBits = 23;
  const uint32_t exponentBits = std::bit_cast<uint32_t>(sum) + kExponentBias;
  const auto powerOfInteger = std::bit_cast<float>(exponentBits << kFractionBits);

  // Approximate 2 to the power of the rest by a polynomial.
  const float factor =
      (((1.340029e-3f * rest + 9.675893e-3f) * rest + 5.550328e-2f) * rest + 0.2402211f) * rest +
      0.6931472f;
  const float powerOfRest = factor * rest + 1;
  return powerOfInteger * powerOfRest;
}

// Returns the hyperbolic tangent of x, with an error of at most 4e-7. It is approximated by a
// quotient of two polynomials, whose coefficients were fitted to it between the limits.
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

// Calls f(compute), where compute(x) returns the result of `op` for one number: for kNeg, for
// example, -x. f is compiled for each operation, so that its loop over the elements is fast.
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

// Calls f(compute), where compute(a, b) returns the result of `op` for two numbers: for kMaximum,
// for example, the greater one. f is compiled for each operation, so that its loop over the
// elements is fast.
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
        // Int32 elements are read as doubles, and all others as floats. So doubles are integers
        // here, and their quotient is rounded down to an integer.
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

// Sets the first `count` elements of y to f(x[i]...). The compiler can compute many elements at
// once, for two reasons. The attribute inlines all calls. And `y` and `x` are passed by value, so
// their pointers and scales are local variables, which can't change when an element is written.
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

// Returns how many elements to go forward in `operand` for each step along dimension i of the
// result. Returns 0 if `operand` has an extent of 1 along this dimension, or lacks the dimension:
// then each step uses the same element of `operand`.
int64_t BroadcastStride(const Shape& operand, const Shape& result, size_t i) {
  const size_t missing = result.rank() - operand.rank();
  if (i < missing || operand[i - missing] == 1) return 0;
  return operand.Count(i - missing + 1, operand.rank());
}

// The elements of a view from index `begin` on.
template <class View>
struct Row {
  auto operator[](int64_t i) const { return view[begin + i]; }
  template <class Number>
  void Set(int64_t i, Number value) const {
    view.Set(begin + i, value);
  }

  View view;
  int64_t begin;
};

// A number, repeated any number of times.
template <class Number>
struct RepeatedNumber {
  Number operator[](int64_t) const { return number; }

  Number number;
};

// Sets the first `count` elements of y to f(element of a, element of b). If `repeatsA` or
// `repeatsB` is true, uses the first element of that input for all of them.
template <class F, class Result, class Input>
void ComputeRow(F f, int64_t count, const Row<Result>& y, const Row<Input>& a, bool repeatsA,
                const Row<Input>& b, bool repeatsB) {
  const RepeatedNumber firstA{a[0]};
  const RepeatedNumber firstB{b[0]};
  if (repeatsA && repeatsB) return Map(f, count, y, firstA, firstB);
  if (repeatsA) return Map(f, count, y, firstA, b);
  if (repeatsB) return Map(f, count, y, a, firstB);
  Map(f, count, y, a, b);
}

// Returns loops over the elements of the result. Together with each element of the result, they
// visit the element of each input from which it is computed.
LoopNest<3> MakeLoops(const Shape& a, const Shape& b, const Shape& result) {
  LoopNest<3> loops;
  const auto strides = Strides(result);
  for (size_t i = 0; i < result.rank(); ++i) {
    loops.AddLoop(result[i],
                  {BroadcastStride(a, result, i), BroadcastStride(b, result, i), strides[i]});
  }
  return loops;
}

// Sets each element of the result to f(element of a, element of b). Where an input is smaller than
// the result, its elements are repeated. `a` and `b` read the inputs of `call`, and `result` writes
// its result.
template <class Input, class Result, class F>
void Broadcast(const Call& call, Input a, Input b, Result result, F f) {
  const LoopNest<3> loops =
      MakeLoops(call.input().shape, call.inputs[1]->shape, call.result().shape);
  loops.ForEachRow([&](const auto& begin, int64_t count, const auto& strides) {
    const auto [beginA, beginB, beginResult] = begin;
    // An input has a stride of 0 if the whole row uses the same element of it.
    const bool repeatsA = strides[0] == 0, repeatsB = strides[1] == 0;
    ComputeRow(f, count, Row{result, beginResult}, Row{a, beginA}, repeatsA, Row{b, beginB},
               repeatsB);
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

// Computes kMaximum or kMinimum on quantised operands that all have the same scale and zero point.
// Of two numbers, the greater one is also stored as the greater one, so nothing needs to be
// converted.
template <class T>
void PickStoredElements(const Call& call) {
  const StoredElements<T> a(call.input()), b(*call.inputs[1]), result(call.result());
  if (call.op == Op::kMaximum) {
    Broadcast(call, a, b, result, [](T x, T y) { return std::max(x, y); });
  } else {
    Broadcast(call, a, b, result, [](T x, T y) { return std::min(x, y); });
  }
}

}  // namespace

// Returns why an operation on two inputs, such as kAdd or kLess, can't be computed on these
// operands, or nullptr if it can.
const char* CheckBinary(const Call& call) {
  const Tensor& y = call.result();

  // Both inputs have the same type. The result has it, too, unless the operation tells true or
  // false.
  const Type type = call.input().type;
  const Type resultType = IsComparison(call.op) ? Type::kBool : type;
  if (call.inputs[1]->type != type || y.type != resultType) return kWrongTypes;
  const bool canCompute =
      IsReal(type) || type == Type::kInt32 || (type == Type::kBool && IsComparison(call.op));
  if (!canCompute) return kWrongTypes;

  // Along each dimension, an input has the extent of the result, or one element that is repeated.
  for (const Tensor* input : call.inputs) {
    const Shape& shape = input->shape;
    if (shape.rank() > y.shape.rank()) return kWrongShapes;
    const size_t missing = y.shape.rank() - shape.rank();  // the input may lack outer dimensions
    for (size_t i = 0; i < shape.rank(); ++i) {
      if (shape[i] != 1 && shape[i] != y.shape[missing + i]) return kWrongShapes;
    }
  }
  return nullptr;
}

namespace {

// Sets each element of the result to f(a, b), for the elements a and b of both inputs. The result
// is of Type::kBool if f returns a bool, and otherwise has the type of the inputs.
template <class F>
void ComputeBinary(const Call& call, F f) {
  constexpr bool returnsBool = std::is_same_v<std::invoke_result_t<F, float, float>, bool>;
  WithElements<float, Float16, int32_t, uint8_t, int8_t, Truth>(
      call.input(), [&]<class T>(Elements<T> a) {
        const Elements<T> b(*call.inputs[1]);
        using Result = std::conditional_t<returnsBool, Truth, T>;
        Broadcast(call, a, b, Elements<Result>(call.result()), f);
      });
}

}  // namespace

// Computes an operation on two inputs, such as kAdd or kLess, element by element.
void Binary(const Call& call) {
  const Tensor &a = call.input(), &b = *call.inputs[1], &y = call.result();

  // kMaximum and kMinimum only pick one of two elements. If all operands are quantised in the same
  // way, they needn't convert the elements to floats, which is faster.
  const bool picksAnInput = call.op == Op::kMaximum || call.op == Op::kMinimum;
  const bool areStoredAlike = SameQuantisation(a, b) && SameQuantisation(a, y);
  if (picksAnInput && areStoredAlike) {
    if (a.type == Type::kUInt8) return PickStoredElements<uint8_t>(call);
    if (a.type == Type::kInt8) return PickStoredElements<int8_t>(call);
  }

  // WithBinary finds the function that computes the operation for two numbers.
  WithBinary(call.op, call.attributes, [&](auto compute) { ComputeBinary(call, compute); });
}

// Returns why an operation on one input, such as kRelu, can't be computed on these operands, or
// nullptr if it can.
const char* CheckUnary(const Call& call) {
  if (call.input().shape != call.result().shape) return kWrongShapes;
  const Type from = call.input().type, to = call.result().type;
  if (from != to && call.op != Op::kConvert) return kWrongTypes;
  if (from == Type::kBool && call.op == Op::kLogicalNot) return nullptr;
  return IsReal(from) && IsReal(to) ? nullptr : kWrongTypes;
}

namespace {

// Writes numbers to all elements of y, which stores them by its own type, scale and zero point.
template <class Numbers>
void StoreNumbers(const Numbers& numbers, const Tensor& y) {
  const auto keepNumber = [](float number) { return number; };
  WithElements<float, Float16, uint8_t, int8_t>(
      y, [&](auto elements) { Map(keepNumber, y.Count(), elements, numbers); });
}

// Computes kConvert: copies all numbers of x to y, which can have another type, scale and zero
// point.
void ConvertNumbers(const Tensor& x, const Tensor& y) {
  // Between single and half precision, Float16 converts many elements at once.
  const int64_t count = y.Count();
  if (x.type == Type::kFloat32 && y.type == Type::kFloat16) {
    return Float16::FromFloats(x.As<float>(), y.As<uint16_t>(), count);
  }
  if (x.type == Type::kFloat16 && y.type == Type::kFloat32) {
    return Float16::ToFloats(x.As<uint16_t>(), y.As<float>(), count);
  }

  // Read each element of x as the number that it stands for, by the scale and zero point of x.
  // StoreNumbers then stores it by those of y.
  WithElements<float, Float16, uint8_t, int8_t>(x, [&](auto numbers) { StoreNumbers(numbers, y); });
}

// Sets each element of y to f(element of x). Both tensors have the same type.
template <class F>
void ComputeUnary(F f, const Tensor& x, const Tensor& y) {
  WithElements<float, Float16, uint8_t, int8_t, Truth>(
      x, [&]<class T>(Elements<T> in) { Map(f, y.Count(), Elements<T>(y), in); });
}

}  // namespace

// Computes an operation on one input, element by element.
void Unary(const Call& call) {
  const Tensor &x = call.input(), &y = call.result();

  // An 8-bit element can only have 256 values. If a tensor has more elements than that, it is
  // faster to compute the operation once for each value.
  if (IsEightBit(x.type) && IsEightBit(y.type) && y.Count() > kByteValues) {
    const ByteTable table = MakeByteTable(call.op, call.attributes, x, y);
    return ReplaceBytes(table.data(), x, y);
  }

  // Only kConvert can have a result of another type than the input.
  if (call.op == Op::kConvert) return ConvertNumbers(x, y);

  // WithUnary finds the function that computes the operation for one number.
  WithUnary(call.op, call.attributes, [&](auto compute) { ComputeUnary(compute, x, y); });
}

const char* CheckCast(const Call& call) {
  return call.input().shape != call.result().shape ? kWrongShapes : nullptr;
}

namespace {

// Calls f with the elements of a tensor as they are stored, without their scale and zero point.
template <class F>
void WithStoredNumbers(Tensor tensor, F f) {
  tensor.scale = 1;
  tensor.zeroPoint = 0;
  WithElements<float, Float16, int32_t, int16_t, uint8_t, int8_t, Truth>(tensor, f);
}

// Copies `count` numbers from x to y. If y has integers, the numbers lose their fractions and
// are clamped to the range of its type.
template <class X, class T>
void CopyNumbers(X x, Elements<T> y, int64_t count) {
  for (int64_t i = 0; i < count; ++i) {
    y.Set(i, std::is_integral_v<T> ? std::trunc(x[i]) : x[i]);
  }
}

}  // namespace

// Computes kCast: converts the stored numbers to another type, without regard to scales and zero
// points.
void Cast(const Call& call) {
  const Tensor &input = call.input(), &result = call.result();

  // Between equal types, and between 8-bit types, copy the bytes as they are. So an unsigned 255
  // becomes a signed -1.
  if (input.type == result.type || (IsEightBit(input.type) && IsEightBit(result.type))) {
    std::memmove(result.data, input.data, input.Bytes());
    return;
  }

  // Otherwise, convert each number. WithStoredNumbers finds the type of a tensor's elements, so
  // that CopyNumbers is compiled for each pair of types.
  WithStoredNumbers(input, [&](auto x) {
    WithStoredNumbers(result, [&](auto y) { CopyNumbers(x, y, result.Count()); });
  });
}

const char* CheckSelect(const Call& call) {
  const Tensor& y = call.result();
  if (call.input().type != Type::kBool || y.type == Type::kInt16) return kWrongTypes;
  if (call.inputs[1]->type != y.type || call.inputs[2]->type != y.type) return kWrongTypes;
  const auto fits = [&](const Tensor* input) { return input->shape == y.shape; };
  return std::ranges::all_of(call.inputs, fits) ? nullptr : kWrongShapes;
}

// Computes kSelect: takes each element from the second input if that of the first one is true, and
// otherwise from the third input.
void Select(const Call& call) {
  const Elements<Truth> condition(call.input());
  WithElements<float, Float16, int32_t, uint8_t, int8_t, Truth>(
      call.result(), [&]<class T>(Elements<T> y) {
        const Elements<T> a(*call.inputs[1]), b(*call.inputs[2]);
        const auto choose = [](float isFirst, auto first, auto second) {
          return isFirst != 0 ? first : second;
        };
        Map(choose, call.result().Count(), y, condition, a, b);
      });
}

const char* CheckLookup(const Call& call) {
  const Tensor& table = *call.inputs[1];
  if (!IsEightBit(call.input().type) || !IsEightBit(table.type) ||
      call.result().type != table.type) {
    return kWrongTypes;
  }
  return call.input().shape != call.result().shape || table.Count() != kByteValues ? kWrongShapes
                                                                                   : nullptr;
}

void Lookup(const Call& call) {
  ReplaceBytes(call.inputs[1]->As<uint8_t>(), call.input(), call.result());
}

// Computes an operation on one input for every value that an 8-bit element can have. x and y only
// tell the types, scales and zero points of input and result. Their data aren't used.
ByteTable MakeByteTable(Op op, const Attributes& attributes, const Tensor& x, const Tensor& y) {
  ByteTable values, results;
  std::iota(values.begin(), values.end(), uint8_t{0});

  // Make `from`, a tensor like x that holds each of the 256 possible bytes once, and `to`, a tensor
  // like y for the results.
  Tensor from = x, to = y;
  from.shape = to.shape = {kByteValues};
  from.data = values.data();
  to.data = results.data();

  // Unary calls MakeByteTable for 8-bit tensors with more than kByteValues elements. `from` and
  // `to` have exactly kByteValues, so there is no endless recursion.
  const Tensor* const inputs[] = {&from};
  const Tensor* const outputs[] = {&to};
  Unary({op, attributes, inputs, outputs});
  return results;
}

}  // namespace quiren::kernels
