#include <fmt/format.h>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that compute each element of the result from the elements of two operands at the same
// place. Where an operand has an extent of 1, it is repeated along that axis.

namespace quiren::vpu {

using namespace qir;

namespace {

const Shape& GetFirstShape(const Job& job) {
  return static_cast<const TwoOperandLayer&>(job.layer).GetFirstInput()->shape;
}
const Shape& GetSecondShape(const Job& job) {
  return static_cast<const TwoOperandLayer&>(job.layer).GetSecondInput()->shape;
}

// Before the DSP adds or compares two operands, it brings them to a common scale, by a factor for
// each. The common scale is twice the larger one, so that both factors are below 1.
struct CommonScale {
  CommonScale(float first, float second)
      : scale(2 * std::max(first, second)),
        factorA(QuantizeMultiplierSmallerThanOne(double{first} / scale)),
        factorB(QuantizeMultiplierSmallerThanOne(double{second} / scale)) {}

  float scale;
  std::optional<FixedPoint> factorA, factorB;
};

struct Operation {
  LayerKind kind;
  uint8_t quantisedCode, otherCode;  // the number of the operation, by the type of the result
  const char* name;
};
constexpr Operation kOperations[] = {
    {LayerKind::ElementWiseMulLayer, 0, 7, "EWMUL"},
    {LayerKind::ElementWiseAddLayer, 1, 6, "EWADD_U8"},
    {LayerKind::ElementWiseDivLayer, 2, 8, "EWDIV"},
    {LayerKind::ElementWiseSubLayer, 3, 11, "EWSUB_U8"},
    {LayerKind::ElementWiseMaxLayer, 4, 4, "EWMAX_U8"},
    {LayerKind::ElementWiseMinLayer, 5, 5, "EWMIN_U8"},
};

// Sets zero points and factors for 8-bit data. Returns a message if a factor can't be stored.
Failure SetFactors(const Job& job, const char* name, ElementwiseParams& params) {
  const Shape &a = GetFirstShape(job), &b = GetSecondShape(job);
  const Shape& output = job.layer.GetOutput()->shape;
  const auto fail = [&](const char* part) {
    return fmt::format("Elementwise : {}, failed {} parameter initialization", name, part);
  };
  // The DSP subtracts the zero points of a maximum or minimum, and adds those of other operations.
  const bool isMaxOrMin = job.layer.Is<ElementWiseMaxLayer, ElementWiseMinLayer>();
  params.zeroPtInputA = isMaxOrMin ? a.GetZeroPoint() : -a.GetZeroPoint();
  params.zeroPtInputB = isMaxOrMin ? b.GetZeroPoint() : -b.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();

  std::optional<FixedPoint> result;
  if (job.layer.Is<ElementWiseMulLayer>()) {
    const float product = a.GetScale() * b.GetScale();
    result = QuantizeMultiplierSmallerThanOne(double{product} / output.GetScale());
  } else if (job.layer.Is<ElementWiseDivLayer>()) {
    result = QuantizeMultiplier(a.GetScale() / (b.GetScale() * output.GetScale()));
  } else {
    const CommonScale common(a.GetScale(), b.GetScale());
    if (!common.factorA) return fail("inputA");
    if (!common.factorB) return fail("inputB");
    params.multiplierInpA = common.factorA->multiplier;
    params.shiftInpA = common.factorA->shift;
    params.multiplierInpB = common.factorB->multiplier;
    params.shiftInpB = common.factorB->shift;
    params.leftShift = kRescaleShift;
    result = QuantizeRescaling(common.scale, output.GetScale());
  }
  if (!result) return fail("output");
  params.multiplierOut = result->multiplier;
  params.shiftOut = result->shift;
  return {};
}

// Sets the range to which the activation limits the result.
void SetBounds(const Job& job, ElementwiseParams& params) {
  const Shape& output = job.layer.GetOutput()->shape;
  if (job.activation <= Activation::kReLU6) {
    params.activation = static_cast<uint8_t>(job.activation) + 1;
  }
  if (params.elemSize == 1) {
    const ActivationRange range =
        ComputeActivationRange(output.GetScale(), job.activation, output.GetZeroPoint());
    params.minVal = range.min;
    params.maxVal = range.max;
  } else if (params.elemSize == 2) {
    const auto [low, high] = GetBounds<float>(job.activation);
    params.minFloatVal = low;
    params.maxFloatVal = high;
  } else {
    const auto [low, high] = GetBounds<int32_t>(job.activation);
    params.minVal = low;
    params.maxVal = high;
  }
}

}  // namespace

Failure PlanElementWise(const Job& job, CommandRecord& record) {
  const Shape a = NormalizeTypeTo4D(GetFirstShape(job));
  const Shape b = NormalizeTypeTo4D(GetSecondShape(job));
  const Shape output = job.GetOutput();
  const auto* operation = llvm::find_if(
      kOperations, [&](const Operation& row) { return row.kind == job.layer.GetKind(); });
  if (a.IsQuantized() != output.IsQuantized()) return "ElementWise: Not support op mode";
  if (a.type != DataType::UInt8Asymmetric && a.type != DataType::Float16 &&
      a.type != DataType::Int32) {
    return "ElementWise : Unsupported data type!";
  }

  ElementwiseParams params;
  params.inputA = GetDims3(a);
  params.inputB = GetDims3(b);
  params.output = GetDims3(output);
  params.batchA = a[0];
  params.batchB = b[0];
  params.batch = output[0];
  params.elemSize = GetDataTypeSize(a.type);
  params.type = output.IsQuantized() ? operation->quantisedCode : operation->otherCode;
  if (output.IsQuantized()) {
    if (Failure failure = SetFactors(job, operation->name, params); !failure.empty()) {
      return failure;
    }
  } else {
    params.multiplierInpA = params.multiplierInpB = params.multiplierOut = 1;
  }
  SetBounds(job, params);

  params.bankInd = job.memory.GetSmaller().index;
  if (!PlanTiles(params, job.memory)) return "ElementWise: TileSetup fails.";
  SetOperation(record, OpType::ELEWISE, params);
  return {};
}

namespace {

struct Comparison {
  LayerKind kind;
  const char* name;
};
// Each comparison has two numbers, which follow from its place here: one for operands with the same
// extents, and the next one for operands of which one is repeated.
constexpr Comparison kComparisons[] = {
    {LayerKind::GreaterLayer, "EWCGT"}, {LayerKind::GreaterEqualLayer, "EWCGTEQ"},
    {LayerKind::LessLayer, "EWCLT"},    {LayerKind::LessEqualLayer, "EWCLTEQ"},
    {LayerKind::EqualLayer, "EWCEQ"},   {LayerKind::NotEqualLayer, "EWCNEQ"},
};

using Extents = std::array<uint64_t, 3>;  // channels, columns, rows

Dims3 ToDims3(const Extents& extents) {
  return {static_cast<uint32_t>(extents[0]), static_cast<uint32_t>(extents[1]),
          static_cast<uint32_t>(extents[2])};
}

// The operands lie in one bank and the result in the other. The larger side has the larger bank.
bool PlanTiles(const LocalMemory& memory, CompareParams& params) {
  const Extents out = {params.out.d, params.out.w, params.out.h};
  const Extents in[] = {{params.inp[0].d, params.inp[0].w, params.inp[0].h},
                        {params.inp[1].d, params.inp[1].w, params.inp[1].h}};
  const auto getSize = [](const Extents& extents) {
    return AlignBuffer(extents[0] * extents[1] * extents[2]);
  };
  const uint64_t operandSize = getSize(in[0]) + getSize(in[1]), resultSize = getSize(out);
  const auto& bank = operandSize >= resultSize ? memory.GetLarger() : memory.GetSmaller();
  params.inBankIdx = bank.index;

  // In elements. With two buffers on each side, the DSP can transfer one tile while it computes
  // another.
  uint64_t maxOperands = bank.size / params.eleSize;
  uint64_t maxResult = memory.GetBank(1 - bank.index).size;
  params.doubleBuf = params.batch > 1 || operandSize > maxOperands || resultSize > maxResult;
  if (params.doubleBuf) maxOperands /= 2, maxResult /= 2;

  // How much of the result fits: as many channels as possible, then columns, then rows.
  Extents tile = out;
  if (resultSize >= maxResult) {
    uint64_t step = 1;
    for (size_t axis = 0; axis < out.size(); ++axis) {
      tile[axis] = std::clamp<uint64_t>(maxResult / step, 1, out[axis]);
      step *= out[axis];
    }
  }

  // How much of the operands fits, in the same order.
  Extents inTiles[] = {in[0], in[1]};
  if (operandSize > maxOperands) {
    const uint64_t available = SubtractReserve(maxOperands, 4 * kMaxPadding);
    if (available < 2) return false;
    uint64_t steps[] = {1, 1};
    for (size_t axis = 0; axis < out.size(); ++axis) {
      // If one operand has a single channel, the other one can have nearly all of the memory.
      const bool isRepeated = axis == 0 && in[0][axis] != in[1][axis];
      const uint64_t maxExtent = isRepeated ? available - 1 : available / (steps[0] + steps[1]);
      for (size_t i = 0; i < 2; ++i) {
        inTiles[i][axis] = std::min(in[i][axis], maxExtent);
        steps[i] *= inTiles[i][axis];
      }
    }
  }

  // All tiles get the smallest of these extents, but an extent of 1 that is repeated doesn't count.
  Extents counts;
  for (size_t axis = 0; axis < out.size(); ++axis) {
    for (size_t i = 0; i < 2; ++i) {
      if (in[i][axis] == out[axis]) tile[axis] = std::min(tile[axis], inTiles[i][axis]);
    }
    for (Extents& inTile : inTiles) inTile[axis] = std::min(inTile[axis], tile[axis]);
    counts[axis] = DivideCeil(out[axis], tile[axis]);
  }
  params.tileOut = ToDims3(tile);
  params.tileIn[0] = ToDims3(inTiles[0]);
  params.tileIn[1] = ToDims3(inTiles[1]);
  params.tileOutNo = ToDims3(counts);
  FieldCheck toField;
  params.TotTiles = toField(counts[0] * counts[1] * counts[2]);
  return toField.ok;
}

}  // namespace

Failure PlanComparison(const Job& job, CommandRecord& record) {
  const Shape a = NormalizeTypeTo4D(GetFirstShape(job));
  const Shape b = NormalizeTypeTo4D(GetSecondShape(job));
  const Shape output = job.GetOutput();
  const auto* comparison = llvm::find_if(
      kComparisons, [&](const Comparison& row) { return row.kind == job.layer.GetKind(); });

  CompareParams params;
  switch (a.type) {
    case DataType::Boolean:
    case DataType::UInt8Asymmetric:
      params.dataType = kDataUInt8;
      break;
    case DataType::Int8Asymmetric:
      params.dataType = kDataInt8;
      break;
    case DataType::Int32:
      params.dataType = kDataInt32;
      break;
    default:
      return "ElementWise Compare : Unsupported data type!";
  }
  if (a.type != b.type) return "ElementWise Compare : Unsupported data type!";
  params.eleSize = GetDataTypeSize(a.type);
  params.inp[0] = GetDims4(a);
  params.inp[1] = GetDims4(b);
  params.out = GetDims3(output);
  params.batch = output[0];
  const bool isBroadcast = GetDims3(a) != GetDims3(b);
  params.eltOpType = 2 * (comparison - kComparisons) + isBroadcast;

  const auto fail = [&](const char* part) {
    return fmt::format("Elementwise Compare : {}, failed {}", comparison->name, part);
  };
  std::optional<FixedPoint> factorA, factorB;
  if (a.IsQuantized()) {
    params.zeroPtInputA = a.GetZeroPoint();
    params.zeroPtInputB = b.GetZeroPoint();
    const CommonScale common(a.GetScale(), b.GetScale());
    factorA = common.factorA;
    factorB = common.factorB;
  } else if (a.type == DataType::Boolean) {
    factorA = factorB = QuantizeMultiplier(1);
  } else {
    factorA = factorB = FixedPoint{.multiplier = 1, .shift = 0};
  }
  if (!factorA) return fail("inputA parameter initialization");
  if (!factorB) return fail("inputB parameter initialization");
  params.multiplierInpA = factorA->multiplier;
  params.shiftInpA = factorA->shift;
  params.multiplierInpB = factorB->multiplier;
  params.shiftInpB = factorB->shift;

  if (!PlanTiles(job.memory, params)) return "ElementWise Compare: TileSetup fails.";
  SetOperation(record, OpType::ELTCOMPARE, params);
  return {};
}

Failure PlanSelect(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kFirst, kSecond, kCondition };
  const Shape a = job.GetInput(kFirst), b = job.GetInput(kSecond), output = job.GetOutput();
  const CommonScale common(a.GetScale(), b.GetScale());
  const auto result = QuantizeRescaling(common.scale, output.GetScale());
  if (!common.factorA) return "Select: input1 parameter initialization failed";
  if (!common.factorB) return "Select: input2 parameter initialization failed";
  if (!result) return "Select: output parameter initialization failed";

