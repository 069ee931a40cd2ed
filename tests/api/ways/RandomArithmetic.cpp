/*
 * Holds a table of random operations that work on elements, convert types, reduce or normalise,
 * and the functions that add them to a draft. A function gets the index `x` of an existing
 * operand, adds the further inputs that the operation needs, and then the operation with its
 * results. It also works out the range of the results from that of the inputs, so that later
 * operations can build on it. The functions count on `x` meeting the needs in its row, such as
 * positive numbers for a square root. Those for reductions may return without adding anything.
 */
#include <algorithm>
#include <cmath>

#include "tests/api/ways/RandomOperations.h"

namespace quiren::test {
namespace {

// ---- Operations on each element

// Adds an operation with a single input, whose result has numbers within `range`.
void AddFunction(Draft& draft, uint32_t x, Range range) {
  draft.Add({x}, {draft.Computed(x, draft[x].dims, range)});
}

// Adds a function whose results grow with its input.
void AddGrowingFunction(Draft& draft, uint32_t x, float (*function)(float)) {
  // The ends of the range map to the ends of the result only if `function` never falls. Rectify
  // turns -2 to 3 into 0 to 3.
  AddFunction(draft, x, {function(draft[x].low), function(draft[x].high)});
}

float Rectify(float number) { return std::max(number, 0.0f); }

void AddAbs(Draft& draft, uint32_t x) { AddFunction(draft, x, {0, draft[x].GetLargest()}); }

// The ends trade places: -1 to 3 becomes -3 to 1.
void AddNeg(Draft& draft, uint32_t x) { AddFunction(draft, x, {-draft[x].high, -draft[x].low}); }

void AddSquare(Draft& draft, uint32_t x) {
  const float largest = draft[x].GetLargest();
  AddFunction(draft, x, {0, largest * largest});
}

void AddRSqrt(Draft& draft, uint32_t x) {
  // The result falls as the input grows, so the ends trade places. The lower end must be above 0.
  // From 0.25 to 32, the results lie between about 0.18 and 2.
  AddFunction(draft, x, {1 / std::sqrt(draft[x].high), 1 / std::sqrt(draft[x].low)});
}

void AddHardSwish(Draft& draft, uint32_t x) {
  // The function is x * min(max(x + 3, 0), 6) / 6, so -1.5 gives -1.5 * 1.5 / 6. It doesn't exceed
  // a positive x, so the upper end is that of the input.
  constexpr float kLeast = -0.375f;  // the result for -1.5
  AddFunction(draft, x, {kLeast, Rectify(draft[x].high)});
}

void AddElu(Draft& draft, uint32_t x) {
  const float alpha = draft.Choose({1.0f, 0.5f, 2.0f});
  const uint32_t alphaInput = draft.AddFloat(alpha, x);
  // Negative numbers approach -alpha, and positive ones pass unchanged.
  draft.Add({x, alphaInput}, {draft.Computed(x, draft[x].dims, {-alpha, Rectify(draft[x].high)})});
}

void AddPRelu(Draft& draft, uint32_t x) {
  const uint32_t slope =
      draft.IsOneIn(2)
          ? draft.AddConstant(Draft::Exact(draft[x].type, {draft[x].dims.back()}, {0, 1}))
          : draft.PickSecond(x, Range{-1, 1});
  // A slope is meant to be at most 1 in magnitude, so no result is larger than its input.
  const float largest = draft[x].GetLargest();
  draft.Add({x, slope}, {draft.Computed(x, draft[x].dims, {-largest, largest})});
}

void AddPower(Draft& draft, uint32_t x) {
  const float power = draft.Choose({0.5f, 1.0f, 2.0f, 2.0f, 3.0f});
  const uint32_t exponent = draft.AddConstant(draft[x].type, {1}, std::vector{power});
  // Powers grow for positive bases and exponents, so the ends suffice. The table asks for 0.25 to
  // 8, and an exponent of 3 then gives up to 512.
  const Range range = {std::pow(draft[x].low, power), std::pow(draft[x].high, power)};
  draft.Add({x, exponent}, {draft.Computed(x, draft[x].dims, range)});
}

// ---- Operations on two tensors

// Returns the dimensions of a result. The last dimensions of the operands belong together, and one
// of 1 is repeated.
Extents Combine(Extents dims, Extents others) {
  if (dims.size() < others.size()) std::swap(dims, others);
  // Counts from the last dimension, so 2x3x1 and 5 give 2x3x5. Extents are taken to be equal or 1,
  // so the larger one is that of the result.
  for (size_t i = 1; i <= others.size(); ++i) {
    uint32_t& extent = dims[dims.size() - i];
    extent = std::max(extent, others[others.size() - i]);
  }
  return dims;
}

// Returns a tensor that has more elements than `x` where `x` has dimensions of 1.
uint32_t AddLargerSecond(Draft& draft, uint32_t x) {
  DraftOperand second = Draft::Exact(draft[x].type, draft[x].dims, {-1, 2});
  for (uint32_t& extent : second.dims) {
    // Here `x` is the operand that gets repeated. If it has no dimension of 1, the second tensor
    // just has the same dimensions.
    if (extent == 1) extent = draft.DrawExtent();
  }
  return draft.AddTensor(std::move(second));
}

// Adds an operation on two tensors, in either order. `combine` returns the range of its results.
void AddCombination(Draft& draft, uint32_t x, Range (*combine)(Range, Range), bool canFuse) {
  std::vector<uint32_t> inputs = {
      x, draft.IsOneIn(8) ? AddLargerSecond(draft, x) : draft.PickSecond(x)};
  if (draft.IsOneIn(3)) std::swap(inputs[0], inputs[1]);
  const DraftOperand &a = draft[inputs[0]], &b = draft[inputs[1]];
  Range range = combine(a.GetRange(), b.GetRange());
  if (canFuse) {
    const bool isInteger = draft[x].type == QUIREN_TENSOR_INT32;  // which no activation takes
    inputs.push_back(isInteger ? draft.AddInt(QUIREN_FUSED_NONE) : draft.AddFuseCode(range));
  }
  draft.Add(inputs, {draft.Computed(x, Combine(a.dims, b.dims), range)});
}

Range Add(Range a, Range b) { return {a.low + b.low, a.high + b.high}; }
// Takes opposite ends: 0 to 1 minus -1 to 2 gives -2 to 2.
Range Subtract(Range a, Range b) { return {a.low - b.high, a.high - b.low}; }
Range GetMaximum(Range a, Range b) { return {std::max(a.low, b.low), std::max(a.high, b.high)}; }
Range GetMinimum(Range a, Range b) { return {std::min(a.low, b.low), std::min(a.high, b.high)}; }

Range Multiply(Range a, Range b) {
  // Signs decide which ends give the extremes, so all four products are compared. -2 to 3 times -1
  // to 4 gives 2, -8, -3 and 12, so -8 to 12. With a list, std::minmax returns values and not
  // references.
  const auto [low, high] =
      std::minmax({a.low * b.low, a.low * b.high, a.high * b.low, a.high * b.high});
  return {low, high};
}

Range SquareDifference(Range a, Range b) {
  const float largest = Subtract(a, b).GetLargest();
  return {0, largest * largest};
}

void AddDivision(Draft& draft, uint32_t x) {
  // The range stays away from 0. Division then is a multiplication by reciprocals: 0.5 to 4
  // becomes 0.25 to 2, with the ends swapped.
  const uint32_t divisor = draft.PickSecond(x, Range{0.5f, 4});
  const Range by = draft[divisor].GetRange();
  Range range = Multiply(draft[x].GetRange(), {1 / by.high, 1 / by.low});
  const uint32_t fuseCode = draft.AddFuseCode(range);
  draft.Add({x, divisor, fuseCode}, {draft.Computed(x, draft[x].dims, range)});
}

// Adds an operation on two tensors whose result has truth values.
void AddComparison(Draft& draft, uint32_t x) {
  std::vector<uint32_t> inputs = {x, draft.PickExactSecond(x)};
  if (draft.IsOneIn(3)) std::swap(inputs[0], inputs[1]);
  // Encode stores numbers above 0 as true, so -1 to 1 stands for either truth value. The result
  // has the dimensions of `x`, so the other input mustn't be larger, whichever comes first.
  draft.Add(inputs, {Draft::Exact(QUIREN_TENSOR_BOOL8, draft[x].dims, {-1, 1})});
}

void AddLogicalNot(Draft& draft, uint32_t x) { draft.Add({x}, {draft.Moved(x, draft[x].dims)}); }

void AddSelect(Draft& draft, uint32_t x) {
  const uint32_t other = draft.PickLike(x);
  const DraftOperand flags = Draft::Exact(QUIREN_TENSOR_BOOL8, draft[x].dims, {-1, 1});
  const std::vector<uint32_t> similar = draft.FindSimilar(flags);
  const uint32_t condition = similar.empty() ? draft.AddTensor(flags) : draft.Choose(similar);
  // Each element comes from one of the two, so the range covers both.
  const Range range = {std::min(draft[x].low, draft[other].low),
                       std::max(draft[x].high, draft[other].high)};
  draft.Add({condition, x, other}, {draft.Computed(x, draft[x].dims, range)});
}

// ---- Operations that convert the type

// Adds an operation that keeps the numbers, but changes their type.
void AddConversion(Draft& draft, uint32_t x, int32_t type) {
  DraftOperand result = draft.Computed(x, draft[x].dims, draft[x].GetRange());
  result.type = type;
  draft.Add({x}, {result});
}

void AddQuantize(Draft& draft, uint32_t x) {
  AddConversion(draft, x,
                draft.Choose({QUIREN_TENSOR_QUANT8_ASYMM, QUIREN_TENSOR_QUANT8_ASYMM_SIGNED,
                              QUIREN_TENSOR_QUANT8_SYMM, QUIREN_TENSOR_QUANT16_SYMM}));
}

void AddDequantize(Draft& draft, uint32_t x) {
  AddConversion(draft, x, draft.Choose({QUIREN_TENSOR_FLOAT32, QUIREN_TENSOR_FLOAT16}));
}

void AddFloor(Draft& draft, uint32_t x) {
  const Range range = {std::floor(draft[x].low), std::floor(draft[x].high)};
  draft.Add({x}, {Draft::Exact(draft[x].type, draft[x].dims, range)});
}

void AddCast(Draft& draft, uint32_t x) {
  // A cast takes the numbers as they are stored, without regard to their scale and zero point.
  Range stored = draft[x].GetRange();
  if (draft[x].scale != 0) {
    // With scale 0.5 and zero point 128, -1 to 1 is stored as 126 to 130.
    stored.low = stored.low / draft[x].scale + draft[x].zeroPoint;
    stored.high = stored.high / draft[x].scale + draft[x].zeroPoint;
  }
  DraftOperand result = draft.Computed(x, draft[x].dims, stored);
  result.type = draft.Choose({QUIREN_TENSOR_FLOAT32, QUIREN_TENSOR_FLOAT16});
  // Inexact input only goes to floats, because a tiny difference could change the whole number or
  // the truth value. Exact input without negative numbers becomes a float in half of the cases,
  // and a Boolean or an integer in a quarter each.
  if (draft[x].isExact && draft.IsOneIn(2)) {
    // Targets disagree on whether a negative number is true.
    const bool canBeTruth = stored.low >= 0;
    result.type = canBeTruth && draft.IsOneIn(2) ? QUIREN_TENSOR_BOOL8 : QUIREN_TENSOR_INT32;
    result.isExact = true;
  }
  draft.Add({x}, {result});
}

// ---- Reductions

// The axes of a reduction, and the dimensions of its result.
struct Reduction {
  std::vector<int32_t> axes;  // a negative one counts from the end
  Extents dims;
  uint32_t elements = 1;  // that are reduced to one
};

// The axes may come out empty, which callers must check. For 2x8x8x3 reduced along both 8s,
// `elements` is 64 and `dims` is 2x1x1x3 with `keepDims`, or 2x3 without.
Reduction DrawReduction(Draft& draft, const Extents& dims, bool keepDims) {
  Reduction reduction;
  const int32_t rank = dims.size();
  const bool isPool = rank == 4 && draft.IsOneIn(2);  // along the height and the width
  for (int32_t axis = 0; axis < rank; ++axis) {
    // Outside of pools, each axis has a chance of 1 in `rank`, so one is reduced on average. A
    // tensor with a single dimension has it reduced in any case.
    const bool isReduced = isPool ? axis == kHeight || axis == kWidth : draft.IsOneIn(rank);
    if (isReduced) {
      reduction.axes.push_back(draft.IsOneIn(5) ? axis - rank : axis);
      reduction.elements *= dims[axis];
    }
    if (!isReduced || keepDims) reduction.dims.push_back(isReduced ? 1 : dims[axis]);
  }
  if (reduction.dims.empty()) reduction.dims = {1};
  return reduction;
}

// Adds a reduction of numbers or truth values.
void AddReduction(Draft& draft, uint32_t x) {
  const bool keepDims = draft.IsOneIn(2);
  const Reduction reduction = DrawReduction(draft, draft[x].dims, keepDims);
  // Returns before the inputs are added, so that no unused operand is left in the draft.
  if (reduction.axes.empty()) return;
  const uint32_t axes = draft.AddInts(reduction.axes), keepInput = draft.AddFlag(keepDims);
  // A maximum, a minimum or a logical OR equals one of the elements, so the range stays the same.
  draft.Add({x, axes, keepInput}, {draft.Computed(x, reduction.dims, draft[x].GetRange())});
}

void AddSum(Draft& draft, uint32_t x) {
  const bool keepDims = draft.IsOneIn(2);
  const Reduction reduction = DrawReduction(draft, draft[x].dims, keepDims);
  const float count = reduction.elements;
  constexpr float kMost = 30'000;  // half precision has numbers up to 65504
  // 64 elements of up to 500 could add up to 32000, so this sum is left out.
  if (reduction.axes.empty() || count * draft[x].GetLargest() > kMost) return;
  const uint32_t axes = draft.AddInts(reduction.axes), keepInput = draft.AddFlag(keepDims);
  const Range range = {count * draft[x].low, count * draft[x].high};
  draft.Add({x, axes, keepInput}, {draft.Computed(x, reduction.dims, range)});
}

// Adds a MEAN. Unlike other reductions, it has a number as its last input, and not a Boolean.
void AddMean(Draft& draft, uint32_t x) {
  const bool keepDims = draft.IsOneIn(2);
  const Reduction reduction = DrawReduction(draft, draft[x].dims, keepDims);
  if (reduction.axes.empty()) return;
  const uint32_t axes = draft.AddInts(reduction.axes), keepInput = draft.AddInt(keepDims);
  draft.Add({x, axes, keepInput}, {draft.Computed(x, reduction.dims, draft[x].GetRange())});
}

void AddArgMinMax(Draft& draft, uint32_t x) {
  const uint32_t axis = DrawAxis(draft, x);
  Extents dims = draft[x].dims;
  // Read before the axis is erased. The results are indexes, from 0 to the extent less 1.
  const float last = dims[axis] - 1;
  dims.erase(dims.begin() + axis);
  if (dims.empty()) dims = {1};
  const uint32_t axisInput = AddAxis(draft, x, axis);
  draft.Add({x, axisInput}, {Draft::Exact(QUIREN_TENSOR_INT32, dims, {0, last})});
}

void AddTopK(Draft& draft, uint32_t x) {
  Extents dims = draft[x].dims;
  // Read before `dims` shrinks, because the second result holds positions in the input. Of 100
  // elements at most 8 are kept, but their positions go up to 99.
  const float last = dims.back() - 1;
  constexpr uint32_t kMost = 8;
  dims.back() = draft.DrawNumber(1, std::min(dims.back(), kMost));
  const uint32_t count = draft.AddInt(dims.back());
  draft.Add({x, count}, {draft.Moved(x, dims), Draft::Exact(QUIREN_TENSOR_INT32, dims, {0, last})});
}

// ---- Normalisations

void AddSoftmax(Draft& draft, uint32_t x) {
  std::vector<uint32_t> inputs = {x,
                                  draft.AddFloat(draft.Choose({1.0f, 1.0f, 0.5f, 2.0f, -2.0f}), x)};
  // The axis can be left out. It is the last one then.
  if (draft.IsOneIn(3)) {
    const bool isLast = draft.IsOneIn(2);
    inputs.push_back(isLast ? draft.AddInt(-1) : AddAxis(draft, x, DrawAxis(draft, x)));
  }
  // The results are shares of a sum, so they lie within 0 to 1 for any beta, even a negative one.
  draft.Add(inputs, {draft.Computed(x, draft[x].dims, {0, 1})});
}

void AddLogSoftmax(Draft& draft, uint32_t x) {
  const uint32_t beta = draft.AddFloat(draft.Choose({1.0f, 1.0f, 0.5f}), x);
  const bool isLast = draft.IsOneIn(2);
  const uint32_t axis = isLast ? draft.AddInt(-1) : AddAxis(draft, x, DrawAxis(draft, x));
  // The table asks for inputs from -8 to 8. With a beta of 1, the least result is near -8 - 8.
  constexpr float kLeast = -16;
  draft.Add({x, beta, axis}, {draft.Computed(x, draft[x].dims, {kLeast, 0})});
}

void AddL2Normalization(Draft& draft, uint32_t x) {
  std::vector<uint32_t> inputs = {x};
  if (draft.IsOneIn(3)) inputs.push_back(AddAxis(draft, x, DrawAxis(draft, x)));
  // The table asks for positive inputs, so no result is negative, and none exceeds 1, as no
  // element is larger than the norm that divides it.
  draft.Add(inputs, {draft.Computed(x, draft[x].dims, {0, 1})});
}

void AddInstanceNormalization(Draft& draft, uint32_t x) {
  const float factor = draft.Choose({1.0f, 0.5f, 2.0f});
  const uint32_t gamma = draft.AddFloat(factor, x);
  const uint32_t beta = draft.AddFloat(draft.Choose({0.0f, 1.0f}), x);
  // With a smaller epsilon, rounding would matter much where all pixels are nearly the same.
  const uint32_t epsilon = draft.AddFloat(draft.Choose({0.125f, 0.0625f}), x);
  const uint32_t nchw = draft.AddFlag(false);
  // Allows three standard deviations from the mean, scaled by gamma, and a beta of up to 1. A
  // gamma of 2 gives -7 to 7.
  const float largest = 1 + 3 * factor;
  draft.Add({x, gamma, beta, epsilon, nchw},
            {draft.Computed(x, draft[x].dims, {-largest, largest})});
}

// ---- The table

constexpr Types kNot16Bit = kFloats | k8Bit;
constexpr Needs kAllVolumes = {.volumeTypes = kNumbers};
constexpr Needs kFloatVolumes = {.volumeTypes = kFloats};
constexpr Needs kWithIntegers = {.types = kNumbers | kInt32};
constexpr Needs kTruthValues = {.types = kTruth, .volumeTypes = kTruth};
constexpr Needs kPositive = {.range = {0.25f, 32}};
// Of operations whose results jump.
constexpr Needs kExactFloats = {.types = kFloats, .isExact = true};
constexpr Needs kExactNumbers = {.types = kNot16Bit, .isExact = true};
constexpr Needs kExactOrInteger = {.types = kNot16Bit | kInt32, .isExact = true};
// Only EQUAL and NOT_EQUAL use this one, since truth values have no order to compare.
constexpr Needs kExactOrTruth = {.types = kNot16Bit | kInt32 | kTruth, .isExact = true};

// A row holds the operation, what its input must be like, and the function that adds it. Rows with
// kExtension need a name as well, because their type doesn't tell them apart. The lambdas capture
// nothing, so they convert to plain function pointers, and the table can be a constant. EXP
// narrows its input to -16 to 4, since its results grow fast: e^4 is about 55.
constexpr RandomOperation kOperations[] = {
    {QUIREN_ADD, kWithIntegers,
     [](Draft& d, uint32_t x) { AddCombination(d, x, Add, /*canFuse=*/true); }},
    {QUIREN_SUB, kWithIntegers,
     [](Draft& d, uint32_t x) { AddCombination(d, x, Subtract, /*canFuse=*/true); }},
    {QUIREN_MUL, kWithIntegers,
     [](Draft& d, uint32_t x) { AddCombination(d, x, Multiply, /*canFuse=*/true); }},
    {QUIREN_DIV, kAnyNumbers, AddDivision},
    {QUIREN_MAXIMUM, kWithIntegers,
     [](Draft& d, uint32_t x) { AddCombination(d, x, GetMaximum, /*canFuse=*/false); }},
    {QUIREN_MINIMUM, kWithIntegers,
     [](Draft& d, uint32_t x) { AddCombination(d, x, GetMinimum, /*canFuse=*/false); }},
    {Operation::kExtension, kUpTo4Dims,
     [](Draft& d, uint32_t x) { AddCombination(d, x, SquareDifference, /*canFuse=*/false); },
     "VYKEXT_SQUARED_DIFFERENCE"},

    {QUIREN_LOGISTIC, kAnyNumbers, [](Draft& d, uint32_t x) { AddFunction(d, x, {0, 1}); }},
    {QUIREN_TANH, kAnyNumbers, [](Draft& d, uint32_t x) { AddFunction(d, x, {-1, 1}); }},
    {QUIREN_RELU, kAllVolumes, [](Draft& d, uint32_t x) { AddGrowingFunction(d, x, Rectify); }},
    {QUIREN_RELU1, kAllVolumes, [](Draft& d, uint32_t x) { AddFunction(d, x, {-1, 1}); }},
    {QUIREN_RELU6, kAllVolumes, [](Draft& d, uint32_t x) { AddFunction(d, x, {0, 6}); }},
    {QUIREN_ELU, kFloatVolumes, AddElu},
    {QUIREN_HARD_SWISH, kAnyNumbers, AddHardSwish},
    {QUIREN_PRELU, kAnyNumbers, AddPRelu},

    {QUIREN_ABS, kFloatVolumes, AddAbs},
    {QUIREN_EXP,
     {.maxRank = 4, .range = {-16, 4}},
     [](Draft& d, uint32_t x) { AddGrowingFunction(d, x, std::exp); }},
    {QUIREN_NEG, kFloatVolumes, AddNeg},
    {QUIREN_FLOOR, kExactFloats, AddFloor},
    {QUIREN_SQRT, kPositive, [](Draft& d, uint32_t x) { AddGrowingFunction(d, x, std::sqrt); }},
    {QUIREN_RSQRT, kPositive, AddRSqrt},
    {Operation::kExtension, kAnyNumbers, AddSquare, "VYKEXT_SQUARE"},
    {QUIREN_POW, {.types = kFloats, .maxRank = 4, .range = {0.25f, 8}}, AddPower},

    {QUIREN_EQUAL, kExactOrTruth, AddComparison},
    {QUIREN_NOT_EQUAL, kExactOrTruth, AddComparison},
    {QUIREN_LESS, kExactOrInteger, AddComparison},
    {QUIREN_LESS_EQUAL, kExactOrInteger, AddComparison},
    {QUIREN_GREATER, kExactOrInteger, AddComparison},
    {QUIREN_GREATER_EQUAL, kExactOrInteger, AddComparison},
    {QUIREN_LOGICAL_AND, kTruthValues, AddComparison},
    {QUIREN_LOGICAL_OR, kTruthValues, AddComparison},
    {QUIREN_LOGICAL_NOT, kTruthValues, AddLogicalNot},
    {QUIREN_SELECT, {.types = kNot16Bit | kInt32 | kTruth, .maxRank = 4}, AddSelect},

    {QUIREN_CAST, {.types = kElements, .maxRank = 4}, AddCast},
    {QUIREN_QUANTIZE, kAnyNumbers, AddQuantize},
    {QUIREN_DEQUANTIZE, {.types = kQuantized}, AddDequantize},

    {QUIREN_SOFTMAX, kAllVolumes, AddSoftmax},
    {QUIREN_LOG_SOFTMAX, {.types = kNot16Bit, .maxRank = 4, .range = {-8, 8}}, AddLogSoftmax},
    {QUIREN_L2_NORMALIZATION,
     {.types = kNot16Bit, .maxRank = 4, .range = kPositive.range},
     AddL2Normalization},
    {QUIREN_INSTANCE_NORMALIZATION, kImage, AddInstanceNormalization},

    {QUIREN_ARGMAX, kExactNumbers, AddArgMinMax},
    {QUIREN_ARGMIN, kExactNumbers, AddArgMinMax},
    {QUIREN_TOPK_V2, {.types = kNot16Bit, .maxRank = 4, .isExact = true}, AddTopK},
    {QUIREN_REDUCE_ANY, {.types = kTruth, .maxRank = 4}, AddReduction},
    {QUIREN_REDUCE_MAX, kAllVolumes, AddReduction},
    {QUIREN_REDUCE_MIN, kUpTo4Dims, AddReduction},
    {QUIREN_REDUCE_SUM, kUpTo4Dims, AddSum},
    {QUIREN_MEAN, kAllVolumes, AddMean},
};

}  // namespace

// The table has static storage, so the span stays valid.
std::span<const RandomOperation> GetRandomArithmetic() { return kOperations; }

}  // namespace quiren::test
