#include <cstring>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/weights/ChannelTables.h"
#include "proprietary/backends/zuna/weights/ConstantWriter.h"
#include "proprietary/backends/zuna/weights/ConvolutionTables.h"
#include "proprietary/backends/zuna/weights/LookupTable.h"

// Sizes and contents of constants. Fillers run when the operations are gone, but not their context:
// they keep references to its types and bytes.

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

ObjectFiller Refuse(DataType type) {
  quiren::LogError("Unsupported data type: {}", type);
  return {};
}

// Of a value for each output of a convolution. A transposed one has several filters for each, and
// reads a row of values for each of these filters.
struct TableRows {
  TableRows(Value table, const Shape& filter, bool isTransposed)
      : outputs(qir::GetValueShape(table).GetNumElements()), columns(outputs) {
    if (!isTransposed || outputs == 0) return;
    columns = quiren::AlignTo(outputs, 16);
    count = filter.empty() ? 0 : filter[0] / outputs;
  }
  uint64_t GetNumEntries() const { return columns * count; }

  uint64_t outputs;
  uint64_t columns;  // with the room behind the outputs
  uint64_t count = 1;
};

// `make` answers the values of all rows, or of the first one.
template <typename Make>
ObjectFiller FillRows(const TableRows& rows, Make make) {
  return [rows, make](uint8_t* destination, uint64_t size) {
    std::memset(destination, 0, size);
    const auto values = make();
    const uint64_t row = rows.outputs * sizeof values[0];
    for (uint64_t i = 0; i < rows.count; ++i) {
      const uint64_t to = i * rows.columns * sizeof values[0];
      const uint64_t from = values.size() >= (i + 1) * rows.outputs ? i * rows.outputs : 0;
      if (to + row > size || values.size() < rows.outputs) return;
      std::memcpy(destination + to, values.data() + from, row);
    }
  };
}

// The rest is 0.
template <typename Make>
ObjectFiller FillValues(Make make) {
  return [make](uint8_t* destination, uint64_t size) {
    const auto values = make();
    const uint64_t filled = std::min<uint64_t>(size, values.size() * sizeof values[0]);
    std::memcpy(destination, values.data(), filled);
    std::memset(destination + filled, 0, size - filled);
  };
}

uint8_t GetAccumulatorShift(ConvOp convolution) {
  return convolution ? GetIntAttr(convolution, notes::Acc40BitShiftLength) : 0;
}

//===-- Addends --===//

template <typename Op>
TableRows GetAddendRows(Op op) {
  const bool isTransposed =
      op.getMode() == ConvMode::TnpsConv && IsAsym8Bit(op.getConvInputType().getShape().type);
  return {op.getResult(), op.getWeightType().getShape(), isTransposed};
}

// One element for each output: their size tells the type.
Elements GetBias(ArrayRef<uint8_t> bytes, uint64_t outputs, const Shape& input) {
  if (!IsFloat(input.type)) return {DataType::Int32, bytes};
  return {bytes.size() == 2 * outputs ? DataType::Float16 : DataType::Float32, bytes};
}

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

//===-- Factors --===//

template <typename Op>
TableRows GetFactorRows(Op op) {
  ConvOp convolution = GetConvolution(op);
  return {op.getResult(), op.getWeightType().getShape(),
          convolution && convolution.getMode() == ConvMode::TnpsConv};
}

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

//===-- Slopes --===//

template <typename Op>
uint64_t GetNumSlopes(Op op) {
  return op.getAlphaType().getShape().GetNumElements();
}

template <typename Op, typename Choose>
ObjectFiller FillSlopeTables(Op op, Choose choose) {
  const Shape &input = op.getPreluInputType().getShape(),
              &output = op.getPreluOutputType().getShape(), &type = op.getAlphaType().getShape();
  return FillValues([&input, &output, &type, choose, bytes = GetBytes(op.getAlphaAttr())] {
    return choose(
        quiren::zuna::MakeSlopeTables(input, output, quiren::zuna::GetSlopes(type, bytes)));
  });
}

//===-- Lookups --===//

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

uint64_t ConvAddOp::getBufferSize() { return 4 * GetAddendRows(*this).outputs; }
ObjectFiller ConvAddOp::getConstantData() { return FillAddends(*this, {}); }

uint64_t ConvAddConstOp::getBufferSize() { return 4 * GetAddendRows(*this).GetNumEntries(); }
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

uint64_t ConvRquMulConstOp::getBufferSize() { return 4 * GetFactorRows(*this).GetNumEntries(); }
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

uint64_t PreluMulConstOp::getBufferSize() {
  const uint64_t slopes = GetNumSlopes(*this);
  return IsFloat(getPreluOutputType().getShape().type) ? quiren::AlignTo(2 * slopes, 32)
                                                       : quiren::AlignTo(4 * slopes, 64);
}
ObjectFiller PreluMulConstOp::getConstantData() {
  const Shape &output = getPreluOutputType().getShape(), &type = getAlphaType().getShape();
  if (!GetDataClass(output.type)) return Refuse(output.type);
  if (!IsFloat(output.type)) {
    return FillSlopeTables(*this, [](const auto& tables) { return tables.multipliers; });
  }
  return FillValues([&type, bytes = GetBytes(getAlphaAttr())] {
    std::vector<uint16_t> halves;
    for (const float slope : quiren::zuna::GetSlopes(type, bytes)) {
      halves.push_back(quiren::Float16::FromFloat(slope));
    }
    return halves;
  });
}

uint64_t PreluShiftConstOp::getBufferSize() { return quiren::AlignTo(GetNumSlopes(*this), 16); }
ObjectFiller PreluShiftConstOp::getConstantData() {
  const DataType output = getPreluOutputType().getShape().type;
  if (!GetDataClass(output)) return Refuse(output);
  return FillSlopeTables(*this, [](const auto& tables) { return tables.shifts; });
}

uint64_t ActLutConstOp::getBufferSize() { return 1024; }
ObjectFiller ActLutConstOp::getConstantData() {
  const Shape &input = getInputType().getShape(), &output = getOutputType().getShape();
  for (const DataType type : {input.type, output.type}) {
    if (!GetDataClass(type) || IsFloat(type)) return Refuse(type);
  }
  const ActLutMode function = getMode();
  return FillValues([&input, &output, function, alpha = GetActivationAlpha(*this)] {
    std::vector<int32_t> table =
        quiren::zuna::MakeLookupTable(GetLayerKind(function), input, output, alpha);
    // Next to 0 there is nothing between the largest number and the next entry.
    if (function == ActLutMode::Recip && GetDataTypeSize(input.type) != 1) table[128] &= 0xFFFF;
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
