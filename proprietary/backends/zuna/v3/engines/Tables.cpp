#include <cstring>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/weights/ChannelTables.h"
#include "proprietary/backends/zuna/weights/ConstantWriter.h"
#include "proprietary/backends/zuna/weights/ConvolutionTables.h"
#include "proprietary/backends/zuna/weights/LookupTable.h"

// The size (getBufferSize) and the contents (getConstantData) of constants that engines read.
//
// getConstantData returns a filler: a function that writes the contents later, when the operations
// no longer exist, but the MLIR context still does. So a filler may keep references to the
// context's types and bytes, but not to operations.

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

// Logs that the type isn't supported, and returns an empty filler.
ObjectFiller Refuse(DataType type) {
  quiren::LogError("Unsupported data type: {}", type);
  return {};
}

// The layout of a table with one value for each output of a convolution. A transposed convolution
// has several filters, and the table has a row for each of them. Each row is filled up to a
// multiple of 16 values.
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

// Returns a filler that writes the values of `make()` row by row. If `make()` returns only one row,
// all rows are the same.
template <typename Make>
ObjectFiller FillRows(const TableRows& rows, Make make) {
  return [rows, make](uint8_t* destination, uint64_t size) {
    std::memset(destination, 0, size);
    const auto values = make();
    const uint64_t rowBytes = rows.outputs * sizeof values[0];
    for (uint64_t i = 0; i < rows.count; ++i) {
      const uint64_t to = i * rows.columns * sizeof values[0];
      const uint64_t from = values.size() >= (i + 1) * rows.outputs ? i * rows.outputs : 0;
      if (to + rowBytes > size || values.size() < rows.outputs) return;
      std::memcpy(destination + to, values.data() + from, rowBytes);
    }
  };
}

// Returns a filler that writes the values of `make()`, and zeros behind them.
template <typename Make>
ObjectFiller FillValues(Make make) {
  return [make](uint8_t* destination, uint64_t size) {
    const auto values = make();
    const uint64_t filled = std::min<uint64_t>(size, values.size() * sizeof values[0]);
    std::memcpy(destination, values.data(), filled);
    std::memset(destination + filled, 0, size - filled);
  };
}

// Returns by how many bits the sums of 16-bit products are shifted right. They need more than 32.
uint8_t GetAccumulatorShift(ConvOp convolution) {
  return convolution ? GetIntAttr(convolution, notes::Acc40BitShiftLength) : 0;
}

//===-- Addends: the bias, and what makes up for the input's zero point --===//

template <typename Op>
TableRows GetAddendRows(Op op) {
  const bool isTransposed =
      op.getMode() == ConvMode::TnpsConv && IsAsym8Bit(op.getConvInputType().getShape().type);
  return {op.getResult(), op.getWeightType().getShape(), isTransposed};
}

// Returns the bias with its type, which only the size of the elements tells.
Elements GetBias(ArrayRef<uint8_t> bytes, uint64_t outputs, const Shape& input) {
  if (!IsFloat(input.type)) return {DataType::Int32, bytes};
  return {bytes.size() == 2 * outputs ? DataType::Float16 : DataType::Float32, bytes};
}

// `weights` is empty if the network computes the filter.
template <typename Op>
ObjectFiller FillAddends(Op op, ArrayRef<uint8_t> weights) {
  const Shape &input = op.getConvInputType().getShape(), &filter = op.getWeightType().getShape();
  if (!GetDataClass(input.type) || !GetDataClass(filter.type)) return Refuse(input.type);
  if (op.getMode() == ConvMode::Nop && IsAsym8Bit(input.type)) return Refuse(input.type);

  const TableRows rows = GetAddendRows(op);
  ConvOp convolution = GetConvolution(op);
  ConvolutionOperands operands(input, filter, op.getConvOutputType().getShape());
  operands.weights = {filter.type, weights};
  operands.bias = GetBias(GetBytes(op.getBiasAttr()), rows.outputs, input);
  operands.isDepthwise = op.getMode() == ConvMode::Dw;
  if (convolution) operands.filterDepth = GetFilterDepth(convolution);

  const bool isWide = BaseType(input.type) == DataType::Int16;
  const uint8_t shift = isWide ? GetAccumulatorShift(convolution) : 0;
  return FillRows(rows, [operands, shift] { return MakeBiasTable(operands, shift); });
}

//===-- Factors: multipliers and shifts that turn sums into results --===//

template <typename Op>
TableRows GetFactorRows(Op op) {
  ConvOp convolution = GetConvolution(op);
  return {op.getResult(), op.getWeightType().getShape(),
          convolution && convolution.getMode() == ConvMode::TnpsConv};
}

// Returns a filler for the values of `make(operands, outputs)`.
template <typename Op, typename Make>
ObjectFiller FillFactors(Op op, Make make) {
  const ConvolutionOperands operands(op.getConvInputType().getShape(),
                                     op.getWeightType().getShape(),
                                     op.getConvOutputType().getShape());
  for (const Shape* shape : {&operands.input, &operands.filter, &operands.output}) {
    if (!GetDataClass(shape->type)) return Refuse(shape->type);
  }
  const TableRows rows = GetFactorRows(op);
  return FillRows(rows, [operands, make, outputs = static_cast<uint32_t>(rows.outputs)] {
    return make(operands, outputs);
  });
}

