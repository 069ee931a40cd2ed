#include <fmt/format.h>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that compute each element of the result from the elements of their operands at the same
// place. Where an operand has an extent of 1, it is repeated along that axis, except by a
// SelectLayer.

namespace quiren::vpu {

using namespace qir;

namespace {

const Shape& GetFirstShape(const Job& job) {
  return static_cast<const TwoOperandLayer&>(job.layer).GetFirstInput()->shape;
}
const Shape& GetSecondShape(const Job& job) {
  return static_cast<const TwoOperandLayer&>(job.layer).GetSecondInput()->shape;
}

// The scale to which the DSP converts two operands, for example before it adds or compares them,
// and the factors of this conversion. It is twice the larger scale of the operands, so that no
// factor is above one half. A factor is std::nullopt if it can't be stored.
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
  uint8_t quantisedCode;  // the DSP's number of the operation for 8-bit results
  uint8_t otherCode;      // its number for all other results
  const char* name;       // in messages
};
constexpr Operation kOperations[] = {
    {LayerKind::ElementWiseMulLayer, 0, 7, "EWMUL"},
    {LayerKind::ElementWiseAddLayer, 1, 6, "EWADD_U8"},
    {LayerKind::ElementWiseDivLayer, 2, 8, "EWDIV"},
    {LayerKind::ElementWiseSubLayer, 3, 11, "EWSUB_U8"},
    {LayerKind::ElementWiseMaxLayer, 4, 4, "EWMAX_U8"},
    {LayerKind::ElementWiseMinLayer, 5, 5, "EWMIN_U8"},
};

// Returns the operation for an element-wise layer. The table has all kinds of layers for which
// Engines.def names PlanElementWise().
const Operation& GetOperation(LayerKind kind) {
  return *llvm::find_if(kOperations, [&](const Operation& row) { return row.kind == kind; });
}

// Writes into the record the factors by which the DSP converts both operands to a common scale.
void SetOperandFactors(const FixedPoint& factorA, const FixedPoint& factorB,
                       ElementwiseParams& params) {
  params.multiplierInpA = factorA.multiplier;
  params.shiftInpA = factorA.shift;
  params.multiplierInpB = factorB.multiplier;
  params.shiftInpB = factorB.shift;
  params.leftShift = kRescaleShift;
}

// Writes the zero points of both operands and of the result into the record.
void SetZeroPoints(const Job& job, const Shape& a, const Shape& b, ElementwiseParams& params) {
  // For a maximum or minimum, the DSP subtracts `zeroPtInputA` and `zeroPtInputB` from the
  // operands. For all other operations, it adds these fields, so they get the negated zero points.
  const bool isMaxOrMin = job.layer.Is<ElementWiseMaxLayer, ElementWiseMinLayer>();
  params.zeroPtInputA = isMaxOrMin ? a.GetZeroPoint() : -a.GetZeroPoint();
  params.zeroPtInputB = isMaxOrMin ? b.GetZeroPoint() : -b.GetZeroPoint();
  params.zeroPtOutput = job.layer.GetOutput()->shape.GetZeroPoint();
}

// Returns the factor that converts products of two 8-bit operands to the scale of the result, or
// std::nullopt if it can't be stored. The DSP shifts products only to the right, so the factor must
// be below 1.
std::optional<FixedPoint> GetFactorOfProduct(const Shape& a, const Shape& b, const Shape& output) {
  const float productScale = a.GetScale() * b.GetScale();
  return QuantizeMultiplierSmallerThanOne(double{productScale} / output.GetScale());
}

// Returns the factor that converts quotients of two 8-bit operands to the scale of the result, or
// std::nullopt if it can't be stored. The DSP can shift quotients in both directions, so the factor
// can also be 1 or more.
std::optional<FixedPoint> GetFactorOfQuotient(const Shape& a, const Shape& b, const Shape& output) {
  return QuantizeMultiplier(a.GetScale() / (b.GetScale() * output.GetScale()));
}

// Writes into the record how the DSP converts 8-bit operands and their 8-bit result: with which
// zero points, and by which factors. Returns a message with the operation's `name` if a factor
// can't be stored.
Failure SetFactors(const Job& job, const char* name, ElementwiseParams& params) {
  const Shape &a = GetFirstShape(job), &b = GetSecondShape(job);
  const Shape& output = job.layer.GetOutput()->shape;
  const auto fail = [&](const char* part) {
    return fmt::format("Elementwise : {}, failed {} parameter initialization", name, part);
  };
  SetZeroPoints(job, a, b, params);

  std::optional<FixedPoint> outputFactor;
  if (job.layer.Is<ElementWiseMulLayer>()) {
    outputFactor = GetFactorOfProduct(a, b, output);
  } else if (job.layer.Is<ElementWiseDivLayer>()) {
    outputFactor = GetFactorOfQuotient(a, b, output);
  } else {
    // For all other operations, the DSP first converts both operands to a common scale. The result
    // has this scale, too, and is converted from there.
    const CommonScale common(a.GetScale(), b.GetScale());
    if (!common.factorA) return fail("inputA");
    if (!common.factorB) return fail("inputB");
    SetOperandFactors(*common.factorA, *common.factorB, params);
    outputFactor = QuantizeRescaling(/*from=*/common.scale, /*to=*/output.GetScale());
  }

  if (!outputFactor) return fail("output");
  params.multiplierOut = outputFactor->multiplier;
  params.shiftOut = outputFactor->shift;
  return {};
}

// Writes into the record the range to which the fused activation limits the result. The record has
// one pair of fields for integers and another one for half precision. Without an activation, the
// range includes all numbers of the type.
void SetBounds(const Job& job, ElementwiseParams& params) {
  const Shape& output = job.layer.GetOutput()->shape;

  // The DSP has a number only for the ReLUs, which come first in `Activation`.
  if (job.activation <= Activation::kReLU6) {
    params.activation = static_cast<uint8_t>(job.activation) + 1;
  }

  // Elements of one byte are quantised, those of two bytes are in half precision, and those of four
  // bytes are Int32.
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

// Writes the command for an element-wise layer, such as an addition, into `record`. Returns a
// message if the DSP can't compute the types, if a factor can't be stored, or if no tile fits into
// its memory.
Failure PlanElementWise(const Job& job, CommandRecord& record) {
  const Shape a = NormalizeTypeTo4D(GetFirstShape(job));
  const Shape b = NormalizeTypeTo4D(GetSecondShape(job));
  const Shape output = job.GetOutput();

  // The first operand and the result must both be quantised, or neither of them.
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
  const Operation& operation = GetOperation(job.layer.GetKind());
  params.type = output.IsQuantized() ? operation.quantisedCode : operation.otherCode;

  // Only 8-bit data has to be converted between scales.
  if (output.IsQuantized()) {
    if (Failure failure = SetFactors(job, operation.name, params); !failure.empty()) {
      return failure;
    }
  } else {
    params.multiplierInpA = params.multiplierInpB = params.multiplierOut = 1;
  }
  SetBounds(job, params);

  params.bankInd = job.memory.GetSmallerBank().index;
  if (!PlanTiles(params, job.memory)) return "ElementWise: TileSetup fails.";
  SetOperation(record, OpType::ELEWISE, params);
  return {};
}

namespace {

struct Comparison {
  LayerKind kind;
  const char* name;
};
// The comparisons that the DSP can compute. The DSP has two numbers for row i of this table: 2 * i
// if both operands have the same height, width and channels, and 2 * i + 1 if an operand has to be
// repeated along one of these axes.
constexpr Comparison kComparisons[] = {
    {LayerKind::GreaterLayer, "EWCGT"}, {LayerKind::GreaterEqualLayer, "EWCGTEQ"},
    {LayerKind::LessLayer, "EWCLT"},    {LayerKind::LessEqualLayer, "EWCLTEQ"},
    {LayerKind::EqualLayer, "EWCEQ"},   {LayerKind::NotEqualLayer, "EWCNEQ"},
};

enum Axis : size_t { kChannels, kColumns, kRows, kAxes };
using Extents = std::array<uint64_t, kAxes>;

Dims3 ToDims3(const Extents& extents) {
  return {static_cast<uint32_t>(extents[0]), static_cast<uint32_t>(extents[1]),
          static_cast<uint32_t>(extents[2])};
}

// Returns a tile of a comparison's result with up to `maxElements` elements. It has as many
// channels as possible, then columns, then rows.
Extents CutResult(const Extents& whole, uint64_t maxElements) {
  Extents tile;
  uint64_t elementsOfStep = 1;  // in one step along `axis`
  for (size_t axis = 0; axis < whole.size(); ++axis) {
    tile[axis] = std::clamp<uint64_t>(maxElements / elementsOfStep, 1, whole[axis]);
    elementsOfStep *= whole[axis];
  }
  return tile;
}

// Cuts both operands of a comparison, so that their tiles together have up to `maxElements`
// elements. The tiles have as many channels as possible, then columns, then rows. Before the call,
// `a` and `b` are the extents of the operands, and afterwards those of the tiles.
void CutOperands(uint64_t maxElements, Extents& a, Extents& b) {
  // Limit the channels, so that one pixel of each operand fits. If both operands have the same
  // number of channels, each pixel can have half of `maxElements`. Otherwise, one operand has a
  // single channel, so the other one can have `maxElements - 1` channels.
  const uint64_t maxChannels = a[kChannels] == b[kChannels] ? maxElements / 2 : maxElements - 1;
  a[kChannels] = std::min(a[kChannels], maxChannels);
  b[kChannels] = std::min(b[kChannels], maxChannels);

  // Limit the columns, so that one row of each operand fits. `pixelSize` is the number of elements
  // that a pixel of `a` and a pixel of `b` have together.
  const uint64_t pixelSize = a[kChannels] + b[kChannels];
  const uint64_t maxColumns = maxElements / pixelSize;
  a[kColumns] = std::min(a[kColumns], maxColumns);
  b[kColumns] = std::min(b[kColumns], maxColumns);

  // Limit the rows, so that both tiles fit. `rowSize` is the number of elements that a row of `a`
  // and a row of `b` have together.
  const uint64_t rowSize = a[kChannels] * a[kColumns] + b[kChannels] * b[kColumns];
  const uint64_t maxRows = maxElements / rowSize;
  a[kRows] = std::min(a[kRows], maxRows);
  b[kRows] = std::min(b[kRows], maxRows);
}

// Makes the tiles of the operands and of the result cover the same elements. Along each axis, the
// smallest of the three tiles determines the extent. An operand that is repeated along the axis
// doesn't count: its only element belongs to each tile.
void MatchTiles(const Extents (&in)[2], const Extents& out, Extents (&inTiles)[2],
                Extents& outTile) {
  for (size_t axis = 0; axis < kAxes; ++axis) {
    uint64_t& extent = outTile[axis];
    if (in[0][axis] == out[axis]) extent = std::min(extent, inTiles[0][axis]);
    if (in[1][axis] == out[axis]) extent = std::min(extent, inTiles[1][axis]);
    inTiles[0][axis] = std::min(inTiles[0][axis], extent);
    inTiles[1][axis] = std::min(inTiles[1][axis], extent);
  }
}

// Cuts the operands and the result of a comparison into tiles, and writes these into the record.
// The operands lie in one bank of the DSP's memory, and the result in the other one. The larger
// bank is for the operands or for the result, whichever have more elements. Returns false if there
// are no tiles that fit, or too many for the record.
bool PlanTiles(const LocalMemory& memory, CompareParams& params) {
  const Extents out = {params.out.d, params.out.w, params.out.h};
  const Extents in[] = {{params.inp[0].d, params.inp[0].w, params.inp[0].h},
                        {params.inp[1].d, params.inp[1].w, params.inp[1].h}};
  const auto getSize = [](const Extents& extents) {
    return AlignBuffer(extents[0] * extents[1] * extents[2]);
  };
  const uint64_t operandSize = getSize(in[0]) + getSize(in[1]), resultSize = getSize(out);
  const auto& operandBank =
      operandSize >= resultSize ? memory.GetLargerBank() : memory.GetSmallerBank();
  const auto& resultBank = memory.GetBank(1 - operandBank.index);
  params.inBankIdx = operandBank.index;

  // How many elements of the operands and of the result fit. An element of the result is a boolean,
  // and takes one byte. If there are several tiles, a tile only gets half of each bank, so that the
  // DSP can transfer one tile while it computes another.
  uint64_t maxOperands = operandBank.size / params.eleSize;
  uint64_t maxResult = resultBank.size;
  params.doubleBuf = params.batch > 1 || operandSize > maxOperands || resultSize > maxResult;
  if (params.doubleBuf) {
    maxOperands /= 2;
    maxResult /= 2;
  }

  // First cuts the operands and the result separately, so that their tiles fit into their banks.
  // Then MatchTiles() makes the tiles cover the same elements.
  Extents outTile = resultSize >= maxResult ? CutResult(out, maxResult) : out;
  Extents inTiles[] = {in[0], in[1]};
  if (operandSize > maxOperands) {
    const uint64_t available = SubtractOrZero(maxOperands, 4 * kAlignmentReserve);
    if (available < 2) return false;
    CutOperands(available, inTiles[0], inTiles[1]);
  }

  MatchTiles(in, out, inTiles, outTile);
  Extents counts;  // of the tiles along each axis
  for (size_t axis = 0; axis < kAxes; ++axis) counts[axis] = DivideCeil(out[axis], outTile[axis]);

  params.tileOut = ToDims3(outTile);
  params.tileIn[0] = ToDims3(inTiles[0]);
  params.tileIn[1] = ToDims3(inTiles[1]);
  params.tileOutNo = ToDims3(counts);
  CheckedNarrowing narrow;
  params.TotTiles = narrow(counts[0] * counts[1] * counts[2]);
  return narrow.allFit;
}

}  // namespace

// Writes the command for a comparison of two tensors, element by element, into `record`. Returns a
// message if the DSP can't compare the types, if a factor can't be stored, or if no tile fits into
// its memory.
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

  // The factors by which the DSP converts both operands before it compares them.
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

// Writes the command for a SelectLayer into `record`. Where the condition is true, the layer takes
// the element of the first operand, elsewhere that of the second one. Returns a message if a factor
// can't be stored, or if no tile fits into the DSP's memory.
Failure PlanSelect(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kFirst, kSecond, kCondition };
  const Shape a = job.GetInput(kFirst), b = job.GetInput(kSecond), output = job.GetOutput();

  // The DSP converts both operands to a common scale, and the selected elements from there to the
  // scale of the result.
  const CommonScale common(a.GetScale(), b.GetScale());
  const auto outputFactor = QuantizeRescaling(common.scale, output.GetScale());
  if (!common.factorA) return "Select: input1 parameter initialization failed";
  if (!common.factorB) return "Select: input2 parameter initialization failed";
  if (!outputFactor) return "Select: output parameter initialization failed";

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
  params.multiplierOut = outputFactor->multiplier;
  params.shiftOut = outputFactor->shift;
  params.leftShift = kRescaleShift;

  // A bank holds a tile of the condition, of both operands and of the result, all with elements of
  // one byte. The command names the larger bank, but the tiles are planned for the size of the
  // smaller one.
  constexpr uint64_t kTensors = 4;
  const uint32_t bankSize = job.memory.GetSmallerBank().size;
  Dims3 tile = params.input;
  uint64_t needed = AlignBuffer(kTensors * CountElements(tile));
  if (needed > bankSize || params.batch != 1) {
    const uint64_t elementBytes = kTensors, columnBytes = elementBytes * tile.d;
    const uint64_t rowBytes = columnBytes * tile.w;
    tile = FitTile(tile, SubtractOrZero(bankSize, kTensors * kAlignmentReserve), rowBytes,
                   columnBytes, elementBytes);
    needed = AlignBuffer(kTensors * CountElements(tile));
    if (needed > bankSize) return "Select: TileSetup fails.";
  }
  params.tile = tile;
  params.memTileSize = static_cast<uint32_t>(needed);
  params.bankInd = job.memory.GetLargerBank().index;
  SetOperation(record, OpType::SELECT, params);
  return {};
}

}  // namespace quiren::vpu
