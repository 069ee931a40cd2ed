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
// A filler is a function that writes the contents. It is called later, when the compiled network
// gets its memory. Fillers may keep references to types and bytes, which belong to the MLIR
// context, but not to operations.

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

// Returns whether commands have a DataClass for elements of this type.
bool IsSupported(DataType type) { return GetDataClass(type).has_value(); }

void LogUnsupported(DataType type) { quiren::LogError("Unsupported data type: {}", type); }

// Logs that there is no constant for this type, and returns an empty filler.
ObjectFiller LogAndReturnEmptyFiller(DataType type) {
  LogUnsupported(type);
  return {};
}

// The layout of a table with one value for each output of a convolution. Normally, this is a single
// row. A transposed convolution has a filter for each phase (see PhaseFilters.h), and its table can
// have a row for each of these filters. Then each row is filled up to a multiple of 16 values.
struct TableLayout {
  TableLayout(Value table, const Shape& filter, bool isTransposed)
      : valuesPerRow(qir::GetValueShape(table).GetNumElements()), entriesPerRow(valuesPerRow) {
    if (!isTransposed || valuesPerRow == 0) return;
    entriesPerRow = quiren::AlignTo(valuesPerRow, 16);
    numRows = filter.empty() ? 0 : filter[0] / valuesPerRow;
  }
  uint64_t GetNumEntries() const { return entriesPerRow * numRows; }

  uint64_t valuesPerRow;   // one for each output
  uint64_t entriesPerRow;  // these values, and the free entries behind them
  uint64_t numRows = 1;
};

// Copies `values` to a table, row by row. If there are only values for the first row, each row gets
// these. Doesn't write the free entries at the end of a row.
template <typename Values>
void WriteRows(const TableLayout& layout, const Values& values, uint8_t* table,
               uint64_t tableBytes) {
  const uint64_t valueBytes = sizeof values[0];
  const uint64_t copiedBytes = layout.valuesPerRow * valueBytes;
  const uint64_t rowBytes = layout.entriesPerRow * valueBytes;
  for (uint64_t row = 0; row < layout.numRows; ++row) {
    const uint64_t rowStart = row * rowBytes;
    if (rowStart + copiedBytes > tableBytes) return;  // some tables only have room for one row
    const uint64_t firstValue = row * layout.valuesPerRow;
    const bool hasOwnValues = firstValue + layout.valuesPerRow <= values.size();
    const auto* rowValues = values.data() + (hasOwnValues ? firstValue : 0);
    std::memcpy(table + rowStart, rowValues, copiedBytes);
  }
}

