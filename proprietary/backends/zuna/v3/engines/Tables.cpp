#include <cstring>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/weights/ChannelTables.h"
#include "proprietary/backends/zuna/weights/ConstantWriter.h"
#include "proprietary/backends/zuna/weights/ConvolutionTables.h"
#include "proprietary/backends/zuna/weights/LookupTable.h"

// Constants that engines read, such as tables with a value for each channel. Their operations have
// two methods: getBufferSize returns the size of the constant, and getConstantData returns a filler
// for it.
//
// A filler is a function that writes the contents. It is called when the compiled network gets its
// memory. At that time, the operations no longer exist, but the MLIR context still does. So a
// filler may keep references to types and bytes, which belong to the context, but not to
// operations.

namespace mlir::zuna::V3_0 {
namespace {

using quiren::dla::ObjectFiller;
using quiren::qir::DataType;
using quiren::qir::Shape;
using quiren::zuna::ConvolutionOperands;
using quiren::zuna::Elements;
using quiren::zuna::GetDataClass;
using quiren::zuna::IsAsym8Bit;
constexpr auto kTarget = quiren::compiler::TargetId::ZUNA_3_0;

ArrayRef<uint8_t> GetBytes(Attribute data) { return cast<qir::BytesAttr>(data).getBytes(); }

// Returns whether the accelerator can compute with elements of this type.
bool IsSupported(DataType type) { return GetDataClass(type).has_value(); }

// Logs that there is no constant for this type, and returns an empty filler.
ObjectFiller LogAndReturnEmptyFiller(DataType type) {
  quiren::LogError("Unsupported data type: {}", type);
  return {};
}

// The layout of a table with one value for each output of a convolution. Normally, this is a single
// row. A transposed convolution has a filter for each phase (see PhaseFilters.h), and its table can
// have a row for each of these filters. Then each row is filled up to a multiple of 16 values.
struct TableLayout {
  TableLayout(Value table, const Shape& filter, bool isTransposed)
      : outputs(qir::GetValueShape(table).GetNumElements()), columns(outputs) {
    if (!isTransposed || outputs == 0) return;
    columns = quiren::AlignTo(outputs, 16);
    count = filter.empty() ? 0 : filter[0] / outputs;
  }
  uint64_t GetNumEntries() const { return columns * count; }