//===-- Slopes of a PReLU --===//

template <typename Op>
uint64_t GetNumSlopes(Op op) {
  return op.getAlphaType().getShape().GetNumElements();
}

// Returns a filler for one of the tables that belong to integers, which `choose` selects.
template <typename Op, typename Choose>
ObjectFiller FillSlopeTables(Op op, Choose choose) {
  const Shape &input = op.getPreluInputType().getShape(),
              &output = op.getPreluOutputType().getShape(), &type = op.getAlphaType().getShape();
  return FillValues([&input, &output, &type, choose, bytes = GetBytes(op.getAlphaAttr())] {
    return choose(
        quiren::zuna::MakeSlopeTables(input, output, quiren::zuna::GetSlopes(type, bytes)));
  });
}

//===-- Lookup tables of activations --===//

// Returns the kind of layer that computes the function.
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
ObjectFiller ConvAddOp::getConstantData() { return FillAddends(*this, /*weights=*/{}); }

uint64_t ConvAddConstOp::getBufferSize() {
  return sizeof(int32_t) * GetAddendRows(*this).GetNumEntries();
}
ObjectFiller ConvAddConstOp::getConstantData() {
  return FillAddends(*this, GetBytes(getWeightAttr()));
}

static TableRows GetZeroPointRows(ConvMulConstOp op) {
  const Shape& filter = op.getWeightType().getShape();
  return {op.getResult(), filter, op.getMode() == ConvMode::TnpsConv && IsAsym8Bit(filter.type)};
}
uint64_t ConvMulConstOp::getBufferSize() { return GetZeroPointRows(*this).GetNumEntries(); }
ObjectFiller ConvMulConstOp::getConstantData() {
  const Shape& filter = getWeightType().getShape();
  if (!GetDataClass(filter.type)) return Refuse(filter.type);
  const TableRows rows = GetZeroPointRows(*this);
  return FillRows(rows, [&filter, outputs = static_cast<uint32_t>(rows.outputs)] {
    return MakeFilterZeroPoints(ConvolutionOperands(filter, filter, filter), outputs);
  });
}

uint64_t ConvRquMulConstOp::getBufferSize() {
  return sizeof(int32_t) * GetFactorRows(*this).GetNumEntries();
}
ObjectFiller ConvRquMulConstOp::getConstantData() {
  return FillFactors(*this, [](const ConvolutionOperands& operands, uint32_t outputs) {
    return MakeMultiplierTable(kTarget, operands, outputs);
  });
}

uint64_t ConvRquShiftConstOp::getBufferSize() { return GetFactorRows(*this).GetNumEntries(); }
ObjectFiller ConvRquShiftConstOp::getConstantData() {
  const uint8_t shift = GetAccumulatorShift(GetConvolution(*this));
  return FillFactors(*this, [shift](const ConvolutionOperands& operands, uint32_t outputs) {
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
ObjectFiller PreluMulConstOp::getConstantData() {
  const Shape &output = getPreluOutputType().getShape(), &type = getAlphaType().getShape();
  if (!GetDataClass(output.type)) return Refuse(output.type);
  if (!IsFloat(output.type)) {
    return FillSlopeTables(*this, [](const auto& tables) { return tables.multipliers; });
  }
  return FillValues([&type, bytes = GetBytes(getAlphaAttr())] {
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
  if (!GetDataClass(output)) return Refuse(output);
  return FillSlopeTables(*this, [](const auto& tables) { return tables.shifts; });
}

uint64_t ActLutConstOp::getBufferSize() {
  constexpr uint64_t kEntries = 256;
  return kEntries * sizeof(int32_t);
}
ObjectFiller ActLutConstOp::getConstantData() {
  const Shape &input = getInputType().getShape(), &output = getOutputType().getShape();
  for (const DataType type : {input.type, output.type}) {
    if (!GetDataClass(type) || IsFloat(type)) return Refuse(type);
  }
  const ActLutMode function = getMode();
  return FillValues([&input, &output, function, alpha = GetActivationAlpha(*this)] {
    std::vector<int32_t> table =
        quiren::zuna::MakeLookupTable(GetLayerKind(function), input, output, alpha);
    // An entry for 16-bit numbers has a value in its low half, and the distance to the next entry's
    // value in its high half: the engine interpolates between them. For 1 / x this makes no sense
    // at the entry of 0, whose value is the largest number. So the distance is 0 there.
    constexpr size_t kEntryOf0 = 128;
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

ObjectFiller ConstTensorOp::getConstantData() {
  const Shape& shape = qir::GetValueShape(getResult());
  if (!GetDataClass(shape.type)) return Refuse(shape.type);
  BufferPitch pitch;
  getBufferPitch(pitch);
  const quiren::zuna::ConstantPitches pitches{uint64_t(pitch.pitchW), uint64_t(pitch.pitchH),
                                              uint64_t(pitch.pitchN)};
  return [&shape, pitches, bytes = GetBytes(getValueAttr())](uint8_t* destination, uint64_t size) {
    quiren::zuna::WriteConstant(shape, {shape.type, bytes}, pitches, destination, size);
  };
}

}  // namespace mlir::zuna::V3_0
