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

// Logs that there is no constant for this type, and returns an empty filler.
ObjectFiller LogUnsupportedType(DataType type) {
  quiren::LogError("Unsupported data type: {}", type);
  return {};
}

// The layout of a table with one value for each output of a convolution. Normally, this is a single
// row. A transposed convolution has several filters, and its table can have a row for each of them.
// Then each row is filled up to a multiple of 16 values.
struct TableRows {
  TableRows(Value table, const Shape& filter, bool isTransposed)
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

// Returns a function that writes a table for a convolution when the compiled network gets its
// memory. The table has a value for each output in each row, and the rows can have room for more
// values. `computeValues` returns the values of all rows, or of one row that is written repeatedly.
template <typename ComputeValues>
ObjectFiller MakeRowFiller(const TableRows& rows, ComputeValues computeValues) {
  return [rows, computeValues](uint8_t* destination, uint64_t size) {
    std::memset(destination, 0, size);  // also what is left free at the end of each row
    const auto values = computeValues();
    if (values.size() < rows.outputs) return;

    const uint64_t valueBytes = sizeof values[0];
    const uint64_t filledBytes = rows.outputs * valueBytes;  // of each row
    for (uint64_t row = 0; row < rows.count; ++row) {
      const uint64_t rowStart = row * rows.columns * valueBytes;
      if (rowStart + filledBytes > size) return;

      // If `values` ends before this row, the row gets the values of the first one.
      const bool hasOwnValues = values.size() >= (row + 1) * rows.outputs;
      const uint64_t firstValue = hasOwnValues ? row * rows.outputs : 0;
      std::memcpy(destination + rowStart, values.data() + firstValue, filledBytes);
    }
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
// they fit into 32 bits.
uint8_t GetAccumulatorShift(ConvOp convolution) {
  return convolution ? GetIntAttr(convolution, annotations::Acc40BitShiftLength) : 0;
}

//===-- Addends: the bias, and what makes up for the input's zero point --===//

// Returns the layout of a table of addends.
template <typename Op>
TableRows GetAddendRows(Op op) {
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

// Returns a function that writes the table of addends to memory when the compiled network is
// loaded. Addends are the numbers that a convolution adds to the sums of its products: the bias,
// and what makes up for the zero point of the input. `weights` is empty if the network computes the
// filter.
template <typename Op>
ObjectFiller MakeAddendFiller(Op op, ArrayRef<uint8_t> weights) {
  // There are no addends for unsupported types, nor for a convolution without a mode (Nop) if its
  // input has a zero point.
  const Shape &input = op.getConvInputType().getShape(), &filter = op.getWeightType().getShape();
  const bool areTypesKnown = GetDataClass(input.type) && GetDataClass(filter.type);
  const bool lacksAddends = op.getMode() == ConvMode::Nop && IsAsym8Bit(input.type);
  if (!areTypesKnown || lacksAddends) return LogUnsupportedType(input.type);

  // Describe the convolution, from which the addends are computed.
  const TableRows rows = GetAddendRows(op);
  ConvOp convolution = GetConvolution(op);
  ConvolutionOperands operands(input, filter, op.getConvOutputType().getShape());
  operands.weights = {filter.type, weights};
  operands.bias = GetBias(GetBytes(op.getBiasAttr()), rows.outputs, input);
  operands.isDepthwise = op.getMode() == ConvMode::Dw;
  if (convolution) operands.filterDepth = GetFilterDepth(convolution);

  // Addends must be shifted like the sums to which they are added. Only sums of 16-bit products are
  // shifted.
  const bool has16BitInput = BaseType(input.type) == DataType::Int16;
  const uint8_t shift = has16BitInput ? GetAccumulatorShift(convolution) : 0;
  return MakeRowFiller(rows, [operands, shift] { return MakeBiasTable(operands, shift); });
}

//===-- Factors: multipliers and shifts that bring sums to the scale of the result --===//

// Returns the layout of a table of factors.
template <typename Op>
TableRows GetFactorRows(Op op) {
  ConvOp convolution = GetConvolution(op);
  return {op.getResult(), op.getWeightType().getShape(),
          convolution && convolution.getMode() == ConvMode::TnpsConv};
}

// Returns a function that writes a table of factors to memory when the compiled network is loaded.
// A convolution multiplies its sums by these factors to convert them to the scale of the result.
// There are two such tables, one of multipliers and one of shifts, and `computeTable` computes one
// of them from the operands of the convolution and its number of outputs.
template <typename Op, typename ComputeTable>
ObjectFiller MakeFactorFiller(Op op, ComputeTable computeTable) {
  const ConvolutionOperands operands(op.getConvInputType().getShape(),
                                     op.getWeightType().getShape(),
                                     op.getConvOutputType().getShape());
  for (const Shape* shape : {&operands.input, &operands.filter, &operands.output}) {
    if (!GetDataClass(shape->type)) return LogUnsupportedType(shape->type);
  }
  const TableRows rows = GetFactorRows(op);
  const auto outputs = static_cast<uint32_t>(rows.outputs);
  return MakeRowFiller(
      rows, [operands, computeTable, outputs] { return computeTable(operands, outputs); });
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

//===-- Lookup tables of activations --===//

// Returns the kind of layer that computes the function of a lookup table, by which the code that
// fills these tables knows the function.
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

}  // namespace

//===-- The methods of each constant --===//

// ConvAddOp is for filters that the network computes, ConvAddConstOp for constant filters.
uint64_t ConvAddOp::getBufferSize() { return sizeof(int32_t) * GetAddendRows(*this).outputs; }
ObjectFiller ConvAddOp::getConstantData() { return MakeAddendFiller(*this, /*weights=*/{}); }

uint64_t ConvAddConstOp::getBufferSize() {
  return sizeof(int32_t) * GetAddendRows(*this).GetNumEntries();
}
ObjectFiller ConvAddConstOp::getConstantData() {
  return MakeAddendFiller(*this, GetBytes(getWeightAttr()));
}

static TableRows GetZeroPointRows(ConvMulConstOp op) {
  const Shape& filter = op.getWeightType().getShape();
  return {op.getResult(), filter, op.getMode() == ConvMode::TnpsConv && IsAsym8Bit(filter.type)};
}
uint64_t ConvMulConstOp::getBufferSize() { return GetZeroPointRows(*this).GetNumEntries(); }
ObjectFiller ConvMulConstOp::getConstantData() {
  const Shape& filter = getWeightType().getShape();
  if (!GetDataClass(filter.type)) return LogUnsupportedType(filter.type);
  const TableRows rows = GetZeroPointRows(*this);
  return MakeRowFiller(rows, [&filter, outputs = static_cast<uint32_t>(rows.outputs)] {
    return MakeFilterZeroPoints(ConvolutionOperands(filter, filter, filter), outputs);
  });
}

uint64_t ConvRquMulConstOp::getBufferSize() {
  return sizeof(int32_t) * GetFactorRows(*this).GetNumEntries();
}
ObjectFiller ConvRquMulConstOp::getConstantData() {
  return MakeFactorFiller(*this, [](const ConvolutionOperands& operands, uint32_t outputs) {
    return MakeMultiplierTable(kTarget, operands, outputs);
  });
}

uint64_t ConvRquShiftConstOp::getBufferSize() { return GetFactorRows(*this).GetNumEntries(); }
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
// Returns a function that writes the slopes of a PReLU, by which it multiplies negative numbers, to
// memory when the compiled network is loaded. For floats, they are half-precision numbers. For
// integers, a slope consists of a multiplier and a shift, and this table has the multipliers.
ObjectFiller PreluMulConstOp::getConstantData() {
  const Shape &output = getPreluOutputType().getShape(), &type = getAlphaType().getShape();
  if (!GetDataClass(output.type)) return LogUnsupportedType(output.type);
  if (!IsFloat(output.type)) {
    return MakeSlopeFiller(*this, [](const auto& tables) { return tables.multipliers; });
  }

  // The function may keep references to types and bytes, because they belong to the MLIR context,
  // which still exists when it is called.
  return MakeValueFiller([&type, bytes = GetBytes(getAlphaAttr())] {
    std::vector<uint16_t> slopes;
    for (const float slope : quiren::zuna::GetSlopes(type, bytes)) {
      slopes.push_back(quiren::Float16::FromFloat(slope));
    }
    return slopes;
  });
}

uint64_t PreluShiftConstOp::getBufferSize() { return quiren::AlignTo(GetNumSlopes(*this), 16); }
ObjectFiller PreluShiftConstOp::getConstantData() {
  const DataType output = getPreluOutputType().getShape().type;
  if (!GetDataClass(output)) return LogUnsupportedType(output);
  return MakeSlopeFiller(*this, [](const auto& tables) { return tables.shifts; });
}

uint64_t ActLutConstOp::getBufferSize() {
  constexpr uint64_t kEntries = 256;
  return kEntries * sizeof(int32_t);
}
// Returns a function that writes the lookup table of an activation, such as a sigmoid, to memory
// when the compiled network is loaded. Only activations of integers have such a table.
ObjectFiller ActLutConstOp::getConstantData() {
  const Shape &input = getInputType().getShape(), &output = getOutputType().getShape();
  for (const DataType type : {input.type, output.type}) {
    if (!GetDataClass(type) || IsFloat(type)) return LogUnsupportedType(type);
  }
  const ActLutMode function = getMode();
  return MakeValueFiller([&input, &output, function, alpha = GetActivationAlpha(*this)] {
    std::vector<int32_t> table =
        quiren::zuna::MakeLookupTable(GetLayerKind(function), input, output, alpha);
    // For 16-bit inputs, the engine interpolates between the entries of the table. So an entry has
    // a value in its low 16 bits, and the difference to the next entry's value in its high 16 bits.
    // Next to x = 0, there is nothing to interpolate for 1 / x. So this entry gets a difference of
    // 0.
    constexpr size_t kEntryOf0 = 128;  // entry 0 is for the smallest input, which is negative
    if (function == ActLutMode::Recip && GetDataTypeSize(input.type) != 1) {
      table[kEntryOf0] &= 0xFFFF;
    }
    return table;
  });
}

uint64_t RepackWeightOp::getBufferSize() { return getWeightAttr().getSize(); }
ObjectFiller RepackWeightOp::getConstantData() {
  return [bytes = getWeightAttr()](uint8_t* destination, uint64_t) { bytes.copyTo(destination); };
}

// Returns a filler for a constant tensor, which writes it with the pitches of its buffer.
ObjectFiller ConstTensorOp::getConstantData() {
  const Shape& shape = qir::GetValueShape(getResult());
  if (!GetDataClass(shape.type)) return LogUnsupportedType(shape.type);
  BufferPitch pitch;
  getBufferPitch(pitch);
  const quiren::zuna::ConstantPitches pitches{uint64_t(pitch.pitchW), uint64_t(pitch.pitchH),
                                              uint64_t(pitch.pitchN)};
  return [&shape, pitches, bytes = GetBytes(getValueAttr())](uint8_t* destination, uint64_t size) {
    quiren::zuna::WriteConstant(shape, {shape.type, bytes}, pitches, destination, size);
  };
}

}  // namespace mlir::zuna::V3_0
