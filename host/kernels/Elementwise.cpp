#include <cstring>
#include <numeric>

#if defined(__x86_64__)
#include <immintrin.h>
#endif

#include "host/kernels/Call.h"
#include "host/kernels/Map.h"

namespace quiren::kernels {
namespace {

// Calls f with the operation as a function of one number.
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
      return f([](float x) { return 1 / (1 + std::exp(-x)); });
    case Op::kTanh:
      return f([](float x) { return std::tanh(x); });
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

// Calls f with the operation as a function of two numbers.
template <class F>
void WithBinary(Op op, const Attributes& attributes, F&& f) {
  const auto clamped = [&](auto g) {
    f([g, low = attributes.low, high = attributes.high](auto a, auto b) {
      using Number = decltype(a);
      return std::min<Number>(std::max<Number>(g(a, b), low), high);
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
        // Int32 elements are read as doubles, and are divided down to the next whole number.
        constexpr bool isWhole = std::is_same_v<decltype(a), double>;
        return isWhole ? std::floor(a / b) : a / b;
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

// Of two numbers with one scale the larger one is the larger one as it is stored.
template <class T>
struct Stored {
  explicit Stored(const Tensor& tensor) : data(tensor.As<T>()) {}
  T operator[](int64_t i) const { return data[i]; }
  void Set(int64_t i, T value) const { data[i] = value; }

  T* data;
};
template <class T>
void PickStored(const Call& call) {
  if (call.op == Op::kMaximum) {
    Broadcast<Stored, T, T>(call, [](T a, T b) { return std::max(a, b); });
  } else {
    Broadcast<Stored, T, T>(call, [](T a, T b) { return std::min(a, b); });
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
    return call.x().type == Type::kUInt8 ? PickStored<uint8_t>(call) : PickStored<int8_t>(call);
  }
  WithBinary(call.op, call.attributes, [&]<class F>(F f) {
    constexpr bool compares = std::is_same_v<std::invoke_result_t<F, float, float>, bool>;
    if constexpr (compares) {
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
  if (IsEightBit(x.type) && IsEightBit(y.type) && count > 256) {
    const ByteTable table = MakeByteTable(call.op, call.attributes, x, y);
    return Translate(table.data(), x.As<uint8_t>(), y.As<uint8_t>(), count);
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
    WithElements<float, Float16, uint8_t, int8_t, Truth>(x, [&]<class T>(Elements<T> in) {
      const Elements<T> out(y);
      for (int64_t i = 0; i < count; ++i) out.Set(i, f(in[i]));
    });
  });
}

const char* CheckCast(const Call& call) {
  return call.x().shape != call.y().shape ? kWrongShapes : nullptr;
}

void Cast(const Call& call) {
  if (call.x().type == call.y().type) {
    std::memmove(call.y().data, call.x().data, call.x().Bytes());
    return;
  }
  const auto withStored = [](Tensor tensor, auto f) {
    tensor.scale = 1;
    tensor.zeroPoint = 0;
    WithElements<float, Float16, int32_t, int16_t, uint8_t, int8_t, Truth>(tensor, f);
  };
  withStored(call.x(), [&](auto x) {
    withStored(call.y(), [&]<class T>(Elements<T> y) {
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
  return call.x().shape != call.y().shape || table.Count() != 256 ? kWrongShapes : nullptr;
}

void Lookup(const Call& call) {
  Translate(call.inputs[1]->As<uint8_t>(), call.x().As<uint8_t>(), call.y().As<uint8_t>(),
            call.x().Count());
}

#if defined(__x86_64__)
// Four registers hold the table.
__attribute__((target("avx512bw,avx512vbmi"))) static void TranslateInRegisters(
    const uint8_t* table, const uint8_t* x, uint8_t* y, int64_t count) {
  __m512i parts[4];
  for (int i = 0; i < 4; ++i) parts[i] = _mm512_loadu_si512(table + i * 64);
  for (int64_t i = 0; i < count; i += 64) {
    const __mmask64 mask = ~uint64_t{0} >> std::max<int64_t>(64 - (count - i), 0);
    const __m512i bytes = _mm512_maskz_loadu_epi8(mask, x + i);
    const __m512i low = _mm512_permutex2var_epi8(parts[0], bytes, parts[1]);
    const __m512i high = _mm512_permutex2var_epi8(parts[2], bytes, parts[3]);
    _mm512_mask_storeu_epi8(y + i, mask,
                            _mm512_mask_blend_epi8(_mm512_movepi8_mask(bytes), low, high));
  }
}
#endif

void Translate(const uint8_t* table, const uint8_t* x, uint8_t* y, int64_t count) {
#if defined(__x86_64__)
  if (__builtin_cpu_supports("avx512vbmi")) return TranslateInRegisters(table, x, y, count);
#endif
  for (int64_t i = 0; i < count; ++i) y[i] = table[x[i]];
}

ByteTable MakeByteTable(Op op, const Attributes& attributes, const Tensor& x, const Tensor& y) {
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