  uint64_t outputs;
  uint64_t columns;  // of a row: one for each output, and the rest
  uint64_t count = 1;
};

// Writes a table row by row. A row for which `values` has no values gets those of the first row.
template <typename Values>
void WriteRows(const TableLayout& layout, const Values& values, uint8_t* destination,
               uint64_t size) {
  const uint64_t valueBytes = sizeof values[0];
  const uint64_t filledBytes = layout.outputs * valueBytes;  // of each row
  for (uint64_t row = 0; row < layout.count; ++row) {
    const uint64_t rowStart = row * layout.columns * valueBytes;
    if (rowStart + filledBytes > size) return;  // some tables only have room for the first row
    const bool hasOwnValues = values.size() >= (row + 1) * layout.outputs;
    const auto* rowValues = values.data() + (hasOwnValues ? row * layout.outputs : 0);
    std::memcpy(destination + rowStart, rowValues, filledBytes);
  }
}

// Returns a function that fills a table of a convolution with what `computeValues` returns. The
// free room at the end of a row becomes zero.
template <typename ComputeValues>
ObjectFiller MakeTableFiller(const TableLayout& layout, ComputeValues computeValues) {
  return [layout, computeValues](uint8_t* destination, uint64_t size) {
    std::memset(destination, 0, size);
    const auto values = computeValues();
    const bool hasFullRow = values.size() >= layout.outputs;
    if (hasFullRow) WriteRows(layout, values, destination, size);
  };
}

// Returns a function that writes the values that `computeValues` returns, and zeros behind them.
template <typename ComputeValues>
ObjectFiller MakeValueFiller(ComputeValues computeValues) {
  return [computeValues](uint8_t* destination, uint64_t size) {
    const auto values = computeValues();
    const uint64_t filled = std::min<uint64_t>(size, values.size() * sizeof values[0]);
    std::memcpy(destination, values.data(), filled);
    std::memset(destination + filled, 0, size - filled);
  };
}

// Returns by how many bits the convolution shifts its sums of 16-bit products to the right, so that
// they fit into 32 bits. Returns 0 if `convolution` is null.
uint8_t GetAccumulatorShift(ConvOp convolution) {
  return convolution ? GetIntAttr(convolution, annotations::Acc40BitShiftLength) : 0;
}

//===-- Addends: the bias, and what makes up for the input's zero point --===//

// Returns the layout of a table of addends.
template <typename Op>
TableLayout GetAddendLayout(Op op) {
  const bool isTransposed =
      op.getMode() == ConvMode::TnpsConv && IsAsym8Bit(op.getConvInputType().getShape().type);
  return {op.getResult(), op.getWeightType().getShape(), isTransposed};
}

// Returns the bias of a convolution with its type. For floats, only the number of bytes tells
// whether the bias has 16 or 32 bits.
Elements GetBias(ArrayRef<uint8_t> bytes, uint64_t outputs, const Shape& input) {
  if (!IsFloat(input.type)) return {DataType::Int32, bytes};
  return {bytes.size() == 2 * outputs ? DataType::Float16 : DataType::Float32, bytes};
}

// Returns whether the addends of a convolution can be computed for these types of its input and its
// filter. If the input has a zero point, the addends also depend on the kind of the convolution,
// such as a depthwise one. Then `mode` must be this kind, and not `Nop`.
bool CanComputeAddends(DataType input, DataType filter, ConvMode mode) {
  if (!IsSupported(input) || !IsSupported(filter)) return false;
  return !IsAsym8Bit(input) || mode != ConvMode::Nop;
}

// Returns the convolution to which a table of addends belongs. `weights` is empty if the network
// computes the filter.
template <typename Op>
ConvolutionOperands DescribeConvolution(Op op, ArrayRef<uint8_t> weights) {
  const Shape &input = op.getConvInputType().getShape(), &filter = op.getWeightType().getShape();
  ConvolutionOperands operands(input, filter, op.getConvOutputType().getShape());
  operands.weights = {filter.type, weights};
  operands.bias = GetBias(GetBytes(op.getBiasAttr()), GetAddendLayout(op).outputs, input);
  operands.isDepthwise = op.getMode() == ConvMode::Dw;
  ConvOp user = GetConvolution(op);  // null if no convolution uses the table
  if (user) operands.filterDepth = GetFilterDepth(user);
  return operands;
}

// Returns a function that fills a table of addends, the numbers that a convolution adds to its
// sums: the bias, and what makes up for the zero point of the input.
template <typename Op>
ObjectFiller MakeAddendFiller(Op op, ArrayRef<uint8_t> weights) {
  const DataType input = op.getConvInputType().getShape().type;
  const DataType filter = op.getWeightType().getShape().type;
  if (!CanComputeAddends(input, filter, op.getMode())) return LogAndReturnEmptyFiller(input);

  // Sums of 16-bit products are shifted to fit into 32 bits, and so are the addends for them.
  const bool has16BitInput = BaseType(input) == DataType::Int16;
  const uint8_t shift = has16BitInput ? GetAccumulatorShift(GetConvolution(op)) : 0;
  return MakeTableFiller(GetAddendLayout(op), [operands = DescribeConvolution(op, weights), shift] {
    return MakeBiasTable(operands, shift);
  });
}

//===-- Factors: multipliers and shifts that bring sums to the scale of the result --===//

// Returns the layout of a table of factors.
template <typename Op>
TableLayout GetFactorLayout(Op op) {
  ConvOp convolution = GetConvolution(op);
  return {op.getResult(), op.getWeightType().getShape(),
          convolution && convolution.getMode() == ConvMode::TnpsConv};
}

// Returns a function that fills a table with the values that `computeTable` returns. These are
// either the multipliers or the shifts with which a convolution brings its sums to the scale of the
// result.
template <typename Op, typename ComputeTable>
ObjectFiller MakeFactorFiller(Op op, ComputeTable computeTable) {
  const ConvolutionOperands operands(op.getConvInputType().getShape(),
                                     op.getWeightType().getShape(),
                                     op.getConvOutputType().getShape());
  for (const Shape* shape : {&operands.input, &operands.filter, &operands.output}) {
    if (!IsSupported(shape->type)) return LogAndReturnEmptyFiller(shape->type);
  }
  const TableLayout layout = GetFactorLayout(op);
  const auto numOutputs = static_cast<uint32_t>(layout.outputs);
  return MakeTableFiller(
      layout, [operands, computeTable, numOutputs] { return computeTable(operands, numOutputs); });
}

//===-- Slopes of a PReLU --===//

template <typename Op>
uint64_t GetNumSlopes(Op op) {
  return op.getAlphaType().getShape().GetNumElements();
}

// Returns a filler for a table with the slopes of a PReLU on integers. There are two such tables,
// one of multipliers and one of shifts, and `choose` returns one of them.
template <typename Op, typename Choose>
ObjectFiller MakeSlopeFiller(Op op, Choose choose) {
  const Shape &input = op.getPreluInputType().getShape(),
              &output = op.getPreluOutputType().getShape(), &type = op.getAlphaType().getShape();
  return MakeValueFiller([&input, &output, &type, choose, bytes = GetBytes(op.getAlphaAttr())] {
    return choose(
        quiren::zuna::MakeSlopeTables(input, output, quiren::zuna::GetSlopes(type, bytes)));
  });
}

// Returns the slopes of a PReLU in half precision.
std::vector<uint16_t> GetHalfPrecisionSlopes(const Shape& type, ArrayRef<uint8_t> bytes) {
  std::vector<uint16_t> slopes;
  for (const float slope : quiren::zuna::GetSlopes(type, bytes)) {
    slopes.push_back(quiren::Float16::FromFloat(slope));
  }
  return slopes;
}

//===-- Lookup tables of activations --===//

// For 16-bit inputs, the engine interpolates between the entries of a lookup table. So an entry has
// a value in its low 16 bits, and the difference to the next entry's value in its high 16 bits.
// Changes the difference to 0, so that the engine takes the value as it is.
void ClearDifference(int32_t& entry) { entry &= 0xFFFF; }

// Returns the kind of layer that computes the function of a lookup table.
quiren::qir::LayerKind GetLayerKind(ActLutMode mode) {
  using enum quiren::qir::LayerKind;
  switch (mode) {
    case ActLutMode::Sigmoid:
      return SigmoidLayer;
    case ActLutMode::Tanh:
      return TanhLayer;
    case ActLutMode::Exp:
      return ExpLayer;
    case ActLutMode::Recip:
      return RecipLayer;
    case ActLutMode::Sqrt:
      return SqrtLayer;
    case ActLutMode::Elu:
      return EluLayer;
    case ActLutMode::HardSwish:
      return HardSwishLayer;
  }
  __builtin_unreachable();
}

// Returns the lookup table of an activation function, such as a sigmoid.
std::vector<int32_t> MakeActivationTable(ActLutMode function, const Shape& input,
                                         const Shape& output, float alpha) {
  std::vector<int32_t> table =
      quiren::zuna::MakeLookupTable(GetLayerKind(function), input, output, alpha);
  // The function 1 / x has a pole at x = 0, so there is nothing to interpolate next to it.
  constexpr size_t kEntryOf0 = 128;  // entry 0 is for the smallest input, which is negative
  const bool interpolates = GetDataTypeSize(input.type) != 1;
  if (function == ActLutMode::Recip && interpolates) ClearDifference(table[kEntryOf0]);
  return table;
}

}  // namespace

//===-- The methods of each constant --===//

// ConvAddOp is for filters that the network computes, ConvAddConstOp for constant filters.
uint64_t ConvAddOp::getBufferSize() { return sizeof(int32_t) * GetAddendLayout(*this).outputs; }
ObjectFiller ConvAddOp::getConstantData() { return MakeAddendFiller(*this, /*weights=*/{}); }

uint64_t ConvAddConstOp::getBufferSize() {
  return sizeof(int32_t) * GetAddendLayout(*this).GetNumEntries();
}
ObjectFiller ConvAddConstOp::getConstantData() {
  return MakeAddendFiller(*this, GetBytes(getWeightAttr()));
}

static TableLayout GetZeroPointLayout(ConvMulConstOp op) {
  const Shape& filter = op.getWeightType().getShape();
  return {op.getResult(), filter, op.getMode() == ConvMode::TnpsConv && IsAsym8Bit(filter.type)};
}
uint64_t ConvMulConstOp::getBufferSize() { return GetZeroPointLayout(*this).GetNumEntries(); }
ObjectFiller ConvMulConstOp::getConstantData() {
  const Shape& filter = getWeightType().getShape();
  if (!IsSupported(filter.type)) return LogAndReturnEmptyFiller(filter.type);
  const TableLayout layout = GetZeroPointLayout(*this);
  return MakeTableFiller(layout, [&filter, outputs = static_cast<uint32_t>(layout.outputs)] {
    return MakeFilterZeroPoints(ConvolutionOperands(filter, filter, filter), outputs);
  });
}

uint64_t ConvRquMulConstOp::getBufferSize() {
  return sizeof(int32_t) * GetFactorLayout(*this).GetNumEntries();
}
ObjectFiller ConvRquMulConstOp::getConstantData() {
  return MakeFactorFiller(*this, [](const ConvolutionOperands& operands, uint32_t outputs) {
    return MakeMultiplierTable(kTarget, operands, outputs);
  });
}

uint64_t ConvRquShiftConstOp::getBufferSize() { return GetFactorLayout(*this).GetNumEntries(); }
ObjectFiller ConvRquShiftConstOp::getConstantData() {
  const uint8_t shift = GetAccumulatorShift(GetConvolution(*this));
  return MakeFactorFiller(*this, [shift](const ConvolutionOperands& operands, uint32_t outputs) {
    return MakeShiftTable(kTarget, operands, outputs, shift);
  });
}

// Tables of slopes are filled up to a multiple of 16 values.
uint64_t PreluMulConstOp::getBufferSize() {
  const uint64_t slopes = GetNumSlopes(*this);
  return IsFloat(getPreluOutputType().getShape().type)
             ? quiren::AlignTo(sizeof(uint16_t) * slopes, 16 * sizeof(uint16_t))
             : quiren::AlignTo(sizeof(int32_t) * slopes, 16 * sizeof(int32_t));
}
// The slopes are the factors of negative numbers. For integers, a slope consists of a multiplier
// and a shift, and this table has the multipliers.
ObjectFiller PreluMulConstOp::getConstantData() {
  const Shape &output = getPreluOutputType().getShape(), &type = getAlphaType().getShape();
  if (!IsSupported(output.type)) return LogAndReturnEmptyFiller(output.type);
  if (!IsFloat(output.type)) {
    return MakeSlopeFiller(*this, [](const auto& tables) { return tables.multipliers; });
  }
  return MakeValueFiller(
      [&type, bytes = GetBytes(getAlphaAttr())] { return GetHalfPrecisionSlopes(type, bytes); });
}

uint64_t PreluShiftConstOp::getBufferSize() { return quiren::AlignTo(GetNumSlopes(*this), 16); }
ObjectFiller PreluShiftConstOp::getConstantData() {
  const DataType output = getPreluOutputType().getShape().type;
  if (!IsSupported(output)) return LogAndReturnEmptyFiller(output);
  return MakeSlopeFiller(*this, [](const auto& tables) { return tables.shifts; });
}

uint64_t ActLutConstOp::getBufferSize() {
  constexpr uint64_t kEntries = 256;
  return kEntries * sizeof(int32_t);
}
// Only activations of integers have a lookup table.
ObjectFiller ActLutConstOp::getConstantData() {
  const Shape &input = getInputType().getShape(), &output = getOutputType().getShape();
  for (const DataType type : {input.type, output.type}) {
    if (!IsSupported(type) || IsFloat(type)) return LogAndReturnEmptyFiller(type);
  }
  const float alpha = GetActivationAlpha(*this);
  return MakeValueFiller([&input, &output, function = getMode(), alpha] {
    return MakeActivationTable(function, input, output, alpha);
  });
}

uint64_t RepackWeightOp::getBufferSize() { return getWeightAttr().getSize(); }
ObjectFiller RepackWeightOp::getConstantData() {
  return [bytes = getWeightAttr()](uint8_t* destination, uint64_t) { bytes.copyTo(destination); };
}

// Returns a filler for a constant tensor, which writes it with the pitches of its buffer.
ObjectFiller ConstTensorOp::getConstantData() {
  const Shape& shape = qir::GetValueShape(getResult());
  if (!IsSupported(shape.type)) return LogAndReturnEmptyFiller(shape.type);
  BufferPitch pitch;
  getBufferPitch(pitch);
  const quiren::zuna::ConstantPitches pitches{uint64_t(pitch.pitchW), uint64_t(pitch.pitchH),
                                              uint64_t(pitch.pitchN)};
  return [&shape, pitches, bytes = GetBytes(getValueAttr())](uint8_t* destination, uint64_t size) {
    quiren::zuna::WriteConstant(shape, {shape.type, bytes}, pitches, destination, size);
  };
}

}  // namespace mlir::zuna::V3_0
