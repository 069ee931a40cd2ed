#include "proprietary/backends/zuna/legalization/Constants.h"

namespace quiren::zuna {

using qir::Dimensions;

Strides GetStrides(const Dimensions& dims) {
  const ptrdiff_t pixel = dims[Dimensions::C], row = dims[Dimensions::W] * pixel,
                  image = dims[Dimensions::H] * row;
  return {image, row, pixel, 1};
}

// Copies `count` elements of `size` bytes each, which lie `step` elements apart. With a step of 0,
// repeats a single element. Returns the end of the copies.
static char* CopyElements(const void* from, ptrdiff_t step, uint32_t count, size_t size, char* to) {
  const auto* bytes = static_cast<const char*>(from);
  if (step == 1) return std::copy_n(bytes, count * size, to);
  for (uint32_t i = 0; i < count; ++i) {
    to = std::copy_n(bytes + i * step * ptrdiff_t(size), size, to);
  }
  return to;
}

// Writes `count` elements of `size` bytes each that hold the integer `value`. Returns their end.
static char* FillElements(int64_t value, uint32_t count, size_t size, char* to) {
  // An element is the first `size` bytes of `value`, since integers begin with their lowest byte.
  return CopyElements(&value, /*step=*/0, count, size, to);
}

// Fills a filter with zeros. A quantised filter stores its zero point instead of 0, and each output
// can have a zero point of its own.
static void FillWithZeros(const qir::Shape& type, char* to) {
  const uint32_t weightsPerOutput = type[Dimensions::H] * type[Dimensions::W] * type[Dimensions::C];
  const auto zeroPoints = type.quant.GetZeroPoints();
  for (uint32_t n = 0; n < type[Dimensions::N]; ++n) {
    const int32_t zero = type.IsQuantized() ? zeroPoints[zeroPoints.size() == 1 ? 0 : n] : 0;
    to = FillElements(zero, weightsPerOutput, GetDataTypeSize(type.type), to);
  }
}

// Copies an array with four axes. Neighbours along axis i lie fromStrides[i] elements apart in the
// source, and toStrides[i] in the copy. The copy's last stride is 1.
static void CopyStrided(const Dimensions& extents, ptrdiff_t elementBytes, const char* from,
                        const Strides& fromStrides, char* to, const Strides& toStrides) {
  for (uint32_t i = 0; i < extents[0]; ++i) {
    for (uint32_t j = 0; j < extents[1]; ++j) {
      for (uint32_t k = 0; k < extents[2]; ++k) {
        const ptrdiff_t fromIndex = i * fromStrides[0] + j * fromStrides[1] + k * fromStrides[2];
        const ptrdiff_t toIndex = i * toStrides[0] + j * toStrides[1] + k * toStrides[2];
        // Copy all elements along the last axis.
        CopyElements(from + fromIndex * elementBytes, fromStrides[3], extents[3], elementBytes,
                     to + toIndex * elementBytes);
      }
    }
  }
}

// Returns a filter of type `result` with the elements of `source` that `view` selects, for example
// every second row, or all of them backwards. `zerosAtEnd` says how many rows and columns of zeros
// follow them.
qir::Constant* CopyFilter(qir::Context& context, const qir::Shape& result,
                          const qir::Constant& source, const StridedView& view,
                          const NNSize& zerosAtEnd) {
  auto* const data = static_cast<char*>(context.Allocate(result.GetByteSize()));
  // Fill everything with zeros, and then overwrite all but the last rows and columns.
  if (zerosAtEnd != NNSize{}) FillWithZeros(result, data);
  Dimensions copiedExtents = result;
  copiedExtents[Dimensions::H] -= zerosAtEnd.height;
  copiedExtents[Dimensions::W] -= zerosAtEnd.width;

  const ptrdiff_t elementBytes = GetDataTypeSize(result.type);
  const char* const firstElement =
      static_cast<const char*>(source.data) + view.first * elementBytes;
  CopyStrided(copiedExtents, elementBytes, firstElement, view.strides, data, GetStrides(result));
  return context.CreateConstant(result, data);
}

// Returns the extent of a filter's first axis. For a plain convolution, this is the number of
// outputs. For a depthwise one, it is 1, since the outputs are the last axis of its filter. Also
// returns 1 for a constant with a single axis, such as a bias.
static uint32_t CountOutputs(const qir::Dimensions& dims) {
  return dims.GetRank() > 1 ? dims[0] : 1;
}

// Returns whether each element along the last axis has a scale of its own, as in a bias. In a
// filter with several outputs along the first axis, there can be a scale for each output instead.
static bool HasScalePerElement(const qir::Shape& type) {
  const uint32_t length = type.Back();
  return CountOutputs(type) == 1 && length > 1 && type.quant.GetScales().size() == length;
}

// Returns the quantisation of a constant after its last axis has grown to `length` elements. If
// each element along this axis has its own scale and zero point, the new elements get those of the
// last old element.
static qir::QuantInfo GetWidenedQuantisation(qir::Context& context, const qir::Shape& type,
                                             uint32_t length) {
  if (!HasScalePerElement(type)) return type.quant;
  std::vector<float> scales = type.quant.GetScales().vec();
  std::vector<int32_t> zeroPoints = type.quant.GetZeroPoints().vec();
  scales.resize(length, scales.back());
  zeroPoints.resize(length, zeroPoints.back());
  return {context.CopyArray<float>(scales), context.CopyArray<int32_t>(zeroPoints)};
}

// Returns the integer that AppendZerosToRows must append to row number `row`, so that the new
// elements stand for 0. This is a zero point, if there is one. A row is the elements along the last
// axis. In the filter of a plain convolution, for example, it has a weight for each input channel.
static int32_t GetStoredZero(const qir::Shape& type, uint32_t row) {
  if (!IsAsymmetric(type.type)) return 0;
  const auto zeroPoints = type.quant.GetZeroPoints();
  if (zeroPoints.size() == 1) return zeroPoints.front();  // for the whole constant

  // In a bias or the filter of a depthwise convolution, each element of a row has its own zero
  // point. Return that of the row's last element: the new elements behind it get the same one.
  const uint32_t outputs = CountOutputs(type);
  if (outputs == 1) return zeroPoints.back();

  // In any other filter, each output has its own zero point. So find the output to which row number
  // `row` belongs. With a 3x3 filter, for example, each output has 9 rows.
  const uint32_t rowsPerOutput = type.GetNumElements() / type.Back() / outputs;
  const size_t output = row / rowsPerOutput;
  const bool hasOwn = output < zeroPoints.size();  // false if the list is too short
  return hasOwn ? zeroPoints[output] : zeroPoints.back();
}

// Returns a copy of the data of a filter or bias, with `zerosPerRow` zeros behind each row. A row
// is the elements along the last axis.
static char* AppendZerosToRows(qir::Context& context, const qir::Constant& source,
                               uint32_t zerosPerRow) {
  const uint32_t length = source.shape.Back();
  const uint32_t rows = source.shape.GetNumElements() / length;
  const size_t elementBytes = GetDataTypeSize(source.shape.type), rowBytes = length * elementBytes;
  auto copy = context.AllocateArray<char>(rows * (rowBytes + zerosPerRow * elementBytes));

  const auto* from = static_cast<const char*>(source.data);
  char* to = copy.data();
  for (uint32_t row = 0; row < rows; ++row) {
    to = std::copy_n(from, rowBytes, to);
    from += rowBytes;
    const int32_t storedZero = GetStoredZero(source.shape, row);  // a zero point, if there is one
    to = FillElements(storedZero, zerosPerRow, elementBytes, to);
  }
  return copy.data();
}

// Returns a copy of the constant, with zeros added at the end of its last axis until this axis has
// `length` elements. The filter of a plain convolution gets more input channels that way, which
// doesn't change the results. Returns nullptr if the constant has no data.
qir::Constant* WidenRows(qir::Context& context, const qir::Constant& source, uint32_t length) {
  if (!source.data) return nullptr;
  qir::Shape widened = source.shape;
  widened[widened.GetRank() - 1] = length;
  widened.quant = GetWidenedQuantisation(context, source.shape, length);
  const uint32_t newElements = length - source.shape.Back();
  return context.CreateConstant(widened, AppendZerosToRows(context, source, newElements));
}

// Returns the strides for reading a constant with up to four axes, so that it is repeated along
// each axis with a single element. The stride of such an axis is 0. If the constant has fewer than
// four axes, the first strides are 0, too.
//
// For example, the extents {5, 1, 8} lead to the strides {0, 8, 0, 1}.
static Strides GetBroadcastStrides(const Dimensions& extents) {
  Strides strides = {};  // a stride of 0 repeats an element
  ptrdiff_t stride = 1;
  for (size_t fromEnd = 1; fromEnd <= extents.size(); ++fromEnd) {
    const uint32_t extent = extents[extents.size() - fromEnd];
    if (extent != 1) strides[4 - fromEnd] = stride;
    stride *= extent;
  }
  return strides;
}

// Returns the constant with the extents of `result`. It is repeated along each axis where it has a
// single element. Returns nullptr if `result` has a dynamic extent, or more than four axes.
qir::Constant* ExpandConstant(qir::Context& context, const qir::Shape& result,
                              const qir::Constant& source) {
  if (result.IsDynamic() || result.GetRank() > 4) return nullptr;
  const StridedView repeated{.first = 0, .strides = GetBroadcastStrides(source.shape)};
  const qir::Constant* copyIn4D = CopyFilter(context, NormalizeTypeTo4D(result), source, repeated);

  // The copy has four axes, but `result` can have fewer. The data is the same.
  return context.CreateConstant(result, copyIn4D->data);
}

}  // namespace quiren::zuna
