#include "proprietary/backends/zuna/legalization/Constants.h"

#include <cstring>

namespace quiren::zuna {

ElementWalk WalkAll(const qir::Dimensions& dims) {
  const ptrdiff_t pixel = dims[3], row = dims[2] * pixel, picture = dims[1] * row;
  return {0, {picture, row, pixel, 1}};
}

qir::Constant* CopyFilter(qir::Context& context, const qir::Shape& result,
                          const qir::Constant& source, const ElementWalk& walk,
                          const NNPadding& border) {
  const size_t size = GetDataTypeSize(result.type);
  auto* const data = static_cast<char*>(context.Allocate(result.GetByteSize()));
  char* to = data;
  const auto copy = [&](const void* from, size_t count) {
    std::memcpy(to, from, count * size);
    to += count * size;
  };
  const auto zeroPoints = result.quant.GetZeroPoints();
  for (uint32_t n = 0; n < result[0]; ++n) {
    const int64_t zero = result.IsQuantized() ? zeroPoints[zeroPoints.size() == 1 ? 0 : n] : 0;
    for (uint32_t y = 0; y < result[1]; ++y) {
      for (uint32_t x = 0; x < result[2]; ++x) {
        if (y < border.top || y + border.bottom >= result[1] || x < border.left ||
            x + border.right >= result[2]) {
          for (uint32_t c = 0; c < result[3]; ++c) copy(&zero, 1);
          continue;
        }
        const ptrdiff_t element = walk.first + n * walk.steps[0] +
                                  (y - border.top) * walk.steps[1] +
                                  (x - border.left) * walk.steps[2];
        const auto* from = static_cast<const char*>(source.data) + element * ptrdiff_t(size);
        if (walk.steps[3] == 1) {
          copy(from, result[3]);
        } else {
          for (uint32_t c = 0; c < result[3]; ++c)
            copy(from + c * walk.steps[3] * ptrdiff_t(size), 1);
        }
      }
    }
  }
  return context.CreateConstant(result, data);
}

qir::Constant* WidenRows(qir::Context& context, const qir::Constant& source, uint32_t length) {
  if (!source.data) return nullptr;
  qir::Shape shape = source.shape;
  const uint32_t old = shape.Back(), rows = shape.GetNumElements() / old;
  const size_t size = GetDataTypeSize(shape.type);
  shape[shape.GetRank() - 1] = length;

  // Of one scale for each output, or for each element of a row.
  const auto scales = source.shape.quant.GetScales();
  const auto zeroPoints = source.shape.quant.GetZeroPoints();
  const uint32_t outputs = shape.GetRank() > 1 ? shape[0] : 1;
  if (outputs == 1 && scales.size() == old && old > 1) {
    std::vector<float> allScales(scales.begin(), scales.end());
    std::vector<int32_t> allZeros(zeroPoints.begin(), zeroPoints.end());
    allScales.resize(length, allScales.back());
    allZeros.resize(length, allZeros.back());
    shape.quant =
        qir::QuantInfo(context.CopyArray<float>(allScales), context.CopyArray<int32_t>(allZeros));
  }

  auto bytes = context.AllocateArray<char>(size_t{rows} * length * size);
  const auto* from = static_cast<const char*>(source.data);
  char* to = bytes.data();
  for (uint32_t row = 0; row < rows; ++row, from += old * size) {
    to = std::copy_n(from, old * size, to);
    const size_t last = zeroPoints.size() - 1, output = row / (rows / outputs);
    const int32_t zero =
        IsAsymmetric(shape.type) ? zeroPoints[outputs == 1 ? last : std::min(output, last)] : 0;
    for (uint32_t i = old; i < length; ++i, to += size) std::memcpy(to, &zero, size);
  }
  return context.CreateConstant(shape, bytes.data());
}

qir::Constant* ExpandConstant(qir::Context& context, const qir::Shape& result,
                              const qir::Constant& source) {
  if (result.IsDynamic() || result.GetRank() > 4) return nullptr;
  ElementWalk walk;
  ptrdiff_t step = 1;
  for (size_t fromEnd = 1; fromEnd <= source.shape.size(); ++fromEnd) {
    const uint32_t extent = source.shape[source.shape.size() - fromEnd];
    if (extent != 1) walk.steps[4 - fromEnd] = step;
    step *= extent;
  }
  const qir::Constant* copy = CopyFilter(context, NormalizeTypeTo4D(result), source, walk);
  return context.CreateConstant(result, copy->data);
}

}  // namespace quiren::zuna