// Returns a function that fills a table of a convolution with the values that `computeValues`
// returns. Free entries at the end of a row become 0. If there are fewer than
// `layout.valuesPerRow` values, the whole table becomes 0.
template <typename ComputeValues>
ObjectFiller MakeTableFiller(const TableLayout& layout, ComputeValues computeValues) {
  return [layout, computeValues](uint8_t* destination, uint64_t size) {
    std::memset(destination, 0, size);
    const auto values = computeValues();
    const bool hasFullRow = values.size() >= layout.valuesPerRow;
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

//===-- Bias tables: the bias, and what makes up for the input's zero point --===//

// Returns the layout of a bias table.
template <typename Op>
TableLayout GetBiasLayout(Op op) {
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

// Returns whether the bias table of a convolution can be computed for these types of its input and
// its filter. If the input has a zero point, the table also depends on the kind of the convolution,
// such as a depthwise one. Then `mode` must be this kind, and not `Nop`.
bool CanComputeBiasTable(DataType input, DataType filter, ConvMode mode) {
  if (!IsSupported(input) || !IsSupported(filter)) return false;
  return !IsAsym8Bit(input) || mode != ConvMode::Nop;
}

// Returns the numbers and types from which the bias table of a convolution is computed, such as the
// bias itself. `weights` is empty if the filter isn't constant.
template <typename Op>
ConvolutionOperands DescribeConvolution(Op op, ArrayRef<uint8_t> weights) {
  const Shape &input = op.getConvInputType().getShape(), &filter = op.getWeightType().getShape();
  ConvolutionOperands operands(input, filter, op.getConvOutputType().getShape());
  operands.weights = {filter.type, weights};
  operands.bias = GetBias(GetBytes(op.getBiasAttr()), GetBiasLayout(op).valuesPerRow, input);
  operands.isDepthwise = op.getMode() == ConvMode::Dw;
  ConvOp user = GetConvolution(op);  // null if no convolution uses the table
  if (user) operands.filterDepth = GetFilterDepth(user);
  return operands;
}

// Returns by how many bits the bias of a convolution must be shifted to the right. A convolution
// with a 16-bit input shifts its sums, so that they fit into 32 bits, and the bias must be shifted
// by as many bits.
template <typename Op>
uint8_t GetBiasShift(Op op) {
  const DataType input = op.getConvInputType().getShape().type;
  const bool has16BitInput = BaseType(input) == DataType::Int16;
  return has16BitInput ? GetAccumulatorShift(GetConvolution(op)) : 0;
}

// Returns a function that writes the bias table of a convolution, which has the numbers that the
// convolution adds to its sums. `weights` is empty if the filter isn't constant.
template <typename Op>
ObjectFiller MakeBiasFiller(Op op, ArrayRef<uint8_t> weights) {
  const DataType input = op.getConvInputType().getShape().type;
  const DataType filter = op.getWeightType().getShape().type;
  if (!CanComputeBiasTable(input, filter, op.getMode())) return LogAndReturnEmptyFiller(input);

  // The returned function runs later, and mustn't refer to `op`. So collect now what it needs.
  const ConvolutionOperands operands = DescribeConvolution(op, weights);
  const uint8_t shift = GetBiasShift(op);
  return MakeTableFiller(GetBiasLayout(op),
                         [operands, shift] { return MakeBiasTable(operands, shift); });
}

//===-- Factors: multipliers and shifts that bring sums to the scale of the result --===//

// Returns the layout of a table of factors.
template <typename Op>
TableLayout GetFactorLayout(Op op) {
  ConvOp convolution = GetConvolution(op);
  return {op.getResult(), op.getWeightType().getShape(),
          convolution && convolution.getMode() == ConvMode::TnpsConv};
}

// Returns the types from which a table of factors is computed: those of the convolution's input,
// filter and result. Logs an error and returns std::nullopt if one of them isn't supported.
template <typename Op>
std::optional<ConvolutionOperands> GetSupportedOperands(Op op) {
  const Shape &input = op.getConvInputType().getShape(), &filter = op.getWeightType().getShape(),
              &output = op.getConvOutputType().getShape();
  for (const DataType type : {input.type, filter.type, output.type}) {
    if (!IsSupported(type)) {
      LogUnsupported(type);
      return std::nullopt;
    }
  }
  return ConvolutionOperands(input, filter, output);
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
  // The function 1 / x has a pole at x = 0, so don't interpolate from there to the next entry.
  constexpr size_t kEntryOf0 = 128;  // entry 0 is for the smallest input, which is negative
  const bool interpolates = GetDataTypeSize(input.type) != 1;
  if (function == ActLutMode::Recip && interpolates) ClearDifference(table[kEntryOf0]);
  return table;
}

}  // namespace

//===-- The methods of each constant --===//

// The bias table of a convolution is a ConvAddConstOp if the filter is constant, and a ConvAddOp if
// it isn't. The table also has a correction for the zero point of the input. A ConvAddOp leaves out
// the part of it that depends on the weights, and the engine computes this part itself.
uint64_t ConvAddOp::getBufferSize() { return sizeof(int32_t) * GetBiasLayout(*this).valuesPerRow; }
ObjectFiller ConvAddOp::getConstantData() { return MakeBiasFiller(*this, /*weights=*/{}); }

uint64_t ConvAddConstOp::getBufferSize() {
  return sizeof(int32_t) * GetBiasLayout(*this).GetNumEntries();
}
ObjectFiller ConvAddConstOp::getConstantData() {
  return MakeBiasFiller(*this, GetBytes(getWeightAttr()));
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
  return MakeTableFiller(layout, [&filter, outputs = static_cast<uint32_t>(layout.valuesPerRow)] {
    return MakeFilterZeroPoints(ConvolutionOperands(filter, filter, filter), outputs);
  });
}

uint64_t ConvRquMulConstOp::getBufferSize() {
  return sizeof(int32_t) * GetFactorLayout(*this).GetNumEntries();
}
ObjectFiller ConvRquMulConstOp::getConstantData() {
  const std::optional<ConvolutionOperands> operands = GetSupportedOperands(*this);
  if (!operands) return {};
  const TableLayout layout = GetFactorLayout(*this);
  const auto numOutputs = static_cast<uint32_t>(layout.valuesPerRow);
  return MakeTableFiller(layout, [operands = *operands, numOutputs] {
    return MakeMultiplierTable(kTarget, operands, numOutputs);
  });
}

uint64_t ConvRquShiftConstOp::getBufferSize() { return GetFactorLayout(*this).GetNumEntries(); }
ObjectFiller ConvRquShiftConstOp::getConstantData() {
  const std::optional<ConvolutionOperands> operands = GetSupportedOperands(*this);
  if (!operands) return {};
  const TableLayout layout = GetFactorLayout(*this);
  const auto numOutputs = static_cast<uint32_t>(layout.valuesPerRow);
  const uint8_t accumulatorShift = GetAccumulatorShift(GetConvolution(*this));
  return MakeTableFiller(layout, [operands = *operands, numOutputs, accumulatorShift] {
    return MakeShiftTable(kTarget, operands, numOutputs, accumulatorShift);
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

// Returns a function that writes the constant tensor to its buffer. The buffer's pitches tell how
// far columns, rows and images lie apart there.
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