  SelectParams params;
  params.input = GetDims3(a);
  params.batch = a[0];
  params.zeroPtInpA = a.GetZeroPoint();
  params.zeroPtInpB = b.GetZeroPoint();
  params.zeroPtOut = output.GetZeroPoint();
  params.multiplierInpA = common.factorA->multiplier;
  params.shiftInpA = common.factorA->shift;
  params.multiplierInpB = common.factorB->multiplier;
  params.shiftInpB = common.factorB->shift;
  params.multiplierOut = result->multiplier;
  params.shiftOut = result->shift;
  params.leftShift = kRescaleShift;

  // A tile has parts of the condition, of both operands and of the result.
  constexpr uint64_t kTensors = 4;
  const uint32_t bank = job.memory.GetSmaller().size;
  Dims3 tile = params.input;
  uint64_t needed = AlignBuffer(kTensors * CountElements(tile));
  if (needed > bank || params.batch != 1) {
    const uint64_t column = kTensors * tile.d;
    tile = FindTile(tile, SubtractReserve(bank, kTensors * kMaxPadding), column * tile.w, column,
                    kTensors);
    needed = AlignBuffer(kTensors * CountElements(tile));
    if (needed > bank) return "Select: TileSetup fails.";
  }
  params.tile = tile;
  params.memTileSize = static_cast<uint32_t>(needed);
  params.bankInd = job.memory.GetLarger().index;
  SetOperation(record, OpType::SELECT, params);
  return {};
}

}  // namespace quiren::vpu
